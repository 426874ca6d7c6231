// printf-like formatting of short texts.
#pragma once

#include <string>
#include <string_view>

#include "host/api/messages.h"
#include "host/api/text.h"

namespace zolt {

// Supports %s for texts, %d for integers, %x and %X for hexadecimal integers, and %g, %f and %e for numbers,
// with widths, precisions, "-" and "0" as in printf. An argument of another type is formatted according to
// its own type, a missing argument as nothing, and length modifiers (%lld, %hs) are ignored. The decimal
// separator is a point in every locale.
//
// Two differences: "%.g" shows all significant digits of a number, and "%.*s" takes a text without its
// length.
Text qjzFormat(std::string_view pattern, MessageArguments arguments);

std::string BytesText(double bytes);  // such as 7.2 MB

}  // namespace zolt
