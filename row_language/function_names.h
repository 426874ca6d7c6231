// Names of all functions of the row language, for suggestions and tests.
#pragma once

#include <vector>

#include "host/api/text.h"

namespace zolt::programs {

std::vector<Text> FunctionNames();

}  // namespace zolt::programs
