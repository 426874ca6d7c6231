// Short texts made of a pattern, as printf makes them.
#pragma once

#include <string>
#include <string_view>

#include "host/api/messages.h"
#include "host/api/text.h"

namespace zolt {

// %s stands for a text, %d for an integer, %x and %X for one in hexadecimal, %g, %f and %e for a number, each
// with the widths, precisions, "-" and "0" of printf. An argument of another type than its place is shown in
// its own way, a missing one not at all, and sizes (%lld, %hs) are accepted and ignored. The decimal
// separator is a point in every locale.
//
// Two things differ: "%.g" shows all digits of a number, and "%.*s" takes a text without its length.
Text qjzFormat(std::string_view pattern, MessageArguments arguments);

std::string BytesText(double bytes);  // 7.2 MB

}  // namespace zolt
