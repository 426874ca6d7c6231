// Market baskets (transactions and their items), read from the rows of any table.
//
//   Baskets baskets(pool);
//   RETURN_IF_FAILED(baskets.Read(grid, rows, {.basket = customer, .item = product}));
//   baskets.items->All()[17].text;  // the same item in all processes
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <variant>

#include "host/api/missing.h"
#include "sparse/key_pairs.h"

namespace zolt {

// Comparisons with bounds tolerate rounding errors. Lower bounds are inclusive, upper ones exclusive.
bool IsBelow(double value, double bound);
// Returns an exclusive upper bound that just admits `value`.
double JustAbove(double value);
// Missing bounds don't restrict anything; a missing value is outside all others.
bool IsWithin(double value, double least, double below);

// How weights are aggregated.
enum class Combining : std::int32_t { Sum = 8, Mean = 16, Least = 32768, Most = 65536 };

// If one value is missing, returns the other one. Means are sums until they are divided.
double Combine(Combining how, double a, double b);

// A weight and its frequency. Both are missing if there is no weight.
struct Weight {
  double frequency = kMissing, value = kMissing;

  void Merge(Combining how, const Weight& next);
  double Mean() const { return frequency > 0 && !IsMissing(value) ? value / frequency : kMissing; }
};

// The purposes for which baskets have weights.
enum WeightSet { kItemsetWeight, kSequenceWeight, kRuleWeight, kWeightSets };
using Weights = std::array<Weight, kWeightSets>;

struct WeightColumns {
  std::optional<ValueLocation> frequency{}, value{};  // without a value there is no weight
  Combining ofItems = Combining::Sum;                 // aggregates the weights of a set's items in a basket
  Combining ofBaskets = Combining::Sum;               // aggregates over the baskets
};

// The time of a row, beside its item.
struct PurchaseTime {
  double time = kMissing;
};
// The time and the weights of a row.
struct Purchase : PurchaseTime {
  Weights weights{};
};

// The columns that baskets are read from.
struct BasketColumns {
  KeyColumn basket, item;
  std::optional<ValueLocation> time{};
  bool skipsMissingTimes = false;
  std::array<WeightColumns, kWeightSets> weights{};

  bool HasWeights() const;
  // Sets the numbers of rows that don't count to TextKeys::kNone.
  void Read(const SelectedRows& rows, PurchaseTime* times, std::uint32_t* numbers) const;
  void Read(const SelectedRows& rows, Purchase* purchases, std::uint32_t* numbers) const;
};

class Baskets {
 public:
  explicit Baskets(ThreadPool& threads) : pool(threads) {}

  // Each process gets whole baskets. If neither names nor weights are wanted, the coordinator gets some, too.
  // Collective.
  Status Read(Communicator& grid, const RowSource& rows, const BasketColumns& places,
              bool wantsNames = false);

  // Calls use(matrix). The baskets must have been read with times.
  template <typename Use>
  Status WithTimes(Use use) const {
    const auto* const plain = std::get_if<SparseMatrix<PurchaseTime>>(&matrix);
    return plain ? use(*plain) : use(std::get<SparseMatrix<Purchase>>(matrix));
  }

  BasketColumns columns{};
  std::shared_ptr<const SharedKeys> names;  // of the baskets of this process, if requested
  std::shared_ptr<const SharedKeys> items;  // of all processes
  // A row for each basket of this process. An item is repeated as often as rows contain it.
  std::variant<SparseMatrix<NoValue>, SparseMatrix<PurchaseTime>, SparseMatrix<Purchase>> matrix;
  // Totals of all processes.
  double count = 0;                // baskets that have an item
  std::vector<double> countsWith;  // number of baskets, by item
  std::vector<double> rowsWith;    // number of rows, by item
  std::size_t longest = 0;         // the largest number of rows of a basket

 private:
  template <typename Value>
  Status Measure(Communicator& grid, const SparseMatrix<Value>& its);

  ThreadPool& pool;
};

}  // namespace zolt
