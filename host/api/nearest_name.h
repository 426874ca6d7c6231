#pragma once

#include <span>

#include "host/api/text.h"

namespace zolt {

// The name that people most likely meant by a word that is none, whatever its case: with a letter or two
// wrong, or cut short. Empty when none is near.
Text NearestName(TextView word, std::span<const Text> names);

}  // namespace zolt
