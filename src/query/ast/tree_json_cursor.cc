#include "query/ast/tree_json_cursor.h"

#include <cmath>

#include "base/json.h"
#include "base/numbers.h"

namespace corvane {
namespace {

bool is_integer_text(std::string_view number) {
  return std::ranges::all_of(number, [](char letter) { return is_digit(letter) || letter == '-'; });
}

std::string description_of(const RecordLayout& record) {
  if (record.choice.empty()) return concat("struct ", record.name);
  return concat("struct variant ", record.choice, "::", record.name);
}

}  // namespace

// RapidJSON can only push. What it pushes is kept in a flat list, from which the readers pull.
struct TreeJsonCursor::Recorder : json::BaseReaderHandler<json::UTF8<>, Recorder> {
  Recorder(Vector<Event>& events, char* buffer) : events(events), stream(buffer) {}

  bool add(Kind kind) { return events.emplace_back(kind, 0, stream.Tell()), true; }
  bool add(Kind kind, const char* text, uint32_t size) {
    return events.emplace_back(kind, size, text - stream.head_), true;
  }

  bool Null() { return add(Kind::Null); }
  bool Bool(bool truth) { return add(truth ? Kind::True : Kind::False); }
  bool RawNumber(const char* text, uint32_t size, bool) { return add(Kind::Number, text, size); }
  bool String(const char* text, uint32_t size, bool) { return add(Kind::String, text, size); }
  bool Key(const char* text, uint32_t size, bool) { return add(Kind::Key, text, size); }
  bool StartObject() { return add(Kind::Object); }
  bool EndObject(uint32_t) { return add(Kind::ObjectEnd); }
  bool StartArray() { return add(Kind::Array); }
  bool EndArray(uint32_t) { return add(Kind::ArrayEnd); }

