#include "query/executor/files/file_source.h"

#include <arrow/compute/cast.h>

#include <numeric>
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

FileSource::FileSource(ExternalFilePtr file) : file(std::move(file)), columns(this->file->width()) {
  std::iota(columns.begin(), columns.end(), 0);
}

Result<SourcePtr> FileSource::scan(ScanRequest request) const {
  request.filter = ScanPredicate::all_of({filter, std::move(request.filter)});
  return file->scan(std::move(request));
}

Result<FileSource> open_file(const FileSpec& spec, const Execution& execution, FileNeeds needs) {
  TRY(check_options(spec, FileUse::Read));
  ExternalFilePtr file = remembered(execution.statement, spec, nullptr);
  const bool is_new = !file;
  if (is_new) file = remembered(execution.statement, spec, TRY(open_anew(spec, execution.context)));
  // Rows without columns are never read, so none of them can show that later ones have some.
  const bool has_columns = file->width() > 0;
  const ExternalFilePtr strict = file->refusing_new_columns();
  if ((needs.stops_early && is_new) || (strict && (!has_columns || needs.columns == FileNeeds::Columns::All))) {
    const uint64_t most_bytes = needs.stops_early && has_columns ? kLargestSurvey : UINT64_MAX;
    Result<ExternalFilePtr> surveyed = file->surveyed(execution.context, most_bytes);
    if (!surveyed && !needs.stops_early) return Failure(surveyed.error());
    if (surveyed && *surveyed) file = remembered(execution.statement, spec, std::move(*surveyed), file);
  } else if (strict && needs.columns == FileNeeds::Columns::Shown) {
    file = strict;
  }
  if (ExternalFilePtr undisputed = file->refusing_new_columns(needs.disputed)) file = std::move(undisputed);
  FileSource source(std::move(file));
  if (is_json(spec.format)) return source;
  const arrow::Schema& schema = *source.file->schema();
  const std::string *condition = find_option(spec.options, "filter"), *names = find_option(spec.options, "columns");
  if (condition) source.filter = TRY(parse_filter_operator(*condition, schema, spec.format));
  if (names) source.columns = TRY(project_listed_fields(*names, schema));
  return source;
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
    if (ExternalFilePtr file = opened->file->surveyed(execution.context, UINT64_MAX).value_or(nullptr)) {
      opened->file = std::move(file);
      corrected = true;
    }
  }
  return corrected;
}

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

}  // namespace corvane
