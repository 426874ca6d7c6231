// The groups that one worker meets while it reads piece after piece of the rows.
#pragma once

#include <vector>

#include "groups/chosen.h"
#include "groups/kept_rows.h"
#include "groups/keys.h"

namespace zolt {

// Those of one piece, which have numbers of their own there: from 0 on, in the order in which they came.
struct PieceGroups {
  std::vector<std::uint32_t> groups;       // of the worker, by their numbers in the piece
  std::vector<std::uint32_t> byPartition;  // the numbers, one partition after the other
  std::vector<std::uint32_t> ends;         // of the partitions

  std::span<const std::uint32_t> Of(std::size_t partition) const {
    const std::uint32_t begin = partition == 0 ? 0 : ends[partition - 1];
    return std::span(byPartition).subspan(begin, ends[partition] - begin);
  }
};

class WorkerGroups {
 public:
  // Rows of groups that weren't chosen belong to none. Without a choice all are.
  WorkerGroups(std::span<const KeyColumn> columns, std::size_t partitions, const ChosenGroups* itsChosen)
      : keys(columns), partitionCount(partitions), chosen(itsChosen) {}

  const GroupKeys& Keys() const { return keys; }

  // For rows that wait until somebody works on their partition: makes room of `length` bytes there, puts
  // their keys first, and tells where there is room behind them. What is written for rows that belong to no
  // group is lost.
  std::size_t KeptLength() const { return CanWait() ? keys.CopiedLength() : sizeof(std::uint32_t); }
  void Keep(const SelectedRows& rows, std::span<KeptRows> kept, std::size_t length, char** places);
  // The groups of at most kMost such rows in their partition, which another thread may ask for.
  void FindKept(const char* kept, std::size_t stride, std::size_t count, GroupKeys& partition,
                std::uint32_t* groups);

  // The groups of some rows, by their numbers in the piece.
  void Find(const SelectedRows& rows, std::uint32_t* groups);
  std::size_t CountInPiece() const { return piece.size(); }
  PieceGroups EndPiece();

  // The same group among those of its partition. Each partition may be asked for by another thread.
  std::uint32_t FindIn(GroupKeys& partition, std::uint32_t group) {
    std::uint32_t& number = numbers[group];
    if (number == kNoGroup) {
      number = partition.Take(keys, group);
    } else if (keys.ColumnCount() == 1) {
      partition.AddRaw(number, keys, group);  // a smaller one may have come since
    }
    return number;
  }

 private:
  // Keys themselves, where they tell groups apart; else the numbers that groups have here.
  bool CanWait() const { return !chosen && keys.CanWait(); }
  // The groups of some rows, by their numbers here.
  void FindHere(const SelectedRows& rows, std::uint32_t* groups);
  std::uint32_t AddToPiece(std::uint32_t group);

  GroupKeys keys;
  const std::size_t partitionCount;
  const ChosenGroups* const chosen;
  std::vector<std::uint32_t> inPiece;  // numbers in the piece, by group; kNoGroup for those that aren't in it
  std::vector<std::uint32_t> piece;
  std::vector<std::uint16_t> partitionOf;  // by group
  std::vector<std::uint32_t> numbers;      // there
  std::vector<char> lost;                  // what is kept for rows of no group
};

}  // namespace zolt
