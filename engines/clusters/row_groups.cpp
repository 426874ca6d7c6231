#include "engines/clusters/row_groups.h"

#include <algorithm>
#include <limits>
#include <numeric>

#include "engines/clusters/random_draws.h"
#include "host/api/interruption.h"
#include "request/tables.h"
#include "scan/scan.h"
#include "tables/reserved_memory.h"

namespace zolt {
namespace {

constexpr std::uint32_t kUnknown = 0xFFFFFFFF;
constexpr std::size_t kRowsPerJob = 64;

std::size_t BytesOf(std::size_t points, const PointColumns& columns) {
  return points * (columns.Dimension() + 1) * sizeof(double);
}

// Reads the points of all rows. They are stored in parts that don't grow: while a list grows, it takes more
// memory than its points need.
struct PointCollector {
  const PointColumns& columns;
  PerThread<PointReader>& readers;
  const MemoryLimit limit;
  ReservedMemory& reserved;
  PointReader* reader = nullptr;
  std::vector<double> read{};
  std::vector<LocalPoints> parts{};  // in row order

  void Begin(PoolThread& thread) {
    reader = &readers.Of(thread, columns);
    read.resize(columns.Dimension() * SelectedRows::kMost);
  }
  Status Add(const SelectedRows& rows) {
    bool arePoints[SelectedRows::kMost];
    reader->ReadAll(rows, read.data(), arePoints);
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      if (!arePoints[i]) continue;
      if (parts.empty() || parts.back().rows.size() == parts.back().rows.capacity()) {
        RETURN_IF_FAILED(AddPart());
      }
      parts.back().rows.push_back(rows.Number(i));
      for (std::size_t k = 0; k < columns.Dimension(); ++k) {
        parts.back().numbers.push_back(read[k * SelectedRows::kMost + i]);
      }
    }
    return {};
  }
  Status AddPart() {
    constexpr std::size_t kBytes = std::size_t{64} << 10;
    const std::size_t points = std::max<std::size_t>(kBytes / BytesOf(1, columns), 1);
    RETURN_IF_FAILED(reserved.Take(limit, BytesOf(points, columns)));
    LocalPoints& part = parts.emplace_back();
    part.rows.reserve(points);
    part.numbers.reserve(points * columns.Dimension());
    return {};
  }
  void Merge(PointCollector& other) {
    std::ranges::move(other.parts, std::back_inserter(parts));
    read = {};
  }
};

// A growing list of points in blocks for fast distance computations.
class PointList {
 public:
  explicit PointList(std::size_t itsDimension) : dimension(itsDimension) {}

  std::size_t Size() const { return size; }
  void Add(const double* point) {
    if (size % kPoints == 0) blocks.resize(blocks.size() + dimension * kPoints);
    double* const place = &blocks[size / kPoints * dimension * kPoints] + size % kPoints;
    for (std::size_t i = 0; i < dimension; ++i) place[i * kPoints] = point[i];
    ++size;
  }
  // Calls visit(number, distance) for the points from `begin` to `end` until it returns true.
  template <typename Visit>
  void Compare(const double* point, Distance kind, std::size_t begin, std::size_t end, Visit visit) const {
    CheckInterruption();
    double distances[kPoints];
    for (std::size_t first = begin - begin % kPoints; first < end; first += kPoints) {
      PointBlock::FindDistances(dimension, point, &blocks[first * dimension], kind, distances);
      for (std::size_t i = std::max(first, begin); i < std::min(first + kPoints, end); ++i) {
        if (visit(i, distances[i - first])) return;
      }
    }
  }

 private:
  static constexpr std::size_t kPoints = PointBlock::kPoints;

  const std::size_t dimension;
  std::size_t size = 0;
  std::vector<double> blocks;
};

// Counts the neighbours of a point in each group.
class NeighbourCounts {
 public:
  using Count = std::pair<std::uint32_t, double>;

