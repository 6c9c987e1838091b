#include "flight/result_stream.h"

#include <arrow/ipc/writer.h>

#include "base/idle_memory.h"
#include "flight/flight_error.h"
#include "query/parser/classify.h"
#include "query/parser/statement_cache.h"

namespace corvane {
namespace {

constexpr size_t kLongestQueue = 2;
constexpr int64_t kMostRowsPerMessage = 65'536;
constexpr int64_t kMostBytesPerMessage = 2 << 20;
// How often a thread that waits for rows looks whether the client is still there.
constexpr std::chrono::milliseconds kPatience{100};

// How many of the first rows make a message. Where they may be far longer than those behind them, it is measured; that
// takes some time for each column, so the first guess has to be good.
arrow::Result<int64_t> rows_per_message(const arrow::RecordBatch& batch) {
  const bool are_alike = std::ranges::all_of(
      batch.column_data(), [](const auto& column) { return arrow::is_fixed_width(column->type->storage_id()); });
  const int64_t usual_bytes = are_alike ? kMostBytesPerMessage : kMostBytesPerMessage / 4 * 3;
  const auto bytes_of_all = static_cast<int64_t>(byte_size(batch));
  int64_t rows = std::min(batch.num_rows(), kMostRowsPerMessage);
  if (bytes_of_all > kMostBytesPerMessage)
    rows = std::clamp<int64_t>(usual_bytes * batch.num_rows() / bytes_of_all, 1, rows);
  if (are_alike) return rows;
  for (int64_t bytes;; rows = (rows + 1) / 2) {
    ARROW_RETURN_NOT_OK(arrow::ipc::GetRecordBatchSize(*batch.Slice(0, rows), &bytes));
    if (rows <= 1 || bytes <= kMostBytesPerMessage) return rows;
  }
}

}  // namespace

bool may_be_abandoned(std::string_view sql) {
  const Result<ParsedStatements> statements = parse_cached(sql, ParsedFor::Look);
  return statements && std::ranges::all_of(**statements, is_query);
}

arrow::Result<std::shared_ptr<ResultStream>> ResultStream::start(const SessionState& state, std::string sql,
                                                                 const arrow::flight::ServerCallContext& call) try {
  std::shared_ptr<ResultStream> stream(new ResultStream(state, std::move(sql), call));
  ARROW_ASSIGN_OR_RAISE(stream->rest_, stream->pop());
  stream->schema_ = stream->rest_->schema();
  return stream;
} catch (const std::system_error& no_thread) {
  return arrow::Status::IOError(no_thread.what());
}

ResultStream::ResultStream(const SessionState& state, std::string sql, const arrow::flight::ServerCallContext& call)
    : sql_(std::move(sql)), call_(call), thread_(&ResultStream::run, this, state) {}

ResultStream::~ResultStream() {
  {
    const std::lock_guard lock(mutex_);
    abandoned_ = true;
  }
  changed_.notify_all();
  thread_.join();
  if (!has_waited_) return;
  // Many slow clients have much on its way, which this thread of Flight's now has in its heap.
  rest_ = nullptr;
  queue_.clear();
  release_own_memory();
  // The last messages are freed by threads of gRPC's, shortly after this.
  note_much_memory();
  release_memory_when_idle();
}

void ResultStream::run(SessionState state) {
  Status outcome = send_all(state);
  const std::lock_guard lock(mutex_);
  outcome_ = std::move(outcome);
  changed_.notify_all();
}

Status ResultStream::send_all(SessionState& state) try {
  if (may_be_abandoned(sql_)) state.cancelled = &abandoned_;
  const auto streamed =
      TRY(Session(state).stream(sql_, [&](const BatchPtr& batch) -> Result<Flow> { return push(batch); }));
  if (!streamed) push(TRY(TRY(execute_apart(state, sql_)).into_record_batch()));
  return {};
} catch (...) {
  return from_current_exception();
}

Flow ResultStream::push(const BatchPtr& batch) {
  std::unique_lock lock(mutex_);
  has_waited_ |= queue_.size() == kLongestQueue;
  changed_.wait(lock, [&] { return queue_.size() < kLongestQueue || abandoned_; });
  if (abandoned_) return Flow::Stop;
  queue_.push_back(batch);
  changed_.notify_all();
  return Flow::Continue;
}

arrow::Result<BatchPtr> ResultStream::pop() {
  std::unique_lock lock(mutex_);
  while (!changed_.wait_for(lock, kPatience, [&] { return !queue_.empty() || outcome_; })) {
    if (call_.is_cancelled()) return arrow::Status::Cancelled("the client has gone");
  }
  if (queue_.empty()) {
    if (*outcome_) return nullptr;
    return flight_error(outcome_->error());
  }
  BatchPtr batch = std::move(queue_.front());
  queue_.pop_front();
  changed_.notify_all();
  return batch;
}

arrow::Status ResultStream::ReadNext(BatchPtr* out) {
  if (!rest_) ARROW_ASSIGN_OR_RAISE(rest_, pop());
  *out = rest_;
  if (!rest_) return arrow::Status::OK();
  ARROW_ASSIGN_OR_RAISE(const int64_t rows, rows_per_message(*rest_));
  if (rest_->num_rows() <= rows) {
    rest_ = nullptr;
  } else {
    *out = rest_->Slice(0, rows);
    rest_ = rest_->Slice(rows);
  }
  return arrow::Status::OK();
}

}  // namespace corvane
