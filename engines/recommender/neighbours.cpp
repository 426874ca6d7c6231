#include <algorithm>
#include <array>
#include <limits>
#include <numeric>

#include "engines/recommender/item_pairs.h"
#include "engines/recommender/method.h"
#include "host/api/formats.h"
#include "host/api/messages.h"

namespace zolt {
namespace {

// Of 20,000 items they take 640 MB. Nobody rates so much that farther ones would count.
constexpr std::size_t kMostNeighbours = 4000;

struct Neighbour {
  std::uint32_t item;
  float similarity;
};

class Neighbours final : public RecommenderMethod {
 public:
  Neighbours(SharedRatings all, const NeighbourRules& itsRules)
      : RecommenderMethod(std::move(all)), rules(itsRules), hasAny(ratings->ItemCount()) {}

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
      hasAny[item] = !found.empty();
      Choose(found);
      ofItems[item].assign(found.begin(), found.end());
    };
    RatingRows centred;
    RETURN_IF_FAILED(Centre(pool, known, centred));
    ofItems.resize(hasAny.size());
    RETURN_IF_FAILED(SumItemPairs<Sums>(pool, rules.measure == rules.kCosine ? known : centred, add, use));
    return TurnRound(pool);
  }

  void Predict(const Profile& user, std::span<const std::uint32_t> items,
               std::span<double> predicted) const override {
    constexpr std::size_t kMany = 256;
    if (items.size() >= kMany && items.back() - items.front() == items.size() - 1) {
      return PredictRange(user, items.front(), predicted);
    }
    std::vector<Voice> voices;
    std::ranges::transform(items, predicted.begin(), [&](std::uint32_t item) {
      voices.clear();
      ForEachRated(user, [&](std::uint32_t rated, double change) {
        const std::vector<Neighbour>& its = near[rated];
        const auto place = std::ranges::lower_bound(its, item, {}, &Neighbour::item);
        if (place != its.end() && place->item == item) voices.push_back({place->similarity, change});
      });
      return Join(user, item, voices);
    });
  }

  // Goes through the items in pieces, so that what is said of them stays at hand.
  void PredictAll(std::span<const Profile> users, std::span<double> predicted) const override {
    for (const Profile& user : users) {
      PredictRange(user, 0, predicted.first(near.size()));
      predicted = predicted.subspan(near.size());
    }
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
  // What a rated item says of one that is similar to it.
  struct Voice {
    float similarity;
    double change;  // how much more than others the user has given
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

  void Choose(std::vector<Neighbour>& found) const {
    if (rules.byThreshold) {
      std::erase_if(found, [&](const Neighbour& each) { return !(each.similarity > rules.threshold); });
    }
    if (found.size() <= kMostNeighbours) return;
    std::ranges::nth_element(
        found, found.begin() + kMostNeighbours, [](const Neighbour& a, const Neighbour& b) {
          return a.similarity != b.similarity ? a.similarity > b.similarity : a.item < b.item;
        });
    found.resize(kMostNeighbours);
  }

  // From the neighbours of each item to the items that each one is a neighbour of: a user has rated few.
  Status TurnRound(WorkerPool& pool) {
    std::vector<std::uint32_t> counts(ofItems.size());
    for (const std::vector<Neighbour>& its : ofItems) {
      for (const Neighbour& each : its) ++counts[each.item];
    }
    near.resize(ofItems.size());
    RETURN_IF_FAILED(RunJobs(pool, near.size(), near.size() / 64 + 1, [&](std::size_t item) {
      near[item].reserve(counts[item]);
      return Status();
    }));
    for (std::uint32_t item = 0; item < ofItems.size(); ++item) {
      for (const auto& [neighbour, similarity] : std::exchange(ofItems[item], {})) {
        near[neighbour].push_back({item, similarity});
      }
    }
    ofItems = {};
    return {};
  }

  // The first rating of each counts.
  template <typename Use>
  void ForEachRated(const Profile& user, Use use) const {
    for (std::size_t i = 0; i < user.items.size(); ++i) {
      const std::uint32_t item = user.items[i];
      if (i == 0 || item != user.items[i - 1]) use(item, user.ofItems[item] - ratings->ofItems[item].mean);
    }
  }

  void PredictRange(const Profile& user, std::uint32_t begin, std::span<double> predicted) const {
    constexpr std::uint32_t kTogether = 1024;
    struct Rated {
      std::span<const Neighbour> near;  // the rest
      double change;
    };
    std::vector<Rated> all;
    ForEachRated(user, [&](std::uint32_t item, double change) {
      const auto place = std::ranges::lower_bound(near[item], begin, {}, &Neighbour::item);
      all.push_back({{place, near[item].end()}, change});
    });
    std::vector<Voice> voices;
    const std::uint32_t last = begin + static_cast<std::uint32_t>(predicted.size());
    for (std::uint32_t first = begin; first < last; first += kTogether) {
      const std::uint32_t end = std::min(first + kTogether, last);
      std::array<std::uint32_t, kTogether + 1> ends{};
      for (const Rated& rated : all) {
        for (const Neighbour& each : rated.near) {
          if (each.item >= end) break;
          ++ends[each.item - first + 1];
        }
      }
      std::partial_sum(ends.begin(), ends.end(), ends.begin());
      voices.resize(ends.back());
      for (Rated& rated : all) {
        std::size_t count = 0;
        for (; count < rated.near.size() && rated.near[count].item < end; ++count) {
          voices[ends[rated.near[count].item - first]++] = {rated.near[count].similarity, rated.change};
        }
        rated.near = rated.near.subspan(count);
      }
      std::uint32_t from = 0;
      for (std::uint32_t item = first; item < end; from = ends[item++ - first]) {
        predicted[item - begin] =
            Join(user, item, std::span(voices).subspan(from, ends[item - first] - from));
      }
    }
  }

  // The most similar ones have a say, and those as similar as the last of them.
  double Join(const Profile& user, std::uint32_t item, std::span<Voice> voices) const {
    if (!hasAny[item]) return kMissing;
    float least = -std::numeric_limits<float>::infinity();
    if (!rules.byThreshold && std::cmp_greater(voices.size(), rules.most)) {
      const auto last = voices.begin() + (rules.most - 1);
      std::ranges::nth_element(voices, last, std::greater(), &Voice::similarity);
      least = last->similarity;
    }
    if (!rules.byThreshold && rules.withoutNegative) least = std::max(least, 0.0f);
    double sum = 0, weights = 0;
    for (const auto& [similarity, change] : voices) {
      if (similarity < least) continue;
      weights += std::abs(similarity);
      sum += change * similarity;
    }
    return weights > 0.0001 ? ratings->ofItems[item].mean + sum / weights : user.Guess(item);
  }

  const NeighbourRules rules;
  std::vector<char> hasAny;                     // whether an item has any similar ones
  std::vector<std::vector<Neighbour>> ofItems;  // while the method is built
  std::vector<std::vector<Neighbour>> near;     // by what is rated, in the order of the items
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
