#include "engines/graphs/communities.h"

#include <algorithm>
#include <numeric>

#include "engines/graphs/distribute_vertices.h"
#include "engines/graphs/modularity.h"
#include "host/api/interruption.h"
#include "numeric/random/hash.h"
#include "runtime/util/numbering.h"

namespace zolt {
namespace {

constexpr std::size_t kLabelsOfAJob = 2048;

struct Label {
  std::uint32_t number;  // of the vertex where the label started
  std::uint32_t steps;   // number of edges that it has passed
};

// What happens if a vertex's own label is as frequent as the best other one.
enum class Tie : std::uint8_t { KeepsOwn, ByRank, TakesOther };

// Counts the labels in the neighbourhood of a vertex. Not thread-safe.
class LabelCounts {
 public:
  explicit LabelCounts(std::uint32_t size) : counts(size) {}

  // Returns the most frequent label, including that of the vertex. Among equally frequent labels, the one
  // that started nearest is preferred, so that no label floods its surroundings, and then the one with the
  // highest rank: since ranks are the same for all vertices, these agree soon.
  Label Best(const GraphView& graph, std::uint32_t vertex, std::span<const Label> labels, Tie tie) {
    const Label own = labels[vertex];
    Add(own);
    for (const std::uint32_t neighbour : graph[vertex]) Add(labels[neighbour]);
    std::uint32_t best = own.number;
    for (const std::uint32_t neighbour : graph[vertex]) {
      const std::uint32_t other = labels[neighbour].number;
      if (other != own.number && (best == own.number || IsBefore(other, best))) best = other;
    }
    // The own label is always the nearest, so the distance isn't compared here.
    const std::uint32_t frequent = counts[best].count, owns = counts[own.number].count;
    const bool keepsOwn = tie == Tie::KeepsOwn || (tie == Tie::ByRank && RankOf(own.number) > RankOf(best));
    if (owns > frequent || (owns == frequent && keepsOwn)) best = own.number;
    const Label chosen{best, best == own.number ? own.steps : counts[best].steps + 1};
    counts[own.number] = {};
    for (const std::uint32_t neighbour : graph[vertex]) counts[labels[neighbour].number] = {};
    return chosen;
  }

 private:
  struct Count {
    std::uint32_t count = 0;
    std::uint32_t steps = 0xFFFFFFFF;  // the smallest number
  };

  void Add(const Label& label) {
    Count& its = counts[label.number];
    ++its.count;
    its.steps = std::min(its.steps, label.steps);
  }
  bool IsBefore(std::uint32_t a, std::uint32_t b) const {
    const Count &one = counts[a], &other = counts[b];
    if (one.count != other.count) return one.count > other.count;
    return one.steps != other.steps ? one.steps < other.steps : RankOf(a) > RankOf(b);
  }
  // Pseudorandom, but always the same.
  static std::uint64_t RankOf(std::uint32_t label) { return smix64(label + kGoldenRatio); }

  std::vector<Count> counts;
};

// The update schedule: vertices of the same turn are updated at once. Large turns, which come first, are
// distributed over the processes. The last process does the small ones alone, since communication would take
// longer.
class UpdateSchedule {
 public:
  Status Find(const TaskGroup& taskGroup, const GraphView& graph, std::int32_t algorithm) {
    members = static_cast<std::size_t>(taskGroup.Size());
    CheckCapacity(turnOf, graph.size);
    turnOf.resize(graph.size);
    if (taskGroup.IsLast()) Choose(graph, algorithm);
    RETURN_IF_FAILED(taskGroup.BroadcastInPlace(std::span(turnOf)));
    taskGroup.BroadcastPlain(count);
    taskGroup.BroadcastPlain(shared);
    ends.resize(ListOf(count, 0) + 2);
    const auto listOf = [&](std::uint32_t vertex) { return ListOf(turnOf[vertex], OwnerIfShared(vertex)); };
    for (std::uint32_t vertex = 0; vertex < graph.size; ++vertex) ++ends[listOf(vertex) + 2];
    std::partial_sum(ends.begin(), ends.end(), ends.begin());
    vertices.resize(graph.size);
    for (std::uint32_t vertex = 0; vertex < graph.size; ++vertex)
      vertices[ends[listOf(vertex) + 1]++] = vertex;
    return {};
  }

  std::size_t OwnerOf(std::uint32_t vertex) const {
    return turnOf[vertex] < shared ? OwnerIfShared(vertex) : members - 1;
  }
  // The first vertex of each process that takes part in a turn, then the end.
  std::span<const std::size_t> BeginsOf(std::uint32_t turn) const {
    return std::span(ends).subspan(ListOf(turn, 0), turn < shared ? members + 1 : 2);
  }

  std::uint32_t count = 0, shared = 0;
  std::vector<std::uint32_t> vertices;  // in order of turns

