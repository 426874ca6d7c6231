// Leader clustering: small groups of neighbouring rows. Each group is a cluster, or a few representatives
// replace its rows where comparing all rows would take too long. The first row of a group is its leader.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "engines/clusters/point_columns.h"
#include "numeric/statistics/distances.h"

namespace zolt {

// The points of a process.
struct LocalPoints {
  std::size_t dimension = 1;
  std::vector<double> numbers;     // one point after the other
  std::vector<std::int64_t> rows;  // row number of each point within the process

  std::size_t Size() const { return numbers.size() / dimension; }
  const double* operator[](std::size_t point) const { return &numbers[point * dimension]; }
};

// Reads the rows that have all coordinates. Collective.
Status ReadPoints(RequestContext& ccx, const VisibleTable& visible, const PointColumns& columns,
                  LocalPoints& points);

// The parameters of leader clustering.
struct GroupRules {
  Distance distance = Distance::Euclidean;
  double radius = 0;  // 0: each row is a group of its own
  // Fraction of a group's rows that must be within the radius of a new row; 0: only its leader must be.
  double share = 0;
  std::size_t mostRows = 0;         // larger groups are divided; 0: no limit
  std::size_t leastRows = 1;        // smaller groups are dropped
  std::size_t representatives = 1;  // per group
  std::uint64_t seed = 1;
};

// The groups with their members and representatives.
struct RowGroups {
  std::vector<std::uint32_t> members;  // points, group by group, each starting with its leader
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

// Groups the points of this process. The result depends on the seed, but not on the number of threads.
Status FormGroups(ThreadPool& pool, const LocalPoints& points, const GroupRules& rules, RowGroups& groups);

}  // namespace zolt
