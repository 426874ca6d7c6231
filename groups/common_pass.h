// A pass over the rows for many groups that have many rows each.
//
// The rows are cut into a few long pieces. Each has a part for every group, at the number that all workers
// have for its key, so no row waits and no key is merged. Parts are merged in the order of their pieces.
#pragma once

#include <algorithm>
#include <optional>
#include <vector>

#include "groups/by_value.h"
#include "groups/numbers_of_rows.h"
#include "scan/scan.h"

namespace zolt {

// The keys that have come, by their partitions, in an order that depends on nothing but themselves.
class NumberedKeys {
 public:
  NumberedKeys(const CommonNumbers& itsNumbers, std::size_t ranges, std::size_t partitions)
      : numbers(itsNumbers), partitionCount(partitions), lists(ranges) {}

  // Each range may be another thread's. `form` has the columns.
  void Add(std::size_t range, std::span<const std::uint32_t> some, const GroupKeys& form);
  // Makes groups of those in a partition, which has none so far. Returns their numbers.
  std::vector<std::uint32_t> Fill(std::size_t partition, GroupKeys& keys) const;

 private:
  struct Entry {
    std::uint64_t hash;
    std::uint32_t number;
  };
  struct OfRange {
    std::vector<Entry> entries;
    PartitionLists byPartition;
  };

  const CommonNumbers& numbers;
  const std::size_t partitionCount;
  std::vector<OfRange> lists;
};

std::size_t RowsIn(const Share& piece);

// The pieces of such a pass, where about so many groups are likely. None where it wouldn't pay.
std::vector<Share> CutForCommonPass(const RowSource& source, std::size_t likely, std::size_t bytesPerGroup);

template <typename Parts>
class CommonPass {
 public:
  // The keys of some rows tell that about so many groups are `likely`.
  CommonPass(WorkerPool& workerPool, const RowSource& rows, std::vector<Share> itsPieces,
             const GroupKeys& sample, std::size_t likely)
      : pool(workerPool),
        source(rows),
        pieces(std::move(itsPieces)),
        ofRows(rows, sample, likely, pieces.size()),
        expected(likely + likely / 4),
        found(pieces.size()) {}

  // False when there are many more groups than was thought: then `result` stays empty.
  Status Run(Groups<Parts>& result, const Parts& fresh, bool& isDone) {
    std::atomic<std::size_t> next = 0;
    const auto add = [&](Worker& worker) -> Status {
      RowReader reader(source);
      for (std::size_t i; !numbers.IsFull() && (i = next++) < pieces.size();) {
        PieceInWork piece(ofRows, fresh, expected);
        if constexpr (requires { &Parts::Expect; }) piece.found.parts.Expect(RowsIn(pieces[i]) / expected);
        RETURN_IF_FAILED(AddRows(worker, reader, pieces[i], piece));
        piece.finder.Finish();
        found[i].emplace(std::move(piece.found));
      }
      return {};
    };
    RETURN_IF_FAILED(pool.Run(std::min(pieces.size(), pool.Size()), add));
    isDone = !numbers.HasTooMany();
    if (isDone) ofRows.Keep();
    return isDone ? Merge(result, fresh) : Status();
  }

 private:
  static constexpr std::uint32_t kInRange = 1024;  // numbers, whose parts are at hand together

  struct OfPiece {
    Parts parts;
    std::size_t count = 0;  // of these
  };
  struct PieceInWork {
    PieceInWork(NumbersOfRows& all, const Parts& fresh, std::size_t expected)
        : numbers(all.Keys()), finder(all), found{fresh.Fresh()} {
      Grow(all.AreKnown() ? numbers.End() : std::max(numbers.End(), expected));
    }
    void Add(const SelectedRows& rows) {
      if (numbers.IsFull()) return;
      const std::uint32_t* const groups = finder.Find(rows);
      if (numbers.End() > found.count) Grow(numbers.End());
      found.parts.Add(rows, groups);
    }
    void Grow(std::size_t count) {
      found.parts.Grow(count);
      found.count = count;
    }

    const CommonNumbers& numbers;
    NumbersOfRows::Finder finder;
    OfPiece found;
  };

  // Parts are merged as they lie in memory; then each group goes to its partition once. Lists of values are
  // not worth that copy.
  Status Merge(Groups<Parts>& result, const Parts& fresh) {
    const std::size_t ranges = (numbers.End() + kInRange - 1) / kInRange, count = result.partitions.size();
    std::vector<std::optional<Parts>> merged(KeepsValues(fresh) ? 0 : ranges);
    std::vector<std::uint16_t> inRange(merged.size() * kInRange);  // by number
    NumberedKeys keys(numbers, ranges, count);
    RETURN_IF_FAILED(RunJobs(pool, ranges, ranges, [&](std::size_t range) {
      const std::vector<std::uint32_t> all = NumbersIn(range);
      keys.Add(range, all, result.partitions.front().keys);
      if (merged.empty()) return Status();
      for (std::uint16_t i = 0; i < all.size(); ++i) inRange[all[i]] = i;
      MergePieces(all, merged[range].emplace(fresh.Fresh()));
      return Status();
    }));
    return RunJobs(pool, count, count, [&](std::size_t partition) {
      const std::vector<std::uint32_t> all = keys.Fill(partition, result.partitions[partition].keys);
      Parts& parts = result.partitions[partition].parts;
      if (merged.empty()) return MergePieces(all, parts), Status();
      parts.Grow(all.size());
      for (std::uint32_t i = 0; i < all.size(); ++i)
        parts.Merge(i, *merged[all[i] / kInRange], inRange[all[i]]);
      return Status();
    });
  }
  // Those that rows have.
  std::vector<std::uint32_t> NumbersIn(std::size_t range) const {
    std::vector<std::uint32_t> all;
    for (auto number = static_cast<std::uint32_t>(range * kInRange); number < (range + 1) * kInRange;
         ++number) {
      if (ofRows.IsUsed(number)) all.push_back(number);
    }
    return all;
  }
  void MergePieces(std::span<const std::uint32_t> some, Parts& parts) const {
    if constexpr (requires { &Parts::Expect; }) parts.Expect(RowsIn(pieces[0]) * pieces.size() / expected);
    parts.Grow(some.size());
    for (const std::optional<OfPiece>& piece : found) {
      if constexpr (requires { &Parts::MergeEach; }) {
        parts.MergeEach(piece->parts, some);
      } else {
        for (std::uint32_t i = 0; i < some.size(); ++i) {
          if (some[i] < piece->count) parts.Merge(i, piece->parts, some[i]);
        }
      }
    }
  }

  WorkerPool& pool;
  const RowSource& source;
  const std::vector<Share> pieces;
  NumbersOfRows ofRows;
  const CommonNumbers& numbers = ofRows.Keys();
  const std::size_t expected;
  std::vector<std::optional<OfPiece>> found;
};

}  // namespace zolt
