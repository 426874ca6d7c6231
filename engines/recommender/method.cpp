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
    Predict(users[i], items, predicted.subspan(i * items.size(), items.size()));
  }
}

void RecommenderMethod::PredictAny(const Profile& user, std::span<const std::uint32_t> items,
                                   std::span<double> predicted) const {
  if (user.items.size() >= FewestRatings()) return Predict(user, items, predicted);
  std::ranges::transform(items, predicted.begin(), [&](std::uint32_t item) { return user.Guess(item); });
}

void BestItems::Offer(std::uint32_t item, double rating) {
  if (std::isnan(rating) || most == 0) return;
  if (entries.size() == most) {
    if (!(rating > entries.back().rating)) return;
    entries.pop_back();
  }
  entries.insert(std::ranges::upper_bound(entries, rating, std::greater(), &Entry::rating), {item, rating});
}

Status Recommend(WorkerPool& pool, const RecommenderMethod& method, std::span<const std::uint32_t> users,
                 std::size_t most, const std::vector<bool>& isWanted,
                 std::vector<std::vector<BestItems::Entry>>& found) {
  constexpr std::size_t kTogether = 16;
  const Ratings& ratings = *method.ratings;
  const std::size_t items = ratings.ItemCount();
  found.resize(users.size());
  const std::size_t pieces = (users.size() + kTogether - 1) / kTogether;
  std::atomic<std::size_t> next = 0;
  return pool.Run(std::clamp(pieces, std::size_t{1}, pool.Size()), [&](Worker& worker) -> Status {
    std::vector<Profile> profiles(std::min(users.size(), kTogether), Profile(ratings));
    std::vector<double> predicted(profiles.size() * items);
    for (std::size_t piece; (piece = next++) < pieces && !worker.MustStop();) {
      const std::size_t first = piece * kTogether, count = std::min(users.size() - first, kTogether);
      for (std::size_t i = 0; i < count; ++i) profiles[i].Show(users[first + i], ratings.rows.byUser);
      method.PredictAll(std::span(profiles).first(count), predicted);
      for (std::size_t i = 0; i < count; ++i) {
        const std::span<double> its = std::span(predicted).subspan(i * items, items);
        if (profiles[i].items.size() < method.FewestRatings()) {
          for (std::uint32_t item = 0; item < items; ++item) its[item] = profiles[i].Guess(item);
        }
        const auto hideKnown = [&] {
          if (profiles[i].user == TextKeys::kNone) return;
          for (const std::uint32_t item : ratings.rows.byUser[profiles[i].user].columns) its[item] = kMissing;
        };
        const auto choose = [&] {
          BestItems best(most);
          for (std::uint32_t item = 0; item < items; ++item) {
            if (isWanted.empty() || isWanted[item]) best.Offer(item, its[item]);
          }
          found[first + i] = best.Take();
        };
        hideKnown();
        choose();
        for (const bool isHidden : {true, false}) {
          if (!found[first + i].empty() || method.Popularity().empty()) break;
          std::ranges::copy(method.Popularity(), its.begin());
          if (isHidden) hideKnown();
          choose();
        }
      }
    }
    return {};
  });
}

}  // namespace zolt
