/*
 * Turns a transformation plan into result tables with rows for transformations, variables,
 * transformed columns and bins. TransformTables first condenses the plan into Phases, from which
 * several of the builders learn what optional columns to show; the others ask the plan itself. A
 * builder declares its columns once, with a flag for the optional ones, and then adds a cell for
 * each declared column, shown or not. So the order of cells has to follow the order of
 * declarations, and a new column needs a change in both places. Cells that don't apply to a row
 * become missing or blank.
 */
#include "results/transform_tables.h"

#include <array>
#include <charconv>
#include <cmath>
#include <span>

#include "engines/transform/transformed_series.h"
#include "host/api/formats.h"
#include "numeric/distributions/chi_square.h"
#include "numeric/distributions/f_distribution.h"
#include "request/request.h"
#include "results/layout.h"
#include "runtime/text/shown_digits.h"
#include "tables/table.h"

namespace zolt {
namespace {

constexpr CellType kText = CellType::Character;

// The label of a method's code; blank without one.
template <typename Method, std::size_t count>
std::string_view Label(const std::array<std::string_view, count>& labels, Method method) {
  // A negative enumerator would turn into a huge index here, so the one comparison below catches
  // codes on both sides of the table.
  const auto code = static_cast<std::size_t>(method);
  return code < count ? labels[code] : " ";
}

// In these tables the position of a label is the numeric value of its enumerator, and code 0 is
// blank. Imputation code 2 reads as "Median" only while "Median" is the third entry, so an
// enumerator inserted in the middle of its enum needs a label at the same position, or the later
// labels shift.
constexpr std::array<std::string_view, 5> kImputations{" ", "Mean", "Median", "Value", "Mode"};
constexpr std::array<std::string_view, 4> kBounds{" ", "IQR", "Percentile", "Z-Score"};
constexpr std::array<std::string_view, 3> kTreatments{" ", "Trim", "Winsor"};
constexpr std::array<std::string_view, 15> kFunctions{" ",    "Center", "Standardize", "Range",   "Power",
                                                      "Exp",  "Sqrt",   "Log",         "Inverse", "ArcSin",
                                                      "Sinh", "Cosh",   "Tanh",        "Abs",     "Box-Cox"};
constexpr std::array<std::string_view, 5> kLocations{" ", "Mean", "Median", "Winsorized Mean",
                                                     "Trimmed Mean"};
constexpr std::array<std::string_view, 5> kScales{" ", "Std Dev", "IQR", "Gini Mean Diff", "MAD"};
constexpr std::array<std::string_view, 14> kBinnings{" ",         "Bucket", "BinLog", "Quantile", "PKID",
                                                     "CutPoints", "Groups", "MDLP",   "ChiSplit", "DTree",
                                                     "ChiMerge",  "EChi2",  "KHIOPS", "WOEMONO"};
constexpr std::array<std::string_view, 4> kFirstBins{" ", "Bucket", "Quantile", "Exact"};

// The phases that occur in some transformation; the table has columns only for these.
struct Phases {
  // Flags are collected with |=, so a single active transformation is enough to bring a column
  // into the table for all rows.
  explicit Phases(const TransformPlan& plan) {
    for (const Transformation& t : plan.transformations) {
      if (!t.IsActive()) {
        // A deactivated transformation contributes nothing but the column for its reason. It still
        // gets its row in TransInfo, with its settings in whatever columns the others brought in.
        someAreOut = true;
        continue;
      }
      imputes |= t.Imputes();
      hasOutliers |= t.HasOutliers();
      hasIqr |= t.bounds == OutlierBounds::Iqr;
      // HasOutliers is needed in this test because a transformation without outlier detection also
      // has bounds other than Iqr.
      hasOtherBounds |= t.HasOutliers() && t.bounds != OutlierBounds::Iqr;
      hasFunctions |= t.HasFunction();
      hasLocations |= t.function <= FunctionType::Standardize;
      hasScales |= t.function == FunctionType::Standardize;
      hasBins |= t.HasBins();
      binsByClass |= t.BinsByClass();
      hasLevels |= t.BinsByClass() && t.firstBins == FirstBins::Exact;
      hasTargets |= t.NeedsTarget();
      hasSignificance |= t.binning == Binning::ChiSplit || t.binning == Binning::ChiMerge;
    }
    // The union of the bit sets of all columns; it tells whether some column has a statistic, not
    // which one.
    for (const TransformedColumn& column : plan.columns) statistics |= column.statistics;
  }
  bool Has(std::uint32_t statistic) const { return (statistics & statistic) != 0; }

