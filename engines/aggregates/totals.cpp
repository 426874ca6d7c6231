/*
 * Keeps row counts, sums, minima and maxima of several columns for each group in one flat array of
 * doubles. A TotalsLayout, shared by all accumulators made from one another with Fresh(), fixes
 * the place of each number within a group. For each batch, Count() first turns groups into slots
 * and counts the rows, then each column changes its numbers at those slots. Missing values are
 * counted separately, so the number of values is derived only when a result is read. Merging adds
 * the sums and takes the minimum of everything else.
 */
#include "engines/aggregates/totals.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "engines/aggregates/value_codes.h"
#include "groups/aggregate_states.h"
#include "host/api/clones.h"

namespace zolt {
namespace {

// A mean or exact sum is computed from the upper and the lower halves of the digits, which are summed
// separately. Each sum has spare digits for millions of them, so nothing is lost for similar values: the mean
// of equal values is that value. The upper half is scaled down by a power of two, which is exact and prevents
// overflow.
constexpr std::int64_t kLowerDigits = (std::int64_t{1} << 26) - 1;
// AddHalves() and AddSmall() both have to apply this factor, since they add to the same upper
// sums, and Sum() divides by it again.
constexpr double kUpperScale = 0x1p-26;

// Layout of a group's numbers: first all sums, then minima and negated maxima.
struct TotalsLayout {
  static constexpr std::size_t kNone = ~std::size_t{0};
  struct Column {
    ValueCodes codes;
    std::size_t sum = kNone, halves = kNone, min = kNone, max = kNone;
  };

  // Sums of all columns are placed before any minimum, so that a single comparison with `sums`
  // tells how a number starts and merges. For one column without exact sums, of which sum, mean
  // and maximum are wanted, rows is 0, sum 1, halves 2 and 3, max 4, and thus sums is 4 and width
  // 5.
  explicit TotalsLayout(std::span<const TotalsOfColumn> wanted) {
    const auto placeFor = [&](const TotalsOfColumn& each, std::uint32_t aggregator, std::size_t count) {
      return each.aggregators & aggregator ? std::exchange(width, width + count) : kNone;
    };
    for (const TotalsOfColumn& each : wanted) {
      // One row count serves all columns. It exists whenever there is any sum, so `sums > 0` is
      // enough to know that `rows` has a place.
      if (rows == kNone) rows = placeFor(each, aggregator::n | aggregator::sum | aggregator::mean, 1);
      // With exact sums, the sum is read from the same halves as the mean and needs no number of
      // its own.
      const bool isExact = each.column->hasExactSums;
      columns.push_back({ValueCodes(each.column), placeFor(each, isExact ? 0 : aggregator::sum, 1),
                         placeFor(each, aggregator::mean | (isExact ? aggregator::sum : 0), 2)});
    }
    sums = width;
    for (std::size_t i = 0; i < wanted.size(); ++i) {
      columns[i].min = placeFor(wanted[i], aggregator::min, 1);
      columns[i].max = placeFor(wanted[i], aggregator::max, 1);
    }
  }

