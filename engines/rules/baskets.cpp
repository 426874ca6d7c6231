/*
 * Reads table rows into a sparse matrix with a row for each basket and a column for each item,
 * then counts baskets and rows by item over all processes. What is wanted decides the type of the
 * matrix values and whether keys are matched by name or by hash; while the matrix is read,
 * BasketColumns fills in the times and weights. The functions for bounds and for combining weights
 * treat missing numbers as absent rather than as zero.
 */
#include "engines/rules/baskets.h"

#include <algorithm>
#include <limits>

#include "engines/rules/hashed_baskets.h"

namespace zolt {
namespace {

constexpr double kNoise = 1.110223024625157e-13;  // relative

// The weight of a row. It counts only if there is a value. Adding 0.0 turns -0 into 0, so that the order of
// rows doesn't matter.
Weight WeightOf(double frequency, double value) {
  // The comparison also fails for a NaN frequency. A frequency of 0 passes and gives a weight of
  // 0, not a missing one.
  const bool isThere = !IsMissing(value) && frequency >= 0;
  return isThere ? Weight{frequency, value * frequency + 0.0} : Weight();
}

// Never merges two entries, so an item that occurs in several rows of a basket stays repeated,
// which Measure relies on to count rows.
constexpr auto kKeepBoth = [](auto&, const auto&) { return false; };

template <typename Value>
Status ReadByName(Communicator& grid, ThreadPool& pool, const RowSource& rows, Baskets& found,
                  SparseMatrix<Value>& made) {
  const BasketColumns& columns = found.columns;
  KeyPairs<Value> pairs(pool);
  if constexpr (!std::is_empty_v<Value>) {
    pairs.readValues = [&](const SelectedRows& some, Value* values, std::uint32_t* numbers) {
      columns.Read(some, values, numbers);
    };
  }
  const PairColumns places{.row = columns.basket, .column = columns.item, .distributeRows = true};
  RETURN_IF_FAILED(pairs.Read(grid, rows, places, GroupsAt::Owners, kKeepBoth));
  found.names = std::move(pairs.rows);
  found.items = std::move(pairs.columns);
  made = std::move(pairs.matrix);
  return {};
}

}  // namespace

// The tolerance grows with the larger magnitude: for a bound of 100, a value must be lower by more
// than about 1.1e-11 to be below it.
bool IsBelow(double value, double bound) {
  return bound - value > kNoise * std::max(std::abs(value), std::abs(bound));
}

// Twice the noise makes IsBelow(value, JustAbove(value)) hold despite the tolerance. At 0 the
// relative margin vanishes, so the smallest normal number takes its place.
double JustAbove(double value) {
  return value + std::max(2 * kNoise * std::abs(value), std::numeric_limits<double>::min());
}

// With bounds 2 and 5, 2 is within and 5 is not. A missing value passes only if both bounds are
// missing.
bool IsWithin(double value, double least, double below) {
  if (!IsMissing(least) && (IsMissing(value) || IsBelow(value, least))) return false;
  return IsMissing(below) || (!IsMissing(value) && IsBelow(value, below));
}

double Combine(Combining how, double a, double b) {
  if (IsMissing(a)) return b;
  if (IsMissing(b)) return a;
  if (how == Combining::Least) return std::min(a, b);
  return how == Combining::Most ? std::max(a, b) : a + b;
}

void Weight::Merge(Combining how, const Weight& next) {
  // Frequencies are summed whatever `how` is, because Mean divides by them: merging {2, 6} and {1,
  // 6} for a mean gives {3, 12}, hence 4.
  frequency = Combine(Combining::Sum, frequency, next.frequency);
  value = Combine(how, value, next.value);
}

bool BasketColumns::HasWeights() const {
  return std::ranges::any_of(weights, [](const WeightColumns& each) { return each.value.has_value(); });
}

void BasketColumns::Read(const SelectedRows& rows, PurchaseTime* times, std::uint32_t* numbers) const {
  double room[SelectedRows::kMost];
  const std::span<const double> values = rows.Numbers(*time, room);
  for (std::size_t i = 0; i < values.size(); ++i) {
    times[i].time = values[i];
    // Only marks rows to skip; the numbers of other rows stay as they were.
    if (skipsMissingTimes && IsMissing(values[i])) numbers[i] = TextKeys::kNone;
  }
}

void BasketColumns::Read(const SelectedRows& rows, Purchase* purchases, std::uint32_t* numbers) const {
  PurchaseTime times[SelectedRows::kMost];
  if (time) Read(rows, times, numbers);
  // Also resets the weights to missing, which they remain for sets without a value column.
  for (std::size_t i = 0; i < rows.Size(); ++i) purchases[i] = {times[i]};
  double values[SelectedRows::kMost], frequencies[SelectedRows::kMost];
  for (std::size_t set = 0; set < kWeightSets; ++set) {
    const WeightColumns& its = weights[set];
    if (!its.value) continue;
    rows.Gather(*its.value, values);
    its.frequency ? rows.Gather(*its.frequency, frequencies)
                  : void(std::fill_n(frequencies, rows.Size(), 1.0));
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      purchases[i].weights[set] = WeightOf(frequencies[i], values[i]);
    }
  }
}

