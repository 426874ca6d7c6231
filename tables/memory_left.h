// Estimates whether a large result can fit into memory, before any of it is computed.
#pragma once

#include "tables/memory.h"

namespace zolt {

// The memory that could still be granted, in bytes. Infinite without a limit.
double MemoryLeft(const MemoryLimit& limit);

}  // namespace zolt
