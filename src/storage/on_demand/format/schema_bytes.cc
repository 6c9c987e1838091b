#include "storage/on_demand/format/schema_bytes.h"

#include <unordered_set>

namespace corvane {
namespace {

constexpr std::string_view kDefaultsTag = "\xDF", kChecksTag = "\xCE", kForeignKeysTag = "\xFC",
                           kDerivationsTag = "\xA7";

enum ColumnFlag : uint8_t { kNotNull = 1, kPrimaryKey = 2, kUnique = 4, kHasDefault = 8, kAutoincrement = 16 };

// clang-format off
enum class DefaultKind : uint8_t {
  None, Integer, Float, Text, Boolean, Null, CurrentDate, CurrentTimestamp, UnixTimestamp, Date, Timestamp,
};
// clang-format on

Result<std::string> checked_name(std::string_view name) {
  if (!is_valid_utf8(name)) return invalid_data("invalid utf-8 sequence in a column name");
  return std::string(name);
}

// In the sections of constraints, text that is not UTF-8 counts as empty.
Result<std::string> read_constraint_text(ByteReader& reader) {
  const std::string_view text = TRY(reader.text<uint16_t>(""));
  return std::string(is_valid_utf8(text) ? text : "");
}

Result<std::optional<StoredDefault>> read_default_value(ByteReader& reader) {
  switch (static_cast<DefaultKind>(TRY(reader.read<uint8_t>("")))) {
    case DefaultKind::Integer:
      return Value::int64(TRY(reader.read<int64_t>("")));
    case DefaultKind::Float:
      return Value::float64(TRY(reader.read<double>("")));
    case DefaultKind::Text:
      return Value::string(TRY(read_constraint_text(reader)));
    case DefaultKind::Boolean:
      return Value::boolean(TRY(reader.read<uint8_t>("")) != 0);
    case DefaultKind::Null:
      return Value();
    case DefaultKind::CurrentDate:
      return DefaultFunctionKind::CurrentDate;
    case DefaultKind::CurrentTimestamp:
      return DefaultFunctionKind::CurrentTimestamp;
    case DefaultKind::UnixTimestamp:
      return DefaultFunctionKind::UnixTimestamp;
    case DefaultKind::Date:
      return Value::date(TRY(reader.read<int32_t>("")));
    case DefaultKind::Timestamp:
      return Value::timestamp(TRY(reader.read<int64_t>("")));
    default:
      return std::nullopt;
  }
}

Status read_default(ByteReader& reader, ColumnConstraints& constraints) {
  constraints.default_value = TRY(read_default_value(reader));
  return {};
}

Status read_check(ByteReader& reader, ColumnConstraints& constraints) {
  if (std::string text = TRY(read_constraint_text(reader)); !text.empty()) constraints.check = std::move(text);
  return {};
}

Status read_foreign_key(ByteReader& reader, ColumnConstraints& constraints) {
  if (reader.accept({"\0\0", 2})) return {};
  ForeignKey key;
  key.table = TRY(read_constraint_text(reader));
  key.column = TRY(read_constraint_text(reader));
  constraints.foreign_key = std::move(key);
  return {};
}

Status write_default_value(const Value& value, ByteWriter& out) {
  const auto write = [&]<class... Payload>(DefaultKind kind, Payload... payload) {
    out.write<uint8_t>(std::to_underlying(kind));
    (out.write<Payload>(payload), ...);
    return Status();
  };
  if (value.is_null()) return write(DefaultKind::Null);
  if (value.is_signed()) return write(DefaultKind::Integer, value.as_int64());
  if (value.is_float()) return write(DefaultKind::Float, value.as_float64());
  if (value.kind() == ValueKind::Bool) return write(DefaultKind::Boolean, uint8_t{value.as_bool()});
  if (value.kind() == ValueKind::Date) return write(DefaultKind::Date, static_cast<int32_t>(value.as_int64()));
  if (value.kind() == ValueKind::Timestamp) return write(DefaultKind::Timestamp, value.as_int64());
  if (value.kind() != ValueKind::String) {
    return invalid_input("a default of type ", value.kind_name(), " cannot be stored");
  }
  TRY(write(DefaultKind::Text));
  return out.text<uint16_t>(value.as_bytes(), "a default");
}

Status write_default(const ColumnConstraints& constraints, ByteWriter& out) {
  uint8_t kind = std::to_underlying(DefaultKind::None);
  if (const std::optional<StoredDefault>& stored = constraints.default_value) {
    if (const Value* value = std::get_if<Value>(&*stored)) return write_default_value(*value, out);
    kind = std::to_underlying(DefaultKind::CurrentDate) + std::to_underlying(std::get<DefaultFunctionKind>(*stored));
  }
  out.write<uint8_t>(kind);
  return {};
}

Status write_check(const ColumnConstraints& constraints, ByteWriter& out) {
  return out.text<uint16_t>(constraints.check.value_or(""), "a CHECK condition");
}

Status write_foreign_key(const ColumnConstraints& constraints, ByteWriter& out) {
  const ForeignKey key = constraints.foreign_key.value_or(ForeignKey());
  TRY(out.text<uint16_t>(key.table, "a table name"));
  return key.table.empty() ? Status() : out.text<uint16_t>(key.column, "a column name");
}

// A section that has an entry for every column, and is there when one of them needs it.
struct ConstraintSection {
  std::string_view tag;
  bool (*is_needed)(const ColumnConstraints&);
  Status (*read)(ByteReader&, ColumnConstraints&);
  Status (*write)(const ColumnConstraints&, ByteWriter&);
};

constexpr ConstraintSection kConstraintSections[] = {
    {kDefaultsTag, [](const ColumnConstraints& c) { return c.default_value.has_value(); }, read_default, write_default},
    {kChecksTag, [](const ColumnConstraints& c) { return c.check.has_value(); }, read_check, write_check},
    {kForeignKeysTag, [](const ColumnConstraints& c) { return c.foreign_key.has_value(); }, read_foreign_key,
     write_foreign_key},
};

// Constraints that are cut short end without an error.
void read_constraints(ByteReader& reader, std::vector<SchemaColumn>& columns) {
  if (reader.remaining() < columns.size()) return;
  for (SchemaColumn& column : columns) {
    const uint8_t flags = *reader.read<uint8_t>("");
    column.constraints = {.not_null = (flags & kNotNull) != 0,
                          .primary_key = (flags & kPrimaryKey) != 0,
                          .unique = (flags & kUnique) != 0,
                          .autoincrement = (flags & kAutoincrement) != 0};
  }
  for (const ConstraintSection& section : kConstraintSections) {
    if (!reader.accept(section.tag)) continue;
    for (SchemaColumn& column : columns) {
      if (!section.read(reader, column.constraints)) break;
    }
  }
}

Status write_constraints(const std::vector<SchemaColumn>& columns, ByteWriter& out) {
  for (const SchemaColumn& column : columns) {
    const ColumnConstraints& c = column.constraints;
    out.write<uint8_t>(c.not_null * kNotNull | c.primary_key * kPrimaryKey | c.unique * kUnique |
                       c.default_value.has_value() * kHasDefault | c.autoincrement * kAutoincrement);
  }
  for (const ConstraintSection& section : kConstraintSections) {
    if (std::ranges::none_of(columns, section.is_needed, &SchemaColumn::constraints)) continue;
    out.bytes(section.tag);
    for (const SchemaColumn& column : columns) TRY(section.write(column.constraints, out));
  }
  return {};
}

Result<std::string> read_derivation_text(ByteReader& reader) {
  const uint16_t size = TRY(reader.read<uint16_t>("Truncated vector derivation name"));
  return checked_name(as_text(TRY(reader.bytes(size, "Truncated vector derivation value"))));
}

Status read_derivations(ByteReader& reader, FileSchema& schema) {
  if (!reader.accept(kDerivationsTag)) return {};
  for (uint16_t left = TRY(reader.read<uint16_t>("Truncated vector derivation count")); left > 0; --left) {
    VectorDerivation derivation;
    derivation.source = TRY(read_derivation_text(reader));
    derivation.target = TRY(read_derivation_text(reader));
    derivation.codec_version = TRY(reader.read<uint16_t>("Truncated vector codec version"));
    // Here a missing column is damage. "Not found" would tell the readers of the file that there is none.
    const Status valid = validate_quantized_column_pair(schema, std::move(derivation));
    if (!valid) return invalid_data(valid.error().message);
  }
  return {};
}

Status write_derivations(const std::vector<VectorDerivation>& derivations, ByteWriter& out) {
  if (derivations.empty()) return {};
  if (derivations.size() > UINT16_MAX) return invalid_input("a table has at most ", UINT16_MAX, " quantized columns");
  out.bytes(kDerivationsTag);
  out.write<uint16_t>(derivations.size());
  for (const VectorDerivation& derivation : derivations) {
    TRY(out.text<uint16_t>(derivation.source, "a column name"));
    TRY(out.text<uint16_t>(derivation.target, "a column name"));
    out.write<uint16_t>(derivation.codec_version);
  }
  return {};
}

}  // namespace

Result<FileSchema> parse_schema(Bytes bytes) {
  ByteReader reader(bytes);
  FileSchema schema;
  std::unordered_set<std::string_view> names;
  for (uint32_t left = TRY(reader.read<uint32_t>("Schema too short")); left > 0; --left) {
    const uint16_t size = TRY(reader.read<uint16_t>("Truncated schema"));
    const std::string_view name = as_text(TRY(reader.bytes(size, "Truncated column")));
    const uint8_t code = TRY(reader.read<uint8_t>("Truncated column"));
    SchemaColumn column;
    column.name = TRY(checked_name(name));
    if (code >= kColumnTypeCount) return invalid_data("Invalid column type");
    column.type = static_cast<ColumnType>(code);
    // A repeated name leaves fewer columns than the header counts, and the file is refused for that.
    if (names.insert(name).second) schema.columns.push_back(std::move(column));
  }
  read_constraints(reader, schema.columns);
  TRY(read_derivations(reader, schema));
  return schema;
}

Status write_schema(const FileSchema& schema, ByteWriter& out) {
  out.write<uint32_t>(schema.columns.size());
  for (const SchemaColumn& column : schema.columns) {
    TRY(out.text<uint16_t>(column.name, "a column name"));
    out.write<uint8_t>(std::to_underlying(column.type));
  }
  TRY(write_constraints(schema.columns, out));
  return write_derivations(schema.derivations, out);
}

Status validate_quantized_column_pair(FileSchema& schema, VectorDerivation derivation) {
  const std::string &source_name = derivation.source, &target_name = derivation.target;
  if (source_name == target_name) return invalid_input("quantized vector source and target columns must differ");
  const std::optional<size_t> source = schema.column_index(source_name), target = schema.column_index(target_name);
  if (!source) return not_found("source vector column '", source_name, "' not found");
  if (!target) return not_found("quantized vector target column '", target_name, "' not found");

  const ColumnType source_type = schema.columns[*source].type, target_type = schema.columns[*target].type;
  if (!is_vector(source_type) || info(source_type).codec > VectorCodec::BFloat16) {
    return invalid_input("column '", source_name, "' is not a rescore-capable vector source");
  }
  if (!is_vector(target_type) || target_type == ColumnType::Float32Vector) {
    return invalid_input("column '", target_name, "' is not a quantized vector target");
  }
  if (std::ranges::find(schema.derivations, target_name, &VectorDerivation::target) != schema.derivations.end()) {
    return already_exists("quantized vector target '", target_name, "' is already registered");
  }
  schema.derivations.push_back(std::move(derivation));
  return {};
}

}  // namespace corvane
