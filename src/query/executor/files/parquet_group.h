// One row group of a Parquet file. The columns that a filter tests are read first, and the others only where it has
// left rows: pages without any are neither decompressed nor decoded.
#pragma once

#include <parquet/arrow/reader.h>
#include <parquet/column_reader.h>

#include "query/executor/files/external_file.h"
#include "query/executor/files/input_file.h"
#include "query/executor/files/parquet_reader.h"

namespace corvane {

// Whoever reads a run may hold all of it. A larger row group is read in several.
uint64_t parquet_run_bytes();

// The lower classes of the library throw.
template <class Work>
std::invoke_result_t<Work> caught(Work work) try {
  return work();
} catch (...) {
  return from_current_exception();
}

bool is_plain_text(const arrow::DataType& type);

// Whether a page is passed over, and the one to ask about the pages of a stored column, or null.
using PageFilter = std::function<bool(const parquet::DataPageStats&)>;
using PageFilters = std::function<PageFilter(int leaf)>;

struct ParquetFooter {
  // The reader refuses pages of more than `largest_page` bytes.
  Result<std::unique_ptr<parquet::arrow::FileReader>> open_reader(uint64_t largest_page = UINT64_MAX,
                                                                  std::span<const int> dictionary_leaves = {},
                                                                  PageFilters filter_of = nullptr) const;

  InputFile file;
  ParquetWords words;
  std::shared_ptr<parquet::FileMetaData> metadata;
  arrow::FieldVector fields;             // with the types that the library gives
  std::vector<std::vector<int>> leaves;  // the stored columns of each field
  std::vector<TypePtr> wanted;           // as for `native_type`, one for each field
};

// Takes turns: `find` looks for rows of the answer, and `read` gives them.
class ParquetGroup {
 public:
  ParquetGroup(const ParquetFooter& footer, const FileScan& scan, int group);

  // What `find` will read, or without a filter `read`.
  double bytes_to_find() const { return static_cast<double>(rows_left_) * (has_filter_ ? tested_bytes_ : row_bytes_); }
  uint64_t found_bytes() const { return found_bytes_; }
  // Those in which nothing has been looked for.
  uint64_t rows_left() const { return rows_left_; }
  bool has_ended() const { return rows_left_ == 0 && found_.empty() && failure_; }

  // Goes on until the rows found fill a run, unless there are some already. With `spread`, here and in `read`, each
  // column is read by a thread of its own.
  void find(bool spread);
  // Then fails if `find` has: whoever needs no more than the rows before that never hears of it.
  Status read(bool spread, BatchSink sink);

 private:
  struct Column {
    int column;
    bool is_tested;
    bool is_wanted;  // in the answer
    std::unique_ptr<arrow::RecordBatchReader> pieces;

    // The rest is for columns that are read after the filter. Rows count from the beginning of the row group.
    struct Page {
      uint64_t begin, rows;
    };
    uint64_t next_page = 0;
    std::vector<Page> passed_over;
    size_t passed_pages = 0;  // those before the last row that was asked for, and their rows
    uint64_t passed_rows = 0;
    ArrayPtr piece;
    uint64_t piece_begin = 0;  // without the rows that were passed over
  };
  // Rows for one batch.
  struct Found {
    uint64_t count = 0;
    Vector<uint64_t> rows;                   // with a filter
    std::vector<arrow::ArrayVector> tested;  // for each column, pieces of the tested ones
  };

  Status find_rows(bool spread);
  Status open(bool tested);
  PageFilter filter_of(int leaf);
  bool has_found(uint64_t begin, uint64_t end) const;
  Status for_columns(bool spread, FunctionRef<Status(size_t index)> body);
  Result<uint64_t> test(uint64_t count, bool spread);
  Failure lacks_rows(const Column& column) const;
  Result<ArrayPtr> next_piece(Column& column, int64_t most_rows);
  Result<ArrayPtr> next_rows(Column& column, int64_t rows);
  Result<ArrayPtr> pick(Column& column, std::span<const uint64_t> rows);
  Result<ArrayPtr> joined(const Column& column, const arrow::ArrayVector& pieces) const;
  Status worded(Status status) const;

  const ParquetFooter& footer_;
  const FileScan& scan_;
  int group_;
  bool has_filter_;
  uint64_t rows_wanted_;
  uint64_t rows_left_;
  uint64_t next_row_ = 0;
  uint64_t row_bytes_ = 1, tested_bytes_ = 1;
  uint64_t largest_page_ = 0;
  uint64_t batch_rows_;
  std::vector<int> dictionary_leaves_;
  std::unique_ptr<parquet::arrow::FileReader> reader_;
  std::vector<Column> columns_;  // as the scan's `needed_columns`
  std::vector<Found> found_;
  uint64_t found_bytes_ = 0;
  Status failure_;
};

}  // namespace corvane
