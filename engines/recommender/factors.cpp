/*
 * Fits one row of factors per user and per item, so that their dot products approximate the
 * ratings, and predicts from these rows. BuildFactors creates a Factors object, whose Build puts
 * random or former factors into a FactorFit, runs one of two optimizers on it and takes the result
 * back with StoreFactors. Rows without ratings become NaN, which passes through the dot products
 * until OrDefault replaces it with the profile's guess. The prediction methods only read what
 * Build has stored, so it must have succeeded before.
 */
#include <cblas.h>

#include <memory>

#include "engines/recommender/factor_fit.h"
#include "host/api/formats.h"
#include "host/api/interruption.h"
#include "numeric/linear/vectors.h"
#include "numeric/random/stream.h"
#include "runtime/util/free_memory.h"

namespace zolt {
namespace {

// Sets factors without ratings to missing.
struct Unrated {
  double* factors;
  std::size_t width;

  // An empty row counts as unrated too, since all_of holds for an empty range.
  void Add(std::uint32_t number, const SparseRow<double>& row) {
    const auto isMissing = [](double rating) { return std::isnan(rating); };
    if (std::ranges::all_of(row.values, isMissing)) std::fill_n(factors + number * width, width, kMissing);
  }
  // Each row writes to its own part of the array, so there is nothing to combine.
  void Merge(const Unrated&) {}
};

// Matrix factorization: predicts ratings as dot products of the factors of users and items.
class Factors final : public RecommenderMethod {
 public:
  // The base class takes over `all` first, so everything derived here must use the member
  // `ratings` instead.
  Factors(SharedRatings all, const FactorRules& itsRules)
      : RecommenderMethod(std::move(all)), rules(WithPenalty(itsRules, *ratings)) {
    // The product can't have a higher rank than the number of users or items: 50 wanted factors
    // become 8 if there are 8 items. Without users or items the width is 0.
    ofUsers.width =
        std::min({static_cast<std::uint32_t>(rules.factors), ratings->UserCount(), ratings->ItemCount()});
  }

  // Starts from the factors of `former`, if given.
  Status Build(const TaskGroup& taskGroup, const RatingRows& known, const Factors* former,
               FitHistory& history) {
    // Must come before the width is used, since it replaces the width with that of `former`,
    // whatever the rules ask for.
    if (former) RETURN_IF_FAILED(CopyFactors(taskGroup, *former));
    if (ofUsers.width == 0) return {};  // there are no ratings
    FactorFit fit{taskGroup, rules, static_cast<std::uint32_t>(ofUsers.width), history};
    RETURN_IF_FAILED(fit.Distribute(known, ratings->UserCount()));
    RETURN_IF_FAILED(former ? ContinueFit(fit) : DrawFactors(fit));
    RETURN_IF_FAILED(rules.isAlternating ? AlternateLeastSquares(fit) : MinimizeLoss(fit));
    RETURN_IF_FAILED(StoreFactors(fit, known));
    const LocalItems mine(taskGroup, ratings->ItemCount());
    // Collects the rows of this process's items in the order of `mine`, so that PredictAll can
    // pass them on as one dense matrix. With all items, ofMine stays empty and ofItems serves
    // instead.
    for (const std::uint32_t item : mine.All()) {
      if (mine.AreAll()) break;
      const auto its = ofItems.begin() + static_cast<std::ptrdiff_t>(item * ofUsers.width);
      ofMine.insert(ofMine.end(), its, its + static_cast<std::ptrdiff_t>(ofUsers.width));
    }
    return {};
  }
  void Predict(const Profile& user, std::span<const std::uint32_t> items,
               std::span<double> predicted) const override {
    const double* const userFactors = user.FactorsIn(ofUsers);
    std::ranges::transform(items, predicted.begin(), [&](std::uint32_t item) {
      return OrDefault(
          hzvdot11(userFactors, &ofItems[item * ofUsers.width], static_cast<std::uint32_t>(ofUsers.width)),
          user, item);
    });
  }
  void PredictAll(std::span<const Profile> users, const LocalItems& mine,
                  std::span<double> predicted) const override {
    const std::size_t width = ofUsers.width;
    // BLAS requires leading dimensions of at least 1, so a width or item count of 0 must not reach
    // it.
    if (width == 0 || mine.Size() == 0) return;
    std::vector<double> theirs(users.size() * width);
    for (std::size_t i = 0; i < users.size(); ++i) {
      if (const double* const userFactors = users[i].FactorsIn(ofUsers))
        std::copy_n(userFactors, width, &theirs[i * width]);
    }
    const auto items = static_cast<std::int32_t>(mine.Size()), length = static_cast<int>(width);
    // Row i of the product belongs to users[i], column k to the k-th item of `mine`. Since beta is
    // 0, the previous contents of `predicted` don't matter.
    cblas_dgemm(CblasRowMajor, CblasNoTrans, CblasTrans, static_cast<std::int32_t>(users.size()), items,
                length, 1, theirs.data(), length, mine.AreAll() ? ofItems.data() : ofMine.data(), length, 0,
                predicted.data(), items);
    // Follows the row-major order of the product: with 3 items, the second user's predictions
    // begin at index 3.
    auto its = predicted.begin();
    for (const Profile& user : users) {
      for (const std::uint32_t item : mine.All()) {
        *its = OrDefault(*its, user, item);
        ++its;
      }
    }
  }
  bool RoundsTogether() const override { return true; }
  std::size_t FewestRatings() const override { return 1; }
  bool KnowsAllItems() const override { return true; }
  // The rules passed on already contain the penalty, so it isn't derived again from `others`. If
  // `made` holds Factors, the fit starts from these and fails if their keys differ.
  Status Rebuild(const TaskGroup& taskGroup, SharedRatings others, const RatingRows& known,
                 SharedMethod& made) const override {
    FitHistory history;
    return BuildFactors(taskGroup, std::move(others), known, rules, history, made);
  }

