// Names and texts in generated programs.
#pragma once

#include "host/api/text.h"

namespace zolt {

// Doubles all single quotes, for a text to be enclosed in quotes.
Text DupSingleQuote(TextView text);

// A column name as a literal: `sales`, but `'net sales'n`.
Text GenerateNLiteral(TextView name);

// Finds the next occurrence of a name literal in a program, ignoring case. Returns npos if there is none.
std::size_t FindLiteral(TextView program, TextView literal, std::size_t begin = 0);

}  // namespace zolt
