// Clusters of any form. Rows that stand for small groups go to all processes, which look through them
// together, and the others belong to the clusters of those.
#include <limits>
#include <numeric>

#include "engines/clusters/density.h"
#include "engines/clusters/extents.h"
#include "engines/clusters/task.h"
#include "host/api/interruption.h"

namespace zolt {
namespace {

// Those of all processes, one after the other.
struct Representatives {
  std::vector<double> points, furtherRows;
  std::vector<std::size_t> counts;  // of the processes
};

Status GatherRepresentatives(const ClusterTask& task, const Team& team, const HeldPoints& points,
                             const RowGroups& groups, Representatives& all) {
  RETURN_IF_FAILED(task.Run([&] {
    for (std::size_t group = 0; group < groups.Size(); ++group) {
      const std::size_t rows = groups.Members(group).size(), its = groups.Representatives(group).size();
      all.furtherRows.resize(groups.representativeBegins[group + 1], static_cast<double>((rows - its) / its));
    }
    all.points.reserve(groups.representatives.size() * points.dimension);
    for (const std::uint32_t point : groups.representatives) {
      all.points.insert(all.points.end(), points[point], points[point] + points.dimension);
    }
    return Status();
  }));
  all.counts = GatherOverGrid(task.ccx.Grid(), all.furtherRows.size());
  return task.Run([&] {
    return team.Do([&]() -> Status {
      RETURN_IF_FAILED(team.Gather(all.points));
      return team.Gather(all.furtherRows);
    });
  });
}

Status Describe(const ClusterTask& task, const Representatives& all, const DenseClusters& found,
                std::span<const ClusterExtent> extents, Centres& centres) {
  const std::size_t dimension = task.Dimension();
  const auto forEach = [&](auto visit) {
    for (std::size_t i = 0; i < found.clusters.size(); ++i) {
      if (found.clusters[i] >= 0)
        visit(static_cast<std::size_t>(found.clusters[i]), &all.points[i * dimension]);
    }
  };
  std::vector<std::size_t> sizes(found.count);
  forEach([&](std::size_t cluster, const double* point) {
    ++sizes[cluster];
    for (std::size_t i = 0; i < dimension; ++i) centres[cluster][i] += point[i];
  });
  std::vector<Samples> near, far;
  for (std::size_t cluster = 0; cluster < found.count; ++cluster) {
    for (double& coordinate : centres[cluster]) coordinate /= static_cast<double>(sizes[cluster]);
    const std::size_t most = sizes[cluster] == 1 ? 0 : static_cast<std::size_t>(task.question.numSamples);
    near.emplace_back(most, Samples::Which::Nearest);
    far.emplace_back(most, Samples::Which::Farthest);
  }
  forEach([&](std::size_t cluster, const double* point) {
    if (task.question.numSamples == 0) return;
    const double distance = ComputeDist(dimension, point, centres[cluster].data(), task.question.Kind());
    const auto copy = [&](std::vector<double>& to) { to.assign(point, point + dimension); };
    near[cluster].Offer(distance, copy);
    far[cluster].Offer(distance, copy);
  });
  for (std::size_t i = 0; i < found.count; ++i) {
    task.result.clusters.push_back({.centre = {centres[i].begin(), centres[i].end()},
                                    .nearest = extents[i].other,
                                    .nearestDistance = extents[i].toOther,
                                    .largest = extents[i].largest,
                                    .smallest = extents[i].smallest,
                                    .near = near[i].Take(),
                                    .far = far[i].Take()});
  }
  return {};
}

// The rows of a group belong to the clusters of its nearest representatives. `ofRows` knows of none so far.
void TakeClusters(const HeldPoints& points, const RowGroups& groups, std::size_t group, Distance kind,
                  std::span<const std::int32_t> ofRepresentatives, std::vector<std::int32_t>& ofRows) {
  const std::span<const std::uint32_t> representatives = groups.Representatives(group);
  const std::int32_t* const clusters = &ofRepresentatives[groups.representativeBegins[group]];
  const auto clusterOf = [&](std::uint32_t point) -> std::int32_t& {
    return ofRows[static_cast<std::size_t>(points.rows[point])];
  };
  for (std::size_t i = 0; i < representatives.size(); ++i) clusterOf(representatives[i]) = clusters[i];
  for (const std::uint32_t member : groups.Members(group)) {
    if (clusterOf(member) != MemberFinder::kLeftOut) continue;
    CheckInterruption();
    std::size_t nearest = 0;
    double least = std::numeric_limits<double>::infinity();
    for (std::size_t i = 0; representatives.size() > 1 && i < representatives.size(); ++i) {
      const double distance = ComputeDist(points.dimension, points[member], points[representatives[i]], kind);
      if (distance < least) least = distance, nearest = i;
    }
    clusterOf(member) = clusters[nearest];
  }
}

}  // namespace

Status ClusterByDensity(const ClusterTask& task) {
  RequestContext& ccx = task.ccx;
  const ClusterQuestion& question = task.question;
  HeldPoints points;
  RowGroups groups;
  Representatives all;
  RETURN_IF_FAILED(FormGroups(task, points, groups));
  const Team team(ccx.Workers(), &ccx.Grid());
  RETURN_IF_FAILED(GatherRepresentatives(task, team, points, groups, all));

  DenseClusters found;
  std::vector<ClusterExtent> extents;
  const auto search = [&]() -> Status {
    if (all.points.empty()) return {};
    PointTree tree;
    RETURN_IF_FAILED(tree.Build(ccx.Workers(), task.Dimension(), all.points, question.Kind()));
    const DensityRules rules{question.clusterEps, static_cast<double>(question.clusterMinPoints)};
    RETURN_IF_FAILED(FindDenseClusters(team, tree, all.furtherRows, rules, found));
    return found.count > 0 ? MeasureClusters(team, tree, found.clusters, found.count, extents) : Status();
  };
  RETURN_IF_FAILED(task.Run([&] { return team.Do(search); }));
  if (found.count == 0) return {};
  task.result.representatives = static_cast<std::int64_t>(found.clusters.size());
  task.result.groups = ccx.Grid().Sum(static_cast<std::int64_t>(groups.Size()));
  Centres centres(found.count, task.Dimension());
  RETURN_IF_FAILED(task.Run([&] {
    return ccx.instance.TalksToClients() ? Describe(task, all, found, extents, centres) : Status();
  }));
  ccx.Grid().Broadcast(std::as_writable_bytes(centres.Numbers()), ccx.Grid().Size() - 1);

  std::vector<std::int32_t> ofRows;
  const auto rank = all.counts.begin() + ccx.Grid().Rank();
  const std::size_t first = std::accumulate(all.counts.begin(), rank, std::size_t{0});
  RETURN_IF_FAILED(task.Run([&] {
    ofRows.resize(task.RowCount(), MemberFinder::kLeftOut);
    return RunJobs(ccx.Workers(), groups.Size(), points.Size() / 256 + 1, [&](std::size_t group) {
      TakeClusters(points, groups, group, question.Kind(), std::span(found.clusters).subspan(first, *rank),
                   ofRows);
      return Status();
    });
  }));
  std::vector<double> sizes(found.count);
  for (const std::int32_t cluster : ofRows) {
    if (cluster >= 0) ++sizes[static_cast<std::size_t>(cluster)];
  }
  AddOverGrid(ccx.Grid(), sizes);
  for (std::size_t i = 0; i < task.result.clusters.size(); ++i) {
    task.result.clusters[i].rows = static_cast<std::int64_t>(sizes[i]);
  }
  const ListedMembers finder(std::move(ofRows));
  return TellMembers(task, {task.result.columns, finder, centres, question.Kind()}, found.count);
}

}  // namespace zolt
