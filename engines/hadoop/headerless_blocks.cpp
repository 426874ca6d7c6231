/*
 * Maps blocks without headers to table rows. The processes add up their block sizes to learn where
 * each block begins; rows that lie within a local block are then read from its file later, while
 * rows across a boundary are assembled in memory from the pieces of all processes. The sums, the
 * agreement on the status and the joining are collective, so all processes must get to them in the
 * same order.
 */
#include "engines/hadoop/headerless_blocks.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "request/tables.h"

namespace zolt {
namespace {

// Rows that are split between blocks. Each process adds the parts that it has.
class SplitRows {
 public:
  SplitRows(const std::vector<std::int64_t>& begins, std::int64_t itsRowLength) : rowLength(itsRowLength) {
    for (const std::int64_t begin : begins) {
      // Start of the row that contains the boundary. With rows of 10 bytes and begins 0, 25, 28
      // and 40, row 20 is noted once although it is split twice, and 0 and 40 split nothing. The
      // begins ascend, so `rows` is sorted, as the search in Read requires.
      const std::int64_t row = begin / rowLength * rowLength;
      if (row != begin && (rows.empty() || rows.back() != row)) rows.push_back(row);
    }
  }

  Status MakeRoom(const MemoryLimit& limit) {
    if (rows.empty()) return {};
    RETURN_IF_FAILED(limit.Take(rows.size() * static_cast<std::size_t>(rowLength), memory));
    // Each process fills in only the pieces that it has; the rest must be zero when Join combines
    // the memory.
    std::fill_n(memory.data(), memory.size(), std::byte{});
    return {};
  }

  // Reads the parts in a block that extends from `begin` to `end`.
  Status Read(const Descriptor& file, std::int64_t begin, std::int64_t end) {
    // A row can start up to rowLength - 1 bytes before the block and still reach into it. For a
    // block from 25 to 28, the search for 16 finds row 20; bytes 25 to 28 are then read from
    // offset 0 of the block to offset 5 of the row.
    for (auto row = std::ranges::lower_bound(rows, begin - rowLength + 1); row != rows.end() && *row < end;
         ++row) {
      const std::int64_t from = std::max(*row, begin), to = std::min(*row + rowLength, end);
      std::byte* const place = memory.data() + (row - rows.begin()) * rowLength + (from - *row);
      if (file.ReadAt(from - begin, {place, static_cast<std::size_t>(to - from)}).Failed())
        return ZOLT_E_FILE_DAMAGED;
    }
    return {};
  }

  // Combines the parts of all processes. Collective.
  BlockFile Join(Communicator& grid) {
    CombineOverGrid(grid, {memory.data(), memory.size()});
    std::vector<StoredRun> runs;
    for (const std::int64_t row : rows) runs.push_back({row / rowLength, 1});
    return {AreaOf(std::move(memory)), std::move(runs), static_cast<std::size_t>(rowLength)};
  }

 private:
  const std::int64_t rowLength;
  std::vector<std::int64_t> rows;  // offsets in the file
  RowMemory memory;
};

}  // namespace

std::vector<std::int64_t> FindBegins(Communicator& grid, std::vector<double> sizes) {
  AddOverGrid(grid, sizes);
  std::vector<std::int64_t> begins{0};
  // Sizes 25, 3 and 12 give begins 0, 25, 28 and 40. Blocks of other processes are 0 in `sizes`
  // before the addition. Doubles hold whole numbers exactly up to 2^53.
  for (const double size : sizes) begins.push_back(begins.back() + static_cast<std::int64_t>(size));
  return begins;
}

Status FindHeaderlessRows(RequestContext& ccx, const std::vector<BlockReplica>& copies,
                          std::map<std::size_t, Descriptor>& open, std::size_t rowLength,
                          std::vector<BlockFile>& own) {
  const auto length = static_cast<std::int64_t>(rowLength);
  std::vector<double> sizes(copies.size() + 1);  // block numbers are at most the number of replicas
  for (const auto& [copy, file] : open) {
    sizes[static_cast<std::size_t>(copies[copy].block)] = static_cast<double>(file.Size());
  }
  const std::vector<std::int64_t> begins = FindBegins(ccx.Grid(), std::move(sizes));
  // The sums are the same everywhere, so all processes return here together.
  if (begins.back() % length != 0) return ZOLT_E_FILE_DAMAGED;
  SplitRows splitRows(begins, length);
  const auto read = [&]() -> Status {
    RETURN_IF_FAILED(splitRows.MakeRoom(TablesOf(ccx).Limit()));
    for (auto& [copy, file] : open) {
      const auto block = static_cast<std::size_t>(copies[copy].block);
      const std::int64_t begin = begins[block], end = begins[block + 1];
      RETURN_IF_FAILED(splitRows.Read(file, begin, end));
      // Rounding up and down leaves the whole rows. A block from 28 to 57 with rows of 10 bytes
      // has rows 3 and 4, beginning 2 bytes into its file. One from 25 to 28 gives 3 and 2, thus
      // none.
      const std::int64_t first = (begin + length - 1) / length, last = end / length;
      if (first >= last) continue;
      // The descriptor moves into the area here, so the split rows of this block have to be read
      // before.
      own.emplace_back(AreaOf(std::make_shared<const Descriptor>(std::move(file)), first * length - begin),
                       std::vector{StoredRun{first, last - first}}, rowLength);
    }
    return {};
  };
  // A failure in one process must stop all of them before Join, or the others would wait there.
  RETURN_IF_FAILED(Agreed(ccx, read));
  BlockFile joined = splitRows.Join(ccx.Grid());
  // After Join each process has all split rows; adding them in one process only keeps them from
  // appearing several times.
  if (ccx.Grid().Rank() == 0) own.push_back(std::move(joined));
  return {};
}

}  // namespace zolt
