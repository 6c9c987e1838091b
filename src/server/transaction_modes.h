// How a client's transactions behave, and the words by which it says so.
#pragma once

#include <optional>
#include <string_view>

#include "base/result.h"

namespace corvane {

enum class Isolation : uint8_t {
  ReadUncommitted,  // the same as the next one
  ReadCommitted,    // until the first change, each statement sees the newest state
  RepeatableRead,   // all statements see one state
  Serializable,
};

struct TransactionModes {
  Isolation isolation = Isolation::ReadCommitted;
  bool read_only = false;
};

// What a client has asked for. The rest stays as it is.
struct ModeChange {
  std::optional<Isolation> isolation;
  std::optional<bool> read_only;

  void apply_to(TransactionModes& modes) const {
    modes = {isolation.value_or(modes.isolation), read_only.value_or(modes.read_only)};
  }
};

// "repeatable read"
std::string_view name_of(Isolation isolation);

// What a setting such as "default_transaction_read_only" changes; nothing for one that is no mode of transactions.
// Fails for a value that the setting doesn't have.
Result<std::optional<ModeChange>> mode_setting(std::string_view name, std::string_view value);

}  // namespace corvane
