#include <cblas.h>

#include <memory>

#include "engines/recommender/method.h"
#include "groups/dealt_matrix.h"
#include "host/api/formats.h"
#include "host/api/interruption.h"
#include "numeric/linear/small_fit.h"
#include "numeric/linear/vectors.h"
#include "numeric/optimize/lbfgs.h"
#include "numeric/random/stream.h"

namespace zolt {
namespace {

FitHistory::Errors MeansOf(double squares, double absolutes, double count) {
  if (count == 0) return {};
  return {std::sqrt(squares / count), absolutes / count};
}

// A way to find factors, by ratings that the processes go through together. All have those of the items.
class FactorFit {
 public:
  FactorFit(const Team& itsTeam, const FactorRules& itsRules, std::uint32_t itsWidth, FitHistory& itsHistory)
      : team(itsTeam), rules(itsRules), width(itsWidth), history(itsHistory) {}

  Status Deal(const RatingRows& known, std::uint32_t users) {
    RETURN_IF_FAILED(known.byUser.Transpose(team.Workers(), turned, known.first));
    const std::size_t rowCost = 2 * std::size_t{width};  // measured with 20 factors
    RETURN_IF_FAILED(byItem.Deal(team, turned, 0, turned.Rows(), rowCost));
    if (!team.IsAlone()) turned = {};
    RETURN_IF_FAILED(byUser.Deal(team, known.byUser, known.first, users, rowCost));
    return heldOut.DealLike(team, byUser, known.heldOut, known.first);
  }

  // Nothing is known of factors that no rating has changed: they are missing.
  Status ForgetItems(std::vector<double>& factors) const {
    Unrated unrated{factors.data(), width};
    RETURN_IF_FAILED(byItem.Run(team, unrated));
    byItem.Share(team, factors, width);
    return {};
  }
  Status ForgetUsers(const SparseMatrix<double>& known, std::vector<double>& factors) const {
    Unrated unrated{factors.data(), width};
    return known.Run(team.Workers(), unrated);
  }

 protected:
  const Team& team;
  const FactorRules& rules;
  const std::uint32_t width;
  FitHistory& history;
  DealtMatrix<double> byUser, byItem, heldOut;

 private:
  struct Unrated {
    double* factors;
    std::size_t width;
    void Add(std::uint32_t number, const SparseRow<double>& row) {
      const auto isMissing = [](double rating) { return std::isnan(rating); };
      if (std::ranges::all_of(row.values, isMissing)) std::fill_n(factors + number * width, width, kMissing);
    }
    void Merge(const Unrated&) {}
  };

  SparseMatrix<double> turned;
};

// Follows the gradient of the loss in all factors at once.
class FactorSearch : public FactorFit {
 public:
  using FactorFit::FactorFit;

  // The last process searches, and has the factors of all users; the others help it to evaluate points.
  std::vector<std::size_t> Users() const {
    std::vector<std::size_t> begins(static_cast<std::size_t>(team.Size()) + 1);
    begins.back() = byUser.Rows();
    return begins;
  }
  Status Run(std::vector<double>& ofUsers, std::vector<double>& ofItems) {
    bool goesOn = false;
    if (team.IsLast()) {
      RETURN_IF_FAILED(Search(ofUsers, ofItems));
      RETURN_IF_FAILED(Tell(goesOn));
    } else {
      for (;;) {
        RETURN_IF_FAILED(Tell(goesOn));
        if (!goesOn) break;
        RETURN_IF_FAILED(FindSlopes());
      }
    }
    return team.Tell(ofItems);
  }

 private:
  Status Tell(bool& goesOn) const {
    RETURN_IF_FAILED(team.Agree());
    team.TellLittle(goesOn);
    return {};
  }

