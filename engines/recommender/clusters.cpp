/*
 * Predicts ratings from members of the same cluster: either from how similar users deviate from
 * their own means, or from how the user's ratings of similar items deviate from the means of
 * these. Build prepares what predictions share and has to succeed before they start. Members of
 * user clusters may be spread over processes, so FindSimilar lets each process search its own
 * members and merges the lists, which PredictByUsers then takes from the profile. Where no
 * deviation can be computed, the profile's guess replaces the prediction.
 */
#include <algorithm>
#include <limits>
#include <numeric>

#include "engines/recommender/recommender_method.h"
#include "host/api/formats.h"
#include "host/api/messages.h"

namespace zolt {
namespace {

// A weighted mean of the deviations of similar users or items.
struct WeightedDeviation {
  double sum = 0, weights = 0;
  int count = 0;

  // The divisor takes absolute weights, so a dissimilar neighbour counts with its change reversed.
  // Changes of 1 with weight 0.5 and -1 with weight -0.5 give (0.5 + 0.5) / 1 = 1.
  void Add(double change, double weight) {
    sum += change * weight;
    weights += std::abs(weight);
    ++count;
  }
  // Weights that nearly vanish, or no neighbours at all, give a missing value, which both
  // predictions replace by a guess.
  double Change() const { return weights > 0.0001 ? sum / weights : kMissing; }
};

// Collaborative filtering among the members of the same cluster of users or items.
class Clusters final : public RecommenderMethod {
 public:
  Clusters(SharedRatings all, SimilarityClusters itsClusters, const NeighbourRules& itsRules)
      : RecommenderMethod(std::move(all)), similar(std::move(itsClusters)), rules(itsRules) {
    // `member` is an index into this process's part. Members with a negative cluster number belong
    // to none and get into no list.
    for (std::uint32_t member = 0; member < similar.clusters.size(); ++member) {
      const std::int32_t cluster = similar.clusters[member];
      if (cluster < 0) continue;
      if (std::cmp_greater_equal(cluster, members.size()))
        members.resize(static_cast<std::size_t>(cluster) + 1);
      members[static_cast<std::size_t>(cluster)].push_back(member);
    }
    // These sizes count local members only, until CountMembers adds those of the other processes.
    for (const std::vector<std::uint32_t>& its : members) sizes.push_back(its.size());
  }

  // Needs no new Build: cluster sizes, deviations and the weights of coinciding points don't
  // depend on the rules.
  Clusters(const Clusters& other, const NeighbourRules& itsRules) : Clusters(other) { rules = itsRules; }

  Status Build(const TaskGroup& taskGroup, const RatingRows& rows) {
    const LocalItems mine(taskGroup, ratings->ItemCount());
    if (similar.ofUsers) {
      if (!taskGroup.IsAlone()) RETURN_IF_FAILED(CountMembers(taskGroup));
      // With all ratings at hand, PredictByUsers reads them directly and subtracts each user's
      // mean itself. Otherwise `changes` holds values from which the mean has already been
      // subtracted.
      if (taskGroup.IsAlone() && &rows == &ratings->rows) return {};
      const auto made = std::make_shared<SparseMatrix<double>>();
      changes = made;
      return rows.MappedByItem(
          taskGroup, ratings->numbers,
          [&](const Rating& rating) { return rating.value - ratings->MeanOf(rating.row); }, *made);
    }
    // Each job writes only the element of its own item, so the threads need no lock. Elements of
    // items that belong to other processes stay 0.
    ofIdentical.resize(similar.clusters.size());
    return RunJobs(taskGroup.Threads(), mine.Size(), mine.Size() / 16 + 1, [&](std::size_t place) {
      const std::uint32_t item = mine.All()[place];
      ofIdentical[item] = WeightOfIdentical(FindNeighbours(item, similar.clusters[item], PointOf(item)));
      return Status();
    });
  }

  void Predict(const Profile& user, std::span<const std::uint32_t> items,
               std::span<double> predicted) const override {
    similar.ofUsers ? PredictByUsers(user, items, predicted) : PredictByItems(user, items, predicted);
  }

