#include "actions/models/optimization_query.h"

#include <algorithm>

#include "actions/models/fit_query.h"
#include "request/tables.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

using Constraint = OptimizationQuery::Constraint;

constexpr double kNoBound = std::numeric_limits<double>::max();

// Formats the lists for the log, truncated: [1,2],[0.5,3]
Text ListsOf(const std::vector<double>& values) {
  constexpr std::size_t kLongest = 256;
  std::string text;
  bool isOpen = false;
  for (const double value : values) {
    if (text.size() >= kLongest) break;
    if (IsMissing(value)) {
      text += isOpen ? "]" : text.empty() ? "[]" : ",[]";
      isOpen = false;
    } else {
      (text += isOpen ? "," : text.empty() ? "[" : ",[") += NumberToText(value, 12);
      isOpen = true;
    }
  }
  if (isOpen) text += ']';
  return FromAscii(text.substr(0, kLongest));
}

// Returns the index of a parameter, or the number of parameters if the name is unknown.
std::size_t FindParameter(TextView name, const OptimizationPlan& plan) {
  const std::vector<ProgramSymbol*>& parameters = plan.objective.parameters;
  const auto isMeant = [&](const ProgramSymbol* symbol) { return IsSameName(symbol->name, name); };
  return static_cast<std::size_t>(std::ranges::find_if(parameters, isMeant) - parameters.begin());
}

Status SetStarts(const OptimizationQuery& query, OptimizationPlan& plan) {
  const double defaultValue = IsMissing(query.defaultStart) ? 1 : query.defaultStart;
  plan.starts.assign(plan.objective.parameters.size(), {defaultValue});
  auto next = query.values.begin();
  for (const Text& name : query.names) {
    const auto end = std::find_if(next, query.values.end(), IsMissing);
    if (end == query.values.end()) break;  // an unterminated list is ignored
    const std::size_t place = FindParameter(name, plan);
    if (place < plan.starts.size() && next != end) plan.starts[place].assign(next, end);
    next = end + 1;
  }
  constexpr double kMostStarts = 1e6;
  double starts = 1;
  for (const std::vector<double>& values : plan.starts) starts *= static_cast<double>(values.size());
  return starts > kMostStarts ? ZOLT_E_INVALID_OPTION : Status();
}

void SetBounds(std::span<const BoundSpec> bounds, const Transcoder& encoding, OptimizationPlan& plan) {
  std::vector<double>&lower = plan.limits.lower, &upper = plan.limits.upper;
  lower.assign(plan.starts.size(), -kNoBound);
  upper.assign(plan.starts.size(), kNoBound);
  for (const BoundSpec& bound : bounds) {
    const std::size_t i = FindParameter(encoding.Decode(FieldText(bound.name)), plan);
    if (i == lower.size() || IsMissing(bound.value)) continue;
    const bool isFixed = bound.kind == BoundSpec::kFixed;
    if (isFixed || bound.kind == BoundSpec::kBelow || bound.kind == BoundSpec::kAtMost)
      upper[i] = bound.value;
    if (isFixed || bound.kind == BoundSpec::kAbove || bound.kind == BoundSpec::kAtLeast)
      lower[i] = bound.value;
  }
}

Status AddConstraint(RequestContext& ccx, const Constraint& constraint, OptimizationPlan& plan) {
  LinearConstraints::Row row{std::vector<double>(plan.starts.size()), constraint.value};
  for (std::size_t term = 0; term < constraint.factors.size(); ++term) {
    const std::string_view name = constraint.parameters[term];
    const std::size_t place = FindParameter(ccx.visible.table->encoding->Decode(name), plan);
    if (place == row.a.size()) return ccx.journal->Report(ZOLT_E_CONSTRAINT_NAME, {name});
    row.a[place] = constraint.factors[term];
  }
  plan.constraints.rows.push_back(std::move(row));
  return {};
}

