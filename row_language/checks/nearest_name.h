#pragma once

#include <span>

#include "host/api/text.h"

namespace zolt {

// Returns the name that was most likely meant by an unknown word, ignoring case: with one or two wrong
// letters, or abbreviated. Empty if no name is similar.
Text NearestName(TextView word, std::span<const Text> names);

}  // namespace zolt
