#include "query/executor/bind/scope.h"

namespace corvane {
namespace {

const ScopeColumn* find_column(const std::vector<ScopeColumn>& columns, auto test) {
  const auto found = std::ranges::find_if(columns, test);
  return found == columns.end() ? nullptr : &*found;
}

const ScopeColumn* find_named(const std::vector<ScopeColumn>& columns, std::string_view name) {
  return find_column(columns, [&](const ScopeColumn& column) { return column.name == name; });
}

// Compares trees field by field, with the freedoms that `Scope::same` allows.
struct Likeness {
  const Scope& scope;

  bool column(const std::string& a, const std::string& b) const {
    if (a == b) return true;
    // Each ends in the name of its column. Most pairs differ there, and to find a column takes a look at all of them.
    if (unqualified(a) != unqualified(b)) return false;
    const ScopeColumn *one = scope.find_in_sources(a), *other = scope.find_in_sources(b);
    return one && other && one->index == other->index;
  }

  bool operator()(const SqlExpr& a, const SqlExpr& b) const {
    if (const auto* paren = a.get_if<expr::Paren>()) return (*this)(*paren->inner, b);
    if (const auto* paren = b.get_if<expr::Paren>()) return (*this)(a, *paren->inner);
    if (a.kind.index() != b.kind.index()) return false;
    return a.visit([&]<class Kind>(const Kind& node) { return (*this)(node, *b.get_if<Kind>()); });
  }

  bool operator()(const expr::Column& a, const expr::Column& b) const { return column(a.name, b.name); }
  bool operator()(const expr::Function& a, const expr::Function& b) const {
    return equals_ignoring_case(a.name, b.name) && (*this)(a.args, b.args);
  }
  bool operator()(const expr::Window& a, const expr::Window& b) const {
    return equals_ignoring_case(a.name, b.name) && (*this)(a.args, b.args) && a.partition_by == b.partition_by &&
           a.order_by == b.order_by && a.frame == b.frame;
  }
  bool operator()(const SelectStatement& a, const SelectStatement& b) const { return a == b; }

  template <class T>
  bool operator()(const Box<T>& a, const Box<T>& b) const {
    return (*this)(*a, *b);
  }
  template <class T>
  bool operator()(const std::optional<T>& a, const std::optional<T>& b) const {
    return a && b ? (*this)(*a, *b) : !a && !b;
  }
  template <class T>
  bool operator()(const std::vector<T>& a, const std::vector<T>& b) const {
    return std::ranges::equal(a, b, *this);
  }
  template <class T>
  bool operator()(const std::pair<T, T>& a, const std::pair<T, T>& b) const {
    return (*this)(a.first, b.first) && (*this)(a.second, b.second);
  }

  template <class T>
  bool operator()(const T& a, const T& b) const {
    if constexpr (TreeNode<T>) {
      const auto field = [&]<size_t kField> {
        const auto &one = std::get<kField>(a.tied()), &other = std::get<kField>(b.tied());
        if constexpr (T::kFieldNames[kField] == "column") {
          return column(one, other);
        } else {
          return (*this)(one, other);
        }
      };
      return [&]<size_t... kFields>(std::index_sequence<kFields...>) {
        return (field.template operator()<kFields>() && ...);
      }
      (std::make_index_sequence<T::kFieldNames.size()>());
    } else {
      return a == b;
    }
  }
};

}  // namespace

Scope::Scope(std::string_view qualifier, const arrow::Schema& schema) {
  columns_.reserve(schema.num_fields());
  for (const auto& field : schema.fields()) {
    add({std::string(qualifier), field->name(), logical_type(field->type()), static_cast<int>(columns_.size())});
  }
}

std::optional<Scope::SourceTest> Scope::find_source(std::string_view qualifier, SourceName name) const {
  for (const bool whole : {true, false}) {
    const SourceTest test{qualifier, name, whole};
    if (find_column(columns_, test)) return test;
  }
  return std::nullopt;
}

bool Scope::SourceTest::operator()(const ScopeColumn& column) const {
  const std::string_view source = column.*name;
  return equals_ignoring_case(whole ? source : unqualified(source), qualifier);
}

const ScopeColumn* Scope::find(std::string_view reference) const {
  const ScopeColumn* shadow = find_named(shadows_, reference);
  return shadow ? shadow : find_in_sources(reference);
}

const ScopeColumn* Scope::find_in_sources(std::string_view reference) const {
  const ScopeColumn* const whole = find_named(columns_, reference);
  // The last dot first; an earlier one leaves a dot in the column's name.
  for (size_t dot = reference.rfind('.'); dot != reference.npos && dot > 0; dot = reference.rfind('.', dot - 1)) {
    const std::string_view qualifier = reference.substr(0, dot), name = reference.substr(dot + 1);
    const auto find_in = [&](const SourceTest& source) {
      return find_column(columns_, [&](const ScopeColumn& column) { return column.name == name && source(column); });
    };
    if (const auto source = find_source(qualifier, &ScopeColumn::qualifier)) {
      const ScopeColumn* column = find_in(*source);
      return column ? column : whole;
    }
    const auto table = whole ? std::nullopt : find_source(qualifier, &ScopeColumn::table);
    if (const ScopeColumn* column = table ? find_in(*table) : nullptr) return find_outer(reference) ? nullptr : column;
  }
  return whole;
}

OuterValue Scope::find_outer(std::string_view reference) const {
  const size_t dot = reference.rfind('.');
  if (!outer_ || dot == reference.npos || find_source(reference.substr(0, dot), &ScopeColumn::qualifier)) return {};
  return outer_->find(reference);
}

NodePtr Scope::find_alias(std::string_view name) const {
  const auto found = aliases_.find(name);
  return found == aliases_.end() ? nullptr : found->second;
}

void Scope::offer(SqlExpr expression, TypePtr type, int index) {
  offers_.push_back({std::move(expression), {.type = logical_type(type), .index = index}});
}

const ScopeColumn* Scope::find_offered(const SqlExpr& expression) const {
  for (const Offer& offer : offers_) {
    if (same(offer.expression, expression)) return &offer.column;
  }
  return nullptr;
}

bool Scope::same(const SqlExpr& a, const SqlExpr& b) const { return Likeness{*this}(a, b); }

}  // namespace corvane
