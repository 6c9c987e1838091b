#include "storage/on_demand/format/stats_file.h"

#include <sys/stat.h>

#include <cmath>

namespace corvane {
namespace {

constexpr std::string_view kStatsMagic = "CORVSTAT";

bool holds_whole_numbers(ColumnType type) {
  const StorageClass storage = info(type).storage;
  return type != ColumnType::Null && (storage == StorageClass::Bool || storage == StorageClass::Int64);
}

bool holds_floats(ColumnType type) { return info(type).storage == StorageClass::Float64; }

// 2^53 itself may be 2^53 + 1, rounded.
bool is_exact(double figure) { return std::abs(figure) < 0x1p53; }

// Says whether the column has an entry.
Result<bool> write_entry(const SchemaColumn& column, const ColumnTotals& totals, ByteWriter& out) {
  const bool is_whole = holds_whole_numbers(column.type);
  double figures[3] = {};
  if (is_whole && totals.count() > 0) {
    figures[0] = totals.whole.rounded();
    figures[1] = static_cast<double>(best_of<false>(totals.whole));
    figures[2] = static_cast<double>(best_of<true>(totals.whole));
    if (!std::ranges::all_of(figures, is_exact)) return false;
  } else if (totals.floats.count > 0) {
    constexpr double kInfinity = std::numeric_limits<double>::infinity();
    const double least = best_of<false>(totals.floats);
    figures[0] = totals.floats.rounded();
    figures[1] = std::isnan(least) ? kInfinity : least;
    figures[2] = std::isnan(least) ? -kInfinity : best_of<true>(totals.floats);
  }
  TRY(out.text<uint16_t>(column.name, "a column name"));
  out.write<uint64_t>(totals.count());
  for (const double figure : figures) out.write<double>(figure);
  out.write<uint8_t>(is_whole);
  return true;
}

std::optional<ColumnTotals> totals_from(ColumnType type, bool is_whole, uint64_t count, const double (&figures)[3]) {
  const auto& [sum, least, greatest] = figures;
  if (is_whole != holds_whole_numbers(type)) return std::nullopt;
  const auto values = static_cast<int64_t>(count);
  if (count == 0) return ColumnTotals();  // the figures are no extremes of anything
  if (holds_floats(type)) {
    if (!(least <= greatest)) return std::nullopt;
    return ColumnTotals{.floats = {values, FloatSum{sum}, {least}, {greatest}}};
  }
  const auto is_whole_number = [](double figure) { return is_exact(figure) && figure == std::trunc(figure); };
  if (!std::ranges::all_of(figures, is_whole_number)) return std::nullopt;
  const auto whole = [](double figure) { return static_cast<int64_t>(figure); };
  return ColumnTotals{.whole = {values, IntegerSum{whole(sum)}, {whole(least)}, {whole(greatest)}}};
}

Result<TableTotals> parse(const FileSchema& schema, Bytes file) {
  constexpr std::string_view kCut = "statistics are cut off";
  ByteReader reader(file);
  if (!reader.accept(kStatsMagic)) return invalid_data("no statistics");
  TableTotals totals(schema.columns.size());
  for (uint32_t entries = TRY(reader.read<uint32_t>(kCut)); entries > 0; --entries) {
    const std::string_view name = TRY(reader.text<uint16_t>(kCut));
    const uint64_t count = TRY(reader.read<uint64_t>(kCut));
    double figures[3];
    for (double& figure : figures) figure = TRY(reader.read<double>(kCut));
    const bool is_whole = TRY(reader.read<uint8_t>(kCut)) != 0;
    const std::optional<size_t> column = schema.column_index(name);
    if (column) totals[*column] = totals_from(schema.columns[*column].type, is_whole, count, figures);
  }
  return reader.at_end() ? Result<TableTotals>(std::move(totals)) : invalid_data("more than statistics");
}

}  // namespace

Result<ByteWriter> encode_statistics(const FileSchema& schema, const TableTotals& totals) {
  ByteWriter out;
  out.bytes(kStatsMagic);
  const size_t count_position = out.size();
  uint32_t count = 0;
  out.write<uint32_t>(count);
  for (size_t column = 0; column < totals.size(); ++column) {
    if (totals[column]) count += TRY(write_entry(schema.columns[column], *totals[column], out));
  }
  out.patch<uint32_t>(count_position, count);
  return out;
}

Status write_statistics_file(const Path& path, const FileSchema& schema, const TableTotals& totals, const File& table) {
  constexpr int64_t kNanoseconds = 1'000'000'000;
  const ByteWriter bytes = TRY(encode_statistics(schema, totals));
  const int64_t modified = TRY(table.stamp()).modified_ns;
  AtomicFile file = TRY(AtomicFile::create(path, table.path()));
  TRY(file.file().write_at(0, bytes.view()));
  const timespec times[] = {{0, UTIME_OMIT}, {modified / kNanoseconds, modified % kNanoseconds}};
  if (::futimens(file.file().descriptor(), times) != 0) return file_error(errno, path);
  return file.replace_target(Sync::None);
}

TableTotals decode_statistics(const FileSchema& schema, Bytes file) {
  return parse(schema, file).value_or(TableTotals(schema.columns.size()));
}

}  // namespace corvane
