// The groups that one worker meets while it reads piece after piece of the rows.
#pragma once

#include <vector>

#include "groups/chosen.h"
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

// Keys of rows that wait until somebody works on their partition.
struct KeptKeys {
  // Themselves, where they tell groups apart; most are as long as a number.
  std::vector<char> values;
  std::vector<std::uint64_t> words;
  std::vector<std::uint32_t> groups;  // else the numbers that the worker knows groups by

  std::size_t Bytes() const {
    return values.size() + words.size() * sizeof words[0] + groups.size() * sizeof groups[0];
  }
};

class WorkerGroups {
 public:
  // Rows of groups that weren't chosen belong to none. Without a choice all are.
  WorkerGroups(std::span<const KeyColumn> columns, std::size_t partitions, const ChosenGroups* itsChosen)
      : keys(columns), partitionCount(partitions), chosen(itsChosen) {}

  const GroupKeys& Keys() const { return keys; }

  void Reserve(KeptKeys& kept, std::size_t rows) const;
  // Keeps the keys of some rows, and tells their partitions: kNoPartition for a row that belongs to no group.
  template <typename KeysOf>
  void Keep(const SelectedRows& rows, KeysOf keysOf, std::uint16_t* ofRows);
  // The groups of such rows in their partition, which another thread may ask for.
  std::vector<std::uint32_t> FindKept(const KeptKeys& kept, GroupKeys& partition);

  // The groups of some rows, by their numbers in the piece.
  void Find(const SelectedRows& rows, std::uint32_t* groups);
  std::size_t CountInPiece() const { return piece.size(); }
  PieceGroups EndPiece();

  // The same group among those of its partition. Each partition may be asked for by another thread.
  std::uint32_t FindIn(GroupKeys& partition, std::uint32_t group) {
    std::uint32_t& number = numbers[group];
    if (number == kNoGroup) number = partition.Take(keys, group);
    return number;
  }

 private:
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
  std::vector<char> copied;                // keys of the rows in work
};

template <typename KeysOf>
void WorkerGroups::Keep(const SelectedRows& rows, KeysOf keysOf, std::uint16_t* ofRows) {
  if (chosen || !keys.CanWait()) {
    std::uint32_t groups[SelectedRows::kMost];
    FindHere(rows, groups);
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      ofRows[i] = groups[i] == kNoGroup ? kNoPartition : partitionOf[groups[i]];
      if (ofRows[i] != kNoPartition) keysOf(ofRows[i]).groups.push_back(groups[i]);
    }
    return;
  }
  const std::size_t length = keys.CopiedLength();
  copied.resize(length * SelectedRows::kMost);
  keys.Copy(rows, copied.data(), partitionCount, ofRows);
  const char* key = copied.data();
  for (std::size_t i = 0; i < rows.Size(); ++i, key += length) {
    if (ofRows[i] == kNoPartition) continue;
    KeptKeys& kept = keysOf(ofRows[i]);
    if (length == sizeof kept.words[0]) {
      std::uint64_t word;
      std::memcpy(&word, key, sizeof word);
      kept.words.push_back(word);
    } else {
      kept.values.insert(kept.values.end(), key, key + length);
    }
  }
}

}  // namespace zolt
