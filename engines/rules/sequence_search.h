// Sequential pattern mining by projected baskets, as in PrefixSpan (Pei and others, ICDE 2001), for requests
// where only the order of items matters: a basket has a sequence or doesn't, however often.
#pragma once

#include "engines/rules/sequences.h"

namespace zolt {

// Sets `isDone` to false, in all processes, if there are missing times, which only SequenceEnumerator can
// handle. Collective.
Status FindOrderedSequences(Communicator& grid, ThreadPool& pool, const Baskets& baskets,
                            const SequenceOptions& options, Sequences& found, bool& isDone);

}  // namespace zolt
