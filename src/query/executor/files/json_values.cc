#include "query/executor/files/json_values.h"

#include <deque>
#include <numeric>

#include "base/json.h"

namespace corvane {
namespace {

using Form = Field::Form;

// The reader recurses, and this bounds it.
constexpr int kDeepestNesting = 128;
constexpr unsigned kFlags = json::kParseInsituFlag | json::kParseStopWhenDoneFlag | json::kParseNumbersAsStringsFlag;

constexpr char kTrue[4 + kFieldPadding] = "true", kFalse[5 + kFieldPadding] = "false";

std::string_view without_full_stop(std::string_view sentence) {
  return sentence.substr(0, sentence.size() - sentence.ends_with('.'));
}

}  // namespace

// Level 1 is that of the members. What lies deeper is written out again.
class JsonSplitter::Handler : public json::BaseReaderHandler<json::UTF8<>, Handler> {
 public:
  Outcome split(char* text) {
    members.clear();
    level_ = 0;
    key_ = {};
    json::InsituStringStream stream(text);
    const json::ParseResult result = reader_.Parse<kFlags>(stream, *this);
    char* end = text + stream.Tell();
    if (result) return {end};
    return {std::max(end, text + result.Offset()),
            level_ > kDeepestNesting ? "Nested too deeply" : without_full_stop(json::GetParseError_En(result.Code()))};
  }

  bool Null() { return level_ > 1 ? nest("null") : add(kNullField); }
  bool Bool(bool value) { return literal(value ? Field{kTrue, 4, Form::Boolean} : Field{kFalse, 5, Form::Boolean}); }
  bool RawNumber(const char* text, json::SizeType size, bool) { return literal({text, size, Form::Number}); }
  bool String(const char* text, json::SizeType size, bool) {
    return level_ > 1 ? nest_string({text, size}, ',') : add({text, size, Form::String});
  }
  bool Key(const char* text, json::SizeType size, bool) {
    if (level_ > 1) return nest_string({text, size}, ':');
    key_ = {text, size};
    return true;
  }
  bool StartObject() { return open('{'); }
  bool StartArray() { return open('['); }
  bool EndObject(json::SizeType) { return close('}'); }
  bool EndArray(json::SizeType) { return close(']'); }

  std::vector<JsonMember> members;

 private:
  bool add(Field field) {
    if (level_ == 1) members.push_back({key_, field});
    return true;
  }
  bool literal(Field field) { return level_ > 1 ? nest(field.text()) : add(field); }

  // Every nested value gets a comma behind it, and `close` takes the last one back.
  bool nest(std::string_view text) {
    (nested_.back() += text) += ',';
    return true;
  }
  bool nest_string(std::string_view text, char behind) {
    append_json_string(nested_.back(), text);
    nested_.back() += behind;
    return true;
  }

  bool open(char bracket) {
    if (++level_ == 2) nested_.emplace_back();
    if (level_ >= 2) nested_.back() += bracket;
    return level_ <= kDeepestNesting;
  }

  bool close(char bracket) {
    if (--level_ == 0) return true;
    std::string& text = nested_.back();
    if (text.back() == ',') text.pop_back();
    if (level_ > 1) return nest({&bracket, 1});
    const size_t size = (text += bracket).size();
    text.append(kFieldPadding, '\0');
    return size <= UINT32_MAX && add({text.data(), static_cast<uint32_t>(size), Form::Nested});
  }

  json::Reader reader_;
  int level_ = 0;
  std::string_view key_;
  std::deque<std::string> nested_;
};

JsonSplitter::JsonSplitter() : handler_(std::make_unique<Handler>()) {}
JsonSplitter::JsonSplitter(JsonSplitter&&) noexcept = default;
JsonSplitter::~JsonSplitter() = default;

JsonSplitter::Outcome JsonSplitter::split(char* text) { return handler_->split(text); }
std::span<const JsonMember> JsonSplitter::members() const { return handler_->members; }

std::string_view json_kind_name(char first) {
  return first == '{'                   ? "object"
         : first == '['                 ? "array"
         : first == '"'                 ? "string"
         : first == 'n'                 ? "null"
         : first == 't' || first == 'f' ? "boolean"
                                        : "number";
}

void survey(std::span<const JsonMember> members, ColumnSurvey& found) {
  size_t next = 0;
  for (const auto& [key, value] : members) next = found.add(key, next, value) + 1;
}

JsonRows::JsonRows(std::span<const std::string_view> keys, std::span<const FieldColumn> known,
                   const std::set<std::string>& new_keys)
    : position_of_others_(new_keys.empty() ? kNew : kUnwanted), columns_(keys.size()) {
  for (size_t index = 0; index < keys.size(); ++index) positions_.emplace(keys[index], index);
  for (const FieldColumn& column : known) positions_.emplace(column.name, kUnwanted);
  for (const std::string& key : new_keys) positions_.emplace(key, kNew);
}

void JsonRows::add(std::span<const JsonMember> members) {
  const uint32_t row = rows_++;
  for (size_t index = 0; index < members.size(); ++index) {
    const std::string_view key = members[index].key;
    if (index == last_keys_.size() || last_keys_[index].first != key) [[unlikely]] {
      const auto found = positions_.find(key);
      const size_t position = found == positions_.end() ? position_of_others_ : found->second;
      last_keys_.resize(std::max(last_keys_.size(), index + 1));
      last_keys_[index] = {key, position == kNew ? kUnwanted : position};
      has_new_key_ = has_new_key_ || position == kNew;
    }
    if (last_keys_[index].second == kUnwanted) continue;
    auto& [fields, rows] = columns_[last_keys_[index].second];
    const bool is_repeated = rows.empty() ? fields.size() > row : rows.back() == row;
    if (!is_repeated) {
      if (rows.empty() && fields.size() < row) {
        rows.resize(fields.size());
        std::iota(rows.begin(), rows.end(), 0);
      }
      if (fields.size() < row) rows.push_back(row);
      fields.emplace_back();
    }
    fields.back() = members[index].value;
  }
}

std::span<const Field> JsonRows::column(size_t index) {
  const auto& [fields, rows] = columns_[index];
  if (fields.size() == rows_) return fields;
  filled_.assign(rows_, kNullField);
  for (size_t place = 0; place < fields.size(); ++place) filled_[rows.empty() ? place : rows[place]] = fields[place];
  return filled_;
}

}  // namespace corvane
