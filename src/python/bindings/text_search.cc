// The methods that index and search the text of the current table. Like the storing methods they work on the table as
// it is, outside the object's transaction. Before `_init_fts` they do nothing, and searches fail.
#include "fts/storage/wal.h"
#include "python/bindings/corv_storage.h"
#include "python/bindings/selection.h"
#include "python/results.h"
#include "storage/fts/fts_index.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

constexpr uint64_t kDefaultLimit = 100;

using Texts = std::vector<std::string>;
using OptionalNames = std::optional<Names>;
using OptionalCount = std::optional<uint64_t>;

CalledTable table_with_texts(CorvStorage& self) {
  if (!self.has_fts) raise(PyExc_RuntimeError, "FTS not initialized");
  return self.current_table();
}

// Runs `search` on the table's present state and its index.
auto search(const CalledTable& table, auto&& search) {
  return table.run(
      [&] -> decltype(search(std::declval<const IndexedSnapshot&>())) {
        return search(TRY(open_fts_index(table.target().table, MissingIndex::Build, table.target().durability)));
      },
      Work::Sql);
}

void init_fts(CorvStorage& self, const OptionalNames& index_fields, bool lazy_load, uint64_t cache_size) {
  const CalledTable table = self.current_table();
  const TablePtr& target = table.target().table;
  const DurabilityLevel durability = table.target().durability;
  table.run([&]() -> Status {
    std::optional<WriteScope> scope;
    if (index_fields) {
      scope.emplace(TRY(WriteScope::begin(target, durability)));
      TRY(check_fts_columns(*scope, index_fields, table.name()));
    }
    return init_fts_index(target, index_fields, {lazy_load, cache_size}, durability);
  });
  if (index_fields) self.fts_fields[table.name()] = *index_fields;
  self.has_fts = true;
  table.run([&] { return build_fts_index(target, MissingIndex::Build, durability); });
}

// Runs `write`, which adds to the log of the index what happens to its documents.
void change_documents(CorvStorage& self, FunctionRef<Status(FtsWalWriter&)> write) {
  if (!self.has_fts) return;
  const CalledTable table = self.current_table();
  table.run(
      [&]() -> Status {
        FtsWalWriter log;
        TRY(write(log));
        DocumentRecords records;
        records.add(log.view(), log.record_count());
        return change_fts_documents(table.target().table, records, table.target().durability);
      },
      Work::Sql);
}

void fts_index(CorvStorage& self, uint64_t id, std::string_view text) {
  change_documents(self, [&](FtsWalWriter& log) { return log.upsert(id, {&text, 1}); });
}

void fts_remove(CorvStorage& self, uint64_t id) {
  change_documents(self, [&](FtsWalWriter& log) {
    log.remove(id);
    return Status();
  });
}

// The texts of the row are one field.
void index_for_fts(CorvStorage& self, uint64_t id, const nb::dict& row) {
  if (!self.has_fts) return;
  const auto fields = self.fts_fields.find(self.current_table().name());
  std::vector<std::string> texts;
  for (const auto [key, value] : row) {
    const auto name = read<std::string_view>(key);
    const bool is_listed = fields == self.fts_fields.end() || std::ranges::count(fields->second, name) > 0;
    if (name != kIdColumn && is_listed && PyUnicode_Check(value.ptr())) texts.push_back(read<std::string>(value));
  }
  if (!texts.empty()) fts_index(self, id, join(texts, " "));
}

uint64_t fts_index_columns(CorvStorage& self, const std::vector<uint64_t>& ids, const EntriesOf<Texts>& columns) {
  if (ids.empty() || columns.empty() || !self.has_fts) return 0;
  for (const auto& [name, texts] : columns) {
    if (texts.size() == ids.size()) continue;
    raise(PyExc_RuntimeError, "CorvFTS index error: document/column length mismatch");
  }
  change_documents(self, [&](FtsWalWriter& log) -> Status {
    std::vector<std::string_view> fields(columns.size());
    for (size_t row = 0; row < ids.size(); ++row) {
      std::ranges::transform(columns, fields.begin(),
                             [&](const auto& column) -> std::string_view { return column.second[row]; });
      TRY(log.upsert(ids[row], fields));
    }
    return {};
  });
  return ids.size();
}

void fts_flush(CorvStorage& self) {
  if (!self.has_fts) return;
  const CalledTable table = self.current_table();
  table.run([&] { return sync_fts_index(table.target().table); }, Work::Sql);
}

void fts_compact(CorvStorage& self) {
  if (!self.has_fts) return;
  const CalledTable table = self.current_table();
  table.run([&] { return compact_fts_index(table.target().table, table.target().durability); }, Work::Sql);
}

void fts_remove_engine(CorvStorage& self, bool delete_files) {
  const CalledTable table = self.current_table();
  self.fts_fields.erase(table.name());
  if (!self.has_fts || !delete_files) return;
  table.run([&] { return remove_fts_index(table.target().table, table.target().durability); }, Work::Sql);
}

void fts_set_fuzzy_config(CorvStorage& self, double threshold, uint64_t max_distance, uint64_t max_candidates) {
  if (!self.has_fts) return;
  set_fuzzy_settings(
      self.current_table().state().path(),
      {std::isnan(threshold) ? threshold : std::clamp(threshold, 0.0, 1.0), max_distance, max_candidates});
}

