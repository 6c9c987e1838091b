#include "data/external_types.h"

#include <arrow/compute/api.h>

#include <cfloat>
#include <charconv>

#include "base/calendar.h"
#include "base/numbers.h"
#include "base/unicode.h"
#include "data/array_value.h"
#include "data/bitmap.h"
#include "data/text_value.h"
#include "data/vector_codec.h"

namespace corvane {
namespace {

using Id = arrow::Type;

Result<ArrayPtr> cast(const ArrayPtr& array, const TypePtr& type) {
  if (array->type()->Equals(*type)) return array;
  arrow::compute::CastOptions options = arrow::compute::CastOptions::Safe();
  options.allow_time_truncate = true;
  return TRY(arrow::compute::Cast(*array, type, options));
}

bool is_any_text(Id::type id) { return id == Id::STRING || id == Id::LARGE_STRING || id == Id::STRING_VIEW; }

Result<ArrayPtr> checked_texts(const ArrayPtr& external) {
  const ArrayPtr array = TRY(cast(external, arrow::utf8()));
  const auto& texts = static_cast<const arrow::StringArray&>(*array);
  if (texts.total_values_length() == 0) return array;
  const auto* first = reinterpret_cast<const char*>(texts.raw_data()) + texts.value_offset(0);
  if (!is_ascii({first, static_cast<size_t>(texts.total_values_length())})) TRY(texts.ValidateUTF8());
  return array;
}

Result<ArrayPtr> dictionary_texts(const arrow::DictionaryArray& encoded) {
  const ArrayPtr keys = TRY(cast(encoded.indices(), arrow::uint32()));
  return TRY(
      arrow::DictionaryArray::FromArrays(dictionary_text_type(), keys, TRY(checked_texts(encoded.dictionary()))));
}

// Arrow writes 0.00000000 as 0E-8.
std::string formatted(const arrow::Array& decimals, int64_t row) {
  switch (decimals.type_id()) {
    case Id::DECIMAL32:
      return static_cast<const arrow::Decimal32Array&>(decimals).FormatValue(row);
    case Id::DECIMAL64:
      return static_cast<const arrow::Decimal64Array&>(decimals).FormatValue(row);
    case Id::DECIMAL128:
      return static_cast<const arrow::Decimal128Array&>(decimals).FormatValue(row);
    default:
      return static_cast<const arrow::Decimal256Array&>(decimals).FormatValue(row);
  }
}

std::string decimal_text(const arrow::Array& decimals, int64_t row) {
  return without_exponent(formatted(decimals, row));
}

// The nearest float, which Arrow's cast can miss by a bit.
ArrayPtr decimals_as_floats(const arrow::Array& decimals) {
  const int scale = static_cast<const arrow::DecimalType&>(*decimals.type()).scale();
  // Up to 10^22 a power of ten is exact, and so is a quotient of exact numbers.
  const bool can_divide = decimals.type_id() == Id::DECIMAL128 && scale >= 0 && scale <= 22;
  const double power = can_divide ? *parse_float(concat("1e", scale)) : 1;
  Vector<double> floats(decimals.length());
  for (size_t row = 0; row < floats.size(); ++row) {
    if (decimals.IsNull(row)) continue;
    const __int128 whole =
        can_divide ? load<__int128>(static_cast<const arrow::Decimal128Array&>(decimals).Value(row)) : 0;
    const bool is_exact = can_divide && whole > -(int64_t{1} << 53) && whole < int64_t{1} << 53;
    floats[row] =
        is_exact ? static_cast<int64_t>(whole) / power : parse_float(decimal_text(decimals, row)).value_or(NAN);
  }
  return make_array(arrow::float64(), std::move(floats), validity_buffer(decimals));
}

// Whatever its zone, a timestamp counts from the epoch in UTC.
Result<ArrayPtr> timestamps(const ArrayPtr& array) {
  const arrow::TimeUnit::type unit = static_cast<const arrow::TimestampType&>(*array->type()).unit();
  if (unit == arrow::TimeUnit::NANO) {  // which Arrow's cast rounds up before 1970
    Vector<int64_t> micros(array->length());
    std::ranges::transform(values_of<int64_t>(*array), micros.begin(), floor_divided<1000>);
    return make_array(timestamp_type(), std::move(micros), validity_buffer(*array));
  }
  return cast(TRY(array->View(arrow::timestamp(unit))), timestamp_type());
}

Result<ArrayPtr> as_vectors(const arrow::FixedSizeListArray& lists) {
  const int64_t rows = lists.length(), dimension = lists.value_length();
  const ArrayPtr floats = lists.values()->Slice(lists.value_offset(0), rows * dimension);
  for (int64_t at = 0; floats->null_count() > 0 && at < floats->length(); ++at) {
    if (floats->IsNull(at) && lists.IsValid(at / dimension))
      return invalid_data("a vector has a NULL among its numbers");
  }
  return encode_vectors(VectorCodec::Float32, dimension, rows, values_of<float>(*floats), validity_buffer(lists));
}

bool is_list_of_numbers(const arrow::DataType& type) {
  if (type.id() != Id::LIST && type.id() != Id::LARGE_LIST) return false;
  const Id::type item = static_cast<const arrow::BaseListType&>(type).value_type()->id();
  return arrow::is_integer(item) || arrow::is_floating(item);
}

// The float that the text of `number` reads as, with NaN for null. Of numbers, only one half-way between two floats can
// differ from a cast.
float as_single(double number) {
  if (!std::isfinite(number)) return NAN;
  auto single = static_cast<float>(number);
  const double opposite = 2 * number - single;
  if (single == number || opposite != static_cast<float>(opposite)) return single;
  const std::string text = float_text(number);
  std::from_chars(text.data(), text.data() + text.size(), single);
  return single;
}

// The items of lists as 32-bit floats, with NaN for NULL.
Result<ArrayPtr> as_singles(const ArrayPtr& numbers) {
  ArrayPtr singles;
  if (numbers->type_id() == Id::DOUBLE) {
    Vector<float> floats(numbers->length());
    std::ranges::transform(values_of<double>(*numbers), floats.begin(), as_single);
    singles = make_array(arrow::float32(), std::move(floats), validity_buffer(*numbers));
  } else {
    singles = TRY(arrow::compute::Cast(*numbers, arrow::float32(), arrow::compute::CastOptions::Unsafe()));
  }
  if (singles->null_count() == 0) return singles;
  return TRY(arrow::compute::CallFunction("coalesce", {singles, arrow::MakeScalar(NAN)})).make_array();
}

// A list that is empty, or has a NULL or what JSON can't write, is no vector. A column refuses it, and names the row;
// else it is NULL.
template <class Lists>
Result<ArrayPtr> packed_floats(const Lists& lists, bool for_column) {
  const ArrayPtr singles = TRY(as_singles(lists.values()));
  const auto& values = static_cast<const arrow::FloatArray&>(*singles);
  const int64_t rows = lists.length(), first = lists.value_offset(0), count = lists.value_offset(rows) - first;
  if (count > INT32_MAX / 4) return unsupported("lists of so many floats are not supported");
  // A double beyond the range of floats has become infinite, as if read from its text.
  const float most = lists.value_type()->id() == Id::DOUBLE ? INFINITY : FLT_MAX;
  Vector<int32_t> offsets(rows + 1);
  Bitmap valid = Bitmap::validity_of(lists);
  for (int64_t row = 0; row < rows; ++row) {
    const int64_t begin = lists.value_offset(row), end = lists.value_offset(row + 1);
    bool is_sound = begin < end;
    for (int64_t at = begin; at < end; ++at) is_sound &= std::abs(values.Value(at)) <= most;
    if (!is_sound && !for_column) valid.clear(row);
    offsets[row + 1] = static_cast<int32_t>(4 * (end - first));
  }
  const BufferPtr bytes = arrow::SliceBuffer(values.values(), 4 * (values.offset() + first), 4 * count);
  return std::make_shared<arrow::BinaryArray>(rows, to_buffer(std::move(offsets)), bytes,
                                              std::move(valid).into_buffer());
}

// Appends what stands in one row of an array.
using RowWriter = std::function<Status(std::string& out, int64_t row)>;

Result<ArrayPtr> written_texts(const arrow::Array& array, const RowWriter& write) {
  arrow::StringBuilder texts;
  std::string text;
  for (int64_t row = 0; row < array.length(); ++row) {
    text.clear();
    if (array.IsValid(row)) TRY(write(text, row));
    TRY(array.IsValid(row) ? texts.Append(text) : texts.AppendNull());
  }
  return TRY(texts.Finish());
}

bool is_uuid(const arrow::DataType& type) {
  return type.id() == Id::EXTENSION && static_cast<const arrow::ExtensionType&>(type).extension_name() == "arrow.uuid";
}

// As in a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11.
Result<ArrayPtr> uuid_texts(const arrow::FixedSizeBinaryArray& uuids) {
  constexpr std::string_view kDigits = "0123456789abcdef";
  return written_texts(uuids, [&](std::string& out, int64_t row) {
    for (const char byte : uuids.GetView(row)) {
      if (out.size() == 8 || out.size() == 13 || out.size() == 18 || out.size() == 23) out += '-';
      out += kDigits[static_cast<uint8_t>(byte) >> 4];
      out += kDigits[byte & 15];
    }
    return Status();
  });
}

// Without an extension type and a dictionary around the values.
Result<ArrayPtr> unwrapped(const ArrayPtr& array) {
  if (array->type_id() == Id::EXTENSION) {
    const ArrayPtr& storage = static_cast<const arrow::ExtensionArray&>(*array).storage();
    return is_uuid(*array->type()) ? uuid_texts(static_cast<const arrow::FixedSizeBinaryArray&>(*storage))
                                   : unwrapped(storage);
  }
  if (array->type_id() != Id::DICTIONARY) return array;
  const auto& encoded = static_cast<const arrow::DictionaryArray&>(*array);
  return unwrapped(TRY(arrow::compute::Take(*encoded.dictionary(), *encoded.indices())));
}

Result<ArrayPtr> durations(const arrow::Array& array) {
  constexpr std::string_view kUnits[] = {" s", " ms", " us", " ns"};
  const std::string_view unit = kUnits[static_cast<const arrow::DurationType&>(*array.type()).unit()];
  return written_texts(array, [&](std::string& out, int64_t row) {
    out += concat(values_of<int64_t>(array)[row], unit);
    return Status();
  });
}

Result<RowWriter> json_writer(const ArrayPtr& external);

// The items of a row lie side by side in a child array.
template <class Lists>
RowWriter items_writer(const ArrayPtr& array, RowWriter write_item, std::string_view brackets) {
  return
      [lists = std::static_pointer_cast<Lists>(array), write_item, brackets](std::string& out, int64_t row) -> Status {
        out += brackets[0];
        for (int64_t item = 0; item < lists->value_length(row); ++item) {
          TRY(write_item(item ? out += ',' : out, lists->value_offset(row) + item));
        }
        out += brackets[1];
        return {};
      };
}

template <class Lists>
Result<RowWriter> list_writer(const ArrayPtr& array) {
  return items_writer<Lists>(array, TRY(json_writer(static_cast<const Lists&>(*array).values())), "[]");
}

Result<RowWriter> map_writer(const ArrayPtr& array) {
  const auto& maps = static_cast<const arrow::MapArray&>(*array);
  const RowWriter write_key = TRY(json_writer(maps.keys())), write_value = TRY(json_writer(maps.items()));
  const auto write_entry = [write_key, write_value](std::string& out, int64_t entry) -> Status {
    std::string key;
    TRY(write_key(key, entry));
    key.starts_with('"') ? append_text(out, key) : append_json_string(out, key);
    return write_value(out += ':', entry);
  };
  return items_writer<arrow::MapArray>(array, write_entry, "{}");
}

Result<RowWriter> struct_writer(const arrow::StructArray& structs) {
  std::vector<std::pair<std::string, RowWriter>> members;
  for (int index = 0; index < structs.num_fields(); ++index) {
    std::string label = index ? "," : "";
    append_json_string(label, structs.type()->field(index)->name());
    if (!is_valid_utf8(label)) return invalid_data("the name of a field is not UTF-8");
    members.emplace_back(label + ':', TRY(json_writer(structs.field(index))));
  }
  return [members](std::string& out, int64_t row) -> Status {
    out += '{';
    for (const auto& [label, write] : members) TRY(write(out += label, row));
    out += '}';
    return {};
  };
}

void append_json(std::string& out, const Value& value) {
  if (value.kind() == ValueKind::Date) return append_json_string(out, date_text(value.as_int64()));
  if (value.kind() != ValueKind::Timestamp) return value.to_json(out);
  append_json_string(out, timestamp_text(value.as_int64(), TimePrecision::Exact));
}

// JSON has room for all digits of a number.
Result<RowWriter> scalar_writer(const ArrayPtr& array) {
  const Id::type id = array->type_id();
  const bool keeps_type = arrow::is_decimal(id) || id == Id::UINT64 || id == Id::FLOAT;
  const ArrayPtr values = keeps_type ? array : TRY(to_native(array));
  return [values, id](std::string& out, int64_t row) -> Status {
    if (arrow::is_decimal(id)) {
      out += decimal_text(*values, row);
    } else if (id == Id::UINT64) {
      append_text(out, values_of<uint64_t>(*values)[row]);
    } else if (id == Id::FLOAT) {
      append_float(out, values_of<float>(*values)[row], FloatStyle::Json);
    } else {
      append_json(out, TRY(value_at(*values, row)));
    }
    return {};
  };
}

Result<RowWriter> value_writer(const ArrayPtr& array) {
  switch (array->type_id()) {
    case Id::LIST:
      return list_writer<arrow::ListArray>(array);
    case Id::LARGE_LIST:
      return list_writer<arrow::LargeListArray>(array);
    case Id::FIXED_SIZE_LIST:
      return list_writer<arrow::FixedSizeListArray>(array);
    case Id::LIST_VIEW:
      return list_writer<arrow::ListViewArray>(array);
    case Id::LARGE_LIST_VIEW:
      return list_writer<arrow::LargeListViewArray>(array);
    case Id::MAP:
      return map_writer(array);
    case Id::STRUCT:
      return struct_writer(static_cast<const arrow::StructArray&>(*array));
    default:
      if (arrow::is_nested(array->type_id()))
        return unsupported("the type ", array->type()->ToString(), " is not supported");
      return scalar_writer(array);
  }
}

Result<RowWriter> json_writer(const ArrayPtr& external) {
  const ArrayPtr array = TRY(unwrapped(external));
  const RowWriter write = TRY(value_writer(array));
  return [array, write](std::string& out, int64_t row) {
    return array->IsValid(row) ? write(out, row) : (out += "null", Status());
  };
}

}  // namespace

const TypePtr& packed_list_type() {
  static const TypePtr type = arrow::list(arrow::float32());
  return type;
}

TypePtr native_type(const TypePtr& external, const TypePtr& wanted) {
  const Id::type id = external->id();
  if (is_uuid(*external) && !(wanted && wanted->id() == Id::BINARY)) return arrow::utf8();
  if (id == Id::EXTENSION)
    return native_type(static_cast<const arrow::ExtensionType&>(*external).storage_type(), wanted);
  if (id == Id::DICTIONARY)
    return native_type(static_cast<const arrow::DictionaryType&>(*external).value_type(), wanted);
  if (id == Id::BOOL) return arrow::boolean();
  if (arrow::is_integer(id)) return arrow::int64();
  if (arrow::is_floating(id)) return arrow::float64();
  if (arrow::is_decimal(id)) {
    if (wanted && (wanted->id() == Id::STRING || wanted->id() == Id::INT64)) return wanted;
    const auto& decimal = static_cast<const arrow::DecimalType&>(*external);
    return decimal.scale() == 0 && decimal.precision() <= 18 ? arrow::int64() : arrow::float64();
  }
  if (id == Id::DATE32 || id == Id::DATE64) return arrow::date32();
  if (id == Id::TIMESTAMP) return timestamp_type();
  if (id == Id::BINARY || id == Id::LARGE_BINARY || id == Id::BINARY_VIEW || id == Id::FIXED_SIZE_BINARY)
    return arrow::binary();
  if (id == Id::FIXED_SIZE_LIST) {
    const auto& lists = static_cast<const arrow::FixedSizeListType&>(*external);
    if (lists.value_type()->id() == Id::FLOAT && lists.list_size() > 0) {
      return std::make_shared<VectorType>(VectorCodec::Float32, lists.list_size());
    }
  }
  const bool wants_vectors = wanted && (wanted == packed_list_type() || as_vector_type(*wanted));
  if (wants_vectors && is_list_of_numbers(*external)) return arrow::binary();
  return arrow::utf8();
}

Result<ArrayPtr> to_native(const ArrayPtr& external, const TypePtr& wanted) {
  if (external->type_id() == Id::DICTIONARY) {
    const auto& encoded = static_cast<const arrow::DictionaryArray&>(*external);
    const ArrayPtr& entries = encoded.dictionary();
    if (is_any_text(entries->type_id()) && entries->length() > 0 && entries->null_count() == 0)
      return dictionary_texts(encoded);
  }
  const bool keeps_bytes = is_uuid(*external->type()) && native_type(external->type(), wanted)->id() == Id::BINARY;
  const ArrayPtr array =
      keeps_bytes ? static_cast<const arrow::ExtensionArray&>(*external).storage() : TRY(unwrapped(external));
  const Id::type id = array->type_id();
  const TypePtr type = native_type(array->type(), wanted);
  if (is_any_text(id)) return checked_texts(array);
  if (id == Id::TIMESTAMP) return timestamps(array);
  if (id == Id::DURATION) return durations(*array);
  if (as_vector_type(*type)) return as_vectors(static_cast<const arrow::FixedSizeListArray&>(*array));
  if (type->id() == Id::BINARY && arrow::is_list(id)) {
    const bool for_column = wanted != packed_list_type();
    return id == Id::LIST ? packed_floats(static_cast<const arrow::ListArray&>(*array), for_column)
                          : packed_floats(static_cast<const arrow::LargeListArray&>(*array), for_column);
  }
  if (arrow::is_nested(id)) return written_texts(*array, TRY(json_writer(array)));
  if (arrow::is_decimal(id)) {
    if (type->id() == Id::DOUBLE) return decimals_as_floats(*array);
    if (type->id() == Id::STRING) {
      return written_texts(*array, [&](std::string& out, int64_t row) -> Status {
        out += number_text(formatted(*array, row));
        return {};
      });
    }
    const int scale = static_cast<const arrow::DecimalType&>(*array->type()).scale();
    return cast(TRY(cast(array, arrow::decimal128(38, scale))), type);
  }
  return cast(array, type);
}

}  // namespace corvane
