// Rows that an operator holds as whole columns, to reach any of them by number.
#pragma once

#include "query/executor/expressions/expression.h"

namespace corvane {

inline constexpr uint32_t kNoRow = UINT32_MAX;

// Fails when there are too many rows to number.
Status check_holdable(uint64_t rows);

// `pieces` as one column. Text stays dictionary-encoded, under one dictionary, where the pieces are dictionary-encoded
// and that saves work. Text of any size fits; see `line_up`.
Result<ArrayPtr> hold(const TypePtr& type, const arrow::ArrayVector& pieces);
Result<ArrayPtr> materialize_column(const arrow::Schema& schema, const Batches& batches, int column);
Result<BatchPtr> hold(const SchemaPtr& schema, const Batches& batches);

// All rows of `source`, for a plan that expects few: nothing where they are more than `most`, or the budget has no room
// for them.
Result<std::optional<Batches>> collect_few(SourcePtr source, double most, MemoryReservation& reservation,
                                           const QueryContext& context);

// A whole column, from which rows are taken again and again.
class MaterializedColumn {
 public:
  MaterializedColumn() = default;
  explicit MaterializedColumn(ArrayPtr values);

  const ArrayPtr& values() const { return values_; }
  // How many of `rows`, from the first on, `gather` can put into one array.
  size_t fitting_rows(RowSpan rows) const;
  // NULL for `kNoRow`. Text comes dictionary-encoded, so that a long one is not copied for each row that gets it.
  Result<ArrayPtr> gather(RowSpan rows) const;

 private:
  ArrayPtr values_;
  ArrayPtr entries_;  // plain text without its NULLs, as the one dictionary of all that is gathered
};

// The values of each expression over each batch, computed on all cores.
Result<std::vector<arrow::ArrayVector>> evaluate_all(std::span<const Expression> expressions, const Batches& batches);
// The values of the first expression for all rows, then those of the next, as one column.
Result<ArrayPtr> hold_values(std::span<const Expression> expressions, const Batches& batches,
                             MemoryReservation& reservation);
std::vector<TypePtr> types_of(std::span<const Expression> expressions);

// `schema`, then a field without a name for each type.
SchemaPtr with_columns(const arrow::Schema& schema, std::span<const TypePtr> types);

// One run whose pieces `make_piece` builds when they are read. It is called from many threads.
SourcePtr generated(SchemaPtr schema, size_t pieces, std::function<Result<BatchPtr>(size_t piece)> make_piece);
SourcePtr generated_in_batches(SchemaPtr schema, size_t pieces,
                               std::function<Status(size_t piece, BatchSink)> make_piece);

}  // namespace corvane