  // Each process compares the users with the members that it stores.
  Status FindSimilar(const TaskGroup& taskGroup, std::span<const std::uint32_t> users,
                     std::vector<SimilarUsers>& found) const override {
    if (!similar.ofUsers) return {};
    const std::size_t width = similar.dimension + 1;
    // For each user the cluster's number plus 1, then the point.
    std::vector<double> requested(users.size() * width);
    for (std::size_t i = 0; i < users.size(); ++i) {
      if (users[i] < similar.first || users[i] - similar.first >= similar.clusters.size()) continue;
      // The added 1 lets 0 stand for no cluster: cluster 3 travels as 4, while a user that no
      // process fills in comes out as -1 and finds no neighbours.
      requested[i * width] = similar.clusters[users[i] - similar.first] + 1;
      std::copy_n(PointOf(users[i] - similar.first), similar.dimension, requested.data() + i * width + 1);
    }
    RETURN_IF_FAILED(taskGroup.Agree());
    taskGroup.Combine(std::span(requested));
    std::vector<Neighbours>& lists =
        found.emplace_back(SimilarUsers{this, std::vector<Neighbours>(users.size())}).ofEach;
    RETURN_IF_FAILED(RunJobs(taskGroup.Threads(), users.size(), users.size(), [&](std::size_t i) {
      lists[i] = FindNeighbours(users[i], static_cast<std::int32_t>(requested[i * width]) - 1,
                                requested.data() + i * width + 1);
      // MergeNeighbours needs each part in this order.
      std::ranges::sort(lists[i], IsNearer);
      return Status();
    }));
    return MergeNeighbours(taskGroup, lists);
  }
  std::size_t MostAtOnce() const override { return mostAtOnce; }

  Status Rebuild(const TaskGroup& taskGroup, SharedRatings others, const RatingRows& some,
                 SharedMethod& made) const override {
    return BuildClusters(taskGroup, std::move(others), some, similar, rules, made);
  }

  void Describe(const ReportProperty& report) const override {
    static constexpr Status kDistances[] = {ZOLT_T_RECOMINFO_9AA, ZOLT_T_RECOMINFO_9AB, ZOLT_T_RECOMINFO_9AC,
                                            ZOLT_T_RECOMINFO_9AD, ZOLT_T_RECOMINFO_9AE, ZOLT_T_RECOMINFO_9AF,
                                            ZOLT_T_RECOMINFO_9B0};
    const auto text = [](Status label) { return FromAscii(GetMessageText(label)); };
    report(ZOLT_T_RECOMINFO_944, FromAscii(std::to_string(rules.byThreshold ? 0 : rules.most)));
    report(ZOLT_T_RECOMINFO_9A9, text(kDistances[static_cast<std::size_t>(similar.distance)]));
    report(ZOLT_T_RECOMINFO_9B1, similar.column);
    report(ZOLT_T_RECOMINFO_9B3, text(similar.byDensity ? ZOLT_T_RECOMINFO_9B4 : ZOLT_T_RECOMINFO_9B5));
    report(ZOLT_T_RECOMINFO_9B6, FromAscii(std::to_string(similar.count)));
    report(ZOLT_T_RECOMINFO_946, text(rules.byThreshold ? ZOLT_T_RECOMINFO_948 : ZOLT_T_RECOMINFO_947));
    if (rules.byThreshold) report(ZOLT_T_RECOMINFO_948, FromAscii(NumberToText(rules.threshold, 12)));
  }

 private:
  using Neighbour = SimilarUsers::User;
  using Neighbours = SimilarUsers::List;
  static constexpr double kIdentical = std::numeric_limits<double>::max();  // the points coincide
  // Equal similarities are ordered by member number, so that the choice of the nearest ones
  // doesn't depend on how the members are spread over processes and threads.
  static constexpr auto IsNearer = [](const Neighbour& a, const Neighbour& b) {
    return a.similarity != b.similarity ? a.similarity > b.similarity : a.member < b.member;
  };

