// Parses model formulas such as price = size region, which may be one quoted argument or several. Without "="
// the first column is the target. Names that aren't plain words are written in quotes.
//
//   a*b        main effects and interaction; x*x*x is x, its square and its cube
//   a*b - a    the same without the effect of a
//   a - 1      without an intercept, as in R
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "host/api/text.h"

namespace zolt {

struct ModelFormula {
  Text target;
  std::vector<std::vector<Text>> effects;  // factors of each effect
  bool hasEquals = false;
  bool hasIntercept = true;

  // The inputs for commands that don't support interactions; throws if there are any.
  std::vector<Text> Inputs(const char* command) const;
};

// Throws an error with an example if the model is invalid.
ModelFormula ParseModel(const std::vector<std::string>& words);

// The words before the equals sign if they are several names, as in Life Exp = Income. Otherwise empty.
std::string NamesOfTarget(const std::vector<std::string>& words);

// Whether the argument `columns` of a command is a model formula.
bool TakesModel(std::string_view command);

}  // namespace zolt