  Vector<Event>& events;
  json::InsituStringStream stream;
};

TreeJsonCursor::TreeJsonCursor(std::string_view text) : text_(text), buffer_(text) {
  events_.reserve(text.size() / 6 + 8);
  Recorder recorder(events_, buffer_.data());
  constexpr unsigned kFlags = json::kParseIterativeFlag | json::kParseInsituFlag | json::kParseNumbersAsStringsFlag;
  const json::ParseResult parsed = json::Reader().Parse<kFlags>(recorder.stream, recorder);
  recorder.add(Kind::End);
  next_ = events_.data();
  if (!parsed) {
    std::string_view message = json::GetParseError_En(parsed.Code());
    if (message.ends_with('.')) message.remove_suffix(1);
    fail_at(parsed.Offset(), message);
  } else if (recorder.stream.Tell() < text.size()) {  // RapidJSON stops at a zero byte
    fail_at(recorder.stream.Tell(), "trailing characters");
  } else if (!is_valid_utf8(text)) {
    fail_at(0, "invalid UTF-8");
  }
}

void TreeJsonCursor::fail_at(size_t offset, std::string_view message) {
  next_ = &events_.back();
  if (failure_) return;
  const std::string_view before = text_.substr(0, offset);
  failure_ = invalid_data(message, " at line ", std::ranges::count(before, '\n') + 1, " column ",
                          before.size() - (before.rfind('\n') + 1) + 1,
                          field_.empty() ? "" : concat(" (in field `", field_, "`)"));
}

void TreeJsonCursor::fail(std::string_view message) {
  fail_at(next_ == events_.data() ? 0 : next_[-1].offset, message);
}

void TreeJsonCursor::fail_field(std::string_view problem, std::string_view field) {
  field_ = {};
  fail(concat(problem, " field `", field, "`"));
}

void TreeJsonCursor::fail_length(size_t length, const RecordLayout* record) {
  if (!record) return fail(concat("invalid length ", length, ", expected a tuple of size 2"));
  fail(concat("invalid length ", length, ", expected ", description_of(*record), " with ", record->places,
              record->places == 1 ? " element" : " elements"));
}

void TreeJsonCursor::fail_record(const RecordLayout& layout) { fail_type(description_of(layout)); }

void TreeJsonCursor::fail_type(std::string_view expected) {
  const Event& event = *next_;
  std::string found = event.kind == Kind::Null ? "null" : event.kind == Kind::Array ? "sequence" : "map";
  if (event.kind == Kind::True || event.kind == Kind::False) {
    found = event.kind == Kind::True ? "boolean `true`" : "boolean `false`";
  } else if (event.kind == Kind::Number) {
    found = concat(is_integer_text(text_of(event)) ? "integer `" : "floating point `", text_of(event), "`");
  } else if (event.kind == Kind::String) {
    append_json_string(found = "string ", text_of(event));
  }
  fail_at(event.offset, concat("invalid type: ", found, ", expected ", expected));
}

void TreeJsonCursor::fail_variant(std::string_view name, std::span<const std::string_view> names) {
  std::string list = names.size() > 2 ? "one of " : "";
  for (const std::string_view known : names) {
    list += concat(known == names[0] ? "" : names.size() > 2 ? ", " : " or ", "`", known, "`");
  }
  fail(concat("unknown variant `", name, "`, expected ", list));
}

bool TreeJsonCursor::read_bool() {
  if (accept(Kind::True)) return true;
  if (!accept(Kind::False)) fail_type("a boolean");
  return false;
}

std::string_view TreeJsonCursor::read_string() {
  if (accept(Kind::String)) return text_of(next_[-1]);
  fail_type("a string");
  return {};
}

std::optional<std::string_view> TreeJsonCursor::accept_integer(std::string_view expected) {
  if (next_->kind == Kind::Number && is_integer_text(text_of(*next_))) return text_of(*next_++);
  fail_type(expected);
  return {};
}

int64_t TreeJsonCursor::read_signed(int64_t largest, std::string_view expected) {
  const std::string_view digits = accept_integer(expected).value_or("0");
  const std::optional<int64_t> number = parse_integer(digits);
  if (number && *number <= largest && *number >= -largest - 1) return *number;
  fail(concat("invalid value: integer `", digits, "`, expected ", expected));
  return 0;
}

uint64_t TreeJsonCursor::read_unsigned(uint64_t largest, std::string_view expected) {
  const std::string_view digits = accept_integer(expected).value_or("0");
  const std::optional<uint64_t> number = parse_unsigned(digits);
  if (number && *number <= largest) return *number;
  fail(concat("invalid value: integer `", digits, "`, expected ", expected));
  return 0;
}

double TreeJsonCursor::read_float(std::string_view expected) {
  if (!accept(Kind::Number)) return fail_type(expected), 0;
  const double number = parse_float(text_of(next_[-1])).value_or(INFINITY);
  if (std::isinf(number)) fail("number out of range");
  return number;
}

std::string TreeJsonCursor::read_document() {
  constexpr std::string_view kSpellings[] = {"null", "false", "true", "", "", ":", "{", "}", "[", "]"};
  std::string out;
  for (size_t open = 0; (open > 0 || out.empty()) && next_->kind != Kind::End; ++next_) {
    const Kind kind = next_->kind;
    const bool closes = kind == Kind::ObjectEnd || kind == Kind::ArrayEnd;
    if (!closes && !out.empty() && out.back() != '{' && out.back() != '[' && out.back() != ':') out += ',';
    if (kind == Kind::Number) out += text_of(*next_);
    if (kind == Kind::String || kind == Kind::Key) append_json_string(out, text_of(*next_));
    out += kSpellings[static_cast<size_t>(kind)];
    open += (kind == Kind::Object || kind == Kind::Array) - closes;
  }
  return out;
}

void TreeJsonCursor::read_list(FunctionRef<void()> read_element) {
  if (!accept(Kind::Array)) return fail_type("a sequence");
  while (has_more(Kind::ArrayEnd)) read_element();
}

void TreeJsonCursor::read_places(size_t count, const RecordLayout* record, FunctionRef<void(size_t)> read_place) {
  const std::string_view outer = field_;
  for (size_t place = 0; place < count; ++place) {
    if (!has_more(Kind::ArrayEnd)) return fail_length(place, record);
    if (record) field_ = record->fields[place];
    read_place(place);
    field_ = outer;
  }
  if (!accept(Kind::ArrayEnd)) fail_at(next_->offset, "trailing characters");
}

void TreeJsonCursor::read_pair(FunctionRef<void(size_t)> read_place) {
  if (!accept(Kind::Array)) return fail_type("a tuple of size 2");
  read_places(2, nullptr, read_place);
}

void TreeJsonCursor::read_map(FunctionRef<void(std::string_view)> read_value) {
  if (!accept(Kind::Object)) return fail_type("a map");
  while (has_more(Kind::ObjectEnd)) read_value(text_of(*next_++));
}

void TreeJsonCursor::read_members(const RecordLayout& layout, FunctionRef<void(size_t)> read_field) {
  const std::string_view outer = field_;
  uint32_t seen = 0;
  while (has_more(Kind::ObjectEnd)) {
    const std::string_view key = text_of(*next_++);
    const size_t field = std::ranges::find(layout.fields, key) - layout.fields.begin();
    if (field == layout.fields.size()) {
      read_document();
      continue;
    }
    if (seen >> field & 1) return fail_field("duplicate", key);
    seen |= 1 << field;
    field_ = key;
    read_field(field);
    field_ = outer;
  }
  const size_t missing = std::countr_one(seen | layout.optional_fields);
  if (missing < layout.fields.size()) fail_field("missing", layout.fields[missing]);
}

void TreeJsonCursor::read_record(const RecordLayout& layout, FunctionRef<void(size_t)> read_field) {
  if (accept(Kind::Object)) return read_members(layout, read_field);
  if (accept(Kind::Array)) return read_places(layout.places, &layout, read_field);
  fail_record(layout);
}

void TreeJsonCursor::read_variant(std::span<const std::string_view> names, FunctionRef<void(size_t)> read_content) {
  const bool is_object = accept(Kind::Object);
  if (!accept(is_object ? Kind::Key : Kind::String)) return fail_at(next_->offset, "expected value");
  const std::string_view name = text_of(next_[-1]);
  const auto found = std::ranges::find(names, name);
  if (found == names.end()) return fail_variant(name, names);
  has_content_ = is_object;
  read_content(found - names.begin());
  if (is_object && !accept(Kind::ObjectEnd)) fail_at(next_->offset, "expected value");
}

void TreeJsonCursor::read_unit_content() {
  if (has_content_ && !accept_null()) fail_type("unit");
}

bool TreeJsonCursor::expect_content(std::string_view shape) {
  if (!has_content_) fail(concat("invalid type: unit variant, expected ", shape));
  return has_content_;
}

}  // namespace corvane
