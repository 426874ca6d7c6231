/*
 * Evaluates batches of rows as design columns. Read computes a value per effect and, for effects
 * with class variables, the column in the row's group that the value belongs to; it also replaces
 * missing numbers once the means are known. Shift then subtracts the origins in place, so it must
 * run once after each Read that needs it.
 */
#include "engines/models/design_rows.h"

#include <algorithm>
#include <cmath>

#include "host/api/missing.h"
#include "numeric/linear/constant_columns.h"

namespace zolt {

DesignRows::DesignRows(const ModelDesign& itsDesign, const ClassColumns& itsColumns)
    : values(itsDesign),
      design(itsDesign),
      columns(itsColumns),
      plain(itsDesign.effects.Effects().size() - itsColumns.Effects().size()),
      classes(itsColumns.Effects().size()),
      cellsOfRows(classes.size()),
      places(classes.size()) {
  // Find adds combinations it hasn't met, so this object searches its own copies and leaves the
  // tables of the design unchanged.
  for (const ClassColumns::Effect& effect : columns.Effects()) cells.push_back(effect.cells);
  if (design.means) groups = design.means->groups;
}

void DesignRows::Read(const SelectedRows& rows) {
  values.Read(rows);
  std::size_t nextPlain = 0, nextClass = 0;
  const auto& effects = design.effects.Effects();
  for (std::size_t i = 0; i < effects.size(); ++i) {
    if (effects[i]->classVars.empty()) {
      Multiply(i, plain[nextPlain++]);
      continue;
    }
    Multiply(i, classes[nextClass]);
    Places &found = cellsOfRows[nextClass], &itsPlaces = places[nextClass];
    cells[nextClass].Find(rows, found.data());
    const std::vector<std::int32_t>& itsColumns = columns.Effects()[nextClass++].columns;
    for (std::size_t row = 0; row < rows.Size(); ++row) {
      // New combinations are numbered after those of the design, so they lie beyond its columns.
      if (found[row] >= itsColumns.size()) {  // the combination isn't in the design
        itsPlaces[row] = kNoGroup;
        values.flags[row] |= row_flag::noLevel;
      } else {
        itsPlaces[row] = static_cast<std::uint32_t>(itsColumns[found[row]]);
      }
    }
  }
  // Means of class columns are looked up by place, so all places must be known by now.
  if (groups) FillMissing(rows);
}

void DesignRows::Shift() {
  for (const auto& [variable, along, origins] : columns.Origins()) {
    Numbers& its = NumbersOf(variable);
    const bool areLevels = design.effects.Effects()[columns.Effects()[along].number]->contVars.empty();
    for (std::size_t row = 0; row < Size(); ++row) {
      if (cellsOfRows[along][row] >= origins.size()) continue;
      const auto [flat, share] = origins[cellsOfRows[along][row]];
      if (areLevels) {
        // The level's column is 1 in its own cell, so the share is subtracted as it is: with flat
        // 5000 and share 2000, 7000.25 becomes 0.25. For slopes, the share is multiplied by the
        // base column, which has no origins itself and is still unshifted.
        its[row] = its[row] - share - flat;
        continue;
      }
      // Rounding errors of a multiple of the base must not count as a separate column.
      const double left = std::fma(-share, classes[along][row], its[row]);
      its[row] = (IsRoundingError(left, its[row]) ? 0 : left) - flat;
    }
  }
}

DesignRows::Numbers& DesignRows::NumbersOf(std::int32_t effect) {
  if (effect == kResponse) return values.response;
  const auto number = static_cast<std::size_t>(effect);
  const auto& all = columns.Effects();
  // Counts the class effects before this one; the rest are plain. With an intercept, a class
  // effect and x, x has number 2 and is plain[1].
  const auto next = std::ranges::lower_bound(all, number, {}, &ClassColumns::Effect::number);
  const auto before = static_cast<std::size_t>(next - all.begin());
  return next != all.end() && next->number == number ? classes[before] : plain[number - before];
}

void DesignRows::FillMissing(const SelectedRows& rows) {
  std::array<std::uint32_t, SelectedRows::kMost> found;
  groups->Find(rows, found.data());
  const std::vector<std::vector<double>>& means = design.means->values;
  for (std::size_t row = 0; row < rows.Size(); ++row) {
    if (found[row] >= means.size()) continue;
    const std::vector<double>& its = means[found[row]];
    const auto fill = [&](double& value, std::size_t column) {
      if (IsMissing(value)) value = column < its.size() ? its[column] : 0;
    };
    for (std::size_t i = 0; i < plain.size(); ++i) fill(plain[i][row], i);
    for (std::size_t i = 0; i < classes.size(); ++i) {
      // Class columns follow the plain ones in the means: with 2 plain columns, place 3 reads mean
      // 5.
      if (places[i][row] != kNoGroup) fill(classes[i][row], plain.size() + places[i][row]);
    }
  }
}

void DesignRows::Multiply(std::size_t effect, Numbers& product) const {
  const std::size_t count = values.Size();
  if (effect < design.indicators) {
    const Numbers& found = values.Product(effect, product);
    // Product may return a column stored elsewhere. Filling and shifting change the values in
    // place, so they need a copy.
    if (&found != &product) std::copy_n(found.begin(), count, product.begin());
    return;
  }
  // An indicator is 1 if at least one of its variables is missing in the row, otherwise 0.
  std::fill_n(product.begin(), count, 0);
  for (const std::int32_t var : design.effects.Effects()[effect]->contIndex) {
    const Numbers& its = values.Continuous(static_cast<std::size_t>(var));
    for (std::size_t i = 0; i < count; ++i) product[i] = IsMissing(its[i]) ? 1 : product[i];
  }
}

}  // namespace zolt
