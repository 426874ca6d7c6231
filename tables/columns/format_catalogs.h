#pragma once

#include <span>

#include "host/api/text.h"

namespace zolt {

// One catalogue for several: of formats with one name the first one counts.
Text JoinCatalogs(std::span<const Text> catalogs);

}  // namespace zolt
