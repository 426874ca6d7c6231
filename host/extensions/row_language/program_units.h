// Finds variables whose numbers are days or the like because an input has such: next = day + 1.
#pragma once

#include "host/extensions/row_language/program.h"

namespace zolt::programs {

// Sets `unitOf` of the variables whose values all keep the unit of an input. Where that isn't plain they have
// none.
void FindUnits(Program& program);

}  // namespace zolt::programs
