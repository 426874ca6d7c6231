#include "engines/recommender/held_out.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <numeric>

#include "numeric/random/stream.h"

namespace zolt {
namespace {

class Random {
 public:
  explicit Random(double seed) {
    stream->seedDouble = std::trunc(seed);
    (void)zmrsrnd(stream.get());  // fails without a record only
  }
  // Brings one of those from `first` on to that place.
  void Draw(std::vector<std::uint32_t>& some, std::size_t first) {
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
  ++counts[(predicted >= lowest ? 0 : 2) + (rating >= lowest ? 0 : 1)];
  squares += error * error;
  absolutes += std::abs(error);
  ++count;
}

FitHistory::Errors RatingErrors::Means() const {
  if (count == 0) return {};
  return {std::sqrt(squares / count), absolutes / count};
}

Status Hear(WorkerPool& pool, const RecommenderMethod& method, std::span<const Rating> some,
            const SparseMatrix<double>& known, std::vector<double>& told) {
  std::vector<std::size_t> begins;  // of the users
  for (std::size_t i = 0; i < some.size(); ++i) {
    if (i == 0 || some[i].row != some[i - 1].row) begins.push_back(i);
  }
  begins.push_back(some.size());
  told.resize(some.size());
  std::atomic<std::size_t> next = 0;
  return pool.Run([&](Worker& worker) -> Status {
    Profile profile(*method.ratings);
    std::vector<std::uint32_t> items;
    for (std::size_t i; (i = next++) + 1 < begins.size() && !worker.MustStop();) {
      profile.Show(some[begins[i]].row, known);
      items.clear();
      for (std::size_t k = begins[i]; k < begins[i + 1]; ++k) items.push_back(some[k].column);
      method.PredictAny(profile, items, std::span(told).subspan(begins[i], items.size()));
    }
    return {};
  });
}

Status HeldOut::Draw(const RatingRows& all) {
  Random random(rules.seed);
  const double wanted = rules.proportion * all.byUser.Rows();
  if (!(wanted <= all.byUser.Rows())) return ZOLT_E_RECOM_HOLDOUT;
  const auto count = std::max(static_cast<std::int64_t>(wanted), std::int64_t{1});
  const auto size = static_cast<std::size_t>(std::abs(rules.perUser));
  std::vector<std::uint32_t> order(all.byUser.Rows());
  std::iota(order.begin(), order.end(), 0);
  for (std::size_t i = 0; i < order.size() && users < count; ++i) {
    random.Draw(order, i);
    const SparseRow<double> row = all.byUser[order[i]];
    std::vector<std::uint32_t> items(row.columns.begin(), row.columns.end());
    items.erase(std::unique(items.begin(), items.end()), items.end());
    if (items.size() <= size) continue;
    for (std::size_t k = 0; k < size; ++k) random.Draw(items, k);
    const auto drawn = items.begin() + static_cast<std::ptrdiff_t>(size);
    rules.perUser > 0 ? items.erase(drawn, items.end()) : items.erase(items.begin(), drawn);
    std::ranges::sort(items);
    for (std::size_t k = 0; k < row.columns.size(); ++k) {
      if (std::ranges::binary_search(items, row.columns[k])) {
        ratings.push_back({order[i], row.columns[k], row.values[k]});
      }
    }
    ++users;
  }
  if (users < count) return ZOLT_E_RECOM_HOLDOUT;
  std::ranges::stable_sort(ratings, {}, CellOf);
  return {};
}

Status HeldOut::Judge(WorkerPool& pool, const RecommenderMethod& method, const RatingRows& known) {
  std::vector<double> told;
  RETURN_IF_FAILED(Hear(pool, method, ratings, known.byUser, told));
  RatingErrors errors;
  for (std::size_t i = 0; i < ratings.size(); ++i) {
    const auto& [user, item, rating] = ratings[i];
    errors.Add(rating, method.TellsRatings() ? method.ratings->Within(told[i]) : told[i],
               std::isnan(rules.liked) ? method.ratings->ofUsers[user].mean : rules.liked);
  }
  counts = errors.counts;
  rootMeanSquare = errors.Means().rootMeanSquare;
  return {};
}

std::array<double, 4> RatesOf(const std::array<double, 4>& counts) {
  const auto& [both, told, liked, neither] = counts;
  const auto share = [](double part, double rest) {
    return part + rest > 0 ? part / (part + rest) : kMissing;
  };
  return {share(both, told), share(both, liked), share(neither, told), share(both + neither, told + liked)};
}

}  // namespace zolt
