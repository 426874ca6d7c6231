// How well columns of predictions explain a target: whether one of its values comes, or how large it is.
#include <algorithm>
#include <cmath>
#include <functional>
#include <unordered_map>

#include "actions/models/actions.h"
#include "actions/models/wire.h"
#include "engines/values/percentiles.h"
#include "engines/values/value_counts.h"
#include "groups/result_table.h"
#include "groups/wanted_groups.h"
#include "numeric/statistics/assessment.h"
#include "numeric/statistics/dividers.h"
#include "request/parameters.h"
#include "request/tables.h"
#include "results/answer.h"
#include "results/layout.h"
#include "results/model_tables.h"
#include "runtime/text/strings.h"
#include "scan/present_rows.h"
#include "scan/scan.h"

namespace zolt {
namespace {

constexpr std::int32_t kMostBins = 100'000;

struct AssessQuestion : QJPLIM_ASSESS_PARMS {
  std::vector<const qjVar*> predictions;
  std::vector<std::string> events;
  std::string eventText;  // of all of them, as it came

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_ASSESS_PARMS>(*this);
    list.Check(eventCount >= 0 && binCount <= kMostBins);
    list.NumericColumns(predictions, varNameChars, varNameCount);
    list.Item("assessFlags=", assessFlags);
    list.Item("Tolerance=", tolerance);
    list.Item("CutStep=", cutStep);
    list.Item("MaxIterations=", maxIterations);
    list.Item("NumBins=", binCount);
    list.Item("yVarName=", yVarName);
    list.Item("yFormat=", yFormat);
    if (eventCount > 0) list.Elements("event=", eventText, eventBytes);
  }
};

// What is counted, and by what.
struct Assessment {
  Work work;  // rows that have a value in every column that counts
  GroupBy groupBy;
  GroupBy target;  // its levels; none when it is a number
  const qjVar* y = nullptr;
  std::vector<ValuePlace> places;  // of the predictions
  std::int32_t bins = 0;
  std::vector<double> cutOffs;
  Dividers intervals;  // between them
  Percentiles found;   // the boundaries of the bins

  std::size_t Segments() const { return 2 * static_cast<std::size_t>(bins); }
  std::span<const double> BoundariesOf(std::size_t series) const {
    const auto count = static_cast<std::size_t>(bins - 1);
    return std::span(found.values).subspan(series * count, count);
  }
  // Of a prediction among the boundaries, which descend.
  std::size_t SegmentOf(std::size_t series, double prediction) const {
    const std::span<const double> boundaries = BoundariesOf(series);
    const auto next = std::ranges::lower_bound(boundaries, prediction, std::greater());
    const auto place = static_cast<std::size_t>(next - boundaries.begin());
    return 2 * place + (next != boundaries.end() && *next == prediction);
  }
};

// The numbers of events by their texts, in which blanks at both ends don't count.
class Events {
 public:
  explicit Events(std::span<const std::string> texts) : count(texts.size()) {
    for (std::uint32_t i = 0; i < count; ++i) numbers.try_emplace(TrimBlanks(texts[i]), i);
  }
  std::size_t Count() const { return count; }
  // Of the first one with this text; their count stands for none.
  std::uint32_t Find(std::string_view text) const {
    const auto found = numbers.find(TrimBlanks(text));
    return found == numbers.end() ? static_cast<std::uint32_t>(count) : found->second;
  }

 private:
  const std::size_t count;
  std::unordered_map<std::string_view, std::uint32_t> numbers;
};

// Finds which event the rows are, for one worker.
class EventFinder {
 public:
  EventFinder(const KeyColumn& target, const Events& itsEvents) : levels(target), events(&itsEvents) {}

  void Find(const SelectedRows& rows, std::uint32_t* found) {
    levels.Find(rows, found);
    while (eventOf.size() < levels.Size()) {
      eventOf.push_back(events->Find(levels.Text(static_cast<std::uint32_t>(eventOf.size()))));
    }
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      found[i] = found[i] < eventOf.size() ? eventOf[found[i]] : static_cast<std::uint32_t>(events->Count());
    }
  }

 private:
  Levels levels;
  const Events* events;
  std::vector<std::uint32_t> eventOf;
};

// For each series, and each event in it and none: its rows by segment, then by the cut-offs between which
// they lie.
struct EventCounts {
  struct Finder {
    GroupKeys groups;
    EventFinder events;
  };

