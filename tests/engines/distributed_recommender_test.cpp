// Methods built by several processes, each with the ratings of its users, compared with a single process.
// There are too many ratings for a process to hold all of them at any time.
#include <gmock/gmock.h>

#include <map>
#include <mutex>
#include <set>

#include "engines/recommender/held_out.h"
#include "engines/recommender/recommender_method.h"
#include "host/api/kernel.h"
#include "numeric/random/hash.h"
#include "tests/thread_grid.h"

namespace zolt {
namespace {

constexpr std::uint32_t kUsers = 60'000, kItems = 4'200, kRatings = 700'000;

std::uint32_t Pick(std::uint64_t i, std::uint64_t column, std::uint32_t choices) {
  return static_cast<std::uint32_t>(smix64((4 * i + column + 1) * kGoldenRatio) % choices);
}

// Results of each method: the best items for some users, and the error for held-out ratings.
struct Findings {
  std::map<std::pair<std::string, std::uint32_t>, std::vector<std::pair<std::uint32_t, double>>> lists;
  std::map<std::string, double> errors;
  std::mutex lock;
};

// With several processes, the last one has no rows.
SharedRatings Learn(const TaskGroup& tasks, std::uint32_t count = kRatings) {
  const auto members = static_cast<std::uint32_t>(std::max(tasks.Size() - 1, 1));
  Ratings part, none;
  std::vector<std::vector<Rating>> lists(1);
  std::vector<std::uint32_t> numbers(kUsers, TextKeys::kNone);
  for (std::uint32_t user = 0; user < kUsers; ++user) {
    if (std::cmp_equal(user % members, tasks.Rank())) {
      numbers[user] = part.users.FindOrAdd({std::to_string(100'000 + user)});
    }
  }
  for (std::uint32_t item = 0; item < kItems; ++item) part.items.FindOrAdd({std::to_string(10'000 + item)});
  for (std::uint64_t i = 0; i < count; ++i) {
    const std::uint32_t user = numbers[Pick(i, 0, kUsers)];
    const std::uint32_t item = Pick(i, 1, 1 + Pick(i, 3, kItems));  // some are popular
    if (user != TextKeys::kNone) lists[0].push_back({user, item, static_cast<double>(1 + Pick(i, 2, 5))});
  }
  const auto keepBoth = [](double&, const double&) { return false; };
  EXPECT_TRUE(part.rows.byUser.Make(tasks.Threads(), lists, part.users.Size(), kItems, keepBoth).Ok());
  auto made = std::make_shared<Ratings>();
  EXPECT_TRUE(tasks.Do([&] { return made->Join(tasks, part, none); }).Ok());
  return made;
}

Status Find(const TaskGroup& tasks, const std::string& name, const HeldOut& heldOut, const RatingRows& known,
            const SharedMethod& method, Findings& findings) {
  const Ratings& ratings = *method->ratings;
  std::vector<std::uint32_t> users;
  for (std::uint32_t i = 0; i < ratings.users.Size(); ++i) {
    if (const std::uint32_t user = ratings.numbers.First() + i; user % 500 == 0) users.push_back(user);
  }
  std::vector<std::vector<BestItems::Entry>> found;
  RETURN_IF_FAILED(Recommend(tasks, *method, users, 4, {}, found));
  HeldOut judged = heldOut;
  RETURN_IF_FAILED(judged.Judge(tasks, *method, known));
  const std::lock_guard guard(findings.lock);
  findings.errors[name] = judged.rootMeanSquare;
  for (std::size_t i = 0; i < users.size(); ++i) {
    auto& list = findings.lists[{name, users[i]}];
    for (const BestItems::Entry& each : found[i]) list.emplace_back(each.item, each.rating);
  }
  return {};
}

// Coordinates have few values, so that many users are equally similar. Some users are in no cluster, and one
// cluster is too small.
SimilarityClusters ClusterUsers(const TaskGroup& tasks) {
  SimilarityClusters alike{
      .column = U"user", .ofUsers = true, .first = tasks.BeginOf(tasks.Rank(), kUsers), .dimension = 2};
  for (std::size_t user = alike.first; user < tasks.BeginOf(tasks.Rank() + 1, kUsers); ++user) {
    alike.clusters.push_back(user % 30'000 == 500 ? 200 : static_cast<std::int32_t>(Pick(user, 0, 200)) - 1);
    alike.points.insert(alike.points.end(), {1.0 * Pick(user, 1, 9), 1.0 * Pick(user, 2, 9)});
  }
  return alike;
}

void FindAll(const TaskGroup& tasks, Findings& findings) {
  const SharedRatings ratings = Learn(tasks);
  const Status status = tasks.Do([&]() -> Status {
    HeldOut heldOut;
    heldOut.rules = {.proportion = 0.05, .seed = 1};
    RatingRows known;
    RETURN_IF_FAILED(heldOut.Draw(tasks, ratings->rows));
    RETURN_IF_FAILED(ratings->rows.Without(tasks.Threads(), heldOut.ratings, known));
    SharedMethod neighbours, differences, factors;
    FitHistory history;
    RETURN_IF_FAILED(
        BuildNeighbours(tasks, ratings, known, {.measure = NeighbourRules::kAdjustedCosine}, neighbours));
    RETURN_IF_FAILED(Find(tasks, "neighbours", heldOut, known, neighbours, findings));
    RETURN_IF_FAILED(BuildSlopeOne(tasks, ratings, known, differences));
    RETURN_IF_FAILED(Find(tasks, "differences", heldOut, known, differences, findings));
    RETURN_IF_FAILED(
        BuildFactors(tasks, ratings, known, {.factors = 20, .evaluations = 2, .seed = 1}, history, factors));
    RETURN_IF_FAILED(Find(tasks, "factors", heldOut, known, factors, findings));
    SharedMethod gradients, clusters;
    const FactorRules bounded{.isAlternating = false,
                              .factors = 5,
                              .penalty = 0.1,
                              .iterations = 4,
                              .evaluations = 6,
                              .seed = 1,
                              .liked = 4};
    RETURN_IF_FAILED(BuildFactors(tasks, ratings, known, bounded, history = {}, gradients));
    RETURN_IF_FAILED(Find(tasks, "gradients", heldOut, known, gradients, findings));
    RETURN_IF_FAILED(BuildClusters(tasks, ratings, known, ClusterUsers(tasks), {.most = 3}, clusters));
    return Find(tasks, "clusters", heldOut, known, clusters, findings);
  });
  EXPECT_TRUE(status.Ok());
}

TEST(DistributedRecommender, MatchesASingleProcess) {
  const std::unique_ptr<QJHandle> host = CreateHostHandle();
  ThreadCache threads{*host};
  ThreadPool pool{threads, 4};
  Findings alone;
  FindAll(pool, alone);
  EXPECT_EQ(alone.lists.size(), 5 * kUsers / 500);
  for (const int processes : {2, 3}) {
    Findings together;
    RunInGrid(processes, [&](Communicator& grid) {
      ThreadPool own(threads, 2);
      FindAll(TaskGroup(own, &grid), together);
    });
    EXPECT_EQ(together.lists, alone.lists) << processes;
    for (const auto& [name, error] : alone.errors) EXPECT_DOUBLE_EQ(together.errors[name], error) << name;
  }
}

// With different seeds, each process would hold out other ratings.
TEST(DistributedRecommender, AgreesOnARandomSeed) {
  const std::unique_ptr<QJHandle> host = CreateHostHandle();
  ThreadCache threads{*host};
  RunInGrid(3, [&](Communicator& grid) {
    ThreadPool own(threads, 1);
    const TaskGroup tasks(own, &grid);
    const SharedRatings ratings = Learn(tasks, 200'000);
    HeldOut heldOut;
    heldOut.rules = {.proportion = 0.2, .liked = 3};
    EXPECT_TRUE(tasks.Do([&] { return heldOut.Draw(tasks, ratings->rows); }).Ok());
    std::set<std::uint32_t> users;
    for (const Rating& rating : heldOut.ratings) users.insert(rating.row);
    EXPECT_EQ(grid.Sum(std::ssize(users)), heldOut.users);
  });
}

// The other processes are in the middle of their minimization, which they must leave with the same status.
TEST(DistributedRecommender, EndsASearchInAllProcesses) {
  const std::unique_ptr<QJHandle> host = CreateHostHandle();
  ThreadCache threads{*host};
  RunInGrid(3, [&](Communicator& grid) {
    ThreadPool own(threads, 1);
    const TaskGroup tasks(own, &grid);
    const SharedRatings ratings = Learn(tasks, 5'000);
    const FactorRules rules{
        .isAlternating = false, .factors = 3, .iterations = 2, .evaluations = 3, .seed = 1, .liked = 4};
    int failures = 0;
    for (int step = 0;; step += 19, ++failures) {
      int left = step;
      grid.onAgreement = [&](Status mine) {
        return left-- == 0 && grid.Rank() == step % 3 ? ZOLT_E_CLIENT_IO : mine;
      };
      FitHistory history;
      SharedMethod method;
      const Status status =
          tasks.Do([&] { return BuildFactors(tasks, ratings, ratings->rows, rules, history, method); });
      grid.onAgreement = {};
      EXPECT_EQ(status, left < 0 ? ZOLT_E_CLIENT_IO : Status()) << step;
      if (status.Ok()) break;
    }
    EXPECT_GT(failures, 7);
  });
}

}  // namespace
}  // namespace zolt
