/*
 * Carries out the minimization that the caller's state describes. qjplimzlbfgs checks the input,
 * allocates an LbfgsRun behind the state and lets Run repeat Iterate until a status ends it. In
 * each pass FindTarget puts the model's minimizer in z, SearchLine evaluates the caller's function
 * on the line from x towards z, and UpdateMemory turns an accepted move into a pair for the next
 * model. Trials overwrite the caller's x, f and g, so GoBack undoes a rejected search from the
 * copies that SearchLine made. zlbfgsc and zlbfgsl perform single steps on the same object and
 * need a run that already exists.
 */
#include "numeric/optimize/lbfgs.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <limits>
#include <memory>
#include <new>
#include <utility>
#include <vector>

#include "numeric/linear/vectors.h"
#include "numeric/optimize/cauchy_point.h"
#include "numeric/optimize/line_search.h"
#include "numeric/optimize/subspace.h"
#include "numeric/precision.h"

using std::int32_t;
using std::int64_t;

namespace zolt {
namespace {

constexpr int kMaxRestarts = 100;
constexpr int kMaxTrials = 20;

// Adds the elapsed time at the end of its scope.
class Stopwatch {
 public:
  explicit Stopwatch(double& sum) : seconds(sum) {}
  ~Stopwatch() { seconds += std::chrono::duration<double>(Clock::now() - start).count(); }

 private:
  using Clock = std::chrono::steady_clock;
  double& seconds;
  Clock::time_point start = Clock::now();
};

// Turns "no limit" into the largest integer, so that plain comparisons suffice: 0 becomes the
// maximum, 5 stays 5.
template <typename Integer>
int64_t LimitOf(Integer limit) {
  return limit < 1 ? std::numeric_limits<int64_t>::max() : limit;
}

// The negated comparisons also reject NaN, both as factr and as one of two bounds. The loop counts
// in badIndex itself, so a return from inside it leaves the index of the faulty variable there.
// Equal bounds are accepted.
int32_t FindFault(LbfgsState& s) {
  if (s.n <= 0 && !s.distributed) return kLbfgsNoVariables;
  if (s.m <= 0) return kLbfgsBadMemorySize;
  if (!(s.factr >= 0)) return kLbfgsBadTolerance;
  for (s.badIndex = 0; s.badIndex < s.n; ++s.badIndex) {
    const int64_t i = s.badIndex;
    if (s.kind[i] < 0 || s.kind[i] > 3) return kLbfgsBadBoundKind;
    if (s.kind[i] == 3 && !(s.lower[i] <= s.upper[i])) return kLbfgsBoundsCross;
  }
  return 0;
}

}  // namespace

// A run of the method with its memory.
class LbfgsRun {
 public:
  explicit LbfgsRun(LbfgsState& state)
      : s(state),
        variables(s.distributed ? *s.distributed : Variables{{{0, s.n}}}),
        box{s.lower, s.upper, s.kind},
        isConstrained(!AreAllOfKind(0)),
        isBoxed(AreAllOfKind(3)),
        memory(s.n, s.m),
        cauchy(variables, s.n, s.m),
        subspace(variables, s.n, s.m),
        d(s.n),
        oldX(s.n),
        oldG(s.n) {
    // The caller sees the vector's own storage, so cauchy.z must not be reallocated during the
    // run.
    s.z = cauchy.z.data();
  }

  enum class Search { Accepted, Failed, FunctionFailed };

  // Returns false if the caller's function has failed.
  bool Begin();
  int32_t Run();
  void FindCauchyPoint();
  Search SearchLine();

 private:
  enum class IterationResult { Continues, Rose, Ended, FunctionFailed };

  // A process without variables finds 0 of 0 and therefore doesn't veto the answer of the others.
  bool AreAllOfKind(int32_t kind) const {
    return variables.AreAll(std::count(s.kind, s.kind + s.n, kind) == s.n);
  }
  IterationResult Iterate();
  bool FindTarget();
  double LargestStep() const;
  void MoveTo(double step);
  void KeepInBox(double* point) const;
  void GoBack();
  void ClearMemory();
  void UpdateMemory();
  double ProjectedGradient() const;
  void Report();
  IterationResult End(LbfgsStatus status) {
    s.status = status;
    return IterationResult::Ended;
  }

  LbfgsState& s;
  const Variables variables;
  const VariableBounds box;
  const bool isConstrained, isBoxed;  // whether there are any bounds, and whether all variables have both
  LimitedMemory memory;
  CauchyPoint cauchy;
  FreeSet set;
  Subspace subspace;
  bool hasNewPair = false;
  bool restarted = false;
  int64_t active = 0;
  int64_t evaluations = 0;  // without those of unsuccessful searches

