#include "engines/aggregates/aggregates.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <map>
#include <tuple>
#include <unordered_set>

#include "engines/aggregates/growing_values.h"
#include "engines/aggregates/moment_sums.h"
#include "engines/aggregates/totals.h"
#include "engines/aggregates/value_codes.h"
#include "engines/aggregates/value_list.h"
#include "groups/aggregate_states.h"
#include "numeric/distributions/f_distribution.h"
#include "numeric/statistics/summary_stats.h"

namespace zolt {
namespace {

// A value of a row, and whether it counts.
struct RowValue {
  double value;
  bool isMissing, isInRange;
  double edge;
  std::int64_t number;  // of the row in the whole table; only read by states with kTakesNumbers

  bool Counts() const { return !isMissing && isInRange; }
};

// Options of a statistic that its accumulator depends on.
struct StatisticOptions {
  std::uint32_t aggregator;
  double threshold;
  std::string thresholdText;
  std::optional<ValueLocation> edge;
};

// Returns a statistic that is derived from sums.
double FindInSums(const SummaryStats& stats, std::uint32_t wanted) {
  namespace a = aggregator;
  if (wanted == a::n) return stats.n;  // without missing values
  const SimpleStats simple = FinishSimpleStats(stats);
  switch (wanted) {
    case a::nMiss: return simple.nMiss;
    case a::sum: return simple.sum;
    case a::mean: return simple.mean;
    case a::std: return simple.std;
    case a::stdErr: return simple.stdErr;
    case a::var: return simple.var;
    case a::uss: return simple.uss;
    case a::css: return simple.css;
    case a::t: return simple.t;
    // P-value of the two-sided t test: t squared has an F distribution.
    case a::prT: return IsMissing(simple.t) ? kMissing : zprbf(simple.t * simple.t, 1, simple.n - 1);
    case a::min: return simple.min;
    case a::max: return simple.max;
    default: return simple.cv;
  }
}

// If all values of a column are stored anyway, these are computed from them at the end, which takes a
// fraction of the time.
constexpr std::uint32_t kFromStoredValues = aggregator::std | aggregator::stdErr | aggregator::var |
                                            aggregator::uss | aggregator::css | aggregator::t |
                                            aggregator::prT | aggregator::cv;

// Each `State` below is the aggregate state of one group:
//
//   void Add(const RowValue& row, const ValueCodes& codes, const StatisticOptions& options);
//   void Merge(const State& other, const ValueCodes& codes, const StatisticOptions& options);
//   double Find(const ValueCodes& codes, std::uint32_t aggregator, double percentage);
//
// States that contain values of the column (kHasValues) also have ForValues, which translates their text
// codes between accumulators.

// Number of values, sum, mean, variance and the statistics derived from them.
struct NumberSums {
  static constexpr bool kHasValues = false;
  SummaryStats stats;

  void Add(const RowValue& row, const ValueCodes&, const StatisticOptions&) {
    if (row.isMissing || row.isInRange) stats.Add(row.value);
  }
  void Merge(const NumberSums& other, const ValueCodes&, const StatisticOptions&) {
    stats.Merge(other.stats);
  }
  double Find(const ValueCodes&, std::uint32_t wanted, double) const { return FindInSums(stats, wanted); }
};

// Number of texts, and the smallest and the largest one.
struct TextSums {
  static constexpr bool kHasValues = true;
  double n = 0, nMiss = 0;
  double min = kMissing, max = kMissing;

  void Add(const RowValue& row, const ValueCodes& codes, const StatisticOptions& options) {
    nMiss += row.isMissing;
    if (row.Counts()) Merge({1, 0, row.value, row.value}, codes, options);
  }
  void Merge(const TextSums& other, const ValueCodes& codes, const StatisticOptions&) {
    n += other.n;
    nMiss += other.nMiss;
    if (IsMissing(min) || (!IsMissing(other.min) && codes.Compare(other.min, min) < 0)) min = other.min;
    if (IsMissing(max) || (!IsMissing(other.max) && codes.Compare(other.max, max) > 0)) max = other.max;
  }
  template <typename Use>
  void ForValues(Use use) {
    use(min);
    use(max);
  }
  double Find(const ValueCodes&, std::uint32_t wanted, double) const {
    return wanted == aggregator::n       ? n
           : wanted == aggregator::nMiss ? nMiss
           : wanted == aggregator::min   ? min
                                         : max;
  }
};

// Skewness and kurtosis.
struct Moments {
  static constexpr bool kHasValues = false;
  MomentSums sums;

