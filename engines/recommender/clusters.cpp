#include <algorithm>
#include <limits>

#include "engines/recommender/method.h"
#include "host/api/formats.h"
#include "host/api/messages.h"

namespace zolt {
namespace {

// What others who are alike say, as far as they say anything.
struct Opinion {
  double sum = 0, weights = 0;
  int count = 0;

  void Add(double change, double weight) {
    sum += change * weight;
    weights += std::abs(weight);
    ++count;
  }
  double Change() const { return weights > 0.0001 ? sum / weights : kMissing; }
};

class Clusters final : public RecommenderMethod {
 public:
  Clusters(SharedRatings all, Likeness itsLikeness, const NeighbourRules& itsRules)
      : RecommenderMethod(std::move(all)), alike(std::move(itsLikeness)), rules(itsRules) {
    for (std::uint32_t member = 0; member < alike.clusters.size(); ++member) {
      const std::int32_t cluster = alike.clusters[member];
      if (cluster < 0) continue;
      if (std::cmp_greater_equal(cluster, members.size()))
        members.resize(static_cast<std::size_t>(cluster) + 1);
      members[static_cast<std::size_t>(cluster)].push_back(member);
    }
  }

  Clusters(const Clusters& other, const NeighbourRules& itsRules) : Clusters(other) { rules = itsRules; }

  Status Build(const Team& team, const RatingRows& rows) {
    const OwnItems mine(team, ratings->ItemCount());
    if (alike.ofUsers) {
      if (team.IsAlone() && &rows == &ratings->rows) return {};
      const auto made = std::make_shared<SparseMatrix<double>>();
      changes = made;
      return rows.MappedByItem(
          team, ratings->numbers,
          [&](const Rating& rating) { return rating.value - ratings->MeanOf(rating.row); }, *made);
    }
    ofIdentical.resize(alike.clusters.size());
    return RunJobs(team.Workers(), mine.Size(), mine.Size() / 16 + 1, [&](std::size_t place) {
      const std::uint32_t item = mine.All()[place];
      Neighbours all;
      FindNeighbours(item, all);
      ofIdentical[item] = WeightOfIdentical(all);
      return Status();
    });
  }

  void Predict(const Profile& user, std::span<const std::uint32_t> items,
               std::span<double> predicted) const override {
    alike.ofUsers ? PredictByUsers(user, items, predicted) : PredictByItems(user, items, predicted);
  }

  Status LearnAnew(const Team& team, SharedRatings others, const RatingRows& some,
                   SharedMethod& made) const override {
    return BuildClusters(team, std::move(others), some, alike, rules, made);
  }

  void Describe(const Tell& tell) const override {
    static constexpr Status kDistances[] = {ZOLT_T_RECOMINFO_9AA, ZOLT_T_RECOMINFO_9AB, ZOLT_T_RECOMINFO_9AC,
                                            ZOLT_T_RECOMINFO_9AD, ZOLT_T_RECOMINFO_9AE, ZOLT_T_RECOMINFO_9AF,
                                            ZOLT_T_RECOMINFO_9B0};
    const auto text = [](Status label) { return FromAscii(GetMessageText(label)); };
    tell(ZOLT_T_RECOMINFO_944, FromAscii(std::to_string(rules.byThreshold ? 0 : rules.most)));
    tell(ZOLT_T_RECOMINFO_9A9, text(kDistances[static_cast<std::size_t>(alike.distance)]));
    tell(ZOLT_T_RECOMINFO_9B1, alike.column);
    tell(ZOLT_T_RECOMINFO_9B3, text(alike.byDensity ? ZOLT_T_RECOMINFO_9B4 : ZOLT_T_RECOMINFO_9B5));
    tell(ZOLT_T_RECOMINFO_9B6, FromAscii(std::to_string(alike.count)));
    tell(ZOLT_T_RECOMINFO_946, text(rules.byThreshold ? ZOLT_T_RECOMINFO_948 : ZOLT_T_RECOMINFO_947));
    if (rules.byThreshold) tell(ZOLT_T_RECOMINFO_948, FromAscii(NumberToText(rules.threshold, 12)));
  }

 private:
  struct Neighbour {
    double similarity;
    std::uint32_t member;
    double change = 0;  // how much more than others the user has given it
  };
  using Neighbours = std::vector<Neighbour>;
  static constexpr double kIdentical = std::numeric_limits<double>::max();  // nothing is between them

