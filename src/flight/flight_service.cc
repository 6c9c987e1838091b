#include "flight/flight_service.h"

#include "data/array_value.h"
#include "flight/flight_error.h"
#include "flight/result_stream.h"
#include "query/parser/statement_cache.h"

namespace corvane {
namespace {

namespace flight = arrow::flight;

arrow::Status check_text(std::string_view sql, std::string_view fault) {
  return is_valid_utf8(sql) ? arrow::Status::OK() : arrow::Status::Invalid(fault);
}

arrow::Result<int64_t> count_rows_of(const std::string& query, const SessionState& state,
                                     const flight::ServerCallContext& call) {
  ARROW_ASSIGN_OR_RAISE(const auto rows, ResultStream::start(state, query, call));
  int64_t count = 0;
  for (BatchPtr batch;; count += batch->num_rows()) {
    ARROW_RETURN_NOT_OK(rows->ReadNext(&batch));
    if (!batch) return count;
  }
}

arrow::Result<int64_t> count_affected(const std::string& sql, const SessionState& state) {
  ARROW_ASSIGN_OR_RAISE(const QueryOutput output, for_flight(execute_apart(state, sql)));
  return output.rows_affected().value_or(count_rows(output.batches()));
}

}  // namespace

arrow::Result<SchemaPtr> FlightQueryService::schema_of(std::string_view sql) const {
  const auto describe = [&] -> Result<SchemaPtr> {
    const ParsedStatements statements = TRY(parse_cached(sql, ParsedFor::Look));
    if (statements->empty()) return invalid_input("No statement to execute");
    return exported_schema(*TRY(Session(state_).describe(statements->back())));
  };
  return for_flight(describe());
}

arrow::Result<flight::FlightInfo> FlightQueryService::info_of(const Descriptor& request) const {
  ARROW_RETURN_NOT_OK(check_text(request.cmd, "FlightDescriptor.cmd must be valid UTF-8 SQL"));
  if (trim(request.cmd).empty()) return arrow::Status::Invalid("Empty SQL");
  ARROW_ASSIGN_OR_RAISE(const SchemaPtr schema, schema_of(request.cmd));
  flight::FlightEndpoint endpoint;
  endpoint.ticket = flight::Ticket(request.cmd);
  return flight::FlightInfo::Make(*schema, request, {std::move(endpoint)}, -1, -1);
}

arrow::Status FlightQueryService::ListFlights(const Call&, const flight::Criteria*,
                                              std::unique_ptr<flight::FlightListing>* listings) {
  *listings = std::make_unique<flight::SimpleFlightListing>(std::vector<flight::FlightInfo>());
  return arrow::Status::OK();
}

arrow::Status FlightQueryService::GetFlightInfo(const Call&, const Descriptor& request,
                                                std::unique_ptr<flight::FlightInfo>* info) {
  ARROW_ASSIGN_OR_RAISE(flight::FlightInfo found, info_of(request));
  *info = std::make_unique<flight::FlightInfo>(std::move(found));
  return arrow::Status::OK();
}

arrow::Status FlightQueryService::PollFlightInfo(const Call&, const Descriptor& request,
                                                 std::unique_ptr<flight::PollInfo>* info) {
  ARROW_ASSIGN_OR_RAISE(flight::FlightInfo found, info_of(request));
  *info = std::make_unique<flight::PollInfo>(std::make_unique<flight::FlightInfo>(std::move(found)), std::nullopt, 1.0,
                                             std::nullopt);
  return arrow::Status::OK();
}

arrow::Status FlightQueryService::GetSchema(const Call&, const Descriptor& request,
                                            std::unique_ptr<flight::SchemaResult>* schema) {
  ARROW_RETURN_NOT_OK(check_text(request.cmd, "cmd must be valid UTF-8 SQL"));
  ARROW_ASSIGN_OR_RAISE(const SchemaPtr found, schema_of(request.cmd));
  return flight::SchemaResult::Make(*found).Value(schema);
}

arrow::Status FlightQueryService::DoGet(const Call& call, const flight::Ticket& ticket,
                                        std::unique_ptr<flight::FlightDataStream>* stream) {
  ARROW_RETURN_NOT_OK(check_text(ticket.ticket, "Ticket must be valid UTF-8 SQL"));
  if (trim(ticket.ticket).empty()) return arrow::Status::Invalid("Empty SQL in ticket");
  ARROW_ASSIGN_OR_RAISE(const auto rows, ResultStream::start(state_, ticket.ticket, call));
  auto options = arrow::ipc::IpcWriteOptions::Defaults();
  options.alignment = 64;
  *stream = std::make_unique<flight::RecordBatchStream>(rows, options);
  return arrow::Status::OK();
}

arrow::Status FlightQueryService::DoPut(const Call&, std::unique_ptr<flight::FlightMessageReader>,
                                        std::unique_ptr<flight::FlightMetadataWriter>) {
  return arrow::Status::NotImplemented("do_put not yet implemented");
}

arrow::Status FlightQueryService::DoExchange(const Call&, std::unique_ptr<flight::FlightMessageReader>,
                                             std::unique_ptr<flight::FlightMessageWriter>) {
  return arrow::Status::NotImplemented("do_exchange not implemented");
}

arrow::Status FlightQueryService::DoAction(const Call& call, const flight::Action& action,
                                           std::unique_ptr<flight::ResultStream>* results) {
  const std::string sql = action.body ? action.body->ToString() : "";
  ARROW_RETURN_NOT_OK(check_text(sql, "Action body must be valid UTF-8 SQL"));
  ARROW_ASSIGN_OR_RAISE(const int64_t rows,
                        may_be_abandoned(sql) ? count_rows_of(sql, state_, call) : count_affected(sql, state_));
  flight::Result result{arrow::Buffer::FromString(concat("{\"affected_rows\":", rows, '}'))};
  *results = std::make_unique<flight::SimpleResultStream>(std::vector<flight::Result>{std::move(result)});
  return arrow::Status::OK();
}

arrow::Status FlightQueryService::ListActions(const Call&, std::vector<flight::ActionType>* actions) {
  *actions = {{"sql", "Execute DML/DDL. Body = UTF-8 SQL. Returns {affected_rows:N}."}};
  return arrow::Status::OK();
}

}  // namespace corvane
