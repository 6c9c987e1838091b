// The keys of rows, in a form that sorts and compares alike for every column type.
//
// A key is a text whose byte order is the order of the values, and its first eight bytes as a number, which decides
// most comparisons. One number, date, timestamp or boolean needs the number alone. In a key of several columns each
// part is a byte 0 for NULL, or a byte 1 and the value; a text there has 0xFF behind each zero byte and ends in two.
#pragma once

#include "base/file.h"
#include "storage/row_changes.h"

namespace corvane {

struct Key {
  uint64_t head = 0;
  std::string_view text;
  auto operator<=>(const Key&) const = default;
};

// The value of a key of one integer column.
int64_t integer_of(Key key);

// Makes `parts` the values that a key of columns of these `types` stands for. Dates and timestamps come as integers.
void read_parts(Key key, std::span<const TypePtr> types, std::vector<Value>& parts);

// The key of one or more columns, or the leading part of it.
class OwnedKey {
 public:
  // `parts` are of the kinds that `value_at` gives for the first of the key's `column_count` columns.
  OwnedKey(std::span<const Value> parts, size_t column_count);

  Key key() const { return {head_, text_}; }

 private:
  uint64_t head_ = 0;
  std::string text_;
};

// Pairs of a key and a row's id or number.
class KeyList {
 public:
  enum class Nulls : uint8_t {
    Skip,        // a key that holds a NULL matches nothing
    KeepInParts  // but by its other parts it can still be found
  };

  // One entry for each row of `columns`, with the ids from `first_id` on, or with `ids`.
  void add(const arrow::ArrayVector& columns, RowId first_id, Nulls nulls);
  void add(const arrow::ArrayVector& columns, std::span<const RowId> ids, Nulls nulls);
  void add(Key key, RowId id);
  void reserve(size_t entries) { entries_.reserve(entries); }

  // By key, then by id.
  Status sort();
  bool is_sorted() const;
  // Moves a sorted list into a file without a name in the folder of `table`. The system then keeps in memory what is
  // looked at, and nothing can be added.
  Status move_to_file(const Path& table);

  size_t size() const { return entries().size(); }
  bool is_in_file() const { return file_ != nullptr; }
  uint64_t bytes_in_memory() const { return entries_.size() * sizeof(Entry) + texts_.size(); }
  Key key(size_t position) const { return key_of(entries()[position]); }
  RowId id(size_t position) const { return entries()[position].id; }
  // To be called for each position by whoever reads a list from its beginning to its end: what is behind it in a file
  // need not stay in memory.
  void pass(size_t position) const {
    if (file_ && position % kEntriesPutAside == 0 && position > 0) put_aside_before(position);
  }

  // For a sorted list.
  size_t lower_bound(Key key) const;

 private:
  struct Entry {
    uint64_t head;
    RowId id;
    uint64_t text;  // where in `texts_` or the file its text begins, behind a u32 length; 0 when it has none
  };

  std::span<const Entry> entries() const {
    return file_ ? std::span(file_->data_as<Entry>(), entries_in_file_) : std::span<const Entry>(entries_);
  }
  Key key_of(const Entry& entry) const {
    if (entry.text == 0) return {entry.head, {}};
    const char* text = (file_ ? file_->data_as<char>() : texts_.data()) + entry.text;
    return {entry.head, {text, load<uint32_t>(text - sizeof(uint32_t))}};
  }
  static constexpr size_t kEntriesPutAside = crossover(1 << 16);
  // So many entries, and their texts.
  void put_aside_before(size_t position) const;
  template <class IdOf>
  void add_rows(const arrow::ArrayVector& columns, IdOf id_of, Nulls nulls);

  Vector<Entry> entries_;
  Vector<char> texts_;
  BufferPtr file_;  // the entries, then the texts in the order of the keys
  size_t entries_in_file_ = 0;
};

}  // namespace corvane
