// The command fit, which fits regression models.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <map>
#include <ranges>
#include <sstream>

#include "client/columns.h"
#include "client/models.h"
#include "client/results.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "numeric/likelihood/family.h"
#include "programs/commands/column_statistic.h"
#include "programs/commands/command.h"
#include "programs/commands/error_messages.h"
#include "programs/commands/group_cells.h"
#include "programs/commands/messages.h"
#include "programs/commands/model_formula.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/omitted_rows.h"
#include "programs/commands/predictions.h"
#include "programs/commands/result_tables.h"
#include "programs/commands/shown_numbers.h"
#include "programs/commands/text_table.h"
#include "programs/option_checks.h"
#include "request/flags.h"
#include "request/records.h"
#include "results/model_tables.h"
#include "runtime/text/literals.h"
#include "runtime/text/strings.h"
#include "tables/columns/column_name.h"

namespace zolt {
namespace {

struct FitArguments : TableRows {
  std::vector<std::string> formula;
  std::string weight, frequency, offset, trials;
  std::int32_t distribution = Family::kNone, link = Link::kDefault;
  std::vector<std::string> by, classes;
  std::string residuals, results;  // names of tables to create
  ModelOutput output;
  double stayLevel = 0, holdOut = 0, seed = 1;
  bool noIntercept = false;
  bool useMissing = false;
  bool wantsProgram = false;
};

const std::map<std::string, std::int32_t> kDistributions{{"normal", Family::kNormal},
                                                         {"poisson", Family::kPoisson},
                                                         {"binary", Family::kBinary},
                                                         {"gamma", Family::kGamma},
                                                         {"inverse-gaussian", Family::kInverseGaussian},
                                                         {"negative-binomial", Family::kNegativeBinomial},
                                                         {"geometric", Family::kGeometric},
                                                         {"exponential", Family::kExponential},
                                                         {"beta", Family::kBeta},
                                                         {"generalized-poisson", Family::kGeneralizedPoisson},
                                                         {"beta-binomial", Family::kBetaBinomial},
                                                         {"t", Family::kT},
                                                         {"weibull", Family::kWeibull},
                                                         {"folded-normal", Family::kFoldedNormal}};
const std::map<std::string, std::int32_t> kLinks{{"identity", Link::kIdentity},    {"logit", Link::kLogit},
                                                 {"probit", Link::kProbit},        {"log", Link::kLog},
                                                 {"cloglog", Link::kCLogLog},      {"loglog", Link::kLogLog},
                                                 {"reciprocal", Link::kReciprocal}};
constexpr std::int32_t kLinksOfChances[] = {Link::kLogit, Link::kProbit, Link::kCLogLog, Link::kLogLog};

// Meaning of the scale parameter, by distribution.
const std::map<std::int32_t, const char*> kScales{
    {Family::kNormal, "variance of the residuals"},
    {Family::kGamma, "shape parameter, mean squared divided by the variance"},
    {Family::kInverseGaussian, "variance divided by the third power of the mean"},
    {Family::kNegativeBinomial, "dispersion k, with variance = mean + k mean^2"},
    {Family::kBeta, "precision, m (1 - m) / variance - 1 for the mean m"},
    {Family::kGeneralizedPoisson, "log(variance / mean) / 2"},
    {Family::kBetaBinomial, "precision of the beta distribution of the probabilities"},
    {Family::kT, "squared scale of the t distribution with 3 degrees of freedom"},
    {Family::kWeibull, "1 / shape parameter"},
    {Family::kFoldedNormal, "variance of the underlying normal distribution"}};

// Result tables and their names for --show, in order of output.
constexpr std::pair<TextView, const char*> kTables[] = {
    {U"ParameterEstimates", "estimates"}, {U"OverallAnova", "fit"},         {U"FitStatistics", "fit"},
    {U"ModelAnova", "effects"},           {U"Tests3", "effects"},           {U"GlobalTests", "tests"},
    {U"ResponseProfile", "response"},     {U"ConvergenceStatus", "reason"}, {U"Dimensions", "description"}};

// The table that all groups share.
constexpr const char* kModel = "model";

void PrintGroupName(const std::vector<std::string>& by, const ModelResult::Group& group,
                    const GroupCells& shown) {
  std::istringstream key(group.key);
  for (std::size_t i = 0; i < by.size(); ++i) {
    std::string value;
    std::getline(key, value, '\0');
    std::printf("%s = %s\n\n", GroupColumn(by[i]).name.c_str(), shown.Show(i, value).c_str());
  }
}

// The regression equation, such as units = 12.3638 + 0.103275 price. Omits columns without an estimate.
std::string FormulaOf(const Text& response, const QJTable& estimates) {
  const QJTabColumn& effects = ColumnNamed(estimates, U"Effect", CellType::Character);
  const std::span<const double> values = NumbersNamed(estimates, U"Estimate");
  const std::string begin = Encode(response) + " =";
  std::string formula = begin;
  for (std::size_t row = 0; row < estimates.Rows(); ++row) {
    const double value = values[row];
    const std::string name(effects.TextAt(row));
    if (IsMissing(value)) continue;
    formula += formula == begin ? (value < 0 ? " -" : " ") : value < 0 ? " - " : " + ";
    formula += ReadableNumber(std::abs(value)) + (name == "Intercept" ? "" : " " + name);
  }
  return formula == begin ? "" : formula;
}

// In R, + 0 and -1 leave out the intercept, too. They may also belong to names, as in y~x-1.
void LeaveOutIntercept(ModelFormula& model, const std::vector<ColumnInfo>& columns) {
  for (Text& name : std::views::join(model.effects)) {
    if (!name.ends_with(U"-1") || FindColumn(columns, name)) continue;
    name.resize(name.size() - 2);
    model.hasIntercept = false;
  }
  const auto isNone = [&](const std::vector<Text>& effect) {
    return effect.size() == 1 && (effect[0].empty() || (effect[0] == U"0" && !FindColumn(columns, U"0")));
  };
  if (std::erase_if(model.effects, isNone) > 0) model.hasIntercept = false;
}

// Reports an unknown column. In 'v*N kg/ha', which result tables contain, the name needs quotes.
std::string NoInput(const std::string& name, const std::vector<ColumnInfo>& columns) {
  Text product;
  for (std::size_t begin = 0, end; begin <= name.size(); begin = end + 1) {
    end = std::min(name.find('*', begin), name.size());
    const Text factor = Decode(Trimmed(std::string_view(name).substr(begin, end - begin)));
    if (!FindColumn(columns, factor)) return NoColumn(name, columns);
    product += (begin == 0 ? U"" : U"*") + GenerateNLiteral(factor);
  }
  return "Names with spaces need quotes in products. Write: " + WithoutControls(ForShell(Encode(product)));
}

// "zolt columns sales 'weight = units'\nThen use --weight weight"
std::string AdviseColumn(const std::string& table, const std::vector<ColumnInfo>& columns, const char* option,
                         const Text& formula) {
  const Text name =
      UniqueName(Decode(option), [&](TextView wanted) { return FindColumn(columns, wanted) != nullptr; });
  return "zolt columns " + ForShell(table) + ' ' +
         ForShell(WithoutControls(Encode(GenerateNLiteral(name) + U" = " + formula))) + "\nThen use --" +
         option + ' ' + Encode(name);
}

// The server refuses predictors that are also weights, for example.
void CheckRoles(const std::string& table, const std::vector<ColumnInfo>& columns,
                const ModelRequest& request) {
  const std::pair<const char*, const Text&> options[] = {{"weight", request.weight},
                                                         {"frequency", request.frequency},
                                                         {"offset", request.offset},
                                                         {"trials", request.trials}};
  for (const auto& [option, column] : options) {
    const auto isIt = [&](const Text& name) { return IsSameName(name, column); };
    if (std::ranges::none_of(std::views::join(request.effects), isIt)) continue;
    throw std::runtime_error(
        WithoutControls(Encode(column)) + " is a predictor. To use it for --" + option +
        ", too, copy it: " + AdviseColumn(table, columns, option, GenerateNLiteral(column)));
  }
}

ModelRequest MakeRequest(const ServerAddress& server, const FitArguments& arguments) {
  ModelRequest request;
  ModelFormula model = ParseModel(arguments.formula);
  const std::vector<ColumnInfo> columns = AskColumnInfo(server, arguments.table);
  LeaveOutIntercept(model, columns);
  if (!model.hasEquals && model.effects.empty()) {
    throw InvalidCommand("Missing predictors of " + Encode(model.target) + ". See 'zolt help fit'.");
  }
  const ColumnInfo* const response = FindColumn(columns, model.target);
  request.response = response ? Text(FieldText(response->record.name)) : model.target;
  for (const Text& name : std::views::join(model.effects)) {
    if (!FindColumn(columns, name)) throw std::runtime_error(NoInput(Encode(name), columns));
  }
  request.effects = model.effects;
  std::vector<Text> factors;
  for (const std::vector<Text>& effect : model.effects)
    factors.insert(factors.end(), effect.begin(), effect.end());
  NoteCategories(server, arguments.table, factors);
  request.classes = Decode(arguments.classes);
  // The server would leave out rows in which a class is missing, even if the model doesn't have it.
  std::erase_if(request.classes, [&](const Text& name) {
    const auto isIt = [&](const Text& other) { return IsSameName(other, name); };
    return FindColumn(columns, name) && !isIt(request.response) &&
           std::ranges::none_of(std::views::join(request.effects), isIt);
  });
  request.weight = Decode(arguments.weight);
  request.frequency = Decode(arguments.frequency);
  request.offset = Decode(arguments.offset);
  request.trials = Decode(arguments.trials);
  CheckRoles(arguments.table, columns, request);
  QJPLIM_FITMODEL_PARMS& record = request.parameters;
  const auto isResponse = [&](const Text& name) { return IsSameName(name, request.response); };
  const bool isClass = response && (response->record.type != QJPLIM_COLINFO::kNumeric ||
                                    std::ranges::any_of(request.classes, isResponse));
  const bool isLeastSquares = !isClass && arguments.distribution == Family::kNone && arguments.trials.empty();
  if (isLeastSquares && arguments.link != Link::kDefault) {
    const bool isOfChances = std::ranges::count(kLinksOfChances, arguments.link) > 0;
    throw InvalidCommand(std::string("--link requires --distribution") +
                         (isOfChances ? ", such as --distribution binary." : ". See 'zolt help fit'."));
  }
  record.distribution =
      isClass && arguments.distribution == Family::kNone ? Family::kBinary : arguments.distribution;
  // The server expects binomial responses without the binary distribution, which is for two levels.
  if (!arguments.trials.empty() && record.distribution == Family::kBinary)
    record.distribution = Family::kNone;
  record.linkFunction = arguments.link;
  const bool isShare = !arguments.trials.empty() && arguments.link == Link::kDefault;
  if (isShare) record.linkFunction = Link::kLogit;  // an identity link could predict values outside of 0 to 1
  using namespace model_table;
  record.selectTables = record.distribution == Family::kNone && arguments.trials.empty()
                            ? dimensions | overallAnova | modelAnova | parameterEstimates
                            : convergenceStatus | responseProfile | dimensions | fitStatistics | globalTests |
                                  parameterEstimates | tests3;
  // Tests may need further fits.
  const bool printsTests =
      !arguments.wantsProgram && (TextTable::IsForPeople() || !NamedTables::wanted.empty());
  if (!printsTests && arguments.results.empty()) record.selectTables &= ~tests3;
  const bool hasInfo = record.distribution != Family::kNone || !NamedTables::wanted.empty();
  if (hasInfo && arguments.results.empty()) record.selectTables |= modelInfo;
  record.fitModelFlags |= record.kKeepLevelOrder;  // models the probability of yes or 1, not of no or 0
  if (arguments.noIntercept || !model.hasIntercept) record.fitModelFlags |= record.kNoIntercept;
  if (arguments.stayLevel > 0) record.fitModelFlags |= record.kSelect | record.kShowSelected;
  if (arguments.useMissing) record.fitModelFlags |= record.kUseMissing;
  if (!arguments.residuals.empty()) record.fitModelFlags |= record.kScore | record.kCopyAllColumns;
  record.stayLevel = arguments.stayLevel;
  record.validationFraction = arguments.holdOut;
  record.validationSeed = arguments.seed;
  // Only this table contains the validation error.
  if (arguments.holdOut > 0) record.selectTables = (record.selectTables & ~overallAnova) | fitStatistics;
  if (arguments.wantsProgram || arguments.output.IsWanted()) {
    request.scoreCode = QJPLIM_CODEGEN_PARMS::Exact();
    if (!arguments.wantsProgram) request.scoreCode->flags |= QJPLIM_CODEGEN_PARMS::kLookUp;
  }
  return request;
}

const QJTable* TableOf(const ModelResult::Group& group, TextView name) {
  const auto found = std::ranges::find(group.tables, name, &QJTable::Name);
  return found == group.tables.end() ? nullptr : &*found;
}

// The levels of a categorical response; empty for a numeric one.
std::vector<std::string> LevelsOf(const ModelResult::Group& group) {
  std::vector<std::string> levels;
  const QJTable* const profile = TableOf(group, U"ResponseProfile");
  if (!profile) return levels;
  const auto order = std::ranges::find(profile->Columns(), U"OrderedValue", &QJTabColumn::Name);
  if (profile->Columns().end() - order < 2) return levels;
  const QJTabColumn& values = order[1];
  for (std::size_t row = 0; row < profile->Rows(); ++row) {
    levels.push_back(values.IsNumeric() ? ReadableNumber(values.Numbers()[row])
                                        : ClassText(values.TextAt(row)));
  }
  return levels;
}

// The table "Dimensions" contains the number of rows used. It is in the reply, or with --results in the saved
// table.
std::string_view LabelOfUsed() { return GetMessageText(ZOLT_T_ANNTAB_8D7); }
bool HasLearnt(const ModelResult::Group& group) {
  const QJTable& dimensions = TableNamed(group.tables, U"Dimensions");
  const auto facts = dimensions.Columns().last(2);
  for (std::size_t row = 0; row < dimensions.Rows(); ++row) {
    if (facts[0].TextAt(row) == LabelOfUsed()) return facts[1].Numbers()[row] > 0;
  }
  return true;
}
bool HasLearnt(const ServerAddress& server, const std::string& results) {
  return AskNumRows(server, {results}) > 0 &&  // an empty table doesn't have these columns
         AskNumRows(server, {results, U"Descr = '" + Decode(LabelOfUsed()) + U"' and NumValue > 0"}) > 0;
}

[[noreturn]] void Refuse(const ServerAddress& server, const FitArguments& arguments,
                         const ModelRequest& request, const ModelResult& result) {
  for (const std::string& table : result.temporaryTables) AskDrop(server, table);
  std::vector<Text> columns{request.response};
  for (const std::vector<Text>& effect : request.effects)
    std::ranges::copy(effect, std::back_inserter(columns));
  if (!arguments.useMissing) arguments.CheckAnyHas(server, columns);
  throw std::runtime_error("No row has all values that the model needs.");
}

// Explains why no model of counts was found if the offset is an exposure instead of its logarithm.
void CheckOffset(const ServerAddress& server, const FitArguments& arguments, const ModelRequest& request,
                 const ModelResult& result) {
  constexpr double kMost = 30;  // logarithms of exposures don't differ by more
  constexpr std::int32_t kCounts[] = {Family::kPoisson, Family::kNegativeBinomial, Family::kGeometric,
                                      Family::kGeneralizedPoisson};
  const bool hasLogLink = arguments.link == Link::kDefault || arguments.link == Link::kLog;
  if (request.offset.empty() || !hasLogLink || std::ranges::count(kCounts, arguments.distribution) == 0)
    return;
  const QJPLIM_VARINFO offset = AskSummary(server, arguments.Selected(), std::span(&request.offset, 1)).at(0);
  if (!(offset.min >= 0 && offset.max - offset.min > kMost)) return;
  for (const std::string& table : result.temporaryTables) AskDrop(server, table);
  throw std::runtime_error(
      "No estimates were found. The offset is added to the logarithm of the mean, so it "
      "must be the logarithm of the exposure: " +
      AdviseColumn(arguments.table, AskColumnInfo(server, arguments.table), "offset",
                   U"log(" + GenerateNLiteral(request.offset) + U")"));
}

bool AreNumbers(const ServerAddress& server, const FitArguments& arguments, const ModelRequest& request) {
  const std::vector<ColumnInfo> columns = AskColumnInfo(server, arguments.table);
  const auto isNumber = [&](const Text& name) {
    const auto isIt = [&](const Text& each) { return IsSameName(each, name); };
    const ColumnInfo* const column = FindColumn(columns, name);
    return column && column->record.type == QJPLIM_COLINFO::kNumeric &&
           std::ranges::none_of(request.classes, isIt);
  };
  return std::ranges::all_of(request.effects, [&](const std::vector<Text>& effect) {
    return std::ranges::all_of(effect, isNumber);
  });
}

// Prints the models of all groups, whose tables may exceed the memory: for people in batches, for programs as
// rows of one table.
class ModelPrinter {
 public:
  ModelPrinter(const ServerAddress& server, const FitArguments& itsArguments, const ModelRequest& itsRequest)
      : arguments(itsArguments), request(itsRequest), shown(server, arguments.table, arguments.by) {
    isLine = request.parameters.distribution == Family::kNone && arguments.trials.empty() &&
             TextTable::IsForPeople() && AreNumbers(server, arguments, request);
  }

