/*
 * Gives other modules access to custom interval tables through plain pointers and numbers.
 * Functions get the table from the interval description with DefinitionsOf or hand the description
 * to a runtime function, then turn an empty result into a missing value or a status. The three
 * stepping functions share FieldAfter, and qjcustomRange is qjcustomRangeD without the positions.
 */
#include "exports/custom_intervals.h"

#include "exports/arguments.h"
#include "runtime/time/custom_intervals.h"

using namespace zolt;

namespace {

// `field` picks the member to return, so begin, end and season all become missing when StepCustom
// finds no interval.
double FieldAfter(const QJIntervalDesc& interval, double value, double n, double CustomInterval::*field) {
  const auto found = StepCustom(interval, value, n);
  return found ? *found.*field : kMissing;
}

}  // namespace

std::uint32_t qjzcustLoad(const QJIntervalDesc* interval, const QJCustomIntervalDefs** definitions) {
  return LoadDefinitions(*interval, *definitions).Code();
}

std::int32_t qjgetcustomname(const QJCustomIntervalSet* set, const QJChar* name, std::int32_t length) {
  // The length is tested before the cast, which would turn a negative one into a huge size.
  return set && length > 0 && set->HasInterval({name, static_cast<std::size_t>(length)}) ? kCustomInterval
                                                                                         : 0;
}

std::int32_t qjcustomGetObsC(const QJIntervalDesc* interval, double* begin, double* end, double* season,
                             double row) {
  *begin = *end = *season = kMissing;
  const QJCustomIntervalDefs* const rows = DefinitionsOf(*interval);
  if (!rows) return -1;
  // In an empty table this gives row 0, which the next test refuses.
  if (IsPlace(row, kLastInterval)) row = rows->Count();
  // Negated so that NaN fails too. With 3 rows, 3.7 passes and is cut to row 3, while 0.9 and 4
  // are refused.
  if (!(row >= 1 && row < rows->Count() + 1.0)) return -1;
  const auto number = static_cast<std::int32_t>(row);
  *begin = rows->Begin(number);
  *end = rows->End(number);
  *season = rows->Season(number);
  return 0;
}

double qjcustomINTCK(const QJIntervalDesc* interval, double from, double to) {
  return CountCustom(*interval, from, to);
}

double qjcustomINTNX(const QJIntervalDesc* interval, double value, double n) {
  return FieldAfter(*interval, value, n, &CustomInterval::begin);
}

double qjcustomINTNXE(const QJIntervalDesc* interval, double value, double n) {
  return FieldAfter(*interval, value, n, &CustomInterval::end);
}

double qjcustomINTINDEX(const QJIntervalDesc* interval, double value, double n) {
  return FieldAfter(*interval, value, n, &CustomInterval::season);
}

double qjcustomINTSEAS(const QJIntervalDesc* interval) {
  const QJCustomIntervalDefs* const rows = DefinitionsOf(*interval);
  if (!rows || interval->multiplier > 1 || interval->shiftIndex > 0) return kMissing;
  double most = kMissing;
  for (std::int32_t row = 1; row <= rows->Count(); ++row) {
    // The first row replaces the missing start value, later ones only if larger: seasons 1, 2, 3,
    // 1 give 3. An empty table gives missing.
    if (IsMissing(most) || rows->Season(row) > most) most = rows->Season(row);
  }
  return most;
}

std::int32_t qjcustomRange(const QJIntervalDesc* interval, std::int32_t side, double* low, double* high) {
  return qjcustomRangeD(interval, side, low, nullptr, nullptr, high, nullptr, nullptr);
}

std::int32_t qjcustomRangeD(const QJIntervalDesc* interval, std::int32_t side, double* low,
                            std::int64_t* lowRow, std::int32_t* lowColumn, double* high,
                            std::int64_t* highRow, std::int32_t* highColumn) {
  const QJCustomIntervalDefs* const rows = interval ? DefinitionsOf(*interval) : nullptr;
  // A bound that isn't requested stays a default TableBound, which is still stored in its outputs.
  const TableBound first = rows && side <= 0 ? LowBound(*rows) : TableBound{};
  const TableBound last = rows && side >= 0 ? HighBound(*rows) : TableBound{};
  Store(low, first.value);
  Store<std::int64_t>(lowRow, first.row);
  Store(lowColumn, first.column);
  Store(high, last.value);
  Store<std::int64_t>(highRow, last.row);
  Store(highColumn, last.column);
  // With side 0 both bounds must have been found.
  const bool isFound = (side > 0 || first.row > 0) && (side < 0 || last.row > 0);
  return isFound ? 0 : -1;
}

double qjcustomFindRawIndexC(const QJIntervalDesc* interval, double value, double* row, double* begin,
                             double* end) {
  const QJCustomIntervalDefs* const rows = DefinitionsOf(*interval);
  // Without a table the result is -1, without a place missing. Both leave the outputs untouched.
  if (!rows) return -1;
  const auto place = FindRawPlace(*rows, value);
  if (!place) return kMissing;
  Store(row, place->row);
  Store(begin, place->begin);
  Store(end, place->end);
  return place->result;
}
