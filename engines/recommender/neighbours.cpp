#include <algorithm>
#include <array>
#include <limits>
#include <numeric>

#include "engines/recommender/item_pairs.h"
#include "engines/recommender/method.h"
#include "host/api/clones.h"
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

// What rated items say of one that is similar to them.
struct Voices {
  std::span<const float> similarities;
  std::span<const double> changes;  // how much more than others the user has given
};

using Eight = float __attribute__((vector_size(32), aligned(4), may_alias));
using EightInts = std::int32_t __attribute__((vector_size(32)));

// The one that so many are as large as or larger, without any decision that depends on them.
ZOLT_CLONES float FindLarge(const float* numbers, std::size_t count, std::int32_t most) {
  constexpr std::size_t kMany = 64;
  constexpr float kInfinite = std::numeric_limits<float>::infinity();
  float all[kMany + 8];
  if (count > kMany) {
    std::vector<float> sorted(numbers, numbers + count);
    std::ranges::nth_element(sorted, sorted.begin() + (most - 1), std::greater());
    return sorted[static_cast<std::size_t>(most) - 1];
  }
  std::copy_n(numbers, count, all);
  std::fill_n(all + count, 8, -kInfinite);
  Eight least = Eight{} + kInfinite;
  for (std::size_t i = 0; i < count; i += 8) {
    const Eight some = *reinterpret_cast<const Eight*>(all + i);
    EightInts larger{};
    for (std::size_t k = 0; k < count; ++k) larger -= all[k] > some;
    least = ((larger < most) & (some < least)) ? some : least;
  }
  float found = kInfinite;
  for (std::size_t i = 0; i < 8; ++i) found = std::min(found, least[i]);
  return found;
}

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
    std::vector<float> similarities;
    std::vector<double> changes;
    std::ranges::transform(items, predicted.begin(), [&](std::uint32_t item) {
      similarities.clear();
      changes.clear();
      ForEachRated(user, [&](std::uint32_t rated, double change) {
        const std::vector<Neighbour>& its = near[rated];
        const auto place = std::ranges::lower_bound(its, item, {}, &Neighbour::item);
        if (place == its.end() || place->item != item) return;
        similarities.push_back(place->similarity);
        changes.push_back(change);
      });
      return Join(user, item, {similarities, changes});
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
    std::vector<float> similarities;
    std::vector<double> changes;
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
      similarities.resize(ends.back());
      changes.resize(ends.back());
      for (Rated& rated : all) {
        std::size_t count = 0;
        for (; count < rated.near.size() && rated.near[count].item < end; ++count) {
          const std::uint32_t place = ends[rated.near[count].item - first]++;
          similarities[place] = rated.near[count].similarity;
          changes[place] = rated.change;
        }
        rated.near = rated.near.subspan(count);
      }
      std::uint32_t from = 0;
      for (std::uint32_t item = first; item < end; from = ends[item++ - first]) {
        const std::uint32_t its = ends[item - first] - from;
        const Voices voices{{&similarities[from], its}, {&changes[from], its}};
        predicted[item - begin] = Join(user, item, voices);
      }
    }
  }

  // The most similar ones have a say, and those as similar as the last of them.
  double Join(const Profile& user, std::uint32_t item, const Voices& voices) const {
    if (!hasAny[item]) return kMissing;
    float least = -std::numeric_limits<float>::infinity();
    const std::size_t count = voices.similarities.size();
    if (!rules.byThreshold && std::cmp_greater(count, rules.most)) {
      least = FindLarge(voices.similarities.data(), count, rules.most);
    }
    if (!rules.byThreshold && rules.withoutNegative) least = std::max(least, 0.0f);
    double sum = 0, weights = 0;
    for (std::size_t i = 0; i < count; ++i) {
      const double weight = voices.similarities[i] < least ? 0 : voices.similarities[i];
      weights += std::abs(weight);
      sum += voices.changes[i] * weight;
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
