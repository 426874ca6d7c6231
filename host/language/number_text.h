// Texts of numbers, shared by the functions of host/api/formats.h and the display formats.
#pragma once

#include <span>

#include "host/api/formats.h"
#include "host/language/decimal.h"

namespace zolt {

// The second character of a missing value's text, by its rank; "." has none.
inline constexpr char kMissingKinds[] = "_.ABCDEFGHIJKLMNOPQRSTUVWXYZ";

// Both write at most `width` characters into an empty text. It stays empty when nothing fits.
void AddBest(NumberText& text, double value, int width, Digits digits = Digits::AsFit);
void AddMissing(NumberText& text, double missing, int width);
void AddInfinite(NumberText& text, double value, int width);  // nothing without room

// At the right of a field that has room for it; an empty text becomes asterisks.
void Place(const NumberText& text, std::span<char> field);

}  // namespace zolt
