/*
 * Sums the rows of several models in one pass, in double-double arithmetic. During a scan a Reader
 * finds the model of each row, gathers its values by column and turns it into terms: for weighted
 * squares or, if the query has points, for the likelihood at the point of its model. PreciseSums
 * multiplies these terms by the values and keeps the results in one flat vector, so that partial
 * sums of threads and processes merge element by element. AddPoint builds a query and Find runs
 * it; the sums stay until the next Find.
 */
#include "engines/models/double_double_sums.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "groups/serialization.h"
#include "numeric/likelihood/vectorized.h"
#include "scan/merge_objects.h"

namespace zolt {

// Never shrinks. The place of an element doesn't depend on the number of columns, so nothing moves
// when later columns occur.
void PreciseSums::Grow(std::size_t count) {
  if (count <= sums.size()) return;
  CheckCapacity(sums, count);
  sums.resize(count);
}

// `row` must not be empty: its last element has the greatest column and decides the size. Growing
// comes first because `its` points into the vector. For least squares with weight 2, response 3
// and a value 4, the slope term 6 adds 24 to the column and the curvature term 2 adds 32 to its
// product with itself.
void PreciseSums::Add(const Terms& terms, std::span<const Value> row) {
  Grow(FirstOf(row.back().column + 1));
  for (std::size_t i = 0; i < kTotals; ++i) sums[i] += terms.totals[i];
  for (std::size_t i = 0; i < row.size(); ++i) {
    const auto [column, value] = row[i];
    DoubleDouble* const its = &sums[FirstOf(column)];
    its[kSlope] += terms.slope * value;
    if (terms.mixed != 0) its[kMixed] += DoubleDouble::Product(terms.mixed, value);
    const DoubleDouble factor = DoubleDouble::Product(terms.curvature, value);
    // A product is stored once, in the block of the later column. This relies on the order of
    // `row`.
    for (const Value& other : row.first(i + 1)) its[kProducts + other.column] += factor * other.value;
  }
}

// The two vectors can differ in length, as each grows only to the last column it has met.
void PreciseSums::Merge(std::span<const DoubleDouble> other) {
  Grow(other.size());
  for (std::size_t i = 0; i < other.size(); ++i) {
    if (other[i].high != 0) sums[i] += other[i];
  }
}

// `from` counts columns from 1. A column that didn't occur in any row gives 0.
std::vector<DoubleDouble> PreciseSums::OfEach(std::span<const std::size_t> from, OfColumn what) const {
  std::vector<DoubleDouble> all;
  for (const std::size_t place : from) all.push_back(At(FirstOf(place - 1) + what));
  return all;
}

std::vector<DoubleDouble> PreciseSums::Curvatures(std::span<const std::size_t> from) const {
  std::vector<DoubleDouble> all;
  const std::size_t most = PackedPlace(from.size() + 1, 0);  // a response may follow
  ReserveMemory(all, most);
  for (std::size_t i = 0; i < from.size(); ++i) {
    for (const std::size_t other : from.first(i + 1)) {
      // `from` can be in any order, but a pair is stored only under its later column: for from =
      // {3, 1}, the mixed pair is read from the block of column 2 at the place of column 0.
      all.push_back(At(FirstOf(std::max(from[i], other) - 1) + kProducts + std::min(from[i], other) - 1));
    }
  }
  return all;
}

// Adds rows to the sums of their models. Not thread-safe.
class PrecisePasses::Reader {
 public:
  explicit Reader(const PrecisePasses& itsPasses)
      : passes(itsPasses), groups(passes.groups), rows(passes.design, passes.columns) {}

  void Add(const SelectedRows& some, std::map<std::uint32_t, PreciseSums>& sums) {
    std::array<std::uint32_t, SelectedRows::kMost> models;
    groups.Find(some, models.data());
    // Points are indexed by the number of the model, so a query that has points needs one for each
    // model, with empty parameters for those to skip.
    const auto isWanted = [&](std::uint32_t model) {
      return model < passes.groups.Size() &&
             (passes.points.empty() || !passes.points[model].parameters.empty());
    };
    if (std::none_of(models.begin(), models.begin() + some.Size(), isWanted)) return;
    rows.Read(some);
    for (std::size_t i = 0; i < some.Size(); ++i) {
      if (!isWanted(models[i]) || rows.values.flags[i] != 0) continue;
      TakeValues(i);
      const bool isSquares = passes.points.empty();
      if (!isSquares && std::ranges::any_of(line, [](const auto& its) { return std::isnan(its.value); }))
        continue;
      sums[models[i]].Add(isSquares ? OfSquares(i) : OfLikelihood(i, passes.points[models[i]]), line);
    }
  }

 private:
  // Class places are counted after the plain columns: with 2 plain columns, place 3 is column 5.
  void TakeValues(std::size_t row) {
    line.clear();
    for (const DesignRows::Numbers& column : rows.Plain()) line.push_back({line.size(), column[row]});
    for (std::size_t i = 0; i < rows.Classes().size(); ++i) {
      line.push_back({rows.Plain().size() + rows.ClassPlaces()[i][row], rows.Classes()[i][row]});
    }
  }

