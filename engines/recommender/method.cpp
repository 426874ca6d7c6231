#include "engines/recommender/method.h"

#include <algorithm>
#include <atomic>
#include <numeric>

#include "host/api/interruption.h"

namespace zolt {
namespace {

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
};

}  // namespace

SharedMethod MeanMethod(SharedRatings ratings) { return std::make_shared<Means>(std::move(ratings)); }

void Profile::Show(std::uint32_t number, const SparseRow<double>& itsRow) {
  items.clear();
  values.clear();
  user = number;
  row = itsRow;
  mean = ratings.ofAll.mean;
  if (user != TextKeys::kNone && ratings.ofUsers[user].count > 0) mean = ratings.ofUsers[user].mean;
  for (std::size_t i = 0; i < row.columns.size(); ++i) {
    if (std::isnan(row.values[i])) continue;
    items.push_back(row.columns[i]);
    values.push_back(row.values[i]);
  }
}

void RecommenderMethod::PredictAll(std::span<const Profile> users, const OwnItems& mine,
                                   std::span<double> predicted) const {
  for (std::size_t i = 0; i < users.size(); ++i) {
    if (users[i].items.size() < std::min(FewestRatings(), std::size_t{1})) continue;
    Predict(users[i], mine.All(), predicted.subspan(i * mine.Size(), mine.Size()));
  }
}

// It is as near as its numbers, which are shorter.
Status RecommenderMethod::LookAt(WorkerPool& pool, std::span<const Profile> users, const OwnItems& mine,
                                 Glance& seen) const {
  constexpr std::size_t kTogether = 16;
  constexpr double kShare = 0x1p-23;
  const std::size_t items = mine.Size(), pieces = (users.size() + kTogether - 1) / kTogether;
  return RunJobs(pool, pieces, pieces, [&](std::size_t piece) {
    const std::size_t first = piece * kTogether, end = std::min(first + kTogether, users.size());
    std::vector<double> predicted((end - first) * items);
    PredictAll(users.subspan(first, end - first), mine, predicted);
    for (std::size_t user = first, i = 0; user < end; ++user) {
      double largest = 0;
      for (std::size_t item = 0; item < items; ++item, ++i) {
        const bool isSaid = !std::isnan(predicted[i]);
        seen.ratings[user * items + item] = isSaid ? static_cast<float>(predicted[i]) : Glance::kNothing;
        if (isSaid) largest = std::max(largest, std::abs(predicted[i]));
      }
      seen.errors[user] = largest * kShare;
    }
    return Status();
  });
}

void RecommenderMethod::PredictAny(const Profile& user, std::span<const std::uint32_t> items,
                                   std::span<double> predicted) const {
  if (user.items.size() >= FewestRatings()) return Predict(user, items, predicted);
  std::ranges::transform(items, predicted.begin(), [&](std::uint32_t item) { return user.Guess(item); });
}

void BestItems::Offer(std::uint32_t item, double rating) {
  if (!(rating > least) || most == 0) return;
  if (entries.size() == most) {
    std::ranges::pop_heap(entries, IsBetter);
    entries.pop_back();
  }
  entries.push_back({item, rating});
  std::ranges::push_heap(entries, IsBetter);
  if (entries.size() == most) least = entries.front().rating;
}

std::vector<BestItems::Entry> BestItems::Take() {
  std::ranges::sort_heap(entries, IsBetter);
  return std::move(entries);
}

// Few of many items are good enough to be looked at one by one.
template <typename Number>
void BestItems::OfferAll(std::span<const Number> ratings) {
  constexpr std::size_t kTogether = 32;
  for (std::size_t first = 0; first < ratings.size(); first += kTogether) {
    const std::size_t end = std::min(first + kTogether, ratings.size());
    const auto bar = static_cast<Number>(least);
    int good = 0;
    for (std::size_t i = first; i < end; ++i) good += ratings[i] > bar;
    for (std::size_t i = first; good > 0 && i < end; ++i) Offer(static_cast<std::uint32_t>(i), ratings[i]);
  }
}

namespace {

using List = std::vector<BestItems::Entry>;

// Picks from what a method says of a process's items to a user.
class Picker {
 public:
  Picker(const RecommenderMethod& itsMethod, const OwnItems& itsItems, std::size_t itsMost,
         const std::vector<char>& itsWanted)
      : method(itsMethod), mine(itsItems), most(itsMost), isWanted(itsWanted) {}

