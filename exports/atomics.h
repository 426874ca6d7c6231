// Lock-free counters and a lock-free stack for other modules. Code inside the module uses the standard
// library.
#pragma once

#include <cstdint>

#include "host/api/export.h"

// Words are aligned to 8 bytes. The first two functions aren't atomic and return 0.
ZOLT_EXPORT std::int32_t qjAtomicInit(std::int64_t* word, std::int64_t value);
ZOLT_EXPORT std::int32_t qjAtomicDestroy(std::int64_t* word);
// Returns 1 if the word was `expected` and is now `value`, otherwise 0.
ZOLT_EXPORT std::int32_t qjAtomicSet(std::int64_t* word, std::int64_t expected, std::int64_t value);
// Return the new value.
ZOLT_EXPORT std::int64_t qjAtomicAdd(std::int64_t* word, std::int64_t delta);
ZOLT_EXPORT std::int64_t qjAtomicAnd(std::int64_t* word, std::int64_t mask);
ZOLT_EXPORT std::int64_t qjAtomicOr(std::int64_t* word, std::int64_t mask);

// A stack of the caller's nodes, each with a link to the next one at `linkOffset`. The head is the address of
// the top node, or 0; its lowest bit is set while a node is being removed. Both functions return the previous
// top node.
ZOLT_EXPORT void* qjAStackPush(std::uintptr_t* head, void* node, std::int64_t linkOffset);
ZOLT_EXPORT void* qjAStackPop(std::uintptr_t* head, std::int64_t linkOffset);
