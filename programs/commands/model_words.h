// Models as people write them: price = size region size*region, or price ~ size + region. Names that aren't
// plain words stand in quotes.
#pragma once

#include <string>
#include <vector>

#include "host/api/text.h"

namespace zolt {

struct ModelWords {
  Text target;
  std::vector<std::vector<Text>> effects;  // each the columns that are multiplied
};

// Words may stand alone or all in one. Throws what a model looks like when this is none.
ModelWords ReadModel(const std::vector<std::string>& words);

}  // namespace zolt
