// Least squares with twice the digits, for columns that the levels of classes nearly explain: what is left of
// them is lost in cross-products of doubles.
//
// Each column is freed from those before it. The orthogonal columns that come of it span what the design
// does and are all of one size, so that doubles will do for whatever is worked out in their terms.
//
// Where numbers stand before the classes that nearly explain them, the losses of several columns multiply.
// Then all are first given coordinates along columns that are freed with the classes in front, and are freed
// as such vectors, which loses half as many digits as products do. Whatever searches learn in products passes
// through these coordinates, too.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "numeric/linear/double_double.h"
#include "numeric/linear/least_squares.h"

namespace zolt {

// Where less than this part is left of a sum of squares, half of the digits of a double are gone.
inline constexpr double kLittleLeft = 1e-7;

// So many times what rounding is likely to leave surely is something.
inline constexpr double kBeyondRounding = 1e4;

struct PreciseProblem {
  enum Kind : char { Number, Slope, Level };

  std::int32_t columns = 0;            // without the response
  std::vector<DoubleDouble> products;  // packed, with the response as the last row
  bool hasIntercept = false;           // in column 0
  std::vector<Kind> kinds{};           // of the columns, and of the response
  double weight = 1;                   // of all rows

  const DoubleDouble& At(std::int64_t i, std::int64_t j) const { return products[PackedShape().Place(i, j)]; }
  // As LinearFit has it.
  double VariationOf(std::int32_t column) const;
  std::vector<double> Variation() const;
};

class PreciseFit {
 public:
  using Numbers = std::vector<DoubleDouble>;
  // By orthogonal axes of length 1.
  struct Vector {
    Numbers place{};
    double rounding = 0;  // the square of what it may be off
  };
  // Of some columns, in the places that they have in the design, and of the response behind them. The axes
  // are these columns, freed in their order but with those of classes in front.
  static std::vector<Vector> FindVectors(const PreciseProblem& problem, std::vector<std::int32_t> columns);

  // As for FitLeastSquares. The problem stays the caller's.
  PreciseFit(const PreciseProblem& itsProblem, std::span<const ColumnRange> wanted);

  // Whether classes leave so little of a column or of the response that these digits were needed.
  bool IsDelicate() const { return isDelicate; }
  // The same for what all columns leave of the response, unless that counts as nothing.
  bool IsNearlyPerfect() const;
  bool IsEstimated(std::int32_t column) const { return Of(column).scale > 0; }
  std::int32_t Rank() const { return static_cast<std::int32_t>(estimated.size()); }
  DoubleDouble ErrorSS() const { return freed.back().squares; }
  LinearFit Fit() const;

  // For searches that run in terms of the orthogonal columns. Each has the place of the one that it comes
  // from.
  LinearFit OrthogonalFit() const;
  // The parameters of the design that predict the same.
  Numbers DesignParameters(std::span<const double> parameters) const;
  // Of derivatives by those, first and packed second ones.
  std::vector<double> OrthogonalSlopes(std::span<const DoubleDouble> slopes) const;
  std::vector<double> OrthogonalCurvatures(std::span<const DoubleDouble> curvatures) const;
  // The same for the estimated columns of the design. It may have further columns, which stay what they are.
  PreciseProblem DesignProblem(const LeastSquaresProblem& orthogonal) const;
  void ToDesign(LinearFit& fit) const;

 private:
  struct Freed {
    Numbers weights;       // of the columns of the design in it, the last one 1; none if it isn't wanted
    Numbers shares;        // that freed columns before it had in it
    DoubleDouble squares;  // what is left
    double rounding = 0;   // of that
    double lost = 0;       // the part of it that may be rounding
    double scale = 0;      // that makes an orthogonal column of it; 0 where others explain it
  };

  struct Axes;

  // All columns in their order, of which none is given up that has anything left.
  explicit PreciseFit(const PreciseProblem& itsProblem);

  const Freed& Of(std::int32_t column) const { return freed[static_cast<std::size_t>(column)]; }
  void Free(std::int32_t column);
  // How large the terms are that cancel out in a freed column: all, and those of classes.
  struct Terms {
    double all = 0, ofClasses = 0;
  };
  Terms FindWeights(std::int32_t column);
  void Judge(std::int32_t column, const Terms& terms, double rounding);
  void FreeByCoordinates(std::span<const std::int32_t> columns);
  // The orthogonal columns, as sums of those of the design or of the axes.
  std::vector<Numbers> OrthogonalSums() const;
  ExplainedColumn Explain(std::int32_t column) const;

  const PreciseProblem& problem;
  std::vector<Freed> freed;  // the columns, then the response
  std::vector<std::int32_t> estimated;
  std::shared_ptr<const Axes> axes;  // where columns were freed by coordinates
  std::vector<Vector> vectors;       // of the freed columns there
  bool isDelicate = false;
  bool isTangled = false;  // a column was freed from others that had lost most of their digits themselves
  bool keepsAll = false;
};

}  // namespace zolt
