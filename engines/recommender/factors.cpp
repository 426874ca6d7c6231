#include <memory>

#include "engines/recommender/method.h"
#include "host/api/formats.h"
#include "host/api/interruption.h"
#include "numeric/linear/solvers.h"
#include "numeric/linear/vectors.h"
#include "numeric/random/stream.h"

namespace zolt {
namespace {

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
    while (!history.hasConverged && std::ssize(history.steps) < rules.iterations) {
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
      const std::size_t width = factors.width;
      const double* const his = &factors.ofUsers[user * width];
      const double ofUser = hzvdot11(his, his, factors.width);
      for (std::size_t i = 0; i < row.columns.size(); ++i) {
        if (std::isnan(row.values[i])) continue;
        const double* const its = &factors.ofItems[row.columns[i] * width];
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
