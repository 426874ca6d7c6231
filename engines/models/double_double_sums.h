// Passes over the rows of some models that sum in double-double arithmetic and subtract no shifts or origins.
#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <vector>

#include "engines/models/likelihood_rows.h"
#include "engines/models/model_sums.h"
#include "numeric/linear/double_double.h"
#include "scan/scan.h"

namespace zolt {

// The sums of one model, like LikelihoodSums. For least squares the same elements contain the weights of
// rows, the squared response, its products with the columns, and the products of columns.
class PreciseSums {
 public:
  enum Total : std::size_t { kRows, kValue, kScaleSlope, kScaleCurvature, kTotals };

  // The terms of a row: for the totals, and factors for the values of a column or the products of two
  // columns.
  struct Terms {
    DoubleDouble totals[kTotals]{};
    DoubleDouble slope{};
    double mixed = 0, curvature = 0;
  };
  struct Value {
    std::size_t column;
    double value;
  };

  void Add(const Terms& terms, std::span<const Value> row);  // `row` is sorted by column
  void Merge(std::span<const DoubleDouble> other);
  const std::vector<DoubleDouble>& All() const { return sums; }

  DoubleDouble Of(Total total) const { return At(total); }
  // For columns given by DesignColumns::from.
  std::vector<DoubleDouble> Slopes(std::span<const std::size_t> from) const { return OfEach(from, kSlope); }
  std::vector<DoubleDouble> Mixed(std::span<const std::size_t> from) const { return OfEach(from, kMixed); }
  std::vector<DoubleDouble> Curvatures(std::span<const std::size_t> from) const;

 private:
  enum OfColumn : std::size_t { kSlope, kMixed, kProducts };
  static std::size_t FirstOf(std::size_t column) {
    return kTotals + kProducts * column + PackedPlace(column, 0);
  }

  void Grow(std::size_t count);
  DoubleDouble At(std::size_t place) const { return place < sums.size() ? sums[place] : DoubleDouble(); }
  std::vector<DoubleDouble> OfEach(std::span<const std::size_t> from, OfColumn what) const;

  std::vector<DoubleDouble> sums;  // grows with the columns that occur
};

// Computes the sums of several models in each pass over the rows.
class PrecisePasses {
 public:
  // `groups` has a model for each group. `start` is null for least squares. All arguments must outlive this
  // object and be the same in all processes.
  PrecisePasses(RequestContext& ccx, const ModelDesign& design, const ClassColumns& columns,
                const GroupKeys& groups, const SearchStart* start);

  // Appends the point of a model to a query, but with these parameters, in the order of the columns. Models
  // with an empty point are skipped. An empty query computes the sums for least squares or for the start of
  // searches.
  static void AddPoint(LikelihoodPoint point, std::span<const DoubleDouble> parameters,
                       std::span<const std::size_t> from, std::vector<double>& requested);
  // The coordinator gets the sums. Collective.
  Status Find(std::span<const double> requested);
  const PreciseSums& Of(std::uint32_t model) { return found[model]; }

 private:
  class Reader;
  struct Pass;

  RequestContext& ccx;
  const ModelDesign& design;
  const ClassColumns& columns;
  const GroupKeys& groups;
  const SearchStart* const start;
  std::vector<LikelihoodPoint> points;  // with the high and low part of each parameter
  std::map<std::uint32_t, PreciseSums> found;
};

}  // namespace zolt
