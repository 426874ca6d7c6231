#include "engines/recommender/recommender_method.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <numeric>

#include "engines/recommender/batches.h"
#include "engines/recommender/held_out.h"
#include "engines/recommender/shared_users.h"
#include "host/api/interruption.h"
#include "numeric/random/seeds.h"
#include "sparse/move_records.h"

namespace zolt {
namespace {

// Predicts weighted means of the user's and the item's ratings.
class Means final : public RecommenderMethod {
 public:
  using RecommenderMethod::RecommenderMethod;

  void Predict(const Profile& user, std::span<const std::uint32_t> items,
               std::span<double> predicted) const override {
    const auto count = static_cast<double>(user.values.size());
    std::ranges::transform(items, predicted.begin(), [&](std::uint32_t item) {
      const RatingMean& its = ratings->ofItems[item];
      return its.count == 0 ? user.mean : (user.mean * count + its.mean * its.count) / (count + its.count);
    });
  }
  bool KnowsAllItems() const override { return true; }
};

}  // namespace

Status AgreeOnSeed(const TaskGroup& taskGroup, double& seed) {
  seed = std::trunc(seed);
  if (!(seed > 0 && std::isfinite(seed))) seed = zrngi31();
  return taskGroup.BroadcastInPlace(std::span(&seed, 1));
}

SharedMethod MeanMethod(SharedRatings ratings) { return std::make_shared<Means>(std::move(ratings)); }

void Profile::Show(std::uint32_t number, const SparseRow<double>& itsRow, double itsMean) {
  items.clear();
  values.clear();
  factors.clear();
  items.reserve(itsRow.columns.size());
  values.reserve(itsRow.columns.size());
  user = number;
  row = itsRow;
  mean = std::isnan(itsMean) ? ratings.ofAll.mean : itsMean;
  for (std::size_t i = 0; i < row.columns.size(); ++i) {
    if (std::isnan(row.values[i])) continue;
    items.push_back(row.columns[i]);
    values.push_back(row.values[i]);
  }
}

void RecommenderMethod::PredictAll(std::span<const Profile> users, const LocalItems& mine,
                                   std::span<double> predicted) const {
  for (std::size_t i = 0; i < users.size(); ++i) {
    if (users[i].items.size() < std::min(FewestRatings(), std::size_t{1})) continue;
    Predict(users[i], mine.All(), predicted.subspan(i * mine.Size(), mine.Size()));
  }
}

Status RecommenderMethod::PredictKnown(const TaskGroup& taskGroup, const RatingRows& known,
                                       std::vector<double>& predicted) const {
  return PredictRatings(taskGroup, *this, ListRatings(known.byUser, known.first), known, predicted,
                        Fallback::Nothing);
}

// The error is that of rounding to single precision.
Status RecommenderMethod::PredictApproximately(ThreadPool& pool, std::span<const Profile> users,
                                               const LocalItems& mine,
                                               ApproximateRatings& approximate) const {
  constexpr std::size_t kTogether = 16;
  constexpr double kShare = 0x1p-23;
  const std::size_t items = mine.Size(), chunks = (users.size() + kTogether - 1) / kTogether;
  return RunJobs(pool, chunks, chunks, [&](std::size_t chunk) {
    const std::size_t first = chunk * kTogether, end = std::min(first + kTogether, users.size());
    std::vector<double> predicted((end - first) * items);
    PredictAll(users.subspan(first, end - first), mine, predicted);
    for (std::size_t user = first, i = 0; user < end; ++user) {
      double largest = 0;
      for (std::size_t item = 0; item < items; ++item, ++i) {
        const bool isSaid = !std::isnan(predicted[i]);
        approximate.ratings[user * items + item] =
            isSaid ? static_cast<float>(predicted[i]) : ApproximateRatings::kNothing;
        if (isSaid) largest = std::max(largest, std::abs(predicted[i]));
      }
      approximate.errors[user] = largest * kShare;
    }
    return Status();
  });
}

void RecommenderMethod::PredictAny(const Profile& user, std::span<const std::uint32_t> items,
                                   std::span<double> predicted) const {
  if (user.items.size() >= FewestRatings()) return Predict(user, items, predicted);
  std::ranges::transform(items, predicted.begin(), [&](std::uint32_t item) { return user.Guess(item); });
}

void BestItems::Offer(const Entry& entry) {
  if (!(entry.score > least) || most == 0) return;
  if (entries.size() == most) {
    std::ranges::pop_heap(entries, IsBetter);
    entries.pop_back();
  }
  entries.push_back(entry);
  std::ranges::push_heap(entries, IsBetter);
  if (entries.size() == most) least = entries.front().score;
}

std::vector<BestItems::Entry> BestItems::Take() {
  std::ranges::sort_heap(entries, IsBetter);
  return std::move(entries);
}

namespace {

using List = std::vector<BestItems::Entry>;

// The scores by which lists are ordered. For our own client, they grow with the difference of the predicted
// rating from a very bad one, as if ten more users had given the item that rating. Otherwise items with few
// ratings would come first, whose predictions are the most extreme. If all ratings are equal, popular items
// come first. Association rules and other clients order lists by the predicted rating itself.
class Ranking {
 public:
  Ranking(const RecommenderMethod& method, const LocalItems& mine, Fallback fallback)
      : weights(mine.Size(), 1) {
    if (fallback != Fallback::Means || !method.Popularity().empty()) return;
    const Ratings& all = *method.ratings;
    bad = VeryBad(all);
    // Without ratings, the weight is still positive, so that hidden items get the lowest score.
    std::ranges::transform(mine.All(), weights.begin(), [&](std::uint32_t item) {
      return std::max(all.ofItems[item].Weight(), std::numeric_limits<double>::min());
    });
  }