  Status CountMembers(const TaskGroup& taskGroup) {
    constexpr std::size_t kAtOnce = std::size_t{1} << 18;  // neighbours
    RETURN_IF_FAILED(taskGroup.Agree());
    const std::vector<std::vector<std::size_t>> all = GatherLists(*taskGroup.Grid(), sizes);
    sizes.clear();
    for (const std::vector<std::size_t>& its : all) {
      // A process knows cluster numbers only up to the highest among its own members, so the lists
      // may differ in length. Sizes {3, 1} and {2, 0, 4} add up to {5, 1, 4}.
      sizes.resize(std::max(sizes.size(), its.size()));
      std::ranges::transform(its, sizes, sizes.begin(), std::plus());
    }
    // FindNeighbours indexes this with clusters of users from other processes, which may have no
    // members here.
    members.resize(sizes.size());
    // Limits the neighbours that a batch of users can collect. If the largest cluster has 1000
    // members, 262144 / 1000 + 1 = 263 users are taken at once; the 1 keeps the result positive
    // for huge clusters. The divisor isn't 0, since the highest cluster number comes from an
    // existing member.
    mostAtOnce = kAtOnce / (sizes.empty() ? 1 : std::ranges::max(sizes)) + 1;
    return {};
  }
  // Each process has a part of each list, and gets all of it.
  static Status MergeNeighbours(const TaskGroup& taskGroup, std::vector<Neighbours>& lists) {
    // After gathering, `counts` has one entry per user for the first process, then for the second,
    // and so on. With 3 users and 2 processes, the parts of user 1 are entries 1 and 5 - 1 = 4,
    // hence the steps of lists.size(). `begins` tells where each part starts in `all`.
    std::vector<std::size_t> counts;
    Neighbours all;
    for (Neighbours& list : lists) {
      counts.push_back(list.size());
      all.insert(all.end(), list.begin(), list.end());
      list.clear();
    }
    RETURN_IF_FAILED(taskGroup.Gather(counts));
    RETURN_IF_FAILED(taskGroup.Gather(all));
    std::vector<std::size_t> begins{0};
    std::partial_sum(counts.begin(), counts.end(), std::back_inserter(begins));
    return RunJobs(taskGroup.Threads(), lists.size(), lists.size(), [&](std::size_t user) {
      std::size_t count = 0, done = 0;
      for (std::size_t i = user; i < counts.size(); i += lists.size()) count += counts[i];
      Neighbours merged(count);
      lists[user].resize(count);
      for (std::size_t i = user; i < counts.size(); done += counts[i], i += lists.size()) {
        // The first `done` elements of the list are merged already. The output of a merge must not
        // overlap its input, so the result goes to a second buffer of the same full size, and the
        // two are swapped.
        std::ranges::merge(std::span(lists[user]).first(done), std::span(all).subspan(begins[i], counts[i]),
                           merged.begin(), IsNearer);
        merged.swap(lists[user]);
      }
      return Status();
    });
  }

