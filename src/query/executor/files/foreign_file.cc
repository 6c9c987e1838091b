#include "query/executor/files/foreign_file.h"

namespace corvane {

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
  const auto column_of = [&](int column) {
    return needed[std::ranges::lower_bound(needed_, column) - needed_.begin()];
  };
  arrow::ArrayVector columns;
  std::ranges::transform(request_.columns, std::back_inserter(columns), column_of);
  const BatchPtr all = make_batch(schema_, rows, std::move(columns));
  if (request_.filter.keeps_all()) return all;
  const Selection passing = TRY(request_.filter.match(rows, column_of));
  return std::ssize(passing) == rows ? all : take(all, passing);
}

}  // namespace corvane
