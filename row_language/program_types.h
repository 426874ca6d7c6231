// Type inference for the variables of a row program.
#pragma once

#include "row_language/program.h"

namespace zolt::programs {

// An undeclared variable gets the type of its first assignment in the source and the length of the longest
// value that any assignment can give. A length that depends on the variable's own old value, in a loop or
// from row to row, is kGrowingText.
//
// A text that isn't a number can't be assigned to a number, unless `isDate` tells that it will be replaced by
// one.
void FindTypes(Program& program, bool (*isDate)(TextView text) = nullptr);

}  // namespace zolt::programs
