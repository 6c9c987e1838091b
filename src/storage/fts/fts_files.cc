#include "storage/fts/fts_files.h"

#include <sys/file.h>

#include <condition_variable>
#include <mutex>

#include "base/fork.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

constexpr std::string_view kMagic = "CORVFTST";
constexpr uint64_t kHeaderBytes = 64;
constexpr size_t kListWord = 5;  // of the header's 8-byte words: size and CRC-32 of the list of columns
constexpr uint32_t kAllTextColumns = UINT32_MAX;
// A reader may meet a state that is just being written, which takes nanoseconds.
constexpr int kMostReads = 100;

Path index_path(const Path& table, std::string_view extension) {
  return concat(table.parent_path() / kFtsDirectory / table_name_of_path(table), extension);
}

Result<ByteWriter> to_list(const IndexedColumns& columns) {
  ByteWriter list;
  list.write<uint32_t>(columns ? columns->size() : kAllTextColumns);
  if (!columns) return list;
  for (const std::string& name : *columns) TRY(list.text<uint32_t>(name, "Column name"));
  return list;
}

// What the header says of the list: its size, and behind that its CRC-32.
uint64_t list_word(Bytes list) { return list.size() | uint64_t{crc32(list)} << 32; }

// `bytes` may go on behind the list.
Result<IndexedColumns> from_list(Bytes bytes, uint64_t word) {
  constexpr std::string_view kDamaged = "the list of indexed columns is damaged";
  bytes = bytes.first(std::min<uint64_t>(bytes.size(), static_cast<uint32_t>(word)));
  if (list_word(bytes) != word) return invalid_data(kDamaged);
  ByteReader list(bytes);
  const uint32_t count = TRY(list.read<uint32_t>(kDamaged));
  if (count == kAllTextColumns) return std::nullopt;
  std::vector<std::string> names;
  for (uint32_t i = 0; i < count; ++i) names.emplace_back(TRY(list.text<uint32_t>(kDamaged)));
  return names;
}

class StoredFiles final : public FtsFiles {
 public:
  StoredFiles(Path table, IndexedColumns columns, File file, const FileStamp& identity, uint64_t list, bool writable)
      : FtsFiles(std::move(columns)),
        table_(std::move(table)),
        file_(std::move(file)),
        identity_(identity),
        list_word_(list),
        writable_(writable) {}

  static Result<std::shared_ptr<FtsFiles>> open(const Path& table) {
    const Path path = index_path(table, ".cfts.state");
    TRY(refuse_link(path.parent_path()));
    Result<std::optional<File>> opened = File::open_if_present(path, OpenMode::Write);
    const bool writable = opened.has_value();
    if (!writable) opened = File::open_if_present(path, OpenMode::Read);
    std::optional<File> file = TRY(std::move(opened));
    if (!file) return nullptr;
    const FileStamp identity = TRY(file->stamp());
    // What can't be read is made anew, as without a file.
    const BufferPtr content = TRY(file->read_from(0));
    const Bytes bytes = content->span_as<uint8_t>();
    if (bytes.size() < kHeaderBytes || !std::string_view(*content).starts_with(kMagic)) return nullptr;
    const auto list = load<uint64_t>(bytes.data() + 8 * kListWord);
    Result<IndexedColumns> columns = from_list(bytes.subspan(kHeaderBytes), list);
    if (!columns) return nullptr;
    return std::make_shared<StoredFiles>(table, std::move(*columns), std::move(*file), identity, list, writable);
  }

  static Result<std::shared_ptr<FtsFiles>> create(const Path& table, FtsState state, const IndexedColumns& columns,
                                                  bool sync) {
    const Path path = index_path(table, ".cfts.state");
    TRY(make_folder(path.parent_path()));
    const ByteWriter list = TRY(to_list(columns));
    ByteWriter bytes;
    bytes.bytes(kMagic);
    for (const uint64_t word : to_words(state, list_word(list.view()))) bytes.write<uint64_t>(word);
    bytes.zeros(kHeaderBytes - bytes.size());
    bytes.bytes(list.view());
    TRY(replace_file(path, bytes.view(), sync ? Sync::All : Sync::None, table));
    std::shared_ptr<FtsFiles> files = TRY(open(table));
    if (!files) return invalid_data("cannot read back ", path);
    return files;
  }

  bool is_in_place() const override {
    const std::optional<FileStamp> stamp = stamp_of(file_.path()).value_or(std::nullopt);
    return stamp && stamp->same_file(identity_);
  }

  FtsState state() const override {
    for (int read = 0; read < kMostReads; ++read) {
      std::array<uint64_t, 6> words;
      const std::span bytes(reinterpret_cast<uint8_t*>(words.data()), sizeof words);
      if (file_.read_at(sizeof(uint64_t), bytes).value_or(0) < bytes.size()) break;
      const auto table_print = static_cast<uint32_t>(words[5] >> 32);
      if (last_word(words, table_print) == words[5]) return {words[0], words[1], words[2], words[3], table_print};
    }
    return {};
  }

