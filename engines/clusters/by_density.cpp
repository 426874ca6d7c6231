// Density-based clustering over all processes. Representatives of small groups of rows are sent to the
// processes that own their neighbourhood; the other rows of a group belong to the clusters of its
// representatives.
#include <limits>

#include "engines/clusters/dbscan.h"
#include "engines/clusters/extents.h"
#include "engines/clusters/task.h"
#include "host/api/interruption.h"

namespace zolt {
namespace {

// The representatives of this process and their clusters.
struct Representatives {
  const LocalPoints& points;
  const RowGroups& groups;
  // Parallel to groups.representatives; a negative number means no cluster. It stays empty until
  // SearchTogether has found a cluster, and ForEach then visits nothing.
  std::vector<std::int32_t> clusters{};

  // Calls visit(cluster, point) for representatives that belong to a cluster.
  template <typename Visit>
  void ForEach(Visit visit) const {
    for (std::size_t i = 0; i < clusters.size(); ++i) {
      if (clusters[i] >= 0) visit(static_cast<std::size_t>(clusters[i]), points[groups.representatives[i]]);
    }
  }
};

// Finds the clusters of the representatives of all processes.
Status SearchTogether(const ClusterTask& task, const TaskGroup& taskGroup, Representatives& mine,
                      std::size_t& count, std::vector<ClusterExtent>& extents) {
  const LocalPoints& points = mine.points;
  const RowGroups& groups = mine.groups;
  const bool areGroups = task.query.groupMaxDistance > 0 || task.query.groupResolutionLevel > 0;
  std::vector<double> distributed, furtherRows;
  RETURN_IF_FAILED(task.Run([&] {
    // Without groups the loop doesn't run and furtherRows stays empty.
    for (std::size_t group = 0; areGroups && group < groups.Size(); ++group) {
      const std::size_t rows = groups.Members(group).size(), its = groups.Representatives(group).size();
      // Shares the other rows of a group evenly among its representatives, in whole numbers: 9
      // rows with 3 representatives give each of them (9 - 3) / 3 = 2. resize() sets only the
      // elements it adds, so the values of earlier groups stay.
      furtherRows.resize(groups.representativeBegins[group + 1], static_cast<double>((rows - its) / its));
    }
    ReserveMemory(distributed, groups.representatives.size() * points.dimension);
    for (const std::uint32_t point : groups.representatives) {
      distributed.insert(distributed.end(), points[point], points[point] + points.dimension);
    }
    return Status();
  }));
  const auto search = [&]() -> Status {
    const ClusterQuery& query = task.query;
    const DensityRules rules{query.clusterEps, static_cast<double>(query.clusterMinPoints)};
    DistributedPoints others(taskGroup);
    RETURN_IF_FAILED(others.Distribute({task.Dimension(), query.Kind()}, rules.radius, distributed));
    // The values have to follow the points to their new processes, because FindDenseClusters reads
    // them together with the tree.
    if (areGroups) RETURN_IF_FAILED(others.DistributeValues(furtherRows));
    PointTree tree;
    RETURN_IF_FAILED(tree.Build(taskGroup.Threads(), task.Dimension(), distributed, query.Kind()));
    // The coordinates aren't needed once the tree is built, so their memory is given back before
    // the search starts.
    FreeMemory(distributed);
    DenseClusters found;
    RETURN_IF_FAILED(FindDenseClusters(others, tree, furtherRows, rules, found));
    count = found.count;
    // Leaves mine.clusters and extents as they are. The caller has to look at count before it uses
    // them.
    if (count == 0) return {};
    // This has to come before ReturnToOrigin: until then found.clusters matches the points of the
    // tree, afterwards the representatives of this process, which is the order ForEach relies on.
    RETURN_IF_FAILED(MeasureClusters(others, tree, found.clusters, count, extents));
    RETURN_IF_FAILED(others.ReturnToOrigin(found.clusters));
    mine.clusters = std::move(found.clusters);
    return {};
  };
  return task.Run([&] { return taskGroup.Do(search); });
}

// Computes the means of the clusters. Processes add their points one after another, in rank order, so that
// rounding doesn't depend on which process found a cluster.
Status FindCentres(const ClusterTask& task, const Representatives& mine, Centres& centres,
                   std::vector<double>& sizes) {
  constexpr int kTag = 0;
  Communicator& grid = task.ccx.Grid();
  const int last = grid.Size() - 1;
  const std::size_t dimension = centres.Dimension();
  std::vector<double> sums;  // for each cluster: coordinate sums, then the number of points
  // Gets the memory before the first message. The reserved room also lets push_back below work
  // without allocating outside task.Run.
  RETURN_IF_FAILED(task.Run([&] {
    CheckCapacity(sums, centres.Count() * (dimension + 1));
    sums.resize(centres.Count() * (dimension + 1));
    sizes.reserve(centres.Count());
    return Status();
  }));
  Status status;
  // Rank 0 starts from zeros, and each later rank continues with the sums of the rank before it.
  // With three processes the sums go from 0 to 1 to 2, and rank 2 then broadcasts the totals.
  if (grid.Rank() > 0) {
    std::vector<std::byte> bytes;
    // A failure is only noted here. Returning at once would leave the next rank waiting for a
    // message that never comes.
    KeepFirst(status, ReceiveWhole(grid, bytes, grid.Rank() - 1, kTag));
    if (bytes.size() == std::as_bytes(std::span(sums)).size()) {
      std::ranges::copy(bytes, std::as_writable_bytes(std::span(sums)).begin());
    }
  }
  mine.ForEach([&](std::size_t cluster, const double* point) {
    // Each cluster takes dimension + 1 numbers. With dimension 3, cluster 2 starts at 2 * 4 = 8,
    // has its coordinate sums at 8 to 10 and its count at 11.
    double* const its = &sums[cluster * (dimension + 1)];
    for (std::size_t i = 0; i < dimension; ++i) its[i] += point[i];
    ++its[dimension];
  });
  if (grid.Rank() < last) SendWhole(grid, std::as_bytes(std::span(sums)), grid.Rank() + 1, kTag);
  RETURN_IF_FAILED(ReconcileStatus(grid, status));
  grid.Broadcast(std::as_writable_bytes(std::span(sums)), last);
  for (std::size_t cluster = 0; cluster < centres.Count(); ++cluster) {
    const double* const its = &sums[cluster * (dimension + 1)];
    sizes.push_back(its[dimension]);
    // Sums of 6 and 9 over 3 points give the centre (2, 3). All processes divide the same
    // broadcast numbers, so their centres agree.
    for (std::size_t i = 0; i < dimension; ++i) centres[cluster][i] = its[i] / its[dimension];
  }
  return {};
}

// Example points of all clusters.
struct ClusterSamples {
  std::vector<Samples> near, far;

