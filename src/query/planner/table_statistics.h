// What the planner knows of a table: the statistics of ANALYZE, and what earlier runs of its statements took.
//
// Both files hold their structs field by field, little-endian and without padding. A text or list stands behind its
// u64 length, an optional value behind a byte 0 or 1, an enumeration is a u32.
//
//   <table>.corv.cbo_stats      u32 1, two u64 0, then `TableStats`
//   <table>.corv.plan_feedback  u32 3, the host as text, then a list of u64 key and `PlanFeedback`
//
// Nothing here fails: a file that is missing, damaged, outdated or from another host is no knowledge.
#pragma once

#include <map>

#include "query/ast/syntax_tree.h"
#include "storage/table/table_backend.h"

namespace corvane {

// The beginning of a long text, and all of a short one.
std::string_view beginning_for_statistics(std::string_view text);
// How the statistics name a text: a long one by its beginning and a hash.
std::string text_for_statistics(std::string_view text);

struct HistogramBucket {
  double low, high;
  uint64_t count;
};

struct ColumnStats {
  uint64_t ndv = 0;  // distinct values, NULL aside
  uint64_t null_count = 0;
  std::string min_value, max_value;  // in the order of their texts, of which long ones are cut
  std::optional<double> min_numeric, max_numeric;
  std::vector<HistogramBucket> histogram;
  std::vector<std::pair<std::string, uint64_t>> most_common;  // by `text_for_statistics`, the most frequent first
};

struct TableStats {
  uint64_t row_count = 0;
  std::map<std::string, ColumnStats, std::less<>> columns;
  uint64_t collected_at = 0;  // milliseconds since 1970
  uint64_t table_bytes = 0;   // of table file, side file and delta store; 0 when not recorded
};

// The statistics of ANALYZE. Null unless they describe the table as this process last saw it, or `may_be_outdated`.
std::shared_ptr<const TableStats> load_table_stats(TableBackend& table, bool may_be_outdated = false);

// How many values a column of `snapshot` has: as ANALYZE has counted them, which stays good enough when rows change, or
// by a sample. Remembers the answer.
double distinct_values(TableBackend& table, const SnapshotPtr& snapshot, int column);

// Keeps `stats`, which were taken from `described`, unless the table has changed since. Fills in time and size.
void store_table_stats(TableBackend& table, const SnapshotPtr& described, TableStats stats);

// clang-format off
enum class QueryRouteKind : uint8_t {
  OltpIndexLookup, OltpPrimaryKey, OlapFullScan, OlapFilteredScan, OlapAggregation, DirectWrite, Ddl,
};
enum class IndexLookupType : uint8_t { Equality, Range, InList, Intersection, Union, CompositePrefix, CompositeRange };
// clang-format on

struct ChosenPlan {
  QueryRouteKind kind = QueryRouteKind::OlapFullScan;
  std::string column;                                       // of OltpIndexLookup only
  IndexLookupType lookup_type = IndexLookupType::Equality;  // likewise
  int64_t id_value = 0;                                     // of OltpPrimaryKey only
};

// Running means over the runs that took one route.
struct RunMeans {
  double cost = 0;
  double micros = 0;
  uint64_t runs = 0;
};

struct PlanFeedback {
  ChosenPlan chosen_plan;  // at the latest run
  double mean_estimated_rows = 0;
  double mean_actual_rows = 0;
  uint64_t executions = 0;
  RunMeans scan, index, parallel;
};

// One run of a statement, as EXPLAIN ANALYZE saw it.
struct PlanObservation {
  ChosenPlan plan;
  RunMeans PlanFeedback::*road = &PlanFeedback::scan;
  double estimated_rows = 0;
  double actual_rows = 0;
  double estimated_cost = 0;
  double micros = 0;
};

// Equal trees over one table have one key, in every process.
uint64_t plan_feedback_key(const Path& table_path, const SelectStatement& select);

// Of the earlier runs of `select`.
std::optional<PlanFeedback> load_plan_feedback(TableBackend& table, const SelectStatement& select);
// Adds the run to the means of its statement, and writes the table's feedback file anew.
void record_plan_feedback(TableBackend& table, uint64_t key, const PlanObservation& run);

// After a change of columns: drops the feedback and deletes its file. Statistics go with any write.
void forget_planner_state(TableBackend& table);

}  // namespace corvane
