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
#include "programs/commands/messages.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/row_output.h"
#include "programs/commands/shown_numbers.h"
#include "programs/commands/text_table.h"
#include "programs/option_checks.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

struct RulesOptions : TableRows {
  std::string basket, item, time, into, scores;
  std::optional<double> support;
  double confidence = 0.5;
  std::optional<int> size;
  bool hasAll = false;
  Output output;

  int MostItems() const {
    constexpr int kUsual = 4;
    return size.value_or(kUsual);
  }

  BasketRequest Request() const {
    BasketRequest request{Decode(basket), Decode(item), Decode(time)};
    ARMParms& parameters = request.parameters;
    parameters.flags = parameters.kSkipMissing;
    parameters.minNumItems = parameters.sequMinNumItems = 2;
    parameters.maxNumItems = parameters.sequMaxNumItems = MostItems();
    if (time.empty()) {
      parameters.flags |= parameters.kRules | parameters.kRuleTable;
      parameters.ruleMinConf = confidence;
      if (!hasAll) {
        parameters.flags |= parameters.kShortestRules;
        parameters.ruleMaxNumRHS = 2;  // exclusive: one item on the right side
      }
    } else {
      parameters.flags |= parameters.kSequences | parameters.kSequenceTable | parameters.kSkipMissingTimes;
      parameters.minNumItems = parameters.maxNumItems = 1;  // no larger sets are needed
    }
    return request;
  }
};

// Removes padding between items and separates arrows by spaces.
std::string PatternText(std::string text) {
  for (std::size_t arrow = 0; (arrow = text.find("==>", arrow)) != text.npos; arrow += 5) {
    text.replace(arrow, 3, " ==> ");
  }
  std::string shorter = WithoutGaps(std::move(text));
  for (std::size_t comma; (comma = shorter.find(" ,")) != shorter.npos;) shorter.erase(comma, 1);
  return shorter;
}

// Counts the baskets. The server interprets fractions relative to the most frequent item instead of all
// baskets.
double CountBaskets(const ServerAddress& server, const Selection& rows, BasketRequest request) {
  ARMParms& parameters = request.parameters;
  parameters.flags &= parameters.kSkipMissing | parameters.kSkipMissingTimes | parameters.kSequences;
  parameters.minNumItems = parameters.maxNumItems = 1;
  parameters.sequMinNumItems = parameters.sequMaxNumItems = 1;
  constexpr std::size_t kBaskets = 1;  // row of the result table
  const QJTable summary = AskRules(server, rows, request).summary;
  return TextToNumber(summary.Columns()[1].TextAt(kBaskets)).value_or(0);
}

// Whether a basket has more item sets than can be enumerated.
bool IsLarge(double items, int largestSet) {
  constexpr double kMostSets = 1'000'000;
  double ofSize = 1, sets = 0;
  for (int size = 1; size <= largestSet && size <= items && sets <= kMostSets; ++size) {
    ofSize *= (items - size + 1) / size;
    sets += ofSize;
  }
  return sets > kMostSets;
}

// Raises the default support above the number of large baskets. Otherwise all sets that a few large baskets
// have in common would be frequent.
double SupportDespiteLarge(const ServerAddress& server, const RulesOptions& options, double least) {
  constexpr std::int32_t kMostLarge = 20;
  if (least > kMostLarge) return least;
  const std::vector<std::string> by{options.basket};
  const QJTable largest =
      AskGroups(server, options.Selected(by), {.ranking = {.by = Ranking::Rows}, .most = kMostLarge}).best;
  if (largest.Rows() == 0) return least;
  const auto large = std::ranges::count_if(largest.Columns().back().Numbers(),
                                           [&](double items) { return IsLarge(items, options.MostItems()); });
  return std::max(least, static_cast<double>(large + 1));
}

