#include "engines/models/likelihood_rows.h"

#include <algorithm>
#include <numeric>

#include "host/api/clones.h"
#include "numeric/likelihood/vectorized.h"
#include "numeric/linear/cross_products.h"
#include "numeric/linear/sums.h"
#include "numeric/linear/vectors.h"

namespace zolt {
namespace {

using Layout = ObservationLayout;
using Numbers = RowValues::Numbers;

// Reads the design of rows. Not thread-safe.
class DesignFinder {
 public:
  DesignFinder(const ModelDesign& design, const ClassColumns& columns, std::span<const double> itsShifts,
               const Layout& itsLayout, const GroupKeys& itsGroups)
      : shifts(itsShifts),
        layout(itsLayout),
        models(itsGroups.Size()),
        groups(itsGroups),
        rows(design, columns) {}

  void operator()(const SelectedRows& some, double* numbers, std::uint32_t* levels) {
    rows.Read(some);
    rows.Shift();
    const std::size_t count = rows.Size();
    const RowValues& values = rows.values;
    groups.Find(some, levels);
    for (std::size_t i = 0; i < count; ++i) {
      if (levels[i] >= models || values.flags[i] != 0) levels[i] = DenseColumns::kNoLevel;
    }
    const auto put = [&](std::size_t place, const Numbers& column, double shift) {
      double* const to = numbers + place * SelectedRows::kMost;
      for (std::size_t i = 0; i < count; ++i) to[i] = column[i] - shift;
    };
    const auto putIf = [&](std::size_t place, const Numbers& column) {
      if (place != Layout::kNone) put(place, column, 0);
    };
    put(layout.response, values.response, 0);
    putIf(layout.weight, values.weight);
    putIf(layout.frequency, values.frequency);
    putIf(layout.trials, values.trials);
    putIf(layout.offset, values.offset);
    for (std::size_t i = 0; i < layout.plainCount; ++i) {
      put(layout.plain + i, rows.Plain()[i], models == 1 ? shifts[i + 1] : 0);
      double* const to = numbers + (layout.plain + i) * SelectedRows::kMost;
      for (std::size_t row = 0; row < count && models > 1; ++row) {
        if (levels[row] < models) to[row] -= shifts[levels[row] * (layout.plainCount + 1) + i + 1];
      }
    }
    for (std::size_t i = 0; i < layout.classCount; ++i) {
      put(layout.classes + i, rows.Classes()[i], 0);
      std::copy_n(rows.ClassPlaces()[i].begin(), count, levels + (i + 1) * SelectedRows::kMost);
    }
  }

 private:
  const std::span<const double> shifts;
  const Layout layout;
  const std::size_t models;
  GroupKeys groups;
  DesignRows rows;
};

// The sums of one model within the array of all.
struct SumsAt {
  static constexpr std::size_t kTotals = 4;
  static std::size_t Length(std::size_t columns, const PackedShape& shape) {
    return kTotals + 2 * columns + LengthOf(columns, shape);
  }
  static std::size_t LengthOf(std::size_t columns, const PackedShape& shape) {  // of the curvatures
    return static_cast<std::size_t>(shape.Row(static_cast<std::int64_t>(columns)));
  }

  const PackedShape& shape;
  double &rows, &value, &scaleSlope, &scaleCurvature;
  double *slopes, *mixed, *curvatures;

