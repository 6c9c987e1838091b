#include "storage/wal/decision_file.h"

#include "base/numbers.h"
#include "storage/leftovers.h"
#include "storage/table_paths.h"
#include "storage/wal/wal.h"

namespace corvane {
namespace {

constexpr std::string_view kPrefix = ".corv_commit.";

std::string name_of(uint64_t token) { return concat(kPrefix, token); }

// A named database lies in the root, so the root is the directory above, unless one of the tables lies in it.
Path common_directory(std::span<const Path> tables) {
  const Path first = tables[0].parent_path();
  if (std::ranges::all_of(tables, [&](const Path& table) { return table.parent_path() == first; })) return first;
  const Path above = first.parent_path();
  const auto lies_in_root = [&](const Path& table) { return table.parent_path().parent_path() == first; };
  return std::ranges::any_of(tables, lies_in_root) ? first : above;
}

// Whether the log still has the records that were decided.
bool needs_decision(const Path& table, uint64_t token) {
  const Result<LogContent> log = read_log(table);
  if (!log) return true;
  return std::ranges::any_of(log->records, [&](const RowChangeRecord& record) {
    return record.type == RecordType::Marker && record.row_id == token;
  });
}

}  // namespace

Result<DecisionFile> DecisionFile::prepare(std::span<const Path> tables, uint64_t token, bool sync) {
  const Path directory = common_directory(tables);
  std::string list;
  for (const Path& table : tables) list += table.lexically_relative(directory).native() + '\n';
  Path path = directory / name_of(token);
  AtomicFile file = TRY(AtomicFile::create(path));
  TRY(file.file().write_at(0, as_bytes(list)));
  return DecisionFile(std::move(file), std::move(path), sync ? Sync::All : Sync::Unordered);
}

bool DecisionFile::is_placed() const {
  const Result<std::optional<FileStamp>> stamp = stamp_of(path_);
  return !stamp || *stamp;
}

Result<bool> was_decided(const Path& table, uint64_t token) {
  const std::string name = name_of(token);
  const Path directory = table.parent_path();
  for (const Path& place : {directory, directory.parent_path()}) {
    if (!TRY(stamp_of(place / name))) continue;
    TRY(sync_directory(place));
    return true;
  }
  return false;
}

void remove_finished_decisions(const Path& directory) {
  const auto is_decision = [](const DirectoryEntry& entry) { return entry.name.starts_with(kPrefix); };
  for_each_leftover(directory, is_decision, [&](const DirectoryEntry& entry) {
    const std::optional<uint64_t> token = parse_unsigned(std::string_view(entry.name).substr(kPrefix.size()));
    const Path path = directory / entry.name;
    const std::optional<BufferPtr> list = read_file(path).value_or(std::nullopt);
    if (!token || !list) return;
    bool is_needed = false;
    for (std::string_view rest = as_text((*list)->span_as<uint8_t>()); !rest.empty();) {
      const std::string_view name = rest.substr(0, rest.find('\n'));
      rest.remove_prefix(std::min(name.size() + 1, rest.size()));
      const bool is_path = !name.contains('\0');  // a power cut may have left zeros
      is_needed |= is_path && needs_decision(directory / name, *token);
    }
    if (!is_needed) (void)remove_file(path);
  });
}

}  // namespace corvane
