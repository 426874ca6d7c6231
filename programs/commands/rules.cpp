#include "client/rules.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <optional>

#include "client/columns.h"
#include "client/groups.h"
#include "client/results.h"
#include "client/tables.h"
#include "programs/commands/command.h"
#include "programs/commands/made_tables.h"
#include "programs/commands/shown_rows.h"
#include "programs/commands/text_table.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

struct RulesOptions : TableRows {
  std::string basket, item, time, kept, scores;
  std::optional<double> support;
  double confidence = 0.5;
  int most = 4;
  bool hasAll = false;
  Output output;

  BasketQuestion Question() const {
    BasketQuestion question{Decode(basket), Decode(item), Decode(time)};
    ARMParms& parameters = question.parameters;
    parameters.flags = parameters.kSkipMissing;
    parameters.minNumItems = parameters.sequMinNumItems = 2;
    parameters.maxNumItems = parameters.sequMaxNumItems = most;
    if (time.empty()) {
      parameters.flags |= parameters.kRules | parameters.kRuleTable;
      parameters.ruleMinConf = confidence;
      if (!hasAll) {
        parameters.flags |= parameters.kShortestRules;
        parameters.ruleMaxNumRHS = 2;  // fewer
      }
    } else {
      parameters.flags |= parameters.kSequences | parameters.kSequenceTable | parameters.kSkipMissingTimes;
    }
    return question;
  }
};

// Texts of results have each item as wide as the widest, and sequences no blanks around their arrows.
std::string PatternText(std::string text) {
  for (std::size_t arrow = 0; (arrow = text.find("==>", arrow)) != text.npos; arrow += 5) {
    text.replace(arrow, 3, " ==> ");
  }
  std::string shorter = WithoutGaps(std::move(text));
  for (std::size_t comma; (comma = shorter.find(" ,")) != shorter.npos;) shorter.erase(comma, 1);
  return shorter;
}

// Servers take shares of the baskets with the most frequent item only.
double CountBaskets(const ServerAddress& server, const Selection& rows, BasketQuestion question) {
  ARMParms& parameters = question.parameters;
  parameters.flags &= parameters.kSkipMissing | parameters.kSkipMissingTimes | parameters.kSequences;
  parameters.maxNumItems = parameters.sequMinNumItems = parameters.sequMaxNumItems = 1;
  constexpr std::size_t kBaskets = 1;  // its row
  const QJTable summary = AskRules(server, rows, question).summary;
  return TextToNumber(summary.Columns()[1].TextAt(kBaskets)).value_or(0);
}

// Whether the sets of items of one such basket are more than can be looked at.
bool IsLarge(double items, int largestSet) {
  constexpr double kMostSets = 1'000'000;
  double ofSize = 1, sets = 0;
  for (int size = 1; size <= largestSet && size <= items && sets <= kMostSets; ++size) {
    ofSize *= (items - size + 1) / size;
    sets += ofSize;
  }
  return sets > kMostSets;
}

// Without --support a hundredth of the baskets, but at least three, and more than there are large ones: all
// sets that some large baskets have in common would count otherwise.
double UsualSupport(const ServerAddress& server, const RulesOptions& options, double baskets) {
  constexpr double kShare = 0.01, kFewest = 3;
  constexpr std::int32_t kMostLarge = 20;
  const double least = std::max(std::ceil(kShare * baskets), kFewest);
  if (least > kMostLarge) return least;
  const std::vector<std::string> by{options.basket};
  const QJTable largest =
      AskGroups(server, options.Selected(by), {.ranking = {.by = Ranking::Rows}, .most = kMostLarge}).best;
  if (largest.Rows() == 0) return least;
  const auto large = std::ranges::count_if(largest.Columns().back().Numbers(),
                                           [&](double items) { return IsLarge(items, options.most); });
  return std::max(least, static_cast<double>(large + 1));
}

// That must have all items of a pattern.
double FewestBaskets(const ServerAddress& server, const RulesOptions& options) {
  constexpr double kRounding = 1e-9;  // 0.07 * 100 is more than 7
  if (options.support >= 1) return *options.support;
  const double all = CountBaskets(server, options.Selected(), options.Question());
  if (!options.support) return UsualSupport(server, options, all);
  return std::max(std::ceil(*options.support * all - kRounding), 1.0);
}

// For people; other programs get all digits.
std::string Rounded(const char* format, double shown, double value) {
  if (!TextTable::IsForPeople()) return NumberText(value);
  char text[32];
  std::snprintf(text, sizeof text, format, shown);
  return text;
}

void PrintRules(const QJTable& rules) {
  TextTable table({{"rule"}, {"baskets", kNumbers}, {"confidence", kNumbers}, {"lift", kNumbers}});
  const std::span<const QJTabColumn> columns = rules.Columns();
  for (std::size_t row = 0; row < rules.Rows(); ++row) {
    const auto number = [&](std::size_t column) { return columns[column].Numbers()[row]; };
    table.AddRow({PatternText(std::string(columns[0].TextAt(row))), NumberText(number(1)),
                  Rounded("%.0f%%", 100 * number(2), number(2)), Rounded("%.2f", number(3), number(3))});
  }
  table.Print();
}

