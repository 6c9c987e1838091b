#include "query/executor/explain/route_names.h"

#include "base/environment.h"
#include "data/predicates/regexp.h"
#include "data/text_value.h"
#include "query/ast/tree_walk.h"
#include "query/executor/explain/query_shape.h"

namespace corvane {
namespace {

// What the table has to say beside the shape of the query.
enum class Only { Always, IfFound, IfChanged, IfNothingFound, IfFewMatch, WithoutIndex, WithBatches, ByDistance };

struct Route {
  std::string_view name, shape;  // a pattern for `query_shape`, in which `<word>` stands for one of `kWords`
  Only only = Only::Always;
};

// A word may use those above it.
constexpr std::string_view kWords[][2] = {
    {"n", "[019]"},
    {"literal", "('x?'|<n>|true)"},
    {"text", "(text[23]?|key)"},
    {"number", "(integer|float)[23]?"},
    {"coded", "(text|integer|boolean)[23]?"},
    {"column", "(<coded>|(float|other)[23]?)"},
    // Items of the select list.
    {"items", "([^;:]+;)+"},
    {"plain", "(?![^:]*( of |OVER;))<items>"},
    {"some", "(?=[^:]* of )"},  // of the items have an aggregate
    {"only", "(?=[^:]* of )(?![^:]* of [^:]* of )"},
    {"count", "COUNT of (rows|<n>|<column>);"},
    {"rows", "COUNT of (rows|1);"},
    {"tally", "COUNT of (rows|<n>);"},
    {"sum", "(SUM|AVG) of <number>;"},
    {"total", "(SUM|AVG|MIN|MAX) of <number>;"},
    {"measure", "(SUM|AVG|MIN|MAX) of (integer|float);"},  // of one column in all items
    {"flag", "THEN 1 ELSE 0( AS)?;"},
    // Conditions.
    {"equal", "(<text> = 'x'|'x' = <text>)"},
    {"between", "<number> BETWEEN <n> TO <n>"},
    {"range", "(<number> (=|<=?|>=?) <n>|<n> (<=?|>=?) <number>|<between>)"},
    {"ranges", "<range>( AND <range>){0,7}"},
    {"outside", "<number> NOT BETWEEN <n> TO <n>"},
    {"unlike", "<text> NOT LIKE '[x%]+'"},
    {"compared", "(=|<>|<=?|>=?)"},
    {"test",
     "((key|<column>) <compared> <literal>|<literal> <compared> (key|<column>)|"
     "(key|<column>) (IN ('x'|9)|BETWEEN <literal> TO <literal>|IS (NOT )?NULL))"},
    {"tests", "<test>( (AND|OR) <test>)*"},
    // Of the key, and of two columns of numbers at most, the one in an aggregate included.
    {"lane",
     "(NOT )*((integer|float)2? ((=|<=?|>=?) <n>|(NOT )?(IN 9|BETWEEN <n> TO <n>))|"
     "<n> (=|<=?|>=?) (integer|float)2?|key (= 'x'|(NOT )?IN 'x')|'x' = key)"},
    {"lanes", "<lane>( (AND|OR) <lane>)*"},
    {"called", "(?!.*( AND | OR |query|text[23]|integer|float|boolean|other))[a-z]+ .*text.*"},
    {"linked", "(inner = <text>|<text> = inner)"},
    // Joins. The conditions of one table only; `strict` ones reject NULL.
    {"pair", "(<column> = joined[.]<column>|joined[.]<column> = <column>)"},
    {"left", "((?! AND | WHERE | : |joined[.]).)+"},
    {"right", "(joined[.]<column>|(?! AND | WHERE | : |\\b(<column>|id|key)\\b).)+"},
    {"sides", "(<left>|<right>)( AND (<left>|<right>))*"},
    {"strict", "(?![^ ]+ IS NULL)"},
    // What follows the colon.
    {"having", "(HAVING [^;]*;)?"},
    {"order", "(ORDER [^;]*;)?"},
    {"sorted", "(ORDER [^;=]*;)?"},  // by columns only
    {"page", "(LIMIT( 0)?;)?(OFFSET;)?"},
    {"top", "LIMIT;(OFFSET;)?"},
    {"nearest", "ORDER (?![^;]* DESC)[^,]*,;LIMIT;"},
    {"all", "(DISTINCT( ON)?;)?<having>(OFFSET;)?"},
};

// The first that fits a query names it.
// clang-format off
constexpr Route kRoutes[] = {
    {"order_by_distance_topk_direct", "<plain> : <nearest>", Only::ByDistance},
    {"filtered_distance_topk", "<plain> WHERE (<range>|<equal>) : <nearest>", Only::ByDistance},
    {"filtered_distance_topk",
     "<plain> WHERE (?<sought><number>) [<>]=? <n> AND (?P=sought) [<>]=? <n> : <nearest>", Only::ByDistance},
    {"id_point_lookup_overlay", "<items> WHERE (id = <n>|<n> = id)( GROUP .*)? : .*", Only::IfChanged},
    {"id_point_lookup", "<items> WHERE (id = <n>|<n> = id)( GROUP .*)? : .*", Only::IfFound},
    {"fast_deep_offset", "(<column>;)+ : ORDER integer[23]?,<column>,;<top>"},
    {"count_star_metadata", "<tally> : (DISTINCT;)?<order><page>"},
    {"fts_row_selection", "<plain> WHERE MATCH : <top>"},
    {"fts_row_selection", "<items> WHERE .*MATCH.* : .*", Only::IfFewMatch},
    {"fast_distinct_projection", "(<coded>;){1,4} : DISTINCT;<order><page>"},
    {"fast_numeric_filter_topk", "<plain> WHERE <ranges> : ORDER (<number>( DESC)?( NULLS)?,)+;<top>"},
    {"fast_not_null_topk", "<plain> WHERE (?<tested><number>) IS NOT NULL : ORDER (?P=tested)[ ,].*;<top>"},

    {"fast_count_distinct_scalars", "(COUNT_DISTINCT of <coded>;)+ : <order><page>"},
    {"fast_numeric_case_aggregation", "(SUM of CASE WHEN <range> <flag>)+ : "},
    {"fast_null_count_aggregation", "(SUM of CASE WHEN <column> IS (NOT )?NULL <flag>)+ : "},
    {"mmap_aggregation", "((<count>|<total>)+|COUNT_DISTINCT of text;) : .*"},
    {"fast_not_filter_count", "<rows> WHERE (<outside> AND <unlike>|<unlike> AND <outside>) : "},
    {"empty_string_filter_agg", "<some><items> WHERE <equal> : .*", Only::IfNothingFound},
    {"fast_filtered_string_agg", "(<count>|<total>)+ WHERE <equal> : <all>", Only::WithoutIndex},
    {"fast_filtered_string_agg", "<count>*<measure>(<count>|<measure>)* WHERE <text> LIKE 'x%' : <all>",
     Only::WithoutIndex},
    {"fast_filtered_string_agg", "<count>+ WHERE <text> IN 'x' : <all>", Only::WithoutIndex},
    {"filtered_aggregation", "<some><items> WHERE <equal> : <all>"},
    {"fast_filtered_numeric_agg", "(COUNT of (rows|<n>|<number>);|<total>)+ WHERE <ranges> : <all>"},
    {"fast_in_subquery_count", "<rows> WHERE <text> IN query : "},
    {"fast_dict_scalar_count",
     "<rows> WHERE (<called> <compared> <literal>|<literal> <compared> <called>) : "},
    {"fast_exists_count", "<rows> WHERE EXISTS (.* AND )?<linked>( AND .*)? : "},

    {"fast_numeric_filter_group_by",
     "<some>(key;|<tally>|(SUM|AVG) of (integer|float);)+ WHERE <range> GROUP <text>, : <sorted><page>"},
    {"fast_fused_group_by",
     "<some>(key;|COUNT of rows;)*(COUNT of <number>;|<total>)?(key;|COUNT of rows;)* WHERE <lanes> GROUP <text>, : "
     "<having><sorted><page>"},
    {"storage_string_eq_group_by", "<some>(?!.*DISTINCT of)<items> WHERE <equal> GROUP .* : (DISTINCT;)?"},
    {"fused_filter_group_order", "<only><items> WHERE <equal> GROUP <text>, : ORDER [^,]*,;<top>"},
    {"fused_between_group_agg", "<only><items> WHERE <between> GROUP <text>, : ORDER [^,]*,;<top>"},
    {"batched_scan_pipeline",
     "(key;|<rows>|<measure>)+ WHERE <tests> GROUP (<column>,){1,2} : (HAVING [^;23]*;)?<order><page>",
     Only::WithBatches},
    {"scan_group_pipeline", "(?!.*OVER;)<items> WHERE <tests> GROUP (<column>,)+ : <having><order><page>"},

    {"bounded_projection", "(?!.* of )<items> : <top>"},
    {"fast_transform_group_by", "<some>(key;|<count>|<sum>)+ GROUP substr(ing)? <text> <n>( <n>)?, : <order><page>"},
    {"fast_ratio_group_by",
     "(?=.*key;)<some>(key;|AVG of <number> / (<number>( [+] <n>)?|<n> [+] <number>)( AS)?;)+ GROUP <coded>, : "
     "<order><page>"},
    {"fast_numeric_group_by",
     "<some>(key;|<count>|<total>)+ GROUP (integer|boolean|mod integer)[23]?( <n>)?, : <having><order><page>"},
    {"fast_native_string_group_by",
     "(?=.*(DISTINCT|CASE|MAX) )(key;|<tally>|COUNT_DISTINCT of <text>;|MAX of <text>;|"
     "SUM of CASE WHEN (<equal>|<text> IN 'x') THEN 1 ELSE 0 AS;)+ GROUP <text>, : "
     "(HAVING (?!.*(SUM|AVG|MIN|MAX) of)[^;]*;)?<order><page>"},
    {"fast_numeric_case_group_by",
     "(?=.*CASE )(key;|<count>|<sum>|SUM of CASE WHEN <range> <flag>)+ GROUP <text>, : <order><page>"},
    {"fast_cached_group_by", "<some>(key;|<count>|<sum>)+ GROUP <text>, : <having><order><page>"},
    {"fast_cached_group_by", "<some>(key;|<count>|<total>)+ GROUP (<coded>,){2} : <having><order><page>"},
    {"fast_cached_case_count",
     "<only>(key;|COUNT of CASE WHEN <range> THEN (?!NULL)[^;]+;)+ GROUP <text>, : <sorted><page>"},
    {"fast_order_by_length", "([*];|<column>;)+ : ORDER = length <text>( DESC)?( NULLS)?,([^=,]+,)?;LIMIT;"},
    {"join_count_fast_path", "<rows> JOIN INNER <pair>( AND <sides>)?( WHERE <sides>)? : "},
    {"join_count_fast_path",
     "<rows> JOIN LEFT <pair>( AND <right>)*( WHERE (<left>|<strict><right>)( AND (<left>|<strict><right>))*)? : "},
    {"join_count_fast_path",
     "<rows> JOIN RIGHT <pair>( AND <left>)*( WHERE (<right>|<strict><left>)( AND (<right>|<strict><left>))*)? : "},
    {"join_count_fast_path", "<rows> JOIN CROSS true WHERE <sides> : "},
    {"join_preaggregated_dimension",
     "<some>(key;|<tally>|COUNT of <number>;|<total>)+ JOIN INNER (joined[.])?integer[23]? = (joined[.])?integer[23]? "
     "GROUP joined[.]text[23]?, : <order><page>"},
    {"join_groupby_count_pushdown",
     "(?=.*key;)<some>(key;|COUNT of (rows|key);)+ JOIN INNER (key = joined[.]text|joined[.]text = key) "
     "GROUP text[23]?, : (ORDER ([^;=,N]*,)+;)?<page>"},
    {"join_bounded_full_outer",
     "((joined[.])?<column>;)+ JOIN FULL <pair> WHERE (<right> AND )*<range>( AND <right>)* : LIMIT;"},
};
// clang-format on

// Those whose smallest values are the nearest.
// clang-format off
constexpr std::string_view kDistances[] = {
    "L2_DISTANCE", "ARRAY_DISTANCE", "ARRAY_L2_DISTANCE", "EUCLIDEAN_DISTANCE", "SQUARED_L2", "L2_SQUARED_DISTANCE",
    "L1_DISTANCE", "ARRAY_L1_DISTANCE", "MANHATTAN_DISTANCE", "LINF_DISTANCE", "ARRAY_LINF_DISTANCE",
    "CHEBYSHEV_DISTANCE", "NEGATIVE_INNER_PRODUCT", "ARRAY_NEGATIVE_INNER_PRODUCT", "COSINE_DISTANCE",
    "ARRAY_COSINE_DISTANCE"};
// clang-format on

const SqlExpr* sort_expression(const SelectStatement& select) {
  const OrderByClause& key = select.order_by[0];
  if (key.expr) return &*key.expr;
  for (const SelectColumn& written : select.columns) {
    const auto* item = written.get_if<item::Expression>();
    if (item && item->alias && equals_ignoring_case(*item->alias, key.column)) return &item->expr;
  }
  return nullptr;
}

bool is_query_vector(const SqlExpr& tree) {
  if (const auto* list = tree.get_if<expr::ArrayLiteral>()) return !list->values.empty();
  const auto* literal = tree.get_if<expr::Literal>();
  return literal && literal->value.kind() == ValueKind::String &&
         parse_query_vector(literal->value.as_bytes()).has_value();
}

bool is_distance(const SqlExpr& tree) {
  const auto* call = tree.get_if<expr::Function>();
  return call && call->args.size() == 2 && call->args[0].is<expr::Column>() && is_query_vector(call->args[1]) &&
         std::ranges::any_of(kDistances, [&](std::string_view name) { return equals_ignoring_case(name, call->name); });
}

// The text search that every row has to meet.
const SqlExpr* required_search(const SqlExpr& condition) {
  const SqlExpr& tree = without_parentheses(condition);
  const auto* both = tree.get_if<expr::BinaryOp>();
  if (!both || both->op != BinaryOperator::And) return tree.is<expr::FtsMatch>() ? &tree : nullptr;
  const SqlExpr* left = required_search(*both->left);
  return left ? left : required_search(*both->right);
}

Regexp compile(std::string pattern) {
  for (const auto& [word, meaning] : kWords | std::views::reverse) {
    const std::string mention = concat("<", word, ">");
    for (size_t at; (at = pattern.find(mention)) != pattern.npos;) {
      pattern.replace(at, mention.size(), concat("(?:", meaning, ")"));
    }
  }
  return *Regexp::compile(concat("^(?:", pattern, ")$"));
}

}  // namespace

std::string_view route_name(const SelectStatement& select, const RoutedTable& table, const FileSchema* joined,
                            CountRows count_rows) {
  const auto count = [&](std::optional<SqlExpr> condition) {
    SelectStatement rows;
    rows.columns.push_back(item::Aggregate{.func = AggregateFunction::Count});
    rows.from = select.from;
    rows.where_clause = std::move(condition);
    return count_rows(std::move(rows));
  };
  const auto allows = [&](Only only) {
    switch (only) {
      case Only::Always:
        return true;
      case Only::IfFound:
        return count(select.where_clause) > 0;
      case Only::IfChanged:
        return table.has_pending_changes && count(select.where_clause) > 0;
      case Only::IfNothingFound:
        return count(select.where_clause) == 0;
      case Only::IfFewMatch: {
        const SqlExpr* search = required_search(*select.where_clause);
        const int64_t rows = search ? count(std::nullopt) : 0;
        return rows > 0 && rows >= 3 * count(*search);
      }
      case Only::ByDistance: {
        const SqlExpr* key = sort_expression(select);
        return key && is_distance(*key);
      }
      case Only::WithoutIndex:
        return !table.has_indexes;
      case Only::WithBatches:
        return environment_variable("CORV_BATCH_SCAN") != "0";
    }
    return false;
  };

  static const std::vector<Regexp> kPatterns = [] {
    std::vector<Regexp> patterns;
    for (const Route& route : kRoutes) patterns.push_back(compile(std::string(route.shape)));
    return patterns;
  }();
  const std::string shape = query_shape(select, table.schema, joined);
  for (size_t index = 0; index < kPatterns.size(); ++index) {
    const bool fits = RegexpSearch(kPatterns[index]).matches(shape).value_or(false);
    if (fits && allows(kRoutes[index].only)) return kRoutes[index].name;
  }
  return "";
}

}  // namespace corvane
