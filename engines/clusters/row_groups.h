// Small groups of rows that are near to each other. Each can be a cluster; or a few of its rows stand for the
// others where these are too many to be compared. This is leader clustering: the first row of a group is its
// leader.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "engines/clusters/point_columns.h"
#include "numeric/statistics/distances.h"

namespace zolt {

// The points of a process.
struct HeldPoints {
  std::size_t dimension = 1;
  std::vector<double> numbers;     // point by point
  std::vector<std::int64_t> rows;  // that the points are, by their numbers within the process

  std::size_t Size() const { return numbers.size() / dimension; }
  const double* operator[](std::size_t point) const { return &numbers[point * dimension]; }
};

// Those of the rows that have all coordinates. Collective.
Status HoldPoints(RequestContext& ccx, const Work& work, const PointColumns& columns, HeldPoints& held);

struct GroupRules {
  Distance distance = Distance::Euclidean;
  double radius = 0;                // 0: each row is a group of its own
  double share = 0;                 // of a group that has to be near to a row; 0: its first row has to be
  std::size_t mostRows = 0;         // larger groups are divided; 0: none are
  std::size_t leastRows = 1;        // smaller ones are left out
  std::size_t representatives = 1;  // rows that stand for a group
  std::uint64_t seed = 1;
};

struct RowGroups {
  std::vector<std::uint32_t> members;  // points, group by group; the first one has founded its group
  std::vector<std::size_t> begins;     // of the groups, then the end
  std::vector<std::uint32_t> representatives;
  std::vector<std::size_t> representativeBegins;

  std::size_t Size() const { return begins.size() - 1; }
  std::span<const std::uint32_t> Members(std::size_t group) const {
    return {&members[begins[group]], begins[group + 1] - begins[group]};
  }
  std::span<const std::uint32_t> Representatives(std::size_t group) const {
    const std::size_t begin = representativeBegins[group];
    return {&representatives[begin], representativeBegins[group + 1] - begin};
  }
};

// Of the points of this process. The same ones from the same seed, whatever workers there are.
Status FormGroups(WorkerPool& pool, const HeldPoints& points, const GroupRules& rules, RowGroups& groups);

}  // namespace zolt
