#include "query/planner/table_statistics.h"

#include <thread>

#include "base/calendar.h"
#include "base/siphash.h"
#include "query/ast/tree_text.h"
#include "storage/on_demand/mmap_scan/estimate.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

constexpr uint32_t kStatsVersion = 1;
constexpr uint32_t kFeedbackVersion = 3;
constexpr size_t kMostStatementsPerTable = 256;

using FeedbackMap = std::map<uint64_t, PlanFeedback>;

// Each record names its fields once, for `Writer` and `Reader` alike.
void fields(auto& io, HistogramBucket& bucket) { io(bucket.low, bucket.high, bucket.count); }
void fields(auto& io, RunMeans& means) { io(means.cost, means.micros, means.runs); }
void fields(auto& io, TableStats& stats) { io(stats.row_count, stats.columns, stats.collected_at, stats.table_bytes); }

void fields(auto& io, ColumnStats& stats) {
  io(stats.ndv, stats.null_count, stats.min_value, stats.max_value, stats.min_numeric, stats.max_numeric,
     stats.histogram, stats.most_common);
}

void fields(auto& io, ChosenPlan& plan) {
  io(plan.kind);
  if (plan.kind == QueryRouteKind::OltpIndexLookup) io(plan.column, plan.lookup_type);
  if (plan.kind == QueryRouteKind::OltpPrimaryKey) io(plan.id_value);
}

void fields(auto& io, PlanFeedback& feedback) {
  io(feedback.chosen_plan, feedback.mean_estimated_rows, feedback.mean_actual_rows, feedback.executions, feedback.scan,
     feedback.index, feedback.parallel);
}

template <class T>
concept Pair = requires(T pair) {
  pair.second;
};

class Writer {
 public:
  void operator()(const auto&... values) { (put(values), ...); }
  Bytes bytes() const { return out_.view(); }

 private:
  template <class T>
  void put(const T& value) {
    if constexpr (std::is_arithmetic_v<T>) {
      out_.write<T>(value);
    } else if constexpr (std::is_enum_v<T>) {
      out_.write<uint32_t>(std::to_underlying(value));
    } else if constexpr (std::same_as<T, std::optional<double>>) {
      out_.write<uint8_t>(value.has_value());
      if (value) put(*value);
    } else if constexpr (Pair<T>) {
      (*this)(value.first, value.second);
    } else if constexpr (std::ranges::range<T>) {
      out_.write<uint64_t>(value.size());
      for (const auto& item : value) put(item);
    } else {
      fields(*this, const_cast<T&>(value));
    }
  }

  ByteWriter out_;
};

// After the first fault it reads nothing more.
class Reader {
 public:
  explicit Reader(const arrow::Buffer& content) : in_(content.span_as<uint8_t>()) {}

  void operator()(auto&... values) { (get(values), ...); }
  bool is_sound() const { return is_sound_; }

 private:
  template <class T>
  T number() {
    const Result<T> value = in_.read<T>("");
    is_sound_ = is_sound_ && value;
    return is_sound_ ? *value : T();
  }

  template <class T>
  void get(T& value) {
    constexpr uint32_t kEnumerators = 7;  // in both enumerations
    if constexpr (std::is_arithmetic_v<T>) {
      value = number<T>();
    } else if constexpr (std::is_enum_v<T>) {
      const auto code = number<uint32_t>();
      is_sound_ &= code < kEnumerators;
      value = static_cast<T>(is_sound_ ? code : 0);
    } else if constexpr (std::same_as<T, std::optional<double>>) {
      const auto tag = number<uint8_t>();
      is_sound_ &= tag <= 1;
      if (tag) value = number<double>();
    } else if constexpr (std::same_as<T, std::string>) {
      const Result<std::string_view> text = in_.text<uint64_t>("");
      is_sound_ = is_sound_ && text && is_valid_utf8(*text);
      if (is_sound_) value = *text;
    } else if constexpr (Pair<T>) {
      (*this)(value.first, value.second);
    } else if constexpr (requires { typename T::mapped_type; }) {
      for (auto left = number<uint64_t>(); left > 0 && is_sound_; --left) {
        typename T::key_type key{};
        get(key);
        get(value[key]);
      }
    } else if constexpr (std::ranges::range<T>) {
      for (auto left = number<uint64_t>(); left > 0 && is_sound_; --left) get(value.emplace_back());
    } else {
      fields(*this, value);
    }
  }

  ByteReader in_;
  bool is_sound_ = true;
};

