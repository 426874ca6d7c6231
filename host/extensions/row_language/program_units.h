// Finds variables whose numbers are days or the like because a column has such: next = day + 1.
#pragma once

#include "host/extensions/row_language/program.h"

namespace zolt::programs {

// Sets `unit` of the variables whose values all keep that of a column, be it of an input or looked up. Where
// that isn't plain they have none.
void FindUnits(Program& program);

}  // namespace zolt::programs