  SumsAt(double* numbers, std::size_t columns, const PackedShape& itsShape)
      : shape(itsShape),
        rows(numbers[0]),
        value(numbers[1]),
        scaleSlope(numbers[2]),
        scaleCurvature(numbers[3]),
        slopes(numbers + kTotals),
        mixed(slopes + columns),
        curvatures(mixed + columns) {}
};

ZOLT_CLONES void AddTimes(double factor, const double* column, std::size_t count, double* sums) {
  for (std::size_t i = 0; i < count; ++i) sums[i] += factor * column[i];
}
ZOLT_CLONES double Dot(const double* x, const double* y, std::size_t count) {
  return SumOver(0, static_cast<std::int64_t>(count), [=](std::int64_t i) { return x[i] * y[i]; });
}

// Some rows, stored by column.
struct Batch {
  const double* numbers;
  const std::uint32_t* levels;  // the model of each row, then its class columns
  std::size_t stride, size;
};

}  // namespace

void LikelihoodPoint::AppendTo(std::vector<double>& points) const {
  points.insert(points.end(),
                {static_cast<double>(parameters.size()), scale, static_cast<double>(isPreliminary)});
  points.insert(points.end(), parameters.begin(), parameters.end());
}

LikelihoodPoint LikelihoodPoint::TakeFrom(std::span<const double>& points) {
  constexpr std::size_t kBefore = 3;  // numbers before the parameters
  const auto count = static_cast<std::size_t>(points[0]);
  const LikelihoodPoint first{points.subspan(kBefore, count), points[1], points[2] != 0};
  points = points.subspan(kBefore + count);
  return first;
}

// The points of all models, and where their sums are stored.
struct LikelihoodQuery {
  const Family& family;
  const Layout& layout;
  std::span<const LikelihoodPoint> points;
  // By model.
  std::span<const std::size_t> columns, places;
  std::span<const PackedShape> shapes;
  std::size_t mostRows;  // per batch
};

// Computes the likelihood of batches of rows. Not thread-safe.
class LikelihoodEvaluator {
 public:
  explicit LikelihoodEvaluator(const LikelihoodQuery& itsQuery) : query(itsQuery), layout(query.layout) {
    zeros.fill(0);
    ones.fill(1);
  }

  void Add(const Batch& rows, std::vector<double>& sums) {
    Choose(rows);
    if (count == 0) return;
    isOneModel = std::all_of(models, models + count, [&](auto i) { return i == models[0]; });
    isOneModel ? PredictTogether() : PredictEach();
    FindAll();
    if (isOneModel) {
      AddTogether(At(models[0], sums));
    } else {
      for (std::size_t i = 0; i < count; ++i) AddRow(i, At(models[i], sums));
    }
  }

 private:
  SumsAt At(std::uint32_t model, std::vector<double>& sums) const {
    return {sums.data() + query.places[model], query.columns[model], query.shapes[model]};
  }
  const LikelihoodPoint& PointOf(std::size_t i) const { return query.points[models[i]]; }
  const double* Number(std::size_t place) const { return numbers + place * stride; }
  const double* NumberOr(std::size_t place, const Numbers& defaultValue) const {
    return place == Layout::kNone ? defaultValue.data() : Number(place);
  }
  const std::uint32_t* ClassPlaces(std::size_t effect) const { return models + (effect + 1) * stride; }

  void Choose(const Batch& rows);
  void PredictTogether();
  void PredictEach();
  void FindAll();
  void Multiply(const double* times);
  void AddTogether(SumsAt to);
  void AddRow(std::size_t i, SumsAt to);
  void AddClasses(std::size_t i, const SumsAt& to);

  const LikelihoodQuery query;
  const Layout layout;
  Numbers zeros, ones;
  // The rows being processed, by column.
  const double* numbers = nullptr;
  const std::uint32_t* models = nullptr;
  std::size_t stride = 0, count = 0;
  bool isOneModel = false;
  std::vector<double> chosenNumbers;
  std::vector<std::uint32_t> chosenLevels;