  void Take(ModelResult::Group group) {
    constexpr std::size_t kMany = 1000;
    if (!hasAny) levels = LevelsOf(group);
    hasAny = true;
    hasLearnt = hasLearnt || HasLearnt(group);
    NoteEnd(group);
    if (arguments.wantsProgram) return;
    if (!TextTable::IsForPeople()) return AddRows(group);
    waiting.push_back(std::move(group));
    const bool mayPrint = hasLearnt && arguments.residuals.empty();  // tables are saved first
    if (mayPrint && waiting.size() >= kMany) PrintWaiting();
  }
  bool HasAny() const { return hasAny; }
  bool HaveLearnt() const { return hasLearnt; }
  // Whether the search for some model has failed.
  bool LacksModels() const { return lacksModels; }
  bool HasModels() const { return hasModels; }
  // Levels of the response; empty for a numeric one.
  const std::vector<std::string>& Levels() const { return levels; }

  // Reports models that didn't converge, if their tables aren't printed.
  void PrintProblems() const {
    if (arguments.stayLevel > 0 && !problems.empty() && lacksModels) {
      PrintInfo("Effects are only removed from models with standard errors.");
    }
    if (TextTable::IsForPeople() && !arguments.wantsProgram) return;
    for (const auto& [reason, groups] : problems) {
      PrintInfo(reason + (arguments.by.empty() ? "." : " (" + CountText(groups, "group") + ")."));
    }
  }

