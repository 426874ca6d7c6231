#include "engines/aggregates/windows.h"

#include <algorithm>

namespace zolt {
namespace {

// Calls visit(step) for the steps behind those of a line whose windows reach back to one of them.
template <typename Visit>
void ForReached(const GroupKeys& keys, std::span<const std::uint32_t> line, const Axis& axis,
                const WindowRule& rule, Visit visit) {
  const auto last = static_cast<double>(axis.Last()), length = static_cast<double>(axis.WindowLength());
  Effort effort;
  for (std::size_t i = 0; i < line.size(); ++i) {
    const double step = keys.StepOf(line[i]),
                 next = i + 1 < line.size() ? keys.StepOf(line[i + 1]) : last + 1;
    const double window = axis.WindowOf(step);
    for (double other = step + 1; other < next; ++other) {
      effort.Spend(20);
      if (rule.kind == WindowRule::Moving ? other >= step + length : axis.WindowOf(other) != window) break;
      visit(line[i], other);
    }
  }
}

// Merges of the steps in a moving window, each of which is merged at most three times, however long the
// window is: those that came before some moment are merged from each of them up to there, and those since
// then into one.
class MovingWindow {
 public:
  MovingWindow(Aggregates& itsSteps, std::size_t most)
      : steps(itsSteps), merged(itsSteps.Fresh()), since(static_cast<std::uint32_t>(most)) {
    merged.Grow(most + 2);
  }

  void Clear() {
    inWindow.clear();
    begin = end = 0;
    merged.Clear(since);
  }
  void Add(std::uint32_t group) {
    inWindow.push_back(group);
    merged.Merge(since, steps, group);
  }
  // Drops the first step. There must be another one.
  void Drop() {
    if (begin == end) MergeAll();
    ++begin;
  }
  std::uint32_t First() const { return inWindow[begin]; }

  void Use(std::uint32_t group, const UseWindow& use) {
    if (begin == end) return use(group, merged, since);
    const std::uint32_t all = since + 1;
    merged.Clear(all);
    merged.Merge(all, merged, static_cast<std::uint32_t>(begin));
    merged.Merge(all, merged, since);
    use(group, merged, all);
  }

 private:
  void MergeAll() {
    inWindow.erase(inWindow.begin(), inWindow.begin() + static_cast<std::ptrdiff_t>(begin));
    begin = 0;
    end = inWindow.size();
    for (std::size_t i = end; i-- > 0;) {
      const auto mine = static_cast<std::uint32_t>(i);
      merged.Clear(mine);
      merged.Merge(mine, steps, inWindow[i]);
      if (i + 1 < end) merged.Merge(mine, merged, mine + 1);
    }
    merged.Clear(since);
  }

  Aggregates& steps;
  Aggregates merged;                    // from each of the steps before `end` up to there
  const std::uint32_t since;            // where those behind are merged
  std::vector<std::uint32_t> inWindow;  // groups, from `begin` on
  std::size_t begin = 0, end = 0;
};

}  // namespace

Status AddReachedSteps(RequestContext& ccx, const GroupBy& groupBy, const WindowRule& rule,
                       Groups<Aggregates>& found) {
  const Axis& axis = *groupBy.keys.back().axis;
  std::vector<Timelines> lines;
  const auto forAll = [&](auto visit) {
    for (std::size_t i = 0; i < lines.size(); ++i) {
      for (std::size_t line = 0; line < lines[i].Count(); ++line) {
        auto& partition = found.partitions[i];
        ForReached(partition.keys, lines[i][line], axis, rule,
                   [&](std::uint32_t group, double step) { visit(partition, group, step); });
      }
    }
  };
  return Agreed(ccx, [&]() -> Status {
    for (const auto& partition : found.partitions) lines.emplace_back(partition.keys);
    std::size_t count = 0;
    forAll([&](const auto&, std::uint32_t, double) { ++count; });
    const std::size_t bytes = found.partitions.front().parts.BytesPerGroup() + 64;
    RETURN_IF_FAILED(TablesOf(ccx).Limit().CheckForWork(static_cast<double>(count * bytes)));
    forAll([](auto& partition, std::uint32_t group, double step) { partition.keys.AtStep(group, step); });
    for (auto& [keys, parts] : found.partitions) parts.Grow(keys.Size());
    return {};
  });
}

void ForWindows(ByGroup<Aggregates>& groups, const Axis& axis, const WindowRule& rule, const UseWindow& use) {
  auto& [keys, parts] = groups;
  if (rule.kind == WindowRule::None) {
    for (std::uint32_t group = 0; group < keys.Size(); ++group) use(group, parts, group);
    return;
  }
  const Timelines lines(keys);
  std::size_t longest = 0;
  for (std::size_t i = 0; i < lines.Count(); ++i) longest = std::max(longest, lines[i].size());
  const auto length = static_cast<double>(axis.WindowLength());
  const bool isMoving = rule.kind == WindowRule::Moving;
  MovingWindow window(parts,
                      isMoving ? std::min(longest, static_cast<std::size_t>(axis.WindowLength()) + 1) : 0);
  Aggregates nothing = parts.Fresh();
  nothing.Grow(1);
  Effort effort;
  for (std::size_t i = 0; i < lines.Count(); ++i) {
    window.Clear();
    const double first = rule.beginsWithLine ? keys.StepOf(lines[i].front()) : 0;
    double before = kMissing;  // window
    for (const std::uint32_t group : lines[i]) {
      effort.Spend(100);
      const double step = keys.StepOf(group);
      if (!isMoving) {
        const double own = axis.WindowOf(step);
        if (own != before) window.Clear();
        before = own;
        window.Add(group);
        window.Use(group, use);
        continue;
      }
      window.Add(group);
      while (keys.StepOf(window.First()) <= step - length) window.Drop();
      const bool isComplete = rule.withPartial || step - first + 1 >= length;
      isComplete ? window.Use(group, use) : use(group, nothing, 0);
    }
  }
}

}  // namespace zolt