  // `place` is an index among this process's items.
  double ScoreOf(std::size_t place, double rating) const { return (rating - bad) * weights[place]; }

 private:
  // Below the usual rating by the typical size of ratings, even if that is 0 or its square overflows.
  static double VeryBad(const Ratings& all) {
    const double unit = all.largest > 0 ? all.largest : 1;
    const double size = std::isnormal(all.rootMeanSquare) ? all.rootMeanSquare : unit;
    // In single precision, because the last digits of sums depend on the number of processes.
    return unit * static_cast<float>((all.usualMean - size) / unit);
  }

  double bad = 0;
  std::vector<double> weights;  // of this process's items
};

// Selects the best of this process's items for a user.
class Picker {
 public:
  Picker(const RecommenderMethod& itsMethod, const LocalItems& itsItems, std::size_t itsMost,
         const std::vector<char>& itsWanted, Fallback fallback)
      : method(itsMethod),
        mine(itsItems),
        most(itsMost),
        isWanted(itsWanted),
        ranking(method, mine, fallback) {}

  List Pick(const Profile& user, std::span<double> predicted) const {
    const bool isNew = user.items.size() < method.FewestRatings();
    if (isNew) {
      std::ranges::transform(mine.All(), predicted.begin(),
                             [&](std::uint32_t item) { return user.Guess(item); });
    }
    HideKnown(user, predicted);
    List found = Pick(predicted);
    if (isNew || found.empty() || !method.RoundsTogether()) return found;
    constexpr double kNear = 1e-9;  // far more than rounding errors
    const double error = kNear * method.ratings->largest;
    return Pick<double>(user, predicted, found.size() < most ? kLowest : found.back().score - error);
  }
  // Selects the most popular items.
  List PickPopular(const Profile& user, bool hidesKnown) const {
    std::vector<double> popularity;
    for (const std::uint32_t item : mine.All()) popularity.push_back(method.Popularity()[item]);
    if (hidesKnown) HideKnown(user, std::span(popularity));
    return Pick(std::span(popularity));
  }

  // Returns lower bounds for the scores of the best items after the approximate prediction. Hides known and
  // unwanted items in `approximate`.
  List FindLowerBounds(const Profile& user, std::span<float> approximate, double error) const {
    HideKnown(user, approximate);
    List found = Pick(approximate);
    for (BestItems::Entry& each : found) each.score -= error;
    return found;
  }
  // Predicts all items exactly that may reach `least`.
  template <typename Number>
  List Pick(const Profile& user, std::span<const Number> approximate, double least) const {
    least = std::max(least, kLowest);
    std::vector<std::uint32_t> items;
    ForEachGood(
        approximate, [=](double score) { return !(score < least); },
        [&](std::size_t place, double) { items.push_back(mine.All()[place]); });
    std::vector<double> predicted(items.size());
    method.Predict(user, items, predicted);
    BestItems best(most);
    for (std::size_t i = 0; i < items.size(); ++i) {
      best.Offer({items[i], predicted[i], ranking.ScoreOf(mine.PlaceOf(items[i]), predicted[i])});
    }
    return best.Take();
  }

