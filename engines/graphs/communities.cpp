#include "engines/graphs/communities.h"

#include <algorithm>
#include <numeric>

#include "host/api/interruption.h"
#include "numeric/random/hash.h"
#include "runtime/util/numbering.h"

namespace zolt {
namespace {

constexpr std::size_t kLabelsOfAJob = 2048;

struct Label {
  std::uint32_t number;  // of the vertex that it comes from
  std::uint32_t steps;   // that it has come
};

// What becomes of a vertex whose own label is as frequent as the best other one.
enum class Tie : std::uint8_t { KeepsOwn, ByRank, TakesOther };

// Counts the labels around a vertex. Serves one worker.
class LabelCounts {
 public:
  explicit LabelCounts(std::uint32_t size) : counts(size) {}

  // The most frequent one, that of the vertex included. Among those that are as frequent the one that comes
  // from nearby, so that none floods its surroundings, and then the one with the highest rank: that is the
  // same for all vertices, so they agree soon.
  Label Best(const GraphView& graph, std::uint32_t vertex, std::span<const Label> labels, Tie tie) {
    const Label own = labels[vertex];
    Add(own);
    for (const std::uint32_t neighbour : graph[vertex]) Add(labels[neighbour]);
    std::uint32_t best = own.number;
    for (const std::uint32_t neighbour : graph[vertex]) {
      const std::uint32_t other = labels[neighbour].number;
      if (other != own.number && (best == own.number || IsBefore(other, best))) best = other;
    }
    // The own one is always nearest, so that counts for nothing.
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
    std::uint32_t steps = 0xFFFFFFFF;  // of the nearest one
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
  // By chance, but always the same.
  static std::uint64_t RankOf(std::uint32_t label) { return smix64(label + kGoldenRatio); }

  std::vector<Count> counts;
};

// Vertices that look at their neighbours together, one group after the other.
struct Turns {
  std::vector<std::uint32_t> vertices, ends;
};

Turns TakeTurns(const GraphView& graph, std::int32_t way) {
  Turns turns{std::vector<std::uint32_t>(graph.size), {}};
  std::iota(turns.vertices.begin(), turns.vertices.end(), 0);
  if (way == CommunityOptions::OneByOne) {
    turns.ends.resize(graph.size);
    std::iota(turns.ends.begin(), turns.ends.end(), 1);
  } else if (way == CommunityOptions::ByColor || way == CommunityOptions::ByColorOnThreads) {
    std::vector<std::uint32_t> colors(graph.size);
    turns.ends.resize(ColorVertices(graph, colors));
    for (const std::uint32_t color : colors) ++turns.ends[color];
    std::partial_sum(turns.ends.begin(), turns.ends.end(), turns.ends.begin());
    std::ranges::stable_sort(turns.vertices, {}, [&](std::uint32_t vertex) { return colors[vertex]; });
  } else {
    turns.ends.push_back(graph.size);
  }
  return turns;
}

// A vertex whose label none of its neighbours has goes with most of them: the rays of a star can't tell by
// their ranks that they belong together.
void JoinThoseAlone(const GraphView& graph, std::span<Label> labels) {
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

// In the order in which they first come.
std::uint32_t NumberWithoutGaps(std::span<std::uint32_t> labels) {
  constexpr std::uint32_t kNone = 0xFFFFFFFF;
  std::vector<std::uint32_t> numbers(labels.size(), kNone);
  std::uint32_t count = 0;
  for (std::uint32_t& label : labels) {
    if (numbers[label] == kNone) numbers[label] = count++;
    label = numbers[label];
  }
  return count;
}

// The smallest community joins the one to which it has most edges, again and again.
void JoinSmallest(const GraphView& graph, std::uint32_t most, std::span<std::uint32_t> labels,
                  std::uint32_t count) {
  while (count > most) {
    const GroupedGraph groups = GroupVertices(graph, labels, count);
    const GraphView view = groups.View();
    std::vector<std::uint32_t> order(count), target(count);
    std::iota(order.begin(), order.end(), 0);
    std::iota(target.begin(), target.end(), 0);
    std::ranges::stable_sort(order, {}, [&](std::uint32_t group) { return groups.members[group]; });
    // As many at once as don't change each other's choice. One that others have joined only becomes a better
    // one.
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
    count = NumberWithoutGaps(labels);
  }
}

// Each vertex of a turn decides by the labels as they were before it.
class Spreading {
 public:
  Spreading(const Team& itsTeam, const GraphView& itsGraph, Tie itsTie)
      : team(itsTeam), graph(itsGraph), tie(itsTie), counts(team.Workers()) {
    for (std::uint32_t vertex = 0; vertex < graph.size; ++vertex) labels.push_back({vertex, 0});
    next.resize(graph.size);
  }

  // One after the other, on one thread.
  Status RunOneByOne(std::span<const std::uint32_t> vertices) {
    return team.Workers().Run(1, [&](Worker& worker) {
      for (std::size_t i = 0; i < vertices.size(); ++i) {
        if (i % kLabelsOfAJob == 0 && worker.MustStop()) break;
        Look(worker, vertices.subspan(i, 1), &next[i]);
        labels[vertices[i]] = next[i];
      }
      return Status();
    });
  }
  // All together.
  Status Run(std::span<const std::uint32_t> vertices) {
    constexpr std::size_t kWorthOthers = 4096;  // fewer are done before these answer
    const std::size_t jobs = (vertices.size() + kLabelsOfAJob - 1) / kLabelsOfAJob;
    const auto beginOf = [&](std::size_t job) { return std::min(job * kLabelsOfAJob, vertices.size()); };
    const bool isShared = vertices.size() >= kWorthOthers;
    const std::size_t first = isShared ? team.BeginOf(team.Rank(), jobs) : 0,
                      end = isShared ? team.BeginOf(team.Rank() + 1, jobs) : jobs;
    std::atomic<std::size_t> job = first;
    const std::size_t workers = std::clamp(end - first, std::size_t{1}, team.Workers().Size());
    RETURN_IF_FAILED(team.Workers().Run(workers, [&](Worker& worker) {
      for (std::size_t i; (i = job++) < end && !worker.MustStop();) {
        Look(worker, vertices.subspan(beginOf(i), beginOf(i + 1) - beginOf(i)), &next[beginOf(i)]);
      }
      return Status();
    }));
    if (isShared) {
      RETURN_IF_FAILED(team.Agree());
      team.Share(jobs, std::span(next).first(vertices.size()), beginOf);
    }
    for (std::size_t i = 0; i < vertices.size(); ++i) labels[vertices[i]] = next[i];
    return {};
  }
  // Since the last question, anywhere.
  bool HasChanged() { return !team.AreAll(!hasChanged.exchange(false)); }

  std::vector<Label> labels;  // by vertex

 private:
  void Look(Worker& worker, std::span<const std::uint32_t> vertices, Label* found) {
    LabelCounts& its = counts.Of(worker, graph.size);
    bool differ = false;
    for (const std::uint32_t vertex : vertices) {
      *found = its.Best(graph, vertex, labels, tie);
      differ |= (found++)->number != labels[vertex].number;
    }
    if (differ) hasChanged = true;
  }

  const Team& team;
  const GraphView& graph;
  const Tie tie;
  PerWorker<LabelCounts> counts;
  std::vector<Label> next;  // of a turn, in its order
  std::atomic<bool> hasChanged = false;
};

}  // namespace

Status FindCommunities(const Team& team, const GraphView& graph, const CommunityOptions& options,
                       std::span<std::uint32_t> found) {
  const Turns turns = TakeTurns(graph, options.way);
  Spreading spreading(team, graph, options.keepsOwn ? Tie::KeepsOwn : Tie::ByRank);
  for (std::int32_t round = 0; round < options.mostRounds; ++round) {
    if (options.way == options.OneByOne) {
      RETURN_IF_FAILED(spreading.RunOneByOne(turns.vertices));
    } else {
      std::uint32_t begin = 0;
      for (const std::uint32_t end : turns.ends) {
        RETURN_IF_FAILED(spreading.Run(std::span(turns.vertices).subspan(begin, end - begin)));
        begin = end;
      }
    }
    RETURN_IF_FAILED(team.Agree());
    if (!spreading.HasChanged()) break;
  }
  std::vector<Label>& labels = spreading.labels;
  if (options.mostRounds > 0 && !options.keepsOwn) JoinThoseAlone(graph, labels);
  std::ranges::transform(labels, found.begin(), &Label::number);
  const std::uint32_t count = NumberWithoutGaps(found);
  if (options.most > 0) JoinSmallest(graph, static_cast<std::uint32_t>(options.most), found, count);
  return {};
}

std::uint32_t ColorVertices(const GraphView& graph, std::span<std::uint32_t> colors) {
  constexpr std::uint32_t kNone = 0xFFFFFFFF;
  std::ranges::fill(colors, kNone);
  std::vector<std::uint32_t> usedBy;  // which vertex has last met each color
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
