// The syntax tree of the SQL dialect: plain owned data, at most `kMaxTreeDepth` levels deep, so any walk may recurse.
//
// Each struct names its fields once, in a `TREE_NODE` line. Copying, equality, debug text, JSON, traversal and
// rewriting all come from that. Names and order are those of the JSON in which views are stored: they cannot change.
#pragma once

#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "data/column_type.h"
#include "data/value.h"
#include "query/ast/tree_node.h"
#include "storage/schema.h"

namespace corvane {

inline constexpr size_t kMaxTreeDepth = 1000;
// How many nodes may be added to a statement by copying: operands that stand twice, queries in the place of names.
inline constexpr size_t kMaxCopiedNodes = 100'000;

struct SqlExpr;
struct SqlStatement;
struct SelectStatement;
struct OrderByClause;
class FtsDocuments;  // both defined by text search; a null pointer to one holds no row
class FtsScores;

using Names = std::vector<std::string>;
using OptionalName = std::optional<std::string>;
using OptionList = std::vector<std::pair<std::string, std::string>>;

TREE_ENUM(BinaryOperator, Eq, NotEq, Lt, Le, Gt, Ge, And, Or, Add, Sub, Mul, Div, Mod)
TREE_ENUM(UnaryOperator, Not, Minus)
TREE_ENUM(AggregateFunction, Count, Sum, Avg, Min, Max)
TREE_ENUM(JoinType, Inner, Left, Right, Full, Cross, Semi, Anti)
TREE_ENUM(SetOperation, Union, Intersect, Except)
template <>
inline constexpr auto kEnumNames<DataType> = std::to_array(kDataTypeNames);
template <>
inline constexpr auto kEnumNames<DefaultFunctionKind> = CORVANE_NAMES(CurrentDate, CurrentTimestamp, UnixTimestamp);

// "COUNT", "SUM", "AVG", "MIN" or "MAX".
std::string_view name_of(AggregateFunction function);

// clang-format off
namespace bound {
struct UnboundedPreceding { TREE_UNIT(UnboundedPreceding) };
struct Preceding { int64_t offset; TREE_WRAPPER(Preceding, offset) };
struct CurrentRow { TREE_UNIT(CurrentRow) };
struct Following { int64_t offset; TREE_WRAPPER(Following, offset) };
struct UnboundedFollowing { TREE_UNIT(UnboundedFollowing) };
}  // namespace bound

TREE_CHOICE(FrameBound, bound::UnboundedPreceding, bound::Preceding, bound::CurrentRow, bound::Following,
            bound::UnboundedFollowing)

struct WindowFrame { bool rows; FrameBound start, end; TREE_NODE(WindowFrame, rows, start, end) };

namespace expr {
struct Column { std::string name; TREE_WRAPPER(Column, name) };  // as written, a qualifier included
struct Literal { Value value; TREE_WRAPPER(Literal, value) };
struct BinaryOp { Box<SqlExpr> left; BinaryOperator op; Box<SqlExpr> right; TREE_NODE(BinaryOp, left, op, right) };
struct UnaryOp { UnaryOperator op; Box<SqlExpr> expr; TREE_NODE(UnaryOp, op, expr) };
struct Like { std::string column, pattern; bool negated; TREE_NODE(Like, column, pattern, negated) };
struct Regexp { std::string column, pattern; bool negated; TREE_NODE(Regexp, column, pattern, negated) };
struct In { std::string column; std::vector<Value> values; bool negated; TREE_NODE(In, column, values, negated) };
struct InSubquery {
  std::string column; Box<SelectStatement> stmt; bool negated;
  TREE_NODE(InSubquery, column, stmt, negated)
};
struct ExistsSubquery { Box<SelectStatement> stmt; TREE_NODE(ExistsSubquery, stmt) };
struct ScalarSubquery { Box<SelectStatement> stmt; TREE_NODE(ScalarSubquery, stmt) };
struct Case {
  std::vector<std::pair<SqlExpr, SqlExpr>> when_then; std::optional<Box<SqlExpr>> else_expr;
  TREE_NODE(Case, when_then, else_expr)
};
struct Between {
  std::string column; Box<SqlExpr> low, high; bool negated;
  TREE_NODE(Between, column, low, high, negated)
};
struct IsNull { std::string column; bool negated; TREE_NODE(IsNull, column, negated) };
struct FtsMatch { std::string query; bool fuzzy; TREE_NODE(FtsMatch, query, fuzzy) };
struct FtsResolved { std::shared_ptr<const FtsDocuments> doc_ids; TREE_NODE(FtsResolved, doc_ids) };
struct FtsScore { OptionalName query; TREE_NODE(FtsScore, query) };
struct FtsScoreResolved { std::shared_ptr<const FtsScores> scores; TREE_NODE(FtsScoreResolved, scores) };
struct Function { std::string name; std::vector<SqlExpr> args; TREE_NODE(Function, name, args) };
struct Variable { std::string name; TREE_WRAPPER(Variable, name) };
struct Cast { Box<SqlExpr> expr; DataType data_type; TREE_NODE(Cast, expr, data_type) };
struct Paren { Box<SqlExpr> inner; TREE_WRAPPER(Paren, inner) };
struct ArrayIndex { Box<SqlExpr> array, index; TREE_NODE(ArrayIndex, array, index) };
struct ArrayLiteral { std::vector<double> values; TREE_WRAPPER(ArrayLiteral, values) };
struct TopkDistance {
  std::string col; std::vector<double> query; uint64_t k; std::string metric;
  TREE_NODE(TopkDistance, col, query, k, metric)
};
struct ExplodeRename { Box<SqlExpr> inner; Names names; TREE_NODE(ExplodeRename, inner, names) };
struct Window {
  std::string name; std::vector<SqlExpr> args; Names partition_by; std::vector<OrderByClause> order_by;
  std::optional<WindowFrame> frame;
  TREE_NODE(Window, name, args, partition_by, order_by, frame)
};
}  // namespace expr

TREE_CHOICE(SqlExpr, expr::Column, expr::Literal, expr::BinaryOp, expr::UnaryOp, expr::Like, expr::Regexp, expr::In,
            expr::InSubquery, expr::ExistsSubquery, expr::ScalarSubquery, expr::Case, expr::Between, expr::IsNull,
            expr::FtsMatch, expr::FtsResolved, expr::FtsScore, expr::FtsScoreResolved, expr::Function, expr::Variable,
            expr::Cast, expr::Paren, expr::ArrayIndex, expr::ArrayLiteral, expr::TopkDistance, expr::ExplodeRename,
            expr::Window)

struct OrderByClause {
  std::string column;  // for an expression, its display name
  bool descending = false;
  std::optional<bool> nulls_first;
  std::optional<SqlExpr> expr;  // absent for a plain column
  TREE_NODE(OrderByClause, column, descending, nulls_first, expr)
};

namespace item {
struct All { OptionalName table; TREE_WRAPPER(All, table) };  // `*` or `a.*`; without a table it is written as a unit
struct AllExclude { Names columns; TREE_WRAPPER(AllExclude, columns) };
struct AllReplace { std::vector<std::pair<SqlExpr, std::string>> replacements; TREE_WRAPPER(AllReplace, replacements) };
struct Columns { std::string pattern; TREE_WRAPPER(Columns, pattern) };
struct Column { std::string name; TREE_WRAPPER(Column, name) };
struct ColumnAlias { std::string column, alias; TREE_NODE(ColumnAlias, column, alias) };
struct Aggregate {
  AggregateFunction func; OptionalName column; bool distinct; OptionalName alias;
  TREE_NODE(Aggregate, func, column, distinct, alias)
};
struct Expression { SqlExpr expr; OptionalName alias; TREE_NODE(Expression, expr, alias) };
struct WindowFunction {
  std::string name; Names args, partition_by; std::vector<OrderByClause> order_by; OptionalName alias;
  std::optional<SqlExpr> wrapper; std::optional<WindowFrame> frame;
  TREE_NODE(WindowFunction, name, args, partition_by, order_by, alias, wrapper, frame)
};
}  // namespace item

TREE_CHOICE(SelectColumn, item::All, item::AllExclude, item::AllReplace, item::Columns, item::Column, item::ColumnAlias,
            item::Aggregate, item::Expression, item::WindowFunction)
// `*` in any of its forms, COLUMNS included.
inline bool is_star(const SelectColumn& item) {
  return item.is<item::All, item::AllExclude, item::AllReplace, item::Columns>();
}

namespace from {
struct Table { std::string table; OptionalName alias; TREE_NODE(Table, table, alias) };
struct Subquery { Box<SqlStatement> stmt; std::string alias; TREE_NODE(Subquery, stmt, alias) };
struct TableFunction {
  std::string func, file; OptionList options; OptionalName alias;
  TREE_NODE(TableFunction, func, file, options, alias)
};
struct TopkDistance {
  std::string col; std::vector<double> query; uint64_t k; std::string metric; OptionalName alias;
  TREE_NODE(TopkDistance, col, query, k, metric, alias)
};
struct DirectFile { std::string file; OptionalName alias; TREE_NODE(DirectFile, file, alias) };
struct LateralExplode {
  SqlExpr expr; std::string table_alias, column_alias; bool outer;
  TREE_NODE(LateralExplode, expr, table_alias, column_alias, outer)
};
struct LateralPosExplode {
  SqlExpr expr; std::string table_alias, position_alias, column_alias; bool outer;
  TREE_NODE(LateralPosExplode, expr, table_alias, position_alias, column_alias, outer)
};
struct LateralStack {
  uint64_t rows; std::vector<SqlExpr> values; std::string table_alias; Names column_aliases;
  TREE_NODE(LateralStack, rows, values, table_alias, column_aliases)
};
}  // namespace from

TREE_CHOICE(FromItem, from::Table, from::Subquery, from::TableFunction, from::TopkDistance, from::DirectFile,
            from::LateralExplode, from::LateralPosExplode, from::LateralStack)

// Without a written ON, `on` is the literal true.
struct JoinClause { JoinType join_type; FromItem right; SqlExpr on; TREE_NODE(JoinClause, join_type, right, on) };

struct SelectStatement {
  bool distinct = false;
  std::optional<Names> distinct_on;
  std::vector<SelectColumn> columns;
  std::optional<FromItem> from;
  std::vector<JoinClause> joins;  // lateral views too
  std::optional<SqlExpr> where_clause;
  Names group_by;                                      // for an expression, its display name
  std::vector<std::optional<SqlExpr>> group_by_exprs;  // beside `group_by`; absent for a plain column
  std::optional<SqlExpr> having;
  std::vector<OrderByClause> order_by;
  std::optional<uint64_t> limit, offset;
  std::optional<std::pair<std::string, uint64_t>> window_row_number_limit;
  std::optional<std::vector<std::vector<uint64_t>>> grouping_sets;  // positions in `group_by`
  TREE_NODE(SelectStatement, distinct, distinct_on, columns, from, joins, where_clause, group_by, group_by_exprs, having,
            order_by, limit, offset, window_row_number_limit, grouping_sets)
};

// Chains lean left. ORDER BY, LIMIT and OFFSET apply to the combined rows.
struct UnionStatement {
  Box<SqlStatement> left, right; bool all; SetOperation set_op; std::vector<OrderByClause> order_by;
  std::optional<uint64_t> limit, offset;
  TREE_NODE(UnionStatement, left, right, all, set_op, order_by, limit, offset)
};

namespace constraint {
struct NotNull { TREE_UNIT(NotNull) };
struct PrimaryKey { TREE_UNIT(PrimaryKey) };
struct Unique { TREE_UNIT(Unique) };
struct Default { Value value; TREE_WRAPPER(Default, value) };
struct DefaultFunction { DefaultFunctionKind kind; TREE_WRAPPER(DefaultFunction, kind) };
struct Check { std::string condition; TREE_WRAPPER(Check, condition) };
struct ForeignKey { std::string ref_table, ref_column; TREE_NODE(ForeignKey, ref_table, ref_column) };
struct Autoincrement { TREE_UNIT(Autoincrement) };
}  // namespace constraint

TREE_CHOICE(ColumnConstraintKind, constraint::NotNull, constraint::PrimaryKey, constraint::Unique, constraint::Default,
            constraint::DefaultFunction, constraint::Check, constraint::ForeignKey, constraint::Autoincrement)

struct ColumnDef {
  std::string name; DataType data_type; std::vector<ColumnConstraintKind> constraints;
  TREE_NODE(ColumnDef, name, data_type, constraints)
};

namespace alter {
struct AddColumn {
  std::string name; DataType data_type;
  OptionalName check = {};  // only PostgreSQL's clients have one, and no stored tree
  TREE_NODE(AddColumn, name, data_type)
};
struct DropColumn { std::string name; TREE_NODE(DropColumn, name) };
struct RenameColumn { std::string old_name, new_name; TREE_NODE(RenameColumn, old_name, new_name) };
}  // namespace alter

TREE_CHOICE(AlterTableOp, alter::AddColumn, alter::DropColumn, alter::RenameColumn)

namespace cell {
struct Value { corvane::Value value; TREE_WRAPPER(Value, value) };
struct Default { TREE_UNIT(Default) };
}  // namespace cell

TREE_CHOICE(InsertValue, cell::Value, cell::Default)

using InsertRows = std::vector<std::vector<InsertValue>>;
using Assignments = std::vector<std::pair<std::string, SqlExpr>>;

namespace statement {
struct Select { SelectStatement select; TREE_WRAPPER(Select, select) };
struct Union { UnionStatement compound; TREE_WRAPPER(Union, compound) };
struct CreateView { std::string name; SelectStatement stmt; TREE_NODE(CreateView, name, stmt) };
struct DropView { std::string name; TREE_NODE(DropView, name) };
struct CreateTable {
  std::string table; std::vector<ColumnDef> columns; bool if_not_exists, temp;
  TREE_NODE(CreateTable, table, columns, if_not_exists, temp)
};
struct DropTable { std::string table; bool if_exists; TREE_NODE(DropTable, table, if_exists) };
struct AlterTable { std::string table; AlterTableOp operation; TREE_NODE(AlterTable, table, operation) };
struct TruncateTable { std::string table; TREE_NODE(TruncateTable, table) };
struct CreateIndex {
  std::string name, table; Names columns; bool unique; OptionalName index_type; bool if_not_exists;
  TREE_NODE(CreateIndex, name, table, columns, unique, index_type, if_not_exists)
};
struct DropIndex { std::string name, table; bool if_exists; TREE_NODE(DropIndex, name, table, if_exists) };
struct Insert {
  std::string table; std::optional<Names> columns; InsertRows values;
  TREE_NODE(Insert, table, columns, values)
};
struct InsertOnConflict {
  std::string table; std::optional<Names> columns; InsertRows values; Names conflict_columns;
  std::optional<Assignments> do_update;  // absent for DO NOTHING
  TREE_NODE(InsertOnConflict, table, columns, values, conflict_columns, do_update)
};
struct InsertSelect {
  std::string table; std::optional<Names> columns; Box<SqlStatement> query;
  TREE_NODE(InsertSelect, table, columns, query)
};
struct InsertOverwrite {
  std::string table; std::vector<std::pair<std::string, Value>> partition; Box<SqlStatement> query;
  TREE_NODE(InsertOverwrite, table, partition, query)
};
struct HiveMultiInsert { std::vector<SqlStatement> inserts; TREE_NODE(HiveMultiInsert, inserts) };
struct CreateTableAs {
  std::string table; Box<SqlStatement> query; bool if_not_exists, temp;
  TREE_NODE(CreateTableAs, table, query, if_not_exists, temp)
};
struct Explain { Box<SqlStatement> stmt; bool analyze; TREE_NODE(Explain, stmt, analyze) };
struct Delete { std::string table; std::optional<SqlExpr> where_clause; TREE_NODE(Delete, table, where_clause) };
struct Update {
  std::string table; Assignments assignments; std::optional<SqlExpr> where_clause;
  TREE_NODE(Update, table, assignments, where_clause)
};
// One entry of a WITH list; `main` holds the next entry, and at last the statement.
struct Cte {
  std::string name; Names column_aliases; Box<SqlStatement> body, main; bool recursive;
  TREE_NODE(Cte, name, column_aliases, body, main, recursive)
};
struct BeginTransaction { bool read_only; TREE_NODE(BeginTransaction, read_only) };
struct Commit { TREE_UNIT(Commit) };
struct Rollback { TREE_UNIT(Rollback) };
struct Savepoint { std::string name; TREE_NODE(Savepoint, name) };
struct ReleaseSavepoint { std::string name; TREE_NODE(ReleaseSavepoint, name) };
struct RollbackToSavepoint { std::string name; TREE_NODE(RollbackToSavepoint, name) };
struct AnalyzeTable { std::string table; TREE_NODE(AnalyzeTable, table) };
struct CopyToParquet { std::string table, file_path; TREE_NODE(CopyToParquet, table, file_path) };
struct CopyExport {
  std::string table, file_path, format; OptionList options;
  TREE_NODE(CopyExport, table, file_path, format, options)
};
struct CopyFromParquet { std::string table, file_path; TREE_NODE(CopyFromParquet, table, file_path) };
struct CopyImport {
  std::string table, file_path, format; OptionList options;
  TREE_NODE(CopyImport, table, file_path, format, options)
};
struct SetVariable { std::string name; Value value; TREE_NODE(SetVariable, name, value) };
struct ResetVariable { std::string name; TREE_NODE(ResetVariable, name) };
struct Reindex { std::string table; TREE_NODE(Reindex, table) };
struct Pragma { std::string name; OptionalName arg; TREE_NODE(Pragma, name, arg) };
struct CreateFtsIndex {
  std::string table; std::optional<Names> fields; bool lazy_load; uint64_t cache_size;
  TREE_NODE(CreateFtsIndex, table, fields, lazy_load, cache_size)
};
struct DropFtsIndex { std::string table; TREE_NODE(DropFtsIndex, table) };
struct AlterFtsIndexDisable { std::string table; TREE_NODE(AlterFtsIndexDisable, table) };
struct AlterFtsIndexEnable { std::string table; TREE_NODE(AlterFtsIndexEnable, table) };
struct ShowTables { TREE_UNIT(ShowTables) };
struct ShowDatabases { TREE_UNIT(ShowDatabases) };
struct ShowColumns { std::string table; TREE_NODE(ShowColumns, table) };
struct Describe { std::string table; TREE_NODE(Describe, table) };
struct ShowFtsIndexes { TREE_UNIT(ShowFtsIndexes) };
}  // namespace statement

TREE_CHOICE(SqlStatement, statement::Select, statement::Union, statement::CreateView, statement::DropView,
            statement::CreateTable, statement::DropTable, statement::AlterTable, statement::TruncateTable,
            statement::CreateIndex, statement::DropIndex, statement::Insert, statement::InsertOnConflict,
            statement::InsertSelect, statement::InsertOverwrite, statement::HiveMultiInsert, statement::CreateTableAs,
            statement::Explain, statement::Delete, statement::Update, statement::Cte, statement::BeginTransaction,
            statement::Commit, statement::Rollback, statement::Savepoint, statement::ReleaseSavepoint,
            statement::RollbackToSavepoint, statement::AnalyzeTable, statement::CopyToParquet, statement::CopyExport,
            statement::CopyFromParquet, statement::CopyImport, statement::SetVariable, statement::ResetVariable,
            statement::Reindex, statement::Pragma, statement::CreateFtsIndex, statement::DropFtsIndex,
            statement::AlterFtsIndexDisable, statement::AlterFtsIndexEnable, statement::ShowTables,
            statement::ShowDatabases, statement::ShowColumns, statement::Describe, statement::ShowFtsIndexes)
// clang-format on

}  // namespace corvane
