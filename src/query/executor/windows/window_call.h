// The window functions: their names, the arguments they take and the types they give.
#pragma once

#include "query/executor/expressions/expression.h"

namespace corvane {

// clang-format off
enum class WindowKind : uint8_t {
  RowNumber, Rank, DenseRank, Ntile, PercentRank, CumeDist,
  Lag, Lead, FirstValue, LastValue, NthValue,
  Sum, Avg, Count, Min, Max,
};
// clang-format on

// A frame begins with its partition. This is where it ends.
enum class FrameEnd : uint8_t { Partition, Row, LastPeer };

struct WindowCall {
  WindowKind kind;
  FrameEnd frame_end;
  std::optional<Expression> value;     // absent for the ranking functions and COUNT(*)
  std::optional<Expression> fallback;  // of LAG and LEAD, for rows that have no such neighbour
  int64_t number = 0;                  // the buckets of NTILE, the distance of LAG and LEAD, the n of NTH_VALUE
  TypePtr type;                        // of the result
};

// Checks the name (as written, in any letter case), the frame and the arguments; COUNT(*) has none. `ordered` says
// whether the window has an ORDER BY.
Result<WindowCall> window_call(std::string_view name, std::vector<Expression> arguments,
                               const std::optional<WindowFrame>& frame, bool ordered);

}  // namespace corvane