  // Prints the remaining tables; `info` describes the model.
  void Finish(const QJTable* info) {
    if (TextTable::IsForPeople()) {
      PrintWaiting();
    } else {
      for (std::size_t i = 0; i < std::size(kTables); ++i) {
        if (!rows[i].IsEmpty() && NamedTables::Begin(kTables[i].second)) rows[i].Print();
      }
    }
    if (info && NamedTables::Begin(kModel)) Print(*info, 1);
  }

 private:
  void NoteEnd(const ModelResult::Group& group) {
    const QJTable* const end = TableOf(group, U"ConvergenceStatus");
    if (!end || end->Rows() == 0) return;
    CheckShape(*end, {.last = "tn"});
    const std::span<const QJTabColumn> facts = end->Columns().last(2);  // reason and status
    if (facts[1].Numbers()[0] != 0) ++problems[Trimmed(facts[0].TextAt(0))];
    const QJTable* const statistics = TableOf(group, U"FitStatistics");  // begins with the likelihood
    const bool lacksModel = statistics && IsMissing(statistics->Columns().back().Numbers()[0]);
    (lacksModel ? lacksModels : hasModels) = true;
  }

  void PrintWaiting() {
    if (NamedTables::wanted == kModel) waiting.clear();  // all groups have the same one
    for (const ModelResult::Group& group : waiting) {
      if (std::exchange(hasPrinted, true)) PrintGap();
      PrintGroupName(arguments.by, group, shown);
      bool hasGap = true;
      for (const auto& [table, name] : kTables) {
        const QJTable* const its = TableOf(group, table);
        if (!its) continue;
        if (isLine && NamedTables::wanted.empty() && table == kTables[0].first) {
          const std::string formula = FormulaOf(request.response, *its);
          if (!formula.empty()) std::printf("%s\n\n", Wrap(WithoutControls(formula)).c_str());
        }
        if (NamedTables::Begin(name, std::exchange(hasGap, false))) Print(*its, 1 + arguments.by.size());
      }
    }
    waiting.clear();
  }

