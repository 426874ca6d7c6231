// Finds sequences where nothing but the order of items counts: a basket has one or doesn't, however often.
// This is sequential pattern mining by projected baskets, as in PrefixSpan (Pei and others, ICDE 2001).
#pragma once

#include "engines/rules/sequences.h"

namespace zolt {

// False in `isDone`, which all processes agree on, when there are times that only a walk can judge.
// Collective.
Status FindOrders(Communicator& grid, WorkerPool& pool, const Baskets& baskets, const SequenceWish& wish,
                  Sequences& found, bool& isDone);

}  // namespace zolt