  void Add(const RowValue& row, const ValueCodes&, const StatisticOptions&) {
    if (row.Counts()) sums.Add(row.value);
  }
  void Merge(const Moments& other, const ValueCodes&, const StatisticOptions&) { sums.Merge(other.sums); }
  double Find(const ValueCodes&, std::uint32_t wanted, double) const {
    return wanted == aggregator::skewness ? sums.Skewness() : sums.Kurtosis();
  }
};

// First or last value: that of the row with the smallest or the largest number in the column `edge`. If
// several rows have that number, the smallest value is taken.
struct FirstOrLast {
  static constexpr bool kHasValues = true;
  double edge = kMissing, value = kMissing;

  static bool Counts(const RowValue& row, const ValueCodes& codes, const StatisticOptions& options) {
    const bool mayBeEmpty = options.aggregator == aggregator::first || options.aggregator == aggregator::last;
    return row.isInRange && (mayBeEmpty || (!row.isMissing && !codes.IsBlank(row.value)));
  }
  static bool IsFirst(const StatisticOptions& options) {
    return options.aggregator == aggregator::first || options.aggregator == aggregator::firstNotEmpty;
  }

  void Add(const RowValue& row, const ValueCodes& codes, const StatisticOptions& options) {
    if (Counts(row, codes, options)) Merge({row.edge, row.value}, codes, options);
  }
  void Merge(const FirstOrLast& other, const ValueCodes& codes, const StatisticOptions& options) {
    if (IsMissing(other.edge)) return;
    const int order =
        IsFirst(options) ? CompareDoubleFuzzy(other.edge, edge) : CompareDoubleFuzzy(edge, other.edge);
    const bool isBetter = order < 0 || (order == 0 && codes.Compare(other.value, value) < 0);
    if (IsMissing(edge) || isBetter) *this = other;
  }
  template <typename Use>
  void ForValues(Use use) {
    use(value);
  }
  double Find(const ValueCodes&, std::uint32_t, double) const { return value; }
};

// The same, but among rows with the same number in `edge`, the first or the last one in the table counts.
struct FirstOrLastRow {
  static constexpr bool kHasValues = true;
  double edge = kMissing, value = kMissing;
  std::int64_t number = 0;

  void Add(const RowValue& row, const ValueCodes& codes, const StatisticOptions& options) {
    if (FirstOrLast::Counts(row, codes, options)) Merge({row.edge, row.value, row.number}, codes, options);
  }
  void Merge(const FirstOrLastRow& other, const ValueCodes&, const StatisticOptions& options) {
    if (IsMissing(other.edge)) return;
    const bool isEarlier = other.edge < edge || (other.edge == edge && other.number < number);
    if (IsMissing(edge) || isEarlier == FirstOrLast::IsFirst(options)) *this = other;
  }
  template <typename Use>
  void ForValues(Use use) {
    use(value);
  }
  double Find(const ValueCodes&, std::uint32_t, double) const { return value; }
};

// The percentage of values above or below a threshold, or within the bounds of the column.
struct Percentages {
  static constexpr bool kHasValues = false;
  double all = 0, hits = 0;

  void Add(const RowValue& row, const ValueCodes& codes, const StatisticOptions& options) {
    if (row.isMissing) return;
    if (options.aggregator == aggregator::inRange) {
      ++all;
      hits += row.isInRange;
      return;
    }
    if (!row.isInRange) return;
    ++all;
    const bool takesAll = IsMissing(options.threshold) && options.thresholdText.empty();
    const int order = takesAll ? 0 : codes.Compare(row.value, options.threshold, options.thresholdText);
    hits += takesAll || (options.aggregator == aggregator::above ? order > 0 : order < 0);
  }
  void Merge(const Percentages& other, const ValueCodes&, const StatisticOptions&) {
    all += other.all;
    hits += other.hits;
  }
  double Find(const ValueCodes&, std::uint32_t, double) const { return all > 0 ? hits / all * 100 : 0; }
};

// All values of a group, for distinct counts, modes and percentiles.
struct AllValues {
  ValueList list;

