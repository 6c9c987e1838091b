// The conversation with one PostgreSQL client.
//
//   simple      Query: all statements of a text, each answered as soon as it is done
//   extended    Parse makes a prepared statement, Bind gives it parameters and so makes a portal, Execute runs that.
//               Describe tells the columns of either. After an error everything up to the next Sync is skipped.
#pragma once

#include "server/cancellation.h"
#include "server/client_session.h"
#include "server/client_text.h"
#include "server/message_stream.h"
#include "server/row_writer.h"

namespace corvane {

// Belongs to one thread.
class Connection {
 public:
  // `cancelled` is its own, `cancellation` has those of all.
  Connection(Descriptor socket, const SessionState& state, StatementSlots& slots, Cancellation& cancellation,
             Cancellation::Flag& cancelled)
      : stream_(std::move(socket)),
        cancellation_(cancellation),
        cancelled_(cancelled),
        session_(state, slots, cancelled) {}

  // Returns when the client has gone or has broken the protocol.
  void serve();

 private:
  struct PreparedStatement {
    std::string sql;
    ClientStatement statement = {};           // without tokens for an empty text
    bool is_described = false;                // the client has been told of the types of its parameters
    bool is_refused = false;                  // by the last Describe
    std::optional<WireColumns> columns = {};  // that the client knows of
    MemoryReservation memory;                 // of a named one, charged to `held_`

    uint64_t size() const;
  };

  struct Answer {
    std::string tag;              // of a statement without rows
    std::optional<Batches> rows;  // that are still to be sent
    WireColumns columns;
  };

  struct Portal {
    std::shared_ptr<PreparedStatement> prepared;
    std::vector<Value> parameters;
    std::vector<WireFormat> formats;      // none, one for all columns, or one for each
    Status bound = {};                    // an error is told to whoever uses the portal
    std::optional<Answer> answer;         // once it has run
    bool is_described_by_answer = false;  // by the Execute that comes next
    uint64_t size = 0;                    // without its rows
    MemoryReservation memory;             // charged to `held_`
  };

  // False for a client that doesn't want a session.
  Result<bool> start();
  Status set_options(MessageBody packet);
  Status set_option(std::string_view name, std::string_view value);
  Status handle(const Message& message);
  Status sync();
  void write_error(const Error& error, std::string_view severity = "ERROR");
  void write_ready();

  Status run_query(MessageBody body);
  Status parse(MessageBody body);
  Status bind(MessageBody body);
  // Reads the rest of the message: the values, and the formats of the columns.
  Status bind_values(MessageBody body, std::string_view name, Portal& portal);
  Status describe(MessageBody body);
  Status execute(MessageBody body);
  Status close(MessageBody body);

  Result<ClientCommand> read_command(const ClientStatement& statement, std::span<const Value> parameters);
  // See `ClientSession::execute` for `last`. A query makes `most_rows` at most.
  Result<Answer> run(const ClientStatement& statement, std::span<const Value> parameters, bool last,
                     RowBound most_rows = {});
  Result<Answer> execute(const SqlStatement& sql, bool last);
  Result<Answer> carry_out(const command::Use& use);
  Result<Answer> carry_out(const command::Deallocate& deallocate);
  Result<Answer> carry_out(const command::Begin& begin);
  Result<Answer> carry_out(const command::End& end);
  Result<Answer> carry_out(const command::SetModes& change);
  Result<Answer> carry_out(const command::Reset& reset);
  Result<Answer> carry_out(const command::DiscardTemporaryTables&);
  Result<Answer> carry_out(const command::Nothing& nothing);
  Result<Answer> carry_out(const QueryOutput& output);
  // Nothing for a statement that answers without rows.
  Result<std::optional<WireColumns>> columns_of(const ClientStatement& statement, std::span<const Value> parameters);
  // Finds the types and the columns by the statement alone, whatever is bound.
  Status describe(PreparedStatement& prepared);
  void write_columns(const std::optional<WireColumns>& columns);
  // At most `limit` rows, unless that is 0. The others stay in the answer. That of the `last` statement ends the group
  // first: some clients expect no error after it.
  Status write_answer(Answer& answer, uint32_t limit = 0, bool last = false);
  // Charges `owner` for `bytes` in all.
  static Status hold(MemoryReservation& owner, uint64_t bytes);
  // Charges a portal that has run for the rows that are left. It gives them up when that is too much.
  static Status hold_rows(Portal& portal);
  Result<std::shared_ptr<PreparedStatement>> find_prepared(std::string_view name) const;
  Result<Portal*> find_portal(std::string_view name);

  MessageStream stream_;
  Cancellation& cancellation_;
  Cancellation::Flag& cancelled_;
  ClientSession session_;
  // What a client can pile up counts as the working memory of one query: named statements, parameters of named portals,
  // and rows that portals keep for the next Execute.
  QueryMemoryBudget held_{query_memory_limit_from_env()};
  std::map<std::string, std::shared_ptr<PreparedStatement>, std::less<>> prepared_;
  std::map<std::string, Portal, std::less<>> portals_;
  bool skips_to_sync_ = false;
  bool debugs_ = false;   // the client hears which queries have no rows only because the engine refuses them
  bool is_ready_ = true;  // nothing runs that a client could want to cancel
};

}  // namespace corvane
