// The key of each row in a word or a few, which compare as the groups follow each other.
//
// A column with few levels gives the rank of its level, any other the words of its value. What these are, and
// which of their bits matter, is known only when all rows have been read; until then they wait as notes:
//
//   keys.Note(worker, rows, notes);  // all workers, for all rows
//   RETURN_IF_FAILED(keys.Settle(ccx));
//   keys.Pack(worker, notes, ..., words);
//   GroupKeys groups = keys.List(sortedRows, stride, groupsOfRows);
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "groups/bit_packing.h"
#include "groups/group_by.h"
#include "groups/level_ranks.h"
#include "groups/value_words.h"
#include "workers/pool.h"

namespace zolt {

class SortKeys {
 public:
  // What one worker knows of the rows that it has noted.
  class Noter {
    friend SortKeys;
    std::vector<MetLevels> levels;  // by column
    std::vector<SeenBits> seen;     // by word of values
  };
  // Of some rows.
  struct Notes {
    const Noter* by;
    const std::uint64_t* words;
    std::size_t rows;
  };

  // The grouping is the caller's. Columns that haven't few levels are such as ValueWords can hold.
  SortKeys(const GroupBy& itsGroupBy, const std::vector<bool>& haveFewLevels, const WorkerPool& pool);

  // Whether keys follow each other as the grouping wants. Otherwise some do as their bytes.
  bool AreInOrder() const;

  // Those of the rows that belong to a group. `room` is used as long as they are.
  SelectedRows WithKeys(const Worker& worker, const SelectedRows& rows, std::uint16_t* room);
  std::size_t NoteWords(std::size_t rows) const { return valueWords * rows + (rankCount * rows + 1) / 2; }
  Notes Note(const Worker& worker, const SelectedRows& rows, std::uint64_t* room);
  Status Settle(RequestContext& ccx);  // collective

  std::size_t Words() const { return packing.Words(); }  // of a row
  std::size_t KeyWords() const { return keyWords; }      // the first ones, which tell its group
  // So many rows from `first` on. Without steps they stand before all of their line of an axis.
  enum class Steps { With, Without };
  void Pack(const Notes& notes, std::size_t first, std::size_t count, std::uint64_t* words,
            Steps steps = Steps::With) const;

  // The groups of sorted rows, which are `stride` words apart. For those who only read them.
  GroupKeys List(const std::uint64_t* rows, std::size_t stride, std::span<std::uint32_t> groups) const;

 private:
  struct Column {
    std::optional<ValueWords> words;          // none: it has ranks
    std::size_t noted;                        // words or ranks of other columns before it
    std::size_t packed = 0, packedValue = 0;  // where its level and its value begin among what is packed
  };

  Noter& NoterOf(const Worker& worker);
  void Arrange(std::span<const SeenBits> seen);
  Levels ListValues(std::size_t column, const std::uint64_t* rows, std::size_t stride,
                    std::span<std::uint32_t> ofRows) const;

  const GroupBy& groupBy;
  std::vector<Column> columns;
  std::size_t valueWords = 0, rankCount = 0;  // noted of each row
  PerWorker<Noter> noters;
  const std::shared_ptr<std::vector<Levels>> ranked;  // by column
  BitPacking packing;
  std::size_t keyWords = 0;
};

}  // namespace zolt