  // `place` is an index among the members that this process stores.
  const double* PointOf(std::size_t place) const { return similar.points.data() + place * similar.dimension; }
  double FindSimilarity(const double* point, std::size_t place) const {
    return ComputeSimilarity(similar.dimension, point, PointOf(place), similar.distance).similarity;
  }
  // A single neighbour isn't sufficient.
  bool HasEnoughMembers(std::int32_t cluster) const {
    // The size includes the member for whom neighbours are sought, so 3 means at least two others.
    return cluster >= 0 && sizes[static_cast<std::size_t>(cluster)] >= 3;
  }
  // Returns the other members of the cluster that this process stores.
  Neighbours FindNeighbours(std::uint32_t member, std::int32_t cluster, const double* point) const {
    Neighbours found;
    if (!HasEnoughMembers(cluster)) return found;
    for (const std::uint32_t place : members[static_cast<std::size_t>(cluster)]) {
      // Neighbours carry numbers that hold across processes: with `first` = 1000, place 5 becomes
      // member 1005. By this number the member itself is left out, whichever process stores it.
      const Neighbour other{FindSimilarity(point, place), static_cast<std::uint32_t>(similar.first + place)};
      // A similarity that isn't a number would also break the order that sorting relies on.
      if (other.member != member && !std::isnan(other.similarity)) found.push_back(other);
    }
    return found;
  }
  // The weight of coinciding points, far larger than the others.
  static double WeightOfIdentical(const Neighbours& all) {
    // kIdentical is far too large to be used in a sum, so coinciding points get a weight relative
    // to the best of the rest: 80 if that has similarity 0.8. If there is no other neighbour, the
    // weight is 1.
    double largest = -kIdentical;
    for (const Neighbour& each : all) {
      if (each.similarity < kIdentical) largest = std::max(largest, each.similarity);
    }
    return largest == -kIdentical || largest == 1 ? 1 : 100 * largest;
  }
  // Returns the neighbours that are similar enough. `all` are in descending order.
  template <typename Each>
  std::span<const Each> Similar(std::span<const Each> all, double identical) const {
    // Of similarities 0.9, 0.4 and -0.2, a threshold of 0.5 leaves the first, and excluding
    // negative ones leaves the first two. With `forOtherClients`, coinciding points are judged by
    // their weight instead of kIdentical.
    const auto isSimilar = [&](const Each& each) {
      const bool hasWeight = rules.forOtherClients && each.similarity == kIdentical;
      const double similarity = hasWeight ? identical : each.similarity;
      return rules.byThreshold ? similarity > rules.threshold : !(rules.withoutNegative && similarity < 0);
    };
    // Coinciding points come first but may fail by their weight, so the beginning has to be
    // searched too. From there on, the descending order makes the similar ones a single run.
    const auto first = std::ranges::find_if(all, isSimilar);
    return {first, std::find_if_not(first, all.end(), isSimilar)};
  }
  // If a user has rated an item several times, the first rating counts, or all with a similarity threshold.
  bool MayCount(bool isAgain) const { return rules.byThreshold || !isAgain; }
  // The number of neighbours that a prediction uses.
  int MostNeighbours(const Profile& user) const {
    // A threshold alone decides who counts, without a limit on the number. Otherwise at least one
    // neighbour is allowed; for other clients a user with 4 ratings gets at most 4, even if the
    // rules permit 10.
    if (rules.byThreshold) return std::numeric_limits<int>::max();
    const int most = std::max(rules.most, 1);
    return rules.forOtherClients ? std::min(most, static_cast<int>(user.items.size())) : most;
  }

  // Predicts the user's mean plus the weighted deviations of similar users from their means.
  void PredictByUsers(const Profile& user, std::span<const std::uint32_t> items,
                      std::span<double> predicted) const {
    if (items.empty()) return;
    const Neighbours* const found = user.SimilarBy(*this);
    Neighbours own;
    // Without a prepared list the neighbours are searched here, among the members of this process.
    // A profile that belongs to no stored user has none, so that all its items are guessed.
    if (!found && user.user != TextKeys::kNone) {
      own = FindNeighbours(user.user, similar.clusters[user.user], PointOf(user.user));
      std::ranges::sort(own, IsNearer);
    }
    const Neighbours& all = found ? *found : own;
    // Has to see the whole list, before Similar cuts it.
    const double identical = WeightOfIdentical(all);
    const std::span<const Neighbour> neighbours = Similar(std::span<const Neighbour>(all), identical);
    const SparseMatrix<double>& ratingsByUser = changes ? *changes : ratings->rows.byUser;
    const int most = MostNeighbours(user);
    // One pass over the neighbours serves all items. Each item has its own count, so the limit
    // applies to the nearest neighbours who rated that item, not to the nearest ones overall.
    std::vector<WeightedDeviation> deviations(ratings->ItemCount());
    for (std::size_t k = 0; k < neighbours.size(); ++k) {
      constexpr std::size_t kAhead = 8;
      // Keeps both indices ahead, k + 8 and k + 16, within the list: of 20 neighbours, only the
      // first 4 get here.
      if (k + 2 * kAhead < neighbours.size())
        ratingsByUser.FetchEnd(neighbours[k + kAhead].member, neighbours[k + 2 * kAhead].member);
      const auto [similarity, other] = neighbours[k];
      const auto [rated, values] = ratingsByUser[other];
      const double mean = changes ? 0 : ratings->MeanOf(other);
      const double weight = similarity < kIdentical ? similarity : identical;
      std::uint32_t last = TextKeys::kNone;
      for (std::size_t i = 0; i < rated.size(); ++i) {
        if (std::isnan(values[i])) continue;
        // Recognizes repeated ratings only if they are adjacent: items 4, 4, 7 give false, true,
        // false. Missing values are skipped before, so they don't pass for the first rating.
        const bool isAgain = std::exchange(last, rated[i]) == rated[i];
        WeightedDeviation& deviation = deviations[rated[i]];
        if (MayCount(isAgain) && deviation.count < most) deviation.Add(values[i] - mean, weight);
      }
    }
    std::ranges::transform(items, predicted.begin(), [&](std::uint32_t item) {
      const double change = deviations[item].Change();
      return std::isnan(change) ? user.Guess(item) : user.mean + change;
    });
  }