  Numbers predictors, values, slopes, curvatures, scaleSlopes, scaleCurvatures, mixed;
  std::vector<double> line;
  ColumnProducts products;
};

// Skips the rows of models whose search has ended.
void LikelihoodEvaluator::Choose(const Batch& rows) {
  numbers = rows.numbers;
  models = rows.levels;
  stride = rows.stride;
  const std::size_t size = count = std::min(rows.size, query.mostRows);
  const auto isWanted = [&](std::uint32_t model) { return !query.points[model].parameters.empty(); };
  if (std::all_of(models, models + count, isWanted)) return;
  std::array<std::uint16_t, DenseRows::kMost> taken;
  count = 0;
  for (std::uint16_t i = 0; i < size; ++i) {
    taken[count] = i;
    count += isWanted(models[i]);
  }
  const auto gather = [&](std::size_t columns, const auto* from, auto& to) {
    to.resize(columns * DenseRows::kMost);
    for (std::size_t column = 0; column < columns; ++column) {
      auto* const target = to.data() + column * DenseRows::kMost;
      for (std::size_t i = 0; i < count; ++i) target[i] = from[column * stride + taken[i]];
    }
    return to.data();
  };
  numbers = gather(layout.end, numbers, chosenNumbers);
  models = gather(1 + layout.classCount, models, chosenLevels);
  stride = DenseRows::kMost;
}

void LikelihoodEvaluator::PredictTogether() {
  const std::span<const double> parameters = PointOf(0).parameters;
  std::copy_n(NumberOr(layout.offset, zeros), count, predictors.begin());
  for (std::size_t k = 0; k < layout.plainCount; ++k) {
    AddTimes(parameters[k], Number(layout.plain + k), count, predictors.data());
  }
  for (std::size_t k = 0; k < layout.classCount; ++k) {
    const double *const its = parameters.data() + layout.plainCount, *column = Number(layout.classes + k);
    const std::uint32_t* const at = ClassPlaces(k);
    for (std::size_t i = 0; i < count; ++i) predictors[i] += its[at[i]] * column[i];
  }
}

void LikelihoodEvaluator::PredictEach() {
  const double* const offsets = NumberOr(layout.offset, zeros);
  for (std::size_t i = 0; i < count; ++i) {
    const double* const parameters = PointOf(i).parameters.data();
    double sum = offsets[i];
    for (std::size_t k = 0; k < layout.plainCount; ++k) sum += parameters[k] * Number(layout.plain + k)[i];
    for (std::size_t k = 0; k < layout.classCount; ++k) {
      sum += parameters[layout.plainCount + ClassPlaces(k)[i]] * Number(layout.classes + k)[i];
    }
    predictors[i] = sum;
  }
}

// Computes the likelihood terms of each row, multiplied by its frequency.
void LikelihoodEvaluator::FindAll() {
  const double *const responses = Number(layout.response), *const trials = NumberOr(layout.trials, ones),
                      *const weights = NumberOr(layout.weight, ones);
  const Family& family = query.family;
  const bool isWeighted = layout.weight != Layout::kNone, hasOneScale = isOneModel || !family.HasScale();
  if (family.IsLogistic()) {
    FindLogistic(predictors.data(), responses, trials, count, values.data(), slopes.data(),
                 curvatures.data());
    if (isWeighted) Multiply(weights);
  } else if (isWeighted || !hasOneScale ||
             !FindLikelihoods(family, predictors.data(), responses, count, PointOf(0).scale,
                              {values.data(), slopes.data(), curvatures.data(), scaleSlopes.data(),
                               scaleCurvatures.data(), mixed.data()})) {
    for (std::size_t i = 0; i < count; ++i) {
      const auto& [parameters, scale, isPreliminary] = PointOf(i);
      const RowLikelihood found =
          LikelihoodOf(family, {responses[i], trials[i], weights[i]}, predictors[i], scale, isPreliminary);
      values[i] = found.value;
      slopes[i] = found.slope;
      curvatures[i] = found.curvature;
      scaleSlopes[i] = found.scaleSlope;
      scaleCurvatures[i] = found.scaleCurvature;
      mixed[i] = found.mixed;
    }
  }
  if (layout.frequency != Layout::kNone) Multiply(Number(layout.frequency));
}

void LikelihoodEvaluator::Multiply(const double* times) {
  const auto multiply = [&](std::initializer_list<Numbers*> columns) {
    for (Numbers* const column : columns) {
      for (std::size_t i = 0; i < count; ++i) (*column)[i] *= times[i];
    }
  };
  multiply({&values, &slopes, &curvatures});
  if (query.family.HasScale()) multiply({&scaleSlopes, &scaleCurvatures, &mixed});
}

// For rows that belong to one model.
void LikelihoodEvaluator::AddTogether(SumsAt to) {
  const bool hasScale = query.family.HasScale();
  to.rows += static_cast<double>(count);
  to.value += Dot(values.data(), ones.data(), count);
  if (hasScale) {
    to.scaleSlope += Dot(scaleSlopes.data(), ones.data(), count);
    to.scaleCurvature += Dot(scaleCurvatures.data(), ones.data(), count);
  }
  for (std::size_t k = 0; k < layout.plainCount; ++k) {
    to.slopes[k] += Dot(slopes.data(), Number(layout.plain + k), count);
    if (hasScale) to.mixed[k] += Dot(mixed.data(), Number(layout.plain + k), count);
  }
  products.Add(Number(layout.plain), stride, layout.plainCount, count, curvatures.data(), to.curvatures);
  for (std::size_t i = 0; i < count && layout.classCount > 0; ++i) AddClasses(i, to);
}

void LikelihoodEvaluator::AddRow(std::size_t i, SumsAt to) {
  to.rows += 1;
  to.value += values[i];
  const bool hasScale = query.family.HasScale();
  if (hasScale) {
    to.scaleSlope += scaleSlopes[i];
    to.scaleCurvature += scaleCurvatures[i];
  }
  line.resize(layout.plainCount);
  for (std::size_t k = 0; k < line.size(); ++k) line[k] = Number(layout.plain + k)[i];
  double* target = to.curvatures;
  for (std::size_t k = 0; k < line.size(); ++k) {
    to.slopes[k] += slopes[i] * line[k];
    if (hasScale) to.mixed[k] += mixed[i] * line[k];
    const double factor = curvatures[i] * line[k];
    for (std::size_t j = 0; j <= k; ++j) *target++ += factor * line[j];
  }
  if (layout.classCount > 0) AddClasses(i, to);
}

void LikelihoodEvaluator::AddClasses(std::size_t i, const SumsAt& to) {
  const std::size_t plain = layout.plainCount;
  for (std::size_t k = 0; k < layout.classCount; ++k) {
    const double value = Number(layout.classes + k)[i], factor = value * curvatures[i];
    const std::size_t column = plain + ClassPlaces(k)[i];
    to.slopes[column] += value * slopes[i];
    if (query.family.HasScale()) to.mixed[column] += value * mixed[i];
    const auto row = static_cast<std::int64_t>(column);
    double* const target = to.curvatures + to.shape.Row(row);
    for (std::size_t j = 0; j < plain; ++j) target[j] += factor * Number(layout.plain + j)[i];
    // Columns of later effects have higher numbers.
    for (std::size_t j = 0; j < k; ++j) {
      target[plain + ClassPlaces(j)[i]] += factor * Number(layout.classes + j)[i];
    }
    to.curvatures[to.shape.Place(row, row)] += factor * value;
  }
}

namespace {

struct LikelihoodPass {
  const LikelihoodQuery* query;
  PerThread<LikelihoodEvaluator>* evaluators;
  std::vector<double> sums;
  LikelihoodEvaluator* evaluator = nullptr;

