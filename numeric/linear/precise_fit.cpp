/*
 * Fits a linear model in double-double arithmetic by orthogonalizing its columns one after
 * another, the response last, using only their cross-products. Each column keeps its coefficients
 * on the earlier orthogonalized columns, its weights as a combination of design columns, and the
 * sum of squares that is left, which decides whether it gets an estimate. If too many digits
 * cancel, the constructor starts again with the coordinates of the columns along the axes of a
 * second fit that takes class columns first. The other methods convert fits, parameters, slopes,
 * curvatures and cross-products between the design and the scaled orthogonalized columns. They
 * rely on `estimated` being in ascending order.
 */
#include "numeric/linear/precise_fit.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "numeric/linear/shifted_columns.h"
#include "numeric/linear/sweep.h"
#include "numeric/precision.h"

namespace zolt {
namespace {

using LongNumbers = PreciseFit::Numbers;

// Typical rounding error of the sum of squares of an orthogonalized column, relative to the terms that
// cancel.
constexpr double kLongRounding = 1e-30;

// `others` must have at least as many elements as `few`. Zeros are skipped because combinations of
// columns are often sparse.
DoubleDouble LongDot(std::span<const DoubleDouble> few, const DoubleDouble* others) {
  DoubleDouble sum;
  for (std::size_t i = 0; i < few.size(); ++i) {
    if (few[i].high != 0) sum += few[i] * others[i];
  }
  return sum;
}

void AddTimes(const DoubleDouble& factor, std::span<const DoubleDouble> numbers, LongNumbers& sum) {
  for (std::size_t i = 0; i < numbers.size(); ++i) sum[i] += factor * numbers[i];
}

// Whether the values of a column need all digits of a double, as most decimal fractions do. Whole numbers,
// halves and the like are exact, even if they are large. The last digits of some products may cancel, so all
// are checked: sums of values, and sums of products, which have twice as many digits.
bool HasRoundedValues(const PreciseProblem& problem, std::int32_t column) {
  constexpr int kBitsOfSum = 50, kBitsOfProduct = 90;
  for (std::int32_t other = 0; other <= problem.columns; ++other) {
    const bool isSum = problem.kinds[static_cast<std::size_t>(other)] == PreciseProblem::Level;
    const DoubleDouble& product = problem.At(column, other);
    if (product.high == 0) continue;
    // The value of the lowest bit that exact data may use. A sum of 6.5 has exponent 2, so it must
    // be a multiple of 2^-48, which it is. A sum of 0.1 has exponent -4, and its last bits lie
    // below 2^-54, so it counts as rounded.
    const double last = std::ldexp(1.0, std::ilogb(product.high) - (isSum ? kBitsOfSum : kBitsOfProduct));
    if (std::remainder(product.high, last) != 0 || std::remainder(product.low, last) != 0) return true;
  }
  return false;
}

// The packed cross-products of linear combinations of columns.
LongNumbers ProductsOfSums(std::span<const LongNumbers> sums, std::span<const DoubleDouble> products) {
  LongNumbers found, line;
  std::size_t longest = 0;  // so far
  for (std::size_t a = 0; a < sums.size(); ++a) {
    CheckBetweenSteps(std::ssize(products));
    // `line` has to cover the longest combination so far, because it is multiplied by all the
    // earlier ones as well.
    longest = std::max(longest, sums[a].size());
    line.assign(longest, {});
    for (std::size_t i = 0; i < sums[a].size(); ++i) {
      for (std::size_t k = 0; k < longest && sums[a][i].high != 0; ++k) {
        // Adds up combination a times the matrix. For the packed products (1, 2, 5) and the
        // combinations (1) and (-2, 1), the second line is (0, 1), which gives the packed result
        // 1, 0, 1: the two are orthogonal.
        line[k] += sums[a][i] * products[PackedPlace(std::max(i, k), std::min(i, k))];
      }
    }
    for (std::size_t b = 0; b <= a; ++b) found.push_back(LongDot(sums[b], line.data()));
  }
  return found;
}

}  // namespace

double PreciseProblem::VariationOf(std::int32_t column) const {
  // Without an intercept, or if its sum of squares isn't positive, there is no mean to subtract.
  if (!hasIntercept || !(At(0, 0).high > 0)) return At(column, column).high;
  if (column == 0) return 0;
  // For the values 1, 2, 3 this is 14 - 6 * (6 / 3) = 2. Rounding could make the variation of a
  // constant slightly negative, hence the limit.
  return std::max((At(column, column) - At(column, 0) * (At(column, 0) / At(0, 0))).high, 0.0);
}

std::vector<double> PreciseProblem::Variation() const {
  std::vector<double> all;
  for (std::int32_t column = 0; column < columns; ++column) all.push_back(VariationOf(column));
  return all;
}

// The ranges must be ascending and must not overlap: `Orthogonalize` indexes arrays as long as the
// column's own number by the columns estimated before it.
PreciseFit::PreciseFit(const PreciseProblem& itsProblem, std::span<const ColumnRange> wanted)
    : problem(itsProblem), orthogonalized(static_cast<std::size_t>(problem.columns) + 1) {
  CheckCapacity(Numbers(), problem.products.size());  // twice as much, for weights and coefficients
  std::vector<std::int32_t> columns;
  for (const ColumnRange& range : wanted) {
    for (std::int32_t column = range.first; column < range.End(); ++column) columns.push_back(column);
  }
  columns.push_back(problem.columns);
  for (const std::int32_t column : columns) Orthogonalize(column);
  // The second pass needs the complete list of columns to choose its axes, so it starts after the
  // first one has ended, and replaces its results.
  if (hasLostDigits) OrthogonalizeByCoordinates(columns);
}

// Keeps columns that are nearly dependent on continuous ones, too, and doesn't switch to
// coordinates. `Axes` uses it, as an axis is useful however short it is, provided that it exceeds
// the rounding error.
PreciseFit::PreciseFit(const PreciseProblem& itsProblem)
    : problem(itsProblem), orthogonalized(static_cast<std::size_t>(problem.columns) + 1), keepsAll(true) {
  for (std::int32_t column = 0; column <= problem.columns; ++column) Orthogonalize(column);
}

void PreciseFit::Orthogonalize(std::int32_t column) {
  CheckBetweenSteps(PackedRow(column));
  const auto place = static_cast<std::size_t>(column);
  Numbers& coefficients = orthogonalized[place].coefficients;
  DoubleDouble& squares = orthogonalized[place].squares;
  const DoubleDouble* const products = &problem.At(column, 0);
  // Coefficients of columns without an estimate stay 0, so these columns drop out of the sums
  // below.
  coefficients.resize(place);
  squares = products[place];
  // Products with orthogonalized columns are computed from each other: using the weights would lose twice as
  // many digits.
  LongNumbers withOrthogonal(place);
  for (const std::int32_t before : estimated) {
    const auto i = static_cast<std::size_t>(before);
    // The product of this column with orthogonalized column i. For an intercept over three rows
    // and the values 1, 2, 3, it is 6, the coefficient is 6 / 3 = 2, and 14 - 2 * 6 = 2 is left of
    // the squares.
    withOrthogonal[i] = products[i] - LongDot(orthogonalized[i].coefficients, withOrthogonal.data());
    coefficients[i] = withOrthogonal[i] / orthogonalized[i].squares;
    squares -= coefficients[i] * withOrthogonal[i];
  }
  const Terms terms = FindWeights(column);
  constexpr double kFewDigits = 1e-20, kManyTimes = 1e6;
  // Digits are lost if hardly anything is left of terms that are themselves far larger than the
  // column, as happens with large weights on nearly dependent columns. One such column is enough
  // to repeat the whole fit.
  hasLostDigits |= squares.high < kFewDigits * terms.all && terms.all > kManyTimes * products[place].high;
  DecideEstimate(column, terms, kLongRounding * terms.all);
}

PreciseFit::Terms PreciseFit::FindWeights(std::int32_t column) {
  const auto place = static_cast<std::size_t>(column);
  Numbers& weights = orthogonalized[place].weights;
  weights.assign(place + 1, {});
  weights.back() = {1};
  // Replaces orthogonalized columns by design columns, from the last to the first. Weight i is
  // final when its turn comes, as it changes only through later columns. Columns that don't take
  // part have weight 0, so their empty coefficients aren't read. A coefficient of 2 on the
  // intercept gives the weights (-2, 1).
  for (std::size_t i = place; i > 0; --i) {
    for (std::size_t k = 0; k < i && weights[i].high != 0; ++k)
      weights[k] -= weights[i] * orthogonalized[i].coefficients[k];
  }
  Terms terms;
  for (std::size_t i = 0; i <= place; ++i) {
    // The size of what cancels in the sum of squares. The weights (-2, 1) with sums of squares 3
    // and 14 give 12 + 14 = 26, of which 2 is left.
    const double term = weights[i].high * weights[i].high * problem.products[PackedPlace(i, i)].high;
    terms.all += term;
    if (problem.kinds[i] != PreciseProblem::Number) terms.ofClasses += term;
  }
  return terms;
}

// Decides whether an orthogonalized column gets an estimate.
void PreciseFit::DecideEstimate(std::int32_t column, const Terms& terms, double rounding) {
  Orthogonalized& its = orthogonalized[static_cast<std::size_t>(column)];
  const double squares = its.squares.high;
  its.scale = 0;
  its.lost = rounding / squares;
  // What is left of a dependent column counts as its error, which `Explain` uses as a tolerance.
  its.rounding = std::max(rounding, std::abs(squares));
  // Written as a negation so that NaN also ends here. Squares of exactly 0 mark a column that is
  // dependent within rounding; columns given up below keep theirs, and `HasAllColumns` tells them
  // apart by that.
  if (!(squares > kBeyondRounding * rounding)) return void(its.squares = {});
  // Little is left after class columns have been subtracted. Such a column still gets an estimate,
  // but the fit is marked as one that needs the precision.
  const bool isNearLevels = squares < kLittleLeft * terms.ofClasses;
  needsPrecision |= isNearLevels;
  // The response needs the check for rounding errors, but never an estimate or a scale.
  if (column == problem.columns) return;
  // Columns that are nearly dependent on other continuous variables count as dependent, as in any other fit.
  if (!keepsAll && !isNearLevels && squares <= kSingular * problem.VariationOf(column)) return;
  // After scaling, the sum of squares of each estimated column equals the weight of the problem.
  its.scale = std::sqrt(problem.weight / squares);
  estimated.push_back(column);
}

// Some columns of a design, orthogonalized with the class columns first. The response is the last one.
struct PreciseFit::Axes {
  std::vector<std::int32_t> columns;
  PreciseProblem sorted;
  std::optional<PreciseFit> fit{};