  Status Search(std::vector<double>& ofUsers, std::vector<double>& ofItems) {
    constexpr double kLeast = 1e-6;  // keeps predictions above 0
    constexpr std::int32_t kFree = 0, kFromBelow = 1, kBetween = 3;
    CheckInterruption((ofUsers.size() + ofItems.size()) * 24 * sizeof(double));  // of the remembered steps
    point = ofUsers;
    point.insert(point.end(), ofItems.begin(), ofItems.end());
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
    search.report = [](LbfgsReport* report) {
      static_cast<FactorSearch*>(report->user)
          ->history.steps.push_back({static_cast<double>(report->iteration),
                                     static_cast<double>(report->evaluations), report->value,
                                     report->decrease, static_cast<double>(report->activeCount), report->step,
                                     report->projGradNorm});
    };
    search.user = this;
    search.f = &value;
    search.g = slopes.data();
    search.m = std::min(width, 10u);
    search.factr = rules.tolerance / 0x1p-53;
    search.pgtol = rules.slope;
    search.maxIter = rules.iterations;
    search.maxEvals = rules.evaluations;
    do {
      (void)qjplimzlbfgs(&search);
      RETURN_IF_FAILED(status);
      search.maxEvals += 20;  // the start, where nothing is known yet, is no result
    } while (search.status == kLbfgsEvaluationLimit && search.iter == 0 && !HasMoved(ofUsers));
    if (search.status == kLbfgsNoMemory) return ZOLT_E_NO_MEMORY;
    if (search.status >= kLbfgsBadTolerance && search.status <= kLbfgsBoundsCross)
      return ZOLT_E_INVALID_ARGUMENT;
    if (search.status == kLbfgsGradientConverged) {
      history.end = history.kGradientConverged;
    } else if (search.status == 2 || search.status == kLbfgsValueConverged) {
      history.end = history.kValueConverged;
    }
    std::copy_n(point.begin(), ofUsers.size(), ofUsers.begin());
    std::copy_n(point.end() - std::ssize(ofItems), ofItems.size(), ofItems.begin());
    return {};
  }

  // What predictions come to.
  struct Errors {
    double count = 0, loss = 0, squares = 0, absolutes = 0, penalties = 0;

    // Adds the loss of a rating and tells its slope in the prediction.
    double Judge(const FactorRules& wanted, double rating, double predicted) {
      const bool isPlain = std::isnan(wanted.liked);
      const double weight = isPlain ? 1 : 1 + wanted.confidence * rating;
      const double error = predicted - (isPlain ? rating : rating >= wanted.liked ? 1 : 0);
      ++count;
      squares += error * error;
      absolutes += std::abs(error);
      if (wanted.loss != wanted.kDivergence) return loss += weight * error * error, 2 * weight * error;
      const double positive = std::max(rating, 0.0);
      loss += predicted - positive + (positive > 0 ? positive * std::log(positive / predicted) : 0);
      return 1 - positive / predicted;
    }
    void Merge(const Errors& other) {
      count += other.count;
      loss += other.loss;
      squares += other.squares;
      absolutes += other.absolutes;
      penalties += other.penalties;
    }
    FitHistory::Errors Means() const { return MeansOf(squares, absolutes, count); }
  };

  // The users with their ratings, or the items, and the slopes of their factors; none for what is held out.
  struct Side {
    FactorSearch& search;
    const double *own, *others;
    double* slopes;
    Errors errors{};

    void Add(std::uint32_t number, const SparseRow<double>& row) {
      const FactorRules& wanted = search.rules;
      const std::size_t length = search.width;
      const double* const mine = own + number * length;
      double* const slope = slopes ? slopes + number * length : nullptr;
      if (slope) std::fill_n(slope, length, 0.0);
      const double before = errors.count;
      for (std::size_t i = 0; i < row.columns.size(); ++i) {
        if (std::isnan(row.values[i])) continue;
        const double* const other = others + row.columns[i] * length;
        const double change = errors.Judge(wanted, row.values[i], hzvdot11(mine, other, search.width));
        for (std::size_t f = 0; slope && f < length; ++f) slope[f] += change * other[f];
      }
      const double weight = wanted.loss == wanted.kPenalty ? wanted.penalty
                            : wanted.loss == wanted.kPenaltyByRating
                                ? wanted.penalty * (errors.count - before)
                                : 0;
      errors.penalties += weight * hzvdot11(mine, mine, search.width);
      for (std::size_t f = 0; slope && f < length; ++f) slope[f] += 2 * weight * mine[f];
    }
    void Merge(const Side& other) { errors.Merge(other.errors); }
    std::span<Errors> Numbers() { return {&errors, 1}; }
  };

