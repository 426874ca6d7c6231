/*
 * Collects the aggregate states of one segment and lists them as items in order of time. Steps in
 * the expected range find their state by subtraction, and other steps by lookup or, if each row
 * has its own state, by a new number. Rows or saved items come in through Add, AddBuffered and the
 * two Merge methods, which all number their steps with FindNumbers before they touch the states.
 * Buffered rows for which lookups would be slow wait until Finish, which sorts and adds them and
 * then builds the items, so it has to come last.
 */
#include "engines/aggregates/series_segment.h"

#include <algorithm>
#include <cstring>

#include "groups/word_sort.h"
#include "runtime/util/short_copy.h"

namespace zolt {
namespace {

constexpr std::size_t kEffortOfItem = 10;

double StepAt(const char* rowTime) {
  double step;
  // Copies the bytes because a step within a message or a buffered row need not be aligned.
  std::memcpy(&step, rowTime, sizeof step);
  return step;
}

// Sorts by step and, if each row has its own state, by row number.
template <typename RowTimeOf>
void SortByTime(WordEntries& entries, bool ofEachRow, RowTimeOf rowTimeOf) {
  const auto byNumber = [](const char* rowTime) {
    std::uint64_t number;
    std::memcpy(&number, rowTime + offsetof(RowTime, number), sizeof number);
    return number;
  };
  for (WordEntry& entry : entries) entry.word = OrderWord(StepAt(rowTimeOf(entry)));
  // Rows often arrive in order, and then the check saves the sort.
  if (!std::ranges::is_sorted(entries, {}, &WordEntry::word)) SortByWord(entries);
  if (!ofEachRow) return;
  WordEntries others;
  ForEqualWords(entries, [&](std::span<WordEntry> alike) {
    // From here on the words hold row numbers instead of steps, so callers cannot group these
    // entries by step afterwards.
    for (WordEntry& entry : alike) entry.word = byNumber(rowTimeOf(entry));
    if (std::ranges::is_sorted(alike, {}, &WordEntry::word)) return;
    others.resize(std::max(others.size(), alike.size()));
    SortByWord(alike, others.data());
  });
}

// Items are written in batches: their number, their RowTimes or steps, then their states.
template <typename RowTimeOf>
void SaveItems(std::span<const WindowItem> items, RowTimeOf rowTimeOf, std::vector<std::byte>& bytes) {
  Effort effort;
  decltype(rowTimeOf(items.front())) rowTimes[SelectedRows::kMost];
  for (std::size_t count; !items.empty(); items = items.subspan(count)) {
    // The reader has arrays of the same size and rejects larger batches.
    count = std::min(items.size(), std::size(rowTimes));
    effort.Spend(count * kEffortOfItem);
    std::ranges::transform(items.first(count), rowTimes, rowTimeOf);
    Append(bytes, static_cast<std::uint32_t>(count));
    Append(bytes, std::string_view(reinterpret_cast<const char*>(rowTimes), count * sizeof *rowTimes));
    for (const WindowItem& item : items.first(count)) item.states->Save(item.number, bytes);
  }
}

}  // namespace

// Gives each row the number of its state and makes room for new states. Numbers below `expected`
// belong to the expected steps, and those of other steps follow. Rows with their own states count
// from 0, so such a segment must not expect steps.
void SeriesSegment::FindNumbers(const char* rowTime, std::size_t stride, std::span<std::uint32_t> numbers) {
  // kNoGroup marks rows without a step, so real numbers have to stay below it.
  if (Size() + numbers.size() >= kNoGroup) throw std::bad_alloc();
  haveRows.resize(expected);
  if (ofEachRow) CheckCapacity(rowTimes, rowTimes.size() + numbers.size());
  std::uint8_t* const have = haveRows.data();
  const double begin = first, end = first + static_cast<double>(expected);
  for (std::uint32_t& number : numbers) {
    const double step = StepAt(rowTime);
    if (step >= begin && step < end) {
      // If 50 steps from 100 on are expected, step 107 gets number 7, while step 150 is outside
      // the range.
      have[number = static_cast<std::uint32_t>(step - begin)] = true;
    } else if (IsMissing(step)) {
      number = kNoGroup;
    } else if (ofEachRow) {
      number = static_cast<std::uint32_t>(rowTimes.size());
      std::memcpy(&rowTimes.emplace_back(), rowTime, sizeof(RowTime));
    } else {
      number = FindOther(step);
    }
    rowTime += stride;
  }
  // Callers use the numbers right away, so the states must exist before this returns.
  Grow(Size());
}

void SeriesSegment::Grow(std::size_t count) {
  if (count > grown) states.Grow(grown = count);
}

// Numbers a step outside the expected range. Once rows come in order, new steps are appended
// without being indexed: a step that is not found is either the last one listed or new. Of 500,
// 500, 501, the first 500 is listed, the second matches it, and 501 is listed next.
std::uint32_t SeriesSegment::FindOther(double step) {
  const auto* const key = reinterpret_cast<const char*>(&step);
  const auto count = static_cast<std::uint32_t>(others.Size());
  std::uint32_t number = comeInOrder ? others.Find({key, sizeof step}) : others.FindOrAdd(key);
  if (number == others.kNone) {
    // The list is not empty here: without a state for each row, rows only wait once it has more
    // than 2048 steps.
    if (StepAt(others[count - 1].data()) != step) others.List(key);
    number = static_cast<std::uint32_t>(others.Size() - 1);
  }
  return static_cast<std::uint32_t>(expected) + number;
}

// Without states for each row only the step counts, so the other fields get fillers.
RowTime SeriesSegment::RowTimeOf(const WindowItem& item) const {
  return ofEachRow ? rowTimes[item.number] : RowTime{item.step, kMissing, 0};
}

void SeriesSegment::Add(const SelectedRows& rows, const RowTime* itsTimes) {
  std::uint32_t numbers[SelectedRows::kMost];
  FindNumbers(reinterpret_cast<const char*>(itsTimes), sizeof(RowTime), {numbers, rows.Size()});
  states.Add(rows, numbers);
}

void SeriesSegment::AddBuffered(std::span<const std::byte> rows) {
  constexpr std::size_t kFewSteps = 2048;  // steps for which lookups are fast
  // The size is tested again before each batch, so when the steps become too many, only the
  // remaining rows wait.
  while (rows.size() >= bufferedLength && !ofEachRow && others.Size() <= kFewSteps) {
    const std::size_t count = std::min(rows.size() / bufferedLength, SelectedRows::kMost);
    AddNow(reinterpret_cast<const char*>(TakeBytes(rows, count * bufferedLength).data()), count);
  }
  if (rows.empty()) return;
  // The exchange leaves 0 behind, so the sized buffer is created for the first waiting rows and
  // does not replace later ones.
  if (likelyRows > kFewSteps)
    waiting = std::move(BufferedRows::CreateMany(1, std::exchange(likelyRows, 0), bufferedLength).front());
  std::memcpy(waiting.Add(rows.size()), rows.data(), rows.size());
}

void SeriesSegment::AddNow(const char* row, std::size_t count) {
  std::uint32_t numbers[SelectedRows::kMost];
  FindNumbers(row, bufferedLength, {numbers, count});
  // Each buffered row starts with its time, and the input of the aggregates follows.
  states.AddBuffered(row + RowTime::Length(ofEachRow), bufferedLength, {numbers, count});
}

// Adds the waiting rows in order of time, so that steps need no growing index and neighbouring
// rows use neighbouring states.
void SeriesSegment::AddWaiting() {
  // The local copy keeps the blocks alive, as the entries refer to rows inside them.
  const BufferedRows rows = std::exchange(waiting, {});
  const std::size_t count = rows.Bytes() / bufferedLength;
  if (count == 0) return;
  if (Size() + count >= kNoGroup) throw std::bad_alloc();
  WordEntries entries;
  ReserveMemory(entries, count);
  std::vector<const char*> blocks;
  rows.ForEach([&](const char* block, std::size_t bytes) {
    const auto number = static_cast<std::uint32_t>(blocks.size());
    for (std::uint32_t i = 0; i < bytes / bufferedLength; ++i) entries.push_back({0, number, i});
    blocks.push_back(block);
  });
  const auto rowOf = [&](const WordEntry& entry) {
    return blocks[entry.partition] + entry.number * bufferedLength;
  };
  SortByTime(entries, ofEachRow, rowOf);
  std::size_t again = 0;  // rows with the same step as the row before
  if (!ofEachRow) ForEqualWords(entries, [&](std::span<WordEntry> alike) { again += alike.size() - 1; });
  // Makes room once for the most states that can be needed: 10 rows with 4 different steps have 6
  // repeats and add at most 4.
  Grow(Size() + count - again);
  if (ofEachRow) rowTimes.reserve(count);

  // Only valid after the sort, because FindOther then compares new steps with just the last one.
  comeInOrder = true;
  Effort effort;
  std::vector<char> some(SelectedRows::kMost * bufferedLength);
  for (std::size_t begin = 0, many; begin < count; begin += many) {
    many = std::min(count - begin, SelectedRows::kMost);
    effort.Spend(many * kEffortOfItem);
    // The sorted rows are scattered over the blocks, so a batch is prefetched before it is copied
    // together.
    for (std::size_t i = 0; i < many; ++i) __builtin_prefetch(rowOf(entries[begin + i]));
    for (std::size_t i = 0; i < many; ++i)
      CopyShort(&some[i * bufferedLength], rowOf(entries[begin + i]), bufferedLength);
    AddNow(some.data(), many);
  }
}

// The items must refer to the states of `other`, as their numbers are used to look there.
void SeriesSegment::Merge(const SeriesSegment& other, std::span<const WindowItem> its) {
  Effort effort;
  RowTime some[SelectedRows::kMost];
  std::uint32_t numbers[SelectedRows::kMost];
  for (std::size_t count; !its.empty(); its = its.subspan(count)) {
    count = std::min(its.size(), std::size(some));
    effort.Spend(count * kEffortOfItem);
    for (std::size_t i = 0; i < count; ++i) some[i] = other.RowTimeOf(its[i]);
    FindNumbers(reinterpret_cast<const char*>(some), sizeof(RowTime), {numbers, count});
    for (std::size_t i = 0; i < count; ++i) states.Merge(numbers[i], other.states, its[i].number);
  }
}

// Merge must read this with the same `ofEachRow`, which decides whether whole RowTimes or just
// steps are stored.
void SeriesSegment::Save(std::span<const WindowItem> some, std::vector<std::byte>& bytes) const {
  if (!ofEachRow) return SaveSteps(some, bytes);
  SaveItems(
      some, [&](const WindowItem& item) { return rowTimes[item.number]; }, bytes);
}

void SeriesSegment::SaveSteps(std::span<const WindowItem> some, std::vector<std::byte>& bytes) {
  SaveItems(
      some, [](const WindowItem& item) { return item.step; }, bytes);
}

Status SeriesSegment::Merge(std::span<const std::byte> bytes) {
  const std::size_t length = RowTime::Length(ofEachRow);
  Effort effort;
  std::uint32_t numbers[SelectedRows::kMost];
  for (std::uint32_t count; !bytes.empty();) {
    // The count is checked before use, since it sets how much of the fixed array is filled and how
    // many bytes are taken.
    const bool isWhole =
        TakeValue(bytes, count) && count <= std::size(numbers) && count * length <= bytes.size();
    if (!isWhole) return ZOLT_E_INVALID_OPTION;
    effort.Spend(count * kEffortOfItem);
    FindNumbers(reinterpret_cast<const char*>(TakeBytes(bytes, count * length).data()), length,
                {numbers, count});
    for (const std::uint32_t number : std::span(numbers, count)) {
      // A saved item always has a step, and without a number there is no state to merge into.
      if (number == kNoGroup) return ZOLT_E_INVALID_OPTION;
      RETURN_IF_FAILED(states.Merge(number, bytes));
    }
  }
  return {};
}

// Builds the items, which point to the states of this segment, so it must stay in place while they
// are used.
void SeriesSegment::Finish() {
  AddWaiting();
  const auto rowTimeOf = [&](const WordEntry& entry) {
    return ofEachRow ? reinterpret_cast<const char*>(&rowTimes[entry.number]) : others[entry.number].data();
  };
  WordEntries entries;
  const std::size_t count = Size() - expected;
  ReserveMemory(entries, count);
  for (std::uint32_t i = 0; i < count; ++i) entries.push_back({0, 0, i});
  SortByTime(entries, ofEachRow, rowTimeOf);

  const std::size_t all = count + static_cast<std::size_t>(std::ranges::count(haveRows, true));
  ReserveMemory(items, all);
  auto next = entries.begin();
  const auto addOthersBefore = [&](double end) {
    for (; next != entries.end() && StepAt(rowTimeOf(*next)) < end; ++next) {
      items.push_back(
          {StepAt(rowTimeOf(*next)), static_cast<std::uint32_t>(expected) + next->number, &states});
    }
  };
  // Other steps lie before or after the expected range, never inside, so no interleaving is
  // needed. If 3 steps from 100 on are expected, with rows at 100 and 102, and the others are 98
  // and 105, the items are 98, 100, 102, 105.
  addOthersBefore(first);
  for (std::uint32_t i = 0; i < haveRows.size(); ++i) {
    if (haveRows[i]) items.push_back({first + i, i, &states});
  }
  addOthersBefore(HUGE_VAL);
  others.FreeIndex();
}

}  // namespace zolt
