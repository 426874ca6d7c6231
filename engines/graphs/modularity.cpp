#include "engines/graphs/modularity.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "host/api/interruption.h"
#include "numeric/random/hash.h"

namespace zolt {
namespace {

using Groups = std::vector<std::uint32_t>;  // by node

Groups AllApart(std::uint32_t size) {
  Groups groups;
  ReserveMemory(groups, size);
  for (std::uint32_t node = 0; node < size; ++node) groups.push_back(node);
  return groups;
}

// A graph whose nodes are vertices, or groups of vertices.
struct Level {
  GraphView graph;
  std::span<const double> edges;  // to each neighbour; empty: one edge
  std::vector<double> ends;       // of edges at each node, including those within it
};

// Computes how much a node would add to the modularity as a member of the groups around it.
class Gains {
 public:
  Gains(const Level& itsLevel, const Groups& itsGroups, double itsAllEnds)
      : level(itsLevel), groupOf(itsGroups), allEnds(itsAllEnds) {
    CheckCapacity(groups, level.graph.size);
    groups.resize(level.graph.size);
    for (std::uint32_t node = 0; node < level.graph.size; ++node) Join(node, groupOf[node]);
  }

  void Join(std::uint32_t node, std::uint32_t group) { groups[group].ends += level.ends[node]; }
  void Leave(std::uint32_t node, std::uint32_t group) { groups[group].ends -= level.ends[node]; }
  bool IsEmpty(std::uint32_t group) const { return groups[group].ends == 0; }

  // Counts the edges between a node and the groups of its neighbours, if `isCounted` accepts these. Returns
  // the groups.
  template <typename IsCounted>
  const Groups& FindAround(std::uint32_t node, IsCounted isCounted) {
    for (const std::uint32_t group : around) groups[group].edges = 0;
    around.clear();
    effort.Spend(5 + level.graph[node].size());
    for (std::size_t i = level.graph.begins[node]; i < level.graph.begins[node + 1]; ++i) {
      const std::uint32_t neighbour = level.graph.neighbours[i];
      if (!isCounted(neighbour)) continue;
      double& edges = groups[groupOf[neighbour]].edges;
      if (edges == 0) around.push_back(groupOf[neighbour]);
      edges += level.edges.empty() ? 1 : level.edges[i - level.graph.begins[0]];
    }
    return around;
  }
  // The gain in units of 2 / allEnds², for a node that isn't a member.
  double Of(std::uint32_t node, std::uint32_t group) const {
    return groups[group].edges * allEnds - level.ends[node] * groups[group].ends;
  }

 private:
  struct Group {
    double ends = 0;   // of its members' edges
    double edges = 0;  // to the node
  };

  const Level& level;
  const Groups& groupOf;
  const double allEnds;
  std::vector<Group> groups;
  Groups around;
  Effort effort;
};

template <typename ValueOf>
std::vector<double> SumAtVertices(const GraphView& graph, ValueOf valueOf) {
  std::vector<double> sums;
  ReserveMemory(sums, graph.size);
  for (std::uint32_t vertex = 0; vertex < graph.size; ++vertex) {
    double& sum = sums.emplace_back();
    for (std::size_t i = graph.begins[vertex]; i < graph.begins[vertex + 1]; ++i) sum += valueOf(i);
  }
  return sums;
}

// Returns the number of edges to each neighbour; empty if there is one to each. The edges between two
// vertices count at most ten times as often as all others of either one. Otherwise a few pairs could outweigh
// all communities.
std::vector<double> CountEdges(const GraphView& graph) {
  constexpr double kMost = 10;
  std::vector<double> counts;
  if (!graph.counts) return counts;
  const std::vector<double> degrees = SumAtVertices(graph, [&](std::size_t i) { return graph.counts[i]; });
  ReserveMemory(counts, graph.Ends());
  for (std::uint32_t vertex = 0; vertex < graph.size; ++vertex) {
    for (std::size_t i = graph.begins[vertex]; i < graph.begins[vertex + 1]; ++i) {
      const double count = graph.counts[i],
                   others = std::min(degrees[vertex], degrees[graph.neighbours[i]]) - count;
      counts.push_back(std::min(count, std::max(kMost * others, 1.0)));
    }
  }
  return counts;
}

class LeidenSearch {
 public:
  LeidenSearch(const GraphView& itsGraph, const CommunityOptions& itsOptions)
      : graph(itsGraph), options(itsOptions), counts(CountEdges(graph)) {
    degrees =
        SumAtVertices(graph, [&](std::size_t i) { return counts.empty() ? 1 : counts[i - graph.begins[0]]; });
    for (const double degree : degrees) allEnds += degree;
  }

