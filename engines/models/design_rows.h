// Reads rows as the design of a model: for each effect a value and its column.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "engines/models/class_columns.h"
#include "engines/models/row_values.h"

namespace zolt {

// Reads the columns of the design. Not thread-safe.
class DesignRows {
 public:
  using Numbers = RowValues::Numbers;
  using Places = std::array<std::uint32_t, SelectedRows::kMost>;

  DesignRows(const ModelDesign& itsDesign, const ClassColumns& itsColumns);

  void Read(const SelectedRows& rows);
  // Subtracts the origins of the rows' cells, also from the response.
  void Shift();
  std::size_t Size() const { return values.Size(); }

  // Its flags tell which rows have all values that the design needs.
  RowValues values;

  // The values of effects without class variables, which have a single column each.
  std::span<const Numbers> Plain() const { return plain; }
  // The values and columns of the class effects, in the order of ClassColumns. Columns are counted from the
  // first class column of the group; kNoGroup is a combination of levels that isn't in the design.
  std::span<const Numbers> Classes() const { return classes; }
  std::span<const Places> ClassPlaces() const { return places; }

 private:
  void Multiply(std::size_t effect, Numbers& product) const;
  Numbers& NumbersOf(std::int32_t effect);
  void FillMissing(const SelectedRows& rows);

  const ModelDesign& design;
  const ClassColumns& columns;
  std::vector<GroupKeys> cells;     // of the class effects
  std::optional<GroupKeys> groups;  // for mean imputation
  std::vector<Numbers> plain, classes;
  std::vector<Places> cellsOfRows, places;
};

}  // namespace zolt
