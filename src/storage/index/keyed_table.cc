#include "storage/index/keyed_table.h"

#include "data/array_value.h"
#include "data/text_size.h"
#include "storage/on_demand/mmap_scan/scan.h"

namespace corvane {
namespace {

// An index of a million rows costs as much as some twenty scans for a few values. A process that takes turns with
// another loses its indexes at every turn, and is better off without.
constexpr int kScansBeforeIndex = 16;
constexpr int64_t kMostValuesPerScan = 256;

// A key of several columns has the text of each, however many rows share it. So many bytes of it are held at a time.
constexpr uint64_t kMostKeyText = 16 << 20;

enum class Vectors : uint8_t { AsKeys, AsNull };

Result<KeyIndexPtr> build_index(const SnapshotPtr& table, const KeyColumns& columns, ScanPredicate filter,
                                Vectors vectors = Vectors::AsKeys) {
  const auto index = std::make_shared<KeyIndex>(table->path());
  KeyList entries;
  if (filter.keeps_all()) entries.reserve(table->row_count());
  ScanRequest request{.filter = std::move(filter)};
  for (const size_t column : columns) request.columns.push_back(column + 1);
  request.columns.push_back(0);
  const auto add = [&](const BatchPtr& rows) -> Status {
    arrow::ArrayVector key(rows->columns().begin(), rows->columns().end() - 1);
    for (ArrayPtr& column : key) {
      if (vectors == Vectors::AsNull && as_vector_type(*column->type())) {
        column = std::make_shared<arrow::NullArray>(column->length());
      }
    }
    entries.add(key, values_of<RowId>(*rows->columns().back()), KeyList::Nulls::KeepInParts);
    return is_too_long(entries) ? index->add(std::exchange(entries, {})) : Status();
  };
  const uint64_t most_text = columns.size() > 1 ? kMostKeyText : UINT64_MAX;
  TRY(for_each_batch(*TRY(scan(table, std::move(request))), QueryContext(), [&](const BatchPtr& rows) -> Result<Flow> {
    TRY(cut_by_text(rows, most_text, add));
    return Flow::Continue;
  }));
  TRY(index->add(std::move(entries)));
  return index;
}

// Whether keys of several columns might take far more memory than the rows that bring them.
bool repeats_much_text(const RowChanges& changes) {
  uint64_t bytes = 0;
  for (const BatchPtr& rows : changes.new_rows) bytes += coded_text_size(*rows);
  for (const CellChanges& changed : changes.changed) {
    for (const ArrayPtr& cells : changed.values) bytes += cells->data()->dictionary ? text_size(*cells) : 0;
  }
  return bytes > kMostKeyText;
}

// Whether a scan's test for equality is that of keys; it isn't for NaN.
bool scans_like_a_key(const arrow::DataType& type) { return type.id() == arrow::Type::INT64 || is_text(type); }

}  // namespace

struct KeyedTable::Knowledge {
  struct OfKey {
    KeyColumns columns;
    KeyIndexPtr index;
    int scans = 0;  // that have stood in for the index
  };

  OfKey& of(const KeyColumns& columns) {
    const auto found = std::ranges::find(keys, columns, &OfKey::columns);
    return found != keys.end() ? *found : keys.emplace_back(OfKey{columns});
  }

