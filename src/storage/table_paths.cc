#include "storage/table_paths.h"

#include <unicode/utf8.h>

#include <chrono>

#include "base/numbers.h"
#include "base/open_directory.h"
#include "base/unicode.h"
#include "storage/leftovers.h"

namespace corvane {
namespace {

constexpr size_t kLongestFileStem = 200;
constexpr std::chrono::seconds kStaleAfter(60);

void append_sanitized(std::string& out, std::string_view name) {
  const size_t limit = out.size() + kLongestFileStem;
  for (size_t next = 0; next < name.size();) {
    const size_t start = next;
    UChar32 character;
    U8_NEXT(name.data(), next, name.size(), character);
    const bool kept = character == '-' || (character >= 0 && is_alphanumeric(character));
    const std::string_view piece = kept ? name.substr(start, next - start) : "_";
    if (out.size() + piece.size() > limit) break;
    out += piece;
  }
}

void append_component(std::string& path, std::string_view name) {
  if (!path.ends_with('/')) path += '/';
  append_sanitized(path, name);
}

std::string_view without(char quote, std::string_view text) {
  while (text.starts_with(quote)) text.remove_prefix(1);
  while (text.ends_with(quote)) text.remove_suffix(1);
  return text;
}

Status append_database(std::string& root, std::string_view database) {
  if (database.empty() || equals_ignoring_case(database, kDefaultDatabase)) return {};
  append_component(root, database);
  const std::string_view folder = std::string_view(root).substr(root.rfind('/') + 1);
  if (folder == kIndexDirectory || folder == kFtsDirectory) {
    return invalid_input("Database name '", database, "' is reserved");
  }
  return {};
}

Result<std::string> with_table(std::string directory, std::string_view name) {
  if (name.empty()) return invalid_input("Table name must not be empty");
  append_component(directory, name);
  return std::move(directory += kTableExtension);
}

struct Reference {
  std::optional<std::string_view> database;
  std::string_view table;
};

Reference split(std::string_view reference) {
  const std::string_view name = unquoted(reference);
  const size_t dot = name.find('.');
  if (dot == name.npos) return {std::nullopt, name};
  return {trim(name.substr(0, dot)), trim(name.substr(dot + 1))};
}

// Those of a table and its store may come without the two numbers, and their writers lock nothing.
bool is_unlocked_aside_name(std::string_view name) {
  return name.ends_with(concat(kTableExtension, ".tmp")) ||
         name.ends_with(concat(kTableExtension, suffix::kDeltaStore, ".tmp"));
}

// "<target>.<process>.<counter>.tmp", for a file of a table or one of the directory's own.
bool is_aside_name(std::string_view name) {
  if (!name.ends_with(".tmp")) return false;
  name.remove_suffix(4);
  for (int number = 0; number < 2; ++number) {
    const size_t dot = name.rfind('.');
    if (dot == name.npos || !parse_unsigned(name.substr(dot + 1))) return false;
    name = name.substr(0, dot);
  }
  using namespace suffix;
  const auto is_target = [&](std::string_view rest) { return name.ends_with(concat(kTableExtension, rest)); };
  constexpr std::string_view kReplaced[] = {
      "", kSideFile, kDeltaStore, kStatistics, kPlannerStatistics, kPlanFeedback, kRename};
  return name.starts_with(".corv_") || name.contains(".cfts") || name == "fts_config.json" ||
         std::ranges::any_of(kReplaced, is_target);
}

}  // namespace

Path normal_path(const Path& path) {
  Path normal = path.root_path();
  for (const Path& step : path.relative_path()) {
    if (step.empty() || step == ".") continue;
    if (step != "..") {
      normal /= step;
      continue;
    }
    std::error_code error;
    if (std::filesystem::is_symlink(normal, error)) {
      const Path target = std::filesystem::canonical(normal, error);
      if (!error) normal = target;
    }
    normal = normal.parent_path();
  }
  return normal;
}

std::string sanitized_name(std::string_view name) {
  std::string sanitized;
  append_sanitized(sanitized, name);
  return sanitized;
}

std::string_view unquoted(std::string_view reference) { return without('`', without('"', reference)); }

Result<Path> database_directory(const Path& root, std::string_view database) {
  std::string directory = root;
  TRY(append_database(directory, database));
  return directory;
}

Result<std::string> table_path_text(const Path& root, const Path& directory, std::string_view reference) {
  const auto [database, table] = split(reference);
  const std::string& start = (database ? root : directory).native();
  std::string path;
  path.reserve(start.size() + reference.size() + kTableExtension.size() + 2);
  path = start;
  if (database) TRY(append_database(path, *database));
  return with_table(std::move(path), table);
}

Result<Path> table_path(const Path& root, const Path& directory, std::string_view reference) {
  return TRY(table_path_text(root, directory, reference));
}

Result<TableName> resolve_table_name(const Path& root, const Path& directory, std::string_view reference) {
  Path path = TRY(table_path(root, directory, reference));
  return TableName{std::move(path), std::string(split(reference).table)};
}

Result<Path> temp_table_path(const Path& directory, std::string_view name) {
  return TRY(with_table(directory, unquoted(name)));
}

bool is_temporary_directory(const Path& directory) {
  return directory.filename() == kTemporaryDirectory || directory.parent_path().filename() == kTemporaryDirectory;
}

bool has_corv_tmp_entry(const Path& path) {
  return std::ranges::any_of(path, [](const Path& component) { return component.native() == kTemporaryDirectory; });
}

std::string table_name_of_path(const Path& table) { return table.stem(); }

Status remove_table_files(const Path& table) {
  using namespace suffix;
  TRY(remove_file(table));
  for (const std::string_view ending : {kLogCheckpoint, kLog, kSideFile, kSideFileMeta, kDeltaStore, kStatistics,
                                        kPlannerStatistics, kPlanFeedback, kIndexStale, kRename}) {
    TRY(remove_file(with_suffix(table, ending)));
  }
  for (const std::string_view ending : {".tmp", ".deltastore.tmp"}) TRY(remove_file(with_suffix(table, ending)));
  TRY(remove_tree(with_suffix(table, kBlobs)));
  return settle_removals(table.parent_path());
}

void remove_stale_temp_files(const Path& directory) {
  const auto limit = std::chrono::system_clock::now().time_since_epoch() - kStaleAfter;
  const auto is_aside = [](const DirectoryEntry& entry) {
    return is_unlocked_aside_name(entry.name) || is_aside_name(entry.name);
  };
  for_each_leftover(directory, is_aside, [&](const DirectoryEntry& entry) {
    const Path path = directory / entry.name;
    const std::optional<FileStamp> stamp = stamp_of(path).value_or(std::nullopt);
    const bool is_unlocked = is_unlocked_aside_name(entry.name);
    if (!stamp || (is_unlocked && std::chrono::nanoseconds(stamp->modified_ns) > limit)) return;
    const Result<File> file = File::open(path, OpenMode::Write);
    if (file && file->lock({})) (void)remove_file(path);
  });
}

}  // namespace corvane
