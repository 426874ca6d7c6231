/*
 * Minimizes the loss and its penalties over the factors of users and items together, with each
 * process searching in its own range of variables. Run copies the initial factors into `point`,
 * lets Search change them and copies the result back. For each new point the search calls
 * Evaluate, which puts the point into the factors of `fit`, finds the loss and the derivatives
 * there and copies the derivatives to `slopes`. Ranges of the search and rows of the ratings are
 * split differently, so data passes through DistributedFactors in both directions.
 */
#include <algorithm>

#include "engines/recommender/factor_fit.h"
#include "host/api/clones.h"
#include "numeric/linear/vectors.h"
#include "numeric/optimize/lbfgs.h"
#include "numeric/optimize/variables.h"

namespace zolt {
namespace {

// Unlike hzvxay11 it rounds in the same way on all processors, whatever the number of factors.
ZOLT_CLONES void AddTimes(double times, const double* __restrict values, std::size_t count,
                          double* __restrict sums) {
  // The two arrays must not overlap.
  for (std::size_t i = 0; i < count; ++i) sums[i] += times * values[i];
}

// Fits the factors by L-BFGS. The variables are the factors of the users, followed by those of the items.
// Each process has a range of them, with the state of the search for it.
class FactorSearch {
 public:
  explicit FactorSearch(FactorFit& itsFit) : fit(itsFit) {}

  Status Run() {
    Distribute();
    RETURN_IF_FAILED(fit.Users().CopyTo(taskGroup, {begins, point}));
    // Every process has the factors of all items but offers only its own, so each variable has a
    // single source. The users' factors copied before are in other elements of `point` and stay.
    RETURN_IF_FAILED(
        Items(std::span(fit.ofItems).subspan(fit.byItem.First() * width)).CopyTo(taskGroup, {begins, point}));
    RETURN_IF_FAILED(Search());
    // The factors in `fit` are those of the last evaluation, so the point at which the search
    // ended has to be copied.
    return TakePoint();
  }

 private:
  void Distribute() {
    constexpr std::size_t kOfChunk = std::size_t{1} << 16, kMostChunks = 256, kCopies = 30;
    // 1000000 variables make 15 chunks. The bounds of the chunks depend on the number of variables
    // but not on that of the processes, and a range consists of whole chunks. With fewer chunks
    // than processes some ranges are empty.
    const std::size_t all = itemsBegin + fit.ofItems.size(),
                      chunks = std::clamp(all / kOfChunk, std::size_t{1}, kMostChunks);
    for (int i = 0; i <= taskGroup.Size(); ++i) begins.push_back(all * taskGroup.BeginOf(i, chunks) / chunks);
    const std::size_t first = begins[static_cast<std::size_t>(taskGroup.Rank())];
    std::size_t size = 0;
    for (std::size_t i = taskGroup.BeginOf(taskGroup.Rank(), chunks);
         i < taskGroup.BeginOf(taskGroup.Rank() + 1, chunks); ++i) {
      // The old size is where this chunk begins, relative to the range, so the chunks join without
      // gaps. In the example the first process gets {0, 66666}, then {66666, 66667}.
      const std::size_t begin = std::exchange(size, all * (i + 1) / chunks - first);
      variables.chunks.push_back({static_cast<std::int64_t>(begin), static_cast<std::int64_t>(size - begin)});
    }
    variables.first = static_cast<std::int64_t>(first);
    variables.gather = [this](std::vector<double>& numbers) {
      // The callback returns nothing, so a failure has to leave it as an exception.
      if (const Status gathered = taskGroup.Gather(numbers); gathered.Failed())
        throw CollectiveFailure{gathered};
    };
    CheckInterruption(size * kCopies * sizeof(double));
    point.resize(size);
    slopes.resize(size);
    ofUsers.resize(fit.ofUsers.size());
    // Only for the items of this process, unlike the factors in `fit.ofItems`.
    ofItems.resize((fit.byItem.End() - fit.byItem.First()) * width);
  }
  // `own` must start with the first item of this process. Item 0 comes right after the factors of
  // the last user.
  DistributedFactors Items(std::span<double> own) const {
    return {ToElementIndices(fit.byItem.Begins(), width, itemsBegin), own};
  }
  Status TakePoint() {
    const DistributedFactors all{begins, point};
    RETURN_IF_FAILED(all.CopyTo(taskGroup, fit.Users()));
    return all.CopyToAll(taskGroup, itemsBegin, fit.ofItems);
  }

