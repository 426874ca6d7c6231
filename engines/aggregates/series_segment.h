// Aggregate states of a segment of a time series: one for each step, or one for each row.
#pragma once

#include <span>
#include <vector>

#include "engines/aggregates/windows.h"
#include "groups/buffered_rows.h"

namespace zolt {

// The position of a row in a time series. Only `step` is set unless each row has its own state.
struct RowTime {
  double step;
  double place;         // on the axis
  std::int64_t number;  // among all rows

  static std::size_t Length(bool ofEachRow) { return ofEachRow ? sizeof(RowTime) : sizeof step; }
};

// The aggregate states of a segment. Accepts any step. Must not be moved once it has items.
class SeriesSegment {
 public:
  SeriesSegment(const Aggregates& fresh, bool isOfEachRow) : states(fresh.Fresh()), ofEachRow(isOfEachRow) {}

  // To be called first: `count` steps from `itsFirst` on are an array and need no lookup.
  void ExpectSteps(double itsFirst, double count) {
    first = itsFirst;
    expected = ofEachRow ? 0 : static_cast<std::size_t>(count);
  }
  void ExpectRows(double count) { likelyRows = static_cast<std::size_t>(count); }

  // Rows without a step are ignored.
  void Add(const SelectedRows& rows, const RowTime* itsTimes);
  // Each row is its RowTime, followed by its buffered values. Rows are buffered and sorted first where their
  // states would be scattered over memory.
  void AddBuffered(std::span<const std::byte> rows);
  static std::size_t BufferedLength(const Aggregates& states, bool ofEachRow) {
    return RowTime::Length(ofEachRow) + (states.BufferedLength() + 7) / 8 * 8;
  }
  void Merge(const SeriesSegment& other, std::span<const WindowItem> its);
  // Serializes some items for a segment of the same kind.
  void Save(std::span<const WindowItem> some, std::vector<std::byte>& bytes) const;
  // Serializes items of any segment, for one that has a state for each step.
  static void SaveSteps(std::span<const WindowItem> some, std::vector<std::byte>& bytes);
  // The approximate size of these serialized items, all of one segment.
  static std::size_t BytesOf(std::span<const WindowItem> some) {
    // For the counts between batches. A buffer that has to grow takes three times the memory.
    constexpr std::size_t kMore = 4;
    return some.empty() ? 0 : some.size() * (sizeof(double) + some.front().states->BytesPerGroup() + kMore);
  }
  Status Merge(std::span<const std::byte> bytes);

  // To be called after the last row: lists the items in order of time, and those of a step in row order.
  void Finish();
  std::span<const WindowItem> Items() const { return items; }
  double PlaceOf(const WindowItem& item) const { return ofEachRow ? rowTimes[item.number].place : kMissing; }

  Aggregates states;

 private:
  // Finds the numbers of the states for RowTimes that are `stride` bytes apart, and allocates the states.
  void FindNumbers(const char* rowTime, std::size_t stride, std::span<std::uint32_t> numbers);
  std::uint32_t FindOther(double step);
  void AddNow(const char* row, std::size_t count);
  void AddWaiting();
  void Grow(std::size_t count);
  RowTime RowTimeOf(const WindowItem& item) const;
  std::size_t Size() const { return ofEachRow ? rowTimes.size() : expected + others.Size(); }

  const bool ofEachRow;
  double first = 0;
  std::size_t expected = 0, likelyRows = 0;
  const std::size_t bufferedLength = BufferedLength(states, ofEachRow);
  std::size_t grown = 0;  // number of allocated states
  BufferedRows waiting;
  bool comeInOrder = false;            // then a new step never occurs again after another one
  std::vector<std::uint8_t> haveRows;  // of the expected steps
  Numbering others{sizeof(double)};    // other steps, numbered after the expected ones
  AreaVector<RowTime> rowTimes;        // of each row
  WindowItems items;
};

}  // namespace zolt
