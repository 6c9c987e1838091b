// The file that an export writes.
#pragma once

#include "base/file.h"
#include "storage/table/table_backend.h"

namespace corvane {

// A file appears, or takes the place of the old one, only when it is finished. A pipe, a device or an open file of this
// process, as `/dev/stdout` may be, is written directly.
class OutputFile {
 public:
  static Result<OutputFile> create(const std::string& path, DurabilityLevel durability);

  bool is_direct() const { return std::holds_alternative<File>(file_); }

  Status write(Bytes bytes);
  Status finish();

 private:
  OutputFile(std::variant<AtomicFile, File> file, Sync sync) : file_(std::move(file)), sync_(sync) {}

  std::variant<AtomicFile, File> file_;
  Sync sync_;
  uint64_t size_ = 0;
};

}  // namespace corvane
