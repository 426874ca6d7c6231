// Finds where a function of the rows, which a client has written as a program, is as large as it can be.
#include <algorithm>
#include <chrono>
#include <cmath>
#include <limits>

#include "actions/models/actions.h"
#include "actions/models/fit_question.h"
#include "engines/search/objective.h"
#include "engines/search/shared_search.h"
#include "request/body.h"
#include "request/flags.h"
#include "request/reply.h"
#include "request/tables.h"
#include "results/optimum_tables.h"
#include "results/send.h"

namespace zolt {
namespace {

struct Constraint : LinearConstraint {
  std::vector<double> factors;
  std::vector<std::string> parameters;

  // As clients know it.
  std::string Text() const;
};

struct OptimizeQuestion : QJPLIM_OPTIMIZE_PARMS {
  static constexpr std::int32_t kMostBounds = 100'000, kMostConstraints = 10'000;

  std::int32_t constraintCount = 0;
  Text programText;
  std::vector<Text> names;
  std::vector<double> values;  // to start from, with a missing one behind those of each name
  std::vector<BoundSpec> boundList;
  std::vector<Constraint> constraints;

  bool Has(std::uint32_t flag) const { return optimizeFlags & flag; }
  std::int32_t TableCount() const { return 4 + Has(kHistory) + !constraints.empty(); }

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_OPTIMIZE_PARMS>(*this);
    if (!Has(kConstraints)) constraintCount = 0;
    const auto isAmong = [](std::int32_t count, std::int32_t most) { return count >= 0 && count <= most; };
    if (!list.Check(isAmong(boundCount, kMostBounds) && isAmong(constraintCount, kMostConstraints))) return;
    list.ItemOrZero("optimizeFlags=", optimizeFlags);
    list.ItemOrZero("technique=", technique);
    list.ItemOrZero("minimumIterations=", minimumIterations);
    list.ItemOrZero("nbest=", nbest);
    list.Item("maximumIterations=", maximumIterations);
    list.Item("maximumFunctionCalls=", maximumFunctionCalls);
    list.Item("maximumCPUTime=", maximumCPUTime);
    list.Item("functionTolerance=", functionTolerance);
    list.Item("gradientTolerance=", gradientTolerance);
    list.Item("singular=", singular);
    list.Item("alpha=", alpha);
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