  double FindSimilarity(std::size_t a, std::size_t b) const {
    return ComputeSimilarity(alike.dimension, &alike.points[a * alike.dimension],
                             &alike.points[b * alike.dimension], alike.distance)
        .similarity;
  }
  // The others of its cluster. A single one isn't worth asking.
  void FindNeighbours(std::uint32_t member, Neighbours& found) const {
    found.clear();
    if (alike.clusters[member] < 0) return;
    const std::vector<std::uint32_t>& cluster = members[static_cast<std::size_t>(alike.clusters[member])];
    if (cluster.size() < 3) return;
    for (const std::uint32_t other : cluster) {
      const double similarity = FindSimilarity(member, other);
      if (other != member && !std::isnan(similarity)) found.push_back({similarity, other});
    }
  }
  // Far more than the others.
  static double WeightOfIdentical(const Neighbours& all) {
    double largest = -kIdentical;
    for (const Neighbour& each : all) {
      if (each.similarity < kIdentical) largest = std::max(largest, each.similarity);
    }
    return largest == -kIdentical || largest == 1 ? 1 : 100 * largest;
  }
  static void SortBySimilarity(Neighbours& all) {
    std::ranges::sort(all, [](const Neighbour& a, const Neighbour& b) {
      return a.similarity != b.similarity ? a.similarity > b.similarity : a.member < b.member;
    });
  }
  bool Counts(double similarity) const {
    return rules.byThreshold ? similarity > rules.threshold : !(rules.withoutNegative && similarity < 0);
  }
  // Of several ratings of an item by one user the first one counts, or all above a threshold.
  bool MayCount(bool isAgain) const { return rules.byThreshold || !isAgain; }
  bool HasEnough(const Opinion& opinion) const {
    return !rules.byThreshold && opinion.count >= std::max(rules.most, 1);
  }

  // By how much more than usual similar users have given the items.
  void PredictByUsers(const Profile& user, std::span<const std::uint32_t> items,
                      std::span<double> predicted) const {
    Neighbours neighbours;
    if (user.user != TextKeys::kNone) FindNeighbours(user.user, neighbours);
    const double identical = WeightOfIdentical(neighbours);
    SortBySimilarity(neighbours);
    std::vector<Opinion> opinions(ratings->ItemCount());
    for (const auto& [similarity, other, change] : neighbours) {
      if (!Counts(similarity)) break;
      const auto [rated, values] = changes ? (*changes)[other] : ratings->rows[other];
      const double mean = changes ? 0 : ratings->MeanOf(other);
      const double weight = similarity < kIdentical ? similarity : identical;
      std::uint32_t last = TextKeys::kNone;
      for (std::size_t i = 0; i < rated.size(); ++i) {
        if (std::isnan(values[i])) continue;
        const bool isAgain = std::exchange(last, rated[i]) == rated[i];
        Opinion& opinion = opinions[rated[i]];
        if (MayCount(isAgain) && !HasEnough(opinion)) {
          opinion.Add(values[i] - mean, weight);
        }
      }
    }
    std::ranges::transform(items, predicted.begin(), [&](std::uint32_t item) {
      const double change = opinions[item].Change();
      return std::isnan(change) ? user.Guess(item) : user.mean + change;
    });
  }

  // By how much more than others the user gives to similar items.
  void PredictByItems(const Profile& user, std::span<const std::uint32_t> items,
                      std::span<double> predicted) const {
    Neighbours rated;
    std::ranges::transform(items, predicted.begin(), [&](std::uint32_t item) {
      rated.clear();
      const std::int32_t cluster = alike.clusters[item];
      const bool isAlone = cluster < 0 || members[static_cast<std::size_t>(cluster)].size() < 3;
      for (std::size_t i = 0; i < user.items.size() && !isAlone; ++i) {
        const std::uint32_t other = user.items[i];
        if (alike.clusters[other] != cluster || other == item || !MayCount(user.IsAgain(i))) continue;
        const double similarity = FindSimilarity(item, other);
        const double change = user.values[i] - ratings->ofItems[other].mean;
        if (!std::isnan(similarity)) rated.push_back({similarity, other, change});
      }
      SortBySimilarity(rated);
      Opinion opinion;
      for (const auto& [similarity, other, change] : rated) {
        if (!Counts(similarity) || HasEnough(opinion)) break;
        opinion.Add(change, similarity < kIdentical ? similarity : ofIdentical[item]);
      }
      const double change = opinion.Change();
      return std::isnan(change) ? user.Guess(item) : ratings->ofItems[item].mean + change;
    });
  }

  const Likeness alike;
  NeighbourRules rules;
  std::vector<std::vector<std::uint32_t>> members;  // of each cluster
  // Where users are clustered: by how much more than usual all have given the process's items. A process that
  // knows all ratings needs no more than these.
  std::shared_ptr<const SparseMatrix<double>> changes{};
  std::vector<double> ofIdentical;  // weights, where items are
};

}  // namespace

Status BuildClusters(const Team& team, SharedRatings ratings, const RatingRows& known, Likeness alike,
                     const NeighbourRules& rules, SharedMethod& built) {
  auto made = std::make_shared<Clusters>(std::move(ratings), std::move(alike), rules);
  RETURN_IF_FAILED(made->Build(team, known));
  built = std::move(made);
  return {};
}

SharedMethod WithRules(const SharedMethod& clusters, const NeighbourRules& rules) {
  return std::make_shared<Clusters>(dynamic_cast<const Clusters&>(*clusters), rules);
}

}  // namespace zolt