 private:
  void Choose(const GraphView& graph, std::int32_t algorithm) {
    constexpr std::size_t kWorthOthers = 20'000;  // vertices and edge ends
    count = 1;
    if (algorithm == CommunityOptions::ByColor) count = ColorVertices(graph, turnOf);
    if (members == 1 || algorithm == CommunityOptions::OneByOne) return;
    std::vector<std::size_t> work(count);
    for (std::uint32_t vertex = 0; vertex < graph.size; ++vertex)
      work[turnOf[vertex]] += 1 + graph[vertex].size();
    while (shared < count && work[shared] >= kWorthOthers) ++shared;
  }
  // Distributes vertices in small blocks, since colours aren't evenly distributed over vertex numbers.
  std::size_t OwnerIfShared(std::uint32_t vertex) const {
    return vertex / 64 % static_cast<std::uint32_t>(members);
  }
  std::size_t ListOf(std::uint32_t turn, std::size_t process) const {
    return turn < shared ? turn * members + process : shared * members + (turn - shared);
  }

  std::size_t members = 1;
  std::vector<std::uint32_t> turnOf;  // by vertex
  std::vector<std::size_t> ends;      // of the lists, preceded by 0
};

// Gives vertices whose label no neighbour has the most frequent label around them. Otherwise leaves of a
// star, whose labels have random ranks, would remain separate communities.
void JoinIsolated(const GraphView& graph, std::span<Label> labels) {
  LabelCounts counts(graph.size);
  Effort effort;
  for (std::uint32_t vertex = 0; vertex < graph.size; ++vertex) {
    effort.Spend(1 + graph[vertex].size());
    const bool isAlone = std::ranges::none_of(graph[vertex], [&](std::uint32_t neighbour) {
      return labels[neighbour].number == labels[vertex].number;
    });
    if (isAlone) labels[vertex] = counts.Best(graph, vertex, labels, Tie::TakesOther);
  }
}

// Repeatedly merges the smallest community into the one to which it has most edges.
void JoinSmallest(const GraphView& graph, std::uint32_t most, std::span<std::uint32_t> labels,
                  std::uint32_t count) {
  while (count > most) {
    const GroupedGraph groups = GroupVertices(graph, labels, count);
    const GraphView view = groups.View();
    std::vector<std::uint32_t> order(count), target(count);
    std::iota(order.begin(), order.end(), 0);
    std::iota(target.begin(), target.end(), 0);
    std::ranges::stable_sort(order, {}, [&](std::uint32_t group) { return groups.members[group]; });
    // Merges as many at once as don't affect each other's choice. A community that others have joined only
    // becomes a better target.
    std::vector<bool> isJoined(count);
    std::uint32_t left = count;
    for (const std::uint32_t group : order) {
      if (left == most || groups.members[group] > 2 * groups.members[order.front()]) break;
      if (isJoined[group]) continue;
      std::size_t best = view.begins[group];
      for (std::size_t i = best; i < view.begins[group + 1]; ++i) {
        if (groups.edges[i] > groups.edges[best]) best = i;
      }
      const std::uint32_t other = view.neighbours[best];
      if (target[other] != other) continue;
      isJoined[other] = true;
      target[group] = other;
      --left;
    }
    for (std::uint32_t& label : labels) label = target[label];
    count = NumberByFirstUse(labels);
  }
}

// Runs rounds of label propagation. Vertices of a turn decide by the labels before that turn. All processes
// have all labels.
class LabelPropagation {
 public:
  LabelPropagation(const TaskGroup& itsTaskGroup, const GraphView& itsGraph, const UpdateSchedule& itsTurns,
                   Tie itsTie)
      : taskGroup(itsTaskGroup), graph(itsGraph), turns(itsTurns), tie(itsTie), counts(taskGroup.Threads()) {
    ReserveMemory(labels, graph.size);
    for (std::uint32_t vertex = 0; vertex < graph.size; ++vertex) labels.push_back({vertex, 0});
    next.resize(graph.size);
  }

  // Updates vertices sequentially, on one thread of the last process.
  Status RunOneByOne() {
    if (!taskGroup.IsLast()) return {};
    return taskGroup.Threads().Run(1, [&](PoolThread& thread) {
      for (std::size_t i = 0; i < graph.size; ++i) {
        if (i % kLabelsOfAJob == 0 && thread.MustStop()) break;
        FindLabels(thread, i, i + 1);
        ApplyLabels(i, i + 1);
      }
      return Status();
    });
  }
  Status RunTurns() {
    const auto rank = static_cast<std::size_t>(taskGroup.Rank());
    for (std::uint32_t turn = 0; turn < turns.shared; ++turn) {
      const std::span<const std::size_t> begins = turns.BeginsOf(turn);
      RETURN_IF_FAILED(FindLabelsInParallel(begins[rank], begins[rank + 1]));
      RETURN_IF_FAILED(taskGroup.Agree());
      taskGroup.ShareRange(std::span(next), begins);
      ApplyLabels(begins.front(), begins.back());
    }
    for (std::uint32_t turn = turns.shared; taskGroup.IsLast() && turn < turns.count; ++turn) {
      const std::span<const std::size_t> begins = turns.BeginsOf(turn);
      RETURN_IF_FAILED(FindLabelsInParallel(begins.front(), begins.back()));
      ApplyLabels(begins.front(), begins.back());
    }
    if (turns.shared == 0) return {};
    const std::size_t rest = turns.BeginsOf(turns.shared - 1).back();
    RETURN_IF_FAILED(taskGroup.BroadcastInPlace(std::span(next).subspan(rest)));
    ApplyLabels(rest, graph.size);
    return {};
  }
  // Whether any process has changed a label since the last call.
  bool HasChanged() { return !taskGroup.AreAll(!hasChanged.exchange(false)); }