  // Only the first rows are kept of tables that aren't printed.
  void AddRows(const ModelResult::Group& group) {
    bool isFirst = true;
    for (std::size_t i = 0; i < std::size(kTables); ++i) {
      const auto& [table, name] = kTables[i];
      const QJTable* const its = TableOf(group, table);
      if (!its) continue;
      const bool isShown = NamedTables::wanted.empty() ? isFirst : NamedTables::wanted == name;
      if (isShown || rows[i].IsEmpty()) rows[i].Add(*its);
      isFirst = false;
    }
  }

  const FitArguments& arguments;
  const ModelRequest& request;
  const GroupCells shown;
  bool isLine;
  bool hasAny = false, hasLearnt = false, hasPrinted = false, hasModels = false, lacksModels = false;
  std::vector<std::string> levels;
  std::vector<ModelResult::Group> waiting;
  std::map<std::string, std::int64_t> problems;  // number of groups by reason
  std::vector<ResultRows> rows = std::vector(std::size(kTables), ResultRows(1));
};

// A model with more effects than rows fits perfectly, but takes long.
void WarnOfManyEffects(const ServerAddress& server, const FitArguments& arguments,
                       const ModelRequest& request) {
  constexpr std::size_t kMany = 500;
  const std::size_t effects = request.effects.size();
  if (effects < kMany) return;
  const std::int64_t rows = AskNumRows(server, arguments.Selected());
  if (std::cmp_greater(rows, effects)) return;
  PrintInfo("The model has " + std::to_string(effects) + " effects, but only " + CountText(rows, "row") +
            " and may take long. Name fewer columns, or use 'zolt forest', which selects them.");
}

// Reports rows with impossible numbers of successes, which the server leaves out.
void NoteImpossibleCounts(const ServerAddress& server, const FitArguments& arguments,
                          const ModelRequest& request) {
  if (request.trials.empty()) return;
  const Text successes = GenerateNLiteral(request.response), trials = GenerateNLiteral(request.trials);
  PrintInfo(DescribeOmitted(server, arguments,
                            trials + U" > 0 and not missing(" + successes + U") and (" + successes +
                                U" < 0 or " + successes + U" > " + trials + U')',
                            Encode(request.response) + " isn't from 0 to " + Encode(request.trials)));
}

void Run(const ServerAddress& server, const FitArguments& arguments) {
  const ModelRequest request = MakeRequest(server, arguments);
  WarnOfManyEffects(server, arguments, request);
  Selection rows = arguments.Selected(arguments.by);
  if (!arguments.results.empty()) rows.by.flags2 |= flag2::resultAsTable;
  ModelPrinter printer(server, arguments, request);
  const ModelResult result =
      AskFitModel(server, rows, request, [&](ModelResult::Group group) { printer.Take(std::move(group)); });
  const bool hasLearnt = arguments.results.empty()
                             ? printer.HaveLearnt()
                             : HasLearnt(server, result.temporaryTables.at(!arguments.residuals.empty()));
  if (!hasLearnt) Refuse(server, arguments, request, result);
  if (printer.LacksModels() && !printer.HasModels()) CheckOffset(server, arguments, request, result);
  std::vector<std::pair<std::string, std::string>> made;
  for (const std::string& name : {arguments.residuals, arguments.results}) {
    if (!name.empty()) made.emplace_back(result.temporaryTables.at(made.size()), name);
  }
  const QJTable* const code = result.Find(U"CodeGen");
  const std::string_view program = code ? code->Columns()[0].Texts() : "";
  if (code && arguments.output.IsWanted()) {
    PredictionProgram prediction =
        MakePredictionProgram(Decode(program), request.response, printer.Levels(), result.Find(U"Estimates"));
    const auto note = [&](TextView fact) { prediction.program += U"/*" + Text(fact) + U"*/"; };
    if (printer.LacksModels()) note(kNoModel);
    if (arguments.useMissing) note(kWithMissing);
    arguments.output.Finish(server, arguments.Selected(), prediction, std::move(made));
  } else {
    SaveResult(server, made);
  }
  NoteImpossibleCounts(server, arguments, request);
  printer.PrintProblems();
  if (arguments.wantsProgram) {
    PrintScoreCode(server, arguments.table, program);
    return;
  }
  printer.Finish(result.Find(U"ModelInfo"));
  const auto scale = kScales.find(request.parameters.distribution);
  if (scale != kScales.end() && printer.HasAny() && TextTable::IsForPeople()) {
    std::puts(Wrap(std::string("Scale: ") + scale->second + '.').c_str());
  }
}

void AddFit(CLI::App& command, const ServerAddress& server) {
  const auto arguments = std::make_shared<FitArguments>();
  AddRows(command, *arguments);
  command
      .add_option("columns", arguments->formula,
                  "Formula, such as price = size region. size*region adds both columns and their interaction")
      ->required();
  AddBy(command, arguments->by, "Fit a model for each group of these columns");
  AddList(command, "--class", arguments->classes,
          "Numeric columns to treat as categorical; text columns always are");
  AddColumn(command, "--weight", arguments->weight, "Column with the weight of each row");
  AddColumn(command, "--frequency", arguments->frequency,
            "Column with the number of observations that each row represents");
  AddColumn(command, "--offset", arguments->offset,
            "Offset: a column that is added to the linear predictor, such as the logarithm of an exposure");
  AddColumn(command, "--trials", arguments->trials,
            "Binomial model: column with the number of trials, of which the response counts the successes. "
            "Predictions are probabilities. R-square then treats each trial as a row; its rescaled form is "
            "larger than in other programs, as the likelihood includes the binomial coefficients");
  command
      .add_option("--distribution", arguments->distribution,
                  "Distribution of the response. By default, numbers are fitted by ordinary least squares, "
                  "and text or columns of --class with two values by logistic regression. Choices: " +
                      Choices(kDistributions))
      ->transform(ValueOf(kDistributions))
      ->type_name("NAME");
  command
      .add_option("--link", arguments->link,
                  "Link function; by default that of the distribution. Choices: " + Choices(kLinks))
      ->transform(ValueOf(kLinks))
      ->type_name("NAME");
  command
      .add_option(
          "--select", arguments->stayLevel,
          "Backward elimination: remove effects that aren't significant at this level, such as 0.05; by "
          "default all are kept")
      ->check(Between(0.0, 1.0));
  command.add_flag("--with-missing", arguments->useMissing,
                   "Use rows with missing values, too: a missing category is a category of its own, a "
                   "missing number is replaced by the mean");
  arguments->output.AddTo(command);
  CLI::Option* const residuals = command
                                     .add_option("--residuals", arguments->residuals,
                                                 "Save a table of the rows with residuals and influence "
                                                 "statistics ('zolt help fit-results' explains its columns)")
                                     ->type_name("TABLE");
  CLI::Option* const results = command
                                   .add_option("--results", arguments->results,
                                               "Save the result tables as one table instead of printing them")
                                   ->type_name("TABLE");
  for (const CLI::Option* const made : {residuals, results}) NewTableNames::Add(command, made);
  command
      .add_flag("--code", arguments->wantsProgram,
                "Print a program that predicts the response, for 'zolt derive' or 'zolt columns', instead of "
                "the result tables")
      ->excludes(results)
      ->excludes("--model")
      ->excludes("--into");
  for (const char* const option : {"--model", "--into"}) command.get_option(option)->excludes(results);
  command
      .add_option("--hold-out", arguments->holdOut,
                  "Fraction of the rows, chosen at random, that are held out to validate the model. Least "
                  "squares then also print AIC and BIC")
      ->check(Between(0.0, 0.99));
  command.add_option("--seed", arguments->seed, "Random seed for --hold-out")->capture_default_str();
  command.add_flag("--no-intercept", arguments->noIntercept, "Fit a model without an intercept");
  command.callback([&server, arguments] { Run(server, *arguments); });
}
const Command kFit("fit", "Fit a regression model", AddFit, Topic::Models, "fit sales units = price region");

}  // namespace
}  // namespace zolt
