// Normalized sort keys: packs the group key of each row into a few 64-bit words that compare like the groups.
//
// A column with few levels is represented by the rank of its level, any other by the words of its value. The
// ranks, and which bits of the values are significant, are known only after all rows have been read; until
// then keys are buffered in an unpacked form:
//
//   encoded = keys.Encode(thread, rows, buffer);  // by all threads, for all rows
//   RETURN_IF_FAILED(keys.ChooseFormat(ccx));
//   keys.Pack(encoded, 0, encoded.rows, words);
//   GroupKeys groups = keys.List(sortedRows, stride, groupsOfRows);
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "groups/bit_packing.h"
#include "groups/group_by.h"
#include "groups/level_ranks.h"
#include "groups/value_words.h"
#include "threads/pool.h"

namespace zolt {

class SortKeys {
 public:
  // What a thread has learned from the keys that it has encoded: their levels and significant bits.
  class RowEncoder {
    friend SortKeys;
    std::vector<ThreadLevels> levels;  // by column
    std::vector<SeenBits> seen;        // by word of the values
  };
  // The unpacked keys of a batch of rows.
  struct EncodedKeys {
    const RowEncoder* encoder;
    const std::uint64_t* words;
    std::size_t rows;
  };

  // `itsGroupBy` is owned by the caller. ValueWords must be able to represent all columns that don't have few
  // levels.
  SortKeys(const GroupBy& itsGroupBy, const std::vector<bool>& haveFewLevels, const ThreadPool& pool);

  // Whether packed keys sort in the order that the grouping requests. Otherwise some columns are sorted by
  // their bytes.
  bool AreInOrder() const;

  // Selects the rows that belong to a group. `buffer` must live as long as the result.
  SelectedRows WithKeys(const PoolThread& thread, const SelectedRows& rows, std::uint16_t* buffer);
  std::size_t EncodedWords(std::size_t rows) const { return valueWords * rows + (rankCount * rows + 1) / 2; }
  // Stores the keys of some rows in `buffer`, which has EncodedWords(rows.Size()) words.
  EncodedKeys Encode(const PoolThread& thread, const SelectedRows& rows, std::uint64_t* buffer);
  Status ChooseFormat(RequestContext& ccx);  // determines ranks and significant bits; collective

  std::size_t Words() const { return packing.Words(); }  // per row
  std::size_t KeyWords() const { return keyWords; }      // the first words, which identify the group
  // Packs `count` rows, beginning with `first`. Steps::Without omits the step of an axis, so that the key
  // sorts before all steps of its time series.
  enum class Steps { With, Without };
  void Pack(const EncodedKeys& encoded, std::size_t first, std::size_t count, std::uint64_t* words,
            Steps steps = Steps::With) const;

  // The groups of sorted rows, which are `stride` words apart. The result is only for reading.
  GroupKeys List(const std::uint64_t* rows, std::size_t stride, std::span<std::uint32_t> groups) const;

 private:
  // Where a key column is stored in unpacked and in packed keys.
  struct Column {
    std::optional<ValueWords> words;          // none if the column has ranks
    std::size_t offset;                       // in the unpacked key, in words or ranks
    std::size_t packed = 0, packedValue = 0;  // index of its level and its value in `packing`
  };

  RowEncoder& EncoderOf(const PoolThread& thread);
  void ChoosePacking(std::span<const SeenBits> seen);
  Levels ListValues(std::size_t column, const std::uint64_t* rows, std::size_t stride,
                    std::span<std::uint32_t> ofRows) const;

  const GroupBy& groupBy;
  std::vector<Column> columns;
  std::size_t valueWords = 0, rankCount = 0;  // per row in the unpacked keys
  PerThread<RowEncoder> encoders;
  const std::shared_ptr<std::vector<Levels>> ranked;  // by column
  BitPacking packing;
  std::size_t keyWords = 0;
};

}  // namespace zolt
