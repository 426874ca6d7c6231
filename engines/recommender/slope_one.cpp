#include <algorithm>

#include "engines/recommender/item_pairs.h"
#include "host/api/clones.h"
#include "host/api/formats.h"

namespace zolt {
namespace {

struct Difference {
  float sum = 0;  // of the ratings of the earlier item, less those of the later one
  std::int32_t count = 0;
};

// What those say who have rated an item together with some others.
struct alignas(kLaneBytes) Differences {
  Lanes counts, sums;  // of the ratings of the others, less those of the item
};

ZOLT_CLONES void AddUp(const Differences* all, const Voice* voices, std::size_t count, float* told) {
  Lanes products{}, sums{}, counts{};
  for (std::size_t i = 0; i < count; ++i) {
    const Differences& its = all[voices[i].place];
    products += its.counts * voices[i].value;
    sums += its.sums;
    counts += its.counts;
  }
  const Lanes means = (products + sums) / counts;
  for (std::size_t lane = 0; lane < kLanes; ++lane) told[lane] = counts[lane] > 0 ? means[lane] : 0;
}

class SlopeOne final : public RecommenderMethod {
 public:
  explicit SlopeOne(SharedRatings all) : RecommenderMethod(std::move(all)) {}

  Status Build(WorkerPool& pool, const RatingRows& known) {
    differences.Resize(ratings->ItemCount());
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
        differences(item, other) = {static_cast<float>(sums[other].sum), sums[other].count};
      }
    });
  }

  void Predict(const Profile& user, std::span<const std::uint32_t> items,
               std::span<double> predicted) const override {
    std::ranges::transform(items, predicted.begin(), [&](std::uint32_t item) { return Predict(user, item); });
  }

  bool HasGlance() const override { return true; }
  Status LookAt(WorkerPool& pool, std::span<const Profile> users, Glance& seen) const override {
    return GlanceAtPairs(pool, *ratings, users, Listener{differences}, seen);
  }

  void Describe(const Tell& tell) const override {
    tell(ZOLT_T_RECOMINFO_941, FromAscii(NumberToText(static_cast<double>(differences.Size()) / 1024, 12)));
  }

 private:
  struct Listener {
    const ItemPairs<Difference>& differences;
    std::vector<Differences> rows{};

    double ValueOf(const Profile& user, std::size_t i) const { return user.values[i]; }
    void Turn(std::size_t first, std::span<const std::uint32_t> others) {
      rows.resize(others.size());
      differences.Visit(first, others,
                        [&](std::size_t i, std::size_t lane, const Difference& its, bool isEarlier) {
                          rows[i].counts[lane] = static_cast<float>(its.count);
                          rows[i].sums[lane] = isEarlier ? its.sum : -its.sum;
                        });
    }
    void Tell(const Profile&, std::span<const Voice> voices, float* told) const {
      AddUp(rows.data(), voices.data(), voices.size(), told);
    }
  };

  // 0 for an item that nobody has rated together with one of the user's.
  double Predict(const Profile& user, std::uint32_t item) const {
    double sum = 0, count = 0;
    for (std::size_t i = 0; i < user.items.size(); ++i) {
      const std::uint32_t rated = user.items[i];
      if (rated == item) continue;
      const Difference& its = differences(item, rated);
      sum += its.count * user.values[i] + (item < rated ? its.sum : -its.sum);
      count += its.count;
    }
    return count > 0 ? sum / count : 0;
  }

  ItemPairs<Difference> differences;
};

}  // namespace

Status BuildSlopeOne(WorkerPool& pool, SharedRatings ratings, const RatingRows& known, SharedMethod& built) {
  auto made = std::make_shared<SlopeOne>(std::move(ratings));
  RETURN_IF_FAILED(made->Build(pool, known));
  built = std::move(made);
  return {};
}

}  // namespace zolt
