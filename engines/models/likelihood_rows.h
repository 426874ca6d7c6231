// Evaluates the likelihood of models over rows. The design of the rows is collected once; each pass then
// computes the likelihood at given parameters and its derivatives.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "engines/models/class_columns.h"
#include "engines/models/model_sums.h"
#include "engines/models/observation_layout.h"
#include "numeric/likelihood/family.h"
#include "scan/dense_scan.h"

namespace zolt {

// The parameters at which the likelihood of a model is evaluated.
struct LikelihoodPoint {
  std::span<const double> parameters{};  // by column of the model, after their shifts; empty: not requested
  double scale = 1;
  bool isPreliminary = false;  // see LikelihoodOf

  // Appends the point to a list of numbers, or removes the first one from it.
  void AppendTo(std::vector<double>& points) const;
  static LikelihoodPoint TakeFrom(std::span<const double>& points);
};

// The log-likelihood at a point and its derivatives by the parameters.
struct LikelihoodSums {
  double rows = 0;
  double value = 0;  // missing if the parameters aren't possible
  double scaleSlope = 0, scaleCurvature = 0;
  std::span<const double> slopes{}, mixed{};  // `mixed` are derivatives by a parameter and the scale
  std::span<const double> curvatures{};       // packed
  PackedShape shape{};                        // of the curvatures
};

class LikelihoodRows {
 public:
  // `groups` has a model for each group, and `shifts` those of all models one after another. All arguments
  // must outlive this object and be the same in all processes.
  LikelihoodRows(RequestContext& ccx, const ModelDesign& design, const ClassColumns& classColumns,
                 std::span<const double> shifts, const Family& itsFamily, const GroupKeys& groups);

  // Computes the sums of the models at their points, using one row in `part`. Collective.
  Status Find(std::span<const LikelihoodPoint> points, std::size_t part);
  // The sums of a model that had a point in the last pass.
  LikelihoodSums Of(std::size_t model) const;

 private:
  ThreadPool& pool;
  const Family& family;
  const ObservationLayout layout;
  // By model.
  std::vector<std::size_t> columns;
  std::vector<PackedShape> shapes;
  std::vector<std::size_t> places;  // position in `sums`
  std::vector<double> sums;
  DenseScan rows;
};

// The same for the rows of a single group in the memory of one thread.
class LikelihoodOfGroup {
 public:
  LikelihoodOfGroup(const Family& family, const ObservationLayout& itsLayout);
  ~LikelihoodOfGroup();

  // Replaces the previous group. `rows` is the exact number of rows that will be added.
  void Begin(std::size_t rows, const std::vector<ClassColumns::Cells>* cells);
  void Add(const BufferedObservation& row);
  // Like LikelihoodRows. The sums are valid until the next call.
  LikelihoodSums Find(const LikelihoodPoint& point, std::size_t part);

 private:
  struct Evaluation;

  const ObservationLayout layout;
  std::size_t stride = 0, count = 0;
  std::vector<double> numbers;
  std::vector<std::uint32_t> levels;
  std::unique_ptr<Evaluation> evaluation;
};

}  // namespace zolt
