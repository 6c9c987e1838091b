#include "query/executor/expressions/extraction.h"

#include "query/executor/expressions/kernel.h"

namespace corvane {

std::optional<int> ExtractionNode::column(const Positions* positions) const {
  const auto* column = children()[0]->as<ColumnNode>();
  return column ? std::optional(column->position(positions)) : std::nullopt;
}

Result<Operand> ExtractionNode::evaluate(const Rows& rows) const {
  if (rows.extractions && !rows.selection) {
    if (ArrayPtr shared = TRY(rows.extractions->find(*this, rows))) return Operand{std::move(shared)};
  }
  const Operand texts = TRY(children()[0]->evaluate(rows));
  const std::string_view path = path_;
  return Operand{TRY(extract(texts, texts.is_constant ? 1 : rows.size(), {&path, 1}))[0], texts.is_constant};
}

Result<arrow::ArrayVector> ExtractionNode::extract(const Operand& texts, size_t rows,
                                                   std::span<const std::string_view> paths) const {
  if (!has_few_entries(texts, rows)) return extractor_({{&texts, 1}, rows}, paths);
  const Operand entries{TRY(entries_of(texts))};
  arrow::ArrayVector results = TRY(extractor_({{&entries, 1}, static_cast<size_t>(entries.array->length())}, paths));
  for (ArrayPtr& result : results) result = TRY(answers_by_entry(result, texts));
  return results;
}

SharedExtractions::SharedExtractions(std::span<const Expression> expressions) {
  for (const Expression& expression : expressions) add_calls(*expression.root(), nullptr);
}

void SharedExtractions::add_calls(const Node& node, const Positions* positions) {
  if (const auto* remapped = node.as<RemappedNode>()) {
    const Positions moved = remapped->positions(positions);
    return add_calls(*remapped->root(), &moved);
  }
  if (const auto* call = node.as<ExtractionNode>(); call && call->column(positions)) {
    Pass* pass = pass_of(*call, positions);
    if (!pass) pass = &passes_.emplace_back(Pass{*call->column(positions), call->extractor()});
    if (std::ranges::count(pass->paths, call->path()) == 0) pass->paths.push_back(call->path());
  }
  for (const NodePtr& child : node.children()) add_calls(*child, positions);
}

SharedExtractions::Pass* SharedExtractions::pass_of(const ExtractionNode& call, const Positions* positions) {
  const auto pass = std::ranges::find_if(passes_, [&](const Pass& known) {
    return call.column(positions) == known.column && call.extractor() == known.extractor;
  });
  return pass == passes_.end() ? nullptr : &*pass;
}

Result<ArrayPtr> SharedExtractions::find(const ExtractionNode& call, const Rows& rows) {
  Pass* const pass = pass_of(call, rows.positions);
  if (!pass || pass->paths.size() < 2) return nullptr;
  if (pass->results.empty()) {
    pass->results = TRY(call.extract(TRY(call.children()[0]->evaluate(rows)), rows.size(), pass->paths));
  }
  return pass->results[std::ranges::find(pass->paths, call.path()) - pass->paths.begin()];
}

}  // namespace corvane
