// Counters and a stack that threads share without locks, for other modules. Code inside the module uses the
// standard library.
#pragma once

#include <cstdint>

#include "host/api/export.h"

// Words are aligned to 8 bytes. The first two are no atomic steps themselves, and return 0.
ZOLT_EXPORT std::int32_t qjAtomicInit(std::int64_t* word, std::int64_t value);
ZOLT_EXPORT std::int32_t qjAtomicDestroy(std::int64_t* word);
// 1 when the word held `expected` and now holds `value`, else 0.
ZOLT_EXPORT std::int32_t qjAtomicSet(std::int64_t* word, std::int64_t expected, std::int64_t value);
// Give the new value.
ZOLT_EXPORT std::int64_t qjAtomicAdd(std::int64_t* word, std::int64_t delta);
ZOLT_EXPORT std::int64_t qjAtomicAnd(std::int64_t* word, std::int64_t mask);
ZOLT_EXPORT std::int64_t qjAtomicOr(std::int64_t* word, std::int64_t mask);

// A stack of the caller's nodes, each with a link to the next one at `linkOffset`. The head is the address of
// the top node, or 0; its lowest bit is set while a node is taken off. Both return the node that was on top.
ZOLT_EXPORT void* qjAStackPush(std::uintptr_t* head, void* node, std::int64_t linkOffset);
ZOLT_EXPORT void* qjAStackPop(std::uintptr_t* head, std::int64_t linkOffset);
