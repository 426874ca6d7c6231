// Passes over the rows of some models that add up with twice the digits, and take nothing off the columns.
#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <vector>

#include "engines/models/model_sums.h"
#include "numeric/linear/double_double.h"
#include "scan/scan.h"

namespace zolt {

// Of one model, as LikelihoodSums has them. Of least squares the same places hold the weights of the rows,
// the squares of the response, its products with the columns and those of the columns.
class PreciseSums {
 public:
  enum Total : std::size_t { kRows, kValue, kScaleSlope, kScaleCurvature, kTotals };

  // What a row adds: to the totals, and times the values of one column or two to the others.
  struct Terms {
    DoubleDouble totals[kTotals]{};
    DoubleDouble slope{};
    double mixed = 0, curvature = 0;
  };
  struct Value {
    std::size_t column;
    double value;
  };

  void Add(const Terms& terms, std::span<const Value> row);  // whose columns ascend
  void Merge(std::span<const DoubleDouble> other);
  const std::vector<DoubleDouble>& All() const { return sums; }

  DoubleDouble Of(Total total) const { return At(total); }
  // Of columns as DesignColumns::from tells them.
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

  std::vector<DoubleDouble> sums;  // as far as rows have come
};

class PrecisePasses {
 public:
  // `groups` have a model each. Least squares have no `start`. All stay the caller's and are the same in all
  // processes.
  PrecisePasses(RequestContext& ccx, const ModelDesign& design, const ClassColumns& columns,
                const GroupKeys& groups, const SearchStart* start);

  // What a pass is asked for: the points of one model after the other, with their parameters by the columns.
  // A model without any is left out. With no points at all it is least squares, or the start of searches.
  static void AddPoint(std::span<const DoubleDouble> parameters, std::span<const std::size_t> from,
                       double scale, std::vector<double>& asked);
  // The process that talks to the client gets the sums. Collective.
  Status Find(std::span<const double> asked);
  const PreciseSums& Of(std::uint32_t model) { return found[model]; }

 private:
  class Reader;
  struct Pass;

  RequestContext& ccx;
  const ModelDesign& design;
  const ClassColumns& columns;
  const GroupKeys& groups;
  const SearchStart* const start;
  std::vector<std::span<const double>> points;  // the scale, then both parts of each parameter
  std::map<std::uint32_t, PreciseSums> found;
};

}  // namespace zolt
