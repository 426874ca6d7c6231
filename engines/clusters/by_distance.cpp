// Distance-based clustering: each group of neighbouring rows is a cluster.
#include <cmath>
#include <limits>
#include <utility>

#include "engines/clusters/extents.h"
#include "engines/clusters/task.h"
#include "host/api/interruption.h"
#include "request/grants.h"

namespace zolt {
namespace {

// Derives the group radius from the smallest distance between two rows of any process.
Status FindRadius(const ClusterTask& task, const LocalPoints& points, double& radius) {
  RequestContext& ccx = task.ccx;
  double smallest = std::numeric_limits<double>::max();
  const auto measure = [&]() -> Status {
    // A process with fewer than two points has no distance to offer. It keeps the largest double,
    // which can't win the minimum below.
    if (points.Size() < 2) return {};
    PointTree tree;
    std::vector<ClusterExtent> extents;
    // All zeros: the points count as one single cluster, so extents[0].smallest is the smallest
    // distance within the whole set.
    const std::vector<std::int32_t> ofPoints(points.Size());
    RETURN_IF_FAILED(tree.Build(ccx.Threads(), points.dimension, points.numbers, task.query.Kind()));
    RETURN_IF_FAILED(MeasureClusters(ccx.Threads(), tree, ofPoints, 1, extents));
    smallest = extents[0].smallest;
    return {};
  };
  RETURN_IF_FAILED(task.Run(measure));
  for (const double its : GatherOverGrid(ccx.Grid(), smallest)) smallest = std::min(smallest, its);
  // Form calls this only with a level above 0, so the division is defined. Smallest distances of
  // 0.6 and 0.9 in two processes and level 3 give the radius 0.6 / 3 = 0.2. If no process has two
  // points, the radius stays huge.
  radius = smallest / task.query.groupResolutionLevel;
  return {};
}

// Describes groups of rows as clusters.
class GroupDescriber {
 public:
  GroupDescriber(const LocalPoints& itsPoints, const RowGroups& itsGroups, Distance itsKind,
                 std::size_t itsSamples)
      : points(itsPoints), groups(itsGroups), kind(itsKind), samples(itsSamples) {}

  ClusterDescription Describe(std::size_t group) const {
    const std::span<const std::uint32_t> members = groups.Members(group);
    ClusterDescription cluster{.rows = static_cast<std::int64_t>(members.size()),
                               .centre = std::vector<double>(points.dimension)};
    for (const std::uint32_t member : members) {
      for (std::size_t i = 0; i < points.dimension; ++i) cluster.centre[i] += points[member][i];
      // Distances are measured from the first member, which takes one pass instead of a comparison
      // of all pairs. Members at 0, 3 and 5 on a line give largest 5 and smallest 3. A group of
      // one row keeps the initial values of both.
      if (member == members[0]) continue;
      const double distance = DistanceOf(points[members[0]], points[member]);
      cluster.largest = std::fmax(cluster.largest, distance);
      cluster.smallest = std::fmin(cluster.smallest, distance);
    }
    for (double& coordinate : cluster.centre) coordinate /= static_cast<double>(members.size());
    for (const std::uint32_t point : groups.Representatives(group)) {
      std::copy_n(points[point], points.dimension, std::back_inserter(cluster.representatives));
    }
    if (samples > 0) ChooseSamples(group, cluster);
    return cluster;
  }

 private:
  double DistanceOf(const double* a, const double* b) const {
    return ComputeDist(points.dimension, a, b, kind);
  }

  // Chooses members that aren't representatives by the sum of their distances from all representatives. The
  // reported distance is the smallest or the largest one.
  void ChooseSamples(std::size_t group, ClusterDescription& cluster) const {
    const std::span<const std::uint32_t> representatives = groups.Representatives(group);
    Samples near(samples, Samples::Which::Nearest), far(samples, Samples::Which::Farthest);
    for (const std::uint32_t member : groups.Members(group)) {
      CheckInterruption();
      // Representatives are listed in the description already, so they don't use up places among
      // the samples.
      if (std::ranges::find(representatives, member) != representatives.end()) continue;
      double sum = 0;
      // With representatives at 0 and 10 on a line, a member at 12 is ranked by 12 + 2 = 14. As a
      // near sample it then reports 2, as a far one 12.
      for (const std::uint32_t other : representatives) sum += DistanceOf(points[other], points[member]);
      const auto copy = [&](std::vector<double>& point) {
        point.assign(points[member], points[member] + points.dimension);
      };
      // Both get the same sum, so in a small group one member can appear in near and in far.
      near.Offer(sum, copy);
      far.Offer(sum, copy);
    }
    const auto replaceDistances = [&](std::vector<Sample> chosen, auto choose) {
      for (Sample& sample : chosen) {
        // Drops the sum that was used for ranking. The distances are calculated again from the
        // copied coordinates, because a sample doesn't carry them singly.
        sample.distance = kMissing;
        for (const std::uint32_t other : representatives) {
          sample.distance = choose(sample.distance, DistanceOf(points[other], sample.point.data()));
        }
      }
      return chosen;
    };
    // std::fmin and std::fmax return the other operand if one is NaN, so such a start value gives
    // way to the first real distance.
    cluster.near = replaceDistances(near.Take(), [](double a, double b) { return std::fmin(a, b); });
    cluster.far = replaceDistances(far.Take(), [](double a, double b) { return std::fmax(a, b); });
  }

