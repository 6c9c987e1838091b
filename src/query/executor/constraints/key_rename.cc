#include "query/executor/constraints/key_rename.h"

#include "storage/commit/rewrite.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

Path note_path(const Path& parent) { return with_suffix(parent, suffix::kRename); }

Status write_note(const Path& parent, const alter::RenameColumn& rename) {
  ByteWriter note;
  TRY(note.text<uint16_t>(rename.old_name, "column name"));
  TRY(note.text<uint16_t>(rename.new_name, "column name"));
  return replace_file(note_path(parent), note.view(), Sync::All, parent);
}

// The rename of the note, if there is one and `parent` has come so far.
Result<std::optional<alter::RenameColumn>> noted_rename(const TableSnapshot& parent) {
  const Path path = note_path(parent.path());
  if (parent.in_memory() || !TRY(stamp_of(path))) return std::nullopt;  // most writes end here, in a microsecond
  const std::optional<BufferPtr> file = TRY(read_file(path));
  if (!file) return std::nullopt;
  const std::string truncated = concat("rename note ", path, " is truncated");
  ByteReader note((*file)->span_as<uint8_t>());
  alter::RenameColumn rename;
  rename.old_name = TRY(note.text<uint16_t>(truncated));
  rename.new_name = TRY(note.text<uint16_t>(truncated));
  // A write may have brought another column by either name since, but further back.
  const std::optional<size_t> now = parent.schema()->column_index(rename.new_name);
  const std::optional<size_t> other = parent.schema()->column_index(rename.old_name);
  if (!now || (other && *other < *now)) return std::nullopt;
  return rename;
}

Status rename_in_children(const TablePtr& parent, std::span<const TablePtr> children, TableLocks& locks,
                          const alter::RenameColumn& rename) {
  for (const TablePtr& child : children) {
    WriteScope& scope = locks.scope(child);
    FileSchema schema = *scope.snapshot()->schema();
    if (!rename_in_foreign_keys(schema, child->path(), parent->path(), rename)) continue;
    TRY(change_schema(scope, std::move(schema)));
  }
  return {};
}

}  // namespace

Result<std::string> referenced_column(const TableSnapshot& parent, const ForeignKey& key) {
  const std::optional<alter::RenameColumn> rename = TRY(noted_rename(parent));
  return rename && rename->old_name == key.column ? rename->new_name : key.column;
}

bool rename_in_foreign_keys(FileSchema& schema, const Path& child, const Path& parent,
                            const alter::RenameColumn& rename) {
  bool renamed = false;
  for (SchemaColumn& column : schema.columns) {
    std::optional<ForeignKey>& key = column.constraints.foreign_key;
    if (!key || key->column != rename.old_name || parent_path(child, *key) != parent) continue;
    key->column = rename.new_name;
    renamed = true;
  }
  return renamed;
}

Status rename_with_children(const TablePtr& parent, std::span<const TablePtr> children, TableLocks& locks,
                            const alter::RenameColumn& rename, FunctionRef<Status()> rename_in_parent) {
  if (children.empty() || parent->in_memory()) {
    TRY(rename_in_parent());
    return rename_in_children(parent, children, locks, rename);
  }
  TRY(write_note(parent->path(), rename));
  const Status renamed = rename_in_parent();
  // The note stands in for children that can't follow now.
  std::ignore = finish_interrupted_rename(parent, children, locks);
  return renamed;
}

Result<bool> has_interrupted_rename(const TableBackend& parent) {
  return !parent.in_memory() && TRY(stamp_of(note_path(parent.path())));
}

Status finish_interrupted_rename(const TablePtr& parent, std::span<const TablePtr> children, TableLocks& locks) {
  if (const auto rename = TRY(noted_rename(*locks.scope(parent).snapshot()))) {
    TRY(rename_in_children(parent, children, locks, *rename));
  }
  return remove_file(note_path(parent->path()));
}

}  // namespace corvane