  // [1,2],[0.5,3], as far as the log shows them
  static Text ListsOf(const std::vector<double>& values) {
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
};

std::string Constraint::Text() const {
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

// What all searches of a request have in common.
struct Plan {
  ObjectiveProgram objective;
  std::vector<std::vector<double>> starts;  // the values to start from, by parameter
  LinearConstraints constraints;
  std::vector<std::size_t> places;  // of the client's constraints among them
  NewtonSearch::Limits limits;
  double seconds = std::numeric_limits<double>::max();
  double rows = 1;  // by which the sum is divided, so that tolerances mean the same for all tables
};

void SetStarts(const OptimizeQuestion& question, Plan& plan) {
  const double usual = IsMissing(question.defaultStart) ? 1 : question.defaultStart;
  plan.starts.assign(plan.objective.parameters.size(), {usual});
  auto next = question.values.begin();
  for (const Text& name : question.names) {
    const auto end = std::find_if(next, question.values.end(), IsMissing);
    if (end == question.values.end()) break;  // what no missing value ends is no list
    const auto isNamed = [&](const ProgramSymbol* symbol) { return IsSameName(symbol->name, name); };
    const auto known = std::ranges::find_if(plan.objective.parameters, isNamed);
    if (known != plan.objective.parameters.end() && next != end) {
      plan.starts[static_cast<std::size_t>(known - plan.objective.parameters.begin())].assign(next, end);
    }
    next = end + 1;
  }
}

class PlanMaker {
 public:
  PlanMaker(RequestContext& request, const OptimizeQuestion& itsQuestion, Plan& itsPlan)
      : ccx(request), question(itsQuestion), plan(itsPlan) {}

  Status Make() {
    const ObjectiveQuestion objective{question.programText, question.names,
                                      !question.Has(question.kNoDerivatives)};
    RETURN_IF_FAILED(CompileObjective(ccx, objective, plan.objective));
    SetStarts(question, plan);
    constexpr double kMostStarts = 1e6;
    double starts = 1;
    for (const std::vector<double>& values : plan.starts) starts *= static_cast<double>(values.size());
    if (starts > kMostStarts) return ZOLT_E_INVALID_OPTION;
    SetBounds();
    RETURN_IF_FAILED(AddConstraints());
    plan.limits.mostSteps = 500;
    plan.limits.mostEvaluations = 1000;
    plan.limits = LimitsOf(question, plan.limits);
    if (question.maximumCPUTime > 0) plan.seconds = question.maximumCPUTime;
    plan.rows = std::max(static_cast<double>(ccx.work.table->file->liveRows), 1.0);
    return {};
  }

 private:
  std::size_t PlaceOf(std::string_view name) const {
    const Text wanted = ccx.work.table->encoding->Decode(name);
    const auto isMeant = [&](const ProgramSymbol* symbol) { return IsSameName(symbol->name, wanted); };
    return static_cast<std::size_t>(std::ranges::find_if(plan.objective.parameters, isMeant) -
                                    plan.objective.parameters.begin());
  }

  void SetBounds() {
    constexpr double kMost = std::numeric_limits<double>::max();
    std::vector<double>&lower = plan.limits.lower, &upper = plan.limits.upper;
    lower.assign(plan.starts.size(), -kMost);
    upper.assign(plan.starts.size(), kMost);
    for (const BoundSpec& bound : question.boundList) {
      const std::size_t i = PlaceOf(FieldText(bound.name));
      if (i == lower.size() || IsMissing(bound.value)) continue;
      const bool isFixed = bound.kind == BoundSpec::kFixed;
      if (isFixed || bound.kind == BoundSpec::kBelow || bound.kind == BoundSpec::kAtMost)
        upper[i] = bound.value;
      if (isFixed || bound.kind == BoundSpec::kAbove || bound.kind == BoundSpec::kAtLeast)
        lower[i] = bound.value;
    }
  }

  // Equations first.
  Status AddConstraints() {
    std::vector<LinearConstraints::Row>& rows = plan.constraints.rows;
    const std::vector<double>&lower = plan.limits.lower, &upper = plan.limits.upper;
    const auto addBound = [&](std::size_t i, double factor, double value) {
      rows.push_back({std::vector<double>(lower.size()), factor * value});
      rows.back().a[i] = factor;
    };
    plan.places.resize(question.constraints.size());
    for (const bool isEquation : {true, false}) {
      for (std::size_t i = 0; i < question.constraints.size(); ++i) {
        const Constraint& constraint = question.constraints[i];
        if ((constraint.kind == constraint.kEqual) != isEquation) continue;
        LinearConstraints::Row row{std::vector<double>(lower.size()), constraint.value};
        for (std::size_t term = 0; term < constraint.factors.size(); ++term) {
          const std::string& name = constraint.parameters[term];
          const std::size_t place = PlaceOf(name);
          if (place == lower.size())
            return ccx.journal->Report(ZOLT_E_CONSTRAINT_NAME, {std::string_view(name)});
          row.a[place] = constraint.factors[term];
        }
        plan.places[i] = rows.size();
        rows.push_back(std::move(row));
      }
      for (std::size_t i = 0; i < lower.size(); ++i) {
        constexpr double kMost = std::numeric_limits<double>::max();
        if ((lower[i] == upper[i]) != isEquation) continue;
        if (lower[i] > -kMost) addBound(i, 1, lower[i]);
        if (!isEquation && upper[i] < kMost) addBound(i, -1, upper[i]);
      }
      if (isEquation) plan.constraints.equalities = rows.size();
    }
    return {};
  }

  RequestContext& ccx;
  const OptimizeQuestion& question;
  Plan& plan;
};

// One search: of all rows, or of those of a partition.
class Optimization {
 public:
  Optimization(RequestContext& request, const OptimizeQuestion& itsQuestion, const Plan& itsPlan,
               ObjectiveRows& itsRows)
      : ccx(request), question(itsQuestion), plan(itsPlan), rows(itsRows) {}

  // Nothing is found when there are no rows and that is fine, nor where no client waits for it.
  Status Run(std::optional<Optimum>& found) {
    Optimum optimum;
    std::vector<double> x;
    RETURN_IF_FAILED(TryStarts(optimum.starts, x));
    if (x.empty()) return {};
    RETURN_IF_FAILED(passes.Run([&] { return Search(x, optimum); }));
    if (ccx.instance.TalksToClients()) found = std::move(optimum);
    return {};
  }

 private:
  Status Search(const std::vector<double>& x, Optimum& optimum) {
    const std::optional<std::vector<double>> start = FindAllowed(x, plan.constraints);
    if (!start) {
      ccx.journal->Message(StatusLevel::Error, U"No parameters satisfy all bounds and constraints.");
      return ZOLT_E_INVALID_OPTION;
    }
    ConstrainedSearch search(plan.constraints, plan.limits);
    Status status;
    optimum.end = search.Run(*start, [&](const std::vector<double>& point) { return At(point, status); });
    RETURN_IF_FAILED(status);
    optimum.estimates = search.Best();
    optimum.steps = search.Steps();
    optimum.value = search.AtBest().value * plan.rows;
    std::int32_t evaluations = 0;
    for (const NewtonSearch::Step& step : optimum.steps) evaluations += step.evaluations;
    if (evaluations > 0) optimum.rows = rowsUsed[static_cast<std::size_t>(evaluations) - 1];
    if (NewtonSearch::IsConverged(optimum.end) && !question.Has(question.kEstimatesOnly)) {
      optimum.covariance = search.Inverse();
      for (double& value : optimum.covariance) value /= plan.rows;
    }
    for (const std::size_t place : plan.places) optimum.isActive.push_back(search.IsActive(place));
    return {};
  }

  std::vector<double> Start(std::size_t number) const {
    std::vector<double> x;
    for (const std::vector<double>& values : plan.starts) {
      x.push_back(values[number % values.size()]);
      number /= values.size();
    }
    return x;
  }

  // Shows the best ones, or all, and goes on from the best one.
  Status TryStarts(std::vector<Optimum::Start>& shown, std::vector<double>& x) {
    std::size_t count = 1;
    for (const std::vector<double>& values : plan.starts) count *= values.size();
    constexpr std::size_t kAtOnce = 1024;
    bool hasRows = false;
    double lowest = std::numeric_limits<double>::infinity();
    for (std::size_t first = 0; first < count; first += kAtOnce) {
      std::vector<std::vector<double>> points;
      for (std::size_t i = first; i < std::min(first + kAtOnce, count); ++i) {
        points.push_back(Start(i));
        for (std::size_t k = 0; k < points.back().size(); ++k) {
          points.back()[k] = std::max(plan.limits.lower[k], std::min(points.back()[k], plan.limits.upper[k]));
        }
      }
      std::vector<ObjectiveRows::Sums> sums;
      RETURN_IF_FAILED(rows.AddUp(points, false, sums));
      for (std::size_t i = 0; i < points.size(); ++i) {
        hasRows |= sums[i].rows > 0;
        if (IsMissing(sums[i].of.value)) continue;
        const double value = -sums[i].of.value / plan.rows;
        if (value < lowest) lowest = value, x = Start(first + i);
        shown.push_back({std::move(points[i]), value});
      }
      if (question.nbest > 0) KeepBest(shown);
    }
    if (x.empty() && !(question.Has(question.kEmptyIsFine) && !hasRows)) return ZOLT_E_NO_START_POINT;
    return {};
  }

  void KeepBest(std::vector<Optimum::Start>& starts) const {
    std::ranges::stable_sort(starts, {}, &Optimum::Start::value);
    starts.resize(std::min(starts.size(), static_cast<std::size_t>(question.nbest)));
  }

  // What the search makes small.
  std::optional<ConstrainedSearch::Values> At(const std::vector<double>& point, Status& status) {
    const std::chrono::duration<double> spent = std::chrono::steady_clock::now() - begin;
    if (spent.count() > plan.seconds) return {};
    status = passes.Ask(point);
    if (status.Failed()) return {};
    ConstrainedSearch::Values values = std::move(last);
    const auto turn = [&](double& value) { value = IsMissing(value) ? value : -value / plan.rows; };
    turn(values.value);
    std::ranges::for_each(values.gradient, turn);
    std::ranges::for_each(values.hessian, turn);
    return values;
  }

  Status AddUp(const std::vector<double>& point, ConstrainedSearch::Values& values) {
    if (question.Has(question.kNoDerivatives)) return AddUpDifferences(point, values);
    std::vector<ObjectiveRows::Sums> sums;
    RETURN_IF_FAILED(rows.AddUp({&point, 1}, true, sums));
    rowsUsed.push_back(sums[0].rows);
    values = std::move(sums[0].of);
    return {};
  }

  // From the function at points around this one.
  Status AddUpDifferences(const std::vector<double>& x, ConstrainedSearch::Values& values) {
    const std::size_t n = x.size();
    std::vector<double> steps;
    for (const double value : x) steps.push_back(0x1p-13 * std::max(std::abs(value), 1e-4));
    std::vector<std::vector<double>> points{x};
    const auto add = [&](std::size_t i, std::size_t j) {  // both at once, up and down
      for (const double sign : {1, -1}) {
        std::vector<double>& point = points.emplace_back(x);
        point[i] += sign * steps[i];
        if (i != j) point[j] += sign * steps[j];
      }
    };
    for (std::size_t i = 0; i < n; ++i) add(i, i);
    for (std::size_t i = 0; i < n; ++i) {
      for (std::size_t j = 0; j < i; ++j) add(i, j);
    }
    std::vector<ObjectiveRows::Sums> sums;
    RETURN_IF_FAILED(rows.AddUp(points, false, sums));
    rowsUsed.push_back(sums[0].rows);
    values.value = sums[0].of.value;
    const auto at = [&](std::size_t i) { return sums[i].of.value; };
    const auto bend = [&](std::size_t pair) { return at(pair) + at(pair + 1) - 2 * at(0); };
    std::size_t next = 1 + 2 * n;
    for (std::size_t i = 0; i < n; ++i) {
      const std::size_t own = 1 + 2 * i;
      values.gradient.push_back((at(own) - at(own + 1)) / (2 * steps[i]));
      for (std::size_t j = 0; j < i; ++j, next += 2) {
        values.hessian.push_back((bend(next) - bend(own) - bend(1 + 2 * j)) / (2 * steps[i] * steps[j]));
      }
      values.hessian.push_back(bend(own) / (steps[i] * steps[i]));
    }
    return {};
  }

  RequestContext& ccx;
  const OptimizeQuestion& question;
  const Plan& plan;
  ObjectiveRows& rows;
  std::vector<std::int64_t> rowsUsed;  // by evaluation
  ConstrainedSearch::Values last{kMissing, {}, {}};
  SharedSearch passes{ccx, [this](std::span<const double> point) {
                        last = {kMissing, {}, {}};
                        return AddUp({point.begin(), point.end()}, last);
                      }};
  const std::chrono::steady_clock::time_point begin = std::chrono::steady_clock::now();
};

// Of all processes.
std::vector<std::string> PartitionKeys(RequestContext& ccx) {
  const PartitionIndex& index = *ccx.work.table->partitions;
  std::vector<std::string> keys;
  for (int member = 0; member < ccx.Grid().Size(); ++member) {
    std::string all;
    if (member == ccx.Grid().Rank()) {
      for (const Partition& partition : index.partitions) all += partition.key;
    }
    BroadcastWhole(ccx.Grid(), member, all);
    for (std::size_t i = 0; i < all.size(); i += index.keyLength)
      keys.push_back(all.substr(i, index.keyLength));
  }
  return keys;
}

// A program that asks where partitions begin sees all of them, unless the client wants one after the other.
bool IsByPartition(const RequestContext& ccx, const ObjectiveProgram& objective) {
  if (!IsByGroup(ccx) || ccx.header.flags2 & (flag2::partitionKey | flag2::wholePartitions)) return false;
  return ccx.header.flags & flag::byPartition || !objective.readsPartitions;
}

Status CheckGroups(RequestContext& ccx) {
  const ServerTable& table = *ccx.work.table;
  if (!table.partitions) return ccx.journal->Report(ZOLT_E_TABLE_NOT_PARTITIONED, {TextView(table.wideName)});
  TextView names = ccx.body.groupNames;
  const std::vector<const qjVar*> columns = PartitionColumns(table);
  while (!names.empty()) {
    const TextView name = TakeName(names);
    const auto isMeant = [&](const qjVar* column) { return IsSameName(column->name, name); };
    if (!name.empty() && std::ranges::none_of(columns, isMeant)) {
      ccx.journal->Message(StatusLevel::Error, U"Functions are optimised by the partitions of a table only.");
      return ZOLT_E_INVALID_OPTION;
    }
  }
  return CheckPartitionColumns(ccx);
}

OptimumReport ReportOf(const OptimizeQuestion& question, const Plan& plan) {
  OptimumReport report;
  for (const ProgramSymbol* const symbol : plan.objective.parameters)
    report.parameters.push_back(symbol->name);
  for (const Constraint& constraint : question.constraints) report.constraints.push_back(constraint.Text());
  report.technique = question.technique;
  report.limits = {plan.limits, plan.seconds};
  report.alpha = question.alpha;
  report.hasHistory = question.Has(question.kHistory);
  return report;
}

void BeginReply(RequestContext& ccx, const OptimizeQuestion& question, std::size_t results,
                std::size_t keyLength) {
  SendRCAndMessages(ccx, {});
  ccx.client.Write(std::array<std::int32_t, 4>{1, static_cast<std::int32_t>(results), question.TableCount(),
                                               static_cast<std::int32_t>(keyLength)});
}

void SendResult(RequestContext& ccx, const OptimizeQuestion& question, const std::string& key,
                std::span<const QJTable> tables) {
  ccx.client.WriteBytes(key);
  for (std::size_t i = 0; i < static_cast<std::size_t>(question.TableCount()); ++i) {
    SendQJTabTable(ccx, i < tables.size() ? &tables[i] : nullptr);
  }
  (void)ccx.client.Flush();  // a client that has gone is for the next search to see
}

Status RunAndReply(RequestContext& ccx, const OptimizeQuestion& question, const Plan& plan) {
  const OptimumReport report = ReportOf(question, plan);
  ObjectiveRows rows(ccx, plan.objective);
  const auto run = [&](const Work& work, const std::string& key, std::vector<QJTable>& tables) -> Status {
    RETURN_IF_FAILED(rows.Find(work));
    std::optional<Optimum> found;
    const Status status = Optimization(ccx, question, plan, rows).Run(found);
    if (found) tables = MakeTables(ccx, key, report, *found);
    return status;
  };
  if (!IsByPartition(ccx, plan.objective)) {
    std::string key;
    if (ccx.header.flags2 & flag2::partitionKey) {
      key = ccx.body.partitionKey;
      key.resize(ccx.work.table->partitions->keyLength, ' ');
    }
    std::vector<QJTable> tables;
    RETURN_IF_FAILED(run(ccx.work, key, tables));
    BeginReply(ccx, question, 1, key.size());
    SendResult(ccx, question, key, tables);
    return {};
  }
  RETURN_IF_FAILED(Agreed(ccx, [&] { return CheckGroups(ccx); }));
  const std::vector<std::string> keys = PartitionKeys(ccx);
  if (keys.empty()) BeginReply(ccx, question, 0, 0);
  Status status;
  for (const std::string& key : keys) {
    std::vector<QJTable> tables;
    if (status.Ok()) {
      Work work = ccx.work;
      work.file = RowsOf(work.table->partitions->Find(key), *work.table->file);
      work.partitionKey = key;
      status = run(work, key, tables);
      if (status == ZOLT_E_NO_START_POINT) status = {};  // the others may have what this one hasn't
    }
    // Once the client has results, those that are missing tell it of a failure.
    if (!ccx.answered) {
      RETURN_IF_FAILED(status);
      BeginReply(ccx, question, keys.size(), key.size());
    }
    SendResult(ccx, question, key, tables);
  }
  return status;
}

}  // namespace

// The results of each partition reach the client before the next one is looked at.
Status Optimize(RequestContext& ccx) {
  OptimizeQuestion known;
  known.constraintCount = ccx.header.subAction;
  Parameters<OptimizeQuestion> question(ccx, std::move(known));
  RETURN_IF_FAILED(question.Read());
  if (!IsMissing(question.alpha) && !(question.alpha > 0 && question.alpha < 1)) question.alpha = 0.05;
  Plan plan;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return PlanMaker(ccx, question, plan).Make(); }));
  if (ccx.work.grant && !ccx.work.grant->rowFilter.empty()) {  // how many rows there are is nobody's
    std::int64_t seen;
    RETURN_IF_FAILED(CountRows(ccx, seen));
    plan.rows = std::max(static_cast<double>(seen), 1.0);
  }
  RETURN_IF_FAILED(RunAndReply(ccx, question, plan));
  return ccx.client.Flush();
}

}  // namespace zolt
