// How our own client sees numbers without a format where these tell levels apart: with all their digits.
#pragma once

#include <span>
#include <string>

#include "request/columns.h"

namespace zolt {

// Gives such a column the format of Digits::Decimal.
void ShowDecimals(const Work& work, FormattedColumn& column);
// Whether texts of numbers are in that format: without, they have 12 characters at most.
bool HaveDecimals(std::span<const std::string> texts);

}  // namespace zolt
