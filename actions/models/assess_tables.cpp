#include "actions/models/assess_tables.h"

#include <algorithm>
#include <functional>
#include <numeric>

#include "groups/group_selection.h"
#include "results/groups/result_table.h"
#include "results/layout.h"
#include "results/model_tables.h"

namespace zolt {
namespace {

// Computes the rows of the tables, by group.
class AssessTables {
 public:
  using Write = std::function<void(const qjVar& column, std::size_t event, std::span<const double> numbers)>;

  explicit AssessTables(const Assessment& itsAssessment) : assessment(itsAssessment) {}

  // For the first `events` events.
  void ForEachLift(std::size_t group, std::size_t events, const Write& write) const {
    ForEachEvent(group, events, [&](std::size_t series, std::size_t event, std::span<const double> rows) {
      const std::size_t segments = assessment.Segments();
      const auto bins = ComputeAssessLift(rows.first(segments),
                                          assessment.RowsOf(series, event).first(segments), assessment.bins);
      for (std::size_t i = 0; i < bins.size(); ++i) {
        const LiftBin& b = bins[i];
        write(ColumnOf(series), event,
              std::array{b.depth, ValueOf(series, i, bins.size()), b.rows, b.events, b.eventsBest, b.resp,
                         b.respBest, b.lift, b.liftBest, b.cumResp, b.cumRespBest, b.cumLift, b.cumLiftBest,
                         b.pctResp, b.pctRespBest, b.cumPctResp, b.cumPctRespBest, b.gain, b.gainBest});
      }
    });
  }
  void ForEachRoc(std::size_t group, std::size_t events, const Write& write) const {
    ForEachEvent(group, events, [&](std::size_t series, std::size_t event, std::span<const double> rows) {
      const auto eventRows = assessment.RowsOf(series, event).subspan(assessment.Segments());
      std::vector<double> nonEventRows(eventRows.size());
      std::ranges::transform(rows.subspan(assessment.Segments()), eventRows, nonEventRows.begin(),
                             std::minus());
      const RankMeasures ranks = assessment.comparesRows
                                     ? assessment.ranks[series * assessment.events.size() + event]
                                     : RankIntervals(eventRows, nonEventRows);
      for (const RocPoint& p : ComputeAssessROC(eventRows, nonEventRows, assessment.cutOffs)) {
        write(ColumnOf(series), event,
              std::array{p.cutOff, p.tp, p.fp, p.fn, p.tn, p.sensitivity, p.specificity, p.ks, p.fpr, p.acc,
                         p.fdr, p.f1, ranks.c, ranks.gini, ranks.gamma, ranks.tau, ranks.ks});
      }
    });
  }
  void ForEachLiftReg(std::size_t group, std::size_t, const Write& write) const {
    ForEachSeries(group, [&](std::size_t series) {
      const auto bins = ComputeAssessLiftReg(assessment.SegmentsOf(series), assessment.bins);
      const double error = RootMeanSquareError(assessment.SegmentsOf(series));
      for (std::size_t i = 0; i < bins.size(); ++i) {
        const LiftRegBin& b = bins[i];
        write(ColumnOf(series), std::size_t{0},
              std::array{b.depth, ValueOf(series, i, bins.size()), b.rows, b.meanP, b.minP, b.maxP, b.meanT,
                         b.minT, b.maxT, error});
      }
    });
  }

 private:
  // Ranks are the intervals between the cut-offs. Predictions below the first one have none.
  static RankMeasures RankIntervals(std::span<const double> events, std::span<const double> others) {
    const auto ranked = [](std::span<const double> rows) {
      return std::vector<double>(rows.rbegin(), std::prev(rows.rend()));
    };
    const double rows = std::accumulate(events.begin(), events.end(), 0.0) +
                        std::accumulate(others.begin(), others.end(), 0.0);
    return CompareRanks(ranked(events), ranked(others), rows);
  }
  template <typename Visit>
  void ForEachSeries(std::size_t group, Visit visit) const {
    const std::size_t columns = assessment.predictions.size();
    for (std::size_t i = 0; i < columns; ++i) visit(group * columns + i);
  }
  // Calls `visit` with the counts of all rows, too.
  template <typename Visit>
  void ForEachEvent(std::size_t group, std::size_t events, Visit visit) const {
    ForEachSeries(group, [&](std::size_t series) {
      const std::vector<double> rows = assessment.AllRowsOf(series);
      for (std::size_t event = 0; event < events; ++event) visit(series, event, rows);
    });
  }
  const qjVar& ColumnOf(std::size_t series) const {
    return *assessment.predictions[series % assessment.predictions.size()];
  }
  // The upper end of a bin, or the minimum for the last one.
  double ValueOf(std::size_t series, std::size_t bin, std::size_t bins) const {
    return bin + 1 < bins ? assessment.BoundariesOf(series)[bin] : assessment.found.stats[series].min;
  }

