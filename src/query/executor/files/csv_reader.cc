#include "query/executor/files/csv_reader.h"

#include "base/unicode.h"
#include "data/distinct_names.h"
#include "query/executor/files/csv_scanner.h"
#include "query/executor/files/record_file.h"

namespace corvane {
namespace {

constexpr std::string_view kRowName = "CSV row ";
constexpr uint64_t kLongestHeader = 64 << 20;
constexpr uint64_t kBytesOfColumn = 1 << 10;  // about what a scan takes for one, whatever it holds

// How many lines of a piece are tried as its first record, and how far each must lead.
constexpr size_t kStartsToTry = 64;
constexpr size_t kBytesToTry = 1024;

class CsvFields final : public PieceFields {
 public:
  CsvFields(PieceText text, std::string_view delimiter, std::span<const int> columns)
      : records(text.bytes, text.stop, delimiter, text.has_last_quote), columns_(columns) {}

  size_t rows() const override { return row_records.size(); }
  uint64_t record_of(size_t row) const override { return row_records[row]; }
  std::span<const Field> column(size_t index) override {
    records.fields(row_records, columns_[index], fields_);
    return fields_;
  }

  CsvRecords records;
  RawVector<uint32_t> row_records;

 private:
  std::span<const int> columns_;
  Fields fields_;
};

// Tells `piece` that it ends before `record`.
void end_piece(const CsvRecords& records, size_t record, ParsedPiece& piece) {
  piece.size = records.offset(record);
  piece.records = record;
  piece.has_open_quote = record == records.count() && records.has_open_quote();
}

class CsvFormat final : public RecordFormat {
 public:
  CsvFormat(std::string delimiter, size_t width, BadLineMode bad_lines)
      : delimiter_(std::move(delimiter)), width_(width), bad_lines_(bad_lines) {}

  std::string_view row_name() const override { return kRowName; }

  // The first line from which the text reads as it should; from inside quotes it hardly will.
  size_t guess_start(std::span<char> text) const override {
    const std::string_view view(text.data(), text.size());
    const auto line_after = [&](size_t at) { return std::min(view.find('\n', at), view.size() - 1) + 1; };
    size_t start = line_after(0);
    for (size_t tried = 0; tried < kStartsToTry && start < text.size(); ++tried, start = line_after(start)) {
      if (reads_well(text.subspan(start))) return start;
    }
    return line_after(0);
  }

  std::unique_ptr<PieceFields> split(PieceText text, FieldColumns, std::span<const int> columns, uint64_t most_rows,
                                     ParsedPiece& piece) const override {
    if (columns.empty() && most_rows >= text.bytes.size()) {
      if (const auto counted = count_records(text.bytes, text.stop, delimiter_, width_)) {
        piece.size = counted->end;
        piece.records = counted->records;
        return std::make_unique<RowCount>(counted->records);
      }
    }
    auto fields = std::make_unique<CsvFields>(text, delimiter_, columns);
    const CsvRecords& records = fields->records;
    fields->row_records.resize(records.count());
    size_t record = 0, rows = 0;
    for (const size_t width = width_, count = records.count(); record < count && rows < most_rows; ++record) {
      if (records.is_blank(record)) continue;
      const char* const flaw = records.flaw(record);
      if (records.width(record) == width && !flaw) [[likely]] {
        fields->row_records[rows++] = record;
      } else if (!pass_over(record, flaw, records.width(record), piece)) {
        break;
      }
    }
    fields->row_records.resize(rows);
    end_piece(records, record, piece);
    piece.has_enough = rows == most_rows;
    return fields;
  }

  // What is wrong with a record is left for a scan to find, which may not come so far.
  ParsedPiece survey(PieceText text, FieldColumns known, uint64_t& rows_left) const override {
    std::vector<int> open;
    for (size_t column = 0; column < known.size(); ++column) {
      if (known[column].guess != Guess::Text) open.push_back(static_cast<int>(column));
    }
    ParsedPiece piece{.guesses = {known.begin(), known.end()}};
    const auto fields = split(text, known, open, rows_left, piece);
    for (size_t index = 0; index < open.size(); ++index) {
      Guess& guess = piece.guesses[open[index]].guess;
      for (const Field& field : fields->column(index)) guess = widened(guess, field);
    }
    rows_left -= fields->rows();
    piece.has_enough |= std::exchange(piece.error, std::nullopt).has_value();
    return piece;
  }

 private:
  bool reads_well(std::span<char> text) const {
    const CsvRecords records(text, std::min(kBytesToTry, text.size()), delimiter_, /*has_last_quote=*/false);
    for (size_t record = 0; record < records.count(); ++record) {
      if (records.flaw(record) || (records.width(record) != width_ && !records.is_blank(record))) return false;
    }
    return !records.has_stray_quote() && !records.has_open_quote();
  }

