#include "query/executor/files/record_file.h"

#include <cstdio>

#include "data/stream/wave_reader.h"

namespace corvane {
namespace {

// A count keeps nothing of a window. At the end of each, cores wait for each other.
constexpr uint64_t kCountedWindow = 512 << 20;

// A window has about as many cells at most. Records of JSON may lack nearly all columns, and take little text; so the
// first window over many columns expects short ones.
constexpr uint64_t kMostCells = 8 << 20, kManyColumns = 1024, kShortRecord = 16;

// Says of each record once what there is to say, however often a statement reads the file.
class Warnings {
 public:
  void print(std::span<const Remark> warnings) {
    const std::lock_guard lock(mutex_);
    for (const Remark& warning : warnings) {
      if (warning.record < next_record_) continue;
      next_record_ = warning.record + 1;
      std::fputs(warning.text().c_str(), stderr);
    }
  }

 private:
  std::mutex mutex_;
  uint64_t next_record_ = 0;
};

Result<RecordWindows> open_windows(const RecordText& text) {
  return RecordWindows(TRY(TextInput::open(text.file)), text.first_record, text.format->row_name());
}

Result<std::vector<ParsedPiece>> next_window(const RecordText& text, RecordWindows& windows, uint64_t bytes,
                                             FunctionRef<ParsedPiece(PieceText)> parse) {
  return windows.next(bytes, {[&](std::span<char> bytes) { return text.format->guess_start(bytes); }, parse});
}

struct Contents {
  FieldColumns known() const { return std::span(columns).first(width); }

  RecordText text;
  std::vector<FieldColumn> columns;
  size_t width;  // of the text; the columns beyond it are the same again, read as other types
  std::shared_ptr<Warnings> warnings;
  bool is_surveyed;  // the columns and types are those of all rows
  bool refuses_new_columns = false;
};

class RecordScan {
 public:
  RecordScan(Contents contents, FileScan scan, RecordWindows windows)
      : contents_(std::move(contents)),
        scan_(std::move(scan)),
        in_text_(columns_in_text(scan_, contents_.width)),
        windows_(std::move(windows)),
        rows_left_(scan_.request().row_bound.value_or(UINT64_MAX)),
        largest_window_(scan_.needed_columns().empty() && !windows_.hold_text()
                            ? std::max(window_size_from_env(), kCountedWindow)
                            : window_size_from_env()),
        window_(scan_.request().row_bound ? kSmallestWindow : largest_window_) {
    if (const size_t columns = in_text_.size(); columns > kManyColumns) {
      window_ = std::min(window_, kMostCells * kShortRecord / columns);
    }
  }

  // What stands behind the last row that is asked for is no error.
  Result<std::optional<Batches>> operator()() {
    if (rows_left_ == 0) return std::nullopt;
    const std::vector<ParsedPiece> pieces =
        TRY(next_window(contents_.text, windows_, window_, [&](PieceText text) { return parse(text); }));
    if (pieces.empty()) return std::nullopt;
    uint64_t cells = 1;
    for (const ParsedPiece& piece : pieces) cells += piece.records * in_text_.size();
    const double most = static_cast<double>(window_) * kMostCells / cells;
    window_ = std::min<double>(window_ > largest_window_ / 8 ? largest_window_ : 8 * window_, std::max(most, 1.0));

    Batches batches;
    for (const ParsedPiece& piece : pieces) {
      contents_.warnings->print(piece.warnings);
      if (const BatchPtr rows = TRY(piece.rows); rows && rows->num_rows() > 0) {
        batches.push_back(rows);
        rows_left_ -= std::min<uint64_t>(rows_left_, rows->num_rows());
      }
      if (rows_left_ == 0) break;
      if (piece.error) return contents_.text.file.named({ErrorKind::InvalidData, piece.error->text()});
    }
    return batches;
  }

 private:
  ParsedPiece parse(PieceText text) const {
    const RecordFormat& format = *contents_.text.format;
    ParsedPiece piece;
    const uint64_t most_rows = scan_.request().filter.keeps_all() ? rows_left_ : UINT64_MAX;
    const auto fields = format.split(text, contents_.known(), in_text_, most_rows, piece);
    if (contents_.refuses_new_columns && fields->has_new_column() && !piece.error) {
      piece.error = {"A key that the first records lack stands before row ", piece.records};
    }
    std::optional<Misfit> misfit;
    piece.rows = read_rows(*fields, contents_.columns, contents_.width, scan_, misfit);
    if (misfit) piece.error = {std::string(format.row_name()), fields->record_of(misfit->row), ": " + misfit->reason};
    return piece;
  }

  Contents contents_;
  FileScan scan_;
  std::vector<int> in_text_;
  RecordWindows windows_;
  uint64_t rows_left_;
  uint64_t largest_window_;
  uint64_t window_;
};

class RecordFile final : public ExternalFile {
 public:
  explicit RecordFile(Contents contents, std::span<const TypePtr> types = {})
      : ExternalFile(schema_of(contents.columns), types), contents_(std::move(contents)) {}

  Result<SourcePtr> scan(ScanRequest request) const override {
    FileScan scan(*schema(), std::move(request));
    const SchemaPtr answer = scan.schema();
    return from_waves(answer, RecordScan(contents_, std::move(scan), TRY(open_windows(contents_.text))));
  }

  ExternalFilePtr read_as(std::span<const TypePtr> types) const override {
    Contents again = contents_;
    again.columns = corvane::read_as(contents_.columns, types);
    return std::make_shared<RecordFile>(std::move(again), types);
  }

