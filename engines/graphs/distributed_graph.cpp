/*
 * Splits the vertices of a graph into one contiguous range for each process, with about equal
 * work, and merges vertices into groups that form a coarser graph, split likewise. Distribute sets
 * the ranges and hands out the edges. Coarsen then shares the degrees, lets PairUp number the
 * groups, sums their weights, and has Link collect the edges at the owners of the groups. All
 * processes must make the same calls in the same order, since the steps communicate. `firsts`,
 * which is the same in all of them, decides who owns a vertex.
 */
#include "engines/graphs/distributed_graph.h"

#include <algorithm>
#include <bit>
#include <numeric>

#include "engines/graphs/distribute_vertices.h"
#include "runtime/util/free_memory.h"

namespace zolt {
namespace {

constexpr std::uint32_t kUnpaired = 0xFFFFFFFF;

// Of several equal entries, the last one counts, so processes with empty ranges own nothing: with
// firsts {0, 0, 0, 100}, vertex 5 belongs to process 2.
std::size_t OwnerAmong(std::span<const std::size_t> firsts, std::size_t vertex) {
  return static_cast<std::size_t>(std::ranges::upper_bound(firsts, vertex) - firsts.begin() - 1);
}

// Returns the first vertex of each process, so that all have about the same amount of work.
template <typename DegreeOf>
std::vector<std::size_t> DivideByWork(const TaskGroup& taskGroup, std::uint32_t size, DegreeOf degreeOf) {
  constexpr std::size_t kOfAVertex = 50, kWorthOthers = 200'000;  // in edge ends
  const auto members = static_cast<std::size_t>(taskGroup.Size());
  std::vector<std::size_t> firsts{0};
  std::size_t all = 0, done = 0;
  for (std::uint32_t i = 0; members > 1 && i < size; ++i) all += kOfAVertex + degreeOf(i);
  // A range begins at the first block whose preceding work reaches the next equal share. With 4
  // processes and 1000 vertices of degree 150, `all` is 200,000 and the result {0, 256, 512, 768,
  // 1000}. One block can complete several shares, hence `while`; this leaves empty ranges.
  for (std::uint32_t i = 0; all >= kWorthOthers && i < size; done += kOfAVertex + degreeOf(i++)) {
    while (i % DistributedGraph::kBlock == 0 && done * members >= all * firsts.size()) firsts.push_back(i);
  }
  // Below the threshold, or with a single process, the loop above doesn't run, and the zeros leave
  // all vertices to the last process. Otherwise processes without a share get an empty range at
  // the end.
  firsts.resize(members, all >= kWorthOthers ? size : 0);
  firsts.push_back(size);
  return firsts;
}

template <typename Value>
void Fill(std::vector<Value>& values, std::size_t count, Value value = {}) {
  CheckCapacity(values, count);
  values.assign(count, value);
}

// Appends the distinct numbers of `some`, which are less than `count`, in ascending order. `some` is
// modified.
void AppendDistinct(std::vector<std::uint32_t>& some, std::uint32_t count, std::vector<std::uint64_t>& bits,
                    std::vector<std::uint32_t>& list) {
  // Bitmap words that can be scanned in the time it takes to sort one number.
  constexpr std::size_t kWordsForEach = 8;
  const std::uint32_t words = count / 64 + 1;
  CheckCapacity(list, list.size() + some.size());
  // For a `count` of 6400 there are 101 words, so up to 12 numbers are sorted, and from 13 on the
  // bitmap is used.
  if (words > some.size() * kWordsForEach) {
    std::ranges::sort(some);
    std::ranges::unique_copy(some, std::back_inserter(list));
    return;
  }
  bits.resize(words);
  for (const std::uint32_t number : some) bits[number / 64] |= std::uint64_t{1} << number % 64;
  for (std::uint32_t i = 0; i < words; ++i) {
    // Clears the lowest set bit in the bitmap itself, so that `bits` is all zero again for the
    // next call, which relies on that.
    for (std::uint64_t& word = bits[i]; word != 0; word &= word - 1) {
      list.push_back(64 * i + static_cast<std::uint32_t>(std::countr_zero(word)));
    }
  }
}

// The neighbours of all members of some groups.
struct Members {
  std::size_t first;                // group
  std::vector<std::uint32_t> ends;  // of the members of each group, preceded by 0
  // These only refer to lists stored elsewhere, which must outlive the call of Link.
  std::vector<std::span<const std::uint32_t>> neighbours{};

