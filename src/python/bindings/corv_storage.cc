#include "python/bindings/corv_storage.h"

#include "python/values.h"
#include "query/executor/context/table_names.h"
#include "storage/engine/database.h"
#include "storage/index/index_maintenance.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

struct StorageObject {
  PyObject head;
  CorvStorage* storage;
};

constexpr std::string_view kDescription = R"(CorvStorage - On-demand columnar storage engine

This storage engine uses V4 format (.corv) for persistence and supports:
- On-demand column reading (only loads requested columns)
- On-demand row range reading (only loads requested rows)
- Soft delete with deleted bitmap
- Full SQL query support via CorvExecutor
- Cross-platform file locking for concurrent access safety
  - Read operations use shared locks (multiple readers allowed)
  - Write operations use exclusive locks (single writer)
- Multi-database support: named databases stored in subdirectories)";

const Signature& constructor_signature() {
  static const Signature signature(R"(CorvStorage(path, drop_if_exists=False, durability="fast"))", kDescription);
  return signature;
}

DurabilityLevel durability_named(std::string_view name) {
  const auto found = std::ranges::find(kDurabilityNames, ascii_lower(name));
  if (found == std::end(kDurabilityNames)) {
    raise(PyExc_ValueError, "Invalid durability level '", name, "'. Must be 'fast', 'safe', or 'max'");
  }
  return static_cast<DurabilityLevel>(found - kDurabilityNames);
}

PyObject* new_storage(PyTypeObject* type, PyObject* positional, PyObject* keywords) {
  return call_guarded([&] {
    const Signature& signature = constructor_signature();
    std::array<PyObject*, 3> arguments;
    signature.match(positional, keywords, arguments);
    const auto path = signature.argument<PathText>(0, arguments[0]);
    const auto drop_if_exists = signature.argument<bool>(1, arguments[1]);
    const DurabilityLevel durability = durability_named(signature.argument<std::string_view>(2, arguments[2]));
    if (path.contains('\0')) raise(PyExc_ValueError, "embedded null byte");

    const Path root = without_interpreter_lock([&] { return open_root(path, drop_if_exists); });
    nb::object self = owned(type->tp_alloc(type, 0));
    reinterpret_cast<StorageObject*>(self.ptr())->storage = new CorvStorage(root, durability);
    return self;
  });
}

// A subclass may hand the constructor's arguments on.
int initialize_storage(PyObject*, PyObject*, PyObject*) { return 0; }

void delete_storage(PyObject* self) {
  PyTypeObject* type = Py_TYPE(self);
  delete reinterpret_cast<StorageObject*>(self)->storage;
  type->tp_free(self);
  Py_DECREF(type);
}

}  // namespace

std::optional<ColumnType> CalledTable::type_of(std::string_view column) const {
  const FileSchemaPtr schema = snapshot()->schema();
  const std::optional<size_t> index = schema->column_index(column);
  return index ? std::optional(schema->columns[*index].type) : std::nullopt;
}

FileSchemaPtr CalledTable::plain_schema() const {
  return run([&]() -> Result<FileSchemaPtr> {
    // While no process has begun a write, a look at the files would tell nothing new.
    const SnapshotPtr known = state().certain_epoch() ? state().known_snapshot() : nullptr;
    const KeyedTable table = TRY(KeyedTable::of(target_.table, known ? known : TRY(state().snapshot())));
    const auto is_free = [](const SchemaColumn& column) { return column.constraints == ColumnConstraints(); };
    const std::vector<SchemaColumn>& columns = table.schema().columns;
    if (columns.empty() || !std::ranges::all_of(columns, is_free)) return nullptr;
    const Result<IndexCatalogPtr> indexes = table.secondary_indexes();
    return indexes && (*indexes)->empty() ? table.snapshot()->schema() : nullptr;
  });
}

void CalledTable::require_existence() const {
  if (!unlocked(Work::Storage, [&] { return state().exists(); })) raise(PyExc_ValueError, "Table not found: ", name_);
}

void CalledTable::raise_failure(const Error& error, Work work) const {
  if (error.kind == ErrorKind::NotFound) require_existence();
  raise_error(error, work);
}

CorvStorage::CorvStorage(const Path& root, DurabilityLevel durability)
    : session({.root = root, .directory = root, .durability = durability}) {}

CalledTable CorvStorage::current_table() {
  const auto state = session.state();
  if (!state->table) raise(PyExc_ValueError, "No table selected. Call create_table() or use_table() first.");
  if (state != resolved_state_.lock()) {
    resolved_table_ = unlocked(
        Work::Storage, [&] -> Result<TablePtr> { return open_table(TRY(resolve_table_path(*state->table, *state))); });
    resolved_state_ = state;
  }
  return {*state->table, resolved_table_, state->durability};
}

CalledTable CorvStorage::table_named(std::string_view name) {
  SessionState state = *session.state();
  state.table.reset();  // only in a statement may "default" stand for it
  const Result<Path> path = without_interpreter_lock([&] { return resolve_table_path(name, state); });
  if (!path && path.error().kind != ErrorKind::InvalidData)
    raise(PyExc_ValueError, "Table not found: ", unquoted(name));
  CalledTable table(std::string(unquoted(name)), open_table(or_raise(path, Work::Storage)), state.durability);
  table.require_existence();
  return table;
}

bool CorvStorage::has_pending_overlay_writes() {
  if (!session.state()->table) return false;
  const CalledTable table = current_table();
  const SnapshotPtr present = table.snapshot();
  return present->buffered_rows() > 0 || (present == unflushed_state.lock() && table.plain_schema());
}

Session CorvStorage::session_apart() const {
  SessionState state = *session.state();
  state.transaction.reset();
  return Session(std::move(state));
}

void read_self(PyObject* self, CorvStorage*& out) { out = reinterpret_cast<StorageObject*>(self)->storage; }

nb::object make_storage_type() {
  static Methods methods;
  for (const Methods& some :
       {database_methods(), table_methods(), store_methods(), row_methods(), filtered_read_methods(), blob_methods(),
        sql_methods(), temp_table_methods(), vector_methods(), text_search_methods()}) {
    methods.insert(methods.end(), some.begin(), some.end());
  }
  methods.emplace_back();
  PyType_Slot slots[] = {
      {Py_tp_doc, const_cast<char*>(constructor_signature().docstring())},
      {Py_tp_new, reinterpret_cast<void*>(new_storage)},
      {Py_tp_init, reinterpret_cast<void*>(initialize_storage)},
      {Py_tp_dealloc, reinterpret_cast<void*>(delete_storage)},
      {Py_tp_methods, methods.data()},
      {},
  };
  PyType_Spec spec{"corvane._core.CorvStorage", sizeof(StorageObject), 0, Py_TPFLAGS_DEFAULT | Py_TPFLAGS_BASETYPE,
                   slots};
  return owned(PyType_FromSpec(&spec));
}

}  // namespace corvane
