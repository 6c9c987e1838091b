#include "query/executor/files/parquet_group.h"

#include <parquet/column_page.h>
#include <parquet/file_reader.h>

#include "base/parallel.h"
#include "data/external_types.h"
#include "query/executor/files/parquet_pool.h"

namespace corvane {
namespace {

constexpr uint64_t kBatchBytes = 8 << 20;
constexpr int64_t kReadBufferBytes = 256 << 10;
// A larger dictionary would cost more to copy for each batch than it saves.
constexpr int64_t kLargestDictionaryBytes = 64 << 10;

// A row group and a file as the library opens them, but for the filters on their pages.
class FilteredGroup final : public parquet::RowGroupReader::Contents {
 public:
  FilteredGroup(std::shared_ptr<parquet::RowGroupReader> group, parquet::ReaderProperties properties,
                PageFilters filter_of)
      : group_(std::move(group)), properties_(std::move(properties)), filter_of_(std::move(filter_of)) {}

  std::unique_ptr<parquet::PageReader> GetColumnPageReader(int leaf) override {
    std::unique_ptr<parquet::PageReader> pages = group_->GetColumnPageReader(leaf);
    if (PageFilter filter = filter_of_(leaf)) pages->set_data_page_filter(std::move(filter));
    return pages;
  }
  const parquet::RowGroupMetaData* metadata() const override { return group_->metadata(); }
  const parquet::ReaderProperties* properties() const override { return &properties_; }

 private:
  std::shared_ptr<parquet::RowGroupReader> group_;
  parquet::ReaderProperties properties_;
  PageFilters filter_of_;
};

class FilteredFile final : public parquet::ParquetFileReader::Contents {
 public:
  FilteredFile(std::unique_ptr<Contents> file, parquet::ReaderProperties properties, PageFilters filter_of)
      : file_(std::move(file)), properties_(std::move(properties)), filter_of_(std::move(filter_of)) {}

  std::shared_ptr<parquet::RowGroupReader> GetRowGroup(int group) override {
    return std::make_shared<parquet::RowGroupReader>(
        std::make_unique<FilteredGroup>(file_->GetRowGroup(group), properties_, filter_of_));
  }
  void Close() override { file_->Close(); }
  std::shared_ptr<parquet::FileMetaData> metadata() const override { return file_->metadata(); }
  std::shared_ptr<parquet::PageIndexReader> GetPageIndexReader() override { return file_->GetPageIndexReader(); }
  parquet::BloomFilterReader& GetBloomFilterReader() override { return file_->GetBloomFilterReader(); }

