#include "programs/commands/visible_rows.h"

#include <algorithm>
#include <array>
#include <utility>

#include "programs/commands/messages.h"
#include "programs/commands/terminal.h"
#include "programs/commands/words.h"
#include "runtime/text/literals.h"
#include "runtime/text/strings.h"
#include "tables/saved/csv_lines.h"

namespace zolt {
namespace {

// Multiples of the distance between two percentiles: how far the usual values reach, and the minimum range of
// columns with extreme outliers.
constexpr double kReach = 8, kMuch = 25;

}  // namespace

void VisibleRange::Include(const VisibleRange& other) {
  from = std::fmin(from, other.from);
  to = std::fmax(to, other.to);
}

VisibleRange UsualRange(const double (&quartiles)[3], double count) {
  constexpr double kFew = 5;
  const double median = quartiles[1], below = median - quartiles[0], above = quartiles[2] - median;
  if (count >= kFew) {
    const double reach = kReach * (below + above);
    return {quartiles[0] - reach, quartiles[2] + reach};
  }
  // One of the quartiles may be determined by an outlier.
  const double reach = kReach * std::min(below, above);
  return {median - reach, median + reach};
}

VisibleRange UsualRange(const std::vector<Box>& groups, TextView column) {
  constexpr double kTooFew = 3;
  VisibleRange usual;
  double count = 0, rows = 0;
  for (const auto& [keys, record, low, high] : groups) {
    if (!IsSameName(FieldText(record.name), column) || record.n == 0) continue;
    usual.Include(UsualRange(record.quartiles, record.n));
    rows += record.n;
    ++count;
  }
  return rows < kTooFew * count ? VisibleRange() : usual;
}

// Beside outliers, the values between the quartiles take less than half a bin, so they are in two adjacent
// ones.
bool MayHaveOutliers(const QJPLIM_VARINFO_12BIN& histogram) {
  constexpr double kNearlyHalf = 0.45;
  const auto& counts = histogram.binCounts;
  double most = 0;
  for (std::size_t i = 1; i < std::size(counts); ++i) most = std::max(most, counts[i - 1] + counts[i]);
  return histogram.min < histogram.max && most >= kNearlyHalf * histogram.n;
}

VisibleRows::VisibleRows(const ServerAddress& server, Selection all, const Text& itsColumn,
                         const VisibleRange& usual)
    : column(itsColumn), rows(std::move(all)), summary(AskSummary(server, rows, std::vector{column}).at(0)) {
  constexpr std::array kPercentages{1.0, 5.0, 25.0, 75.0, 95.0, 99.0};
  const std::vector<PercentileInGroup> found =
      AskPercentiles(server, rows, std::vector{column}, kPercentages);
  if (found.size() < kPercentages.size()) return;
  // Uses the narrowest pair of percentiles that differ. Values that are as frequent as 5 % aren't outliers.
  for (std::size_t low = 2, high = 3; high < found.size(); --low, ++high) {
    const double spread = found[high].value - found[low].value;
    VisibleRange range{found[low].value - kReach * spread, found[high].value + kReach * spread};
    if (!(spread > 0) || !range.Has(found[1].value) || !range.Has(found[4].value)) continue;
    range.Include(usual);
    const bool hasOthers = !range.Has(summary.min) || !range.Has(summary.max);
    if (hasOthers && summary.max - summary.min > kMuch * spread) Limit(server, range);
    return;
  }
}

void VisibleRows::Limit(const ServerAddress& server, const VisibleRange& range) {
  const Text name = GenerateNLiteral(column);
  const auto compare = [&](const char* how, double value) {
    std::string number;
    AddNumber(value, number);
    return name + Decode(how + number);
  };
  Text& where = rows.where;
  where = (where.empty() ? U"" : U"(" + where + U") and ") + compare(" >= ", range.from) + U" and " +
          compare(" <= ", range.to);
  const QJPLIM_VARINFO all = std::exchange(summary, AskSummary(server, rows, std::vector{column}).at(0));
  outside = all.n - summary.n;
  lowest = all.min;
  highest = all.max;
}

void VisibleRows::PrintOutliers(const DateColumns& dates, bool withName) const {
  if (AreAll()) return;
  const auto show = [&](double value) { return dates.Show(column, value, kAllDigits).InSentence(); };
  PrintMessage("Omitted: " + CountText(static_cast<std::int64_t>(outside), "value") +
               (withName ? " of " + WithoutControls(Encode(column)) : "") +
               " outside these limits. The minimum is " + show(lowest) + ", the maximum " + show(highest) +
               '.');
}

void VisibleRows::PrintOutliers(const std::vector<VisibleRows>& columns, const DateColumns& dates) {
  std::string list;
  for (const VisibleRows& its : columns) {
    if (its.AreAll()) continue;
    const auto show = [&](double value) { return dates.Show(its.column, value, kAllDigits).InSentence(); };
    list += (list.empty() ? "" : ", ") + CountText(static_cast<std::int64_t>(its.outside), "value") + " of " +
            WithoutControls(Encode(its.column)) + " outside " + show(its.Lowest()) + " to " +
            show(its.Highest());
  }
  if (!list.empty()) PrintMessage("Omitted from the pictures: " + list + '.');
}

}  // namespace zolt