  void Clear() { counts.clear(); }
  void Add(std::uint32_t group) {
    if (!counts.empty() && counts.back().first == group) {
      ++counts.back().second;
      return;
    }
    // Most points have few groups.
    if (counts.size() >= most) most = std::max(most, 2 * CountsByGroup().size());
    counts.emplace_back(group, 1);
  }
  const std::vector<Count>& CountsByGroup() {
    std::ranges::sort(counts, {}, &Count::first);
    std::size_t size = 0;
    for (const Count& count : counts) {
      if (size > 0 && counts[size - 1].first == count.first) {
        counts[size - 1].second += count.second;
      } else {
        counts[size++] = count;
      }
    }
    counts.resize(size);
    return counts;
  }

 private:
  std::vector<Count> counts;
  std::size_t most = 1024;
};

// Adds points to groups one after another. Most of the work is to compare a point with all earlier ones:
// threads do so in parallel for a batch of points, whose points are then compared with each other.
class Grouping {
 public:
  Grouping(ThreadPool& threads, const LocalPoints& itsPoints, const GroupRules& itsRules)
      : pool(threads),
        points(itsPoints),
        rules(itsRules),
        order(points.Size()),
        groups(points.Size(), kUnknown),
        known(points.dimension) {
    const RandomDraws draws(points.dimension, rules.seed);
    std::vector<double> drawn(points.Size());
    for (std::size_t i = 0; i < points.Size(); ++i) drawn[i] = draws.Draw(points[i]);
    std::iota(order.begin(), order.end(), 0U);
    std::ranges::sort(order, [&](std::uint32_t a, std::uint32_t b) {
      return drawn[a] != drawn[b] ? drawn[a] < drawn[b] : a < b;
    });
  }

  // Returns the groups, each in the order in which its members were added.
  Status Run(std::vector<std::vector<std::uint32_t>>& found) {
    RETURN_IF_FAILED(rules.share > 0 ? JoinMostOfGroup() : JoinNearLeader());
    for (std::size_t i = 0; i < order.size(); ++i) {
      if (groups[i] == found.size()) found.emplace_back();
      found[groups[i]].push_back(order[i]);
    }
    return {};
  }

 private:
  const double* Point(std::size_t i) const { return points[order[i]]; }

  // Calls first(i) for a batch of points in parallel, then next(i, before) for them in order. `before` is the
  // number of known points at the start of the batch.
  template <typename First, typename Next>
  Status ForEach(std::size_t together, First first, Next next) {
    for (std::size_t begin = 0; begin < order.size(); begin += together) {
      const std::size_t end = std::min(begin + together, order.size()),
                        jobs = (end - begin) / kRowsPerJob + 1;
      RETURN_IF_FAILED(RunJobs(pool, jobs, jobs, [&](std::size_t job) {
        const std::size_t from = begin + job * kRowsPerJob;
        for (std::size_t i = from; i < std::min(from + kRowsPerJob, end); ++i) first(i);
        return Status();
      }));
      const std::size_t before = known.Size();
      for (std::size_t i = begin; i < end; ++i) next(i, before);
    }
    return {};
  }

  // Adds each point to the first group whose leader is within the radius.
  Status JoinNearLeader() {
    const auto find = [&](std::size_t i, std::size_t begin) {
      known.Compare(Point(i), rules.distance, begin, known.Size(), [&](std::size_t group, double distance) {
        if (distance > rules.radius) return false;
        groups[i] = static_cast<std::uint32_t>(group);
        return true;
      });
    };
    return ForEach(
        4096, [&](std::size_t i) { find(i, 0); },
        [&](std::size_t i, std::size_t before) {
          if (groups[i] == kUnknown) find(i, before);
          if (groups[i] != kUnknown) return;
          groups[i] = static_cast<std::uint32_t>(known.Size());
          known.Add(Point(i));
        });
  }