  Axes(const PreciseProblem& problem, std::span<const std::int32_t> wanted)
      : columns(wanted.begin(), wanted.end()),
        sorted{.columns = static_cast<std::int32_t>(columns.size()) - 1,
               .products = {},
               .kinds = std::vector<PreciseProblem::Kind>(columns.size())} {
    // The stable order keeps the response, which callers append, behind the other continuous
    // columns.
    std::stable_partition(columns.begin(), columns.end(), [&](std::int32_t column) {
      return problem.kinds[static_cast<std::size_t>(column)] != PreciseProblem::Number ||
             (column == 0 && problem.hasIntercept);
    });
    CheckCapacity(sorted.products, 4 * problem.products.size());  // including their fit and the vectors
    sorted.products = Sort(problem.products, columns.size());
    fit.emplace(PreciseFit(sorted));
  }

  DoubleDouble Length(std::size_t axis) const { return Root(fit->orthogonalized[axis].squares); }

  // Selects the products of the first columns in this order.
  Numbers Sort(std::span<const DoubleDouble> products, std::size_t count) const {
    Numbers found;
    for (std::size_t i = 0; i < count; ++i) {
      // Sorting can put a later design column first, so the place must be found for either order
      // of the two indices.
      for (std::size_t k = 0; k <= i; ++k)
        found.push_back(products[PackedShape().Place(columns[i], columns[k])]);
    }
    return found;
  }

