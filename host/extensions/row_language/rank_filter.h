// Rows of clauses that only compare columns with constants, as `age > 17 and region in (1, 5)` does. The
// ranks of values decide nearly all of them, so a byte is read in place of a value.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "host/api/where.h"
#include "host/extensions/row_language/code.h"
#include "host/extensions/row_language/lane_filter.h"

namespace zolt::programs {

// Holds for values whose OrderWord is in one of these ranges, which are in order.
struct Condition {
  struct Range {
    std::uint64_t first, last;
  };

  ValuePlace column;
  std::vector<Range> ranges;

  bool HoldsFor(std::uint64_t word) const;
};

// Those that a row must meet for the clause to select it. None where code does anything else.
std::vector<Condition> FindConditions(const Code& code, std::span<const ValuePlace> columns);

// None at first.
struct RankRun {
  std::uint8_t first = 1, last = 0;
};

// Serves one thread.
class RankFilter {
 public:
  explicit RankFilter(std::span<const Condition> all) : conditions(all), decisions(all.size()) {}

  // Writes the places of selected rows and gives their end; up to kFilterGroup more elements may be
  // overwritten. Null where values have no ranks.
  std::uint16_t* Select(const RowBatch& batch, std::uint16_t* selected);

 private:
  // What ranks say of a condition.
  struct Decision {
    Decision() = default;
    Decision(const Condition& condition, const ValueRanks& itsRanks);

    ValueRanks ranks;  // of the batch
    std::array<std::uint8_t, 256> marks{};
    // The same without a table, as most conditions hold for ranks that follow each other.
    RankRun selected, possible;
    bool areRuns = true;
  };

  bool DecidePossible(const RowBatch& batch);

  const std::span<const Condition> conditions;
  std::vector<Decision> decisions;
  LaneMarks marks;
  std::size_t pause = 0;  // batches for which ranks aren't asked
};

}  // namespace zolt::programs
