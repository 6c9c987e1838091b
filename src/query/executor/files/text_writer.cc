#include "query/executor/files/text_writer.h"

#include <charconv>

#include "base/numbers.h"
#include "data/array_value.h"
#include "data/vector_codec.h"

namespace corvane {
namespace {

// So many rows become text column by column, and are then put together while they are in the cache.
constexpr int64_t kRowsAtOnce = 1024;
// Cells are copied in blocks of this size, which may reach beyond their end.
constexpr size_t kCopyBlock = 32;

// The finished texts of some cells, one behind the other.
class Cells {
 public:
  size_t bytes() const { return ends_.back(); }
  std::string_view operator[](size_t index) const {
    return {text_.data() + ends_[index], ends_[index + 1] - ends_[index]};
  }
  void clear() { ends_.resize(1); }

  // `write` gets room for `most` bytes and answers with the end of those that it has used.
  void add(size_t most, auto write) {
    if (const size_t needed = bytes() + most + kCopyBlock; needed > text_.size()) text_.resize(2 * needed);
    ends_.push_back(write(text_.data() + bytes()) - text_.data());
  }
  void add(std::string_view text) {
    add(text.size(), [&](char* out) { return std::ranges::copy(text, out).out; });
  }

 private:
  RawVector<char> text_;
  std::vector<size_t> ends_{0};
};

// What sets a text apart from its neighbours.
class Quoting {
 public:
  explicit Quoting(std::string_view delimiter) : delimiter_(delimiter) {
    for (const char byte : concat("\"\n\r", delimiter.substr(0, 1))) is_special_[static_cast<uint8_t>(byte)] = true;
  }

  bool is_json() const { return delimiter_.empty(); }
  // Whether the delimiter may stand in the text of a number.
  bool touches_numbers() const { return !is_json() && std::string_view("0123456789.-Nainf").contains(delimiter_[0]); }

  void add(Cells& cells, std::string_view text, std::string& scratch) const {
    if (is_json()) {
      scratch.clear();
      append_json_string(scratch, text);
      return cells.add(scratch);
    }
    if (!needs_quotes(text)) return cells.add(text);
    cells.add(2 * text.size() + 2, [&](char* out) {
      *out++ = '"';
      for (size_t quote; (quote = text.find('"')) != text.npos; text.remove_prefix(quote + 1)) {
        out = std::copy_n(text.data(), quote + 1, out);
        *out++ = '"';
      }
      out = std::ranges::copy(text, out).out;
      *out++ = '"';
      return out;
    });
  }

 private:
  bool needs_quotes(std::string_view text) const {
    if (std::ranges::none_of(text, [&](uint8_t byte) { return is_special_[byte]; })) return text == "null";
    return delimiter_.size() == 1 || text.contains(delimiter_) || text.find_first_of("\"\n\r") != text.npos;
  }

  std::string_view delimiter_;
  std::array<bool, 256> is_special_{};
};

// Makes the texts of one column of a batch.
class ColumnWriter {
 public:
  ColumnWriter(ArrayPtr array, const Quoting& quoting) : array_(std::move(array)), quoting_(quoting) {}

  // Each entry of a small dictionary becomes text once.
  Status prepare() {
    if (array_->type_id() != arrow::Type::DICTIONARY) return {};
    const ArrayPtr& entries = static_cast<const arrow::DictionaryArray&>(*array_).dictionary();
    if (entries->length() <= array_->length()) return add_cells(*entries, 0, entries->length(), entries_);
    array_ = TRY(plain(array_));
    return {};
  }

  Result<const Cells*> cells(int64_t first, int64_t count) {
    cells_.clear();
    TRY(add_cells(*array_, first, count, cells_));
    return &cells_;
  }

