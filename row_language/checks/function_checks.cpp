// Finds arguments of functions that mean something else in other languages.
#include <algorithm>

#include "row_language/checks/checks.h"

namespace zolt::programs {

// price > mean(price), the mean of a single value. Objectives are summed over all rows anyway.
void CheckStatistic(const AnalyzedText& text, const Node& node) {
  // The parser adds a missing value to a single argument.
  const auto isAdded = [](const Node* value) {
    return value && IsMissingLiteral(*value) && value->position == Text::npos;
  };
  const Node& combined = node.opcode == Opcode::Divide ? *node.arguments[0] : node;  // mean() divides
  if (node.position == Text::npos || std::ranges::none_of(combined.arguments, isAdded)) return;
  if (text.Source().purpose == Purpose::Objective) return;
  throw LikelyMistake(text.Spelling(node),
                      U" only sees one row. Instead, write the result of 'zolt aggregate TABLE COLUMN:",
                      FoldCase(Lexer(text.Spelling(node)).Spelling()), U"'.");
}

// length n 20, which declares a number
void CheckDeclaredLength(const AnalyzedText& text, const Statement& assignment) {
  constexpr int kNumber = 8;
  const Symbol* const variable = assignment.target->symbol;
  if (!variable || !variable->isDeclared || variable->isText || !assignment.value->isText) return;
  Lexer lexer(text.Written().substr(variable->position));
  while (lexer.Current().kind == Token::Name) lexer.Next();
  const std::size_t length = variable->position + lexer.Current().position;
  if (lexer.Current().kind != Token::Number || lexer.Current().number <= kNumber) return;
  throw LikelyMistake(U"Write the length of a text with a dollar sign: ", text.With({length, length, U"$"}));
}

// round(price, 2), which gives multiples of 2, as round(price, 2.0) does
void CheckDecimals(const AnalyzedText& text, const Node& node) {
  constexpr std::pair<TextView, TextView> kUnits[] = {
      {U"-3", U"1000"}, {U"-2", U"100"},  {U"-1", U"10"},    {U"0", U"1.0"},  {U"1", U"0.1"},
      {U"2", U"0.01"},  {U"3", U"0.001"}, {U"4", U"0.0001"}, {U"5", U"1e-5"}, {U"6", U"1e-6"}};
  if (node.opcode != Opcode::Round) return;
  const Node& last = *node.arguments[1];
  const TextView written = text.Whole(text.SourceOf(last));
  for (const auto& [decimals, unit] : kUnits) {
    if (written != decimals) continue;
    const Text value = text.InClauses(*node.arguments[0]);
    // Multiples of 5 and 6 may be meant, unless all are 0.
    if (unit.starts_with(U"1e") && !text.LacksRows(value, U"abs(" + value + U") >= 2.5")) return;
    throw LikelyMistake(U"Write the unit, such as 0.01 or 2.0, instead of the number of decimals: ",
                        text.With(text.Replace(last, Text(unit))));
  }
}

// substr(city, 0, 3) and substr(city, -3), which are empty
void CheckPosition(const AnalyzedText& text, const Node& node) {
  if (node.opcode != Opcode::Substring || node.position == Text::npos) return;
  const Node& from = *node.arguments[1];
  const bool isNegative = from.opcode == Opcode::Negate;
  const Node& number = isNegative ? *from.arguments[0] : from;
  const bool isLiteral = number.kind == Node::Number && number.number <= kLongestText;
  if (!isLiteral || !(isNegative ? number.number >= 1 : number.number == 0)) return;
  const Text value(text.Whole(*node.arguments[0]));
  Text call = isNegative ? LastCharacters(value, static_cast<std::size_t>(number.number))
                         : U"substr(" + value + U", 1)";
  const Node& length = *node.arguments[2];
  if (text.IsWritten(length)) call.insert(call.size() - 1, U", " + Text(text.Whole(length)));
  throw LikelyMistake(U"Positions begin at 1. Write: ", text.With(text.Replace(node, call)));
}

}  // namespace zolt::programs