  void set_state(const FtsState& state) override {
    if (!writable_) return;
    const std::array<uint64_t, 6> words = to_words(state, list_word_);
    // On a full disk the old state may stay, which fits no later epoch.
    std::ignore = file_.write_at(sizeof(uint64_t), {reinterpret_cast<const uint8_t*>(words.data()), sizeof words});
  }

  Status sync_state() const override { return file_.sync(); }

  Status sync() const override {
    if (const std::optional<File> log = TRY(File::open_if_present(log_path(), OpenMode::Read))) TRY(log->sync());
    return file_.sync();
  }

  Result<std::shared_ptr<FtsFiles>> with_columns(const IndexedColumns& columns, bool sync) const override {
    return create(table_, state(), columns, sync);
  }

  Result<BufferPtr> read_log(const FtsState& state, uint64_t begin, uint64_t end) const override {
    const BufferPtr records = TRY(allocate<uint8_t>(end - begin));
    if (begin == end) return records;
    const std::shared_ptr<File> log = TRY(log_of(state, OpenMode::Read));
    if (TRY(log->read_at(begin, {records->mutable_data(), end - begin})) < end - begin)
      return invalid_data("the log of the text index is cut off");
    return records;
  }

  Result<BufferPtr> read_whole_log() const override {
    const std::optional<BufferPtr> log = TRY(read_file(log_path()));
    return log ? *log : TRY(allocate<uint8_t>(0));
  }

  Status append_to_log(const FtsState& state, Bytes records, bool sync) override {
    if (records.empty()) return {};
    const std::shared_ptr<File> log = TRY(log_of(state, OpenMode::Create));
    TRY(log->write_at(state.log_bytes, records));
    return sync ? log->sync() : Status();
  }

  Status replace_log(Bytes records, bool sync) override {
    if (!records.empty()) return replace_file(log_path(), records, sync ? Sync::All : Sync::None, table_);
    TRY(remove_file(log_path()));
    return sync ? sync_directory(log_path().parent_path()) : Status();
  }

  Result<std::optional<BufferPtr>> snapshot() const override {
    const std::optional<File> file = TRY(File::open_if_present(snapshot_path(), OpenMode::Read));
    if (!file) return std::nullopt;
    return TRY(file->map(TRY(file->stamp()).size));
  }
  uint64_t snapshot_bytes() const override {
    const std::optional<FileStamp> stamp = stamp_of(snapshot_path()).value_or(std::nullopt);
    return stamp ? stamp->size : 0;
  }

  Result<NextSnapshot> write_snapshot(FunctionRef<Status(ByteSink)> write, bool sync) const override {
    AtomicFile aside = TRY(AtomicFile::create(snapshot_path(), table_));
    const File& file = aside.file();
    TRY(write([&](Bytes bytes) { return file.write(bytes); }));
    if (sync) TRY(file.sync());
    BufferPtr content = TRY(file.map(TRY(file.stamp()).size));
    return NextSnapshot{std::move(content), std::move(aside)};
  }

  Status install_snapshot(NextSnapshot next, bool sync) override {
    TRY(next.file->replace_target(Sync::None));
    return sync ? sync_directory(snapshot_path().parent_path()) : Status();
  }

  Status remove_snapshot() override { return remove_file(snapshot_path()); }
  Status put_snapshot_aside() override {
    if (!TRY(stamp_of(snapshot_path()))) return {};
    return rename_file(snapshot_path(), with_suffix(snapshot_path(), ".incompatible"));
  }

  Result<BuildLock> lock_build() override {
    const auto lock = std::make_shared<File>(TRY(File::open(file_.path(), OpenMode::Read)));
    while (flock(lock->descriptor(), LOCK_EX) != 0) {
      if (errno != EINTR) return file_error(errno, lock->path());
    }
    return lock;
  }

 private:
  Path log_path() const { return index_path(table_, ".cfts.wal"); }
  Path snapshot_path() const { return index_path(table_, ".cfts"); }

  static uint64_t last_word(const std::array<uint64_t, 6>& words, uint32_t table_print) {
    const uint32_t checksum = crc32({reinterpret_cast<const uint8_t*>(words.data()), 40});
    return (checksum ^ table_print) | uint64_t{table_print} << 32;
  }

  static std::array<uint64_t, 6> to_words(const FtsState& state, uint64_t list_word) {
    std::array<uint64_t, 6> words = {state.epoch, state.generation, state.log_bytes, state.log_records, list_word};
    words[5] = last_word(words, state.table_print);
    return words;
  }

  // Another process may have replaced the log, but then the generation is a new one.
  Result<std::shared_ptr<File>> log_of(const FtsState& state, OpenMode mode) const {
    const std::lock_guard lock(mutex_);
    if (!log_ || log_generation_ != state.generation || (mode == OpenMode::Create && !log_is_writable_)) {
      log_ = std::make_shared<File>(TRY(File::open(log_path(), mode, table_)));
      log_generation_ = state.generation;
      log_is_writable_ = mode == OpenMode::Create;
    }
    return log_;
  }

  const Path table_;
  const File file_;
  const FileStamp identity_;
  const uint64_t list_word_;
  const bool writable_;

