#include "query/executor/files/file_source.h"

#include <arrow/compute/cast.h>

#include <ranges>

#include "base/numbers.h"
#include "data/array_value.h"
#include "query/executor/context/statement_state.h"
#include "query/executor/files/csv_reader.h"
#include "query/executor/files/json_reader.h"
#include "query/executor/files/parquet_reader.h"
#include "query/executor/plan/relation.h"

namespace corvane {

struct OpenedFile {
  FileSpec spec;
  ExternalFilePtr file;
  size_t mentions = 0;
  bool had_other_types = false;  // for an earlier mention
};

namespace {

constexpr char kNameSeparator = '\x1F';
// To look through so much takes about 30 ms.
constexpr uint64_t kLargestSurvey = 32 << 20;

// Some columns of the rows that pass a filter.
class NarrowedFile final : public ExternalFile {
 public:
  NarrowedFile(ExternalFilePtr whole, Columns columns, ScanPredicate filter)
      : ExternalFile(FileScan(*whole->schema(), {columns}).schema()),
        whole_(std::move(whole)),
        columns_(std::move(columns)),
        filter_(std::move(filter)) {}

  Result<SourcePtr> scan(ScanRequest request) const override {
    const RowBound bound = request.filter.keeps_all() ? request.row_bound : std::nullopt;
    const FileScan scan(*schema(), std::move(request));
    Columns needed;
    for (const int column : scan.needed_columns()) needed.push_back(columns_[column]);
    return transform(TRY(whole_->scan({needed, filter_, bound})), scan.schema(),
                     [scan](const BatchPtr& batch, BatchSink sink) -> Status {
                       return sink(TRY(scan.answer(batch->num_rows(), batch->columns())));
                     });
  }

  ExternalFilePtr with_twins(std::span<const TypePtr> types) const override {
    const int width = whole_->schema()->num_fields();
    std::vector<TypePtr> all(width);
    Columns columns = columns_;
    for (size_t index = 0; index < columns_.size(); ++index) {
      all[columns_[index]] = types[index];
      columns.push_back(width + columns_[index]);
    }
    return std::make_shared<NarrowedFile>(whole_->with_twins(all), std::move(columns), filter_);
  }