  const Assessment& of;
  const Events& events;
  PerWorker<Finder>& finders;
  std::vector<double> counts{};
  Finder* finder = nullptr;

  std::size_t PerEvent() const { return of.Segments() + of.cutOffs.size() + 1; }
  std::size_t PerSeries() const { return (events.Count() + 1) * PerEvent(); }
  std::span<const double> RowsOf(std::size_t series, std::size_t event) const {
    return std::span(counts).subspan(series * PerSeries() + event * PerEvent(), PerEvent());
  }
  // Whatever their event.
  std::vector<double> AllRowsOf(std::size_t series) const {
    std::vector<double> rows(PerEvent());
    for (std::size_t event = 0; event <= events.Count(); ++event) {
      std::ranges::transform(rows, RowsOf(series, event), rows.begin(), std::plus());
    }
    return rows;
  }

  void Begin(Worker& worker) {
    finder = &finders.Of(worker, Finder{of.found.groups, EventFinder(of.target.keys.front(), events)});
  }
  void Add(const SelectedRows& rows) {
    std::uint32_t groups[SelectedRows::kMost], eventOf[SelectedRows::kMost], intervals[SelectedRows::kMost];
    double values[SelectedRows::kMost];
    finder->groups.Find(rows, groups);
    finder->events.Find(rows, eventOf);
    for (std::size_t column = 0; column < of.places.size(); ++column) {
      rows.Gather(of.places[column], values);
      of.intervals.Find({values, rows.Size()}, intervals);
      for (std::size_t i = 0; i < rows.Size(); ++i) {
        if (groups[i] >= of.found.groups.Size()) continue;
        Count(groups[i] * of.places.size() + column, eventOf[i], values[i], intervals[i], 1);
      }
    }
  }
  void Count(std::size_t series, std::size_t event, double value, std::size_t interval, double rows) {
    double* const target = &counts[series * PerSeries() + event * PerEvent()];
    target[of.SegmentOf(series, value)] += rows;
    target[of.Segments() + interval] += rows;
  }
  void Merge(const EventCounts& other) {
    std::ranges::transform(counts, other.counts, counts.begin(), std::plus());
  }
  Status MergeOver(Communicator& grid, Status mine) { return AddOverGrid(grid, mine, counts); }
};

// The rows of each series by segment, for a target that is a number.
struct ValueSums {
  const Assessment& of;
  PerWorker<GroupKeys>& keys;
  std::vector<PredictedRows> segments{};
  GroupKeys* finder = nullptr;

  std::span<const PredictedRows> Of(std::size_t series) const {
    return std::span(segments).subspan(series * of.Segments(), of.Segments());
  }

  void Begin(Worker& worker) { finder = &keys.Of(worker, of.found.groups); }
  void Add(const SelectedRows& rows) {
    std::uint32_t groups[SelectedRows::kMost];
    double values[SelectedRows::kMost], targets[SelectedRows::kMost];
    finder->Find(rows, groups);
    rows.Gather(PlaceOf(*of.y), targets);
    for (std::size_t column = 0; column < of.places.size(); ++column) {
      rows.Gather(of.places[column], values);
      for (std::size_t i = 0; i < rows.Size(); ++i) {
        if (groups[i] >= of.found.groups.Size()) continue;
        const std::size_t series = groups[i] * of.places.size() + column;
        PredictedRows& segment = segments[series * of.Segments() + of.SegmentOf(series, values[i])];
        ++segment.rows;
        segment.prediction.Add(values[i]);
        segment.target.Add(targets[i]);
      }
    }
  }
  void Merge(const ValueSums& other) {
    for (std::size_t i = 0; i < segments.size(); ++i) segments[i].Merge(other.segments[i]);
  }
  Status MergeOver(Communicator& grid, Status mine) { return MergeOverGrid(grid, mine, std::span(segments)); }
};

// Fewer copies of many counts.
Cut CutFor(std::size_t count) {
  constexpr std::size_t kMany = 1 << 20;
  return count > kMany ? Cut{.mostPieces = 8} : Cut{};
}

