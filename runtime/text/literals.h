// Names and texts in the programs that the system writes itself.
#pragma once

#include "host/api/text.h"

namespace zolt {

// With every single quote doubled, to stand between two of them.
Text DupSingleQuote(TextView text);

// A column's name as programs read it: `sales`, but `'net sales'n`.
Text GenerateNLiteral(TextView name);

// Where a program names this next, written as above but in any case. npos if it doesn't.
std::size_t FindLiteral(TextView program, TextView literal, std::size_t begin = 0);

}  // namespace zolt
