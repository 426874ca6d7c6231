#include "engines/models/fit_design.h"

#include <algorithm>
#include <cmath>

#include "groups/scan_groups.h"
#include "numeric/linear/precise_tests.h"
#include "numeric/linear/shifted_columns.h"
#include "request/tables.h"

namespace zolt {
namespace {

// Checks the size before matrices are allocated, since each thread has its own.
Status CheckSize(RequestContext& ccx, const ModelDesign& design, const FitOptions& options,
                 const ClassColumns& columns) {
  const std::size_t plain = design.effects.Effects().size() - columns.Effects().size();
  const std::int64_t size = static_cast<std::int64_t>(plain) + columns.MostColumns();
  if (size > options.parameterLimit) {
    return ccx.journal->Report(ZOLT_E_MODEL_TOO_LARGE, {std::int64_t{options.parameterLimit}});
  }
  std::int64_t elements = PackedRow(size + 1);
  if (design.groups.keys.empty()) {
    const Shifts none{std::vector<double>(plain + 1)};
    elements =
        ShapeOf(design, options, DesignColumns(design, columns, none, columns.Of("")).ranges).Row(size + 1);
  }
  const double bytes = static_cast<double>(elements) * sizeof(double);
  return Agreed(ccx, [&] { return CheckForResults(ccx, bytes); });
}

// The test of an effect, unless it needs more products because it eliminates so many columns from others.
// Each product takes longer if the test of a large effect has as many functions.
std::optional<HypothesisTest> TestQuickly(const LinearFit& fit, std::span<const TestedEffect> effects,
                                          const ColumnRange& tested, bool isLarge, double mostProducts) {
  const double others = fit.shape.LevelOf(tested.first) < 0 ? 0 : fit.columns - tested.count;
  if (tested.count * others * others <= mostProducts) {
    const std::optional<HypothesisTest> found = TestUncontained(fit, effects);
    if (found) return found;
  }
  double involved = 0;
  for (const auto& [columns, relation] : effects)
    involved += relation == EffectRelation::Other ? 0 : columns.count;
  const double eliminated = static_cast<double>(fit.dependentColumns.size()) + tested.count;
  if (involved * eliminated * eliminated > (isLarge ? mostProducts / 10 : mostProducts)) return {};
  return TestHypothesis(fit, TypeIIIHypothesis(fit, effects));
}

}  // namespace

Status PrepareFit(RequestContext& ccx, ModelDesign& design, const FitOptions& options, FittedModels& fitted,
                  Shifts& shifts, SearchStart* start) {
  RETURN_IF_FAILED(FindCentres(ccx, design));
  // Selection may remove the columns that compensate for the origins of cells.
  RETURN_IF_FAILED(fitted.columns.Find(ccx, design, !options.stayLevel));
  RETURN_IF_FAILED(CheckSize(ccx, design, options, fitted.columns));
  if (design.usesMissing) RETURN_IF_FAILED(FindMeans(ccx, design, fitted.columns));
  return FindShifts(ccx, design, fitted.columns, shifts, start);
}

DesignColumns::DesignColumns(const ModelDesign& design, const ClassColumns& classes, const Shifts& itsShifts,
                             const std::vector<ClassColumns::Cells>* cells) {
  std::size_t nextPlain = 1, nextClass = 0;
  const std::size_t plain = itsShifts.plain.size();
  for (const auto& effect : design.effects.Effects()) {
    ColumnRange range{static_cast<std::int32_t>(from.size()), 1};
    if (effect->classVars.empty()) {
      if (itsShifts.plain[nextPlain] != 0) shifts.push_back({range.first, 0, itsShifts.plain[nextPlain]});
      from.push_back(nextPlain++);
    } else {
      const ColumnRange its = cells ? (*cells)[nextClass++].columns : ColumnRange();
      range.count = its.count;
      for (std::int32_t i = its.first; i < its.End(); ++i)
        from.push_back(plain + static_cast<std::size_t>(i));
    }
    ranges.push_back(range);
  }
  if (!cells) return;
  for (const CellOrigins& origins : classes.Origins()) {
    AddShifts(design, classes.Effects()[origins.along], origins, (*cells)[origins.along].first);
  }
}

void DesignColumns::AddShifts(const ModelDesign& design, const ClassColumns::Effect& base,
                              const CellOrigins& origins, std::size_t firstCell) {
  const auto effect = static_cast<std::size_t>(origins.variable);
  const bool isResponse = origins.variable == kResponse;
  const bool hasCells = !isResponse && !design.effects.Effects()[effect]->classVars.empty();
  const std::int32_t first = isResponse ? static_cast<std::int32_t>(from.size()) : ranges[effect].first;
  const ColumnRange levels = ranges[base.number];
  for (std::int32_t i = 0; i < levels.count; ++i) {
    const auto [flat, share] = origins.ofCells[base.order[firstCell + static_cast<std::size_t>(i)]];
    if (i == 0 && flat != 0) shifts.push_back({first, 0, flat});  // equal in all cells of a group
    if (share != 0) shifts.push_back({hasCells ? first + i : first, levels.first + i, share});
  }
}

const ColumnRange* LargestClass(const ModelDesign& design, std::span<const ColumnRange> effects) {
  const ColumnRange* largest = nullptr;
  std::pair most(-1, false);
  for (std::size_t i = 0; i < effects.size(); ++i) {
    const ModelEffect& its = *design.effects.Effects()[i];
    // Levels are preferred to their slopes, which are shifted along them.
    const std::pair size(effects[i].count, its.contVars.empty());
    if (!its.classVars.empty() && size > most) most = size, largest = &effects[i];
  }
  return largest;
}

PackedShape ShapeOf(const ModelDesign& design, const FitOptions& options,
                    std::span<const ColumnRange> effects) {
  const ColumnRange* const levels = LargestClass(design, effects);
  if (!levels || levels->count <= options.testColumnLimit) return {};
  PackedShape shape{*levels};
  const auto& all = design.effects.Effects();
  const auto& classes = all[static_cast<std::size_t>(levels - effects.data())]->classIndex;
  auto next = shape.slopes.begin();
  for (std::size_t i = 0; i < all.size() && design.IsLinear(); ++i) {
    const bool isLater = effects[i].first > levels->first && next != shape.slopes.end();
    if (isLater && all[i]->classIndex == classes && effects[i].count == levels->count)
      *next++ = effects[i].first;
  }
  return shape;
}

std::vector<double> ProductsOf(const ModelSums::Group& sums, std::span<const std::size_t> columns,
                               const PackedShape& shape) {
  const auto count = std::ssize(columns);
  std::vector<double> products(shape.Place(count, 0));
  for (std::int64_t i = 0; i < count; ++i) {
    const std::size_t column = columns[static_cast<std::size_t>(i)];
    double* next = products.data() + shape.Row(i);
    shape.ForPartners(i, i + 1, [&](std::int64_t j) {
      *next++ = sums.Product(column, columns[static_cast<std::size_t>(j)]);
    });
    CheckBetweenSteps(i);
  }
  return products;
}

std::optional<LinearFit> RawFit(const ModelDesign& design, const FittedModel& model) {
  if (!design.centres || model.centres.empty()) return {};
  LinearFit raw = model.fit;
  Unshift(raw, design.centres->Shifts(design, model.ranges, model.centres));
  return raw;
}

std::vector<ColumnRange> RangesOf(const FittedModel& model) {
  std::vector<ColumnRange> ranges;
  for (std::size_t i = 0; i < model.ranges.size(); ++i) {
    if (model.isIn[i]) ranges.push_back(model.ranges[i]);
  }
  return ranges;
}

std::vector<SelectableEffect> SelectableEffects(const ModelDesign& design, const FittedModel& model) {
  std::vector<SelectableEffect> effects;
  for (std::size_t i = 0; i < model.ranges.size(); ++i) {
    SelectableEffect& effect =
        effects.emplace_back(SelectableEffect{model.ranges[i], !IsIntercept(design, i)});
    for (std::size_t other = 0; design.centres && other < model.ranges.size(); ++other) {
      if (design.centres->Supports(i, other)) effect.removedAfter.push_back(other);
    }
  }
  return effects;
}

bool HasDiverging(const ModelDesign& design, const FittedModel& model, std::size_t effect) {
  const auto& effects = design.effects.Effects();
  for (std::size_t i = 0; model.likelihood.isSeparated && i < effects.size(); ++i) {
    const bool belongs =
        i == effect || EffectContainment(*effects[i], *effects[effect]) == Containment::Contains;
    if (belongs && model.isIn[i] && model.Diverges(i)) return true;
  }
  return false;
}

void TestEffects(const ModelDesign& design, const FitOptions& options, FittedModel& model,
                 const PreciseProblem* precise) {
  constexpr double kMostProducts = 1e10;  // takes some seconds; other clients wait for all tests
  const double mostProducts = options.testsMore ? kMostProducts : HUGE_VAL;
  const auto& effects = design.effects.Effects();
  const bool isFirst = model.tests.empty();
  model.tests.resize(effects.size(), {0, kMissing});
  const std::optional<LinearFit> raw = RawFit(design, model);
  const LinearFit& fit = raw ? *raw : model.fit;
  for (std::size_t i = 0; i < effects.size(); ++i) {
    HypothesisTest& test = model.tests[i];
    if (!model.isIn[i]) continue;
    const bool isLarge = model.ranges[i].count > options.testColumnLimit;
    if (!model.HasErrors() || (isLarge && !options.testsMore)) test.df = kMissing;
    const bool isWanted = !IsIntercept(design, i) || options.testIntercept;
    if (IsMissing(test.df) || !isWanted) continue;
    if (HasDiverging(design, model, i)) {
      test.df = kMissing;
      continue;
    }
    std::vector<TestedEffect> standings;
    for (std::size_t k = 0; k < effects.size(); ++k) {
      if (!model.isIn[k]) continue;
      const bool contains = EffectContainment(*effects[k], *effects[i]) == Containment::Contains;
      standings.push_back({model.ranges[k], k == i     ? EffectRelation::Tested
                                            : contains ? EffectRelation::Contains
                                                       : EffectRelation::Other});
    }
    std::optional<HypothesisTest> found;
    if (precise && !raw) found = TestPrecisely(*precise, standings, fit.rank);
    if (!found && !isFirst) continue;
    if (!found) found = TestQuickly(fit, standings, model.ranges[i], isLarge, mostProducts);
    test = found.value_or(HypothesisTest{kMissing, kMissing});
  }
}

}  // namespace zolt
