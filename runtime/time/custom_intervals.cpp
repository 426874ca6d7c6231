/*
 * Numbers the rows of a table of intervals and calculates with these numbers. findIndexC gets the
 * rows through DefinitionsOf, finds the row of a value with FindRow and, for a multiplier,
 * converts it with Groups into a group; getIndexC goes the other way, from a number to bounds and
 * season. StepCustom and CountCustom do their arithmetic on the numbers found. FindRawPlace works
 * apart from this, on single rows between LowBound and HighBound. Rows count from 1, which leaves
 * 0 for the range before them.
 */
#include "runtime/time/custom_intervals.h"

#include <algorithm>
#include <cmath>

#include "host/api/calendar.h"
#include "host/api/kernel.h"
#include "host/api/language.h"
#include "runtime/time/weeks.h"

namespace zolt {
namespace {

constexpr double kAfterRows = MissingOfRank(2);   // ".A"
constexpr double kBeforeRows = MissingOfRank(3);  // ".B"
constexpr double kInHole = MissingOfRank(9);      // ".H"

const QJCustomIntervalSet* HostSet() {
  NamedValue value;
  if (!Exported_QJHandle || Exported_QJHandle->GetNamedValue(U"_QJECINTC_", value).Failed()) return nullptr;
  const auto* const set = std::get_if<void*>(&value);
  return set ? static_cast<const QJCustomIntervalSet*>(*set) : nullptr;
}

// Binary search for the last row that begins at or before the value; 0 if there is none.
std::int32_t LastBegunRow(const QJCustomIntervalDefs& rows, double value) {
  // The index of the first beginning above the value equals the number of the row before it: with
  // beginnings 10, 20 and 30, the value 25 gives index 2 and so row 2. The beginnings must ascend.
  const auto& begins = rows.Begins();
  return static_cast<std::int32_t>(std::upper_bound(begins.begin(), begins.end(), value) - begins.begin());
}

// The first row that contains a value, or 0. The last row of a table without ends contains no values by
// itself.
std::int32_t RowOf(const QJCustomIntervalDefs& rows, double value) {
  const auto holds = [&](std::int32_t row) { return rows.Begin(row) <= value && value <= rows.End(row); };
  if (rows.Ascends()) {
    const std::int32_t row = LastBegunRow(rows, value);
    return row > 0 && holds(row) ? row : 0;
  }
  for (std::int32_t row = 1; row <= rows.Count(); ++row) {
    if (holds(row)) return row;
  }
  return 0;
}

// The row that contains a value, or the range before the first or after the last row; the identifier is the
// row number.
std::optional<CustomInterval> FindRow(const QJCustomIntervalDefs& rows, double value) {
  const std::int32_t count = rows.Count();
  // Without ends, the last row merely opens the range after the table, so a single row leaves
  // nothing to bound.
  if (!rows.HasEnds() && count < 2) return {};
  if (const std::int32_t row = RowOf(rows, value)) {
    return CustomInterval{static_cast<double>(row), rows.Begin(row), rows.End(row), rows.Season(row)};
  }
  // Trailing rows without an end belong to the range after the table. If just row 5 of 5 has none,
  // last is 4 and the range gets identifier 5.
  std::int32_t last = count;
  while (last > 0 && IsMissing(rows.End(last))) --last;
  if (last > 0 && value > rows.End(last)) {
    const double season = rows.HasEnds() ? kMissing : rows.Season(last + 1);
    return CustomInterval{last + 1.0, rows.End(last) + 1, kAfterIntervals, season};
  }
  // If just row 1 has no beginning, the range before row 2 gets identifier 1 and the season of row
  // 1.
  std::int32_t first = 1;
  while (first <= count && IsMissing(rows.Begin(first))) ++first;
  if (first <= count && value < rows.Begin(first)) {
    const double season = first > 1 ? rows.Season(first - 1) : kMissing;
    return CustomInterval{first - 1.0, kBeforeIntervals, rows.Begin(first) - 1, season};
  }
  return {};
}

// Grouping of rows by a multiplier and a shift. Row identifiers range from 0 to `last`.
struct Groups {
  std::int64_t size;
  std::int64_t shift;
  // Includes the range after the rows as one more row; without ends, the last row is that range
  // already.
  std::int64_t last;

  Groups(const QJIntervalDesc& interval, const QJCustomIntervalDefs& rows)
      : size(std::max(interval.multiplier, 1)),
        shift(interval.shiftIndex),
        last(rows.Count() + rows.HasEnds()) {}

