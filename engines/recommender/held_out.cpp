/*
 * Holds out ratings of randomly drawn users and measures how far predictions are from them.
 * HeldOut::Draw lets all processes advance the same random stream and leaves each the ratings of
 * its own users, in the order that PredictRatings needs. Judge has them predicted, collects the
 * errors in RatingErrors and merges these over all processes. PredictRatings gathers the requests
 * of all processes, lets each predict those for its own items, and returns the sums to the process
 * that asked.
 */
#include "engines/recommender/held_out.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <numeric>

#include "engines/recommender/batches.h"
#include "engines/recommender/shared_users.h"
#include "numeric/random/stream.h"

namespace zolt {
namespace {

// A seeded random number stream.
class Random {
 public:
  explicit Random(double seed) {
    stream->seedDouble = seed;
    (void)zmrsrnd(stream.get());  // only fails for a null pointer
  }
  // Swaps a random element from `first` on to that position.
  void Draw(std::vector<std::uint32_t>& some, std::size_t first) {
    // One step of a partial shuffle: positions before `first` keep what was drawn earlier, so
    // nothing is drawn twice. With 10 elements, `first` = 4 and a random number of 0.5, the place
    // is 4 + 3 = 7. `first` must be less than the size; the minimum below catches a place just
    // past the end.
    const double left = static_cast<double>(some.size() - first);
    const auto place = first + static_cast<std::size_t>(stream->uniform(stream->state) * left);
    std::swap(some[first], some[std::min(place, some.size() - 1)]);
  }

