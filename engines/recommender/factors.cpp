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

// A way to find factors: all processes have them, and ratings that they go through together.
class FactorFit {
 public:
  FactorFit(const Team& itsTeam, const FactorRules& itsRules, std::uint32_t itsWidth, FitHistory& itsHistory)
      : team(itsTeam), rules(itsRules), width(itsWidth), history(itsHistory) {}

  Status Deal(const RatingRows& known, std::uint32_t users) {
    RETURN_IF_FAILED(known.byUser.Transpose(team.Workers(), turned, known.first));
    RETURN_IF_FAILED(byUser.Deal(team, known.byUser, known.first, users));
    RETURN_IF_FAILED(byItem.Deal(team, turned, 0, turned.Rows()));
    if (!team.IsAlone()) turned = {};
    return heldOut.Deal(team, known.heldOut, known.first, users);
  }

  // Nothing is known of factors that no rating has changed: they are missing.
  Status Forget(std::vector<double>& ofUsers, std::vector<double>& ofItems) const {
    RETURN_IF_FAILED(Forget(byUser, ofUsers));
    return Forget(byItem, ofItems);
  }

 protected:
  const Team& team;
  const FactorRules& rules;
  const std::uint32_t width;
  FitHistory& history;
  DealtMatrix<double> byUser, byItem, heldOut;

 private:
  Status Forget(const DealtMatrix<double>& rows, std::vector<double>& factors) const {
    struct Unrated {
      double* factors;
      std::size_t width;
      void Add(std::uint32_t number, const SparseRow<double>& row) {
        const auto isMissing = [](double rating) { return std::isnan(rating); };
        if (std::ranges::all_of(row.values, isMissing))
          std::fill_n(factors + number * width, width, kMissing);
      }
      void Merge(const Unrated&) {}
    } unrated{factors.data(), width};
    RETURN_IF_FAILED(rows.Run(team, unrated));
    rows.Share(team, factors, width);
    return {};
  }

  SparseMatrix<double> turned;
};

// Follows the gradient of the loss in all factors at once.
class FactorSearch : public FactorFit {
 public:
  using FactorFit::FactorFit;

  // The last process searches, and the others help it to evaluate points.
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
    RETURN_IF_FAILED(team.Tell(ofUsers));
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

  Status Run(std::vector<double>& ofUsers, std::vector<double>& ofItems) {
    while (history.end == history.kTooManySteps && std::ssize(history.evaluations) < rules.evaluations) {
      RETURN_IF_FAILED(Solve(byUser, ofItems, ofUsers));
      RETURN_IF_FAILED(Solve(byItem, ofUsers, ofItems));
      RETURN_IF_FAILED(Evaluate(ofUsers, ofItems));
    }
    return {};
  }

 private:
  // The best factors of one side for those of the other.
  Status Solve(const DealtMatrix<double>& rows, const std::vector<double>& others, std::vector<double>& own) {
    struct Solver {
      const Alternation& its;
      const double* others;
      double* own;
      PerWorker<SmallFit>& fits;
      SmallFit* fit = nullptr;

      void Begin(Worker& worker) { fit = &fits.Of(worker, its.width); }
      void Add(std::uint32_t number, const SparseRow<double>& row) {
        constexpr std::size_t kAhead = 8, kLine = 8;  // ratings, and numbers that memory brings together
        const std::size_t length = its.width;
        for (std::size_t i = 0; i < row.columns.size(); ++i) {
          const std::size_t next = row.columns[std::min(i + kAhead, row.columns.size() - 1)];
          for (std::size_t f = 0; f < length; f += kLine) __builtin_prefetch(others + next * length + f);
          if (!std::isnan(row.values[i])) fit->Add(others + row.columns[i] * length, row.values[i]);
        }
        fit->Solve(its.rules.penalty, own + number * length);
      }
      void Merge(const Solver&) {}
    };
    PerWorker<SmallFit> fits(team.Workers());
    Solver solver{*this, others.data(), own.data(), fits};
    RETURN_IF_FAILED(rows.Run(team, solver));
    rows.Share(team, own, width);
    return {};
  }

  struct Errors {
    struct Sums {
      double count = 0, squares = 0, absolutes = 0, penalties = 0;
    };
    const double *ofUsers, *ofItems;
    const std::uint32_t width;
    const std::vector<double>& ofItem;  // the squares of its factors
    Sums sums{};