  // The modularity if each vertex is a community.
  double Lowest() const {
    double sum = 0;
    for (const double degree : degrees) sum -= degree * degree;
    return sum / (allEnds * allEnds);
  }
  // The modularity that random numbers of edges reach: the root for n² / 2 free numbers, but the degrees
  // leave only n (n - 3) / 2 free.
  double ByChance() const { return std::sqrt(graph.size / allEnds) * (1 - 3.0 / graph.size); }

  // Improves the communities of all vertices, and returns by how much their modularity has risen. Other seeds
  // find other improvements. With seed 0, communities aren't divided before they are merged (Louvain
  // algorithm), which is faster.
  double Improve(std::uint64_t seed, std::span<std::uint32_t> found) const {
    Level level{graph, counts, degrees};
    GroupedGraph grouped;  // has the edges of the later levels
    Groups nodeOf = AllApart(graph.size), communities(found.begin(), found.end());
    double rise = 0;
    while (true) {
      rise += MoveNodes(level, communities, seed);
      Groups groups = seed == 0 ? communities : DivideCommunities(level, communities, seed);
      const std::uint32_t count = NumberByFirstUse(groups);
      if (count == level.graph.size) break;
      for (std::uint32_t& node : nodeOf) node = groups[node];
      // On the next level, a community has the number of one of its groups.
      Groups numbers(level.graph.size), next(count);
      std::vector<double> ends(count);
      for (std::uint32_t node = 0; node < level.graph.size; ++node) {
        numbers[communities[node]] = groups[node];
        ends[groups[node]] += level.ends[node];
      }
      for (std::uint32_t node = 0; node < level.graph.size; ++node) {
        next[groups[node]] = numbers[communities[node]];
      }
      communities = std::move(next);
      grouped = GroupVertices(level.graph, groups, count, level.edges);
      level = {grouped.View(), grouped.edges, std::move(ends)};
    }
    for (std::uint32_t vertex = 0; vertex < graph.size; ++vertex) found[vertex] = communities[nodeOf[vertex]];
    return 2 * rise / (allEnds * allEnds);
  }

 private:
  // Moves nodes to better communities around them, or to a new one. After the first pass, only nodes whose
  // neighbours have moved are visited. Returns the total gain.
  double MoveNodes(const Level& level, Groups& communities, std::uint64_t seed) const {
    constexpr std::uint32_t kFew = 10'000;  // a random order of more nodes would take longer
    const std::uint32_t size = level.graph.size;
    Gains gains(level, communities, allEnds);
    Groups unused, turn = AllApart(size), next;
    for (std::uint32_t community = 0; community < size; ++community) {
      if (gains.IsEmpty(community)) unused.push_back(community);
    }
    if (seed > 0 && size <= kFew) {
      std::ranges::sort(turn, {}, [&](std::uint32_t node) { return smix64(kGoldenRatio * node ^ seed); });
    }
    std::vector<bool> isWaiting(size, true);
    double rise = 0;
    for (std::int32_t pass = 0; pass < options.mostRounds && !turn.empty(); ++pass) {
      next.clear();
      for (const std::uint32_t node : turn) {
        isWaiting[node] = false;
        const std::uint32_t own = communities[node];
        gains.Leave(node, own);
        const Groups& around = gains.FindAround(node, [](std::uint32_t) { return true; });
        const double ownGain = gains.Of(node, own);
        std::uint32_t best = own;
        double gain = ownGain;
        for (const std::uint32_t community : around) {
          const double its = gains.Of(node, community);
          const bool isPreferred = !options.keepsOwn && its == gain && community < best;
          if (its > gain || isPreferred) best = community, gain = its;
        }
        if (gain < 0) {  // there is an unused number, since the node has company
          best = unused.back();
          unused.pop_back();
          gain = 0;
        }
        gains.Join(node, best);
        if (best == own) continue;
        if (gains.IsEmpty(own)) unused.push_back(own);
        communities[node] = best;
        rise += gain - ownGain;
        for (const std::uint32_t neighbour : level.graph[node]) {
          if (communities[neighbour] == best || isWaiting[neighbour]) continue;
          isWaiting[neighbour] = true;
          next.push_back(neighbour);
        }
      }
      turn.swap(next);
    }
    return rise;
  }