 private:
  template <typename Number>
  static constexpr Number kHidden = -std::numeric_limits<Number>::infinity();
  static constexpr double kLowest = std::numeric_limits<double>::lowest();

  template <typename Number>
  void HideKnown(const Profile& user, std::span<Number> predicted) const {
    for (const std::uint32_t item : user.row.columns) {
      if (mine.Has(item)) predicted[mine.PlaceOf(item)] = kHidden<Number>;
    }
  }
  template <typename Number>
  void HideUnwanted(std::span<Number> predicted) const {
    for (std::size_t place = 0; place < predicted.size() && !isWanted.empty(); ++place) {
      if (!isWanted[mine.All()[place]]) predicted[place] = kHidden<Number>;
    }
  }
  // Calls use(place, score) for items with a good score. Skips groups of items without any, which are most.
  template <typename Number, typename IsGood, typename Use>
  void ForEachGood(std::span<Number> predicted, IsGood isGood, Use use) const {
    constexpr std::size_t kTogether = 32;
    for (std::size_t first = 0; first < predicted.size(); first += kTogether) {
      const std::size_t end = std::min(first + kTogether, predicted.size());
      int good = 0;
      for (std::size_t i = first; i < end; ++i) good += isGood(ranking.ScoreOf(i, predicted[i]));
      for (std::size_t i = first; good > 0 && i < end; ++i) {
        const double score = ranking.ScoreOf(i, predicted[i]);
        if (isGood(score)) use(i, score);
      }
    }
  }
  template <typename Number>
  List Pick(std::span<Number> predicted) const {
    HideUnwanted(predicted);
    BestItems best(most);
    ForEachGood(
        predicted, [&](double score) { return score > best.Least(); },
        [&](std::size_t place, double score) {
          best.Offer({mine.All()[place], predicted[place], score});
        });
    return best.Take();
  }

  const RecommenderMethod& method;
  const LocalItems& mine;
  const std::size_t most;
  const std::vector<char>& isWanted;
  const Ranking ranking;
};

// Recommends items to batches of users. Each process selects the best of its items for all users, or the best
// of all items for the users assigned to it; the process that requested them merges the results.
class ListMaker {
 public:
  ListMaker(const TaskGroup& itsTaskGroup, const RecommenderMethod& itsMethod, std::size_t itsMost,
            const std::vector<char>& isWanted, Fallback itsFallback, bool distributesUsers)
      : taskGroup(itsTaskGroup),
        method(itsMethod),
        fallback(itsFallback),
        areDistributed(distributesUsers),
        mine(TaskGroup(taskGroup.Threads(), areDistributed ? nullptr : taskGroup.Grid()),
             method.ratings->ItemCount()),
        most(itsMost),
        picker(method, mine, most, isWanted, fallback) {}

  // `begins` has the first user of each process. Only that process gets their lists.
  Status Run(std::span<const std::uint32_t> users, const std::vector<std::size_t>& begins,
             std::vector<List>& found) const {
    SharedUsers known;
    RETURN_IF_FAILED(known.Gather(taskGroup, method, method.ratings->rows, users, areDistributed));
    const std::size_t first = areDistributed ? taskGroup.BeginOf(taskGroup.Rank(), users.size()) : 0,
                      end = areDistributed ? taskGroup.BeginOf(taskGroup.Rank() + 1, users.size())
                                           : users.size();
    std::vector<Profile> profiles(end - first, Profile(*method.ratings, fallback));
    for (std::size_t i = first; i < end; ++i) known.Show(i, profiles[i - first]);
    found.assign(users.size(), {});
    RETURN_IF_FAILED(method.HasApproximation() ? PredictApproximately(profiles, begins, found)
                                               : Predict(profiles, std::span(found).subspan(first)));
    RETURN_IF_FAILED(Merge(begins, found));
    const bool fillsEmpty = fallback == Fallback::ForOtherClients && !method.Popularity().empty();
    return fillsEmpty ? FillEmpty(profiles, first, begins, found) : Status();
  }

