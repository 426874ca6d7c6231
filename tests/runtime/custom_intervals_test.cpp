/*
 * Checks intervals whose bounds come from tables of rows instead of the calendar. IntervalSet
 * holds tables by name, and the fixture's Interval parses a name with an optional multiplier and
 * shift into a descriptor that refers to the set, which must therefore outlive it. The tests pass
 * such descriptors to functions that find, count, step and map whole columns. Rows are numbered
 * from 1; interval 0 lies before them and one more interval after them, which explains many
 * expected values.
 */
#include "exports/custom_intervals.h"

#include <gtest/gtest.h>

#include <map>
#include <memory>
#include <random>

#include "exports/custom_identifiers.h"
#include "exports/intervals.h"
#include "host/api/kernel.h"
#include "runtime/time/custom_intervals.h"
#include "runtime/time/interval_formats.h"
#include "tests/runtime/value_matchers.h"

namespace zolt {
namespace {

constexpr double kInHole = MissingOfRank(9), kAfterRows = MissingOfRank(2), kBeforeRows = MissingOfRank(3);

// Custom intervals that the tests define by name.
class IntervalSet : public QJCustomIntervalSet {
 public:
  // Defining a name again destroys its earlier table, so pointers that LoadDefinitions gave out
  // for it become invalid. The set keeps ownership of them.
  void Define(TextView name, CustomIntervalTable table) {
    definitions[Text(name)] = std::make_unique<QJCustomIntervalDefs>(*this, std::move(table));
  }
  bool HasInterval(TextView name) const override { return definitions.contains(Text(name)); }
  Status LoadDefinitions(TextView name, const QJCustomIntervalDefs*& loaded) const override {
    const auto found = definitions.find(Text(name));
    if (found == definitions.end()) return QJ_E_SERVICE_REFUSED;
    loaded = found->second.get();
    return {};
  }

 private:
  std::map<Text, std::unique_ptr<QJCustomIntervalDefs>> definitions;
};

// The columns are the begins, the inclusive ends, the seasons, and the name and width of a format.
// The rows join without gaps: 19 is followed by 20.
const CustomIntervalTable kThreeRows{{10, 20, 30}, {19, 29, 39}, {1, 2, 1}, {}, 0};

class CustomIntervals : public testing::Test {
 protected:
  CustomIntervals() {
    // OPEN has no ends, so a row reaches to the next begin less 1, and the last row has no end.
    // HOLE leaves 20 to 24 in no row.
    set.Define(U"ROWS", kThreeRows);
    set.Define(U"OPEN", {kThreeRows.begin, {}, kThreeRows.season, {}, 0});
    set.Define(U"HOLE", {{10, 25}, {19, 29}, {}, {}, 0});
  }

  // The code and the set must be in the descriptor before parsing, because names are looked up in
  // that set; without them, ROWS is an unknown interval.
  std::int32_t Parse(TextView name, QJIntervalDesc& interval) const {
    interval = {};
    interval.code = kCustomInterval;
    interval.customSet = &set;
    return qjzintstr(name.data(), static_cast<std::int32_t>(name.size()), &interval);
  }
  QJIntervalDesc Interval(TextView name) const {
    QJIntervalDesc interval;
    EXPECT_EQ(Parse(name, interval), kIntervalParsed);
    return interval;
  }

