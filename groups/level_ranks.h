// Global sorted numbering of the levels of a key with few levels, for all threads and processes.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "groups/order.h"
#include "request/request.h"

namespace zolt {

// The levels encountered by one thread.
struct ThreadLevels {
  explicit ThreadLevels(const KeyColumn& key);

  Levels levels;                       // by value if this avoids formatting
  std::vector<std::uint32_t> ranks{};  // their numbers in the global order
};

// A key whose levels are to be ranked: those of all threads, and the list of all levels, which is the result.
struct RankedKey {
  const LevelOrder* order;  // its collator is ignored
  std::vector<ThreadLevels*> threads;
  Levels* all;  // in their order; initially empty
};

// Determines all levels and their ranks; the threads' own levels are freed. Collective.
Status RankLevelsGlobally(RequestContext& ccx, std::span<const RankedKey> keys);

}  // namespace zolt
