// What a file holds, as its name tells it: for FROM, COPY FROM and COPY TO alike.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace corvane {

enum class FileFormat : uint8_t { Csv, Tsv, Json, JsonLines, Parquet };
inline bool is_json(FileFormat format) { return format == FileFormat::Json || format == FileFormat::JsonLines; }

// `nullopt` for a name that is none of CSV, TSV, JSON, JSONL, NDJSON and PARQUET, in any letter case.
std::optional<FileFormat> format_named(std::string_view name);

// In lower case, what follows the last full stop of `path`, but for the ".gz" or ".gzip" of compressed text.
std::string ending_of(std::string_view path);
bool is_named_as_compressed(std::string_view path);

// The format that the ending names; that of ".txt" is CSV, with a delimiter to be found out.
std::optional<FileFormat> format_of_ending(std::string_view path);

}  // namespace corvane