 private:
  // Uses approximate predictions for all items first.
  Status PredictApproximately(std::span<const Profile> users, const std::vector<std::size_t>& begins,
                              std::vector<List>& found) const {
    CheckInterruption(users.size() * mine.Size() * sizeof(float));
    ApproximateRatings approximate(users.size(), mine.Size());
    RETURN_IF_FAILED(method.PredictApproximately(taskGroup.Threads(), users, mine, approximate));
    const auto ofUser = [&](std::size_t i) {
      return std::span(approximate.ratings).subspan(i * mine.Size(), mine.Size());
    };
    const auto isNew = [&](std::size_t i) { return users[i].items.size() < method.FewestRatings(); };
    std::vector<List> likely(users.size());
    RETURN_IF_FAILED(RunJobs(taskGroup.Threads(), users.size(), users.size(), [&](std::size_t i) {
      if (!isNew(i)) likely[i] = picker.FindLowerBounds(users[i], ofUser(i), approximate.errors[i]);
      return Status();
    }));
    std::vector<double> least;
    RETURN_IF_FAILED(FindLeast(begins, likely, least));
    return RunJobs(taskGroup.Threads(), users.size(), users.size(), [&](std::size_t i) {
      if (isNew(i)) {
        std::vector<double> predicted(mine.Size());
        found[i] = picker.Pick(users[i], predicted);
      } else {
        found[i] = picker.Pick<float>(users[i], ofUser(i), least[i] - approximate.errors[i]);
      }
      return Status();
    });
  }
  // Finds the minimum score of items that can be among the best of all processes.
  Status FindLeast(const std::vector<std::size_t>& begins, std::vector<List>& likely,
                   std::vector<double>& least) const {
    RETURN_IF_FAILED(Merge(begins, likely));
    for (const List& list : likely) {
      least.push_back(list.size() < most ? std::numeric_limits<double>::lowest() : list.back().score);
    }
    RETURN_IF_FAILED(taskGroup.Agree());
    taskGroup.ShareRange(std::span(least), begins);
    return {};
  }

  Status Predict(std::span<const Profile> users, std::span<List> found) const {
    constexpr std::size_t kTogether = 16;
    if (users.size() < taskGroup.Threads().Size()) {
      std::vector<double> predicted(mine.Size());
      for (std::size_t i = 0; i < users.size(); ++i) {
        const bool isKnown = users[i].items.size() >= method.FewestRatings();
        if (isKnown) RETURN_IF_FAILED(PredictTogether(users[i], predicted));
        found[i] = picker.Pick(users[i], predicted);
      }
      return {};
    }
    const std::size_t chunks = (users.size() + kTogether - 1) / kTogether;
    std::atomic<std::size_t> next = 0;
    return taskGroup.Threads().Run(
        std::min(chunks, taskGroup.Threads().Size()), [&](PoolThread& thread) -> Status {
          std::vector<double> predicted(std::min(users.size(), kTogether) * mine.Size());
          for (std::size_t chunk; (chunk = next++) < chunks && !thread.MustStop();) {
            const std::size_t first = chunk * kTogether, count = std::min(users.size() - first, kTogether);
            method.PredictAll(users.subspan(first, count), mine, predicted);
            for (std::size_t i = 0; i < count; ++i) {
              found[first + i] =
                  picker.Pick(users[first + i], std::span(predicted).subspan(i * mine.Size(), mine.Size()));
            }
          }
          return {};
        });
  }

  // Distributes the items over all threads, for a single user.
  Status PredictTogether(const Profile& user, std::span<double> predicted) const {
    constexpr std::size_t kItems = 2560;
    const std::size_t chunks = (mine.Size() + kItems - 1) / kItems;
    return RunJobs(taskGroup.Threads(), chunks, chunks, [&](std::size_t chunk) {
      const std::size_t first = chunk * kItems, count = std::min(kItems, mine.Size() - first);
      method.Predict(user, mine.All().subspan(first, count), predicted.subspan(first, count));
      return Status();
    });
  }

