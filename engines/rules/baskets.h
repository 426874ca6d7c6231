// Who has bought what: the items in baskets, as engines read them from the rows of any table.
//
//   Baskets baskets(pool);
//   RETURN_IF_FAILED(baskets.Read(grid, rows, {.basket = customer, .item = product}));
//   baskets.items->All()[17].text;  // the same one in all processes
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <variant>

#include "groups/key_pairs.h"
#include "host/api/missing.h"

namespace zolt {

// Lower bounds include their value and upper ones don't, but for the noise of arithmetic.
bool IsBelow(double value, double bound);
// An upper bound that leaves the value in, and hardly another one.
double JustAbove(double value);
// Bounds that are missing hold nothing back; a missing value is within no other ones.
bool IsWithin(double value, double least, double below);

enum class Combining : std::int32_t { Sum = 8, Mean = 16, Least = 32768, Most = 65536 };

// A missing value leaves the other one. Means are sums until they are divided.
double Combine(Combining how, double a, double b);

// A weight and how often it counts; both are missing where there is none.
struct Weight {
  double frequency = kMissing, value = kMissing;

  void Merge(Combining how, const Weight& next);
  double Mean() const { return frequency > 0 && !IsMissing(value) ? value / frequency : kMissing; }
};

// What baskets can be weighed by.
enum WeightSet { kItemsetWeight, kSequenceWeight, kRuleWeight, kWeightSets };
using Weights = std::array<Weight, kWeightSets>;

struct WeightColumns {
  std::optional<ValuePlace> frequency{}, value{};  // without a value there is no weight
  Combining ofItems = Combining::Sum;              // over what a basket has of a set of items
  Combining ofBaskets = Combining::Sum;            // over the baskets
};

// What a row says beside the item.
struct PurchaseTime {
  double time = kMissing;
};
struct Purchase : PurchaseTime {
  Weights weights{};
};

struct BasketColumns {
  KeyColumn basket, item;
  std::optional<ValuePlace> time{};
  bool skipsMissingTimes = false;
  std::array<WeightColumns, kWeightSets> weights{};

  bool HasWeights() const;
  // Rows that don't count lose their numbers.
  void Read(const SelectedRows& rows, PurchaseTime* times, std::uint32_t* numbers) const;
  void Read(const SelectedRows& rows, Purchase* purchases, std::uint32_t* numbers) const;
};

class Baskets {
 public:
  explicit Baskets(WorkerPool& workers) : pool(workers) {}

  // Processes get whole baskets: all of them, or only those that hold rows if names or weights are wanted.
  // Collective.
  Status Read(Communicator& grid, const RowSource& rows, const BasketColumns& places,
              bool wantsNames = false);

  // Calls use(matrix), of baskets that were read with times.
  template <typename Use>
  Status WithTimes(Use use) const {
    const auto* const plain = std::get_if<SparseMatrix<PurchaseTime>>(&matrix);
    return plain ? use(*plain) : use(std::get<SparseMatrix<Purchase>>(matrix));
  }

  BasketColumns columns{};
  std::shared_ptr<const SharedKeys> names;  // of the baskets of this process, if they were wanted
  std::shared_ptr<const SharedKeys> items;  // all
  // A row for each basket of this process. Items come as often as rows have named them.
  std::variant<SparseMatrix<NoValue>, SparseMatrix<PurchaseTime>, SparseMatrix<Purchase>> matrix;
  // Of all processes.
  double count = 0;                // of baskets that have an item
  std::vector<double> countsWith;  // of baskets, by item
  std::vector<double> rowsWith;    // how many name each item
  std::size_t longest = 0;         // the largest number of rows of a basket

 private:
  template <typename Value>
  Status Measure(Communicator& grid, const SparseMatrix<Value>& its);

  WorkerPool& pool;
};

}  // namespace zolt
