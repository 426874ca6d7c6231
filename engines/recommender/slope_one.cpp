#include <algorithm>
#include <tuple>

#include "engines/recommender/item_pairs.h"
#include "engines/recommender/method.h"
#include "host/api/clones.h"
#include "host/api/formats.h"
#include "host/api/interruption.h"

namespace zolt {
namespace {

struct Difference {
  float sum = 0;  // of the ratings of the earlier item, less those of the later one
  std::int32_t count = 0;
};

// What a rating says of items that come before its own, one after the other.
ZOLT_CLONES void AddEarlier(const Difference* its, double rating, std::size_t count, double* sums,
                            double* counts) {
  for (std::size_t i = 0; i < count; ++i) {
    sums[i] += its[i].count * rating + its[i].sum;
    counts[i] += its[i].count;
  }
}

class SlopeOne final : public RecommenderMethod {
 public:
  explicit SlopeOne(SharedRatings all) : RecommenderMethod(std::move(all)) {}

  Status Build(WorkerPool& pool, const RatingRows& known) {
    const std::size_t items = ratings->ItemCount();
    CheckInterruption(items * (items + 1) / 2 * sizeof(Difference));
    differences.resize(items * (items + 1) / 2);
    struct Sums {
      double sum = 0;
      std::int32_t count = 0;
    };
    const auto add = [](Sums& sums, double rating, double other) {
      sums.sum += other - rating;
      ++sums.count;
    };
    return SumItemPairs<Sums>(pool, known, add, [&](std::uint32_t item, const std::vector<Sums>& sums) {
      for (std::uint32_t other = 0; other < item; ++other) {
        differences[Place(item, other)] = {static_cast<float>(sums[other].sum), sums[other].count};
      }
    });
  }

  void Predict(const Profile& user, std::span<const std::uint32_t> items,
               std::span<double> predicted) const override {
    std::ranges::transform(items, predicted.begin(), [&](std::uint32_t item) { return Predict(user, item); });
  }
  // Some items at a time, so that what is known of one serves all users, and what it says of those before it
  // is read in one go.
  void PredictAll(std::span<const Profile> users, std::span<double> predicted) const override {
    constexpr std::uint32_t kTogether = 64;
    const std::uint32_t items = ratings->ItemCount();
    std::vector<double> counts(users.size() * kTogether);
    for (std::uint32_t first = 0; first < items; first += kTogether) {
      const std::uint32_t end = std::min(first + kTogether, items);
      for (std::uint32_t item = first; item < end; ++item) {
        for (std::size_t i = 0; i < users.size(); ++i) {
          std::tie(predicted[i * items + item], counts[i * kTogether + item - first]) =
              Add(users[i], item, end);
        }
      }
      for (std::size_t i = 0; i < users.size(); ++i) {
        double *const sums = &predicted[i * items + first], *const its = &counts[i * kTogether];
        const std::vector<std::uint32_t>& rated = users[i].items;
        for (auto next = std::ranges::lower_bound(rated, end); next != rated.end(); ++next) {
          const double rating = users[i].values[static_cast<std::size_t>(next - rated.begin())];
          AddEarlier(&differences[Place(*next, first)], rating, end - first, sums, its);
        }
        for (std::uint32_t k = 0; k < end - first; ++k) sums[k] = its[k] > 0 ? sums[k] / its[k] : 0;
      }
    }
  }

  // Each time, all differences come from memory.
  std::size_t UsersAtOnce() const override { return 128; }

  void Describe(const Tell& tell) const override {
    tell(ZOLT_T_RECOMINFO_941, FromAscii(NumberToText(static_cast<double>(differences.size()) / 1024, 12)));
  }

 private:
  // 0 for an item that nobody has rated together with one of the user's.
  double Predict(const Profile& user, std::uint32_t item) const {
    const auto [sum, count] = Add(user, item, ratings->ItemCount());
    return count > 0 ? sum / count : 0;
  }
  // What ratings of items below `end` say of an item, and how many users have said it.
  std::pair<double, double> Add(const Profile& user, std::uint32_t item, std::uint32_t end) const {
    double sum = 0, count = 0;
    for (std::size_t i = 0; i < user.items.size() && user.items[i] < end; ++i) {
      const std::uint32_t rated = user.items[i];
      if (rated == item) continue;
      const bool isEarlier = item < rated;
      const Difference& its = differences[isEarlier ? Place(rated, item) : Place(item, rated)];
      sum += its.count * user.values[i] + (isEarlier ? its.sum : -its.sum);
      count += its.count;
    }
    return {sum, count};
  }

  static std::size_t Place(std::size_t later, std::size_t earlier) {
    return later * (later + 1) / 2 + earlier;
  }

  std::vector<Difference> differences;  // of each pair of items
};

}  // namespace

Status BuildSlopeOne(WorkerPool& pool, SharedRatings ratings, const RatingRows& known, SharedMethod& built) {
  auto made = std::make_shared<SlopeOne>(std::move(ratings));
  RETURN_IF_FAILED(made->Build(pool, known));
  built = std::move(made);
  return {};
}

}  // namespace zolt
