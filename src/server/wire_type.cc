#include "server/wire_type.h"

namespace corvane {
namespace {

struct Description {
  WireType type;
  std::string_view name;
  int16_t size;
};

constexpr Description kDescriptions[] = {
    {WireType::Bool, "bool", 1},           {WireType::Bytea, "bytea", -1},
    {WireType::Name, "name", 64},          {WireType::Int8, "int8", 8},
    {WireType::Int2, "int2", 2},           {WireType::Int4, "int4", 4},
    {WireType::Text, "text", -1},          {WireType::Oid, "oid", 4},
    {WireType::Float4, "float4", 4},       {WireType::Float8, "float8", 8},
    {WireType::Unknown, "unknown", -2},    {WireType::Bpchar, "bpchar", -1},
    {WireType::Varchar, "varchar", -1},    {WireType::Date, "date", 4},
    {WireType::Timestamp, "timestamp", 8}, {WireType::Timestamptz, "timestamptz", 8},
    {WireType::Numeric, "numeric", -1},    {WireType::Uuid, "uuid", 16},
    {WireType::Json, "json", -1},          {WireType::Jsonb, "jsonb", -1},
};

constexpr std::pair<std::string_view, WireType> kOtherNames[] = {
    {"boolean", WireType::Bool},
    {"smallint", WireType::Int2},
    {"int", WireType::Int4},
    {"integer", WireType::Int4},
    {"bigint", WireType::Int8},
    {"real", WireType::Float4},
    {"float", WireType::Float8},
    {"double precision", WireType::Float8},
    {"decimal", WireType::Numeric},
    {"char", WireType::Bpchar},
    {"character", WireType::Bpchar},
    {"character varying", WireType::Varchar},
    {"timestamp without time zone", WireType::Timestamp},
    {"timestamp with time zone", WireType::Timestamptz},
};

constexpr std::pair<WireType, uint32_t> kLists[] = {
    {WireType::Json, 199},     {WireType::Bool, 1000}, {WireType::Bytea, 1001},     {WireType::Name, 1003},
    {WireType::Int2, 1005},    {WireType::Int4, 1007}, {WireType::Text, 1009},      {WireType::Bpchar, 1014},
    {WireType::Varchar, 1015}, {WireType::Int8, 1016}, {WireType::Float4, 1021},    {WireType::Float8, 1022},
    {WireType::Oid, 1028},     {WireType::Date, 1182}, {WireType::Timestamp, 1115}, {WireType::Timestamptz, 1185},
    {WireType::Numeric, 1231}, {WireType::Uuid, 2951}, {WireType::Jsonb, 3807},
};

const Description* find(WireType type) {
  const auto found = std::ranges::find(kDescriptions, type, &Description::type);
  return found == std::end(kDescriptions) ? nullptr : found;
}

}  // namespace

std::string name_of(WireType type) {
  const Description* known = find(type);
  return known ? std::string(known->name) : std::to_string(std::to_underlying(type));
}

int16_t size_of(WireType type) {
  const Description* known = find(type);
  return known ? known->size : -1;
}

std::optional<WireType> list_type_of(WireType item) {
  const auto known = std::ranges::find(kLists, item, &std::pair<WireType, uint32_t>::first);
  return known == std::end(kLists) ? std::nullopt : std::optional(static_cast<WireType>(known->second));
}

std::optional<WireType> item_type_of(WireType list) {
  const auto known = std::ranges::find(kLists, std::to_underlying(list), &std::pair<WireType, uint32_t>::second);
  return known == std::end(kLists) ? std::nullopt : std::optional(known->first);
}

WireType wire_type_of(const arrow::DataType& type) {
  switch (type.id()) {
    case arrow::Type::BOOL:
      return WireType::Bool;
    case arrow::Type::INT64:
      return WireType::Int8;
    case arrow::Type::DOUBLE:
      return WireType::Float8;
    case arrow::Type::TIMESTAMP:
      return WireType::Timestamp;
    case arrow::Type::DATE32:
      return WireType::Date;
    case arrow::Type::BINARY:
      return WireType::Bytea;
    default:
      return WireType::Varchar;
  }
}

std::optional<WireType> wire_type_named(std::string_view name) {
  for (const auto& [known, type] : kOtherNames) {
    if (equals_ignoring_case(known, name)) return type;
  }
  for (const Description& known : kDescriptions) {
    if (equals_ignoring_case(known.name, name)) return known.type;
  }
  return std::nullopt;
}

}  // namespace corvane