// Sets the minimum number of baskets for a pattern; by default 1 % of them, but at least 3.
void SetSupport(const ServerAddress& server, const RulesOptions& options, ARMParms& parameters) {
  constexpr double kRounding = 1e-9;  // 0.07 * 100 is more than 7
  constexpr double kUsual = 0.01, kFewest = 3;
  double least = options.support.value_or(0);
  if (least < 1) {
    const double all = CountBaskets(server, options.Selected(), options.Request());
    least = options.support ? std::max(std::ceil(least * all - kRounding), 1.0)
                            : std::max(std::ceil(kUsual * all), kFewest);
  }
  if (!options.support) {
    parameters.flags |= ARMParms::kRaisesSupport;
    if (!options.size) parameters.flags |= ARMParms::kLimitsSize;
    parameters.smallSetSupport = static_cast<std::int32_t>(least);
    least = SupportDespiteLarge(server, options, least);
  }
  parameters.minSupport = parameters.sequMinSupport = least;
}

// A limit that the server has chosen, if it couldn't use that of the request.
double ChosenLimit(const QJTable& summary, TextView label, double requested) {
  const std::span<const QJTabColumn> columns = summary.Columns();
  for (std::size_t row = 0; row < summary.Rows(); ++row) {
    if (Decode(columns[0].TextAt(row)) == label)
      return TextToNumber(columns[1].TextAt(row)).value_or(requested);
  }
  return requested;
}

// Formats a number for people; programs get all digits.
std::string Rounded(const char* format, double value) {
  if (!TextTable::IsForPeople()) return NumberText(value);
  char text[32];
  std::snprintf(text, sizeof text, format, value);
  return text;
}

