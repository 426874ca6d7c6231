#pragma once

#include <span>

#include "host/api/text.h"

namespace zolt {

// Whether people write a text in both ways: type-1 and Type 1, 7 and 0007, yes and TRUE. 'Ea%' means East,
// too.
bool MeansSame(TextView typed, TextView name);
// Returns the name that was meant by an unknown word: one that means the same, or the only one that contains
// it as a whole word, or in which one letter differs. Empty if no name or several are similar.
Text NearestName(TextView word, std::span<const Text> names);

}  // namespace zolt
