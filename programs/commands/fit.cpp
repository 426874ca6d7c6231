// Models of a column by others.
#include <cstdio>
#include <map>
#include <sstream>

#include "client/models.h"
#include "client/tables.h"
#include "numeric/likelihood/family.h"
#include "programs/commands/command.h"
#include "programs/commands/model_words.h"
#include "programs/commands/text_table.h"
#include "request/wire.h"
#include "results/model_tables.h"

namespace zolt {
namespace {

struct FitQuestion : TableRows {
  std::string model, weight, frequency, offset, trials;
  std::int32_t distribution = Family::kNone, link = Link::kDefault;
  std::vector<std::string> by, classes;
  std::string scores, results;  // tables to make
  double stayLevel = 0;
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

void PrintGroup(const std::vector<std::string>& by, const ModelAnswer::Group& group) {
  std::istringstream key(group.key);
  for (const std::string& name : by) {
    std::string value;
    std::getline(key, value, '\0');
    std::printf("%s = %s\n\n", name.c_str(),
                value.substr(std::min(value.find_first_not_of(' '), value.size())).c_str());
  }
  for (const QJTable& table : group.tables) {
    Print(table, 1 + by.size());
    std::puts("");
  }
}

void Run(const ServerAddress& server, const FitQuestion& arguments) {
  ModelQuestion question;
  const ModelWords model = ReadModel(arguments.model);
  question.response = model.target;
  question.effects = model.effects;
  question.classes = Decode(arguments.classes);
  question.weight = Decode(arguments.weight);
  question.frequency = Decode(arguments.frequency);
  question.offset = Decode(arguments.offset);
  question.trials = Decode(arguments.trials);
  QJPLIM_FITMODEL_PARMS& record = question.parameters;
  record.distribution = arguments.distribution;
  record.linkFunction = arguments.link;
  const bool isShare = !arguments.trials.empty() && arguments.link == Link::kDefault;
  if (isShare) record.linkFunction = Link::kLogit;  // any line would leave the shares that there can be
  using namespace model_table;
  record.selectTables = arguments.distribution == Family::kNone && arguments.trials.empty()
                            ? dimensions | overallAnova | modelAnova | parameterEstimates
                            : convergenceStatus | responseProfile | dimensions | fitStatistics | globalTests |
                                  parameterEstimates | tests3;
  if (arguments.noIntercept) record.fitModelFlags |= record.kNoIntercept;
  if (arguments.stayLevel > 0) record.fitModelFlags |= record.kSelect | record.kShowSelected;
  if (arguments.useMissing) record.fitModelFlags |= record.kUseMissing;
  if (!arguments.scores.empty()) record.fitModelFlags |= record.kScore | record.kCopyAllColumns;
  record.stayLevel = arguments.stayLevel;
  if (arguments.wantsProgram) question.scoreCode.emplace().flags = QJPLIM_CODEGEN_PARMS::kComments;

  Selection rows = arguments.Selected(arguments.by);
  if (!arguments.results.empty()) rows.by.flags2 = flag2::resultAsTable;
  const ModelAnswer answer = AskFitModel(server, rows, question);
  auto made = answer.kept.begin();
  for (const std::string& name : {arguments.scores, arguments.results}) {
    if (!name.empty()) KeepTable(server, *made++, name);
  }
  if (const QJTable* const program = answer.Find(U"CodeGen")) {
    const std::string_view text = program->Columns()[0].Texts();
    std::fwrite(text.data(), 1, text.size(), stdout);
    return;
  }
  for (const ModelAnswer::Group& group : answer.groups) PrintGroup(arguments.by, group);
}

void AddFit(CLI::App& command, const ServerAddress& server) {
  const auto arguments = std::make_shared<FitQuestion>();
  AddRows(command, *arguments);
  command.add_option("model", arguments->model, "price = size region size*region")->required();
  command.add_option("--by", arguments->by, "Columns that make groups, each with a model of its own")
      ->delimiter(',');
  command.add_option("--class", arguments->classes, "Columns of numbers that stand for classes, as texts do")
      ->delimiter(',');
  command.add_option("--weight", arguments->weight, "Column of weights");
  command.add_option("--frequency", arguments->frequency,
                     "Column that tells how many observations a row stands for");
  command.add_option("--offset", arguments->offset, "Column that is added to the linear predictor");
  command.add_option("--trials", arguments->trials, "Column that tells out of how many the response counts");
  command.add_option("--distribution", arguments->distribution, "Of the response, in place of least squares")
      ->transform(CLI::CheckedTransformer(kDistributions, CLI::ignore_case));
  command.add_option("--link", arguments->link, "Between the mean and the linear predictor")
      ->transform(CLI::CheckedTransformer(kLinks, CLI::ignore_case));
  command.add_option("--select", arguments->stayLevel, "Drop what isn't significant at this level")
      ->check(CLI::Range(0.0, 1.0));
  command.add_flag(
      "--with-missing", arguments->useMissing,
      "Use rows that miss some values, too: missing classes are a class, and the mean stands for "
      "missing numbers");
  command.add_option("--scores", arguments->scores,
                     "Keep the rows with predictions and residuals as a table of this name");
  CLI::Option* const results =
      command.add_option("--results", arguments->results, "Keep the results as a table of this name");
  command
      .add_flag("--code", arguments->wantsProgram,
                "Print the model as a program that predicts the response, a formula for 'column', in place "
                "of its tables")
      ->excludes(results);
  command.add_flag("--no-intercept", arguments->noIntercept, "The model is 0 where all columns are");
  command.callback([&server, arguments] { Run(server, *arguments); });
}
const Command kFit("fit", "Explain a column by others: by least squares, or as likely as can be", AddFit);

}  // namespace
}  // namespace zolt
