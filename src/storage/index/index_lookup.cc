#include "storage/index/index_lookup.h"

#include <cmath>
#include <numeric>

#include "storage/on_demand/mmap_scan/segment_extremes.h"

namespace corvane {
namespace {

// `value` as the column holds it; nothing unless that is the very same number or text.
std::optional<Value> as_stored(ColumnType type, const Value& value) {
  constexpr double kExactIntegers = 0x1p53;
  const auto if_of_kind = [&](ValueKind kind) { return value.kind() == kind ? std::optional(value) : std::nullopt; };
  switch (info(type).arrow_id) {
    case arrow::Type::INT64:
      if (value.is_signed()) return value;
      if (value.is_unsigned() && value.as_uint64() <= INT64_MAX) return Value::int64(value.as_uint64());
      if (!value.is_float() || std::abs(value.as_float64()) > kExactIntegers) return std::nullopt;
      if (std::trunc(value.as_float64()) != value.as_float64()) return std::nullopt;
      return Value::int64(static_cast<int64_t>(value.as_float64()));
    case arrow::Type::DOUBLE:
      if (value.is_float() && !std::isnan(value.as_float64())) return value;
      if (!value.is_signed() || std::abs(static_cast<double>(value.as_int64())) >= kExactIntegers) return std::nullopt;
      return Value::float64(static_cast<double>(value.as_int64()));
    case arrow::Type::BOOL:
      return if_of_kind(ValueKind::Bool);
    case arrow::Type::DATE32:
      return if_of_kind(ValueKind::Date);
    case arrow::Type::TIMESTAMP:
      return if_of_kind(ValueKind::Timestamp);
    case arrow::Type::BINARY:
      return if_of_kind(ValueKind::Binary);
    default:
      return info(type).storage == StorageClass::String ? if_of_kind(ValueKind::String) : std::nullopt;
  }
}

// Null where it has to be built first and that is left for later.
Result<KeyIndexPtr> open_index(const KeyedTable& table, const KeyColumns& columns, LookupLimits limits) {
  return limits.builds_index ? table.index(columns) : table.index_if_worthwhile(columns);
}

// The ids of the keys from `first` on that are `wanted`, by key. Nothing where they are more than `most`.
std::optional<RowIds> ids_by_key(const KeyIndex& index, Key first, FunctionRef<bool(Key)> wanted, size_t most,
                                 bool skip_first = false) {
  std::vector<std::pair<Key, RowId>> entries;
  const auto still_wanted = [&](Key key) { return entries.size() <= most && wanted(key); };
  index.visit(first, still_wanted, [&](Key key, RowId id) {
    if (!skip_first || key != first) entries.emplace_back(key, id);
  });
  if (entries.size() > most) return std::nullopt;
  if (!std::ranges::is_sorted(entries)) std::ranges::sort(entries);
  RowIds ids(entries.size());
  std::ranges::transform(entries, ids.begin(), &std::pair<Key, RowId>::second);
  return ids;
}

std::optional<RowIds> ids_of_value(const KeyIndex& index, const Value& stored, size_t most) {
  const OwnedKey sought({&stored, 1}, 1);
  return ids_by_key(
      index, sought.key(), [&](Key key) { return key == sought.key(); }, most);
}

// An end of a range; without a value it is open.
struct End {
  const Value* value = nullptr;
  bool included = true;
};

ScanOutcome<RowIds> ids_in_range(const KeyedTable& table, size_t column, End low, End high, LookupLimits limits) {
  const ColumnType type = table.schema().columns[column].type;
  const Value infinity = Value::float64(INFINITY);
  if (!high.value && info(type).storage == StorageClass::Float64) high.value = &infinity;  // NaN lies behind it
  std::optional<OwnedKey> first, last;
  for (const auto& [end, key] : {std::pair(low, &first), std::pair(high, &last)}) {
    if (!end.value) continue;
    const std::optional<Value> stored = as_stored(type, *end.value);
    if (!stored) return std::nullopt;
    key->emplace(std::span(&*stored, 1), 1);
  }
  const auto wanted = [&](Key key) { return !last || (high.included ? key <= last->key() : key < last->key()); };
  const KeyIndexPtr index = TRY(open_index(table, {column}, limits));
  if (!index) return std::nullopt;
  return ids_by_key(*index, first ? first->key() : Key(), wanted, limits.most_ids, !low.included);
}

// The only row group that may hold `value`. Nothing if there are several, or a duplicate may lie elsewhere: a transaction
// checks its keys in the end.
const Segment* row_group_with(const TableSnapshot& table, int column, const Value& value) {
  const Segment* found = nullptr;
  for (size_t index = 0; index < table.segment_count(); ++index) {
    const Segment& segment = table.segment(index);
    const ScanPredicate::Extremes extremes = extremes_in(table, segment, column);
    if (extremes && (is_less(value, extremes->first) || is_less(extremes->second, value))) continue;
    if (segment.source() >= Segment::Source::Memory || segment.has_changes(column)) return nullptr;
    if (segment.group() && std::exchange(found, &segment)) return nullptr;
  }
  return found;
}

// The row with `value` in a column without duplicates. It is sought as if the rows were in the order of the column, as
// they are in a table that grows by its keys. Where they aren't it may be missed, and only a scan can tell.
ScanOutcome<RowIds> find_in_order(const KeyedTable& table, size_t column, const Value& value) {
  if (!value.is_signed() && value.kind() != ValueKind::String) return std::nullopt;
  const Segment* const segment = row_group_with(*table.snapshot(), column + 1, value);
  if (!segment) return std::nullopt;
  const RowGroupViewPtr view = TRY(segment->group()->view());
  for (uint32_t first = 0, end = segment->rows(); first < end;) {
    const uint32_t row = std::midpoint(first, end);
    const Cell cell = TRY(view->cell(column, row));
    if (!cell.valid) return std::nullopt;
    const auto order = value.is_signed() ? cell.number <=> value.as_int64() : cell.view() <=> value.as_bytes();
    if (order == 0) return segment->is_deleted(row) ? std::nullopt : std::optional(RowIds{view->id_at(row)});
    order < 0 ? first = row + 1 : end = row;
  }
  return std::nullopt;
}

ScanOutcome<RowIds> ids_in_list(const KeyedTable& table, size_t column, std::span<const Value> values,
                                LookupLimits limits) {
  const KeyIndexPtr index = TRY(open_index(table, {column}, limits));
  if (!index) {
    const auto& [type, constraints] =
        std::tie(table.schema().columns[column].type, table.schema().columns[column].constraints);
    const bool has_duplicates = !constraints.primary_key && !constraints.unique;
    const std::optional<Value> stored = values.size() == 1 ? as_stored(type, values[0]) : std::nullopt;
    return stored && !has_duplicates ? find_in_order(table, column, *stored) : std::nullopt;
  }
  RowIds ids;
  for (const Value& value : values) {
    if (value.is_null()) continue;
    const std::optional<Value> stored = as_stored(table.schema().columns[column].type, value);
    if (!stored) return std::nullopt;
    const std::optional<RowIds> found = ids_of_value(*index, *stored, limits.most_ids - ids.size());
    if (!found) return std::nullopt;
    ids.insert(ids.end(), found->begin(), found->end());
  }
  return ids;
}

// Of the indexes on exactly `columns`, a B-tree if there is one.
Result<std::optional<IndexMeta>> find_index(const KeyedTable& table, const std::vector<std::string>& columns) {
  const IndexCatalogPtr indexes = TRY(table.secondary_indexes());
  std::optional<IndexMeta> found;
  for (const IndexMeta& index : *indexes) {
    if (index.columns == columns && (!found || found->kind == IndexKind::Hash)) found = index;
  }
  return found;
}

}  // namespace

ScanOutcome<RowIds> range_lookup(const KeyedTable& table, std::string_view name, const IndexLookup& lookup,
                                 LookupLimits limits) {
  using namespace lookup;
  const std::optional<size_t> position = table.schema().column_index(name);
  if (!position) return std::nullopt;
  const size_t column = *position;
  const ColumnConstraints& constraints = table.schema().columns[column].constraints;
  const bool is_range = !std::holds_alternative<Eq>(lookup) && !std::holds_alternative<In>(lookup);
  const bool is_key = limits.any_keys && !is_range && (constraints.primary_key || constraints.unique);
  const std::optional<IndexMeta> index = is_key ? std::nullopt : TRY(find_index(table, {std::string(name)}));
  if (!is_key && (!index || (is_range && index->kind != IndexKind::BTree && !limits.any_keys))) return std::nullopt;
  return std::visit(
      Overloaded{[&](const Eq& eq) {
                   return ids_in_list(table, column, {&eq.value, 1}, limits);
                 },
                 [&](const In& in) { return ids_in_list(table, column, in.values, limits); },
                 [&](const Range& range) { return ids_in_range(table, column, {&range.low}, {&range.high}, limits); },
                 [&](const Gt& gt) {
                   return ids_in_range(table, column, {&gt.value, false}, {}, limits);
                 },
                 [&](const Gte& gte) { return ids_in_range(table, column, {&gte.value}, {}, limits); },
                 [&](const Lt& lt) {
                   return ids_in_range(table, column, {}, {&lt.value, false}, limits);
                 },
                 [&](const Lte& lte) { return ids_in_range(table, column, {}, {&lte.value}, limits); }},
      lookup);
}

ScanOutcome<RowIds> composite_lookup(const KeyedTable& table, const IndexMeta& index, std::span<const Value> equal,
                                     const lookup::Range* range, LookupLimits limits) {
  const KeyColumns columns = index.key_columns(table.schema());
  const auto key_ending_in = [&](const Value* last) -> std::optional<OwnedKey> {
    std::vector<Value> parts(equal.begin(), equal.end());
    if (last) parts.push_back(*last);
    for (size_t i = 0; i < parts.size(); ++i) {
      std::optional<Value> stored = as_stored(table.schema().columns[columns[i]].type, parts[i]);
      if (!stored) return std::nullopt;
      parts[i] = std::move(*stored);
    }
    return OwnedKey(parts, columns.size());
  };
  const std::optional<OwnedKey> first = key_ending_in(range ? &range->low : nullptr);
  const std::optional<OwnedKey> last = key_ending_in(range ? &range->high : nullptr);
  if (!first || !last) return std::nullopt;
  const auto wanted = [&](Key key) { return key <= last->key() || key.text.starts_with(last->key().text); };
  const KeyIndexPtr keys = TRY(open_index(table, columns, limits));
  if (!keys) return std::nullopt;
  return ids_by_key(*keys, first->key(), wanted, limits.most_ids);
}

}  // namespace corvane
