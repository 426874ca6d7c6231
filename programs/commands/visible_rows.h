// Extreme outliers, which pictures leave out: they would compress all other values into a single bar, or to
// an edge.
#pragma once

#include <cmath>
#include <string>
#include <vector>

#include "client/distributions.h"
#include "client/statistics.h"
#include "programs/commands/date_columns.h"

namespace zolt {

// A range of values; empty by default.
struct VisibleRange {
  double from = HUGE_VAL, to = -HUGE_VAL;

  bool Has(double value) const { return value >= from && value <= to; }
  void Include(const VisibleRange& other);
};

// The values around these three quartiles of `count` values: others may be extreme outliers.
VisibleRange UsualRange(const double (&quartiles)[3], double count);
// The same for all groups of a column, so that small groups with other values stay visible. Empty if groups
// have fewer than three rows on average, which don't show what is usual.
VisibleRange UsualRange(const std::vector<Box>& groups, TextView column);

// Whether a column with this histogram may have extreme outliers. That saves the requests of VisibleRows for
// most columns.
bool MayHaveOutliers(const QJPLIM_VARINFO_12BIN& histogram);

// The rows without the extreme outliers of a column.
class VisibleRows {
 public:
  // Values in `usual` are no outliers.
  VisibleRows(const ServerAddress& server, Selection all, const Text& itsColumn,
              const VisibleRange& usual = {});

  const Selection& Rows() const { return rows; }
  const QJPLIM_VARINFO& Summary() const { return summary; }
  double Count() const { return summary.n; }
  double Lowest() const { return summary.min; }
  double Highest() const { return summary.max; }
  bool AreAll() const { return outside == 0; }

  // For pictures that show these limits, but not the minimum and the maximum.
  void PrintOutliers(const DateColumns& dates, bool withName = false) const;
  // For pictures beside the minimum and the maximum: prints the outliers of several columns.
  static void PrintOutliers(const std::vector<VisibleRows>& columns, const DateColumns& dates);

 private:
  void Limit(const ServerAddress& server, const VisibleRange& range);

  Text column;
  Selection rows;
  QJPLIM_VARINFO summary;
  double outside = 0, lowest = 0, highest = 0;
};

}  // namespace zolt
