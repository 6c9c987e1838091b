// Reads a JSON text value by value, as the kinds of thing that the JSON form of a tree consists of.
//
// As in the SQL parser, the first error is kept and moves the cursor to the end, where all loops stop by themselves.
#pragma once

#include <span>

#include "base/functional.h"
#include "base/memory.h"
#include "base/result.h"

namespace corvane {

// What `TreeJsonCursor::read_record` has to know of a struct.
struct RecordLayout {
  std::string_view choice;  // the variant that it is a kind of, or empty
  std::string_view name;
  std::span<const std::string_view> fields;
  uint32_t optional_fields;  // a bit for each that an object may leave out
  size_t places;             // how many of the fields an array has
};

class TreeJsonCursor {
 public:
  explicit TreeJsonCursor(std::string_view text);
  TreeJsonCursor(const TreeJsonCursor&) = delete;

  const std::optional<Failure>& failure() const { return failure_; }
  // Keeps `message`, with the line and column of the value that was read last, unless there is an error already.
  [[gnu::cold]] void fail(std::string_view message);

  bool accept_null() { return accept(Kind::Null); }
  bool read_bool();
  std::string_view read_string();
  // `expected` names the type in errors.
  int64_t read_signed(int64_t largest, std::string_view expected);
  uint64_t read_unsigned(uint64_t largest, std::string_view expected);
  double read_float(std::string_view expected);
  // Any value, as compact text.
  std::string read_document();

  void read_list(FunctionRef<void()> read_element);
  void read_pair(FunctionRef<void(size_t place)> read_place);
  void read_map(FunctionRef<void(std::string_view key)> read_value);
  // An object with members in any order, unknown ones among them, or an array in the order of the fields.
  void read_record(const RecordLayout& layout, FunctionRef<void(size_t field)> read_field);

  // `"Name"` or `{"Name": content}`. `read_content` goes on with one of the two functions below.
  void read_variant(std::span<const std::string_view> names, FunctionRef<void(size_t index)> read_content);
  void read_unit_content();
  // Whether there is content to read. `shape` is "newtype variant" or "struct variant".
  bool expect_content(std::string_view shape);
  bool has_content() const { return has_content_; }

 private:
  enum class Kind : uint8_t { Null, False, True, Number, String, Key, Object, ObjectEnd, Array, ArrayEnd, End };
  struct Event {
    Kind kind;
    uint32_t size;  // of a number, a string or a key
    size_t offset;
  };
  struct Recorder;

  bool accept(Kind kind) { return next_->kind == kind && (++next_, true); }
  // Whether the object or array has more to read; steps over its end if not.
  bool has_more(Kind end) { return !accept(end) && next_->kind != Kind::End; }
  std::string_view text_of(const Event& event) const { return {buffer_.data() + event.offset, event.size}; }
  std::optional<std::string_view> accept_integer(std::string_view expected);
  void read_places(size_t count, const RecordLayout* record, FunctionRef<void(size_t)> read_place);
  void read_members(const RecordLayout& layout, FunctionRef<void(size_t)> read_field);

  [[gnu::cold]] void fail_at(size_t offset, std::string_view message);
  [[gnu::cold]] void fail_field(std::string_view problem, std::string_view field);
  [[gnu::cold]] void fail_length(size_t length, const RecordLayout* record);
  [[gnu::cold]] void fail_record(const RecordLayout& layout);
  [[gnu::cold]] void fail_type(std::string_view expected);
  [[gnu::cold]] void fail_variant(std::string_view name, std::span<const std::string_view> names);

  std::string_view text_;
  std::string buffer_;  // the text with its strings decoded in place
  Vector<Event> events_;
  const Event* next_;
  bool has_content_ = false;
  std::string_view field_;  // the innermost one that is being read
  std::optional<Failure> failure_;
};

}  // namespace corvane
