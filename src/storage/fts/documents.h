// Rows as documents of a text index.
#pragma once

#include "base/bytes.h"
#include "base/functional.h"
#include "storage/on_demand/snapshot/snapshot.h"

namespace corvane {

// The names of the indexed columns in order, or nothing for all text columns. A table may lack a listed column.
using IndexedColumns = std::optional<std::vector<std::string>>;

// Their positions in the schema, where `_id` has none.
std::vector<size_t> indexed_positions(const FileSchema& schema, const IndexedColumns& columns);

// The texts of some rows, one span for each indexed column. NULL is the empty text, other types are converted.
class DocumentTexts {
 public:
  static Result<DocumentTexts> of(const arrow::ArrayVector& cells);

  std::span<const std::span<const std::string_view>> columns() const { return columns_; }
  // Writes the texts of one row to `out`.
  void read_row(size_t row, std::vector<std::string_view>& out) const;

 private:
  arrow::ArrayVector cells_;  // to which the texts refer
  std::vector<std::vector<std::string_view>> texts_;
  std::vector<std::span<const std::string_view>> columns_;
};

// What a write has done to documents, as records of the index's log.
struct DocumentRecords {
  ByteWriter bytes;
  uint64_t count = 0;

  void add(Bytes records, uint64_t records_count) {
    bytes.bytes(records);
    count += records_count;
  }
};

// Hands all live rows of `table` with ids from `first_id` to before `end_id` to `consume`, from many threads. Batches
// of one morsel come in order. In between, `pace` is told how many morsels have been read, and says how many more may
// be before it is asked again.
using DocumentSink = FunctionRef<Status(size_t morsel, std::span<const RowId> ids, const DocumentTexts& texts)>;
using ReadingPace = FunctionRef<Result<size_t>(size_t morsels_read)>;
Status read_documents(const SnapshotPtr& table, RowId first_id, RowId end_id, const IndexedColumns& columns,
                      DocumentSink consume, ReadingPace pace);

// `table` is the state after the write. The new rows have the ids from `first_id` on. The `difference` of two snapshots
// also has the rows that a write has only moved, whose texts would have to be read and compared.
Result<DocumentRecords> record_changes(const TableSnapshot& table, const RowChanges& changes, RowId first_id,
                                       const IndexedColumns& columns);
// What has become of the documents between two states of a table in one transaction.
Result<DocumentRecords> record_difference(const TableSnapshot& before, const TableSnapshot& after,
                                          const IndexedColumns& columns);
// The live rows with ids from `first_id` to before `end_id`.
Result<DocumentRecords> record_rows(const SnapshotPtr& table, RowId first_id, RowId end_id,
                                    const IndexedColumns& columns);

}  // namespace corvane
