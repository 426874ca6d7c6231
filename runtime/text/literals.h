// Names and texts in generated programs and commands.
#pragma once

#include <string>

#include "host/api/text.h"

namespace zolt {

// Doubles all single quotes and marks line breaks, for a text to be enclosed in quotes.
Text DupSingleQuote(TextView text);

// A column name as a literal: `sales`, but `'net sales'n`.
Text GenerateNLiteral(TextView name);

// Finds the next occurrence of a name literal in a program, ignoring case. Returns npos if there is none.
std::size_t FindLiteral(TextView program, TextView literal, std::size_t begin = 0);

// Quotes a word of a suggested command if the shell would change it.
std::string ForShell(const std::string& word);

// Quotes a name that options, lists such as a,b or model formulas would otherwise divide or change.
std::string ForList(const std::string& word);

}  // namespace zolt
