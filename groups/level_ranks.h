// The levels of a key that has few, numbered in their order once for all workers of all processes.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "groups/order.h"
#include "request/request.h"

namespace zolt {

// Those that one worker has met.
struct MetLevels {
  explicit MetLevels(const KeyColumn& key);

  Levels levels;                       // by value, where that saves texts
  std::vector<std::uint32_t> ranks{};  // their numbers among all
};

struct KeyToRank {
  const LevelOrder* order;  // whose collator doesn't count
  std::vector<MetLevels*> workers;
  Levels* all;  // without any yet
};

// Finds all levels and the ranks of those that were met, which are gone then. Collective.
Status RankLevelsOfAll(RequestContext& ccx, std::span<const KeyToRank> keys);

}  // namespace zolt
