// Models as people write them: price = size region size*region. Names that aren't plain words stand in
// quotes.
#pragma once

#include <string>
#include <vector>

#include "host/api/text.h"

namespace zolt {

struct ModelWords {
  Text target;
  std::vector<std::vector<Text>> effects;  // each the columns that are multiplied
};

// Throws what a model looks like when this is none.
ModelWords ReadModel(const std::string& model);

}  // namespace zolt
