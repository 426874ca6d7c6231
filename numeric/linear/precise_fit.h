// Least squares in double-double precision, for columns that are nearly determined by the levels of classes:
// cross-products of doubles would lose their remaining variation.
//
// Each column is orthogonalized against the preceding ones. The resulting columns span the same space and
// have the same magnitude, so that further computations can use doubles.
//
// If continuous columns precede the classes that nearly determine them, the losses of several columns
// multiply. Then all columns are first expressed as coordinates along axes that were orthogonalized with the
// classes first, and orthogonalized as such vectors, which loses half as many digits as cross-products do.
// Searches in terms of cross-products are converted to these coordinates, too.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "numeric/linear/double_double.h"
#include "numeric/linear/least_squares.h"

namespace zolt {

// If the remaining fraction of a sum of squares is smaller, half of the digits of a double are lost.
inline constexpr double kLittleLeft = 1e-7;

// A value is certainly significant if it exceeds its typical rounding error by this factor.
inline constexpr double kBeyondRounding = 1e4;

// Cross-products of the columns and the response.
struct PreciseProblem {
  enum Kind : char { Number, Slope, Level };

  std::int32_t columns = 0;            // without the response
  std::vector<DoubleDouble> products;  // packed, with the response as the last row
  bool hasIntercept = false;           // in column 0
  std::vector<Kind> kinds{};           // of the columns and the response
  double weight = 1;                   // sum over all rows

  const DoubleDouble& At(std::int64_t i, std::int64_t j) const { return products[PackedShape().Place(i, j)]; }
  // See LinearFit.
  double VariationOf(std::int32_t column) const;
  std::vector<double> Variation() const;
};

// A linear model fitted in double-double precision.
class PreciseFit {
 public:
  using Numbers = std::vector<DoubleDouble>;
  // Coordinates along orthonormal axes.
  struct Vector {
    Numbers place{};
    double rounding = 0;  // square of the possible error
  };
  // The coordinates of some columns, indexed by column of the design, and of the response as the last one.
  // The axes are these columns, orthogonalized in their order but with class columns first.
  static std::vector<Vector> FindVectors(const PreciseProblem& problem, std::vector<std::int32_t> columns);

  // See FitLeastSquares. The caller owns the problem.
  PreciseFit(const PreciseProblem& itsProblem, std::span<const ColumnRange> wanted);

  // Whether classes determine a column or the response so closely that this precision was necessary.
  bool NeedsPrecision() const { return needsPrecision; }
  // Whether the same applies to the residual of the response, unless it is insignificant.
  bool IsNearlyPerfect() const;
  // Whether all columns have an estimate except those that depend exactly on others. Columns that nearly do
  // may have one in a fit that centres them within levels.
  bool HasAllColumns() const;
  bool IsEstimated(std::int32_t column) const { return Of(column).scale > 0; }
  std::int32_t Rank() const { return static_cast<std::int32_t>(estimated.size()); }
  DoubleDouble ErrorSS() const { return orthogonalized.back().squares; }
  LinearFit Fit() const;

  // For optimizations in terms of the orthogonal columns, each of which has the index of its original column.
  LinearFit OrthogonalFit() const;
  // Converts parameters to those of the design with the same predictions.
  Numbers DesignParameters(std::span<const double> parameters) const;
  // Convert first derivatives, and packed second ones, by parameters of the design.
  std::vector<double> OrthogonalSlopes(std::span<const DoubleDouble> slopes) const;
  std::vector<double> OrthogonalCurvatures(std::span<const DoubleDouble> curvatures) const;
  // Convert results to the estimated columns of the design. There may be further columns, which aren't
  // changed.
  PreciseProblem DesignProblem(const LeastSquaresProblem& problemOfOrthogonal) const;
  void ToDesign(LinearFit& fit) const;

 private:
  // A column orthogonalized against the preceding ones.
  struct Orthogonalized {
    // Of the columns of the design, the last of which is 1; empty if the column doesn't take part.
    Numbers weights;
    Numbers coefficients;  // coefficients of the preceding orthogonalized columns
    DoubleDouble squares;  // remaining sum of squares
    double rounding = 0;   // its rounding error
    double lost = 0;       // fraction of it that may be a rounding error
    double scale = 0;      // normalizes the column; 0 if it depends on others
  };

  // See `Vector`.
  struct Axes;

  // Processes all columns in their order, and drops none that has any remaining variation.
  explicit PreciseFit(const PreciseProblem& itsProblem);

  const Orthogonalized& Of(std::int32_t column) const {
    return orthogonalized[static_cast<std::size_t>(column)];
  }
  void Orthogonalize(std::int32_t column);
  // Magnitude of the terms that cancel in an orthogonalized column: all of them, and those of classes.
  struct Terms {
    double all = 0, ofClasses = 0;
  };
  Terms FindWeights(std::int32_t column);
  void DecideEstimate(std::int32_t column, const Terms& terms, double rounding);
  void OrthogonalizeByCoordinates(std::span<const std::int32_t> columns);
  // The orthogonal columns as linear combinations of those of the design or of the axes.
  std::vector<Numbers> OrthogonalSums() const;
  DependentColumn Explain(std::int32_t column) const;

  const PreciseProblem& problem;
  std::vector<Orthogonalized> orthogonalized;  // the columns, then the response
  std::vector<std::int32_t> estimated;
  std::shared_ptr<const Axes> axes;  // if columns were orthogonalized by coordinates
  std::vector<Vector> vectors;       // of the orthogonalized columns, by coordinates
  bool needsPrecision = false;
  // Whether a column was orthogonalized against others that had lost most of their digits.
  bool hasLostDigits = false;
  bool keepsAll = false;
};

}  // namespace zolt