 private:
  const std::unique_ptr<MRStruct> stream = std::make_unique<MRStruct>();
};

}  // namespace

void RatingErrors::Add(double rating, double predicted, double lowest) {
  const double error = predicted - rating;
  if (std::isnan(error)) return;
  // The index has 2 for a prediction below `lowest` and 1 for a rating below it. With `lowest` =
  // 4, a rating of 3 predicted as 4.2 gives 0 + 1, a false positive.
  ++counts[(predicted >= lowest ? 0 : 2) + (rating >= lowest ? 0 : 1)];
  squares.Add(error * error);
  absolutes.Add(std::abs(error));
  ++count;
}

void RatingErrors::Merge(const RatingErrors& other) {
  count += other.count;
  squares.Merge(other.squares);
  absolutes.Merge(other.absolutes);
  std::ranges::transform(counts, other.counts, counts.begin(), std::plus());
}

FitHistory::Errors RatingErrors::Means() const {
  if (count == 0) return {};
  // Errors of 1 and -3 give a root mean square of sqrt(10 / 2) = 2.24 and a mean absolute error of
  // 2.
  return {std::sqrt(squares.Total() / count), absolutes.Total() / count};
}

namespace {

// Predicts the ratings of this process's items; others are set to 0.
Status PredictLocalItems(const TaskGroup& taskGroup, const RecommenderMethod& method,
                         std::span<const Rating> some, const RatingRows& known,
                         std::vector<double>& predictions, Fallback fallback) {
  const LocalItems mine(taskGroup, method.ratings->ItemCount());
  std::vector<std::uint32_t> users;
  std::vector<std::size_t> begins;
  // Finds runs of the same user, so that each profile is set up once per run. Rows {4, 4, 7} give
  // users {4, 7} and begins {0, 2, 3}, where the last one closes the final run.
  for (std::size_t i = 0; i < some.size(); ++i) {
    if (i > 0 && some[i].row == some[i - 1].row) continue;
    users.push_back(some[i].row);
    begins.push_back(i);
  }
  begins.push_back(some.size());
  // The zeros matter: PredictRatings adds up the results of all processes, and only the one that
  // has the item may contribute.
  predictions.assign(some.size(), 0);
  SharedUsers profiles;
  RETURN_IF_FAILED(profiles.Gather(taskGroup, method, known, users));
  std::atomic<std::size_t> next = 0;
  return taskGroup.Threads().Run([&](PoolThread& thread) -> Status {
    Profile profile(*method.ratings, fallback);
    std::vector<std::uint32_t> items;
    std::vector<std::size_t> places;
    std::vector<double> predicted;
    // Threads take the next run from the shared counter. Runs don't overlap, so they can write to
    // `predictions` without a lock.
    for (std::size_t i; (i = next++) < users.size() && !thread.MustStop();) {
      profiles.Show(i, profile);
      items.clear();
      places.clear();
      for (std::size_t k = begins[i]; k < begins[i + 1]; ++k) {
        if (!mine.Has(some[k].column)) continue;
        items.push_back(some[k].column);
        // Remembers where each prediction belongs, since items of other processes leave gaps.
        places.push_back(k);
      }
      predicted.resize(items.size());
      fallback == Fallback::Nothing ? method.Predict(profile, items, predicted)
                                    : method.PredictAny(profile, items, predicted);
      for (std::size_t k = 0; k < places.size(); ++k) predictions[places[k]] = predicted[k];
    }
    return {};
  });
}

}  // namespace

// Processes predict the ratings of all in common batches.
Status PredictRatings(const TaskGroup& taskGroup, const RecommenderMethod& method,
                      std::span<const Rating> some, const RatingRows& known, std::vector<double>& predictions,
                      Fallback fallback) {
  constexpr std::size_t kTogether = std::size_t{1} << 14;  // each requires all known ratings of its user
  predictions.clear();
  RETURN_IF_FAILED(taskGroup.Agree());
  Batches batches(taskGroup, some.size(),
                  taskGroup.IsAlone() ? some.size() : std::min(kTogether, method.MostAtOnce()));
  while (batches.Next()) {
    const std::span<const Rating> mine = some.subspan(batches.first, batches.size);
    std::vector<Rating> requested(mine.begin(), mine.end());
    std::vector<double> results;
    // From here on `requested` has the ratings of all processes, in the order described by
    // batches.begins.
    RETURN_IF_FAILED(taskGroup.Gather(requested));
    RETURN_IF_FAILED(PredictLocalItems(taskGroup, method, requested, known, results, fallback));
    // A process that failed must not leave the others waiting in the reduction, so all agree on
    // the status first.
    RETURN_IF_FAILED(taskGroup.Agree());
    taskGroup.ReduceScatter(results, batches.begins);
    // After the reduction, this process's sums are at its own range of the batch.
    const double* const its = results.data() + batches.begins[static_cast<std::size_t>(taskGroup.Rank())];
    predictions.insert(predictions.end(), its, its + batches.size);
  }
  return {};
}

// All processes draw the same random numbers. Only the process with a user's ratings knows the items; the
// others know their number.
Status HeldOut::Draw(const TaskGroup& taskGroup, const RatingRows& all) {
  std::vector<std::uint32_t> sizes;
  for (std::uint32_t row = 0; row < all.byUser.Rows(); ++row) {
    const std::span<const std::uint32_t> items = all.byUser[row].columns;
    std::uint32_t size = 0;
    // Counts different items, not ratings. Repeated ratings of an item are adjacent, so comparing
    // neighbours suffices.
    for (std::size_t i = 0; i < items.size(); ++i) size += i == 0 || items[i] != items[i - 1];
    sizes.push_back(size);
  }
  RETURN_IF_FAILED(taskGroup.Gather(sizes));
  double seed = rules.seed;
  RETURN_IF_FAILED(AgreeOnSeed(taskGroup, seed));
  Random random(seed);
  const double wanted = rules.proportion * static_cast<double>(sizes.size());
  // Written as a negation so that a missing proportion fails as well as one above 1.
  if (!(wanted <= static_cast<double>(sizes.size()))) return ZOLT_E_RECOM_HOLDOUT;
  // Small proportions still draw one user: 0.01 of 50 users is 0.5, which is cut to 0 and raised
  // to 1.
  const auto most = std::max(static_cast<std::int64_t>(wanted), std::int64_t{1});
  const auto size = static_cast<std::size_t>(std::abs(rules.perUser));
  std::vector<std::uint32_t> order(sizes.size()), items;
  std::iota(order.begin(), order.end(), 0);
  for (std::size_t i = 0; i < order.size() && users < most; ++i) {
    random.Draw(order, i);
    const std::uint32_t user = order[i];
    // Users need more items than perUser's absolute value, so that for a nonzero perUser some are
    // held out and some stay known.
    if (sizes[user] <= size) continue;
    ++users;
    items.resize(sizes[user]);
    const bool isHere = user >= all.first && user - all.first < all.byUser.Rows();
    const SparseRow<double> row = isHere ? all[user] : SparseRow<double>();
    std::unique_copy(row.columns.begin(), row.columns.end(), items.begin());
    // Also runs in processes without the user's ratings, where the elements mean nothing. It keeps
    // their random streams in step, which is why the check for `isHere` follows only afterwards.
    for (std::size_t k = 0; k < size; ++k) random.Draw(items, k);
    if (!isHere) continue;
    const auto drawn = items.begin() + static_cast<std::ptrdiff_t>(size);
    // The drawn items are at the front. With 5 items, perUser = 2 holds out the 2 drawn ones,
    // while -2 keeps these and holds out the other 3.
    rules.perUser > 0 ? items.erase(drawn, items.end()) : items.erase(items.begin(), drawn);
    std::ranges::sort(items);
    // Goes through all ratings of the user, so each repeated rating of a held-out item is held out
    // too; otherwise the known ones would reveal it.
    for (std::size_t k = 0; k < row.columns.size(); ++k) {
      if (std::ranges::binary_search(items, row.columns[k])) {
        ratings.push_back({user, row.columns[k], row.values[k]});
      }
    }
  }
  if (users < most) return ZOLT_E_RECOM_HOLDOUT;
  // Users were drawn in random order, but PredictRatings finds them as runs. A stable sort keeps
  // repeated ratings of an item in their order.
  std::ranges::stable_sort(ratings, {}, CellOf);
  RETURN_IF_FAILED(taskGroup.Agree());
  count = static_cast<std::int64_t>(taskGroup.BeginsOf(ratings.size()).back());
  return {};
}

Status HeldOut::Judge(const TaskGroup& taskGroup, const RecommenderMethod& method, const RatingRows& known) {
  std::vector<double> predictions;
  RETURN_IF_FAILED(PredictRatings(taskGroup, method, ratings, known, predictions, rules.fallback));
  RatingErrors errors;
  for (std::size_t i = 0; i < ratings.size(); ++i) {
    const auto& [user, item, rating] = ratings[i];
    // Without a given limit, each user's own mean separates liked items from others, so the same
    // rating may count as liked for one user only.
    errors.Add(rating, predictions[i], std::isnan(rules.liked) ? method.ratings->MeanOf(user) : rules.liked);
  }
  RETURN_IF_FAILED(taskGroup.Agree());
  // The errors so far cover only this process's users. Merging first and taking the root
  // afterwards weights each rating equally, which averaging the processes' results would not.
  taskGroup.Merge(std::span(&errors, 1));
  counts = errors.counts;
  rootMeanSquare = errors.Means().rootMeanSquare;
  return {};
}

std::array<double, 4> RatesOf(const std::array<double, 4>& counts) {
  const auto& [truePositives, falsePositives, falseNegatives, trueNegatives] = counts;
  const auto share = [](double part, double rest) {
    // Avoids a division by 0, for instance for precision if no item was predicted as liked. Counts
    // of {6, 2, 3, 9} give 6 / 8 = 0.75 for precision, 6 / 9 for recall, 9 / 11 for specificity
    // and 15 / 20 = 0.75 for accuracy.
    return part + rest > 0 ? part / (part + rest) : kMissing;
  };
  return {share(truePositives, falsePositives), share(truePositives, falseNegatives),
          share(trueNegatives, falsePositives),
          share(truePositives + trueNegatives, falsePositives + falseNegatives)};
}

}  // namespace zolt