  std::vector<Column> columns;
  std::size_t rows = kNone;
  std::size_t sums = 0, width = 0;
};

// Slot 0 is for rows without a group and is never read.
ZOLT_CLONES void FindSlots(std::span<const std::uint32_t> groups, std::uint32_t width, std::size_t* slots) {
  // The addition has to stay in 32 bits: kNoGroup wraps around to 0 there, before the result is
  // widened. With a width of 5, group 2 starts at 15.
  for (std::size_t i = 0; i < groups.size(); ++i) slots[i] = std::size_t{groups[i] + 1} * width;
}

// The work for a row is so small that loop overhead matters.
template <typename Change>
void ChangeEach(double* first, std::span<const std::size_t> slots, Change change) {
  const std::size_t count = slots.size();
#pragma GCC unroll 4
  // Rows are handled one after another, since several rows of a batch may change the same number.
  for (std::size_t i = 0; i < count; ++i) change(first[slots[i]], i);
}

ZOLT_CLONES void AddHalves(double* first, std::span<const std::size_t> slots, const double* values) {
  using Pair = double __attribute__((vector_size(2 * sizeof(double))));
  using Bits = std::int64_t __attribute__((vector_size(sizeof(Pair))));
  // An upper sum and its lower sum are neighbours and are changed together. The copies allow for
  // pairs that aren't aligned to the size of a vector.
  const auto add = [=](std::size_t i, Pair halves) {
    Pair sums;
    std::memcpy(&sums, first + slots[i], sizeof sums);
    sums += halves;
    std::memcpy(first + slots[i], &sums, sizeof sums);
  };
  const auto addTwo = [=](std::size_t i, Pair both, bool isLast) {
    // Clearing the lowest 26 bits leaves a number that differs from the value by just those
    // digits, so the subtraction is exact. 1 + 2^-30 is split into 1 and 2^-30. Missing values
    // must have been replaced before, as they would spoil the sums for good.
    const auto upper = reinterpret_cast<Pair>(reinterpret_cast<Bits>(both) & ~kLowerDigits);
    const Pair lower = both - upper, scaled = upper * kUpperScale;
    add(i, Pair{scaled[0], lower[0]});
    if (!isLast) add(i + 1, Pair{scaled[1], lower[1]});
  };
  const std::size_t count = slots.size();
  std::size_t i = 0;
#pragma GCC unroll 2
  for (; i + 1 < count; i += 2) addTwo(i, Pair{values[i], values[i + 1]}, false);
  // The last of an odd number of rows is paired with 0, and `isLast` prevents access to a slot
  // beyond the end.
  if (i < count) addTwo(i, Pair{values[i]}, true);
}

// long double has enough digits for both sums.
long double Sum(const double* halves) {
  return static_cast<long double>(halves[0]) / kUpperScale + halves[1];
}

// The totals of all columns for each group.
class Totals final : public Accumulator {
 public:
  explicit Totals(std::shared_ptr<const TotalsLayout> itsLayout) : layout(std::move(itsLayout)) {}

  std::unique_ptr<Accumulator> Fresh() const override { return std::make_unique<Totals>(layout); }
  std::size_t BytesPerGroup() const override { return width * sizeof(double); }
  // Without any group this does nothing, and `numbers` stays empty until Count() needs slot 0.
  void Grow(std::size_t groups) override {
    if (groups != count) Resize(groups);
  }
  void Expect(std::size_t) override {}
  void Clear(std::uint32_t group) override {
    Begin(Of(group));
    if (!absent.empty()) std::fill_n(&absent[AbsentOf(group)], ColumnCount(), 0);
  }

  void Add(const SelectedRows& rows, const std::uint32_t* groups) override {
    std::size_t room[SelectedRows::kMost];
    const Batch batch = Count({groups, rows.Size()}, room);
    for (std::size_t i = 0; i < ColumnCount(); ++i) {
      const AggregatedColumn& column = layout->columns[i].codes.Column();
      // AddSmall() reads the codes by position in the batch and checks no bounds, so it is an
      // option only if no row was left out and the column has no bounds.
      const bool mayBeFew = rows.Size() == rows.count && !column.HasBounds();
      const DictionaryNumbers few = mayBeFew ? rows.Few(column.column.place) : DictionaryNumbers();
      double values[SelectedRows::kMost];
      few.areSmall ? AddSmall(i, batch, few) : AddValues(i, batch, rows.Numbers(column.column.place, values));
    }
  }