  // The pointer refers to a member, so it must not outlive this object.
  void AddFactors(std::vector<const UserFactors*>& all) const override { all.push_back(&ofUsers); }
  void Describe(const ReportProperty& report) const override {
    // Widened before the addition, because the sum of two 32-bit counts could wrap around.
    const auto count = static_cast<double>(std::size_t{ratings->UserCount()} + ratings->ItemCount());
    report(ZOLT_T_RECOMINFO_94C, FromAscii(std::to_string(ofUsers.width)));
    report(ZOLT_T_RECOMINFO_941,
           FromAscii(NumberToText(count * static_cast<double>(ofUsers.width) / 1024, 12)));
  }

 private:
  // The optimal penalty is larger if users and items have fewer ratings. The factor was determined with five
  // data sets with 18 to 72 ratings per user or item. A single wrong rating hardly changes the penalty.
  static FactorRules WithPenalty(FactorRules rules, const Ratings& ratings) {
    constexpr double kShare = 0.22;
    if (!std::isnan(rules.penalty)) return rules;
    const double users = ratings.UserCount(), items = ratings.ItemCount();
    // With 300 users, 100 items, 10000 ratings and a root mean square of 4, the penalty is 0.22 *
    // 4 * sqrt(400 / 10000) = 0.176. Without alternating least squares it is 0 unless given.
    rules.penalty = rules.isAlternating && ratings.count > 0
                        ? kShare * ratings.rootMeanSquare * std::sqrt((users + items) / ratings.count)
                        : 0;
    return rules;
  }
  // Factors are found by index, so the same keys in another order don't match. Different sizes
  // skip the loop and yield false at the end.
  static bool HaveSameKeys(const TextKeys& a, const TextKeys& b) {
    for (std::uint32_t i = 0; i < a.Size() && a.Size() == b.Size(); ++i) {
      if (!(a[i] == b[i])) return false;
    }
    return a.Size() == b.Size();
  }

