// Models of a column by others.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <map>
#include <sstream>

#include "client/columns.h"
#include "client/models.h"
#include "client/results.h"
#include "client/tables.h"
#include "numeric/likelihood/family.h"
#include "programs/commands/command.h"
#include "programs/commands/key_cells.h"
#include "programs/commands/made_tables.h"
#include "programs/commands/model_words.h"
#include "programs/commands/predictions.h"
#include "programs/commands/text_table.h"
#include "request/flags.h"
#include "request/records.h"
#include "results/model_tables.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

struct FitQuestion : TableRows {
  std::vector<std::string> formula;
  std::string weight, frequency, offset, trials;
  std::int32_t distribution = Family::kNone, link = Link::kDefault;
  std::vector<std::string> by, classes;
  std::string residuals, results;  // tables to make
  KeptModel kept;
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

// What the parameter is that they have beside the mean.
const std::map<std::int32_t, const char*> kScales{
    {Family::kNormal, "the variance about the mean"},
    {Family::kGamma, "the shape: the square of the mean, divided by the variance"},
    {Family::kInverseGaussian, "the variance, divided by the third power of the mean"},
    {Family::kNegativeBinomial, "how far the variance is above the mean, divided by the square of the mean"},
    {Family::kBeta, "the precision: m (1 - m) / variance - 1 for the mean m"},
    {Family::kGeneralizedPoisson, "half the logarithm of the variance, divided by the mean"},
    {Family::kBetaBinomial, "the precision of the chances, which vary as a beta distribution does"},
    {Family::kT, "the square of what a t distribution with 3 degrees of freedom is stretched by"},
    {Family::kWeibull, "1 / shape"},
    {Family::kFoldedNormal, "the variance of the normal distribution that is folded"}};

// The first ones first.
constexpr std::pair<TextView, const char*> kTables[] = {
    {U"ParameterEstimates", "estimates"}, {U"OverallAnova", "fit"},         {U"FitStatistics", "fit"},
    {U"ModelAnova", "effects"},           {U"Tests3", "effects"},           {U"GlobalTests", "tests"},
    {U"ResponseProfile", "response"},     {U"ConvergenceStatus", "reason"}, {U"Dimensions", "description"}};

void PrintGroupName(const std::vector<std::string>& by, const ModelAnswer::Group& group,
                    const KeyCells& shown) {
  std::istringstream key(group.key);
  for (std::size_t i = 0; i < by.size(); ++i) {
    std::string value;
    std::getline(key, value, '\0');
    std::printf("%s = %s\n\n", GroupWord(by[i]).name.c_str(), shown.Show(i, value).c_str());
  }
}

// units = 12.3638 + 0.103275 price, where the estimates are factors of columns. Those without an estimate
// make no difference.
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
    formula += NumberText(std::abs(value)) + (name == "Intercept" ? "" : " " + name);
  }
  return formula == begin ? "" : formula;
}

ModelQuestion MakeQuestion(const ServerAddress& server, const FitQuestion& arguments) {
  ModelQuestion question;
  const ModelWords model = ReadModel(arguments.formula);
  const std::vector<ColumnInfo> columns = AskColumnInfo(server, arguments.table);
  if (!model.hasEquals && model.effects.empty()) {
    throw WrittenWrongly("Which columns explain " + Encode(model.target) + "? Write: fit " + arguments.table +
                         ' ' + Encode(model.target) + " =" + OthersThan(model.target, columns, 2));
  }
  const ColumnInfo* const response = FindColumn(columns, model.target);
  question.response = response ? Text(FieldText(response->record.name)) : model.target;
  question.effects = model.effects;
  question.classes = Decode(arguments.classes);
  question.weight = Decode(arguments.weight);
  question.frequency = Decode(arguments.frequency);
  question.offset = Decode(arguments.offset);
  question.trials = Decode(arguments.trials);
  QJPLIM_FITMODEL_PARMS& record = question.parameters;
  const bool isText = response && response->record.type != QJPLIM_COLINFO::kNumeric;
  record.distribution =
      isText && arguments.distribution == Family::kNone ? Family::kBinary : arguments.distribution;
  // Counts out of trials are binary, which the server takes for responses with two values.
  if (!arguments.trials.empty() && record.distribution == Family::kBinary)
    record.distribution = Family::kNone;
  record.linkFunction = arguments.link;
  const bool isShare = !arguments.trials.empty() && arguments.link == Link::kDefault;
  if (isShare) record.linkFunction = Link::kLogit;  // any line would leave the shares that there can be
  using namespace model_table;
  record.selectTables = record.distribution == Family::kNone && arguments.trials.empty()
                            ? dimensions | overallAnova | modelAnova | parameterEstimates
                            : convergenceStatus | responseProfile | dimensions | fitStatistics | globalTests |
                                  parameterEstimates | tests3;
  if (record.distribution != Family::kNone && arguments.results.empty()) record.selectTables |= modelInfo;
  record.fitModelFlags |= record.kKeepLevelOrder;  // the chance is that of yes or 1, not of no or 0
  if (arguments.noIntercept) record.fitModelFlags |= record.kNoIntercept;
  if (arguments.stayLevel > 0) record.fitModelFlags |= record.kSelect | record.kShowSelected;
  if (arguments.useMissing) record.fitModelFlags |= record.kUseMissing;
  if (!arguments.residuals.empty()) record.fitModelFlags |= record.kScore | record.kCopyAllColumns;
  record.stayLevel = arguments.stayLevel;
  record.validationFraction = arguments.holdOut;
  record.validationSeed = arguments.seed;
  // There the rows that are kept back are told of.
  if (arguments.holdOut > 0) record.selectTables = (record.selectTables & ~overallAnova) | fitStatistics;
  if (arguments.wantsProgram || arguments.kept.IsWanted()) {
    question.scoreCode.emplace().flags = QJPLIM_CODEGEN_PARMS::kComments | QJPLIM_CODEGEN_PARMS::kKeepBlanks;
    if (!arguments.wantsProgram) question.scoreCode->flags |= QJPLIM_CODEGEN_PARMS::kLookUp;
  }
  return question;
}