  bool HasMoved(const std::vector<double>& ofUsers) const {
    return !std::equal(ofUsers.begin(), ofUsers.end(), point.begin());
  }

  std::int32_t Evaluate() {
    bool goesOn = true;
    status = Tell(goesOn);
    if (status.Ok()) status = FindSlopes();
    return status.Failed();
  }

  Status FindSlopes() {
    RETURN_IF_FAILED(team.Tell(point));
    slopes.resize(point.size());
    const std::size_t itemsBegin = std::size_t{byUser.Rows()} * width;
    const double* const items = point.data() + itemsBegin;
    Side ofUsers{*this, point.data(), items, slopes.data()};
    Side ofItems{*this, items, point.data(), slopes.data() + itemsBegin};
    Side ofHeldOut{*this, point.data(), items, nullptr};
    RETURN_IF_FAILED(byUser.Run(team, ofUsers));
    byUser.Share(team, std::span(slopes).first(itemsBegin), width);
    RETURN_IF_FAILED(byItem.Run(team, ofItems));
    byItem.Share(team, std::span(slopes).subspan(itemsBegin), width);
    RETURN_IF_FAILED(heldOut.Run(team, ofHeldOut));
    value = ofUsers.errors.loss + ofUsers.errors.penalties + ofItems.errors.penalties;
    history.evaluations.push_back({value, ofUsers.errors.Means(), ofHeldOut.errors.Means()});
    return {};
  }

  std::vector<double> point, slopes;  // of the users, then of the items
  double value = 0;
  Status status;
};

// Finds the best factors of the users for those of the items, then the other way round, and so on.
class Alternation : public FactorFit {
 public:
  using FactorFit::FactorFit;

  // Each process has the factors of the users whose ratings it goes through.
  const std::vector<std::size_t>& Users() const { return byUser.Begins(); }
  Status Run(std::vector<double>& ofUsers, std::vector<double>& ofItems) {
    while (history.end == history.kTooManySteps && std::ssize(history.evaluations) < rules.evaluations) {
      RETURN_IF_FAILED(Solve(byUser, ofItems, ofUsers, FirstUser()));
      RETURN_IF_FAILED(SolveItems(ofUsers, ofItems));
      RETURN_IF_FAILED(Evaluate(ofUsers, ofItems));
    }
    return {};
  }

 private:
  std::size_t FirstUser() const { return Users()[static_cast<std::size_t>(team.Rank())]; }

  // Adds the ratings of a row that are of users or items below `end`, from its `next` one on. The factors of
  // these begin with `first`.
  void Add(const SparseRow<double>& row, const double* others, std::size_t first, std::size_t end,
           std::size_t& next, SmallFit& fit) const {
    constexpr std::size_t kAhead = 8, kLine = 8;  // ratings, and numbers that memory brings together
    for (; next < row.columns.size() && row.columns[next] < end; ++next) {
      const std::size_t later = row.columns[std::min(next + kAhead, row.columns.size() - 1)];
      for (std::size_t f = 0; later < end && f < width; f += kLine) {
        __builtin_prefetch(others + (later - first) * width + f);
      }
      if (!std::isnan(row.values[next])) {
        fit.Add(others + (row.columns[next] - first) * width, row.values[next]);
      }
    }
  }