  // `users` are those from `first` on.
  Status FillEmpty(std::span<const Profile> users, std::size_t first, const std::vector<std::size_t>& begins,
                   std::vector<List>& found) const {
    for (const bool hidesKnown : {true, false}) {
      std::vector<char> areEmpty;
      for (const List& list : found) areEmpty.push_back(list.empty());
      RETURN_IF_FAILED(taskGroup.Agree());
      taskGroup.ShareRange(std::span(areEmpty), begins);
      std::vector<List> popular(found.size());
      for (std::size_t i = 0; i < users.size(); ++i) {
        if (areEmpty[first + i]) popular[first + i] = picker.PickPopular(users[i], hidesKnown);
      }
      RETURN_IF_FAILED(Merge(begins, popular));
      for (std::size_t i = 0; i < found.size(); ++i) {
        if (found[i].empty()) found[i] = std::move(popular[i]);
      }
    }
    return {};
  }

  // Merges the selections of all processes, on the process that requested them.
  Status Merge(const std::vector<std::size_t>& begins, std::vector<List>& found) const {
    if (taskGroup.IsAlone()) return {};
    struct Choice {
      std::uint32_t user;
      BestItems::Entry entry;
    };
    std::vector<std::vector<Choice>> choices(begins.size() - 1);
    for (std::size_t process = 0; process < choices.size(); ++process) {
      for (std::size_t user = begins[process]; user < begins[process + 1]; ++user) {
        for (const BestItems::Entry& entry : std::exchange(found[user], {})) {
          choices[process].push_back({static_cast<std::uint32_t>(user), entry});
        }
      }
    }
    RETURN_IF_FAILED(taskGroup.Agree());
    RETURN_IF_FAILED(ExchangeLists(*taskGroup.Grid(), choices));
    std::vector<std::size_t> next(choices.size());
    const auto rank = static_cast<std::size_t>(taskGroup.Rank());
    for (std::size_t user = begins[rank]; user < begins[rank + 1]; ++user) {
      BestItems best(most);
      std::vector<BestItems::Entry> ofUser;
      for (std::size_t i = 0; i < choices.size(); ++i) {
        for (; next[i] < choices[i].size() && choices[i][next[i]].user == user; ++next[i]) {
          ofUser.push_back(choices[i][next[i]].entry);
        }
      }
      std::ranges::sort(ofUser, {}, &BestItems::Entry::item);  // equal scores are ordered by item
      for (const BestItems::Entry& entry : ofUser) best.Offer(entry);
      found[user] = best.Take();
    }
    return {};
  }

  const TaskGroup& taskGroup;
  const RecommenderMethod& method;
  const Fallback fallback;
  const bool areDistributed;  // users, instead of items
  const LocalItems mine;
  const std::size_t most;
  const Picker picker;
};

}  // namespace

Status Recommend(const TaskGroup& taskGroup, const RecommenderMethod& method,
                 std::span<const std::uint32_t> users, std::size_t most, const std::vector<char>& isWanted,
                 std::vector<std::vector<BestItems::Entry>>& found, Fallback fallback) {
  constexpr std::size_t kNumbers = std::size_t{1} << 26, kUsers = std::size_t{1} << 14;
  std::vector<std::uint32_t> order(users.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, {}, [&](std::uint32_t place) { return users[place]; });
  const std::size_t together = std::clamp(kNumbers / (method.ratings->ItemCount() + 1), std::size_t{1},
                                          std::min(kUsers, method.MostAtOnce()));
  found.resize(users.size());
  RETURN_IF_FAILED(taskGroup.Agree());
  Batches batches(taskGroup, users.size(), together);
  const bool areMany = !taskGroup.IsAlone() && std::cmp_greater_equal(batches.Total(), taskGroup.Size());
  const ListMaker maker(taskGroup, method, most, isWanted, fallback,
                        areMany && method.KnowsAllItems() && !method.HasApproximation());
  std::vector<List> lists;
  while (batches.Next()) {
    const std::span<const std::uint32_t> places = std::span(order).subspan(batches.first, batches.size);
    std::vector<std::uint32_t> some;
    for (const std::uint32_t place : places) some.push_back(users[place]);
    RETURN_IF_FAILED(taskGroup.Gather(some));
    RETURN_IF_FAILED(maker.Run(some, batches.begins, lists));
    const std::size_t own = batches.begins[static_cast<std::size_t>(taskGroup.Rank())];
    for (std::size_t i = 0; i < places.size(); ++i) found[places[i]] = std::move(lists[own + i]);
  }
  return {};
}

}  // namespace zolt
