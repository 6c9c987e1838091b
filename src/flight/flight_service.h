// The Flight service: descriptors, tickets and actions hold SQL.
#pragma once

#include <arrow/flight/server.h>

#include "query/executor/session.h"

namespace corvane {

// Each call has a session of its own, on the database in one directory.
class FlightQueryService final : public arrow::flight::FlightServerBase {
 public:
  explicit FlightQueryService(SessionState state) : state_(std::move(state)) {}

  using Call = arrow::flight::ServerCallContext;
  using Descriptor = arrow::flight::FlightDescriptor;

  arrow::Status ListFlights(const Call&, const arrow::flight::Criteria*,
                            std::unique_ptr<arrow::flight::FlightListing>* listings) override;
  arrow::Status GetFlightInfo(const Call&, const Descriptor& request,
                              std::unique_ptr<arrow::flight::FlightInfo>* info) override;
  arrow::Status PollFlightInfo(const Call&, const Descriptor& request,
                               std::unique_ptr<arrow::flight::PollInfo>* info) override;
  arrow::Status GetSchema(const Call&, const Descriptor& request,
                          std::unique_ptr<arrow::flight::SchemaResult>* schema) override;
  arrow::Status DoGet(const Call& call, const arrow::flight::Ticket& ticket,
                      std::unique_ptr<arrow::flight::FlightDataStream>* stream) override;
  arrow::Status DoPut(const Call&, std::unique_ptr<arrow::flight::FlightMessageReader>,
                      std::unique_ptr<arrow::flight::FlightMetadataWriter>) override;
  arrow::Status DoExchange(const Call&, std::unique_ptr<arrow::flight::FlightMessageReader>,
                           std::unique_ptr<arrow::flight::FlightMessageWriter>) override;
  arrow::Status DoAction(const Call& call, const arrow::flight::Action& action,
                         std::unique_ptr<arrow::flight::ResultStream>* results) override;
  arrow::Status ListActions(const Call&, std::vector<arrow::flight::ActionType>* actions) override;

 private:
  // The columns of the answer. Nothing is run.
  arrow::Result<SchemaPtr> schema_of(std::string_view sql) const;
  arrow::Result<arrow::flight::FlightInfo> info_of(const Descriptor& request) const;

  const SessionState state_;
};

}  // namespace corvane
