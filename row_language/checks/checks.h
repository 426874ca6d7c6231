// Checks for mistakes that the text and the types of its columns prove, whatever the rows are. Each throws
// the first one that it finds; mistakes.cpp lists them in their order.
#pragma once

#include "row_language/checks/analyzed_text.h"

namespace zolt::programs {

struct Mistake {
  explicit Mistake(const auto&... parts) { (sentence.append(parts), ...); }

  Text sentence;
};

// A sentence that proposes a piece of the text: " Write region in ('a' 'b') instead of region = 'a' or 'b'."
Text Instead(TextView better, TextView written);

// syntax.cpp: texts that don't compile, such as those of other languages. Returns if there is no error, or
// the compiler explains it more precisely.
void ExplainFailure(const AnalyzedText& text);
void CheckFunctions(const AnalyzedText& text);  // whose arguments mean something else there
// The equivalent of another language's function or value. Empty if unknown.
TextView EquivalentName(TextView foreign);

// names.cpp: unknown names, and names without the necessary quotes
void CheckName(const AnalyzedText& text, const Symbol& symbol);
void CheckNumbersAsNames(const AnalyzedText& text);
Text QuoteWords(TextView words);  // also if they have the quotes of text editors
const KnownColumn* ColumnAt(const AnalyzedText& text, std::size_t place);  // also 2022-23
void CheckNameAt(const AnalyzedText& text, std::size_t place);
// Explains a text in quotes that is the name of a column. Those of numbers may be so, too.
void CheckNameInQuotes(const AnalyzedText& text, const Node& value, bool mayBeNumber = false);

// Tells that a condition is only this value: in `--where units*2 > 30`, the shell takes `> 30` for itself.
Text ExplainSingleValue(TextView value);

// The truth of a clause without columns, such as 1 = 1.
std::optional<bool> FindTruth(const AnalyzedText& text, TextView clause);

// dates.cpp: whether a number beside a written date means days. Whole quarters of an hour, such as 1800 and
// 8.5 * 3600, are seconds, and so is more than a century.
bool AreDays(const AnalyzedText& text, const Node& number);

// logic.cpp: operands of `and`, `or` and `not` that aren't conditions, and conditions that are always or
// never true
void CheckLogic(const AnalyzedText& text);

// kinds.cpp: values that can't be compared with each other, assigned, or used in a calculation
void CheckKinds(const AnalyzedText& text);
Text AsText(const AnalyzedText& text, const Node& date);  // put(day, E8601DA10.)

// units.cpp: a percentage, a duration or a thousand that is written otherwise than the values of a column or
// calculation, which is `in` clauses, or days that are added to times.
Note NoteOnNumber(const AnalyzedText& text, const Node& value, const Text& in, TextView written);
// The same for numbers in a calculation: ordered + 7, 100 - vat, parts * vat / 100
Note NoteOnTerms(const AnalyzedText& text, const Node& value);

}  // namespace zolt::programs
