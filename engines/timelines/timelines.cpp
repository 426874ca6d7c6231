/*
 * Builds the time axis of a column and divides groups by their other keys into lines in order of
 * time. FindTimeAxis goes from the name of an interval to the ends of the column and then to the
 * axis. Timelines expects the time step as the last key of the groups. CheckSteps tests a planned
 * number of groups against the group limit over all processes and the memory of each.
 */
#include "engines/timelines/timelines.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

#include "engines/values/min_max.h"
#include "host/api/messages.h"

namespace zolt {

Status ParseInterval(TextView name, QJIntervalDesc& interval) {
  // An empty name succeeds and leaves the interval as the caller set it.
  if (name.empty()) return {};
  return ParseInterval(name, {}, interval) == kIntervalParsed ? Status() : ZOLT_E_BIN_INTERVAL;
}

Status FindTimeAxis(RequestContext& ccx, const Work& work, const qjVar& column, TextView interval,
                    std::shared_ptr<const Axis>& axis) {
  TimeSteps steps;
  RETURN_IF_FAILED(ParseInterval(interval, steps.interval));
  RETURN_IF_FAILED(FindEnds(ccx, work, column, steps.first, steps.last));
  // A missing first value means that the column has no values to span an axis, so this must
  // precede MakeTimeAxis.
  if (IsMissing(steps.first)) return ccx.journal->Report(ZOLT_E_ID_VAR_EMPTY, {TextView(column.name)});
  return MakeTimeAxis(steps, axis);
}

Timelines::Timelines(const GroupKeys& keys) {
  const std::size_t others = keys.ColumnCount() - 1;
  Numbering known(others * sizeof(std::uint32_t));
  // One element more than the keys need, so that data() is valid even without other keys.
  std::vector<std::uint32_t> levels(others + 1);
  struct Place {
    std::uint32_t line;
    std::uint32_t group;
    double step;
  };
  // Asks for the memory before reserve allocates it.
  AskForRoom(std::vector<Place>(), keys.Size());
  std::vector<Place> places;
  places.reserve(keys.Size());
  for (std::uint32_t group = 0; group < keys.Size(); ++group) {
    for (std::size_t i = 0; i < others; ++i) levels[i] = keys.Level(group, i);
    places.push_back(
        {known.FindOrAdd(reinterpret_cast<const char*>(levels.data())), group, keys.StepOf(group)});
  }
  const auto order = [](const Place& place) { return std::pair(place.line, place.step); };
  if (!std::ranges::is_sorted(places, {}, order)) std::ranges::sort(places, {}, order);
  ends.resize(known.Size());
  for (const Place& place : places) {
    groups.push_back(place.group);
    // Ends up as the position after the line's last group, which works only because the lines are
    // sorted. The line begins where the one before it ends.
    ends[place.line] = groups.size();
  }
}

Status CheckSteps(RequestContext& ccx, const GroupBy& groupBy, double groups, std::size_t bytesPerGroup) {
  constexpr double kOfKey = 64;       // bytes, about
  constexpr double kEnough = 0x1p40;  // beyond any limit, and processes can still add it up
  constexpr double kMostNumbers = std::numeric_limits<std::int32_t>::max();
  // Limits each process's count before the conversion to an integer, which couldn't hold an
  // arbitrarily large double.
  const std::int64_t all = ccx.Grid().Sum(static_cast<std::int64_t>(std::min(groups, kEnough)));
  if (groupBy.IsTooMany(static_cast<std::size_t>(all))) return ZOLT_W_GROUP_LIMIT;
  return Agreed(ccx, [&]() -> Status {
    // This count is of one process, so others may pass; Agreed gives all of them the same outcome.
    if (groups > kMostNumbers) return ZOLT_E_MEMORY_LIMIT;
    return TablesOf(ccx).Limit().CheckForWork(groups * (static_cast<double>(bytesPerGroup) + kOfKey));
  });
}

}  // namespace zolt