  bool someAreOut = false, imputes = false, hasOutliers = false, hasIqr = false, hasOtherBounds = false;
  bool hasFunctions = false, hasLocations = false, hasScales = false, hasBins = false, binsByClass = false;
  bool hasLevels = false, hasTargets = false, hasSignificance = false;
  std::uint32_t statistics = 0;
};

// Both arguments are evaluated before the call, so the value must be readable even when it is not
// known.
double OrMissing(bool isKnown, double value) { return isKnown ? value : kMissing; }

// Writes one row per transformation, deactivated ones included. The counts in it come from a
// search through plan.columns for each transformation.
QJTable TransInfo(const RequestContext& ccx, const TransformPlan& plan, const Phases& phases) {
  QJTable table = MakeQJTab(ccx, U"TransInfo");
  const bool hasMade = plan.areNamesMade;
  // The last value of a descriptor says whether the column is shown. Made names need the given and
  // the actual name side by side; otherwise TransName alone takes their place.
  table.AddColumns({{U"GivenName", kText, {}, 0, hasMade},
                    {U"ActualName", kText, {}, 0, hasMade},
                    {U"TransName", kText, {}, 0, !hasMade},
                    {U"NTransVars"},
                    {U"NContTransVars"},
                    {U"NNomTransVars", CellType::Numeric, {}, 0, phases.hasLevels},
                    {U"NUniqueResVars", CellType::Numeric, {}, 0, phases.hasTargets},
                    {U"DeactivationReason", kText, {}, 0, phases.someAreOut},
                    {U"ImputeMethod", kText, {}, 0, phases.imputes},
                    {U"OutlierDef", kText, {}, 0, phases.hasOutliers},
                    {U"OutlierIQRFac", CellType::Numeric, {}, 0, phases.hasIqr},
                    {U"OutlierLowThresholdPerc", CellType::Numeric, {}, 0, phases.hasOtherBounds},
                    {U"OutlierUppThresholdPerc", CellType::Numeric, {}, 0, phases.hasOtherBounds},
                    {U"OutlierTreat", kText, {}, 0, phases.hasOutliers},
                    {U"Func", kText, {}, 0, phases.hasFunctions},
                    {U"FuncLocType", kText, {}, 0, phases.hasLocations},
                    {U"FuncScaleType", kText, {}, 0, phases.hasScales},
                    {U"FuncScaleFac", CellType::Numeric, {}, 0, phases.hasScales},
                    {U"SignificanceLevel", CellType::Numeric, {}, 0, phases.hasSignificance},
                    {U"BinningMethod", kText, {}, 0, phases.hasBins},
                    {U"BinningInit", kText, {}, 0, phases.binsByClass},
                    {U"NInitialBins", CellType::Numeric, {}, 0, phases.binsByClass && !phases.hasLevels}});
  for (const Transformation& t : plan.transformations) {
    std::vector<std::size_t> targets;
    double count = 0;
    for (const TransformedColumn& column : plan.columns) {
      // Compares addresses, so the columns must point into the transformations of this very plan.
      // With pointers into a copy, every count would be 0.
      if (column.transformation != &t) continue;
      ++count;
      // Only distinct targets are kept. A transformation of 3 variables for 2 targets has 6
      // columns, which gives NTransVars 6 and NUniqueResVars 2.
      if (column.target != column.kNone && !std::ranges::count(targets, column.target)) {
        targets.push_back(column.target);
      }
    }
    // With exact first bins all columns of the transformation count as nominal, otherwise all
    // count as continuous; the two counts never mix within a row.
    const bool areLevels = t.BinsByClass() && t.firstBins == FirstBins::Exact;
    // The name is added twice to fill both ActualName and TransName, of which only one is shown.
    table.Add(t.givenName), table.Add(t.name), table.Add(t.name);
    table.Add(count), table.Add(areLevels ? 0 : count), table.Add(areLevels ? count : 0);
    table.Add(targets.size());
    t.IsActive() ? table.Add(std::string_view(" ")) : table.Add(t.reason);
    table.Add(Label(kImputations, t.imputation));
    table.Add(Label(kBounds, t.bounds));
    table.Add(OrMissing(t.bounds == OutlierBounds::Iqr, t.iqrFactor));
    table.Add(OrMissing(t.bounds == OutlierBounds::Percentile, t.lowPercent));
    table.Add(OrMissing(t.bounds == OutlierBounds::Percentile, t.highPercent));
    table.Add(Label(kTreatments, t.treatment));
    table.Add(Label(kFunctions, t.function));
    table.Add(Label(kLocations, t.functionMeasures.location));
    table.Add(Label(kScales, t.functionMeasures.scale));
    table.Add(OrMissing(t.function == FunctionType::Standardize, t.functionMeasures.factor));
    // This condition has to stay the same as that of hasSignificance in Phases. A method added
    // only here would have a level but possibly no column to show it.
    const bool tests = t.binning == Binning::ChiSplit || t.binning == Binning::ChiMerge;
    table.Add(OrMissing(tests, t.significance));
    table.Add(Label(kBinnings, t.binning));
    table.Add(t.BinsByClass() ? Label(kFirstBins, t.firstBins) : " ");
    // The column for this number is hidden from all rows as soon as one active transformation
    // starts from exact bins.
    table.Add(OrMissing(t.BinsByClass(), static_cast<double>(t.firstBinCount)));
    table.EndRow();
  }
  return table;
}

// Lists the trimmed or winsorized means of a column as text: "(5% - 95%, 12.5)" for each distinct pair of
// percentiles. Outlier detection and treatment use separate means, even if trimmed in the same way.
class RobustMeans {
 public:
  // An object collects means of one type for one variable; NumVarSummary creates a new pair for
  // each variable, since equal percentiles of different variables have different means.
  explicit RobustMeans(LocationType wanted) : type(wanted) {}

