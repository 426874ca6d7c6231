#include "engines/models/fit_design.h"

#include <algorithm>

#include "groups/scan_groups.h"
#include "request/tables.h"

namespace zolt {
namespace {

// Before matrices of that size are made: each thread has one of its own.
Status CheckSize(RequestContext& ccx, const ModelDesign& design, const FitOptions& options,
                 const ClassColumns& columns) {
  const std::size_t plain = design.effects.Effects().size() - columns.Effects().size();
  const std::int64_t size = static_cast<std::int64_t>(plain) + columns.MostColumns();
  if (size > options.parameterLimit) {
    return ccx.journal->Report(ZOLT_E_MODEL_TOO_LARGE, {std::int64_t{options.parameterLimit}});
  }
  std::int64_t elements = PackedRow(size + 1);
  if (design.groups.keys.empty()) {
    const Shifts none{std::vector<double>(plain + 1), std::vector<double>(columns.Effects().size())};
    elements = ShapeOf(design, options, DesignColumns(design, none, columns.Of("")).ranges).Row(size + 1);
  }
  const double bytes = static_cast<double>(elements) * sizeof(double);
  return Agreed(ccx, [&] { return CheckForResults(ccx, bytes); });
}

}  // namespace

Status PrepareFit(RequestContext& ccx, ModelDesign& design, const FitOptions& options, FittedModels& fitted,
                  Shifts& shifts, SearchStart* start) {
  RETURN_IF_FAILED(fitted.columns.Find(ccx, design));
  RETURN_IF_FAILED(CheckSize(ccx, design, options, fitted.columns));
  if (design.usesMissing) RETURN_IF_FAILED(FindMeans(ccx, design, fitted.columns));
  RETURN_IF_FAILED(FindShifts(ccx, design, fitted.columns, shifts, start));
  // Selection may take away what makes up for them.
  if (options.stayLevel) std::ranges::fill(shifts.classes, 0);
  return {};
}

DesignColumns::DesignColumns(const ModelDesign& design, const Shifts& taken,
                             const std::vector<ClassColumns::Cells>* cells) {
  std::size_t nextPlain = 1, nextClass = 0;
  const std::size_t plain = taken.plain.size();
  const auto& effects = design.effects.Effects();
  for (std::size_t effect = 0; effect < effects.size(); ++effect) {
    ColumnRange range{static_cast<std::int32_t>(from.size()), 1};
    double shift;
    if (effects[effect]->classVars.empty()) {
      shift = taken.plain[nextPlain];
      from.push_back(nextPlain++);
    } else {
      const ColumnRange its = cells ? (*cells)[nextClass].columns : ColumnRange();
      shift = taken.classes[nextClass++];
      range.count = its.count;
      for (std::int32_t i = its.first; i < its.End(); ++i)
        from.push_back(plain + static_cast<std::size_t>(i));
    }
    const std::int32_t base = design.BaseOf(effect);
    for (std::int32_t i = 0; i < range.count && shift != 0; ++i) {
      shifts.push_back({range.first + i, ranges[static_cast<std::size_t>(base)].first + i, shift});
    }
    ranges.push_back(range);
  }
}

const ColumnRange* LargestClass(const ModelDesign& design, std::span<const ColumnRange> effects) {
  const ColumnRange* largest = nullptr;
  for (std::size_t i = 0; i < effects.size(); ++i) {
    const bool hasClasses = !design.effects.Effects()[i]->classVars.empty();
    if (hasClasses && (!largest || effects[i].count > largest->count)) largest = &effects[i];
  }
  return largest;
}

PackedShape ShapeOf(const ModelDesign& design, const FitOptions& options,
                    std::span<const ColumnRange> effects) {
  const ColumnRange* const levels = LargestClass(design, effects);
  if (options.stayLevel || !levels || levels->count <= options.testColumnLimit) return {};
  const auto& all = design.effects.Effects();
  const ModelEffect& itsEffect = *all[static_cast<std::size_t>(levels - effects.data())];
  for (std::size_t i = 0; i < all.size() && options.testEffects; ++i) {
    const bool isTested = !IsIntercept(design, i) || options.testIntercept;
    if (isTested && EffectContainment(itsEffect, *all[i]) == Containment::Contains) return {};
  }
  return {*levels};
}

std::vector<double> ProductsOf(const ModelSums::Group& sums, std::span<const std::size_t> columns,
                               const PackedShape& shape) {
  const auto count = std::ssize(columns);
  std::vector<double> products(shape.Place(count, 0));
  for (std::int64_t i = 0; i < count; ++i) {
    const std::size_t column = columns[static_cast<std::size_t>(i)];
    double* next = products.data() + shape.Row(i);
    for (std::int64_t j = 0; j <= i; ++j) {
      if (shape.AreApart(i, j)) j = i;
      *next++ = sums.Product(column, columns[static_cast<std::size_t>(j)]);
    }
  }
  return products;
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
    effects.push_back({model.ranges[i], !IsIntercept(design, i)});
  }
  return effects;
}

void TestEffects(const ModelDesign& design, const FitOptions& options, FittedModel& model) {
  const auto& effects = design.effects.Effects();
  for (std::size_t i = 0; i < effects.size(); ++i) {
    HypothesisTest& test = model.tests.emplace_back(HypothesisTest{0, kMissing});
    if (!model.isIn[i]) continue;
    if (!model.HasErrors() || model.ranges[i].count > options.testColumnLimit) test.df = kMissing;
    const bool isWanted = !IsIntercept(design, i) || options.testIntercept;
    if (IsMissing(test.df) || !isWanted) continue;
    std::vector<TestedEffect> standings;
    for (std::size_t k = 0; k < effects.size(); ++k) {
      if (!model.isIn[k]) continue;
      const bool contains = EffectContainment(*effects[k], *effects[i]) == Containment::Contains;
      standings.push_back({model.ranges[k], k == i     ? Standing::Tested
                                            : contains ? Standing::Contains
                                                       : Standing::Other});
    }
    test = TestHypothesis(model.fit, TypeIIIHypothesis(model.fit, standings));
  }
}

std::vector<GroupPlace> OrderModels(const ModelDesign& design, const Groups<ModelSums>& sums,
                                    FittedModels& fitted) {
  const std::vector<GroupPlace> order = OrderGroups(sums, design.groups.orders);
  for (const GroupPlace group : order) (void)fitted.groups.Take(sums.Keys(group), group.number);
  fitted.models.resize(design.groups.keys.empty() ? 1 : order.size());
  return order;
}

}  // namespace zolt
