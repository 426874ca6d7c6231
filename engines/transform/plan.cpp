#include "engines/transform/plan.h"

#include <algorithm>
#include <map>
#include <set>

#include "request/columns.h"
#include "request/tables.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

constexpr std::size_t kLongestName = 32;

struct ByName {
  bool operator()(TextView a, TextView b) const { return qjzsncmp(a, b) < -1; }
};
using Names = std::set<Text, ByName>;

Text Numbered(TextView prefix, std::size_t number) {
  Text name(prefix);
  for (const char digit : std::to_string(number)) name += static_cast<QJChar>(digit);
  return name;
}

// The default is all numeric columns except targets.
void ChooseInputs(const RequestContext& ccx, Transformation& t) {
  if (!t.inputs.empty()) return;
  for (const qjVar* const column : NumericColumns(ccx)) {
    if (std::ranges::find(t.targets, column) == t.targets.end()) t.inputs.push_back(column);
  }
}

bool IsTooLong(const Transformation& t) {
  return std::ranges::any_of(t.inputs, [&](const qjVar* column) {
    return t.givenName.size() + 1 + column->name.size() > kLongestName;
  });
}

// Given names are reserved first, so that generated ones can't conflict with them.
void NameTransformations(TransformPlan& plan) {
  Names taken;
  std::vector<Transformation*> nameless;
  for (Transformation& t : plan.transformations) {
    if (!t.name.empty()) continue;
    const bool isUsable = !t.givenName.empty() && !(plan.needsNames && IsTooLong(t));
    if (isUsable && taken.insert(t.givenName).second) {
      t.name = t.givenName;
    } else {
      nameless.push_back(&t);
    }
  }
  std::size_t number = 0;
  for (Transformation* const t : nameless) {
    do {
      t->name = Numbered(U"_TRAN", ++number);
    } while (!taken.insert(t->name).second);
  }
  plan.areNamesMade = !nameless.empty();
  std::ranges::sort(plan.transformations, ByName(), &Transformation::name);
}

// Adds the usable inputs, each with its target.
void AddInputs(Transformation& t, std::vector<TransformedColumn>& columns,
               const std::map<const qjVar*, std::size_t>& variables) {
  std::set<const qjVar*> known;
  for (std::size_t i = 0; i < t.inputs.size(); ++i) {
    const qjVar* const input = t.inputs[i];
    if (input->type != qjVar::kNumeric || !known.insert(input).second) continue;
    TransformedColumn& column = columns.emplace_back(TransformedColumn{&t, variables.at(input)});
    if (!t.NeedsTarget()) continue;
    const qjVar* const target = t.targets[std::min(i, t.targets.size() - 1)];
    const auto first = std::ranges::find(t.targets, target) - t.targets.begin();
    column.target = variables.at(target);
    if (t.NeedsEvents()) column.event = t.events[static_cast<std::size_t>(first)];
  }
}

void CheckColumns(TransformPlan& plan) {
  for (Transformation& t : plan.transformations) {
    if (!t.IsActive()) continue;
    const auto isTarget = [&](const qjVar* column) {
      return std::ranges::find(t.targets, column) != t.targets.end();
    };
    const auto isNumber = [](const qjVar* column) { return column->type == qjVar::kNumeric; };
    if (std::ranges::any_of(t.inputs, isTarget)) {
      t.reason = ZOLT_E_TRANSFORM_TARGET_IS_INPUT;
    } else if (std::ranges::none_of(t.inputs, isNumber)) {
      t.reason = ZOLT_E_TRANSFORM_NO_VARS;
    }
  }
}

