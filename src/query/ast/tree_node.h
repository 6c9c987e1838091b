// How the nodes of the syntax tree describe themselves to the templates that print, store and walk them.
#pragma once

#include <algorithm>
#include <array>
#include <memory>
#include <string_view>
#include <tuple>
#include <variant>

namespace corvane {

// An owned child on the heap, copied and compared by its content. It is empty only after it has been moved from.
template <class T>
class Box {
 public:
  Box() : content_(std::make_unique<T>()) {}
  template <class Content>
  requires std::same_as<std::remove_cvref_t<Content>, T> Box(Content&& content)
      : content_(std::make_unique<T>(std::forward<Content>(content))) {}
  Box(const Box& other) : content_(std::make_unique<T>(*other)) {}
  Box(Box&&) = default;
  Box& operator=(Box other) noexcept {
    content_.swap(other.content_);
    return *this;
  }

  T& operator*() { return *content_; }
  const T& operator*() const { return *content_; }
  T* operator->() { return content_.get(); }
  const T* operator->() const { return content_.get(); }
  bool operator==(const Box& other) const { return **this == *other; }

 private:
  std::unique_ptr<T> content_;
};

enum class NodeShape : uint8_t {
  Unit,     // Commit
  Wrapper,  // Column("a")
  Record,   // Cast { expr: ..., data_type: ... }
};

// The names in a list such as "left, op, right".
template <size_t kCount>
consteval std::array<std::string_view, kCount> split_names(std::string_view list) {
  std::array<std::string_view, kCount> names;
  for (std::string_view& name : names) {
    name = list.substr(0, list.find(','));
    list.remove_prefix(std::min(list.size(), name.size() + 2));
  }
  return names;
}
consteval size_t count_names(std::string_view list) { return list.empty() ? 0 : std::ranges::count(list, ',') + 1; }

template <class Kind, class... Kinds>
concept OneOf = (std::same_as<Kind, Kinds> || ...);

// One of several kinds of node: `expression.get_if<expr::Column>()`.
template <class... Kinds>
struct Choice {
  using Variant = std::variant<Kinds...>;

  Choice() = default;
  template <class Kind>
  requires OneOf<Kind, Kinds...> Choice(Kind node) : kind(std::move(node)) {}

  // Whether it is any of these: `statement.is<statement::Insert, statement::Update>()`.
  template <class... Sought>
  bool is() const {
    return (std::holds_alternative<Sought>(kind) || ...);
  }
  template <class Kind>
  const Kind* get_if() const {
    return std::get_if<Kind>(&kind);
  }
  template <class Kind>
  Kind* get_if() {
    return std::get_if<Kind>(&kind);
  }
  // Makes this a blank node of `Kind`, to be filled where it stands.
  template <class Kind>
  Kind& become() {
    return kind.template emplace<Kind>();
  }
  decltype(auto) visit(auto&& visitor) const { return std::visit(visitor, kind); }
  decltype(auto) visit(auto&& visitor) { return std::visit(visitor, kind); }

  Variant kind;
};

template <class T>
concept TreeNode = requires {
  T::kShape;
};
template <class T>
concept TreeChoice = requires {
  typename T::Variant;
};

template <class Enum>
inline constexpr std::array<std::string_view, 0> kEnumNames;

}  // namespace corvane

#define CORVANE_NAMES(...) ::corvane::split_names<::corvane::count_names(#__VA_ARGS__)>(#__VA_ARGS__)

// `tied` is a template because every file that includes the tree would otherwise compile it for every node.
#define CORVANE_DESCRIBE_NODE(Name, shape, ...)                    \
  static constexpr std::string_view kName = #Name;                 \
  static constexpr NodeShape kShape = NodeShape::shape;            \
  static constexpr auto kFieldNames = CORVANE_NAMES(__VA_ARGS__);  \
  template <class = void>                                          \
  auto tied() {                                                    \
    return std::tie(__VA_ARGS__);                                  \
  }                                                                \
  template <class = void>                                          \
  auto tied() const {                                              \
    return std::tie(__VA_ARGS__);                                  \
  }                                                                \
  template <std::same_as<Name> Same>                               \
  bool operator==(const Same& other) const {                       \
    return other.tied() == static_cast<const Same&>(*this).tied(); \
  }

#define TREE_UNIT(Name) CORVANE_DESCRIBE_NODE(Name, Unit)
#define TREE_WRAPPER(Name, field) CORVANE_DESCRIBE_NODE(Name, Wrapper, field)
#define TREE_NODE(Name, ...) CORVANE_DESCRIBE_NODE(Name, Record, __VA_ARGS__)

// Copying, moving and comparing reach every kind of node. They are compiled once, in `syntax_tree.cc`.
#define TREE_CHOICE(Name, ...)                       \
  struct Name : Choice<__VA_ARGS__> {                \
    using Choice::Choice;                            \
    Name() = default;                                \
    Name(const Name&);                               \
    Name(Name&&) noexcept;                           \
    Name& operator=(const Name&);                    \
    Name& operator=(Name&&) noexcept;                \
    ~Name();                                         \
    bool operator==(const Name&) const;              \
    static constexpr std::string_view kName = #Name; \
  };

#define TREE_ENUM(Name, ...)                 \
  enum class Name : uint8_t { __VA_ARGS__ }; \
  template <>                                \
  inline constexpr auto kEnumNames<Name> = CORVANE_NAMES(__VA_ARGS__);
