#include "server/transaction_modes.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "data/text_value.h"
#include "server/refusal.h"

namespace corvane {
namespace {

constexpr std::pair<std::string_view, Isolation> kIsolations[] = {
    {"read uncommitted", Isolation::ReadUncommitted},
    {"read committed", Isolation::ReadCommitted},
    {"repeatable read", Isolation::RepeatableRead},
    {"serializable", Isolation::Serializable},
};

std::optional<Isolation> isolation_named(std::string_view name) {
  for (const auto& [word, meaning] : kIsolations) {
    if (equals_ignoring_case(word, name)) return meaning;
  }
  return std::nullopt;
}

}  // namespace

std::string_view name_of(Isolation isolation) { return kIsolations[std::to_underlying(isolation)].first; }

Result<std::optional<ModeChange>> mode_setting(std::string_view name, std::string_view value) {
  constexpr std::string_view kDefault = "default_";
  const std::string_view mode = name.starts_with(kDefault) ? name.substr(kDefault.size()) : name;
  ModeChange change;
  if (mode == "transaction_isolation") {
    change.isolation = isolation_named(value);
  } else if (mode == "transaction_read_only") {
    change.read_only = parse_boolean(value);
  } else {
    return std::nullopt;
  }
  if (change.isolation || change.read_only) return change;
  return refuse(SqlState::InvalidSetting, "invalid value for parameter \"", name, "\": \"", value, '"');
}

}  // namespace corvane
