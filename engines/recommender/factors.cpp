#include <memory>

#include "engines/recommender/method.h"
#include "host/api/formats.h"
#include "host/api/interruption.h"
#include "numeric/linear/solvers.h"
#include "numeric/linear/vectors.h"
#include "numeric/optimize/lbfgs.h"
#include "numeric/random/stream.h"

namespace zolt {
namespace {

// Follows the gradient of the loss in all factors at once.
class FactorSearch {
 public:
  FactorSearch(WorkerPool& itsPool, const RatingRows& itsRatings, const FactorRules& itsRules,
               std::uint32_t itsWidth, FactorHistory& itsHistory)
      : pool(itsPool), known(itsRatings), rules(itsRules), width(itsWidth), history(itsHistory) {}

  Status Run(std::vector<double>& ofUsers, std::vector<double>& ofItems) {
    constexpr double kLeast = 1e-6;  // keeps predictions above 0
    constexpr std::int32_t kFree = 0, kFromBelow = 1, kBetween = 3;
    CheckInterruption((ofUsers.size() + ofItems.size()) * 24 * sizeof(double));  // of the remembered steps
    point = ofUsers;
    point.insert(point.end(), ofItems.begin(), ofItems.end());
    itemsBegin = ofUsers.size();
    slopes.resize(point.size());
    const bool isDivergence = rules.loss == rules.kDivergence;
    const std::int32_t kind = isDivergence ? kFromBelow : std::isnan(rules.liked) ? kFree : kBetween;
    const std::vector<std::int32_t> kinds(point.size(), kind);
    const std::vector<double> lower(point.size(), isDivergence ? kLeast : 0), upper(point.size(), 1);

    LbfgsState search;
    search.n = std::ssize(point);
    search.x = point.data();
    search.kind = kinds.data();
    search.lower = lower.data();
    search.upper = upper.data();
    search.evaluate = [](void* self) { return static_cast<FactorSearch*>(self)->Evaluate(); };
    search.user = this;
    search.f = &value;
    search.g = slopes.data();
    search.m = std::min(width, 10u);
    search.factr = rules.tolerance / 0x1p-53;
    search.pgtol = rules.slope;
    search.maxIter = rules.iterations;
    search.maxEvals = rules.evaluations;
    (void)qjplimzlbfgs(&search);
    RETURN_IF_FAILED(status);
    if (search.status == kLbfgsNoMemory) return ZOLT_E_NO_MEMORY;
    if (search.status >= kLbfgsBadTolerance && search.status <= kLbfgsBoundsCross)
      return ZOLT_E_INVALID_ARGUMENT;
    history.hasConverged = search.status >= 2 && search.status <= kLbfgsValueConverged;
    std::copy_n(point.begin(), itemsBegin, ofUsers.begin());
    std::copy(point.begin() + static_cast<std::ptrdiff_t>(itemsBegin), point.end(), ofItems.begin());
    return {};
  }

 private:
  // The users with their ratings, or the items, and the slopes of their factors.
  struct Side {
    FactorSearch& search;
    const double *own, *others;
    double* slopes;
    double count = 0, loss = 0, penalties = 0, squares = 0, absolutes = 0;

