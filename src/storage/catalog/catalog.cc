#include "storage/catalog/catalog.h"

#include <sys/resource.h>

#include <deque>

#include "storage/final_stamp.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

constexpr std::string_view kLockName = ".corv_tables.lock";
constexpr std::chrono::seconds kPatience(30);

// Selects the names that lead to the file `stem`.
auto named(std::string_view stem) {
  return [stem](std::string_view name) {
    // Where the two first differ, a character of the name must have been replaced.
    const auto differs = std::ranges::mismatch(stem, name).in1;
    return (differs == stem.end() || *differs == '_') && (name == stem || sanitized_name(name) == stem);
  };
}

const TableSchemaRegistry::Record* find_record(const TableSchemaRegistry& registry, std::string_view stem) {
  const auto found = std::ranges::find_if(registry.records, named(stem), &TableSchemaRegistry::Record::name);
  return found == registry.records.end() ? nullptr : &*found;
}

// Without `schema` the table has no record afterwards. False if it had none before.
bool replace_record(TableSchemaRegistry& registry, std::string_view name, const std::optional<std::string>& schema) {
  const auto* record = find_record(registry, sanitized_name(name));
  if (!record && !schema) return false;
  auto place = registry.records.end();
  if (record) place = registry.records.erase(registry.records.begin() + (record - registry.records.data()));
  if (schema) registry.records.insert(place, {std::string(name), *schema});
  return true;
}

bool withdraws(const TableSchemaRegistry& registry, std::string_view stem) {
  const auto withdrawn = [&](const auto& record) { return record.schema.empty() && named(stem)(record.name); };
  return std::ranges::any_of(registry.records, withdrawn);
}

// The table files that a name can lead to.
std::vector<std::string> scan_table_files(const Path& directory) {
  std::vector<std::string> stems;
  for (const DirectoryEntry& entry : list_directory(directory).value_or(std::vector<DirectoryEntry>())) {
    if (entry.is_directory || !entry.name.ends_with(kTableExtension)) continue;
    std::string stem = entry.name.substr(0, entry.name.size() - kTableExtension.size());
    if (!stem.empty() && stem.size() <= kLongestTableName && sanitized_name(stem) == stem) stems.push_back(stem);
  }
  std::ranges::sort(stems);
  return stems;
}

}  // namespace

size_t most_open_tables() {
  constexpr size_t kLeast = 64, kMost = 1024, kDescriptorsOfEach = 8;
  rlimit descriptors;
  if (getrlimit(RLIMIT_NOFILE, &descriptors) != 0) return kLeast;
  return std::clamp<size_t>(descriptors.rlim_cur / 2 / kDescriptorsOfEach, kLeast, kMost);
}

Result<CatalogLock> CatalogLock::acquire(const Path& directory) {
  CatalogLock lock;
  if (is_memory_path(directory)) {
    static ForkSafeMutex& all_in_memory = *new ForkSafeMutex;  // threads may outlive the statics
    lock.in_memory_ = std::unique_lock(all_in_memory);
    return lock;
  }
  TRY(make_directories(directory));
  lock.file_ = TRY(File::open(directory / kLockName, OpenMode::Create));
  TRY(lock.file_->lock(kPatience));
  return lock;
}

Catalog::Catalog(Path directory)
    : directory_(std::move(directory)),
      in_memory_(is_memory_path(directory_)),
      temporary_(is_temporary_directory(directory_)) {}

template <class Content>
Result<std::shared_ptr<const Content>> Catalog::read(Cached<Content>& cached, bool anew) {
  static const auto kEmpty = std::make_shared<const Content>();
  Cached<Content> known;
  {
    const std::lock_guard lock(mutex_);
    known = cached;
  }
  if (in_memory_ || temporary_) return known.content ? known.content : kEmpty;

  const Path path = directory_ / Content::kFileName;
  const auto now = std::chrono::system_clock::now();
  // The files are replaced whole. Should somebody have written into one instead, within a tick of the clock that dates
  // it, that is found once the tick is over.
  const auto is_known = [&](const FileStamp& stamp) {
    return stamp == known.stamp && (known.is_final || !is_stamp_final(stamp, now));
  };
  if (!anew && known.content) {
    const std::optional<FileStamp> stamp = TRY(stamp_of(path));
    if (!stamp) return kEmpty;
    if (is_known(*stamp)) return known.content;
  }
  std::optional<File> file = TRY(File::open_if_present(path, OpenMode::Read));
  if (!file) return kEmpty;
  const FileStamp stamp = TRY(file->stamp());  // of an open file, a network file system asks its server
  if (is_known(stamp)) {
    // Another build may write through a map, which the system dates late. No change may undo what that has listed.
    std::array<uint8_t, sizeof(Content::generation)> generation = {};
    TRY(file->read_at(Content::kGenerationOffset, generation));
    if (load<decltype(Content::generation)>(generation.data()) == known.content->generation) return known.content;
  }

  const auto content = std::make_shared<const Content>(TRY(Content::read(*file)));
  std::unique_lock lock(mutex_);
  cached = {content, std::make_shared<const File>(std::move(*file)), stamp, is_stamp_final(stamp, now)};
  lock.unlock();
  note_opened();
  return content;
}