  std::size_t BufferedLength() const override { return ColumnCount() * sizeof(double); }
  void BufferRows(const SelectedRows& rows, char* const* places, std::size_t offset) const override {
    for (std::size_t i = 0; i < ColumnCount(); ++i) {
      BufferValues(rows, {&layout->columns[i].codes.Column().column.place, 1}, places,
                   offset + i * sizeof(double));
    }
  }
  // Reads the values in the order in which BufferRows() wrote them, one double per column. Batches
  // are limited to kMost rows because the local arrays have that size.
  void AddBuffered(const char* rows, std::size_t stride, std::span<const std::uint32_t> groups) override {
    for (std::size_t many; !groups.empty(); groups = groups.subspan(many), rows += many * stride) {
      many = std::min(groups.size(), SelectedRows::kMost);
      std::size_t room[SelectedRows::kMost];
      const Batch batch = Count(groups.first(many), room);
      for (std::size_t column = 0; column < ColumnCount(); ++column) {
        double values[SelectedRows::kMost];
        AddValues(column, batch, BufferedValues(rows + column * sizeof(double), stride, {values, many}));
      }
    }
  }

  // Both sides must have the same layout, since numbers are matched by index alone.
  void Merge(std::uint32_t mine, const Accumulator& accumulator, std::uint32_t theirs) override {
    const auto& other = static_cast<const Totals&>(accumulator);
    double* const to = Of(mine);
    const double* const from = other.Of(theirs);
    for (std::size_t i = 0; i < width; ++i) MergeNumber(i, from[i], to);
    for (std::size_t i = 0; !other.absent.empty() && i < ColumnCount(); ++i) {
      AddAbsent(mine, i, other.Absent(theirs, i));
    }
  }
  void MergeEach(const Accumulator& other, std::span<const std::uint32_t> theirs) override {
    for (std::uint32_t i = 0; i < theirs.size(); ++i) {
      // Skips numbers the other side has no state for, including kNoGroup, which is larger than
      // any count.
      if (theirs[i] < static_cast<const Totals&>(other).count) Merge(i, other, theirs[i]);
    }
  }
  // Writes the group's numbers, a flag, and the counts of missing values if the flag is set. The
  // flag applies to the whole accumulator, so these counts may be 0. A width of 5 and one column
  // take 40 + 1 + 8 bytes.
  void Save(std::uint32_t group, std::vector<std::byte>& bytes) const override {
    const auto its = std::as_bytes(std::span(Of(group), width));
    bytes.insert(bytes.end(), its.begin(), its.end());
    Append(bytes, !absent.empty());
    for (std::size_t i = 0; !absent.empty() && i < ColumnCount(); ++i) Append(bytes, Absent(group, i));
  }
  // Takes its part from the front of `bytes` and leaves the rest to the caller. If the bytes end
  // too early, the numbers read until then are already merged, so the group can't be used after an
  // error.
  Status Merge(std::uint32_t group, std::span<const std::byte>& bytes) override {
    double number;
    for (std::size_t i = 0; i < width; ++i) {
      if (!TakeValue(bytes, number)) return ZOLT_E_INVALID_OPTION;
      MergeNumber(i, number, Of(group));
    }
    char hasAbsent;
    if (!TakeValue(bytes, hasAbsent)) return ZOLT_E_INVALID_OPTION;
    for (std::size_t i = 0; hasAbsent && i < ColumnCount(); ++i) {
      if (!TakeValue(bytes, number)) return ZOLT_E_INVALID_OPTION;
      AddAbsent(group, i, number);
    }
    return {};
  }

