#include "actions/models/assess_tables.h"

#include <algorithm>
#include <functional>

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
      const RankMeasures& ranks = assessment.ranks[series * assessment.events.size() + event];
      for (const RocPoint& p : ComputeAssessROC(eventRows, nonEventRows, assessment.cutOffs)) {
        write(ColumnOf(series), event,
              std::array{p.cutOff, p.tp, p.fp, p.fn, p.tn, p.sensitivity, p.specificity, p.ks, p.fpr, p.acc,
                         p.fdr, p.f1, ranks.c, ranks.gini, ranks.gamma, ranks.tau});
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
  TextView name;
  void (AssessTables::*forEachRow)(std::size_t group, std::size_t events,
                                   const AssessTables::Write& write) const;
  std::vector<TextView> columns;
};
const std::vector<TableKind> kOfEvents{
    {U"LIFTInfo",
     &AssessTables::ForEachLift,
     {U"Depth", U"Value", U"NObs", U"NEvents", U"NEventsBest", U"Resp", U"RespBest", U"Lift", U"LiftBest",
      U"CumResp", U"CumRespBest", U"CumLift", U"CumLiftBest", U"PctResp", U"PctRespBest", U"CumPctResp",
      U"CumPctRespBest", U"Gain", U"GainBest"}},
    {U"ROCInfo",
     &AssessTables::ForEachRoc,
     {U"CutOff", U"TP", U"FP", U"FN", U"TN", U"Sensitivity", U"Specificity", U"KS", U"FPR", U"ACC", U"FDR",
      U"F1", U"C", U"Gini", U"Gamma", U"Tau"}}};
const std::vector<TableKind> kOfNumbers{
    {U"LIFTRegInfo",
     &AssessTables::ForEachLiftReg,
     {U"Depth", U"Value", U"NObs", U"meanP", U"minP", U"maxP", U"meanT", U"minT", U"maxT"}}};
constexpr TextView kError = U"RMSE";  // an additional column for our own client only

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
  std::vector<cDesc> columns{{U"Column", CellType::Character}};
  if (hasEvents) columns.push_back({U"Event", CellType::Character});
  for (const TextView name : kind.columns) columns.push_back({name});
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
  for (const TextView name : kind.columns) layout.AddNumVar(NameInTable(name));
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
  if (assessment.events.empty() && IsOurClient(ccx)) kinds[0].columns.push_back(kError);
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
