#include "query/executor/bind/query.h"

#include "data/stream/wave_reader.h"
#include "query/executor/bind/binding.h"
#include "query/executor/context/statement_state.h"

namespace corvane {
namespace {

// About what the rows of all tables take that the statement has named.
uint64_t bytes_of_tables(StatementState& statement) {
  constexpr uint64_t kBytesOfValue = 8;
  const std::lock_guard lock(statement.mutex);
  uint64_t bytes = 0;
  for (const NamedSource& source : statement.sources) {
    if (source.snapshot) {
      bytes += source.snapshot->row_count() * source.snapshot->schema()->columns.size() * kBytesOfValue;
    }
  }
  return bytes;
}

}  // namespace

Result<SourcePtr> open_query(const SqlStatement& query, Execution& execution) {
  return open(TRY(bind_query(query, {execution})));
}

Result<QueryOutput> run_query(const SqlStatement& query, Execution& execution) {
  const SourcePtr rows = TRY(open_query(query, execution));
  if (!execution.statement.joins) return QueryOutput(rows->schema(), TRY(collect(*rows, execution.context)));
  // Any other answer is about as large as the tables that it comes from; that of a join may be their product.
  MemoryReservation reservation(execution.context.budget);
  WaveReader reader(*rows, execution.context);
  Batches batches;
  uint64_t bytes = 0;
  const uint64_t size_of_tables = bytes_of_tables(execution.statement);
  while (std::optional<Batches> wave = TRY(reader.next_wave())) {
    for (BatchPtr& batch : *wave) {
      bytes += byte_size(*batch);
      batches.push_back(std::move(batch));
    }
    TRY(reservation.resize(bytes - std::min(bytes, size_of_tables)));
  }
  return QueryOutput(rows->schema(), std::move(batches));
}

Result<SourcePtr> open_named(std::string_view name, Execution& execution) {
  return open(TRY(bind_named_source(name, {execution})));
}

Scope statement_scope(std::string_view qualifier, const arrow::Schema& schema, Execution& execution) {
  Scope scope = Binding{execution}.scope();
  const std::string table(unqualified(qualifier));
  for (int index = 0; index < schema.num_fields(); ++index) {
    const arrow::Field& field = *schema.field(index);
    scope.add({std::string(qualifier), field.name(), logical_type(field.type()), index, table});
  }
  return scope;
}

}  // namespace corvane