  // Divides communities into connected groups, which can move separately on the next level. Nodes prefer
  // groups with a higher gain, but don't always join the best one.
  Groups DivideCommunities(const Level& level, const Groups& communities, std::uint64_t seed) const {
    Groups groups = AllApart(level.graph.size);
    std::vector<bool> isJoined(level.graph.size);  // by group
    Gains gains(level, groups, allEnds);
    for (std::uint32_t node = 0; node < level.graph.size; ++node) {
      if (isJoined[node]) continue;
      const auto isNear = [&](std::uint32_t other) { return communities[other] == communities[node]; };
      std::uint32_t best = node;
      double bestScore = 0;
      for (const std::uint32_t group : gains.FindAround(node, isNear)) {
        const std::uint64_t pair = std::uint64_t{node} << 32 | group;
        const double chance = 0x1p-64 * static_cast<double>(smix64(kGoldenRatio * pair ^ seed));
        const double score = (1 + chance) * gains.Of(node, group);
        if (score > bestScore) best = group, bestScore = score;
      }
      if (best == node) continue;
      gains.Join(node, best);
      groups[node] = best;
      isJoined[best] = true;
    }
    return groups;
  }

  const GraphView& graph;
  const CommunityOptions& options;
  const std::vector<double> counts;  // see CountEdges
  std::vector<double> degrees;
  double allEnds = 0;
};

// Returns whether the modularity is higher than by chance.
bool FindBest(const GraphView& graph, const CommunityOptions& options, std::span<std::uint32_t> found) {
  // Small graphs are searched thoroughly, since that takes little time.
  constexpr std::size_t kMostStarts = 5, kEndsOfStarts = 20'000;
  constexpr std::size_t kLeastRounds = 2, kMostRounds = 20, kEndsOfRounds = 5'000'000;
  constexpr std::size_t kTiny = 8;  // vertices
  constexpr double kWorthwhile = 1e-4;
  const std::size_t ends = std::max<std::size_t>(graph.Ends(), 1);
  const std::size_t starts =
      graph.size <= kTiny ? 1 : std::clamp(kEndsOfStarts / ends, std::size_t{1}, kMostStarts);
  const std::size_t rounds = std::clamp(kEndsOfRounds / ends, kLeastRounds, kMostRounds);
  const LeidenSearch search(graph, options);
  std::uint64_t seed = 0;
  double best = 0;
  for (std::size_t start = 0; start < starts; ++start) {
    Groups communities = AllApart(graph.size);
    double total = 0, rise = 1;
    for (std::size_t round = 0; round < rounds && rise > kWorthwhile; ++round) {
      total += rise = search.Improve(seed++, communities);
    }
    if (start > 0 && total <= best) continue;
    best = total;
    std::ranges::copy(communities, found.begin());
  }
  return search.Lowest() + best >= search.ByChance();
}

}  // namespace

void MaximizeModularity(const GraphView& graph, const CommunityOptions& options,
                        std::span<std::uint32_t> found) {
  if (FindBest(graph, options, found) || !graph.counts) return;
  // The numbers of edges may only differ by chance. The distinct edges decide if they form communities, or
  // only one.
  GraphView distinct = graph;
  distinct.counts = nullptr;
  Groups others = AllApart(graph.size);
  if (FindBest(distinct, options, others) || NumberByFirstUse(others) == 1) {
    std::ranges::copy(others, found.begin());
  }
}

}  // namespace zolt
