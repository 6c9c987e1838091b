#include "base/work_slot.h"

#include <utility>

namespace corvane {
namespace {

thread_local WorkSlot* own_slot = nullptr;

}  // namespace

WorkSlot::WorkSlot() : before_(std::exchange(own_slot, this)) {}
WorkSlot::~WorkSlot() { own_slot = before_; }

LentSlot::LentSlot() : slot_(own_slot) {
  if (slot_) slot_->lend();
}
LentSlot::~LentSlot() {
  if (slot_) slot_->take_back();
}

}  // namespace corvane
