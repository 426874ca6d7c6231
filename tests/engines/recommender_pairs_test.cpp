// Recommendation methods based on item pairs, compared with sums over all ratings.
#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <limits>
#include <numeric>
#include <random>

#include "engines/recommender/recommender_method.h"
#include "host/api/kernel.h"

namespace zolt {
namespace {

using testing::DoubleNear;
using testing::Pointwise;

// Draw makes random ratings, Compile turns them into a table and Learn joins two such tables.
// Compare then checks a method's recommendations against a plain function that predicts one
// rating. Each test gets a new fixture and thus the same random sequence.
class RecommenderPairs : public testing::Test {
 protected:
  // Returns ratings with a skewed popularity of items. There are few distinct ratings, so that many items are
  // equally similar, and some are repeated or missing.
  std::vector<Rating> Draw(std::uint32_t users, std::uint32_t items, std::size_t count) {
    std::vector<Rating> drawn;
    // The end must not be 0, so Draw needs at least one user and one item.
    const auto below = [&](std::uint32_t end) { return static_cast<std::uint32_t>(random() % end); };
    for (std::size_t i = 0; i < count; ++i) {
      // One rating in 20 is missing, the others are 1, 2, 3 or 4.
      const double stars = below(20) == 0 ? kMissing : 1.0 + below(4);
      // The nested draw prefers low numbers. Multiplying by 7 spreads the popular items over the
      // whole range: with 37 items, number 10 becomes 33. No item is lost as long as 7 doesn't
      // divide the number of items.
      drawn.push_back({below(users), below(1 + below(items)) * 7 % items, stars});
    }
    return drawn;
  }

