// Columns that explain or predict another one, as all commands take them: price = size region, in quotes or
// not. Without "=" the first column is the target. Names that aren't plain words stand in quotes.
//
//   a*b        both columns and their product; x*x*x is x, its square and its cube
//   a*b - a    the same without a
#pragma once

#include <string>
#include <vector>

#include "host/api/text.h"

namespace zolt {

struct ModelWords {
  Text target;
  std::vector<std::vector<Text>> effects;  // each the columns that are multiplied
  bool hasEquals = false;

  // For those who find products by themselves.
  std::vector<Text> Inputs(const char* command) const;
};

// Throws what a model looks like when this is none.
ModelWords ReadModel(const std::vector<std::string>& words);

}  // namespace zolt
