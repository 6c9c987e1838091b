// Rows as lines of delimited text or of JSON.
#pragma once

#include "base/bytes.h"
#include "data/arrays.h"

namespace corvane {

class LineWriter {
 public:
  static LineWriter delimited(const arrow::Schema& schema, std::string delimiter);
  // The members of an object are sorted by their keys.
  static LineWriter json_lines(const arrow::Schema& schema);

  // The line of names; none for JSON.
  void write_header(ByteWriter& out) const;
  // Any thread may call it.
  Status write_rows(const arrow::RecordBatch& batch, ByteWriter& out) const;

 private:
  struct Column {
    int index;
    std::string before;  // what stands between the cell before and this one
  };

  std::vector<std::string> names_;
  std::string delimiter_;  // empty for JSON
  std::vector<Column> columns_;
  std::string_view line_end_;
};

}  // namespace corvane
