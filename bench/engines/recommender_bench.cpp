// Cost of recommendation methods, and their prediction errors for held-out ratings, on reproducible data for
// comparison with other programs.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <bit>
#include <chrono>
#include <cstdlib>
#include <functional>
#include <memory>
#include <thread>

#include "bench/memory_peak.h"
#include "bench/reproducible_random.h"
#include "engines/recommender/held_out.h"
#include "engines/recommender/recommender_method.h"
#include "host/api/kernel.h"

namespace zolt {
namespace {

// Measures how long recommendation methods take to build and to list items, and compares their
// errors for held-out ratings. Make turns numbered pairs of user and item, together with a
// function that rates them, into shared ratings; Rate and held_out_errors supply both. The largest
// data set and the methods fitted to it are static, so they are built at first use and then
// shared. The work runs in the one pool of All, and Check ends the program when a step fails, so
// that failed work does not yield a result.
void Check(Status status) {
  if (status.Failed()) std::abort();
}

// A thread pool for all processors.
struct Threads {
  // The order of these members matters: the cache is built from the host and the pool from the
  // cache, and they are destroyed in reverse.
  const std::unique_ptr<QJHandle> host = CreateHostHandle();
  ThreadCache threads{*host};
  ThreadPool pool{threads, std::thread::hardware_concurrency()};
};

Threads& All() {
  static Threads workers;
  return workers;
}

SharedRatings Make(std::uint64_t users, std::uint64_t items, std::vector<std::uint64_t> cells,
                   const std::function<double(std::uint64_t user, std::uint64_t item)>& rate) {
  // A cell is user * items + item, so sorting orders the ratings by user and then by item, and
  // equal neighbours are repeated pairs, of which one stays. With 20,000 items, cell 60,005 is
  // user 3 and item 5.
  std::ranges::sort(cells);
  cells.erase(std::unique(cells.begin(), cells.end()), cells.end());
  Ratings first, none;
  // Users and items without ratings get a name too, in the order of the numbers that the cells
  // use.
  for (std::uint64_t i = 0; i < users; ++i) first.users.FindOrAdd({std::to_string(i)});
  for (std::uint64_t i = 0; i < items; ++i) first.items.FindOrAdd({std::to_string(i)});
  std::vector<std::vector<Rating>> lists(1);
  for (const std::uint64_t cell : cells) {
    const std::uint64_t user = cell / items, item = cell % items;
    lists[0].push_back(
        {static_cast<std::uint32_t>(user), static_cast<std::uint32_t>(item), rate(user, item)});
  }
  Check(first.rows.byUser.Make(All().pool, lists, first.users.Size(), first.items.Size()));
  auto made = std::make_shared<Ratings>();
  Check(made->Join(All().pool, first, none));
  return made;
}

constexpr std::uint64_t kUsers = 100'000;

SharedRatings Rate(std::uint64_t items, std::uint64_t count) {
  std::vector<std::uint64_t> cells;
  for (std::uint64_t row = 0; row < count; ++row) {
    // For 20,000 items this is 15, as 2^15 = 32,768 is the first power of two above. The remainder
    // below keeps the item in range whatever Skewed returns.
    const int high = static_cast<int>(std::bit_width(items));
    // The same pair can be drawn repeatedly. Make merges such cells, so `count` is an upper limit
    // for the number of ratings.
    cells.push_back(Pick(row, 0, kUsers) * items + Skewed(row, 1, 6, high) % items);
  }
  return Make(kUsers, items, std::move(cells), [&](std::uint64_t user, std::uint64_t item) {
    double liking = 0;
    for (std::uint64_t c = 0; c < 5; ++c) {
      // Five hidden features of user and item, which the methods can discover. Fractions of 0.9
      // and 0.1 contribute 0.4 * -0.4 = -0.16, which lowers the rating by 0.64. The features have
      // columns of their own, apart from column 2, which adds noise for each pair.
      liking += (Fraction(user, 8 + c) - 0.5) * (Fraction(item, 16 + c) - 0.5);
    }
    return 3 + 4 * liking + Fraction(user * items + item, 2) - 0.5;
  });
}
const SharedRatings& Many() {
  static const SharedRatings ratings = Rate(20'000, 20'000'000);
  return ratings;
}

// `known` may contain fewer rows than `ratings`: held_out_errors passes what remains without the
// held-out ones. The history of the fit is dropped.
SharedMethod Factorize(const SharedRatings& ratings, const RatingRows& known, const FactorRules& rules) {
  FitHistory history;
  SharedMethod made;
  Check(BuildFactors(All().pool, ratings, known, rules, history, made));
  return made;
}
const SharedMethod& ManyFactors() {
  static const SharedMethod made =
      Factorize(Many(), Many()->rows, {.factors = 50, .penalty = 0.05, .evaluations = 2, .seed = 1});
  return made;
}
const SharedMethod& ManyNeighbours() {
  static const SharedMethod made = [] {
    SharedMethod built;
    Check(BuildNeighbours(All().pool, Many(), Many()->rows, {}, built));
    return built;
  }();
  return made;
}

// Time of an additional pass, without setup.
void alternating_pass(benchmark::State& state) {
  const auto secondsOf = [](int passes) {
    const auto start = std::chrono::steady_clock::now();
    Factorize(Many(), Many()->rows, {.factors = 50, .penalty = 0.05, .evaluations = passes, .seed = 1});
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  };
  for (auto _ : state) {
    const double few = secondsOf(1);
    state.SetIterationTime((secondsOf(4) - few) / 3);
  }
}
BENCHMARK(alternating_pass)->UseManualTime()->Iterations(1)->Unit(benchmark::kMillisecond);

void similarities(benchmark::State& state) {
  (void)Many();
  // Starts after the ratings have been made, so that their memory does not count as growth.
  const MemoryPeak peak;
  // The method is static and built by the first call, so a second iteration would measure next to
  // nothing. Hence the fixed single iteration.
  for (auto _ : state) (void)ManyNeighbours();
  state.counters["bytes"] = peak.Growth();
}
BENCHMARK(similarities)->Iterations(1)->Unit(benchmark::kMillisecond);

void ListItems(benchmark::State& state, const RecommenderMethod& method) {
  std::vector<std::uint32_t> users(static_cast<std::size_t>(state.range(0)));
  // 7 and 100,000 have no common divisor, so the users are distinct as long as there are at most
  // 100,000. User 14,286 of the list is 100,002 % 100,000 = 2.
  for (std::uint32_t i = 0; i < users.size(); ++i) users[i] = i * 7 % kUsers;
  std::vector<std::vector<BestItems::Entry>> found;
  for (auto _ : state) Check(Recommend(All().pool, method, users, 10, {}, found));
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
void OneAndMany(benchmark::internal::Benchmark* lists) {
  // The CPU time includes the threads of the pool, while rates are based on elapsed time.
  lists->Arg(1)->Arg(20'000)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);
}
// The method is complete before ListItems starts its loop, so building it is not part of the time.
void list_by_factors(benchmark::State& state) { ListItems(state, *ManyFactors()); }
BENCHMARK(list_by_factors)->Apply(OneAndMany);
void list_by_neighbours(benchmark::State& state) { ListItems(state, *ManyNeighbours()); }
BENCHMARK(list_by_neighbours)->Apply(OneAndMany);
void list_by_differences(benchmark::State& state) {
  // Static because the library calls this function repeatedly, for each argument and to find the
  // number of iterations.
  static const SharedMethod made = [] {
    SharedMethod built;
    Check(BuildSlopeOne(All().pool, Many(), Many()->rows, built));
    return built;
  }();
  ListItems(state, *made);
}
BENCHMARK(list_by_differences)->Apply(OneAndMany);

// A catalogue of rarely rated items: few of all pairs of items have common users.
template <Status (*Build)(const SharedRatings& ratings, SharedMethod& built)>
void large_catalogue(benchmark::State& state) {
  const SharedRatings ratings =
      Rate(static_cast<std::uint64_t>(state.range(0)), static_cast<std::uint64_t>(state.range(1)));
  const auto secondsOf = [](const auto& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  };
  for (auto _ : state) {
    const MemoryPeak peak;
    SharedMethod method;
    // With manual time, this is the whole time reported. Lists appear as counters, and memory is
    // read before they are made.
    state.SetIterationTime(secondsOf([&] { Check(Build(ratings, method)); }));
    state.counters["bytes"] = peak.Growth();
    std::vector<std::vector<BestItems::Entry>> found;
    const auto list = [&](std::size_t count) {
      std::vector<std::uint32_t> users(count);
      for (std::uint32_t i = 0; i < count; ++i) users[i] = i * 7 % kUsers;
      return secondsOf([&] { Check(Recommend(All().pool, *method, users, 10, {}, found)); });
    };
    // The result is dropped: one-time costs of the first list stay out of the next call, which
    // asks for the same user.
    list(1);
    state.counters["one"] = list(1);
    state.counters["users/s"] = 1000 / list(1000);
  }
}
Status BuildSimilarities(const SharedRatings& ratings, SharedMethod& built) {
  return BuildNeighbours(All().pool, ratings, ratings->rows, {}, built);
}
Status BuildDifferences(const SharedRatings& ratings, SharedMethod& built) {
  return BuildSlopeOne(All().pool, ratings, ratings->rows, built);
}
void Catalogues(benchmark::internal::Benchmark* catalogues) {
  // Four combinations of catalogue size and drawn pairs. With 300,000 items, cells reach 30
  // billion and need 64 bits.
  catalogues->ArgsProduct({{100'000, 300'000}, {5'000'000, 20'000'000}});
  catalogues->UseManualTime()->Iterations(1)->Unit(benchmark::kMillisecond);
}
BENCHMARK(large_catalogue<BuildSimilarities>)->Apply(Catalogues);
BENCHMARK(large_catalogue<BuildDifferences>)->Apply(Catalogues);

// A million ratings from 1 to 5, by 6,000 users for 4,000 films, with user and film effects, tastes and
// noise.
void held_out_errors(benchmark::State& state) {
  constexpr std::uint64_t kPeople = 6'000, kFilms = 4'000, kRatings = 1'600'000;
  std::vector<std::uint64_t> cells;
  for (std::uint64_t row = 0; row < kRatings; ++row) {
    cells.push_back(Skewed(row, 0, 8, 14) % kPeople * kFilms + Skewed(row, 1, 5, 13) % kFilms);
  }
  // Approximately normal with standard deviation 1.
  const auto bell = [](std::uint64_t row, std::uint64_t column) {
    // The sum of three uniform fractions has mean 1.5 and variance 3/12, hence standard deviation
    // 0.5, which the factor 2 raises to 1. Values stay between -3 and 3.
    return 2 * (Fraction(row, column) + Fraction(row, column + 1) + Fraction(row, column + 2) - 1.5);
  };
  const SharedRatings ratings = Make(kPeople, kFilms, cells, [&](std::uint64_t user, std::uint64_t film) {
    double stars = 3.6 + 0.4 * bell(user, 0) + 0.55 * bell(film, 3) + 0.8 * bell(user * kFilms + film, 6);
    for (std::uint64_t taste = 0; taste < 8; ++taste) {
      // A call of `bell` uses three successive columns, so tastes are 3 apart to be independent.
      // The last one takes columns 30 to 32 for users and 55 to 57 for films; effects and noise
      // have columns 0 to 8.
      stars += 0.15 * bell(user, 9 + 3 * taste) * bell(film, 34 + 3 * taste);
    }
    return std::clamp(std::round(stars), 1.0, 5.0);
  });
  HeldOut heldOut;
  heldOut.rules = {.proportion = 0.9, .perUser = 10, .seed = 1};
  Check(heldOut.Draw(All().pool, ratings->rows));
  RatingRows known;
  // The methods below are fitted to `known`, so they have not seen the ratings by which they are
  // judged.
  Check(ratings->rows.Without(All().pool, heldOut.ratings, known));
  const auto judge = [&](const char* name, const SharedMethod& method) {
    // Judge stores its results in the object, so each method gets a copy with the same held-out
    // ratings.
    HeldOut its = heldOut;
    Check(its.Judge(All().pool, *method, known));
    state.counters[name] = its.rootMeanSquare;
  };
  for (auto _ : state) {
    ThreadPool& pool = All().pool;
    std::vector<SharedMethod> members(3);
    SharedMethod ensemble, judged;
    Check(BuildNeighbours(pool, ratings, known, {.most = 30}, members[0]));
    Check(BuildSlopeOne(pool, ratings, known, members[1]));
    members[2] = Factorize(ratings, known, {.factors = 10, .penalty = 0.08, .evaluations = 20, .seed = 1});
    std::vector<double> weights(3, 1 / 3.);
    FitHistory history;
    // Copies the members, so all three must have been built by now.
    const std::vector<EnsembleMember> all(members.begin(), members.end());
    Check(BuildEnsemble(pool, ratings, known, all, {}, weights, history, ensemble, judged));
    FactorRules rules{.factors = 10, .evaluations = 20, .seed = 1};
    judge("svd without penalty", Factorize(ratings, known, rules));
    // The same rules are changed after their first use: the fit without penalty must come before
    // these lines.
    rules.isAlternating = false;
    rules.penalty = 0.08;
    rules.iterations = 20;
    rules.tolerance = 1e-3;
    judge("svd by gradients", Factorize(ratings, known, rules));
    judge("avg", MeanMethod(ratings));
    judge("knn", members[0]);
    judge("slopeone", members[1]);
    judge("svd", members[2]);
    judge("ensemble", judged);
  }
}
BENCHMARK(held_out_errors)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zolt
