#include "server/row_writer.h"

#include "base/calendar.h"
#include "base/cancellation.h"
#include "base/numbers.h"
#include "data/array_value.h"
#include "data/stream/query_context.h"
#include "data/text_size.h"
#include "query/executor/expressions/operand.h"
#include "query/executor/functions/list.h"
#include "server/refusal.h"

namespace corvane {
namespace {

// Writes one cell behind its length.
using CellWriter = std::function<void(size_t row, ByteWriter& out)>;

void write_null(ByteWriter& out) { write_big<int32_t>(out, -1); }

void write_cell(std::string_view bytes, ByteWriter& out) {
  uint8_t* to = out.extend(sizeof(uint32_t) + bytes.size());
  const uint32_t size = big_endian(static_cast<uint32_t>(bytes.size()));
  std::memcpy(to, &size, sizeof size);
  std::memcpy(to + sizeof size, bytes.data(), bytes.size());
}

// An array is a text with a zero byte between its elements, which no text of PostgreSQL's may have.
void write_text(std::string_view text, ByteWriter& out) {
  if (!text.contains(kElementSeparator)) return write_cell(text, out);
  write_big<uint32_t>(out, text.size());
  std::ranges::replace_copy(text, out.extend(text.size()), kElementSeparator, ',');
}

// One look through all texts takes far less time than one through each.
bool may_hold_arrays(const arrow::Array& texts) {
  if (texts.type_id() == arrow::Type::DICTIONARY) return true;  // which may have far more texts than rows
  const auto& strings = static_cast<const arrow::StringArray&>(texts);
  if (strings.length() == 0) return false;
  const char* const first = reinterpret_cast<const char*>(strings.raw_data()) + strings.value_offset(0);
  return std::string_view(first, strings.total_values_length()).contains(kElementSeparator);
}

template <class T>
void write_number(T number, ByteWriter& out) {
  number = big_endian(number);
  write_cell({reinterpret_cast<const char*>(&number), sizeof number}, out);
}

// `print` writes its text to the room that it is given, and answers the end.
template <size_t kRoom>
void write_printed(ByteWriter& out, auto print) {
  const size_t start = out.size();
  char* const text = reinterpret_cast<char*>(out.extend(sizeof(uint32_t) + kRoom)) + sizeof(uint32_t);
  const uint32_t size = print(text) - text;
  out.truncate(start + sizeof size + size);
  out.patch<uint32_t>(start, big_endian(size));
}

template <class T>
CellWriter each_cell(const Operand& column, auto write) {
  return [cells = Cells<T>(column), write](size_t row, ByteWriter& out) {
    if (cells.is_null(row)) return write_null(out);
    write(cells[row], out);
  };
}

CellWriter integers(const Operand& column, const WireColumn& as) {
  if (as.format == WireFormat::Text || as.type == WireType::Varchar) {
    return each_cell<int64_t>(column, [](int64_t value, ByteWriter& out) {
      write_printed<kIntegerTextRoom>(out, [=](char* text) { return print_integer(text, value); });
    });
  }
  const auto written_as = [&]<class T>(T) {
    return each_cell<int64_t>(column, [](int64_t value, ByteWriter& out) { write_number(static_cast<T>(value), out); });
  };
  if (as.type == WireType::Int4) return written_as(int32_t());
  if (as.type == WireType::Float8) return written_as(double());
  return each_cell<int64_t>(column, write_number<int64_t>);
}

CellWriter floats(const Operand& column, bool binary) {
  if (binary) return each_cell<double>(column, write_number<double>);
  return each_cell<double>(column, [](double value, ByteWriter& out) {
    write_printed<kFloatTextRoom>(out, [=](char* text) { return print_float(text, value, FloatStyle::Plain); });
  });
}

CellWriter booleans(const Operand& column, bool binary) {
  if (binary) return each_cell<bool>(column, [](bool value, ByteWriter& out) { write_number<uint8_t>(value, out); });
  return each_cell<bool>(column, [](bool value, ByteWriter& out) { write_cell(value ? "t" : "f", out); });
}

CellWriter dates(const Operand& column, bool binary) {
  if (binary) {
    return each_cell<int32_t>(column, [](int32_t days, ByteWriter& out) { write_number(days - kWireEpochDay, out); });
  }
  return each_cell<int32_t>(column, [](int32_t days, ByteWriter& out) { write_cell(date_text(days), out); });
}

CellWriter timestamps(const Operand& column, bool binary) {
  if (binary) {
    return each_cell<int64_t>(
        column, [](int64_t micros, ByteWriter& out) { write_number(micros - kWireEpochDay * kMicrosPerDay, out); });
  }
  return each_cell<int64_t>(
      column, [](int64_t micros, ByteWriter& out) { write_cell(timestamp_text(micros, TimePrecision::Exact), out); });
}

CellWriter binaries(const ArrayPtr& array, bool binary) {
  return [array, binary](size_t row, ByteWriter& out) {
    if (array->IsNull(row)) return write_null(out);
    const std::string_view bytes = static_cast<const arrow::BinaryArray&>(*array).GetView(row);
    if (binary) return write_cell(bytes, out);
    write_cell(hex_text(bytes), out);
  };
}

std::string vector_text(std::string_view floats) {
  std::string out = "[";
  for (size_t at = 0; at < floats.size(); at += sizeof(float)) {
    if (at > 0) out += ", ";
    append_float(out, load<float>(floats.data() + at), FloatStyle::Plain);
  }
  return out += ']';
}

// Vectors and lists.
CellWriter nested(const ArrayPtr& array) {
  return [array](size_t row, ByteWriter& out) {
    const Result<Value> value = value_at(*array, row);
    if (!value || value->is_null()) return write_null(out);
    write_cell(value->kind() == ValueKind::FixedList ? vector_text(value->as_bytes()) : render_sql_expr(*value), out);
  };
}

CellWriter writer_for(const ArrayPtr& array, const WireColumn& as) {
  const Operand column{array};
  const bool binary = as.format == WireFormat::Binary && as.type != WireType::Varchar;
  switch (array->type_id()) {
    case arrow::Type::BOOL:
      return booleans(column, binary);
    case arrow::Type::INT64:
      return integers(column, as);
    case arrow::Type::DOUBLE:
      return floats(column, binary);
    case arrow::Type::DATE32:
      return dates(column, binary);
    case arrow::Type::TIMESTAMP:
      return timestamps(column, binary);
    case arrow::Type::BINARY:
      return binaries(array, binary);
    case arrow::Type::STRING:
    case arrow::Type::DICTIONARY:
      return each_cell<std::string_view>(column, may_hold_arrays(*array) ? write_text : write_cell);
    default:
      return nested(array);
  }
}

// Bytes as text take twice their room.
Status check_row(const arrow::RecordBatch& batch, int64_t row, uint64_t most) {
  uint64_t size = 0;
  for (const ArrayPtr& column : batch.columns()) {
    size += (column->type_id() == arrow::Type::BINARY ? 2 : 1) * text_size(*column->Slice(row, 1));
  }
  if (size <= most) return {};
  return refuse(SqlState::TooLongRow, "a row of ", size, " bytes can't be sent; the most is ", most);
}

// The length of a message has 31 bits, and its row lies in memory as a whole.
uint64_t longest_row() {
  constexpr uint64_t kRoomOfShortCells = 1 << 24;
  const uint64_t longest = INT32_MAX - kRoomOfShortCells, budget = query_memory_limit_from_env();
  return budget == 0 ? longest : std::min(budget, longest);
}

}  // namespace

std::string hex_text(std::string_view bytes) {
  constexpr std::string_view kDigits = "0123456789abcdef";
  std::string text = "\\x";
  text.reserve(2 + 2 * bytes.size());
  for (const char byte : bytes) {
    text += kDigits[static_cast<uint8_t>(byte) >> 4];
    text += kDigits[byte & 15];
  }
  return text;
}

Result<WireColumns> wire_columns(const arrow::Schema& schema) {
  if (schema.num_fields() > UINT16_MAX) {
    return refuse(SqlState::TooManyColumns, "a result can have at most ", UINT16_MAX, " columns");
  }
  WireColumns columns;
  for (const auto& field : schema.fields()) columns.push_back({field->name(), wire_type_of(*field->type())});
  return columns;
}

void write_row_description(const WireColumns& columns, ByteWriter& out) {
  MessageWriter message(out, 'T');
  message.number<uint16_t>(columns.size());
  for (const WireColumn& column : columns) {
    message.text(column.name).number<uint32_t>(0).number<uint16_t>(0);  // of no table
    message.number<uint32_t>(std::to_underlying(column.type)).number<int16_t>(size_of(column.type));
    message.number<int32_t>(-1).number<uint16_t>(std::to_underlying(column.format));
  }
}

Batches take_rows(Batches& rows, int64_t count) {
  Batches taken;
  auto batch = rows.begin();
  for (; batch != rows.end() && (*batch)->num_rows() <= count; ++batch) {
    count -= (*batch)->num_rows();
    taken.push_back(std::move(*batch));
  }
  rows.erase(rows.begin(), batch);
  if (count == 0 || rows.empty()) return taken;
  taken.push_back(rows.front()->Slice(0, count));
  rows.front() = rows.front()->Slice(count);
  return taken;
}

Status check_rows(const Batches& batches) {
  const uint64_t most = longest_row();
  for (const BatchPtr& batch : batches) {
    uint64_t texts = 0;
    for (const ArrayPtr& column : batch->columns()) texts += text_size(*column);
    for (int64_t row = 0; 2 * texts > most && row < batch->num_rows(); ++row) TRY(check_row(*batch, row, most));
  }
  return {};
}

Status write_rows(const Batches& batches, const WireColumns& columns, MessageStream& stream) {
  ByteWriter& out = stream.out();
  for (const BatchPtr& batch : batches) {
    std::vector<CellWriter> writers;
    for (size_t column = 0; column < columns.size(); ++column) {
      writers.push_back(writer_for(batch->column(column), columns[column]));
    }
    for (int64_t row = 0; row < batch->num_rows(); ++row) {
      {
        MessageWriter message(out, 'D');
        message.number<uint16_t>(writers.size());
        for (const CellWriter& write : writers) write(row, out);
      }
      TRY(stream.flush_if_full());
      TRY(check_cancelled());
    }
  }
  return {};
}

}  // namespace corvane
