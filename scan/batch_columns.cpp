/*
 * Serves a batch of rows from copies of single columns, in the form a reader asks for, and gives
 * an empty result where no usable copy exists. Open binds the object to a block and starts with an
 * empty batch. The finders share one lookup, which remembers an entry per form and column offset
 * and refreshes it when the block was opened anew or the batch leaves the rows covered so far.
 * Returned pointers start at the batch's first row.
 */
#include "scan/batch_columns.h"

#include <cstdlib>
#include <cstring>
#include <limits>

namespace zolt {
namespace {

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool kCompares = true;  // whether column copies are checked against the rows
#else
constexpr bool kCompares = false;
#endif

constexpr std::size_t kAhead = 1024;  // prefetch distance in rows, for columns with a byte per row

// Prefetches the values of the next batch. The hardware prefetcher misses them, because readers alternate
// between columns.
void FetchNext(const char* first, std::size_t bytes) {
  constexpr std::size_t kLine = 64;
  for (std::size_t at = 0; at < bytes; at += kLine) __builtin_prefetch(first + at);
}

}  // namespace

void BatchColumns::Open(const FileBlock& itsBlock, const PlainRows& itsRows, std::size_t begin) {
  constexpr std::size_t kLongestRow = std::size_t{64} << 10;
  const bool mayHave =
      !itsBlock.compressed && itsRows.count >= CachedColumn::kChunkRows && itsRows.length <= kLongestRow;
  // A null block makes the finders return empty results until the next Open.
  block = mayHave ? &itsBlock : nullptr;
  rows = itsRows;
  // Makes the remembered entries outdated without visiting them, since they hold the number of the
  // opening they were refreshed for.
  ++openings;
  batchBegin = batchEnd = begin;
}

template <typename ValueOf>
void BatchColumns::CompareWithRows(const ValueLocation& column, ValueOf valueOf) const {
  if (!kCompares) return;
  const char* inRow = rows.first + batchBegin * rows.length + column.offset;
  for (std::size_t i = 0; i < batchEnd - batchBegin; ++i, inRow += rows.length) {
    if (std::memcmp(valueOf(i), inRow, static_cast<std::size_t>(column.length)) != 0) std::abort();
  }
}

const char* BatchColumns::Find(const ValueLocation& column) {
  const char* const first = FindValues(column);
  if (first) {
    CompareWithRows(column,
                    [&](std::size_t i) { return first + i * static_cast<std::size_t>(column.length); });
  }
  return first;
}

const char* BatchColumns::FindValues(const ValueLocation& column) {
  constexpr std::size_t kGain = 2;  // column copies pay off if they have less than half of the row's bytes
  if (!block) return nullptr;
  if (const char* const few = column.isText ? nullptr : DecodeNumbers(column)) return few;
  if (static_cast<std::size_t>(column.length) * kGain > rows.length) return nullptr;
  BatchColumn* const known = Find(column, CachedColumn::Form::Values);
  if (!known) return nullptr;
  const auto length = static_cast<std::size_t>(column.length);
  // `fetched` lets further readers of the same batch skip the prefetch. If the next batch follows
  // directly, it equals that batch's `batchBegin`, by which RecentlyReadValues recognizes values
  // that are already near.
  if (known->fetched != batchEnd && !areFew) {
    FetchNext(known->first + batchEnd * length, (batchEnd - batchBegin) * length);
    known->fetched = batchEnd;
  }
  return known->first + batchBegin * length;
}

// Decodes the numbers of a batch into a buffer that stays in the L1 cache; memory delivers one byte per
// value.
const char* BatchColumns::DecodeNumbers(const ValueLocation& column) {
  BatchColumn* const known = Find(column, CachedColumn::Form::DictionaryNumbers);
  if (!known) return nullptr;
  // Decodes once per batch and lets further readers share the buffer, which the next batch
  // overwrites. FindDictionary looks up the same entry, so it adds none and `known` stays valid.
  if (known->numbersEnd != batchEnd) {
    const DictionaryNumbers few = FindDictionary(column);
    known->numbers.resize(batchEnd - batchBegin);
    for (std::size_t i = 0; i < known->numbers.size(); ++i) known->numbers[i] = few.numbers[few.codes[i]];
    known->numbersEnd = batchEnd;
  }
  return reinterpret_cast<const char*>(known->numbers.data());
}

ColumnCodes BatchColumns::FindCodes(const ValueLocation& column) {
  if (!block || column.isComputed) return {};
  const BatchColumn* const known = Find(column, CachedColumn::Form::Codes);
  if (!known) return {};
  return {reinterpret_cast<const CachedColumn::Code*>(known->first) + batchBegin, known->column->CodeCount(),
          known->column->Number()};
}

DictionaryNumbers BatchColumns::FindDictionary(const ValueLocation& column) {
  if (!block || column.isComputed) return {};
  const BatchColumn* const known = Find(column, CachedColumn::Form::DictionaryNumbers);
  if (!known) return {};
  const char* const first = known->first + batchBegin;
  FetchNext(first + kAhead, batchEnd - batchBegin);
  const DictionaryNumbers few{reinterpret_cast<const std::uint8_t*>(first), known->column->Numbers(),
                              known->column->AreSmall()};
  CompareWithRows(column, [&](std::size_t i) { return &few.numbers[few.codes[i]]; });
  return few;
}

ValueRanks BatchColumns::FindRanks(const ValueLocation& column) {
  if (!block || column.isComputed || static_cast<std::size_t>(column.length) > kWordLength) return {};
  using Form = CachedColumn::Form;
  const BatchColumn* const known = Find(column, column.isText ? Form::TextRanks : Form::NumberRanks);
  if (!known) return {};
  const char* const first = known->first + batchBegin;
  FetchNext(first + kAhead, batchEnd - batchBegin);
  return {reinterpret_cast<const std::uint8_t*>(first), &known->column->RankBegins(), known->column->Number(),
          RecentlyReadValues(column)};
}

// Values of this batch that a reader has just fetched are in a near cache; the rows are still in memory.
const char* BatchColumns::RecentlyReadValues(const ValueLocation& column) const {
  constexpr auto kForm = static_cast<std::size_t>(CachedColumn::Form::Values);
  const std::size_t place =
      places[kForm].empty() ? 0 : places[kForm][static_cast<std::size_t>(column.offset)];
  if (place == 0) return nullptr;
  const BatchColumn& known = found[kForm][place - 1];
  // The entry must belong to this opening, have been prefetched by a read of the preceding batch
  // and cover this batch. It is examined directly, because Find could refresh it and thereby read
  // a copy.
  const bool isRead = known.opening == openings && known.fetched == batchBegin && batchEnd <= known.end &&
                      known.length == static_cast<std::size_t>(column.length);
  return isRead && known.first ? known.first + batchBegin * known.length : nullptr;
}

// The result points into a vector that grows when a new column is looked up in the same form, so
// don't keep it beyond such a call.
BatchColumns::BatchColumn* BatchColumns::Find(const ValueLocation& column, CachedColumn::Form form) {
  std::vector<std::uint16_t>& mine = places[static_cast<std::size_t>(form)];
  std::vector<BatchColumn>& all = found[static_cast<std::size_t>(form)];
  const auto offset = static_cast<std::size_t>(column.offset),
             length = static_cast<std::size_t>(column.length);
  if (mine.empty()) mine.resize(rows.length);
  if (mine[offset] == 0) {
    if (all.size() == std::numeric_limits<std::uint16_t>::max()) return nullptr;
    all.push_back({.length = length});
    // Stores the position plus 1, because 0 means that there is no entry: the first column gets 1
    // and is found at all[0].
    mine[offset] = static_cast<std::uint16_t>(all.size());
  }
  BatchColumn& known = all[mine[offset] - 1u];
  if (known.length != length) return nullptr;  // a different column begins at the same offset
  if (known.opening != openings || batchBegin < known.begin || batchEnd > known.end) {
    Refresh({offset, length, form}, known);
  }
  // A null `first` is remembered too, so a missing copy isn't looked for again until the batch
  // leaves the range or the block is reopened.
  return known.first ? &known : nullptr;
}

void BatchColumns::Refresh(const CachedColumn::Place& place, BatchColumn& known) {
  if (known.opening != openings) {
    known.column = block->columns.Find(place, rows.count);
    known.opening = openings;
  }
  constexpr std::size_t kRows = CachedColumn::kChunkRows;
  bool areHere = true;
  // With chunks of 100 rows, a batch from 250 to 430 needs chunks 2 to 4, as 250 / 100 = 2 and
  // (430 + 99) / 100 = 5. Chunk 2 begins before the batch and must already be there; chunks 3 and
  // 4 may be read now.
  const std::size_t end = (batchEnd + kRows - 1) / kRows;
  for (std::size_t chunk = batchBegin / kRows; chunk < end; ++chunk) {
    const bool begins = chunk * kRows >= batchBegin;
    // The &= doesn't short-circuit, so later chunks are read even if an earlier one is missing.
    areHere &= begins ? known.column->Read(chunk, rows, limit) : known.column->Has(chunk);
  }
  // The range begins with the batch but ends with its last chunk, so following batches within that
  // chunk need no refresh, while a step back does.
  known.begin = batchBegin;
  // Old marks could equal the new `batchEnd` and pass off another block's numbers as current.
  known.fetched = known.numbersEnd = 0;
  known.end = end * kRows;
  known.first = areHere ? known.column->Values() : nullptr;
}

}  // namespace zolt
