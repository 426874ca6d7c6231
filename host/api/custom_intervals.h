// Custom intervals, such as fiscal months: instead of a calendar rule, users provide a table with a row for
// each period. Values are dates, datetimes or plain numbers, as in the table.
#pragma once

#include <bit>
#include <cstdint>
#include <vector>

#include "host/api/missing.h"
#include "host/api/status.h"
#include "host/api/text.h"

namespace zolt {

class QJCustomIntervalSet;

// Special missing values that denote positions in a table of intervals.
inline constexpr double kFirstInterval = MissingOfRank(7);     // ".F"
inline constexpr double kAfterIntervals = MissingOfRank(10);   // ".I"
inline constexpr double kLastInterval = MissingOfRank(13);     // ".L"
inline constexpr double kBeforeIntervals = MissingOfRank(14);  // ".M"

// Whether a value is this special missing value.
inline bool IsPlace(double value, double place) {
  return std::bit_cast<std::uint64_t>(value) == std::bit_cast<std::uint64_t>(place);
}

// The columns of such a table, and the format of its values.
struct CustomIntervalTable {
  std::vector<double> begin;
  std::vector<double> end;     // empty if the table has no such column
  std::vector<double> season;  // position in a cycle; empty if the table has no such column
  Text formatName;
  std::int32_t formatWidth = 0;
};

// The periods of a custom interval. Rows are numbered from 1 to Count().
class QJCustomIntervalDefs {
 public:
  QJCustomIntervalDefs(const QJCustomIntervalSet& owner, CustomIntervalTable rows);

  const QJCustomIntervalSet& Set() const { return set; }
  std::int32_t Count() const { return static_cast<std::int32_t>(table.begin.size()); }
  bool HasEnds() const { return !table.end.empty(); }
  bool HasSeasons() const { return !table.season.empty(); }
  // Whether no value is missing and each interval ends before the next one begins.
  bool Ascends() const { return ascends; }

  const std::vector<double>& Begins() const { return table.begin; }
  double Begin(std::int32_t row) const { return table.begin[static_cast<std::size_t>(row - 1)]; }
  // Without a column of ends an interval lasts until the next one begins, and the last one forever.
  double End(std::int32_t row) const;
  double Season(std::int32_t row) const;

  const Text& FormatName() const { return table.formatName; }
  std::int32_t FormatWidth() const { return table.formatWidth; }

 private:
  bool Ascend() const;

  const QJCustomIntervalSet& set;
  CustomIntervalTable table;
  bool ascends;
};

// The custom intervals that the host has defined. A pointer to the default set is the named value
// "_QJECINTC_". Thread-safe.
class QJCustomIntervalSet {
 public:
  virtual ~QJCustomIntervalSet() = default;
  virtual bool HasInterval(TextView name) const = 0;
  // The definitions exist as long as the set.
  virtual Status LoadDefinitions(TextView name, const QJCustomIntervalDefs*& definitions) const = 0;
};

}  // namespace zolt
