#include "groups/extreme_values.h"

#include <algorithm>

#include "groups/short_values.h"

namespace zolt {
namespace {

struct IsLess {
  bool operator()(double a, double b) const { return CompareNumbers(a, b) < 0; }
};
struct IsGreater {
  bool operator()(double a, double b) const { return CompareNumbers(a, b) > 0; }
};

// The first `most` numbers in the given order, as a heap with the last of them on top.
template <typename IsBefore>
class FirstNumbers {
 public:
  explicit FirstNumbers(std::size_t itsMost) : most(itsMost) {}

  void Add(std::span<const double> all) {
    for (const double number : all) {
      if (numbers.size() < most || (most > 0 && isBefore(number, numbers.front()))) Add(number);
    }
  }
  void AddTo(GroupedStates<ScorePerGroup>& groups) const {
    std::vector<std::uint32_t> ignored(numbers.size());
    groups.keys.FindCopied(reinterpret_cast<const char*>(numbers.data()), sizeof(double), numbers.size(),
                           ignored.data());
    groups.states.Grow(groups.keys.Size());
  }

 private:
  void Add(double number) {
    if (numbers.size() == most) {
      std::ranges::pop_heap(numbers, isBefore);
      numbers.pop_back();
    }
    CheckCapacity(numbers, numbers.size() + 1);
    numbers.push_back(number);
    std::ranges::push_heap(numbers, isBefore);
  }

  const std::size_t most;
  const IsBefore isBefore{};
  std::vector<double> numbers;  // heap
};

// The smallest and the largest numbers that one thread has found.
struct Ends {
  explicit Ends(const TopGroupsQuery& wanted) : smallest(wanted.bottom), largest(wanted.top) {}

  FirstNumbers<IsLess> smallest;
  FirstNumbers<IsGreater> largest;
};

}  // namespace

bool IsExtremeValueQuery(const GroupBy& groupBy, const ScoreRule& rule) {
  if (rule.kind != ScoreRule::None || groupBy.keys.size() != 1) return false;
  const KeyColumn& column = groupBy.keys.front();
  return column.byValue && !column.place.isText;
}

Status ScanExtremeValues(RequestContext& ccx, const VisibleTable& visible, GroupBy& groupBy,
                         const ScoreRule& rule, const TopGroupsQuery& wanted, TopGroups& best) {
  PerThread<Ends> ends(ccx.Threads());
  const GroupKeys allRows = OneGroup();
  ShortValues values{allRows, groupBy.keys};
  values.onDistinctValues = [&](PoolThread& thread, std::span<const double> numbers) {
    Ends& mine = ends.Of(thread, wanted);
    mine.smallest.Add(numbers);
    mine.largest.Add(numbers);
  };
  RowSource rows;
  ValueCounts count;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return OpenVisibleRows(ccx, visible, rows); }));
  RETURN_IF_FAILED(CountShortValues(ccx.Grid(), ccx.Threads(), rows, values, {&count, 1}));

  Groups<ScorePerGroup> groups;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    groups = Groups<ScorePerGroup>(groupBy.keys, ScorePerGroup(rule), 1);
    ends.ForEach([&](const Ends& each) {
      each.smallest.AddTo(groups.partitions[0]);
      each.largest.AddTo(groups.partitions[0]);
    });
    return Status();
  }));
  RETURN_IF_FAILED(SelectTopGroups(ccx, groupBy, rule, wanted, groups, best));
  best.count = count.distinct;
  return {};
}

}  // namespace zolt