  // The best factors of one side for those of the other. A process's own ones begin with `first`.
  Status Solve(const DealtMatrix<double>& rows, const std::vector<double>& others, std::vector<double>& own,
               std::size_t first) {
    struct Solver {
      const Alternation& its;
      const std::vector<double>& others;
      double* own;
      std::size_t first;
      PerWorker<SmallFit>& fits;
      SmallFit* fit = nullptr;

      void Begin(Worker& worker) { fit = &fits.Of(worker, its.width); }
      void Add(std::uint32_t number, const SparseRow<double>& row) {
        std::size_t next = 0;
        its.Add(row, others.data(), 0, others.size() / its.width, next, *fit);
        fit->Solve(its.rules.penalty, own + (number - first) * its.width);
      }
      void Merge(const Solver&) {}
    };
    PerWorker<SmallFit> fits(team.Workers());
    Solver solver{*this, others, own.data(), first, fits};
    return rows.Run(team, solver);
  }

  Status SolveItems(const std::vector<double>& ofUsers, std::vector<double>& ofItems) {
    if (team.IsAlone()) return Solve(byItem, ofUsers, ofItems, 0);
    constexpr std::size_t kFew = std::size_t{1} << 20;  // factors
    const std::size_t users = byUser.Rows();
    if (users * width <= kFew) {
      std::vector<double> all;
      RETURN_IF_FAILED(Tell(ofUsers, 0, users, all));
      RETURN_IF_FAILED(Solve(byItem, all, ofItems, 0));
    } else {
      const std::vector<std::size_t>& begins = byItem.Begins();
      std::size_t most = 0, fitsAtOnce = kFew / (std::size_t{width} * (width + 8)) + 1;
      for (std::size_t i = 0; i + 1 < begins.size(); ++i) most = std::max(most, begins[i + 1] - begins[i]);
      const std::size_t first = begins[static_cast<std::size_t>(team.Rank())],
                        end = begins[static_cast<std::size_t>(team.Rank()) + 1];
      for (std::size_t done = 0; done < most; done += fitsAtOnce) {
        RETURN_IF_FAILED(SolveSome(std::min(first + done, end), std::min(first + done + fitsAtOnce, end),
                                   kFew / width + 1, ofUsers, ofItems));
      }
    }
    RETURN_IF_FAILED(team.Agree());
    byItem.Share(team, ofItems, width);
    return {};
  }

  // Those from `begin` to below `end`. The factors of so many users at a time come to all processes.
  Status SolveSome(std::size_t begin, std::size_t end, std::size_t together,
                   const std::vector<double>& ofUsers, std::vector<double>& ofItems) {
    std::vector<SmallFit> fits(end - begin, SmallFit(width));
    std::vector<std::size_t> next(fits.size());  // of the ratings of each
    std::vector<double> some;
    const std::size_t users = byUser.Rows();
    for (std::size_t first = 0; first < users; first += together) {
      const std::size_t last = std::min(first + together, users);
      RETURN_IF_FAILED(Tell(ofUsers, first, last, some));
      RETURN_IF_FAILED(RunJobs(team.Workers(), fits.size(), fits.size(), [&](std::size_t i) {
        Add(byItem[static_cast<std::uint32_t>(begin + i)], some.data(), first, last, next[i], fits[i]);
        return Status();
      }));
    }
    return RunJobs(team.Workers(), fits.size(), fits.size(), [&](std::size_t i) {
      fits[i].Solve(rules.penalty, &ofItems[(begin + i) * width]);
      return Status();
    });
  }

  // The factors of the users from `begin` to below `end`, for all.
  Status Tell(const std::vector<double>& ofUsers, std::size_t begin, std::size_t end,
              std::vector<double>& some) const {
    std::vector<std::size_t> begins;
    for (const std::size_t its : Users()) begins.push_back((std::clamp(its, begin, end) - begin) * width);
    AskForRoom(some, (end - begin) * width);
    some.resize((end - begin) * width);
    const std::size_t place = begins[static_cast<std::size_t>(team.Rank())],
                      size = begins[static_cast<std::size_t>(team.Rank()) + 1] - place;
    if (size > 0) std::copy_n(&ofUsers[begin * width + place - FirstUser() * width], size, &some[place]);
    RETURN_IF_FAILED(team.Agree());
    team.ShareFrom(std::span(some), begins);
    return {};
  }

