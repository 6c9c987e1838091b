#include "query/executor/dml/copy_to.h"

#include "base/parallel.h"
#include "query/executor/bind/query.h"
#include "query/executor/context/statement_state.h"
#include "query/executor/files/file_options.h"
#include "query/executor/files/input_file.h"
#include "query/executor/files/line_writer.h"
#include "query/executor/files/parquet_writer.h"

namespace corvane {
namespace {

// The morsels of a wave become text on all cores, while one of them writes the wave before.
Result<uint64_t> write_text_file(BatchSource& rows, const QueryContext& context, const LineWriter& writer,
                                 bool with_header, OutputFile& file) {
  std::vector<ByteWriter> ready(1), texts;
  if (with_header) writer.write_header(ready[0]);
  const auto write_ready = [&] -> Status {
    for (ByteWriter& text : ready) {
      if (text.size() > 0) TRY(file.write(text.view()));
      text.truncate(0);
    }
    return {};
  };

  std::atomic<uint64_t> count = 0;
  TRY(for_each_wave(rows, context, thread_count(), thread_count(), [&](size_t first, size_t morsels) -> Result<Flow> {
    texts.resize(std::max(texts.size(), morsels));
    TRY(parallel_for(1 + morsels, [&](size_t task) {
      if (task == 0) return write_ready();
      return rows.read(first + task - 1, [&](const BatchPtr& batch) {
        count += batch->num_rows();
        return writer.write_rows(*batch, texts[task - 1]);
      });
    }));
    std::swap(ready, texts);
    return Flow::Continue;
  }));
  TRY(write_ready());
  return count.load();
}

Result<OutputFile> create_output(const std::string& path, Execution& execution) {
  if (is_named_as_compressed(path)) return unsupported("COPY TO does not compress text: ", path);
  OutputFile file = TRY(OutputFile::create(path, execution.state->durability));
  if (file.is_direct()) execution.statement.may_run_again = false;
  return file;
}

Result<QueryOutput> export_text(BatchSource& rows, const FileSpec& spec, Execution& execution) {
  const LineWriter writer = spec.format == FileFormat::Json
                                ? LineWriter::json_lines(*rows.schema())
                                : LineWriter::delimited(*rows.schema(), TRY(delimiter_of(spec)));
  OutputFile file = TRY(create_output(spec.path, execution));
  const uint64_t count = TRY(write_text_file(rows, execution.context, writer, has_header(spec.options), file));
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
