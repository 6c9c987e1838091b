#include "query/executor/bind/outer_references.h"

#include "query/executor/bind/bind_expression.h"

namespace corvane {

const ArrayPtr* References::fixed_value(std::string_view name) const {
  const auto found = std::ranges::find(fixed, name, &std::pair<std::string, ArrayPtr>::first);
  return found == fixed.end() ? nullptr : &found->second;
}

OuterValue ReferenceFinder::find(std::string_view reference) {
  const NodePtr node = resolve_reference(reference, scope_).value_or(nullptr);
  if (!node) return {};
  if (constant_of(node)) return {found_.fixed.emplace_back(reference, evaluate_alone(*node)->array).second};
  if (found_.position(reference) == found_.names.size()) {
    found_.names.emplace_back(reference);
    found_.columns.push_back(node);
  }
  return {single_row(node->type(), {}).value_or(nullptr)};
}

OuterValue OuterValues::find(std::string_view reference) {
  if (const ArrayPtr* value = references_.fixed_value(reference)) return {*value};
  const size_t position = references_.position(reference);
  if (position == row_.size()) return {};
  is_row_used_ = true;
  return {row_[position]};
}

OuterValue OuterSource::find(std::string_view reference) {
  if (const ArrayPtr* value = references_.fixed_value(reference)) return {*value};
  const size_t position = references_.position(reference);
  if (position == references_.names.size()) return {};
  return {nullptr, ScopeColumn{.type = references_.columns[position]->type(), .index = static_cast<int>(position)}};
}

OuterValue OuterSource::Inside::find(std::string_view reference) {
  OuterValue value = source.find(reference);
  if (!value.column) return value;
  is_read = true;
  return {single_row(value.column->type, {}).value_or(nullptr)};
}

}  // namespace corvane
