#include <algorithm>
#include <cmath>
#include <functional>

#include "engines/recommender/item_pairs.h"
#include "host/api/clones.h"
#include "host/api/formats.h"
#include "host/api/messages.h"

namespace zolt {
namespace {

// The similarity of two items in fixed-point representation: more precise than a float, so that fewer are
// equal, and faster to compare.
struct Similarity {
  static constexpr std::int32_t kNone = std::numeric_limits<std::int32_t>::min();
  static constexpr std::int32_t kLeast = kNone + 1;
  static constexpr double kUnit = 0x1p-30;

  Similarity() = default;
  explicit Similarity(double its) : order(static_cast<std::int32_t>(std::lrint(its / kUnit))) {}

  Similarity Reversed() const { return *this; }
  friend bool operator==(const Similarity&, const Similarity&) = default;

  std::int32_t order = kNone;
};

// Similarities of consecutive items with another one.
struct alignas(kLaneBytes) Similarities {
  LaneInts orders;
};

// Weighted sums of deviations over the most similar rated items, including those that are as similar as the
// last of these.
struct alignas(kLaneBytes) DeviationSums {
  Lanes changes, weights;
};
// `rest` must have space for `count` + 1 elements.
ZOLT_CLONES void SumDeviations(const Similarities* all, const RatedItem* ratedItems, std::size_t count,
                               std::size_t most, Similarities* rest, DeviationSums& sums) {
  constexpr std::size_t kAtOnce = 10;  // number of best similarities that fit into registers
  const LaneInts none = LaneInts{} + Similarity::kLeast;
  LaneInts least = none;
  for (std::size_t done = 0; done < most && most < count; done += kAtOnce) {
    LaneInts best[kAtOnce];
#pragma GCC unroll 10
    for (LaneInts& each : best) each = none;
    for (std::size_t i = 0; i < count; i += 2) {  // processing two at a time is faster
      const bool isLast = i + 1 == count;
      const LaneInts a = done == 0 ? all[ratedItems[i].place].orders : rest[i].orders;
      const LaneInts b = isLast ? none : done == 0 ? all[ratedItems[i + 1].place].orders : rest[i + 1].orders;
      LaneInts larger = a > b ? a : b, smaller = a > b ? b : a;
#pragma GCC unroll 10
      for (LaneInts& each : best) {
        const LaneInts its = each, left = its > larger ? larger : its;
        each = its > larger ? its : larger;
        larger = left > smaller ? left : smaller;
        smaller = left > smaller ? smaller : left;
      }
      if (done + kAtOnce >= most) continue;
      rest[i].orders = larger;
      rest[i + 1].orders = smaller;
    }
#pragma GCC unroll 10
    for (std::size_t k = 0; k < kAtOnce; ++k) {
      if (done + k + 1 == most) least = best[k];
    }
  }
  Lanes changes{}, weights{};
  for (std::size_t i = 0; i < count; ++i) {
    const LaneInts its = all[ratedItems[i].place].orders;
    const Lanes weight = __builtin_convertvector(its & (its >= least), Lanes);
    changes += weight * ratedItems[i].value;
    weights += weight < 0 ? -weight : weight;
  }
  sums = {changes, weights};
}

// Item-based collaborative filtering.
class Neighbours final : public RecommenderMethod {
 public:
  Neighbours(SharedRatings all, const NeighbourRules& itsRules)
      : RecommenderMethod(std::move(all)), rules(itsRules), hasAny(ratings->ItemCount()) {}

  Status Build(const TaskGroup& taskGroup, const RatingRows& known) {
    struct Products {
      double xy = 0, xx = 0, yy = 0;
    };
    const auto add = [](Products& sums, const RatingSums& x, const RatingSums& y) {
      sums.xy += x.sum * y.sum;
      sums.xx += x.squares * y.count;
      sums.yy += y.squares * x.count;
    };
    const auto make = [&](std::size_t item, std::size_t other, const Products& sums) {
      if (!(sums.xx * sums.yy > 0)) return Similarity();
      for (const std::size_t each : {item, other}) {
        if (!hasAny[each]) hasAny[each] = true;
      }
      const double similarity = sums.xy / std::sqrt(sums.xx * sums.yy);
      const bool counts =
          rules.byThreshold ? similarity > rules.threshold : !rules.withoutNegative || similarity >= 0;
      return counts ? Similarity(similarity) : Similarity();
    };
    RatingRows centred;
    RETURN_IF_FAILED(Centre(taskGroup.Threads(), known, centred));
    RETURN_IF_FAILED(
        similarities.Build<Products>(taskGroup, rules.measure == rules.kCosine ? known : centred, add, make));
    RETURN_IF_FAILED(taskGroup.Agree());
    taskGroup.Combine(std::span(hasAny));
    return {};
  }

