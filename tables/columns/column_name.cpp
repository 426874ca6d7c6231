/*
 * Builds column names within a length limit and finds one that isn't taken. UniqueName tries the
 * plain name first, then numbered variants; MakeName assembles and cuts each candidate before it
 * is checked, so the name tested is the name returned. IsShortenedFrom goes the opposite way and
 * recognizes such a name by comparing it with the whole one.
 */
#include "tables/columns/column_name.h"

#include <algorithm>
#include <string>
#include <utility>

namespace zolt {
namespace {

// Truncates the middle, and the other parts only if that isn't enough.
Text MakeName(const ColumnName& name, const Text& number) {
  // The minimum keeps the subtraction below from wrapping around. With a limit of 32 and the
  // number `_2`, 30 characters remain for the middle.
  const std::size_t others = std::min(name.begin.size() + number.size() + name.end.size(), name.longest);
  Text made = name.begin + name.middle.substr(0, name.longest - others) + number + name.end;
  made.resize(std::min(made.size(), name.longest));
  made.resize(TrimRight(made).size());  // a blank at the end would be invisible
  return made;
}

}  // namespace

ColumnName WithSuffix(TextView name, Text ending) {
  constexpr std::size_t kLongest = ColumnName::kLongest;
  // A name of 31 characters with a 2-character ending gets the limit 31, so the result is as long
  // as the name was.
  const bool isFull = name.size() < kLongest && name.size() + ending.size() > kLongest;
  return {{}, name, std::move(ending), isFull ? name.size() : kLongest};
}

Text UniqueName(const ColumnName& name, const std::function<bool(TextView)>& isTaken) {
  const bool isSystemName = name.end.empty() && name.middle.size() > 1 && name.middle.ends_with(U'_');
  const auto with = [&](std::size_t number) {
    // The plain name counts as the first, so number 1 gives `_2`.
    if (!isSystemName) return MakeName(name, FromAscii("_" + std::to_string(number + 1)));
    const TextView middle = TextView(name.middle).substr(0, name.middle.size() - 1);
    return MakeName({name.begin, middle, U"_", name.longest}, FromAscii(std::to_string(number)));
  };
  if (Text plain = MakeName(name, {}); !isTaken(plain)) return plain;
  // Numbers are usually used without gaps, so a binary search avoids thousands of checks.
  std::size_t taken = 0, free = 1;
  while (isTaken(with(free))) taken = std::exchange(free, 2 * free);
  // `taken` is a used number, or 0 for the plain name, and `free` is an unused one. If 1 to 5 are
  // used, doubling stops at 4 and 8, and halving ends at 6. With gaps the result is unused, but
  // not necessarily the lowest.
  while (free - taken > 1) {
    const std::size_t middle = taken + (free - taken) / 2;
    (isTaken(with(middle)) ? taken : free) = middle;
  }
  return with(free);
}

void SetUniqueName(const ColumnName& name, const qjVarList& others, qjVar& column) {
  column.name = UniqueName(name, [&](TextView wanted) { return others.FindName(wanted) != nullptr; });
  if (Text whole = name.Whole(); column.label.empty() && column.name != whole)
    column.label = std::move(whole);
}

bool IsShortenedFrom(TextView name, TextView whole) {
  if (whole.empty()) return false;
  const auto begin = std::ranges::mismatch(name, whole);
  const TextView rest(begin.in1, name.end()), restOfWhole(begin.in2, whole.end());
  // Compares the ends only behind the common beginning, so no character counts twice:
  // `_sales_2_Mean_` and `_sales_Mean_` leave `2_`.
  const auto end = std::mismatch(rest.rbegin(), rest.rend(), restOfWhole.rbegin(), restOfWhole.rend()).first;
  const TextView number(rest.begin(), end.base());
  const bool isNumber = number.find_first_not_of(U"_0123456789") == number.npos;
  // Without a number only the limit can have shortened the name, so it must be nearly full; one
  // character less is accepted because MakeName trims blanks.
  return isNumber && name != whole && (!number.empty() || name.size() + 1 >= ColumnName::kLongest);
}

}  // namespace zolt
