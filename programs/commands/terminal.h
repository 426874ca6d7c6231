// The terminal that shows the output: how wide it is, how much room texts take there, and what it can draw.
#pragma once

#include <cstddef>
#include <limits>
#include <string>
#include <string_view>
#include <vector>

namespace zolt {

// Columns of the terminal, also when a pager shows the output there. Files have those that the caller says.
inline constexpr std::size_t kUnlimited = std::numeric_limits<std::size_t>::max();
std::size_t OutputWidth(std::size_t ofFiles = kUnlimited);

// Whether a text has ASCII characters alone, each of which takes a column.
bool IsPlain(std::string_view text);
// Columns that a text takes.
std::size_t WidthOf(std::string_view text);

// The text as far as it fits, with "…" for the end or for the middle.
enum class Omit { End, Middle };
std::string Shorten(std::string_view text, std::size_t most, Omit omitted = Omit::End);

// All texts as short as that, or longer where they wouldn't differ. No two of them may be the same.
std::vector<std::string> ShortenApart(const std::vector<std::string>& texts, std::size_t most);

// Breaks lines between words. All but the first are indented.
std::string Wrap(std::string_view text, std::size_t width, std::size_t indentation = 0);
// The same for sentences beside tables, as wide as the terminal.
std::string Wrap(std::string_view text);

// Texts come from anywhere: none may break the lines of a table or send commands to a terminal.
std::string WithoutControls(const std::string& text);

// Blocks and lines of a picture, or ASCII characters like them where the locale has no UTF-8.
std::string Drawn(std::string picture);

}  // namespace zolt
