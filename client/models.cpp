#include "client/models.h"

#include <algorithm>
#include <array>

#include "client/column_field.h"
#include "client/columns.h"
#include "client/results.h"
#include "numeric/likelihood/family.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

std::int32_t NumberOf(const std::vector<ColumnInfo>& columns, TextView name) {
  const auto found = std::ranges::find_if(
      columns, [&](const ColumnInfo& column) { return IsSameName(FieldText(column.record.name), name); });
  if (found == columns.end()) {
    throw std::runtime_error("The table has no column \"" + ToUtf8(name) + "\", which the model uses.");
  }
  return found->record.number;
}

void WriteQuery(Connection& connection, const ModelRequest& query, const std::vector<ColumnInfo>& columns) {
  QJPLIM_FITMODEL_PARMS parameters = query.parameters;
  const Text classes = JoinNames(query.classes), ids = JoinNames(query.ids);
  FillColumn(parameters.responseVar, query.response);
  FillColumn(parameters.weightVar, query.weight);
  FillColumn(parameters.freqVar, query.frequency);
  FillColumn(parameters.offsetVar, query.offset);
  FillColumn(parameters.trialVar, query.trials);
  parameters.classVarsLength = static_cast<std::int32_t>(classes.size());
  parameters.idVarNamesLength = static_cast<std::int32_t>(ids.size());
  parameters.idVarCount = static_cast<std::int32_t>(query.ids.size());
  parameters.effectCount = static_cast<std::int32_t>(query.effects.size());
  if (!query.role.empty()) parameters.fitModelFlags |= parameters.kRole;
  if (query.optimization) parameters.fitModelFlags |= parameters.kOptimization;
  if (query.scoreCode) parameters.fitModelFlags |= parameters.kScoreCode;
  connection.Write(parameters);
  connection.WriteText(classes);
  connection.WriteText(ids);
  for (const std::vector<Text>& effect : query.effects) {
    QJPLIM_EFFECT_PARMS record{};
    record.varCount = static_cast<std::int32_t>(effect.size());
    connection.Write(record);
    for (const Text& name : effect) connection.Write(NumberOf(columns, name));
  }
  if (query.optimization) connection.Write(*query.optimization);
  if (!query.role.empty()) {
    std::array<QJChar, 36> role{};
    std::ranges::copy(query.role.substr(0, role.size()), role.begin());
    connection.Write(role);
  }
  if (parameters.linkFunction == Link::kPower) connection.Write(query.linkPower);
  if (parameters.distribution == Family::kT) connection.Write(query.tDegreesOfFreedom);
  if (query.scoreCode) connection.Write(*query.scoreCode);
  connection.Write(query.parameterLimit);
}

Connection AskForAssessment(const ServerAddress& server, const Selection& rows,
                            const AssessmentRequest& query) {
  const Text names = JoinNames(query.predictions);
  QJPLIM_ASSESS_PARMS parameters{};
  parameters.varNameCount = static_cast<std::int32_t>(query.predictions.size());
  parameters.varNameChars = static_cast<std::int32_t>(names.size());
  parameters.cutStep = query.cutStep;
  parameters.binCount = query.bins;
  FillColumn(parameters.yVarName, query.target);
  FillField(parameters.yFormat, query.format);
  parameters.eventCount = static_cast<std::int32_t>(query.events.size());
  Connection connection(server);
  Ask(connection, action::assess, rows);
  const std::string events = connection.FromUtf8(query.events);
  parameters.eventBytes = static_cast<std::int32_t>(events.size());
  connection.Write(parameters);
  connection.WriteText(names);
  connection.Write(std::as_bytes(std::span(events)));
  connection.Expect();
  return connection;
}

void WriteConstraint(Connection& connection, const OptimizeRequest::Constraint& wanted) {
  std::string parameters;
  std::vector<double> factors;
  for (const auto& [parameter, factor] : wanted.terms) {
    (parameters += parameter) += '\0';
    factors.push_back(factor);
  }
  LinearConstraint constraint{};
  constraint.value = wanted.value;
  constraint.kind = wanted.kind;
  constraint.namesLength = static_cast<std::int32_t>(parameters.size());
  constraint.termCount = static_cast<std::int32_t>(factors.size());
  connection.Write(constraint);
  connection.Write(std::as_bytes(std::span(factors)));
  connection.Write(std::as_bytes(std::span(parameters)));
}

}  // namespace

const QJTable* ModelResult::Find(TextView name, std::size_t group) const {
  const auto find = [name](const std::vector<QJTable>& among) {
    const auto found = std::ranges::find(among, name, &QJTable::Name);
    return found == among.end() ? nullptr : &*found;
  };
  const QJTable* const common = find(tables);
  return common || group >= groups.size() ? common : find(groups[group].tables);
}

ModelResult AskFitModel(const ServerAddress& server, const Selection& rows, const ModelRequest& query) {
  std::vector<ModelResult::Group> groups;
  ModelResult result =
      AskFitModel(server, rows, query, [&](ModelResult::Group group) { groups.push_back(std::move(group)); });
  result.groups = std::move(groups);
  return result;
}