  const Assessment& assessment;
};

// Name and columns of a result table, and the function that computes its rows.
struct TableKind {
  struct Column {
    TextView name, label;  // labels are for our own client only
  };

  TextView name;
  void (AssessTables::*forEachRow)(std::size_t group, std::size_t events,
                                   const AssessTables::Write& write) const;
  std::vector<Column> columns;
};
const std::vector<TableKind> kOfEvents{{U"LIFTInfo",
                                        &AssessTables::ForEachLift,
                                        {{U"Depth", U"Depth, %"},
                                         {U"Value", U"Lowest prediction"},
                                         {U"NObs", U"Rows"},
                                         {U"NEvents", U"Events"},
                                         {U"NEventsBest", U"Ideal events"},
                                         {U"Resp", U"Share of events, %"},
                                         {U"RespBest", U"Ideal share of events, %"},
                                         {U"Lift", U"Lift"},
                                         {U"LiftBest", U"Ideal lift"},
                                         {U"CumResp", U"Cumulative share of events, %"},
                                         {U"CumRespBest", U"Ideal cumulative share of events, %"},
                                         {U"CumLift", U"Cumulative lift"},
                                         {U"CumLiftBest", U"Ideal cumulative lift"},
                                         {U"PctResp", U"Event rate, %"},
                                         {U"PctRespBest", U"Ideal event rate, %"},
                                         {U"CumPctResp", U"Cumulative event rate, %"},
                                         {U"CumPctRespBest", U"Ideal cumulative event rate, %"},
                                         {U"Gain", U"Gain"},
                                         {U"GainBest", U"Ideal gain"}}},
                                       {U"ROCInfo",
                                        &AssessTables::ForEachRoc,
                                        {{U"CutOff", U"Cut-off"},
                                         {U"TP", U"True positives"},
                                         {U"FP", U"False positives"},
                                         {U"FN", U"False negatives"},
                                         {U"TN", U"True negatives"},
                                         {U"Sensitivity", U"True positive rate"},
                                         {U"Specificity", U"True negative rate"},
                                         {U"KS", U"Best cut-off"},
                                         {U"FPR", U"False positive rate"},
                                         {U"ACC", U"Accuracy"},
                                         {U"FDR", U"False discovery rate"},
                                         {U"F1", U"F1 score"},
                                         {U"C", U"C (area under ROC)"},
                                         {U"Gini", U"Gini"},
                                         {U"Gamma", U"Gamma"},
                                         {U"Tau", U"Tau"}}}};
const std::vector<TableKind> kOfNumbers{{U"LIFTRegInfo",
                                         &AssessTables::ForEachLiftReg,
                                         {{U"Depth", U"Depth, %"},
                                          {U"Value", U"Lowest prediction"},
                                          {U"NObs", U"Rows"},
                                          {U"meanP", U"Predicted"},
                                          {U"minP", U"Minimum predicted"},
                                          {U"maxP", U"Maximum predicted"},
                                          {U"meanT", U"Actual"},
                                          {U"minT", U"Minimum actual"},
                                          {U"maxT", U"Maximum actual"}}}};
// Additional columns for our own client only.
constexpr TableKind::Column kError{U"RMSE", U"Root mean squared error"},
    kDistance{U"KSDistance", U"Kolmogorov-Smirnov"};

// The name of a column in temporary tables.
Text NameInTable(TextView name) {
  constexpr std::pair<TextView, TextView> kOthers[] = {
      {U"CutOff", U"Cutoff"}, {U"Gini", U"GINI"}, {U"Gamma", U"GAMMA"}, {U"Tau", U"TAU"},
      {U"meanP", U"MeanP"},   {U"minP", U"MinP"}, {U"maxP", U"MaxP"},   {U"meanT", U"MeanT"},
      {U"minT", U"MinT"},     {U"maxT", U"MaxT"}};
  for (const auto& [from, to] : kOthers) {
    if (name == from) name = to;
  }
  return (Text(U"_") += name) += U'_';
}

QJTable MakeTable(const RequestContext& ccx, const Assessment& assessment, const TableKind& kind) {
  const bool hasEvents = !assessment.events.empty();
  const GroupKeys& groups = assessment.found.groups;
  const auto originOf = [&](std::uint32_t group) {
    RowOrigin origin;
    for (std::size_t i = 0; i < assessment.groupBy.keys.size(); ++i) {
      const bool isThere = group < groups.Size();
      origin.groups.push_back(
          {assessment.groupBy.columns[i].column->name, isThere ? groups.Text(group, i) : ""});
    }
    return origin;
  };
  QJTable table = MakeQJTab(ccx, kind.name, originOf(0));
  const bool hasLabels = IsOurClient(ccx);
  std::vector<cDesc> columns{{U"Column", CellType::Character, hasLabels ? U"Prediction" : U""}};
  if (hasEvents) columns.push_back({U"Event", CellType::Character});
  for (const auto& [name, label] : kind.columns) {
    columns.push_back({name, CellType::Numeric, hasLabels ? label : TextView()});
  }
  table.AddColumns(columns);
  for (std::uint32_t group = 0; group < groups.Size(); ++group) {
    AddSourceAndKey(ccx, originOf(group), table);
    const auto write = [&](const qjVar& column, std::size_t event, std::span<const double> numbers) {
      table.Add(TextView(column.name));
      if (hasEvents) table.Add(std::string_view(assessment.events[event]));
      for (const double number : numbers.first(kind.columns.size())) table.Add(number);
      table.EndRow();
    };
    (AssessTables(assessment).*kind.forEachRow)(group, assessment.events.size(), write);
  }
  return table;
}

// Only for the first event.
Status StoreTable(RequestContext& ccx, const Assessment& assessment, const TableKind& kind,
                  TemporaryTable& newTable) {
  const bool hasEvents = !assessment.events.empty();
  const OwnGroups mine(ccx, assessment.groupBy, assessment.found.groups);
  RowLayout layout;
  AddKeyColumns(assessment.groupBy, layout);
  const std::vector<std::string> names = AddNameColumn(ccx, assessment.predictions, layout);
  if (hasEvents) {
    layout.AddChrVar(U"_Event_",
                     static_cast<std::int64_t>(std::max<std::size_t>(assessment.events[0].size(), 1)));
  }
  for (const TableKind::Column& column : kind.columns) layout.AddNumVar(NameInTable(column.name));
  const auto write = [&](GroupPlace group, GroupRows& rows) {
    const auto add = [&](const qjVar& column, std::size_t event, std::span<const double> numbers) {
      const auto place = std::ranges::find(assessment.predictions, &column) - assessment.predictions.begin();
      RowWriter& row = rows.Add().Add(names[static_cast<std::size_t>(place)]);
      if (hasEvents) row.Add(assessment.events[event]);
      for (const double number : numbers.first(kind.columns.size())) row.Add(number);
    };
    (AssessTables(assessment).*kind.forEachRow)(mine.numbers[group.number], 1, add);
  };
  return MakeGroupTable(ccx, assessment.groupBy, {&mine.keys}, layout, write, newTable);
}

}  // namespace

Status MakeAssessTables(RequestContext& ccx, const Assessment& assessment, TableReply& result) {
  std::vector<TableKind> kinds = assessment.events.empty() ? kOfNumbers : kOfEvents;
  if (IsOurClient(ccx)) kinds.back().columns.push_back(assessment.events.empty() ? kError : kDistance);
  if (WantsTable(ccx)) {
    for (const TableKind& kind : kinds) {
      RETURN_IF_FAILED(StoreTable(ccx, assessment, kind, result.stored.emplace_back()));
    }
    return {};
  }
  return Agreed(ccx, [&] {
    if (!ccx.instance.TalksToClients()) return Status();
    for (const TableKind& kind : kinds) result.tables.push_back(MakeTable(ccx, assessment, kind));
    return Status();
  });
}

}  // namespace zolt