  // Coordinates beyond the axes that determine a column are only rounding errors.
  Vector VectorOf(std::int32_t column) const {
    const auto place = static_cast<std::size_t>(std::ranges::find(columns, column) - columns.begin());
    Vector found{Numbers(columns.size())};
    const double own = kLongRounding * sorted.products[PackedPlace(place, place)].high;
    double behind = 0;
    // Goes from the column's own axis back to the first. The squares of the coordinates add up to
    // the sum of squares of the column, so those at the end are dropped until their total exceeds
    // the rounding error. The values 1, 2, 3 after an intercept have squared coordinates 12 and 2,
    // together 14.
    for (std::size_t k = place + 1; k-- > 0;) {
      if (fit->orthogonalized[k].squares.high == 0) continue;
      const DoubleDouble length =
          (k < place ? fit->orthogonalized[place].coefficients[k] : DoubleDouble{1}) * Length(k);
      behind += length.high * length.high;
      if (behind <= kBeyondRounding * own) continue;
      found.place[k] = length;
      // An axis that lost many digits itself makes the coordinates along it equally uncertain.
      found.rounding += own * fit->orthogonalized[k].lost;
    }
    return found;
  }

  // Indexed by column of the design; the response is the last one.
  std::vector<Vector> Vectors() const {
    std::vector<Vector> found(static_cast<std::size_t>(std::ranges::max(columns)) + 1);
    for (const std::int32_t column : columns) found[static_cast<std::size_t>(column)] = VectorOf(column);
    return found;
  }

