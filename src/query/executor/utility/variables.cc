#include "query/executor/utility/variables.h"

#include "base/unicode.h"

namespace corvane {
namespace {

Result<QueryOutput> change_variables(Execution& execution, FunctionRef<void(Variables&)> change) {
  execution.session.update([&](SessionState& state) {
    Variables variables = state.variables ? *state.variables : Variables();
    change(variables);
    state.variables = std::make_shared<const Variables>(std::move(variables));
  });
  return QueryOutput::affected(0);
}

}  // namespace

Result<QueryOutput> run(const statement::SetVariable& set, Execution& execution) {
  return change_variables(execution, [&](Variables& variables) { variables[unicode_lower(set.name)] = set.value; });
}

Result<QueryOutput> run(const statement::ResetVariable& reset, Execution& execution) {
  return change_variables(execution, [&](Variables& variables) { variables.erase(unicode_lower(reset.name)); });
}

}  // namespace corvane