  const LocalPoints& points;
  const RowGroups& groups;
  const Distance kind;
  const std::size_t samples;
};

// Finds the nearest other cluster of each cluster, by the distances between representatives.
Status FindNeighbours(const ClusterTask& task, std::vector<ClusterDescription>& clusters) {
  std::vector<double> points;
  std::vector<std::int32_t> ofPoints;
  for (std::size_t i = 0; i < clusters.size(); ++i) {
    const std::vector<double>& its = clusters[i].representatives;
    points.insert(points.end(), its.begin(), its.end());
    // Gives the number i to just the points added in this round. With dimension 2, a first cluster
    // with 3 representatives and a second with 1 lead to 0, 0, 0, 1.
    ofPoints.resize(points.size() / task.Dimension(), static_cast<std::int32_t>(i));
  }
  // Without clusters there is nothing to build a tree from.
  if (points.empty()) return {};
  PointTree tree;
  std::vector<ClusterExtent> extents;
  ThreadPool& pool = task.ccx.Threads();
  RETURN_IF_FAILED(tree.Build(pool, task.Dimension(), points, task.query.Kind()));
  RETURN_IF_FAILED(MeasureClusters(pool, tree, ofPoints, clusters.size(), extents));
  for (std::size_t i = 0; i < extents.size(); ++i) {
    clusters[i].nearest = extents[i].other;
    clusters[i].nearestDistance = extents[i].toOther;
  }
  return {};
}

// Gathers the centres of all processes in rank order, on each of them.
Status ShareCentres(const ClusterTask& task, Centres& centres) {
  const TaskGroup taskGroup(task.ccx.Threads(), &task.ccx.Grid());
  std::vector<double> numbers(centres.Numbers().begin(), centres.Numbers().end());
  RETURN_IF_FAILED(task.Run([&] { return taskGroup.Do([&] { return taskGroup.Gather(numbers); }); }));
  // The new count follows from the gathered numbers: 12 numbers of dimension 3 are 4 centres. The
  // old centres were copied into numbers before, so they can be replaced here.
  centres = Centres(numbers.size() / task.Dimension(), task.Dimension());
  std::ranges::copy(numbers, centres.Numbers().begin());
  return {};
}

}  // namespace

// Spreads the points over the processes by draws that depend on the task's seed. points.rows isn't
// changed and still names the local rows the points came from; ToRows relies on that after it has
// fetched the results back.
Status GroupedPoints::Move() {
  const auto move = [this] {
    return distributed.Distribute(RandomDraws(points.dimension, task.seed), points.numbers);
  };
  return task.Run([&] { return taskGroup.Do(move); });
}

// Reads the points, moves them if needed and forms the groups. The order matters: the radius and
// the groups must be based on the points this process holds after the move.
Status GroupedPoints::Form() {
  const ClusterQuery& query = task.query;
  RETURN_IF_FAILED(ReadPoints(task.ccx, task.visible, task.result.columns, points));
  // Moving makes sense only if rows are hidden and there is another process to exchange points
  // with. ToRows and ClusterByDistance follow this flag later.
  areMoved = HidesRows(task.visible) && !taskGroup.IsAlone();
  if (areMoved) RETURN_IF_FAILED(Move());
  // An alpha within 1e-12 of zero turns the share off. Others are kept, such as 0.3, but not below
  // this bound: -0.5 becomes 1e-12.
  constexpr double kNothing = 1e-12;
  GroupRules rules{.distance = query.Kind(),
                   .radius = query.groupMaxDistance,
                   .share = std::abs(query.groupAlpha) > kNothing ? std::max(query.groupAlpha, kNothing) : 0,
                   .mostRows = static_cast<std::size_t>(query.groupMaxPoints),
                   .leastRows = static_cast<std::size_t>(query.groupMinPoints),
                   .representatives = static_cast<std::size_t>(query.groupRepresentatives),
                   .seed = task.seed};
  // A resolution level replaces the radius taken from groupMaxDistance.
  if (query.groupResolutionLevel > 0) RETURN_IF_FAILED(FindRadius(task, points, rules.radius));
  return task.Run([&] { return FormGroups(task.ccx.Threads(), points, rules, groups); });
}

// Takes one cluster number for each point held here and turns the vector into one for each row of
// this process. Moved points have to go home first, since points.rows describes them in their
// original order.
Status GroupedPoints::ToRows(std::vector<std::int32_t>& clusters) const {
  if (areMoved) {
    const auto returnClusters = [&] { return distributed.ReturnToOrigin(clusters); };
    RETURN_IF_FAILED(task.Run([&] { return taskGroup.Do(returnClusters); }));
  }
  return task.Run([&] {
    CheckCapacity(clusters, task.RowCount());
    // Rows that gave no point keep kLeftOut. With 4 rows, points from rows 0, 2, 3 and clusters 5,
    // 5, 6, the result is 5, kLeftOut, 5, 6.
    std::vector<std::int32_t> ofRows(task.RowCount(), MemberFinder::kLeftOut);
    for (std::size_t i = 0; i < points.rows.size(); ++i) {
      ofRows[static_cast<std::size_t>(points.rows[i])] = clusters[i];
    }
    clusters = std::move(ofRows);
    return Status();
  });
}

// Forms groups in each process and makes each group a cluster. Descriptions go to the processes
// that talk to clients, while the numbers of the clusters are agreed on by all processes, so that
// every member can be reported under a number that is unique over the grid.
Status ClusterByDistance(const ClusterTask& task) {
  RequestContext& ccx = task.ccx;
  GroupedPoints grouped(task);
  RETURN_IF_FAILED(grouped.Form());
  const LocalPoints& points = grouped.points;
  const RowGroups& groups = grouped.groups;
  Centres centres(0, task.Dimension());
  std::vector<ClusterDescription>& clusters = task.result.clusters;
  std::vector<std::byte> saved;
  const auto describe = [&] {
    const auto samples = static_cast<std::size_t>(task.query.numSamples);
    const GroupDescriber describer(points, groups, task.query.Kind(), samples);
    // The description of a small group can take more memory than the group itself.
    const std::size_t numbers = (2 * groups.Size() + groups.representatives.size()) * task.Dimension();
    CheckInterruption(groups.Size() * sizeof(ClusterDescription) + numbers * sizeof(double));
    centres = Centres(groups.Size(), task.Dimension());
    // Both containers get their full size before the jobs start, so each job fills just its own
    // element and nothing is moved meanwhile.
    clusters.resize(groups.Size());
    RETURN_IF_FAILED(RunJobs(ccx.Threads(), groups.Size(), points.Size() / 256 + 1, [&](std::size_t i) {
      clusters[i] = describer.Describe(i);
      std::ranges::copy(clusters[i].centre, centres[i].begin());
      return Status();
    }));
    // Here the descriptions stay as they are. Other processes turn them into bytes for Gather and
    // drop the originals.
    if (ccx.instance.TalksToClients()) return Status();
    for (const ClusterDescription& cluster : clusters) cluster.Save(saved);
    clusters.clear();
    return Status();
  };
  RETURN_IF_FAILED(task.Run(describe));
  RETURN_IF_FAILED(Gather(ccx.Grid(), saved));
  RETURN_IF_FAILED(task.Run([&]() -> Status {
    if (!ccx.instance.TalksToClients()) return {};
    CheckInterruption(2 * saved.size());
    // Load takes its bytes off the front of rest, so the loop ends when all descriptions are read.
    // They are added behind those of this process.
    for (std::span<const std::byte> rest = saved; !rest.empty();) {
      if (!clusters.emplace_back().Load(rest)) return ZOLT_E_INVALID_OPTION;
    }
    // Has to wait until the descriptions of all processes are here, because the nearest cluster
    // may come from another process.
    return FindNeighbours(task, clusters);
  }));

  std::vector<std::int32_t> firstOfProcess;
  std::int32_t all = 0;
  for (const std::size_t count : GatherOverGrid(ccx.Grid(), groups.Size())) {
    // Adds up the counts in rank order, and std::exchange stores the sum before the own count is
    // added. Counts of 3, 0 and 4 give the first numbers 0, 3, 3 and all = 7.
    firstOfProcess.push_back(std::exchange(all, all + static_cast<std::int32_t>(count)));
  }
  if (all == 0) return {};
  const std::int32_t first = firstOfProcess[static_cast<std::size_t>(ccx.Grid().Rank())];
  std::vector<std::int32_t> clusterOf(points.Size(), MemberFinder::kLeftOut);
  for (std::size_t group = 0; group < groups.Size(); ++group) {
    for (const std::uint32_t member : groups.Members(group)) {
      // Local group numbers start at 0 in each process. With first = 3, local group 2 becomes
      // cluster 5.
      clusterOf[member] = first + static_cast<std::int32_t>(group);
    }
  }
  RETURN_IF_FAILED(grouped.ToRows(clusterOf));
  // A row that was moved may be in a group of another process, so its centre must be known here as
  // well. The shared centres begin with cluster 0, the local ones with first, which is why the
  // report below gets different offsets.
  if (grouped.AreMoved()) RETURN_IF_FAILED(ShareCentres(task, centres));
  const ListedMembers finder(std::move(clusterOf));
  return ReportMembers(task,
                       {task.result.columns, finder, centres, task.query.Kind(),
                        grouped.AreMoved() ? 0 : first, std::move(firstOfProcess)},
                       static_cast<std::size_t>(all));
}

}  // namespace zolt
