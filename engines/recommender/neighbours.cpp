#include "engines/recommender/item_pairs.h"
#include "engines/recommender/method.h"
#include "host/api/formats.h"
#include "host/api/messages.h"

namespace zolt {
namespace {

// Of 20,000 items they take 640 MB. Nobody rates so much that farther ones would count.
constexpr std::ptrdiff_t kMostNeighbours = 4000;

struct Neighbour {
  std::uint32_t item;
  float similarity;
};

class Neighbours final : public RecommenderMethod {
 public:
  Neighbours(SharedRatings all, const NeighbourRules& itsRules)
      : RecommenderMethod(std::move(all)), rules(itsRules), ofItems(ratings->ItemCount()) {}

  Status Build(WorkerPool& pool, const RatingRows& known) {
    struct Sums {
      double xy = 0, xx = 0, yy = 0;
    };
    const auto add = [](Sums& sums, double x, double y) {
      sums.xy += x * y;
      sums.xx += x * x;
      sums.yy += y * y;
    };
    const auto use = [&](std::uint32_t item, const std::vector<Sums>& sums) {
      std::vector<Neighbour> found;
      for (std::uint32_t other = 0; other < sums.size(); ++other) {
        const auto& [xy, xx, yy] = sums[other];
        if (other != item && xx * yy > 0)
          found.push_back({other, static_cast<float>(xy / std::sqrt(xx * yy))});
      }
      Keep(found, ofItems[item]);
    };
    RatingRows centred;
    RETURN_IF_FAILED(Centre(pool, known, centred));
    return SumItemPairs<Sums>(pool, rules.measure == rules.kCosine ? known : centred, add, use);
  }

  void Predict(const Profile& user, std::span<const std::uint32_t> items,
               std::span<double> predicted) const override {
    std::ranges::transform(items, predicted.begin(), [&](std::uint32_t item) {
      if (!ofItems[item].hasAny) return kMissing;
      const double change = ChangeBy(user, ofItems[item].nearest);
      return std::isnan(change) ? user.Guess(item) : ratings->ofItems[item].mean + change;
    });
  }

  void Describe(const Tell& tell) const override {
    static constexpr Status kMeasures[] = {ZOLT_T_RECOMINFO_94B, ZOLT_T_RECOMINFO_949, ZOLT_T_RECOMINFO_94A};
    const auto text = [](Status label) { return FromAscii(GetMessageText(label)); };
    tell(ZOLT_T_RECOMINFO_944, FromAscii(std::to_string(rules.byThreshold ? 0 : rules.most)));
    tell(ZOLT_T_RECOMINFO_945, text(kMeasures[rules.measure - 1]));
    tell(ZOLT_T_RECOMINFO_946, text(rules.byThreshold ? ZOLT_T_RECOMINFO_948 : ZOLT_T_RECOMINFO_947));
    if (rules.byThreshold) tell(ZOLT_T_RECOMINFO_948, FromAscii(NumberToText(rules.threshold, 12)));
  }

 private:
  struct Found {
    std::vector<Neighbour> nearest;  // the most similar one first
    bool hasAny = false;
  };

  // Ratings less the mean of their item or user.
  Status Centre(WorkerPool& pool, const RatingRows& known, RatingRows& centred) const {
    if (rules.measure == rules.kCosine) return {};
    return known.Mapped(
        pool,
        [&](const Rating& rating) {
          return rating.value - (rules.measure == rules.kPearson ? ratings->ofItems[rating.column].mean
                                                                 : ratings->ofUsers[rating.row].mean);
        },
        centred);
  }

  void Keep(std::vector<Neighbour>& found, Found& kept) const {
    kept.hasAny = !found.empty();
    if (rules.byThreshold) {
      std::erase_if(found, [&](const Neighbour& each) { return !(each.similarity > rules.threshold); });
    }
    const auto end = found.begin() + std::min(std::ssize(found), kMostNeighbours);
    std::ranges::partial_sort(found, end, [](const Neighbour& a, const Neighbour& b) {
      return a.similarity != b.similarity ? a.similarity > b.similarity : a.item < b.item;
    });
    kept.nearest.assign(found.begin(), end);
  }

  // How much more than their means the user gives to similar items; missing where there are none. Those as
  // similar as the last one that counts do, too.
  double ChangeBy(const Profile& user, const std::vector<Neighbour>& nearest) const {
    double sum = 0, weights = 0;
    float last = 0;
    int used = 0;
    for (const auto& [item, similarity] : nearest) {
      const double rating = user.ofItems[item];
      if (std::isnan(rating)) continue;
      if (!rules.byThreshold) {
        if (used >= rules.most && similarity != last) break;
        if (rules.withoutNegative && similarity < 0) break;
      }
      ++used;
      last = similarity;
      weights += std::abs(similarity);
      sum += (rating - ratings->ofItems[item].mean) * similarity;
    }
    return weights > 0.0001 ? sum / weights : kMissing;
  }

  const NeighbourRules rules;
  std::vector<Found> ofItems;
};

}  // namespace

Status BuildNeighbours(WorkerPool& pool, SharedRatings ratings, const RatingRows& known,
                       const NeighbourRules& rules, SharedMethod& built) {
  auto made = std::make_shared<Neighbours>(std::move(ratings), rules);
  RETURN_IF_FAILED(made->Build(pool, known));
  built = std::move(made);
  return {};
}

}  // namespace zolt
