#include "server/transaction_modes.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "server/refusal.h"

namespace corvane {
namespace {

constexpr std::pair<std::string_view, Isolation> kIsolations[] = {
    {"read uncommitted", Isolation::ReadUncommitted},
    {"read committed", Isolation::ReadCommitted},
    {"repeatable read", Isolation::RepeatableRead},
    {"serializable", Isolation::Serializable},
};

constexpr std::pair<std::string_view, bool> kSwitches[] = {
    {"on", true},   {"true", true},   {"yes", true}, {"1", true},
    {"off", false}, {"false", false}, {"no", false}, {"0", false},
};

template <class Value, size_t kCount>
Result<ModeChange> change_to(std::string_view name, std::string_view value,
                             const std::pair<std::string_view, Value> (&known)[kCount]) {
  for (const auto& [word, meaning] : known) {
    if (!equals_ignoring_case(word, value)) continue;
    if constexpr (std::same_as<Value, bool>) return ModeChange{.read_only = meaning};
    if constexpr (std::same_as<Value, Isolation>) return ModeChange{.isolation = meaning};
  }
  return refuse(SqlState::InvalidSetting, "invalid value for parameter \"", name, "\": \"", value, '"');
}

}  // namespace

std::string_view name_of(Isolation isolation) { return kIsolations[std::to_underlying(isolation)].first; }

Result<std::optional<ModeChange>> mode_setting(std::string_view name, std::string_view value) {
  constexpr std::string_view kDefault = "default_";
  const std::string_view mode = name.starts_with(kDefault) ? name.substr(kDefault.size()) : name;
  if (mode == "transaction_isolation") return TRY(change_to(name, value, kIsolations));
  if (mode == "transaction_read_only") return TRY(change_to(name, value, kSwitches));
  return std::nullopt;
}

}  // namespace corvane
