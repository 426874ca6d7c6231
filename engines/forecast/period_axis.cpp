#include "engines/forecast/period_axis.h"

#include <algorithm>

#include "groups/scan_groups.h"
#include "numeric/statistics/summary_stats.h"
#include "runtime/process/agree.h"

namespace zolt {
namespace {

// The range of times with the same text.
struct Period {
  double first, last;
};

// An axis with one step for each period, in ascending order.
class PeriodAxis : public Axis {
 public:
  explicit PeriodAxis(std::vector<Period> itsPeriods) : periods(std::move(itsPeriods)) {
    last = static_cast<std::int64_t>(periods.size()) - 1;
  }

  double StepOf(double value) const override {
    const auto next = std::ranges::upper_bound(periods, value, {}, &Period::first);
    return IsMissing(value) || next == periods.begin() ? kMissing
                                                       : static_cast<double>(next - periods.begin() - 1);
  }
  double Label(double step) const override { return periods[static_cast<std::size_t>(step)].first; }
  double PlaceOf(double value) const override { return value; }
  double WindowOf(double) const override { return 0; }

 private:
  const std::vector<Period> periods;
};

}  // namespace

Status FindPeriods(RequestContext& ccx, const VisibleTable& visible, const FormattedColumn& column,
                   PeriodList& found) {
  GroupBy groupBy;
  RETURN_IF_FAILED(groupBy.Add(ccx, visible, column));
  const ValueLocation time[] = {PlaceOf(*column.column)};
  Groups<ColumnsPerGroup<SummaryStats>> groups;
  RETURN_IF_FAILED(
      ScanGroups(ccx, visible, groupBy, ColumnsPerGroup<SummaryStats>(time), groups, GroupsAt::General));
  std::vector<Period> periods;
  const int general = ccx.Grid().Size() - 1;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    if (ccx.Grid().Rank() != general) return Status();
    for (const auto& [keys, states] : groups.partitions) {
      for (std::uint32_t group = 0; group < keys.Size(); ++group) {
        periods.push_back({states[group][0].min, states[group][0].max});
      }
    }
    std::ranges::sort(periods, {}, &Period::first);
    return Status();
  }));
  BroadcastWhole(ccx.Grid(), general, periods);
  const auto comesAgain = [](const Period& a, const Period& b) { return a.last >= b.first; };
  if (std::ranges::adjacent_find(periods, comesAgain) != periods.end()) return ZOLT_E_INVALID_OPTION;
  if (periods.empty()) return {};
  for (const Period& period : periods) found.times.push_back(period.first);
  found.axis = std::make_shared<PeriodAxis>(std::move(periods));
  return {};
}

}  // namespace zolt
