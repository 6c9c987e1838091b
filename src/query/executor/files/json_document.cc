#include "query/executor/files/json_document.h"

#include "base/numbers.h"
#include "base/parallel.h"
#include "query/executor/files/record_file.h"
#include "query/executor/operators/materialized_rows.h"

namespace corvane {
namespace {

using Members = std::vector<JsonMember>;

// The fields of a whole document.
struct DocumentFields {
  std::vector<FieldColumn> columns;
  std::vector<Vector<Field>> fields;  // by column
  size_t rows = 0;
};

// Takes nested values apart. All that comes of it lives as long as this does.
class Unfolder {
 public:
  Members operator()(const Field& nested) {
    auto& copy = texts_.emplace_back(nested.data, nested.data + nested.size + kFieldPadding);
    splitter_.split(copy.data());
    return {splitter_.members().begin(), splitter_.members().end()};
  }

 private:
  JsonSplitter splitter_;
  std::vector<std::vector<char>> texts_;
};

bool begins_with(const Field& field, char bracket) {
  return field.form == Field::Form::Nested && *field.data == bracket;
}

// Of two members with one key the last counts, in the place of the first.
Members without_repeats(std::span<const JsonMember> members) {
  Members distinct;
  std::unordered_map<std::string_view, size_t> places;
  for (const JsonMember& member : members) {
    const auto [place, is_new] = places.emplace(member.key, distinct.size());
    is_new ? distinct.push_back(member) : void(distinct[place->second] = member);
  }
  return distinct;
}

struct NumberedField {
  uint64_t number;
  Field field;
};

// Sorted by number; nothing when a key is none.
std::optional<std::vector<NumberedField>> by_row_number(std::span<const JsonMember> members) {
  std::vector<NumberedField> numbered;
  for (const auto& [key, value] : members) {
    const std::optional<uint64_t> number = parse_unsigned(key);
    if (!number) return std::nullopt;
    numbered.push_back({*number, value});
  }
  if (!std::ranges::is_sorted(numbered, {}, &NumberedField::number))
    std::ranges::stable_sort(numbered, {}, &NumberedField::number);
  return numbered;
}

ScanOutcome<DocumentFields> as_column_objects(const Members& members, Unfolder& unfold) {
  const auto is_object = [](const JsonMember& member) { return begins_with(member.value, '{'); };
  if (members.empty() || !std::ranges::all_of(members, is_object)) return std::nullopt;
  DocumentFields cells;
  std::vector<uint64_t> first_numbers;
  std::optional<std::string_view> odd_column;
  for (const auto& [name, object] : members) {
    const auto numbered = by_row_number(unfold(object));
    if (!numbered) return std::nullopt;
    std::vector<uint64_t> numbers;
    Vector<Field>& fields = cells.fields.emplace_back();
    for (const auto& [number, field] : *numbered) {
      if (numbers.empty() || numbers.back() != number) numbers.push_back(number);
      fields.resize(numbers.size());
      fields.back() = field;
    }
    const bool has_values =
        std::ranges::any_of(fields, [](const Field& field) { return field.form != Field::Form::Null; });
    cells.columns.push_back({std::string(name), has_values ? Guess::Nothing : Guess::Integer});
    if (cells.columns.size() == 1) first_numbers = numbers;
    if (numbers != first_numbers && !odd_column) odd_column = name;
  }
  if (odd_column) {
    return invalid_data("JSON columns '", members[0].key, "' and '", *odd_column, "' do not have the same row numbers");
  }
  cells.rows = first_numbers.size();
  return cells;
}

std::optional<DocumentFields> as_columns_and_data(const Members& members, Unfolder& unfold) {
  const auto names = std::ranges::find(members, "columns", &JsonMember::key);
  const auto data = std::ranges::find(members, "data", &JsonMember::key);
  if (names == members.end() || data == members.end()) return std::nullopt;
  if (!begins_with(names->value, '[') || !begins_with(data->value, '[')) return std::nullopt;
  DocumentFields cells;
  for (const auto& [_, name] : unfold(names->value)) {
    cells.columns.push_back({std::string(name.form == Field::Form::Null ? "null" : name.text())});
  }
  cells.fields.resize(cells.columns.size());
  for (const auto& [_, row] : unfold(data->value)) {
    const Members values = begins_with(row, '[') ? unfold(row) : Members();
    for (size_t column = 0; column < cells.fields.size(); ++column) {
      cells.fields[column].push_back(column < values.size() ? values[column].value : kNullField);
    }
    ++cells.rows;
  }
  return cells;
}

DocumentFields cells_of_objects(std::span<const Members> objects) {
  ColumnSurvey found;
  for (const Members& object : objects) survey(object, found);
  DocumentFields cells{.columns = std::move(found.columns()), .rows = objects.size()};
  std::ranges::sort(cells.columns, {}, &FieldColumn::name);

  std::vector<std::string_view> keys;
  for (const FieldColumn& column : cells.columns) keys.push_back(column.name);
  JsonRows rows(keys);
  for (const Members& object : objects) rows.add(object);
  for (size_t column = 0; column < keys.size(); ++column) {
    const std::span<const Field> fields = rows.column(column);
    cells.fields.emplace_back(fields.begin(), fields.end());
  }
  return cells;
}

Failure no_objects() { return invalid_data("Expected array of objects"); }

Result<DocumentFields> cells_of_object(const Members& members, Unfolder& unfold) {
  if (std::optional<DocumentFields> cells = TRY(as_column_objects(members, unfold))) return std::move(*cells);
  if (std::optional<DocumentFields> cells = as_columns_and_data(members, unfold)) return std::move(*cells);
  const auto numbered = by_row_number(members);
  if (!numbered || numbered->empty()) return cells_of_objects({&members, 1});
  if (!begins_with(numbered->front().field, '{')) return no_objects();
  std::vector<Members> objects;
  for (const auto& [_, row] : *numbered) objects.push_back(begins_with(row, '{') ? unfold(row) : Members());
  return cells_of_objects(objects);
}

// The cells, and all that they point into.
struct Document {
  InputFile file;
  JsonText source;
  Unfolder unfold;
  DocumentFields cells;
};

// Some rows of it.
class DocumentRows final : public PieceFields {
 public:
  DocumentRows(const DocumentFields& cells, size_t first, std::vector<int> columns)
      : cells_(cells), first_(first), columns_(std::move(columns)) {}

