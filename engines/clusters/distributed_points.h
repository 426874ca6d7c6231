// Points distributed over processes by location. Each process owns about the same number of points and gets
// copies of all others within a radius of them, so it finds all neighbours of its own points.
//
//   DistributedPoints distributed(taskGroup);
//   // Replaces the points of this process by those that it owns, and moves their weights likewise.
//   RETURN_IF_FAILED(distributed.Distribute(distances, radius, points));
//   RETURN_IF_FAILED(distributed.DistributeValues(weights));
//   ...  // find clusters[i] for i < distributed.Own()
//   RETURN_IF_FAILED(distributed.UpdateCopies(clusters));    // in all processes
//   RETURN_IF_FAILED(distributed.ReturnToOrigin(clusters));  // to the processes that had the points first
//
// If the radius reaches all points, or the distance isn't related to coordinates, each process has copies of
// all points that it doesn't own. Equal points have the same owner.
#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <span>
#include <utility>
#include <vector>

#include "engines/clusters/point_tree.h"
#include "engines/clusters/random_draws.h"
#include "runtime/util/free_memory.h"
#include "scan/task_group.h"

namespace zolt {

// The distribution, with which further values of the points are exchanged.
class DistributedPoints {
 public:
  // Until Distribute is called, this process works by itself on its own points.
  explicit DistributedPoints(const TaskGroup& itsTaskGroup)
      : taskGroup(itsTaskGroup), thisProcess(itsTaskGroup.Threads()) {}

  // All following functions are collective.
  Status Distribute(const BoxDistances& distances, double radius, std::vector<double>& points);
  // Distributes points by their random draws over all processes except the coordinator. There are no copies.
  Status Distribute(const RandomDraws& draws, std::vector<double>& points);
  template <typename Value>
  Status DistributeValues(std::vector<Value>& values) const {
    RETURN_IF_FAILED(MoveToOwners(values, 1));
    return UpdateCopies(values);
  }
  // `values` has `width` elements for each point; those of the copies are appended to those of the owned
  // points.
  template <typename Value>
  Status UpdateCopies(std::vector<Value>& values, std::size_t width = 1) const;
  template <typename Value>
  Status ReturnToOrigin(std::vector<Value>& values) const;

  // The processes that share the work. If there are few points, this is only the calling one: all points are
  // copied to each process, which computes everything by itself. That is faster than communication.
  const TaskGroup& OwnerGroup() const { return isDistributed ? taskGroup : thisProcess; }
  bool IsLocal(std::size_t point) const { return point < own; }
  std::size_t Own() const { return own; }
  bool HaveAll() const { return haveAll; }  // each process has all points, owned or copied

 private:
  using Counts = std::vector<std::size_t>;  // by process

  Status ChooseOwners(const BoxDistances& distances, double radius, std::span<const double> points);
  Status ChooseCopies(const BoxDistances& distances, double radius, std::span<const double> points);
  Status ExchangeCounts(const Counts& mine, Counts& others) const;
  template <typename Value>
  Status MoveToOwners(std::vector<Value>& values, std::size_t width) const;
  // Receives counts[i] points from each process i, in rank order, into `in`.
  template <typename List, typename Value>
  Status Exchange(const std::vector<List>& out, const Counts& counts, std::size_t width, Value* in) const;

  const TaskGroup& taskGroup;
  const TaskGroup thisProcess;
  std::size_t own = std::numeric_limits<std::size_t>::max();
  bool isDistributed = false, haveAll = true;
  std::vector<std::uint16_t> owners;  // of the original points of this process
  // By process: the numbers of points read there, moved there, moved here and copied here.
  Counts originalCounts, movedTo, movedFrom, copiesFrom;
  std::vector<std::vector<std::uint32_t>> copiedTo;  // owned points of which that process has copies
};

template <typename List, typename Value>
Status DistributedPoints::Exchange(const std::vector<List>& out, const Counts& counts, std::size_t width,
                                   Value* in) const {
  std::vector<Communicator::Bytes> from;
  std::vector<Communicator::Room> to;
  for (std::size_t i = 0; i < out.size(); ++i) {
    from.push_back(std::as_bytes(std::span(out[i])));
    to.push_back(std::as_writable_bytes(std::span(in, counts[i] * width)));
    in += counts[i] * width;
  }
  return taskGroup.Exchange(from, to);
}

template <typename Value>
Status DistributedPoints::MoveToOwners(std::vector<Value>& values, std::size_t width) const {
  if (!isDistributed) return taskGroup.Gather(values);
  std::vector<std::vector<Value>> out(movedTo.size());
  for (std::size_t i = 0; i < out.size(); ++i) {
    ReserveMemory(out[i], movedTo[i] * width);
  }
  auto next = values.begin();
  for (const std::uint16_t owner : owners) {
    const auto end = next + static_cast<std::ptrdiff_t>(width);
    out[owner].insert(out[owner].end(), next, end);
    next = end;
  }
  FreeMemory(values);
  CheckCapacity(values, own * width);
  values.resize(own * width);
  return Exchange(out, movedFrom, width, values.data());
}

template <typename Value>
Status DistributedPoints::UpdateCopies(std::vector<Value>& values, std::size_t width) const {
  if (!isDistributed) return {};
  std::vector<std::vector<Value>> out(copiedTo.size());
  for (std::size_t i = 0; i < out.size(); ++i) {
    ReserveMemory(out[i], copiedTo[i].size() * width);
    for (const std::uint32_t point : copiedTo[i]) {
      const auto its = values.begin() + static_cast<std::ptrdiff_t>(point * width);
      out[i].insert(out[i].end(), its, its + static_cast<std::ptrdiff_t>(width));
    }
  }
  std::size_t count = own;
  for (const std::size_t its : copiesFrom) count += its;
  ReserveMemory(values, count * width);
  values.resize(count * width);
  return Exchange(out, copiesFrom, width, values.data() + own * width);
}

template <typename Value>
Status DistributedPoints::ReturnToOrigin(std::vector<Value>& values) const {
  const auto rank = static_cast<std::size_t>(taskGroup.Rank());
  if (!isDistributed) {
    if (taskGroup.IsAlone()) return {};
    std::size_t first = 0;
    for (std::size_t i = 0; i < rank; ++i) first += originalCounts[i];
    values = std::vector<Value>(values.begin() + static_cast<std::ptrdiff_t>(first),
                                values.begin() + static_cast<std::ptrdiff_t>(first + originalCounts[rank]));
    return {};
  }
  std::vector<std::span<const Value>> out;
  std::size_t begin = 0;
  for (const std::size_t count : movedFrom) {
    out.push_back(std::span(values).subspan(begin, count));
    begin += count;
  }
  std::vector<Value> returned(owners.size());
  RETURN_IF_FAILED(Exchange(out, movedTo, 1, returned.data()));
  Counts next{0};  // of each owner
  for (const std::size_t count : movedTo) next.push_back(next.back() + count);
  values.resize(owners.size());
  for (std::size_t i = 0; i < owners.size(); ++i) values[i] = returned[next[owners[i]]++];
  return {};
}

}  // namespace zolt