template <class Content>
Status Catalog::store(Cached<Content>& cached, Content content, Sync sync) {
  ++content.generation;
  if (in_memory_) {
    auto stored = std::make_shared<const Content>(std::move(content));
    const std::lock_guard lock(mutex_);
    cached.content = std::move(stored);
    return {};
  }
  const Path path = directory_ / Content::kFileName;
  ByteWriter used;
  const uint64_t size = TRY(content.write(used, path));
  AtomicFile aside = TRY(AtomicFile::create(path));
  TRY(aside.file().write_at(0, used.view()));
  TRY(aside.file().resize(size));
  TRY(aside.replace_target(sync));
  const FileStamp stamp = TRY(aside.file().stamp());
  auto stored = std::make_shared<const Content>(std::move(content));
  std::unique_lock lock(mutex_);
  cached = {std::move(stored), std::make_shared<const File>(std::move(aside.file())), stamp};
  lock.unlock();
  note_opened();
  return {};
}

void Catalog::note_opened() {
  static ForkSafeMutex& mutex = *new ForkSafeMutex;  // threads may outlive the statics
  static auto& opened = *new std::deque<std::weak_ptr<Catalog>>;
  std::unique_lock lock(mutex);
  if (is_listed_) return;
  opened.push_back(weak_from_this());
  is_listed_ = true;
  for (const size_t most = most_open_tables(); opened.size() > most; lock.lock()) {
    const std::shared_ptr<Catalog> first = opened.front().lock();
    opened.pop_front();
    if (first) first->is_listed_ = false;
    lock.unlock();
    if (first) first->release();
  }
}

// A catalog that has never been changed is filled from the directory.
Result<std::shared_ptr<const TableCatalog>> Catalog::read_names(bool anew) {
  const auto catalog = TRY(read(names_, anew));
  if (catalog->generation > 0 || in_memory_ || temporary_) return catalog;
  const auto filled = std::make_shared<TableCatalog>(*catalog);
  for (std::string& stem : scan_table_files(directory_)) {
    if (std::ranges::none_of(catalog->slots, named(stem))) filled->slots.push_back(std::move(stem));
    filled->generation = 1;
  }
  return filled;
}

Result<CatalogEntry> Catalog::find(std::string_view stem) {
  // Creating and dropping change the two files in opposite orders: the names count if the records stood still.
  for (auto registry = TRY(read(schemas_, false));;) {
    const auto catalog = TRY(read_names(false));
    const uint32_t generation = std::exchange(registry, TRY(read(schemas_, false)))->generation;
    if (registry->generation != generation) continue;
    const auto* record = find_record(*registry, stem);
    return CatalogEntry{std::ranges::any_of(catalog->slots, named(stem)), withdraws(*registry, stem),
                        record ? record->schema : ""};
  }
}

Result<std::unordered_map<std::string, std::string>> Catalog::schemas() {
  std::unordered_map<std::string, std::string> schemas;
  const auto registry = TRY(read(schemas_, false));
  for (const auto& record : registry->records) schemas.try_emplace(sanitized_name(record.name), record.schema);
  return schemas;
}

Result<bool> Catalog::is_withdrawn(std::string_view stem) { return withdraws(*TRY(read(schemas_, false)), stem); }

Result<std::vector<std::string>> Catalog::taken_names() {
  std::vector<std::string> names = TRY(read_names(false))->slots;
  std::ranges::sort(names);
  names.erase(std::ranges::unique(names).begin(), names.end());
  std::erase(names, "");
  return names;
}

