#include "storage/on_demand/format/zone_map.h"

#include "data/predicates/short_text.h"

namespace corvane {
namespace {

enum ZoneFlag : uint8_t { kHasNulls = 1, kFloats = 2, kFirstWords = 4, kSecondWords = 8 };

constexpr uint64_t kTopBit = uint64_t{1} << 63;

template <class T>
struct Extremes {
  T least = std::is_integral_v<T> ? std::numeric_limits<T>::max() : std::numeric_limits<T>::infinity();
  T greatest = std::is_integral_v<T> ? std::numeric_limits<T>::min() : -std::numeric_limits<T>::infinity();

  void add(T value) {
    least = value < least ? value : least;
    greatest = value > greatest ? value : greatest;
  }
};

template <class Stored, class T>
Extremes<T> extremes_of(const arrow::Array& array) {
  Extremes<Stored> extremes;
  for_each_valid_run(array, [&](int64_t first, int64_t count) {
    Extremes<Stored> local = extremes;
    for (const Stored value : values_of<Stored>(array).subspan(first, count)) local.add(value);
    extremes = local;
  });
  return {extremes.least, extremes.greatest};
}

int64_t word_of(std::string_view text, size_t offset) {
  return leading_word(text.substr(std::min(offset, text.size()))) ^ kTopBit;
}

std::string text_of(int64_t word) {
  const uint64_t bytes = std::byteswap(word ^ kTopBit);
  return std::string(reinterpret_cast<const char*>(&bytes), sizeof bytes);
}

Extremes<int64_t> text_extremes(const arrow::Array& array, auto measure) {
  const auto& texts = static_cast<const arrow::BinaryArray&>(array);
  Extremes<int64_t> extremes;
  for_each_valid_run(array, [&](int64_t first, int64_t count) {
    Extremes<int64_t> local = extremes;
    for (int64_t row = first; row < first + count; ++row) local.add(measure(texts.GetView(row)));
    extremes = local;
  });
  return extremes;
}

// Nothing when the column has no entry with exactly these of the flags 1 to 3.
template <class T>
std::optional<Extremes<T>> find_entry(Bytes zone_map, size_t column, uint8_t kind) {
  for (size_t offset = 0; offset + kZoneMapEntrySize <= zone_map.size(); offset += kZoneMapEntrySize) {
    const uint8_t* entry = &zone_map[offset];
    if (load<uint16_t>(entry) == column && (entry[18] & ~kHasNulls) == kind) {
      return Extremes<T>{load<T>(entry + 2), load<T>(entry + 10)};
    }
  }
  return std::nullopt;
}

std::optional<std::pair<Value, Value>> text_bounds(Bytes zone_map, size_t column) {
  const auto first_words = find_entry<int64_t>(zone_map, column, kFirstWords);
  if (!first_words) return std::nullopt;
  std::string least = text_of(first_words->least), greatest = text_of(first_words->greatest);
  if (const auto second_words = find_entry<int64_t>(zone_map, column, kSecondWords);
      second_words && least == greatest) {
    least += text_of(second_words->least);
    greatest += text_of(second_words->greatest);
  }
  // The padding may stand for nothing, and any text may follow the words. No byte of UTF-8 is as great as 0xFF.
  least.erase(least.find_last_not_of('\0') + 1);
  return std::pair(Value::string(std::move(least)), Value::string(std::move(greatest) + '\xFF'));
}

}  // namespace

void write_zone_map(uint16_t column, const arrow::Array& values, ByteWriter& out) {
  const auto write = [&]<class T>(Extremes<T> extremes, uint8_t kind) {
    // Without any value, the entry is that of the placeholders.
    if (std::is_integral_v<T> && extremes.least > extremes.greatest) {
      extremes.least = extremes.greatest = kind == 0 ? 0 : INT64_MIN;
    }
    out.write<uint16_t>(column);
    out.write<T>(extremes.least);
    out.write<T>(extremes.greatest);
    out.write<uint8_t>(kind | (values.null_count() > 0 ? kHasNulls : 0));
    return extremes.least == extremes.greatest;
  };

  const arrow::Type::type id = values.type_id();
  if (id == arrow::Type::BOOL) {
    const auto& booleans = static_cast<const arrow::BooleanArray&>(values);
    write(Extremes<int64_t>{booleans.false_count() == 0, booleans.true_count() > 0}, 0);
  } else if (id == arrow::Type::INT64 || id == arrow::Type::TIMESTAMP) {
    write(extremes_of<int64_t, int64_t>(values), 0);
  } else if (id == arrow::Type::DATE32) {
    write(extremes_of<int32_t, int64_t>(values), 0);
  } else if (id == arrow::Type::DOUBLE) {
    write(extremes_of<double, double>(values), kFloats);
  } else if (is_text(*values.type())) {
    const arrow::Array& texts =
        id == arrow::Type::STRING ? values : *static_cast<const arrow::DictionaryArray&>(values).dictionary();
    write(text_extremes(texts, [](std::string_view text) { return std::ssize(text); }), 0);
    if (write(text_extremes(texts, [](std::string_view text) { return word_of(text, 0); }), kFirstWords)) {
      write(text_extremes(texts, [](std::string_view text) { return word_of(text, 8); }), kSecondWords);
    }
  }
}

std::optional<std::pair<Value, Value>> zone_extremes(Bytes zone_map, size_t column, ColumnType type) {
  const StorageClass storage = info(type).storage;
  if (storage == StorageClass::String) return text_bounds(zone_map, column);
  if (storage == StorageClass::Float64) {
    auto zone = find_entry<double>(zone_map, column, kFloats);
    if (!zone) return std::nullopt;
    if (type == ColumnType::Float32) {
      // Another writer may have measured the values before it rounded them.
      zone->least = std::min<double>(zone->least, static_cast<float>(zone->least));
      zone->greatest = std::max<double>(zone->greatest, static_cast<float>(zone->greatest));
    }
    return std::pair(Value::float64(zone->least), Value::float64(zone->greatest));
  }
  if (storage != StorageClass::Int64 && storage != StorageClass::Bool) return std::nullopt;
  const auto zone = find_entry<int64_t>(zone_map, column, 0);
  if (!zone) return std::nullopt;
  return std::pair(Value::int64(zone->least), Value::int64(zone->greatest));
}

}  // namespace corvane