  // The square of the error with which a column depends on others, because their values are rounded as in
  // 1.8 * celsius + 32; 0 for columns with an axis of their own. `roundings` are those of the columns.
  double RoundingOfDependence(std::size_t place, std::span<const double> roundings) const {
    if (fit->orthogonalized[place].squares.high != 0) return 0;
    double sum = 0;
    // In the example the weights are -32, -1.8 and 1, so the error is 32 * 32, 1.8 * 1.8 and 1
    // times the respective roundings. An intercept has exact values and adds nothing.
    for (std::size_t i = 0; i <= place; ++i) {
      const double weight = fit->orthogonalized[place].weights[i].high;
      sum += weight * weight * roundings[i];
    }
    return sum;
  }

  // The axes as linear combinations of the columns.
  std::vector<Numbers> Sums() const {
    std::vector<Numbers> sums(columns.size() - 1);
    for (std::size_t k = 0; k < sums.size(); ++k) {
      // Axes of dependent columns have length 0. They keep an empty combination, so that the
      // others retain their index.
      if (fit->orthogonalized[k].squares.high == 0) continue;
      for (const DoubleDouble& weight : fit->orthogonalized[k].weights) sums[k].push_back(weight / Length(k));
    }
    return sums;
  }
};

std::vector<PreciseFit::Vector> PreciseFit::FindVectors(const PreciseProblem& problem,
                                                        std::vector<std::int32_t> columns) {
  columns.push_back(problem.columns);
  const Axes axes(problem, columns);
  std::vector<Vector> found = axes.Vectors();
  std::vector<double> roundings;
  // In the order of the axes rather than of the design, as `RoundingOfDependence` expects.
  for (const std::int32_t column : axes.columns) {
    const double squares = HasRoundedValues(problem, column) ? problem.At(column, column).high : 0;
    roundings.push_back(kRounding * kRounding * squares);
  }
  for (std::size_t i = 0; i < columns.size(); ++i)
    found[static_cast<std::size_t>(axes.columns[i])].rounding += axes.RoundingOfDependence(i, roundings);
  return found;
}

void PreciseFit::OrthogonalizeByCoordinates(std::span<const std::int32_t> columns) {
  const auto found = std::make_shared<const Axes>(problem, columns);
  vectors = found->Vectors();
  axes = found;
  // The first pass has filled `estimated` and the coefficients. Both must be cleared, because a
  // column may now be judged differently.
  estimated.clear();
  for (const std::int32_t column : columns) {
    CheckBetweenSteps(std::ssize(problem.products));
    Orthogonalized& its = orthogonalized[static_cast<std::size_t>(column)];
    Numbers& vector = vectors[static_cast<std::size_t>(column)].place;
    std::ranges::fill(its.coefficients, DoubleDouble());
    for (const std::int32_t before : estimated) {
      const auto i = static_cast<std::size_t>(before);
      // Takes the coefficient from what is left of the vector after the previous steps, not from
      // the original, so that rounding errors don't accumulate. Vector i was orthogonalized in
      // place in its own turn.
      its.coefficients[i] = LongDot(vectors[i].place, vector.data()) / orthogonalized[i].squares;
      AddTimes(-its.coefficients[i], vectors[i].place, vector);
    }
    // A sum of squares of what is left, instead of a difference between large numbers as in
    // `Orthogonalize`. This is what recovers the lost digits.
    its.squares = LongDot(vector, vector.data());
    const Terms terms = FindWeights(column);
    double off = 0;
    // The error of each column enters with the square of its weight.
    for (std::size_t i = 0; i < its.weights.size(); ++i)
      off += its.weights[i].high * its.weights[i].high * vectors[i].rounding;
    DecideEstimate(column, terms, off);
  }
}

bool PreciseFit::HasAllColumns() const {
  // Given up means that more than rounding error was left, but too little for an estimate. The
  // response is excluded, since it has no scale in any case.
  const auto isGivenUp = [](const Orthogonalized& its) { return its.scale == 0 && its.squares.high > 0; };
  return std::none_of(orthogonalized.begin(), orthogonalized.end() - 1, isGivenUp);
}

bool PreciseFit::IsNearlyPerfect() const {
  if (!HasAllColumns()) return false;
  const double left = ErrorSS().high, all = problem.VariationOf(problem.columns);
  // Requires a small error that is still distinguishable from none.
  return left < kLittleLeft * all && left >= kNoError * std::min(all, 1.0);
}

LinearFit PreciseFit::OrthogonalFit() const {
  const std::int32_t n = problem.columns;
  LinearFit fit;
  fit.columns = n;
  fit.matrix.resize(problem.products.size());
  fit.isEstimated.assign(static_cast<std::size_t>(n), '0');
  for (const std::int32_t column : estimated) {
    const auto place = static_cast<std::size_t>(column);
    fit.isEstimated[place] = '1';
    // The scaled columns are orthogonal with sums of squares equal to the weight, so the inverse
    // is diagonal and the other elements stay 0.
    fit.Element(column, column) = 1 / problem.weight;
    // Scaling a column up makes its coefficient smaller by the same factor.
    fit.Element(n, column) = orthogonalized.back().coefficients[place].high / orthogonalized[place].scale;
  }
  fit.variation = problem.Variation();
  fit.rank = Rank();
  fit.totalSS = problem.VariationOf(n);
  fit.errorSS = fit.matrix.back() = ErrorSS().high;
  return fit;
}

LinearFit PreciseFit::Fit() const {
  LinearFit fit = OrthogonalFit();
  ToDesign(fit);
  for (const std::int32_t column : estimated) {
    // Replaces the estimates from `ToDesign`, which were computed in double precision. The
    // orthogonalized response is y minus the fitted values, so its weight for a column is the
    // negative estimate. Subtracting from 0 avoids a negative zero.
    fit.Element(fit.columns, column) =
        0 - orthogonalized.back().weights[static_cast<std::size_t>(column)].high;
  }
  return fit;
}

// Takes a fit of the scaled orthogonalized columns. It first undoes the scaling, then treats each
// orthogonalized column as a design column from which multiples of earlier ones were subtracted,
// which `Unshift` reverses.
void PreciseFit::ToDesign(LinearFit& fit) const {
  std::vector<ColumnShift> shifts;
  for (const std::int32_t column : estimated) {
    const Orthogonalized& its = Of(column);
    fit.Element(fit.columns, column) *= its.scale;
    for (const std::int32_t other : estimated) {
      if (other > column) break;
      fit.Element(column, other) *= its.scale * Of(other).scale;
      const double weight = its.weights[static_cast<std::size_t>(other)].high;
      // The weights (-2, 1) mean that the first column was subtracted 2 times, hence the opposite
      // sign.
      if (other < column && weight != 0) shifts.push_back({column, other, -weight});
    }
  }
  Unshift(fit, shifts);
  for (std::int32_t column = 0; column < problem.columns; ++column) {
    // Columns without weights didn't take part in the fit, so they aren't reported as dependent.
    if (!Of(column).weights.empty() && !IsEstimated(column)) fit.dependentColumns.push_back(Explain(column));
  }
}

// Tests of effects treat any coefficient as significant, and most are integers: rounds those that may be
// integers.
DependentColumn PreciseFit::Explain(std::int32_t column) const {
  const Orthogonalized& its = Of(column);
  std::vector<double> variances(its.coefficients.size()), coefficients;
  for (const std::int32_t before : estimated) {
    if (before > column) break;
    const Orthogonalized& other = Of(before);
    for (std::size_t i = 0; i < other.weights.size(); ++i) {
      // Adds up the diagonal of the inverse cross-products of the estimated columns before this
      // one. Multiplied by what is left of the column, it gives the squared error of a
      // coefficient.
      variances[i] += other.weights[i].high * other.weights[i].high / other.squares.high;
    }
  }
  for (std::size_t i = 0; i < variances.size(); ++i) {
    const double share = -its.weights[i].high, error = std::sqrt(its.rounding * variances[i]);
    const bool isWhole = std::abs(share - std::round(share)) <= error;
    // The test for 0 comes first. With an error of 1e-6, a share of 1e-9 becomes 0 and 0.9999999
    // becomes 1, while 1.8 is kept.
    coefficients.push_back(std::abs(share) <= error ? 0 : isWhole ? std::round(share) : share);
  }
  return {column, std::move(coefficients)};
}

std::vector<LongNumbers> PreciseFit::OrthogonalSums() const {
  std::vector<LongNumbers> sums(static_cast<std::size_t>(problem.columns));
  for (const std::int32_t column : estimated) {
    const auto place = static_cast<std::size_t>(column);
    // After a second pass, the combinations refer to the axes instead of the design columns.
    // Callers must then convert between the two with `Axes::Sums`.
    for (const DoubleDouble& weight : axes ? vectors[place].place : orthogonalized[place].weights)
      sums[place].push_back(weight * orthogonalized[place].scale);
    if (axes) sums[place].pop_back();  // the response
  }
  return sums;
}

LongNumbers PreciseFit::DesignParameters(std::span<const double> parameters) const {
  const auto addUp = [](std::span<const LongNumbers> sums, const auto& times) {
    LongNumbers found(sums.size());
    for (std::size_t i = 0; i < sums.size(); ++i) {
      for (std::size_t k = 0; k < sums[i].size(); ++k) found[k] += sums[i][k] * times[i];
    }
    return found;
  };
  // Parameters belong to the scaled orthogonalized columns. Each one is distributed over the
  // columns that its combination contains.
  LongNumbers found = addUp(OrthogonalSums(), parameters);
  if (!axes) return found;
  const LongNumbers sorted = addUp(axes->Sums(), found);
  std::ranges::fill(found, DoubleDouble());
  // The axes use their own order of columns, so the results return to their places in the design.
  // Columns that don't take part remain 0.
  for (std::size_t i = 0; i < sorted.size(); ++i)
    found[static_cast<std::size_t>(axes->columns[i])] = sorted[i];
  return found;
}

std::vector<double> PreciseFit::OrthogonalSlopes(std::span<const DoubleDouble> slopes) const {
  LongNumbers along(slopes.begin(), slopes.end());
  // Slopes transform the opposite way to parameters: the slope along a combination is the
  // combination of the slopes. With axes, this goes from the design to the axes and then to the
  // orthogonalized columns.
  if (axes) {
    LongNumbers sorted;
    for (const std::int32_t column : std::span(axes->columns).first(axes->columns.size() - 1))
      sorted.push_back(slopes[static_cast<std::size_t>(column)]);
    along.clear();
    for (const LongNumbers& axis : axes->Sums()) along.push_back(LongDot(axis, sorted.data()));
  }
  std::vector<double> found;
  for (const LongNumbers& sum : OrthogonalSums()) found.push_back(LongDot(sum, along.data()).high);
  return found;
}

std::vector<double> PreciseFit::OrthogonalCurvatures(std::span<const DoubleDouble> curvatures) const {
  LongNumbers along;
  // Both indices of the packed matrix are transformed, first to the axes if there are any. The
  // response is left out, as it has no parameter.
  if (axes) along = ProductsOfSums(axes->Sums(), axes->Sort(curvatures, axes->columns.size() - 1));
  std::vector<double> found;
  for (const DoubleDouble& each : ProductsOfSums(OrthogonalSums(), axes ? along : curvatures))
    found.push_back(each.high);
  return found;
}

// The reverse of the other conversions: expresses each design column by the scaled orthogonalized
// ones, using the coefficients instead of the weights.
PreciseProblem PreciseFit::DesignProblem(const LeastSquaresProblem& problemOfOrthogonal) const {
  std::vector<LongNumbers> sums(static_cast<std::size_t>(problemOfOrthogonal.columns) + 1);
  for (std::size_t column = 0; column < sums.size(); ++column) {
    LongNumbers& its = sums[column];
    // From the place of the response on, columns weren't transformed and are copied with a
    // coefficient of 1.
    const bool isFurther = column + 1 >= orthogonalized.size();
    // An empty combination makes the products of a column without an estimate 0.
    if (!isFurther && orthogonalized[column].scale == 0) continue;
    its.resize(column + 1);
    its.back() = {1};
    for (std::size_t i = 0; i <= column && !isFurther; ++i) {
      if (orthogonalized[i].scale == 0) continue;
      // A column contains itself once and column i by its coefficient, both divided by the scale.
      // A coefficient of 2 on a column with scale 0.5 becomes 4.
      its[i] = (i < column ? orthogonalized[column].coefficients[i] : its[i]) /
               DoubleDouble{orthogonalized[i].scale};
    }
  }
  LongNumbers products;
  for (const double product : problemOfOrthogonal.products) products.push_back({product});
  PreciseProblem found{problemOfOrthogonal.columns, ProductsOfSums(sums, products), problem.hasIntercept,
                       problem.kinds};
  found.kinds.resize(sums.size());
  return found;
}

}  // namespace zolt
