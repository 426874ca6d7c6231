// Rows as the design of a model has them: for each effect a value, and the column where it stands.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "engines/models/class_columns.h"
#include "engines/models/row_values.h"

namespace zolt {

// Serves one thread.
class DesignRows {
 public:
  using Numbers = RowValues::Numbers;
  using Places = std::array<std::uint32_t, SelectedRows::kMost>;

  DesignRows(const ModelDesign& itsDesign, const ClassColumns& itsColumns);

  void Read(const SelectedRows& rows);
  // Takes the origins of their cells off the values, the response among them.
  void Shift();
  std::size_t Size() const { return values.Size(); }

  // Flags tell which rows have all that the design needs.
  RowValues values;

  // Of the effects without class variables, which have a column each.
  std::span<const Numbers> Plain() const { return plain; }
  // Of the others, in the order of ClassColumns: values, and columns counted from the first one of a group's
  // class columns. kNoGroup stands for levels that aren't in the design.
  std::span<const Numbers> Classes() const { return classes; }
  std::span<const Places> ClassPlaces() const { return places; }

 private:
  void Multiply(std::size_t effect, Numbers& product) const;
  Numbers& NumbersOf(std::int32_t effect);
  void FillMissing(const SelectedRows& rows);

  const ModelDesign& design;
  const ClassColumns& columns;
  std::vector<GroupKeys> cells;     // of the class effects
  std::optional<GroupKeys> groups;  // of the means that stand for missing numbers
  std::vector<Numbers> plain, classes;
  std::vector<Places> cellsOfRows, places;
};

}  // namespace zolt