  void Save(std::vector<std::byte>& bytes) const {
    // Merge reads in this same order: near, then far, cluster by cluster. A change to one needs
    // the same change to the other. The processes also need equally many clusters, which they have
    // because choose makes one pair for each of the broadcast sizes.
    for (std::size_t i = 0; i < near.size(); ++i) near[i].Save(bytes), far[i].Save(bytes);
  }
  Status Merge(std::span<const std::byte> bytes) {
    for (std::size_t i = 0; i < near.size(); ++i) {
      if (!near[i].Merge(bytes) || !far[i].Merge(bytes)) return ZOLT_E_INVALID_OPTION;
    }
    return {};
  }
};

// Builds the descriptions only where the instance talks to clients, but takes the samples in all
// processes, because their representatives are spread over all of them. Centres, sizes and extents
// are all indexed by cluster.
Status Describe(const ClusterTask& task, const Representatives& mine, const Centres& centres,
                std::span<const double> sizes, std::span<const ClusterExtent> extents) {
  ClusterSamples samples;
  const auto choose = [&] {
    for (const double size : sizes) {
      // These sizes count representatives, not rows. A single representative is itself the centre
      // of its cluster, so it would add nothing as a sample.
      const std::size_t most = size == 1 ? 0 : static_cast<std::size_t>(task.query.numSamples);
      samples.near.emplace_back(most, Samples::Which::Nearest);
      samples.far.emplace_back(most, Samples::Which::Farthest);
    }
    mine.ForEach([&](std::size_t cluster, const double* point) {
      const std::size_t dimension = centres.Dimension();
      const double distance = ComputeDist(dimension, point, centres[cluster].data(), task.query.Kind());
      const auto copy = [&](std::vector<double>& to) { to.assign(point, point + dimension); };
      // The point is passed as a function that copies it, which leaves it to Offer whether a copy
      // is made.
      samples.near[cluster].Offer(distance, copy);
      samples.far[cluster].Offer(distance, copy);
    });
    return Status();
  };
  if (task.query.numSamples > 0) {
    RETURN_IF_FAILED(task.Run(choose));
    RETURN_IF_FAILED(MergeObjects(task.ccx.Grid(), samples));
  }
  return task.Run([&] {
    for (std::size_t i = 0; task.ccx.instance.TalksToClients() && i < centres.Count(); ++i) {
      ClusterDescription& cluster = task.result.clusters.emplace_back(
          ClusterDescription{.centre = {centres[i].begin(), centres[i].end()},
                             .nearest = extents[i].other,
                             .nearestDistance = extents[i].toOther,
                             .largest = extents[i].largest,
                             .smallest = extents[i].smallest});
      // Without requested samples choose never ran, and there is nothing to index.
      if (samples.near.empty()) continue;
      cluster.near = samples.near[i].Take();
      cluster.far = samples.far[i].Take();
    }
    return Status();
  });
}

// Assigns the members of a group to the clusters of their nearest representatives. Their clusters must be
// kLeftOut before.
void AssignMembers(const LocalPoints& points, const RowGroups& groups, std::size_t group, Distance kind,
                   std::span<const std::int32_t> ofRepresentatives, std::vector<std::int32_t>& clusterOf) {
  const std::span<const std::uint32_t> representatives = groups.Representatives(group);
  // Cuts out the part that belongs to this group, so that clusters[i] goes with
  // representatives[i].
  const std::int32_t* const clusters = &ofRepresentatives[groups.representativeBegins[group]];
  // Representatives get their own clusters first, and the loop below then passes over members that
  // already have one.
  for (std::size_t i = 0; i < representatives.size(); ++i) clusterOf[representatives[i]] = clusters[i];
  for (const std::uint32_t member : groups.Members(group)) {
    if (clusterOf[member] != MemberFinder::kLeftOut) continue;
    CheckInterruption();
    std::size_t nearest = 0;
    double least = std::numeric_limits<double>::infinity();
    // With a single representative no distance is needed and nearest stays 0. Otherwise the first
    // of equally near ones wins: distances 3, 1, 1 choose index 1.
    for (std::size_t i = 0; representatives.size() > 1 && i < representatives.size(); ++i) {
      const double distance = ComputeDist(points.dimension, points[member], points[representatives[i]], kind);
      if (distance < least) least = distance, nearest = i;
    }
    // If the nearest representative is in no cluster, the member takes over its negative number
    // too.
    clusterOf[member] = clusters[nearest];
  }
}

}  // namespace

// Groups the rows, searches clusters among the representatives only, and lets the other rows
// follow their representatives. The centres and samples therefore come from representatives, while
// the reported row counts come from all assigned rows.
Status ClusterByDensity(const ClusterTask& task) {
  RequestContext& ccx = task.ccx;
  GroupedPoints grouped(task);
  RETURN_IF_FAILED(grouped.Form());
  const LocalPoints& points = grouped.points;
  const RowGroups& groups = grouped.groups;
  const TaskGroup taskGroup(ccx.Threads(), &ccx.Grid());
  Representatives mine{points, groups};
  std::size_t count = 0;
  std::vector<ClusterExtent> extents;
  RETURN_IF_FAILED(SearchTogether(task, taskGroup, mine, count, extents));
  if (count == 0) return {};
  task.result.representatives = ccx.Grid().Sum(static_cast<std::int64_t>(groups.representatives.size()));
  task.result.groups = ccx.Grid().Sum(static_cast<std::int64_t>(groups.Size()));
  Centres centres(count, task.Dimension());
  std::vector<double> sizes;
  RETURN_IF_FAILED(FindCentres(task, mine, centres, sizes));
  RETURN_IF_FAILED(Describe(task, mine, centres, sizes, extents));

  std::vector<std::int32_t> clusterOf;  // by point, later by row
  RETURN_IF_FAILED(task.Run([&] {
    clusterOf.resize(points.Size(), MemberFinder::kLeftOut);
    // Each job writes only the elements of its own group's members, so the jobs share clusterOf
    // without a lock.
    return RunJobs(ccx.Threads(), groups.Size(), points.Size() / 256 + 1, [&](std::size_t group) {
      AssignMembers(points, groups, group, task.query.Kind(), mine.clusters, clusterOf);
      return Status();
    });
  }));
  RETURN_IF_FAILED(grouped.ToRows(clusterOf));
  // Reuses the vector: so far it held the numbers of representatives, from here on it counts rows.
  // ToRows must have run before, so that each process counts its own rows.
  sizes.assign(count, 0);
  for (const std::int32_t cluster : clusterOf) {
    if (cluster >= 0) ++sizes[static_cast<std::size_t>(cluster)];
  }
  // All processes take part in the sum, although the loop after it has work only where
  // descriptions were made.
  AddOverGrid(ccx.Grid(), sizes);
  for (std::size_t i = 0; i < task.result.clusters.size(); ++i) {
    task.result.clusters[i].rows = static_cast<std::int64_t>(sizes[i]);
  }
  const ListedMembers finder(std::move(clusterOf));
  return ReportMembers(task, {task.result.columns, finder, centres, task.query.Kind()}, count);
}

}  // namespace zolt
