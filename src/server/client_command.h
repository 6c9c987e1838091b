// What a client's statement asks of its connection or session, and not of the engine's SQL.
#pragma once

#include "query/executor/context/query_output.h"
#include "server/client_text.h"
#include "server/transaction_modes.h"

namespace corvane {

namespace command {
struct Use {
  std::string database;  // the name as given; empty or "default" for the data directory itself
};
struct Deallocate {
  std::optional<std::string> statement;  // absent for ALL
};
struct Begin {
  ModeChange modes;
};
struct End {
  bool commits;
  bool chains;  // the next transaction begins at once
};
struct SetModes {
  ModeChange modes;
  bool for_session;  // of all transactions that follow
};
struct Reset {
  bool discards;  // prepared statements and temporary tables too, as DISCARD ALL does
};
struct DiscardTemporaryTables {};
// Has nothing to do here, as UNLISTEN.
struct Nothing {
  std::string_view tag;
};
}  // namespace command

// `QueryOutput` is the answer to a statement that changes nothing.
using ClientCommand =
    std::variant<command::Use, command::Deallocate, command::Begin, command::End, command::SetModes, command::Reset,
                 command::DiscardTemporaryTables, command::Nothing, QueryOutput, SqlStatement>;

// Of a transaction: those of the present one, and those that the next ones begin with.
struct SessionModes {
  TransactionModes present, next;
  TransactionModes first;  // what `next` was when the session began
};

Result<ClientCommand> parse_command(const ClientStatement& statement, std::span<const Value> parameters,
                                    const SessionModes& modes);

// Fails if a client would expect of this value what doesn't happen here, such as another time zone. All other settings
// tune PostgreSQL itself, and change no answer.
Status check_setting(std::string_view name, std::string_view value);

// What SHOW answers: a value, and the name of its column.
struct Setting {
  std::string_view name, value;
};
// One without a value if there is none that `name` contains.
Setting find_setting(std::string_view name, const SessionModes& modes);

// To SET, which has no tag.
QueryOutput answer_to_set();

}  // namespace corvane