  ForkSafeMutex mutex;
  std::vector<OfKey> keys;
  // Whoever changes the catalog has changed the table file just before, so the next snapshot is another one.
  IndexCatalogPtr catalog;
  // Whether it was read under the table's lock. A reader may have found it where a change of columns that was
  // interrupted has left it, and the next writer has to end that.
  bool is_settled = false;
};

struct KeyedTable::Slot {
  ForkSafeMutex mutex;
  std::weak_ptr<const TableSnapshot> snapshot;
  std::shared_ptr<Knowledge> known;
  // Until a write has ended, readers come with this one. They must not displace what is known of the next.
  std::weak_ptr<const TableSnapshot> previous;
};

KeyedTable::KeyedTable(TablePtr table, SnapshotPtr snapshot, std::shared_ptr<Knowledge> known)
    : table_(std::move(table)), snapshot_(std::move(snapshot)), known_(std::move(known)) {}

KeyedTable KeyedTable::of_present(TablePtr table, SnapshotPtr snapshot) {
  const auto slot = table->slot<Slot>();
  const std::lock_guard lock(slot->mutex);
  if (slot->snapshot.lock() == snapshot) return KeyedTable(std::move(table), std::move(snapshot), slot->known);
  auto known = std::make_shared<Knowledge>();
  if (slot->previous.lock() != snapshot) {
    slot->snapshot = snapshot;
    slot->known = known;
  }
  return KeyedTable(std::move(table), std::move(snapshot), std::move(known));
}

Result<KeyedTable> KeyedTable::of(const TablePtr& table) { return of_present(table, TRY(table->snapshot())); }

Result<KeyedTable> KeyedTable::of(const TablePtr& table, const SnapshotPtr& read) {
  const auto slot = table->slot<Slot>();
  {
    const std::lock_guard lock(slot->mutex);
    if (slot->snapshot.lock() == read) return KeyedTable(table, read, slot->known);
  }
  if (TRY(table->snapshot()) == read) return of_present(table, read);
  return KeyedTable(table, read, std::make_shared<Knowledge>());
}

Result<KeyedTable> KeyedTable::of(WriteScope& scope) {
  KeyedTable keyed = of_present(scope.table().shared_from_this(), scope.snapshot());
  if (const std::lock_guard lock(keyed.known_->mutex); keyed.known_->is_settled) return keyed;
  auto catalog = std::make_shared<const IndexCatalog>(TRY(read_index_catalog(scope)));
  const std::lock_guard lock(keyed.known_->mutex);
  keyed.known_->catalog = std::move(catalog);
  keyed.known_->is_settled = true;
  return keyed;
}

void KeyedTable::expect_catalog(const IndexCatalog& catalog) const {
  auto next = std::make_shared<const IndexCatalog>(catalog);
  const std::lock_guard lock(known_->mutex);
  known_->catalog.swap(next);
}

void KeyedTable::catalog_changed(WriteScope& scope) const {
  auto next = std::make_shared<Knowledge>();
  {
    const std::lock_guard lock(known_->mutex);
    next->keys = known_->keys;
  }
  const auto slot = table_->slot<Slot>();
  const std::lock_guard lock(slot->mutex);
  slot->snapshot = scope.snapshot();
  slot->known.swap(next);
}

void KeyedTable::forget(WriteScope& scope) {
  const auto slot = scope.table().slot<Slot>();
  const std::lock_guard lock(slot->mutex);
  slot->snapshot.reset();
}

Result<IndexCatalogPtr> KeyedTable::secondary_indexes() const {
  if (const std::lock_guard lock(known_->mutex); known_->catalog) return known_->catalog;
  const std::optional<uint64_t> epoch = table_->certain_epoch();
  const bool is_present = epoch && table_->known_snapshot() == snapshot_;
  Result<IndexCatalog> read = read_index_catalog(*table_, schema());
  const bool belongs = is_present && table_->certain_epoch() == epoch;
  if (!read && !belongs) read = read_index_catalog_for_any_state(*table_, schema());
  auto catalog = std::make_shared<const IndexCatalog>(TRY(std::move(read)));
  if (belongs) {
    const std::lock_guard lock(known_->mutex);
    if (!known_->catalog) known_->catalog = catalog;
  }
  return catalog;
}

Result<KeyIndexPtr> KeyedTable::index(const KeyColumns& columns) const {
  if (const std::lock_guard lock(known_->mutex); const KeyIndexPtr& kept = known_->of(columns).index) return kept;
  KeyIndexPtr built = TRY(build_index(snapshot_, columns, ScanPredicate()));
  const std::lock_guard lock(known_->mutex);
  return known_->of(columns).index = std::move(built);
}

Result<KeyIndexPtr> KeyedTable::index_for_file(const KeyColumns& columns) const {
  const auto holds_vectors = [&](size_t column) { return is_vector(schema().columns[column].type); };
  if (std::ranges::any_of(columns, holds_vectors)) return build_index(snapshot_, columns, {}, Vectors::AsNull);
  if (const std::lock_guard lock(known_->mutex); const KeyIndexPtr& kept = known_->of(columns).index) return kept;
  return build_index(snapshot_, columns, {});
}

Result<KeyIndexPtr> KeyedTable::index_if_worthwhile(const KeyColumns& columns) const {
  {
    const std::lock_guard lock(known_->mutex);
    Knowledge::OfKey& key = known_->of(columns);
    if (key.index || ++key.scans <= kScansBeforeIndex) return key.index;
  }
  return index(columns);
}

Result<KeyIndexPtr> KeyedTable::index_for(const KeyColumns& columns, const arrow::ArrayVector& values) const {
  // The write that asks may bring the column itself.
  if (std::ranges::max(columns) >= schema().columns.size()) return std::make_shared<const KeyIndex>(Path());
  const TypePtr& type = snapshot_->arrow_schema()->field(columns[0] + 1)->type();
  int64_t count = 0;
  for (const ArrayPtr& piece : values) count += piece->length();
  if (count > kMostValuesPerScan || !scans_like_a_key(*type)) return index(columns);
  if (KeyIndexPtr whole = TRY(index_if_worthwhile(columns))) return whole;

  std::vector<Value> sought;
  for (const ArrayPtr& piece : values) {
    for (int64_t row = 0; row < piece->length(); ++row) {
      if (piece->IsValid(row)) sought.push_back(TRY(value_at(*piece, row)));
    }
  }
  if (sought.empty()) return std::make_shared<const KeyIndex>(Path());
  return build_index(snapshot_, columns,
                     ScanPredicate::test(columns[0] + 1, TRY(ColumnPredicate::in_list(type, sought))));
}

Result<std::optional<int64_t>> KeyedTable::greatest(size_t column, std::span<const RowId> except) const {
  if (except.size() == snapshot_->row_count()) return std::nullopt;
  if (const KeyIndexPtr whole = TRY(except.empty() ? index_if_worthwhile({column}) : index({column}))) {
    const std::optional<Key> last = whole->last(except);
    return last ? std::optional(integer_of(*last)) : std::nullopt;
  }
  std::optional<int64_t> greatest;
  const SourcePtr rows = TRY(scan(snapshot_, {.columns = {static_cast<int>(column) + 1}}));
  TRY(for_each_batch(*rows, QueryContext(), [&](const BatchPtr& batch) -> Result<Flow> {
    for (const std::optional<int64_t> value : static_cast<const arrow::Int64Array&>(*batch->column(0))) {
      greatest = std::max(greatest, value);
    }
    return Flow::Continue;
  }));
  return greatest;
}

Result<bool> KeyedTable::repeats_key(const KeyColumns& columns) const {
  std::vector<TypePtr> types;
  for (const size_t column : columns) types.push_back(snapshot_->arrow_schema()->field(column + 1)->type());
  std::vector<Value> parts;
  std::optional<Key> last;
  bool repeats = false;
  TRY(TRY(index(columns))->for_each([&](Key key, RowId) -> Result<Flow> {
    if (std::exchange(last, key) != key) return Flow::Continue;
    read_parts(key, types, parts);
    repeats = std::ranges::none_of(parts, &Value::is_null);
    return repeats ? Flow::Stop : Flow::Continue;
  }));
  return repeats;
}

Result<bool> KeyedTable::would_repeat_key(const KeyColumns& columns, const RowChanges& changes) const {
  const auto writes_key = [&](const CellChanges& changed) { return touches(changed, columns); };
  if (changes.new_rows.empty() && std::ranges::none_of(changes.changed, writes_key)) return false;
  WrittenKeys keys(*this, columns);
  TRY(keys.add(changes));
  return keys.repeat();
}

Result<std::shared_ptr<KeyedTable::Knowledge>> KeyedTable::knowledge_after(const RowChanges& changes,
                                                                           RowId first_id) const {
  auto next = std::make_shared<Knowledge>();
  {
    const std::lock_guard lock(known_->mutex);
    next->keys = known_->keys;
    next->catalog = known_->catalog;
    next->is_settled = known_->is_settled;
  }
  for (Knowledge::OfKey& key : next->keys) {
    if (key.columns.size() > 1 && key.index && repeats_much_text(changes)) key.index = nullptr;
    if (!key.index) continue;
    KeyChanges keys = TRY(KeyChanges::of(*snapshot_, changes, first_id, key.columns, KeyList::Nulls::KeepInParts));
    if (keys.leaving.empty() && keys.entering.size() == 0) continue;
    key.index = std::make_shared<const KeyIndex>(key.index->with(std::move(keys.leaving), std::move(keys.entering)));
  }
  return next;
}

Result<KeyedTable> KeyedTable::with_changes(const RowChanges& changes, RowId first_id) const {
  SnapshotPtr next = TRY(snapshot_->with_changes(changes, first_id));
  return KeyedTable(table_, std::move(next), TRY(knowledge_after(changes, first_id)));
}

Status KeyedTable::hand_on(WriteScope& scope, const RowChanges& changes, RowId first_id) const {
  std::shared_ptr<Knowledge> known = TRY(knowledge_after(changes, first_id));
  const auto slot = table_->slot<Slot>();
  const std::lock_guard lock(slot->mutex);
  slot->previous = snapshot_;
  slot->snapshot = scope.snapshot();
  slot->known.swap(known);
  return {};
}

Result<KeyChanges> KeyChanges::of(const TableSnapshot& table, const RowChanges& changes, RowId first_id,
                                  const KeyColumns& columns, KeyList::Nulls nulls) {
  KeyChanges keys;
  keys.leaving = changes.deleted;
  if (const int64_t new_rows = count_rows(changes.new_rows)) keys.entering.reserve(new_rows);
  for (const CellChanges& changed : changes.changed) {
    if (!touches(changed, columns)) continue;
    const arrow::ArrayVector cells = TRY(finished_cells(table, changed, columns));
    keys.leaving.insert(keys.leaving.end(), changed.ids.begin(), changed.ids.end());
    keys.entering.add(cells, changed.ids, nulls);
  }
  for (size_t row = 0; const BatchPtr& rows : changes.new_rows) {
    const arrow::ArrayVector cells = columns_of(*rows, columns);
    if (changes.new_ids.empty()) {
      keys.entering.add(cells, first_id + row, nulls);
    } else {
      keys.entering.add(cells, std::span(changes.new_ids).subspan(row, rows->num_rows()), nulls);
    }
    row += rows->num_rows();
  }
  if (!std::ranges::is_sorted(keys.leaving)) std::ranges::sort(keys.leaving);
  TRY(keys.entering.sort());
  return keys;
}

Status WrittenKeys::add(const RowChanges& part) {
  const auto add_keys = [&](const arrow::ArrayVector& cells) -> Status {
    latest_.add(cells, RowId{0}, KeyList::Nulls::Skip);
    if (rows_ <= kMostValuesPerScan) first_column_.push_back(cells[0]);
    rows_ += cells[0]->length();
    if (!is_too_long(latest_)) return {};
    const size_t size = latest_.size();
    TRY(entering_.add(std::exchange(latest_, {})));
    latest_.reserve(size);
    return {};
  };
  if (latest_.size() == 0) latest_.reserve(count_rows(part.new_rows));
  leaving_.insert(leaving_.end(), part.deleted.begin(), part.deleted.end());
  for (const CellChanges& changed : part.changed) {
    if (!touches(changed, columns_)) continue;
    leaving_.insert(leaving_.end(), changed.ids.begin(), changed.ids.end());
    TRY(add_keys(TRY(finished_cells(*table_.snapshot(), changed, columns_))));
  }
  for (const BatchPtr& rows : part.new_rows) TRY(add_keys(columns_of(*rows, columns_)));
  return {};
}

Result<bool> WrittenKeys::repeat() {
  TRY(entering_.add(std::exchange(latest_, {})));
  std::ranges::sort(leaving_);
  const bool has_others = rows_ > 0 && leaving_.size() < table_.snapshot()->row_count();
  const KeyIndexPtr stored = has_others ? TRY(table_.index_for(columns_, first_column_)) : nullptr;
  bool repeats = false;
  std::optional<Key> last;
  TRY(entering_.for_each([&](Key key, RowId) -> Result<Flow> {
    repeats = std::exchange(last, key) == key || (stored && stored->find(key, leaving_));
    return repeats ? Flow::Stop : Flow::Continue;
  }));
  return repeats;
}

}  // namespace corvane
