// Checks for likely mistakes in conditions and programs. Each throws the first mistake that it finds;
// mistakes.cpp lists them in their order.
#pragma once

#include <string>

#include "row_language/checks/analyzed_text.h"

namespace zolt::programs {

struct LikelyMistake {
  template <typename... Parts>
  explicit LikelyMistake(const Parts&... parts) {
    (sentence.append(parts), ...);
  }

  Text sentence;
};

// mistakes.cpp: explains other mistakes of the corrected text, so that their advice contains these
// corrections, too. Returns whether it compiles.
bool CheckCorrected(const AnalyzedText& text, const std::vector<Correction>& corrections);
// Proposes what to write instead of syntax of another language, or explains another mistake.
[[noreturn]] void RefuseForeign(const AnalyzedText& text, const ForeignSyntax& foreign);

// name_checks.cpp: unknown names, and names with missing or needless quotes
void CheckBareName(const AnalyzedText& text, std::size_t place);
void CheckBareWords(const AnalyzedText& text);
void CheckWhere(const AnalyzedText& text);
void CheckNewName(const AnalyzedText& text, const CompileError& failure);
void CheckName(const AnalyzedText& text, const Symbol& symbol);
void CheckNameInQuotes(const AnalyzedText& text, const Node& literal);
void CheckNameInQuotes(const AnalyzedText& text, const Text& name, std::size_t place);
void CheckNumbers(const AnalyzedText& text);
void CheckNamesInFunctions(const AnalyzedText& text, const Node& node);
Text InQuotes(TextView text);                 // 'it''s'
Text NameLiteral(const KnownColumn& column);  // 'unit price'n
bool IsPlainName(TextView name);              // whether it needs no quotes

// logic_checks.cpp: operands of `and`, `or` and `not` that aren't conditions, `and` for `or`, and || for `or`
void CheckSeveralAssigned(const AnalyzedText& text, const Statement& assignment);
void CheckComparedTruth(const AnalyzedText& text, const Node& comparison);
void CheckConditions(const AnalyzedText& text);
void CheckAssignedTruth(const AnalyzedText& text, const Statement& assignment);
void CheckOperators(const AnalyzedText& text);
void CheckJoinForOr(const AnalyzedText& text, const Node& node);
// The outermost `and`, `or` or `not` to which an operand belongs, or the operand itself.
const Node& ConditionWith(const AnalyzedText& text, const Node& operand);

// A constant that is compared with a value, also as an element of a list.
struct ComparedConstant {
  const Node *value, *node;  // `node` is the comparison or list
  TextView written;
  SourceRange place, all;   // of the constant, and of the comparison or list with the value
  bool isNegated;           // ~= or `not in`
  bool isReversed = false;  // the constant stands first
  bool isOnly = true;       // in the list

