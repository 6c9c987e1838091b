// What is known of a subquery in an expression once it is bound, and one run of it.
#pragma once

#include "data/keys/row_lists.h"
#include "query/executor/bind/outer_references.h"

namespace corvane {

enum class SubqueryUse : uint8_t { Exists, In, Scalar };

struct Subquery {
  SubqueryUse use;
  SelectStatement select;
  OpenSubquery open;
  QueryContext& context;
  References references;
  NodePtr value;  // what is taken from its rows: the first column, for IN as a key. Null for EXISTS.
  std::optional<double> rows_for_all_keys = {};  // how many plan 4 reads, where that is possible and they are few
  bool can_fail = false;                         // at a row, by its value or a condition

  bool is_correlated() const { return !references.columns.empty(); }
  // Of the expression that it stands for.
  TypePtr type() const { return use == SubqueryUse::Scalar ? value->type() : arrow::boolean(); }

  // The values of `asked`, which is `select` or made from it, for one outer row; for EXISTS as many NULLs. All but IN
  // have at most one.
  Result<ArrayPtr> run(const SelectStatement& asked, OuterValues& outer) const;
  Result<ArrayPtr> run(const SelectStatement& asked, arrow::ArrayVector row) const;
  // What EXISTS or a scalar subquery makes of the answer of `run`.
  Result<ArrayPtr> as_one_row(const ArrayPtr& answer) const;

  Result<ArrayPtr> values_in(const BatchPtr& batch) const;
  // Numbers the sets of values in the columns of outer rows. Those with 0.0 and with -0.0 may have other answers.
  Result<KeyBatch> distinct_rows(arrow::ArrayVector outer) const;
  // An outer row with NULL in each column.
  Result<arrow::ArrayVector> row_of_nulls() const;
};

// The rows of one run, found by their keys, which match as by `=`. Immutable.
class SubqueryAnswers {
 public:
  // The keys are computed over the rows of `source`. `otherwise` is the value for a key without rows, if there is one;
  // else it is null or empty.
  static Result<SubqueryAnswers> collect(const Subquery& subquery, SourcePtr source, Nodes inner_keys,
                                         const ArrayPtr& otherwise);

  // For each outer row, given its keys, what the subquery stands for. `operand` is that of IN.
  Result<ArrayPtr> look_up(arrow::ArrayVector keys, const ArrayPtr& operand) const;

 private:
  struct Values {
    RowKeys keys;
    ArrayPtr of_keys;                   // by the number of the key, and that for a key without rows last
    std::optional<Bitmap> is_repeated;  // likewise; nothing when no key is
    MemoryReservation reservation;

    Result<ArrayPtr> look_up(const arrow::ArrayVector& sought) const;
  };

  SubqueryAnswers(SubqueryUse use, std::variant<RowLists, Values> table) : use_(use), table_(std::move(table)) {}

  SubqueryUse use_;
  std::variant<RowLists, Values> table_;  // the keys alone where the rows have no other values
};

Failure more_than_one_row();

std::vector<TypePtr> types_of(const Nodes& nodes);
// A value of each node for each row.
Result<arrow::ArrayVector> arrays_of(const Nodes& nodes, const Rows& rows);

}  // namespace corvane