  std::vector<Label> labels;  // by vertex

 private:
  // The following functions process the vertices from `begin` to `end` of the schedule.
  Status FindLabelsInParallel(std::size_t begin, std::size_t end) {
    std::atomic<std::size_t> taken = begin;
    const std::size_t threads = std::min((end - begin) / kLabelsOfAJob + 1, taskGroup.Threads().Size());
    return taskGroup.Threads().Run(threads, [&](PoolThread& thread) {
      for (std::size_t i; (i = taken.fetch_add(kLabelsOfAJob)) < end && !thread.MustStop();) {
        FindLabels(thread, i, std::min(i + kLabelsOfAJob, end));
      }
      return Status();
    });
  }
  void FindLabels(PoolThread& thread, std::size_t begin, std::size_t end) {
    LabelCounts& its = counts.Of(thread, graph.size);
    bool differ = false;
    for (std::size_t i = begin; i < end; ++i) {
      next[i] = its.Best(graph, turns.vertices[i], labels, tie);
      differ |= next[i].number != labels[turns.vertices[i]].number;
    }
    if (differ) hasChanged = true;
  }
  void ApplyLabels(std::size_t begin, std::size_t end) {
    for (std::size_t i = begin; i < end; ++i) labels[turns.vertices[i]] = next[i];
  }

  const TaskGroup& taskGroup;
  const GraphView& graph;
  const UpdateSchedule& turns;
  const Tie tie;
  PerThread<LabelCounts> counts;
  std::vector<Label> next;  // in schedule order
  std::atomic<bool> hasChanged = false;
};

// Only the last process of the task group gets the final labels.
Status PropagateLabels(const TaskGroup& taskGroup, GraphView graph, const CommunityOptions& options,
                       std::vector<Label>& labels) {
  UpdateSchedule turns;
  RETURN_IF_FAILED(turns.Find(taskGroup, graph, options.algorithm));
  Adjacency own;
  RETURN_IF_FAILED(DistributeVertices(
      taskGroup, [&](std::uint32_t vertex) { return turns.OwnerOf(vertex); }, graph, own));
  LabelPropagation propagation(taskGroup, graph, turns, options.keepsOwn ? Tie::KeepsOwn : Tie::ByRank);
  for (std::int32_t round = 0; round < options.mostRounds; ++round) {
    RETURN_IF_FAILED(options.algorithm == options.OneByOne ? propagation.RunOneByOne()
                                                           : propagation.RunTurns());
    RETURN_IF_FAILED(taskGroup.Agree());
    if (!propagation.HasChanged()) break;
  }
  labels = std::move(propagation.labels);
  return {};
}

}  // namespace

Status FindCommunities(const TaskGroup& taskGroup, const GraphView& graph, const CommunityOptions& options,
                       std::span<std::uint32_t> found) {
  if (options.algorithm != options.Modularity) {
    std::vector<Label> labels;
    RETURN_IF_FAILED(PropagateLabels(taskGroup, graph, options, labels));
    if (taskGroup.IsLast() && options.mostRounds > 0 && !options.keepsOwn) JoinIsolated(graph, labels);
    std::ranges::transform(labels, found.begin(), &Label::number);
  } else if (taskGroup.IsLast()) {
    RETURN_IF_FAILED(taskGroup.Threads().Run(1, [&](PoolThread&) {  // for interruption checks
      MaximizeModularity(graph, options, found);
      return Status();
    }));
  }
  if (taskGroup.IsLast()) {
    const std::uint32_t count = NumberByFirstUse(found);
    if (options.most > 0) JoinSmallest(graph, static_cast<std::uint32_t>(options.most), found, count);
  }
  return taskGroup.BroadcastInPlace(found);
}

std::uint32_t ColorVertices(const GraphView& graph, std::span<std::uint32_t> colors) {
  constexpr std::uint32_t kNone = 0xFFFFFFFF;
  std::ranges::fill(colors, kNone);
  std::vector<std::uint32_t> usedBy;  // by colour, the vertex that last found it in its neighbourhood
  for (std::uint32_t vertex = 0; vertex < graph.size; ++vertex) {
    for (const std::uint32_t neighbour : graph[vertex]) {
      if (colors[neighbour] != kNone) usedBy[colors[neighbour]] = vertex;
    }
    const auto free = std::ranges::find_if(usedBy, [&](std::uint32_t other) { return other != vertex; });
    colors[vertex] = static_cast<std::uint32_t>(free - usedBy.begin());
    if (free == usedBy.end()) usedBy.push_back(kNone);
  }
  return static_cast<std::uint32_t>(usedBy.size());
}

}  // namespace zolt