  struct Errors {
    struct Sums {
      double count = 0, squares = 0, absolutes = 0, penalties = 0;
    };
    const double *ofUsers, *ofItems;
    const std::size_t firstUser;
    const std::uint32_t width;
    const std::vector<double>& ofItem;  // the squares of its factors
    Sums sums{};

    void Add(std::uint32_t user, const SparseRow<double>& row) {
      const std::size_t length = width;
      const double* const his = &ofUsers[(user - firstUser) * length];
      const double before = sums.count;
      for (std::size_t i = 0; i < row.columns.size(); ++i) {
        if (std::isnan(row.values[i])) continue;
        const double* const its = &ofItems[row.columns[i] * length];
        const double error = hzvdot11(his, its, width) - row.values[i];
        ++sums.count;
        sums.squares += error * error;
        sums.absolutes += std::abs(error);
        sums.penalties += ofItem[row.columns[i]];
      }
      sums.penalties += (sums.count - before) * hzvdot11(his, his, width);
    }
    void Merge(const Errors& other) {
      sums.count += other.sums.count;
      sums.squares += other.sums.squares;
      sums.absolutes += other.sums.absolutes;
      sums.penalties += other.sums.penalties;
    }
    std::span<Sums> Numbers() { return {&sums, 1}; }
    FitHistory::Errors Means() const { return MeansOf(sums.squares, sums.absolutes, sums.count); }
  };

  Status Evaluate(const std::vector<double>& ofUsers, const std::vector<double>& ofItems) {
    std::vector<double> ofItem;
    for (std::size_t i = 0; i < ofItems.size(); i += width) {
      ofItem.push_back(hzvdot11(&ofItems[i], &ofItems[i], width));
    }
    Errors errors{ofUsers.data(), ofItems.data(), FirstUser(), width, ofItem}, ofHeldOut = errors;
    RETURN_IF_FAILED(byUser.Run(team, errors));
    RETURN_IF_FAILED(heldOut.Run(team, ofHeldOut));
    const FitHistory::Errors means = errors.Means();
    const double error = means.rootMeanSquare;
    const bool isFirst = history.evaluations.empty();
    const double change = isFirst ? 0 : std::abs(error - history.evaluations.back().errors.rootMeanSquare);
    const bool isExact = !(error > 0x1p-53);
    if (rules.tolerance > 0 && (isExact || (!isFirst && change < rules.tolerance * error))) {
      history.end = history.kValueConverged;
    }
    history.evaluations.push_back(
        {errors.sums.squares + rules.penalty * errors.sums.penalties, means, ofHeldOut.Means()});
    return {};
  }
};

// Brings the factors of users from processes that have some in a row to others. `from` and `to` tell where
// those of each begin, then the end.
Status MoveUsers(const Team& team, const std::vector<std::size_t>& from, const std::vector<std::size_t>& to,
                 std::size_t width, std::vector<double>& factors) {
  if (team.IsAlone()) return {};
  const auto rank = static_cast<std::size_t>(team.Rank());
  std::vector<double> moved;
  AskForRoom(moved, (to[rank + 1] - to[rank]) * width);
  moved.resize((to[rank + 1] - to[rank]) * width);
  // What process i and this one have in common, when these are theirs.
  const auto common = [&](std::span<double> mine, const auto& own, const auto& others, std::size_t i) {
    const std::size_t begin = std::clamp(others[i], own[rank], own[rank + 1]),
                      end = std::clamp(others[i + 1], own[rank], own[rank + 1]);
    return std::as_writable_bytes(mine.subspan((begin - own[rank]) * width, (end - begin) * width));
  };
  std::vector<Communicator::Bytes> out;
  std::vector<Communicator::Room> in;
  for (std::size_t i = 0; i + 1 < from.size(); ++i) {
    out.push_back(common(factors, from, to, i));
    in.push_back(common(moved, to, from, i));
  }
  RETURN_IF_FAILED(team.Exchange(out, in));
  factors = std::move(moved);
  return {};
}

class Factors final : public RecommenderMethod {
 public:
  Factors(SharedRatings all, const FactorRules& itsRules)
      : RecommenderMethod(std::move(all)), rules(WithLeastPenalty(itsRules)) {
    ofUsers.width =
        std::min({static_cast<std::uint32_t>(rules.factors), ratings->UserCount(), ratings->ItemCount()});
  }