  size_t rows() const override { return std::min<size_t>(kBatchRows, cells_.rows - first_); }
  uint64_t record_of(size_t row) const override { return first_ + row; }
  std::span<const Field> column(size_t index) override {
    return std::span(cells_.fields[columns_[index]]).subspan(first_, rows());
  }

 private:
  const DocumentFields& cells_;
  size_t first_;
  std::vector<int> columns_;
};

class DocumentFile final : public ExternalFile {
 public:
  explicit DocumentFile(std::shared_ptr<const Document> document, std::span<const TypePtr> types = {})
      : ExternalFile(schema_of(corvane::read_as(document->cells.columns, types)), types),
        document_(std::move(document)),
        columns_(corvane::read_as(document_->cells.columns, types)) {}

  Result<SourcePtr> scan(ScanRequest request) const override {
    const FileScan scan(*schema(), std::move(request));
    return generated(
        scan.schema(), (document_->cells.rows + kBatchRows - 1) / kBatchRows,
        [self = shared_from_this(), this, scan](size_t morsel) { return read(scan, morsel * kBatchRows); });
  }

  ExternalFilePtr read_as(std::span<const TypePtr> types) const override {
    return std::make_shared<DocumentFile>(document_, types);
  }

 private:
  Result<BatchPtr> read(const FileScan& scan, size_t first) const {
    DocumentRows fields(document_->cells, first, columns_in_text(scan, width()));
    std::optional<Misfit> misfit;
    const BatchPtr rows = TRY(read_rows(fields, columns_, width(), scan, misfit));
    if (!misfit || std::cmp_greater_equal(rows->num_rows(), scan.request().row_bound.value_or(UINT64_MAX))) return rows;
    return document_->file.named(
        {ErrorKind::InvalidData, concat(kJsonRowName, first + misfit->row + 1, ": ", misfit->reason)});
  }

  std::shared_ptr<const Document> document_;
  std::vector<FieldColumn> columns_;
};

Result<DocumentFields> cells_of(char first, std::span<const JsonMember> members, Unfolder& unfold) {
  if (first == '[') return members.empty() ? Result<DocumentFields>() : no_objects();
  if (first != '{') return invalid_data("Unsupported top-level JSON type");
  DocumentFields cells = TRY(cells_of_object(without_repeats(members), unfold));
  TRY(check_names(cells.columns));
  TRY(parallel_for(cells.columns.size(), [&](size_t column) {
    Guess guess = cells.columns[column].guess;
    for (const Field& field : cells.fields[column]) guess = widened(guess, field);
    cells.columns[column].guess = guess;
    return Status();
  }));
  return cells;
}

}  // namespace

Result<ExternalFilePtr> read_json_document(const InputFile& file, JsonText source) {
  const auto document = std::make_shared<Document>(file, std::move(source));
  Result<DocumentFields> cells =
      cells_of(document->source.first, document->source.splitter.members(), document->unfold);
  if (!cells) return file.named(cells.error());
  document->cells = std::move(*cells);
  return std::make_shared<DocumentFile>(document);
}

}  // namespace corvane