    void Add(std::uint32_t user, const SparseRow<double>& row) {
      const std::size_t length = width;
      const double* const his = &ofUsers[user * length];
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
    Errors errors{ofUsers.data(), ofItems.data(), width, ofItem}, ofHeldOut = errors;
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

class Factors final : public RecommenderMethod {
 public:
  Factors(SharedRatings all, const FactorRules& itsRules)
      : RecommenderMethod(std::move(all)),
        rules(WithLeastPenalty(itsRules)),
        width(std::min(
            {static_cast<std::uint32_t>(rules.factors), ratings->UserCount(), ratings->ItemCount()})) {}

  // The same ones that another method has.
  Status Take(const Team& team, const Factors& former) {
    const bool areSame = HaveSameKeys(ratings->users, former.ratings->users) &&
                         HaveSameKeys(ratings->items, former.ratings->items);
    if (!team.AreAll(areSame)) return ZOLT_E_RECOM_METHOD_OUTDATED;
    width = former.width;
    ofUsers = former.ofUsers;
    ofItems = former.ofItems;
    for (std::vector<double>* const each : {&ofUsers, &ofItems}) {
      std::ranges::replace_if(
          *each, [](double factor) { return std::isnan(factor); }, 0.0);
    }
    return {};
  }
  Status Begin() {
    const std::size_t users = ratings->UserCount(), items = ratings->ItemCount();
    CheckInterruption((users + items) * width * sizeof(double));
    ofUsers.resize(users * width);
    ofItems.resize(items * width);
    const auto random = std::make_unique<MRStruct>();
    random->seedDouble = std::trunc(rules.seed);
    if (zmrsrnd(random.get()) != 0) return ZOLT_E_NO_MEMORY;
    // Predictions begin near the mean rating: a short search doesn't get far.
    const double mean = std::isnan(rules.liked) ? ratings->ofAll.mean : 0.25;
    const double largest = mean > 0 && width > 0 ? std::sqrt(4 * mean / width) : 1;
    for (double& factor : ofUsers) factor = largest * random->uniform(random->state);
    for (double& factor : ofItems) factor = largest * random->uniform(random->state);
    return {};
  }

  Status Build(const Team& team, const RatingRows& known, FitHistory& history) {
    if (width == 0) return {};  // nobody has rated anything
    RETURN_IF_FAILED(rules.isAlternating ? Find<Alternation>(team, known, history)
                                         : Find<FactorSearch>(team, known, history));
    const OwnItems mine(team, ratings->ItemCount());
    for (const std::uint32_t item : mine.All()) {
      if (mine.AreAll()) break;
      const auto its = ofItems.begin() + static_cast<std::ptrdiff_t>(std::size_t{item} * width);
      ofMine.insert(ofMine.end(), its, its + width);
    }
    return {};
  }
  void Predict(const Profile& user, std::span<const std::uint32_t> items,
               std::span<double> predicted) const override {
    std::ranges::transform(items, predicted.begin(), [&](std::uint32_t item) {
      return OrGuess(
          hzvdot11(&ofUsers[std::size_t{user.user} * width], &ofItems[std::size_t{item} * width], width),
          user, item);
    });
  }
  void PredictAll(std::span<const Profile> users, const OwnItems& mine,
                  std::span<double> predicted) const override {
    if (width == 0 || mine.Size() == 0) return;
    std::vector<double> theirs(users.size() * width);
    for (std::size_t i = 0; i < users.size(); ++i) {
      if (users[i].user == TextKeys::kNone) continue;
      std::copy_n(&ofUsers[std::size_t{users[i].user} * width], width, &theirs[i * width]);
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

  void Describe(const Tell& tell) const override {
    tell(ZOLT_T_RECOMINFO_94C, FromAscii(std::to_string(width)));
    tell(ZOLT_T_RECOMINFO_941,
         FromAscii(NumberToText(static_cast<double>(ofUsers.size() + ofItems.size()) / 1024, 12)));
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

  template <typename Fit>
  Status Find(const Team& team, const RatingRows& known, FitHistory& history) {
    Fit fit(team, rules, width, history);
    RETURN_IF_FAILED(fit.Deal(known, ratings->UserCount()));
    RETURN_IF_FAILED(fit.Run(ofUsers, ofItems));
    return fit.Forget(ofUsers, ofItems);
  }

  static double OrGuess(double predicted, const Profile& user, std::uint32_t item) {
    return std::isnan(predicted) ? user.Guess(item) : predicted;
  }

  const FactorRules rules;
  std::uint32_t width;                   // factors of a user or item
  std::vector<double> ofUsers, ofItems;  // row after row
  std::vector<double> ofMine;            // of the process's items, unless it has all
};

}  // namespace

Status BuildFactors(const Team& team, SharedRatings ratings, const RatingRows& known,
                    const FactorRules& rules, FitHistory& history, SharedMethod& built) {
  auto made = std::make_shared<Factors>(std::move(ratings), rules);
  const auto* const former = dynamic_cast<const Factors*>(built.get());
  RETURN_IF_FAILED(former ? made->Take(team, *former) : made->Begin());
  RETURN_IF_FAILED(made->Build(team, known, history));
  built = std::move(made);
  return {};
}

}  // namespace zolt
