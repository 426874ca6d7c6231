#include "engines/aggregates/windows.h"

#include <algorithm>
#include <cmath>

namespace zolt {
namespace {

// The first later step whose moving window doesn't contain this one.
double FirstWithout(const Axis& axis, const WindowRule& rule, double step) {
  return rule.calendar ? rule.calendar->FirstWithout(step) : step + static_cast<double>(axis.WindowLength());
}

// Calls visit(group, begin, end) for the steps after those of a series whose windows still contain one of
// them.
template <typename Visit>
void ForReached(const GroupKeys& keys, std::span<const std::uint32_t> line, const Axis& axis,
                const WindowRule& rule, Visit visit) {
  for (std::size_t i = 0; i < line.size(); ++i) {
    const double begin = keys.StepOf(line[i]) + 1;
    const double next = i + 1 < line.size()   ? keys.StepOf(line[i + 1])
                        : rule.endsWithSeries ? begin
                                              : static_cast<double>(axis.Last()) + 1;
    if (begin < next) visit(line[i], begin, EndOfReach(axis, rule, begin, next));
  }
}

}  // namespace

double LongestWindow(const Axis& axis, const WindowRule& rule) {
  return rule.calendar ? rule.calendar->Longest() : static_cast<double>(axis.WindowLength());
}

double FirstCompleteStep(const Axis& axis, const WindowRule& rule, double first, double last) {
  if (rule.kind != WindowRule::Moving || (rule.beginsWithSeries && !rule.endsWithSeries)) return 0;
  const double complete = FirstWithout(axis, rule, first - 1);
  return complete <= std::min(last, static_cast<double>(axis.Last())) ? complete : 0;
}

Status AddReachedSteps(RequestContext& ccx, const GroupBy& groupBy, const WindowRule& rule, StepLimit most,
                       Groups<Aggregates>& found) {
  const Axis& axis = *groupBy.keys.back().axis;
  std::vector<TimeSeries> lines;
  const auto forAll = [&](auto visit) {
    for (std::size_t i = 0; i < lines.size(); ++i) {
      for (std::size_t line = 0; line < lines[i].Count(); ++line) {
        auto& partition = found.partitions[i];
        ForReached(
            partition.keys, lines[i][line], axis, rule,
            [&](std::uint32_t group, double begin, double end) { visit(partition, group, begin, end); });
      }
    }
  };
  const double firstComplete = FirstCompleteStep(axis, rule);
  const auto filled = static_cast<double>(found.Size());
  double count = filled, hidden = filled;  // at most
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    for (const auto& partition : found.partitions) lines.emplace_back(partition.keys);
    forAll([&](const auto&, std::uint32_t, double begin, double end) {
      count += end - begin;
      hidden += std::clamp(firstComplete - begin, 0.0, end - begin);
    });
    return Status();
  }));
  RETURN_IF_FAILED(
      CheckSteps(ccx, groupBy, count, filled, found.partitions.front().states.BytesPerGroup(), most, hidden));
  return Agreed(ccx, [&] {
    Effort effort;
    forAll([&](auto& partition, std::uint32_t group, double begin, double end) {
      for (double step = begin; step < end; ++step) {
        effort.Spend(20);
        partition.keys.AtStep(group, step);
      }
    });
    for (auto& [keys, states] : found.partitions) states.Grow(keys.Size());
    return Status();
  });
}

bool IsInWindow(const Axis& axis, const WindowRule& rule, double step, double later) {
  if (rule.kind == WindowRule::Moving) return later < FirstWithout(axis, rule, step);
  return rule.kind == WindowRule::ToDate && axis.WindowOf(step) == axis.WindowOf(later);
}

double EndOfReach(const Axis& axis, const WindowRule& rule, double begin, double end) {
  if (rule.kind == WindowRule::Moving) {
    const bool isAnyComplete = FirstWithout(axis, rule, -1) <= static_cast<double>(axis.Last());
    return isAnyComplete ? std::min(FirstWithout(axis, rule, begin - 1), end) : begin;
  }
  const double window = axis.WindowOf(begin - 1);
  while (begin < end) {
    const double middle = begin + std::floor((end - begin) / 2);
    axis.WindowOf(middle) == window ? begin = middle + 1 : end = middle;
  }
  return end;
}