  mutable std::mutex mutex_;
  mutable std::shared_ptr<File> log_;
  mutable uint64_t log_generation_ = 0;
  mutable bool log_is_writable_ = false;
};

class FilesInMemory final : public FtsFiles, public std::enable_shared_from_this<FilesInMemory> {
 public:
  explicit FilesInMemory(const IndexedColumns& columns) : FtsFiles(columns) {}

  bool is_in_place() const override { return true; }

  FtsState state() const override {
    const std::lock_guard lock(mutex_);
    return state_;
  }
  void set_state(const FtsState& state) override {
    const std::lock_guard lock(mutex_);
    state_ = state;
  }
  Status sync_state() const override { return {}; }
  Status sync() const override { return {}; }

  Result<std::shared_ptr<FtsFiles>> with_columns(const IndexedColumns& columns, bool) const override {
    auto next = std::make_shared<FilesInMemory>(columns);
    const std::lock_guard lock(mutex_);
    next->state_ = state_;
    next->log_.bytes(log_.view());
    next->snapshot_ = snapshot_;
    return next;
  }

  Result<BufferPtr> read_log(const FtsState& state, uint64_t begin, uint64_t end) const override {
    const std::lock_guard lock(mutex_);
    if (state.generation != state_.generation || end > log_.size()) {
      return invalid_data("the log of the text index has been replaced");
    }
    return copy_of(log_.view().subspan(begin, end - begin));
  }
  Result<BufferPtr> read_whole_log() const override {
    const std::lock_guard lock(mutex_);
    return copy_of(log_.view());
  }
  Status append_to_log(const FtsState& state, Bytes records, bool) override {
    const std::lock_guard lock(mutex_);
    log_.truncate(state.log_bytes);
    log_.bytes(records);
    return {};
  }
  Status replace_log(Bytes records, bool) override {
    ByteWriter log;
    log.bytes(records);
    const std::lock_guard lock(mutex_);
    std::swap(log_, log);
    return {};
  }

  Result<std::optional<BufferPtr>> snapshot() const override {
    const std::lock_guard lock(mutex_);
    return snapshot_ ? std::optional(snapshot_) : std::nullopt;
  }
  uint64_t snapshot_bytes() const override {
    const std::lock_guard lock(mutex_);
    return snapshot_ ? snapshot_->size() : 0;
  }
  Result<NextSnapshot> write_snapshot(FunctionRef<Status(ByteSink)> write, bool) const override {
    return in_memory(write);
  }
  Status install_snapshot(NextSnapshot next, bool) override {
    const std::lock_guard lock(mutex_);
    snapshot_ = std::move(next.content);
    return {};
  }
  Status remove_snapshot() override {
    const std::lock_guard lock(mutex_);
    snapshot_ = nullptr;
    return {};
  }
  Status put_snapshot_aside() override { return remove_snapshot(); }

  void enter_child() override {
    std::construct_at(&released_);
    is_building_ = false;
  }

  Result<BuildLock> lock_build() override {
    std::unique_lock<std::mutex> lock(mutex_);
    released_.wait(lock, [&] { return !is_building_; });
    is_building_ = true;
    return BuildLock(this, [this, self = shared_from_this()](void*) {
      const std::lock_guard release(mutex_);
      is_building_ = false;
      released_.notify_one();
    });
  }

 private:
  static Result<BufferPtr> copy_of(Bytes bytes) {
    const BufferPtr copy = TRY(allocate<uint8_t>(bytes.size()));
    std::ranges::copy(bytes, copy->mutable_data());
    return copy;
  }

  mutable ForkSafeMutex mutex_;
  std::condition_variable released_;
  FtsState state_;
  ByteWriter log_;
  BufferPtr snapshot_;
  bool is_building_ = false;
};

}  // namespace

Result<FtsFiles::NextSnapshot> FtsFiles::in_memory(FunctionRef<Status(ByteSink)> write) {
  BufferPtr content = TRY(write_to_buffer(write));
  return NextSnapshot{std::move(content), std::nullopt};
}

Result<std::shared_ptr<FtsFiles>> FtsFiles::open(const Path& table) {
  return is_memory_path(table) ? nullptr : StoredFiles::open(table);
}

Result<std::shared_ptr<FtsFiles>> FtsFiles::create(const Path& table, const IndexedColumns& columns, bool sync) {
  if (is_memory_path(table)) return std::make_shared<FilesInMemory>(columns);
  return StoredFiles::create(table, {}, columns, sync);
}

Status remove_fts_files(const Path& table) {
  const Path folder = table.parent_path() / kFtsDirectory;
  if (is_memory_path(table) || !refuse_link(folder) || !TRY(stamp_of(folder))) return {};
  // The state goes last: until then it says that the others don't count.
  for (const std::string_view extension :
       {".cfts", ".cfts.wal", ".cfts.tmp", ".cfts.incompatible", ".nfts", ".nfts.wal", ".cfts.state"}) {
    TRY(remove_file(index_path(table, extension)));
  }
  return {};
}

}  // namespace corvane
