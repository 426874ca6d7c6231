#include "numeric/linear/precise_tests.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "host/api/missing.h"
#include "numeric/linear/sums.h"

namespace zolt {
namespace {

// Relative to the sum of squares of a column. The axes have errors of this size if many of them are nearly
// dependent.
constexpr double kLeastPart = 1e-39;

using LongRow = PreciseFit::Numbers;
using LongRows = std::vector<LongRow>;

DoubleDouble LongDot(const LongRow& a, const LongRow& b, std::size_t count) {
  DoubleDouble sum;
  for (std::size_t i = 0; i < count; ++i) sum += a[i] * b[i];
  return sum;
}

void SubtractLong(LongRow& from, const DoubleDouble& factor, const LongRow& row) {
  for (std::size_t i = 0; i < row.size(); ++i) from[i] -= factor * row[i];
}

void Divide(LongRow& row, const DoubleDouble& length) {
  for (DoubleDouble& each : row) each = each / length;
}

// Columns orthogonalized against the preceding ones, if anything remains.
class OrthogonalizedColumns {
 public:
  void Add(const PreciseFit::Vector& column) {
    constexpr double kLittle = 1e-4;
    CheckBetweenSteps(std::ssize(orthogonal));
    LongRow left = column.place;
    std::vector<double> weights(roundings.size());  // weights of all columns in the remainder
    weights.push_back(1);
    roundings.push_back(column.rounding);
    DoubleDouble squares = LongDot(left, left, left.size());
    const double least = kLeastPart * squares.high;
    for (double before = HUGE_VAL; squares.high > least && !(squares.high > kLittle * before);) {
      before = squares.high;  // if little remains, repeat the step because of rounding errors
      for (const OrthogonalColumn& each : orthogonal) {
        const DoubleDouble share = LongDot(each.place, left, left.size());
        SubtractLong(left, share, each.place);
        for (std::size_t i = 0; i < each.weights.size(); ++i) weights[i] -= share.high * each.weights[i];
      }
      squares = LongDot(left, left, left.size());
    }
    double rounding = 0;
    for (std::size_t i = 0; i < weights.size(); ++i) rounding += weights[i] * weights[i] * roundings[i];
    if (!(squares.high > std::max(kBeyondRounding * rounding, least))) return;
    Divide(left, Root(squares));
    for (double& weight : weights) weight /= std::sqrt(squares.high);
    orthogonal.push_back({std::move(left), std::move(weights)});
  }
  std::size_t Size() const { return orthogonal.size(); }
  // The coefficients of the columns for an orthogonalized one.
  LongRow CoefficientsIn(std::span<const PreciseFit::Vector* const> columns, std::size_t of) const {
    LongRow coefficients;
    for (const PreciseFit::Vector* const each : columns)
      coefficients.push_back(LongDot(orthogonal[of].place, each->place, each->place.size()));
    return coefficients;
  }

