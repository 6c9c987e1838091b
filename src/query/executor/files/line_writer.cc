#include "query/executor/files/line_writer.h"

#include "data/distinct_names.h"
#include "query/executor/files/cell_texts.h"

namespace corvane {
namespace {

// So many rows become text column by column, and are then put together while they are in the cache.
constexpr int64_t kMostRowsAtOnce = crossover(1024);
// Of all columns. Each cell has room for the longest number, which can take 300 times as much as most.
constexpr int64_t kMostCellsAtOnce = 64 << 10;

// The cells of one column of a batch, a stretch at a time.
class ColumnCells {
 public:
  // Each entry of a small dictionary becomes text once.
  Status begin(ArrayPtr array, CellWriter& writer) {
    array_ = std::move(array);
    if (array_->type_id() != arrow::Type::DICTIONARY) return {};
    const ArrayPtr& entries = static_cast<const arrow::DictionaryArray&>(*array_).dictionary();
    if (entries->length() <= array_->length()) return writer.add_rows(*entries, entries_);
    array_ = TRY(plain(array_));
    return {};
  }

  Result<const CellTexts*> stretch(int64_t first, int64_t count, CellWriter& writer) {
    cells_.clear();
    const ArrayPtr rows = array_->Slice(first, count);
    if (rows->type_id() == arrow::Type::DICTIONARY) {
      add_dictionary_rows(*rows, entries_, cells_);
    } else {
      TRY(writer.add_rows(*rows, cells_));
    }
    return &cells_;
  }

 private:
  ArrayPtr array_;
  CellTexts entries_;
  CellTexts cells_;
};

// A column as the loop over the rows needs it.
struct Strand {
  std::string_view before;
  const char* text;
  const size_t* ends;
};

void weave(std::span<const Strand> strands, std::string_view line_end, int64_t rows, char* out) {
  for (int64_t row = 0; row < rows; ++row) {
    for (const auto [before, text, ends] : strands) {
      out = CellTexts::copy({text + ends[row], text + ends[row + 1]}, CellTexts::copy(before, out));
    }
    out = CellTexts::copy(line_end, out);
  }
}

}  // namespace

LineWriter LineWriter::delimited(const arrow::Schema& schema, std::string delimiter) {
  LineWriter writer;
  writer.names_ = schema.field_names();
  for (int index = 0; index < schema.num_fields(); ++index) writer.columns_.push_back({index, index ? delimiter : ""});
  writer.delimiter_ = std::move(delimiter);
  writer.line_end_ = "\n";
  return writer;
}

LineWriter LineWriter::json_lines(const arrow::Schema& schema) {
  std::map<std::string, int> sorted;
  for (const std::string& name : distinct_names(schema.field_names())) sorted.emplace(name, sorted.size());
  LineWriter writer;
  for (const auto& [name, index] : sorted) {
    std::string before = writer.columns_.empty() ? "{" : ",";
    append_json_string(before, name);
    writer.columns_.push_back({index, before + ':'});
  }
  writer.line_end_ = sorted.empty() ? "{}\n" : "}\n";
  return writer;
}

void LineWriter::write_header(ByteWriter& out) const {
  if (delimiter_.empty()) return;
  CellWriter writer(delimiter_, columns_.size() == 1);
  CellTexts names;
  for (const Column& column : columns_) {
    writer.add_text(names_[column.index], names);
    out.bytes(column.before);
    out.bytes(names[column.index]);
  }
  out.bytes(line_end_);
}

Status LineWriter::write_rows(const arrow::RecordBatch& batch, ByteWriter& out) const {
  const size_t width = columns_.size();
  CellWriter writer(delimiter_, width == 1);
  std::vector<ColumnCells> columns(width);
  CellTexts between;
  for (size_t index = 0; index < width; ++index) {
    TRY(columns[index].begin(batch.column(columns_[index].index), writer));
    between.add(columns_[index].before);
  }
  between.add(line_end_);

  std::vector<Strand> strands(width);
  const int64_t rows_at_once = std::clamp<int64_t>(kMostCellsAtOnce / std::max<int64_t>(width, 1), 1, kMostRowsAtOnce);
  for (int64_t first = 0; first < batch.num_rows(); first += rows_at_once) {
    const int64_t rows = std::min(rows_at_once, batch.num_rows() - first);
    size_t size = rows * between.bytes();
    for (size_t index = 0; index < width; ++index) {
      const CellTexts* cells = TRY(columns[index].stretch(first, rows, writer));
      strands[index] = {between[index], cells->text(), cells->ends()};
      size += cells->bytes();
    }
    weave(strands, between[width], rows, reinterpret_cast<char*>(out.extend(size + CellTexts::kCopyBlock)));
    out.truncate(out.size() - CellTexts::kCopyBlock);
  }
  return {};
}

}  // namespace corvane
