#include "query/executor/files/external_file.h"

namespace corvane {

std::optional<int> ExternalFile::column_as(int column, const TypePtr& type) const {
  const auto found = std::ranges::find_if(types_, [&](const TypePtr& known) { return known->Equals(*type); });
  if (found == types_.end()) return std::nullopt;
  return column + (1 + static_cast<int>(found - types_.begin())) * width();
}

FileScan::FileScan(const arrow::Schema& file, ScanRequest request)
    : request_(std::move(request)), needed_(request_.filter.columns()) {
  arrow::FieldVector fields;
  for (const int column : request_.columns) {
    fields.push_back(file.field(column));
    needed_.push_back(column);
  }
  schema_ = arrow::schema(std::move(fields));
  std::ranges::sort(needed_);
  needed_.erase(std::unique(needed_.begin(), needed_.end()), needed_.end());
}

Result<BatchPtr> FileScan::answer(int64_t rows, const arrow::ArrayVector& needed) const {
  const BatchPtr all = arranged(rows, needed);
  if (request_.filter.keeps_all()) return all;
  const Selection remaining = TRY(passing(rows, needed));
  return std::ssize(remaining) == rows ? all : take(all, remaining);
}

Result<Selection> FileScan::passing(int64_t rows, const arrow::ArrayVector& needed) const {
  return request_.filter.match(rows, [&](int column) { return column_of(column, needed); });
}

BatchPtr FileScan::arranged(int64_t rows, const arrow::ArrayVector& needed) const {
  arrow::ArrayVector columns;
  for (const int column : request_.columns) columns.push_back(column_of(column, needed));
  return make_batch(schema_, rows, std::move(columns));
}

const ArrayPtr& FileScan::column_of(int column, const arrow::ArrayVector& needed) const {
  return needed[std::ranges::lower_bound(needed_, column) - needed_.begin()];
}

}  // namespace corvane