void PrintSequences(const QJTable& sequences) {
  TextTable table({{"sequence"}, {"baskets", kNumbers}});
  const std::span<const QJTabColumn> columns = sequences.Columns();
  for (std::size_t row = 0; row < sequences.Rows(); ++row) {
    table.AddRow({PatternText(std::string(columns[0].TextAt(row))), NumberText(columns[1].Numbers()[row])});
  }
  table.Print();
}

// Which baskets have what a kept table lists.
void Score(const ServerAddress& server, const RulesOptions& options) {
  BasketQuestion question = options.Question();
  question.parameters.flags &= ARMParms::kSkipMissing | ARMParms::kSkipMissingTimes | ARMParms::kSequences;
  question.parameters.flags |= options.time.empty() ? ARMParms::kScoreRules : ARMParms::kScoreSequences;
  Selection selected = options.Selected();
  selected.furtherTables = {options.scores};
  const std::string scored = AskRules(server, selected, question).kept.at(0);
  // The processes of a grid have the baskets in orders of their own.
  ShowRows(server, {.rows = {scored}, .order = {Decode(options.basket)}}, options.output);
  options.kept.empty() ? AskDrop(server, scored) : KeepMade(server, scored, options.kept);
}

std::string WhyNothing(const ServerAddress& server, const RulesOptions& options, double least) {
  const std::string what = options.time.empty() ? "No rules: " : "No sequences: ";
  const std::vector<Text> basket{Decode(options.basket)};
  const auto groups = AskDistinct(server, options.Selected(), basket);
  const auto baskets = groups.empty() ? 0 : groups[0].columns.at(0).distinct;
  if (baskets == AskNumRows(server, options.With(basket))) {
    return what + "none of " + CountText(baskets, "basket") + " has two items. Does " + options.basket +
           " tell baskets apart?";
  }
  return what + "no two items meet in " + CountText(static_cast<std::int64_t>(least), "basket") +
         " (--support " + ReadableNumber(options.support.value_or(least)) + ")" +
         (options.time.empty() ? ", or one tells too little of the other (--confidence " +
                                     ReadableNumber(options.confidence) + ")."
                               : ".");
}

void AddRules(CLI::App& command, const ServerAddress& server) {
  const auto options = std::make_shared<RulesOptions>();
  AddRows(command, *options);
  command.add_option("--basket", options->basket, "Column that tells baskets apart, or customers")
      ->required();
  command.add_option("--item", options->item, "Column with what is in them")->required();
  command
      .add_option("--support", options->support,
                  "Minimum number of baskets that contain all items of a rule or sequence, or below 1 their "
                  "share. By default 0.01, but at least 3 baskets, and more if some have very many items")
      ->check(AtLeast(0));
  command.add_option("--confidence", options->confidence, "Of a rule, at least")
      ->check(CLI::Range(0.0, 1.0).description(""))
      ->capture_default_str();
  command.add_option("--size", options->most, "Of a rule or sequence, at most")
      ->check(CLI::Range(2, 1000).description(""))
      ->capture_default_str();
  command.add_flag("--details", options->hasAll,
                   "Also rules that tell several items at once, or no more surely than a shorter one");
  command.add_option("--time", options->time, "Column with times, for sequences in place of rules");
  AddInto(command, options->kept, "Make a table with this name of all that is found, too");
  command
      .add_option("--match", options->scores,
                  "Tell which baskets have the rules or sequences of this table, which --into has made")
      ->type_name("TABLE");
  options->output.AddTo(command);
  command.callback([&server, options] {
    if (!options->scores.empty()) return Score(server, *options);
    const bool areRules = options->time.empty();
    BasketQuestion question = options->Question();
    const double least = FewestBaskets(server, *options);
    question.parameters.minSupport = question.parameters.sequMinSupport = least;
    const BasketAnswer answer = AskRules(server, options->Selected(), question);
    if (answer.kept.empty()) {
      const std::string nothing = WhyNothing(server, *options, least);
      if (!options->kept.empty()) throw std::runtime_error(nothing);
      if (TextTable::IsForPeople()) return PrintRemark(nothing);
      return areRules ? PrintRules(QJTable(U"")) : PrintSequences(QJTable(U""));
    }
    const std::string& made = answer.kept.back();
    RowQuestion rows{.rows = {made}, .count = options->output.Most()};
    rows.order = areRules ? std::vector<Text>{U"-_Lift_", U"-_SetCount_"} : std::vector<Text>{U"-_Count_"};
    if (areRules) {
      rows.columns = {U"_Rule_", U"_SetCount_", U"_Confidence_", U"_Lift_"};
      PrintRules(AskRows(server, rows, {"tnnn"}));
    } else {
      rows.columns = {U"_Sequ_", U"_Count_"};
      PrintSequences(AskRows(server, rows, {"tn"}));
    }
    options->output.TellRest(AskNumRows(server, {made}), areRules ? "rule" : "sequence");
    options->kept.empty() ? AskDrop(server, made) : KeepMade(server, made, options->kept);
  });
}
const Command kRules("rules", "Find what is bought together, or one after the other", AddRules,
                     Topic::Patterns, "rules sales --basket order --item product");

}  // namespace
}  // namespace zolt
