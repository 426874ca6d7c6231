// What each step of a timeline, or each row, has together with those before it: moving sums, years to date.
// These are window functions.
#pragma once

#include <functional>

#include "engines/aggregates/aggregates.h"
#include "engines/timelines/timelines.h"

namespace zolt {

struct WindowRule {
  enum Kind : std::uint8_t {
    None,    // each is alone
    Moving,  // as many steps as the window of day 0 has, the last of them its own
    ToDate,  // all steps of its own window up to its own
    InStep,  // its own step: rows up to each of them
  };

  Kind kind = None;
  // Moving windows count from the first step that a line has rows in, and not from that of the axis.
  bool beginsWithLine = false;
  bool withPartial = false;    // moving windows that aren't complete; otherwise there is nothing in them
  bool withoutItself = false;  // only what was before
  // Incomplete windows have no result at all; otherwise they have that of no rows, such as a count of 0.
  bool leavesIncompleteOut = false;
};

// Adds the steps without rows whose windows have some. Collective.
Status AddReachedSteps(RequestContext& ccx, const GroupBy& groupBy, const WindowRule& rule,
                       Groups<Aggregates>& found);

// Something in the order of time, and where parts keep what it has.
struct WindowItem {
  double step;
  std::uint32_t number;
  Aggregates* parts;
};
using WindowItems = AreaVector<WindowItem>;

// Whether a step is in the window of a later one.
bool IsInWindow(const Axis& axis, const WindowRule& rule, double step, double later);
// The first step from `begin` to `end` whose window doesn't reach back to the one before `begin`. There may
// be more steps than anybody can count.
double EndOfReach(const Axis& axis, const WindowRule& rule, double begin, double end);

// Merges those in a window, each of them at most three times, however long the window is: what came before
// some moment is merged from each item up to there, and what came since then into one. Long lists of values
// would be many times in memory then, and are copied for each window anyway: those are merged when they are
// asked for.
class MovingWindow {
 public:
  // Windows have at most so many items when they are moved; 0: they aren't.
  MovingWindow(const Aggregates& parts, std::size_t most);

  void Clear();
  void Add(const WindowItem& item);
  bool IsEmpty() const { return begin == items.size(); }
  const WindowItem& First() const { return items[begin]; }
  void DropFirst();
  // What the window has is number `Merge()` of `merged`, until the window changes.
  std::uint32_t Merge();

  Aggregates merged;

 private:
  void MergeAll();

  const bool moves;           // otherwise items needn't be listed
  const bool isLate;          // items are merged when they are asked for
  const std::uint32_t since;  // where items from `end` on are merged
  WindowItems items;
  std::size_t begin = 0, end = 0;
};

// Serves one thread, for all lines of a partition.
class Windows {
 public:
  // Items have about as much as the groups of `parts`.
  Windows(const Aggregates& parts, const Axis& itsAxis, const WindowRule& itsRule, std::size_t longestLine);

  // Calls use(i, parts, number) for each item from `begin` on, whose windows can have those before: its
  // window is number `number` of `parts` until `use` returns, or kNoGroup where it has no result.
  using Use = std::function<void(std::size_t i, Aggregates& parts, std::uint32_t number)>;
  void ForEach(std::span<const WindowItem> line, const Use& use, std::size_t begin = 0);

 private:
  void DropOthers(double step);

  const Axis& axis;
  const WindowRule rule;
  MovingWindow window;
  Aggregates nothing;
  double current = kMissing;  // window or step, of those that don't move
};

}  // namespace zolt
