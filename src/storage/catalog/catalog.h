// Which tables a directory has, and the schemas that they were created with. The files are drawn in catalog_files.h.
#pragma once

#include <atomic>
#include <unordered_map>

#include "base/fork.h"
#include "base/functional.h"
#include "storage/catalog/catalog_files.h"

namespace corvane {

// Held while anything is changed that belongs to a directory as a whole; it excludes threads as it does processes.
// It is taken after a table's lock, and never held while rows are written.
class CatalogLock {
 public:
  // Makes the directory if it is missing. Waits 30 seconds for another process.
  static Result<CatalogLock> acquire(const Path& directory);

 private:
  CatalogLock() = default;

  std::optional<File> file_;
  std::unique_lock<ForkSafeMutex> in_memory_;
};

// How many tables may be open, and how many catalogs. Half of the descriptors that the process may have are for other
// things.
size_t most_open_tables();

// Whether a new table may have its name: tables share their names with the views of their directory.
using NameCheck = FunctionRef<Status()>;

// What a directory's catalog and schema registry say of one table.
struct CatalogEntry {
  bool listed = false;
  // Its schema record is empty: it is being dropped, or has yet to be filled. It does not exist, whatever files are
  // there, and if nobody holds its lock the work was interrupted.
  bool withdrawn = false;
  std::string schema;  // as stored; empty when there is none
};

// Tables are found by the stem of their file. Both files are replaced whole, so reading takes no lock.
// The temporary directory has no catalog: nothing is listed there, and changes do nothing.
class Catalog : public std::enable_shared_from_this<Catalog> {
 public:
  explicit Catalog(Path directory);

  Result<CatalogEntry> find(std::string_view stem);
  // The schema records of all tables, by the stems of their files.
  Result<std::unordered_map<std::string, std::string>> schemas();
  Result<bool> is_withdrawn(std::string_view stem);
  // Sorted, without withdrawn tables.
  Result<std::vector<std::string>> names();
  Result<std::vector<std::string>> withdrawn_names();
  // Sorted, also those of tables that are being created or dropped.
  Result<std::vector<std::string>> taken_names();
  // Differs from an earlier answer when a table with columns has been created, or any dropped. One `stat`.
  Result<uint64_t> version();

  // Changes are made under the lock of the table that they concern.

  // Adds `name` to the catalog, unless it is there.
  Status list(std::string_view name, Sync sync);
  // Writes the schema record, then the name. Without `schema` the table has no record; an empty one withdraws it.
  // `check` is asked under the directory's lock, and may refuse the name.
  Status add(std::string_view name, const std::optional<std::string>& schema, Sync sync,
             const NameCheck* check = nullptr);
  // All of these tables at one moment.
  Status withdraw(std::span<const std::string> stems, Sync sync);
  // Removes the name, then the schema record.
  Status remove(std::string_view stem, Sync sync);
  // Removes withdrawn tables at one moment. If they are the last, or the catalog is damaged, both of its files go: that
  // needs no room on disk.
  Status clear(std::span<const std::string> stems);

  // Removes what killed processes have left in the directory. Without a sign of one, that is only looked for once, and
  // again after `release`.
  void sweep(bool has_sign = false);

  // Forgets what was read; in memory that is the catalog itself.
  void release();

 private:
  friend class BackendCache;

  template <class Content>
  struct Cached {
    std::shared_ptr<const Content> content;
    std::shared_ptr<const File> file;  // stays open, so that no other file gets its inode
    std::optional<FileStamp> stamp;
    bool is_final = false;  // see `is_stamp_final`
  };

  template <class Content>
  Result<std::shared_ptr<const Content>> read(Cached<Content>& cached, bool anew);
  template <class Content>
  Status store(Cached<Content>& cached, Content content, Sync sync);
  // After one of its files has been opened: of too many catalogs, the one that was opened first is released.
  void note_opened();

  Result<std::shared_ptr<const TableCatalog>> read_names(bool anew);
  Status store_name(std::string_view name, Sync sync);
  Status store_record(std::string_view name, const std::optional<std::string>& schema, Sync sync);

  const Path directory_;
  const bool in_memory_;
  const bool temporary_;
  std::atomic<bool> swept_ = false;
  bool is_listed_ = false;  // by `note_opened`, once, however often it is released and opened again
  ForkSafeMutex mutex_;
  Cached<TableCatalog> names_;
  Cached<TableSchemaRegistry> schemas_;
};

}  // namespace corvane
