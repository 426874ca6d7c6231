// Finds arguments of functions that mean something else in other languages.
#include <algorithm>

#include "row_language/checks/checks.h"

namespace zolt::programs {
namespace {

// price > mean(price), the mean of a single value. Objectives are summed over all rows anyway.
void CheckStatistic(const AnalyzedText& text, const Node& node) {
  // The parser adds a missing value to a single argument.
  const auto isAdded = [](const Node* value) {
    return value && IsMissingLiteral(*value) && value->position == Text::npos;
  };
  const Node& combined = node.opcode == Opcode::Divide ? *node.arguments[0] : node;  // mean() divides
  if (!text.IsWritten(node) || std::ranges::none_of(combined.arguments, isAdded)) return;
  throw Mistake(text.Whole(node),
                U" only sees one row. Instead, write the result of 'zolt aggregate TABLE COLUMN:",
                FoldCase(Lexer(text.Whole(node)).Spelling()), U"'.");
}

// round(price, 2), which gives multiples of 2
void CheckDecimals(const AnalyzedText& text, const Node& node) {
  constexpr std::pair<TextView, TextView> kUnits[] = {{U"-2", U"100"},  {U"-1", U"10"},  {U"0", U"1.0"},
                                                      {U"1", U"0.1"},   {U"2", U"0.01"}, {U"3", U"0.001"},
                                                      {U"4", U"0.0001"}};
  const TextView written =
      Is(node, Opcode::Round) ? text.Whole(text.SourceOf(*node.arguments[1])) : TextView();
  for (const auto& [decimals, unit] : kUnits) {
    if (written == decimals)
      throw Mistake(U"round() needs the unit, not the number of decimals.", Instead(unit, written));
  }
}

// substr(city, 0, 3) and substr(city, -3), which are empty
void CheckPosition(const AnalyzedText& text, const Node& node) {
  if (!Is(node, Opcode::Substring) || !text.IsWritten(node)) return;
  const Node& from = *node.arguments[1];
  if (!Is(from, Opcode::Negate) && !(from.kind == Node::Number && from.number == 0)) return;
  const Text value(text.Whole(*node.arguments[0]));
  throw Mistake(U"Positions begin at 1. For the last two characters, write for example: substr(", value,
                U", length(", value, U") - 1)");
}

// length n 20, which declares a number
void CheckDeclaredLength(const AnalyzedText& text, const Statement& assignment) {
  constexpr int kNumber = 8;
  const Symbol* const variable = assignment.target->symbol;
  if (!variable || !variable->isDeclared || variable->isText || !assignment.value->isText) return;
  Lexer lexer(text.Written().substr(variable->position));
  while (lexer.Current().kind == Token::Name) lexer.Next();
  if (lexer.Current().kind != Token::Number || lexer.Current().number <= kNumber) return;
  throw Mistake(U"The length of a text needs a dollar sign.",
                Instead(U'$' + Text(lexer.Spelling()), lexer.Spelling()));
}

}  // namespace

void CheckFunctions(const AnalyzedText& text) {
  for (const Node& node : text.Nodes()) {
    if (text.Source().purpose != Purpose::Objective) CheckStatistic(text, node);
    CheckDecimals(text, node);
    CheckPosition(text, node);
  }
  for (const Statement& each : text.Statements()) {
    if (each.kind == Statement::Assign) CheckDeclaredLength(text, each);
  }
}

}  // namespace zolt::programs
