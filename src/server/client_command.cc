#include "server/client_command.h"

#include "server/refusal.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

// The words of a statement, read one after the other.
class Words {
 public:
  explicit Words(const ClientStatement& statement) : statement_(statement), at_(statement.tokens.data()) {}

  bool at_end() const { return at_->kind == TokenKind::Eof; }
  bool at(std::string_view word) const {
    return (at_->kind == TokenKind::Identifier ||
            (at_->kind <= TokenKind::Recursive && at_->kind != TokenKind::Variable)) &&
           at_->is_spelled(word);
  }
  bool accept(TokenKind kind) { return at_->kind == kind && (++at_, true); }
  // All words of `phrase`, or none.
  bool accept(std::string_view phrase) {
    const Token* const start = at_;
    for (const auto word : std::views::split(phrase, ' ')) {
      if (!at({word.begin(), word.end()})) return at_ = start, false;
      ++at_;
    }
    return true;
  }

  // psql's `\c`, as some clients send it.
  bool accept_connect() {
    if (at_->kind != TokenKind::Unknown || at_->text() != "\\" || !at_[1].is_word("c") || at_[2].kind == TokenKind::Eof)
      return false;
    at_ += 2;
    return true;
  }
  std::string take_name() { return at_->kind == TokenKind::Identifier ? ascii_lower((at_++)->text()) : ""; }
  // What is left of the text, without quotes around it.
  std::string rest() const {
    const Token& last = statement_.tokens.back();
    if (&last - at_ == 1 && (at_->kind == TokenKind::Identifier || at_->kind == TokenKind::StringLit))
      return at_->unescaped();
    return std::string(trim(statement_.text.substr(at_->start, last.start - at_->start)));
  }
  Failure unexpected() const { return refuse(SqlState::SyntaxError, "syntax error at or near \"", rest(), '"'); }
  template <class Command>
  Result<ClientCommand> finish(Command command) const {
    if (!at_end()) return unexpected();
    return command;
  }

 private:
  const ClientStatement& statement_;
  const Token* at_;
};

QueryOutput one_row(std::string_view column, std::string_view value) {
  const SchemaPtr schema = arrow::schema({arrow::field(std::string(column), arrow::utf8(), false)});
  return QueryOutput::of_rows(schema, {{Value::string(std::string(value))}}).value();
}

Result<ModeChange> read_modes(Words& words) {
  ModeChange modes;
  while (!words.at_end()) {
    if (words.accept("isolation level")) {
      using enum Isolation;
      constexpr Isolation kLevels[] = {ReadUncommitted, ReadCommitted, RepeatableRead, Serializable};
      const auto* level = std::ranges::find_if(kLevels, [&](Isolation each) { return words.accept(name_of(each)); });
      if (level == std::end(kLevels)) return words.unexpected();
      modes.isolation = *level;
    } else if (words.accept("read only")) {
      modes.read_only = true;
    } else if (words.accept("read write")) {
      modes.read_only = false;
    } else if (!words.accept("deferrable") && !words.accept("not deferrable")) {  // no transaction waits for others
      return words.unexpected();
    }
    if (words.accept(TokenKind::Comma) && words.at_end()) return words.unexpected();
  }
  return modes;
}

// Behind COMMIT, or ROLLBACK.
Result<ClientCommand> read_end(Words& words, bool commits) {
  if (words.accept("prepared")) return refuse(SqlState::Unsupported, "prepared transactions are not supported");
  if (!words.accept("work")) words.accept("transaction");
  const bool chains = words.accept("and chain");
  if (!chains) words.accept("and no chain");
  return words.finish(command::End{commits, chains});
}

// A setting that clients may only give what holds here anyway: a list of these values.
struct FixedSetting {
  std::string_view name, values, advice;
};

constexpr std::string_view kUtc = "utc|gmt|etc/utc|etc/gmt|uct|zulu|universal|z|0|+00|+00:00";
constexpr std::string_view kNoTime = "0|0ms|0s|0min";
constexpr std::string_view kUtf8 = "utf8|utf-8|unicode|sql_ascii";
constexpr std::string_view kSchemas = "public|$user|pg_catalog";
constexpr std::string_view kDatabases = "; USE goes to another database, and \"name.table\" is a table in one";

