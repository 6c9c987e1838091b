#include "data/predicates/column_predicate.h"

#include <cmath>

#include "base/calendar.h"
#include "base/functional.h"
#include "data/array_value.h"
#include "data/predicates/value_set.h"

namespace corvane {
namespace {

using Id = arrow::Type;
using Wide = __int128;
using ValueSet = std::variant<std::monostate, NumberRange<int64_t>, NumberList<int64_t>, NumberRange<double>,
                              NumberList<double>, IntegerKeys, TextRange, TextList, TextPattern>;

constexpr double kInfinity = std::numeric_limits<double>::infinity();
// A join finds the partners of a text or float faster than a longer list is made and searched.
constexpr int64_t kMostListedKeys = crossover(4096);

// What the values of a column are compared as.
enum class Domain : uint8_t { Null, Integer, Float, Text, None };

Domain domain_of(const arrow::DataType& type) {
  switch (type.id()) {
    case Id::NA:
      return Domain::Null;
    case Id::BOOL:
    case Id::INT64:
    case Id::DATE32:
    case Id::TIMESTAMP:
      return Domain::Integer;
    case Id::DOUBLE:
      return Domain::Float;
    default:
      return is_text(type) || type.id() == Id::BINARY ? Domain::Text : Domain::None;
  }
}

bool is_unknown(const Value& constant) {
  return constant.is_null() || (constant.is_float() && std::isnan(constant.as_float64()));
}

std::optional<Wide> integer_of(const Value& value) {
  if (const auto* number = std::get_if<int64_t>(&value.payload())) return *number;
  if (const auto* number = std::get_if<uint64_t>(&value.payload())) return *number;
  if (const auto* truth = std::get_if<bool>(&value.payload())) return *truth;
  return std::nullopt;
}

Status check_meets(const arrow::DataType& type, const Value& constant) {
  const Domain domain = domain_of(type);
  if (domain == Domain::Null || constant.is_null()) return {};
  const bool is_number = constant.is_float() || integer_of(constant);
  const bool is_bytes = std::holds_alternative<std::string>(constant.payload());
  if (domain != Domain::None && (domain == Domain::Text ? is_bytes : is_number)) return {};
  return invalid_input("cannot compare a column of type ", type.ToString(), " with a value of type ",
                       constant.kind_name());
}

// The greatest value of a column's type that is not above a constant, and whether it is the constant itself.
template <class T>
struct Floor {
  T value;
  bool exact;
};

Floor<Wide> integer_floor(const arrow::DataType& type, const Value& constant) {
  if (constant.is_float()) {
    const double number = std::clamp(constant.as_float64(), -0x1p64, 0x1p64);
    return {static_cast<Wide>(std::floor(number)), std::floor(number) == number};
  }
  const Wide number = *integer_of(constant);
  if (type.id() == Id::TIMESTAMP && constant.kind() == ValueKind::Date) return {number * kMicrosPerDay, true};
  if (type.id() != Id::DATE32 || constant.kind() != ValueKind::Timestamp) return {number, true};
  const Wide rest = number % kMicrosPerDay;
  return {number / kMicrosPerDay - (rest < 0), rest == 0};
}

Floor<double> float_floor(const Value& constant) {
  if (constant.is_float()) return {constant.as_float64(), true};
  const Wide number = *integer_of(constant);
  const auto nearest = static_cast<double>(number);
  if (static_cast<Wide>(nearest) > number) return {std::nextafter(nearest, -kInfinity), false};
  return {nearest, static_cast<Wide>(nearest) == number};
}

// One end of a range; open when it has no constant.
struct Bound {
  const Value* constant = nullptr;
  bool included = true;
};

ValueSet integer_range(const arrow::DataType& type, Bound low, Bound high) {
  Wide first = INT64_MIN, last = INT64_MAX;
  if (low.constant) {
    const auto [floor, exact] = integer_floor(type, *low.constant);
    first = std::max(first, floor + !(exact && low.included));
  }
  if (high.constant) {
    const auto [floor, exact] = integer_floor(type, *high.constant);
    last = std::min(last, floor - (exact && !high.included));
  }
  if (first > last) return {};
  return NumberRange<int64_t>{static_cast<int64_t>(first), static_cast<int64_t>(last)};
}

ValueSet float_range(Bound low, Bound high) {
  double first = -kInfinity, last = kInfinity;
  if (low.constant) {
    const auto [floor, exact] = float_floor(*low.constant);
    if (floor == kInfinity && !low.included) return {};
    first = exact && low.included ? floor : std::nextafter(floor, kInfinity);
  }
  if (high.constant) {
    const auto [floor, exact] = float_floor(*high.constant);
    if (floor == -kInfinity && !high.included) return {};
    last = exact && !high.included ? std::nextafter(floor, -kInfinity) : floor;
  }
  return NumberRange<double>{first, last};
}

// The next text after any other is that text and a zero byte.
ValueSet text_range(Bound low, Bound high) {
  TextRange range;
  if (low.constant) range.low = low.constant->as_bytes() + std::string(!low.included, '\0');
  if (high.constant) range.high = high.constant->as_bytes() + std::string(high.included, '\0');
  return range;
}

ValueSet range_of(const arrow::DataType& type, Bound low, Bound high) {
  const Domain domain = domain_of(type);
  if (domain == Domain::Integer) return integer_range(type, low, high);
  if (domain == Domain::Float) return float_range(low, high);
  return domain == Domain::Text ? text_range(low, high) : ValueSet();
}

template <class T>
ValueSet number_list(std::vector<T> values) {
  if (values.empty()) return {};
  if (values.size() == 1) return NumberRange<T>{values[0], values[0]};
  return NumberList<T>(std::move(values));
}

// A constant that no value of the column can equal is left out.
ValueSet list_of(const arrow::DataType& type, std::span<const Value> constants) {
  const Domain domain = domain_of(type);
  std::vector<int64_t> integers;
  std::vector<double> floats;
  std::vector<std::string> texts;
  for (const Value& constant : constants) {
    if (is_unknown(constant)) continue;
    if (domain == Domain::Integer) {
      const auto [floor, exact] = integer_floor(type, constant);
      if (exact && floor >= INT64_MIN && floor <= INT64_MAX) integers.push_back(floor);
    } else if (domain == Domain::Float) {
      if (const auto [floor, exact] = float_floor(constant); exact) floats.push_back(floor);
    } else if (domain == Domain::Text) {
      texts.push_back(constant.as_bytes());
    }
  }
  if (!texts.empty()) return TextList(std::move(texts));
  return floats.empty() ? number_list(std::move(integers)) : number_list(std::move(floats));
}

Bitmap plain_members(const ValueSet& set, const arrow::Array& column) {
  return std::visit(Overloaded{[&](std::monostate) { return Bitmap(column.length(), false); },
                               [&](const auto& values) { return values.members(column); }},
                    set);
}

Result<Bitmap> coded_members(const ValueSet& set, const arrow::DictionaryArray& column) {
  const arrow::Array& dictionary = *column.dictionary();
  if (dictionary.length() > 4 * column.length()) {
    return plain_members(set, *TRY(plain(arrow::MakeArray(column.data()))));
  }

  const Selection entries = plain_members(set, dictionary).rows();
  if (entries.empty()) return Bitmap(column.length(), false);
  const uint32_t* keys = values_of<uint32_t>(column).data();
  if (entries.back() - entries.front() + 1 == entries.size()) {
    const uint32_t first = entries.front(), count = entries.size();
    return Bitmap::from(column.length(), [=](size_t row) { return keys[row] - first < count; });
  }
  // The key of a NULL row may be anything, so there is one more answer for all that lie outside.
  const uint32_t outside = dictionary.length();
  Vector<uint8_t> answers(size_t{outside} + 1);
  for (const uint32_t entry : entries) answers[entry] = true;
  return Bitmap::from(column.length(),
                      [=, answers = answers.data()](size_t row) { return answers[std::min(keys[row], outside)]; });
}

// The rows that have a value to test: neither NULL nor NaN.
Bitmap known_rows(const arrow::Array& column) {
  Bitmap known = Bitmap::validity_of(column);
  if (column.type_id() == Id::DOUBLE) known.keep(NumberRange<double>{-kInfinity, kInfinity}.members(column));
  return known;
}

// Nothing where a value is not of the kind that `Extreme` stands for.
template <class Extreme>
std::optional<Extreme> extreme_of(const Value& value) {
  if constexpr (std::same_as<Extreme, int64_t>) {
    const std::optional<Wide> number = integer_of(value);
    if (number && *number <= INT64_MAX) return *number;
  } else if constexpr (std::same_as<Extreme, double>) {
    if (value.is_float() && !is_unknown(value)) return value.as_float64();
  } else if (const auto* text = std::get_if<std::string>(&value.payload())) {
    return *text;
  }
  return std::nullopt;
}

// Whether members of a set, and other values, may lie between two values.
struct Overlap {
  bool members = true;
  bool others = true;
};

template <class Set, class Extreme>
Overlap overlap_of(const Set& set, bool (Set::*meets)(Extreme, Extreme) const, const Value& least,
                   const Value& greatest) {
  const std::optional<Extreme> first = extreme_of<Extreme>(least), last = extreme_of<Extreme>(greatest);
  if (!first || !last) return {};
  Overlap overlap{.members = (set.*meets)(*first, *last)};
  if constexpr (requires { set.covers(*first, *last); }) overlap.others = !set.covers(*first, *last);
  return overlap;
}

Overlap overlap_of(const ValueSet& set, const Value& least, const Value& greatest) {
  return std::visit(
      Overloaded{[](std::monostate) { return Overlap{.members = false}; },
                 [&]<class Set>(const Set& values) { return overlap_of(values, &Set::meets, least, greatest); }},
      set);
}

}  // namespace

struct ColumnPredicate::Members {
  Domain domain;
  ValueSet set;

