#include "server/connection.h"

#include <arrow/util/byte_size.h>
#include <unistd.h>

#include "base/cancellation.h"
#include "query/executor/ddl/create_index.h"
#include "query/executor/hints.h"
#include "query/parser/classify.h"
#include "server/catalog_query.h"
#include "server/parameter_place.h"
#include "server/parameters.h"
#include "server/refusal.h"

namespace corvane {
namespace {

constexpr uint32_t kProtocol = 3 << 16;
constexpr uint32_t kCancelRequest = 80'877'102;
constexpr uint32_t kSslRequest = 80'877'103;
constexpr uint32_t kEncryptionRequest = 80'877'104;

constexpr std::pair<std::string_view, std::string_view> kReportedSettings[] = {
    {"server_version", "15.0"}, {"server_encoding", "UTF8"}, {"client_encoding", "UTF8"},
    {"DateStyle", "ISO YMD"},   {"integer_datetimes", "on"}, {"standard_conforming_strings", "on"},
    {"TimeZone", "UTC"},
};

Result<std::vector<WireFormat>> read_formats(MessageBody& body) {
  std::vector<WireFormat> formats(TRY(body.count(sizeof(uint16_t))));
  for (WireFormat& format : formats) {
    const auto code = TRY(body.read<uint16_t>());
    if (code > 1) return refuse(SqlState::ProtocolViolation, "unsupported format code: ", code);
    format = static_cast<WireFormat>(code);
  }
  return formats;
}

WireFormat format_of(std::span<const WireFormat> formats, size_t position) {
  if (formats.size() == 1) return formats[0];
  return position < formats.size() ? formats[position] : WireFormat::Text;
}

void apply_formats(WireColumns& columns, std::span<const WireFormat> formats) {
  for (size_t i = 0; i < columns.size(); ++i) columns[i].format = format_of(formats, i);
}

// `columns` as the client knows them. Text can stand for every type, as it does for the unknown type of
// a parameter that was not bound yet, and a float for an integer, as NUMERIC parameters may be either.
Status keep_description(WireColumns& columns, const WireColumns& described) {
  const auto fits = [](const WireColumn& column, const WireColumn& known) {
    const bool widens = known.type == WireType::Float8 && column.type == WireType::Int8;
    return column.name == known.name && (column.type == known.type || known.type == WireType::Varchar || widens);
  };
  if (!std::ranges::equal(columns, described, fits)) {
    return refuse(SqlState::ChangedResult, "cached plan must not change result type");
  }
  for (size_t i = 0; i < columns.size(); ++i) columns[i].type = described[i].type;
  return {};
}

// Who wants no more than the first `count` rows of a query need not wait for the others.
void limit_rows(SqlStatement& query, uint64_t count) {
  const auto lower = [&](std::optional<uint64_t>& limit) { limit = std::min(limit.value_or(count), count); };
  if (auto* entry = query.get_if<statement::Cte>()) limit_rows(*entry->main, count);
  if (auto* one = query.get_if<statement::Select>()) lower(one->select.limit);
  if (auto* both = query.get_if<statement::Union>()) lower(both->compound.limit);
}

void write_report(char type, const Error& error, std::string_view severity, ByteWriter& out) {
  MessageWriter message(out, type);
  message.number<char>('S').text(severity).number<char>('V').text(severity);
  message.number<char>('C').text(sqlstate_of(error)).number<char>('M').text(error.message);
  const std::string_view hint = hint_for(error.message, /*for_client=*/true);
  if (!hint.empty()) message.number<char>('H').text(hint);
  // By this some clients know that they can prepare the statement anew.
  if (error.kind == kind_of(SqlState::ChangedResult)) message.number<char>('R').text("RevalidateCachedQuery");
  message.number<char>('\0');
}

// The settings in "-c default_transaction_read_only=on --search_path=a\ b", each as "name=value".
std::vector<std::string> settings_in(std::string_view options) {
  std::vector<std::string> words(1);
  for (size_t at = 0; at < options.size(); ++at) {
    if (is_space(options[at])) {
      if (!words.back().empty() && words.back() != "-c") words.emplace_back();
      continue;
    }
    if (options[at] == '\\' && at + 1 < options.size()) ++at;
    words.back() += options[at];
  }
  std::erase_if(words, [](std::string& word) {
    const bool is_setting = word.size() > 2 && (word.starts_with("-c") || word.starts_with("--"));
    if (is_setting) word.erase(0, 2);
    return !is_setting;
  });
  return words;
}

}  // namespace

uint64_t Connection::PreparedStatement::size() const {
  return sizeof *this + sql.size() + statement.types.size() * sizeof(WireType) +
         statement.tokens.size() * sizeof(Token) + statement.constants.size() * sizeof(ClientConstant);
}

void Connection::serve() {
  if (!start().value_or(false)) return;
  for (;;) {
    const Result<Message> message = stream_.read_message();
    if (!message) {
      if (!stream_.is_open()) return;
      write_error(message.error(), "FATAL");
      std::ignore = stream_.flush();
      return;
    }
    if (message->type == 'X') return;
    // Behind a Query, a FunctionCall or Sync the client waits until the server is ready.
    const bool waits = message->type == 'Q' || message->type == 'F' || message->type == 'S';
    if (const Status handled = handle(*message); !handled) {
      if (!stream_.is_open()) return;
      write_error(handled.error());
      if (waits) {
        write_ready();
      } else {
        skips_to_sync_ = true;
      }
    }
    if (!(waits || message->type == 'H' || skips_to_sync_ ? stream_.flush() : stream_.flush_if_full())) return;
  }
}

Result<bool> Connection::start() {
  for (;;) {
    MessageBody packet(TRY(stream_.read_startup()));
    const auto code = TRY(packet.read<uint32_t>());
    if (code == kCancelRequest) {
      TRY(packet.read<uint32_t>());  // the process
      cancellation_.request(TRY(packet.read<uint32_t>()));
      return false;
    }
    if (code == kSslRequest || code == kEncryptionRequest) {
      stream_.out().write<char>('N');
      TRY(stream_.flush());
      continue;
    }
    if (code >> 16 != kProtocol >> 16) {
      write_error(
          refuse(SqlState::Unsupported, "unsupported frontend protocol ", code >> 16, '.', code & 0xFFFF).error(),
          "FATAL");
      TRY(stream_.flush());
      return false;
    }
    if (const Status set = set_options(packet); !set) {
      write_error(set.error(), "FATAL");
      TRY(stream_.flush());
      return false;
    }
    break;
  }
  ByteWriter& out = stream_.out();
  MessageWriter(out, 'R').number<uint32_t>(0);
  for (const auto& [name, value] : kReportedSettings) MessageWriter(out, 'S').text(name).text(value);
  MessageWriter(out, 'K').number<uint32_t>(getpid()).number<uint32_t>(cancelled_.key());
  write_ready();
  TRY(stream_.flush());
  return true;
}

// Of all that a client says of itself, only settings make a difference here. What the server reports, it may propose:
// it then learns what holds. So JDBC, which always names its time zone, can connect.
Status Connection::set_options(MessageBody packet) {
  for (;;) {
    const std::string_view name = packet.text().value_or(""), value = packet.text().value_or("");
    if (name.empty()) return {};
    const auto is_it = [&](const auto& reported) { return equals_ignoring_case(reported.first, name); };
    const bool is_setting = name != "options" && !name.starts_with("_pq_.");  // which are extensions of the protocol
    if (is_setting && std::ranges::none_of(kReportedSettings, is_it)) TRY(set_option(name, value));
    for (const std::string& setting : settings_in(name == "options" ? value : "")) {
      const size_t equals = std::min(setting.find('='), setting.size() - 1);
      TRY(set_option(setting.substr(0, equals), setting.substr(equals + 1)));
    }
  }
}

Status Connection::set_option(std::string_view name, std::string_view value) {
  if (name == "client_min_messages") debugs_ = value.starts_with("debug");
  return session_.set_at_start(name, value);
}

Status Connection::sync() {
  const Status ended = session_.end_group(!std::exchange(skips_to_sync_, false));
  if (session_.status() == TransactionStatus::None) portals_.clear();
  TRY(ended);
  write_ready();
  return {};
}

Status Connection::handle(const Message& message) {
  if (message.type == 'S') return sync();
  // Rows of a refused COPY, which a client may send before it hears of that.
  const bool is_copy_data = message.type == 'd' || message.type == 'c' || message.type == 'f';
  if (skips_to_sync_ || is_copy_data) return {};
  // Close and Flush begin nothing. Clients also send them after the last Sync.
  const bool begins = message.type != 'C' && message.type != 'H';
  if (begins && std::exchange(is_ready_, false)) cancelled_.reset();
  const MessageBody body(message.body);
  switch (message.type) {
    case 'Q':
      return run_query(body);
    case 'P':
      return parse(body);
    case 'B':
      return bind(body);
    case 'D':
      return describe(body);
    case 'E':
      return execute(body);
    case 'C':
      return close(body);
    case 'H':
      return {};
    default:
      return refuse(SqlState::ProtocolViolation, "invalid frontend message type ", static_cast<int>(message.type));
  }
}

void Connection::write_error(const Error& error, std::string_view severity) {
  session_.note_error();
  write_report('E', error, severity, stream_.out());
}

void Connection::write_ready() {
  is_ready_ = true;
  MessageWriter(stream_.out(), 'Z').number<char>(std::to_underlying(session_.status()));
}

void Connection::write_columns(const std::optional<WireColumns>& columns) {
  if (columns) return write_row_description(*columns, stream_.out());
  MessageWriter(stream_.out(), 'n');
}

Status Connection::write_answer(Answer& answer, uint32_t limit, bool last) {
  const Batches rows = answer.rows ? take_rows(*answer.rows, limit == 0 ? INT64_MAX : limit) : Batches();
  TRY(check_rows(rows));
  const bool is_complete = !answer.rows || answer.rows->empty(), ends_group = is_complete && last;
  // No later error may deny what the end of the group commits.
  const bool commits = ends_group && session_.has_open_group();
  const CancelledBy canceller(commits ? nullptr : &cancelled_.cancelled());
  if (ends_group) TRY(session_.end_group(true));
  if (answer.rows) {
    TRY(write_rows(rows, answer.columns, stream_));
    answer.tag = concat("SELECT ", count_rows(rows));
  }
  if (!is_complete) return MessageWriter(stream_.out(), 's'), Status();
  MessageWriter(stream_.out(), 'C').text(answer.tag);
  return {};
}

Result<Connection::Answer> Connection::carry_out(const command::Use& use) {
  TRY(session_.use_database(use.database));
  return Answer{"USE"};
}

Result<Connection::Answer> Connection::carry_out(const command::Deallocate& deallocate) {
  if (!deallocate.statement) {
    prepared_.clear();
    return Answer{"DEALLOCATE ALL"};
  }
  TRY(find_prepared(*deallocate.statement));
  prepared_.erase(*deallocate.statement);
  return Answer{"DEALLOCATE"};
}

Result<Connection::Answer> Connection::carry_out(const command::Begin& begin) {
  TRY(session_.begin(begin.modes));
  return Answer{"BEGIN"};
}

Result<Connection::Answer> Connection::carry_out(const command::End& end) {
  return Answer{TRY(session_.end(end)) ? "COMMIT" : "ROLLBACK"};
}

Result<Connection::Answer> Connection::carry_out(const command::SetModes& change) {
  TRY(session_.set_modes(change));
  return carry_out(answer_to_set());
}

Result<Connection::Answer> Connection::carry_out(const command::Reset& reset) {
  if (!reset.discards) return session_.reset(), Answer{"RESET"};
  if (session_.status() != TransactionStatus::None) {
    return refuse(SqlState::OpenTransaction, "DISCARD ALL cannot run inside a transaction block");
  }
  session_.reset();
  prepared_.clear();
  session_.engine().drop_temporary_tables();
  return Answer{"DISCARD ALL"};
}

Result<Connection::Answer> Connection::carry_out(const command::DiscardTemporaryTables&) {
  session_.engine().drop_temporary_tables();
  return Answer{"DISCARD TEMP"};
}

Result<Connection::Answer> Connection::carry_out(const command::Nothing& nothing) {
  return Answer{std::string(nothing.tag)};
}

Result<Connection::Answer> Connection::carry_out(const QueryOutput& output) {
  TRY(session_.check_open());
  WireColumns columns = TRY(wire_columns(*output.schema()));
  return Answer{"", output.batches(), std::move(columns)};
}

Result<ClientCommand> Connection::read_command(const ClientStatement& statement, std::span<const Value> parameters) {
  ClientCommand command = TRY(parse_command(statement, parameters, session_.modes()));
  auto* const sql = std::get_if<SqlStatement>(&command);
  if (!sql) return command;
  if (auto* drop = sql->get_if<statement::DropIndex>(); drop && drop->table.empty()) {
    Result<std::string> table = table_with_index(drop->name, *session_.engine().state());
    if (!table && table.error().kind == ErrorKind::NotFound && drop->if_exists) {
      return command::Nothing{traits_of(*sql).tag};
    }
    drop->table = TRY(std::move(table));
  }
  TRY(put_server_facts(*sql, statement.tokens, session_));
  return command;
}

Result<Connection::Answer> Connection::run(const ClientStatement& statement, std::span<const Value> parameters,
                                           bool last, RowBound most_rows) {
  if (parameters.size() < statement.types.size())
    return refuse(SqlState::UnknownParameter, "there is no parameter $", statement.types.size());
  if (std::optional<CatalogAnswer> answer = TRY(answer_from_catalogs(statement, parameters, session_))) {
    if (answer->refusal && debugs_) write_report('N', *answer->refusal, "DEBUG", stream_.out());
    return Answer{"", answer->rows.batches(), std::move(answer->columns)};
  }
  ClientCommand command = TRY(read_command(statement, parameters));
  if (auto* sql = std::get_if<SqlStatement>(&command); sql && most_rows) limit_rows(*sql, *most_rows);
  return std::visit(Overloaded{
                        [&](const SqlStatement& sql) { return execute(sql, last); },
                        [&](const auto& wanted) { return carry_out(wanted); },
                    },
                    command);
}

Result<Connection::Answer> Connection::execute(const SqlStatement& sql, bool last) {
  const QueryOutput output = TRY(session_.execute(sql, last));
  std::string tag = command_tag(sql, output.rows_affected().value_or(0));
  return tag.empty() ? carry_out(output) : Answer{std::move(tag)};
}

Result<std::optional<WireColumns>> Connection::columns_of(const ClientStatement& statement,
                                                          std::span<const Value> parameters) {
  if (statement.tokens.empty()) return std::nullopt;
  if (std::optional<CatalogAnswer> answer = TRY(answer_from_catalogs(statement, parameters, session_))) {
    return std::move(answer->columns);
  }
  const ClientCommand command = TRY(read_command(statement, parameters));
  if (std::holds_alternative<command::SetModes>(command)) return TRY(wire_columns(*answer_to_set().schema()));
  if (const auto* output = std::get_if<QueryOutput>(&command)) return TRY(wire_columns(*output->schema()));
  const auto* sql = std::get_if<SqlStatement>(&command);
  if (!sql || !command_tag(*sql, 0).empty()) return std::nullopt;
  return TRY(wire_columns(*TRY(session_.describe(*sql))));
}

Status Connection::run_query(MessageBody body) {
  const std::string_view sql = TRY(body.text());
  TRY(session_.end_group(true));
  const std::vector<ClientStatement> statements = TRY(split_statements(sql, session_.has_public_database()));
  if (statements.empty()) MessageWriter(stream_.out(), 'I');
  for (const ClientStatement& statement : statements) {
    Answer answer = TRY(run(statement, {}, true));
    if (answer.rows) write_row_description(answer.columns, stream_.out());
    TRY(write_answer(answer));
    // The next one may take long, and what is done should not look undone.
    if (&statement != &statements.back()) TRY(stream_.flush());
  }
  write_ready();
  return {};
}

Status Connection::parse(MessageBody body) {
  const std::string name(TRY(body.text()));
  auto prepared = std::make_shared<PreparedStatement>(PreparedStatement{.memory = MemoryReservation(held_)});
  prepared->sql = TRY(body.text());
  std::vector<ClientStatement> statements = TRY(split_statements(prepared->sql, session_.has_public_database()));
  if (statements.size() > 1)
    return refuse(SqlState::SyntaxError, "cannot insert multiple commands into a prepared statement");
  if (!statements.empty()) prepared->statement = std::move(statements.front());
  std::vector<WireType>& types = prepared->statement.types;
  const size_t declared = TRY(body.count(sizeof(uint32_t)));
  types.resize(std::max(types.size(), declared), WireType::Unknown);
  for (WireType& type : std::span(types).first(declared)) {
    const auto number = TRY(body.read<uint32_t>());
    if (number != 0) type = static_cast<WireType>(number);
  }
  if (!name.empty() && prepared_.contains(name)) {
    return refuse(SqlState::StatementExists, "prepared statement \"", name, "\" already exists");
  }
  if (!name.empty()) TRY(hold(prepared->memory, prepared->size()));
  prepared_[name] = std::move(prepared);
  MessageWriter(stream_.out(), '1');
  return {};
}

Status Connection::bind(MessageBody body) {
  const std::string portal_name(TRY(body.text()));
  const std::string_view name = TRY(body.text());
  Portal portal{.prepared = TRY(find_prepared(name)), .memory = MemoryReservation(held_)};
  const PreparedStatement& prepared = *portal.prepared;
  if (!portal_name.empty()) {
    // A portal can be all that still has a statement without a name.
    portal.size = body.remaining() + (name.empty() ? prepared.size() : 0);
    TRY(hold(portal.memory, portal.size));
  }
  portal.bound = bind_values(body, name, portal);
  // pg8000 binds before it hears that Describe has failed. An error now would make the server skip the Query that comes
  // next, for whose answer the client would wait for ever.
  if (!prepared.is_refused) TRY(portal.bound);
  portals_.erase(portal_name);
  portals_.emplace(portal_name, std::move(portal));
  MessageWriter(stream_.out(), '2');
  return {};
}

Status Connection::bind_values(MessageBody body, std::string_view name, Portal& portal) {
  const PreparedStatement& prepared = *portal.prepared;
  const std::vector<WireType>& declared = prepared.statement.types;
  const std::vector<WireFormat> formats = TRY(read_formats(body));
  const size_t count = TRY(body.count(sizeof(int32_t)));
  if (count != declared.size()) {
    return refuse(SqlState::ProtocolViolation, "bind message supplies ", count,
                  " parameters, but prepared statement \"", name, "\" requires ", declared.size());
  }
  const auto is_unclear = [&](size_t i) {
    return !prepared.is_described && declared[i] == WireType::Unknown && format_of(formats, i) == WireFormat::Binary;
  };
  const bool has_unclear = std::ranges::any_of(std::views::iota(size_t{0}, count), is_unclear);
  const std::vector<WireType> types = has_unclear ? typed_by_places(prepared.statement, session_.engine()) : declared;
  for (size_t i = 0; i < count; ++i) {
    const auto size = TRY(body.read<int32_t>());
    const WireType type = is_unclear(i) ? as_sent(types[i], size) : declared[i];
    portal.parameters.push_back(
        size < 0 ? typed_null(type) : TRY(decode_parameter(TRY(body.bytes(size)), format_of(formats, i), type, i + 1)));
  }
  portal.formats = TRY(read_formats(body));
  return {};
}

Result<std::shared_ptr<Connection::PreparedStatement>> Connection::find_prepared(std::string_view name) const {
  const auto found = prepared_.find(name);
  if (found != prepared_.end()) return found->second;
  return refuse(SqlState::UnknownStatement, "prepared statement \"", name, "\" does not exist");
}

Result<Connection::Portal*> Connection::find_portal(std::string_view name) {
  const auto found = portals_.find(name);
  if (found == portals_.end()) return refuse(SqlState::UnknownPortal, "portal \"", name, "\" does not exist");
  TRY(found->second.bound);
  return &found->second;
}

Status Connection::describe(MessageBody body) {
  const auto kind = TRY(body.read<char>());
  const std::string_view name = TRY(body.text());
  if (kind == 'P') {
    Portal& portal = *TRY(find_portal(name));
    // Only the result knows all types for certain.
    portal.is_described_by_answer = stream_.is_before_execute(std::string(name));
    if (portal.is_described_by_answer) return {};
    std::optional<WireColumns>& columns = portal.prepared->columns;
    columns = TRY(columns_of(portal.prepared->statement, portal.parameters));
    if (columns) apply_formats(*columns, portal.formats);
    write_columns(columns);
    return {};
  }
  PreparedStatement& prepared = *TRY(find_prepared(name));
  // Its values will come in the types that the client is told.
  prepared.statement.types = typed_by_places(prepared.statement, session_.engine());
  prepared.is_refused = true;
  TRY(describe(prepared));
  prepared.is_refused = false;
  prepared.is_described = true;
  {
    MessageWriter message(stream_.out(), 't');
    message.number<uint16_t>(prepared.statement.types.size());
    for (const WireType type : prepared.statement.types) message.number<uint32_t>(std::to_underlying(type));
  }
  write_columns(prepared.columns);
  return {};
}

Status Connection::describe(PreparedStatement& prepared) {
  std::vector<Value> nulls;
  std::ranges::transform(prepared.statement.types, std::back_inserter(nulls), typed_null);
  prepared.columns = TRY(columns_of(prepared.statement, nulls));
  return {};
}

Status Connection::execute(MessageBody body) {
  const std::string name(TRY(body.text()));
  Portal* const portal = TRY(find_portal(name));
  const auto limit = TRY(body.read<uint32_t>());
  const bool describes = std::exchange(portal->is_described_by_answer, false);
  if (portal->prepared->statement.tokens.empty()) {
    if (describes) write_columns(std::nullopt);
    MessageWriter(stream_.out(), 'I');
    return {};
  }
  const bool last = stream_.is_before_sync();
  // Drivers that come back for more rows give the portal a name, and begin a transaction, without which it ends here.
  const bool is_only = limit > 0 && last && (name.empty() || session_.status() == TransactionStatus::None);
  if (!portal->answer) {
    // DEALLOCATE may take the statement away meanwhile.
    const std::shared_ptr<PreparedStatement> prepared = portal->prepared;
    // One row more than is wanted says that there are others.
    const RowBound most_rows = is_only ? RowBound(uint64_t{limit} + 1) : std::nullopt;
    Answer answer = TRY(run(prepared->statement, portal->parameters, last, most_rows));
    if (answer.rows && !describes) {
      // Who wants binary values knows their types, if from another connection: a pooler may stand between.
      const bool is_binary = std::ranges::count(portal->formats, WireFormat::Binary) > 0;
      if (!prepared->columns && is_binary) TRY(describe(*prepared));
      if (prepared->columns) TRY(keep_description(answer.columns, *prepared->columns));
    }
    if (answer.rows) prepared->columns = answer.columns;
    apply_formats(answer.columns, portal->formats);
    portal->answer = std::move(answer);
  } else {
    TRY(session_.check_open());
    if (!portal->answer->rows) return refuse(SqlState::UsedPortal, "a portal cannot make its change again");
  }
  if (describes) write_columns(portal->answer->rows ? std::optional(portal->answer->columns) : std::nullopt);
  TRY(write_answer(*portal->answer, limit, last));
  if (!is_only) return hold_rows(*portal);
  portals_.erase(name);
  return {};
}

Status Connection::hold(MemoryReservation& owner, uint64_t bytes) {
  if (owner.resize(bytes)) return {};
  return refuse(SqlState::TooMuchHeld,
                "prepared statements and open cursors hold more than CORV_QUERY_MEMORY_MB allows; close some, or read "
                "cursors to their end");
}

Status Connection::hold_rows(Portal& portal) {
  if (!portal.answer->rows) return {};
  uint64_t bytes = portal.size;
  for (size_t column = 0; column < portal.answer->columns.size(); ++column) {
    arrow::ArrayVector pieces;  // which may share their texts
    for (const BatchPtr& batch : *portal.answer->rows) pieces.push_back(batch->column(column));
    if (!pieces.empty()) bytes += arrow::util::TotalBufferSize(arrow::ChunkedArray(pieces, pieces[0]->type()));
  }
  const Status held = hold(portal.memory, bytes);
  if (!held) portal.answer->rows->clear();
  return held;
}

Status Connection::close(MessageBody body) {
  const auto kind = TRY(body.read<char>());
  const std::string name(TRY(body.text()));
  kind == 'S' ? prepared_.erase(name) : portals_.erase(name);
  MessageWriter(stream_.out(), '3');
  return {};
}

}  // namespace corvane
