// Window functions over time series: moving statistics, to-date totals and running totals of rows.
#pragma once

#include <functional>

#include <cmath>

#include "engines/aggregates/aggregates.h"
#include "engines/aggregates/calendar_windows.h"
#include "engines/time_series/time_series.h"

namespace zolt {

// Which steps or rows belong to the window of a step or row.
struct WindowRule {
  enum Kind : std::uint8_t {
    None,    // each step by itself
    Moving,  // ending with the current step: as many steps as the window of day 0 has, unless `calendar` is
             // set
    ToDate,  // from the start of the current window to the current step
    InStep,  // rows of the current step up to each of them
  };

  Kind kind = None;
  // Moving windows are complete or not from the first step with rows in the series, not from the start of the
  // axis.
  bool beginsWithSeries = false;
  // Series also end with their last step with rows, so that its results don't continue after it.
  bool endsWithSeries = false;
  bool withPartial = false;    // incomplete moving windows have results; otherwise they are empty
  bool withoutItself = false;  // only earlier steps or rows
  // Incomplete windows have no result at all; otherwise they have the result of no rows, such as a count of
  // 0.
  bool leavesIncompleteOut = false;
  std::shared_ptr<const CalendarWindows> calendar{};  // of moving windows; null: all have the same length
};

// Maximum number of steps in a moving window.
double LongestWindow(const Axis& axis, const WindowRule& rule);

// Without gap filling, results omit the steps before this one: their windows begin before the axis, or before
// `first` if series have their own range. 0 if all windows do.
double FirstCompleteStep(const Axis& axis, const WindowRule& rule, double first = 0, double last = HUGE_VAL);

// Adds the steps without rows whose windows contain some. Collective.
Status AddReachedSteps(RequestContext& ccx, const GroupBy& groupBy, const WindowRule& rule, StepLimit most,
                       Groups<Aggregates>& found);

// A step or a row of a time series, in order of time, with the place of its aggregate state.
struct WindowItem {
  double step;
  std::uint32_t number;
  Aggregates* states;
};
using WindowItems = AreaVector<WindowItem>;

// Whether `step` is in the window of the later step.
bool IsInWindow(const Axis& axis, const WindowRule& rule, double step, double later);
// The first step from `begin` to `end` whose window doesn't contain the step before `begin`. Searches in
// logarithmic time, since the range may be huge.
double EndOfReach(const Axis& axis, const WindowRule& rule, double begin, double end);

// The aggregate state of a window that moves over a series. Sliding-window aggregation with two stacks: each
// item is merged at most three times, however long the window is. Items up to a certain moment have suffix
// states, and later ones a common state. Long lists of values would be stored many times this way and are
// copied for each window anyway, so those are merged only when the result is read.
class MovingWindow {
 public:
  // `most` is the maximum number of items in a window that moves; 0 for windows that only grow.
  MovingWindow(const Aggregates& states, std::size_t most);

  void Clear();
  void Add(const WindowItem& item);
  bool IsEmpty() const { return begin == items.size(); }
  const WindowItem& First() const { return items[begin]; }
  void DropFirst();
  // Returns the number in `merged` of the window's state, valid until the window changes.
  std::uint32_t Merge();

  Aggregates merged;

 private:
  void MergeAll();

  const bool moves;           // otherwise items needn't be listed
  const bool isLate;          // items are merged when the result is read
  const std::uint32_t since;  // number of the state for items from `end` on
  WindowItems items;
  std::size_t begin = 0, end = 0;
};

// Evaluates the windows of all time series of a partition. Not thread-safe.
class Windows {
 public:
  // `states` tells the approximate size of an item's state.
  Windows(const Aggregates& states, const Axis& itsAxis, const WindowRule& itsRule, std::size_t longestLine);

  // Calls use(i, parts, number) for each item from `begin` on; earlier items only belong to windows. State
  // `number` of `states` is the window's until `use` returns; it is kNoGroup if the window has no result.
  using Use = std::function<void(std::size_t i, Aggregates& states, std::uint32_t number)>;
  void ForEach(std::span<const WindowItem> line, const Use& use, std::size_t begin = 0);

 private:
  void DropOthers(double step);

  const Axis& axis;
  const WindowRule rule;
  MovingWindow window;
  Aggregates nothing;
  double current = kMissing;  // current window or step, for windows that don't move
};

}  // namespace zolt