template <typename Element>
Status MakeRoom(RequestContext& ccx, std::size_t count, std::vector<Element>& elements) {
  return Agreed(ccx, [&] {
    const double bytes = static_cast<double>(count) * sizeof(Element);
    const Status status =
        TablesOf(ccx).Limit().CheckForWork(bytes * static_cast<double>(ccx.Workers().Size() + 2));
    if (status.Ok()) elements.resize(count);
    return status;
  });
}

Status SetDefaults(AssessQuestion& question) {
  constexpr std::int32_t kUsualBins = 20;
  constexpr double kUsualStep = 0.01, kLeastStep = 1e-6;
  if (question.binCount < 2) question.binCount = kUsualBins;
  if (question.maxIterations < 1) question.maxIterations = 5 * question.binCount;
  if (!(question.cutStep > 0 && question.cutStep < 1)) question.cutStep = kUsualStep;
  if (question.cutStep < kLeastStep) return ZOLT_E_NO_MEMORY;
  question.events = SplitTexts(question.eventText);
  return KeepNamed(question.events, question.eventCount);
}

Status Prepare(RequestContext& ccx, AssessQuestion& question, Assessment& assessment) {
  RETURN_IF_FAILED(SetDefaults(question));
  const TextView name = FieldText(question.yVarName);
  if (name.empty()) return ccx.journal->Report(ZOLT_E_RESPONSE_MISSING);
  assessment.bins = question.binCount;
  assessment.places = PlacesOf(question.predictions);
  std::vector<const qjVar*> complete = question.predictions;
  if (question.events.empty()) {
    RETURN_IF_FAILED(FindNumericColumn(ccx, name, assessment.y));
    complete.push_back(assessment.y);
  } else {
    RETURN_IF_FAILED(FindColumn(ccx, name, assessment.y));
    const Text format(FieldText(question.yFormat));
    RETURN_IF_FAILED(assessment.target.AddTexts(ccx, ccx.work,
                                                FormatColumns({assessment.y}, format + U'\0', true).front()));
    assessment.target.keys.front().keepsMissing = true;
    assessment.cutOffs = CutOffs(question.cutStep);
    assessment.intervals = Dividers(assessment.cutOffs);
  }
  // The boundaries of bins and what is counted in them come from the same rows.
  assessment.work = ccx.work;
  assessment.work.clause = WithValues(ccx.work.clause, PlacesOf(complete), ValuesIn::AllColumns);
  return {};
}

// The rows of tables, group by group.
class AssessTables {
 public:
  using Write = std::function<void(const qjVar& column, std::size_t event, std::span<const double> numbers)>;

  AssessTables(const AssessQuestion& itsQuestion, const Assessment& itsAssessment,
               const EventCounts& itsCounts, const ValueSums& itsSums)
      : question(itsQuestion), of(itsAssessment), counts(itsCounts), sums(itsSums) {}

  // Of the first events.
  void ForEachLift(std::size_t group, std::size_t events, const Write& write) const {
    ForEachEvent(group, events, [&](std::size_t series, std::size_t event, std::span<const double> rows) {
      const std::size_t segments = of.Segments();
      const auto bins =
          ComputeAssessLift(rows.first(segments), counts.RowsOf(series, event).first(segments), of.bins);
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
      const auto found = counts.RowsOf(series, event).subspan(of.Segments());
      std::vector<double> others(found.size());
      std::ranges::transform(rows.subspan(of.Segments()), found, others.begin(), std::minus());
      const Roc roc = ComputeAssessROC(found, others, of.cutOffs);
      for (const RocPoint& p : roc.points) {
        write(ColumnOf(series), event,
              std::array{p.cutOff, p.tp, p.fp, p.fn, p.tn, p.sensitivity, p.specificity, p.ks, p.fpr, p.acc,
                         p.fdr, p.f1, roc.c, roc.gini, roc.gamma, roc.tau});
      }
    });
  }
  void ForEachLiftReg(std::size_t group, std::size_t, const Write& write) const {
    ForEachSeries(group, [&](std::size_t series) {
      const auto bins = ComputeAssessLiftReg(sums.Of(series), of.bins);
      for (std::size_t i = 0; i < bins.size(); ++i) {
        const LiftRegBin& b = bins[i];
        write(ColumnOf(series), std::size_t{0},
              std::array{b.depth, ValueOf(series, i, bins.size()), b.rows, b.meanP, b.minP, b.maxP, b.meanT,
                         b.minT, b.maxT});
      }
    });
  }