  bool IsInList() const { return IsList(*node); }
  bool IsOrdered() const { return IsOrder(*node); }
  const Node& Constant() const { return *node->arguments[isReversed ? 0 : 1]; }  // unless it is in a list
};
std::vector<ComparedConstant> FindComparedConstants(const AnalyzedText& text);

// constant_checks.cpp: constants that the parser reads as something else, such as 18-64
void CheckConstants(const AnalyzedText& text);
void CheckThousands(const AnalyzedText& text);
void CheckPoint(const AnalyzedText& text, const Node& value, const Node& constant);  // amount > 10.000
// code = 0104, and score = 3-2 if the value `isOfText` for certain
void CheckWrittenText(const AnalyzedText& text, const Node& value, bool isOfText = false);

void CheckPercentages(const AnalyzedText& text);  // percentage_checks.cpp: share < 5

// time_checks.cpp: times of the day, dates that are compared with texts, and whole days
void CheckTimes(const AnalyzedText& text);
void CheckUnreadDate(const AnalyzedText& text, const Node& value, TextView written, bool isOrder);

// Comparisons of dates and times with a date, which counts as its midnight: at <= '2024-03-31'
struct WholeDays {
  std::vector<Correction> corrections;  // for all of this day, as in at < '2024-04-01'
  Text rows;                            // a clause for rows for which that makes a difference
};
WholeDays FindWholeDays(const AnalyzedText& text);
Text WithWholeDays(const AnalyzedText& text, const Text& advice);  // the same text with these corrections

// truth_checks.cpp: texts that are used as conditions or numbers, although they aren't numbers and FALSE
// counts as true
void CheckTruths(const AnalyzedText& text);
void CheckAmpersands(const AnalyzedText& text, const Statement& assignment);
// Whether a condition asks if the result is missing.
bool IsTested(const AnalyzedText& text, const Node& operation);
// Refuses a text variable that contains a date in some rows. If it always contains the same, the date is
// known.
void RefuseDateInText(const AnalyzedText& text, const Node& variable);

// value_checks.cpp: texts that meet numbers in comparisons, lists, calculations and assignments
void CheckArithmetic(const AnalyzedText& text, const Node& node);
void CheckComparison(const AnalyzedText& text, const Node& node);
void CheckMembership(const AnalyzedText& text, const Node& node);
void CheckAssignment(const AnalyzedText& text, const Statement& statement);
void CheckSwap(const AnalyzedText& text);
// How to get numbers from texts that only `load` reads, such as 12,5. Empty if there are none.
Text AdviseLoading(const AnalyzedText& text, const Node& value);
// What calculations convert of a text of a column with these: code or substr(wave, 2).
Text WithoutUnit(TextView value, const TextValues& its);
// Converts such a text: code + 0 or substr(wave, 2) + 0.
Text ToNumber(TextView value, const TextValues& its);
bool IsMissingLiteral(const Node& node);
// Whether rows are selected that don't meet a part of the condition, as in not (price < 5).
bool IsNegated(const AnalyzedText& text, const Node& part);

// date_checks.cpp: invalid dates, and dates that meet texts or dates with times
void CheckUnits(const AnalyzedText& text);
void CheckDate(const AnalyzedText& text, const std::string& value);
[[noreturn]] void RefuseDate(TextView written);
void CheckIsDate(const AnalyzedText& text, const Node& date, const Node& value);
void CheckYears(const AnalyzedText& text, const Node& value,
                const std::optional<Correction>& correction = {});
void CheckArgument(const AnalyzedText& text, const Node& call);
void CheckCalculatedDate(const AnalyzedText& text, const Node& node);
[[noreturn]] void RefuseDateWithText(const AnalyzedText& text, const Node& date, const Node& other);
void CheckDatesAsTexts(const AnalyzedText& text, const Node& node);
void CheckKey(const AnalyzedText& text, const Node& node);
void CheckAssignedDate(const AnalyzedText& text, const Node& target, const Node& value);
bool MeetsDate(const AnalyzedText& text, const Node& literal);  // whether a date can be written in its place
Text ConvertDate(const AnalyzedText& text, const Node& date);   // a call that returns its text

// text_order.cpp: texts whose characters have another order than the numbers and times in them
void NoteOrderOfTexts(const AnalyzedText& text, std::vector<Note>& notes);
// For each comparison, a clause for the rows in which its result isn't what is meant.
using WrongRows = std::map<const Node*, Text>;
// Leaves out those rows of a comparison for which the rest of the condition decides.
Text RowsThatMatter(const AnalyzedText& text, const Node& comparison, const Text& rows,
                    const WrongRows& wrong);

// function_checks.cpp: arguments that mean something else in other languages
void CheckStatistic(const AnalyzedText& text, const Node& node);
void CheckDeclaredLength(const AnalyzedText& text, const Statement& assignment);
void CheckDecimals(const AnalyzedText& text, const Node& node);
void CheckPosition(const AnalyzedText& text, const Node& node);

}  // namespace zolt::programs