  // Begins with those of another method, if there is one.
  Status Build(const Team& team, const RatingRows& known, const Factors* former, FitHistory& history) {
    if (former) RETURN_IF_FAILED(Take(team, *former));
    if (ofUsers.width == 0) return {};  // nobody has rated anything
    RETURN_IF_FAILED(rules.isAlternating ? Find<Alternation>(team, known, former != nullptr, history)
                                         : Find<FactorSearch>(team, known, former != nullptr, history));
    const OwnItems mine(team, ratings->ItemCount());
    for (const std::uint32_t item : mine.All()) {
      if (mine.AreAll()) break;
      const auto its = ofItems.begin() + static_cast<std::ptrdiff_t>(item * ofUsers.width);
      ofMine.insert(ofMine.end(), its, its + static_cast<std::ptrdiff_t>(ofUsers.width));
    }
    return {};
  }
  void Predict(const Profile& user, std::span<const std::uint32_t> items,
               std::span<double> predicted) const override {
    const double* const his = user.FactorsIn(ofUsers);
    std::ranges::transform(items, predicted.begin(), [&](std::uint32_t item) {
      return OrGuess(hzvdot11(his, &ofItems[item * ofUsers.width], static_cast<std::uint32_t>(ofUsers.width)),
                     user, item);
    });
  }
  void PredictAll(std::span<const Profile> users, const OwnItems& mine,
                  std::span<double> predicted) const override {
    const std::size_t width = ofUsers.width;
    if (width == 0 || mine.Size() == 0) return;
    std::vector<double> theirs(users.size() * width);
    for (std::size_t i = 0; i < users.size(); ++i) {
      if (const double* const his = users[i].FactorsIn(ofUsers)) std::copy_n(his, width, &theirs[i * width]);
    }
    const auto items = static_cast<std::int32_t>(mine.Size()), length = static_cast<int>(width);
    cblas_dgemm(CblasRowMajor, CblasNoTrans, CblasTrans, static_cast<std::int32_t>(users.size()), items,
                length, 1, theirs.data(), length, mine.AreAll() ? ofItems.data() : ofMine.data(), length, 0,
                predicted.data(), items);
    auto its = predicted.begin();
    for (const Profile& user : users) {
      for (const std::uint32_t item : mine.All()) {
        *its = OrGuess(*its, user, item);
        ++its;
      }
    }
  }
  std::size_t FewestRatings() const override { return 1; }
  bool TellsRatings() const override { return std::isnan(rules.liked); }
  Status LearnAnew(const Team& team, SharedRatings others, const RatingRows& known,
                   SharedMethod& made) const override {
    FitHistory history;
    return BuildFactors(team, std::move(others), known, rules, history, made);
  }

  void AddFactors(std::vector<const UserFactors*>& all) const override { all.push_back(&ofUsers); }
  void Describe(const Tell& tell) const override {
    const auto count = static_cast<double>(std::size_t{ratings->UserCount()} + ratings->ItemCount());
    tell(ZOLT_T_RECOMINFO_94C, FromAscii(std::to_string(ofUsers.width)));
    tell(ZOLT_T_RECOMINFO_941,
         FromAscii(NumberToText(count * static_cast<double>(ofUsers.width) / 1024, 12)));
  }

 private:
  // Without one the factors of those who have rated little can be anything.
  static FactorRules WithLeastPenalty(FactorRules rules) {
    constexpr double kLeast = 0.01;
    if (rules.isAlternating) rules.penalty = std::max(rules.penalty, kLeast);
    return rules;
  }
  static bool HaveSameKeys(const TextKeys& a, const TextKeys& b) {
    for (std::uint32_t i = 0; i < a.Size() && a.Size() == b.Size(); ++i) {
      if (!(a[i] == b[i])) return false;
    }
    return a.Size() == b.Size();
  }

