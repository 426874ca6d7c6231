// A clustering request in progress, and functions that all methods share.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "engines/clusters/distributed_points.h"
#include "engines/clusters/find_clusters.h"
#include "engines/clusters/row_groups.h"
#include "scan/merge_objects.h"

namespace zolt {

struct ClusterTask {
  RequestContext& ccx;
  const VisibleTable& visible;
  const ClusterQuery& query;
  ClusterResult& result;
  std::uint64_t seed;

  // Runs a step that involves no other process. It ends if the client disconnects or memory runs out.
  // Collective.
  Status Run(const std::function<Status()>& step) const {
    return Agreed(ccx, [&] { return Supervise(ccx, step); });
  }

  std::size_t Dimension() const { return result.columns.Dimension(); }
  // Rows of this process.
  std::size_t RowCount() const { return static_cast<std::size_t>(visible.file->LocalRows()); }
};

// All are collective.
Status ClusterByKMeans(const ClusterTask& task);
Status ClusterByDistance(const ClusterTask& task);
Status ClusterByDensity(const ClusterTask& task);

// The points of a request, grouped on each process. Usually a process groups its own rows. But if rows are
// hidden from the client, points are distributed randomly: otherwise the groups would reveal which rows lie
// between the visible ones.
class GroupedPoints {
 public:
  explicit GroupedPoints(const ClusterTask& itsTask) : task(itsTask) {}

  Status Form();
  // Converts clusters by point to clusters by row of this process.
  Status ToRows(std::vector<std::int32_t>& clusters) const;
  bool AreMoved() const { return areMoved; }

  LocalPoints points;
  RowGroups groups;

 private:
  Status Move();

  const ClusterTask& task;
  const TaskGroup taskGroup{task.ccx.Threads(), &task.ccx.Grid()};
  DistributedPoints distributed{taskGroup};
  bool areMoved = false;
};
// Creates the table of members and counts levels, as far as the client requests these.
Status ReportMembers(const ClusterTask& task, const Membership& membership, std::size_t clusters);

// Appends the values of all processes to those of the last one, in rank order.
template <typename Value>
Status Gather(Communicator& grid, std::vector<Value>& values) {
  constexpr int kTag = 0;
  const int last = grid.Size() - 1;
  Status status;
  if (grid.Rank() < last) SendWhole(grid, std::as_bytes(std::span(values)), last, kTag);
  for (int rank = 0; grid.Rank() == last && rank < last; ++rank) {
    std::vector<std::byte> bytes;
    KeepFirst(status, ReceiveWhole(grid, bytes, rank, kTag));
    const auto append = [&] {
      const std::size_t before = values.size(), count = bytes.size() / sizeof(Value);
      CheckCapacity(values, before + count);
      values.resize(before + count);
      std::ranges::copy(bytes, std::as_writable_bytes(std::span(values).subspan(before)).begin());
      return Status();
    };
    KeepFirst(status, Attempt(append));
  }
  return ReconcileStatus(grid, status);
}

}  // namespace zolt