  List Pick(const Profile& user, std::span<double> predicted) const {
    if (user.items.size() < method.FewestRatings()) {
      std::ranges::transform(mine.All(), predicted.begin(),
                             [&](std::uint32_t item) { return user.Guess(item); });
    }
    HideKnown(user, predicted);
    return Pick(predicted);
  }
  // What most people have.
  List PickPopular(const Profile& user, bool hidesKnown) const {
    std::vector<double> popularity;
    for (const std::uint32_t item : mine.All()) popularity.push_back(method.Popularity()[item]);
    if (hidesKnown) HideKnown(user, std::span(popularity));
    return Pick(popularity);
  }

  // How good those are at least that seem to be the best after a glance. Others are hidden from it.
  List Glimpse(const Profile& user, std::span<float> seen, double error) const {
    HideKnown(user, seen);
    HideUnwanted(seen);
    BestItems likely(most);
    likely.OfferAll(std::span<const float>(seen));
    List found = likely.Take();
    for (auto& [item, rating] : found) rating -= error;
    return found;
  }
  // A closer look at all that may be better than the last one of them.
  List Pick(const Profile& user, std::span<const float> seen, double error, const List& likely) const {
    const double least = likely.size() < most
                             ? std::numeric_limits<double>::lowest()
                             : std::max(likely.back().rating - error, std::numeric_limits<double>::lowest());
    std::vector<std::uint32_t> items;
    for (std::size_t place = 0; place < seen.size(); ++place) {
      if (!(seen[place] < least)) items.push_back(mine.All()[place]);
    }
    std::vector<double> predicted(items.size());
    method.Predict(user, items, predicted);
    BestItems best(most);
    for (std::size_t i = 0; i < items.size(); ++i) best.Offer(items[i], predicted[i]);
    return best.Take();
  }

 private:
  template <typename Number>
  static constexpr Number kHidden = -std::numeric_limits<Number>::infinity();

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
  List Pick(std::span<double> predicted) const {
    HideUnwanted(predicted);
    BestItems best(most);
    best.OfferAll(std::span<const double>(predicted));
    List found = best.Take();
    for (auto& [item, rating] : found) item = mine.All()[item];
    return found;
  }

  const RecommenderMethod& method;
  const OwnItems& mine;
  const std::size_t most;
  const std::vector<char>& isWanted;
};

// Lists for some users. Each process has the best of its items for each of them, and all merge these.
class ListMaker {
 public:
  ListMaker(const Team& itsTeam, const RecommenderMethod& itsMethod, std::size_t itsMost,
            const std::vector<char>& isWanted)
      : team(itsTeam),
        method(itsMethod),
        mine(team, method.ratings->ItemCount()),
        most(itsMost),
        picker(method, mine, most, isWanted) {}

  // They are in the order of their numbers.
  Status Run(std::span<const std::uint32_t> users, std::vector<List>& found) const {
    const Ratings& ratings = *method.ratings;
    KnownRatings known;
    RETURN_IF_FAILED(known.Gather(team, ratings.rows, users));
    std::vector<Profile> profiles(users.size(), Profile(ratings));
    for (std::size_t i = 0; i < users.size(); ++i) profiles[i].Show(users[i], known[i]);
    found.assign(users.size(), {});
    RETURN_IF_FAILED(method.HasGlance() ? LookAt(profiles, found) : Predict(profiles, found));
    RETURN_IF_FAILED(Merge(found));
    if (!method.Popularity().empty()) RETURN_IF_FAILED(FillEmpty(profiles, found));
    // What would be better than the best rating comes first, but is called no better.
    for (List& list : found) {
      for (auto& [item, rating] : list) {
        if (method.TellsRatings()) rating = ratings.Within(rating);
      }
    }
    return {};
  }

 private:
  // What many have in common is looked up once.
  Status LookAt(std::span<const Profile> users, std::vector<List>& found) const {
    CheckInterruption(users.size() * mine.Size() * sizeof(float));
    Glance seen(users.size(), mine.Size());
    RETURN_IF_FAILED(method.LookAt(team.Workers(), users, mine, seen));
    const auto ofUser = [&](std::size_t i) {
      return std::span(seen.ratings).subspan(i * mine.Size(), mine.Size());
    };
    const auto isNew = [&](std::size_t i) { return users[i].items.size() < method.FewestRatings(); };
    std::vector<List> likely(users.size());
    RETURN_IF_FAILED(RunJobs(team.Workers(), users.size(), users.size(), [&](std::size_t i) {
      if (!isNew(i)) likely[i] = picker.Glimpse(users[i], ofUser(i), seen.errors[i]);
      return Status();
    }));
    RETURN_IF_FAILED(Merge(likely));
    return RunJobs(team.Workers(), users.size(), users.size(), [&](std::size_t i) {
      if (isNew(i)) {
        std::vector<double> predicted(mine.Size());
        found[i] = picker.Pick(users[i], predicted);
      } else {
        found[i] = picker.Pick(users[i], ofUser(i), seen.errors[i], likely[i]);
      }
      return Status();
    });
  }