// Weights are summed in the order of the names, which is the same for any number of processes.
Status Baskets::Read(Communicator& grid, const RowSource& rows, const BasketColumns& places,
                     bool wantsNames) {
  // Must come first: the choice below and both ways of reading use `columns`.
  columns = places;
  const auto byName = [&](auto& its) {
    RETURN_IF_FAILED(ReadByName(grid, pool, rows, *this, its));
    return Measure(grid, its);
  };
  const auto byHash = [&](auto& its) {
    const auto found = std::make_shared<SharedKeys>(pool);
    items = found;
    RETURN_IF_FAILED(ReadByHash(grid, pool, rows, columns, *found, its));
    return Measure(grid, its);
  };
  // Weights force reading by name, whose order makes their sums reproducible. Times with names but
  // no weights also use Purchase, with its weights left missing; WithTimes accepts either type.
  if (columns.HasWeights() || (wantsNames && columns.time))
    return byName(matrix.emplace<SparseMatrix<Purchase>>());
  if (columns.time) return byHash(matrix.emplace<SparseMatrix<PurchaseTime>>());
  SparseMatrix<NoValue>& plain = matrix.emplace<SparseMatrix<NoValue>>();
  return wantsNames ? byName(plain) : byHash(plain);
}

template <typename Value>
Status Baskets::Measure(Communicator& grid, const SparseMatrix<Value>& its) {
  struct ItemCounts {
    std::uint32_t rows = 0, baskets = 0;
  };
  struct Sizes {
    PerThread<std::vector<ItemCounts>>* all;
    std::uint32_t items;
    std::vector<ItemCounts>* found = nullptr;
    std::int64_t count = 0, longest = 0;

    void Begin(PoolThread& thread) {
      found = &all->Of(thread);
      found->resize(items);
    }
    void Add(std::uint32_t, const SparseRow<Value>& row) {
      for (std::size_t i = 0; i < row.columns.size(); ++i) {
        ItemCounts& item = (*found)[row.columns[i]];
        ++item.rows;
        // Counts a basket once for each run of equal columns, so repeated items must be adjacent:
        // columns 3, 3, 7 give item 3 two rows but one basket.
        item.baskets += i == 0 || row.columns[i] != row.columns[i - 1];
      }
      count += !row.columns.empty();
      longest = std::max(longest, static_cast<std::int64_t>(row.columns.size()));
    }
    // Item counts aren't merged here; they stay in the vectors of the threads until these are
    // added up below.
    void Merge(const Sizes& other) {
      count += other.count;
      longest = std::max(longest, other.longest);
    }
  };
  PerThread<std::vector<ItemCounts>> found(pool);
  Sizes sizes{&found, its.Columns()};
  // The processes agree on the status before the sums over the grid, so that none enters these
  // while another has returned early.
  const Status status = Agreed(grid, [&] {
    RETURN_IF_FAILED(its.Run(pool, sizes));
    countsWith.assign(its.Columns(), 0);
    rowsWith.assign(its.Columns(), 0);
    found.ForEach([&](const std::vector<ItemCounts>& some) {
      for (std::size_t i = 0; i < some.size(); ++i) {
        countsWith[i] += some[i].baskets;
        rowsWith[i] += some[i].rows;
      }
    });
    return Status();
  });
  RETURN_IF_FAILED(status);
  AddOverGrid(grid, countsWith);
  AddOverGrid(grid, rowsWith);
  count = static_cast<double>(grid.Sum(sizes.count));
  longest = static_cast<std::size_t>(grid.Maximum(sizes.longest));
  return {};
}

}  // namespace zolt
