/*
 * Creates numeric columns that take over the display format of their source only if the derived
 * numbers are comparable with its values and remain readable in it.
 */
#include "tables/columns/derived_format.h"

#include <algorithm>

#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

// With such a format the mean of integers would be rounded.
bool ShowsWholeNumbers(const qjVar& column) {
  constexpr TextView kNumbers[] = {U"F", U"COMMA", U"PERCENT"};
  return column.formatD == 0 && std::ranges::count(kNumbers, column.format) > 0;
}

}  // namespace

qjVar DerivedNumberColumn(const qjVar* source, ValueRelation valueRelation) {
  qjVar column = NumericColumn({});
  if (!source || source->type != qjVar::kNumeric || valueRelation == ValueRelation::None) return column;
  // The mean of 1 and 2 would lose its fraction in such a format, so the default stays. A maximum
  // still gets the source's format.
  if (valueRelation == ValueRelation::Between && ShowsWholeNumbers(*source)) return column;
  column.format = source->format;
  column.formatWidth = source->formatWidth;
  column.formatW = source->formatW;
  column.formatD = source->formatD;
  return column;
}

qjVar DerivedNumberColumn(std::span<const qjVar* const> sources, ValueRelation valueRelation) {
  const auto isAlike = [&](const qjVar* other) { return hasSameFormatVV(*sources.front(), *other); };
  // `all_of` is also true for an empty span, so `front` needs the second check.
  return DerivedNumberColumn(
      std::ranges::all_of(sources, isAlike) && !sources.empty() ? sources.front() : nullptr, valueRelation);
}

}  // namespace zolt
