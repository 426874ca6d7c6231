/*
 * Arranges groups by series and time, and checks whether a result with all its time steps is
 * affordable. TimeSeries numbers the distinct combinations of the keys before the step, sorts the
 * groups by that number and the step, and stores where each series ends. CheckSteps is meant to
 * run before gaps are filled: it combines limits on the sums over all processes with limits on
 * what each process holds, and the processes then agree on one status.
 */
#include "engines/time_series/time_series.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

#include "host/api/messages.h"
#include "runtime/text/format.h"

namespace zolt {

Status ParseInterval(TextView name, QJIntervalDesc& interval) {
  if (name.empty()) return {};
  return ParseInterval(name, {}, interval) == kIntervalParsed ? Status() : ZOLT_E_BIN_INTERVAL;
}

TimeSeries::TimeSeries(const GroupKeys& keys) {
  const std::size_t keyColumns = keys.ColumnCount() - 1;
  Numbering known(keyColumns * sizeof(std::uint32_t));
  // The spare element gives data() a valid address even if the step is the only key. It isn't part
  // of the compared bytes.
  std::vector<std::uint32_t> levels(keyColumns + 1);
  struct Place {
    std::uint32_t series;
    std::uint32_t group;
    double step;
  };
  std::vector<Place> places;
  ReserveMemory(places, keys.Size());
  for (std::uint32_t group = 0; group < keys.Size(); ++group) {
    for (std::size_t i = 0; i < keyColumns; ++i) levels[i] = keys.Level(group, i);
    places.push_back(
        {known.FindOrAdd(reinterpret_cast<const char*>(levels.data())), group, keys.StepOf(group)});
  }
  const auto order = [](const Place& place) { return std::pair(place.series, place.step); };
  // The order is needed below, where the groups of a series must be adjacent and rise in time.
  if (!std::ranges::is_sorted(places, {}, order)) std::ranges::sort(places, {}, order);
  ends.resize(known.Size());
  for (const Place& place : places) {
    groups.push_back(place.group);
    // Each group overwrites the end, so the last one of the series counts. Two groups in series 0
    // and three in series 1 give the ends 2 and 5.
    ends[place.series] = groups.size();
  }
}

void ReportManySteps(RequestContext& ccx, std::int64_t steps, TextView column) {
  ccx.journal->Message(
      StatusLevel::Error,
      qjzFormat("There are %lld steps between the first and the last value of \"%s\". Leave out "
                "values that are far from all others, or choose larger steps.",
                {steps, column}));
}

// `groups` is a double because series times steps can exceed the range of integers. `groups`,
// `filled` and `hidden` are counts of this process.
Status CheckSteps(RequestContext& ccx, const GroupBy& groupBy, double groups, double filled,
                  std::size_t bytesPerGroup, StepLimit most, double hidden) {
  constexpr double kOfKey = 64;       // approximate bytes
  constexpr double kEnough = 0x1p40;  // beyond any limit, but small enough to be summed over processes
  constexpr double kMostNumbers = std::numeric_limits<std::int32_t>::max();
  constexpr std::int64_t kMany = 1'000'000;  // steps; tables hardly ever have rows in so many
  constexpr std::int64_t kFar = 50'000;      // steps from the first to the last value: 137 years of days
  // With 1,000,000 steps shown, fewer than 10,000 with rows count as too sparse, provided that the
  // axis also reaches `kFar`.
  constexpr std::int64_t kMuch = 100;        // steps for each one with rows
  const auto sum = [&](double count) {
    // The cap comes before the conversion, which is undefined for doubles beyond the integer's
    // range.
    return ccx.Grid().Sum(static_cast<std::int64_t>(std::min(count, kEnough)));
  };
  if (groupBy.IsTooMany(static_cast<std::size_t>(sum(groups)))) return ZOLT_W_GROUP_LIMIT;
  const std::int64_t shown = sum(groups - hidden), withRows = sum(filled);
  // Steps count from 0, hence the 1.
  const std::int64_t steps = groupBy.keys.back().axis->Last() + 1;
  // A single value such as 9999-12-31 would add millions of steps without rows to the result.
  const bool areEmpty = IsOurClient(ccx) && shown >= kMany && steps >= kFar && shown / kMuch > withRows;
  const bool areAllowed = shown <= most && !areEmpty;
  return Agreed(ccx, [&] {
    // A million groups of 36 bytes take about 100 MB with their keys.
    const double bytes = groups * (static_cast<double>(bytesPerGroup) + kOfKey);
    const auto hasMemory = [&] { return TablesOf(ccx).Limit().CheckTemporaryMemory(bytes).Ok(); };
    // The tests of `groups` and memory can differ between processes, so they must stay within
    // Agreed.
    if (areAllowed && groups <= kMostNumbers && hasMemory()) return Status();
    // A long axis gets the blame even if memory ran out. Without a long axis or an exceeded limit,
    // only the status tells of the failure.
    if (areEmpty || steps >= kMany) {
      ReportManySteps(ccx, steps, groupBy.columns.back().column->name);
    } else if (!areAllowed) {
      ccx.journal->Message(
          StatusLevel::Error,
          U"The result has too many time steps for a reply. Choose larger steps, or save the "
          U"result as a table.");
    }
    return ZOLT_E_MEMORY_LIMIT;
  });
}

}  // namespace zolt