constexpr FixedSetting kFixedSettings[] = {
    {"search_path", kSchemas, kDatabases},
    {"schema", kSchemas, kDatabases},
    {"timezone", kUtc, "; times are kept in UTC"},
    {"datestyle", "iso|ymd|mdy|dmy"},
    {"client_encoding", kUtf8},
    {"names", kUtf8},
    {"standard_conforming_strings", "on|true|yes|1"},
    {"transform_null_equals", "off|false|no|0"},
    {"bytea_output", "hex"},
    {"statement_timeout", kNoTime},
    {"transaction_timeout", kNoTime},
    {"lock_timeout", kNoTime},
    {"idle_session_timeout", kNoTime},
    {"idle_in_transaction_session_timeout", kNoTime},
    {"role", "none", "; there are no roles"},
    {"authorization", "", "; there are no roles"},
    {"session_replication_role", "origin|local"},
};

// Behind the name of a setting.
Result<ClientCommand> read_assignment(Words& words, const std::string& name, bool is_local, const SessionModes& modes) {
  const bool is_default = name.starts_with("default_");
  if (!words.accept(TokenKind::Eq)) words.accept("to");
  std::string value = words.rest();
  const bool is_reset = words.at_end() || words.at("default");
  if (!is_reset) TRY(check_setting(name, value));
  if (is_reset) {
    value = name.ends_with("isolation") ? name_of(modes.first.isolation) : modes.first.read_only ? "on" : "off";
  }
  const std::optional<ModeChange> change = TRY(mode_setting(name, value));
  // The defaults count when the next transaction begins, and by then a local value is gone.
  if (!change || (is_default && is_local)) return answer_to_set();
  return command::SetModes{*change, is_default};
}

Result<ClientCommand> read_reset(Words& words, const SessionModes& modes) {
  if (words.accept("all")) return words.finish(command::Reset{});
  return read_assignment(words, words.take_name(), false, modes);
}

Result<ClientCommand> read_set(Words& words, const SessionModes& modes) {
  if (words.accept("session characteristics as transaction")) return command::SetModes{TRY(read_modes(words)), true};
  if (words.accept("transaction")) return command::SetModes{TRY(read_modes(words)), false};
  const bool is_local = words.accept("local");
  if (!is_local) words.accept("session");
  if (words.accept("time zone")) return read_assignment(words, "timezone", is_local, modes);
  std::string name = words.take_name();
  if (words.accept(TokenKind::Dot)) name += concat('.', words.take_name());
  return read_assignment(words, name, is_local, modes);
}

Result<ClientCommand> read_discard(Words& words) {
  if (words.accept("all")) return words.finish(command::Reset{.discards = true});
  if (words.accept("temp") || words.accept("temporary")) return words.finish(command::DiscardTemporaryTables());
  if (words.accept("plans")) return words.finish(command::Nothing{"DISCARD PLANS"});
  if (words.accept("sequences")) return words.finish(command::Nothing{"DISCARD SEQUENCES"});
  return words.unexpected();
}

bool begins_listing(const Words& words) {
  return words.at_end() || std::ranges::any_of(std::array{"tables", "databases", "columns", "fts"},
                                               [&](std::string_view word) { return words.at(word); });
}

}  // namespace

Status check_setting(std::string_view name, std::string_view value) {
  const auto fits = [&](const FixedSetting& setting) {
    return std::ranges::all_of(std::views::split(value, ','), [&](const auto item) {
      const std::string word = ascii_lower(unquoted(trim({item.begin(), item.end()})));
      return std::ranges::any_of(std::views::split(setting.values, '|'), [&](const auto known) {
        return std::string_view(known.begin(), known.end()) == word;
      });
    });
  };
  const auto is_it = [&](const FixedSetting& setting) { return equals_ignoring_case(setting.name, name); };
  const auto* const setting = std::ranges::find_if(kFixedSettings, is_it);
  const bool is_fixed = setting != std::end(kFixedSettings);
  // A name with a dot is the client's own, to be read back in its queries, which can't do that.
  if (is_fixed ? fits(*setting) : !name.contains('.')) return {};
  return refuse(SqlState::Unsupported, "parameter \"", name, "\" cannot be set to \"", value, '"',
                is_fixed ? setting->advice : "");
}

