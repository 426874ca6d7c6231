/*
 * Finds the earlier effect with the same classes but no numeric variables, which for a plain slope
 * is the intercept, or -1.
 */
#include "engines/models/design.h"

namespace zolt {

std::int32_t ModelDesign::BaseOf(std::size_t effect) const {
  const auto& all = effects.Effects();
  if (all[effect]->contVars.empty() || effect >= indicators) return -1;
  for (std::size_t i = 0; i < effect; ++i) {
    if (all[i]->contVars.empty() && all[i]->classIndex == all[effect]->classIndex) {
      return static_cast<std::int32_t>(i);
    }
  }
  return -1;
}

}  // namespace zolt