  PreciseSums::Terms OfSquares(std::size_t row) const {
    const RowValues& values = rows.values;
    DoubleDouble response = DoubleDouble::Sum(values.response[row], -values.offset[row]);
    double weight = values.weight[row] * values.frequency[row];
    if (passes.start) {
      WorkingResponse working;
      // A row without pseudo-data gets weight 0, so it adds nothing to the sums.
      if (!GetPseudoData(passes.start->family, values.Observed(row), working)) working = {0, 0};
      response = {working.response};
      weight = std::min(working.weight * weight, passes.start->mostWeight);
    }
    return {
        .totals = {{weight}, response * response * weight}, .slope = response * weight, .curvature = weight};
  }

  // Parameters and predictor have two parts so that large terms can cancel with little loss; only
  // the high part of the result enters the likelihood.
  PreciseSums::Terms OfLikelihood(std::size_t row, const LikelihoodPoint& point) const {
    const Observation observed = rows.values.Observed(row);
    DoubleDouble predictor{observed.offset};
    for (const auto [column, value] : line) {
      predictor += DoubleDouble{point.parameters[2 * column], point.parameters[2 * column + 1]} * value;
    }
    const Family& family = passes.start->family;
    double times = rows.values.frequency[row];
    RowLikelihood its{};
    if (family.IsLogistic()) {
      FindLogistic(&predictor.high, &observed.response, &observed.trials, 1, &its.value, &its.slope,
                   &its.curvature);
      // FindLogistic isn't given the weight, so it is multiplied in here; LikelihoodOf receives it
      // as an argument. The mixed and scale terms stay 0 for logistic models.
      times *= observed.weight;
    } else {
      its = LikelihoodOf(family, {observed.response, observed.trials, observed.weight}, predictor.high,
                         point.scale, point.isPreliminary);
    }
    return {{{1}, {its.value * times}, {its.scaleSlope * times}, {its.scaleCurvature * times}},
            {its.slope * times},
            its.mixed * times,
            its.curvature * times};
  }

  const PrecisePasses& passes;
  GroupKeys groups;
  DesignRows rows;
  std::vector<PreciseSums::Value> line;
};

struct PrecisePasses::Pass {
  const PrecisePasses* passes;
  PerThread<Reader>* readers;
  Reader* reader = nullptr;
  std::map<std::uint32_t, PreciseSums> sums{};

  void Begin(const PoolThread& thread) { reader = &readers->Of(thread, *passes); }
  void Add(const SelectedRows& rows) { reader->Add(rows, sums); }
  void Merge(const Pass& other) {
    for (const auto& [model, its] : other.sums) sums[model].Merge(its.All());
  }

  void Save(std::vector<std::byte>& bytes) const {
    for (const auto& [model, its] : sums) Append(bytes, model), Append(bytes, its.All());
  }
  Status Merge(std::span<const std::byte> bytes) {
    std::vector<DoubleDouble> its;
    // Merging is the step of the loop, so it runs only after both the number and the sums of a
    // model were read.
    for (std::uint32_t model; !bytes.empty(); sums[model].Merge(its)) {
      if (!TakeValue(bytes, model) || !TakeValue(bytes, its)) return ZOLT_E_INVALID_OPTION;
    }
    return {};
  }
};

PrecisePasses::PrecisePasses(RequestContext& request, const ModelDesign& itsDesign,
                             const ClassColumns& itsColumns, const GroupKeys& itsGroups,
                             const SearchStart* itsStart)
    : ccx(request), design(itsDesign), columns(itsColumns), groups(itsGroups), start(itsStart) {}

void PrecisePasses::AddPoint(LikelihoodPoint point, std::span<const DoubleDouble> parameters,
                             std::span<const std::size_t> from, std::vector<double>& requested) {
  std::vector<double> parts(2 * parameters.size());
  for (std::size_t i = 0; i < parameters.size(); ++i) {
    // Goes from the order of `from` to that of the columns: with from = {3, 1, 2}, the first
    // parameter fills parts[4] and parts[5].
    parts[2 * from[i] - 2] = parameters[i].high;
    parts[2 * from[i] - 1] = parameters[i].low;
  }
  point.parameters = parts;
  point.AppendTo(requested);
}

Status PrecisePasses::Find(std::span<const double> requested) {
  std::optional<PerThread<Reader>> readers;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    // The readers look at `points` during the scan, so it must be complete before. If the query is
    // empty it stays empty, which selects the sums of squares.
    found.clear(), points.clear();
    while (!requested.empty()) points.push_back(LikelihoodPoint::TakeFrom(requested));
    readers.emplace(ccx.Threads());
    return Status();
  }));
  Pass pass{this, &*readers};
  RETURN_IF_FAILED(RowScan(ccx, design.rows).Run(pass));
  RETURN_IF_FAILED(MergeObjects(ccx.Grid(), pass));
  found = std::move(pass.sums);
  return {};
}

}  // namespace zolt
