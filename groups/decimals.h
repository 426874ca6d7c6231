// For our own client, unformatted numbers that define levels are shown with all their digits.
#pragma once

#include <span>
#include <string>

#include "request/columns.h"

namespace zolt {

// Sets the format for Digits::Decimal if the column is numeric and has no format of its own.
void ShowDecimals(const VisibleTable& visible, FormattedColumn& column);
// Whether some text of a number has this format: other texts have at most 12 characters.
bool HaveDecimals(std::span<const std::string> texts);

}  // namespace zolt