    void Add(std::uint32_t number, const SparseRow<double>& row) {
      const FactorRules& wanted = search.rules;
      const std::size_t length = search.width;
      const double* const mine = own + number * length;
      double* const slope = slopes + number * length;
      std::fill_n(slope, length, 0.0);
      double ratings = 0;
      for (std::size_t i = 0; i < row.columns.size(); ++i) {
        if (std::isnan(row.values[i])) continue;
        ++ratings;
        const double* const other = others + row.columns[i] * length;
        const double change = Judge(row.values[i], hzvdot11(mine, other, search.width));
        for (std::size_t f = 0; f < length; ++f) slope[f] += change * other[f];
      }
      count += ratings;
      const double weight = wanted.loss == wanted.kPenalty           ? wanted.penalty
                            : wanted.loss == wanted.kPenaltyByRating ? wanted.penalty * ratings
                                                                     : 0;
      penalties += weight * hzvdot11(mine, mine, search.width);
      for (std::size_t f = 0; f < length; ++f) slope[f] += 2 * weight * mine[f];
    }
    // Adds the loss of a rating and tells its slope in the prediction.
    double Judge(double rating, double predicted) {
      const FactorRules& wanted = search.rules;
      const bool isPlain = std::isnan(wanted.liked);
      const double weight = isPlain ? 1 : 1 + wanted.confidence * rating;
      const double error = predicted - (isPlain ? rating : rating >= wanted.liked ? 1 : 0);
      squares += error * error;
      absolutes += std::abs(error);
      if (wanted.loss != wanted.kDivergence) return loss += weight * error * error, 2 * weight * error;
      const double positive = std::max(rating, 0.0);
      loss += predicted - positive + (positive > 0 ? positive * std::log(positive / predicted) : 0);
      return 1 - positive / predicted;
    }
    void Merge(const Side& other) {
      count += other.count;
      loss += other.loss;
      penalties += other.penalties;
      squares += other.squares;
      absolutes += other.absolutes;
    }
  };

  std::int32_t Evaluate() {
    const double* const items = point.data() + itemsBegin;
    Side ofUsers{*this, point.data(), items, slopes.data()};
    Side ofItems{*this, items, point.data(), slopes.data() + itemsBegin};
    status = known.byUser.Run(pool, ofUsers);
    if (status.Ok()) status = known.byItem.Run(pool, ofItems);
    if (status.Failed()) return 1;
    value = ofUsers.loss + ofUsers.penalties + ofItems.penalties;
    const double count = std::max(ofUsers.count, 1.0);
    history.steps.push_back({value, std::sqrt(ofUsers.squares / count), ofUsers.absolutes / count});
    return 0;
  }

  WorkerPool& pool;
  const RatingRows& known;
  const FactorRules& rules;
  const std::uint32_t width;
  FactorHistory& history;
  std::vector<double> point, slopes;  // of the users, then of the items
  std::size_t itemsBegin = 0;
  double value = 0;
  Status status;
};

class Factors final : public RecommenderMethod {
 public:
  Factors(SharedRatings all, const FactorRules& itsRules)
      : RecommenderMethod(std::move(all)),
        rules(itsRules),
        width(std::min(
            {static_cast<std::uint32_t>(rules.factors), ratings->users.Size(), ratings->items.Size()})) {}

  Status Build(WorkerPool& pool, const RatingRows& known, FactorHistory& history) {
    const std::size_t users = ratings->users.Size(), items = ratings->items.Size();
    CheckInterruption((users + items) * width * sizeof(double));
    ofUsers.resize(users * width);
    ofItems.resize(items * width);
    const auto random = std::make_unique<MRStruct>();
    random->seedDouble = std::trunc(rules.seed);
    if (zmrsrnd(random.get()) != 0) return ZOLT_E_NO_MEMORY;
    for (double& factor : ofUsers) factor = random->uniform(random->state);
    for (double& factor : ofItems) factor = random->uniform(random->state);
    if (!rules.isAlternating) return FactorSearch(pool, known, rules, width, history).Run(ofUsers, ofItems);
    while (!history.hasConverged && std::ssize(history.steps) < rules.evaluations) {
      RETURN_IF_FAILED(Solve(pool, known.byUser, ofItems, ofUsers));
      RETURN_IF_FAILED(Solve(pool, known.byItem, ofUsers, ofItems));
      RETURN_IF_FAILED(Evaluate(pool, known, history));
    }
    return {};
  }

  void Predict(const Profile& user, std::span<double> predicted) const override {
    for (std::size_t item = 0; item < predicted.size(); ++item) predicted[item] = Product(user.user, item);
  }
  std::size_t FewestRatings() const override { return 1; }

