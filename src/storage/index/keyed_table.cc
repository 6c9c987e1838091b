#include "storage/index/keyed_table.h"

#include <chrono>
#include <map>

#include "base/background.h"
#include "base/caught.h"
#include "data/array_value.h"
#include "data/text_size.h"
#include "storage/on_demand/mmap_scan/scan.h"
#include "storage/on_demand/mmap_scan/segment_extremes.h"
#include "storage/on_demand/snapshot/file_state.h"

namespace corvane {
namespace {

// To build an index takes as long as some 140 scans of a column of texts for a few values, 250 of one of random integers,
// and 600 where the rows are in the order of the key or have few values.
constexpr int kScansBeforeIndex = 256;
// How long an index takes for each row, on few cores. A scan of a large table that takes longer than others counts as
// several: for many texts, or where it finds a good part of the rows.
constexpr std::chrono::nanoseconds kTimePerRow(256);
constexpr uint64_t kLargeTable = 100'000;
// While one thread builds it, the others go on with scans. After so many of these, one tries again.
constexpr int kScansPerBuild = 16 * kScansBeforeIndex;
// An index that was known until a write of this process changed most of its keys is soon wanted again.
constexpr int kScansBeforeRebuild = 8;
constexpr int64_t kMostValuesPerScan = 4096;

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

// Whether a scan's test for equality is that of keys; it isn't for NaN.
bool scans_like_a_key(const arrow::DataType& type) {
  return type.id() == arrow::Type::INT64 || arrow::is_temporal(type.id()) || is_text(type);
}

// Whether `earlier` has segments of which `now` has no state.
bool has_other_segments(const TableSnapshot& earlier, const TableSnapshot& now) {
  const SegmentList &before = earlier.segments(), &after = now.segments();
  for (size_t place = before.mismatch(after, 0); place < before.size(); place = before.mismatch(after, place + 1)) {
    if (place >= after.size() || before[place].origin() != after[place].origin()) return true;
  }
  return false;
}

// What `index` holds of `before`, brought to `after`. Null where that can't be.
KeyIndexPtr brought_to(const TableSnapshot& after, const KeyIndex& index, const TableSnapshot& before,
                       const KeyColumns& columns) {
  KeyIndexPtr next;
  const Status followed = caught([&]() -> Status {
    std::optional<KeyChanges> keys = TRY(KeyChanges::between(before, after, columns));
    if (keys) next = std::make_shared<const KeyIndex>(index.with(std::move(keys->leaving), std::move(keys->entering)));
    return {};
  });
  return followed ? next : nullptr;
}

// The greatest value of an integer column in some rows.
Result<std::optional<int64_t>> greatest_in(const TableSnapshot& table, std::span<const RowsOfSegment> rows,
                                           size_t column) {
  std::optional<int64_t> greatest;
  for (const RowsOfSegment& some : rows) {
    const Selection live = some.live_in(table);
    if (live.empty()) continue;
    const bool is_run = live.back() - live.front() + 1 == live.size();  // as new rows are; then nothing is copied
    const RowChoice chosen = is_run ? RowChoice(live.front(), live.size()) : RowChoice(RowSpan(live));
    const ArrayPtr values = TRY(table.column(some.segment, column + 1, chosen));
    for (const std::optional<int64_t> value : static_cast<const arrow::Int64Array&>(*values)) {
      greatest = std::max(greatest, value);
    }
  }
  return greatest;
}

Result<std::optional<int64_t>> greatest_in(const TableSnapshot& table, size_t column) {
  std::optional<int64_t> greatest;
  // The newest rows mostly have the greatest, and the zone maps of the others say so.
  for (size_t place = table.segment_count(); place-- > 0;) {
    const Segment& segment = table.segment(place);
    const ScanPredicate::Extremes extremes = extremes_in(table, segment, column + 1);
    if (extremes && greatest && extremes->second.as_int64() <= *greatest) continue;
    const ArrayPtr values = TRY(table.column(place, column + 1, {0, segment.rows()}));
    for (uint32_t row = 0; row < segment.rows(); ++row) {
      if (segment.is_deleted(row) || values->IsNull(row)) continue;
      greatest = std::max(greatest, std::optional(values_of<int64_t>(*values)[row]));
    }
  }
  return greatest;
}

// Whether all numbers in the first column are.
bool are_greater(const KeyPieces& keys, int64_t than) {
  return std::ranges::all_of(keys, [&](const arrow::ArrayVector& piece) {
    if (piece[0]->null_count() == piece[0]->length()) return true;
    const auto& some = static_cast<const arrow::Int64Array&>(*piece[0]);
    return std::all_of(some.begin(), some.end(),
                       [&](std::optional<int64_t> number) { return !number || *number > than; });
  });
}

std::optional<int64_t> last_number(const KeyIndex& index, std::span<const RowId> except) {
  const std::optional<Key> last = index.last(except);
  return last ? std::optional(integer_of(*last)) : std::nullopt;
}

}  // namespace

// What is known of one state of a table, for all who read that.
struct KeyedTable::Knowledge {
  // A fact holds for `rows`: those of this state, or of another until somebody needs it here. Null where none is known.
  template <class Fact>
  struct Known {
    KeyColumns columns;
    SnapshotPtr rows;
    Fact fact;
  };
  template <class Fact>
  using Facts = std::vector<Known<Fact>>;

