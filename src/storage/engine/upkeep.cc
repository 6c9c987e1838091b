#include "storage/engine/upkeep.h"

#include "storage/engine/recovery.h"
#include "storage/fts/fts_engine.h"
#include "storage/fts/fts_index.h"
#include "storage/fts/fts_settings.h"
#include "storage/index/index_maintenance.h"

namespace corvane {
namespace {

std::shared_ptr<FtsEngine> text_index(const WriteScope& scope) { return scope.table().slot<FtsEngine>(); }

class Upkeep final : public TableUpkeep {
 public:
  Status begin(WriteScope& scope) const override {
    text_index(scope)->enter(scope);
    return replay_and_truncate_wal(scope);
  }

  void follow(WriteScope& scope) const override { text_index(scope)->keep_state(scope); }

  void end(WriteScope& scope, bool is_present) const override {
    const std::shared_ptr<FtsEngine> text = text_index(scope);
    if (is_present) {
      text->keep_state(scope);  // a write that was refused has left the index as it was
      compact_long_fts_log(scope);
    }
    text->leave();
  }

  void enter_child(TableBackend& table) const override { table.slot<FtsEngine>()->enter_child(); }

  // The text index is marked first, so that other processes notice.
  Status begin_removal(WriteScope& scope) const override {
    const std::shared_ptr<FtsEngine> text = text_index(scope);
    text->enter(scope);
    return text->remove(scope);
  }

  Status end_removal(WriteScope& scope) const override {
    const Path& table = scope.table().path();
    if (!scope.table().in_memory()) TRY(remove_index_files(table));
    // Else the next table of this name would have a text index. A damaged file lists none.
    const Status unlisted = remove_fts_config(table, scope.durability());
    return unlisted || unlisted.error().kind == ErrorKind::InvalidInput ? Status() : unlisted;
  }
};

}  // namespace

const TableUpkeep& table_upkeep() {
  static constexpr Upkeep kUpkeep;
  return kUpkeep;
}

}  // namespace corvane
