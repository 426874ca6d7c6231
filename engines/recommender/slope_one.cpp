#include "engines/recommender/item_pairs.h"
#include "engines/recommender/method.h"
#include "host/api/formats.h"
#include "host/api/interruption.h"

namespace zolt {
namespace {

struct Difference {
  float sum = 0;  // of the ratings of the earlier item, less those of the later one
  std::uint32_t count = 0;
};

class SlopeOne final : public RecommenderMethod {
 public:
  explicit SlopeOne(SharedRatings all) : RecommenderMethod(std::move(all)) {}

  Status Build(WorkerPool& pool, const RatingRows& known) {
    const std::size_t items = ratings->ItemCount();
    CheckInterruption(items * (items + 1) / 2 * sizeof(Difference));
    differences.resize(items * (items + 1) / 2);
    struct Sums {
      double sum = 0;
      std::uint32_t count = 0;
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
  // Item by item, so that what is known of one serves all users.
  void PredictAll(std::span<const Profile> users, std::span<double> predicted) const override {
    const std::uint32_t items = ratings->ItemCount();
    for (std::uint32_t item = 0; item < items; ++item) {
      for (std::size_t i = 0; i < users.size(); ++i) predicted[i * items + item] = Predict(users[i], item);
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
    double sum = 0, count = 0;
    for (std::size_t i = 0; i < user.items.size(); ++i) {
      const std::uint32_t rated = user.items[i];
      if (rated == item) continue;
      const bool isEarlier = item < rated;
      const Difference& its = differences[isEarlier ? Place(rated, item) : Place(item, rated)];
      sum += its.count * user.values[i] + (isEarlier ? its.sum : -its.sum);
      count += its.count;
    }
    return count > 0 ? sum / count : 0;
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