  // Whether the rows behind a bad one are read.
  bool pass_over(size_t record, const char* flaw, size_t width, ParsedPiece& piece) const {
    if (bad_lines_ == BadLineMode::Skip) return true;
    const std::string reason = flaw ? flaw : concat(width, " fields; expected ", width_);
    if (bad_lines_ == BadLineMode::Error) {
      piece.error = {std::string(kRowName), record, " has " + reason};
      return false;
    }
    piece.warnings.push_back({"Corvane CSV warning: skipped row ", record, concat(" with ", reason, '\n')});
    return true;
  }

  std::string delimiter_;
  size_t width_;
  BadLineMode bad_lines_;
};

std::string column_name(CsvRecords& header, size_t column) {
  const std::span<char> raw = header.raw(0, column);
  const bool is_quoted = !raw.empty() && raw[0] == '"';
  const std::string text =
      repaired_utf8(is_quoted ? header.field(0, column).text() : std::string_view(raw.data(), raw.size()));
  std::string_view name = trim_both(text);
  if (!is_quoted) {
    while (name.starts_with('"')) name.remove_prefix(1);
    while (name.ends_with('"')) name.remove_suffix(1);
  }
  return name_in_header(name, column);
}

bool has_inner_return(std::span<const char> field) {
  const auto found = std::ranges::find(field, '\r');
  return found != field.end() && found + 1 != field.end();
}

// What the first record says.
struct Layout {
  std::string delimiter;
  std::vector<FieldColumn> columns;
  uint64_t first_record = 0;
};

Result<Layout> read_layout(const InputFile& file, const FileSpec& spec, const QueryContext& context) {
  const bool has_names = TRY(has_header(spec.options));
  Layout layout{TRY(delimiter_of(spec))};
  TextInput input = TRY(TextInput::open(file));
  for (uint64_t size = kSmallestWindow;; size *= 4) {
    FileText text = TRY(input.fetch(0, size));
    const size_t mark = text.view().starts_with(kByteOrderMark) ? kByteOrderMark.size() : 0;
    layout.first_record = mark;
    if (text.view().size() == mark) return layout;
    if (sniffs_delimiter(spec)) layout.delimiter = sniff_delimiter(text.view().substr(mark));

    CsvRecords first(text.bytes().subspan(mark), 1, layout.delimiter, text.ends_file);
    if (first.count() == 0 && !text.ends_file && size < kLongestHeader) continue;
    const char* const flaw = first.count() > 0 ? first.flaw(0) : nullptr;
    // A few kilobytes that were compressed may name millions of columns.
    if (first.count() > 0) TRY(MemoryReservation(context.budget).grow(first.width(0) * kBytesOfColumn));
    std::vector<std::string> names;
    for (size_t column = 0; first.count() > 0 && column < first.width(0); ++column) {
      // Such a file would read as one long line.
      const std::span<char> raw = first.raw(0, column);
      if (has_inner_return(raw) && (flaw || raw[0] != '"')) {
        return file.named(
            {ErrorKind::InvalidData, "CSV lines must end in a line feed, not in a carriage return alone"});
      }
      names.push_back(has_names ? column_name(first, column) : concat('f', column));
    }
    if (first.count() == 0 || flaw) {
      return file.named(
          {ErrorKind::InvalidData, concat(has_names ? "CSV header" : "CSV row 1", flaw ? " has " : " is longer than ",
                                          flaw ? flaw : concat(kLongestHeader >> 20, " MiB"))});
    }
    for (std::string& name : distinct_names(std::move(names))) layout.columns.push_back({name, Guess::Integer});
    if (has_names) layout.first_record += first.offset(1);
    return layout;
  }
}

}  // namespace

std::string name_in_header(std::string_view name, size_t column) {
  name = trim_both(name);
  return name.empty() ? concat("col_", column) : std::string(name);
}

Result<ExternalFilePtr> open_csv(const FileSpec& spec, const QueryContext& context) {
  const InputFile file = TRY(InputFile::open(spec.path, "CSV"));
  const BadLineMode bad_lines = TRY(parse_bad_line_mode(spec.options));
  Layout layout = TRY(read_layout(file, spec, context));
  const RecordText text{file, layout.first_record,
                        std::make_shared<CsvFormat>(layout.delimiter, layout.columns.size(), bad_lines)};
  return record_file(text, TRY(survey(text, layout.columns, context)), /*is_surveyed=*/false);
}

}  // namespace corvane
