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

void Profile::Show(std::uint32_t number, const SparseMatrix<double>& byUser) {
  items.clear();
  values.clear();
  user = number;
  mean = ratings.ofAll.mean;
  if (user == TextKeys::kNone) return;
  if (ratings.ofUsers[user].count > 0) mean = ratings.ofUsers[user].mean;
  const SparseRow<double> row = byUser[user];
  for (std::size_t i = 0; i < row.columns.size(); ++i) {
    if (std::isnan(row.values[i])) continue;
    items.push_back(row.columns[i]);
    values.push_back(row.values[i]);
  }
}

void RecommenderMethod::PredictAll(std::span<const Profile> users, std::span<double> predicted) const {
  std::vector<std::uint32_t> items(ratings->ItemCount());
  std::iota(items.begin(), items.end(), 0);
  for (std::size_t i = 0; i < users.size(); ++i) {
    if (users[i].items.size() < std::min(FewestRatings(), std::size_t{1})) continue;
    Predict(users[i], items, predicted.subspan(i * items.size(), items.size()));
  }
}

// It is as near as its numbers, which are shorter.
Status RecommenderMethod::LookAt(WorkerPool& pool, std::span<const Profile> users, Glance& seen) const {
  constexpr std::size_t kTogether = 16;
  constexpr double kShare = 0x1p-23;
  const std::size_t items = ratings->ItemCount(), pieces = (users.size() + kTogether - 1) / kTogether;
  return RunJobs(pool, pieces, pieces, [&](std::size_t piece) {
    const std::size_t first = piece * kTogether, end = std::min(first + kTogether, users.size());
    std::vector<double> predicted((end - first) * items);
    PredictAll(users.subspan(first, end - first), predicted);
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

// Picks from what a method says of all items to a user.
class Picker {
 public:
  Picker(const RecommenderMethod& itsMethod, std::size_t itsMost, const std::vector<bool>& itsWanted)
      : method(itsMethod), most(itsMost), isWanted(itsWanted) {}

  std::vector<BestItems::Entry> Pick(const Profile& user, std::span<double> predicted) const {
    if (user.items.size() < method.FewestRatings()) {
      for (std::uint32_t item = 0; item < predicted.size(); ++item) predicted[item] = user.Guess(item);
    }
    HideKnown(user, predicted);
    std::vector<BestItems::Entry> found = Pick(predicted);
    for (const bool isHidden : {true, false}) {
      if (!found.empty() || method.Popularity().empty()) break;
      std::ranges::copy(method.Popularity(), predicted.begin());
      if (isHidden) HideKnown(user, predicted);
      found = Pick(predicted);
    }
    return found;
  }

  // After a glance at all items. Those that may be among the best take a closer look.
  std::vector<BestItems::Entry> Pick(const Profile& user, std::span<float> seen, double error) const {
    HideKnown(user, seen);
    HideUnwanted(seen);
    BestItems likely(most);
    if (most < seen.size()) likely.OfferAll(std::span<const float>(seen));
    const double least = std::max(likely.Least() - 2 * error, std::numeric_limits<double>::lowest());
    std::vector<std::uint32_t> items;
    for (std::uint32_t item = 0; item < seen.size(); ++item) {
      if (!(seen[item] < least)) items.push_back(item);
    }
    std::vector<double> predicted(items.size());
    method.Predict(user, items, predicted);
    BestItems best(most);
    for (std::size_t i = 0; i < items.size(); ++i) best.Offer(items[i], predicted[i]);
    return Take(best);
  }

 private:
  template <typename Number>
  static constexpr Number kHidden = -std::numeric_limits<Number>::infinity();

  template <typename Number>
  void HideKnown(const Profile& user, std::span<Number> predicted) const {
    if (user.user == TextKeys::kNone) return;
    for (const std::uint32_t item : user.ratings.rows.byUser[user.user].columns) {
      predicted[item] = kHidden<Number>;
    }
  }
  template <typename Number>
  void HideUnwanted(std::span<Number> predicted) const {
    for (std::uint32_t item = 0; item < isWanted.size(); ++item) {
      if (!isWanted[item]) predicted[item] = kHidden<Number>;
    }
  }
  std::vector<BestItems::Entry> Pick(std::span<double> predicted) const {
    HideUnwanted(predicted);
    BestItems best(most);
    best.OfferAll(std::span<const double>(predicted));
    return Take(best);
  }
  // What would be better than the best rating comes first, but is called no better.
  std::vector<BestItems::Entry> Take(BestItems& best) const {
    std::vector<BestItems::Entry> found = best.Take();
    for (auto& [item, rating] : found) {
      if (method.TellsRatings()) rating = method.ratings->Within(rating);
    }
    return found;
  }

  const RecommenderMethod& method;
  const std::size_t most;
  const std::vector<bool>& isWanted;
};

// By glances at some users at a time: what many have in common is looked up once.
Status RecommendAtAGlance(WorkerPool& pool, const RecommenderMethod& method, const Picker& picker,
                          std::span<const std::uint32_t> users,
                          std::vector<std::vector<BestItems::Entry>>& found) {
  constexpr std::size_t kNumbers = std::size_t{1} << 26;
  const Ratings& ratings = *method.ratings;
  const std::size_t items = ratings.ItemCount();
  const std::size_t together = std::clamp(kNumbers / (items + 1), std::size_t{1}, users.size());
  CheckInterruption(together * items * sizeof(float));
  Glance seen(together, items);
  std::vector<Profile> profiles(together, Profile(ratings));
  for (std::size_t first = 0; first < users.size(); first += together) {
    const std::size_t count = std::min(users.size() - first, together);
    for (std::size_t i = 0; i < count; ++i) profiles[i].Show(users[first + i], ratings.rows.byUser);
    RETURN_IF_FAILED(method.LookAt(pool, std::span(profiles).first(count), seen));
    RETURN_IF_FAILED(RunJobs(pool, count, count, [&](std::size_t i) {
      if (profiles[i].items.size() < method.FewestRatings()) {
        std::vector<double> predicted(items);
        found[first + i] = picker.Pick(profiles[i], predicted);
      } else {
        found[first + i] =
            picker.Pick(profiles[i], std::span(seen.ratings).subspan(i * items, items), seen.errors[i]);
      }
      return Status();
    }));
  }
  return {};
}

// All workers for one user, each with some of the items.
Status PredictTogether(WorkerPool& pool, const RecommenderMethod& method, const Profile& user,
                       std::span<double> predicted) {
  constexpr std::size_t kItems = 2560;
  std::vector<std::uint32_t> items(predicted.size());
  std::iota(items.begin(), items.end(), 0);
  const std::size_t pieces = (items.size() + kItems - 1) / kItems;
  return RunJobs(pool, pieces, pieces, [&](std::size_t piece) {
    const std::size_t first = piece * kItems, count = std::min(kItems, items.size() - first);
    method.Predict(user, std::span(items).subspan(first, count), predicted.subspan(first, count));
    return Status();
  });
}

}  // namespace

Status Recommend(WorkerPool& pool, const RecommenderMethod& method, std::span<const std::uint32_t> users,
                 std::size_t most, const std::vector<bool>& isWanted,
                 std::vector<std::vector<BestItems::Entry>>& found) {
  const Ratings& ratings = *method.ratings;
  const std::size_t items = ratings.ItemCount();
  const Picker picker(method, most, isWanted);
  found.resize(users.size());
  if (users.empty()) return {};
  if (method.HasGlance()) return RecommendAtAGlance(pool, method, picker, users, found);
  if (users.size() < pool.Size()) {
    Profile profile(ratings);
    std::vector<double> predicted(items);
    for (std::size_t i = 0; i < users.size(); ++i) {
      profile.Show(users[i], ratings.rows.byUser);
      const bool isKnown = profile.items.size() >= method.FewestRatings();
      if (isKnown) RETURN_IF_FAILED(PredictTogether(pool, method, profile, predicted));
      found[i] = picker.Pick(profile, predicted);
    }
    return {};
  }
  constexpr std::size_t together = 16;
  const std::size_t pieces = (users.size() + together - 1) / together;
  std::atomic<std::size_t> next = 0;
  return pool.Run(std::min(pieces, pool.Size()), [&](Worker& worker) -> Status {
    std::vector<Profile> profiles(std::min(users.size(), together), Profile(ratings));
    std::vector<double> predicted(profiles.size() * items);
    for (std::size_t piece; (piece = next++) < pieces && !worker.MustStop();) {
      const std::size_t first = piece * together, count = std::min(users.size() - first, together);
      for (std::size_t i = 0; i < count; ++i) profiles[i].Show(users[first + i], ratings.rows.byUser);
      method.PredictAll(std::span(profiles).first(count), predicted);
      for (std::size_t i = 0; i < count; ++i) {
        found[first + i] = picker.Pick(profiles[i], std::span(predicted).subspan(i * items, items));
      }
    }
    return {};
  });
}

}  // namespace zolt
