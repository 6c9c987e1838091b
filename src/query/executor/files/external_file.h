// A CSV, JSON or Parquet file as a source like a table.
#pragma once

#include "storage/on_demand/mmap_scan/scan.h"

namespace corvane {

class ExternalFile;
using ExternalFilePtr = std::shared_ptr<const ExternalFile>;

// Immutable: it may be scanned any number of times, from any thread.
class ExternalFile : public std::enable_shared_from_this<ExternalFile> {
 public:
  explicit ExternalFile(SchemaPtr schema) : schema_(std::move(schema)) {}
  virtual ~ExternalFile() = default;

  const SchemaPtr& schema() const { return schema_; }

  // With the promises of a table's scan: batches in the file's order, read in parallel, nothing that is not asked for.
  virtual Result<SourcePtr> scan(ScanRequest request) const = 0;

  // The types of text files are a guess from their first rows, and a scan fails at a value that proves it wrong. This
  // looks through the file, or its first `most_bytes`, and gives it with the types that hold all values there; null
  // when it has them already.
  virtual Result<ExternalFilePtr> with_true_types(const QueryContext&, [[maybe_unused]] uint64_t most_bytes) const {
    return nullptr;
  }

  // The first rows of JSON Lines may lack columns that later ones have. Either a scan fails where it meets one, or the
  // whole file is looked through, and given with all of them and their true types. Null for a file that has them
  // already, or more than `most_bytes`.
  virtual ExternalFilePtr refusing_new_columns() const { return nullptr; }
  virtual Result<ExternalFilePtr> with_all_columns([[maybe_unused]] uint64_t most_bytes) const { return nullptr; }

  // The file with a second column behind all others for each one, of the same fields read as `types`: one for each
  // column or null, as far as the file has no types of its own.
  virtual ExternalFilePtr with_twins(std::span<const TypePtr> types) const = 0;

 private:
  SchemaPtr schema_;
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
