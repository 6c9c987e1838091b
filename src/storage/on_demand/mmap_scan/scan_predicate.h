// The condition of a scan.
#pragma once

#include <functional>

#include "base/functional.h"
#include "data/predicates/column_predicate.h"
#include "storage/row_changes.h"

namespace corvane {

// A condition over the columns of a source, which rules out whole row groups by their zone maps and tests the others
// before their remaining columns are decoded. A row passes where the condition is true, not where it is NULL.
// Columns are numbered as in the source's whole schema: for a table, `_id` is 0.
class ScanPredicate {
 public:
  // Gets the columns that it named, in their order, and gives the rows that pass. It is called from many threads, and
  // asked only about rows that passed what stands before it in an `all_of`, unless it `is_light`: then it never fails,
  // and costs little.
  using Function = std::function<Result<Bitmap>(const BatchPtr&)>;

  // Every row.
  ScanPredicate();

  static ScanPredicate test(int column, ColumnPredicate test);
  static ScanPredicate function(std::vector<int> columns, Function function, bool is_light = false);
  // Ranges of numbers come first, as they are tested fastest, and keys of a join before light functions.
  static ScanPredicate all_of(std::vector<ScanPredicate> conditions);
  static ScanPredicate any_of(std::vector<ScanPredicate> conditions);

  bool keeps_all() const;
  std::vector<int> columns() const;

  // For sources that are no table: which of `rows` rows pass, given a way to get each column.
  Result<Selection> match(int64_t rows, const std::function<Result<ArrayPtr>(int column)>& column_of) const;
  // False only when no row can pass, given the least and greatest value of each column where they are known.
  using Extremes = std::optional<std::pair<Value, Value>>;
  bool may_match(FunctionRef<Extremes(int column)> extremes_of) const;
  // What is left to test, where every value of a column lies between its extremes: none of them is NULL or NaN.
  ScanPredicate undecided(FunctionRef<Extremes(int column)> extremes_of) const;

  // The columns of one batch.
  class Columns {
   public:
    // The listed rows, or all without a list. Where `nulls_only` is set, nothing but the validity is looked at.
    virtual Result<ArrayPtr> read(int column, const Selection* rows, bool nulls_only) = 0;
    // Those of all rows for which `test` is true.
    virtual Result<Bitmap> passing(int column, const ColumnPredicate& test) {
      return test.passing(*TRY(read(column, nullptr, test.is_about_null())));
    }

   protected:
    ~Columns() = default;
  };
  // Clears the bits of the rows that do not pass. Once few are left, only those are read.
  Status narrow(Bitmap& rows, Columns& columns) const;

  // A condition that reads `column IN (values) AND rest`.
  struct Lookup;
  std::optional<Lookup> as_lookup(int column) const;

 private:
  struct Node;

  explicit ScanPredicate(Node node);
  static void add_term(ScanPredicate term, std::vector<ScanPredicate>& terms);

  std::shared_ptr<const Node> node_;  // null for every row
};

struct ScanPredicate::Lookup {
  std::span<const int64_t> values;  // ascending; they belong to the whole condition
  ScanPredicate rest;
};

}  // namespace corvane