 private:
  // A column that was orthogonalized and scaled to length 1.
  struct OrthogonalColumn {
    LongRow place;  // of length 1
    std::vector<double> weights;
  };
  std::vector<OrthogonalColumn> orthogonal;
  std::vector<double> roundings;
};

// Gram-Schmidt orthonormalization by the first `count` numbers, beginning with the longest row. Also
// orthogonalizes `others` against the rows.
void MakeOrthonormal(LongRows& rows, std::size_t count, LongRows* others = nullptr) {
  const auto squares = [count](const LongRow& row) { return LongDot(row, row, count); };
  for (auto next = rows.begin(); next != rows.end(); ++next) {
    CheckBetweenSteps(std::ssize(rows));
    std::iter_swap(next, std::ranges::max_element(next, rows.end(), {},
                                                  [&](const LongRow& row) { return squares(row).high; }));
    if (!(squares(*next).high > 0)) return;
    Divide(*next, Root(squares(*next)));
    const auto orthogonalize = [&](LongRow& row) { SubtractLong(row, LongDot(row, *next, count), *next); };
    std::for_each(next + 1, rows.end(), orthogonalize);
    if (others) std::ranges::for_each(*others, orthogonalize);
  }
}

// Indexed by column of the design. Levels are the best axes, since they have no rounding errors.
std::vector<PreciseFit::Vector> VectorsOf(const PreciseProblem& problem, std::vector<std::int32_t> columns) {
  std::ranges::stable_sort(columns, std::greater(), [&](std::int32_t column) {
    const bool isIntercept = problem.hasIntercept && column == 0;
    return isIntercept ? problem.Level : problem.kinds[static_cast<std::size_t>(column)];
  });
  return PreciseFit::FindVectors(problem, std::move(columns));
}

// The sum of squares of functions of the parameters after orthogonalizing them against others. A row consists
// of its weights, the value, and the coefficients of the independent errors.
double SumOfSquares(LongRows tested, LongRows others, std::size_t weights) {
  MakeOrthonormal(others, weights, &tested);
  for (LongRow& row : tested) {
    std::rotate(row.begin(), row.begin() + static_cast<std::ptrdiff_t>(weights) + 1, row.end());
  }
  MakeOrthonormal(tested, tested.size() + others.size());
  double sum = 0;
  for (const LongRow& row : tested) sum += row.back().high * row.back().high;
  return std::isfinite(sum) ? sum : kMissing;
}

}  // namespace

// Each orthogonalized column defines a function of the parameters: the weight of each column is its
// coefficient for the orthogonalized one, and the value is the coefficient of the response. The errors of
// these functions are independent and have the same size. If the tested effect and those that contain it come
// last, their functions involve no other effects; they are then orthogonalized against the functions of the
// containing effects.
std::optional<HypothesisTest> TestPrecisely(const PreciseProblem& problem,
                                            std::span<const TestedEffect> effects, std::int32_t rank) {
  std::vector<std::int32_t> columns;
  std::vector<std::size_t> ends;
  for (const EffectRelation relation :
       {EffectRelation::Other, EffectRelation::Tested, EffectRelation::Contains}) {
    for (const TestedEffect& each : effects) {
      for (std::int32_t i = each.columns.first; i < each.columns.End() && each.relation == relation; ++i)
        columns.push_back(i);
    }
    ends.push_back(columns.size());
  }
  constexpr std::size_t kMostColumns = 150;
  if (columns.size() > kMostColumns) return {};
  const std::vector<PreciseFit::Vector> vectors = VectorsOf(problem, columns);
  OrthogonalizedColumns orthogonal;
  std::vector<std::size_t> ranks;
  for (std::size_t i = 0; const std::size_t end : ends) {
    for (; i < end; ++i) orthogonal.Add(vectors[static_cast<std::size_t>(columns[i])]);
    ranks.push_back(orthogonal.Size());
  }
  if (std::cmp_not_equal(ranks[2], rank)) return {};
  if (ranks[0] == ranks[1]) return HypothesisTest{0, kMissing};

  std::vector<const PreciseFit::Vector*> weighed;
  for (std::size_t i = ends[1]; i < ends[2]; ++i)
    weighed.push_back(&vectors[static_cast<std::size_t>(columns[i])]);
  const std::size_t count = weighed.size(), errors = ranks[2] - ranks[0];
  weighed.push_back(&vectors.back());
  LongRows tested, containing;
  for (std::size_t i = ranks[0]; i < ranks[2]; ++i) {
    LongRow& row = (i < ranks[1] ? tested : containing).emplace_back(orthogonal.CoefficientsIn(weighed, i));
    row.resize(count + 1 + errors);
    row[count + 1 + i - ranks[0]] = {1};
  }
  return HypothesisTest{static_cast<double>(tested.size()),
                        SumOfSquares(std::move(tested), std::move(containing), count)};
}

}  // namespace zolt
