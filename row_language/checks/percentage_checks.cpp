// Finds numbers such as 5 that are compared with percentages, where 5% is 0.05.
#include <cmath>

#include "host/api/formats.h"
#include "row_language/checks/checks.h"

namespace zolt::programs {

// share < 4.5, share in (5 10). Growth may well be over 100%, so numbers are only refused if they are far
// from all values. Up to 1.1, they may be a limit of shares with a tolerance.
void CheckPercentages(const AnalyzedText& text) {
  constexpr double kLimit = 1.1;
  constexpr int kWidth = 15;  // hides rounding errors
  const std::vector<ComparedConstant> all = FindComparedConstants(text);
  const auto numberOf = [](const ComparedConstant& its) {
    return TextToNumber(WithoutQuotes(its.written)).value_or(0);
  };
  const auto isFar = [&](const ComparedConstant& its) {
    const KnownColumn* const column = text.ColumnOf(*its.value);
    const double size = std::abs(numberOf(its));
    return column && column->isPercentage && size >= kLimit &&
           !text.HasRows(U"abs(#) > " + FromAscii(NumberToText(size / 2, kWidth)), NameLiteral(*column));
  };
  const auto found = std::ranges::find_if(all, isFar);
  if (found == all.end()) return;
  const KnownColumn* const column = text.ColumnOf(*found->value);
  std::vector<Correction> corrections;
  for (const ComparedConstant& its : all) {  // also 0.5 <= share
    if (text.ColumnOf(*its.value) != column || numberOf(its) == 0) continue;
    corrections.push_back(
        {its.place.begin, its.place.end, FromAscii(NumberToText(numberOf(its) / 100, kWidth))});
  }
  throw LikelyMistake(U'"' + column->name + U"\" contains percentages, where 5% is 0.05. Write: ",
                      text.WithAll(std::move(corrections)));
}

}  // namespace zolt::programs