// What the process knows of one table.
struct PlannerState {
  ForkSafeMutex mutex;
  std::shared_ptr<const TableStats> stats;
  std::weak_ptr<const TableSnapshot> described;  // by `stats`
  std::optional<FileStamp> outdated;             // the file, once it describes the table no longer
  std::optional<FeedbackMap> feedback;           // the file is read once
  std::weak_ptr<const TableSnapshot> counted;    // of which `distinct_values` are known, by column
  std::map<int, double> distinct_values;
};

// Null when it is missing or unreadable.
BufferPtr read_side_file(const TableBackend& table, std::string_view suffix) {
  if (table.in_memory()) return nullptr;
  return read_file(with_suffix(table.path(), suffix)).value_or(std::nullopt).value_or(nullptr);
}

void write_side_file(const TableBackend& table, std::string_view suffix, const Writer& content) {
  if (table.in_memory()) return;
  std::ignore = replace_file(with_suffix(table.path(), suffix), content.bytes(), Sync::None, table.path());
}

struct DiskState {
  uint64_t bytes = 0;
  uint64_t modified_ms = 0;
};

DiskState disk_state(const TableBackend& table) {
  DiskState state;
  if (table.in_memory()) return state;
  for (const std::string_view suffix : {std::string_view(), suffix::kSideFile, suffix::kDeltaStore}) {
    const std::optional<FileStamp> file = stamp_of(with_suffix(table.path(), suffix)).value_or(std::nullopt);
    if (!file) continue;
    state.bytes += file->size;
    state.modified_ms = std::max<uint64_t>(state.modified_ms, file->modified_ns / 1'000'000);
  }
  return state;
}

// Another process may have written them, and no snapshot is shared with that: there are only sizes and times to go by.
bool table_stats_fresh(const TableBackend& table, const TableStats& stats) {
  const DiskState now = disk_state(table);
  return (stats.table_bytes == 0 || stats.table_bytes == now.bytes) && now.modified_ms <= stats.collected_at;
}

std::shared_ptr<const TableStats> read_stats(const TableBackend& table) {
  const BufferPtr content = read_side_file(table, suffix::kPlannerStatistics);
  if (!content) return nullptr;
  uint32_t version = 0;
  uint64_t reserved = 0;
  auto stats = std::make_shared<TableStats>();
  Reader reader(*content);
  reader(version, reserved, reserved, *stats);
  return reader.is_sound() && version == kStatsVersion ? stats : nullptr;
}

// Times that were measured on one machine say nothing about another.
const std::string& host_signature() {
#if defined(__aarch64__)
  constexpr std::string_view kArchitecture = "aarch64";
#else
  constexpr std::string_view kArchitecture = "x86_64";
#endif
  static const std::string signature = concat("linux/", kArchitecture, "/", std::thread::hardware_concurrency());
  return signature;
}

FeedbackMap read_feedback(const TableBackend& table) {
  const BufferPtr content = read_side_file(table, suffix::kPlanFeedback);
  if (!content) return {};
  uint32_t version = 0;
  std::string host;
  FeedbackMap entries;
  Reader reader(*content);
  reader(version, host, entries);
  return reader.is_sound() && version == kFeedbackVersion && host == host_signature() ? entries : FeedbackMap();
}

void add_to_mean(double& mean, uint64_t count, double value) { mean = (value + mean * count) / (count + 1.0); }
void count_up(uint64_t& count) { count += count < UINT64_MAX; }

}  // namespace

std::string_view beginning_for_statistics(std::string_view text) {
  constexpr size_t kLongest = 128;
  if (text.size() <= kLongest) return text;
  size_t end = kLongest;
  while (end > 0 && is_utf8_continuation(text[end])) --end;
  return text.substr(0, end);
}

std::string text_for_statistics(std::string_view text) {
  const std::string_view beginning = beginning_for_statistics(text);
  if (beginning.size() == text.size()) return std::string(text);
  return concat(beginning, "... ", siphash13(as_bytes(text)));
}

