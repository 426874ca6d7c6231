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
  std::ranges::stable_sort(ratings, {}, [](const Rating& each) { return std::pair(each.row, each.column); });
  return {};
}

Status HeldOut::Judge(WorkerPool& pool, const RecommenderMethod& method, const RatingRows& known) {
  std::vector<std::size_t> begins;  // of the users
  for (std::size_t i = 0; i < ratings.size(); ++i) {
    if (i == 0 || ratings[i].row != ratings[i - 1].row) begins.push_back(i);
  }
  begins.push_back(ratings.size());
  std::vector<double> told(ratings.size());
  std::atomic<std::size_t> next = 0;
  RETURN_IF_FAILED(pool.Run([&](Worker& worker) -> Status {
    Profile profile(*method.ratings);
    std::vector<std::uint32_t> items;
    for (std::size_t i; (i = next++) + 1 < begins.size() && !worker.MustStop();) {
      profile.Show(ratings[begins[i]].row, known.byUser);
      items.clear();
      for (std::size_t k = begins[i]; k < begins[i + 1]; ++k) items.push_back(ratings[k].column);
      method.PredictAny(profile, items, std::span(told).subspan(begins[i], items.size()));
    }
    return {};
  }));
  double squares = 0, count = 0;
  for (std::size_t i = 0; i < ratings.size(); ++i) {
    const double rating = ratings[i].value, error = told[i] - rating;
    if (std::isnan(error)) continue;
    const double lowest =
        std::isnan(rules.liked) ? method.ratings->ofUsers[ratings[i].row].mean : rules.liked;
    ++counts[(told[i] >= lowest ? 0 : 2) + (rating >= lowest ? 0 : 1)];
    squares += error * error;
    ++count;
  }
  if (count > 0) rootMeanSquare = std::sqrt(squares / count);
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
