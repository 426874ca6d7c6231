#include "actions/stats/forecast_query.h"

#include <algorithm>

#include "host/api/missing.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

// Series sent by the client have one value for each period.
constexpr AggregatorName kNoAggregator{0, U"None", U"None"};
constexpr AggregatorName kAggregators[] = {
    {statistic::mean, U"Mean", U"Mean"},
    {statistic::n, U"N", U"N"},
    {statistic::sum, U"Sum", U"Sum"},
    {statistic::stdDev, U"Std", U"Std"},
    {statistic::stdErr, U"StdErr", U"StdErr"},
    {statistic::var, U"Var", U"Var"},
    {statistic::uss, U"USS", U"USS"},
    {statistic::css, U"CSS", U"CSS"},
    {statistic::t, U"T", U"T"},
    {statistic::prT, U"Prob T", U"PRT"},
    {statistic::min, U"Min   ", U"Min   "},
    {statistic::max, U"Max   ", U"Max   "},
    {statistic::cv, U"CV    ", U"CV    "},
};

bool IsKnown(std::int32_t code) {
  return std::ranges::find(kAggregators, code, &AggregatorName::code) != std::end(kAggregators);
}

}  // namespace

const AggregatorName& NameOfAggregator(std::int32_t code) {
  return code == 0 ? kNoAggregator : *std::ranges::find(kAggregators, code, &AggregatorName::code);
}

void ForecastQuery::Describe(ParameterList& list) {
  constexpr int kLevelOfAlpha = 3, kLevelOfCompanions = 4;
  list.Record<ForecastParms>(*this);
  if (Has(kClientSeries) || !hasTable) {
    list.Names("varNames=", names, varNameChars, varNameCount);
  } else {
    list.NumericColumns(columns, varNameChars, varNameCount);
  }
  list.Item("timeVar=", timeVar);
  list.Item("timeFormat=", timeFormat);
  list.Item("forecastFlags=", forecastFlags);
  list.Item("lead=", lead);
  list.Item("tail=", tail);
  list.Elements(aggregators, aggregatorCount);
  if (!Has(kClientSeries)) list.Item("aggregators=", aggregators);
  if (Has(kCovariates | kCompanions)) {
    list.Record(roleCount);
    list.Elements(roles, roleCount);
  }
  if (Has(kAlpha) && clientLevel >= kLevelOfAlpha) list.Record(alpha);
  if (Has(kCompanions) && clientLevel >= kLevelOfCompanions) {
    std::int32_t count = static_cast<std::int32_t>(companions.size());
    list.Record(count);
    list.Elements(companions, count);
  }
  if (Has(kClientSeries) && hasRepresentation) list.Record(representation);
}

Status ForecastQuery::FindNames(RequestContext& ccx) {
  RETURN_IF_FAILED(FindNumericColumn(ccx, FieldText(timeVar), time));
  if (varNameChars == 0) std::erase(columns, time);
  return columns.empty() ? ZOLT_E_VAR_NAME_MISSING : Status();
}

Status ForecastQuery::FindClientNames() {
  if (names.empty()) return ZOLT_E_FCST_NOTHING_NAMED;
  for (const Text& name : names) clientColumns.emplace_back().name = name;
  RETURN_IF_FAILED(AddCompanions());
  clientColumns.emplace_back().name = FieldText(timeVar);
  for (const qjVar& column : clientColumns) columns.push_back(&column);
  columns.pop_back();
  time = &clientColumns.back();
  aggregators.clear();
  forecastFlags &= ~(kKnownOnly | kAheadOnly);
  return {};
}

// Companions of a column become covariates, like the column itself.
Status ForecastQuery::AddCompanions() {
  if (roles.size() > names.size()) return ZOLT_E_INVALID_OPTION;
  if (!companions.empty()) roles.resize(names.size());
  for (const XVarRecord& each : companions) {
    const auto isIts = [&](const Text& name) { return IsSameName(name, FieldText(each.variable)); };
    const auto column = std::ranges::find_if(names, isIts);
    if (column == names.end() || roles[static_cast<std::size_t>(column - names.begin())] != kHasCompanions) {
      return ZOLT_E_INVALID_OPTION;
    }
    clientColumns.emplace_back().name = FieldText(each.companion);
    roles.push_back(kIsCovariate);
  }
  return {};
}

Status ForecastQuery::CheckAndComplete(RequestContext& ccx) {
  if (!hasTable && !Has(kClientSeries)) return ZOLT_E_FCST_NOTHING_NAMED;
  if (FieldText(timeVar).empty()) return ZOLT_E_FCST_TIME_MISSING;
  RETURN_IF_FAILED(Has(kClientSeries) ? FindClientNames() : FindNames(ccx));
  timeShown = FormatColumns({time}, FieldText(timeFormat), true).front().format;
  if (roles.size() > columns.size() || lead < 0) return ZOLT_E_INVALID_OPTION;
  roles.resize(columns.size());
  const std::int32_t defaultValue = Has(kClientSeries) ? 0 : statistic::mean;
  std::ranges::replace(aggregators, 0, defaultValue);
  if (!std::ranges::all_of(aggregators, IsKnown)) return ZOLT_E_UNKNOWN_STATISTIC;
  aggregators.resize(columns.size(), defaultValue);  // clients may send more aggregators than columns
  countsGaps = IsOurClient(ccx) && !Has(kClientSeries);
  if (Series().empty()) return ZOLT_E_VAR_NAME_MISSING;
  constexpr std::int32_t kMostAhead = 10'000'000;  // larger results couldn't be sent
  if (lead > kMostAhead) return ZOLT_E_NO_MEMORY;
  if (lead == 0) lead = 6;
  if (!(alpha > 0 && alpha < 1)) alpha = 0.05;
  return {};
}

std::vector<std::size_t> ForecastQuery::FindColumns(bool wantsCovariates) const {
  std::vector<std::size_t> found;
  for (std::size_t i = 0; i < columns.size(); ++i) {
    const bool isCovariate = roles[i] == kIsCovariate || (Has(kClientSeries) && roles[i] == kHasCompanions);
    const bool isOther = Has(kClientSeries) && roles[i] > kHasCompanions;  // roles that aren't supported
    if (isCovariate == wantsCovariates && !isOther) found.push_back(i);
  }
  return found;
}

}  // namespace zolt
