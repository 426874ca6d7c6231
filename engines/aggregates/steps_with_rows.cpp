/*
 * Groups the rows of a small table by series and step with a sort. Add() turns the times of a
 * batch into steps, looks up the series and buffers the values under a running row number, which
 * also links a row's sort entry to its step. Finish() sorts the entries, numbers the groups in one
 * walk over them and feeds the buffered values to the states in that order, so it has to follow
 * the last Add(). ScanStepsWithRows() decides between this and ScanGroups().
 */
#include "engines/aggregates/steps_with_rows.h"

#include <algorithm>

#include "engines/aggregates/all_steps.h"
#include "engines/aggregates/step_finder.h"
#include "groups/word_sort.h"

namespace zolt {
namespace {

// Groups all rows of a small table by series and step, on one thread.
class SmallTableGrouping {
 public:
  // `most` must be at least the number of rows in all batches together, since `buffered` gets its
  // final size here and Add() doesn't extend it.
  SmallTableGrouping(const GroupBy& itsGroupBy, const Aggregates& itsFresh, std::size_t most)
      : groupBy(itsGroupBy), fresh(itsFresh), buffered(most * length) {
    series.Expect(most / 2);
    entries.reserve(most);
  }

  void Add(const SelectedRows& all) {
    double steps[SelectedRows::kMost];
    std::uint16_t chosen[SelectedRows::kMost], room[SelectedRows::kMost];
    all.Gather(groupBy.keys.back().place, steps);
    std::size_t count = 0;
    for (std::uint16_t i = 0; i < all.Size(); ++i) {
      chosen[count] = i;
      // Compacts in place without a branch. `count` never exceeds `i`, so a time is read before
      // its slot is overwritten. Steps 5, missing, 7 leave {5, 7} in `steps` and {0, 2} in
      // `chosen`.
      count += !IsMissing(steps[count] = stepOf(steps[i]));
    }
    if (count == 0) return;
    // Rows without a step are removed first: they must not determine the text that represents a series.
    const SelectedRows rows = count == all.Size() ? all : all.Choose({chosen, count}, room);
    std::uint32_t ofRows[SelectedRows::kMost];
    char* places[SelectedRows::kMost];
    series.Find(rows, ofRows);
    for (std::size_t i = 0; i < count; ++i) {
      const auto number = static_cast<std::uint32_t>(stepsOfRows.size());
      stepsOfRows.push_back(steps[i]);
      places[i] = &buffered[number * length];
      // A row without a series still takes a number and buffer space, but gets no entry, so
      // Finish() skips it.
      if (ofRows[i] != kNoGroup) entries.push_back({OrderWord(stepsOfRows.back()), ofRows[i], number});
    }
    fresh.BufferRows(rows, places);
  }

  GroupedStates<Aggregates> Finish() {
    Sort();
    std::vector<std::uint32_t> groups;  // of the entries
    std::vector<char> rows;
    groups.reserve(entries.size());
    rows.reserve(entries.size() * length);
    Levels steps(groupBy.keys.back());
    const WordEntry* last = nullptr;
    for (const WordEntry& entry : entries) {
      const double step = stepsOfRows[entry.number];
      // Equal pairs are adjacent after the sort, so comparing with the previous entry is enough.
      // Series and steps (0, 3), (0, 3), (0, 5), (1, 5) get the groups 0, 0, 1, 2.
      const bool isNew = !last || last->partition != entry.partition || stepsOfRows[last->number] != step;
      if (isNew) steps.List(reinterpret_cast<const char*>(&step));
      groups.push_back(static_cast<std::uint32_t>(steps.Size() - 1));
      rows.insert(rows.end(), &buffered[entry.number * length], &buffered[entry.number * length] + length);
      last = &entry;
    }
    GroupedStates<Aggregates> found{ListKeys(std::move(steps), groups), fresh.Fresh()};
    found.states.Grow(found.keys.Size());
    if (!groups.empty()) found.states.AddBuffered(rows.data(), length, groups);
    return found;
  }