  double Find(std::uint32_t group, std::size_t part, std::uint32_t wanted, double) override {
    double number = kMissing;
    FindEach(group, group + 1, part, wanted, &number, 1);
    return number;
  }
  // `wanted` must be one of the aggregators the layout was made for, as the others have no place.
  // Results that aren't finite become missing, which covers the initial HUGE_VAL of a group
  // without values as well as sums that overflow.
  void FindEach(std::uint32_t first, std::uint32_t end, std::size_t part, std::uint32_t wanted, double* to,
                std::size_t step) override {
    const TotalsLayout::Column& column = layout->columns[part];
    const auto findEach = [&](auto find) {
      for (std::uint32_t group = first; group < end; ++group, to += step) {
        const double* const its = Of(group);
        // 5 rows of which 2 have no value give n = 3. Without sums there is no row count, and
        // minima and maxima don't use n.
        const double number = find(its, sums > 0 ? its[layout->rows] - Absent(group, part) : 0);
        *to = std::isfinite(number) ? number : kMissing;
      }
    };
    switch (wanted) {
      case aggregator::n: return findEach([](const double*, double n) { return n; });
      case aggregator::sum:
        return findEach([&](const double* its, double n) {
          return n == 0                              ? kMissing
                 : column.sum != TotalsLayout::kNone ? its[column.sum]
                                                     : static_cast<double>(Sum(its + column.halves));
        });
      // Divides before the conversion to double, so where long double has a larger range, the mean
      // of two values of 1.5e308 is found although their sum exceeds a double.
      case aggregator::mean:
        return findEach([&](const double* its, double n) {
          return n > 0 ? static_cast<double>(Sum(its + column.halves) / n) : kMissing;
        });
      // Adding to 0 turns -0 into 0, so that the result doesn't depend on the order of rows.
      case aggregator::min: return findEach([&](const double* its, double) { return 0 + its[column.min]; });
      // Maxima are stored as minima of negated values: 3 and 7 leave -7, which becomes 7 here.
      default: return findEach([&](const double* its, double) { return 0 - its[column.max]; });
    }
  }
  std::string_view TextOf(double) const override { return {}; }

 private:
  // The groups of a batch of rows.
  struct Batch {
    const std::uint32_t* groups;
    std::span<const std::size_t> slots;  // index of each group's first number
  };

  std::size_t ColumnCount() const { return layout->columns.size(); }
  double* Of(std::uint32_t group) { return &numbers[std::size_t{group + 1} * width]; }
  const double* Of(std::uint32_t group) const { return &numbers[std::size_t{group + 1} * width]; }
  // Sums start at 0 and the rest at HUGE_VAL, the values that change nothing when a number is
  // added or compared.
  void Begin(double* its) const { std::fill(std::fill_n(its, sums, 0), its + width, HUGE_VAL); }
  void Resize(std::size_t groups) {
    const std::size_t before = numbers.size();
    CheckCapacity(numbers, (groups + 1) * width);
    numbers.resize((groups + 1) * width, sums > 0 ? 0 : HUGE_VAL);
    // The fill value above already suits a layout with only sums or only minima and maxima. Mixed
    // ones need Begin() for each new slot; the old size is a multiple of the width, so existing
    // groups are kept.
    for (std::size_t at = before; sums % width > 0 && at < numbers.size(); at += width) Begin(&numbers[at]);
    count = groups;
    if (!absent.empty()) MakeRoomForAbsent();
  }
  void MergeNumber(std::size_t i, double other, double* its) const {
    its[i] = i < sums ? its[i] + other : std::min(its[i], other);
  }

  std::size_t AbsentOf(std::uint32_t group) const { return std::size_t{group + 1} * ColumnCount(); }
  double Absent(std::uint32_t group, std::size_t column) const {
    return absent.empty() ? 0 : absent[AbsentOf(group) + column];
  }
  // Runs when the first missing value turns up, and from then on with each Resize(), so that
  // `absent` covers the same groups as `numbers`. The extra line is for rows without a group.
  void MakeRoomForAbsent() {
    CheckCapacity(absent, (count + 1) * ColumnCount());
    absent.resize((count + 1) * ColumnCount());
  }
  void AddAbsent(std::uint32_t group, std::size_t column, double rows) {
    if (rows == 0) return;
    if (absent.empty()) MakeRoomForAbsent();
    absent[AbsentOf(group) + column] += rows;
  }