  IntervalSet set;
};

void ExpectInterval(const std::optional<CustomInterval>& actual, const CustomInterval& expected) {
  ASSERT_TRUE(actual);
  EXPECT_VALUE(actual->identifier, expected.identifier);
  EXPECT_VALUE(actual->begin, expected.begin);
  EXPECT_VALUE(actual->end, expected.end);
  EXPECT_VALUE(actual->season, expected.season);
}

TEST_F(CustomIntervals, NamesCanContainAnythingAndEndWithACount) {
  set.Define(U"FY2X", kThreeRows);
  set.Define(U"Fy_4", {{100000, 200000}, {}, {}, U"NLDATEWITHALONGNAMETHATNOBODYCANUSE", 300});
  // A defined name is recognized before digits count as a multiplier: FY2X3.2 is FY2X with
  // multiplier 3 and shift 2, and Fy_4 has multiplier 1. The shift is stored from 0, and one above
  // the multiplier, as in ROWS2.3, is refused. Names differ by case.
  const struct {
    TextView name;
    std::int32_t status, multiplier, shiftIndex;
  } cases[] = {
      {U"ROWS", 0, 1, 0},     {U"ROWS2.2", 0, 2, 1}, {U"FY2X3.2", 0, 3, 1}, {U"FY2X", 0, 1, 0},
      {U"Fy_4", 0, 1, 0},     {U"FY_4", 103, 0, 0},  {U"ROWS2.3", 2, 0, 0}, {U"ROWS2W", 102, 0, 0},
      {U"NOROWS", 103, 0, 0}, {U"ROWS0", 1, 0, 0},
  };
  for (const auto& expected : cases) {
    SCOPED_TRACE(std::string(expected.name.begin(), expected.name.end()));
    QJIntervalDesc interval;
    ASSERT_EQ(Parse(expected.name, interval), expected.status);
    if (expected.status != 0) continue;
    EXPECT_EQ(interval.code, kCustomInterval);
    EXPECT_EQ(interval.multiplier, expected.multiplier);
    EXPECT_EQ(interval.shiftIndex, expected.shiftIndex);

    QJIntervalDesc shift;
    EXPECT_EQ(qjzintshft(&interval, &shift), 0);
    EXPECT_EQ(shift.multiplier, 1);
    EXPECT_EQ(shift.shiftIndex, 0);
    EXPECT_EQ(shift.customDefs, interval.customDefs);
  }
  QJIntervalDesc unaware{};
  EXPECT_EQ(qjzintstr(U"ROWS", 4, &unaware), kUnknownInterval);

  // A format's name is truncated to the caller's buffer.
  const QJIntervalDesc named = Interval(U"Fy_4");
  EXPECT_EQ(TextView(named.customFormatName.data(), 9), U"NLDATEWIT");
  // The marks show how far the function writes: 32 characters and no terminator, so the caller
  // needs length.
  Text name(40, U'#');
  std::int16_t length, width, shortWidth;
  EXPECT_EQ(qjcustomINTFMT(&named, name.data(), &length, &width, &shortWidth), 0);
  EXPECT_EQ(name, U"NLDATEWITHALONGNAMETHATNOBODYCAN########");
  EXPECT_EQ(length, 32);
  EXPECT_EQ(width, 300);
}

TEST_F(CustomIntervals, FindTheIntervalOfAValue) {
  const QJIntervalDesc rows = Interval(U"ROWS");
  ExpectInterval(findIndexC(rows, 15), {1, 10, 19, 1});
  ExpectInterval(findIndexC(rows, 5), {0, kBeforeIntervals, 9, kMissing});
  ExpectInterval(findIndexC(rows, 45), {4, 40, kAfterIntervals, kMissing});
  ExpectInterval(findIndexC(rows, kFirstInterval), {1, 10, 19, 1});
  ExpectInterval(findIndexC(rows, kBeforeIntervals), {0, kBeforeIntervals, 9, kMissing});
  ExpectInterval(findIndexC(rows, kLastInterval), {3, 30, 39, 1});
  EXPECT_FALSE(findIndexC(rows, kMissing));
  EXPECT_FALSE(findIndexC(Interval(U"HOLE"), 22));

  const QJIntervalDesc open = Interval(U"OPEN");
  ExpectInterval(findIndexC(open, 45), {3, 30, kAfterIntervals, 1});
  ExpectInterval(findIndexC(open, 5), {0, kBeforeIntervals, 9, kMissing});

  // Two rows form one interval, so the first spans 10 to 29. Row 3 has no partner, which leaves
  // the second interval without an end, and there is no third.
  const QJIntervalDesc pairs = Interval(U"ROWS2");
  ExpectInterval(findIndexC(pairs, 15), {1, 10, 29, kMissing});
  ExpectInterval(findIndexC(pairs, 35), {2, 30, kAfterIntervals, kMissing});
  EXPECT_FALSE(getIndexC(pairs, 3));
  // The shift moves the pairs by one row: row 1 falls to interval 0, which then ends at 19, and
  // rows 2 and 3 form interval 1.
  const QJIntervalDesc shifted = Interval(U"ROWS2.2");
  ExpectInterval(getIndexC(shifted, 0), {0, kBeforeIntervals, 19, kMissing});
  ExpectInterval(findIndexC(shifted, 35), {1, 20, 39, kMissing});
  ExpectInterval(findIndexC(shifted, 45), {2, 40, kAfterIntervals, kMissing});
}

TEST_F(CustomIntervals, CountAndStep) {
  const QJIntervalDesc rows = Interval(U"ROWS");
  EXPECT_VALUE(qjzintck2(15, 35, &rows), 2);
  EXPECT_VALUE(qjzintck2(35, 5, &rows), -3);
  EXPECT_VALUE(qjzintck2(kBeforeIntervals, 35, &rows), 3);
  EXPECT_VALUE(qjzintck2(kMissing, 35, &rows), kMissing);
  EXPECT_VALUE(qjcustomINTNXE(&rows, 15, 1), 29);
  EXPECT_VALUE(qjcustomINTINDEX(&rows, 15, 1), 2);
  // The outer intervals can be reached but not passed: from row 1, three steps lead to interval 4,
  // which begins at 40, and four steps give a missing value. Huge counts must do the same.
  const struct {
    double value, n, begin;
  } steps[] = {
      {15, 1, 20},
      {15, -1, kBeforeIntervals},
      {15, 3, 40},
      {15, 4, kMissing},
      {kAfterIntervals, -1, 30},
      {kAfterIntervals, 0, 40},
      {kAfterIntervals, 1, kMissing},
      {15, 0x1p53, kMissing},
      {15, -0x1p53, kMissing},
  };
  for (const auto& [value, n, begin] : steps) {
    EXPECT_VALUE(qjcustomINTNX(&rows, value, n), begin);
    EXPECT_VALUE(qjzintnx2(value, n, &rows), begin);
  }
  ExpectInterval(StepCustom(rows, kAfterIntervals, -1), {3, 30, 39, 1});

  EXPECT_VALUE(qjzintnx3(15, 1, &rows, U"E", nullptr), 29);
  EXPECT_VALUE(qjzintnx3(15, 1, &rows, U"M", nullptr), 24);
  EXPECT_VALUE(qjzintnx3(15, 1, &rows, U"S", nullptr), 20);
  // Interval 0 has an end, 9, but no begin, and so no middle.
  EXPECT_VALUE(qjzintnx3(15, -1, &rows, U"M", nullptr), kMissing);
  EXPECT_VALUE(qjzintnx3(15, -1, &rows, U"E", nullptr), 9);

  EXPECT_VALUE(qjcustomINTSEAS(&rows), 2);
  const QJIntervalDesc pairs = Interval(U"ROWS2");
  EXPECT_VALUE(qjcustomINTSEAS(&pairs), kMissing);

  const IntervalBounds bounds = BoundsOf(25, rows), after = BoundsOf(45, rows);
  EXPECT_EQ(std::pair(bounds.first, bounds.last), std::pair(20.0, 29.0));
  EXPECT_EQ(std::pair(after.first, after.last), std::pair(40.0, HUGE_VAL));
  EXPECT_FALSE(BoundsOf(22, Interval(U"HOLE")).Hold(22));
}

TEST_F(CustomIntervals, ReturnRangesAndRowPositions) {
  const QJIntervalDesc rows = Interval(U"ROWS"), open = Interval(U"OPEN"), hole = Interval(U"HOLE");
  double low, high;
  // Without ends, the high bound is the last begin, 30. ROWS has ends, so below it is 39, and the
  // column 'E' tells where it was found.
  EXPECT_EQ(qjcustomRange(&open, 0, &low, &high), 0);
  EXPECT_EQ(std::pair(low, high), std::pair(10.0, 30.0));
  std::int64_t highRow;
  std::int32_t highColumn;
  EXPECT_EQ(qjcustomRangeD(&rows, 1, &low, nullptr, nullptr, &high, &highRow, &highColumn), 0);
  EXPECT_VALUE(low, kMissing);
  EXPECT_EQ(std::tuple(high, highRow, highColumn), std::tuple(39.0, 3, 'E'));
  EXPECT_EQ(qjcustomRange(nullptr, 0, &low, &high), -1);

  // For a value in a hole, row is the row before it, and begin and end are the bounds of the hole:
  // 22 in HOLE gives 1, 20 and 24.
  const struct {
    const QJIntervalDesc& interval;
    double value, result, row, begin, end;
  } cases[] = {
      {rows, 5, kBeforeRows, 0, kBeforeIntervals, 9},
      {rows, kBeforeIntervals, kBeforeRows, 0, kBeforeIntervals, 9},
      {rows, 45, kAfterRows, 4, 40, kAfterIntervals},
      {rows, 39, 3, 3, 30, 39},
      {rows, 25, 2, 2, 20, 29},
      {hole, 22, kInHole, 1, 20, 24},
      {hole, 27, 2, 2, 25, 29},
      {open, 25, 2, 2, 20, 29},
      {open, 30, 3, 3, 30, kAfterIntervals},
  };
  for (const auto& expected : cases) {
    double row, begin, end;
    EXPECT_VALUE(qjcustomFindRawIndexC(&expected.interval, expected.value, &row, &begin, &end),
                 expected.result);
    EXPECT_VALUE(row, expected.row);
    EXPECT_VALUE(begin, expected.begin);
    EXPECT_VALUE(end, expected.end);
  }
  EXPECT_VALUE(qjcustomFindRawIndexC(&rows, kMissing, nullptr, nullptr, nullptr), kMissing);
}

TEST_F(CustomIntervals, DeriveTheirKindFromTheirValues) {
  // These values are one and two days in seconds, so the kind is 's' for times, while the small
  // values of ROWS are taken as days.
  set.Define(U"TIMES", {{86400, 172800}, {}, {}, {}, 0});
  EXPECT_EQ(Interval(U"ROWS").kind, 'd');
  EXPECT_EQ(Interval(U"TIMES").kind, 's');
  const QJIntervalDesc times = Interval(U"TIMES");
  EXPECT_EQ(FormatOf(&times).name, U"DATETIME");
  set.Define(U"PLAIN", {{1, 2}, {}, {}, U"BEST", 0});
  EXPECT_EQ(Interval(U"PLAIN").kind, 'o');
}

// Sorted rows are found by binary search, others by linear search.
TEST_F(CustomIntervals, AllRowsAreFoundInAnyOrder) {
  std::mt19937 random(7);
  CustomIntervalTable table;
  // Begins are 0 to 3 above a multiple of 10 and ends 5 to 8 above it, so rows never overlap and
  // leave gaps.
  for (int row = 0; row < 200; ++row) {
    table.begin.push_back(row * 10 + static_cast<int>(random() % 4));
    table.end.push_back(row * 10 + 5 + static_cast<int>(random() % 4));
  }
  CustomIntervalTable unordered = table;
  // Counted from 0, row r moves to 199 - r for 1 to 198, so its identifier becomes 200 - r: row 5
  // gets 195. The loop below looks up values of these rows only.
  std::reverse(unordered.begin.begin() + 1, unordered.begin.end() - 1);
  std::reverse(unordered.end.begin() + 1, unordered.end.end() - 1);
  set.Define(U"SORTED", table);
  set.Define(U"MIXED", unordered);
  const QJIntervalDesc sorted = Interval(U"SORTED"), mixed = Interval(U"MIXED");
  EXPECT_TRUE(sorted.customDefs->Ascends());
  EXPECT_FALSE(mixed.customDefs->Ascends());
  for (int value = 10; value < 1990; ++value) {
    const auto row = static_cast<std::size_t>(value / 10);
    const bool isHeld = table.begin[row] <= value && value <= table.end[row];
    const auto up = findIndexC(sorted, value), down = findIndexC(mixed, value);
    ASSERT_EQ(up.has_value(), isHeld) << value;
    ASSERT_EQ(down.has_value(), isHeld) << value;
    if (!isHeld) continue;
    ASSERT_EQ(up->identifier, row + 1.0);
    ASSERT_EQ(down->identifier, 200.0 - static_cast<double>(row));
  }
}

TEST_F(CustomIntervals, MapWholeColumns) {
  std::vector<double> values{15, 5, 25, kMissing, 45, 35, 35};
  QJIntervalIdRequest request{22, Interval(U"ROWS"), values.data(), 7, nullptr};
  std::vector<std::int64_t> identifiers(7), relative(7);
  std::vector<std::int32_t> flags(7);
  std::int32_t order, allFlags;
  std::int64_t lastOffset, firstOffset;
  double lowest, highest;
  const auto map = [&](const QJChar* alignment, std::int64_t errorLimit) {
    return qjzintctid(&request, alignment, errorLimit, identifiers.data(), relative.data(), &order, &allFlags,
                      flags.data(), &lastOffset, &firstOffset, &lowest, &highest);
  };
  EXPECT_EQ(map(nullptr, 0), kSomeMissing);
  EXPECT_EQ(identifiers, std::vector<std::int64_t>({1, 0, 2, -1, 4, 3, 3}));
  // The reference 22 is in interval 2, so 15 gives 1 - 2 = -1. The missing fourth value also gets
  // -1 here; its identifier and flags tell it apart.
  EXPECT_EQ(relative, std::vector<std::int64_t>({-1, -2, 0, -1, 2, 1, 1}));
  EXPECT_EQ(flags, std::vector<std::int32_t>({0, 1, 0, 10, 4, 0, 0}));
  EXPECT_EQ(std::tuple(allFlags, order), std::tuple(15, 3));
  EXPECT_EQ(std::tuple(firstOffset, lastOffset), std::tuple(1, -1));
  EXPECT_VALUE(lowest, kBeforeIntervals);
  EXPECT_VALUE(highest, 40);

  // Without a reference, the unaligned first value is used.
  request.reference = kMissing;
  EXPECT_EQ(map(U"M", 0), kSomeMissing);
  EXPECT_EQ(relative, std::vector<std::int64_t>({0, -1, 1, -1, 3, 2, 2}));
  // Alignment overwrites the caller's values with the middles of their intervals. The values 5 and
  // 45 are in outer intervals, which lack a bound, and become missing.
  const double aligned[] = {14.5, kMissing, 24.5, kMissing, kMissing, 34.5, 34.5};
  for (std::size_t i = 0; i < 7; ++i) EXPECT_VALUE(values[i], aligned[i]);

  // The limit of 1 ends the mapping at the first missing value, now the second one because the
  // previous call aligned 5 to it. What follows gets -1. With the limit 0, the earlier calls went
  // on.
  EXPECT_EQ(map(nullptr, 1), kSomeMissing);
  EXPECT_EQ(identifiers, std::vector<std::int64_t>({1, -1, -1, -1, -1, -1, -1}));
  EXPECT_EQ(relative, std::vector<std::int64_t>(7, -1));
  EXPECT_EQ(firstOffset, -1);

  request.reference = 22;
  request.interval = Interval(U"HOLE");
  EXPECT_EQ(map(nullptr, 0), kNotMapped);
  request.interval.code = 45;
  EXPECT_EQ(map(nullptr, 0), kNotMapped);
  // An empty column is reported as such although the code that cannot be mapped is still set.
  request.count = 0;
  EXPECT_EQ(map(nullptr, 0), kNoValues);
  EXPECT_EQ(std::tuple(allFlags, order), std::tuple(-1, -1));
}

TEST_F(CustomIntervals, UseTheHostsSetByDefault) {
  QJIntervalDesc interval = Interval(U"ROWS2.2");
  interval.customDefs = nullptr;
  interval.customSet = nullptr;
  const QJCustomIntervalDefs* definitions;
  EXPECT_EQ(qjzcustLoad(&interval, &definitions), QJ_E_SERVICE_REFUSED.Code());
  EXPECT_VALUE(qjzintck2(15, 25, &interval), kMissing);

  const auto host = CreateHostHandle();
  Exported_QJHandle = host.get();
  // The pointer is converted to the base class first, because an untyped pointer can only be
  // turned back into the type it was made from.
  EXPECT_TRUE(
      host->SetNamedValue(U"_QJECINTC_", static_cast<void*>(static_cast<QJCustomIntervalSet*>(&set))).Ok());
  EXPECT_VALUE(qjzintck2(15, 25, &interval), 1);
  // The global pointer must be cleared before host is destroyed at the end of the test.
  Exported_QJHandle = nullptr;
}

}  // namespace
}  // namespace zolt