nb::list hits(const auto& found, auto&& id_of, auto&& score_of) {
  nb::list list;
  for (const auto& hit : found) list.append(nb::make_tuple(static_cast<int64_t>(id_of(hit)), score_of(hit)));
  return list;
}

nb::list search_text(CorvStorage& self, std::string_view query, OptionalCount limit) {
  const std::vector<SearchHit> found = search(table_with_texts(self), [&](const IndexedSnapshot& table) {
    return table.index.search_bm25(query, limit.value_or(kDefaultLimit));
  });
  return hits(found, std::mem_fn(&SearchHit::id), [](const SearchHit& hit) { return double{hit.score}; });
}

nb::dict search_and_retrieve(CorvStorage& self, std::string_view query, OptionalCount limit, uint64_t offset) {
  const uint64_t wanted = limit.value_or(kDefaultLimit);
  const uint64_t needed = wanted > UINT64_MAX - offset ? UINT64_MAX : wanted + offset;
  using Rows = Result<std::optional<QueryOutput>>;
  const std::optional<QueryOutput> rows = search(table_with_texts(self), [&](const IndexedSnapshot& table) -> Rows {
    const std::vector<SearchHit> found = TRY(table.index.search_bm25(query, needed));
    RowIds ids;
    for (size_t hit = offset; hit < found.size() && ids.size() < wanted; ++hit) ids.push_back(found[hit].id);
    if (ids.empty()) return std::nullopt;
    return TRY(rows_by_id(*table.table, ids, all_columns(*table.table)));
  });
  if (!rows) return answer("columns_dict", nb::dict());
  return answer("columns_dict", column_lists(*rows), count_rows(rows->batches()));
}

nb::list fuzzy_search_text(CorvStorage& self, std::string_view query, OptionalCount limit, uint64_t min_results,
                           OptionalCount max_distance) {
  const CalledTable table = table_with_texts(self);
  const Path& path = table.state().path();
  if (max_distance) set_fuzzy_settings(path, {.max_distance = *max_distance});
  const DocumentIds found = search(table, [&](const IndexedSnapshot& indexed) {
    return indexed.index.fuzzy_search(query, min_results, fuzzy_settings_of(path));
  });
  const size_t count = std::min<uint64_t>(limit.value_or(kDefaultLimit), found.size());
  return hits(std::span(found).first(count), std::identity(), [](uint64_t) { return 1.0; });
}

uint64_t fts_warmup(CorvStorage& self, const Texts& terms) {
  if (!self.has_fts) return 0;
  return search(self.current_table(),
                [&](const IndexedSnapshot& table) { return table.index.count_known_terms(terms); });
}

nb::object get_fts_stats(CorvStorage& self) {
  if (!self.has_fts) return nb::none();
  using Counts = Result<std::pair<uint64_t, uint64_t>>;
  const auto [documents, terms] = search(self.current_table(), [](const IndexedSnapshot& table) -> Counts {
    return std::pair(table.index.document_count(), TRY(table.index.term_count()));
  });
  return nb::make_tuple(documents, terms);
}

bool is_fts_enabled(CorvStorage& self) { return self.has_fts; }

nb::object get_fts_config(CorvStorage& self) {
  const OptionalName table = self.session.state()->table;
  const auto fields = table ? self.fts_fields.find(*table) : self.fts_fields.end();
  return fields == self.fts_fields.end() ? nb::none() : nb::cast(fields->second);
}

// The table's entry in `fts_config.json`.
nb::object fts_table_config(CorvStorage& self) {
  if (!self.session.state()->table) return nb::none();
  const Path path = self.current_table().state().path();
  const Result<FtsConfigPtr> config = without_interpreter_lock([&] { return load_fts_config(path.parent_path()); });
  if (!config) return nb::none();
  const auto entry = (*config)->entries.find(table_name_of_path(path));
  return entry == (*config)->entries.end() || entry->second == "null" ? nb::none() : to_python(entry->second);
}

}  // namespace

Methods text_search_methods() {
  return {
      method<init_fts>("_init_fts($self, index_fields=None, lazy_load=False, cache_size=10000)"),
      method<fts_index>("_fts_index($self, id, text)"),
      method<fts_remove>("_fts_remove($self, id)"),
      method<index_for_fts>("index_for_fts($self, id, data)"),
      method<fts_index_columns>("_fts_index_columns($self, ids, columns)"),
      method<fts_flush>("_fts_flush($self)"),
      method<fts_compact>("_fts_compact($self)"),
      method<fts_remove_engine>("_fts_remove_engine($self, delete_files=False)"),
      method<fts_set_fuzzy_config>("_fts_set_fuzzy_config($self, threshold, max_distance, max_candidates)"),
      method<search_text>("search_text($self, query, limit=None)"),
      method<fuzzy_search_text>("fuzzy_search_text($self, query, limit=None, min_results=1, max_distance=None)"),
      method<search_and_retrieve>("search_and_retrieve($self, query, limit=None, offset=0)"),
      method<fts_warmup>("_fts_warmup($self, terms)"),
      method<get_fts_stats>("get_fts_stats($self)"),
      method<is_fts_enabled>("_is_fts_enabled($self)"),
      method<get_fts_config>("_get_fts_config($self)"),
      method<fts_table_config>("_fts_table_config($self)"),
  };
}

}  // namespace corvane