  Result<ExternalFilePtr> surveyed(const QueryContext& context, uint64_t most_bytes) const override {
    const auto may_widen = [](const FieldColumn& column) { return column.guess != Guess::Text; };
    const bool may_change =
        contents_.text.format->may_add_columns() || std::ranges::any_of(contents_.columns, may_widen);
    if (contents_.is_surveyed || !may_change) return nullptr;
    Contents found = contents_;
    found.columns = TRY(survey(contents_.text, contents_.columns, context, most_bytes));
    found.width = found.columns.size();
    found.is_surveyed = most_bytes == UINT64_MAX;
    return std::make_shared<RecordFile>(std::move(found));
  }

  ExternalFilePtr refusing_new_columns(std::optional<std::set<std::string>> names) const override {
    if (contents_.is_surveyed || !contents_.text.format->may_add_columns()) return nullptr;
    Contents strict = contents_;
    if (names) {
      for (const FieldColumn& column : contents_.known()) names->erase(column.name);
      if (names->empty()) return nullptr;
      strict.text.format = contents_.text.format->with_new_columns(std::move(*names));
    }
    strict.refuses_new_columns = true;
    return std::make_shared<RecordFile>(std::move(strict));
  }

 private:
  Contents contents_;
};

}  // namespace

Result<std::vector<FieldColumn>> survey(const RecordText& text, FieldColumns known, const QueryContext& context,
                                        std::optional<uint64_t> most_bytes) {
  RecordWindows windows = TRY(open_windows(text));
  ColumnSurvey found(known);
  uint64_t first_rows = 100;
  const auto survey_first = [&](PieceText piece) { return text.format->survey(piece, known, first_rows); };
  const auto survey_all = [&](PieceText piece) {
    uint64_t rows_left = UINT64_MAX;
    return text.format->survey(piece, known, rows_left);
  };
  for (uint64_t bytes_left = most_bytes.value_or(UINT64_MAX); bytes_left > 0;) {
    TRY(context.check_cancelled());
    const uint64_t window = std::min(window_size_from_env(), bytes_left);
    const std::vector<ParsedPiece> pieces =
        TRY(most_bytes ? next_window(text, windows, window, survey_all) : windows.sample(survey_first));
    for (const ParsedPiece& piece : pieces) {
      if (piece.error) return text.file.named({ErrorKind::InvalidData, piece.error->text()});
      found.merge(piece.guesses);
    }
    if (pieces.empty()) break;
    bytes_left -= window;
  }
  if (const Status named = check_names(found.columns()); !named) return text.file.named(named.error());
  return std::move(found.columns());
}

ExternalFilePtr record_file(RecordText text, std::vector<FieldColumn> columns, bool is_surveyed) {
  const size_t width = columns.size();
  return std::make_shared<RecordFile>(
      Contents{std::move(text), std::move(columns), width, std::make_shared<Warnings>(), is_surveyed});
}

std::vector<int> columns_in_text(const FileScan& scan, size_t width) {
  std::vector<int> columns;
  for (const int column : scan.needed_columns()) columns.push_back(column % static_cast<int>(width));
  std::ranges::sort(columns);
  columns.erase(std::unique(columns.begin(), columns.end()), columns.end());
  return columns;
}

Result<BatchPtr> read_rows(PieceFields& fields, FieldColumns columns, size_t width, const FileScan& scan,
                           std::optional<Misfit>& misfit) {
  const std::vector<int>& needed = scan.needed_columns();
  const ScanPredicate& filter = scan.request().filter;
  const std::vector<int> tested = filter.columns();
  size_t rows = fields.rows();
  arrow::ArrayVector arrays(needed.size());
  const auto build = [&](size_t place, std::span<const Field> values) {
    while (!arrays[place]) {
      auto built = build_column(values.first(rows), columns[needed[place]]);
      if (built) {
        arrays[place] = std::move(*built);
      } else {
        misfit = std::move(built).error();
        rows = misfit->row;
      }
    }
  };

  std::vector<std::pair<size_t, Fields>> waiting;  // for the filter, with their places in `arrays`
  for (size_t index = 0; const int in_text : columns_in_text(scan, width)) {
    const std::span<const Field> values = fields.column(index++);
    for (size_t column = in_text; column < columns.size(); column += width) {
      const size_t place = std::ranges::lower_bound(needed, column) - needed.begin();
      if (place == needed.size() || std::cmp_not_equal(needed[place], column)) continue;
      if (filter.keeps_all() || !columns[column].declared || std::ranges::binary_search(tested, needed[place])) {
        build(place, values);
      } else {
        waiting.emplace_back(place, Fields(values.begin(), values.end()));
      }
    }
  }
  const auto cut_arrays = [&] {
    for (ArrayPtr& array : arrays) {
      if (array && std::cmp_greater(array->length(), rows)) array = array->Slice(0, rows);
    }
  };
  cut_arrays();
  if (waiting.empty()) return scan.answer(rows, arrays);

  Selection passing = TRY(scan.passing(rows, arrays));
  for (const auto& [place, values] : waiting) {
    Fields kept(rows, kNullField);
    for (const uint32_t row : passing) kept[row] = values[row];
    build(place, kept);
    passing.erase(std::ranges::lower_bound(passing, rows), passing.end());
  }
  cut_arrays();
  const BatchPtr all = scan.arranged(rows, arrays);
  return passing.size() == rows ? all : take(all, passing);
}

}  // namespace corvane
