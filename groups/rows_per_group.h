// Aggregate state that stores all rows of each group, as some numbers per row, for statistics that can't be
// merged.
//
//   struct Sales : RowsPerGroup {  // defines which numbers to store
//     Sales Fresh() const;
//     void BufferRows(const SelectedRows& rows, char* const* places) const;
//   };
//   RETURN_IF_FAILED(ScanGroups(ccx, visible, groupBy, Sales(), groups, GroupsAt::Owners));
//   RETURN_IF_FAILED(MoveRowsToOwners(ccx, groups));
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <numeric>
#include <span>
#include <vector>

#include "groups/merge_groups.h"

namespace zolt {

class RowsPerGroup {
 public:
  static constexpr bool kNeedsAllRows = true;
  static constexpr bool kTakesAnyOrder = true;

  explicit RowsPerGroup(std::size_t numbersOfRow) : width(numbersOfRow) {}

  // Used only for planning the transfer between processes.
  std::size_t BytesPerGroup() const {
    return begins.size() > 1 ? Rows() * BufferedLength() / (begins.size() - 1) : 0;
  }
  void Grow(std::size_t) {}
  bool StoresValues() const { return true; }
  std::size_t BufferedLength() const { return width * sizeof(double); }
  void AddBuffered(const char* rows, std::size_t stride, std::span<const std::uint32_t> groups) {
    CheckCapacity(groupOf, groupOf.size() + groups.size());
    AddNumbers(rows, stride, groups.size());
    groupOf.insert(groupOf.end(), groups.begin(), groups.end());
  }

  std::size_t Rows() const { return groupOf.size(); }

  // Sorts the rows by group. Must be called before groups are read, saved or merged.
  void IndexByGroup(std::size_t groups) {
    begins.assign(groups + 1, 0);
    for (const std::uint32_t group : groupOf) ++begins[group + 1];
    std::partial_sum(begins.begin(), begins.end(), begins.begin());
    AreaVector<std::uint32_t> next(begins.begin(), begins.end() - 1);
    rowsOf.resize(groupOf.size());
    for (std::uint32_t row = 0; row < groupOf.size(); ++row) rowsOf[next[groupOf[row]]++] = row;
  }
  // Calls visit(numbers) for each row of a group.
  template <typename Visit>
  void ForRows(std::uint32_t group, Visit visit) const {
    for (std::uint32_t i = begins[group]; i < begins[group + 1]; ++i) visit(Numbers(rowsOf[i]));
  }

  void Save(std::uint32_t group, std::vector<std::byte>& bytes) const {
    Append(bytes, begins[group + 1] - begins[group]);
    ForRows(group, [&](std::span<const double> numbers) {
      const auto its = std::as_bytes(numbers);
      bytes.insert(bytes.end(), its.begin(), its.end());
    });
  }
  void Merge(std::uint32_t mine, const RowsPerGroup& other, std::uint32_t theirs) {
    std::vector<std::byte> saved;
    other.Save(theirs, saved);
    std::span<const std::byte> bytes = saved;
    (void)Merge(mine, bytes);
  }
  Status Merge(std::uint32_t group, std::span<const std::byte>& bytes) {
    std::uint32_t count;
    if (!TakeValue(bytes, count)) return ZOLT_E_INVALID_OPTION;
    const auto its = TakeBytes(bytes, count * BufferedLength());
    if (its.size() != count * BufferedLength()) return ZOLT_E_INVALID_OPTION;
    CheckCapacity(groupOf, groupOf.size() + count);
    AddNumbers(reinterpret_cast<const char*>(its.data()), BufferedLength(), count);
    groupOf.insert(groupOf.end(), count, group);
    return {};
  }

 protected:
  std::span<const double> Numbers(std::size_t row) const {
    return std::span(blocks[row / kInBlock]).subspan(row % kInBlock * width, width);
  }

  AreaVector<std::uint32_t> groupOf;  // group of each row

 private:
  static constexpr std::size_t kInBlock = 1024;    // rows; blocks have stable addresses
  static constexpr std::size_t kWorthAsking = 16;  // blocks per check of the memory limit

  // Adds the numbers of rows that are not in `groupOf` yet.
  void AddNumbers(const char* rows, std::size_t stride, std::size_t count) {
    for (std::size_t row = Rows(), end = row + count; row < end;) {
      if (row / kInBlock == blocks.size()) AddBlock();
      const std::size_t first = row % kInBlock, many = std::min(end - row, kInBlock - first);
      blocks.back().resize((first + many) * width);
      double* next = blocks.back().data() + first * width;
      for (std::size_t i = 0; i < many; ++i, rows += stride) {
        for (std::size_t k = 0; k < width; ++k) std::memcpy(next++, rows + k * sizeof *next, sizeof *next);
      }
      row += many;
    }
  }
  void AddBlock() {
    if (blocks.size() % kWorthAsking == 1) CheckInterruption(kWorthAsking * kInBlock * BufferedLength());
    blocks.emplace_back();
    if (blocks.size() > 1) blocks.back().reserve(kInBlock * width);  // a small state may need only one block
  }

  std::size_t width;
  std::vector<AreaVector<double>> blocks;    // numbers of consecutive rows
  AreaVector<std::uint32_t> begins, rowsOf;  // rows sorted by group
};

// Moves the rows that ScanGroups has left in the processes where it found them. Collective.
template <typename States>
Status MoveRowsToOwners(RequestContext& ccx, Groups<States>& groups) {
  if (ccx.Grid().Size() == 1) return {};
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    return RunJobs(ccx.Threads(), groups.partitions.size(), groups.partitions.size(), [&](std::size_t i) {
      auto& [keys, states] = groups.partitions[i];
      // Partitions that this process owns aren't sent.
      if (OwnerOf(ccx.Grid(), i) != ccx.Grid().Rank()) states.IndexByGroup(keys.Size());
      return Status();
    });
  }));
  return MergeOverGrid(ccx, groups, GroupsAt::Owners);
}

}  // namespace zolt
