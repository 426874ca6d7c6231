#include "engines/models/design_rows.h"

#include <algorithm>

#include "host/api/missing.h"

namespace zolt {

DesignRows::DesignRows(const ModelDesign& itsDesign, const ClassColumns& itsColumns)
    : values(itsDesign),
      design(itsDesign),
      columns(itsColumns),
      plain(itsDesign.effects.Effects().size() - itsColumns.Effects().size()),
      classes(itsColumns.Effects().size()),
      places(classes.size()) {
  for (const ClassColumns::Effect& effect : columns.Effects()) cells.push_back(effect.cells);
  if (design.means) groups = design.means->groups;
}

void DesignRows::Read(const SelectedRows& rows) {
  values.Read(rows);
  std::size_t nextPlain = 0, nextClass = 0;
  const auto& effects = design.effects.Effects();
  for (std::size_t i = 0; i < effects.size(); ++i) {
    const ModelEffect& effect = *effects[i];
    const bool isIndicator = i >= design.indicators;
    if (effect.classVars.empty()) {
      Multiply(effect, isIndicator, plain[nextPlain++]);
      continue;
    }
    Multiply(effect, isIndicator, classes[nextClass]);
    Places& found = places[nextClass];
    cells[nextClass].Find(rows, found.data());
    const std::vector<std::int32_t>& itsColumns = columns.Effects()[nextClass++].columns;
    for (std::size_t row = 0; row < rows.Size(); ++row) {
      if (found[row] >= itsColumns.size()) {  // a new one is none of the design
        found[row] = kNoGroup;
        values.flags[row] |= row_flag::noLevel;
      } else {
        found[row] = static_cast<std::uint32_t>(itsColumns[found[row]]);
      }
    }
  }
  if (groups) FillMissing(rows);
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
      if (places[i][row] != kNoGroup) fill(classes[i][row], plain.size() + places[i][row]);
    }
  }
}

void DesignRows::Multiply(const ModelEffect& effect, bool isIndicator, Numbers& product) const {
  const std::size_t count = values.Size();
  const auto factor = [&](std::size_t var) -> const Numbers& {
    return values.Continuous(static_cast<std::size_t>(effect.contIndex[var]));
  };
  const std::size_t factors = effect.contIndex.size();
  if (isIndicator) {
    std::fill_n(product.begin(), count, 0);
    for (std::size_t var = 0; var < factors; ++var) {
      const Numbers& its = factor(var);
      for (std::size_t i = 0; i < count; ++i) product[i] = IsMissing(its[i]) ? 1 : product[i];
    }
    return;
  }
  if (factors == 0) {
    std::fill_n(product.begin(), count, 1);
  } else {
    std::copy_n(factor(0).begin(), count, product.begin());
  }
  for (std::size_t var = 1; var < factors; ++var) {
    const Numbers& its = factor(var);
    for (std::size_t i = 0; i < count; ++i) product[i] *= its[i];
  }
}

}  // namespace zolt
