/*
 * Predicts a user's rating of an item from the user's other ratings, each shifted by the mean
 * difference between the two items and weighted by the number of rating pairs behind that mean.
 * Build must come first: it looks for a decimal unit in which the ratings are whole, then stores
 * sums and counts of differences in that unit. Exact predictions convert the user's ratings to the
 * unit and the result back; approximate ones convert the stored sums instead and handle several
 * items at once, one in each lane.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <optional>

#include "engines/recommender/item_pairs.h"
#include "host/api/clones.h"
#include "host/api/formats.h"

namespace zolt {
namespace {

// The difference between the ratings of two items by the users who have rated both.
struct Difference {
  Difference Reversed() const { return {-sum, count}; }
  friend bool operator==(const Difference&, const Difference&) = default;

  float sum = 0;  // of an item's ratings minus those of another one, in rating units
  std::int32_t count = 0;
};

// Differences of consecutive items from another one.
struct alignas(kLaneBytes) Differences {
  Lanes counts, sums;
};

// A rated item suggests its rating plus sums / counts, with weight counts. The weighted mean is
// therefore the total of counts * rating + sums, divided by the total of counts. `predicted` needs
// room for kLanes floats.
ZOLT_CLONES void AverageDifferences(const Differences* all, const RatedItem* ratedItems, std::size_t count,
                                    float* predicted) {
  Lanes products{}, sums{}, counts{};
  for (std::size_t i = 0; i < count; ++i) {
    const Differences& its = all[ratedItems[i].place];
    products += its.counts * ratedItems[i].value;
    sums += its.sums;
    counts += its.counts;
  }
  // Divides without a test, so a lane whose count is 0 has no usable quotient; the next line gives
  // it 0.
  const Lanes means = (products + sums) / counts;
  for (std::size_t lane = 0; lane < kLanes; ++lane) predicted[lane] = counts[lane] > 0 ? means[lane] : 0;
}

// The smallest unit of ratings, such as tenths. In these units all sums are exact, so that equally good items
// get equal predictions.
struct Units {
  static constexpr double kTens[] = {1, 10, 100, 1000};
  // True is neutral for the logical and in Merge: a thread without rows rules out nothing, and
  // without ratings the unit is 1.
  std::array<bool, std::size(kTens)> areWhole{true, true, true, true};

  void Add(std::uint32_t, const SparseRow<double>& row) {
    for (const double rating : row.values) {
      for (std::size_t i = 0; i < areWhole.size(); ++i) {
        const double units = rating * kTens[i];
        // Decimal fractions are inexact in binary: 0.07 * 100 gives 7.000000000000001, which must
        // pass as 7. NaN rules out no unit.
        areWhole[i] &= std::isnan(rating) || std::abs(units - std::rint(units)) <= 1e-12 * std::abs(units);
      }
    }
  }
  void Merge(const Units& other) {
    std::ranges::transform(areWhole, other.areWhole, areWhole.begin(), std::logical_and());
  }
  // The number of units in 1, or nothing if ratings aren't multiples of such a unit.
  std::optional<double> Of1() const {
    // The first match is the coarsest unit: 4 and 3.5 fail for 1 but are 40 and 35 in tenths, so
    // this returns 10.
    const auto* const whole = std::ranges::find(areWhole, true);
    return whole == areWhole.end() ? std::nullopt : std::optional(kTens[whole - areWhole.begin()]);
  }
};

// Predicts ratings from the mean differences between pairs of items.
class SlopeOne final : public RecommenderMethod {
 public:
  explicit SlopeOne(SharedRatings all) : RecommenderMethod(std::move(all)) {}

  Status Build(const TaskGroup& taskGroup, const RatingRows& known) {
    struct Sums {
      double sum = 0, count = 0;
    };
    // Covers each pairing of a rating of one item with one of the other. For ratings 4 and 5 of
    // the first and 3 of the later, it adds 9 * 1 - 3 * 2 = 3, which is (4 - 3) + (5 - 3), and a
    // count of 2.
    const auto add = [](Sums& sums, const RatingSums& first, const RatingSums& later) {
      sums.sum += first.sum * later.count - later.sum * first.count;
      sums.count += first.count * later.count;
    };
    Units found;
    RETURN_IF_FAILED(ratings->rows.byUser.Run(taskGroup.Threads(), found));
    RETURN_IF_FAILED(taskGroup.Agree());
    taskGroup.Merge(std::span(&found, 1));
    // Must precede the building of differences, where InUnits reads it, and follow the merge, so
    // that the unit fits the ratings of the whole group.
    units = found.Of1();
    return differences.Build<Sums>(taskGroup, known, add, [&](std::size_t, std::size_t, const Sums& sums) {
      constexpr double kMost = std::numeric_limits<std::int32_t>::max();
      // In tenths, a sum of 1.5 is stored as 15. The count is capped first because casting a
      // double beyond the range of the integer is undefined.
      return Difference{static_cast<float>(InUnits(sums.sum)),
                        static_cast<std::int32_t>(std::min(sums.count, kMost))};
    });
  }

  void Predict(const Profile& user, std::span<const std::uint32_t> items,
               std::span<double> predicted) const override {
    std::vector<double> values(user.values.size());
    std::ranges::transform(user.values, values.begin(), [&](double value) { return InUnits(value); });
    std::ranges::transform(items, predicted.begin(), [&](std::uint32_t item) {
      return Predict(user, values, item, [&](std::uint32_t rated) { return differences(item, rated); });
    });
  }
  Status PredictKnown(const TaskGroup& taskGroup, const RatingRows& known,
                      std::vector<double>& predicted) const override {
    if (!taskGroup.IsAlone()) return RecommenderMethod::PredictKnown(taskGroup, known, predicted);
    const auto predict = [this, values = std::vector<double>()](const Profile& user, std::uint32_t item,
                                                                auto of) mutable {
      values.resize(user.values.size());
      std::ranges::transform(user.values, values.begin(), [&](double value) { return InUnits(value); });
      return Predict(user, values, item, of);
    };
    return PredictByPairs(taskGroup.Threads(), differences, *ratings, known.byUser, predict, predicted);
  }

  bool HasApproximation() const override { return true; }
  Status PredictApproximately(ThreadPool& pool, std::span<const Profile> users, const LocalItems& mine,
                              ApproximateRatings& approximate) const override {
    return ApproximateByPairs(pool, *ratings, users, mine,
                              ApproximatePredictor{differences, units.value_or(1)}, approximate);
  }

  Status Rebuild(const TaskGroup& taskGroup, SharedRatings others, const RatingRows& known,
                 SharedMethod& made) const override {
    return BuildSlopeOne(taskGroup, std::move(others), known, made);
  }

  void Describe(const ReportProperty& report) const override {
    const double items = ratings->ItemCount();
    report(ZOLT_T_RECOMINFO_941, FromAscii(NumberToText(items * (items + 1) / 2 / 1024, 12)));
  }

 private:
  struct ApproximatePredictor {
    const ItemPairs<Difference>& differences;
    // Turns stored sums back into rating units, because ValueOf returns ratings unconverted.
    const double units;
    std::vector<Differences> rows{};
    std::vector<std::size_t> ahead{};

    double ValueOf(const Profile& user, std::size_t i) const { return user.values[i]; }
    // Must run before Predict, which looks up `rows` by RatedItem::place.
    void SelectItems(std::size_t first, std::span<const std::uint32_t> others) {
      rows.assign(others.size(), Differences());
      differences.Visit(first, others, ahead, [&](std::size_t i, const auto& row) {
        for (std::size_t lane = 0; lane < kLanes; ++lane) {
          rows[i].counts[lane] = static_cast<float>(row[lane].count);
          rows[i].sums[lane] = static_cast<float>(row[lane].sum / units);
        }
      });
    }
    void Predict(const Profile&, std::span<const RatedItem> ratedItems, float* predicted) const {
      AverageDifferences(rows.data(), ratedItems.data(), ratedItems.size(), predicted);
    }
  };

  double InUnits(double value) const { return units ? std::rint(value * *units) : value; }

  // Returns 0 if no user has rated the item together with one of the user's items. `of` returns the
  // difference from another item.
  template <typename Of>
  double Predict(const Profile& user, std::span<const double> values, std::uint32_t item, Of of) const {
    double sum = 0, count = 0;
    for (std::size_t i = 0; i < user.items.size(); ++i) {
      const std::uint32_t rated = user.items[i];
      // The user's own rating of the item must not help to predict it.
      if (rated == item) continue;
      const Difference its = of(rated);
      // In tenths, a rating of 4 is 40. With a difference of 15 over 3 pairs this adds 3 * 40 + 15
      // = 135, and alone it gives 135 / 3 / 10 = 4.5.
      sum += its.count * values[i] + its.sum;
      count += its.count;
    }
    return count > 0 ? sum / count / units.value_or(1) : 0;
  }

  ItemPairs<Difference> differences;
  // Empty if no unit fits. The sums in `differences` are in this unit, so both must change
  // together.
  std::optional<double> units;
};

}  // namespace

Status BuildSlopeOne(const TaskGroup& taskGroup, SharedRatings ratings, const RatingRows& known,
                     SharedMethod& built) {
  auto made = std::make_shared<SlopeOne>(std::move(ratings));
  RETURN_IF_FAILED(made->Build(taskGroup, known));
  // Assigned only after success, so a failed build leaves `built` as it was.
  built = std::move(made);
  return {};
}

}  // namespace zolt
