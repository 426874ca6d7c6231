// Evaluates clauses that only compare columns with constants, such as `age > 17 and region in (1, 5)`, on the
// columns' one-byte ranks. These decide nearly all rows, so most values needn't be read.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "row_language/code.h"
#include "row_language/lane_filter.h"
#include "row_language/where.h"

namespace zolt::programs {

// A condition on one column, which holds if the value's OrderWord is in one of these sorted ranges.
struct Condition {
  struct Range {
    std::uint64_t first, last;
  };

  ValueLocation column;
  std::vector<Range> ranges;

  bool HoldsFor(std::uint64_t word) const;
};

// The conditions whose conjunction is the clause, or none if the code does anything else.
std::vector<Condition> FindConditions(const Code& code, std::span<const ValueLocation> columns);

// An interval of ranks, initially empty.
struct RankRange {
  std::uint8_t first = 1, last = 0;
};

// Selects the rows of a batch that meet all conditions. Not thread-safe: each thread has its own.
class RankFilter {
 public:
  explicit RankFilter(std::span<const Condition> all) : conditions(all), decisions(all.size()) {}

  // Writes the positions of the selected rows and returns their end. Up to kFilterGroup further elements may
  // be overwritten. Returns null if the ranks of a column aren't available.
  std::uint16_t* Select(const RowBatch& batch, std::uint16_t* selected);

 private:
  // Which ranks decide a condition.
  struct Decision {
    Decision() = default;
    Decision(const Condition& condition, const ValueRanks& itsRanks);

    ValueRanks ranks;  // of the current batch
    std::array<std::uint8_t, 256> marks{};
    // The same as ranges, which suffice for most conditions as they hold for consecutive ranks.
    RankRange selected, possible;
    bool areRanges = true;
  };

  bool DecidePossible(const RowBatch& batch);

  const std::span<const Condition> conditions;
  std::vector<Decision> decisions;
  LaneMarks marks;
  std::size_t pause = 0;  // number of batches that are skipped
};

}  // namespace zolt::programs
