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

struct Contents {
  Result<RecordWindows> open_windows() const {
    return RecordWindows(TRY(TextInput::open(text.file)), text.first_record, text.format->row_name());
  }

  Result<std::vector<ParsedPiece>> next_window(RecordWindows& windows, uint64_t bytes,
                                               FunctionRef<ParsedPiece(PieceText)> parse) const {
    return windows.next(bytes, {[&](std::span<char> bytes) { return text.format->guess_start(bytes); }, parse});
  }

  RecordText text;
  std::vector<FieldColumn> columns;
  int width;  // of the text; the columns beyond it are twins of the others
  std::shared_ptr<Warnings> warnings;
};

class RecordScan {
 public:
  RecordScan(Contents contents, FileScan scan, RecordWindows windows)
      : contents_(std::move(contents)),
        scan_(std::move(scan)),
        windows_(std::move(windows)),
        rows_left_(scan_.request().row_bound.value_or(UINT64_MAX)),
        largest_window_(scan_.needed_columns().empty() && !windows_.hold_text()
                            ? std::max(window_size_from_env(), kCountedWindow)
                            : window_size_from_env()),
        window_(scan_.request().row_bound ? kSmallestWindow : largest_window_) {
    for (const int column : scan_.needed_columns()) in_text_.push_back(column % contents_.width);
    std::ranges::sort(in_text_);
    in_text_.erase(std::unique(in_text_.begin(), in_text_.end()), in_text_.end());
    if (const size_t columns = in_text_.size(); columns > kManyColumns) {
      window_ = std::min(window_, kMostCells * kShortRecord / columns);
    }
  }

  // What stands behind the last row that is asked for is no error.
  Result<std::optional<Batches>> operator()() {
    if (rows_left_ == 0) return std::nullopt;
    const std::vector<ParsedPiece> pieces =
        TRY(contents_.next_window(windows_, window_, [&](PieceText text) { return parse(text); }));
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
    const std::vector<int>& needed = scan_.needed_columns();
    ParsedPiece piece;
    const auto fields =
        format.split(text, in_text_, scan_.request().filter.keeps_all() ? rows_left_ : UINT64_MAX, piece);
    arrow::ArrayVector arrays(needed.size());
    std::optional<Misfit> first_misfit;
    const std::vector<int> tested = scan_.request().filter.columns();
    std::vector<std::pair<size_t, Fields>> unfit;  // with their places in `arrays`
    const auto build = [&](size_t place, std::span<const Field> values, bool may_wait) {
      auto built = build_column(values, contents_.columns[needed[place]]);
      if (built) {
        arrays[place] = std::move(*built);
      } else if (may_wait) {
        unfit.emplace_back(place, Fields(values.begin(), values.end()));
      } else if (!first_misfit || built.error().row < first_misfit->row) {
        first_misfit = std::move(built).error();
      }
    };
    for (size_t index = 0; index < in_text_.size(); ++index) {
      const std::span<const Field> values = fields->column(index);
      for (const int column : {in_text_[index], in_text_[index] + contents_.width}) {
        const auto place = std::ranges::lower_bound(needed, column);
        if (place == needed.end() || *place != column) continue;
        build(place - needed.begin(), values,
              contents_.columns[column].declared && !std::ranges::binary_search(tested, column));
      }
    }
    // What a column of the table cannot take is no fault in a row that the filter leaves out.
    std::optional<Selection> passing;
    if (!first_misfit && !unfit.empty()) {
      Result<Selection> found = scan_.passing(fields->rows(), arrays);
      if (!found) {
        piece.rows = Failure(found.error());
        return piece;
      }
      passing = std::move(*found);
      for (const auto& [place, values] : unfit) {
        Fields kept(values.size(), kNullField);
        for (const uint32_t row : *passing) kept[row] = values[row];
        build(place, kept, /*may_wait=*/false);
      }
    }
    if (first_misfit) {
      piece.error = {std::string(format.row_name()), fields->record_of(first_misfit->row), ": " + first_misfit->reason};
    } else if (fields->rows() > 0) {
      piece.rows =
          passing ? take(scan_.arranged(fields->rows(), arrays), *passing) : scan_.answer(fields->rows(), arrays);
    }
    return piece;
  }

