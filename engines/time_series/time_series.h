// Time series: rows grouped by keys and time steps, in order of time. Window functions and forecasts use
// them.
//
//   GroupBy groupBy;
//   RETURN_IF_FAILED(ReadGroupBy(ccx, groupBy));
//   TimeSteps steps;
//   RETURN_IF_FAILED(ParseInterval(U"MONTH", steps.interval));
//   RETURN_IF_FAILED(FindEnds(ccx, ccx.visible, *date, steps.first, steps.last));
//   std::shared_ptr<const Axis> months;
//   RETURN_IF_FAILED(MakeTimeAxis(steps, months));
//   RETURN_IF_FAILED(groupBy.AddSteps(ccx, ccx.visible, {date}, months));
//   Groups<ColumnsPerGroup<SummaryStats>> sales;
//   RETURN_IF_FAILED(ScanTimeSeries(ccx, ccx.visible, groupBy, fresh, Gaps::Fill, GroupsAt::Owners, sales));
//   for (const auto& [keys, states] : sales.partitions) {
//     const TimeSeries series(keys);
//     for (std::size_t i = 0; i < series.Count(); ++i) {
//       for (const std::uint32_t month : series[i]) Use(keys.StepOf(month), states[month][0].sum);
//     }
//   }
//
// Works with any aggregate states. All steps of a series are in one partition of one process.
#pragma once

#include <cstdint>
#include <limits>
#include <span>
#include <vector>

#include "groups/scan_groups.h"
#include "request/tables.h"

namespace zolt {

// Parses the name of an interval such as MONTH or WEEK.2. Fails with ZOLT_E_BIN_INTERVAL if it is unknown. An
// empty name leaves `interval` unchanged.
Status ParseInterval(TextView name, QJIntervalDesc& interval);

// Divides groups whose last key is a time step into series: groups with the same other keys.
class TimeSeries {
 public:
  explicit TimeSeries(const GroupKeys& keys);

  std::size_t Count() const { return ends.size(); }
  // The groups of a series in order of time. Each series has at least one.
  std::span<const std::uint32_t> operator[](std::size_t series) const {
    const std::size_t begin = series == 0 ? 0 : ends[series - 1];
    return std::span(groups).subspan(begin, ends[series] - begin);
  }

 private:
  std::vector<std::uint32_t> groups;
  std::vector<std::size_t> ends;
};

// What happens to steps without rows.
enum class Gaps {
  Leave,
  Fill,  // adds groups with empty states, so that each series has all steps of the axis
};

// Maximum number of steps in a result, of all series and processes.
using StepLimit = std::int64_t;
inline constexpr StepLimit kAnySteps = std::numeric_limits<StepLimit>::max();

// Explains an error: values of a time column that are far apart cause too many steps.
void ReportManySteps(RequestContext& ccx, std::int64_t steps, TextView column);

// Checks the number of groups, of which `filled` have rows, against the group limit and the memory limit, and
// without the `hidden` ones, which the result omits, against `most`. Collective.
Status CheckSteps(RequestContext& ccx, const GroupBy& groupBy, double groups, double filled,
                  std::size_t bytesPerGroup, StepLimit most = kAnySteps, double hidden = 0);

template <typename States>
Status FillGaps(RequestContext& ccx, const GroupBy& groupBy, Groups<States>& found,
                StepLimit most = kAnySteps) {
  const auto last = static_cast<double>(groupBy.keys.back().axis->Last());
  std::vector<TimeSeries> allSeries;
  std::size_t count = 0;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    for (const auto& [keys, states] : found.partitions) count += allSeries.emplace_back(keys).Count();
    return Status();
  }));
  RETURN_IF_FAILED(CheckSteps(ccx, groupBy, static_cast<double>(count) * (last + 1),
                              static_cast<double>(found.Size()),
                              found.partitions.front().states.BytesPerGroup(), most));
  const auto fill = [&](std::size_t i) {
    auto& [keys, states] = found.partitions[i];
    Effort effort;
    for (std::size_t series = 0; series < allSeries[i].Count(); ++series) {
      auto next = allSeries[i][series].begin();
      const auto end = allSeries[i][series].end();
      const std::uint32_t any = *next;
      for (double step = 0; step <= last; ++step) {
        effort.Spend(20);
        if (next == end || keys.StepOf(*next) != step) {
          (void)keys.AtStep(any, step);
        } else {
          ++next;
        }
      }
      states.Grow(keys.Size());
    }
    return Status();
  };
  return Agreed(ccx, [&] { return RunJobs(ccx.Threads(), found.partitions.size(), count, fill); });
}

// Like ScanGroups. Fails with ZOLT_W_GROUP_LIMIT or ZOLT_E_MEMORY_LIMIT before it allocates memory for too
// many steps. Collective.
template <typename States>
Status ScanTimeSeries(RequestContext& ccx, const VisibleTable& visible, GroupBy& groupBy, const States& fresh,
                      Gaps gaps, GroupsAt place, Groups<States>& found, StepLimit most = kAnySteps) {
  RETURN_IF_FAILED(ScanGroups(ccx, visible, groupBy, fresh, found, place));
  return gaps == Gaps::Fill ? FillGaps(ccx, groupBy, found, most) : Status();
}

}  // namespace zolt