  // Adds each point to the group with the largest share of rows within the radius, if that share is large
  // enough.
  Status JoinMostOfGroup() {
    constexpr std::size_t kTogether = 512;
    std::vector<double> sizes;
    std::vector<NeighbourCounts> near(kTogether);
    const auto compare = [&](std::size_t i, std::size_t begin) {
      known.Compare(Point(i), rules.distance, begin, known.Size(), [&](std::size_t other, double distance) {
        if (distance <= rules.radius) near[i % kTogether].Add(groups[other]);
        return false;
      });
    };
    const auto first = [&](std::size_t i) {
      near[i % kTogether].Clear();
      compare(i, 0);
    };
    return ForEach(kTogether, first, [&](std::size_t i, std::size_t before) {
      compare(i, before);
      double best = rules.share;
      for (const auto& [group, count] : near[i % kTogether].CountsByGroup()) {
        if (count / sizes[group] > best) best = count / sizes[group], groups[i] = group;
      }
      if (groups[i] == kUnknown) {
        groups[i] = static_cast<std::uint32_t>(sizes.size());
        sizes.push_back(0);
      }
      ++sizes[groups[i]];
      known.Add(Point(i));
    });
  }

  ThreadPool& pool;
  const LocalPoints& points;
  const GroupRules& rules;
  std::vector<std::uint32_t> order, groups;  // point numbers, and groups by position in `order`
  PointList known;                           // leaders, or all points so far
};

// Whether a distance is 0 except for rounding errors. Cosine and Tanimoto distances are differences from 1,
// and have such errors whatever the unit of the coordinates is. Others are exactly 0 for equal points.
bool IsNoDistance(double distance, Distance kind) {
  constexpr double kNearly0 = 1e-12;
  return distance <= (kind == Distance::Cosine || kind == Distance::Tanimoto ? kNearly0 : 0);
}

// Splits the neighbours of one of its points off a group until the group is small enough. Identical points
// stay together.
void Divide(const LocalPoints& points, const GroupRules& rules, std::vector<std::uint32_t> group,
            double radius, std::vector<std::vector<std::uint32_t>>& divided) {
  const auto isSame = [&](std::uint32_t point) {
    const double distance = ComputeDist(points.dimension, points[point], points[group[0]], rules.distance);
    return IsNoDistance(distance, rules.distance);
  };
  while (rules.mostRows > 0 && group.size() > rules.mostRows && !std::ranges::all_of(group, isSame)) {
    CheckInterruption();
    const std::uint32_t leader = group.back();
    group.pop_back();
    const auto isFar = [&](std::uint32_t point) {
      return ComputeDist(points.dimension, points[leader], points[point], rules.distance) >= radius / 2;
    };
    const auto near = std::stable_partition(group.begin(), group.end(), isFar);
    std::vector<std::uint32_t> its{leader};
    its.insert(its.end(), near, group.end());
    group.erase(near, group.end());
    if (group.empty()) {
      group = std::move(its);
      radius /= 2;
    } else {
      Divide(points, rules, std::move(its), radius / 2, divided);
    }
  }
  if (group.size() >= rules.leastRows) divided.push_back(std::move(group));
}

// Chooses the medoid of a group, then arbitrary members: these are in random order.
void ChooseRepresentatives(const LocalPoints& points, const GroupRules& rules,
                           std::span<const std::uint32_t> members, std::span<std::uint32_t> chosen) {
  // A sample of the members is enough to find the medoid of a larger group.
  constexpr std::size_t kMostCompared = 4096;
  std::size_t middle = 0;
  if (members.size() > 2) {
    PointList others(points.dimension);
    for (const std::uint32_t member : members.first(std::min(members.size(), kMostCompared))) {
      others.Add(points[member]);
    }
    double least = std::numeric_limits<double>::infinity();
    for (std::size_t i = 0; i < members.size(); ++i) {
      double sum = 0;
      others.Compare(points[members[i]], rules.distance, 0, others.Size(), [&](std::size_t, double distance) {
        sum += distance;
        return sum >= least;
      });
      if (sum < least) least = sum, middle = i;
    }
  }
  chosen[0] = members[middle];
  for (std::size_t i = 0, next = 1; next < chosen.size(); ++i) {
    if (i != middle) chosen[next++] = members[i];
  }
}

}  // namespace

