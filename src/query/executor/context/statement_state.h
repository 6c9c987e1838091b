// What a statement has found out while it runs. Its threads share it, since subqueries are bound in any of them.
#pragma once

#include <chrono>
#include <mutex>

#include "query/ast/syntax_tree.h"
#include "query/executor/context/text_search.h"
#include "storage/table/table_backend.h"

namespace corvane {

struct OpenedFile;

// What a name that is no WITH entry has turned out to be: a view, or a table.
struct NamedSource {
  std::string name;
  std::shared_ptr<const SqlStatement> view;  // with the views in it put in
  TablePtr table;
  SnapshotPtr snapshot;
  bool temporary = false;
};

// When a statement reads several tables outside a transaction, their states at one moment. They are taken before the
// first is read.
struct CommonMoment {
  std::once_flag taken;
  Status outcome;
  std::vector<std::pair<TablePtr, SnapshotPtr>> states;
};

struct StatementState {
  std::mutex mutex;
  std::vector<NamedSource> sources;
  std::atomic<bool> index_was_unavailable = false;  // the planner chose an index, but a scan has run
  std::atomic<uint64_t> grouped_batches = 0;        // that GROUP BY has read, for EXPLAIN ANALYZE
  // What a write has spent its time on, for EXPLAIN ANALYZE.
  std::vector<std::pair<std::string_view, std::chrono::duration<double, std::milli>>> write_steps;
  std::vector<std::shared_ptr<OpenedFile>> files;
  TextSearches text;
  bool only_described = false;         // only the names and types of the answer are wanted
  bool may_run_again = true;           // after a failure, with better types for its files
  const SqlStatement* tree = nullptr;  // null for a caller without a syntax tree
  std::optional<CommonMoment> moment{std::in_place};
};

}  // namespace corvane
