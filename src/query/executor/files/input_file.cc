#include "query/executor/files/input_file.h"

#include <arrow/io/file.h>
#include <arrow/util/compression.h>
#include <fcntl.h>
#include <unistd.h>

namespace corvane {
namespace {

constexpr size_t kDecompressedAtOnce = 256 << 10;

Result<InputFile> open_regular(const std::string& path) {
  // A pipe can be read only once, and opening one waits for its writer.
  std::error_code ignored;
  if (const auto status = std::filesystem::status(path, ignored); exists(status) && !is_regular_file(status)) {
    return invalid_input("not a regular file");
  }
  const File file = TRY(File::open(path, OpenMode::Input));
  const uint64_t size = TRY(file.stamp()).size;
  const int descriptor = fcntl(file.descriptor(), F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
  if (descriptor < 0) return file_error(errno, path);
  const std::shared_ptr<arrow::io::RandomAccessFile> bytes = TRY(arrow::io::ReadableFile::Open(descriptor));
  return InputFile{path, bytes, size};
}

Result<std::shared_ptr<arrow::util::Decompressor>> gzip_decompressor() {
  // The codec must outlive its decompressors. One that could not be made for want of memory is not to be kept.
  std::shared_ptr<arrow::util::Codec> codec = TRY(arrow::util::Codec::Create(arrow::Compression::GZIP));
  std::shared_ptr<arrow::util::Decompressor> decompressor = TRY(codec->MakeDecompressor());
  const auto both = std::make_shared<std::pair<decltype(codec), decltype(decompressor)>>(codec, decompressor);
  return std::shared_ptr<arrow::util::Decompressor>(both, both->second.get());
}

template <class T>
Result<T> reading(const InputFile& file, arrow::Result<T> result) {
  Result<T> converted = prefixed(to_result(std::move(result)), "read error: ");
  return converted ? converted : file.named(converted.error());
}

}  // namespace

// Members of a gzip file one after the other, and zeros behind them, with which some programs fill the last block.
class GzipText {
 public:
  GzipText(const InputFile& file, std::shared_ptr<arrow::util::Decompressor> decompressor)
      : file_(file), decompressor_(std::move(decompressor)) {}

  // Returns how many bytes it has written to `out`: none only at the end.
  Result<size_t> read(std::span<char> out) {
    while (TRY(fill())) {
      if (decompressor_->IsFinished()) {
        while (!ready_.empty() && ready_[0] == 0) ready_ = ready_.subspan(1);
        if (ready_.empty()) continue;
        TRY(decompressor_->Reset());
      }
      const auto done = TRY(reading(file_, decompressor_->Decompress(ready_.size(), ready_.data(), out.size(),
                                                                     reinterpret_cast<uint8_t*>(out.data()))));
      ready_ = ready_.subspan(done.bytes_read);
      if (done.bytes_written > 0) return done.bytes_written;
    }
    if (decompressor_->IsFinished()) return 0;
    return file_.named({ErrorKind::UnexpectedEof, "read error: the compressed text is cut off"});
  }

 private:
  // Whether there are bytes to decompress.
  Result<bool> fill() {
    if (!ready_.empty()) return true;
    input_.resize(kDecompressedAtOnce);
    const size_t size = TRY(reading(file_, file_.bytes->ReadAt(position_, input_.size(), input_.data())));
    position_ += size;
    ready_ = std::span(input_).first(size);
    return size > 0;
  }

  InputFile file_;
  std::shared_ptr<arrow::util::Decompressor> decompressor_;
  RawVector<uint8_t> input_;
  std::span<const uint8_t> ready_;
  uint64_t position_ = 0;
};

Result<InputFile> InputFile::open(const std::string& path, std::string_view kind) {
  Result<InputFile> file = open_regular(path);
  return file ? file : not_found("Cannot open ", kind, " file '", path, "': ", system_text(file.error()));
}

Failure InputFile::named(Error error) const { return fail(error.kind, error.message, " (in '", path, "')"); }

Result<TextInput> TextInput::open(const InputFile& file) {
  TextInput input(file);
  char beginning[4] = {};
  TRY(reading(file, file.bytes->ReadAt(0, sizeof beginning, beginning)));
  const std::string_view magic(beginning, sizeof beginning);
  if (magic.starts_with("\xFF\xFE") || magic.starts_with("\xFE\xFF")) {
    return file.named({ErrorKind::InvalidData, "The text is UTF-16, and only UTF-8 can be read"});
  }
  if (magic == "\x28\xB5\x2F\xFD") {
    return file.named({ErrorKind::InvalidData, "The text is compressed by zstd, and only gzip can be read"});
  }
  if (magic.starts_with("\x1F\x8B")) {
    input.decompressed_ = std::make_shared<GzipText>(file, TRY(gzip_decompressor()));
    input.size_ = UINT64_MAX;
  }
  return input;
}

Result<uint64_t> TextInput::hold(uint64_t begin, uint64_t end) {
  if (!decompressed_) return std::min(end, size_);
  // One byte more tells whether the text ends at `end`.
  while (size_ == UINT64_MAX && held_from_ + held_.size() <= end) {
    const size_t given_up = std::min<uint64_t>(begin - held_from_, held_.size());
    held_.erase(held_.begin(), held_.begin() + given_up);
    held_from_ += given_up;

    const size_t before = held_.size();
    held_.resize(before + kDecompressedAtOnce);
    const size_t count = TRY(decompressed_->read(std::span(held_).subspan(before)));
    held_.resize(before + count);
    if (count == 0) size_ = held_from_ + before;
  }
  return std::min(end, size_);
}

Result<FileText> TextInput::read(uint64_t begin, uint64_t end) const {
  end = std::min(end, size_);
  size_t size = end - std::min(begin, end);
  FileText text{RawVector<char>(size + 1 + kTextPadding), end == size_};
  if (decompressed_) {
    if (size > 0) std::memcpy(text.padded.data(), held_.data() + (begin - held_from_), size);
  } else if (std::cmp_less(TRY(reading(file_, file_.bytes->ReadAt(begin, size, text.padded.data()))), size)) {
    return file_.named({ErrorKind::UnexpectedEof, "read error: the file has been shortened"});
  }
  if (text.ends_file && size > 0 && text.padded[size - 1] != '\n') text.padded[size++] = '\n';
  text.padded.resize(size + kTextPadding);
  std::fill_n(text.padded.data() + size, kTextPadding, '\0');
  return text;
}

Result<FileText> TextInput::fetch(uint64_t begin, uint64_t end) { return read(begin, TRY(hold(begin, end))); }

}  // namespace corvane