  // For size 1 this leaves 0 as the only shift, so findIndexC can then return a row unchanged.
  bool AreValid() const { return shift >= 0 && shift < size; }
  // Divides row - shift by size and rounds up. With size 3 and shift 1, row 1 is in group 0, rows
  // 2 to 4 are in group 1 and row 5 starts group 2; FirstRow is the inverse, 3 + 1 + 1 = 5.
  std::int64_t Of(std::int64_t row) const { return -FloorDivide(shift - row, size); }
  std::int64_t FirstRow(std::int64_t group) const { return (group - 1) * size + 1 + shift; }
};

std::optional<CustomInterval> IntervalBefore(const QJCustomIntervalDefs& rows, std::int64_t shift) {
  if (rows.Count() < std::max<std::int64_t>(shift, 1)) return {};
  // Rows up to the shift belong to interval 0: with shift 2, it ends where row 2 does.
  const double end = shift == 0 ? rows.Begin(1) - 1 : rows.End(static_cast<std::int32_t>(shift));
  return CustomInterval{0, kBeforeIntervals, end, kMissing};
}

// The beginning of the range after the last row; in a table without ends this is the last row.
double AfterLastRow(const QJCustomIntervalDefs& rows) {
  if (rows.Count() == 0) return kMissing;
  const double end = rows.End(rows.Count());
  if (IsPlace(end, kAfterIntervals)) return rows.Begin(rows.Count());
  return IsMissing(end) ? kMissing : end + 1;
}

RawPlace BeforeBound(const TableBound& low) {
  // An end found first means that its row has no beginning, so the row itself reaches back without
  // limit and is the result instead of ".B".
  if (low.column == 'E') return {1.0 * low.row, 1.0 * low.row, kBeforeIntervals, low.value};
  return {kBeforeRows, low.row - 1.0, kBeforeIntervals, low.value - 1};
}

RawPlace AfterBound(const TableBound& high) {
  if (high.column == 'B') return {1.0 * high.row, 1.0 * high.row, high.value, kAfterIntervals};
  return {kAfterRows, high.row + 1.0, high.value + 1, kAfterIntervals};
}

std::optional<RawPlace> PlaceAmongRows(const QJCustomIntervalDefs& rows, double value, const TableBound& low,
                                       const TableBound& high) {
  const auto inRow = [&](std::int32_t row) {
    return RawPlace{1.0 * row, 1.0 * row, rows.Begin(row), rows.End(row)};
  };
  // A match with an outer bound decides without the row's other bound, which may be missing.
  if (rows.HasEnds() && value == low.value) return inRow(low.row);
  if (rows.HasEnds() && value == high.value) return inRow(high.row);
  const std::int32_t start = rows.Ascends() ? LastBegunRow(rows, value) : low.row;
  for (std::int32_t row = start; row <= high.row; ++row) {
    const double begin = rows.Begin(row);
    // With rows from 1 to 10 and 20 to 30, the value 15 is in the gap from 11 to 19, which is
    // reported with row 1, the one before it.
    if (rows.HasEnds() && row > low.row && rows.End(row - 1) < value && value < begin) {
      return RawPlace{kInHole, row - 1.0, rows.End(row - 1) + 1, begin - 1};
    }
    if (begin <= value && value <= rows.End(row)) return inRow(row);
  }
  return {};
}

std::int16_t FormatWidth(std::int32_t width) {
  return width > 0 ? static_cast<std::int16_t>(std::min(width, INT16_MAX)) : std::int16_t{-1};
}

}  // namespace

TextView CustomNameOf(const QJIntervalDesc& interval) {
  TextView name = interval.Name();
  // Without a multiplier or shift, digits at the end are part of the name: "Team7" stays, while
  // "Team3.2" with multiplier 3 becomes "Team".
  if (interval.multiplier <= 1 && interval.shiftIndex == 0) return name;
  while (!name.empty() && (name.back() == U'.' || IsInClass(name.back(), character::digit))) {
    name.remove_suffix(1);
  }
  return name;
}

Status LoadDefinitions(const QJIntervalDesc& interval, const QJCustomIntervalDefs*& definitions) {
  definitions = interval.customDefs;
  if (definitions) return {};
  const QJCustomIntervalSet* const set = interval.customSet ? interval.customSet : HostSet();
  Status status = set ? set->LoadDefinitions(CustomNameOf(interval), definitions) : QJ_E_SERVICE_REFUSED;
  if (status.Failed()) definitions = nullptr;
  // Success without definitions must become a failure too, for callers that look at the status.
  if (!definitions) KeepFirst(status, QJ_E_SERVICE_REFUSED);
  return status;
}

const QJCustomIntervalDefs* DefinitionsOf(const QJIntervalDesc& interval) {
  const QJCustomIntervalDefs* definitions = nullptr;
  return LoadDefinitions(interval, definitions).Ok() ? definitions : nullptr;
}

std::optional<CustomInterval> getIndexC(const QJIntervalDesc& interval, double identifier) {
  const QJCustomIntervalDefs* const rows = DefinitionsOf(interval);
  if (!rows) return {};
  const Groups groups(interval, *rows);
  if (!groups.AreValid()) return {};
  const std::int64_t last = groups.Of(groups.last);
  if (IsPlace(identifier, kLastInterval)) identifier = static_cast<double>(groups.Of(rows->Count()));
  // The negation also rejects NaN. Comparing with last + 1 admits fractions, which are cut off
  // next: if last is 4, then 4.7 means interval 4.
  if (!(identifier >= 0 && identifier < static_cast<double>(last + 1))) return {};
  const auto group = static_cast<std::int64_t>(identifier);
  if (group == 0) return IntervalBefore(*rows, groups.shift);

  const auto number = static_cast<double>(group);
  const auto row = static_cast<std::int32_t>(groups.FirstRow(group));
  const double season = groups.size == 1 && row <= rows->Count() ? rows->Season(row) : kMissing;
  // The last group can begin behind the rows: 6 rows with ends and size 3 make group 3 start at
  // row 7, so its beginning comes from AfterLastRow.
  const double begin = row <= rows->Count() ? rows->Begin(row) : AfterLastRow(*rows);
  if (group == last) return CustomInterval{number, begin, kAfterIntervals, season};
  return CustomInterval{number, begin, rows->End(row + static_cast<std::int32_t>(groups.size) - 1), season};
}

std::optional<CustomInterval> findIndexC(const QJIntervalDesc& interval, double value) {
  if (IsPlace(value, kFirstInterval)) return getIndexC(interval, 1);
  if (IsPlace(value, kBeforeIntervals)) return getIndexC(interval, 0);
  const QJCustomIntervalDefs* const rows = DefinitionsOf(interval);
  if (!rows) return {};
  if (IsPlace(value, kLastInterval) && rows->Count() > 0) value = rows->Begin(rows->Count());
  const Groups groups(interval, *rows);
  // This also turns away kAfterIntervals, which StepCustom therefore replaces by a value before it
  // calls.
  if (IsMissing(value) || !groups.AreValid()) return {};
  const auto row = FindRow(*rows, value);
  if (!row || groups.size == 1) return row;
  return getIndexC(interval, static_cast<double>(groups.Of(static_cast<std::int64_t>(row->identifier))));
}

std::optional<CustomInterval> StepCustom(const QJIntervalDesc& interval, double value, double n) {
  if (IsPlace(value, kAfterIntervals)) {
    const QJCustomIntervalDefs* const rows = DefinitionsOf(interval);
    if (!rows || n > 0) return {};
    // The beginning of the range after the rows represents the range, so that n = -1 leads to the
    // interval before it.
    value = AfterLastRow(*rows);
  } else if (IsMissing(n) && (IsPlace(value, kFirstInterval) || IsPlace(value, kBeforeIntervals))) {
    return {};
  }
  const auto found = findIndexC(interval, value);
  if (!found || IsMissing(n) || n == 0) return found;
  // getIndexC rejects numbers outside the table: from interval 4, n = -2 gives interval 2, but n =
  // -5 gives nothing.
  return getIndexC(interval, found->identifier + n);
}

double CountCustom(const QJIntervalDesc& interval, double from, double to) {
  const auto first = findIndexC(interval, from), second = findIndexC(interval, to);
  // From interval 2 to interval 5 this is 3, and -3 the other way. A value in a gap makes the
  // count missing.
  return first && second ? second->identifier - first->identifier : kMissing;
}

TableBound LowBound(const QJCustomIntervalDefs& rows) {
  // Takes the first bound present in row order, and within a row the beginning before the end.
  for (std::int32_t row = 1; row <= rows.Count(); ++row) {
    if (!IsMissing(rows.Begin(row))) return {rows.Begin(row), row, 'B'};
    if (!IsMissing(rows.End(row))) return {rows.End(row), row, 'E'};
  }
  return {};
}

TableBound HighBound(const QJCustomIntervalDefs& rows) {
  for (std::int32_t row = rows.Count(); row > 0; --row) {
    if (!IsMissing(rows.End(row))) return {rows.End(row), row, 'E'};
    if (!IsMissing(rows.Begin(row))) return {rows.Begin(row), row, 'B'};
  }
  return {};
}

std::optional<RawPlace> FindRawPlace(const QJCustomIntervalDefs& rows, double value) {
  const TableBound low = LowBound(rows), high = HighBound(rows);
  if (low.row < 0) return {};
  // These places are missing values themselves, so they must be tested before IsMissing.
  if (IsPlace(value, kBeforeIntervals)) return BeforeBound(low);
  if (IsPlace(value, kAfterIntervals)) return AfterBound(high);
  if (IsMissing(value)) return {};
  if (value < low.value || (value == low.value && low.column == 'E')) return BeforeBound(low);
  if (value > high.value || (value == high.value && high.column == 'B')) return AfterBound(high);
  return PlaceAmongRows(rows, value, low, high);
}

std::optional<IntervalFormat> FormatOfCustom(const QJIntervalDesc& interval) {
  const QJCustomIntervalDefs* const rows = DefinitionsOf(interval);
  if (!rows) return {};
  if (!rows->FormatName().empty()) {
    const std::int16_t width = FormatWidth(rows->FormatWidth());
    return IntervalFormat{rows->FormatName(), width, width};
  }
  // A table without a format contains datetimes if one of its bounds is a day or more away from 0.
  const double low = LowBound(*rows).value, high = HighBound(*rows).value;
  // A missing low bound means that no row has any bound, so the high one needs no test.
  if (IsMissing(low)) return {};
  if (std::abs(low) >= kDayLength || std::abs(high) >= kDayLength) return IntervalFormat{U"DATETIME", 16, 16};
  return IntervalFormat{U"DATE", 9, 7};
}

}  // namespace zolt