  void Add(const TransformedColumn& column) {
    // The size is taken before either mean is added, so both are compared with those of earlier
    // columns but not with each other. If a column uses 5% - 95% for its z-score and its function,
    // both means are listed; a second column with the same percentiles then adds nothing.
    const std::size_t earlier = known.size();
    Add(column.transformation->zScore, column.zLocation, earlier);
    Add(column.transformation->functionMeasures, column.location, earlier);
  }
  // The view points into this object, so it must be used before the next Add and while the object
  // lives.
  std::string_view Text() const { return text; }

 private:
  void Add(const Measures& measures, double mean, std::size_t earlier) {
    const std::pair ends(measures.lowPercent, measures.highPercent);
    // The percentiles are compared exactly, and the mean plays no part in the comparison. The span
    // is made anew in each call because push_back may move the elements.
    if (measures.location != type || std::ranges::count(std::span(known).first(earlier), ends)) return;
    known.push_back(ends);
    text += (text.empty() ? "(" : ", (") + NumberToText(ends.first, 8) + "% - " +
            NumberToText(ends.second, 8) + "%, " + NumberToText(mean, 8) + ')';
  }

  const LocationType type;
  std::vector<std::pair<double, double>> known;
  std::string text;
};

QJTable NumVarSummary(const RequestContext& ccx, const TransformPlan& plan) {
  // Measures occur in two places of a transformation, for outlier detection and for its function,
  // and a condition that holds for either one brings in the column.
  const auto uses = [&](auto condition) {
    return plan.Any(
        [&](const Transformation& t) { return condition(t.zScore) || condition(t.functionMeasures); });
  };
  const auto usesLocation = [&](LocationType type) {
    return uses([=](const Measures& m) { return m.location == type; });
  };
  const auto usesScale = [&](ScaleType type) {
    return uses([=](const Measures& m) { return m.scale == type; });
  };
  // Outlier bounds can rest on the IQR without any measure that has it as scale, so they are asked
  // separately.
  const bool usesIqr = usesScale(ScaleType::Iqr) ||
                       plan.Any([](const Transformation& t) { return t.bounds == OutlierBounds::Iqr; });
  QJTable table = MakeQJTab(ccx, U"NumVarSummary");
  table.AddColumns({{U"Variable", kText},
                    {U"NTrans"},
                    {U"N"},
                    {U"NMiss"},
                    {U"Min"},
                    {U"Max"},
                    {U"Mean"},
                    {U"Sum"},
                    {U"StdDev"},
                    {U"WinsMean", kText, {}, 0, usesLocation(LocationType::WinsorizedMean)},
                    {U"TrimMean", kText, {}, 0, usesLocation(LocationType::TrimmedMean)},
                    {U"IQR", CellType::Numeric, {}, 0, usesIqr},
                    {U"RawGiniScl", CellType::Numeric, {}, 0, usesScale(ScaleType::GiniDifference)},
                    {U"RawMadScl", CellType::Numeric, {}, 0, usesScale(ScaleType::Mad)}});
  // Relies on plan.variables having the numeric variables first. The index also has to match
  // column.variable, so the list can't be filtered or sorted here.
  for (std::size_t i = 0; i < plan.numericCount; ++i) {
    const TransformVariable& variable = plan.variables[i];
    const SummaryStats& stats = variable.stats;
    RobustMeans winsorized(LocationType::WinsorizedMean), trimmed(LocationType::TrimmedMean);
    for (const TransformedColumn& column : plan.columns) {
      if (column.variable != i) continue;
      winsorized.Add(column);
      trimmed.Add(column);
    }
    // If a quartile is missing, the difference is too; OrMissing below then replaces whatever
    // IsMissing accepts by the one value kMissing.
    const double iqr = variable.q3 - variable.q1;
    table.AddRow(variable.column->name, variable.uses, stats.n, stats.nMiss,
                 OrMissing(HasValues(stats), stats.min), OrMissing(HasValues(stats), stats.max),
                 variable.mean, stats.sum, variable.deviation, winsorized.Text(), trimmed.Text(),
                 OrMissing(!IsMissing(iqr), iqr), variable.giniDifference, variable.mad);
  }
  return table;
}

QJTable NomVarSummary(const RequestContext& ccx, const TransformPlan& plan) {
  QJTable table = MakeQJTab(ccx, U"NomVarSummary");
  table.AddColumns({{U"Variable", kText}, {U"NTrans"}, {U"NLevels"}, {U"N"}, {U"NMiss"}});
  for (const TransformVariable& variable : plan.variables) {
    // All variables are searched, not just those after numericCount, so a numeric variable with
    // levels appears in this table and in NumVarSummary.
    if (!variable.hasLevels) continue;
    table.AddRow(variable.column->name, variable.uses, variable.levelCount, variable.stats.n,
                 variable.stats.nMiss);
  }
  return table;
}

// Gives the upper tail only where a test makes sense. Written as !(df >= 1), the condition also
// rejects a NaN, which df < 1 would let through; 0 degrees of freedom give a missing probability.
double Probability(double statistic, double df) {
  return IsMissing(statistic) || !(df >= 1) ? kMissing : zpgx2f(statistic, df);
}

QJTable VarTransInfo(const RequestContext& ccx, const TransformPlan& plan, const Phases& phases) {
  const auto number = [](TextView name, bool isWanted) {
    return cDesc{name, CellType::Numeric, {}, 0, isWanted};
  };
  const bool hasChiSquare = phases.Has(Association::kChiSquare), hasG2 = phases.Has(Association::kG2),
             hasF = phases.Has(Association::kF);
  QJTable table = MakeQJTab(ccx, U"VarTransInfo");
  table.AddColumns({{U"Variable", kText},
                    {U"Transformation", kText},
                    {U"ResponseVar", kText, {}, 0, phases.hasTargets},
                    {U"ResultVar", kText, {}, 0, plan.needsNames},
                    number(U"ImputedValue", phases.imputes),
                    number(U"OutlierLowThreshold", phases.hasOutliers),
                    number(U"OutlierUppThreshold", phases.hasOutliers),
                    number(U"FuncLoc", phases.hasLocations),
                    number(U"FuncScale", phases.hasScales),
                    number(U"NBins", phases.hasBins),
                    number(U"WOESum", phases.Has(Association::kWoeSum)),
                    number(U"IV", phases.Has(Association::kIV)),
                    number(U"Gini", phases.Has(Association::kGini)),
                    number(U"ChiSqDF", hasChiSquare),
                    number(U"ChiSqValue", hasChiSquare),
                    number(U"ProbChiSq", hasChiSquare),
                    number(U"G2Value", hasG2),
                    number(U"ProbG2", hasG2),
                    number(U"FNumDF", hasF),
                    number(U"FDenDF", hasF),
                    number(U"FValue", hasF),
                    number(U"ProbF", hasF)});
  // The outer loop groups the rows by variable, while within a variable the columns keep the order
  // of the plan. Columns of variables from numericCount on get no row.
  for (std::size_t variable = 0; variable < plan.numericCount; ++variable) {
    for (const TransformedColumn& column : plan.columns) {
      if (column.variable != variable) continue;
      const Transformation& t = *column.transformation;
      const Association& a = column.association;
      const Text target = column.target == column.kNone ? U" " : plan.variables[column.target].column->name;
      // Only the degrees of freedom need this test. The probabilities check their statistic
      // themselves, and the one for G2 uses the same classDF as chi-square.
      const bool hasClasses = column.statistics & Association::kChiSquare;
      table.AddRow(plan.variables[variable].column->name, t.name, target, column.result, column.imputed,
                   column.low, column.high, column.location, column.scale,
                   OrMissing(t.HasBins(), column.bins.count), a.woeSum, a.iv, a.gini,
                   OrMissing(hasClasses, a.classDF), a.chiSquare, Probability(a.chiSquare, a.classDF), a.g2,
                   Probability(a.g2, a.classDF), a.binDF, a.rowDF, a.f,
                   IsMissing(a.f) ? kMissing : zprbf(a.f, a.binDF, a.rowDF));
    }
  }
  return table;
}

// Formats ends of ranges with up to 4 decimals in 8 characters, or with more if hardly any digits would
// remain. Our client gets as many digits as the width of the range needs.
class RangeText {
 public:
  explicit RangeText(const RequestContext& ccx)
      : formatter(*ccx.visible.table->encoding),
        usual(formatter.GetFormat(U"F", 4)),
        ofSmall(formatter.GetFormat(U"BEST", 0)),
        isPrecise(IsOurClient(ccx)) {}

