#include "query/executor/files/record_windows.h"

#include "base/environment.h"
#include "base/numbers.h"
#include "base/parallel.h"

namespace corvane {
namespace {

// A piece stays in its core's cache from the system's copy to its last column.
constexpr uint64_t kPieceBytes = crossover(512 << 10);
// How far a piece reads on at first for the end of its last record.
constexpr uint64_t kOverlap = 8 << 10;
constexpr uint64_t kLongestRecord = 512 << 20;

}  // namespace

uint64_t window_size_from_env() {
  const uint64_t megabytes = parse_unsigned(environment_variable("CORV_CSV_WINDOW_MB").value_or("")).value_or(32);
  constexpr uint64_t kMost = uint64_t{1} << 42;
  return (megabytes == 0 ? kMost : std::min(megabytes, kMost)) << 20;
}

Result<std::vector<ParsedPiece>> RecordWindows::next(uint64_t bytes, const PieceParser& parser) {
  std::vector<ParsedPiece> pieces;
  if (has_ended_) return pieces;
  const uint64_t begin = position_;
  const uint64_t end = std::min(begin + bytes, TRY(input_.hold(begin, begin + bytes + kOverlap)));
  if (end <= begin) return pieces;
  const auto stop_of = [&](size_t index) { return std::min(begin + (index + 1) * kPieceBytes, end); };

  std::vector<std::optional<Attempt>> attempts((end - begin + kPieceBytes - 1) / kPieceBytes);
  TRY(parallel_for(attempts.size(), [&](size_t index) -> Status {
    attempts[index] = TRY(attempt(begin + index * kPieceBytes, stop_of(index), parser));
    return {};
  }));
  for (size_t index = 0; index < attempts.size() && !has_ended_; ++index) {
    std::optional<Attempt> tried = std::move(attempts[index]);
    if (tried) TRY(parse_up_to(tried->begin, parser.parse, pieces));
    if (tried && tried->begin == position_ && !has_ended_) accept(std::move(tried->piece), pieces);
    TRY(parse_up_to(stop_of(index), parser.parse, pieces));
  }
  return pieces;
}

Result<std::vector<ParsedPiece>> RecordWindows::sample(FunctionRef<ParsedPiece(PieceText)> parse) {
  std::vector<ParsedPiece> pieces;
  while (!has_ended_) {
    const uint64_t stop = TRY(input_.hold(position_, position_ + kSmallestWindow));
    if (stop <= position_) break;
    TRY(parse_up_to(stop, parse, pieces));
  }
  return pieces;
}

// Nothing when no record seems to begin between `begin` and `stop`.
Result<std::optional<RecordWindows::Attempt>> RecordWindows::attempt(uint64_t begin, uint64_t stop,
                                                                     const PieceParser& parser) const {
  const bool is_known = begin == position_;
  const uint64_t from = is_known ? begin : begin - 1;
  FileText text = TRY(input_.read(from, stop + kOverlap));
  const size_t start = is_known ? 0 : parser.guess_start(text.bytes());
  if (from + start >= stop) return std::nullopt;
  const bool has_last_quote = text.ends_file || stop + kOverlap >= quotes_end_;
  return Attempt{from + start,
                 parser.parse({text.bytes().subspan(start), stop - from - start, text.ends_file, has_last_quote})};
}

// What the attempts have left: pieces that were guessed wrongly, and long records.
Status RecordWindows::parse_up_to(uint64_t stop, FunctionRef<ParsedPiece(PieceText)> parse,
                                  std::vector<ParsedPiece>& pieces) {
  for (uint64_t end = stop + 4 * kOverlap; position_ < stop && !has_ended_;) {
    FileText text = TRY(input_.fetch(position_, end));
    ParsedPiece piece = parse({text.bytes(), stop - position_, text.ends_file, text.ends_file || end >= quotes_end_});
    const uint64_t record = position_ + piece.size;
    uint64_t needed = end + 1;
    if (piece.has_open_quote && !piece.has_enough && !piece.error) {
      const std::optional<uint64_t> quote = TRY(find_quote(end));
      if (!quote) {  // the next record is broken, and shorter than it seems
        quotes_end_ = end;
        accept(std::move(piece), pieces);
        continue;
      }
      needed = *quote + 1;
    }
    if (record < stop && !piece.error) {
      if (needed - record > kLongestRecord) {
        piece.error =
            Remark{std::string(row_name_), piece.records, concat(" is longer than ", kLongestRecord >> 20, " MiB")};
      }
      end = std::min(std::max(needed + kOverlap, record + 4 * (end - record)), record + kLongestRecord);
    }
    accept(std::move(piece), pieces);
  }
  return {};
}

// Looks no further than a record may reach, and then answers with that place.
Result<std::optional<uint64_t>> RecordWindows::find_quote(uint64_t from) {
  for (; from - position_ <= kLongestRecord + kPieceBytes; from += kPieceBytes) {
    const FileText text = TRY(input_.read(from, TRY(input_.hold(position_, from + kPieceBytes))));
    if (const size_t found = text.view().find('"'); found != std::string_view::npos) return from + found;
    if (text.ends_file) return std::nullopt;
  }
  return from;
}

void RecordWindows::accept(ParsedPiece piece, std::vector<ParsedPiece>& pieces) {
  for (Remark& warning : piece.warnings) warning.record += records_;
  if (piece.error) piece.error->record += records_;
  has_ended_ = piece.error || piece.has_enough;
  position_ += piece.size;
  records_ += piece.records;
  pieces.push_back(std::move(piece));
}

}  // namespace corvane