 private:
  std::unique_ptr<Contents> file_;
  parquet::ReaderProperties properties_;
  PageFilters filter_of_;
};

// The bytes of a chunk's largest page, at most. Writers have noted sizes that are somewhat too small, and strangers
// any; but no coding makes more than `kMostExpansion` bytes of one.
uint64_t largest_page_of(const parquet::ColumnChunkMetaData& chunk, uint64_t file_size) {
  constexpr uint64_t kMostExpansion = 1 << 15, kUsualExpansion = 32, kReadAhead = 1 << 20;
  const uint64_t stored = std::clamp<int64_t>(chunk.total_compressed_size(), 0, file_size);
  const uint64_t noted = std::max<int64_t>(chunk.total_uncompressed_size(), 0);
  return std::min(std::max(noted, kUsualExpansion * stored), kMostExpansion * stored) + kReadAhead;
}

// Whether all pages seem to hold keys into a small dictionary.
bool has_few_values(const parquet::ColumnChunkMetaData& chunk) {
  if (!chunk.has_dictionary_page() || chunk.dictionary_page_offset() <= 0) return false;
  return chunk.data_page_offset() - kLargestDictionaryBytes <= chunk.dictionary_page_offset() &&
         chunk.total_uncompressed_size() / 2 <= chunk.num_values();
}

// The bytes of a chunk whose rows each have their own text. Newer writers note it; for others the average entry of the
// dictionary stands for all, where a large one is named by few bytes a row.
uint64_t plain_size(const ParquetFooter& footer, int group, int leaf, const parquet::ColumnChunkMetaData& chunk) {
  constexpr uint64_t kFewBytes = 16;
  const uint64_t stored = std::max<int64_t>(chunk.total_uncompressed_size(), 0), values = chunk.num_values();
  if (chunk.type() != parquet::Type::BYTE_ARRAY || !chunk.has_dictionary_page()) return stored;
  const std::shared_ptr<parquet::SizeStatistics> noted = chunk.size_statistics();
  if (noted && noted->unencoded_byte_array_data_bytes) {
    return std::max<uint64_t>(stored, std::max<int64_t>(*noted->unencoded_byte_array_data_bytes, 0));
  }
  if (stored <= kLargestDictionaryBytes || stored / kFewBytes > values) return stored;
  // A fault is left to whoever reads the column.
  return std::max(stored, caught([&] -> Result<uint64_t> {
                            const auto reader = TRY(footer.open_reader(largest_page_of(chunk, footer.file.size)));
                            const auto pages = reader->parquet_reader()->RowGroup(group)->GetColumnPageReader(leaf);
                            const std::shared_ptr<parquet::Page> first = pages->NextPage();
                            if (!first || first->type() != parquet::PageType::DICTIONARY_PAGE) return 0;
                            const uint64_t entries = static_cast<const parquet::DictionaryPage&>(*first).num_values();
                            return values * (first->size() / std::max<uint64_t>(entries, 1));
                          }).value_or(0));
}

}  // namespace

uint64_t parquet_run_bytes() { return std::clamp<uint64_t>(thread_count(), 2, 8) * (16 << 20); }

bool is_plain_text(const arrow::DataType& type) {
  return arrow::is_string(type.id()) || type.id() == arrow::Type::STRING_VIEW;
}

Result<std::unique_ptr<parquet::arrow::FileReader>> ParquetFooter::open_reader(uint64_t largest_page,
                                                                               std::span<const int> dictionary_leaves,
                                                                               PageFilters filter_of) const {
  parquet::ReaderProperties pages(ParquetPool::for_pages_of(largest_page));
  pages.enable_buffered_stream();
  pages.set_buffer_size(kReadBufferBytes);
  pages.set_page_checksum_verification(true);
  parquet::ArrowReaderProperties arrays;
  arrays.set_pre_buffer(false);
  arrays.set_coerce_int96_timestamp_unit(arrow::TimeUnit::MICRO);
  for (const int leaf : dictionary_leaves) arrays.set_read_dictionary(leaf, true);

  auto contents = parquet::ParquetFileReader::Contents::Open(file.bytes, pages, metadata);
  if (filter_of) contents = std::make_unique<FilteredFile>(std::move(contents), pages, std::move(filter_of));
  auto reader = std::make_unique<parquet::ParquetFileReader>();
  reader->Open(std::move(contents));
  // UUIDs are told from other bytes only so. JSON columns would lose their dictionaries by it.
  const parquet::SchemaDescriptor& schema = *reader->metadata()->schema();
  const auto is_uuid = [&](int leaf) { return schema.Column(leaf)->logical_type()->is_UUID(); };
  arrays.set_arrow_extensions_enabled(std::ranges::any_of(std::views::iota(0, schema.num_columns()), is_uuid));
  return to_result(parquet::arrow::FileReader::Make(ParquetPool::instance(), std::move(reader), arrays));
}

ParquetGroup::ParquetGroup(const ParquetFooter& footer, const FileScan& scan, int group)
    : footer_(footer),
      scan_(scan),
      group_(group),
      has_filter_(!scan.request().filter.keeps_all()),
      rows_wanted_(scan.request().row_bound.value_or(UINT64_MAX)) {
  const auto metadata = footer.metadata->RowGroup(group);
  rows_left_ = metadata->num_rows();
  const std::vector<int> tested = scan.request().filter.columns();
  for (const int column : scan.needed_columns()) {
    const bool is_tested = std::ranges::binary_search(tested, column);
    columns_.push_back({column, is_tested, std::ranges::count(scan.request().columns, column) > 0});
    for (const int leaf : footer.leaves[column]) {
      const auto chunk = metadata->ColumnChunk(leaf);
      // Long texts that many rows name are worth the copies of their dictionary.
      constexpr uint64_t kRepetitions = 4;
      const uint64_t stored = std::max<int64_t>(chunk->total_uncompressed_size(), 0);
      const uint64_t plain = plain_size(footer, group, leaf, *chunk);
      const bool is_coded = is_plain_text(*footer.fields[column]->type()) &&
                            (has_few_values(*chunk) || (plain > kBatchBytes && plain / kRepetitions > stored));
      // What is dictionary-encoded or packed takes at least a word once it is read.
      const uint64_t bytes = std::clamp<double>(
          std::max<double>(is_coded ? stored : plain, 8.0 * chunk->num_values()) / rows_left_, 0, parquet_run_bytes());
      row_bytes_ += bytes;
      largest_page_ = std::max(largest_page_, largest_page_of(*chunk, footer.file.size));
      if (is_tested) tested_bytes_ += bytes;
      if (is_coded) dictionary_leaves_.push_back(leaf);
    }
  }
  const uint64_t wanted = has_filter_ ? UINT64_MAX : rows_wanted_;
  batch_rows_ = std::max<uint64_t>(1, std::min<uint64_t>({kBatchRows, kBatchBytes / row_bytes_, wanted}));
}

void ParquetGroup::find(bool spread) {
  if (!found_.empty() || rows_left_ == 0) return;
  failure_ = find_rows(spread);
  if (!failure_) rows_left_ = 0;
}

Status ParquetGroup::find_rows(bool spread) {
  if (has_filter_) TRY(open(/*tested=*/true));
  while (rows_left_ > 0 && found_bytes_ < parquet_run_bytes()) {
    const uint64_t count = std::min(batch_rows_, rows_left_);
    uint64_t found = count;
    if (has_filter_) {
      found = TRY(test(count, spread));
    } else {
      found_.push_back({.count = count});
    }
    // A single row may hold the whole piece from which it comes.
    if (found > 0) found_bytes_ += found * row_bytes_ + (has_filter_ ? count * tested_bytes_ : 0);
    next_row_ += count;
    rows_wanted_ -= std::min(rows_wanted_, found);
    rows_left_ = rows_wanted_ == 0 ? 0 : rows_left_ - count;
  }
  return {};
}

// How many of the next `count` rows pass the filter.
Result<uint64_t> ParquetGroup::test(uint64_t count, bool spread) {
  arrow::ArrayVector arrays(columns_.size());
  TRY(for_columns(spread, [&](size_t index) -> Status {
    if (columns_[index].is_tested) arrays[index] = TRY(next_rows(columns_[index], count));
    return {};
  }));
  const Selection passing = TRY(scan_.passing(count, arrays));
  if (passing.empty()) return 0;

  // Few rows of many batches make one, but no others are copied for that.
  if (found_.empty() || found_.back().count + passing.size() > batch_rows_ / 8) {
    found_.push_back({.tested = std::vector<arrow::ArrayVector>(columns_.size())});
  }
  Found& found = found_.back();
  found.count += passing.size();
  found.rows.resize(found.count);
  std::ranges::transform(passing, found.rows.end() - passing.size(), [&](uint64_t row) { return next_row_ + row; });
  for (size_t index = 0; index < columns_.size(); ++index) {
    if (!columns_[index].is_tested || !columns_[index].is_wanted) continue;
    found.tested[index].push_back(passing.size() == count ? arrays[index] : TRY(take(arrays[index], passing)));
  }
  return passing.size();
}

Status ParquetGroup::read(bool spread, BatchSink sink) {
  if (!found_.empty()) TRY(open(/*tested=*/false));
  for (Found& found : found_) {
    arrow::ArrayVector arrays(columns_.size());
    TRY(for_columns(spread, [&](size_t index) -> Status {
      Column& column = columns_[index];
      if (!column.is_wanted) return {};
      arrays[index] = TRY(column.is_tested ? joined(column, found.tested[index])
                          : has_filter_    ? pick(column, found.rows)
                                           : next_rows(column, found.count));
      return {};
    }));
    found.tested.clear();
    TRY(sink(scan_.arranged(found.count, arrays)));
  }
  found_.clear();
  found_bytes_ = 0;
  if (rows_left_ == 0) columns_.clear();
  return failure_;
}

Status ParquetGroup::open(bool tested) {
  return worded(caught([&] -> Status {
    for (Column& column : columns_) {
      if (column.is_tested != tested || column.pieces) continue;
      if (!reader_) {
        reader_ =
            TRY(footer_.open_reader(largest_page_, dictionary_leaves_, [this](int leaf) { return filter_of(leaf); }));
        reader_->set_batch_size(batch_rows_);
      }
      column.pieces = TRY(reader_->GetRecordBatchReader({group_}, footer_.leaves[column.column]));
    }
    return {};
  }));
}

// Only where a page holds as many rows as values, and no other column has to keep step.
PageFilter ParquetGroup::filter_of(int leaf) {
  const auto has_leaf = [&](const Column& column) { return footer_.leaves[column.column] == std::vector{leaf}; };
  const auto column = std::ranges::find_if(columns_, has_leaf);
  if (!has_filter_ || column == columns_.end() || std::ranges::count_if(columns_, has_leaf) > 1 || column->is_tested ||
      footer_.metadata->schema()->Column(leaf)->max_repetition_level() > 0) {
    return nullptr;
  }
  return [this, &column = *column](const parquet::DataPageStats& stats) {
    const Column::Page page{column.next_page, static_cast<uint64_t>(stats.num_values)};
    column.next_page += page.rows;
    if (column.next_page > next_row_ || has_found(page.begin, column.next_page)) return false;
    column.passed_over.push_back(page);
    return true;
  };
}

bool ParquetGroup::has_found(uint64_t begin, uint64_t end) const {
  return std::ranges::any_of(found_, [&](const Found& found) {
    const auto row = std::ranges::lower_bound(found.rows, begin);
    return row != found.rows.end() && *row < end;
  });
}

Status ParquetGroup::for_columns(bool spread, FunctionRef<Status(size_t index)> body) {
  return worded(
      parallel_ranges(columns_.size(), spread ? 1 : columns_.size() + 1, [&](size_t begin, size_t end) -> Status {
        for (size_t index = begin; index < end; ++index) TRY(body(index));
        return {};
      }));
}

Failure ParquetGroup::lacks_rows(const Column& column) const {
  return invalid_data("Column '", footer_.fields[column.column]->name(), "' does not have the rows of its row group");
}

Result<ArrayPtr> ParquetGroup::next_piece(Column& column, int64_t most_rows) {
  const BatchPtr batch = TRY(column.pieces->Next());
  if (!batch || batch->num_columns() != 1 || batch->num_rows() > most_rows || batch->num_rows() == 0) {
    return lacks_rows(column);
  }
  return prefixed(to_native(batch->column(0), footer_.wanted[column.column]), "Column '",
                  footer_.fields[column.column]->name(), "': ");
}

// The library's pieces may be shorter than it is told.
Result<ArrayPtr> ParquetGroup::next_rows(Column& column, int64_t rows) {
  arrow::ArrayVector pieces;
  for (; rows > 0; rows -= pieces.back()->length()) pieces.push_back(TRY(next_piece(column, rows)));
  return joined(column, pieces);
}

// The values of `rows`, which lie behind those of the call before.
Result<ArrayPtr> ParquetGroup::pick(Column& column, std::span<const uint64_t> rows) {
  arrow::ArrayVector pieces;
  while (!rows.empty()) {
    for (; column.passed_pages < column.passed_over.size(); ++column.passed_pages) {
      const Column::Page& page = column.passed_over[column.passed_pages];
      if (page.begin > rows[0]) break;
      column.passed_rows += page.rows;
    }
    // Up to the end of the piece, or the next page that it lacks.
    const uint64_t length = column.piece ? column.piece->length() : 0, before = column.piece_begin + column.passed_rows;
    if (rows[0] < before) return lacks_rows(column);
    uint64_t end = before + length;
    if (column.passed_pages < column.passed_over.size()) {
      end = std::min(end, column.passed_over[column.passed_pages].begin);
    }
    Selection here(std::ranges::lower_bound(rows, end) - rows.begin());
    std::ranges::transform(rows.first(here.size()), here.begin(), [&](uint64_t row) { return row - before; });
    if (here.empty()) {
      column.piece_begin += length;
      column.piece = TRY(next_piece(column, batch_rows_));
    } else {
      pieces.push_back(here.size() == length ? column.piece : TRY(take(column.piece, here)));
      rows = rows.subspan(here.size());
    }
  }
  return joined(column, pieces);
}

Result<ArrayPtr> ParquetGroup::joined(const Column& column, const arrow::ArrayVector& pieces) const {
  if (pieces.size() == 1) return pieces[0];
  return concatenate(native_type(footer_.fields[column.column]->type(), footer_.wanted[column.column]), pieces);
}

Status ParquetGroup::worded(Status status) const {
  return status ? status : footer_.file.named(prefixed(std::move(status), footer_.words.before_read_error).error());
}

}  // namespace corvane
