// What compiled code shows of its runs before they begin.
#pragma once

#include "host/extensions/row_language/code.h"

namespace zolt::programs {

// Whether no run makes more than `most` jumps backwards, for certain: all loops count from one constant to
// another.
bool HasFewRounds(const Code& code, std::int64_t most);

// Whether a run may read what an earlier one has left in a register. Fitted models write all that they keep
// before they read it.
bool MayReadEarlierValues(const Code& code);

}  // namespace zolt::programs
