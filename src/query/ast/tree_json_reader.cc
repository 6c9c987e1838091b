#include "base/stack.h"
#include "query/ast/tree_fields.h"
#include "query/ast/tree_json.h"
#include "query/ast/tree_json_cursor.h"
#include "query/ast/tree_walk.h"

namespace corvane {
namespace {

struct ViewCatalog {
  ViewMap views;
  std::optional<std::vector<uint64_t>> untyped;
  TREE_NODE(ViewCatalog, views, untyped)
};

template <class... Fields>
constexpr RecordLayout layout_of(RecordLayout layout, std::type_identity<std::tuple<Fields&...>>) {
  if ((ResolvedField<Fields> || ...)) return {layout.choice, layout.name};
  size_t index = 0;
  ((layout.optional_fields |= uint32_t{OptionalField<Fields>} << index++), ...);
  layout.places = (size_t{!ExtraField<Fields>} + ...);
  return layout;
}

// Stands for the choice of a struct that is no kind of any.
struct NoChoice {
  static constexpr std::string_view kName = "";
};

template <class Node, class Choice>
constexpr RecordLayout kLayout = layout_of({Choice::kName, Node::kName, Node::kFieldNames},
                                           std::type_identity<decltype(std::declval<Node&>().tied())>());

// Each `read` fills a blank value.
class TreeReader {
 public:
  explicit TreeReader(TreeJsonCursor& json) : json_(json) {}

  template <class Field>
  void read(Field& field) {
    if constexpr (TreeLevel<Field>) {
      if (enter_level()) read_content(field);
      --depth_;
    } else {
      read_content(field);
    }
  }

 private:
  bool enter_level() {
    if (++depth_ > most_levels_) json_.fail("Statement is nested too deeply");
    return !json_.failure();
  }

  void read_content(std::string& text) { text = json_.read_string(); }
  void read_content(bool& truth) { truth = json_.read_bool(); }
  void read_content(int64_t& number) { number = json_.read_signed(INT64_MAX, "i64"); }
  void read_content(uint64_t& number) { number = json_.read_unsigned(UINT64_MAX, "usize"); }
  void read_content(double& number) { number = json_.read_float("f64"); }
  void read_content(ResolvedField auto&) {}
  void read_content(BoxField auto& box) { read(*box); }

  void read_content(OptionalField auto& optional) {
    if (!json_.accept_null()) read(optional.emplace());
  }

  void read_content(ListField auto& list) {
    json_.read_list([&] { read(list.emplace_back()); });
  }

  void read_content(PairField auto& pair) {
    json_.read_pair([&](size_t place) { place == 0 ? read(pair.first) : read(pair.second); });
  }

  // The last of several views with one name holds.
  void read_content(ViewMap& views) {
    json_.read_map([&](std::string_view name) { read(views[std::string(name)] = SelectStatement()); });
  }

  template <class Enum>
  requires std::is_enum_v<Enum>
  void read_content(Enum& member) {
    json_.read_variant(kEnumNames<Enum>, [&](size_t index) {
      member = static_cast<Enum>(index);
      json_.read_unit_content();
    });
  }

  template <TreeChoice Choice>
  void read_content(Choice& choice) {
    read_choice(choice, choice.kind);
  }

  template <class Choice, class... Kinds>
  void read_choice(Choice& choice, std::variant<Kinds...>&) {
    static constexpr std::string_view kNames[] = {Kinds::kName...};
    static constexpr std::array kReaders = {&TreeReader::read_kind<Choice, Kinds>...};
    json_.read_variant(kNames, [&](size_t index) { (this->*kReaders[index])(choice); });
  }

  template <class Choice, class Kind>
  void read_kind(Choice& choice) {
    Kind& node = choice.template become<Kind>();
    if constexpr (Kind::kShape == NodeShape::Unit) {
      json_.read_unit_content();
    } else if constexpr (Kind::kShape == NodeShape::Record) {
      if (json_.expect_content("struct variant")) read_record<Choice>(node);
    } else if (json_.has_content() || !std::same_as<Kind, item::All>) {
      if (json_.expect_content("newtype variant")) read(std::get<0>(node.tied()));
    }
  }

  void read_content(TreeNode auto& record) { read_record<NoChoice>(record); }

  template <class Choice, class Node>
  void read_record(Node& record) {
    json_.read_record(kLayout<Node, Choice>, [&](size_t index) {
      size_t place = 0;
      std::apply([&](auto&... fields) { ((place++ == index ? read(fields) : void()), ...); }, record.tied());
    });
    check(record);
  }

