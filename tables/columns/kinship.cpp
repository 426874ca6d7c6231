/*
 * Starts with a plain BEST column and copies the format of the source over it if the kinship
 * allows that.
 */
#include "tables/columns/kinship.h"

#include <algorithm>

#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

// With such a format the mean of integers would be rounded.
bool ShowsWholeNumbers(const qjVar& column) {
  constexpr TextView kNumbers[] = {U"F", U"COMMA", U"PERCENT"};
  // With F8. and no decimals, the mean 2.5 would appear as a whole number.
  return column.formatD == 0 && std::ranges::count(kNumbers, column.format) > 0;
}

}  // namespace

qjVar NumberFrom(const qjVar* source, Kinship kinship) {
  qjVar column = NumericColumn({});
  if (!source || source->type != qjVar::kNumeric || kinship == Kinship::None) return column;
  if (kinship == Kinship::Between && ShowsWholeNumbers(*source)) return column;
  column.format = source->format;
  column.formatWidth = source->formatWidth;
  column.formatW = source->formatW;
  column.formatD = source->formatD;
  return column;
}

qjVar NumberFrom(std::span<const qjVar* const> sources, Kinship kinship) {
  // The pointers are dereferenced, so none may be null.
  const auto isAlike = [&](const qjVar* other) { return hasSameFormatVV(*sources.front(), *other); };
  // all_of is also true for an empty list, hence the second test before front().
  return NumberFrom(std::ranges::all_of(sources, isAlike) && !sources.empty() ? sources.front() : nullptr,
                    kinship);
}

}  // namespace zolt