constexpr std::size_t kLongLists = 1024;  // bytes of an item

MovingWindow::MovingWindow(const Aggregates& states, std::size_t most)
    : merged(states.Fresh()),
      moves(most > 0),
      isLate(moves && states.StoresValues() && states.BytesPerGroup() >= kLongLists),
      since(isLate ? 0 : static_cast<std::uint32_t>(most)) {
  merged.Grow(since + 2);
  if (!moves) merged.ExpectGrowth();
  items.reserve(most);
}

void MovingWindow::Clear() {
  items.clear();
  begin = end = 0;
  merged.Clear(since);
}

void MovingWindow::Add(const WindowItem& item) {
  if (moves) items.push_back(item);
  if (!isLate) merged.Merge(since, *item.states, item.number);
}

void MovingWindow::DropFirst() {
  if (!isLate && begin == end) MergeAll();
  ++begin;
}

void MovingWindow::MergeAll() {
  items.erase(items.begin(), items.begin() + static_cast<std::ptrdiff_t>(begin));
  begin = 0;
  end = items.size();
  for (std::size_t i = end; i-- > 0;) {
    const auto mine = static_cast<std::uint32_t>(i);
    merged.Clear(mine);
    merged.Merge(mine, *items[i].states, items[i].number);
    if (i + 1 < end) merged.Merge(mine, merged, mine + 1);
  }
  merged.Clear(since);
}

std::uint32_t MovingWindow::Merge() {
  if (!isLate && begin == end) return since;
  const std::uint32_t all = since + 1;
  merged.Clear(all);
  if (isLate) {
    for (const WindowItem& item : std::span(items).subspan(begin)) {
      merged.Merge(all, *item.states, item.number);
    }
    return all;
  }
  merged.Merge(all, merged, static_cast<std::uint32_t>(begin));
  merged.Merge(all, merged, since);
  return all;
}

Windows::Windows(const Aggregates& states, const Axis& itsAxis, const WindowRule& itsRule,
                 std::size_t longestLine)
    : axis(itsAxis),
      rule(itsRule),
      window(states, rule.kind == WindowRule::Moving ? longestLine : 0),
      nothing(states.Fresh()) {
  nothing.Grow(1);
}

void Windows::DropOthers(double step) {
  if (rule.kind == WindowRule::Moving) {
    while (!window.IsEmpty() && !IsInWindow(axis, rule, window.First().step, step)) window.DropFirst();
    return;
  }
  const double own = rule.kind == WindowRule::ToDate ? axis.WindowOf(step) : step;
  if (own != current) window.Clear();
  current = own;
}

void Windows::ForEach(std::span<const WindowItem> line, const Use& use, std::size_t begin) {
  Effort effort;
  window.Clear();
  current = kMissing;
  const double first = rule.beginsWithSeries && !line.empty() ? line.front().step : 0;
  const bool needsAll = rule.kind == WindowRule::Moving && !rule.withPartial;
  const double firstComplete = needsAll ? FirstWithout(axis, rule, first - 1) : -HUGE_VAL;
  for (std::size_t i = 0; i < line.size(); ++i) {
    effort.Spend(100);
    const WindowItem& item = line[i];
    if (rule.kind == WindowRule::None) {
      rule.withoutItself ? use(i, nothing, 0) : use(i, *item.states, item.number);
      continue;
    }
    DropOthers(item.step);
    if (!rule.withoutItself) window.Add(item);
    if (i < begin) continue;
    item.step < firstComplete ? use(i, nothing, rule.leavesIncompleteOut ? kNoGroup : 0)
                              : use(i, window.merged, window.Merge());
    if (rule.withoutItself) window.Add(item);
  }
}

}  // namespace zolt
