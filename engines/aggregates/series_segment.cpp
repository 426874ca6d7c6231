#include "engines/aggregates/series_segment.h"

#include <algorithm>
#include <cstring>

#include "groups/word_sort.h"
#include "runtime/util/short_copy.h"

namespace zolt {
namespace {

constexpr std::size_t kEffortOfItem = 10;

double StepAt(const char* mark) {
  double step;
  std::memcpy(&step, mark, sizeof step);
  return step;
}

// Sorts by step and, if each row has its own state, by row number.
template <typename MarkOf>
void SortByMarks(WordEntries& entries, bool ofEachRow, MarkOf markOf) {
  const auto byNumber = [](const char* mark) {
    std::uint64_t number;
    std::memcpy(&number, mark + offsetof(RowTime, number), sizeof number);
    return number;
  };
  for (WordEntry& entry : entries) entry.word = OrderWord(StepAt(markOf(entry)));
  if (!std::ranges::is_sorted(entries, {}, &WordEntry::word)) SortByWord(entries);
  if (!ofEachRow) return;
  WordEntries others;
  ForEqualWords(entries, [&](std::span<WordEntry> alike) {
    for (WordEntry& entry : alike) entry.word = byNumber(markOf(entry));
    if (std::ranges::is_sorted(alike, {}, &WordEntry::word)) return;
    others.resize(std::max(others.size(), alike.size()));
    SortByWord(alike, others.data());
  });
}

// Written in batches: their number, their marks, then their states.
template <typename MarkOf>
void SaveItems(std::span<const WindowItem> items, MarkOf markOf, std::vector<std::byte>& bytes) {
  Effort effort;
  decltype(markOf(items.front())) marks[SelectedRows::kMost];
  for (std::size_t count; !items.empty(); items = items.subspan(count)) {
    count = std::min(items.size(), std::size(marks));
    effort.Spend(count * kEffortOfItem);
    std::ranges::transform(items.first(count), marks, markOf);
    Append(bytes, static_cast<std::uint32_t>(count));
    Append(bytes, std::string_view(reinterpret_cast<const char*>(marks), count * sizeof *marks));
    for (const WindowItem& item : items.first(count)) item.parts->Save(item.number, bytes);
  }
}

}  // namespace

void SeriesSegment::FindNumbers(const char* mark, std::size_t stride, std::span<std::uint32_t> numbers) {
  if (Size() + numbers.size() >= kNoGroup) throw std::bad_alloc();
  haveRows.resize(expected);
  if (ofEachRow) ReserveMemory(marks, marks.size() + numbers.size());
  std::uint8_t* const have = haveRows.data();
  const double begin = first, end = first + static_cast<double>(expected);
  for (std::uint32_t& number : numbers) {
    const double step = StepAt(mark);
    if (step >= begin && step < end) {
      have[number = static_cast<std::uint32_t>(step - begin)] = true;
    } else if (IsMissing(step)) {
      number = kNoGroup;
    } else if (ofEachRow) {
      number = static_cast<std::uint32_t>(marks.size());
      std::memcpy(&marks.emplace_back(), mark, sizeof(RowTime));
    } else {
      number = FindOther(step);
    }
    mark += stride;
  }
  Grow(Size());
}

void SeriesSegment::Grow(std::size_t count) {
  if (count > grown) parts.Grow(grown = count);
}

std::uint32_t SeriesSegment::FindOther(double step) {
  const auto* const key = reinterpret_cast<const char*>(&step);
  const auto count = static_cast<std::uint32_t>(others.Size());
  std::uint32_t number = comeInOrder ? others.Find({key, sizeof step}) : others.FindOrAdd(key);
  if (number == others.kNone) {
    if (StepAt(others[count - 1].data()) != step) others.List(key);
    number = static_cast<std::uint32_t>(others.Size() - 1);
  }
  return static_cast<std::uint32_t>(expected) + number;
}

RowTime SeriesSegment::MarkOf(const WindowItem& item) const {
  return ofEachRow ? marks[item.number] : RowTime{item.step, kMissing, 0};
}

void SeriesSegment::Add(const SelectedRows& rows, const RowTime* itsMarks) {
  std::uint32_t numbers[SelectedRows::kMost];
  FindNumbers(reinterpret_cast<const char*>(itsMarks), sizeof(RowTime), {numbers, rows.Size()});
  parts.Add(rows, numbers);
}

void SeriesSegment::AddBuffered(std::span<const std::byte> rows) {
  constexpr std::size_t kAtHand = 2048;  // steps for which lookups are fast
  while (rows.size() >= keptLength && !ofEachRow && others.Size() <= kAtHand) {
    const std::size_t count = std::min(rows.size() / keptLength, SelectedRows::kMost);
    AddNow(reinterpret_cast<const char*>(TakeBytes(rows, count * keptLength).data()), count);
  }
  if (rows.empty()) return;
  if (likelyRows > kAtHand)
    waiting = std::move(BufferedRows::CreateMany(1, std::exchange(likelyRows, 0), keptLength).front());
  std::memcpy(waiting.Add(rows.size()), rows.data(), rows.size());
}

void SeriesSegment::AddNow(const char* row, std::size_t count) {
  std::uint32_t numbers[SelectedRows::kMost];
  FindNumbers(row, keptLength, {numbers, count});
  parts.AddBuffered(row + RowTime::Length(ofEachRow), keptLength, {numbers, count});
}

void SeriesSegment::AddWaiting() {
  const BufferedRows rows = std::exchange(waiting, {});
  const std::size_t count = rows.Bytes() / keptLength;
  if (count == 0) return;
  if (Size() + count >= kNoGroup) throw std::bad_alloc();
  WordEntries entries;
  ReserveMemory(entries, count);
  entries.reserve(count);
  std::vector<const char*> blocks;
  rows.ForEach([&](const char* block, std::size_t bytes) {
    const auto number = static_cast<std::uint32_t>(blocks.size());
    for (std::uint32_t i = 0; i < bytes / keptLength; ++i) entries.push_back({0, number, i});
    blocks.push_back(block);
  });
  const auto rowOf = [&](const WordEntry& entry) {
    return blocks[entry.partition] + entry.number * keptLength;
  };
  SortByMarks(entries, ofEachRow, rowOf);
  std::size_t again = 0;  // rows with the same step as the row before
  if (!ofEachRow) ForEqualWords(entries, [&](std::span<WordEntry> alike) { again += alike.size() - 1; });
  Grow(Size() + count - again);
  if (ofEachRow) marks.reserve(count);

  comeInOrder = true;
  Effort effort;
  std::vector<char> some(SelectedRows::kMost * keptLength);
  for (std::size_t begin = 0, many; begin < count; begin += many) {
    many = std::min(count - begin, SelectedRows::kMost);
    effort.Spend(many * kEffortOfItem);
    for (std::size_t i = 0; i < many; ++i) __builtin_prefetch(rowOf(entries[begin + i]));
    for (std::size_t i = 0; i < many; ++i)
      CopyShort(&some[i * keptLength], rowOf(entries[begin + i]), keptLength);
    AddNow(some.data(), many);
  }
}

void SeriesSegment::Merge(const SeriesSegment& other, std::span<const WindowItem> its) {
  Effort effort;
  RowTime some[SelectedRows::kMost];
  std::uint32_t numbers[SelectedRows::kMost];
  for (std::size_t count; !its.empty(); its = its.subspan(count)) {
    count = std::min(its.size(), std::size(some));
    effort.Spend(count * kEffortOfItem);
    for (std::size_t i = 0; i < count; ++i) some[i] = other.MarkOf(its[i]);
    FindNumbers(reinterpret_cast<const char*>(some), sizeof(RowTime), {numbers, count});
    for (std::size_t i = 0; i < count; ++i) parts.Merge(numbers[i], other.parts, its[i].number);
  }
}

void SeriesSegment::Save(std::span<const WindowItem> some, std::vector<std::byte>& bytes) const {
  if (!ofEachRow) return SaveSteps(some, bytes);
  SaveItems(
      some, [&](const WindowItem& item) { return marks[item.number]; }, bytes);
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
    const bool isWhole =
        TakeValue(bytes, count) && count <= std::size(numbers) && count * length <= bytes.size();
    if (!isWhole) return ZOLT_E_INVALID_OPTION;
    effort.Spend(count * kEffortOfItem);
    FindNumbers(reinterpret_cast<const char*>(TakeBytes(bytes, count * length).data()), length,
                {numbers, count});
    for (const std::uint32_t number : std::span(numbers, count)) {
      if (number == kNoGroup) return ZOLT_E_INVALID_OPTION;
      RETURN_IF_FAILED(parts.Merge(number, bytes));
    }
  }
  return {};
}

void SeriesSegment::Finish() {
  AddWaiting();
  const auto markOf = [&](const WordEntry& entry) {
    return ofEachRow ? reinterpret_cast<const char*>(&marks[entry.number]) : others[entry.number].data();
  };
  WordEntries entries;
  const std::size_t count = Size() - expected;
  ReserveMemory(entries, count);
  entries.reserve(count);
  for (std::uint32_t i = 0; i < count; ++i) entries.push_back({0, 0, i});
  SortByMarks(entries, ofEachRow, markOf);

  const std::size_t all = count + static_cast<std::size_t>(std::ranges::count(haveRows, true));
  ReserveMemory(items, all);
  items.reserve(all);
  auto next = entries.begin();
  const auto addOthersBefore = [&](double end) {
    for (; next != entries.end() && StepAt(markOf(*next)) < end; ++next) {
      items.push_back({StepAt(markOf(*next)), static_cast<std::uint32_t>(expected) + next->number, &parts});
    }
  };
  addOthersBefore(first);
  for (std::uint32_t i = 0; i < haveRows.size(); ++i) {
    if (haveRows[i]) items.push_back({first + i, i, &parts});
  }
  addOthersBefore(HUGE_VAL);
  others.FreeIndex();
}

}  // namespace zolt