// Adds the bounds of either fixed or free parameters as constraints.
void AddBounds(bool areFixed, OptimizationPlan& plan) {
  const std::vector<double>&lower = plan.limits.lower, &upper = plan.limits.upper;
  const auto add = [&](std::size_t i, double factor, double value) {
    plan.constraints.rows.push_back({std::vector<double>(lower.size()), factor * value});
    plan.constraints.rows.back().a[i] = factor;
  };
  for (std::size_t i = 0; i < lower.size(); ++i) {
    if ((lower[i] == upper[i]) != areFixed) continue;
    if (lower[i] > -kNoBound) add(i, 1, lower[i]);
    if (!areFixed && upper[i] < kNoBound) add(i, -1, upper[i]);
  }
}

// Equality constraints first.
Status SetConstraints(RequestContext& ccx, std::span<const Constraint> constraints, OptimizationPlan& plan) {
  plan.places.resize(constraints.size());
  for (const bool areEquations : {true, false}) {
    for (std::size_t i = 0; i < constraints.size(); ++i) {
      if ((constraints[i].kind == LinearConstraint::kEqual) != areEquations) continue;
      plan.places[i] = plan.constraints.rows.size();
      RETURN_IF_FAILED(AddConstraint(ccx, constraints[i], plan));
    }
    AddBounds(areEquations, plan);
    if (areEquations) plan.constraints.equalities = plan.constraints.rows.size();
  }
  return {};
}

}  // namespace

std::string OptimizationQuery::Constraint::Text() const {
  constexpr std::size_t kLongest = 128, kLongestNumber = 28;
  std::string text;
  for (std::size_t i = 0; i < factors.size(); ++i) {
    if (text.size() + parameters[i].size() + kLongestNumber > kLongest) break;
    if (factors[i] == 1) {
      text += i > 0 ? "+ " : "";
    } else {
      text += factors[i] == -1 ? "- " : NumberToText(factors[i], 12);
    }
    (text += parameters[i]) += ' ';
  }
  text += kind == kEqual ? "= " : kind == kAtLeast ? ">= " : "> ";
  return text += NumberToText(value, 12);
}

void OptimizationQuery::Describe(ParameterList& list) {
  constexpr std::int32_t kMostBounds = 100'000, kMostConstraints = 10'000;
  list.Record<QJPLIM_OPTIMIZE_PARMS>(*this);
  if (!Has(kConstraints)) constraintCount = 0;
  const auto isAmong = [](std::int32_t count, std::int32_t most) { return count >= 0 && count <= most; };
  if (!list.Check(isAmong(boundCount, kMostBounds) && isAmong(constraintCount, kMostConstraints))) return;
  ShowOptions(*this, [&](std::string_view key, const auto& value) { list.Item(key, value); });
  list.Elements("program=", programText, programLength);
  list.Names("parameterNames=", names, parameterNamesLength);
  list.Elements(values, startingValueCount);
  if (startingValueLists != 0) list.Item("startingValues=", ListsOf(values));
  list.Elements(boundList, boundCount);
  constraints.resize(static_cast<std::size_t>(constraintCount));
  for (Constraint& constraint : constraints) {
    list.Record<LinearConstraint>(constraint);
    list.Elements(constraint.factors, constraint.termCount);
    list.Names(constraint.parameters, constraint.namesLength);
    (void)list.Check(constraint.factors.size() == constraint.parameters.size());
  }
}

Status OptimizationQuery::MakePlan(RequestContext& ccx, OptimizationPlan& plan) const {
  RETURN_IF_FAILED(CompileObjective(ccx, {programText, names, !Has(kNoDerivatives)}, plan.objective));
  RETURN_IF_FAILED(SetStarts(*this, plan));
  SetBounds(boundList, *ccx.visible.table->encoding, plan);
  RETURN_IF_FAILED(SetConstraints(ccx, constraints, plan));
  plan.limits.mostSteps = 500;
  plan.limits.mostEvaluations = 1000;
  plan.limits = LimitsOf(*this, plan.limits);
  if (maximumCPUTime > 0) plan.seconds = maximumCPUTime;
  plan.shownStarts = static_cast<std::size_t>(std::max(nbest, 0));
  plan.hasDerivatives = !Has(kNoDerivatives);
  plan.wantsCovariance = !Has(kEstimatesOnly);
  plan.mayBeEmpty = Has(kEmptyIsFine);
  return {};
}

}  // namespace zolt