const QJTable* TableOf(const ModelAnswer::Group& group, TextView name) {
  const auto found = std::ranges::find(group.tables, name, &QJTable::Name);
  return found == group.tables.end() ? nullptr : &*found;
}

// None unless there are two.
std::vector<std::string> LevelsOf(const ModelAnswer::Group& group) {
  std::vector<std::string> levels;
  const QJTable* const profile = TableOf(group, U"ResponseProfile");
  if (!profile) return levels;
  const auto order = std::ranges::find(profile->Columns(), U"OrderedValue", &QJTabColumn::Name);
  if (profile->Columns().end() - order < 2) return levels;
  const QJTabColumn& values = order[1];
  for (std::size_t row = 0; row < profile->Rows(); ++row) {
    levels.push_back(values.IsNumeric() ? NumberText(values.Numbers()[row]) : ClassText(values.TextAt(row)));
  }
  return levels;
}

// Models tell how many rows have taught them, here or, if that is wanted, in a table of results.
std::string_view LabelOfUsed() { return GetMessageText(ZOLT_T_ANNTAB_8D7); }
bool HasLearnt(const ModelAnswer::Group& group) {
  const QJTable& dimensions = TableNamed(group.tables, U"Dimensions");
  const auto facts = dimensions.Columns().last(2);
  for (std::size_t row = 0; row < dimensions.Rows(); ++row) {
    if (facts[0].TextAt(row) == LabelOfUsed()) return facts[1].Numbers()[row] > 0;
  }
  return true;
}
bool HasLearnt(const ServerAddress& server, const std::string& results) {
  return AskNumRows(server, {results}) > 0 &&  // without groups it has no such columns
         AskNumRows(server, {results, U"Descr = '" + Decode(LabelOfUsed()) + U"' and NumValue > 0"}) > 0;
}

[[noreturn]] void Refuse(const ServerAddress& server, const FitQuestion& arguments,
                         const ModelQuestion& question, const ModelAnswer& answer) {
  for (const std::string& table : answer.kept) AskDrop(server, table);
  std::vector<Text> columns{question.response};
  for (const std::vector<Text>& effect : question.effects)
    std::ranges::copy(effect, std::back_inserter(columns));
  if (!arguments.useMissing) arguments.CheckAnyHas(server, columns);
  throw std::runtime_error("The model can use no row.");
}

bool AreNumbers(const ServerAddress& server, const FitQuestion& arguments, const ModelQuestion& question) {
  const std::vector<ColumnInfo> columns = AskColumnInfo(server, arguments.table);
  const auto isNumber = [&](const Text& name) {
    const auto isIt = [&](const Text& each) { return IsSameName(each, name); };
    const ColumnInfo* const column = FindColumn(columns, name);
    return column && column->record.type == QJPLIM_COLINFO::kNumeric &&
           std::ranges::none_of(question.classes, isIt);
  };
  return std::ranges::all_of(question.effects, [&](const std::vector<Text>& effect) {
    return std::ranges::all_of(effect, isNumber);
  });
}

// Prints the models of groups. There may be more of them than there is memory for their tables: people get
// those of many groups as they come, and programs the groups as rows of one table.
class ModelPrinter {
 public:
  ModelPrinter(const ServerAddress& server, const FitQuestion& itsArguments, const ModelQuestion& itsQuestion)
      : arguments(itsArguments), question(itsQuestion), shown(server, arguments.table, arguments.by) {
    isLine = question.parameters.distribution == Family::kNone && arguments.trials.empty() &&
             TextTable::IsForPeople() && AreNumbers(server, arguments, question);
  }

