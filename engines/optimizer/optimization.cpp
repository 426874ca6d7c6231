/*
 * Maximizes the sum that ObjectiveRows computes. TryStarts evaluates all combinations of start
 * values and keeps the best, and Search then minimizes the negative sum divided by a fixed number
 * of rows, with derivatives from the program or from differences. That number is settled by
 * TryStarts, so it has to run first. Each point the search asks for goes from At through `passes`
 * to AddUp, which leaves its result in `last`; the optimum is scaled back to sums in the end.
 */
#include "engines/optimizer/optimization.h"

#include <algorithm>
#include <chrono>
#include <cmath>

#include "engines/optimizer/shared_search.h"
#include "request/single_process_context.h"

namespace zolt {
namespace {

// Numerical first and second derivatives by central differences.
class Differences {
 public:
  explicit Differences(const std::vector<double>& x) : points{x} {
    // The lower limit keeps the step above 0 for a parameter of 0. A value of 8 gets a step of 8 /
    // 8192, about 0.00098.
    for (const double value : x) steps.push_back(0x1p-13 * std::max(std::abs(value), 1e-4));
    // From relies on this order: the point itself, a pair for each parameter, then a pair for each
    // combination of two. Three parameters take 1 + 6 + 6 = 13 points.
    for (std::size_t i = 0; i < x.size(); ++i) AddBoth(i, i);
    for (std::size_t i = 0; i < x.size(); ++i) {
      for (std::size_t j = 0; j < i; ++j) AddBoth(i, j);
    }
  }

  const std::vector<std::vector<double>>& Points() const { return points; }

  ConstrainedSearch::Values From(std::span<const ObjectiveRows::Sums> sums) const {
    ConstrainedSearch::Values values{sums[0].of.value, {}, {}};
    const auto at = [&](std::size_t i) { return sums[i].of.value; };
    const auto secondDifference = [&](std::size_t pair) { return at(pair) + at(pair + 1) - 2 * at(0); };
    std::size_t next = 1 + 2 * steps.size();
    for (std::size_t i = 0; i < steps.size(); ++i) {
      const std::size_t own = 1 + 2 * i;
      values.gradient.push_back((at(own) - at(own + 1)) / (2 * steps[i]));
      for (std::size_t j = 0; j < i; ++j, next += 2) {
        // Steps in both directions give the two own second differences plus 2 * steps[i] *
        // steps[j] times the mixed derivative, so the former are subtracted first. The results
        // form the lower triangle row by row: (0,0), (1,0), (1,1).
        values.hessian.push_back(
            (secondDifference(next) - secondDifference(own) - secondDifference(1 + 2 * j)) /
            (2 * steps[i] * steps[j]));
      }
      values.hessian.push_back(secondDifference(own) / (steps[i] * steps[i]));
    }
    return values;
  }

 private:
  // Adds a point with steps up and one with steps down, in one or two directions.
  void AddBoth(std::size_t i, std::size_t j) {
    for (const double sign : {1, -1}) {
      std::vector<double>& point = points.emplace_back(points[0]);
      point[i] += sign * steps[i];
      if (i != j) point[j] += sign * steps[j];
    }
  }

  std::vector<std::vector<double>> points;
  std::vector<double> steps;
};

// Searches from the best start point.
class Optimization {
 public:
  Optimization(RequestContext& request, const OptimizationPlan& itsPlan, ObjectiveRows& itsRows)
      : ccx(request), plan(itsPlan), rows(itsRows) {}

  Status Run(std::optional<Optimum>& found) {
    Optimum optimum;
    std::vector<double> x;
    RETURN_IF_FAILED(TryStarts(optimum.starts, x));
    // No row has a value at any start point, and the plan allows that. `found` stays empty.
    if (x.empty()) return {};
    RETURN_IF_FAILED(passes.Run([&] { return Search(x, optimum); }));
    if (IsLast(ccx)) found = std::move(optimum);
    return {};
  }

 private:
  std::vector<double> StartOf(std::size_t number) const {
    std::vector<double> x;
    // Takes the number apart like digits, the first parameter changing fastest. With starts 1, 2,
    // 3 and 10, 20, number 4 gives 4 % 3 = 1 and then 4 / 3 = 1, so (2, 20). No list may be empty.
    for (const std::vector<double>& values : plan.starts) {
      x.push_back(values[number % values.size()]);
      number /= values.size();
    }
    return x;
  }

