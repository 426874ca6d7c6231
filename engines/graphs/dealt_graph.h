// A graph of which each process of a team works on some vertices that follow each other, and has the edges of
// these. A coarser graph is made of it without anybody seeing all edges of either.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "engines/graphs/graph.h"
#include "scan/team.h"

namespace zolt {

class DealtGraph {
 public:
  // So many vertices stay together, whatever the number of processes.
  static constexpr std::size_t kBlock = 256;

  // Only the last one of the team needs to have the edges of `whole`, which it goes on to use.
  Status Deal(const Team& team, const GraphView& whole);
  // Pairs of neighbours become one vertex, and those that find no partner go with a neighbour that has one.
  // `groups` tells all what has become of each.
  Status Coarsen(const Team& team, std::vector<std::uint32_t>& groups, DealtGraph& coarse) const;

  // A small one is left to the last process, which is done before others would answer.
  bool IsOfLast() const { return firsts[firsts.size() - 2] == 0; }
  void ForgetOthers() { firsts = {0, graph.size}; }

  GraphView graph{};                   // others' vertices may have no neighbours here
  std::vector<std::size_t> firsts;     // vertex of each process, then the end
  std::vector<std::uint32_t> weights;  // for how many vertices each one stands

 private:
  using Lists = std::vector<std::vector<std::uint32_t>>;  // for or from each process

  Status PairUp(const Team& team, std::span<const std::uint32_t> degrees, std::vector<std::uint32_t>& groups,
                std::uint32_t& count) const;
  Status SendToGroups(const Team& team, std::span<const std::uint32_t> groups, const DealtGraph& coarse,
                      Lists& come) const;
  Status Link(const Team& team, std::span<const std::uint32_t> degrees, std::span<const std::uint32_t> groups,
              DealtGraph& coarse) const;

  Adjacency own;
};

}  // namespace zolt