void PrintRules(const QJTable& rules) {
  TextTable table({{"rule"}, {"baskets", kNumbers}, {"confidence", kNumbers}, {"lift", kNumbers}});
  const bool isForPeople = TextTable::IsForPeople();
  const std::span<const QJTabColumn> columns = rules.Columns();
  for (std::size_t row = 0; row < rules.Rows(); ++row) {
    const auto number = [&](std::size_t column) { return columns[column].Numbers()[row]; };
    table.AddRow({PatternText(std::string(columns[0].TextAt(row))), NumberText(number(1)),
                  isForPeople ? PercentText(number(2), 0) + '%' : NumberText(number(2)),
                  Rounded("%.2f", number(3))});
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

// Prints the baskets that match a saved table of rules or sequences.
void Score(const ServerAddress& server, const RulesOptions& options) {
  BasketRequest request = options.Request();
  request.parameters.flags &= ARMParms::kSkipMissing | ARMParms::kSkipMissingTimes | ARMParms::kSequences;
  request.parameters.flags |= options.time.empty() ? ARMParms::kScoreRules : ARMParms::kScoreSequences;
  Selection selected = options.Selected();
  selected.furtherTables = {options.scores};
  const std::string scored = AskRules(server, selected, request).temporaryTables.at(0);
  if (!options.into.empty()) SaveResult(server, scored, options.into);
  const std::string& table = options.into.empty() ? scored : options.into;
  // Sorted, as the order of the baskets differs between the processes of a grid.
  ShowRows(server, {.rows = {table}, .order = {{Decode(options.basket)}}}, options.output);
  if (options.into.empty()) AskDrop(server, scored);
}

std::string WhyNothing(const ServerAddress& server, const RulesOptions& options, double least,
                       bool hasPairs) {
  if (hasPairs) {
    return "No rules: none reaches the minimum confidence (--confidence " +
           ReadableNumber(options.confidence) + ").";
  }
  const std::string what = options.time.empty() ? "No rules: " : "No sequences: ";
  const std::vector<Text> basket{Decode(options.basket)};
  const auto groups = AskDistinct(server, options.Selected(), basket);
  const auto baskets = groups.empty() ? 0 : groups[0].columns.at(0).distinct;
  if (baskets == AskNumRows(server, options.With(basket))) {
    return what + "none of " + CountText(baskets, "basket") + " has two items. Is " + options.basket +
           " the right --basket column?";
  }
  return what + "no two items occur together in " + CountText(static_cast<std::int64_t>(least), "basket") +
         " (--support " + ReadableNumber(options.support.value_or(least)) + ").";
}

// Reports the limits with which the server has avoided too many results.
void PrintLimits(const RulesOptions& options, const ARMParms& requested, const QJTable& summary) {
  const double size = ChosenLimit(summary, kMaximumSize, options.MostItems());
  const bool isLimited = size < options.MostItems();
  const double least = isLimited ? requested.smallSetSupport : requested.minSupport,
               support = ChosenLimit(summary, kMinimumSupport, least);
  std::string limits;
  if (isLimited) {
    limits = " have at most " + ReadableNumber(size) + " items (--size " + ReadableNumber(size) + ')';
  }
  if (support > least) {
    limits += (limits.empty() ? "" : " and") +
              (" are in at least " + CountText(static_cast<std::int64_t>(support), "basket")) +
              " (--support " + ReadableNumber(support) + ')';
  }
  if (limits.empty()) return;
  PrintInfo("There are too many " + std::string(options.time.empty() ? "rules" : "sequences") +
            " to find all. These" + limits + '.');
}

void AddRules(CLI::App& command, const ServerAddress& server) {
  const auto options = std::make_shared<RulesOptions>();
  AddRows(command, *options);
  AddColumn(command, "--basket", options->basket,
            "Column that identifies the basket (transaction), or with --time the customer")
      ->required();
  AddColumn(command, "--item", options->item, "Column with the item")->required();
  command
      .add_option(
          "--support", options->support,
          "Minimum support: number of baskets that contain all items of a rule or sequence, or below 1 their "
          "fraction. By default 0.01, but at least 3 baskets, and more if some baskets are very large "
          "or there are too many results")
      ->check(AtLeast(0.0));
  command.add_option("--confidence", options->confidence, "Minimum confidence of a rule")
      ->check(Between(0.0, 1.0))
      ->capture_default_str();
  command
      .add_option(
          "--size", options->size,
          "Maximum number of items of a rule or sequence; by default 4, and fewer if many items are in "
          "nearly all baskets")
      ->check(Between(2, 1000));
  command.add_flag("--details", options->hasAll,
                   "Include rules with several items on the right side, and rules that are no more confident "
                   "than a shorter one");
  AddColumn(command, "--time", options->time,
            "Column with the time; finds sequential patterns instead of rules");
  AddInto(command, options->into, "Also save all rules or sequences as a table");
  command
      .add_option(
          "--match", options->scores,
          "Find the baskets that match the rules or sequences in this table, which was saved with --into")
      ->type_name("TABLE");
  options->output.AddTo(command);
  command.callback([&server, options] {
    if (!options->scores.empty()) return Score(server, *options);
    const bool areRules = options->time.empty();
    BasketRequest request = options->Request();
    SetSupport(server, *options, request.parameters);
    const BasketResult answer = AskRules(server, options->Selected(), request);
    const std::string made = answer.temporaryTables.empty() ? "" : answer.temporaryTables.back();
    const std::int64_t count = made.empty() ? 0 : AskNumRows(server, {made});
    if (count == 0) {
      if (!made.empty()) AskDrop(server, made);
      const double least = ChosenLimit(answer.summary, kMinimumSupport, request.parameters.minSupport);
      const std::string nothing = WhyNothing(server, *options, least, !made.empty());
      if (!options->into.empty()) throw std::runtime_error(nothing);
      if (TextTable::IsForPeople()) return PrintMessage(nothing);
      return areRules ? PrintRules(QJTable(U"")) : PrintSequences(QJTable(U""));
    }
    RowRequest rows{.rows = {made}, .count = options->output.Most()};
    using Order = std::vector<Grouping::Order>;
    rows.order = areRules ? Order{{U"_Lift_", true}, {U"_SetCount_", true}} : Order{{U"_Count_", true}};
    rows.columns = areRules ? std::vector<Text>{U"_Rule_", U"_SetCount_", U"_Confidence_", U"_Lift_"}
                            : std::vector<Text>{U"_Sequ_", U"_Count_"};
    const QJTable found = AskRows(server, rows, {areRules ? "tnnn" : "tn"});
    options->into.empty() ? AskDrop(server, made) : SaveResult(server, made, options->into);
    PrintLimits(*options, request.parameters, answer.summary);
    areRules ? PrintRules(found) : PrintSequences(found);
    options->output.PrintOmitted(count, areRules ? "rule" : "sequence");
  });
}
const Command kRules("rules", "Find association rules or sequential patterns", AddRules, Topic::Models,
                     "rules baskets --basket basket --item item");

}  // namespace
}  // namespace zolt
