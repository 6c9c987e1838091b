// JSON, one level at a time: the members of an object or the elements of an array as fields.
#pragma once

#include "query/executor/files/fields.h"

namespace corvane {

struct JsonMember {
  std::string_view key;  // empty in an array
  Field value;           // what is nested stands as compact JSON
};

class JsonSplitter {
 public:
  JsonSplitter();
  JsonSplitter(JsonSplitter&&) noexcept;
  ~JsonSplitter();

  struct Outcome {
    char* end;               // behind the value, or about where the fault is
    std::string_view fault;  // empty for valid JSON
  };

  // Reads the value at `text`, which ends in a NUL and padding. Escapes are resolved where they lie. The fields live as
  // long as both the text and this.
  Outcome split(char* text);
  // The members of the last value; none unless it was an object or an array.
  std::span<const JsonMember> members() const;

 private:
  class Handler;
  std::unique_ptr<Handler> handler_;
};

inline char* skip_json_space(char* text) {
  while (*text == ' ' || *text == '\n' || *text == '\r' || *text == '\t') ++text;
  return text;
}

// "array", "number" and so on, by the first byte of a value.
std::string_view json_kind_name(char first);

// What the members of an object show of its file's columns.
void survey(std::span<const JsonMember> members, ColumnSurvey& found);

// Gathers the fields of some columns from a series of objects. Of two members with one key the last counts.
class JsonRows {
 public:
  // `new_keys` are those that count as new if they are not `known`; without any, all keys do.
  explicit JsonRows(std::span<const std::string_view> keys, std::span<const FieldColumn> known = {},
                    const std::set<std::string>& new_keys = {});

  size_t rows() const { return rows_; }
  // Holds until the next call.
  std::span<const Field> column(size_t index);

  void add(std::span<const JsonMember> members);
  // Whether one of the objects had a new key.
  bool has_new_key() const { return has_new_key_; }

 private:
  static constexpr size_t kUnwanted = SIZE_MAX, kNew = SIZE_MAX - 1;

  // Keys may change from object to object, so only the fields that are there take memory.
  struct Column {
    Fields fields;
    RawVector<uint32_t> rows;  // of each field; empty while all rows so far have one
  };

  std::unordered_map<std::string_view, size_t> positions_;
  size_t position_of_others_;
  // The keys of the object before, each with its column: the next one mostly has the same.
  std::vector<std::pair<std::string_view, size_t>> last_keys_;
  std::vector<Column> columns_;
  Fields filled_;
  size_t rows_ = 0;
  bool has_new_key_ = false;
};

}  // namespace corvane