 private:
  template <typename Visit>
  void ForEachSeries(std::size_t group, Visit visit) const {
    const std::size_t columns = question.predictions.size();
    for (std::size_t i = 0; i < columns; ++i) visit(group * columns + i);
  }
  // Shows the rows of all events, too.
  template <typename Visit>
  void ForEachEvent(std::size_t group, std::size_t events, Visit visit) const {
    ForEachSeries(group, [&](std::size_t series) {
      const std::vector<double> rows = counts.AllRowsOf(series);
      for (std::size_t event = 0; event < events; ++event) visit(series, event, rows);
    });
  }
  const qjVar& ColumnOf(std::size_t series) const {
    return *question.predictions[series % question.predictions.size()];
  }
  // Where a bin ends.
  double ValueOf(std::size_t series, std::size_t bin, std::size_t bins) const {
    return bin + 1 < bins ? of.BoundariesOf(series)[bin] : of.found.stats[series].min;
  }

  const AssessQuestion& question;
  const Assessment& of;
  const EventCounts& counts;
  const ValueSums& sums;
};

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

// In temporary tables.
Text ColumnName(TextView name) {
  constexpr std::pair<TextView, TextView> kOthers[] = {
      {U"CutOff", U"Cutoff"}, {U"Gini", U"GINI"}, {U"Gamma", U"GAMMA"}, {U"Tau", U"TAU"},
      {U"meanP", U"MeanP"},   {U"minP", U"MinP"}, {U"maxP", U"MaxP"},   {U"meanT", U"MeanT"},
      {U"minT", U"MinT"},     {U"maxT", U"MaxT"}};
  for (const auto& [from, to] : kOthers) {
    if (name == from) name = to;
  }
  return (Text(U"_") += name) += U'_';
}

QJTable MakeTable(const RequestContext& ccx, const AssessQuestion& question, const Assessment& of,
                  const AssessTables& tables, const TableKind& kind) {
  const bool hasEvents = !question.events.empty();
  const GroupKeys& groups = of.found.groups;
  const auto originOf = [&](std::uint32_t group) {
    RowOrigin origin;
    for (std::size_t i = 0; i < of.groupBy.keys.size(); ++i) {
      const bool isThere = group < groups.Size();
      origin.groups.push_back({of.groupBy.columns[i].column->name, isThere ? groups.Text(group, i) : ""});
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
      if (hasEvents) table.Add(std::string_view(question.events[event]));
      for (const double number : numbers) table.Add(number);
      table.EndRow();
    };
    (tables.*kind.forEachRow)(group, question.events.size(), write);
  }
  return table;
}

// Of the first event alone.
Status KeepTable(RequestContext& ccx, const AssessQuestion& question, const Assessment& of,
                 const AssessTables& tables, const TableKind& kind, TemporaryTable& made) {
  const bool hasEvents = !question.events.empty();
  const OwnGroups mine(ccx, of.groupBy, of.found.groups);
  RowLayout layout;
  AddKeyColumns(of.groupBy, layout);
  const std::vector<std::string> names = AddNameColumn(ccx, question.predictions, layout);
  if (hasEvents) {
    layout.AddChrVar(U"_Event_",
                     static_cast<std::int64_t>(std::max<std::size_t>(question.events[0].size(), 1)));
  }
  for (const TextView name : kind.columns) layout.AddNumVar(ColumnName(name));
  const auto write = [&](GroupPlace group, GroupRows& rows) {
    const auto add = [&](const qjVar& column, std::size_t event, std::span<const double> numbers) {
      const auto place = std::ranges::find(question.predictions, &column) - question.predictions.begin();
      RowWriter& row = rows.Add().Add(names[static_cast<std::size_t>(place)]);
      if (hasEvents) row.Add(question.events[event]);
      for (const double number : numbers) row.Add(number);
    };
    (tables.*kind.forEachRow)(mine.numbers[group.number], 1, add);
  };
  return MakeGroupTable(ccx, of.groupBy, {&mine.keys}, layout, write, made);
}