  Ratings Compile(std::uint32_t users, std::uint32_t items, const std::vector<Rating>& some) {
    Ratings made;
    // Numbers must follow the order of names.
    for (std::uint32_t i = 0; i < users; ++i) made.users.FindOrAdd({std::to_string(10'000 + i)});
    // Starting at 10'000 gives all names five digits, so their order as text is that of the
    // numbers. Otherwise "10" would come before "2".
    for (std::uint32_t i = 0; i < items; ++i) made.items.FindOrAdd({std::to_string(10'000 + i)});
    // Returning false keeps repeated ratings of an item by the same user as separate entries
    // instead of merging them.
    const auto keepBoth = [](double&, const double&) { return false; };
    EXPECT_TRUE(made.rows.byUser.Make(pool, {&some, 1}, users, items, keepBoth).Ok());
    return made;
  }
  // Returns the ratings of two tables, the second of which has more users and items.
  SharedRatings Learn(std::uint32_t users, std::uint32_t items, std::size_t count) {
    // The smaller table gets a quarter of the ratings. Its names occur in the second one too, so
    // joining has to combine ratings of the same users and items.
    const Ratings first = Compile(users / 2, items / 2, Draw(users / 2, items / 2, count / 4));
    const Ratings second = Compile(users, items, Draw(users, items, count - count / 4));
    auto made = std::make_shared<Ratings>();
    EXPECT_TRUE(made->Join(pool, first, second).Ok());
    return made;
  }

  // What lists are ordered by: our own client gets them as if ten more users had given each item a very bad
  // rating.
  static double ScoreOf(const Profile& user, std::uint32_t item, double rating) {
    if (user.fallback != Fallback::Means) return rating;
    const double bad = user.ratings.usualMean - user.ratings.rootMeanSquare;
    const double count = user.ratings.ofItems[item].count;
    // With a bad rating of 2, a prediction of 4 for an item with 10 ratings scores 2 + 2 * 10 / 20
    // = 3. An item without ratings scores just the bad rating.
    return bad + (rating - bad) * count / (count + 10);
  }

  // Recommendations for all users at once and for each one alone must be the best by `expect(user, item)`.
  template <typename Expect>
  void Compare(const RecommenderMethod& method, Expect expect) {
    for (const Fallback fallback : {Fallback::Means, Fallback::ForOtherClients}) {
      Compare(method, fallback, expect);
    }
  }
  template <typename Expect>
  void Compare(const RecommenderMethod& method, Fallback fallback, Expect expect) {
    constexpr std::size_t kMost = 5;
    const Ratings& ratings = *method.ratings;
    std::vector<std::uint32_t> users(ratings.users.Size());
    std::iota(users.begin(), users.end(), 0);
    std::vector<std::vector<BestItems::Entry>> found, alone;
    ASSERT_TRUE(Recommend(pool, method, users, kMost, {}, found, fallback).Ok());
    Profile profile(ratings, fallback);
    for (const std::uint32_t user : users) {
      // The profile is reused, so it must show this user before anything is predicted from it.
      profile.Show(user, ratings.rows[user], ratings.MeanOf(user));
      std::vector<double> best, scores, predicted, expectedOfThem;
      for (std::uint32_t item = 0; item < ratings.ItemCount(); ++item) {
        // This looks at all ratings, including those held out from training, so these items must
        // not be recommended either. The search needs sorted columns.
        const bool isKnown = std::ranges::binary_search(ratings.rows.byUser[user].columns, item);
        // With fewer than two ratings the method isn't used, and the profile's guess is expected
        // instead. Items without a prediction are left out below.
        const double its = profile.items.size() < 2 ? profile.Guess(item) : expect(profile, item);
        if (!isKnown && !std::isnan(its)) best.push_back(ScoreOf(profile, item, its));
      }
      std::ranges::sort(best, std::greater());
      best.resize(std::min(best.size(), kMost));
      for (const BestItems::Entry& each : found[user]) {
        predicted.push_back(each.rating);
        expectedOfThem.push_back(profile.items.size() < 2 ? profile.Guess(each.item)
                                                          : expect(profile, each.item));
        // Scores are compared instead of items, because equally good items may be picked in any
        // order. The score is computed from the expected prediction, so a wrong rating can't hide
        // a wrong choice.
        scores.push_back(ScoreOf(profile, each.item, expectedOfThem.back()));
      }
      ASSERT_THAT(scores, Pointwise(DoubleNear(1e-6), best)) << user;
      ASSERT_THAT(predicted, Pointwise(DoubleNear(1e-6), expectedOfThem)) << user;

      // Asking for a single user must give the same items in the same order as asking for all,
      // even among equal scores.
      ASSERT_TRUE(Recommend(pool, method, {&user, 1}, kMost, {}, alone, fallback).Ok());
      ASSERT_TRUE(
          std::ranges::equal(alone[0], found[user], {}, &BestItems::Entry::item, &BestItems::Entry::item));
    }
  }

  // Members are built in this order and destroyed in reverse: the pool uses the threads, which use
  // the host.
  const std::unique_ptr<QJHandle> host = CreateHostHandle();
  ThreadCache threads{*host};
  ThreadPool pool{threads, 3};
  std::mt19937_64 random{1};
};

// Expected predictions, computed from a full matrix of item pairs.
class Expected {
 public:
  // Sums up every pair of ratings by the same user, in both orders, so a row of the matrix holds
  // all partners of an item. Only the known ratings are summed, while the means come from all
  // ratings, as in the methods under test.
  Expected(const Ratings& itsRatings, const RatingRows& known, int measure)
      : ratings(itsRatings), items(ratings.ItemCount()), pairs(items * items) {
    for (std::uint32_t user = 0; user < ratings.users.Size(); ++user) {
      const SparseRow<double> row = known.byUser[user];
      for (std::size_t a = 0; a < row.columns.size(); ++a) {
        for (std::size_t b = 0; b < row.columns.size(); ++b) {
          const double x = row.values[a], y = row.values[b];
          // Skips missing ratings and pairs of an item with itself, which repeated ratings would
          // cause. A repeated rating still forms a pair with each rating of other items.
          if (std::isnan(x) || std::isnan(y) || row.columns[a] == row.columns[b]) continue;
          Pair& its = pairs[row.columns[a] * items + row.columns[b]];
          const double ofX = Centre(measure, user, row.columns[a]),
                       ofY = Centre(measure, user, row.columns[b]);
          ++its.count;
          // The sign matters: the entry in row a and column b holds a minus b, and ByDifferences
          // relies on that.
          its.difference += x - y;
          its.xy += (x - ofX) * (y - ofY);
          its.xx += (x - ofX) * (x - ofX);
          its.yy += (y - ofY) * (y - ofY);
        }
      }
    }
  }

  // Each of the user's ratings, shifted by the mean difference between the items, is weighted by
  // the number of common ratings. A rating of 4 with 2 common ratings and a difference sum of 1
  // gives (2 * 4 + 1) / 2 = 4.5. Without common ratings the result is 0.
  double ByDifferences(const Profile& user, std::uint32_t item) const {
    double sum = 0, count = 0;
    for (std::size_t i = 0; i < user.items.size(); ++i) {
      const Pair& its = pairs[item * items + user.items[i]];
      sum += its.count * user.values[i] + its.difference;
      count += its.count;
    }
    return count > 0 ? sum / count : 0;
  }

  double ByNeighbours(const Profile& user, std::uint32_t item, const NeighbourRules& rules) const {
    const std::span<const Pair> row(&pairs[item * items], items);
    const bool isLeftOut = user.fallback == Fallback::ForOtherClients;
    // For other clients, an item that is similar to no item at all gets no prediction, so Compare
    // doesn't expect it in the list. Otherwise it falls through to the guess at the end.
    if (isLeftOut && std::ranges::none_of(row, &Pair::IsSimilar)) return kMissing;
    // Similarity, and deviation of the user's rating from the mean.
    std::vector<std::pair<double, double>> near;
    for (std::size_t i = 0; i < user.items.size(); ++i) {
      const Pair& its = row[user.items[i]];
      // Pairs without a similarity would divide by zero below. If the number of neighbours is
      // limited, a repeated rating must not take up another place, but with a threshold every
      // rating counts.
      if (!its.IsSimilar() || (!rules.byThreshold && user.IsAgain(i))) continue;
      const double similarity = its.xy / std::sqrt(its.xx * its.yy);
      // With a threshold, the similarity must be above it, not equal. Otherwise only negative ones
      // are dropped, and only if the rules say so.
      if (rules.byThreshold ? similarity <= rules.threshold : rules.withoutNegative && similarity < 0)
        continue;
      near.emplace_back(similarity, user.values[i] - ratings.ofItems[user.items[i]].mean);
    }
    std::ranges::sort(near, std::greater());
    double sum = 0, weights = 0;
    for (std::size_t i = 0; i < near.size(); ++i) {
      const auto most = static_cast<std::size_t>(rules.most);
      // Neighbours as similar as the last permitted one are used too, since nothing decides
      // between them. For two neighbours, the similarities 0.9, 0.7, 0.7 and 0.5 use the first
      // three. The tolerance absorbs rounding errors.
      if (!rules.byThreshold && i >= most && near[i].first < near[most - 1].first - 1e-8) break;
      sum += near[i].first * near[i].second;
      // The absolute value lets a negative similarity turn a deviation around without shrinking
      // the divisor. Similarities of 0.8 and -0.2 with deviations of 1 and -0.5 sum to 0.9 with
      // weights of 1, so an item mean of 3 becomes 3.9.
      weights += std::abs(near[i].first);
    }
    return weights > 0.0001 ? ratings.ofItems[item].mean + sum / weights : user.Guess(item);
  }

 private:
  struct Pair {
    // False if the items have no common ratings, or if those of one item never deviate from the
    // centre.
    bool IsSimilar() const { return xx * yy > 0; }

    double count = 0, difference = 0, xy = 0, xx = 0, yy = 0;
  };

  // The value subtracted from a rating before multiplying: the item's mean, the user's mean or,
  // for the plain cosine, nothing.
  double Centre(int measure, std::uint32_t user, std::uint32_t item) const {
    if (measure == NeighbourRules::kPearson) return ratings.ofItems[item].mean;
    return measure == NeighbourRules::kAdjustedCosine ? ratings.ofUsers[user].mean : 0;
  }

  const Ratings& ratings;
  // Must be declared before the pairs, whose size is computed from it.
  const std::size_t items;
  std::vector<Pair> pairs;
};

// Size of random data.
struct Amounts {
  std::uint32_t users, items;
  std::size_t ratings;
};
// Nearly all pairs of items have common users, or few have.
constexpr Amounts kAmounts[] = {{60, 37, 900}, {50, 600, 1500}, {3, 9, 12}};

TEST_F(RecommenderPairs, MatchSumsOverAllRatings) {
  const NeighbourRules rules[] = {
      {.measure = NeighbourRules::kCosine, .most = 3},
      {.measure = NeighbourRules::kPearson, .most = 2, .withoutNegative = true},
      {.measure = NeighbourRules::kAdjustedCosine, .most = 12},
      {.measure = NeighbourRules::kPearson, .byThreshold = true, .threshold = 0.3},
      {.byThreshold = true, .threshold = -0.5}};
  for (const Amounts& amounts : kAmounts) {
    const SharedRatings ratings = Learn(amounts.users, amounts.items, amounts.ratings);
    // Methods are trained with some of the ratings.
    std::vector<Rating> heldOut;
    // The first rating of every third user is held out, so the profiles shown later contain
    // ratings the method wasn't trained with.
    for (std::uint32_t user = 0; user < amounts.users; user += 3) {
      const SparseRow<double> row = ratings->rows.byUser[user];
      if (!row.columns.empty()) heldOut.push_back({user, row.columns[0], row.values[0]});
    }
    RatingRows known;
    ASSERT_TRUE(ratings->rows.Without(pool, heldOut, known).Ok());
    for (const NeighbourRules& each : rules) {
      SCOPED_TRACE(testing::Message() << amounts.items << " items, rules " << &each - rules);
      const Expected expected(*ratings, known, each.measure);
      SharedMethod method;
      ASSERT_TRUE(BuildNeighbours(pool, ratings, known, each, method).Ok());
      Compare(*method, [&](const Profile& user, std::uint32_t item) {
        return expected.ByNeighbours(user, item, each);
      });
    }
    SCOPED_TRACE(testing::Message() << amounts.items << " items, differences");
    // The measure has no effect here, because ByDifferences reads only counts and differences.
    const Expected expected(*ratings, known, NeighbourRules::kCosine);
    SharedMethod method;
    ASSERT_TRUE(BuildSlopeOne(pool, ratings, known, method).Ok());
    Compare(*method,
            [&](const Profile& user, std::uint32_t item) { return expected.ByDifferences(user, item); });
  }
}

// Repeated ratings of an item must be sorted in descending order.
TEST_F(RecommenderPairs, SortRepeatedRatings) {
  // Missing ratings come last. They need their own case, since any comparison with NaN is false
  // and would break the order that sorting requires.
  const auto isBetter = [](double a, double b) { return std::isnan(b) ? !std::isnan(a) : a > b; };
  // The single item of the first case makes each user's whole row one long run of repeated
  // ratings.
  for (const Amounts& amounts : {Amounts{3, 1, 2000}, Amounts{20, 9, 2000}, Amounts{50, 600, 1500}}) {
    RatingRows rows =
        Compile(amounts.users, amounts.items, Draw(amounts.users, amounts.items, amounts.ratings)).rows;
    RatingRows sorted = Compile(0, 0, {}).rows;
    rows.byUser.Copy(sorted.byUser);
    ASSERT_TRUE(sorted.OrderRepeated(pool).Ok());
    for (std::uint32_t user = 0; user < amounts.users; ++user) {
      const auto [items, values] = rows.byUser[user];
      std::vector<double> expected(values.begin(), values.end());
      // Columns are sorted, so equal items are adjacent. Each run is sorted on its own, and values
      // never move to another item.
      for (std::size_t begin = 0, end; begin < items.size(); begin = end) {
        end = static_cast<std::size_t>(std::ranges::upper_bound(items, items[begin]) - items.begin());
        std::ranges::sort(std::span(expected).subspan(begin, end - begin), isBetter);
      }
      // An ordinary comparison would fail for missing ratings, as NaN doesn't equal itself.
      EXPECT_THAT(sorted.byUser[user].values, Pointwise(testing::NanSensitiveDoubleEq(), expected));
    }
  }
}

TEST_F(RecommenderPairs, FailWithoutEnoughMemory) {
  const SharedRatings ratings = Learn(50, 600, 1500);
  std::atomic<std::size_t> taken = 0, most = std::numeric_limits<std::size_t>::max();
  // Adds up all requested bytes and refuses once the total exceeds the limit. The numbers are
  // atomic because threads of the pool may ask at the same time, and they are captured by
  // reference, so the limit can change between builds.
  ThreadPool limited(threads, 2, {}, [&](std::size_t bytes) {
    return (taken += bytes) > most ? ZOLT_E_NO_MEMORY : Status();
  });
  const auto build = [&](bool bySimilarity) {
    SharedMethod method;
    // The total starts anew for each build; otherwise earlier ones would use up the limit.
    taken = 0;
    return bySimilarity ? BuildNeighbours(limited, ratings, ratings->rows, {}, method)
                        : BuildSlopeOne(limited, ratings, ratings->rows, method);
  };
  for (const bool bySimilarity : {true, false}) {
    most = std::numeric_limits<std::size_t>::max();
    std::size_t least = most;
    for (int i = 0; i < 20; ++i) {  // some also request the sum of earlier small amounts
      EXPECT_EQ(build(bySimilarity), Status());
      least = std::min<std::size_t>(least, taken);
    }
    // The total can vary between runs, so one byte less than the lowest total seen is used. The
    // failure must then be reported as a status.
    most = least - 1;
    EXPECT_EQ(build(bySimilarity), ZOLT_E_NO_MEMORY);
  }
}

}  // namespace
}  // namespace zolt