std::shared_ptr<const TableStats> load_table_stats(TableBackend& table, bool may_be_outdated) {
  const SnapshotPtr present = table.known_snapshot();
  if (!present) return nullptr;
  const auto state = table.slot<PlannerState>();
  const std::lock_guard lock(state->mutex);
  if (state->stats && state->described.lock() == present) return state->stats;
  const auto outdated = [&] { return may_be_outdated ? state->stats : nullptr; };
  // Without ANALYZE, a point query has got by with one look for the file.
  const std::string path = concat(table.path(), suffix::kPlannerStatistics);
  if (table.in_memory() || !may_exist(path)) return outdated();
  const std::optional<FileStamp> stamp = stamp_of(path).value_or(std::nullopt);
  if (!stamp || stamp == state->outdated) return outdated();
  std::shared_ptr<const TableStats> stored = read_stats(table);
  // A write within the tick of the files' clock may leave their sizes and times as they were.
  const bool is_known = stored && state->stats && state->stats->collected_at == stored->collected_at;
  if (!stored || is_known || !table_stats_fresh(table, *stored)) {
    state->outdated = stamp;
    if (stored && !is_known) state->stats = std::move(stored);
    state->described.reset();
    return outdated();
  }
  state->described = present;
  return state->stats = std::move(stored);
}

double distinct_values(TableBackend& table, const SnapshotPtr& snapshot, int column) {
  const auto state = table.slot<PlannerState>();
  {
    const std::lock_guard lock(state->mutex);
    if (state->counted.lock() != snapshot) {
      state->counted = snapshot;
      state->distinct_values.clear();
    }
    const auto known = state->distinct_values.find(column);
    if (known != state->distinct_values.end()) return known->second;
  }
  const std::shared_ptr<const TableStats> stats = load_table_stats(table, true);
  const ColumnStats* counted = nullptr;
  if (stats) {
    const auto found = stats->columns.find(snapshot->arrow_schema()->field(column)->name());
    if (found != stats->columns.end()) counted = &found->second;
  }
  const double values = counted ? static_cast<double>(counted->ndv) : distinct_values(*snapshot, column);
  const std::lock_guard lock(state->mutex);
  if (state->counted.lock() == snapshot) state->distinct_values[column] = values;
  return values;
}

void store_table_stats(TableBackend& table, const SnapshotPtr& described, TableStats stats) {
  stats.table_bytes = disk_state(table).bytes;
  stats.collected_at = std::max<int64_t>(now_micros() / 1000, 0);
  if (table.snapshot().value_or(nullptr) != described) return;
  Writer writer;
  writer(kStatsVersion, uint64_t{0}, uint64_t{0}, stats);
  write_side_file(table, suffix::kPlannerStatistics, writer);

  const auto state = table.slot<PlannerState>();
  const std::lock_guard lock(state->mutex);
  state->stats = std::make_shared<const TableStats>(std::move(stats));
  state->described = described;
  state->counted.reset();
}

uint64_t plan_feedback_key(const Path& table_path, const SelectStatement& select) {
  return siphash13(as_bytes(concat(table_path, '\xFF', debug_text(select), '\xFF')));
}

std::optional<PlanFeedback> load_plan_feedback(TableBackend& table, const SelectStatement& select) {
  const auto state = table.slot<PlannerState>();
  const std::lock_guard lock(state->mutex);
  if (!state->feedback) state->feedback = read_feedback(table);
  if (state->feedback->empty()) return std::nullopt;
  const auto found = state->feedback->find(plan_feedback_key(table.path(), select));
  return found == state->feedback->end() ? std::nullopt : std::optional(found->second);
}

void record_plan_feedback(TableBackend& table, uint64_t key, const PlanObservation& run) {
  const auto state = table.slot<PlannerState>();
  const std::lock_guard lock(state->mutex);
  if (!state->feedback) state->feedback = read_feedback(table);
  FeedbackMap& entries = *state->feedback;
  while (!entries.contains(key) && entries.size() >= kMostStatementsPerTable) {
    entries.erase(std::ranges::min_element(entries, {}, [](const auto& entry) { return entry.second.executions; }));
  }
  PlanFeedback& feedback = entries[key];
  feedback.chosen_plan = run.plan;
  add_to_mean(feedback.mean_estimated_rows, feedback.executions, run.estimated_rows);
  add_to_mean(feedback.mean_actual_rows, feedback.executions, run.actual_rows);
  count_up(feedback.executions);
  RunMeans& road = feedback.*run.road;
  add_to_mean(road.cost, road.runs, run.estimated_cost);
  add_to_mean(road.micros, road.runs, run.micros);
  count_up(road.runs);

  Writer writer;
  writer(kFeedbackVersion, host_signature(), entries);
  write_side_file(table, suffix::kPlanFeedback, writer);
}

void forget_planner_state(TableBackend& table) {
  const auto state = table.slot<PlannerState>();
  const std::lock_guard lock(state->mutex);
  state->feedback.reset();
  if (!table.in_memory()) std::ignore = remove_file(with_suffix(table.path(), suffix::kPlanFeedback));
}

}  // namespace corvane