  std::vector<double> d, oldX, oldG;  // direction and start of the line search
  double oldF = 0;
  double step = 0, slope = 0, oldSlope = 0;
};

bool LbfgsRun::Begin() {
  s.iter = s.evals = 0;
  s.projGradNorm = s.timeCauchy = s.timeSubspace = s.timeLineSearch = s.timeTotal = 0;
  s.decrease = kMissing;
  // Counts before the clamp below; start values outside the box count as active, since the clamp
  // moves them to a bound.
  for (int64_t i = 0; i < s.n; ++i) {
    active += s.x[i] <= box.Lower(i) || s.x[i] >= box.Upper(i);
  }
  active = static_cast<int64_t>(variables.Count({static_cast<double>(active)})[0]);
  KeepInBox(s.x);
  const bool succeeded = s.evaluate(s.user) == 0;
  if (succeeded) {
    s.evals = 1;
    s.projGradNorm = ProjectedGradient();
  }
  Report();
  return succeeded;
}

int32_t LbfgsRun::Run() {
  const Stopwatch total(s.timeTotal);
  if (s.status == kLbfgsTrying) GoBack();  // the function failed there before
  evaluations = 1;
  IterationResult pass =
      s.projGradNorm <= s.pgtol ? End(kLbfgsGradientConverged) : IterationResult::Continues;
  // Counts restarts after a rise over the whole call, not just consecutive ones. Failed searches
  // need no count: the second in a row finds the memory empty and ends the run.
  for (int rises = 0; pass == IterationResult::Continues || pass == IterationResult::Rose;) {
    if (pass == IterationResult::Rose) ++rises;
    pass = rises < kMaxRestarts ? Iterate() : End(kLbfgsRestartedTooOften);
  }
  return pass == IterationResult::FunctionFailed ? 1 : 0;
}

LbfgsRun::IterationResult LbfgsRun::Iterate() {
  if (s.iter >= LimitOf(s.maxIter)) return End(kLbfgsIterationLimit);
  // Without pairs FindTarget doesn't factor anything and succeeds, so this branch can't repeat
  // forever.
  if (!FindTarget()) {
    ClearMemory();
    return IterationResult::Continues;
  }
  const Search search = SearchLine();
  if (search == Search::FunctionFailed) return IterationResult::FunctionFailed;
  if (s.evals >= LimitOf(s.maxEvals)) {
    // The last trial is kept if it is no higher than the start. The negation also sends a NaN
    // back.
    if (!(*s.f <= oldF)) GoBack();
    return End(kLbfgsEvaluationLimit);
  }
  // Changes within kRounding, even tiny rises, count as a minimal decrease, so that noise near the
  // minimum doesn't cause a restart.
  const double decrease = std::abs(oldF - *s.f) <= kRounding ? kRounding : oldF - *s.f;
  if (search == Search::Failed || decrease <= 0) {
    GoBack();
    // With an empty memory a restart would build the same model and repeat the same search.
    if (memory.Pairs() == 0) return End(kLbfgsSearchFailed);
    s.status = kLbfgsMemoryCleared;
    ClearMemory();
    if (search == Search::Failed) {
      --evaluations;
      return IterationResult::Continues;
    }
    restarted = true;
    return IterationResult::Rose;
  }

  s.status = kLbfgsMoved;
  s.decrease = decrease;
  s.projGradNorm = ProjectedGradient();
  ++s.iter;
  Report();
  if (s.iter >= LimitOf(s.maxIter)) return End(kLbfgsIterationLimit);
  if (s.projGradNorm <= s.pgtol) return End(kLbfgsGradientConverged);
  // With factr = 1e7 and values near 1000, the threshold is about 1e7 * 1.1e-16 * 1000 = 1.1e-6.
  // The test takes the true difference, not `decrease`, which is at least kRounding here and would
  // hide a constant value.
  const double scale = std::max({std::abs(oldF), std::abs(*s.f), 1.0});
  // Even without a tolerance, a constant value ends the run, since nothing else would.
  const bool isFlat = oldF - *s.f <= s.factr * kRounding * scale;
  UpdateMemory();  // also at the end, since another call continues the run
  return isFlat ? End(kLbfgsValueConverged) : IterationResult::Continues;
}

void LbfgsRun::FindCauchyPoint() {
  const Stopwatch time(s.timeCauchy);
  cauchy.Find(memory, box, s.x, s.g);
}

// The minimizer of the quadratic model, stored in cauchy.z. Returns false if the model is invalid.
bool LbfgsRun::FindTarget() {
  // Without bounds, a model with pairs can be minimized directly from x. The first iteration has
  // no pairs, so cauchy.isFree has been set by a real search before this shortcut uses it.
  if (isConstrained || memory.Pairs() == 0) {
    FindCauchyPoint();
  } else {
    std::copy_n(s.x, s.n, cauchy.z.begin());
  }
  set.Update(variables, cauchy.isFree);
  active = set.boundCount;
  if (memory.Pairs() > 0) {
    const Stopwatch time(s.timeSubspace);
    // The flag is handed over exactly once per pair, even if no variable is free and the
    // minimization is skipped.
    subspace.Follow(memory, set, std::exchange(hasNewPair, false));
    if (set.freeCount > 0) {
      // On failure Iterate drops the pairs and tries again with the plain gradient model.
      if (!subspace.Factor(memory)) return false;
      subspace.Minimize(memory, set, box, s.x, s.g, cauchy.c.data(), cauchy.z.data());
    }
  }
  KeepInBox(cauchy.z.data());
  return true;
}

// Corrects rounding errors beyond the bounds.
void LbfgsRun::KeepInBox(double* point) const {
  if (!isConstrained) return;
  for (int64_t i = 0; i < s.n; ++i) point[i] = box.Clamp(i, point[i]);
}

// Saves the start, then tries steps along d = z - x. After Failed, x, f and g remain at the last
// trial if there was one; going back is up to the caller of this method.
LbfgsRun::Search LbfgsRun::SearchLine() {
  const Stopwatch time(s.timeLineSearch);
  zvxmy11(d.data(), cauchy.z.data(), s.x, s.n);
  std::copy_n(s.x, s.n, oldX.begin());
  std::copy_n(s.g, s.n, oldG.begin());
  oldF = *s.f;
  oldSlope = variables.Dot(s.g, d.data());

  // The scale of the function isn't known yet, unless all variables have bounds.
  const double first = memory.Pairs() == 0 && !isBoxed ? 1 / std::sqrt(variables.Dot(d.data(), d.data())) : 1;
  // With no pairs, the first trial moves by a distance of 1: d = (3, 4) has length 5 and gives the
  // step 0.2.
  LineSearch search({0, oldF, oldSlope}, first, LargestStep());
  if (!search.CanStart()) return Search::Failed;
  for (int trials = 0; trials < kMaxTrials && s.evals < LimitOf(s.maxEvals); ++trials) {
    step = search.Step();
    MoveTo(step);
    s.status = kLbfgsTrying;
    // Counted before the call, so failed evaluations count too. If the function fails, the status
    // stays kLbfgsTrying, which tells the next Run to go back first.
    ++s.evals;
    ++evaluations;
    if (s.evaluate(s.user) != 0) return Search::FunctionFailed;
    slope = variables.Dot(s.g, d.data());
    if (search.Examine(*s.f, slope)) return Search::Accepted;
  }
  return Search::Failed;
}

// The longest step that keeps all variables in the box: x = 1, d = 1 and an upper bound of 3 allow
// a step of 2. Step 1 leads to z, which is in the box already, so the first iteration just uses 1.
double LbfgsRun::LargestStep() const {
  if (!isConstrained) return 1e10;
  if (s.iter == 0) return 1;
  double largest = 1e10;
  for (int64_t i = 0; i < s.n; ++i) {
    // A variable that doesn't move sets no limit; at its bound it would yield 0 / 0.
    if (d[i] == 0) continue;
    const double distance = d[i] < 0 ? box.Lower(i) - s.x[i] : box.Upper(i) - s.x[i];
    largest = std::min(largest, std::max(0.0, distance / d[i]));
  }
  return variables.Least(largest);
}

void LbfgsRun::MoveTo(double length) {
  // Copies z because oldX + d may differ from it by rounding, which could leave a variable just
  // off its bound.
  if (length == 1) {
    std::copy_n(cauchy.z.begin(), s.n, s.x);
  } else {
    for (int64_t i = 0; i < s.n; ++i) s.x[i] = oldX[i] + length * d[i];
    KeepInBox(s.x);
  }
}

void LbfgsRun::GoBack() {
  std::copy_n(oldX.begin(), s.n, s.x);
  std::copy_n(oldG.begin(), s.n, s.g);
  *s.f = oldF;
}

void LbfgsRun::ClearMemory() {
  memory.Clear();
  hasNewPair = false;
}

// Builds the new pair in place, in oldG and d. Their old contents are lost, but SearchLine refills
// both before GoBack can be needed again.
void LbfgsRun::UpdateMemory() {
  double *change = oldG.data(), *moved = d.data();
  // This is s'y without another product over all variables, since s = step * d and y is the change
  // of g. Slopes of -2 and -0.5 at step 0.5 give 0.75.
  const double curvature = (slope - oldSlope) * step;
  // LimitedMemory divides by this product and needs it positive, so a pair without measurable
  // curvature is skipped and the older ones stay.
  if (curvature <= -oldSlope * step * kRounding) return;
  zvxmy11(change, s.g, change, s.n);
  zvscl11(step, moved, moved, s.n);
  memory.Add(variables, moved, change, curvature);
  // Add may have dropped all pairs, including this one.
  hasNewPair = memory.Pairs() > 0;
}

// The largest component of the gradient, limited by the distance of the variable to its bound.
double LbfgsRun::ProjectedGradient() const {
  double largest = 0;
  for (int64_t i = 0; i < s.n; ++i) {
    const double g = s.g[i];
    // std::max below would silently discard a NaN. Both exits call Least once, which keeps the
    // processes of a distributed run in step.
    if (std::isnan(g)) return variables.Least(g);
    // With x = 2, an upper bound of 2.5 and g = -3, only 0.5 counts; at the bound the component is
    // 0.
    const double follows = g < 0 ? std::max(s.x[i] - box.Upper(i), g) : std::min(s.x[i] - box.Lower(i), g);
    largest = std::max(largest, std::abs(follows));
  }
  // The maximum over all processes, expressed as a minimum of negated values.
  return -variables.Least(-largest);
}

void LbfgsRun::Report() {
  if (s.report == nullptr) return;
  LbfgsReport report{.user = s.user,
                     .restarted = std::exchange(restarted, false),
                     .iteration = static_cast<int32_t>(s.iter),
                     .evaluations = static_cast<int32_t>(evaluations),
                     .activeCount = static_cast<int32_t>(active),
                     .step = step,
                     .projGradNorm = s.projGradNorm,
                     .value = *s.f,
                     .decrease = s.decrease,
                     .theta = memory.Theta()};
  s.report(&report);
}

namespace {

// Clears `destroy` so that the state's destructor doesn't free the run again, and z because it
// points into the run.
void EndLBFGS(LbfgsState* state) {
  std::unique_ptr<LbfgsRun> ended(std::exchange(state->run, nullptr));
  state->destroy = nullptr;
  state->z = nullptr;
}

}  // namespace
}  // namespace zolt

