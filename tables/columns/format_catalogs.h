#pragma once

#include <span>

#include "host/api/text.h"

namespace zolt {

// Merges several catalogs. If several of them define a format the first definition counts.
Text JoinCatalogs(std::span<const Text> catalogs);

}  // namespace zolt