  Status Predict(std::span<const Profile> users, std::vector<List>& found) const {
    constexpr std::size_t kTogether = 16;
    if (users.size() < team.Workers().Size()) {
      std::vector<double> predicted(mine.Size());
      for (std::size_t i = 0; i < users.size(); ++i) {
        const bool isKnown = users[i].items.size() >= method.FewestRatings();
        if (isKnown) RETURN_IF_FAILED(PredictTogether(users[i], predicted));
        found[i] = picker.Pick(users[i], predicted);
      }
      return {};
    }
    const std::size_t pieces = (users.size() + kTogether - 1) / kTogether;
    std::atomic<std::size_t> next = 0;
    return team.Workers().Run(std::min(pieces, team.Workers().Size()), [&](Worker& worker) -> Status {
      std::vector<double> predicted(std::min(users.size(), kTogether) * mine.Size());
      for (std::size_t piece; (piece = next++) < pieces && !worker.MustStop();) {
        const std::size_t first = piece * kTogether, count = std::min(users.size() - first, kTogether);
        method.PredictAll(users.subspan(first, count), mine, predicted);
        for (std::size_t i = 0; i < count; ++i) {
          found[first + i] =
              picker.Pick(users[first + i], std::span(predicted).subspan(i * mine.Size(), mine.Size()));
        }
      }
      return {};
    });
  }

  // All workers for one user, each with some of the items.
  Status PredictTogether(const Profile& user, std::span<double> predicted) const {
    constexpr std::size_t kItems = 2560;
    const std::size_t pieces = (mine.Size() + kItems - 1) / kItems;
    return RunJobs(team.Workers(), pieces, pieces, [&](std::size_t piece) {
      const std::size_t first = piece * kItems, count = std::min(kItems, mine.Size() - first);
      method.Predict(user, mine.All().subspan(first, count), predicted.subspan(first, count));
      return Status();
    });
  }

  Status FillEmpty(std::span<const Profile> users, std::vector<List>& found) const {
    for (const bool hidesKnown : {true, false}) {
      std::vector<List> popular(users.size());
      for (std::size_t i = 0; i < users.size(); ++i) {
        if (found[i].empty()) popular[i] = picker.PickPopular(users[i], hidesKnown);
      }
      RETURN_IF_FAILED(Merge(popular));
      for (std::size_t i = 0; i < users.size(); ++i) {
        if (found[i].empty()) found[i] = std::move(popular[i]);
      }
    }
    return {};
  }

  // The best of what all processes have found.
  Status Merge(std::vector<List>& found) const {
    if (team.IsAlone()) return {};
    struct Choice {
      std::uint32_t user, item;
      double rating;
    };
    std::vector<Choice> choices;
    for (std::uint32_t user = 0; user < found.size(); ++user) {
      for (const auto& [item, rating] : found[user]) choices.push_back({user, item, rating});
    }
    RETURN_IF_FAILED(team.Gather(choices));
    std::ranges::sort(choices, {}, &Choice::item);  // the first of equals counts
    std::vector<BestItems> best(found.size(), BestItems(most));
    for (const auto& [user, item, rating] : choices) best[user].Offer(item, rating);
    std::ranges::transform(best, found.begin(), [](BestItems& its) { return its.Take(); });
    return {};
  }

  const Team& team;
  const RecommenderMethod& method;
  const OwnItems mine;
  const std::size_t most;
  const Picker picker;
};

}  // namespace

Status Recommend(const Team& team, const RecommenderMethod& method, std::span<const std::uint32_t> users,
                 std::size_t most, const std::vector<char>& isWanted,
                 std::vector<std::vector<BestItems::Entry>>& found) {
  constexpr std::size_t kNumbers = std::size_t{1} << 26, kUsers = std::size_t{1} << 14;
  const ListMaker maker(team, method, most, isWanted);
  std::vector<std::uint32_t> order(users.size()), some;
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, {}, [&](std::uint32_t place) { return users[place]; });
  const std::size_t together =
      std::clamp(kNumbers / (method.ratings->ItemCount() + 1), std::size_t{1}, kUsers);
  if (team.IsLast()) found.resize(users.size());
  std::vector<List> lists;
  for (std::size_t first = 0; first < users.size(); first += together) {
    const auto batch = std::span(order).subspan(first, std::min(users.size() - first, together));
    some.clear();
    for (const std::uint32_t place : batch) some.push_back(users[place]);
    RETURN_IF_FAILED(maker.Run(some, lists));
    for (std::size_t i = 0; i < batch.size() && team.IsLast(); ++i) found[batch[i]] = std::move(lists[i]);
  }
  return {};
}

}  // namespace zolt
