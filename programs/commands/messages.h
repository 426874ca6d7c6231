#pragma once

#include <string>

namespace zolt {

// Prints a message in the place of a table or after one: to stdout for people, to stderr for programs.
void PrintMessage(const std::string& text);
// Prints a message to stderr, unless it is empty.
void PrintInfo(const std::string& text);
// Prints an empty line between tables.
void PrintGap();

}  // namespace zolt