  // To be called exactly once per batch, before its columns, since it also counts the rows. The
  // slots are stored in `room`, which must outlive the returned batch.
  Batch Count(std::span<const std::uint32_t> groups, std::size_t* room) {
    constexpr std::size_t kCacheSize = std::size_t{512} << 10;  // bytes
    if (numbers.empty()) Resize(0);
    FindSlots(groups, static_cast<std::uint32_t>(width), room);
    const std::span slots(room, groups.size());
    if (numbers.size() * sizeof(double) > kCacheSize) {
      // Beyond 512 KiB, which is about 13,000 groups for a width of 5, the slots are fetched for
      // writing before the first change needs them.
      ChangeEach(numbers.data(), slots, [](double& first, std::size_t) { __builtin_prefetch(&first, 1); });
    }
    Change(layout->rows, slots, [](double& rows, std::size_t) { ++rows; });
    return {groups.data(), slots};
  }
  template <typename How>
  void Change(std::size_t place, std::span<const std::size_t> slots, How how) {
    if (place != TotalsLayout::kNone) ChangeEach(&numbers[place], slots, how);
  }
  // std::min ignores missing values, since comparisons with NaN are false.
  template <typename ValueOf>
  void AddMinMax(const TotalsLayout::Column& column, const Batch& batch, ValueOf valueOf) {
    // The stored number has to come first: std::min(min, NaN) returns min, but with the arguments
    // swapped the result would be NaN.
    Change(column.min, batch.slots, [=](double& min, std::size_t i) { min = std::min(min, valueOf(i)); });
    Change(column.max, batch.slots, [=](double& max, std::size_t i) { max = std::min(max, -valueOf(i)); });
  }
  // Small numbers have no lower halves.
  void AddSmall(std::size_t part, const Batch& batch, const DictionaryNumbers& few) {
    const TotalsLayout::Column& column = layout->columns[part];
    const auto valueOf = [=](std::size_t i) { return few.numbers[few.codes[i]]; };
    AddMinMax(column, batch, valueOf);
    Change(column.sum, batch.slots, [=](double& sum, std::size_t i) { sum += valueOf(i); });
    // Adds to the upper sum only, as AddHalves() would add 0 to the lower one.
    Change(column.halves, batch.slots, [=](double& sum, std::size_t i) { sum += valueOf(i) * kUpperScale; });
  }
  void AddValues(std::size_t part, const Batch& batch, std::span<const double> all) {
    const TotalsLayout::Column& column = layout->columns[part];
    const double* values = all.data();
    double room[SelectedRows::kMost];
    // Values out of range are treated as missing from here on. With bounds of 0 and 10, the values
    // 3, 12 and 7 give n = 2, sum 10, minimum 3 and maximum 7.
    if (column.codes.Column().HasBounds()) {
      for (std::size_t i = 0; i < all.size(); ++i)
        room[i] = column.codes.IsInRange(all[i]) ? all[i] : kMissing;
      values = room;
    }
    // Has to precede the replacement of missing values by 0 below, or that 0 could become a
    // minimum or maximum.
    AddMinMax(column, batch, [=](std::size_t i) { return values[i]; });
    if (sums == 0) return;
    if (skMissArray({values, all.size()})) {
      if (absent.empty()) MakeRoomForAbsent();
      for (std::size_t i = 0; i < all.size(); ++i) {
        // `values` may already be `room`, so the missing value must be counted before the next
        // line overwrites it.
        absent[AbsentOf(batch.groups[i]) + part] += IsMissing(values[i]);
        room[i] = IsMissing(values[i]) ? 0 : values[i];
      }
      values = room;
    }
    Change(column.sum, batch.slots, [=](double& sum, std::size_t i) { sum += values[i]; });
    if (column.halves != TotalsLayout::kNone) AddHalves(&numbers[column.halves], batch.slots, values);
  }

  const std::shared_ptr<const TotalsLayout> layout;
  // Copies of the layout's numbers for the inner loops, declared after `layout` because they are
  // initialized from it.
  const std::size_t sums = layout->sums, width = layout->width;
  std::size_t count = 0;  // of groups
  AreaVector<double> numbers;
  AreaVector<double> absent;  // rows without a value, by group and column; empty while there are none
};

}  // namespace

// The position of a column in `wanted` is the `part` by which its results are requested later.
std::unique_ptr<Accumulator> MakeTotals(std::span<const TotalsOfColumn> wanted) {
  return std::make_unique<Totals>(std::make_shared<const TotalsLayout>(wanted));
}

}  // namespace zolt