  // Inlined, it makes gcc 12 warn without cause of freeing the variant.
  [[gnu::noipa]] static std::shared_ptr<const Members> make(Domain domain, ValueSet set) {
    return std::make_shared<Members>(domain, std::move(set));
  }
  static std::shared_ptr<const Members> make(const arrow::DataType& type, ValueSet set) {
    return make(domain_of(type), std::move(set));
  }

  Result<Bitmap> in(const arrow::Array& column) const {
    if (column.type_id() == Id::NA || column.length() == 0) return Bitmap(column.length(), false);
    if (domain_of(*column.type()) != domain || (std::holds_alternative<TextPattern>(set) && !is_text(*column.type()))) {
      if (std::holds_alternative<TextPattern>(set)) return invalid_data("LIKE requires string column");
      return invalid_data("a test met a column of type ", column.type()->ToString(), ", for which it was not made");
    }
    if (column.type_id() != Id::DICTIONARY) return plain_members(set, column);
    return coded_members(set, static_cast<const arrow::DictionaryArray&>(column));
  }
};

Result<ColumnPredicate> ColumnPredicate::compare(const TypePtr& type, Comparison comparison, const Value& constant) {
  using enum Comparison;
  if (comparison == Eq) return in_list(type, {&constant, 1});
  if (comparison == NotEq) return TRY(in_list(type, {&constant, 1})).negated();

  TRY(check_meets(*type, constant));
  if (is_unknown(constant)) return ColumnPredicate(Members::make(*type, {}), Truth::Unknown, Truth::Unknown);
  const Bound bound{&constant, comparison == Le || comparison == Ge};
  ValueSet set = comparison == Lt || comparison == Le ? range_of(*type, {}, bound) : range_of(*type, bound, {});
  return ColumnPredicate(Members::make(*type, std::move(set)), Truth::True, Truth::False);
}

Result<ColumnPredicate> ColumnPredicate::between(const TypePtr& type, const Value& low, const Value& high) {
  TRY(check_meets(*type, low));
  TRY(check_meets(*type, high));
  // A value beyond one bound is outside, whatever the other may be.
  const Bound first{is_unknown(low) ? nullptr : &low}, last{is_unknown(high) ? nullptr : &high};
  const Truth outside = first.constant || last.constant ? Truth::False : Truth::Unknown;
  return ColumnPredicate(Members::make(*type, range_of(*type, first, last)),
                         first.constant && last.constant ? Truth::True : Truth::Unknown, outside);
}

Result<ColumnPredicate> ColumnPredicate::in_list(const TypePtr& type, std::span<const Value> constants) {
  for (const Value& constant : constants) TRY(check_meets(*type, constant));
  return ColumnPredicate(Members::make(*type, list_of(*type, constants)), Truth::True,
                         std::ranges::any_of(constants, is_unknown) ? Truth::Unknown : Truth::False);
}

ColumnPredicate ColumnPredicate::one_of(std::vector<int64_t> values) {
  return {Members::make(*arrow::int64(), number_list(std::move(values))), Truth::True, Truth::False};
}

ColumnPredicate ColumnPredicate::like(std::string_view pattern) {
  return {Members::make(*arrow::utf8(), TextPattern{LikePattern(pattern)}), Truth::True, Truth::False};
}

ColumnPredicate ColumnPredicate::is_null() { return {nullptr, Truth::True, Truth::False}; }

std::optional<ColumnPredicate> ColumnPredicate::among_keys(const TypePtr& type, std::span<const ArrayPtr> pieces) {
  const Domain domain = domain_of(*type);
  if (domain == Domain::Integer && type->id() != Id::BOOL) {
    return ColumnPredicate(Members::make(*type, IntegerKeys(pieces)), Truth::True, Truth::False);
  }
  int64_t rows = 0;
  for (const ArrayPtr& piece : pieces) rows += piece->length();
  if ((domain != Domain::Float && domain != Domain::Text) || rows > kMostListedKeys) return std::nullopt;
  std::vector<Value> keys;
  for (const ArrayPtr& piece : pieces) {
    for (int64_t row = 0; row < piece->length(); ++row) {
      Result<Value> key = value_at(*piece, row);
      if (!key) return std::nullopt;
      keys.push_back(std::move(*key));
    }
  }
  return ColumnPredicate(Members::make(*type, list_of(*type, keys)), Truth::True, Truth::False);
}

size_t ColumnPredicate::byte_size() const {
  const auto* keys = members_ ? std::get_if<IntegerKeys>(&members_->set) : nullptr;
  return keys ? keys->byte_size() : 0;
}

std::optional<ColumnPredicate> ColumnPredicate::intersected(const ColumnPredicate& other) const {
  const auto is_range = [](const ColumnPredicate& test) {
    return test.members_ && test.inside_ == Truth::True && test.outside_ == Truth::False;
  };
  if (!is_range(*this) || !is_range(other) || members_->domain != other.members_->domain) return std::nullopt;
  const auto intersect = [&]<class T>(const NumberRange<T>& mine) -> std::optional<ColumnPredicate> {
    const auto* theirs = std::get_if<NumberRange<T>>(&other.members_->set);
    if (!theirs) return std::nullopt;
    const NumberRange<T> both{std::max(mine.low, theirs->low), std::min(mine.high, theirs->high)};
    return ColumnPredicate(Members::make(members_->domain, both), Truth::True, Truth::False);
  };
  return std::visit(Overloaded{intersect, [](const auto&) { return std::optional<ColumnPredicate>(); }}, members_->set);
}

bool ColumnPredicate::is_of_numbers() const {
  return members_ && (members_->domain == Domain::Integer || members_->domain == Domain::Float);
}

bool ColumnPredicate::is_number_range() const {
  return members_ && (std::holds_alternative<NumberRange<int64_t>>(members_->set) ||
                      std::holds_alternative<NumberRange<double>>(members_->set));
}

ColumnPredicate ColumnPredicate::negated() const {
  const auto opposite = [](Truth truth) {
    return truth == Truth::Unknown ? truth : truth == Truth::True ? Truth::False : Truth::True;
  };
  return {members_, opposite(inside_), opposite(outside_)};
}

Result<Bitmap> ColumnPredicate::passing(const arrow::Array& column) const {
  if (inside_ != Truth::True && outside_ != Truth::True) return Bitmap(column.length(), false);
  if (!members_) {
    Bitmap rows = Bitmap::validity_of(column);
    if (inside_ == Truth::True) rows.invert();
    return rows;
  }
  Bitmap rows = TRY(members_->in(column));
  if (outside_ == Truth::True) {
    rows.invert();
    rows.keep(known_rows(column));
  } else if (column.data()->MayHaveNulls()) {
    rows.keep(Bitmap::validity_of(column));  // NaN is a member of no set
  }
  return rows;
}

Result<ArrayPtr> ColumnPredicate::evaluate(const ArrayPtr& column) const {
  Bitmap values = TRY(passing(*column));
  BufferPtr validity;
  if (inside_ == Truth::Unknown || outside_ == Truth::Unknown) {
    Bitmap decided = TRY(negated().passing(*column));
    decided.add(values);
    validity = std::move(decided).into_buffer();
  } else if (members_ && (column->null_count() > 0 || column->type_id() == Id::DOUBLE)) {
    Bitmap known = known_rows(*column);
    if (known.count() < known.size()) validity = std::move(known).into_buffer();
  }
  return std::make_shared<arrow::BooleanArray>(column->length(), std::move(values).into_buffer(), std::move(validity));
}

bool ColumnPredicate::may_match(const Value& least, const Value& greatest) const {
  if (!members_) return true;
  const Overlap overlap = overlap_of(members_->set, least, greatest);
  return (inside_ == Truth::True && overlap.members) || (outside_ == Truth::True && overlap.others);
}

bool ColumnPredicate::must_match(const Value& least, const Value& greatest) const {
  if (!members_) return outside_ == Truth::True;
  const Overlap overlap = overlap_of(members_->set, least, greatest);
  return (inside_ == Truth::True || !overlap.members) && (outside_ == Truth::True || !overlap.others);
}

std::optional<std::span<const int64_t>> ColumnPredicate::listed_integers() const {
  if (!members_ || inside_ != Truth::True || outside_ == Truth::True) return std::nullopt;
  if (const auto* list = std::get_if<NumberList<int64_t>>(&members_->set)) return list->values();
  const auto* range = std::get_if<NumberRange<int64_t>>(&members_->set);
  if (range && range->low == range->high) return std::span(&range->low, 1);
  if (std::holds_alternative<std::monostate>(members_->set)) return std::span<const int64_t>();
  return std::nullopt;
}

}  // namespace corvane