  // Evaluates all start points. Returns those to report in `shown`, and the best one in `x`.
  Status TryStarts(std::vector<Optimum::Start>& shown, std::vector<double>& x) {
    std::size_t count = 1;
    for (const std::vector<double>& values : plan.starts) count *= values.size();
    constexpr std::size_t kAtOnce = 1024;
    bool hasRows = false;
    double lowest = std::numeric_limits<double>::infinity();
    for (std::size_t first = 0; first < count; first += kAtOnce) {
      std::vector<std::vector<double>> points;
      for (std::size_t i = first; i < std::min(first + kAtOnce, count); ++i) {
        std::vector<double>& point = points.emplace_back(StartOf(i));
        for (std::size_t k = 0; k < point.size(); ++k) {
          point[k] = std::max(plan.limits.lower[k], std::min(point[k], plan.limits.upper[k]));
        }
      }
      std::vector<ObjectiveRows::Sums> sums;
      RETURN_IF_FAILED(rows.AddUp(points, false, sums));
      for (std::size_t i = 0; i < points.size(); ++i) {
        hasRows |= sums[i].rows > 0;
        if (IsMissing(sums[i].of.value)) continue;
        const double value = -sums[i].of.value;
        // More rows beat a better value, as sums over different numbers of rows can't be compared:
        // 100 rows with 50 win over 98 rows with 10.
        if (sums[i].rows > mostRows || (sums[i].rows == mostRows && value < lowest)) {
          mostRows = sums[i].rows;
          lowest = value;
          x = StartOf(first + i);
        }
        shown.push_back({std::move(points[i]), value});
      }
      if (plan.shownStarts == 0) continue;
      std::ranges::stable_sort(shown, {}, &Optimum::Start::value);
      shown.resize(std::min(shown.size(), plan.shownStarts));
    }
    // The number of rows is final only after the last batch.
    for (Optimum::Start& start : shown) start.value /= Rows();
    return x.empty() && (hasRows || !plan.mayBeEmpty) ? ZOLT_E_NO_START_POINT : Status();
  }

  // The sum is divided by the number of rows, so that tolerances don't depend on the size of the table.
  double Rows() const { return std::max(static_cast<double>(mostRows), 1.0); }

  Status Search(const std::vector<double>& x, Optimum& optimum) {
    const std::optional<std::vector<double>> start = FindFeasible(x, plan.constraints);
    if (!start) {
      ccx.journal->Message(StatusLevel::Error, U"No parameters satisfy all bounds and constraints.");
      return ZOLT_E_INVALID_OPTION;
    }
    ConstrainedSearch search(plan.constraints, plan.limits);
    Status status;
    optimum.end = search.Run(*start, [&](const std::vector<double>& point) { return At(point, status); });
    // Tells a failed pass from an exceeded time limit: the latter leaves the status good, and the
    // best point so far is returned.
    RETURN_IF_FAILED(status);
    optimum.estimates = search.Best();
    optimum.steps = search.Steps();
    optimum.value = search.AtBest().value * Rows();
    std::int32_t evaluations = 0;
    for (const NewtonSearch::Step& step : optimum.steps) evaluations += step.evaluations;
    // AddUp appends one number per evaluation, so the total over the steps leads to the last
    // evaluation of the final step: 1, 2 and 3 evaluations give rowsUsed[5].
    if (evaluations > 0) optimum.rows = rowsUsed[static_cast<std::size_t>(evaluations) - 1];
    if (NewtonSearch::IsConverged(optimum.end) && plan.wantsCovariance) {
      optimum.covariance = search.Inverse();
      // The inverse belongs to the mean. If the sum over 100 rows has a second derivative of 400,
      // the mean has 4, its inverse is 0.25, and 0.25 / 100 = 1 / 400.
      for (double& value : optimum.covariance) value /= Rows();
    }
    for (const std::size_t place : plan.places) optimum.isActive.push_back(search.IsActive(place));
    return {};
  }

  // The function to be minimized. Returns nothing if the time limit is exceeded or a pass fails.
  std::optional<ConstrainedSearch::Values> At(const std::vector<double>& point, Status& status) {
    // Checked before each pass, so a pass that has begun is completed. The time spent on the start
    // points counts too.
    const std::chrono::duration<double> spent = std::chrono::steady_clock::now() - begin;
    if (spent.count() > plan.seconds) return {};
    status = passes.Evaluate(point);
    if (status.Failed()) return {};
    ConstrainedSearch::Values values = std::move(last);
    const auto turn = [&](double& value) { value = IsMissing(value) ? value : -value / Rows(); };
    turn(values.value);
    std::ranges::for_each(values.gradient, turn);
    std::ranges::for_each(values.hessian, turn);
    return values;
  }

  Status AddUp(const std::vector<double>& point) {
    // Stays like this if the pass fails or the point is rejected below.
    last = {kMissing, {}, {}};
    std::vector<ObjectiveRows::Sums> sums;
    std::optional<Differences> around;
    if (!plan.hasDerivatives) around.emplace(point);
    RETURN_IF_FAILED(rows.AddUp(around ? std::span(around->Points()) : std::span(&point, 1), !around, sums));
    rowsUsed.push_back(sums[0].rows);
    // Points where some rows have no value are rejected, since the sum could improve just by losing bad rows.
    const auto lacksRows = [this](const auto& sum) { return sum.rows < rowsUsed.front(); };
    if (std::ranges::any_of(sums, lacksRows)) return {};
    last = around ? around->From(sums) : std::move(sums[0].of);
    return {};
  }

  RequestContext& ccx;
  const OptimizationPlan& plan;
  ObjectiveRows& rows;
  std::int64_t mostRows = 0;           // number of rows with a value at a start point
  std::vector<std::int64_t> rowsUsed;  // by evaluation
  ConstrainedSearch::Values last{kMissing, {}, {}};
  SharedSearch passes{ccx, [this](std::span<const double> point) {
                        return AddUp({point.begin(), point.end()});
                      }};
  const std::chrono::steady_clock::time_point begin = std::chrono::steady_clock::now();
};

}  // namespace

Status FindOptimum(RequestContext& ccx, const OptimizationPlan& plan, ObjectiveRows& rows,
                   std::optional<Optimum>& found) {
  // A new object for each call makes the time limit and the row counts apply to each partition
  // separately.
  return Optimization(ccx, plan, rows).Run(found);
}

}  // namespace zolt