void ListVariables(TransformPlan& plan) {
  std::map<const qjVar*, TransformVariable> used;
  const auto use = [&](const qjVar* column, bool hasLevels, bool hasClasses) {
    TransformVariable& variable = used.try_emplace(column, TransformVariable{column}).first->second;
    variable.hasLevels |= hasLevels;
    variable.hasClasses |= hasClasses;
    return &variable;
  };
  for (const Transformation& t : plan.transformations) {
    if (!t.IsActive()) continue;
    std::set<const qjVar*> mine;
    for (const qjVar* const input : t.inputs) {
      if (input->type != qjVar::kNumeric) continue;
      use(input, t.NeedsLevels(), false)->uses += mine.insert(input).second;
    }
    for (const qjVar* const target : t.targets) {
      use(target, t.NeedsClasses(), t.NeedsClasses())->uses += mine.insert(target).second;
    }
  }
  for (const auto& [column, variable] : used) plan.variables.push_back(variable);
  const auto isBefore = [](const TransformVariable& a, const TransformVariable& b) {
    const auto kind = [](const TransformVariable& v) { return !v.IsNumeric() ? 2 : v.hasLevels ? 1 : 0; };
    return kind(a) != kind(b) ? kind(a) < kind(b) : ByName()(a.column->name, b.column->name);
  };
  std::ranges::sort(plan.variables, isBefore);
  plan.numericCount =
      static_cast<std::size_t>(std::ranges::count_if(plan.variables, &TransformVariable::IsNumeric));
}

// If a name would be too long or exists already, a number replaces the name of the column in it.
void NameResults(const RequestContext& ccx, TransformPlan& plan) {
  Names taken;
  if (plan.needsNames) {
    for (const qjVar& column : ColumnsOf(ccx.visible)) taken.insert(column.name);
  }
  std::vector<std::size_t> longest(plan.variables.size());
  for (const TransformedColumn& column : plan.columns) {
    std::size_t& length = longest[column.variable];
    length = std::max(length, column.transformation->name.size());
  }
  std::size_t number = 0;
  std::vector<Text> endings;
  for (std::size_t i = 0; i < plan.variables.size(); ++i) {
    const Text& name = plan.variables[i].column->name;
    const bool isTooLong = plan.needsNames && longest[i] > 0 && longest[i] + 1 + name.size() > kLongestName;
    endings.push_back(isTooLong ? Numbered(U"v", ++number) : name);
  }
  for (TransformedColumn& column : plan.columns) {
    const Text begin = column.transformation->name + U'_';
    column.result = begin + endings[column.variable];
    while (!taken.insert(column.result).second) column.result = begin + Numbered(U"v", ++number);
  }
}

// Short requests can ask for more columns and bins than fit into memory.
Status CheckMemory(RequestContext& ccx, const TransformPlan& plan) {
  constexpr double kBytesOfBin = 4 * sizeof(double);  // its cut, and the memory to find it
  double bytes = 0;
  for (const Transformation& t : plan.transformations) {
    if (!t.IsActive()) continue;
    const std::int64_t bins = t.BinsByClass() ? t.firstBinCount : t.HasBins() ? t.bins : 0;
    const double ofColumn =
        sizeof(TransformedColumn) + kBytesOfBin * static_cast<double>(std::max(bins, std::int64_t{0}));
    bytes += static_cast<double>(t.inputs.size()) * ofColumn;
  }
  return TablesOf(ccx).Limit().CheckTemporaryMemory(bytes);
}

}  // namespace

Status PlanTransforms(RequestContext& ccx, TransformPlan& plan) {
  plan.hasOpenBins = plan.acceptsTiny = plan.countsImputed = plan.skipsEmpty = IsOurClient(ccx);
  if (plan.transformations.empty()) {
    Transformation& usual = plan.transformations.emplace_back();
    usual.givenName = usual.name = U"_TRAN0";
    usual.binning = Binning::Bucket;
  }
  for (Transformation& t : plan.transformations) ChooseInputs(ccx, t);
  NameTransformations(plan);
  for (Transformation& t : plan.transformations) {
    t.Complete();
    t.reason = t.Check(plan.weight != nullptr);
  }
  CheckColumns(plan);
  ListVariables(plan);
  if (plan.variables.empty()) {
    // Without any valid transformation, the client gets an error instead of a report.
    (void)ccx.journal->Report(plan.transformations.front().reason);
    return ZOLT_E_VAR_NAME_MISSING;
  }
  RETURN_IF_FAILED(CheckMemory(ccx, plan));
  std::map<const qjVar*, std::size_t> places;
  for (std::size_t i = 0; i < plan.variables.size(); ++i) places[plan.variables[i].column] = i;
  for (Transformation& t : plan.transformations) {
    if (t.IsActive()) AddInputs(t, plan.columns, places);
  }
  NameResults(ccx, plan);
  return {};
}

}  // namespace zolt