Result<std::vector<std::string>> Catalog::names() {
  std::vector<std::string> names = TRY(taken_names());
  const std::vector<std::string> withdrawn = TRY(withdrawn_names());
  std::erase_if(names,
                [&](const std::string& name) { return std::ranges::any_of(withdrawn, named(sanitized_name(name))); });
  return names;
}

Result<std::vector<std::string>> Catalog::withdrawn_names() {
  const auto registry = TRY(read(schemas_, false));
  std::vector<std::string> names;
  for (const auto& record : registry->records) {
    if (record.schema.empty()) names.push_back(record.name);
  }
  return names;
}

Result<uint64_t> Catalog::version() {
  for (;;) {
    const uint32_t generation = TRY(read(schemas_, false))->generation;
    // The generation alone begins again when the file is removed.
    const std::lock_guard lock(mutex_);
    if (schemas_.stamp) return generation + schemas_.stamp->modified_ns;
    if (generation == 0 || in_memory_) return generation;
  }
}

Status Catalog::store_name(std::string_view name, Sync sync) {
  TableCatalog catalog = *TRY(read_names(true));
  if (std::ranges::any_of(catalog.slots, named(sanitized_name(name)))) return {};
  catalog.add(std::string(name));
  return store(names_, std::move(catalog), sync);
}

Status Catalog::store_record(std::string_view name, const std::optional<std::string>& schema, Sync sync) {
  TableSchemaRegistry registry = *TRY(read(schemas_, true));
  return replace_record(registry, name, schema) ? store(schemas_, std::move(registry), sync) : Status();
}

Status Catalog::list(std::string_view name, Sync sync) {
  if (temporary_) return {};
  const CatalogLock lock = TRY(CatalogLock::acquire(directory_));
  return store_name(name, sync);
}

Status Catalog::add(std::string_view name, const std::optional<std::string>& schema, Sync sync,
                    const NameCheck* check) {
  if (temporary_) return {};
  const CatalogLock lock = TRY(CatalogLock::acquire(directory_));
  if (check) TRY((*check)());
  TRY(store_record(name, schema, sync));
  return store_name(name, sync);
}

Status Catalog::withdraw(std::span<const std::string> stems, Sync sync) {
  if (temporary_) return {};
  const CatalogLock lock = TRY(CatalogLock::acquire(directory_));
  TableSchemaRegistry registry = *TRY(read(schemas_, true));
  for (const std::string& stem : stems) replace_record(registry, stem, "");
  return store(schemas_, std::move(registry), sync);
}

Status Catalog::remove(std::string_view stem, Sync sync) {
  if (temporary_) return {};
  const CatalogLock lock = TRY(CatalogLock::acquire(directory_));
  TableCatalog catalog = *TRY(read_names(true));
  if (std::ranges::any_of(catalog.slots, named(stem))) {
    std::ranges::replace_if(catalog.slots, named(stem), std::string());
    TRY(store(names_, std::move(catalog), sync));
  }
  return store_record(stem, std::nullopt, sync);
}

Status Catalog::clear(std::span<const std::string> stems) {
  const CatalogLock lock = TRY(CatalogLock::acquire(directory_));
  const auto names = read_names(true);
  const auto registry = read(schemas_, true);
  if (names && registry) {
    TableCatalog others = **names;
    TableSchemaRegistry schemas = **registry;
    for (const std::string& stem : stems) {
      std::ranges::replace_if(others.slots, named(stem), std::string());
      replace_record(schemas, stem, std::nullopt);
    }
    if (!std::ranges::all_of(others.slots, &std::string::empty)) {
      TRY(store(names_, std::move(others), Sync::None));
      return store(schemas_, std::move(schemas), Sync::None);
    }
  }
  release();
  for (const std::string_view name :
       {TableCatalog::kFileName, std::string_view(".corv_tables.tmp"), TableSchemaRegistry::kFileName}) {
    TRY(remove_file(directory_ / name));
  }
  return {};
}

void Catalog::sweep(bool has_sign) {
  if (in_memory_ || (swept_.exchange(true) && !has_sign)) return;
  remove_stale_temp_files(directory_);
  if (refuse_link(directory_ / kFtsDirectory)) remove_stale_temp_files(directory_ / kFtsDirectory);
}

void Catalog::release() {
  swept_ = false;
  const std::lock_guard lock(mutex_);
  names_ = {};
  schemas_ = {};
}

}  // namespace corvane
