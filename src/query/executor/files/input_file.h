// The bytes of an external file. They are read, never mapped: whoever shortens a mapped file ends the process.
#pragma once

#include <arrow/io/interfaces.h>

#include "base/file.h"

namespace corvane {

// Open for as long as a statement runs, and as long as it was when it was opened.
struct InputFile {
  // `kind` stands in "Cannot open CSV file '…'".
  static Result<InputFile> open(const std::string& path, std::string_view kind);

  // `error` with the name of the file behind its message.
  Failure named(Error error) const;

  std::string path;
  std::shared_ptr<arrow::io::RandomAccessFile> bytes;
  uint64_t size;
};

// So many zeros stand behind a `FileText`, so that loops may load whole words and blocks.
inline constexpr size_t kTextPadding = 128;

// A stretch of a file in memory.
struct FileText {
  std::span<char> bytes() { return {padded.data(), padded.size() - kTextPadding}; }
  std::string_view view() const { return {padded.data(), padded.size() - kTextPadding}; }

  RawVector<char> padded;
  bool ends_file;  // then it ends in a line feed, even where the file does not
};

// May stand at the beginning of a text.
inline constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";

// One pass over the text of a file, which is decompressed if it begins as gzip does.
class GzipText;

class TextInput {
 public:
  static Result<TextInput> open(const InputFile& file);

  bool is_compressed() const { return decompressed_ != nullptr; }

  // Makes the bytes from `begin` to `end` readable, gives up those before, and says up to where they exist.
  Result<uint64_t> hold(uint64_t begin, uint64_t end);
  // Reads bytes that `hold` has made readable. Any thread may call it.
  Result<FileText> read(uint64_t begin, uint64_t end) const;
  // `hold` and `read` in one call.
  Result<FileText> fetch(uint64_t begin, uint64_t end);

 private:
  explicit TextInput(InputFile file) : file_(std::move(file)), size_(file_.size) {}

  InputFile file_;
  uint64_t size_;  // of compressed text, the largest number until its end has been seen
  std::shared_ptr<GzipText> decompressed_;
  RawVector<char> held_;
  uint64_t held_from_ = 0;
};

}  // namespace corvane
