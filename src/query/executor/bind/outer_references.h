// The columns of outer rows that a subquery refers to, and what they stand for in one run of it.
#pragma once

#include "query/executor/bind/scope.h"
#include "query/executor/expressions/node.h"

namespace corvane {

struct References {
  Names names;
  Nodes columns;                                        // of the query around the subquery, beside their names
  std::vector<std::pair<std::string, ArrayPtr>> fixed;  // to a query further out, whose row is known by now

  const ArrayPtr* fixed_value(std::string_view name) const;
  // In `names`, or their number.
  size_t position(std::string_view name) const { return std::ranges::find(names, name) - names.begin(); }
};

// Finds them while the subquery is bound for the first time, with NULL in every column.
class ReferenceFinder final : public OuterRow {
 public:
  ReferenceFinder(const Scope& scope, References& found) : scope_(scope), found_(found) {}

  OuterValue find(std::string_view reference) override;

 private:
  const Scope& scope_;
  References& found_;
};

// For a run with the values of one row.
class OuterValues final : public OuterRow {
 public:
  // Without `row` only the fixed ones have a value.
  OuterValues(const References& references, arrow::ArrayVector row) : references_(references), row_(std::move(row)) {}

  bool is_row_used() const { return is_row_used_; }

  OuterValue find(std::string_view reference) override;

 private:
  const References& references_;
  arrow::ArrayVector row_;
  std::atomic<bool> is_row_used_ = false;
};

// For a run with the values of many rows: they are the columns of one more source in the subquery's FROM.
class OuterSource final : public OuterRow {
 public:
  OuterSource(const References& references, std::shared_ptr<const CollectedRows> rows, bool needs_one_row_of_each)
      : references_(references), rows_(std::move(rows)), needs_one_row_of_each_(needs_one_row_of_each) {}

  OuterValue find(std::string_view reference) override;
  std::shared_ptr<const CollectedRows> all_rows() const override { return rows_; }
  bool needs_one_row_of_each() const override { return needs_one_row_of_each_; }
  OuterRow* inside_source() override { return &inside_; }
  bool was_read_inside() override { return inside_.is_read.exchange(false); }

 private:
  struct Inside final : OuterRow {
    explicit Inside(OuterSource& source) : source(source) {}
    OuterValue find(std::string_view reference) override;

    OuterSource& source;
    std::atomic<bool> is_read = false;
  };

  const References& references_;
  const std::shared_ptr<const CollectedRows> rows_;
  const bool needs_one_row_of_each_;
  Inside inside_{*this};
};

}  // namespace corvane