  void Add(const RowValue& row, const ValueCodes& codes, const StatisticOptions&) {
    if (row.Counts()) return list.Add(row.value);
    const AggregatedColumn& column = codes.Column();
    if (row.isMissing && row.isInRange && column.keepsMissing) {
      list.AddMissing(column.isText ? kMissing : row.value);
    }
  }
  double Find(const ValueCodes& codes, std::uint32_t wanted, double percentage) {
    return FindIn(list, codes, wanted, percentage);
  }
  template <typename Values>
  static double FindIn(Values& values, const ValueCodes& codes, std::uint32_t wanted, double percentage) {
    namespace a = aggregator;
    switch (wanted) {
      case a::nDistinct: return values.CountDifferent();
      case a::mode: return values.Mode(codes, codes.Column().hasAnyMode);
      default:
        return wanted & kFromStoredValues ? FindInSums(values.Sums(), wanted) : values.Percentile(percentage);
    }
  }
};

// Converts the text codes of a state from those of `theirs` to those of `mine`.
template <typename State>
State Translated(State state, ValueCodes& mine, const ValueCodes& theirs) {
  if constexpr (State::kHasValues) {
    state.ForValues([&](double& value) { value = mine.Take(theirs, value); });
  }
  return state;
}

// An accumulator whose states have the type `State`.
template <typename State>
class StateAccumulator final : public Accumulator {
  static constexpr bool kStoresValues = std::is_same_v<State, AllValues>,
                        kAreSums = std::is_same_v<State, NumberSums>,
                        kTakesNumbers = std::is_same_v<State, FirstOrLastRow>;

 public:
  StateAccumulator(const std::shared_ptr<const AggregatedColumn>& column,
                   std::shared_ptr<const StatisticOptions> itsOptions)
      : codes(column), options(std::move(itsOptions)) {}

  std::unique_ptr<Accumulator> Fresh() const override {
    return std::make_unique<StateAccumulator>(*this, codes.Fresh());
  }
  StateAccumulator(const StateAccumulator& other, ValueCodes itsCodes)
      : codes(std::move(itsCodes)), options(other.options) {}

  std::size_t BytesPerGroup() const override {
    return sizeof(State) + listedBytes / std::max(states.size(), std::size_t{1});
  }
  void Grow(std::size_t groups) override {
    CheckCapacity(states, groups);
    if constexpr (kStoresValues) {
      states.resize(groups, AllValues{ValueList(room)});
    } else {
      states.resize(groups);
    }
  }
  void Expect(std::size_t rowsOfGroup) override { room.usualList = rowsOfGroup + rowsOfGroup / 2; }
  void ExpectGrowth() override {
    if constexpr (kStoresValues) growing.resize(states.size());
  }
  void Clear(std::uint32_t group) override {
    if constexpr (kStoresValues) {
      states[group].list.Clear();
      if (group < growing.size()) growing[group] = {};
    } else {
      states[group] = {};
    }
  }

  void Add(const SelectedRows& rows, const std::uint32_t* groups) override {
    if constexpr (kStoresValues) listedBytes += rows.Size() * sizeof(double);
    double place[SelectedRows::kMost];
    if (TakesAllNumbers()) return AddAll(rows.Numbers(codes.Column().column.place, place), groups);
    Prefetch({groups, rows.Size()});
    ValueCodes::Batch batch;
    codes.Read(rows, batch);
    double edges[SelectedRows::kMost] = {};
    if (options->edge) rows.Gather(*options->edge, edges);
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      if (groups[i] == kNoGroup) continue;
      states[groups[i]].Add(
          {batch.values[i], batch.isMissing[i], batch.isInRange[i], edges[i], rows.GlobalRowNumber(i)}, codes,
          *options);
    }
  }

