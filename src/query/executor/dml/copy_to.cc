#include "query/executor/dml/copy_to.h"

#include <condition_variable>
#include <mutex>

#include "base/caught.h"
#include "base/parallel.h"
#include "data/text_size.h"
#include "query/executor/bind/query.h"
#include "query/executor/context/statement_state.h"
#include "query/executor/files/file_options.h"
#include "query/executor/files/input_file.h"
#include "query/executor/files/line_writer.h"
#include "query/executor/files/parquet_writer.h"

namespace corvane {
namespace {

// The texts of morsels that are read side by side, on their way to a file in the order of these. Whoever ends the text
// that is due writes it and those that wait behind it.
class OrderedTexts {
 public:
  OrderedTexts(OutputFile& file, size_t count) : file_(file), ended_(count) {}

  // Writes what there is of a text, once all before it are written.
  Status write_early(size_t index, ByteWriter& text) {
    std::unique_lock lock(mutex_);
    progress_.wait(lock, [&] { return has_failed_ || due_ == index; });
    if (has_failed_) return {};
    lock.unlock();
    TRY(file_.write(text.view()));
    text.truncate(0);
    return {};
  }

  Status end(size_t index, ByteWriter text) {
    std::unique_lock lock(mutex_);
    ended_[index] = std::move(text);
    for (; !has_failed_ && index == due_ && index < ended_.size() && ended_[index]; ++index) {
      lock.unlock();
      if (ended_[index]->size() > 0) TRY(file_.write(ended_[index]->view()));
      ended_[index].reset();
      lock.lock();
      ++due_;
      progress_.notify_all();
    }
    return {};
  }

  void fail() {
    const std::lock_guard lock(mutex_);
    has_failed_ = true;
    progress_.notify_all();
  }

 private:
  OutputFile& file_;
  std::mutex mutex_;
  std::condition_variable progress_;
  std::vector<std::optional<ByteWriter>> ended_;
  size_t due_ = 0;
  bool has_failed_ = false;
};

Result<uint64_t> write_text_file(BatchSource& rows, const QueryContext& context, const LineWriter& writer,
                                 bool with_header, OutputFile& file) {
  constexpr uint64_t kMostHeld = crossover(16 << 20);
  const auto begin = [&]() -> Status {
    if (!std::exchange(with_header, false)) return {};
    ByteWriter header;
    writer.write_header(header);
    return file.write(header.view());
  };
  std::atomic<uint64_t> count = 0;
  const size_t wave = 4 * thread_count();
  TRY(for_each_wave(rows, context, wave, wave, [&](size_t first, size_t morsels) -> Result<Flow> {
    TRY(begin());
    OrderedTexts texts(file, morsels);
    TRY(parallel_for(morsels, [&](size_t index) {
      ByteWriter text;
      const auto write_rows = [&](const BatchPtr& part) -> Status {
        TRY(writer.write_rows(*part, text));
        return text.size() > kMostHeld ? texts.write_early(index, text) : Status();
      };
      Status outcome = caught([&] {
        return rows.read(first + index, [&](const BatchPtr& batch) {
          count += batch->num_rows();
          return cut_by_text(batch, kMostHeld, write_rows);
        });
      });
      if (outcome) outcome = caught([&] { return texts.end(index, std::move(text)); });
      if (!outcome) texts.fail();
      return outcome;
    }));
    return Flow::Continue;
  }));
  TRY(begin());
  return count.load();
}

Result<OutputFile> create_output(const std::string& path, Execution& execution) {
  if (is_named_as_compressed(path)) return unsupported("COPY TO does not compress text: ", path);
  OutputFile file = TRY(OutputFile::create(path, execution.state->durability));
  if (file.is_direct()) execution.statement.may_run_again = false;
  return file;
}

Result<QueryOutput> export_text(BatchSource& rows, const FileSpec& spec, Execution& execution) {
  const bool with_header = TRY(has_header(spec.options));
  const LineWriter writer = is_json(spec.format) ? LineWriter::json_lines(*rows.schema())
                                                 : LineWriter::delimited(*rows.schema(), TRY(delimiter_of(spec)));
  OutputFile file = TRY(create_output(spec.path, execution));
  const uint64_t count = TRY(write_text_file(rows, execution.context, writer, with_header, file));
  TRY(file.finish());
  return QueryOutput::affected(count);
}

Result<QueryOutput> export_parquet(BatchSource& rows, const std::string& path, Execution& execution) {
  Result<OutputFile> file = create_output(path, execution);
  if (!file) return fail(ErrorKind::Other, "Cannot create parquet file '", path, "': ", system_text(file.error()));
  const uint64_t count = TRY(write_parquet_file(rows, execution.context, *file));
  TRY(prefixed(file->finish(), "Parquet close error: "));
  return QueryOutput::affected(count);
}

}  // namespace

Result<QueryOutput> run(const statement::CopyExport& copy, Execution& execution) {
  const SourcePtr rows = TRY(open_named(copy.table, execution));
  const std::optional<FileFormat> format = format_named(copy.format);
  if (!format) return unsupported("Unsupported COPY TO format: ", ascii_upper(copy.format));
  const FileSpec spec{copy.file_path, *format, copy.options};
  TRY(check_options(spec, FileUse::Write));
  return format == FileFormat::Parquet ? export_parquet(*rows, spec.path, execution)
                                       : export_text(*rows, spec, execution);
}

Result<QueryOutput> run(const statement::CopyToParquet& copy, Execution& execution) {
  return export_parquet(*TRY(open_named(copy.table, execution)), copy.file_path, execution);
}

}  // namespace corvane