 private:
  ExternalFilePtr whole_;
  Columns columns_;
  ScanPredicate filter_;
};

// Compares Booleans, as 1 and 0, or the texts that spell numbers with one, by true value; no other text passes.
Result<ScanPredicate> spelled_numbers(int column, Comparison comparison, const Value& number) {
  const ColumnPredicate integer_test = TRY(ColumnPredicate::compare(arrow::int64(), comparison, number));
  const ColumnPredicate float_test = TRY(ColumnPredicate::compare(arrow::float64(), comparison, number));
  return ScanPredicate::function({column}, [=](const BatchPtr& batch) -> Result<Bitmap> {
    if (batch->column(0)->type_id() == arrow::Type::BOOL) {
      return integer_test.passing(*TRY(to_result(arrow::compute::Cast(*batch->column(0), arrow::int64()))));
    }
    const auto texts = std::static_pointer_cast<arrow::StringArray>(TRY(plain(batch->column(0))));
    Vector<int64_t> integers(texts->length());
    Vector<double> floats(texts->length(), NAN);
    Bitmap is_integer(texts->length(), false);
    for (size_t row = 0; row < integers.size(); ++row) {
      if (texts->IsNull(row)) continue;
      const std::optional<int64_t> integer = parse_integer(texts->GetView(row));
      if (integer) {
        integers[row] = *integer;
        is_integer.set(row);
      } else {
        floats[row] = parse_float(texts->GetView(row)).value_or(NAN);
      }
    }
    Bitmap passing = TRY(integer_test.passing(*make_array(arrow::int64(), std::move(integers))));
    passing.keep(is_integer);
    passing.add(TRY(float_test.passing(*make_array(arrow::float64(), std::move(floats)))));
    return passing;
  });
}

Result<int> column_named(std::string_view name, const arrow::Schema& schema) {
  const int column = schema.GetFieldIndex(std::string(name));
  return column < 0 ? not_found("Column '", name, "' not found") : Result<int>(column);
}

// "price>=10"
Result<ScanPredicate> parse_filter_operator(std::string_view text, const arrow::Schema& schema, FileFormat format) {
  const size_t sign = std::min(text.find_first_of("!<=>"), text.size());
  const bool or_equal = text.substr(std::min(sign + 1, text.size())).starts_with('=');
  const std::string_view number = text.substr(std::min(sign + 1 + or_equal, text.size()));
  if (!parse_float(number)) {
    return invalid_input("The option filter takes a column, an operator and a number, not '", text, "'");
  }
  const int column = TRY(column_named(text.substr(0, sign), schema));

  using enum Comparison;
  const Comparison comparison = text[sign] == '!'   ? NotEq
                                : text[sign] == '=' ? Eq
                                : text[sign] == '<' ? (or_equal ? Le : Lt)
                                                    : (or_equal ? Ge : Gt);
  const Value constant =
      parse_integer(number) ? Value::int64(*parse_integer(number)) : Value::float64(*parse_float(number));
  const TypePtr& type = schema.field(column)->type();
  if (arrow::is_numeric(type->id()))
    return ScanPredicate::test(column, TRY(ColumnPredicate::compare(type, comparison, constant)));
  if (format == FileFormat::Parquet) return invalid_input("The option filter takes a column of numbers: '", text, "'");
  return spelled_numbers(column, comparison, constant);
}

Result<Columns> project_listed_fields(std::string_view names, const arrow::Schema& schema) {
  Columns columns;
  for (const auto name : std::views::split(names, kNameSeparator)) {
    const int column = TRY(column_named(std::string_view(name.begin(), name.end()), schema));
    if (std::ranges::count(columns, column) == 0) columns.push_back(column);
  }
  return columns;
}

Result<ExternalFilePtr> narrowed(ExternalFilePtr file, const FileSpec& spec) {
  const std::string *condition = find_option(spec.options, "filter"), *names = find_option(spec.options, "columns");
  if (is_json(spec.format) || (!condition && !names)) return file;
  const arrow::Schema& schema = *file->schema();
  const ScanPredicate filter =
      condition ? TRY(parse_filter_operator(*condition, schema, spec.format)) : ScanPredicate();
  Columns columns;
  if (names) {
    columns = TRY(project_listed_fields(*names, schema));
  } else {
    std::ranges::copy(std::views::iota(0, schema.num_fields()), std::back_inserter(columns));
  }
  return std::make_shared<NarrowedFile>(file, std::move(columns), filter);
}

Result<ExternalFilePtr> open_anew(const FileSpec& spec, const QueryContext& context) {
  if (spec.format == FileFormat::Parquet) return open_parquet(spec.path);
  return is_json(spec.format) ? open_json(spec, context) : open_csv(spec, context);
}

// The statement's file for `spec`. If it has none yet, or `instead` of this one, `opened` becomes that.
ExternalFilePtr remembered(StatementState& statement, const FileSpec& spec, ExternalFilePtr opened,
                           const ExternalFilePtr& instead = nullptr) {
  const std::lock_guard lock(statement.mutex);
  for (const auto& known : statement.files) {
    if (known->spec != spec) continue;
    if (instead && known->file == instead) {
      known->file = std::move(opened);
      known->had_other_types |= known->mentions > 1;
    }
    known->mentions += !instead;
    return known->file;
  }
  if (opened) statement.files.push_back(std::make_shared<OpenedFile>(spec, opened, 1));
  return opened;
}

}  // namespace

Result<ExternalFilePtr> open_file(const FileSpec& spec, const Execution& execution, FileNeeds needs) {
  TRY(check_options(spec, FileUse::Read));
  ExternalFilePtr file = remembered(execution.statement, spec, nullptr);
  const bool is_new = !file;
  if (is_new) file = remembered(execution.statement, spec, TRY(open_anew(spec, execution.context)));
  // Rows without columns are never read, so none of them can show that later ones have some.
  const bool has_columns = file->schema()->num_fields() > 0;
  const uint64_t most_bytes = needs.stops_early && has_columns ? kLargestSurvey : UINT64_MAX;
  const bool shows_columns = needs.columns == FileNeeds::Columns::Shown;
  ExternalFilePtr surveyed;
  if (needs.columns == FileNeeds::Columns::All || (shows_columns && (needs.stops_early || !has_columns))) {
    surveyed = TRY(file->with_all_columns(most_bytes));
  } else if (shows_columns) {
    surveyed = file->refusing_new_columns();
  }
  if (!surveyed && needs.stops_early && is_new) {
    surveyed = file->with_true_types(execution.context, most_bytes).value_or(nullptr);
  }
  if (surveyed) file = remembered(execution.statement, spec, std::move(surveyed), file);
  return narrowed(std::move(file), spec);
}

Result<ExternalFilePtr> open_json_where(const FileSpec& spec, const std::string& reference, Comparison comparison,
                                        const Value& number, const QueryContext& context) {
  TRY(check_options(spec, FileUse::Read));
  ExternalFilePtr file = TRY(open_json(spec, context));
  if (file->schema()->GetFieldIndex(reference) < 0) {
    if (ExternalFilePtr complete = TRY(file->with_all_columns(UINT64_MAX))) file = std::move(complete);
  }
  const int width = file->schema()->num_fields();
  int column = file->schema()->GetFieldIndex(reference);
  const std::string member = reference.substr(reference.rfind('.') + 1);
  if (column < 0) column = file->schema()->GetFieldIndex(member);
  if (width == 0) return std::make_shared<NarrowedFile>(file, Columns(), ScanPredicate());
  if (column < 0) return not_found("Column '", member, "' not found");
  const auto is_boolean = [&] { return file->schema()->field(column)->type()->id() == arrow::Type::BOOL; };
  if (is_boolean()) {
    if (ExternalFilePtr surveyed = TRY(file->with_true_types(context, UINT64_MAX))) file = std::move(surveyed);
  }
  if (!is_boolean()) {
    file = file->with_twins(std::vector(width, arrow::utf8()));
    column += width;
  }
  return std::make_shared<NarrowedFile>(file, Columns(), TRY(spelled_numbers(column, comparison, number)));
}

// A wrong guess shows when a value does not fit, but also before any is read: LIKE refuses a column that seems to hold
// numbers. So all failures are suspect but those that have nothing to do with types and columns.
bool correct_guesses(const Error& error, const Execution& execution) {
  using enum ErrorKind;
  constexpr std::array kSuspect = {InvalidData, InvalidInput, NotFound, UnfitValue, Unsupported};
  if (std::ranges::count(kSuspect, error.kind) == 0) return false;
  bool corrected = false;
  for (const auto& opened : execution.statement.files) {
    corrected |= std::exchange(opened->had_other_types, false);
    Result<ExternalFilePtr> found = opened->file->with_all_columns(UINT64_MAX);
    if (found && !*found) found = opened->file->with_true_types(execution.context, UINT64_MAX);
    if (const ExternalFilePtr file = found.value_or(nullptr)) {
      opened->file = file;
      corrected = true;
    }
  }
  return corrected;
}

}  // namespace corvane
