// The two files that describe a database directory. Both keep their full length, with zeros behind what is used.
//
// `.corv_tables`, 139,296 bytes
//
//    0  "CRVTBL02"   8  u32 version = 2   12  u32 capacity = 1024   16  u64 generation
//   24  u32 names in use   28  u32 the highest slot that may be in use
//   32  slots of 136 bytes:   u32 length, 0 when free   128 bytes of name   u32 CRC-32 of these 132
//
// `.corv_schemas`, 262,168 bytes
//
//    0  "CRVSCM01"   8  u32 version = 1   12  u32 records   16  u32 the end of the last record   20  u32 generation
//   24  records:   u32 name length   u32 schema length   name   schema (see schema_bytes.h)   u32 CRC-32 of all that
#pragma once

#include "base/file.h"

namespace corvane {

inline constexpr size_t kLongestTableName = 128;

struct TableCatalog {
  static constexpr std::string_view kFileName = ".corv_tables";
  static constexpr uint64_t kGenerationOffset = 16;

  static Result<TableCatalog> read(const File& file);
  // Writes the used part, and says how long the file is. `path` is for messages.
  Result<uint64_t> write(ByteWriter& out, const Path& path) const;

  // Takes the first free slot.
  void add(std::string name);

  uint32_t capacity = 1024;
  uint64_t generation = 0;         // rises with every change
  std::vector<std::string> slots;  // empty where free
};

struct TableSchemaRegistry {
  static constexpr std::string_view kFileName = ".corv_schemas";
  static constexpr uint64_t kGenerationOffset = 20;

  static Result<TableSchemaRegistry> read(const File& file);
  Result<uint64_t> write(ByteWriter& out, const Path& path) const;

  struct Record {
    std::string name;
    std::string schema;
  };

  uint32_t generation = 0;
  std::vector<Record> records;
};

}  // namespace corvane
