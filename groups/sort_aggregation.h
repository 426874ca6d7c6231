// Sort-based aggregation, for groupings with nearly as many groups as rows.
//
// A hash table would be useless here, since hardly any row belongs to a known group, and results are usually
// sorted anyway. So each row is reduced to its packed key and the values that the aggregate states need, and
// sent to the process that owns its key range. Ranges are sorted slice by slice, each of which fits the
// cache. A range becomes a partition of the result.
//
// The partitions of a process are sorted by key, and so are the processes. All steps of a time series are in
// the same partition. The states receive all rows at once, group by group; the rows of a group are sorted by
// process and then in table order.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "groups/group_forecast.h"
#include "groups/grouped_states.h"
#include "groups/sort_keys.h"
#include "tables/memory.h"

namespace zolt {

// Predicts whether sorting is the fastest method for a grouping, and returns the forecast that
// SortAggregation needs. Collective.
Status PredictSortAggregation(RequestContext& ccx, const VisibleTable& visible, const GroupBy& groupBy,
                              bool keepsValues, GroupForecast& forecast);

class SortAggregation {
 public:
  // The caller owns all arguments.
  SortAggregation(RequestContext& request, const VisibleTable& itsVisible, const GroupBy& itsGroupBy,
                  const GroupForecast& forecast);
  ~SortAggregation();

  bool IsInOrder() const { return keys.AreInOrder(); }
  // Computes the groups that each process owns. Collective.
  template <typename States>
  Status Run(const States& fresh, Groups<States>& found) {
    const auto buffer = [&](const SelectedRows& rows, char* const* places) {
      fresh.BufferRows(rows, places);
    };
    RETURN_IF_FAILED(PartitionRows(fresh.BufferedLength(), buffer));
    return Agreed(ccx, [&] {
      found = Groups<States>(groupBy.keys, fresh, rangeCount);
      return SortRanges([&](std::size_t partition, Range& range) {
        GroupedStates<States>& its = found.partitions[partition];
        its.keys = std::move(range.keys);
        its.states.Grow(its.keys.Size());
        its.states.AddBuffered(range.buffered, range.stride, range.groups);
      });
    });
  }

 private:
  // Stores the values of some rows at these places.
  using BufferFunction = std::function<void(const SelectedRows& rows, char* const* places)>;
  // A sorted range of keys with the rows that have them.
  struct Range {
    GroupKeys keys;
    const char* buffered;  // values of the first row
    std::size_t stride;    // in bytes
    std::span<const std::uint32_t> groups;
  };
  using UseRange = std::function<void(std::size_t partition, Range& range)>;
  class Chunk;
  class ThreadBuffers;
  // Rows partitioned by slice, of a chunk or received from a process.
  struct PartitionedRows {
    RowMemory rows;
    std::vector<std::uint64_t> begins;  // begin of each slice in words, then the end

    std::span<std::uint64_t> Of(std::size_t begin, std::size_t end) const {
      return {reinterpret_cast<std::uint64_t*>(rows.data()) + begins[begin], begins[end] - begins[begin]};
    }
  };

  // Reads all rows and divides them by key range; on a grid also among the owners.
  Status PartitionRows(std::size_t bufferedLength, const BufferFunction& buffer);
  Status ReadRows(const BufferFunction& buffer);
  Status ChooseRanges();
  void FindSlices(const std::uint64_t* words, std::span<std::uint16_t> ofRows) const;
  PartitionedRows Partition(Chunk& chunk, ThreadBuffers& buffer) const;
  Status SendToOwners();
  Status SortRanges(const UseRange& use);
  Range Sort(std::size_t range, ThreadBuffers& buffer) const;
  std::size_t Stride() const { return keys.Words() + bufferedWords; }

  RequestContext& ccx;
  ThreadPool& pool;
  const VisibleTable& visible;
  const GroupBy& groupBy;
  const std::size_t owners;
  SortKeys keys;
  std::size_t bufferedWords = 0;
  std::vector<Chunk> chunks;
  std::size_t rangeCount = 0;        // a multiple of the number of owners
  std::vector<std::uint64_t> edges;  // first key of each slice except the first one
  // first words of these keys, padded to a power of two with the largest value
  std::vector<std::uint64_t> edgeBegins;
  std::vector<PartitionedRows> partitioned;
};

}  // namespace zolt