  void Describe(const Tell& tell) const override {
    tell(ZOLT_T_RECOMINFO_94C, FromAscii(std::to_string(width)));
    tell(ZOLT_T_RECOMINFO_941,
         FromAscii(NumberToText(static_cast<double>(ofUsers.size() + ofItems.size()) / 1024, 12)));
  }

 private:
  double Product(std::size_t user, std::size_t item) const {
    return hzvdot11(&ofUsers[user * width], &ofItems[item * width], width);
  }

  // The best factors of one side for those of the other: a small system for each row. Where that has no
  // solution the factors stay.
  Status Solve(WorkerPool& pool, const SparseMatrix<double>& rows, const std::vector<double>& others,
               std::vector<double>& own) const {
    return rows.ForEachRow(pool, [&](std::uint32_t number, const SparseRow<double>& row) {
      std::vector<double> squares(std::size_t{width} * (width + 1) / 2), products(width);
      double count = 0;
      for (std::size_t i = 0; i < row.columns.size(); ++i) {
        if (std::isnan(row.values[i])) continue;
        ++count;
        const double* const its = &others[std::size_t{row.columns[i]} * width];
        double* sums = squares.data();
        for (std::uint32_t f = 0; f < width; sums += ++f) {
          products[f] += row.values[i] * its[f];
          for (std::uint32_t g = 0; g <= f; ++g) sums[g] += its[f] * its[g];
        }
      }
      double* const solution = &own[std::size_t{number} * width];
      if (count == 0) return void(std::fill_n(solution, width, 0.0));
      for (std::size_t f = 0; f < width; ++f) squares[f * (f + 3) / 2] += rules.penalty * count;
      if (CholDec(squares.data(), width, 1e-12) != 0) return;
      CholSol(squares.data(), static_cast<std::int32_t>(width), products.data(), 3);
      std::ranges::copy(products, solution);
    });
  }

  struct Errors {
    const Factors& factors;
    double count = 0, squares = 0, absolutes = 0, penalties = 0;

    void Add(std::uint32_t user, const SparseRow<double>& row) {
      const std::size_t length = factors.width;
      const double* const his = &factors.ofUsers[user * length];
      const double ofUser = hzvdot11(his, his, factors.width);
      for (std::size_t i = 0; i < row.columns.size(); ++i) {
        if (std::isnan(row.values[i])) continue;
        const double* const its = &factors.ofItems[row.columns[i] * length];
        const double error = hzvdot11(his, its, factors.width) - row.values[i];
        ++count;
        squares += error * error;
        absolutes += std::abs(error);
        penalties += ofUser + hzvdot11(its, its, factors.width);
      }
    }
    void Merge(const Errors& other) {
      count += other.count;
      squares += other.squares;
      absolutes += other.absolutes;
      penalties += other.penalties;
    }
  };

  Status Evaluate(WorkerPool& pool, const RatingRows& known, FactorHistory& history) const {
    Errors errors{*this};
    RETURN_IF_FAILED(known.byUser.Run(pool, errors));
    const double count = std::max(errors.count, 1.0), error = std::sqrt(errors.squares / count);
    const bool isFirst = history.steps.empty();
    const double change = isFirst ? 0 : std::abs(error - history.steps.back().rootMeanSquare);
    history.hasConverged =
        rules.tolerance > 0 && (error <= 0x1p-53 || (!isFirst && change < rules.tolerance * error));
    history.steps.push_back(
        {errors.squares + rules.penalty * errors.penalties, error, errors.absolutes / count});
    return {};
  }

  const FactorRules rules;
  const std::uint32_t width;             // factors of a user or item
  std::vector<double> ofUsers, ofItems;  // row after row
};

}  // namespace

Status BuildFactors(WorkerPool& pool, SharedRatings ratings, const RatingRows& known,
                    const FactorRules& rules, FactorHistory& history, SharedMethod& built) {
  auto made = std::make_shared<Factors>(std::move(ratings), rules);
  RETURN_IF_FAILED(made->Build(pool, known, history));
  built = std::move(made);
  return {};
}

}  // namespace zolt