 private:
  Status add_cells(const arrow::Array& array, int64_t first, int64_t count, Cells& out) {
    const auto each = [&, has_nulls = array.null_count() > 0](auto add) {
      for (int64_t row = first; row < first + count; ++row) has_nulls&& array.IsNull(row) ? out.add("null") : add(row);
      return Status();
    };
    const arrow::Type::type id = array.type_id();
    if (id == arrow::Type::STRING) {
      return each([&](int64_t row) {
        quoting_.add(out, static_cast<const arrow::StringArray&>(array).GetView(row), scratch_);
      });
    }
    if (id == arrow::Type::DICTIONARY) {
      return each([&, keys = values_of<uint32_t>(array)](int64_t row) { out.add(entries_[keys[row]]); });
    }
    if ((id == arrow::Type::INT64 || id == arrow::Type::TIMESTAMP) && !quoting_.touches_numbers()) {
      return each([&, values = values_of<int64_t>(array)](int64_t row) {
        out.add(20, [&](char* place) { return std::to_chars(place, place + 20, values[row]).ptr; });
      });
    }
    if (id == arrow::Type::DOUBLE && !quoting_.touches_numbers()) {
      return each([&, values = values_of<double>(array)](int64_t row) {
        scratch_.clear();
        append_float(scratch_, values[row], quoting_.is_json() ? FloatStyle::Json : FloatStyle::Plain);
        out.add(scratch_);
      });
    }
    for (int64_t row = first; row < first + count; ++row) add_value(TRY(value_at(array, row)), out);
    return {};
  }

  void add_value(const Value& value, Cells& out) {
    std::string text;
    if (value.kind() == ValueKind::FixedList) {
      const std::string& floats = value.as_bytes();
      for (size_t at = 0; at < floats.size(); at += sizeof(float)) {
        append_float(text += at ? ',' : '[', load<float>(floats.data() + at), FloatStyle::Json);
      }
      text += floats.empty() ? "[]" : "]";
    } else if (quoting_.is_json()) {
      value.to_json(text);
    } else {
      text = render_sql_expr(value);
    }
    quoting_.is_json() || value.is_null() ? out.add(text) : quoting_.add(out, text, scratch_);
  }

  ArrayPtr array_;
  const Quoting& quoting_;
  Cells entries_;
  Cells cells_;
  std::string scratch_;
};

char* copy_cell(std::string_view cell, char* out) {
  size_t at = 0;
  do {
    std::memcpy(out + at, cell.data() + at, kCopyBlock);
  } while ((at += kCopyBlock) < cell.size());
  return out + cell.size();
}

}  // namespace

TextWriter TextWriter::delimited(const arrow::Schema& schema, std::string delimiter) {
  TextWriter writer;
  writer.names_ = schema.field_names();
  for (int index = 0; index < schema.num_fields(); ++index) writer.columns_.push_back({index, index ? delimiter : ""});
  writer.delimiter_ = std::move(delimiter);
  writer.line_end_ = "\n";
  return writer;
}

TextWriter TextWriter::json_lines(const arrow::Schema& schema) {
  std::map<std::string, int> sorted;
  for (int index = 0; index < schema.num_fields(); ++index) sorted[schema.field(index)->name()] = index;
  TextWriter writer;
  for (const auto& [name, index] : sorted) {
    std::string before = writer.columns_.empty() ? "{" : ",";
    append_json_string(before, name);
    writer.columns_.push_back({index, before + ':'});
  }
  writer.line_end_ = sorted.empty() ? "{}\n" : "}\n";
  return writer;
}

void TextWriter::write_header(ByteWriter& out) const {
  if (delimiter_.empty()) return;
  const Quoting quoting(delimiter_);
  Cells names;
  std::string scratch;
  for (const Column& column : columns_) {
    quoting.add(names, names_[column.index], scratch);
    out.bytes(column.before);
    out.bytes(names[column.index]);
  }
  out.bytes(line_end_);
}

Status TextWriter::write_rows(const arrow::RecordBatch& batch, ByteWriter& out) const {
  const Quoting quoting(delimiter_);
  std::vector<ColumnWriter> writers;
  Cells between;
  for (const Column& column : columns_) {
    TRY(writers.emplace_back(batch.column(column.index), quoting).prepare());
    between.add(column.before);
  }
  between.add(line_end_);

  std::vector<const Cells*> cells(writers.size());
  for (int64_t first = 0; first < batch.num_rows(); first += kRowsAtOnce) {
    const int64_t rows = std::min(kRowsAtOnce, batch.num_rows() - first);
    size_t size = rows * between.bytes();
    for (size_t index = 0; index < writers.size(); ++index) {
      cells[index] = TRY(writers[index].cells(first, rows));
      size += cells[index]->bytes();
    }
    char* next = reinterpret_cast<char*>(out.extend(size + kCopyBlock));
    for (int64_t row = 0; row < rows; ++row) {
      for (size_t index = 0; index < cells.size(); ++index)
        next = copy_cell((*cells[index])[row], copy_cell(between[index], next));
      next = copy_cell(between[cells.size()], next);
    }
    out.truncate(out.size() - kCopyBlock);
  }
  return {};
}

}  // namespace corvane
