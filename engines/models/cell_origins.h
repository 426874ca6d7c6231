// Avoids loss of precision where the values of a variable cluster far apart in the cells of a class: sums
// about a single centre would lose the variation within cells. So an origin is subtracted within each cell,
// as far as the class columns of the design can compensate for that, and the fit is transformed back
// afterwards.
#pragma once

#include <cstdint>
#include <limits>
#include <span>
#include <vector>

#include "engines/models/row_values.h"
#include "host/api/interruption.h"

namespace zolt {

// A variable is identified by the number of its effect, or by this constant for the response minus the
// offset.
inline constexpr std::int32_t kResponse = -1;

struct NumberRange {
  double low = std::numeric_limits<double>::infinity();
  double high = -std::numeric_limits<double>::infinity();

  bool IsKnown() const { return std::isfinite(high - low); }
  double Width() const { return high - low; }
  void Merge(const NumberRange& other) { low = std::min(low, other.low), high = std::max(high, other.high); }
};

// The ranges of variables in the cells of a class effect. Among the effects with the same class variables,
// only one stores them: the one along whose columns the others can be shifted.
class CellRanges {
 public:
  CellRanges() = default;  // without variables
  CellRanges(const ModelDesign& design, std::size_t effect);

  std::span<const std::int32_t> Variables() const { return variables; }
  // The ranges in a cell, in the order of Variables().
  std::span<const NumberRange> Of(std::uint32_t cell) const {
    return std::span(ranges).subspan(cell * variables.size(), variables.size());
  }

  // Appends the effects that are constant within each cell.
  void ListFixed(std::vector<std::size_t>& effects) const;

  void Grow(std::size_t cells) {
    CheckCapacity(ranges, cells * variables.size());
    ranges.resize(cells * variables.size());
  }
  // `cells` has the cell of each of the `rows`.
  void Add(const RowValues& values, std::span<const std::uint16_t> rows, const std::uint32_t* cells);
  void Merge(std::uint32_t cell, std::span<const NumberRange> other);

 private:
  std::vector<std::int32_t> variables;
  std::vector<NumberRange> ranges;
};

// The amount subtracted in a cell: `flat` times the intercept column plus `share` times the column of the
// cell.
struct CellOrigin {
  double flat = 0, share = 0;
};
// What is subtracted from a variable in each cell.
struct CellOrigins {
  std::int32_t variable;
  std::size_t along;  // index of the class effect whose columns compensate
  std::vector<CellOrigin> ofCells;
};

// A class effect with its cells.
struct RangesOfEffect {
  std::size_t effect;  // number in the model
  const CellRanges* ranges;
  std::vector<std::span<const std::uint32_t>> groups;  // the cells of each group
};
// Returns at most one list of origins per variable, and none for the variables along which others are
// shifted.
std::vector<CellOrigins> FindOrigins(const ModelDesign& design, std::span<const RangesOfEffect> classEffects);

}  // namespace zolt