  // Both ends are judged by the width of the whole range, because they have to be told apart from
  // each other. With 4 decimals, 0.12341 and 0.12344 would both read 0.1234 and the range would
  // look empty.
  std::string operator()(double begin, double end) const {
    return TextOf(begin, end - begin) + " - " + TextOf(end, end - begin);
  }

 private:
  std::string TextOf(double value, double width) const {
    const double tolerance = ToleranceOfLimit(width);
    const std::string text = Short(value);
    // The short text is read back to see what it lost. Text that is no number counts as HUGE_VAL,
    // so for a finite value it is never close and our client gets the digits instead.
    const bool isClose = std::abs(TextToNumber(text).value_or(HUGE_VAL) - value) <= tolerance;
    if (!isPrecise || isClose) return text;
    // Up to 17 significant digits take at most 24 characters in this format, with sign, point and
    // exponent.
    char digits[32];
    const auto end = std::to_chars(digits, std::end(digits), value, std::chars_format::general,
                                   DigitsToShow(value, tolerance));
    return {digits, end.ptr};
  }

  std::string Short(double value) const {
    // Below this limit 4 decimals leave two digits or fewer: 0.00123 would become 0.0012. Zero is
    // excluded since it loses nothing in the usual format.
    constexpr double kSmall = 0.01;
    std::string field(8, ' ');
    (value != 0 && std::abs(value) < kSmall ? ofSmall : usual)->Write(value, field);
    // The value stands at the right of the field. If the field is all blanks, find_first_not_of
    // returns npos, and min turns that into the size, so substr returns an empty text rather than
    // throwing.
    return field.substr(std::min(field.find_first_not_of(' '), field.size()));
  }

