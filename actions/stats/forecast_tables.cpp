#include "actions/stats/forecast_tables.h"

#include <algorithm>

#include "engines/aggregates/aggregators.h"
#include "groups/period_start.h"
#include "results/groups/result_table.h"
#include "results/layout.h"

namespace zolt {
namespace {

// Describes a series and its model.
struct Information {
  TextView unit;
  Text interval, model;
  std::vector<double> numbers;
};

Information Describe(const RequestContext& ccx, const ForecastQuery& query, const Calendar& calendar,
                     const SeriesForecast& series) {
  const std::size_t ahead = static_cast<std::size_t>(query.lead);
  const std::size_t periods = series.actual.size() - ahead;
  const char32_t* const unit = calendar.KindOfTimes() == DateKind::Dates       ? U"D"
                               : calendar.KindOfTimes() == DateKind::DateTimes ? U"T"
                                                                               : U"O";
  Information information{unit, FromAscii(series.interval), FromAscii(series.forecast.model), {}};
  if (series.forecast.isCombined) information.model.insert(0, U"Median, likeliest: ");
  for (const std::size_t number :
       {series.forecast.season, series.stamps, periods - series.known, periods, series.known, ahead}) {
    information.numbers.push_back(static_cast<double>(number));
  }
  if (query.Has(query.kCovariates))
    information.numbers.push_back(static_cast<double>(query.Covariates().size()));
  information.numbers.push_back(0);  // always success, because failed forecasts have no table
  if (IsOurClient(ccx)) {
    information.numbers.push_back(series.unusualTime);
    information.numbers.push_back(calendar.BeginOf(calendar.TimeAt(calendar.LastPlace())));
    information.numbers.push_back(series.strayTime);
    information.numbers.push_back(series.incompleteTime);
    information.numbers.push_back(series.earlyTime);
    for (const bool remark : {series.forecast.isPartOfDay, series.forecast.isRaised, series.forecast.isLow})
      information.numbers.push_back(remark ? 1 : kMissing);
  }
  return information;
}

std::vector<TextView> NumbersOf(const RequestContext& ccx, const ForecastQuery& query) {
  std::vector<TextView> names{U"Seasonality", U"NStamps", U"NMissT", U"NPeriods", U"NFit", U"NFor"};
  if (query.Has(query.kCovariates)) names.push_back(U"NIndep");
  names.push_back(U"RunCode");
  if (IsOurClient(ccx))
    names.insert(names.end(), {U"UnusualTime", U"LastTime", U"StrayTime", U"IncompleteTime", U"EarlyTime",
                               U"PartOfDay", U"Raised", U"Low"});
  return names;
}

TextView TableName(const RequestContext& ccx, const ForecastQuery& query) {
  return query.Has(query.kClientSeries) ? U"    " : TextView(ccx.visible.table->wideName);
}

QJTable ForecastInfo(const RequestContext& ccx, const ForecastQuery& query, const Calendar& calendar,
                     std::size_t column, const SeriesForecast& series) {
  QJTable table = MakeQJTab(ccx, U"ForecastInfo");
  std::vector<cDesc> columns;
  for (const TextView name : {U"Table", U"Variable", U"Aggregator", U"TimeStamp", U"Interval", U"Units"}) {
    columns.push_back({name, CellType::Character});
  }
  for (const TextView name : NumbersOf(ccx, query)) columns.push_back({name});
  columns.push_back({U"ModelUsed", CellType::Character});
  table.AddColumns(columns);
  const Information information = Describe(ccx, query, calendar, series);
  table.Add(TableName(ccx, query));
  table.Add(TextView(query.columns[column]->name));
  table.Add(NameOfAggregator(query.aggregators[column]).text);
  table.Add(FieldText(query.timeVar));
  table.Add(TextView(information.interval));
  table.Add(information.unit);
  for (const double number : information.numbers) table.Add(number);
  table.Add(TextView(information.model));
  table.EndRow();
  return table;
}

double ResidualAt(const SeriesForecast& series, std::size_t i) {
  const double actual = series.actual[i], predicted = series.forecast.predicted[i];
  return IsMissing(actual) || IsMissing(predicted) ? kMissing : actual - predicted;
}

TextView TimeName(const ForecastQuery& query, TextView otherwise) {
  return query.Has(query.kTimeName) ? FieldText(query.timeVar) : otherwise;
}

QJTable ForecastTable(const RequestContext& ccx, const ForecastQuery& query, std::size_t column,
                      const std::vector<double>& times, const SeriesForecast& series) {
  QJTable table = MakeQJTab(ccx, U"Forecast");
  table.AddColumns({{U"Table", CellType::Character},
                    {U"Variable", CellType::Character},
                    {U"Aggregator", CellType::Character},
                    {TimeName(query, U"Date")},
                    {U"Actual"},
                    {U"Predict"},
                    {U"Residual"},
                    {U"StdErr"},
                    {U"Upper"},
                    {U"Lower"}});
  const Forecast& forecast = series.forecast;
  for (std::size_t i = series.begin; i < series.end; ++i) {
    table.AddRow(TableName(ccx, query), TextView(query.columns[column]->name),
                 NameOfAggregator(query.aggregators[column]).text, times[i], series.actual[i],
                 forecast.predicted[i], ResidualAt(series, i), forecast.stdErr[i], forecast.upper[i],
                 forecast.lower[i]);
  }
  return table;
}

QJTable ForecastXVars(const RequestContext& ccx, const ForecastQuery& query,
                      const GroupForecasts& groupForecasts, const SeriesForecast& series) {
  QJTable table = MakeQJTab(ccx, U"ForecastXVars");
  std::vector<cDesc> columns{{U"Table", CellType::Character}};
  for (const std::size_t covariate : query.Covariates()) columns.push_back({query.columns[covariate]->name});
  columns.push_back({TimeName(query, U"Date")});
  table.AddColumns(columns);
  for (std::size_t i = series.begin; i < series.end; ++i) {
    table.Add(TableName(ccx, query));
    for (const Covariate& covariate : groupForecasts.covariates) table.Add(covariate.values[i]);
    table.Add(groupForecasts.times[i]);
    table.EndRow();
  }
  return table;
}

// Returns a name like `_sales_Mean_Predict_`.
ColumnName ComposeName(TextView name, std::initializer_list<TextView> parts) {
  constexpr std::size_t kLongest = 31;  // limit of clients
  Text ending = U"_";
  for (const TextView part : parts) (ending += part) += U'_';
  return {U"_", name, ending, kLongest};
}

Status StoreInformation(RequestContext& ccx, const ForecastQuery& query, const Calendar& calendar,
                        const GroupBy& groupBy, const ForecastsByGroup& forecastsByGroup,
                        TemporaryTable& newTable) {
  constexpr std::int64_t kInterval = 88, kUnit = 4, kAggregator = 6;
  const std::int64_t model = IsOurClient(ccx) ? 64 : 1024;  // other clients expect more than any name needs
  const Transcoder& encoding = *ccx.visible.table->encoding;
  const std::vector<std::size_t> columns = query.Series();
  const std::string time = encoding.Encode(FieldText(query.timeVar));
  std::vector<std::string> names;
  std::size_t width = 1;
  for (const std::size_t column : columns) {
    names.push_back(encoding.Encode(query.columns[column]->name));
    width = std::max(width, names.back().size());
  }
  RowLayout layout;
  AddKeyColumns(groupBy, layout);
  layout.AddChrVar(U"_Variable_", static_cast<std::int64_t>(width));
  layout.AddChrVar(U"_Aggregator_", kAggregator);
  layout.AddChrVar(U"_TimeStamp_", static_cast<std::int64_t>(time.size()));
  layout.AddChrVar(U"_Interval_", kInterval);
  layout.AddChrVar(U"_Unit_", kUnit);
  for (const TextView name : NumbersOf(ccx, query)) layout.AddNumVar(U"_" + Text(name) + U"_");
  layout.AddChrVar(U"_ModelUsed_", model);
  const auto write = [&](GroupPlace group, GroupRows& rows) {
    const GroupForecasts& groupForecasts = forecastsByGroup[group];
    for (std::size_t i = 0; i < columns.size(); ++i) {
      const Information information = Describe(ccx, query, calendar, groupForecasts.series[i]);
      const auto encode = [&](TextView text) { return encoding.Encode(text); };
      RowWriter& row = rows.Add();
      row.Add(names[i]).Add(encode(NameOfAggregator(query.aggregators[columns[i]]).text)).Add(time);
      row.Add(encode(information.interval)).Add(encode(information.unit));
      for (const double number : information.numbers) row.Add(number);
      row.Add(encode(information.model));
    }
  };
  return MakeGroupTable(ccx, groupBy, forecastsByGroup.AllKeys(), layout, write, newTable);
}

Status StorePredictions(RequestContext& ccx, const ForecastQuery& query, const GroupBy& groupBy,
                        const ForecastsByGroup& forecastsByGroup, TemporaryTable& newTable) {
  RowLayout layout;
  AddKeyColumns(groupBy, layout);
  qjVar time = *query.time;
  time.name = TimeName(query, U"_Date_");
  GroupBy periods;
  const FormattedColumn shown{query.time, query.timeShown};
  RETURN_IF_FAILED(periods.Add(ccx, ccx.visible, shown));
  PeriodStart start;
  if (IsOurClient(ccx)) start = PeriodStart(periods.keys.front(), shown, HasPlainKeys(ccx));
  layout.AddRawVar(time, IsOurClient(ccx) ? start.Format() : query.timeShown);
  for (const std::size_t column : query.Series()) {
    const TextView name = query.columns[column]->name;
    const TextView aggregator = NameOfAggregator(query.aggregators[column]).inName;
    const ValueRelation valueRelation = ValueRelationOf(query.aggregators[column]);
    for (const TextView part : {U"Actual", U"Predict", U"Residual", U"StdErr", U"Upper", U"Lower"}) {
      const bool isDistance = part == U"Residual" || part == U"StdErr";
      layout.AddVar(
          DerivedNumberColumn(query.columns[column], isDistance ? ValueRelation::None : valueRelation),
          ComposeName(name, {aggregator, part}));
    }
    if (!query.Has(query.kCovariates)) continue;
    for (const std::size_t covariate : query.Covariates()) {
      const TextView other = query.columns[covariate]->name;
      layout.AddNumVar(ComposeName(name, {other.substr(0, 28)}));
    }
  }
  const auto write = [&](GroupPlace group, GroupRows& rows) {
    const GroupForecasts& groupForecasts = forecastsByGroup[group];
    const SeriesForecast& any = groupForecasts.series.front();
    for (std::size_t i = any.begin; i < any.end; ++i) {
      RowWriter& row =
          rows.Add().Add(IsMissing(groupForecasts.times[i]) ? kMissing : start.Of(groupForecasts.times[i]));
      for (const SeriesForecast& series : groupForecasts.series) {
        const Forecast& forecast = series.forecast;
        row.Add(series.actual[i]).Add(forecast.predicted[i]).Add(ResidualAt(series, i));
        row.Add(forecast.stdErr[i]).Add(forecast.upper[i]).Add(forecast.lower[i]);
        if (!query.Has(query.kCovariates)) continue;
        for (const Covariate& covariate : groupForecasts.covariates) row.Add(covariate.values[i]);
      }
    }
  };
  return MakeGroupTable(ccx, groupBy, forecastsByGroup.AllKeys(), layout, write, newTable);
}

}  // namespace

std::vector<QJTable> ForecastTables(const RequestContext& ccx, const ForecastQuery& query,
                                    const Calendar& calendar, const GroupForecasts& groupForecasts) {
  std::vector<QJTable> tables;
  const std::vector<std::size_t> columns = query.Series();
  for (std::size_t i = 0; i < columns.size(); ++i) {
    const SeriesForecast& series = groupForecasts.series[i];
    if (query.Has(query.kInformation)) {
      tables.push_back(ForecastInfo(ccx, query, calendar, columns[i], series));
    }
    tables.push_back(ForecastTable(ccx, query, columns[i], groupForecasts.times, series));
    if (!query.ShowsCovariates()) continue;
    const bool isEmpty = query.Has(query.kClientSeries) && groupForecasts.covariates.empty();
    tables.push_back(isEmpty ? QJTable(U"") : ForecastXVars(ccx, query, groupForecasts, series));
  }
  return tables;
}

Status StoreForecasts(RequestContext& ccx, const ForecastQuery& query, const Calendar& calendar,
                      const GroupBy& groupBy, const ForecastsByGroup& forecastsByGroup, TableReply& result) {
  const bool hasInformation = query.Has(query.kInformation);
  result.stored.resize(hasInformation ? 2 : 1);
  if (hasInformation) {
    RETURN_IF_FAILED(
        StoreInformation(ccx, query, calendar, groupBy, forecastsByGroup, result.stored.front()));
  }
  RETURN_IF_FAILED(StorePredictions(ccx, query, groupBy, forecastsByGroup, result.stored.back()));
  return Agreed(ccx, [&] {
    if (!ccx.instance.TalksToClients()) return Status();
    QJTable table = MakeQJTab(ccx, U"ForecastSummary");
    table.AddColumns({{U"Descr", CellType::Character}, {U"Value", CellType::Character}});
    table.AddRow(ZOLT_T_RESULTTAB_8DD, TextView(ccx.visible.table->wideName));
    if (hasInformation) table.AddRow(ZOLT_T_FCSTTAB_A0A, std::string_view(result.stored.front().table->name));
    table.AddRow(ZOLT_T_FCSTTAB_A0B, std::string_view(result.stored.back().table->name));
    result.tables.push_back(std::move(table));
    return Status();
  });
}

}  // namespace zolt
