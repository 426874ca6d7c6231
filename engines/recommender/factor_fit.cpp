/*
 * Lays out ratings and factors over the processes and fits the factors by alternating least
 * squares. FactorFit::Distribute has to come first, as it creates both orders of the ratings and
 * makes room for the factors. AlternateLeastSquares then solves for the users, solves for the
 * items and records the errors, until these settle or the evaluations run out. Item factors are
 * shared after each round, while user factors stay where they are and travel in blocks through
 * ForOwnItems. The copying functions work on plain element ranges, so they also serve other
 * layouts of the same factors.
 */
#include "engines/recommender/factor_fit.h"

#include <algorithm>

#include "numeric/linear/small_fit.h"
#include "numeric/linear/vectors.h"
#include "runtime/process/memory_cache.h"

namespace zolt {

// Elements outside the ranges of `to` aren't sent, and elements of `to` that this array lacks keep
// their values. If this array begins at 0 and 6 and the other at 0 and 4, both ending at 10, the
// first process keeps elements 0 to 3 and sends 4 and 5 to the second.
Status DistributedFactors::CopyTo(const TaskGroup& taskGroup, const DistributedFactors& to) const {
  const auto rank = static_cast<std::size_t>(taskGroup.Rank());
  // Returns the common elements of this process's part of `mine` and process i's part of `others`.
  const auto common = [&](const DistributedFactors& mine, const DistributedFactors& others, std::size_t i) {
    const std::size_t first = mine.begins[rank], last = mine.begins[rank + 1];
    // Ranges that don't overlap end up with begin equal to end, which gives an empty span.
    const std::size_t begin = std::clamp(others.begins[i], first, last),
                      end = std::clamp(others.begins[i + 1], first, last);
    return std::as_writable_bytes(mine.own.subspan(begin - first, end - begin));
  };
  std::vector<Communicator::Bytes> out;
  std::vector<Communicator::Room> in;
  for (std::size_t i = 0; i + 1 < begins.size(); ++i) {
    out.push_back(common(*this, to, i));
    // Sender and receiver derive the same overlap from `begins`, so the sizes match without being
    // exchanged.
    in.push_back(common(to, *this, i));
  }
  if (!taskGroup.IsAlone()) return taskGroup.Exchange(out, in);
  std::ranges::copy(out[0], in[0].begin());
  return {};
}

Status DistributedFactors::CopyToAll(const TaskGroup& taskGroup, std::size_t begin,
                                     std::span<double> some) const {
  const auto rank = static_cast<std::size_t>(taskGroup.Rank());
  std::vector<std::size_t> places;
  // Places are relative to `some`. For begins 0, 6, 10 and four elements from 4 on, they are 0, 2,
  // 4: the first two processes supply two elements each.
  for (const std::size_t its : begins) places.push_back(std::clamp(its, begin, begin + some.size()) - begin);
  // Without a common element, the index into `own` could lie outside it.
  if (const std::size_t size = places[rank + 1] - places[rank]; size > 0) {
    std::copy_n(&own[begin + places[rank] - begins[rank]], size, &some[places[rank]]);
  }
  RETURN_IF_FAILED(taskGroup.Agree());
  taskGroup.ShareRange(some, places);
  return {};
}

// Rows 0, 3, 5 with width 10 after 100 other elements become 100, 130, 150.
std::vector<std::size_t> ToElementIndices(std::vector<std::size_t> rows, std::size_t width,
                                          std::size_t before) {
  for (std::size_t& row : rows) row = before + row * width;
  return rows;
}

void FitErrors::Merge(const FitErrors& other) {
  count += other.count;
  loss += other.loss;
  squares += other.squares;
  absolutes += other.absolutes;
  penalties += other.penalties;
}

// Root mean square and mean absolute error: errors 1 and -3 give 2.24 and 2. Without ratings the
// result is the default one, not 0 / 0.
FitHistory::Errors FitErrors::Means() const {
  if (count == 0) return {};
  return {std::sqrt(squares / count), absolutes / count};
}

Status FactorFit::Distribute(const RatingRows& known, std::uint32_t users) {
  const std::size_t rowCost = 2 * std::size_t{width};  // measured with 20 factors
  RETURN_IF_FAILED(known.byUser.Transpose(taskGroup.Threads(), transposed, known.first));
  RETURN_IF_FAILED(byItem.Distribute(taskGroup, transposed, 0, transposed.Rows(), rowCost));
  if (!taskGroup.IsAlone()) {
    constexpr std::size_t kMany = std::size_t{1} << 20;
    // Freed before the ratings by user are distributed, so that both copies needn't fit into
    // memory at once. A single process keeps it.
    transposed = {};
    if (known.byUser.Entries() >= kMany) ReleaseCachedMemory();
  }
  RETURN_IF_FAILED(byUser.Distribute(taskGroup, known.byUser, known.first, users, rowCost));
  // Held-out rows must be in the same process as the factors of their users, since OfUser only
  // reaches those.
  RETURN_IF_FAILED(heldOut.DistributeLike(taskGroup, byUser, known.heldOut, known.first));
  const std::size_t own = byUser.End() - byUser.First();
  CheckInterruption((own + byItem.Rows()) * width * sizeof(double));
  ofUsers.resize(own * width);
  ofItems.resize(std::size_t{byItem.Rows()} * width);
  return {};
}

Status FactorFit::ForOwnItems(std::uint32_t begin, std::uint32_t end, const UseRatings& use) {
  constexpr std::uint32_t kAtOnce = 1 << 19;  // factors
  // Width 20 gives blocks of 26215 users. Adding 1 keeps a block from being empty if the width
  // exceeds kAtOnce. A single process needs just one block and reads its factors in place.
  const std::uint32_t users = byUser.Rows(), together = taskGroup.IsAlone() ? users : kAtOnce / width + 1;
  std::vector<double> some;
  for (std::uint32_t first = 0, last; first < users; first = last) {
    last = first + std::min(together, users - first);
    if (!taskGroup.IsAlone()) {
      some.resize(std::size_t{last - first} * width);
      // A collective step, so the number of blocks must not depend on `begin` and `end`: a process
      // without items still has to take part.
      RETURN_IF_FAILED(Users().CopyToAll(taskGroup, std::size_t{first} * width, some));
    }
    // Different items run in parallel, but the blocks of one item follow each other, so `use` may
    // add to data of its item without a lock. It must not keep the pointer, as the next block
    // overwrites `some`.
    RETURN_IF_FAILED(RunJobs(taskGroup.Threads(), end - begin, end - begin, [&](std::size_t i) {
      const auto item = static_cast<std::uint32_t>(begin + i);
      use(item, byItem[item].Between(first, last), taskGroup.IsAlone() ? ofUsers.data() : some.data(), first);
      return Status();
    }));
  }
  return {};
}

namespace {

// Finds the least squares factors of each row, given those of the others. `of(row)` returns the target.
template <typename Of>
Status SolveRows(const FactorFit& fit, const DistributedMatrix<double>& rows,
                 const std::vector<double>& others, Of of) {
  struct Solver {
    const FactorFit& fit;
    const double* others;
    const Of& of;
    PerThread<SmallFit>& all;
    SmallFit* its = nullptr;

    void Begin(PoolThread& thread) { its = &all.Of(thread, fit.width); }
    void Add(std::uint32_t number, const SparseRow<double>& row) {
      fit.ForEach(row, others, 0, [&](double rating, const double* other) { its->Add(other, rating); });
      // The next row of this thread goes into the same SmallFit without a reset, so Solve has to
      // leave it empty.
      its->Solve(fit.rules.penalty, of(number));
    }
    // Results go straight to their targets, so there is nothing to merge.
    void Merge(const Solver&) {}
  };
  PerThread<SmallFit> all(fit.taskGroup.Threads());
  Solver solver{fit, others.data(), of, all};
  return rows.Run(fit.taskGroup, solver);
}

// On a grid, the normal equations of some items are accumulated while the factors of all users are exchanged.
Status SolveItems(FactorFit& fit) {
  constexpr std::size_t kAtOnce = std::size_t{1} << 21;  // numbers in the normal equations
  const std::size_t width = fit.width;
  const auto ofItem = [&](std::size_t item) { return &fit.ofItems[item * width]; };
  if (fit.taskGroup.IsAlone()) return SolveRows(fit, fit.byItem, fit.ofUsers, ofItem);
  const std::vector<std::size_t>& begins = fit.byItem.Begins();
  std::size_t most = 0;
  // The largest share of items of a process sets the number of turns for all of them. The
  // exchanges in ForOwnItems would not match if the processes took different numbers of turns.
  for (std::size_t i = 1; i < begins.size(); ++i) most = std::max(most, begins[i] - begins[i - 1]);
  // With more users an additional exchange costs more, so more memory is used instead.
  const std::size_t room = std::max(kAtOnce, fit.byUser.Rows() * width / begins.size());
  // With width 20 an item takes 20 * 42 = 840 numbers. If a process has up to 10000 items and
  // `room` is 2^21, this makes 8400000 / 2097152 + 1 = 5 turns.
  const std::size_t turns = most * width * (3 * width / 2 + 12) / room + 1;
  const std::size_t own = fit.byItem.End() - fit.byItem.First();
  CheckInterruption(room * sizeof(double));
  // Enough for the longest turn: 10 items in 3 turns are split into 3, 3 and 4, and there is room
  // for 4.
  std::vector<SmallFit> fits(std::min(own, own / turns + 1), SmallFit(width));
  for (std::size_t turn = 0; turn < turns; ++turn) {
    const auto begin = static_cast<std::uint32_t>(fit.byItem.First() + own * turn / turns);
    const auto end = static_cast<std::uint32_t>(fit.byItem.First() + own * (turn + 1) / turns);
    const auto add = [&](std::uint32_t item, const SparseRow<double>& row, const double* others,
                         std::uint32_t first) {
      SmallFit& its = fits[item - begin];
      fit.ForEach(row, others, first, [&](double rating, const double* other) { its.Add(other, rating); });
    };
    RETURN_IF_FAILED(fit.ForOwnItems(begin, end, add));
    // Only now have the ratings of all blocks of users been added.
    RETURN_IF_FAILED(RunJobs(fit.taskGroup.Threads(), end - begin, end - begin, [&](std::size_t i) {
      fits[i].Solve(fit.rules.penalty, ofItem(begin + i));
      return Status();
    }));
  }
  RETURN_IF_FAILED(fit.taskGroup.Agree());
  fit.byItem.ShareResults(fit.taskGroup, fit.ofItems, width);
  return {};
}

Status EvaluateSquares(FactorFit& fit) {
  const std::size_t width = fit.width;
  std::vector<double> ofItem;  // squared norm of its factors
  for (std::size_t i = 0; i < fit.ofItems.size(); i += width) {
    ofItem.push_back(hzvdot11(&fit.ofItems[i], &fit.ofItems[i], fit.width));
  }
  const auto add = [&](std::uint32_t user, const SparseRow<double>& row, FitErrors& errors) {
    const double* const userFactors = fit.OfUser(user);
    // `errors` already holds other rows, so the ratings of this user are counted by the
    // difference. From 10 to 13, the squared norm of the user's factors counts 3 times, just as an
    // item's norm counts once per rating.
    const double before = errors.count;
    for (std::size_t i = 0; i < row.columns.size(); ++i) {
      if (std::isnan(row.values[i])) continue;
      errors.Add(hzvdot11(userFactors, &fit.ofItems[row.columns[i] * width], fit.width) - row.values[i]);
      errors.penalties += ofItem[row.columns[i]];
    }
    errors.penalties += (errors.count - before) * hzvdot11(userFactors, userFactors, fit.width);
  };
  FitErrors errors, ofHeldOut;
  RETURN_IF_FAILED(fit.SumErrors(fit.byUser, errors, add));
  RETURN_IF_FAILED(fit.SumErrors(fit.heldOut, ofHeldOut, add));
  fit.history.evaluations.push_back(
      {errors.squares + fit.rules.penalty * errors.penalties, errors.Means(), ofHeldOut.Means()});
  return {};
}

bool HasConverged(std::span<const FitHistory::Evaluation> all, double tolerance) {
  const double error = all.back().errors.rootMeanSquare;
  // Written this way it also stops for NaN, which no comparison of later errors could end.
  if (!(error > 0x1p-53)) return true;
  // Compares the errors of the fitted ratings, not the objective. From 0.9 to 0.8995 the change is
  // 0.0005, which is below a tolerance of 0.001 times 0.8995.
  return all.size() > 1 && std::abs(error - all[all.size() - 2].errors.rootMeanSquare) < tolerance * error;
}

}  // namespace

// The users are solved first, so `ofItems` must hold initial factors; from zeros nothing but zeros
// would follow. If the limit of evaluations is reached, `history.end` keeps its value.
Status AlternateLeastSquares(FactorFit& fit) {
  FitHistory& history = fit.history;
  while (history.end == history.kTooManySteps && std::ssize(history.evaluations) < fit.rules.evaluations) {
    RETURN_IF_FAILED(
        SolveRows(fit, fit.byUser, fit.ofItems, [&](std::uint32_t user) { return fit.OfUser(user); }));
    RETURN_IF_FAILED(SolveItems(fit));
    RETURN_IF_FAILED(EvaluateSquares(fit));
    if (fit.rules.tolerance > 0 && HasConverged(history.evaluations, fit.rules.tolerance)) {
      history.end = history.kValueConverged;
    }
  }
  return {};
}

}  // namespace zolt