  std::size_t BufferedLength() const override {
    return codes.Column().isText ? 0 : BufferedLengthOfNumbers();
  }
  void BufferRows(const SelectedRows& rows, char* const* places, std::size_t offset) const override {
    BufferValues(rows, {&codes.Column().column.place, 1}, places, offset);
    if (options->edge) BufferValues(rows, {&*options->edge, 1}, places, offset + sizeof(double));
    for (std::size_t i = 0; kTakesNumbers && i < rows.Size(); ++i) {
      const std::int64_t number = rows.GlobalRowNumber(i);
      std::memcpy(places[i] + offset + 2 * sizeof(double), &number, sizeof number);
    }
  }
  void AddBuffered(const char* rows, std::size_t stride, std::span<const std::uint32_t> groups) override {
    if constexpr (kStoresValues) listedBytes += groups.size() * sizeof(double);
    if (TakesAllNumbers()) return AddAllBuffered(rows, stride, groups);
    for (const std::uint32_t group : groups) {
      double row[3] = {};
      std::memcpy(row, rows, BufferedLengthOfNumbers());
      rows += stride;
      const bool isInRange = !hasBounds || codes.IsInRange(row[0]);
      states[group].Add({row[0], IsMissing(row[0]), isInRange, row[1], std::bit_cast<std::int64_t>(row[2])},
                        codes, *options);
    }
  }

  void Merge(std::uint32_t mine, const Accumulator& accumulator, std::uint32_t theirs) override {
    const auto& other = static_cast<const StateAccumulator&>(accumulator);
    const State& state = other.states[theirs];
    if constexpr (kStoresValues) {
      listedBytes += state.list.Bytes();
      states[mine].list.Merge(state.list, codes, other.codes);
    } else if (codes.HasSame(other.codes)) {
      states[mine].Merge(state, codes, *options);
    } else {
      states[mine].Merge(Translated(state, codes, other.codes), codes, *options);
    }
  }

  void MergeEach(const Accumulator& accumulator, std::span<const std::uint32_t> theirs) override {
    constexpr std::size_t kAhead = 4;
    const auto& others = static_cast<const StateAccumulator&>(accumulator).states;
    const auto has = [&](std::size_t i) { return i < theirs.size() && theirs[i] < others.size(); };
    for (std::uint32_t i = 0; i < theirs.size(); ++i) {
      if (has(i + 2 * kAhead)) __builtin_prefetch(&others[theirs[i + 2 * kAhead]]);
      if constexpr (kStoresValues) {
        if (has(i + kAhead)) others[theirs[i + kAhead]].list.Prefetch();
      }
      if (has(i)) Merge(i, accumulator, theirs[i]);
    }
  }

  void Save(std::uint32_t group, std::vector<std::byte>& bytes) const override {
    if constexpr (kStoresValues) {
      states[group].list.Save(codes, bytes);
    } else {
      Append(bytes, states[group]);
      if constexpr (State::kHasValues) {
        State state = states[group];
        state.ForValues([&](double value) { codes.Save(value, bytes); });
      }
    }
  }
  Status Merge(std::uint32_t group, std::span<const std::byte>& bytes) override {
    if constexpr (kStoresValues) {
      const std::size_t before = bytes.size();
      if (!states[group].list.Merge(codes, bytes)) return ZOLT_E_INVALID_OPTION;
      listedBytes += before - bytes.size();
    } else {
      State state;
      bool isWhole = TakeValue(bytes, state);
      if constexpr (State::kHasValues) {
        state.ForValues([&](double& value) { isWhole = isWhole && codes.Load(bytes, value); });
      }
      if (!isWhole) return ZOLT_E_INVALID_OPTION;
      states[group].Merge(state, codes, *options);
    }
    return {};
  }

  double Find(std::uint32_t group, std::size_t, std::uint32_t aggregator, double percentage) override {
    if constexpr (kStoresValues) {
      if (group < growing.size() && growing[group].Take(states[group].list, codes))
        return AllValues::FindIn(growing[group], codes, aggregator, percentage);
    }
    return states[group].Find(codes, aggregator, percentage);
  }
  std::string_view TextOf(double value) const override { return codes.TextOf(value); }