  Status Search() {
    constexpr double kLeast = 1e-6;  // keeps predictions positive
    constexpr std::int32_t kFree = 0, kFromBelow = 1, kBetween = 3;
    const bool isDivergence = rules.loss == rules.kDivergence;
    // The divergence needs positive predictions, and its bound wins even if `liked` is set.
    // Otherwise `liked` makes the targets 0 or 1 and keeps the factors between these.
    const std::int32_t kind = isDivergence ? kFromBelow : std::isnan(rules.liked) ? kFree : kBetween;
    const std::vector<std::int32_t> kinds(point.size(), kind);
    // The bounds hold for the factors. With 10 factors of at least 1e-6, a prediction is at least
    // 1e-11, so its logarithm and quotient stay finite.
    const std::vector<double> lower(kind == kFree ? 0 : point.size(), isDivergence ? kLeast : 0),
        upper(kind == kBetween ? point.size() : 0, 1);
    // If the items begin at variable 600000 and this range at 533333, the first 66667 elements
    // belong to users. A range that begins among the items has none.
    const std::vector<double> start(
        point.begin(),
        point.begin() + std::clamp<std::int64_t>(static_cast<std::int64_t>(itemsBegin) - variables.first, 0,
                                                 std::ssize(point)));  // of users

    LbfgsState search;
    search.distributed = &variables;
    search.n = std::ssize(point);
    search.x = point.data();
    search.kind = kinds.data();
    search.lower = lower.data();
    search.upper = upper.data();
    // The search only learns that an evaluation failed; the reason stays in `status`.
    search.evaluate = [](void* self) -> std::int32_t {
      return static_cast<FactorSearch*>(self)->Evaluate().Failed();
    };
    search.report = [](LbfgsReport* report) {
      static_cast<FactorSearch*>(report->user)
          ->fit.history.steps.push_back({static_cast<double>(report->iteration),
                                         static_cast<double>(report->evaluations), report->value,
                                         report->decrease, static_cast<double>(report->activeCount),
                                         report->step, report->projGradNorm});
    };
    search.user = this;
    // The search reads and writes these arrays through pointers, so they must not be resized while
    // it runs.
    search.f = &value;
    search.g = slopes.data();
    search.m = std::min(fit.width, 10u);
    // Turns a relative tolerance into a multiple of 2^-53: 1e-6 becomes about 9e9.
    search.factr = rules.tolerance / 0x1p-53;
    search.pgtol = rules.slope;
    search.maxIter = rules.iterations;
    search.maxEvals = rules.evaluations;
    do {
      (void)qjplimzlbfgs(&search);
      // Checked before the result of the search, so that the caller gets the original error.
      RETURN_IF_FAILED(status);
      if (search.status == kLbfgsNoMemory) return ZOLT_E_NO_MEMORY;
      RETURN_IF_FAILED(taskGroup.Agree());
      // If the limit came before the first iteration ended and no process has changed a user's
      // factors, the search is called again with more evaluations, such as 120 after 100. AreAll
      // gives the processes a common answer, so they leave the loop together.
      search.maxEvals += 20;  // the initial point isn't accepted as a result
    } while (search.status == kLbfgsEvaluationLimit && search.iter == 0 &&
             taskGroup.AreAll(std::equal(start.begin(), start.end(), point.begin())));
    if (search.status >= kLbfgsBadTolerance && search.status <= kLbfgsBoundsCross)
      return ZOLT_E_INVALID_ARGUMENT;
    if (search.status == kLbfgsGradientConverged) {
      fit.history.end = FitHistory::kGradientConverged;
    } else if (search.status == 2 || search.status == kLbfgsValueConverged) {
      fit.history.end = FitHistory::kValueConverged;
    }
    return {};
  }

  // Adds the losses of some ratings of a user or an item and, unless `slope` is null, their derivatives by
  // its factors.
  void AddLosses(const SparseRow<double>& row, const double* mine, const double* others, std::uint32_t first,
                 double* slope, FitErrors& errors) const {
    fit.ForEach(row, others, first, [&](double rating, const double* other) {
      // The prediction is the product of both rows of factors, so its derivative by one row is the
      // other row. `change` scales that by the chain rule.
      const double change = AddLoss(rating, hzvdot11(mine, other, fit.width), errors);
      if (slope) AddTimes(change, other, width, slope);
    });
  }
  // Returns the derivative by the prediction.
  double AddLoss(double rating, double predicted, FitErrors& errors) const {
    const bool isPlain = std::isnan(rules.liked);
    // Ratings count as signs of interest if `liked` is set. With liked 4, confidence 2, rating 5
    // and prediction 0.8, the weight is 11, the target 1 and the error -0.2. This adds 0.44 to the
    // loss and returns -4.4.
    const double weight = isPlain ? 1 : 1 + rules.confidence * rating;
    const double error = predicted - (isPlain ? rating : rating >= rules.liked ? 1 : 0);
    errors.Add(error);
    if (rules.loss != rules.kDivergence) return errors.loss += weight * error * error, 2 * weight * error;
    const double positive = std::max(rating, 0.0);
    // A rating of 4 and a prediction of 2 give 2 - 4 + 4 * log(2) = 0.77 and the derivative -1.
    // For rating 0 the logarithm is left out, as 0 * log(0) would be NaN; the loss is then the
    // prediction itself.
    errors.loss += predicted - positive + (positive > 0 ? positive * std::log(positive / predicted) : 0);
    return 1 - positive / predicted;
  }
  void AddPenalty(const SparseRow<double>& row, const double* mine, double* slope, FitErrors& errors) const {
    const auto isRating = [](double rating) { return !std::isnan(rating); };
    // With penalty 0.1 and three ratings, kPenaltyByRating gives 0.3. The sum below already
    // includes this weight, whereas least squares multiplies by the penalty at the end.
    const double weight =
        rules.loss == rules.kPenalty ? rules.penalty
        : rules.loss == rules.kPenaltyByRating
            ? rules.penalty * static_cast<double>(std::ranges::count_if(row.values, isRating))
            : 0;
    errors.penalties += weight * hzvdot11(mine, mine, fit.width);
    for (std::size_t f = 0; f < width; ++f) slope[f] += 2 * weight * mine[f];
  }