Setting find_setting(std::string_view name, const SessionModes& modes) {
  const auto on_or_off = [](const TransactionModes& of) { return of.read_only ? "on" : "off"; };
  const std::pair<std::string_view, Setting> settings[] = {
      {"transaction isolation level", {"transaction_isolation", name_of(modes.present.isolation)}},
      {"default_transaction_isolation", {"default_transaction_isolation", name_of(modes.next.isolation)}},
      {"transaction_isolation", {"transaction_isolation", name_of(modes.present.isolation)}},
      {"default_transaction_read_only", {"default_transaction_read_only", on_or_off(modes.next)}},
      {"transaction_read_only", {"transaction_read_only", on_or_off(modes.present)}},
      {"server_version_num", {"server_version_num", "150000"}},
      {"server_version", {"server_version", "15.0"}},
      {"standard_conforming_strings", {"standard_conforming_strings", "on"}},
      {"search_path", {"search_path", "public"}},
      {"max_identifier_length", {"max_identifier_length", "63"}},  // Rails cuts its aliases so
      {"timezone", {"TimeZone", "UTC"}},
      {"time zone", {"TimeZone", "UTC"}},
  };
  const std::string lower = ascii_lower(name);
  const auto known = std::ranges::find_if(settings, [&](const auto& setting) { return lower.contains(setting.first); });
  return known == std::end(settings) ? Setting{"setting", ""} : known->second;
}

QueryOutput answer_to_set() { return QueryOutput(arrow::schema({arrow::field("result", arrow::utf8())}), {}); }

Result<ClientCommand> parse_command(const ClientStatement& statement, std::span<const Value> parameters,
                                    const SessionModes& modes) {
  Words words(statement);
  if (words.accept("use") || words.accept_connect()) return command::Use{words.rest()};
  if (words.accept("begin") || words.accept("start transaction")) {
    if (!words.accept("work")) words.accept("transaction");
    return command::Begin{TRY(read_modes(words))};
  }
  if (words.accept("commit") || words.accept("end")) return read_end(words, true);
  const bool is_to_savepoint = std::ranges::count(statement.tokens, TokenKind::To, &Token::kind) > 0;
  if (words.accept("abort") || (!is_to_savepoint && words.accept("rollback"))) return read_end(words, false);
  if (words.accept("set") && !words.at_end() && !words.at("variable")) return read_set(words, modes);
  if (words.accept("reset") && !words.at("variable")) return read_reset(words, modes);
  if (words.accept("show") && !begins_listing(words)) {
    if (Result<SqlStatement> sql = parse_sql(statement, parameters)) return *std::move(sql);
    const Setting shown = find_setting(words.rest(), modes);
    return one_row(shown.name, shown.value);
  }
  if (words.accept("deallocate")) {
    words.accept("prepare");
    return command::Deallocate{words.at("all") ? std::nullopt : std::optional(words.rest())};
  }
  if (words.accept("close all")) return words.finish(command::Nothing{"CLOSE CURSOR ALL"});
  if (words.accept("discard")) return read_discard(words);
  if (words.accept("unlisten")) return command::Nothing{"UNLISTEN"};
  const auto is_stream = [](const Token& token) { return token.is_word("stdin") || token.is_word("stdout"); };
  if (words.accept("copy") && std::ranges::any_of(statement.tokens, is_stream)) {
    return refuse(SqlState::Unsupported,
                  "COPY takes files of the server, not STDIN or STDOUT (ADBC reads without it when "
                  "adbc.postgresql.use_copy is false)");
  }
  return TRY(parse_sql(statement, parameters));
}

}  // namespace corvane
