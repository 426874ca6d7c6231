// The rows of models whose parameters are searched for by their likelihood. They are gathered once, as the
// design has them; then each pass over them tells how likely some parameters are, and where likelier ones
// are.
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

struct LikelihoodPoint {
  std::span<const double>
      parameters{};  // by the columns of the model, after their shifts. Empty: none is wanted
  double scale = 1;
};

// What rows tell of a point: the logarithm of the likelihood and its derivatives by the parameters.
struct LikelihoodSums {
  double rows = 0;
  double value = 0;  // missing when the parameters can't be right
  double scaleSlope = 0, scaleCurvature = 0;
  std::span<const double> slopes{}, mixed{};  // the latter by the scale, too
  std::span<const double> curvatures{};       // packed
  PackedShape shape{};                        // of these
};

class LikelihoodRows {
 public:
  // `groups` have a model each, and `shifts` those of one model after the other. All arguments stay the
  // caller's and are the same in all processes.
  LikelihoodRows(RequestContext& ccx, const ModelDesign& design, const ClassColumns& classColumns,
                 std::span<const double> shifts, const Family& itsFamily, const GroupKeys& groups);

  // Finds the sums of the models at their points, from one row in `part`. Collective.
  Status Find(std::span<const LikelihoodPoint> points, std::size_t part);
  // Of a model that had a point in the last pass.
  LikelihoodSums Of(std::size_t model) const;

 private:
  WorkerPool& pool;
  const Family& family;
  const ObservationLayout layout;
  // Of the models.
  std::vector<std::size_t> columns;
  std::vector<PackedShape> shapes;
  std::vector<std::size_t> places;  // of these among the sums
  std::vector<double> sums;
  DenseScan rows;
};

// The rows of a single group, which one thread has at hand.
class LikelihoodOfGroup {
 public:
  LikelihoodOfGroup(const Family& family, const ObservationLayout& itsLayout);
  ~LikelihoodOfGroup();

  // Forgets those of the last group. There will be as many as that.
  void Begin(std::size_t rows, const std::vector<ClassColumns::Cells>* cells);
  void Add(const KeptObservation& row);
  // As LikelihoodRows does. The sums last until the next call.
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
