// The columns of a table and what it demands of them.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "data/column_type.h"
#include "data/value.h"

namespace corvane {

// Every table has this column before its own. It is no part of the schema, and Int64 in Arrow.
inline constexpr std::string_view kIdColumn = "_id";

enum class DefaultFunctionKind : uint8_t { CurrentDate, CurrentTimestamp, UnixTimestamp };

// A constant (Int64, Float64, String, Bool, Null, Date or Timestamp), or what is computed when the row is written.
using StoredDefault = std::variant<Value, DefaultFunctionKind>;

struct ForeignKey {
  std::string table;
  std::string column;
  bool operator==(const ForeignKey&) const = default;
};

struct ColumnConstraints {
  bool not_null = false;
  bool primary_key = false;
  bool unique = false;
  bool autoincrement = false;
  std::optional<StoredDefault> default_value;
  std::optional<std::string> check;  // the condition as SQL text
  std::optional<ForeignKey> foreign_key;
  bool operator==(const ColumnConstraints&) const = default;
};

struct SchemaColumn {
  std::string name;
  ColumnType type;
  ColumnConstraints constraints;
  bool operator==(const SchemaColumn&) const = default;
};

// The column `target` is a quantised companion: it always holds the vectors of `source`.
struct VectorDerivation {
  std::string source;
  std::string target;
  uint16_t codec_version;
  bool operator==(const VectorDerivation&) const = default;
};

struct FileSchema {
  std::vector<SchemaColumn> columns;
  std::vector<VectorDerivation> derivations;

  // Names are compared exactly.
  std::optional<size_t> column_index(std::string_view name) const {
    const auto found = std::ranges::find(columns, name, &SchemaColumn::name);
    return found == columns.end() ? std::nullopt : std::optional<size_t>(found - columns.begin());
  }

  bool has_foreign_keys() const {
    const auto has_key = [](const SchemaColumn& column) { return column.constraints.foreign_key.has_value(); };
    return std::ranges::any_of(columns, has_key);
  }

  bool operator==(const FileSchema&) const = default;
};

using FileSchemaPtr = std::shared_ptr<const FileSchema>;

}  // namespace corvane
