#pragma once

#include "host/api/text.h"

namespace zolt {

// Removes what servers of this user have left that were killed: the files of their keys in the directory, and
// their figures in shared memory. Their logs stay, since they tell what was asked last.
void ClearLeftovers(TextView directory);

}  // namespace zolt
