#include "storage/index/key_list.h"

#include <cmath>
#include <unordered_map>

#include "base/functional.h"
#include "base/parallel.h"

namespace corvane {
namespace {

constexpr uint64_t kSignBit = uint64_t{1} << 63;
constexpr size_t kRowsWorthAThread = crossover(16'384);

uint64_t word_of(int64_t number) { return static_cast<uint64_t>(number) ^ kSignBit; }

// The two zeros are one key. So are all NaNs, behind every number.
uint64_t word_of(double number) {
  if (std::isnan(number)) return UINT64_MAX;
  const auto bits = std::bit_cast<uint64_t>(number == 0 ? 0.0 : number);
  return bits & kSignBit ? ~bits : bits | kSignBit;
}

uint64_t head_of(std::string_view text) {
  uint64_t head = 0;
  std::copy_n(text.data(), std::min(text.size(), sizeof head), reinterpret_cast<char*>(&head));
  return std::byteswap(head);
}

void append_part(std::string& key, uint64_t word) {
  const uint64_t big_endian = std::byteswap(word);
  key += '\1';
  key.append(reinterpret_cast<const char*>(&big_endian), sizeof big_endian);
}

void append_part(std::string& key, std::string_view text) {
  key += '\1';
  for (const char byte : text) {
    key += byte;
    if (byte == '\0') key += '\xFF';
  }
  key.append(2, '\0');
}

// Takes the text that `append_part` has written off the front of `rest`.
std::string take_text(std::string_view& rest) {
  std::string text;
  while (true) {
    const size_t zero = rest.find('\0');
    const bool is_end = rest[zero + 1] == '\0';
    text += rest.substr(0, zero + !is_end);
    rest.remove_prefix(zero + 2);
    if (is_end) return text;
  }
}

Value value_of(uint64_t word, const arrow::DataType& type) {
  if (type.id() == arrow::Type::BOOL) return Value::boolean(word != 0);
  if (type.id() != arrow::Type::DOUBLE) return Value::int64(static_cast<int64_t>(word ^ kSignBit));
  if (word == UINT64_MAX) return Value::float64(NAN);
  return Value::float64(std::bit_cast<double>(word & kSignBit ? word ^ kSignBit : ~word));
}

Value value_of(std::string text, const arrow::DataType& type) {
  return is_text(type) ? Value::string(std::move(text)) : Value::binary(std::move(text));
}

bool has_words(const arrow::DataType& type) {
  return !is_text(type) && type.id() != arrow::Type::BINARY && type.id() != arrow::Type::EXTENSION;
}

// One column, as words or as texts.
class KeyColumn {
 public:
  explicit KeyColumn(const arrow::Array& array) : array_(&array), has_nulls_(array.null_count() > 0) {
    switch (array.type_id()) {
      case arrow::Type::INT64:
      case arrow::Type::TIMESTAMP:
        fill<int64_t, int64_t>();
        break;
      case arrow::Type::DATE32:
        fill<int32_t, int64_t>();
        break;
      case arrow::Type::DOUBLE:
        fill<double, double>();
        break;
      case arrow::Type::BOOL:
        for (int64_t row = 0; row < array.length(); ++row) {
          words_.push_back(static_cast<const arrow::BooleanArray&>(array).Value(row));
        }
        break;
      case arrow::Type::DICTIONARY:
        codes_ = values_of<uint32_t>(array).data();
        texts_ = static_cast<const arrow::BinaryArray*>(
            static_cast<const arrow::DictionaryArray&>(array).dictionary().get());
        break;
      case arrow::Type::EXTENSION:
        vectors_ = static_cast<const arrow::FixedSizeBinaryArray*>(
            static_cast<const arrow::ExtensionArray&>(array).storage().get());
        break;
      case arrow::Type::NA:
        break;
      default:
        texts_ = static_cast<const arrow::BinaryArray*>(&array);
    }
  }

  bool is_null(int64_t row) const { return has_nulls_ && array_->IsNull(row); }
  // Null unless the texts are dictionary-encoded.
  const uint32_t* codes() const { return codes_; }
  bool has_words() const { return !texts_ && !vectors_; }
  uint64_t word(int64_t row) const { return words_[row]; }
  std::string_view text(int64_t row) const {
    return vectors_ ? vectors_->GetView(row) : texts_->GetView(codes_ ? codes_[row] : row);
  }

 private:
  template <class Stored, class Number>
  void fill() {
    words_.resize(array_->length());
    std::ranges::transform(values_of<Stored>(*array_), words_.begin(), [](Number number) { return word_of(number); });
  }

  const arrow::Array* array_;
  bool has_nulls_;
  Vector<uint64_t> words_;
  const uint32_t* codes_ = nullptr;
  const arrow::BinaryArray* texts_ = nullptr;
  const arrow::FixedSizeBinaryArray* vectors_ = nullptr;
};

// Nothing for texts and bytes.
std::optional<uint64_t> word_of(const Value& value) {
  return std::visit(Overloaded{[](bool truth) { return std::optional<uint64_t>(truth); },
                               [](int64_t number) { return std::optional(word_of(number)); },
                               [](double number) { return std::optional(word_of(number)); },
                               [](const auto&) { return std::optional<uint64_t>(); }},
                    value.payload());
}

}  // namespace

int64_t integer_of(Key key) { return static_cast<int64_t>(key.head ^ kSignBit); }

void read_parts(Key key, std::span<const TypePtr> types, std::vector<Value>& parts) {
  parts.clear();
  if (types.size() == 1) {
    const arrow::DataType& type = *types[0];
    parts.push_back(has_words(type) ? value_of(key.head, type) : value_of(std::string(key.text), type));
    return;
  }
  for (const TypePtr& type : types) {
    const bool is_null = key.text[0] == '\0';
    key.text.remove_prefix(1);
    if (is_null) {
      parts.emplace_back();
    } else if (has_words(*type)) {
      parts.push_back(value_of(std::byteswap(load<uint64_t>(key.text.data())), *type));
      key.text.remove_prefix(sizeof(uint64_t));
    } else {
      parts.push_back(value_of(take_text(key.text), *type));
    }
  }
}

OwnedKey::OwnedKey(std::span<const Value> parts, size_t column_count) {
  for (const Value& part : parts) {
    const std::optional<uint64_t> word = word_of(part);
    if (column_count > 1) {
      word ? append_part(text_, *word) : append_part(text_, part.as_bytes());
    } else if (word) {
      head_ = *word;
      return;
    } else {
      text_ = part.as_bytes();
    }
  }
  head_ = head_of(text_);
}

void KeyList::add(Key key, RowId id) {
  constexpr size_t kLongText = 256;
  if (key.text.empty()) return entries_.push_back({key.head, id, 0});
  // Sorted entries come here when lists are merged, and may share a long text.
  if (key.text.size() >= kLongText && !entries_.empty() && this->key(size() - 1) == key) {
    return entries_.push_back({key.head, id, entries_.back().text});
  }
  const auto length = static_cast<uint32_t>(key.text.size());
  const size_t start = texts_.size() + sizeof length;
  texts_.resize(start + length);
  std::memcpy(texts_.data() + start - sizeof length, &length, sizeof length);
  std::memcpy(texts_.data() + start, key.text.data(), length);
  entries_.push_back({key.head, id, start});
}

template <class IdOf>
void KeyList::add_rows(const arrow::ArrayVector& columns, IdOf id_of, Nulls nulls) {
  const int64_t rows = columns[0]->length();
  if (columns.size() == 1) {
    const KeyColumn column(*columns[0]);
    std::unordered_map<uint32_t, Entry> known;  // by code: long texts may be named by many rows
    for (int64_t row = 0; row < rows; ++row) {
      if (column.is_null(row)) continue;
      if (column.codes()) {
        const auto [entry, is_new] = known.try_emplace(column.codes()[row]);
        if (!is_new) {
          entries_.push_back({entry->second.head, id_of(row), entry->second.text});
          continue;
        }
        add(Key{head_of(column.text(row)), column.text(row)}, id_of(row));
        entry->second = entries_.back();
        continue;
      }
      if (column.has_words()) {
        entries_.push_back({column.word(row), id_of(row), 0});
      } else {
        add(Key{head_of(column.text(row)), column.text(row)}, id_of(row));
      }
    }
    return;
  }
  std::vector<KeyColumn> parts;
  for (const ArrayPtr& column : columns) parts.emplace_back(*column);
  std::string text;
  for (int64_t row = 0; row < rows; ++row) {
    const auto is_null = [&](const KeyColumn& part) { return part.is_null(row); };
    if (nulls == Nulls::Skip && std::ranges::any_of(parts, is_null)) continue;
    text.clear();
    for (const KeyColumn& part : parts) {
      if (is_null(part)) {
        text += '\0';
      } else {
        part.has_words() ? append_part(text, part.word(row)) : append_part(text, part.text(row));
      }
    }
    add(Key{head_of(text), text}, id_of(row));
  }
}

void KeyList::add(const arrow::ArrayVector& columns, RowId first_id, Nulls nulls) {
  const auto id_of = [&](int64_t row) { return first_id + row; };
  add_rows(columns, id_of, nulls);
}

void KeyList::add(const arrow::ArrayVector& columns, std::span<const RowId> ids, Nulls nulls) {
  const auto id_of = [&](int64_t row) { return ids[row]; };
  add_rows(columns, id_of, nulls);
}

Status KeyList::sort() {
  const auto before = [this](const Entry& a, const Entry& b) {
    if (a.head != b.head) return a.head < b.head;
    const int order = a.text == b.text ? 0 : key_of(a).text.compare(key_of(b).text);
    return order != 0 ? order < 0 : a.id < b.id;
  };
  if (std::ranges::is_sorted(entries_, before)) return {};

  const auto at = [](Vector<Entry>& entries, size_t position) { return entries.begin() + position; };
  size_t sorted = std::max(kRowsWorthAThread, size() / thread_count() + 1);
  TRY(parallel_ranges(size(), sorted, [&](size_t begin, size_t end) -> Status {
    std::sort(at(entries_, begin), at(entries_, end), before);
    return {};
  }));
  for (Vector<Entry> merged; sorted < size(); sorted *= 2) {
    merged.resize(size());
    TRY(parallel_ranges(size(), 2 * sorted, [&](size_t begin, size_t end) -> Status {
      const auto middle = at(entries_, std::min(begin + sorted, end));
      std::merge(at(entries_, begin), middle, middle, at(entries_, end), at(merged, begin), before);
      return {};
    }));
    entries_.swap(merged);
  }
  return {};
}

Status KeyList::move_to_file(const Path& table) {
  constexpr size_t kBytesAtOnce = 1 << 20;
  AtomicFile aside = TRY(AtomicFile::create(table));  // whose end takes the name away
  const auto write = [&](ByteWriter& out, uint64_t& end, size_t least) -> Status {
    if (out.size() < least) return {};
    TRY(aside.file().write_at(end, out.view()));
    end += out.size();
    out.truncate(0);
    return {};
  };
  ByteWriter entries, texts;
  uint64_t entries_end = 0, texts_end = size() * sizeof(Entry);
  uint64_t last = 0, last_in_file = 0;  // where the text of the entry before begins
  for (Entry entry : entries_) {
    if (const std::string_view text = key_of(entry).text; entry.text != 0) {
      if (last == 0 || (entry.text != last && text != key_of({0, 0, last}).text)) {
        texts.write<uint32_t>(text.size());
        last_in_file = texts_end + texts.size();
        texts.bytes(text);
      }
      last = std::exchange(entry.text, last_in_file);
    }
    entries.bytes(Bytes(reinterpret_cast<const uint8_t*>(&entry), sizeof entry));
    TRY(write(entries, entries_end, kBytesAtOnce));
    TRY(write(texts, texts_end, kBytesAtOnce));
  }
  TRY(write(entries, entries_end, 0));
  TRY(write(texts, texts_end, 0));
  file_ = TRY(aside.file().map(texts_end));
  entries_in_file_ = entries_.size();
  entries_ = Vector<Entry>();  // `{}` would keep the room
  texts_ = Vector<char>();
  return {};
}

void KeyList::put_aside_before(size_t position) const {
  const std::span<const Entry> passed = entries().subspan(position - kEntriesPutAside, kEntriesPutAside);
  put_aside({file_->data() + (position - kEntriesPutAside) * sizeof(Entry), passed.size_bytes()});
  if (passed.front().text < passed.back().text) {
    put_aside({file_->data() + passed.front().text, passed.back().text - passed.front().text});
  }
}

size_t KeyList::lower_bound(Key key) const {
  const std::span<const Entry> all = entries();
  // New keys are often greater than all that are there.
  if (all.empty() || key_of(all.back()) < key) return size();
  if (key <= key_of(all.front())) return 0;
  const auto is_less = [&](const Entry& entry) {
    return entry.head != key.head ? entry.head < key.head : key_of(entry).text < key.text;
  };
  return std::ranges::partition_point(all, is_less) - all.begin();
}

bool KeyList::is_sorted() const {
  const auto order = [&](const Entry& entry) { return std::pair(key_of(entry), entry.id); };
  return std::ranges::is_sorted(entries(), {}, order);
}

}  // namespace corvane
