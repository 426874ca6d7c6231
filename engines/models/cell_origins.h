// Where the numbers of a model lie in each cell of a class. If cells lie far apart, sums about one value for
// all lose what the rows of a cell say. So each row loses what the column of its cell can make up for, and
// the fit is turned back afterwards.
#pragma once

#include <cstdint>
#include <limits>
#include <span>
#include <vector>

#include "engines/models/row_values.h"
#include "host/api/interruption.h"

namespace zolt {

// Numbers of a model are those of an effect, known by its number, or else:
inline constexpr std::int32_t kResponseNumbers = -1;  // less the offset

struct NumberRange {
  double low = std::numeric_limits<double>::infinity();
  double high = -std::numeric_limits<double>::infinity();

  bool IsKnown() const { return std::isfinite(high - low); }
  double Width() const { return high - low; }
  void Merge(const NumberRange& other) { low = std::min(low, other.low), high = std::max(high, other.high); }
};

// Of effects with the same class variables one has them: that which the others can be shifted along.
class CellRanges {
 public:
  CellRanges() = default;  // of no numbers
  CellRanges(const ModelDesign& design, std::size_t effect);

  std::span<const std::int32_t> Numbers() const { return numbers; }
  // By the places in Numbers().
  std::span<const NumberRange> Of(std::uint32_t cell) const {
    return std::span(ranges).subspan(cell * numbers.size(), numbers.size());
  }

  // Adds the effects that have one value in each cell.
  void ListFixed(std::vector<std::size_t>& effects) const;

  void Grow(std::size_t cells) {
    AskForRoom(ranges, cells * numbers.size());
    ranges.resize(cells * numbers.size());
  }
  // `cells` has one for each of the `rows`.
  void Add(const RowValues& values, std::span<const std::uint16_t> rows, const std::uint32_t* cells);
  void Merge(std::uint32_t cell, std::span<const NumberRange> other);

 private:
  std::vector<std::int32_t> numbers;
  std::vector<NumberRange> ranges;
};

// What some numbers lose in a row: so many times the intercept, and so many times the column of its cell.
struct CellOrigin {
  double flat = 0, share = 0;
};
struct CellOrigins {
  std::int32_t numbers;
  std::size_t along;  // one of the class effects
  std::vector<CellOrigin> ofCells;
};

// The cells of a class effect.
struct RangesOfEffect {
  std::size_t effect;  // its number in the model
  const CellRanges* ranges;
  std::vector<std::span<const std::uint32_t>> groups;  // the cells of each
};
// Numbers have one such list at most, and those that they are shifted along have none.
std::vector<CellOrigins> FindOrigins(const ModelDesign& design, std::span<const RangesOfEffect> classEffects);

}  // namespace zolt