 private:
  // True if only the value of a row matters.
  bool TakesAllNumbers() const { return (kStoresValues || kAreSums) && !hasBounds && !codes.Column().isText; }
  void AddAll(std::span<const double> values, const std::uint32_t* groups) {
    if (states.empty()) return;
    Prefetch({groups, values.size()});
    if constexpr (kAreSums) {
      static_assert(sizeof(NumberSums) == sizeof(SummaryStats) && kNoGroup == SummaryStats::kNoPlace);
      SummaryStats::AddEach(values, groups, &states.data()->stats, 1);
    } else {
      for (std::size_t i = 0; i < values.size(); ++i) {
        if (groups[i] != kNoGroup)
          states[groups[i]].Add({values[i], IsMissing(values[i]), true, 0, 0}, codes, *options);
      }
    }
  }
  void Prefetch(std::span<const std::uint32_t> groups) const {
    constexpr std::size_t kCacheSize = std::size_t{512} << 10;  // bytes
    if (states.size() * sizeof(State) <= kCacheSize) return;
    for (const std::uint32_t group : groups) __builtin_prefetch(&states[group == kNoGroup ? 0 : group], 1);
  }
  void AddAllBuffered(const char* rows, std::size_t stride, std::span<const std::uint32_t> groups) {
    double values[SelectedRows::kMost];
    for (std::size_t begin = 0, count; begin < groups.size(); begin += count) {
      count = std::min(groups.size() - begin, std::size(values));
      AddAll(BufferedValues(rows + begin * stride, stride, {values, count}), &groups[begin]);
    }
  }

  // The value, its edge and its row number.
  std::size_t BufferedLengthOfNumbers() const {
    return (1 + options->edge.has_value() + kTakesNumbers) * sizeof(double);
  }

  ValueCodes codes;
  const std::shared_ptr<const StatisticOptions> options;
  const bool hasBounds = codes.Column().HasBounds();
  ListArena room;  // of the lists
  AreaVector<State> states;
  std::size_t listedBytes = 0;  // approximately
  std::vector<GrowingValues> growing;
};

template <typename State>
std::unique_ptr<Accumulator> Make(const Aggregate& wanted) {
  const auto options = std::make_shared<const StatisticOptions>(
      StatisticOptions{wanted.aggregator, wanted.threshold, wanted.thresholdText, wanted.edge});
  return std::make_unique<StateAccumulator<State>>(wanted.column, options);
}

std::unique_ptr<Accumulator> MakeAccumulator(const Aggregate& wanted, Aggregator::Needs needs) {
  switch (needs) {
    case Aggregator::Sums: break;
    case Aggregator::Moments: return Make<Moments>(wanted);
    case Aggregator::Edge:
      return wanted.edge && wanted.usesTableOrder ? Make<FirstOrLastRow>(wanted) : Make<FirstOrLast>(wanted);
    case Aggregator::Share: return Make<Percentages>(wanted);
    case Aggregator::Values: return Make<AllValues>(wanted);
  }
  return wanted.column->isText ? Make<TextSums>(wanted) : Make<NumberSums>(wanted);
}

// The columns for which a statistic needs all values.
using ListedColumns = std::unordered_set<const AggregatedColumn*>;
ListedColumns FindListed(std::span<const Aggregate> all) {
  ListedColumns listed;
  for (const Aggregate& each : all) {
    const bool hasValues =
        each.aggregator != 0 && FindAggregator(each.aggregator)->needs == Aggregator::Values;
    if (hasValues) listed.insert(each.column.get());
  }
  return listed;
}

Aggregator::Needs NeedsOf(const Aggregate& wanted, const ListedColumns& listed) {
  const bool isOfList =
      wanted.aggregator & kFromStoredValues && !wanted.column->isText && listed.contains(wanted.column.get());
  return isOfList ? Aggregator::Values : FindAggregator(wanted.aggregator)->needs;
}

// Statistics with equal keys share an accumulator.
auto SharedKey(std::span<const Aggregate> all, std::size_t place, const ListedColumns& listed) {
  const Aggregate& wanted = all[place];
  const Aggregator::Needs needs = NeedsOf(wanted, listed);
  const std::uint32_t own = needs == Aggregator::Edge ? wanted.aggregator : 0;
  return std::tuple(wanted.column.get(), needs, own, wanted.edge.has_value(),
                    needs == Aggregator::Share ? place : 0);
}

}  // namespace

