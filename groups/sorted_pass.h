// Groups that are nearly as many as their rows, found by sorting the rows.
//
// Hardly any row would find its group in a table of known ones, and answers want groups in their order
// anyway. So each row becomes its packed key and what the parts keep of it, and goes to the range that has
// its key, in whichever process. A range is sorted slice by slice, while a cache holds that, and is a
// partition of the result.
//
// The partitions of a process follow each other in the order of their keys, and so do the processes. A line
// of an axis stays in one partition. Parts get all their rows at once, group after group: those of a
// group in the order of the processes, and those of a process in the order of the table.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "groups/by_group.h"
#include "groups/many_groups.h"
#include "groups/sort_keys.h"
#include "tables/memory.h"

namespace zolt {

// Whether the rows of a grouping are best sorted, and what the pass needs to know then. Collective.
Status IsWorthSorting(RequestContext& ccx, const Work& work, const GroupBy& groupBy, bool keepsValues,
                      GroupForecast& forecast);

class SortedPass {
 public:
  // All of these are the caller's.
  SortedPass(RequestContext& request, const Work& itsWork, const GroupBy& itsGroupBy,
             const GroupForecast& forecast);
  ~SortedPass();

  bool IsInOrder() const { return keys.AreInOrder(); }
  // Each process gets the groups that it owns. Collective.
  template <typename Parts>
  Status Run(const Parts& fresh, Groups<Parts>& found) {
    const auto keep = [&](const SelectedRows& rows, char* const* places) { fresh.Keep(rows, places); };
    RETURN_IF_FAILED(DealRows(fresh.KeptLength(), keep));
    return Agreed(ccx, [&] {
      found = Groups<Parts>(groupBy.keys, fresh, rangeCount);
      return SortRanges([&](std::size_t partition, Range& range) {
        ByGroup<Parts>& its = found.partitions[partition];
        its.keys = std::move(range.keys);
        its.parts.Grow(its.keys.Size());
        its.parts.AddKept(range.kept, range.stride, range.groups);
      });
    });
  }

 private:
  using Keep = std::function<void(const SelectedRows& rows, char* const* places)>;
  struct Range {
    GroupKeys keys;
    const char* kept;    // of its first row
    std::size_t stride;  // bytes
    std::span<const std::uint32_t> groups;
  };
  using UseRange = std::function<void(std::size_t partition, Range& range)>;
  class Piece;
  class Room;
  // Rows, one slice after the other: those of a piece, or what a process has sent.
  struct Pile {
    RowMemory rows;
    std::vector<std::uint64_t> begins;  // words; of each slice, then the end

    std::span<std::uint64_t> Of(std::size_t begin, std::size_t end) const {
      return {reinterpret_cast<std::uint64_t*>(rows.data()) + begins[begin], begins[end] - begins[begin]};
    }
  };

  Status DealRows(std::size_t keptLength, const Keep& keep);
  Status ReadRows(const Keep& keep);
  Status ChooseRanges();
  void FindSlices(const std::uint64_t* words, std::span<std::uint16_t> ofRows) const;
  Pile PileUp(Piece& piece, Room& room) const;
  Status SendToOwners();
  Status SortRanges(const UseRange& use);
  Range Sort(std::size_t range, Room& room) const;
  std::size_t Stride() const { return keys.Words() + keptWords; }

  RequestContext& ccx;
  WorkerPool& pool;
  const Work& work;
  const GroupBy& groupBy;
  const std::size_t owners;
  SortKeys keys;
  std::size_t keptWords = 0;
  std::vector<Piece> pieces;
  std::size_t rangeCount = 0;             // as many for each owner
  std::vector<std::uint64_t> edges;       // the first key of each slice but the first
  std::vector<std::uint64_t> edgeBegins;  // their first words, and the largest ones up to a power of two
  std::vector<Pile> piles;
};

}  // namespace zolt