  // Has to be declared before the formats, because members are initialized in this order and the
  // formats are obtained from it.
  Formatter formatter;
  std::shared_ptr<const Format> usual, ofSmall;
  bool isPrecise;
};

QJTable BinDetails(const RequestContext& ccx, const TransformPlan& plan, const Phases& phases,
                   bool binsMissing) {
  const bool hasEvents = phases.Has(Association::kOfEvents);
  QJTable table = MakeQJTab(ccx, U"BinDetails");
  table.AddColumns({{U"Transformation", kText},
                    {U"Variable", kText},
                    {U"BinId"},
                    {U"Range", kText},
                    {U"NInBin"},
                    {U"MinInBin"},
                    {U"MaxInBin"},
                    {U"BinSum"},
                    {U"NEvents", CellType::Numeric, {}, 0, hasEvents},
                    {U"NNonEvents", CellType::Numeric, {}, 0, hasEvents},
                    {U"WOE", CellType::Numeric, {}, 0, phases.Has(Association::kWoeSum)}});
  const RangeText range(ccx);
  const auto add = [&](const TransformedColumn& column) {
    const Text &name = column.transformation->name, &variable = plan.VariableOf(column).column->name;
    const ClassedBins classed = column.Classed(plan.ClassesOf(column));
    const bool countsEvents = column.eventClass != column.kNone;
    // Without an event class the evidence is built from empty bins and isn't asked for any value
    // below.
    const Evidence evidence(countsEvents ? classed : ClassedBins{});
    // Rows that belong to no bin get a row of their own with the number 0, ahead of the real bins,
    // which count from 1.
    if (binsMissing && column.withoutBin > 0) {
      table.AddRow(name, variable, 0, std::string_view("."), column.withoutBin, kMissing, kMissing, kMissing,
                   kMissing, kMissing, kMissing);
    }
    for (std::size_t i = 0; i < column.totals.size(); ++i) {
      const BinTotals& bin = column.totals[i];
      const bool hasRange = column.bins.HasRange();
      const double begin = hasRange ? column.bins.Begin(i) : kMissing,
                   end = hasRange ? column.bins.End(i) : kMissing;
      // Cut points 1, 3, 3, 7 make an empty second bin from 3 to 3. Skipping it doesn't renumber
      // the others, so the BinIds shown are 1 and 3. Other clients get all bins.
      if (bin.rows == 0 && begin == end && IsOurClient(ccx)) continue;  // nothing between repeated values
      // A bin with its minimum above its maximum, or with a NaN in either, has no values to
      // describe; its row stays, with the number of rows but no minimum, maximum or sum.
      const bool isFilled = bin.min <= bin.max;
      // Kept in a variable because AddRow gets a view of it, which must not outlive the text.
      const std::string ends = hasRange ? range(begin, end) : ".";
      table.AddRow(name, variable, i + 1, std::string_view(ends), bin.rows, OrMissing(isFilled, bin.min),
                   OrMissing(isFilled, bin.max), OrMissing(isFilled, bin.sum),
                   countsEvents ? classed.Events(i) : kMissing,
                   countsEvents ? classed.NonEvents(i) : kMissing,
                   countsEvents && evidence.IsKnown() ? evidence(i) : kMissing);
    }
  };
  // Two passes put all columns binned without classes before those binned by class, each group in
  // the order of the plan.
  for (const bool byClass : {false, true}) {
    for (const TransformedColumn& column : plan.columns) {
      if (column.transformation->HasBins() && column.transformation->BinsByClass() == byClass) add(column);
    }
  }
  return table;
}

}  // namespace

std::vector<QJTable> TransformTables(const RequestContext& ccx, const TransformPlan& plan, bool binsMissing) {
  // Computed once for all tables, so that they agree on what occurs in the plan.
  const Phases phases(plan);
  std::vector<QJTable> tables;
  tables.push_back(TransInfo(ccx, plan, phases));
  tables.push_back(NumVarSummary(ccx, plan));
  tables.push_back(NomVarSummary(ccx, plan));
  tables.push_back(VarTransInfo(ccx, plan, phases));
  // The first four tables have fixed positions in the result; this one can only be the fifth.
  if (plan.needsTotals && phases.hasBins) tables.push_back(BinDetails(ccx, plan, phases, binsMissing));
  return tables;
}

}  // namespace zolt
