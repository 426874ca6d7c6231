// Properties of the terminal, and text formatting that fits its width.
#pragma once

#include <cstddef>
#include <limits>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace zolt {

// Width of the terminal in columns, also if a pager shows the output; `ofFiles` if the output isn't shown on
// a terminal.
inline constexpr std::size_t kUnlimited = std::numeric_limits<std::size_t>::max();
std::size_t OutputWidth(std::size_t ofFiles = kUnlimited);

// Whether a text is printable ASCII, so that each byte takes one column.
bool IsPlain(std::string_view text);
// Number of columns that a text takes on a terminal.
std::size_t WidthOf(std::string_view text);

// Truncates a text to a width; "…" marks the omission.
enum class Omit { End, Middle, Beginning };
std::string Shorten(std::string_view text, std::size_t most, Omit omitted = Omit::End);

struct Truncation {
  std::size_t width;
  Omit omitted;
};
// The narrowest truncation between two widths that keeps distinct texts distinct. If there is none, the
// widest.
Truncation ChooseTruncation(std::span<const std::string_view> distinct, std::size_t least, std::size_t most);
// Truncates distinct texts to a width, or to a larger one if they would become identical.
std::vector<std::string> ShortenApart(const std::vector<std::string>& texts, std::size_t least);

// Breaks lines between words. Continuation lines are indented.
std::string Wrap(std::string_view text, std::size_t width, std::size_t indentation = 0);
// Wraps messages at the width of the terminal.
std::string Wrap(std::string_view text);

// Replaces control characters, which could break table lines or send commands to the terminal.
std::string WithoutControls(const std::string& text);

// Replaces box-drawing characters by ASCII if the locale isn't UTF-8.
std::string Drawn(std::string picture);

}  // namespace zolt