  void Take(ModelAnswer::Group group) {
    constexpr std::size_t kMany = 1000;
    if (!hasAny) levels = LevelsOf(group);
    hasAny = true;
    hasLearnt = hasLearnt || HasLearnt(group);
    NoteEnd(group);
    if (arguments.wantsProgram) return;
    if (!TextTable::IsForPeople()) return AddRows(group);
    waiting.push_back(std::move(group));
    if (hasLearnt && waiting.size() >= kMany) PrintWaiting();
  }
  bool HasAny() const { return hasAny; }
  bool HaveLearnt() const { return hasLearnt; }
  // Of the response, unless it is a number.
  const std::vector<std::string>& Levels() const { return levels; }

  // Says which searches had no proper end, for readers of a program or of the first table alone.
  void TellProblems() const {
    if (TextTable::IsForPeople() && !arguments.wantsProgram) return;
    for (const auto& [reason, groups] : problems) {
      PrintNote(reason + (arguments.by.empty() ? "." : " (" + CountText(groups, "group") + ")."));
    }
  }

  // With the distribution and the link.
  void Finish(const QJTable* info) {
    if (TextTable::IsForPeople()) {
      PrintWaiting();
      if (info && NamedTables::Begin("model")) Print(*info, 1);
      return;
    }
    for (std::size_t i = 0; i < std::size(kTables); ++i) {
      if (!rows[i].IsEmpty() && NamedTables::Begin(kTables[i].second)) rows[i].Print();
    }
  }

 private:
  void NoteEnd(const ModelAnswer::Group& group) {
    const QJTable* const end = TableOf(group, U"ConvergenceStatus");
    if (!end || end->Rows() == 0) return;
    CheckShape(*end, {.last = "tn"});
    const std::span<const QJTabColumn> facts = end->Columns().last(2);  // the reason and the status
    if (facts[1].Numbers()[0] != 0) ++problems[Trimmed(facts[0].TextAt(0))];
  }

  void PrintWaiting() {
    for (const ModelAnswer::Group& group : waiting) {
      if (std::exchange(hasPrinted, true)) PrintGap();
      PrintGroupName(arguments.by, group, shown);
      bool hasGap = true;
      for (const auto& [table, name] : kTables) {
        const QJTable* const its = TableOf(group, table);
        if (!its) continue;
        if (isLine && NamedTables::wanted.empty() && table == kTables[0].first) {
          const std::string formula = FormulaOf(question.response, *its);
          if (!formula.empty()) std::printf("%s\n\n", Wrap(WithoutControls(formula)).c_str());
        }
        if (NamedTables::Begin(name, std::exchange(hasGap, false))) Print(*its, 1 + arguments.by.size());
      }
    }
    waiting.clear();
  }