  explicit Knowledge(const SnapshotPtr& state) : state(state), basis(basis_of(*state)) {}

  // What is still known when the table has come to another state.
  std::shared_ptr<Knowledge> carried_to(const SnapshotPtr& next_state) {
    auto next = std::make_shared<Knowledge>(next_state);
    const std::lock_guard lock(mutex);
    next->indexes = indexes;
    for (const Known<KeyIndexPtr>& known : moved) {
      if (!has_other_segments(*known.rows, *next_state)) entry(next->indexes, known.columns) = known;
    }
    next->greatest = greatest;
    next->searched = searched;
    if (has_basis_of(*next)) {
      next->catalog = catalog;
      next->is_settled = is_settled;
    }
    return next;
  }

  template <class Fact>
  Known<Fact> find(const Facts<Fact>& facts, const KeyColumns& columns) {
    const std::lock_guard lock(mutex);
    const auto found = std::ranges::find(facts, columns, &Known<Fact>::columns);
    return found == facts.end() ? Known<Fact>() : *found;
  }

  template <class Fact>
  void keep(Facts<Fact>& facts, Known<Fact> known) {
    const std::lock_guard lock(mutex);
    std::swap(entry(facts, known.columns), known);  // what was there is let go after the mutex
  }

  // The columns of the facts that keep a file or memory which `table` has let go.
  template <class Fact>
  std::vector<KeyColumns> find_left_behind(const Facts<Fact>& facts, const TableSnapshot& table) {
    std::vector<KeyColumns> found;
    const std::lock_guard lock(mutex);
    for (const Known<Fact>& known : facts) {
      if (known.rows && has_other_segments(*known.rows, table)) found.push_back(known.columns);
    }
    return found;
  }

  // The indexes as the steps of a write have moved them so far.
  Facts<KeyIndexPtr> latest_indexes() {
    const std::lock_guard lock(mutex);
    Facts<KeyIndexPtr> latest = indexes;
    for (const Known<KeyIndexPtr>& known : moved) entry(latest, known.columns) = known;
    return latest;
  }

  bool has_basis_of(const Knowledge& other) const { return basis.lock() == other.basis.lock(); }

  const std::weak_ptr<const TableSnapshot> state;
  const std::weak_ptr<const void> basis;  // the table file's footer, or the schema of a table without a file

  ForkSafeMutex mutex;
  Facts<KeyIndexPtr> indexes;
  Facts<KeyIndexPtr> moved;  // for the state that a write is about to show
  Facts<int64_t> greatest;   // of integer columns that have a value
  SnapshotPtr searched;      // see `last_searched`
  IndexCatalogPtr catalog;   // Whoever changes it has changed the basis just before.
  // Whether it was read under the table's lock. A reader may have found it where a change of columns that was
  // interrupted has left it, and the next writer has to end that.
  bool is_settled = false;

 private:
  template <class Fact>
  static Known<Fact>& entry(Facts<Fact>& facts, const KeyColumns& columns) {
    const auto found = std::ranges::find(facts, columns, &Known<Fact>::columns);
    return found == facts.end() ? facts.emplace_back(Known<Fact>{columns}) : *found;
  }

