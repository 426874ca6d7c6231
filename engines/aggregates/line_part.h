// What the rows of some steps of a line have: step by step, or each row for itself.
#pragma once

#include <span>
#include <vector>

#include "engines/aggregates/windows.h"
#include "groups/kept_rows.h"

namespace zolt {

// Where a row stands in a line. Unless each row is for itself, only its step is told.
struct LineMark {
  double step;
  double place;         // on the axis
  std::int64_t number;  // among all rows

  static std::size_t Length(bool ofEachRow) { return ofEachRow ? sizeof(LineMark) : sizeof step; }
};

// It takes any step, and stays where it is once it has items.
class LinePart {
 public:
  LinePart(const Aggregates& fresh, bool isOfEachRow) : parts(fresh.Fresh()), ofEachRow(isOfEachRow) {}

  // Before anything comes: so many steps from one on have their places, and nobody needs to look for them.
  void ExpectSteps(double itsFirst, double count) {
    first = itsFirst;
    expected = ofEachRow ? 0 : static_cast<std::size_t>(count);
  }
  void ExpectRows(double count) { likelyRows = static_cast<std::size_t>(count); }

  // A row whose step is missing belongs to none.
  void Add(const SelectedRows& rows, const LineMark* itsMarks);
  // Each row is its mark, and behind that what parts keep of it.
  // Where they would have their places all over memory, they wait until they can be added in their order.
  void AddKept(std::span<const std::byte> rows);
  static std::size_t KeptLength(const Aggregates& parts, bool ofEachRow) {
    return LineMark::Length(ofEachRow) + (parts.KeptLength() + 7) / 8 * 8;
  }
  void Merge(const LinePart& other, std::span<const WindowItem> its);
  // Some of its items, for a part of the same kind.
  void Save(std::span<const WindowItem> some, std::vector<std::byte>& bytes) const;
  // Any items, for a part that has whole steps.
  static void SaveSteps(std::span<const WindowItem> some, std::vector<std::byte>& bytes);
  // About so many take those of one part then.
  static std::size_t BytesOf(std::span<const WindowItem> some) {
    constexpr std::size_t kMore =
        4;  // for marks in them: a letter that has to grow takes three times the room
    return some.empty() ? 0 : some.size() * (sizeof(double) + some.front().parts->BytesPerGroup() + kMore);
  }
  Status Merge(std::span<const std::byte> bytes);

  // When all rows have come: lists the items in the order of time, and those of a step in that of the table.
  void Finish();
  std::span<const WindowItem> Items() const { return items; }
  double PlaceOf(const WindowItem& item) const { return ofEachRow ? marks[item.number].place : kMissing; }

  Aggregates parts;

 private:
  // Of marks that lie `stride` bytes apart. The parts have room for them then.
  void FindNumbers(const char* mark, std::size_t stride, std::span<std::uint32_t> numbers);
  std::uint32_t FindOther(double step);
  void AddNow(const char* row, std::size_t count);
  void AddWaiting();
  void Grow(std::size_t count);
  LineMark MarkOf(const WindowItem& item) const;
  std::size_t Size() const { return ofEachRow ? marks.size() : expected + others.Size(); }

  const bool ofEachRow;
  double first = 0;
  std::size_t expected = 0, likelyRows = 0;
  const std::size_t keptLength = KeptLength(parts, ofEachRow);
  std::size_t grown = 0;  // groups of the parts
  KeptRows waiting;
  bool comeInOrder = false;            // then no step that is new comes again after another one
  std::vector<std::uint8_t> haveRows;  // of the steps that are expected
  Numbering others{sizeof(double)};    // steps, which stand behind them
  AreaVector<LineMark> marks;          // of each row
  WindowItems items;
};

}  // namespace zolt
