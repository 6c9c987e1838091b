// A file of text whose records are rows: CSV, JSON Lines, a JSON array. A format only says where records and fields
// are.
#pragma once

#include "query/executor/files/external_file.h"
#include "query/executor/files/record_windows.h"

namespace corvane {

// The fields of rows: of one piece of a text, or of a part of a document.
class PieceFields {
 public:
  virtual ~PieceFields() = default;

  virtual size_t rows() const = 0;
  // Not all records are rows: some are blank, some skipped.
  virtual uint64_t record_of(size_t row) const = 0;
  // Of the `index`th wanted column. Each is asked for once, and holds until the next is.
  virtual std::span<const Field> column(size_t index) = 0;
  // Whether a row has a column that the file was not known to have.
  virtual bool has_new_column() const { return false; }
};

// The rows of a piece for a count, which needs no fields.
class RowCount final : public PieceFields {
 public:
  explicit RowCount(size_t rows) : rows_(rows) {}

  size_t rows() const override { return rows_; }
  uint64_t record_of(size_t row) const override { return row; }
  std::span<const Field> column(size_t) override { return {}; }

 private:
  size_t rows_;
};

using FieldColumns = std::span<const FieldColumn>;

class RecordFormat {
 public:
  virtual ~RecordFormat() = default;

  // Begins messages: "CSV row ".
  virtual std::string_view row_name() const = 0;
  // As `PieceParser::guess_start`.
  virtual size_t guess_start(std::span<char> text) const = 0;
  // Finds those of the `known` columns that are `wanted`, in up to `most_rows` rows, and tells `piece` how far it has come.
  virtual std::unique_ptr<PieceFields> split(PieceText text, FieldColumns known, std::span<const int> wanted,
                                             uint64_t most_rows, ParsedPiece& piece) const = 0;
  // What up to `rows_left` rows show of the columns. They are counted down.
  virtual ParsedPiece survey(PieceText text, FieldColumns known, uint64_t& rows_left) const = 0;
  // Whether any row may have further columns.
  virtual bool may_add_columns() const { return false; }
  // The same format, in which only columns of these `names` count as new. Asked only where there may be some.
  virtual std::shared_ptr<const RecordFormat> with_new_columns(std::set<std::string>) const { return nullptr; }
};

struct RecordText {
  InputFile file;
  uint64_t first_record;  // its offset
  std::shared_ptr<const RecordFormat> format;
};

// What all rows in the first `most_bytes` show of the columns, of which some may be known; without a number, what the
// first 100 rows show.
Result<std::vector<FieldColumn>> survey(const RecordText& text, FieldColumns known, const QueryContext& context,
                                        std::optional<uint64_t> most_bytes = {});

// `is_surveyed` says that `columns` are those of all rows, and not just of the first.
ExternalFilePtr record_file(RecordText text, std::vector<FieldColumn> columns, bool is_surveyed);

// The columns of the text that `scan` reads, ascending. The text has `width`, and the file has them again as other types.
std::vector<int> columns_in_text(const FileScan& scan, size_t width);
// The rows of the answer, from the fields of those columns. They end before the first field that its column cannot take,
// which is the `misfit`. What a reader has named the type of may hold anything in a row that the filter leaves out.
Result<BatchPtr> read_rows(PieceFields& fields, FieldColumns columns, size_t width, const FileScan& scan,
                           std::optional<Misfit>& misfit);

}  // namespace corvane
