#include "storage/table/table_backend.h"

#include "storage/table/table_internals.h"
#include "storage/table_paths.h"

namespace corvane {
TableBackend::TableBackend(Path path, std::shared_ptr<Catalog> catalog, const TableUpkeep& upkeep)
    : path_(std::move(path)),
      log_path_(with_suffix(path_, suffix::kLog)),
      in_memory_(is_memory_path(path_)),
      upkeep_(upkeep),
      impl_(new Impl(path_, std::move(catalog))) {}

TableBackend::~TableBackend() = default;

void TableBackend::note_life(const TableLife& seen) {
  std::optional<TableLife>& last = impl_->last_life;
  life_ += last && last->number != seen.number;
  last = seen;
}

std::optional<uint64_t> TableBackend::certain_epoch() const {
  const std::lock_guard lock(mutex_);
  const TableView& view = impl_->view;
  const bool is_final = view.snapshot && view.lock->is_shared() && view.lock->is_still_at(view.epoch);
  return is_final ? std::optional(view.epoch) : std::nullopt;
}

SnapshotPtr TableBackend::known_snapshot() const {
  const std::lock_guard lock(mutex_);
  return impl_->view.snapshot;
}

bool TableBackend::is_held_here() const {
  const std::lock_guard lock(mutex_);
  return impl_->is_held_here();
}

bool TableBackend::has_written_log() const {
  const std::lock_guard lock(mutex_);
  return impl_->holder == std::thread::id() && impl_->log.has_records();
}

AutoFlush TableBackend::auto_flush() const {
  const std::lock_guard lock(mutex_);
  return impl_->auto_flush;
}

void TableBackend::set_auto_flush(AutoFlush limits) {
  const std::lock_guard lock(mutex_);
  impl_->auto_flush = limits;
}

std::optional<Error> TableBackend::exchange_flush_failure(std::optional<Error> failure) {
  const std::lock_guard lock(mutex_);
  return std::exchange(impl_->flush_failure, std::move(failure));
}

}  // namespace corvane