  // `a.*` has the form of a column. The older form {"All":"a"} is read too.
  void read_content(SelectColumn& item) {
    read_choice(item, item.kind);
    const auto* column = item.get_if<item::Column>();
    if (!column || !column->name.ends_with(".*")) return;
    std::string table = column->name.substr(0, column->name.size() - 2);
    item = item::All{std::move(table)};
  }

  // What the parser guarantees of a node and the engine relies on.
  void check(const auto&) {}

  [[gnu::noinline]] void check(SelectStatement& select) {
    const size_t keys = select.group_by.size();
    if (select.group_by_exprs.size() > keys) json_.fail("field `group_by_exprs` is longer than `group_by`");
    select.group_by_exprs.resize(keys);
    if (!select.grouping_sets) return;
    for (const std::vector<uint64_t>& set : *select.grouping_sets) {
      if (!set.empty() && std::ranges::max(set) >= keys) json_.fail("field `grouping_sets` points outside `group_by`");
    }
  }

  [[gnu::noinline]] void check(from::LateralStack& stack) {
    const size_t columns = stack.column_aliases.size();
    if (columns == 0 || stack.values.size() % columns != 0 || stack.values.size() / columns != stack.rows) {
      json_.fail("field `values` is not `rows` times as long as `column_aliases`");
    }
  }

  void read_content(Value& value) {
    json_.read_variant(kValueKindNames, [&](size_t index) {
      const auto kind = static_cast<ValueKind>(index);
      if (kind == ValueKind::Null) return json_.read_unit_content();
      if (json_.expect_content("newtype variant")) value = Value(kind, read_payload(kind));
    });
  }

  Value::Payload read_payload(ValueKind kind) {
    if (kind != ValueKind::Array) return read_flat_payload(kind);
    std::vector<Value> elements;
    if (enter_level()) read(elements);
    --depth_;
    return elements;
  }

  [[gnu::noinline]] Value::Payload read_flat_payload(ValueKind kind) {
    // clang-format off
    switch (kind) {
      case ValueKind::Bool:      return json_.read_bool();
      case ValueKind::Int8:      return json_.read_signed(INT8_MAX, "i8");
      case ValueKind::Int16:     return json_.read_signed(INT16_MAX, "i16");
      case ValueKind::Int32:
      case ValueKind::Date:      return json_.read_signed(INT32_MAX, "i32");
      case ValueKind::Int64:
      case ValueKind::Timestamp: return json_.read_signed(INT64_MAX, "i64");
      case ValueKind::UInt8:     return json_.read_unsigned(UINT8_MAX, "u8");
      case ValueKind::UInt16:    return json_.read_unsigned(UINT16_MAX, "u16");
      case ValueKind::UInt32:    return json_.read_unsigned(UINT32_MAX, "u32");
      case ValueKind::UInt64:    return json_.read_unsigned(UINT64_MAX, "u64");
      case ValueKind::Float32:   return double{static_cast<float>(json_.read_float("f32"))};
      case ValueKind::Float64:   return json_.read_float("f64");
      case ValueKind::String:    return std::string(json_.read_string());
      case ValueKind::Json:      return json_.read_document();
      default:                   return read_bytes();
    }
    // clang-format on
  }

  std::string read_bytes() {
    std::string bytes;
    json_.read_list([&] { bytes += static_cast<char>(json_.read_unsigned(UINT8_MAX, "u8")); });
    return bytes;
  }

  TreeJsonCursor& json_;
  const size_t most_levels_ = affordable_levels(kMaxTreeDepth, kStackOfWalk);
  size_t depth_ = 0;
};

template <class Tree>
Result<Tree> read_tree(std::string_view text) {
  TreeJsonCursor json(text);
  Tree tree;
  TreeReader(json).read(tree);
  if (json.failure()) return *json.failure();
  return tree;
}

}  // namespace

Result<SelectStatement> read_select_statement(std::string_view json) { return read_tree<SelectStatement>(json); }

Result<ViewMap> read_view_catalog(std::string_view json) {
  auto [views, untyped] = TRY(read_tree<ViewCatalog>(json));
  if (!untyped) return std::move(views);
  const std::set<uint64_t> places(untyped->begin(), untyped->end());
  uint64_t place = 0;
  for (auto& [name, select] : views) {
    for_each_value(select, [&](Value& value) {
      if (places.contains(place++) && value.kind() == ValueKind::String) value = Value::untyped(value.as_bytes());
    });
  }
  return std::move(views);
}

}  // namespace corvane
