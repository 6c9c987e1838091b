// A CSV, JSON or Parquet file as a source like a table.
#pragma once

#include "storage/on_demand/mmap_scan/scan.h"

namespace corvane {

class ExternalFile;
using ExternalFilePtr = std::shared_ptr<const ExternalFile>;

// Immutable: it may be scanned any number of times, from any thread.
class ExternalFile : public std::enable_shared_from_this<ExternalFile> {
 public:
  // `types` are those of `read_as`.
  explicit ExternalFile(SchemaPtr schema, std::span<const TypePtr> types = {})
      : schema_(std::move(schema)), types_(types.begin(), types.end()) {}
  virtual ~ExternalFile() = default;

  // The file's columns, and behind them those of `read_as`.
  const SchemaPtr& schema() const { return schema_; }
  int width() const { return schema_->num_fields() / (1 + std::ssize(types_)); }

  // With the promises of a table's scan: batches in the file's order, read in parallel, nothing that is not asked for.
  virtual Result<SourcePtr> scan(ScanRequest request) const = 0;

  // The file with all its columns once more for each of `types`, read as that as far as they have no type of their own.
  virtual ExternalFilePtr read_as(std::span<const TypePtr> types) const = 0;
  // Where `column` stands as one of those types.
  std::optional<int> column_as(int column, const TypePtr& type) const;

  // The columns and types of a text file are a guess from its first rows, and a scan fails at a value that proves it
  // wrong. This looks through the file, or its first `most_bytes`, and returns it with the columns and types that hold
  // all rows there; null when those of all rows are known.
  virtual Result<ExternalFilePtr> surveyed(const QueryContext&, [[maybe_unused]] uint64_t most_bytes) const {
    return nullptr;
  }
  // The file whose scan also fails at a row that has a further column, which may be one of `names` if these are given;
  // null when there can be none.
  virtual ExternalFilePtr refusing_new_columns(
      [[maybe_unused]] std::optional<std::set<std::string>> names = std::nullopt) const {
    return nullptr;
  }

 private:
  SchemaPtr schema_;
  std::vector<TypePtr> types_;
};

// What a scan does with a file's columns once it has them.
class FileScan {
 public:
  FileScan(const arrow::Schema& file, ScanRequest request);

  const ScanRequest& request() const { return request_; }
  const SchemaPtr& schema() const { return schema_; }
  // Those of the answer and of the filter, ascending.
  const std::vector<int>& needed_columns() const { return needed_; }

  // The rows of the answer among `rows` rows of the needed columns.
  Result<BatchPtr> answer(int64_t rows, const arrow::ArrayVector& needed) const;
  // Its two steps. The first looks only at the columns that the filter tests, the second only at those of the answer.
  Result<Selection> passing(int64_t rows, const arrow::ArrayVector& needed) const;
  BatchPtr arranged(int64_t rows, const arrow::ArrayVector& needed) const;

 private:
  const ArrayPtr& column_of(int column, const arrow::ArrayVector& needed) const;

  ScanRequest request_;
  SchemaPtr schema_;
  std::vector<int> needed_;
};

}  // namespace corvane
