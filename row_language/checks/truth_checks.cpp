// Finds texts that are used as conditions or numbers, although they aren't numbers and FALSE counts as true.
#include <algorithm>
#include <optional>
#include <tuple>

#include "host/api/formats.h"
#include "row_language/checks/checks.h"

namespace zolt::programs {
namespace {

// missing(code + 0) and code + 0 = . find texts that aren't numbers, unlike price = .
bool FindsMissing(const AnalyzedText& text, const Node& node) {
  const auto isMissing = [](const Node* each) { return each && IsMissingLiteral(*each); };
  if (!IsComparison(node)) return Is(node, Opcode::IsMissingNumber);
  return !text.ColumnOf(*node.arguments[0]) && std::ranges::any_of(node.arguments, isMissing);
}

[[noreturn]] void RefuseTruth(const AnalyzedText& text, const Node& flag, const TextValues& values,
                              const Correction& correction) {
  const Text texts = values.areMarks ? U" " + values.yes : U"s " + values.yes + U" and " + values.no;
  throw LikelyMistake(U"\"", text.Spelling(flag), U"\" contains the text", texts,
                      values.both.empty() ? U". Write: " : U", which both count as true. Write for example: ",
                      text.With(correction));
}
Text IsYes(const AnalyzedText& text, const Node& flag, const TextValues& values) {
  return Text(text.Spelling(flag)) + U" = " + InQuotes(values.yes);
}

// not retired
void CheckCondition(const AnalyzedText& text, const Node& condition) {
  TextValues values = text.TextsOf(condition);
  if (text.IsNew() && values.both.size() == 2)
    std::tie(values.no, values.yes) = std::tie(values.both[0], values.both[1]);
  const bool isAlone = &condition == text.Clause();  // as a column of 0 and 1 can be
  // Formulas in models were accepted with other words, such as `yes`.
  const bool isKept = !text.IsNew() && EquivalentName(values.yes).empty();
  if (values.yes.empty() || (values.areMarks && !isAlone) || isKept) return;
  RefuseTruth(text, condition, values, text.Replace(condition, IsYes(text, condition, values)));
}

// The truth value of a constant: of 1, or of 'yes' if the column has other words.
std::optional<bool> TruthOf(const AnalyzedText& text, const Node& flag, TextView written) {
  const TextView word = WithoutQuotes(written);
  if (!IsQuoted(written)) {
    const std::optional<double> number = TextToNumber(ToUtf8(word));
    return number && !IsMissing(*number) ? std::optional(*number != 0) : std::nullopt;
  }
  const Text lower = FoldCase(word);
  const bool isYes = lower == U"yes" || lower == U"true", isNo = lower == U"no" || lower == U"false";
  const KnownColumn* const column = text.ColumnOf(flag);
  // A column of yes and no has 3 bytes, one of true and false 5: then it isn't read.
  const bool isUsual =
      column && column->length == (lower == U"yes" || lower == U"no" ? 3 : 5) && word == lower;
  if (!(isYes || isNo) || !column || isUsual || !text.LacksText(flag, written)) return {};
  return isYes;
}
// retired = 1 and paid not in ('yes'), whose constants are at `place`, and retired > 0
void CheckTruth(const AnalyzedText& text, const Node& flag, TextView written, const SourceRange& place,
                bool isOrder = false) {
  const std::optional<bool> truth = TruthOf(text, flag, written);
  const TextValues values = truth ? text.TextsOf(flag) : TextValues();
  if (values.yes.empty()) return;
  RefuseTruth(text, flag, values,
              isOrder ? text.Replace(flag, U'(' + IsYes(text, flag, values) + U')')
                      : Correction{place.begin, place.end, InQuotes(*truth ? values.yes : values.no)});
}
void CheckTruth(const AnalyzedText& text, const Node& flag, const Node& other, bool isOrder = false) {
  const bool isUnknown = other.kind == Node::Variable && other.symbol->IsUnknown();  // retired = TRUE
  if (IsLiteral(other) || isUnknown)
    CheckTruth(text, flag, isUnknown ? EquivalentName(other.symbol->name) : text.Spelling(other),
               text.RangeOf(other), isOrder);
}

// Replaces the signs of a sum or of a & b by ||, and removes the blanks behind the texts of its columns.
// Returns nothing if there are numbers among them, for sum statements and for `a and b`.
std::vector<Correction> JoinTexts(const AnalyzedText& text, const Node& part) {
  const auto continues = [&](const Node& node) {
    return node.kind == part.kind && node.opcode == part.opcode;
  };
  const Node* sum = &part;
  for (const Node& node : text.Nodes()) {
    if (continues(node) && node.arguments[0] == sum) sum = &node;
  }
  std::vector<Correction> corrections;
  for (const Node* each = sum; continues(*each); each = each->arguments[0]) {
    const Node &before = *each->arguments[0], &first = continues(before) ? *before.arguments[1] : before;
    const std::size_t end = text.RangeOf(before).end;
    const Token sign = Lexer(text.Written().substr(end)).Current();
    const bool haveNumber = each->arguments[1]->kind == Node::Number || first.kind == Node::Number;
    if (!IsAmong(sign, {"+", "&"}) || haveNumber) return {};
    corrections.push_back(Replace(text.Written(), end + sign.position, end + sign.end, U"||"));
    if (first.kind == Node::Variable && first.isText)
      corrections.push_back(text.Replace(first, U"trim(" + Text(text.Spelling(first)) + U')'));
  }
  return corrections;
}

// name + status
[[noreturn]] void RefuseWords(const AnalyzedText& text, const Node& operation, const Node& operand) {
  Text sentence = U'"' + Text(text.Spelling(operand)) + U"\" contains texts that aren't numbers.";
  const Text advice = AdviseLoading(text, operand);
  if (!advice.empty()) throw LikelyMistake(sentence, U" ", advice);
  const std::vector<Correction> joins =
      Is(operation, Opcode::Add) ? JoinTexts(text, operation) : std::vector<Correction>();
  if (!joins.empty()) {
    sentence += U" To concatenate texts, write: " + text.WithAll(joins);
  } else if (const TextValues& values = text.TextsOf(operand); values.HaveUnits()) {
    sentence += U" To convert them, write: " +
                text.With(text.Replace(operand, WithoutUnit(text.Spelling(operand), values)));
  } else if (!values.dates.empty()) {
    sentence += U" To use dates, " + values.dates;
  }
  throw LikelyMistake(sentence);
}

// price * retired
void CheckOperands(const AnalyzedText& text, const Node& operation, bool mayBeMissing) {
  const auto isOther = [&](const Node* each) {
    return each && each->isText && text.TextsOf(*each).yes.empty();
  };
  const bool joins =  // retired + name
      !mayBeMissing && Is(operation, Opcode::Add) && std::ranges::any_of(operation.arguments, isOther);
  for (const Node* const operand : OperandsAs(OperandKind::Number, operation)) {
    if (!operand->isText) continue;
    const TextValues values = text.TextsOf(*operand);
    if (!values.yes.empty() && !joins) {
      if (IsTested(text, operation)) continue;
      RefuseTruth(text, *operand, values,
                  text.Replace(*operand, U'(' + IsYes(text, *operand, values) + U')'));
    }
    const bool isOnlyOne = operation.arguments[1] && IsMissingLiteral(*operation.arguments[1]),
               isUsed = LeavesOutMissing(operation) ? !isOnlyOne : !mayBeMissing && KeepsMissing(operation),
               mustBeLoaded = values.areMisread || (values.mustBeLoaded && isUsed);
    if ((values.areWords && isUsed) || (mustBeLoaded && text.IsNew() && !IsTested(text, operation)))
      RefuseWords(text, operation, *operand);
    RefuseDateInText(text, *operand);
  }
}

}  // namespace

bool IsTested(const AnalyzedText& text, const Node& operation) {
  return std::ranges::any_of(text.Nodes(), [&](const Node& node) {
    return FindsMissing(text, node) && std::ranges::find(node.arguments, &operation) != node.arguments.end();
  });
}

void RefuseDateInText(const AnalyzedText& text, const Node& variable) {
  if (variable.kind != Node::Variable || text.TextLiteral(variable) || text.ColumnOf(variable)) return;
  const std::vector<KnownColumn>& columns = text.Source().columns;
  bool hasDate = false, hasTimes = false;
  for (const Statement& statement : text.Statements()) {
    if (statement.kind != Statement::Assign || statement.target->symbol != variable.symbol) continue;
    const Node& value = *statement.value;
    if (variable.symbol->name.empty()) return RefuseDateInText(text, value);  // the limit of a loop
    hasTimes |= text.DatesOf(value) == DateKind::DateTimes;
    const Node* const literal = text.TextLiteral(value);
    if (!literal || TextToNumber(literal->text)) continue;
    const Text date = text.Source().encoding.Decode(literal->text);
    hasTimes |= date.find(U':') != date.npos;
    hasDate |= std::ranges::any_of(
        columns, [&](const KnownColumn& column) { return column.isDate && column.isDate(date); });
  }
  if (!hasDate) return;
  const auto rank = [&](const KnownColumn& column) {
    const Symbol* const symbol = text.Parsed().symbols.Find(column.name);
    return std::tuple(column.isDate != nullptr, column.hasTimes == hasTimes, symbol && symbol->isRead);
  };
  const KnownColumn& column = *std::ranges::max_element(columns, {}, rank);
  const Text name(Lexer(text.Written().substr(variable.symbol->position)).Spelling());
  const bool isCounter = !text.IsWritten(variable);
  throw LikelyMistake(U"\"", name, U"\" contains text. To make it a date, begin with: ", name, U" = ",
                      IsPlainName(column.name) ? column.name : NameLiteral(column), U";",
                      isCounter && column.hasTimes ? U" To count days, add: by 86400" : U"");
}

// name = title & last and key = account & shop, but not ok = member & paid, which are `yes` or blank
void CheckAmpersands(const AnalyzedText& text, const Statement& assignment) {
  const KnownColumn* const column = text.ColumnOf(*assignment.target);
  const Node& value = *assignment.value;
  if (!text.IsNew() || (column && !column->isText)) return;
  bool areWords = false;
  const auto isText = [&](const Node& part) {
    const TextValues values = text.TextsOf(part);
    const bool isNumber = text.HasOtherNumbers(part) && !text.HasDates(part),
               isFlag = values.areMarks || !values.yes.empty();
    areWords |= isNumber || part.kind != Node::Variable || (values.areWords && !isFlag);
    return part.isText || isNumber;
  };
  const Node* first = &value;
  while (first->kind == Node::And && isText(*first->arguments[1])) first = first->arguments[0];
  const std::vector<Correction> joins =
      first != &value && isText(*first) && areWords ? JoinTexts(text, value) : std::vector<Correction>();
  if (!joins.empty())
    throw LikelyMistake(U"\"&\" means \"and\". To concatenate texts, write: ", text.WithAll(joins));
}

void CheckTruths(const AnalyzedText& text) {
  const auto& nodes = text.Nodes();
  const auto& statements = text.Statements();
  if (text.Clause()) CheckCondition(text, *text.Clause());
  for (const Statement& statement : statements) {
    if (statement.kind == Statement::JumpIf) CheckCondition(text, *statement.value);
    const bool changesColumn = statement.kind == Statement::Assign && text.ColumnOf(*statement.target) &&
                               statement.value->kind != Node::Text;  // to correct texts
    if (changesColumn) CheckTruth(text, *statement.target, *statement.value);
  }
  for (const ComparedConstant& its : FindComparedConstants(text)) {
    if (its.IsInList() && (its.isOnly || !IsQuoted(its.written)))  // not ('yes' 'Yes')
      CheckTruth(text, *its.value, its.written, its.place);
  }
  // Updates with missing results fail.
  const bool mayBeMissing =
      text.Source().purpose == Purpose::Update ||
      std::ranges::any_of(nodes, [&](const Node& node) { return FindsMissing(text, node); });
  for (const Node& node : nodes) {
    if (IsJoined(node) || node.kind == Node::Not) {
      for (const Node* const each : node.arguments) {
        if (each) CheckCondition(text, *each);
      }
    } else if (IsComparison(node)) {
      for (const auto& [flag, other] : BothOrders(node)) CheckTruth(text, *flag, *other, IsOrder(node));
    } else if (node.kind == Node::Operation && !IsList(node) && TextVariant(node.opcode) == node.opcode &&
               node.opcode != Opcode::PutNumber) {
      CheckOperands(text, node, mayBeMissing);
    }
  }
}

}  // namespace zolt::programs