Aggregates::Aggregates(std::span<const Aggregate> wanted) {
  struct Shared {
    std::uint32_t aggregators = 0;
    std::optional<Place> place{};
  };
  const ListedColumns listed = FindListed(wanted);
  std::map<decltype(SharedKey(wanted, 0, listed)), Shared> all;
  for (std::size_t i = 0; i < wanted.size(); ++i) {
    if (wanted[i].aggregator != 0) all[SharedKey(wanted, i, listed)].aggregators |= wanted[i].aggregator;
  }
  auto found = std::make_shared<std::vector<Place>>(wanted.size(), Place{0, 0, aggregator::n});
  std::vector<TotalsOfColumn> totals;
  std::size_t ofTotals = 0;
  for (std::size_t i = 0; i < wanted.size(); ++i) {
    const Aggregate& each = wanted[i];
    if (each.aggregator == 0) continue;
    auto& [aggregators, place] = all[SharedKey(wanted, i, listed)];
    if (!place && !each.column->isText && (aggregators & ~TotalsOfColumn::kKnown) == 0) {
      if (totals.empty()) ofTotals = accumulators.size(), accumulators.emplace_back();
      place = {ofTotals, totals.size(), 0};
      totals.push_back({each.column, aggregators});
    } else if (!place) {
      place = {accumulators.size(), 0, 0};
      accumulators.push_back(MakeAccumulator(each, NeedsOf(each, listed)));
    }
    (*found)[i] = {place->accumulator, place->part, each.aggregator};
  }
  if (!totals.empty()) accumulators[ofTotals] = MakeTotals(totals);
  places = std::move(found);
}

std::size_t Aggregates::BytesPerGroup() const {
  std::size_t bytes = 0;
  for (const auto& each : accumulators) bytes += each->BytesPerGroup();
  return bytes;
}
void Aggregates::Grow(std::size_t groups) {
  for (const auto& each : accumulators) each->Grow(groups);
}
void Aggregates::Expect(std::size_t rowsOfGroup) {
  for (const auto& each : accumulators) each->Expect(rowsOfGroup);
}
void Aggregates::ExpectGrowth() {
  for (const auto& each : accumulators) each->ExpectGrowth();
}
void Aggregates::Clear(std::uint32_t group) {
  for (const auto& each : accumulators) each->Clear(group);
}
Aggregates Aggregates::Fresh() const {
  Aggregates fresh;
  fresh.places = places;
  for (const auto& each : accumulators) fresh.accumulators.push_back(each->Fresh());
  return fresh;
}
void Aggregates::Add(const SelectedRows& rows, const std::uint32_t* groups) {
  for (const auto& each : accumulators) each->Add(rows, groups);
}
bool Aggregates::MayBufferRows() const {
  return std::ranges::all_of(accumulators, [](const auto& each) { return each->BufferedLength() > 0; });
}
bool Aggregates::StoresValues() const {
  return std::ranges::any_of(*places, [](const Place& each) {
    return FindAggregator(each.aggregator)->needs == Aggregator::Values;
  });
}
std::size_t Aggregates::BufferedLength() const {
  std::size_t length = 0;
  for (const auto& each : accumulators) length += each->BufferedLength();
  return length;
}
void Aggregates::BufferRows(const SelectedRows& rows, char* const* targets) const {
  std::size_t offset = 0;
  for (const auto& each : accumulators) {
    each->BufferRows(rows, targets, offset);
    offset += each->BufferedLength();
  }
}
void Aggregates::AddBuffered(const char* rows, std::size_t stride, std::span<const std::uint32_t> groups) {
  for (const auto& each : accumulators) {
    each->AddBuffered(rows, stride, groups);
    rows += each->BufferedLength();
  }
}
void Aggregates::Merge(std::uint32_t mine, const Aggregates& other, std::uint32_t theirs) {
  for (std::size_t i = 0; i < accumulators.size(); ++i)
    accumulators[i]->Merge(mine, *other.accumulators[i], theirs);
}
void Aggregates::MergeEach(const Aggregates& other, std::span<const std::uint32_t> theirs) {
  for (std::size_t i = 0; i < accumulators.size(); ++i)
    accumulators[i]->MergeEach(*other.accumulators[i], theirs);
}
void Aggregates::Save(std::uint32_t group, std::vector<std::byte>& bytes) const {
  for (const auto& each : accumulators) each->Save(group, bytes);
}
Status Aggregates::Merge(std::uint32_t group, std::span<const std::byte>& bytes) {
  for (const auto& each : accumulators) RETURN_IF_FAILED(each->Merge(group, bytes));
  return {};
}

}  // namespace zolt
