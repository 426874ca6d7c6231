#include "engines/recommender/method.h"

#include <algorithm>
#include <atomic>
#include <numeric>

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
  for (const std::uint32_t item : items) ofItems[item] = kMissing;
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
    double& known = ofItems[row.columns[i]];
    if (std::isnan(known)) known = row.values[i];
  }
}

void RecommenderMethod::PredictAll(std::span<const Profile> users, std::span<double> predicted) const {
  std::vector<std::uint32_t> items(ratings->ItemCount());
  std::iota(items.begin(), items.end(), 0);
  for (std::size_t i = 0; i < users.size(); ++i) {
    if (users[i].items.size() < FewestRatings()) continue;
    Predict(users[i], items, predicted.subspan(i * items.size(), items.size()));
  }
}

void RecommenderMethod::PredictAny(const Profile& user, std::span<const std::uint32_t> items,
                                   std::span<double> predicted) const {
  if (user.items.size() >= FewestRatings()) return Predict(user, items, predicted);
  std::ranges::transform(items, predicted.begin(), [&](std::uint32_t item) { return user.Guess(item); });
}

void BestItems::Offer(std::uint32_t item, double rating) {
  if (!(rating > least) || most == 0) return;
  if (entries.size() == most) entries.pop_back();
  entries.insert(std::ranges::upper_bound(entries, rating, std::greater(), &Entry::rating), {item, rating});
  if (entries.size() == most) least = entries.back().rating;
}

// Few of many items are good enough to be looked at one by one.
void BestItems::Offer(std::uint32_t first, std::span<const double> ratings) {
  constexpr std::size_t kTogether = 32;
  while (!ratings.empty()) {
    const std::size_t count = std::min(ratings.size(), kTogether);
    int good = 0;
    for (std::size_t i = 0; i < count; ++i) good += ratings[i] > least;
    for (std::size_t i = 0; good > 0 && i < count; ++i)
      Offer(first + static_cast<std::uint32_t>(i), ratings[i]);
    ratings = ratings.subspan(count);
    first += static_cast<std::uint32_t>(count);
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

 private:
  void HideKnown(const Profile& user, std::span<double> predicted) const {
    if (user.user == TextKeys::kNone) return;
    for (const std::uint32_t item : user.ratings.rows.byUser[user.user].columns) predicted[item] = kMissing;
  }
  std::vector<BestItems::Entry> Pick(std::span<double> predicted) const {
    for (std::uint32_t item = 0; item < isWanted.size(); ++item) {
      if (!isWanted[item]) predicted[item] = kMissing;
    }
    BestItems best(most);
    best.Offer(0, predicted);
    return best.Take();
  }

  const RecommenderMethod& method;
  const std::size_t most;
  const std::vector<bool>& isWanted;
};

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
  constexpr std::size_t kFewest = 16;
  const std::size_t together = std::clamp(users.size() / pool.Size(), kFewest, method.UsersAtOnce());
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
