#pragma once

#include <string>
#include <string_view>

namespace zolt {

// Formats a page of docs/ for the terminal. Lines of code blocks stay as they are.
std::string FormatPage(std::string_view markdown);

}  // namespace zolt