  Contents contents_;
  FileScan scan_;
  std::vector<int> in_text_;  // the columns of the text that are needed, ascending
  RecordWindows windows_;
  uint64_t rows_left_;
  uint64_t largest_window_;
  uint64_t window_;
};

class RecordFile final : public ExternalFile {
 public:
  RecordFile(Contents contents, bool types_are_guessed)
      : ExternalFile(schema_of(contents.columns)),
        contents_(std::move(contents)),
        types_are_guessed_(types_are_guessed) {}

  Result<SourcePtr> scan(ScanRequest request) const override {
    FileScan scan(*schema(), std::move(request));
    const SchemaPtr answer = scan.schema();
    return from_waves(answer, RecordScan(contents_, std::move(scan), TRY(contents_.open_windows())));
  }

  Result<ExternalFilePtr> with_true_types(const QueryContext& context, uint64_t most_bytes) const override {
    std::vector<int> open;
    for (int column = 0; column < contents_.width; ++column) {
      if (contents_.columns[column].guess != Guess::Text) open.push_back(column);
    }
    if (!types_are_guessed_ || open.empty()) return nullptr;

    Contents found = contents_;
    RecordWindows windows = TRY(contents_.open_windows());
    bool ended = false;
    for (uint64_t bytes_left = most_bytes; !ended && bytes_left > 0;) {
      TRY(context.check_cancelled());
      const uint64_t window = std::min(window_size_from_env(), bytes_left);
      const std::vector<ParsedPiece> pieces =
          TRY(contents_.next_window(windows, window, [&](PieceText text) { return survey(text, open); }));
      bytes_left -= window;
      for (const ParsedPiece& piece : pieces) {
        for (size_t index = 0; index < open.size(); ++index) {
          Guess& guess = found.columns[open[index]].guess;
          guess = widened(guess, piece.guesses[index].guess);
        }
      }
      ended = pieces.empty();
    }
    if (std::ranges::equal(found.columns, contents_.columns, {}, &FieldColumn::guess, &FieldColumn::guess))
      return nullptr;
    return std::make_shared<RecordFile>(std::move(found), !ended);
  }

  ExternalFilePtr refusing_new_columns() const override {
    Contents strict = contents_;
    strict.text.format = contents_.text.format->refusing_new_columns();
    return strict.text.format ? std::make_shared<RecordFile>(std::move(strict), types_are_guessed_) : nullptr;
  }

  Result<ExternalFilePtr> with_all_columns(uint64_t most_bytes) const override {
    const RecordText& text = contents_.text;
    return text.file.size > most_bytes ? nullptr : text.format->with_all_columns(text);
  }

  ExternalFilePtr with_twins(std::span<const TypePtr> types) const override {
    Contents twins = contents_;
    twins.columns = with_twin_columns(contents_.columns, types);
    return std::make_shared<RecordFile>(std::move(twins), types_are_guessed_);
  }

 private:
  ParsedPiece survey(PieceText text, std::span<const int> columns) const {
    ParsedPiece piece;
    const auto fields = contents_.text.format->split(text, columns, UINT64_MAX, piece);
    piece.guesses.resize(columns.size());
    for (size_t index = 0; index < columns.size(); ++index) {
      Guess guess = contents_.columns[columns[index]].guess;
      for (const Field& field : fields->column(index)) guess = widened(guess, field);
      piece.guesses[index].guess = guess;
    }
    return piece;
  }

  Contents contents_;
  bool types_are_guessed_;
};

}  // namespace

ExternalFilePtr record_file(RecordText text, std::vector<FieldColumn> columns, bool types_are_guessed) {
  const int width = columns.size();
  return std::make_shared<RecordFile>(
      Contents{std::move(text), std::move(columns), width, std::make_shared<Warnings>()}, types_are_guessed);
}

}  // namespace corvane