ModelResult AskFitModel(const ServerAddress& server, const Selection& rows, const ModelRequest& query,
                        const std::function<void(ModelResult::Group)>& take) {
  const std::vector<ColumnInfo> columns = AskColumnInfo(server, rows.table);
  Connection connection(server);
  Ask(connection, action::fitModel, rows);
  WriteQuery(connection, query, columns);
  connection.Expect();

  ModelResult result;
  const auto [version, once, groups, perGroup, trailing] = connection.Read<std::array<std::int32_t, 5>>();
  result.tables = ReadTables(connection, once);
  for (std::int32_t i = 0; i < groups; ++i) {
    const auto keyLength = connection.Read<std::int32_t>();
    auto key = connection.InUtf8(connection.Read<std::string>(keyLength));
    take({std::move(key), ReadTables(connection, perGroup)});
  }
  for (const QJTable& table : ReadTables(connection, trailing)) result.tables.push_back(table);
  result.temporaryTables = ReadIdentities(connection);
  return result;
}

std::vector<QJTable> AskAssessment(const ServerAddress& server, const Selection& rows,
                                   const AssessmentRequest& query) {
  Connection connection = AskForAssessment(server, rows, query);
  return ReadTableSet(connection);
}

std::vector<std::string> AskAssessmentTables(const ServerAddress& server, const Selection& rows,
                                             const AssessmentRequest& query) {
  Connection connection = AskForAssessment(server, AsTable(rows), query);
  (void)ReadTableSet(connection);
  return ReadIdentities(connection);
}

std::vector<SmoothedPair> AskSmoothCurves(const ServerAddress& server, const Selection& rows,
                                          const SmoothingRequest& query) {
  const Text names = JoinNames(query.columns);
  QJPLIM_PSPLINE_PARMS parameters = query.parameters;
  parameters.varNameCount = static_cast<std::int32_t>(query.columns.size());
  parameters.varNameChars = static_cast<std::int32_t>(names.size());
  Selection wanted = rows;
  if (query.onlyFirst) wanted.by.flags |= flag::firstWithOthers;
  if (query.asFound) wanted.by.flags |= flag::asFound;
  Connection connection(server);
  Ask(connection, action::pSpline, wanted);
  connection.Write(parameters);
  connection.WriteText(names);
  connection.Expect();
  std::vector<SmoothedPair> pairs;
  for (auto left = connection.Read<std::int32_t>(); left > 0; --left) {
    SmoothedPair pair{connection.Read<QJPLIM_PSPLINE>(), {}, {}, {}};
    pair.y = connection.Read<std::vector<double>>(pair.record.points);
    pair.x = connection.Read<std::vector<double>>(pair.record.points);
    pair.coefficients = connection.Read<std::vector<double>>(pair.record.coefficients);
    pairs.push_back(std::move(pair));
  }
  return pairs;
}

QJPLIM_OPTIMIZE_PARMS OptimizeRequest::UsualOptions() {
  QJPLIM_OPTIMIZE_PARMS options{};
  options.technique = 4;
  options.minimumIterations = -1;
  options.maximumIterations = options.maximumFunctionCalls = options.maximumCPUTime = kMissing;
  options.functionTolerance = options.gradientTolerance = options.singular = kMissing;
  options.alpha = 0.05;
  options.defaultStart = kMissing;
  return options;
}

ModelResult AskOptimum(const ServerAddress& server, const Selection& rows, const OptimizeRequest& query) {
  std::vector<Text> names;
  std::vector<double> starts;
  for (const auto& [name, values] : query.parameters) {
    names.push_back(name);
    starts.insert(starts.end(), values.begin(), values.end());
    starts.push_back(kMissing);
  }
  const Text joined = JoinNames(names);
  QJPLIM_OPTIMIZE_PARMS options = query.options;
  options.programLength = static_cast<std::int32_t>(query.program.size());
  options.parameterNamesLength = static_cast<std::int32_t>(joined.size());
  options.startingValueLists = static_cast<std::int32_t>(names.size());
  options.startingValueCount = static_cast<std::int32_t>(starts.size());
  options.boundCount = static_cast<std::int32_t>(query.bounds.size());
  if (!query.constraints.empty()) options.optimizeFlags |= options.kConstraints;
  QJPLIM_ACTION header = MakeHeader(action::optimize, rows.table);
  header.subAction = static_cast<std::int32_t>(query.constraints.size());

  Connection connection(server);
  Ask(connection, header, rows);
  connection.Write(options);
  connection.WriteText(query.program);
  connection.WriteText(joined);
  connection.Write(std::as_bytes(std::span(starts)));
  for (const auto& [parameter, kind, value] : query.bounds) {
    BoundSpec bound{};
    (void)FillField(bound.name, parameter);
    bound.kind = kind;
    bound.value = value;
    connection.Write(bound);
  }
  for (const auto& constraint : query.constraints) WriteConstraint(connection, constraint);
  connection.Expect();
  ModelResult result;
  const auto [version, partitions, tables, keyLength] = connection.Read<std::array<std::int32_t, 4>>();
  for (std::int32_t i = 0; i < partitions; ++i) {
    auto key = connection.InUtf8(connection.Read<std::string>(keyLength));
    result.groups.push_back({std::move(key), ReadTables(connection, tables)});
  }
  return result;
}

}  // namespace zolt