  void Begin(const PoolThread& thread) { evaluator = &evaluators->Of(thread, *query); }
  void Add(const DenseRows& rows) {
    evaluator->Add({rows.Column(0), rows.Levels(0), rows.Stride(), rows.Size()}, sums);
  }
  void Merge(const LikelihoodPass& other) {
    zvxy111(sums.data(), sums.data(), other.sums.data(), std::ssize(sums));
  }
  Status MergeOver(Communicator& grid, Status mine) { return AddOverGrid(grid, mine, sums); }
};

// Limits the number of row chunks, since each has sums for all models.
ChunkSizes ChunkSizesFor(const std::vector<std::size_t>& columns, const std::vector<PackedShape>& shapes) {
  constexpr std::size_t kModerate = std::size_t{64} << 20, kFewest = 16;
  std::size_t bytes = 1;
  for (std::size_t i = 0; i < columns.size(); ++i) {
    bytes += SumsAt::Length(columns[i], shapes[i]) * sizeof(double);
  }
  return {.maxChunks = std::clamp(kModerate / bytes, kFewest, ChunkSizes().maxChunks)};
}

// The number of columns of a model.
std::size_t CountColumns(const Layout& layout, const std::vector<ClassColumns::Cells>* cells) {
  const std::int32_t ofClasses = cells && !cells->empty() ? cells->back().columns.End() : 0;
  return layout.plainCount + static_cast<std::size_t>(ofClasses);
}

// Omits the products between levels of the largest class.
PackedShape FindShape(const Layout& layout, const std::vector<ClassColumns::Cells>* cells) {
  if (!cells || cells->empty()) return {};
  PackedShape shape{
      std::ranges::max_element(*cells, {}, [](const auto& each) { return each.columns.count; })->columns};
  shape.apart.first += static_cast<std::int32_t>(layout.plainCount);
  return shape;
}

// Calls find(cells) for each model and returns the results.
template <typename Find>
auto OfEach(const ClassColumns& classColumns, const GroupKeys& groups, Find find) {
  std::vector<decltype(find(classColumns.Of("")))> found;
  for (std::uint32_t i = 0; i < groups.Size(); ++i) {
    found.push_back(find(classColumns.Of(GroupText(groups, i, groups.ColumnCount()))));
  }
  return found;
}

LikelihoodSums SumsIn(const double* its, std::size_t columns, const PackedShape& shape) {
  const double *const slopes = its + SumsAt::kTotals, *const mixed = slopes + columns;
  return {its[0],
          its[1],
          its[2],
          its[3],
          {slopes, columns},
          {mixed, columns},
          {mixed + columns, SumsAt::LengthOf(columns, shape)},
          shape};
}

}  // namespace

LikelihoodRows::LikelihoodRows(RequestContext& ccx, const ModelDesign& design,
                               const ClassColumns& classColumns, std::span<const double> shifts,
                               const Family& itsFamily, const GroupKeys& groups)
    : pool(ccx.Threads()),
      family(itsFamily),
      layout(design, classColumns),
      columns(OfEach(classColumns, groups, [&](auto* cells) { return CountColumns(layout, cells); })),
      shapes(OfEach(classColumns, groups, [&](auto* cells) { return FindShape(layout, cells); })),
      rows({.numbers = {},
            .onlyComplete = true,
            .further = {layout.end, 1 + layout.classCount,
                        DesignFinder(design, classColumns, shifts, layout, groups)}},
           ccx, ChunkSizesFor(columns, shapes)) {}

Status LikelihoodRows::Find(std::span<const LikelihoodPoint> points, std::size_t part) {
  places.clear();
  std::size_t length = 0;
  for (std::size_t i = 0; i < points.size(); ++i) {
    places.push_back(length);
    if (!points[i].parameters.empty()) length += SumsAt::Length(columns[i], shapes[i]);
  }
  const LikelihoodQuery query{family, layout, points, columns, places, shapes, DenseRows::kMost / part};
  PerThread<LikelihoodEvaluator> evaluators(pool);
  LikelihoodPass pass{&query, &evaluators, std::vector<double>(length)};
  RETURN_IF_FAILED(rows.Run(pass));
  sums = std::move(pass.sums);
  return {};
}

LikelihoodSums LikelihoodRows::Of(std::size_t model) const {
  return SumsIn(sums.data() + places[model], columns[model], shapes[model]);
}

// An evaluation of one model.
struct LikelihoodOfGroup::Evaluation {
  Evaluation(const Family& family, const ObservationLayout& layout)
      : evaluator({family, layout, {&point, 1}, {&columns, 1}, {&place, 1}, {&shape, 1}, DenseRows::kMost}) {}