  void Predict(const Profile& user, std::span<const std::uint32_t> items,
               std::span<double> predicted) const override {
    std::vector<Neighbour> rated;
    std::ranges::transform(items, predicted.begin(), [&](std::uint32_t item) {
      return Predict(user, item, rated, [&](std::uint32_t other) { return similarities(item, other); });
    });
  }
  Status PredictKnown(const TaskGroup& taskGroup, const RatingRows& known,
                      std::vector<double>& predicted) const override {
    if (!taskGroup.IsAlone()) return RecommenderMethod::PredictKnown(taskGroup, known, predicted);
    const auto predict = [this, rated = std::vector<Neighbour>()](const Profile& user, std::uint32_t item,
                                                                  auto of) mutable {
      return Predict(user, item, rated, of);
    };
    return PredictByPairs(taskGroup.Threads(), similarities, *ratings, known.byUser, predict, predicted);
  }

  bool HasApproximation() const override { return true; }
  Status PredictApproximately(ThreadPool& pool, std::span<const Profile> users, const LocalItems& mine,
                              ApproximateRatings& approximate) const override {
    return ApproximateByPairs(pool, *ratings, users, mine, ApproximatePredictor{*this}, approximate);
  }

  Status Rebuild(const TaskGroup& taskGroup, SharedRatings others, const RatingRows& known,
                 SharedMethod& made) const override {
    return BuildNeighbours(taskGroup, std::move(others), known, rules, made);
  }

  void Describe(const ReportProperty& report) const override {
    static constexpr Status kMeasures[] = {ZOLT_T_RECOMINFO_94B, ZOLT_T_RECOMINFO_949, ZOLT_T_RECOMINFO_94A};
    const auto text = [](Status label) { return FromAscii(GetMessageText(label)); };
    report(ZOLT_T_RECOMINFO_944, FromAscii(std::to_string(rules.byThreshold ? 0 : rules.most)));
    report(ZOLT_T_RECOMINFO_945, text(kMeasures[rules.measure - 1]));
    report(ZOLT_T_RECOMINFO_946, text(rules.byThreshold ? ZOLT_T_RECOMINFO_948 : ZOLT_T_RECOMINFO_947));
    if (rules.byThreshold) report(ZOLT_T_RECOMINFO_948, FromAscii(NumberToText(rules.threshold, 12)));
  }

 private:
  struct Neighbour {
    std::int32_t order;
    double change;
  };
  struct ApproximatePredictor {
    const Neighbours& method;
    std::size_t first = 0;
    std::vector<Similarities> rows{}, rest{};
    std::vector<std::size_t> ahead{};

    double ValueOf(const Profile& user, std::size_t i) const {
      return method.Counts(user, i) ? method.ChangeOf(user, i) : kMissing;
    }
    void SelectItems(std::size_t itsFirst, std::span<const std::uint32_t> others) {
      first = itsFirst;
      rows.assign(others.size(), {LaneInts{} + Similarity::kNone});
      method.similarities.Visit(first, others, ahead, [&](std::size_t i, const auto& row) {
        for (std::size_t lane = 0; lane < kLanes; ++lane) rows[i].orders[lane] = row[lane].order;
      });
    }
    void Predict(const Profile& user, std::span<const RatedItem> ratedItems, float* predicted) {
      rest.resize(std::max(rest.size(), ratedItems.size() + 1));
      DeviationSums sums;
      SumDeviations(rows.data(), ratedItems.data(), ratedItems.size(), method.Most(ratedItems.size()),
                    rest.data(), sums);
      for (std::size_t lane = 0; lane < std::min(kLanes, method.hasAny.size() - first); ++lane) {
        predicted[lane] =
            method.CombineApproximately(user, first + lane, sums.changes[lane], sums.weights[lane]);
      }
    }
  };
  static constexpr double kLeastWeight = 0.0001;  // total weight of neighbours

