#include "engines/recommender/method.h"

#include <algorithm>
#include <atomic>

namespace zolt {
namespace {

class Means final : public RecommenderMethod {
 public:
  using RecommenderMethod::RecommenderMethod;

  void Predict(const Profile& user, std::span<double> predicted) const override {
    const auto count = static_cast<double>(user.values.size());
    for (std::size_t item = 0; item < predicted.size(); ++item) {
      const RatingMean& its = ratings->ofItems[item];
      predicted[item] =
          its.count == 0 ? user.mean : (user.mean * count + its.mean * its.count) / (count + its.count);
    }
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

void RecommenderMethod::PredictAny(const Profile& user, std::span<double> predicted) const {
  if (user.items.size() >= FewestRatings()) return Predict(user, predicted);
  for (std::size_t item = 0; item < predicted.size(); ++item) {
    predicted[item] = (ratings->ofItems[item].mean + user.mean) / 2;
  }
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
  const Ratings& ratings = *method.ratings;
  found.resize(users.size());
  std::atomic<std::size_t> next = 0;
  return pool.Run(std::clamp(users.size(), std::size_t{1}, pool.Size()), [&](Worker& worker) -> Status {
    Profile profile(ratings);
    std::vector<double> predicted(ratings.ItemCount());
    for (std::size_t i; (i = next++) < users.size() && !worker.MustStop();) {
      profile.Show(users[i], ratings.rows.byUser);
      method.PredictAny(profile, predicted);
      if (users[i] != TextKeys::kNone) {
        for (const std::uint32_t item : ratings.rows.byUser[users[i]].columns) predicted[item] = kMissing;
      }
      BestItems best(most);
      for (std::uint32_t item = 0; item < predicted.size(); ++item) {
        if (isWanted.empty() || isWanted[item]) best.Offer(item, predicted[item]);
      }
      found[i] = best.Take();
    }
    return {};
  });
}

}  // namespace zolt