  LikelihoodPoint point;
  std::size_t columns = 0;
  const std::size_t place = 0;
  PackedShape shape;
  std::vector<double> sums;
  LikelihoodEvaluator evaluator;
};

LikelihoodOfGroup::LikelihoodOfGroup(const Family& family, const ObservationLayout& itsLayout)
    : layout(itsLayout), evaluation(std::make_unique<Evaluation>(family, layout)) {}
LikelihoodOfGroup::~LikelihoodOfGroup() = default;

void LikelihoodOfGroup::Begin(std::size_t rows, const std::vector<ClassColumns::Cells>* cells) {
  evaluation->columns = CountColumns(layout, cells);
  evaluation->shape = FindShape(layout, cells);
  stride = rows;
  count = 0;
  numbers.resize(layout.end * stride);
  levels.assign((1 + layout.classCount) * stride, 0);
}

void LikelihoodOfGroup::Add(const BufferedObservation& row) {
  for (std::size_t i = 0; i < layout.end; ++i) numbers[i * stride + count] = row[i];
  for (std::size_t i = 0; i < layout.classCount; ++i) {
    levels[(i + 1) * stride + count] = row.ClassPlace(i);
  }
  ++count;
}

LikelihoodSums LikelihoodOfGroup::Find(const LikelihoodPoint& point, std::size_t part) {
  auto& [its, columns, place, shape, sums, evaluator] = *evaluation;
  its = point;
  sums.assign(SumsAt::Length(columns, shape), 0);
  for (std::size_t begin = 0; begin < count; begin += DenseRows::kMost) {
    const std::size_t size = std::min(count - begin, DenseRows::kMost / part);
    evaluator.Add({&numbers[begin], &levels[begin], stride, size}, sums);
  }
  return SumsIn(sums.data(), columns, shape);
}

}  // namespace zolt