  // Subtracts the mean of the item or the user from ratings.
  Status Centre(ThreadPool& pool, const RatingRows& known, RatingRows& centred) const {
    if (rules.measure == rules.kCosine) return {};
    return known.Mapped(
        pool,
        [&](const Rating& rating) {
          return rating.value - (rules.measure == rules.kPearson ? ratings->ofItems[rating.column].mean
                                                                 : ratings->MeanOf(rating.row));
        },
        centred);
  }

  // If an item has several ratings, the first one counts, or all with a similarity threshold.
  bool Counts(const Profile& user, std::size_t i) const { return rules.byThreshold || !user.IsAgain(i); }
  double ChangeOf(const Profile& user, std::size_t i) const {
    return user.values[i] - ratings->ofItems[user.items[i]].mean;
  }
  // The number of neighbours that count.
  std::size_t Most(std::size_t count) const {
    return rules.byThreshold ? count : std::min(count, static_cast<std::size_t>(std::max(rules.most, 1)));
  }

  // Whether there is no prediction at all for an item. Our own client always gets one.
  bool IsLeftOut(const Profile& user, std::size_t item) const {
    return !hasAny[item] && user.fallback != Fallback::Means;
  }

  // `of` returns the similarity with another item. `rated` is a buffer.
  template <typename Of>
  double Predict(const Profile& user, std::uint32_t item, std::vector<Neighbour>& rated, Of of) const {
    rated.clear();
    for (std::size_t i = 0; i < user.items.size(); ++i) {
      const std::int32_t order = of(user.items[i]).order;
      if (order >= Similarity::kLeast && Counts(user, i)) rated.push_back({order, ChangeOf(user, i)});
    }
    return Combine(user, item, rated);
  }
  double Combine(const Profile& user, std::uint32_t item, std::vector<Neighbour>& rated) const {
    if (IsLeftOut(user, item)) return kMissing;
    const std::size_t most = Most(rated.size());
    std::int32_t least = Similarity::kLeast;
    if (most < rated.size()) {
      std::vector<std::int32_t> orders(rated.size());
      std::ranges::transform(rated, orders.begin(), &Neighbour::order);
      const auto last = orders.begin() + static_cast<std::ptrdiff_t>(most - 1);
      std::ranges::nth_element(orders, last, std::greater());
      least = *last;
    }
    double sum = 0, weights = 0;
    for (const auto& [order, change] : rated) {
      if (order < least) continue;
      const double weight = order * Similarity::kUnit;
      weights += std::abs(weight);
      sum += change * weight;
    }
    return weights > kLeastWeight ? ratings->ofItems[item].mean + sum / weights : user.Guess(item);
  }
  // The same in single precision.
  float CombineApproximately(const Profile& user, std::size_t item, float sum, float units) const {
    if (IsLeftOut(user, item)) return ApproximateRatings::kNothing;
    const double weights = units * Similarity::kUnit;
    if (std::abs(weights - kLeastWeight) < kLeastWeight / 8) return std::numeric_limits<float>::quiet_NaN();
    const double its = weights > kLeastWeight ? ratings->ofItems[item].mean + sum / units
                                              : user.Guess(static_cast<std::uint32_t>(item));
    return static_cast<float>(its);
  }

  const NeighbourRules rules;
  std::vector<std::atomic<bool>> hasAny;  // whether an item has similar ones, in all processes
  ItemPairs<Similarity> similarities;
};

}  // namespace

Status BuildNeighbours(const TaskGroup& taskGroup, SharedRatings ratings, const RatingRows& known,
                       const NeighbourRules& rules, SharedMethod& built) {
  auto made = std::make_shared<Neighbours>(std::move(ratings), rules);
  RETURN_IF_FAILED(made->Build(taskGroup, known));
  built = std::move(made);
  return {};
}

}  // namespace zolt
