// Static analysis of compiled code.
#pragma once

#include "row_language/code.h"

namespace zolt::programs {

// Whether no run can make more than `most` backward jumps, as all loops have constant bounds.
bool HasFewRounds(const Code& code, std::int64_t most);

// Whether a run may read a value that an earlier one has left in a register. Score code of fitted models
// usually assigns its retained variables before it reads them.
bool MayReadEarlierValues(const Code& code);

}  // namespace zolt::programs