  Status FindSlopesOfUsers(FitErrors& errors) {
    RETURN_IF_FAILED(fit.SumErrors(fit.byUser, errors,
                                   [&](std::uint32_t user, const SparseRow<double>& row, FitErrors& its) {
                                     double* const slope = &ofUsers[(user - fit.byUser.First()) * width];
                                     // AddLosses and AddPenalty both add to the slope, so the
                                     // values of the last evaluation must go first.
                                     std::fill_n(slope, width, 0.0);
                                     AddLosses(row, fit.OfUser(user), fit.ofItems.data(), 0, slope, its);
                                     AddPenalty(row, fit.OfUser(user), slope, its);
                                   }));
    return DistributedFactors{fit.Users().begins, ofUsers}.CopyTo(taskGroup, {begins, slopes});
  }
  // Returns the penalties in `errors`.
  Status FindSlopesOfItems(FitErrors& errors) {
    const auto slopeOf = [&](std::uint32_t item) { return &ofItems[(item - fit.byItem.First()) * width]; };
    const auto add = [&](std::uint32_t item, const SparseRow<double>& row, const double* others,
                         std::uint32_t first) {
      FitErrors known;  // already counted with the users
      AddLosses(row, &fit.ofItems[item * width], others, first, slopeOf(item), known);
    };
    // Cleared once, before the blocks: clearing in `add` would lose what earlier blocks of users
    // contributed.
    std::ranges::fill(ofItems, 0.0);
    RETURN_IF_FAILED(fit.ForOwnItems(fit.byItem.First(), fit.byItem.End(), add));
    // A separate pass over whole rows, because `add` runs once per block and would count the
    // penalty of an item several times.
    RETURN_IF_FAILED(fit.SumErrors(fit.byItem, errors,
                                   [&](std::uint32_t item, const SparseRow<double>& row, FitErrors& its) {
                                     AddPenalty(row, &fit.ofItems[item * width], slopeOf(item), its);
                                   }));
    return Items(ofItems).CopyTo(taskGroup, {begins, slopes});
  }

  Status Evaluate() {
    return status = [&]() -> Status {
      FitErrors errors, penalties, ofHeldOut;
      // This must come first, since the loss and derivatives are computed from the factors in
      // `fit`, not from `point`.
      RETURN_IF_FAILED(TakePoint());
      RETURN_IF_FAILED(FindSlopesOfUsers(errors));
      RETURN_IF_FAILED(FindSlopesOfItems(penalties));
      RETURN_IF_FAILED(fit.SumErrors(fit.heldOut, ofHeldOut,
                                     [&](std::uint32_t user, const SparseRow<double>& row, FitErrors& its) {
                                       // Null for the slope: held-out ratings are only measured
                                       // and don't steer the search.
                                       AddLosses(row, fit.OfUser(user), fit.ofItems.data(), 0, nullptr, its);
                                     }));
      // SumErrors has already added up the processes, so they all get the same value.
      value = errors.loss + errors.penalties + penalties.penalties;
      fit.history.evaluations.push_back({value, errors.Means(), ofHeldOut.Means()});
      return {};
    }();
  }

  FactorFit& fit;
  const TaskGroup& taskGroup = fit.taskGroup;
  const FactorRules& rules = fit.rules;
  // Read from `fit` on construction, so the ratings must have been distributed by then.
  const std::size_t width = fit.width, itemsBegin = fit.byUser.Rows() * width;
  std::vector<std::size_t> begins;  // first variable of each process, then the end
  Variables variables;
  // Both cover this process's range of variables, element by element.
  std::vector<double> point, slopes;
  std::vector<double> ofUsers, ofItems;  // derivatives for the users and items of this process
  double value = 0;
  Status status;
};

}  // namespace

Status MinimizeLoss(FactorFit& fit) { return FactorSearch(fit).Run(); }

}  // namespace zolt