  // Of the tables that nobody will see only that they are there.
  void AddRows(const ModelAnswer::Group& group) {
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

  const FitQuestion& arguments;
  const ModelQuestion& question;
  const KeyCells shown;
  bool isLine;
  bool hasAny = false, hasLearnt = false, hasPrinted = false;
  std::vector<std::string> levels;
  std::vector<ModelAnswer::Group> waiting;
  std::map<std::string, std::int64_t> problems;  // how many groups have each
  std::vector<ResultRows> rows = std::vector(std::size(kTables), ResultRows(1));
};

// Columns that are more than rows explain these whatever they have, and take long.
void WarnOfManyEffects(const ServerAddress& server, const FitQuestion& arguments,
                       const ModelQuestion& question) {
  constexpr std::size_t kMany = 500;
  const std::size_t effects = question.effects.size();
  if (effects < kMany) return;
  const std::int64_t rows = AskNumRows(server, arguments.Selected());
  if (std::cmp_greater(rows, effects)) return;
  PrintNote("The model has " + std::to_string(effects) + " effects, but only " + CountText(rows, "row") +
            " to learn them from, and may take long. Name fewer columns, or let 'zolt forest' choose.");
}

void Run(const ServerAddress& server, const FitQuestion& arguments) {
  const ModelQuestion question = MakeQuestion(server, arguments);
  WarnOfManyEffects(server, arguments, question);
  Selection rows = arguments.Selected(arguments.by);
  if (!arguments.results.empty()) rows.by.flags2 |= flag2::resultAsTable;
  ModelPrinter printer(server, arguments, question);
  const ModelAnswer answer =
      AskFitModel(server, rows, question, [&](ModelAnswer::Group group) { printer.Take(std::move(group)); });
  const bool hasLearnt = arguments.results.empty()
                             ? printer.HaveLearnt()
                             : HasLearnt(server, answer.kept.at(!arguments.residuals.empty()));
  if (!hasLearnt) Refuse(server, arguments, question, answer);
  std::vector<std::pair<std::string, std::string>> made;
  for (const std::string& name : {arguments.residuals, arguments.results}) {
    if (!name.empty()) made.emplace_back(answer.kept.at(made.size()), name);
  }
  KeepMade(server, made);
  printer.TellProblems();
  const QJTable* const code = answer.Find(U"CodeGen");
  const std::string_view program = code ? code->Columns()[0].Texts() : "";
  if (arguments.wantsProgram) {
    std::fwrite(program.data(), 1, program.size(), stdout);
    return;
  }
  if (code && arguments.kept.IsWanted()) {
    const KeptProgram kept =
        MakeKeptProgram(Decode(program), question.response, printer.Levels(), answer.Find(U"Estimates"));
    arguments.kept.Finish(server, arguments.Selected(), kept);
  }
  printer.Finish(answer.Find(U"ModelInfo"));
  const auto scale = kScales.find(question.parameters.distribution);
  if (scale != kScales.end() && printer.HasAny() && TextTable::IsForPeople()) {
    std::puts(Wrap(std::string("Scale is ") + scale->second + '.').c_str());
  }
}

void AddFit(CLI::App& command, const ServerAddress& server) {
  const auto arguments = std::make_shared<FitQuestion>();
  AddRows(command, *arguments);
  command
      .add_option("columns", arguments->formula, "price = size region; size*region is both and their product")
      ->required();
  AddBy(command, arguments->by, "A model for each value of these columns");
  AddList(command, "--class", arguments->classes, "Columns of numbers that stand for classes, as texts do");
  command.add_option("--weight", arguments->weight, "Column that tells how much a row counts");
  command.add_option("--frequency", arguments->frequency,
                     "Column that tells how many observations a row stands for");
  command.add_option("--offset", arguments->offset, "Column that is added to the linear predictor");
  command.add_option(
      "--trials", arguments->trials,
      "Column that tells out of how many the response counts. R-square then counts each trial as a "
      "row, and its rescaled form is larger than usual: the largest possible value, by which it is "
      "divided, has the binomial coefficients in its likelihood");
  command
      .add_option("--distribution", arguments->distribution,
                  "Of the response, in place of least squares: " + Choices(kDistributions))
      ->transform(CLI::CheckedTransformer(kDistributions, CLI::ignore_case).description(""))
      ->type_name("WORD");
  command
      .add_option("--link", arguments->link, "Between the mean and the linear predictor: " + Choices(kLinks))
      ->transform(CLI::CheckedTransformer(kLinks, CLI::ignore_case).description(""))
      ->type_name("WORD");
  command.add_option("--select", arguments->stayLevel, "Drop what isn't significant at this level")
      ->check(CLI::Range(0.0, 1.0));
  command.add_flag(
      "--with-missing", arguments->useMissing,
      "Use rows that miss some values, too: missing classes are a class, and the mean stands for "
      "missing numbers");
  arguments->kept.AddTo(command);
  CLI::Option* const residuals =
      command
          .add_option("--residuals", arguments->residuals,
                      "Make a table of the rows with their residuals and how much each has done to the model")
          ->type_name("TABLE");
  CLI::Option* const results =
      command.add_option("--results", arguments->results, "Make a table of the results")->type_name("TABLE");
  for (const CLI::Option* const made : {residuals, results}) NewNames::Add(command, made);
  command
      .add_flag("--code", arguments->wantsProgram,
                "Print the model as a program that predicts the response, a formula for 'columns', in place "
                "of its tables")
      ->excludes(results)
      ->excludes("--model")
      ->excludes("--into");
  for (const char* const kept : {"--model", "--into"}) command.get_option(kept)->excludes(results);
  command
      .add_option(
          "--hold-out", arguments->holdOut,
          "Share of the rows that are kept back by chance, to tell how good the model is. With it least "
          "squares tell AIC and BIC, too: n log(SSE/n) with n + 2p + 2 or p log(n) added, for n rows and p "
          "parameters; they compare models of the same rows, not with those of other programs")
      ->check(CLI::Range(0.0, 0.99).description(""));
  command.add_option("--seed", arguments->seed, "The same one keeps the same rows back")
      ->capture_default_str();
  command.add_flag("--no-intercept", arguments->noIntercept, "The model is 0 where all columns are");
  command.callback([&server, arguments] { Run(server, *arguments); });
}
const Command kFit("fit", "Explain a column by others: by least squares, or as likely as can be", AddFit,
                   Topic::Patterns, "fit sales units = price region");

}  // namespace
}  // namespace zolt