 private:
  // By series, then by step.
  void Sort() {
    const GroupKeys* const all = &series;
    std::vector<std::uint32_t> ranks(series.Size());
    std::uint32_t rank = 0;
    for (const GroupPlace line : OrderGroups({&all, 1}, std::span(groupBy.orders).first(seriesKeys))) {
      ranks[line.number] = rank++;
    }
    // The less significant key is sorted first: `word` still holds the step here. The second sort,
    // by rank of the series, has to keep the order of entries with equal words, or the steps of a
    // series would be mixed up.
    WordEntries room(entries.size());
    SortByWord(entries, room.data());
    for (WordEntry& entry : entries) entry.word = ranks[entry.partition];
    SortByWord(entries, room.data());
  }

  // Each group has its own step.
  GroupKeys ListKeys(Levels steps, std::span<const std::uint32_t> groups) {
    const std::size_t count = steps.Size();
    series.FreeIndex();
    const auto levels = std::make_shared<std::vector<Levels>>();
    levels->reserve(seriesKeys + 1);
    for (std::size_t i = 0; i < seriesKeys; ++i) levels->push_back(series.Column(i));
    levels->push_back(std::move(steps));
    GroupKeys keys({groupBy.keys.begin(), groupBy.keys.end()}, levels, groupBy.orders);
    keys.List(count, groups, [&](std::size_t column, std::size_t first, std::span<std::uint64_t> some) {
      for (std::uint64_t& level : some) {
        // The level of the time is the group number itself, because Finish() lists a step for each
        // group, even if another series has the same one. `groups` and the sorted `entries` run in
        // parallel.
        level = column == seriesKeys ? groups[first] : series.Level(entries[first].partition, column);
        ++first;
      }
    });
    return keys;
  }

  const GroupBy& groupBy;
  const Aggregates& fresh;
  const std::size_t seriesKeys = groupBy.keys.size() - 1, length = fresh.BufferedLength();
  GroupKeys series{std::span(groupBy.keys).first(seriesKeys)};
  StepFinder stepOf{*groupBy.keys.back().axis};
  std::vector<char> buffered;  // buffered values by row
  std::vector<double> stepsOfRows;
  WordEntries entries;  // series and number of each row
};

}  // namespace

// Uses the sort for small tables of a single process: with hashing, each partition would number most of the
// steps again.
Status ScanStepsWithRows(RequestContext& ccx, GroupBy& groupBy, const Aggregates& fresh, GroupsAt place,
                         Groups<Aggregates>& found) {
  constexpr std::int64_t kFewRows = 1 << 15, kMostBytes = 1 << 20;
  RowSource rows;
  const bool isPlain = ccx.Grid().Size() == 1 && CanBufferSteps(groupBy, fresh);
  if (isPlain) RETURN_IF_FAILED(OpenVisibleRows(ccx, ccx.visible, rows));
  if (!rows.file || rows.file->LocalRows() > kFewRows) return ScanGroups(ccx, groupBy, fresh, found, place);
  const auto count = static_cast<std::size_t>(rows.file->LocalRows());
  const auto find = [&](PoolThread& thread) {
    // The factor 2 covers the values in `buffered` and their sorted copy in Finish(). With 32
    // bytes per row, 32768 rows just reach the limit of 1 MiB.
    if (count * fresh.BufferedLength() >= kMostBytes) CheckInterruption(2 * count * fresh.BufferedLength());
    RowReader reader(rows);
    SmallTableGrouping all(groupBy, fresh, count);
    RETURN_IF_FAILED(AddRows(thread, reader, DivideRowsEvenly(rows, 1).front(), all));
    found = {};
    found.partitions.push_back(all.Finish());
    return groupBy.IsTooMany(found.Size()) ? ZOLT_W_GROUP_LIMIT : Status();
  };
  return Agreed(ccx, [&] { return ccx.Threads().Run(1, find); });
}

}  // namespace zolt
