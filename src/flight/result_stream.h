// The rows of one statement on their way to a Flight client.
#pragma once

#include <arrow/flight/server.h>

#include <condition_variable>
#include <deque>
#include <thread>

#include "query/executor/session.h"

namespace corvane {

// Whether nobody misses what `sql` does once its client has gone. A change runs to its end.
bool may_be_abandoned(std::string_view sql);

// The engine pushes batches, and Flight pulls them: a thread runs the statement, and a short queue joins the two. So
// the scan overlaps with sending, a slow client slows it down, and one that goes away ends it.
class ResultStream final : public arrow::RecordBatchReader {
 public:
  // Waits for the first rows, so that a statement which fails before gives its error instead of a stream. The call
  // outlives the stream.
  static arrow::Result<std::shared_ptr<ResultStream>> start(const SessionState& state, std::string sql,
                                                            const arrow::flight::ServerCallContext& call);
  ~ResultStream() override;

  SchemaPtr schema() const override { return schema_; }
  arrow::Status ReadNext(BatchPtr* out) override;

 private:
  ResultStream(const SessionState& state, std::string sql, const arrow::flight::ServerCallContext& call);

  void run(SessionState state);
  Status send_all(SessionState& state);
  // Blocks while the queue is full.
  Flow push(const BatchPtr& batch);
  // Null at the end.
  arrow::Result<BatchPtr> pop();

  const std::string sql_;
  const arrow::flight::ServerCallContext& call_;
  SchemaPtr schema_;
  BatchPtr rest_;  // of the batch that was popped last
  std::atomic<bool> abandoned_ = false;

  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<BatchPtr> queue_;
  std::optional<Status> outcome_;  // once the statement has ended
  std::thread thread_;
};

}  // namespace corvane
