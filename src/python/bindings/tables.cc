// The methods that change the columns and settings of the current table, or tell its state.
#include "python/bindings/corv_storage.h"
#include "python/type_names.h"
#include "query/executor/ddl/alter_table.h"
#include "storage/commit/rewrite.h"
#include "storage/engine/database.h"
#include "storage/index/index_maintenance.h"

namespace corvane {
namespace {

void alter(CorvStorage& self, const AlterTableOp& operation) {
  const CalledTable table = self.current_table();
  table.run([&] { return alter_table(table.target().table, table.target().durability, operation); });
}

void add_table_column(CorvStorage& self, std::string name, std::string_view type) {
  const DataType data_type = type_for_added_column(type, name);
  alter(self, alter::AddColumn{std::move(name), data_type});
}

void drop_table_column(CorvStorage& self, std::string name) { alter(self, alter::DropColumn{std::move(name)}); }

void rename_table_column(CorvStorage& self, std::string name, std::string new_name) {
  alter(self, alter::RenameColumn{std::move(name), std::move(new_name)});
}

void create_companion(CorvStorage& self, const std::string& source, const std::string& target,
                      std::string_view codec_name) {
  const VectorCodec codec = codec_named(codec_name);
  const CalledTable table = self.current_table();
  table.run(
      [&] { return create_quantized_column(table.target().table, table.target().durability, source, target, codec); });
}

void drop_companion(CorvStorage& self, const std::string& target) {
  const CalledTable table = self.current_table();
  table.run([&] { return drop_quantized_column(table.target().table, table.target().durability, target); });
}

bool is_indexed(CorvStorage& self) {
  const CalledTable table = self.current_table();
  return table.read([&](const SnapshotPtr&) -> Result<bool> { return has_secondary_indexes(table.state()); });
}

void flush(CorvStorage& self) {
  const CalledTable table = self.current_table();
  table.run([&] { return flush_table(table.target().table, table.target().durability); });
  if (self.unflushed_state.lock() == table.state().known_snapshot()) self.unflushed_state.reset();
}

void set_auto_flush(CorvStorage& self, uint64_t rows, uint64_t bytes) {
  self.auto_flush = {rows, bytes};
  self.current_table().state().set_auto_flush({rows, bytes});
}

std::pair<uint64_t, uint64_t> get_auto_flush(CorvStorage& self) {
  return {self.auto_flush.rows, self.auto_flush.bytes};
}

constexpr std::string_view kCompressionNames[] = {"none", "lz4", "zstd"};

Compression compression_named(std::string_view name) {
  if (equals_ignoring_case(name, "zstandard")) return Compression::Zstd;
  const auto found = std::ranges::find(kCompressionNames, ascii_lower(name));
  if (found == std::end(kCompressionNames)) {
    raise(PyExc_ValueError, "Invalid compression type '", name, "'. Use 'none', 'lz4', or 'zstd'.");
  }
  return static_cast<Compression>(found - kCompressionNames);
}

bool set_table_compression(CorvStorage& self, std::string_view name) {
  const Compression compression = compression_named(name);
  const CalledTable table = self.current_table();
  return table.run(
      [&] -> Result<bool> {
        WriteScope scope = TRY(WriteScope::begin(table.target().table, table.target().durability));
        return set_compression(scope, compression);
      },
      Work::Sql);
}

std::string_view get_compression(CorvStorage& self) {
  const CalledTable table = self.current_table();
  const SnapshotPtr snapshot = table.run([&] { return table.state().snapshot(); }, Work::Sql);
  return kCompressionNames[std::to_underlying(compression_of(*snapshot))];
}

uint64_t row_count(CorvStorage& self) { return self.current_table().snapshot()->row_count(); }
uint64_t count_live_rows(CorvStorage& self) { return row_count(self); }
uint64_t fast_row_count(CorvStorage& self) { return row_count(self); }
uint64_t row_count_for(CorvStorage& self, std::string_view name) {
  return self.table_named(name).snapshot()->row_count();
}

nb::object path_of_table(CorvStorage& self, std::string_view name) {
  return owned(PyUnicode_DecodeFSDefault(self.table_named(name).state().path().c_str()));
}

uint64_t table_epoch(CorvStorage& self) {
  const CalledTable table = self.current_table();
  return table.read([&](const SnapshotPtr&) { return table.state().epoch(); });
}

bool has_buffered_rows(CorvStorage& self) {
  return self.session.state()->table && self.current_table().snapshot()->buffered_rows() > 0;
}

// An open transaction sees its own changes, and none that others have made since.
bool has_unwritten_state(CorvStorage& self) {
  const auto state = self.session.state();
  return state->table && (state->transaction || self.has_pending_overlay_writes());
}

std::optional<uint64_t> stable_table_epoch(CorvStorage& self) {
  if (!self.session.state()->table || has_unwritten_state(self)) return std::nullopt;
  return table_epoch(self);
}

uint64_t estimate_memory_bytes(CorvStorage& self) {
  return self.current_table().read([](const SnapshotPtr& table) -> Result<uint64_t> {
    const uint64_t in_memory = table->estimate_memory_bytes();
    if (in_memory > 0 || !table->has_file()) return in_memory;
    return TRY(stamp_of(table->path())).value_or(FileStamp()).size;
  });
}

Names list_fields(CorvStorage& self) {
  const SnapshotPtr table = self.current_table().snapshot();
  Names names;
  for (const SchemaColumn& column : table->schema()->columns) names.push_back(column.name);
  return names;
}

std::optional<std::string_view> get_column_dtype(CorvStorage& self, std::string_view name) {
  const SnapshotPtr table = self.current_table().snapshot();
  const auto column = table->schema()->column_index(name);
  if (!column) return std::nullopt;
  return name_of(info(table->schema()->columns[*column].type).reported);
}

}  // namespace

Methods table_methods() {
  return {
      method<add_table_column>("add_column($self, column_name, column_type)"),
      method<drop_table_column>("drop_column($self, column_name)"),
      method<rename_table_column>("rename_column($self, old_name, new_name)"),
      method<create_companion>("create_quantized_column($self, source_column, target_column, codec)"),
      method<drop_companion>("drop_quantized_column($self, target_column)"),
      method<is_indexed>("has_secondary_indexes($self)"),
      method<flush>("flush($self)"),
      method<set_auto_flush>("set_auto_flush($self, rows=0, bytes=0)"),
      method<get_auto_flush>("get_auto_flush($self)"),
      method<set_table_compression>("set_compression($self, compression)"),
      method<get_compression>("get_compression($self)"),
      method<row_count>("row_count($self)"),
      method<count_live_rows>("count_rows($self)"),
      method<fast_row_count>("fast_row_count($self)"),
      method<row_count_for>("fast_row_count_for($self, table_name)"),
      method<path_of_table>("resolve_table_path_for_count($self, table_name)"),
      method<table_epoch>("_table_epoch($self)"),
      method<stable_table_epoch>("_stable_table_epoch($self)",
                                 "Return the current table epoch only when this client has no buffered\n"
                                 "write state that could make a cached analytical result incomplete.\n"
                                 "Combining both checks keeps the Python result-cache hit path to one FFI\n"
                                 "call while retaining the same visibility contract."),
      method<has_buffered_rows>("has_pending_memtable_rows($self)"),
      method<has_unwritten_state>("has_pending_overlay_writes($self)"),
      method<estimate_memory_bytes>("estimate_memory_bytes($self)"),
      method<list_fields>("list_fields($self)"),
      method<get_column_dtype>("get_column_dtype($self, column_name)"),
  };
}

}  // namespace corvane
