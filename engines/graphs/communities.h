// Communities: vertices that have more edges among each other than to others. They are found by labels that
// spread from neighbour to neighbour until each vertex has the one that most of its neighbours have. This is
// label propagation (Raghavan, Albert and Kumara, Physical Review E 76, 2007).
#pragma once

#include <cstdint>
#include <span>

#include "engines/graphs/graph.h"
#include "scan/team.h"

namespace zolt {

struct CommunityOptions {
  // Who looks at the labels of its neighbours when others have changed theirs.
  enum Way : std::int32_t {
    OneByOne = 0,
    AllAtOnce = 1,
    AllAtOnceOnThreads = 2,
    ByColor = 3,  // vertices that aren't neighbours, together
    ByColorOnThreads = 4,
  };

  std::int32_t way = ByColorOnThreads;
  std::int32_t mostRounds = 10;
  std::int32_t most = 0;  // communities; 0: any number
  bool keepsOwn = false;  // a vertex keeps its label when that is as frequent as any other
};

// Numbers from 0 on without gaps, one for each vertex. Only the last one of a team needs to have the edges:
// it gives the others those of the vertices that they look after. All get what is found.
Status FindCommunities(const Team& team, const GraphView& graph, const CommunityOptions& options,
                       std::span<std::uint32_t> found);

// Gives neighbours different numbers, from 0 on. Returns how many there are.
std::uint32_t ColorVertices(const GraphView& graph, std::span<std::uint32_t> colors);

}  // namespace zolt
