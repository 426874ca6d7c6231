// Texts of numbers, for the functions of host/api/formats.h and the display formats.
#pragma once

#include <span>

#include "host/api/formats.h"
#include "host/language/decimal.h"

namespace zolt {

// Second character in the text of a missing value, by rank; "." has none.
inline constexpr char kMissingKinds[] = "_.ABCDEFGHIJKLMNOPQRSTUVWXYZ";

// Write at most `width` characters to an empty text, which remains empty if nothing fits.
void AddBest(NumberText& text, double value, int width, Digits digits = Digits::AsFit);
void AddMissing(NumberText& text, double missing, int width);
void AddInfinite(NumberText& text, double value, int width);  // writes nothing if it doesn't fit

// Writes the text right-aligned to a field that is large enough for it. An empty text is written as
// asterisks.
void Place(const NumberText& text, std::span<char> field);

}  // namespace zolt
