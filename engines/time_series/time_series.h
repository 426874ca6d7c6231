// Time series: rows grouped by keys and time steps, in order of time. Window functions and forecasts use
// them.
//
//   GroupBy groupBy;
//   RETURN_IF_FAILED(ReadGroupBy(ccx, groupBy));
//   std::shared_ptr<const Axis> months;
//   RETURN_IF_FAILED(FindTimeAxis(ccx, ccx.visible, *date, U"MONTH", months));
//   RETURN_IF_FAILED(groupBy.AddSteps(ccx, ccx.visible, {date}, months));
//   Groups<ColumnsPerGroup<SummaryStats>> sales;
//   RETURN_IF_FAILED(ScanTimeSeries(ccx, ccx.visible, groupBy, fresh, Gaps::Fill, GroupsAt::Owners, sales));
//   for (const auto& [keys, parts] : sales.partitions) {
//     const TimeSeries series(keys);
//     for (std::size_t i = 0; i < series.Count(); ++i) {
//       for (const std::uint32_t month : series[i]) Use(keys.StepOf(month), parts[month][0].sum);
//     }
//   }
//
// Works with any aggregate states. All steps of a series are in one partition of one process.
#pragma once

#include <span>
#include <vector>

#include "groups/scan_groups.h"
#include "request/tables.h"

namespace zolt {

// Creates an axis with steps such as MONTH or WEEK.2, from the first to the last one that has rows. Fails
// with ZOLT_E_BIN_INTERVAL for an unknown interval, and with ZOLT_E_ID_VAR_EMPTY, with a message in the
// journal, for a column without values. Collective.
Status FindTimeAxis(RequestContext& ccx, const VisibleTable& visible, const qjVar& column, TextView interval,
                    std::shared_ptr<const Axis>& axis);
Status ParseInterval(TextView name, QJIntervalDesc& interval);  // an empty name leaves `interval` unchanged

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

// Checks the number of groups against the group limit and the memory limit. Collective.
Status CheckSteps(RequestContext& ccx, const GroupBy& groupBy, double groups, std::size_t bytesPerGroup);

template <typename Parts>
Status FillGaps(RequestContext& ccx, const GroupBy& groupBy, Groups<Parts>& found) {
  const auto last = static_cast<double>(groupBy.keys.back().axis->Last());
  std::vector<TimeSeries> allSeries;
  std::size_t count = 0;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    for (const auto& [keys, states] : found.partitions) count += allSeries.emplace_back(keys).Count();
    return Status();
  }));
  RETURN_IF_FAILED(CheckSteps(ccx, groupBy, static_cast<double>(count) * (last + 1),
                              found.partitions.front().states.BytesPerGroup()));
  const auto fill = [&](std::size_t i) {
    auto& [keys, states] = found.partitions[i];
    Effort effort;
    for (std::size_t series = 0; series < allSeries[i].Count(); ++series) {
      auto next = allSeries[i][series].begin();
      const auto end = allSeries[i][series].end();
      const std::uint32_t any = *next;
      for (double step = 0; step <= last; ++step) {
        effort.Spend(20);
        next != end&& keys.StepOf(*next) == step ? void(++next) : void(keys.AtStep(any, step));
      }
      states.Grow(keys.Size());
    }
    return Status();
  };
  return Agreed(ccx, [&] { return RunJobs(ccx.Threads(), found.partitions.size(), count, fill); });
}

// Like ScanGroups. Fails with ZOLT_W_GROUP_LIMIT or ZOLT_E_MEMORY_LIMIT before it allocates memory for too
// many steps. Collective.
template <typename Parts>
Status ScanTimeSeries(RequestContext& ccx, const VisibleTable& visible, GroupBy& groupBy, const Parts& fresh,
                      Gaps gaps, GroupsAt place, Groups<Parts>& found) {
  RETURN_IF_FAILED(ScanGroups(ccx, visible, groupBy, fresh, found, place));
  return gaps == Gaps::Fill ? FillGaps(ccx, groupBy, found) : Status();
}

}  // namespace zolt