// The boundaries of a single group, and what is to be counted of its events, where one pass can find both.
Status FindAtOnce(RequestContext& ccx, Assessment& assessment, EventCounts& counts) {
  RowKinds kinds{1,
                 [](const SelectedRows& rows, std::uint32_t* found) { std::fill_n(found, rows.Size(), 0); }};
  const bool hasEvents = counts.events.Count() > 0;
  if (hasEvents) {
    kinds.count = counts.events.Count() + 1;
    kinds.find = [finder = EventFinder(assessment.target.keys.front(), counts.events)](
                     const SelectedRows& rows, std::uint32_t* found) mutable { finder.Find(rows, found); };
  }
  std::vector<ColumnCounts> columns;
  RETURN_IF_FAILED(CountValues(ccx, assessment.work, assessment.places, {.parts = assessment.bins},
                               assessment.cutOffs, kinds, columns));
  if (columns.empty()) return {};
  Percentiles& found = assessment.found;
  std::span<const std::byte> noKeys;
  (void)found.groups.Load(noKeys);
  for (const ColumnCounts& column : columns) {
    found.stats.emplace_back().min = column.min;
    found.values.insert(found.values.end(), column.percentiles.begin(), column.percentiles.end());
  }
  if (!hasEvents) return {};
  RETURN_IF_FAILED(MakeRoom(ccx, columns.size() * counts.PerSeries(), counts.counts));
  for (std::size_t i = 0; i < columns.size(); ++i) {
    const double* rows = columns[i].rows.data();
    for (std::size_t range = 0; range < columns[i].ranges.Ranges(); ++range) {
      const double first = columns[i].ranges.First(range);  // stands for all of them
      const std::size_t interval = assessment.intervals.Find(first);
      for (std::size_t event = 0; event < kinds.count; ++event) {
        counts.Count(i, event, first, interval, *rows++);
      }
    }
  }
  return {};
}

Status Compute(RequestContext& ccx, Parameters<AssessQuestion>& question, TableAnswer& answer) {
  RETURN_IF_FAILED(question.Read());
  Assessment assessment;
  RETURN_IF_FAILED(SetupGroupBy(ccx, assessment.groupBy));
  RETURN_IF_FAILED(Agreed(ccx, [&] { return Prepare(ccx, question, assessment); }));
  PerWorker<EventCounts::Finder> finders(ccx.Workers());
  PerWorker<GroupKeys> keys(ccx.Workers());
  const Events events(question.events);
  EventCounts counts{assessment, events, finders};
  ValueSums sums{assessment, keys};
  const bool hasEvents = !question.events.empty();
  if (assessment.groupBy.keys.empty()) RETURN_IF_FAILED(FindAtOnce(ccx, assessment, counts));
  if (assessment.found.stats.empty()) {
    const Cuts cuts{.parts = assessment.bins};
    RETURN_IF_FAILED(FindPercentiles(ccx, assessment.work, assessment.groupBy, question.predictions, cuts,
                                     assessment.found));
  }
  const std::size_t series = assessment.found.stats.size();
  if (!hasEvents) {
    RETURN_IF_FAILED(MakeRoom(ccx, series * assessment.Segments(), sums.segments));
    RETURN_IF_FAILED(RowScan(ccx, assessment.work, CutFor(14 * sums.segments.size())).Run(sums));
  } else if (counts.counts.empty()) {
    RETURN_IF_FAILED(MakeRoom(ccx, series * counts.PerSeries(), counts.counts));
    RETURN_IF_FAILED(RowScan(ccx, assessment.work, CutFor(counts.counts.size())).Run(counts));
  }

  const AssessTables tables(question, assessment, counts, sums);
  const std::vector<TableKind>& kinds = hasEvents ? kOfEvents : kOfNumbers;
  if (WantsTable(ccx)) {
    for (const TableKind& kind : kinds) {
      RETURN_IF_FAILED(KeepTable(ccx, question, assessment, tables, kind, answer.kept.emplace_back()));
    }
    return {};
  }
  return Agreed(ccx, [&] {
    if (!ccx.instance.TalksToClients()) return Status();
    for (const TableKind& kind : kinds) {
      answer.tables.push_back(MakeTable(ccx, question, assessment, tables, kind));
    }
    return Status();
  });
}

}  // namespace

Status Assess(RequestContext& ccx) {
  Parameters<AssessQuestion> question(ccx);
  TableAnswer answer;
  const Status status = Compute(ccx, question, answer);
  return SendAnswer(ccx, status, answer, AfterFailure::Zero);
}

}  // namespace zolt
