// The state of one parse: a cursor over tokens, the first error, and the size of the tree so far.
//
// Rules do not return errors. The first failure is kept and moves the cursor to `Eof`, where every loop and every
// recursion of the grammar ends by itself; what the rules build from then on is thrown away.
#pragma once

#include <span>

#include "base/stack.h"
#include "query/ast/syntax_tree.h"
#include "query/parser/lexer.h"

namespace corvane {

class SqlParser {
 public:
  SqlParser(std::string_view sql, std::span<const Token> tokens, std::span<const Value> parameters = {},
            bool for_client = false)
      : sql_(sql),
        current_(&tokens.front()),
        last_(&tokens.back()),
        parameters_(parameters),
        is_for_client_(for_client) {}

  std::string_view sql() const { return sql_; }
  const Token& current() const { return *current_; }
  const Token& peek(ptrdiff_t ahead) const { return current_[std::min(ahead, last_ - current_)]; }
  TokenKind kind() const { return current_->kind; }
  bool at(TokenKind kind) const { return current_->kind == kind; }
  bool at_word(std::string_view word) const { return current_->is_word(word); }
  bool at_quoted_name() const {
    return at(TokenKind::Identifier) && std::string_view("\"`").contains(sql_[current_->start]);
  }
  // The parenthesis that closes the current one; null when the text ends before it.
  const Token* closing_parenthesis() const;

  // Answers the token that it leaves, and stays on `Eof`.
  const Token& advance() { return current_ == last_ ? *current_ : *current_++; }
  bool accept(TokenKind kind) { return at(kind) && (advance(), true); }
  bool accept_word(std::string_view word) { return at_word(word) && (advance(), true); }
  void expect(TokenKind kind) {
    if (!accept(kind)) fail_expecting(kind);
  }

  // Whether the text is that of a PostgreSQL client. Tables may then be defined as there, and a text in quotes takes the
  // type of its place, as one does that the client binds.
  bool is_for_client() const { return is_for_client_; }

  // What a token of the kind `Parameter` stands for.
  const Value& parameter(const Token& token) const { return parameters_[token.integer]; }

  // While this is set, `parse_literal_value` reads numbers for a column, which may keep more digits than a float does.
  void keep_digits(bool keep) { keeps_digits_ = keep; }
  bool keeps_digits() const { return keeps_digits_; }

  // Whether the text is a CHECK. A table that has one must go on taking rows, so a date without quotes stays a number.
  void set_check() { is_check_ = true; }
  bool is_check() const { return is_check_; }

  const std::optional<Failure>& failure() const { return failure_; }
  // `fail` reports the message alone, `fail_got` adds ", got" and the current token.
  [[gnu::cold]] void fail(std::string_view message);
  [[gnu::cold]] void fail_got(std::string_view message);
  [[gnu::cold]] void fail_with(Failure failure);
  // The message with line, column and the text around a token.
  [[gnu::cold]] void syntax_error(std::string_view message) { syntax_error(current(), message); }
  [[gnu::cold]] void syntax_error(const Token& token, std::string_view message);
  // A syntax error that also suggests the keyword which the current token may misspell.
  [[gnu::cold]] void syntax_error_with_suggestion(std::string_view message);

  // Stands for one level of the tree while that is being read.
  class Level {
   public:
    explicit Level(SqlParser& parser) : parser_(parser), outer_deepest_(parser.deepest_) {
      parser.deepest_ = parser.depth_++;
      parser.push_down(1);
    }
    ~Level() {
      --parser_.depth_;
      parser_.deepest_ = std::max(parser_.deepest_, outer_deepest_);
    }

   private:
    SqlParser& parser_;
    size_t outer_deepest_;
  };

  // The depth of the deepest node that has been read on the innermost `Level`.
  size_t deepest() const { return deepest_; }
  // The nodes that `deepest` measures get `levels` new ones above them, as a left operand does. It is this that makes
  // trees deeper than the parser's own recursion.
  void push_down(size_t levels) {
    if ((deepest_ += levels) > most_levels_) syntax_error("Statement is nested too deeply");
  }

  void begin_statement() { copied_nodes_ = 0; }
  // Whether the statement may grow by `nodes` that are not written in it. Fails if not.
  bool may_add(size_t nodes);
  // A second instance of `expression`, within the same limit.
  SqlExpr copy(const SqlExpr& expression);

 private:
  [[gnu::cold]] void fail_expecting(TokenKind kind);

  std::string_view sql_;
  const Token* current_;
  const Token* last_;
  std::span<const Value> parameters_;
  const bool is_for_client_;
  std::optional<Failure> failure_;
  bool keeps_digits_ = false;
  bool is_check_ = false;
  const size_t most_levels_ = affordable_levels(kMaxTreeDepth, kStackOfWalk);
  size_t depth_ = 0;
  size_t deepest_ = 0;
  size_t copied_nodes_ = 0;
};

// The keyword that begins a clause and of which `word` is a slip of the finger away, as WHER or LIMT; else nothing.
std::string_view misspelt_clause_keyword(std::string_view word);

}  // namespace corvane
