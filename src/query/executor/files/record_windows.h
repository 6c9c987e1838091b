// One pass over a text of records, on all cores and in little memory.
//
// The text comes in windows, each cut into pieces of equal length. A piece has the records that begin in it. Where the
// first of them begins can only be guessed, since a line break may stand inside quotes; so all pieces are parsed on
// such a guess, and one that did not begin where the piece before it ended is parsed again from there.
#pragma once

#include "base/functional.h"
#include "query/executor/files/fields.h"
#include "query/executor/files/input_file.h"

namespace corvane {

// Something to say about a record, whose number in the file is not known while its piece is parsed.
struct Remark {
  std::string text() const { return concat(before, record + 1, after); }

  std::string before;
  uint64_t record;
  std::string after;
};

// The records that begin before `stop`. The text begins with one, and is padded.
struct PieceText {
  std::span<char> bytes;
  size_t stop;
  bool ends_file;
  bool has_last_quote;  // no double quote follows the text
};

// What has become of the first records of a `PieceText`.
struct ParsedPiece {
  size_t size = 0;  // their bytes; short of `stop` also when the text ends inside the next record
  uint64_t records = 0;
  Result<BatchPtr> rows;  // a condition may fail on them, which counts only if they turn out to be real
  std::vector<FieldColumn> guesses;
  std::vector<Remark> warnings;
  bool has_enough = false;      // no more rows are wanted of the file
  std::optional<Remark> error;  // about the next record
  bool has_open_quote = false;  // the next record goes on at least to the next double quote, if there is one
};

// Both functions are called from many threads.
struct PieceParser {
  // Where a record is likely to begin, after the first byte; at the end when there is no such place.
  FunctionRef<size_t(std::span<char> text)> guess_start;
  FunctionRef<ParsedPiece(PieceText)> parse;
};

// `CORV_CSV_WINDOW_MB` in bytes: 32 MiB when it is not set or no number, and 0 is the whole file.
uint64_t window_size_from_env();

// Enough to show a file's first rows.
inline constexpr uint64_t kSmallestWindow = 64 << 10;

class RecordWindows {
 public:
  // `row_name` begins messages: "CSV row ".
  RecordWindows(TextInput input, uint64_t first_record, std::string_view row_name)
      : input_(std::move(input)), row_name_(row_name), position_(first_record) {}

  // Whether a window is in memory as a whole, and not just the pieces at work.
  bool hold_text() const { return input_.is_compressed(); }

  // The pieces of the next `bytes` in order, their remarks numbered through the file. None at the end, which also
  // comes after a piece that has an error or enough.
  Result<std::vector<ParsedPiece>> next(uint64_t bytes, const PieceParser& parser);

  // All pieces up to the end, small ones, each parsed once and in the calling thread.
  Result<std::vector<ParsedPiece>> sample(FunctionRef<ParsedPiece(PieceText)> parse);

 private:
  struct Attempt {
    uint64_t begin;
    ParsedPiece piece;
  };

  Result<std::optional<Attempt>> attempt(uint64_t begin, uint64_t stop, const PieceParser& parser) const;
  Status parse_up_to(uint64_t stop, FunctionRef<ParsedPiece(PieceText)> parse, std::vector<ParsedPiece>& pieces);
  Result<std::optional<uint64_t>> find_quote(uint64_t from);
  void accept(ParsedPiece piece, std::vector<ParsedPiece>& pieces);

  TextInput input_;
  std::string_view row_name_;
  uint64_t position_;  // of the next record
  uint64_t records_ = 0;
  uint64_t quotes_end_ = UINT64_MAX;  // once it is known
  bool has_ended_ = false;
};

}  // namespace corvane
