#include "data/value.h"

#include "base/functional.h"
#include "base/numbers.h"
#include "base/text.h"
#include "data/text_value.h"

namespace corvane {
namespace {

void append_list(std::string& out, const auto& items, std::string_view separator, const auto& append_item) {
  out += '[';
  for (const auto& item : items) {
    if (&item != items.data()) out += separator;
    append_item(item);
  }
  out += ']';
}

// How one of the text forms writes what is not the same in all.
struct TextForm {
  FloatStyle floats;
  std::string_view separator;
  void (*append_string)(std::string& out, std::string_view text);
  void (*append_element)(std::string& out, const Value& element);
};

void append_payload(std::string& out, const Value& value, const TextForm& form) {
  std::visit(Overloaded{
                 [&](std::monostate) { out += "null"; },
                 [&](bool truth) { out += truth ? "true" : "false"; },
                 [&](int64_t number) { append_integer(out, number); },
                 [&](uint64_t number) { append_text(out, number); },
                 [&](double number) {
                   if (value.kind() == ValueKind::Float32)
                     return append_float(out, static_cast<float>(number), form.floats);
                   append_float(out, number, form.floats);
                 },
                 [&](const std::string& bytes) {
                   if (value.kind() == ValueKind::String) return form.append_string(out, bytes);
                   if (value.kind() == ValueKind::Json) return append_text(out, bytes);
                   append_list(out, bytes, form.separator,
                               [&](char byte) { append_integer(out, static_cast<uint8_t>(byte)); });
                 },
                 [&](const std::vector<Value>& elements) {
                   append_list(out, elements, form.separator,
                               [&](const Value& element) { form.append_element(out, element); });
                 },
             },
             value.payload());
}

constexpr TextForm kDebugForm{FloatStyle::Debug, ", ", append_debug_string,
                              [](std::string& out, const Value& element) { out += element.debug_text(); }};
constexpr TextForm kTaggedForm{FloatStyle::Json, ",", append_json_string,
                               [](std::string& out, const Value& element) { element.serialize_json(out); }};
constexpr TextForm kDocumentForm{FloatStyle::Json, ",", append_json_string,
                                 [](std::string& out, const Value& element) { element.to_json(out); }};
constexpr TextForm kDisplayForm{FloatStyle::Plain, ", ", [](std::string& out, std::string_view text) { out += text; },
                                [](std::string& out, const Value& element) { out += render_sql_expr(element); }};

}  // namespace

std::string Value::debug_text() const {
  std::string out(kind_name());
  if (is_null()) return out;
  append_payload(out += '(', *this, kDebugForm);
  return out += ')';
}

void Value::serialize_json(std::string& out) const {
  if (is_null()) return append_json_string(out, kind_name());
  if (is_decimal()) return without_digits(*this).serialize_json(out);
  append_json_string(out += '{', kind_name());
  append_payload(out += ':', *this, kTaggedForm);
  out += '}';
}

void Value::to_json(std::string& out) const {
  if (is_float()) return append_float(out, as_float64(), FloatStyle::Json);  // a document knows one width only
  append_payload(out, *this, kDocumentForm);
}

std::string render_sql_expr(const Value& value) {
  switch (value.kind()) {
    case ValueKind::Binary:
      if (is_valid_utf8(value.as_bytes())) return value.as_bytes();
      return concat("<binary_data_", value.as_bytes().size(), "bytes>");
    case ValueKind::Blob:
      return concat("<blob_", value.as_bytes().size(), "bytes>");
    case ValueKind::FixedList:
      return concat("<vector_", value.as_bytes().size() / sizeof(float), "dims>");
    default:
      std::string out;
      append_payload(out, value, kDisplayForm);
      return out;
  }
}

void append_debug_string(std::string& out, std::string_view text) {
  constexpr std::string_view kEscaped("\"\\\n\r\t\0", 6);
  constexpr std::string_view kEscapes = "\"\\nrt0";
  constexpr std::string_view kHexDigits = "0123456789abcdef";
  out += '"';
  for (const char letter : text) {
    const auto code = static_cast<uint8_t>(letter);
    if (const size_t escape = kEscaped.find(letter); escape != kEscaped.npos) {
      (out += '\\') += kEscapes[escape];
    } else if (code < 0x20 || code == 0x7F) {
      out += "\\u{";
      if (code >= 16) out += kHexDigits[code / 16];
      (out += kHexDigits[code % 16]) += '}';
    } else {
      out += letter;
    }
  }
  out += '"';
}

}  // namespace corvane
