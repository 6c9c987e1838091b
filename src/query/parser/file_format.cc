#include "query/parser/file_format.h"

#include "base/text.h"

namespace corvane {
namespace {

std::string_view without_compression(std::string_view path) {
  for (const std::string_view ending : {".gz", ".gzip"}) {
    const size_t size = path.size() - std::min(path.size(), ending.size());
    if (equals_ignoring_case(path.substr(size), ending)) return path.substr(0, size);
  }
  return path;
}

}  // namespace

std::optional<FileFormat> format_named(std::string_view name) {
  using enum FileFormat;
  constexpr std::pair<std::string_view, FileFormat> kNames[] = {
      {"csv", Csv}, {"tsv", Tsv}, {"json", Json}, {"jsonl", JsonLines}, {"ndjson", JsonLines}, {"parquet", Parquet}};
  for (const auto& [known, format] : kNames) {
    if (equals_ignoring_case(name, known)) return format;
  }
  return std::nullopt;
}

std::string ending_of(std::string_view path) {
  path = without_compression(path);
  const size_t dot = path.rfind('.');
  return dot == path.npos ? "" : ascii_lower(path.substr(dot + 1));
}

bool is_named_as_compressed(std::string_view path) { return without_compression(path).size() < path.size(); }

std::optional<FileFormat> format_of_ending(std::string_view path) {
  const std::string ending = ending_of(path);
  const std::optional<FileFormat> format = ending == "txt" ? FileFormat::Csv : format_named(ending);
  return format == FileFormat::Parquet && is_named_as_compressed(path) ? std::nullopt : format;
}

}  // namespace corvane