  // Predicts the item's mean plus the weighted deviations of the user's ratings of similar items.
  void PredictByItems(const Profile& user, std::span<const std::uint32_t> items,
                      std::span<double> predicted) const {
    struct Rated : Neighbour {
      double change;  // deviation of the user's rating from the item's mean
    };
    const int most = MostNeighbours(user);
    std::vector<Rated> rated;
    std::ranges::transform(items, predicted.begin(), [&](std::uint32_t item) {
      rated.clear();
      const std::int32_t cluster = similar.clusters[item];
      const bool isAlone = !HasEnoughMembers(cluster);
      for (std::size_t i = 0; i < user.items.size() && !isAlone; ++i) {
        const std::uint32_t other = user.items[i];
        // The item itself is left out, or a rating that the user has already given would predict
        // itself.
        if (similar.clusters[other] != cluster || other == item || !MayCount(user.IsAgain(i))) continue;
        const double similarity = FindSimilarity(PointOf(item), other);
        const double change = user.values[i] - ratings->ofItems[other].mean;
        if (!std::isnan(similarity)) rated.push_back({{similarity, other}, change});
      }
      std::ranges::sort(rated, IsNearer);
      WeightedDeviation deviation;
      for (const Rated& each : Similar(std::span<const Rated>(rated), ofIdentical[item])) {
        if (deviation.count == most) break;
        // If ratings of two similar items deviate by 1 and -0.5, with similarities 0.8 and 0.4,
        // the change is (0.8 - 0.2) / 1.2 = 0.5, and an item with mean 3.5 is predicted as 4.
        deviation.Add(each.change, each.similarity < kIdentical ? each.similarity : ofIdentical[item]);
      }
      const double change = deviation.Change();
      return std::isnan(change) ? user.Guess(item) : ratings->ofItems[item].mean + change;
    });
  }

  const SimilarityClusters similar;
  // Not constant, since the copy with other rules replaces them.
  NeighbourRules rules;
  // For each cluster the indices of the members that this process stores.
  std::vector<std::vector<std::uint32_t>> members;
  std::vector<std::size_t> sizes;  // of the clusters, over all processes
  // Remains unlimited unless CountMembers finds that members are spread over several processes.
  std::size_t mostAtOnce = std::numeric_limits<std::size_t>::max();
  // For clusters of users: the deviations of all ratings of this process's items. Not needed if the process
  // has all ratings.
  std::shared_ptr<const SparseMatrix<double>> changes{};
  std::vector<double> ofIdentical;  // weights, for clusters of items
};

}  // namespace

Status BuildClusters(const TaskGroup& taskGroup, SharedRatings ratings, const RatingRows& known,
                     SimilarityClusters similar, const NeighbourRules& rules, SharedMethod& built) {
  auto made = std::make_shared<Clusters>(std::move(ratings), std::move(similar), rules);
  // On failure `built` keeps its previous value.
  RETURN_IF_FAILED(made->Build(taskGroup, known));
  built = std::move(made);
  return {};
}

SharedMethod WithRules(const SharedMethod& clusters, const NeighbourRules& rules) {
  // Throws std::bad_cast if the method wasn't made by BuildClusters. The original stays as it is,
  // and both share `changes`.
  return std::make_shared<Clusters>(dynamic_cast<const Clusters&>(*clusters), rules);
}

}  // namespace zolt
