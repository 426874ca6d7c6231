// Gives every variable of a program its type and length.
#pragma once

#include "host/extensions/row_language/program.h"

namespace zolt::programs {

// A variable without declaration takes its type from its first assignment, in the order of the text, and its
// length from the longest value that any assignment can give. One that grows from its own old value, in a
// loop or from row to row, has room for kGrowingText bytes.
void FindTypes(Program& program);

}  // namespace zolt::programs
