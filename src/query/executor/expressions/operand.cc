#include "query/executor/expressions/operand.h"

#include <stdexcept>

#include "data/array_value.h"
#include "query/executor/expressions/text_writer.h"

namespace corvane {
namespace {

// Arrow's builders take several times as long, and a statement that changes one row makes one for each literal.
template <class T>
ArrayPtr single_number(const TypePtr& type, T number) {
  struct Holder : arrow::Buffer {
    explicit Holder(T held) : Buffer(reinterpret_cast<const uint8_t*>(&value), sizeof value), value(held) {}
    T value;
  };
  return fixed_width_array(type, 1, std::make_shared<Holder>(number));
}

}  // namespace

void refuse_cells(const arrow::DataType& type) {
  throw std::logic_error(concat("Internal error: a column of type ", type.ToString(), " was read as another type"));
}

Result<ArrayPtr> Operand::spread(size_t rows) const {
  if (!is_constant || rows == 1) return array;
  if (array->IsNull(0)) return to_result(arrow::MakeArrayOfNull(logical_type(array->type()), rows));
  Selection zeros(rows);
  if (type_id() != arrow::Type::STRING) return take(array, zeros);
  return dictionary_encoded_text(*make_array(arrow::uint32(), std::move(zeros)), *array);
}

Bitmap Operand::present(size_t rows) const {
  if (is_constant || type_id() == arrow::Type::NA) return Bitmap(rows, array->null_count() == 0);
  return Bitmap::validity_of(*array);
}

Bitmap Operand::rows_that_are(bool wanted, size_t rows) const {
  if (array->null_count() == array->length()) return Bitmap(rows, false);
  if (is_constant) return Bitmap(rows, Cells<bool>(*this)[0] == wanted);
  Bitmap found = Bitmap::copy_of(array->data()->buffers[1]->data(), array->offset(), rows);
  if (!wanted) found.invert();
  if (array->null_count() > 0) found.keep(present(rows));
  return found;
}

BufferPtr Arguments::common_validity() const {
  std::optional<Bitmap> validity;
  for (const Operand& operand : operands) {
    if (operand.array->null_count() == 0) continue;
    if (validity) {
      validity->keep(operand.present(rows));
    } else {
      validity = operand.present(rows);
    }
  }
  return validity ? std::move(*validity).into_buffer() : nullptr;
}

ArrayPtr fixed_width_array(TypePtr type, size_t rows, BufferPtr values, BufferPtr validity) {
  arrow::BufferVector buffers(2);
  buffers[0] = std::move(validity);
  buffers[1] = std::move(values);
  return arrow::MakeArray(arrow::ArrayData::Make(std::move(type), rows, std::move(buffers)));
}

ArrayPtr boolean_array(Bitmap values, BufferPtr validity) {
  const size_t rows = values.size();
  return fixed_width_array(arrow::boolean(), rows, std::move(values).into_buffer(), std::move(validity));
}

ArrayPtr dictionary_encoded_text(const arrow::Array& keys, const arrow::Array& dictionary) {
  const std::shared_ptr<arrow::ArrayData> data = keys.data()->Copy();
  data->type = dictionary_text_type();
  data->dictionary = dictionary.data();
  return arrow::MakeArray(data);
}

Result<ArrayPtr> single_row(const TypePtr& type, const Value& value) {
  if (value.kind() == ValueKind::Int64) return single_number(type, value.as_int64());
  if (value.kind() == ValueKind::Float64) return single_number(type, value.as_float64());
  if (value.kind() != ValueKind::String) return array_of(type, {&value, 1});
  TextWriter writer(1);
  writer.text() = value.as_bytes();
  TRY(writer.end_row());
  return std::move(writer).finish();
}

}  // namespace corvane
