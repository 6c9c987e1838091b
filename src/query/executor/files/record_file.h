// A file of text whose records are rows: CSV, JSON Lines, a JSON array. A format only says where records and fields
// are.
#pragma once

#include "query/executor/files/external_file.h"
#include "query/executor/files/record_windows.h"

namespace corvane {

// The fields of the rows of one piece.
class PieceFields {
 public:
  virtual ~PieceFields() = default;

  virtual size_t rows() const = 0;
  // Not all records are rows: some are blank, some skipped.
  virtual uint64_t record_of(size_t row) const = 0;
  // Of the `index`th wanted column. Each is asked for once, and holds until the next is.
  virtual std::span<const Field> column(size_t index) = 0;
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

struct RecordText;

class RecordFormat {
 public:
  virtual ~RecordFormat() = default;

  // Begins messages: "CSV row ".
  virtual std::string_view row_name() const = 0;
  // As `PieceParser::guess_start`.
  virtual size_t guess_start(std::span<char> text) const = 0;
  // Finds the `columns` of up to `most_rows` rows, and tells `piece` how far it has come.
  virtual std::unique_ptr<PieceFields> split(PieceText text, std::span<const int> columns, uint64_t most_rows,
                                             ParsedPiece& piece) const = 0;
  // As those of `ExternalFile`.
  virtual std::shared_ptr<const RecordFormat> refusing_new_columns() const { return nullptr; }
  virtual Result<ExternalFilePtr> with_all_columns(const RecordText&) const { return nullptr; }
};

struct RecordText {
  InputFile file;
  uint64_t first_record;  // its offset
  std::shared_ptr<const RecordFormat> format;
};

ExternalFilePtr record_file(RecordText text, std::vector<FieldColumn> columns, bool types_are_guessed);

}  // namespace corvane
