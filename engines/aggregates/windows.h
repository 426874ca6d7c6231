// What each step of a timeline has together with steps before it: moving sums, years to date.
#pragma once

#include <functional>

#include "engines/aggregates/aggregates.h"
#include "engines/timelines/timelines.h"

namespace zolt {

struct WindowRule {
  enum Kind : std::uint8_t {
    None,
    Moving,  // as many steps as the first window of the axis has, the last of them the step itself
    ToDate,  // all steps of the step's own window up to it
  };

  Kind kind = None;
  // Moving windows count from the first step that a line has rows in, and not from that of the axis.
  bool beginsWithLine = false;
  bool withPartial = false;  // moving windows that aren't complete; otherwise such steps have nothing
};

// Adds the steps without rows whose windows have some. Collective.
Status AddReachedSteps(RequestContext& ccx, const GroupBy& groupBy, const WindowRule& rule,
                       Groups<Aggregates>& found);

// Calls use(group, parts, number) for each group: its window is number `number` of `parts`, until `use`
// returns. `groups` have no other key behind the steps; what they have stays.
using UseWindow = std::function<void(std::uint32_t group, Aggregates& parts, std::uint32_t number)>;
void ForWindows(ByGroup<Aggregates>& groups, const Axis& axis, const WindowRule& rule, const UseWindow& use);

}  // namespace zolt