int32_t qjplimzlbfgs(zolt::LbfgsState* state) try {
  if (state->status == zolt::kLbfgsStart) {
    if (state->destroy != nullptr) state->destroy(state);
    if (const int32_t fault = zolt::FindFault(*state); fault != 0) {
      state->status = fault;
      return 0;
    }
    // If the constructor throws, `run` and `destroy` are both still null, and the handler below
    // reports the lack of memory.
    state->run = std::make_unique<zolt::LbfgsRun>(*state).release();
    state->destroy = zolt::EndLBFGS;
    // The status is normally still kLbfgsStart here, so another call starts from scratch.
    if (!state->run->Begin()) return 1;
  }
  // Comes after Begin, so that a stop set by a callback during the first evaluation also takes
  // effect.
  if (state->status >= zolt::kLbfgsFirstStop && state->status <= zolt::kLbfgsLastStop) return 0;
  if (state->run == nullptr) return state->status = zolt::kLbfgsNoMemory;
  return state->run->Run();
} catch (const std::bad_alloc&) {
  return state->status = zolt::kLbfgsNoMemory;
}

int32_t zlbfgsc(zolt::LbfgsState* state) {
  state->run->FindCauchyPoint();
  return 0;
}

int32_t zlbfgsl(zolt::LbfgsState* state) {
  using Search = zolt::LbfgsRun::Search;
  const int64_t before = state->evals;
  const Search search = state->run->SearchLine();
  if (search == Search::FunctionFailed) return 1;
  const bool isLimit = state->evals >= zolt::LimitOf(state->maxEvals);
  // No evaluation and no limit means that the search couldn't start.
  if (state->evals == before && !isLimit) return 1;
  // An accepted step takes precedence over the limit here, whereas Iterate tests the limit first.
  state->status = search == Search::Accepted ? zolt::kLbfgsMoved
                  : isLimit                  ? zolt::kLbfgsEvaluationLimit
                                             : zolt::kLbfgsSearchFailed;
  return 0;
}
