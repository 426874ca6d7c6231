#pragma once

#include <span>

#include "host/api/text.h"

namespace zolt {

// Returns the name that was meant by an unknown word: the only one that contains it as a whole word, or in
// which one letter of six differs. Case and characters such as _ don't matter. Empty if no name or several
// are similar.
Text NearestName(TextView word, std::span<const Text> names);

}  // namespace zolt