  Status Take(const Team& team, const Factors& former) {
    const bool areSame = HaveSameKeys(ratings->users, former.ratings->users) &&
                         HaveSameKeys(ratings->items, former.ratings->items);
    if (!team.AreAll(areSame)) return ZOLT_E_RECOM_METHOD_OUTDATED;
    ofUsers = former.ofUsers;
    ofItems = former.ofItems;
    for (std::vector<double>* const each : {&ofUsers.all, &ofItems}) {
      std::ranges::replace_if(
          *each, [](double factor) { return std::isnan(factor); }, 0.0);
    }
    return {};
  }
  // Of the users from `begin` to below `end`, and of all items: the same as for all users.
  Status Draw(std::size_t begin, std::size_t end) {
    const std::size_t width = ofUsers.width, items = ratings->ItemCount();
    CheckInterruption((end - begin + items) * width * sizeof(double));
    ofUsers.all.resize((end - begin) * width);
    ofItems.resize(items * width);
    const auto random = std::make_unique<MRStruct>();
    random->seedDouble = std::trunc(rules.seed);
    if (zmrsrnd(random.get()) != 0) return ZOLT_E_NO_MEMORY;
    // Predictions begin near the mean rating: a short search doesn't get far.
    const double mean = std::isnan(rules.liked) ? ratings->ofAll.mean : 0.25;
    const double largest = mean > 0 ? std::sqrt(4 * mean / static_cast<double>(width)) : 1;
    for (std::size_t i = 0; i < ratings->UserCount() * width; ++i) {
      const double factor = largest * random->uniform(random->state);
      if (i >= begin * width && i < end * width) ofUsers.all[i - begin * width] = factor;
    }
    for (double& factor : ofItems) factor = largest * random->uniform(random->state);
    return {};
  }

  template <typename Fit>
  Status Find(const Team& team, const RatingRows& known, bool goesOn, FitHistory& history) {
    Fit fit(team, rules, static_cast<std::uint32_t>(ofUsers.width), history);
    RETURN_IF_FAILED(fit.Deal(known, ratings->UserCount()));
    const std::vector<std::size_t> users = fit.Users();  // as the fit deals them
    std::vector<std::size_t> owners{0};                  // and as their ratings lie
    owners.insert(owners.end(), ratings->numbers.ends.begin(), ratings->numbers.ends.end());
    const auto rank = static_cast<std::size_t>(team.Rank());
    RETURN_IF_FAILED(goesOn ? MoveUsers(team, owners, users, ofUsers.width, ofUsers.all)
                            : Draw(users[rank], users[rank + 1]));
    RETURN_IF_FAILED(fit.Run(ofUsers.all, ofItems));
    RETURN_IF_FAILED(MoveUsers(team, users, owners, ofUsers.width, ofUsers.all));
    RETURN_IF_FAILED(fit.ForgetUsers(known.byUser, ofUsers.all));
    return fit.ForgetItems(ofItems);
  }

  static double OrGuess(double predicted, const Profile& user, std::uint32_t item) {
    return std::isnan(predicted) ? user.Guess(item) : predicted;
  }

  const FactorRules rules;
  UserFactors ofUsers;
  std::vector<double> ofItems;  // row after row
  std::vector<double> ofMine;   // of the process's items, unless it has all
};

}  // namespace

Status BuildFactors(const Team& team, SharedRatings ratings, const RatingRows& known,
                    const FactorRules& rules, FitHistory& history, SharedMethod& built) {
  auto made = std::make_shared<Factors>(std::move(ratings), rules);
  RETURN_IF_FAILED(made->Build(team, known, dynamic_cast<const Factors*>(built.get()), history));
  built = std::move(made);
  return {};
}

}  // namespace zolt