  Status CopyFactors(const TaskGroup& taskGroup, const Factors& former) {
    const bool areSame = HaveSameKeys(ratings->users, former.ratings->users) &&
                         HaveSameKeys(ratings->items, former.ratings->items);
    if (!taskGroup.AreAll(areSame)) return ZOLT_E_RECOM_METHOD_OUTDATED;
    ofUsers = former.ofUsers;
    ofItems = former.ofItems;
    // NaN would spread through the sums of the fit. Rows that are still without ratings are set to
    // missing again by StoreFactors.
    for (std::vector<double>* const each : {&ofUsers.all, &ofItems}) {
      std::ranges::replace_if(
          *each, [](double factor) { return std::isnan(factor); }, 0.0);
    }
    return {};
  }
  // Factors are stored with the ratings of their users.
  DistributedFactors StoredFactors() {
    // Ends of {3, 5} become begins of {0, 3, 5}, still counted in users; the width is needed to
    // convert them to elements.
    std::vector<std::size_t> begins{0};
    begins.insert(begins.end(), ratings->numbers.ends.begin(), ratings->numbers.ends.end());
    return {ToElementIndices(begins, ofUsers.width), ofUsers.all};
  }
  // Leaves this object without factors until StoreFactors. Those of the users can be freed only
  // after they have been copied.
  Status ContinueFit(FactorFit& fit) {
    fit.ofItems = std::move(ofItems);
    RETURN_IF_FAILED(StoredFactors().CopyTo(fit.taskGroup, fit.Users()));
    FreeMemory(ofUsers.all);
    return {};
  }
  // Draws random factors, independently of the distribution of users.
  Status DrawFactors(FactorFit& fit) const {
    double seed = rules.seed;
    RETURN_IF_FAILED(AgreeOnSeed(fit.taskGroup, seed));
    const auto random = std::make_unique<MRStruct>();
    random->seedDouble = seed;
    if (zmrsrnd(random.get()) != 0) return ZOLT_E_NO_MEMORY;
    // Initial predictions are near the mean rating, since short searches don't get far.
    const double mean = std::isnan(rules.liked) ? ratings->ofAll.mean : 0.25;
    // Factors are uniform between 0 and `largest`, so the product of two averages largest *
    // largest / 4. For a mean of 3 and 12 factors, `largest` is 1 and predictions average 12 * 0.5
    // * 0.5 = 3. Without a positive mean there is no such root, hence 1.
    const double largest = mean > 0 ? std::sqrt(4 * mean / static_cast<double>(fit.width)) : 1;
    const std::size_t first = fit.byUser.First() * ofUsers.width;
    // Each process draws for all users but keeps only its own part. Skipping the other draws would
    // shift the stream, and processes would then start with different item factors.
    for (std::size_t i = 0; i < ratings->UserCount() * ofUsers.width; ++i) {
      const double factor = largest * random->uniform(random->state);
      if (i >= first && i - first < fit.ofUsers.size()) fit.ofUsers[i - first] = factor;
    }
    for (double& factor : fit.ofItems) factor = largest * random->uniform(random->state);
    return {};
  }
  Status StoreFactors(FactorFit& fit, const RatingRows& known) {
    const TaskGroup& taskGroup = fit.taskGroup;
    ofItems = std::move(fit.ofItems);
    Unrated items{ofItems.data(), ofUsers.width};
    // Must precede ShareResults, so that the missing values are shared along with the factors.
    RETURN_IF_FAILED(fit.byItem.Run(taskGroup, items));
    fit.byItem.ShareResults(taskGroup, ofItems, ofUsers.width);
    fit.byItem = {};  // frees memory that is needed now
    if (taskGroup.IsAlone()) {
      ofUsers.all = std::move(fit.ofUsers);
    } else {
      // The array is the target of the copy below, so it needs its full size first.
      CheckCapacity(ofUsers.all, ratings->users.Size() * ofUsers.width);
      ofUsers.all.resize(ratings->users.Size() * ofUsers.width);
      RETURN_IF_FAILED(fit.Users().CopyTo(taskGroup, StoredFactors()));
    }
    Unrated users{ofUsers.all.data(), ofUsers.width};
    return known.byUser.Run(taskGroup.Threads(), users);
  }

  static double OrDefault(double predicted, const Profile& user, std::uint32_t item) {
    return std::isnan(predicted) ? user.Guess(item) : predicted;
  }

  const FactorRules rules;
  UserFactors ofUsers;
  std::vector<double> ofItems;  // row by row
  std::vector<double> ofMine;   // of this process's items, unless it has all
};

}  // namespace

// `built` is both input and output. Factors in it are the starting point; a null pointer or
// another method makes the cast return null, which leads to a random start. It is replaced only
// after success, so a failure keeps the former method.
Status BuildFactors(const TaskGroup& taskGroup, SharedRatings ratings, const RatingRows& known,
                    const FactorRules& rules, FitHistory& history, SharedMethod& built) {
  auto made = std::make_shared<Factors>(std::move(ratings), rules);
  RETURN_IF_FAILED(made->Build(taskGroup, known, dynamic_cast<const Factors*>(built.get()), history));
  built = std::move(made);
  return {};
}

}  // namespace zolt