  // Finds the adjacent groups of each group.
  Status Link(ThreadPool& pool, std::span<const std::uint32_t> groups, std::uint32_t count,
              Adjacency& made) const {
    const std::size_t own = ends.size() - 1,
                      jobs = (own + DistributedGraph::kBlock - 1) / DistributedGraph::kBlock;
    std::vector<std::vector<std::uint32_t>> lists(jobs);
    Fill(made.begins, std::size_t{count} + 1);
    RETURN_IF_FAILED(RunJobs(pool, jobs, jobs, [&](std::size_t job) {
      std::vector<std::uint32_t> adjacent;
      std::vector<std::uint64_t> bits;
      for (std::size_t i = own * job / jobs; i < own * (job + 1) / jobs; ++i) {
        adjacent.clear();
        for (std::size_t member = ends[i]; member < ends[i + 1]; ++member) {
          for (const std::uint32_t other : neighbours[member]) adjacent.push_back(groups[other]);
        }
        // Edges inside a group would otherwise become loops.
        std::erase(adjacent, first + i);
        const std::size_t before = lists[job].size();
        AppendDistinct(adjacent, count, bits, lists[job]);
        // Stores the length for now; the partial sums below turn lengths into offsets. Each job
        // writes only the elements of its own groups, so no lock is needed. Groups of other
        // processes keep length 0.
        made.begins[first + i + 1] = lists[job].size() - before;
      }
      lists[job].shrink_to_fit();
      return Status();
    }));
    std::partial_sum(made.begins.begin(), made.begins.end(), made.begins.begin());
    ReserveMemory(made.neighbours, made.begins.back());
    // Jobs cover ascending ranges of groups, so joining their lists in this order matches
    // `begins`.
    for (const auto& list : lists) made.neighbours.insert(made.neighbours.end(), list.begin(), list.end());
    return {};
  }
};

}  // namespace

Status DistributedGraph::Distribute(const TaskGroup& taskGroup, const GraphView& whole) {
  graph = whole;
  Fill(weights, whole.size, 1u);
  // Only the last process is sure to have the edges and thus the degrees, so it divides and
  // broadcasts the result.
  if (taskGroup.IsLast())
    firsts = DivideByWork(taskGroup, whole.size, [&](std::uint32_t i) { return whole[i].size(); });
  RETURN_IF_FAILED(taskGroup.Broadcast(firsts));
  if (IsOnlyOnLast()) return {};
  return DistributeVertices(
      taskGroup, [&](std::uint32_t vertex) { return OwnerAmong(firsts, vertex); }, graph, own);
}

Status DistributedGraph::Coarsen(const TaskGroup& taskGroup, std::vector<std::uint32_t>& groups,
                                 DistributedGraph& coarse) const {
  const auto rank = static_cast<std::size_t>(taskGroup.Rank());
  std::vector<std::uint32_t> degrees;
  Fill(degrees, graph.size);
  // Everybody needs all degrees: PairUp compares those of neighbours that others own, and Link
  // cuts the received lists by them.
  for (auto i = static_cast<std::uint32_t>(firsts[rank]); i < firsts[rank + 1]; ++i) {
    degrees[i] = static_cast<std::uint32_t>(graph[i].size());
  }
  RETURN_IF_FAILED(taskGroup.Agree());
  taskGroup.ShareRange(std::span(degrees), firsts);
  std::uint32_t count = 0;
  RETURN_IF_FAILED(PairUp(taskGroup, degrees, groups, count));
  Fill(coarse.weights, count);
  std::vector<std::uint32_t> most(count);  // maximum number of neighbours of a group
  for (std::uint32_t i = 0; i < graph.size; ++i) {
    coarse.weights[groups[i]] += weights[i];
    // Neighbours shared by members count repeatedly, so this is an upper bound, capped by the
    // number of groups: with 10 groups, degrees 6 and 7 give 10.
    most[groups[i]] = std::min(most[groups[i]] + degrees[i], count);
  }
  // No broadcast is needed here, as all processes compute this from the same numbers.
  coarse.firsts = DivideByWork(taskGroup, count, [&](std::uint32_t group) { return most[group]; });
  FreeMemory(most);
  return Link(taskGroup, degrees, groups, coarse);
}

// Processes take turns, since each vertex can only choose among those that earlier ones have left.
Status DistributedGraph::PairUp(const TaskGroup& taskGroup, std::span<const std::uint32_t> degrees,
                                std::vector<std::uint32_t>& groups, std::uint32_t& count) const {
  const auto choose = [&](std::uint32_t vertex) {
    // The free neighbour with the lowest degree, since others have more choice.
    std::uint32_t partner = kUnpaired;
    for (const std::uint32_t neighbour : graph[vertex]) {
      if (groups[neighbour] != kUnpaired) continue;
      if (partner == kUnpaired || degrees[neighbour] < degrees[partner]) partner = neighbour;
    }
    const bool isLeft = partner == kUnpaired && degrees[vertex] > 0;
    // A vertex whose neighbours are all taken joins the group of its first one, so groups can
    // exceed two vertices. One without neighbours gets a group of its own.
    groups[vertex] = isLeft ? groups[graph[vertex].front()] : count++;
    if (partner != kUnpaired) groups[partner] = groups[vertex];
  };
  Fill(groups, graph.size, kUnpaired);
  for (int rank = 0; rank < taskGroup.Size(); ++rank) {
    const auto its = std::span(firsts).subspan(static_cast<std::size_t>(rank), 2);
    for (auto i = static_cast<std::uint32_t>(its[0]); rank == taskGroup.Rank() && i < its[1]; ++i) {
      if (groups[i] == kUnpaired) choose(i);
    }
    if (taskGroup.IsAlone()) break;
    RETURN_IF_FAILED(taskGroup.Agree());
    // Partners may lie in later ranges, so everything from this range on is sent. Earlier entries
    // are already final.
    taskGroup.Grid()->Broadcast(std::as_writable_bytes(std::span(groups).subspan(its[0])), rank);
    // The next process continues the numbering from here.
    taskGroup.Grid()->Broadcast(count, rank);
  }
  return {};
}

// Sends the neighbours of vertices to the owners of their groups, if these are other processes.
Status DistributedGraph::SendToGroups(const TaskGroup& taskGroup, std::span<const std::uint32_t> groups,
                                      const DistributedGraph& coarse, Lists& received) const {
  if (taskGroup.IsAlone()) return {};
  const auto rank = static_cast<std::size_t>(taskGroup.Rank());
  const auto ownerOf = [&](std::uint32_t vertex) { return OwnerAmong(coarse.firsts, groups[vertex]); };
  // Lists go out in ascending order of vertices without their lengths; Link relies on this order
  // to take them apart.
  received = ListNeighbours(taskGroup, graph, firsts[rank], firsts[rank + 1], ownerOf);
  RETURN_IF_FAILED(taskGroup.Agree());
  return ExchangeLists(*taskGroup.Grid(), received);
}

Status DistributedGraph::Link(const TaskGroup& taskGroup, std::span<const std::uint32_t> degrees,
                              std::span<const std::uint32_t> groups, DistributedGraph& coarse) const {
  Lists received;
  RETURN_IF_FAILED(SendToGroups(taskGroup, groups, coarse, received));
  const auto rank = static_cast<std::size_t>(taskGroup.Rank());
  const std::size_t first = coarse.firsts[rank], count = coarse.firsts[rank + 1] - first;
  Members members{first, std::vector<std::uint32_t>(count + 2)};
  for (const std::uint32_t group : groups) {
    // For groups before `first` the unsigned difference wraps around to a huge number, so one
    // comparison checks both bounds.
    if (group - first < count) ++members.ends[group - first + 2];
  }
  // Counts were entered two places ahead, so element g + 1 is now where group g begins, and
  // filling moves it to the group's end. Groups of 2 and 3 members give {0, 0, 2, 5}, without the
  // last element {0, 0, 2}, and after filling {0, 2, 5}.
  std::partial_sum(members.ends.begin(), members.ends.end(), members.ends.begin());
  Fill(members.neighbours, members.ends.back());
  members.ends.pop_back();
  for (std::size_t from = 0; from + 1 < firsts.size(); ++from) {
    std::size_t taken = 0;
    for (auto i = static_cast<std::uint32_t>(firsts[from]); i < firsts[from + 1]; ++i) {
      if (groups[i] - first >= count) continue;
      members.neighbours[members.ends[groups[i] - first + 1]++] =
          from == rank ? graph[i] : std::span(received[from]).subspan(taken, degrees[i]);
      // Must advance exactly for the vertices that the sender included, those whose group belongs
      // to this process.
      taken += degrees[i];
    }
  }
  const auto size = static_cast<std::uint32_t>(coarse.weights.size());
  RETURN_IF_FAILED(members.Link(taskGroup.Threads(), groups, size, coarse.own));
  coarse.graph = coarse.own.View();
  return {};
}

}  // namespace zolt