Status ReadPoints(RequestContext& ccx, const VisibleTable& visible, const PointColumns& columns,
                  LocalPoints& points) {
  PerThread<PointReader> readers(ccx.Threads());
  const MemoryLimit limit = TablesOf(ccx).Limit();
  ReservedMemory reserved;
  PointCollector collector{columns, readers, limit, reserved};
  RETURN_IF_FAILED(RowScan(ccx, visible).Run(collector));
  const auto join = [&]() -> Status {
    std::size_t count = 0;
    for (const LocalPoints& part : collector.parts) count += part.rows.size();
    if (count >= kUnknown) return ZOLT_E_NO_MEMORY;
    RETURN_IF_FAILED(reserved.Reserve(limit, BytesOf(count, columns)));
    points.dimension = columns.Dimension();
    points.numbers.reserve(count * columns.Dimension());
    points.rows.reserve(count);
    for (LocalPoints& part : collector.parts) {
      RETURN_IF_FAILED(reserved.Take(limit, BytesOf(part.rows.size(), columns)));
      points.numbers.insert(points.numbers.end(), part.numbers.begin(), part.numbers.end());
      points.rows.insert(points.rows.end(), part.rows.begin(), part.rows.end());
      part = {};
    }
    return {};
  };
  return Agreed(ccx, [&] { return Supervise(ccx, join); });
}

Status FormGroups(ThreadPool& pool, const LocalPoints& points, const GroupRules& rules, RowGroups& groups) {
  groups.begins = groups.representativeBegins = {0};
  if (IsNoDistance(rules.radius, rules.distance)) {
    if (rules.leastRows > 1) return {};
    CheckInterruption(points.Size() * 2 * (sizeof groups.members[0] + sizeof groups.begins[0]));
    groups.members.resize(points.Size());
    std::iota(groups.members.begin(), groups.members.end(), 0U);
    groups.representatives = groups.members;
    groups.begins.resize(points.Size() + 1);
    std::iota(groups.begins.begin(), groups.begins.end(), std::size_t{0});
    groups.representativeBegins = groups.begins;
    return {};
  }
  std::vector<std::vector<std::uint32_t>> formed;
  RETURN_IF_FAILED(Grouping(pool, points, rules).Run(formed));
  std::vector<std::vector<std::vector<std::uint32_t>>> divided(formed.size());
  RETURN_IF_FAILED(RunJobs(pool, formed.size(), points.Size() / 1024 + 1, [&](std::size_t i) {
    // Finite, so that it can be halved.
    const double radius = std::min(rules.radius, std::numeric_limits<double>::max());
    Divide(points, rules, std::move(formed[i]), radius, divided[i]);
    return Status();
  }));
  for (const auto& parts : divided) {
    for (const std::vector<std::uint32_t>& group : parts) {
      groups.members.insert(groups.members.end(), group.begin(), group.end());
      groups.begins.push_back(groups.members.size());
      groups.representativeBegins.push_back(groups.representativeBegins.back() +
                                            std::min(rules.representatives, group.size()));
    }
  }
  groups.representatives.resize(groups.representativeBegins.back());
  return RunJobs(pool, groups.Size(), groups.members.size() / 256 + 1, [&](std::size_t group) {
    const std::size_t begin = groups.representativeBegins[group];
    ChooseRepresentatives(points, rules, groups.Members(group),
                          {&groups.representatives[begin], groups.representativeBegins[group + 1] - begin});
    return Status();
  });
}

}  // namespace zolt