  static std::shared_ptr<const void> basis_of(const TableSnapshot& state) {
    if (state.has_file()) return state.files().base;
    return state.schema();
  }
};

struct KeyedTable::Slot {
  ForkSafeMutex mutex;
  std::shared_ptr<Knowledge> latest;  // of the state that was last asked for
  std::map<KeyColumns, int> scans;    // that have stood in for an index
};

KeyedTable::KeyedTable(TablePtr table, SnapshotPtr snapshot, std::shared_ptr<Knowledge> known)
    : table_(std::move(table)), snapshot_(std::move(snapshot)), known_(std::move(known)) {}

KeyedTable KeyedTable::of_present(TablePtr table, SnapshotPtr snapshot) {
  const auto slot = table->slot<Slot>();
  std::shared_ptr<Knowledge> known, outdated;  // which is let go after the mutex
  {
    const std::lock_guard lock(slot->mutex);
    known = slot->latest;
    if (!known || known->state.lock() != snapshot) {
      outdated = std::exchange(known, known ? known->carried_to(snapshot) : std::make_shared<Knowledge>(snapshot));
      slot->latest = known;
    }
  }
  const KeyedTable present(std::move(table), std::move(snapshot), std::move(known));
  if (outdated) present.take_indexes_along();
  return present;
}

void KeyedTable::take_indexes_along() const {
  for (const KeyColumns& columns : known_->find_left_behind(known_->indexes, *snapshot_)) known_index(columns);
  for (const KeyColumns& column : known_->find_left_behind(known_->greatest, *snapshot_)) known_greatest(column[0]);
}

Result<KeyedTable> KeyedTable::of(const TablePtr& table) { return of_present(table, TRY(table->snapshot())); }

Result<KeyedTable> KeyedTable::of(const TablePtr& table, const SnapshotPtr& read) {
  const auto slot = table->slot<Slot>();
  {
    const std::lock_guard lock(slot->mutex);
    if (slot->latest && slot->latest->state.lock() == read) return KeyedTable(table, read, slot->latest);
  }
  const KeyedTable present = TRY(of(table));
  return present.snapshot_ == read ? present : KeyedTable(table, read, present.known_->carried_to(read));
}

Result<KeyedTable> KeyedTable::of(WriteScope& scope) {
  KeyedTable keyed = of_present(scope.table().shared_from_this(), scope.snapshot());
  if (const std::lock_guard lock(keyed.known_->mutex); keyed.known_->is_settled) return keyed;
  keyed.expect_catalog(TRY(read_index_catalog(scope)));
  return keyed;
}

void KeyedTable::expect_catalog(const IndexCatalog& catalog) const {
  auto next = std::make_shared<const IndexCatalog>(catalog);
  const std::lock_guard lock(known_->mutex);
  known_->catalog.swap(next);
  known_->is_settled = true;
}

void KeyedTable::forget(WriteScope& scope) {
  const auto slot = scope.table().slot<Slot>();
  std::shared_ptr<Knowledge> forgotten;
  const std::lock_guard lock(slot->mutex);
  forgotten.swap(slot->latest);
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

std::optional<KeyedTable> KeyedTable::latest_state() const {
  const auto slot = table_->slot<Slot>();
  const std::lock_guard lock(slot->mutex);
  const SnapshotPtr state = slot->latest && slot->latest != known_ ? slot->latest->state.lock() : nullptr;
  return state ? std::optional(KeyedTable(table_, state, slot->latest)) : std::nullopt;
}

KeyIndexPtr KeyedTable::known_index(const KeyColumns& columns) const {
  const auto [found, rows, known] = known_->find(known_->indexes, columns);
  if (known && rows == snapshot_) return known;
  if (!known && !found.empty()) return nullptr;  // it couldn't follow to here
  const std::optional<KeyedTable> latest = latest_state();
  const SnapshotPtr latest_rows = latest ? latest->known_->find(latest->known_->indexes, columns).rows : nullptr;
  if (!known && !latest_rows) return nullptr;
  KeyIndexPtr index;
  // What was built since a transaction began is known to the latest state alone.
  if (!known || latest_rows == rows) {
    if (const KeyIndexPtr followed = latest->known_index(columns)) {
      index = brought_to(*snapshot_, *followed, *latest->snapshot_, columns);
    }
  }
  // Since a transaction began, others may have changed more than can be taken back.
  if (!index && known) index = brought_to(*snapshot_, *known, *rows, columns);
  known_->keep(known_->indexes, {columns, index ? snapshot_ : nullptr, index});
  return index;
}

Result<KeyIndexPtr> KeyedTable::index(const KeyColumns& columns) const {
  if (KeyIndexPtr known = known_index(columns)) return known;
  const Result<KeyIndexPtr> built = build_index(snapshot_, columns, ScanPredicate());
  if (built) known_->keep(known_->indexes, {columns, snapshot_, *built});
  const auto slot = table_->slot<Slot>();
  std::shared_ptr<Knowledge> latest;
  {
    const std::lock_guard lock(slot->mutex);
    slot->scans.erase(columns);
    latest = slot->latest;
    if (built && latest && !latest->find(latest->indexes, columns).rows) {
      latest->keep(latest->indexes, {columns, snapshot_, *built});
    }
  }
  // The table may have come further meanwhile.
  if (const SnapshotPtr now = latest ? latest->state.lock() : nullptr; now && now != snapshot_) {
    KeyedTable(table_, now, latest).take_indexes_along();
  }
  return built;
}

Result<KeyIndexPtr> KeyedTable::index_for_file(const KeyColumns& columns) const {
  const auto holds_vectors = [&](size_t column) { return is_vector(schema().columns[column].type); };
  if (std::ranges::any_of(columns, holds_vectors)) return build_index(snapshot_, columns, {}, Vectors::AsNull);
  if (KeyIndexPtr known = known_index(columns)) return known;
  return build_index(snapshot_, columns, {});
}

Result<KeyIndexPtr> KeyedTable::index_if_worthwhile(const KeyColumns& columns, Building building) const {
  if (KeyIndexPtr known = known_index(columns)) return known;
  const auto slot = table_->slot<Slot>();
  const auto [scans, is_latest] = [&] {
    const std::lock_guard lock(slot->mutex);
    return std::pair(++slot->scans[columns], slot->latest == known_);
  }();
  if (scans % kScansPerBuild != kScansBeforeIndex) return nullptr;
  // A transaction that has written holds no lock, and may be too far from the latest state to find there what is built in
  // the background. Nor does a forked child have such work, though it keeps what is known of a table in memory.
  const bool is_shared = is_latest || table_->is_held_here();
  if (building == Building::HoldsUpNobody && !table_->in_memory() && is_shared) {
    const auto build = [table = *this, columns] { std::ignore = caught([&] { return table.index(columns); }); };
    if (run_in_background(table_->path(), build)) return nullptr;
  }
  return index(columns);
}

void KeyedTable::follow_move(TableBackend& table, const TableSnapshot& from, const SnapshotPtr& to) {
  if (from.row_count() != to->row_count()) return;  // a COMMIT hides the new rows until its last step
  const auto slot = table.slot<Slot>();
  const std::shared_ptr<Knowledge> latest = [&] {
    const std::lock_guard lock(slot->mutex);
    return slot->latest;
  }();
  if (!latest) return;
  for (const auto& [columns, rows, index] : latest->latest_indexes()) {
    if (!rows || !has_other_segments(*rows, *to)) continue;
    if (KeyIndexPtr next = brought_to(from, *index, *rows, columns)) {
      latest->keep(latest->moved, {columns, to, std::move(next)});
    } else {
      const std::lock_guard lock(slot->mutex);
      slot->scans[columns] = kScansBeforeIndex - kScansBeforeRebuild;
    }
  }
}

void KeyedTable::follow(WriteScope& scope) { of_present(scope.table().shared_from_this(), scope.snapshot()); }

Result<KeyIndexPtr> KeyedTable::index_for(const KeyColumns& columns, const KeyPieces& keys) const {
  // The write that asks may bring the column itself.
  if (std::ranges::max(columns) >= schema().columns.size()) return std::make_shared<const KeyIndex>(Path());
  int64_t count = 0;
  for (const arrow::ArrayVector& piece : keys) count += piece[0]->length();
  const arrow::DataType& first = *type_of(columns[0]);
  if (count > kMostValuesPerScan || !scans_like_a_key(first)) return index(columns);
  if (first.id() == arrow::Type::INT64) {
    const std::optional<int64_t> greatest = known_greatest(columns[0]);
    if (greatest && are_greater(keys, *greatest)) return std::make_shared<const KeyIndex>(Path());
  }
  if (KeyIndexPtr whole = TRY(index_if_worthwhile(columns, Building::HoldsUpNobody))) return whole;

  // All columns are tested, as the first may have few values: devices, where the second is the time.
  std::vector<ScanPredicate> tests;
  for (size_t part = 0; part < columns.size(); ++part) {
    const TypePtr& type = type_of(columns[part]);
    if (!scans_like_a_key(*type)) continue;
    std::vector<Value> sought;
    for (const arrow::ArrayVector& piece : keys) {
      for (int64_t row = 0; row < piece[part]->length(); ++row) {
        if (piece[part]->IsValid(row)) sought.push_back(TRY(value_at(*piece[part], row)));
      }
    }
    if (sought.empty()) return std::make_shared<const KeyIndex>(Path());
    tests.push_back(ScanPredicate::test(columns[part] + 1, TRY(ColumnPredicate::in_list(type, sought))));
  }
  const auto begin = std::chrono::steady_clock::now();
  KeyIndexPtr some = TRY(build_index(snapshot_, columns, ScanPredicate::all_of(std::move(tests))));
  count_scan(columns, std::chrono::steady_clock::now() - begin);
  return some;
}

// One has been counted before.
void KeyedTable::count_scan(const KeyColumns& columns, std::chrono::nanoseconds taken) const {
  const auto time_of_index = kTimePerRow * std::max(snapshot_->row_count(), kLargeTable);
  const int64_t further = kScansBeforeIndex * taken / time_of_index;
  const auto slot = table_->slot<Slot>();
  const std::lock_guard lock(slot->mutex);
  int& scans = slot->scans[columns];
  if (scans < kScansBeforeIndex) {
    scans = static_cast<int>(std::min<int64_t>(kScansBeforeIndex - 1, scans + further));
  }
}

Result<std::optional<int64_t>> KeyedTable::greatest(size_t column, std::span<const RowId> except) const {
  if (except.size() == snapshot_->row_count()) return std::nullopt;
  if (!except.empty()) return last_number(*TRY(index({column})), except);
  if (const std::optional<int64_t> known = known_greatest(column)) return known;
  const KeyIndexPtr whole = TRY(index_if_worthwhile({column}, Building::HoldsUpNobody));
  const std::optional<int64_t> greatest = whole ? last_number(*whole, {}) : TRY(greatest_in(*snapshot_, column));
  if (greatest) known_->keep(known_->greatest, {{column}, snapshot_, *greatest});
  return greatest;
}

std::optional<int64_t> KeyedTable::known_greatest(size_t column) const {
  const auto [_, state, before] = known_->find(known_->greatest, {column});
  if (!state) return std::nullopt;
  if (state == snapshot_) return before;
  // Not a start for the way to here: others may have added greater values since a transaction began.
  if (const std::optional<KeyedTable> latest = latest_state()) latest->known_greatest(column);
  const auto follow = [&]() -> Result<std::optional<int64_t>> {
    const std::optional<SnapshotDifference> rows = changed_rows(*state, *snapshot_, {column});
    if (!rows) return std::nullopt;
    const std::optional<int64_t> come = TRY(greatest_in(*snapshot_, rows->after, column));
    if (come >= before) return come;
    // Where a row with the greatest value has left, the next one may be anywhere.
    const std::optional<int64_t> gone = TRY(greatest_in(*state, rows->before, column));
    return gone < before ? std::optional(before) : std::nullopt;
  };
  const std::optional<int64_t> greatest = caught(follow).value_or(std::nullopt);
  known_->keep(known_->greatest, {{column}, greatest ? snapshot_ : nullptr, greatest.value_or(0)});
  return greatest;
}

Result<bool> KeyedTable::repeats_key(const KeyColumns& columns) const {
  std::vector<TypePtr> types;
  for (const size_t column : columns) types.push_back(type_of(column));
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

SnapshotPtr KeyedTable::last_searched() const {
  const std::lock_guard lock(known_->mutex);
  return known_->searched;
}

void KeyedTable::note_searched() const {
  SnapshotPtr searched = snapshot_;
  const std::lock_guard lock(known_->mutex);
  known_->searched.swap(searched);
}

Result<KeyedTable> KeyedTable::with_changes(const RowChanges& changes, RowId first_id) const {
  SnapshotPtr next = TRY(snapshot_->with_changes(changes, first_id));
  return KeyedTable(table_, next, known_->carried_to(next));
}

Status WrittenKeys::add(const RowChanges& part) {
  const auto add_keys = [&](const arrow::ArrayVector& cells) -> Status {
    latest_.add(cells, RowId{0}, KeyList::Nulls::Skip);
    if (rows_ <= kMostValuesPerScan) first_keys_.push_back(cells);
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
  const KeyIndexPtr stored = has_others ? TRY(table_.index_for(columns_, first_keys_)) : nullptr;
  bool repeats = false;
  std::optional<Key> last;
  TRY(entering_.for_each([&](Key key, RowId) -> Result<Flow> {
    repeats = std::exchange(last, key) == key || (stored && stored->find(key, leaving_));
    return repeats ? Flow::Stop : Flow::Continue;
  }));
  return repeats;
}

}  // namespace corvane
