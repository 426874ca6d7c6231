// Finds texts that are used as numbers or conditions, although they aren't numbers and FALSE counts as true.
#include <algorithm>
#include <map>
#include <optional>

#include "host/api/formats.h"
#include "host/api/missing.h"
#include "row_language/analyzed_text.h"
#include "row_language/foreign_syntax.h"

namespace zolt {
namespace {

using namespace programs;

class MisusedTextFinder {
 public:
  MisusedTextFinder(const AnalyzedText& itsAnalysis, const SourceText& itsSource)
      : analysis(itsAnalysis), source(itsSource), text(itsSource.text) {}

  std::vector<Text> Find() {
    const auto& nodes = analysis.Parsed().tree.nodes;
    if (analysis.Clause()) CheckCondition(*analysis.Clause());
    for (const Statement& statement : analysis.Parsed().statements) {
      if (statement.kind == Statement::JumpIf) CheckCondition(*statement.value);
      const bool changesColumn = statement.kind == Statement::Assign && analysis.ColumnOf(*statement.target);
      if (changesColumn) CheckComparison(*statement.target, *statement.value);
    }
    // Updates with missing results fail.
    const bool mayBeMissing =
        source.purpose == Purpose::Update ||
        std::ranges::any_of(nodes, [&](const Node& node) { return FindsMissing(node); });
    for (const Node& node : nodes) {
      if (node.kind == Node::And || node.kind == Node::Or || node.kind == Node::Not) {
        CheckCondition(*node.arguments[0]);
        if (node.arguments[1]) CheckCondition(*node.arguments[1]);
      } else if (IsComparison(node)) {
        const bool isOrder = node.opcode != Opcode::IsEqual && node.opcode != Opcode::IsUnequal;
        CheckComparison(*node.arguments[0], *node.arguments[1], isOrder);
        CheckComparison(*node.arguments[1], *node.arguments[0], isOrder);
      } else if (node.kind == Node::Operation && node.opcode == Opcode::IsAmongNumbers) {
        CheckList(node);
      } else if (node.kind == Node::Operation && TextVariant(node.opcode) == node.opcode &&
                 node.opcode != Opcode::PutNumber) {
        CheckOperands(node, mayBeMissing);
      }
    }
    for (const Statement& statement : analysis.Parsed().statements) {
      if (statement.kind != Statement::Assign || !analysis.IsNew()) continue;
      const KnownColumn* const column = analysis.ColumnOf(*statement.target);
      if (!column || column->isText) CheckAmpersands(*statement.value);
    }
    return std::move(mistakes);
  }

 private:
  // missing(code + 0) and code + 0 = . find texts that aren't numbers, unlike price = .
  bool FindsMissing(const Node& node) const {
    const auto isMissing = [](const Node* each) {
      return each && each->kind == Node::Number && IsMissing(each->number);
    };
    if (!IsComparison(node)) return node.kind == Node::Operation && node.opcode == Opcode::IsMissingNumber;
    return !analysis.ColumnOf(*node.arguments[0]) && std::ranges::any_of(node.arguments, isMissing);
  }
  static bool IsSum(const Node& node) { return node.kind == Node::Operation && node.opcode == Opcode::Add; }
  static Text InQuotes(TextView word) { return U'\'' + Text(word) + U'\''; }
  Correction ReplaceNode(const Node& node, const Text& instead) const {
    return {node.position, node.position + analysis.Spelling(node).size(), instead};
  }
  // Reads each column only once, and none after the first mistake, which is the one that users see.
  TextValues ValuesOf(const Node& node) {
    const KnownColumn* const column = analysis.ColumnOf(analysis.SourceOf(node));
    const bool isInText = node.position < text.size();  // unlike the last value of a loop, which is copied
    if (!isInText || !column || !column->isText || !source.describe || !mistakes.empty()) return {};
    const auto [found, isNew] = known.try_emplace(column);
    if (isNew) found->second = source.describe(*column);
    return found->second;
  }

  Correction AsNumber(const Node& flag, const TextValues& values) const {
    return ReplaceNode(flag, U'(' + Text(analysis.Spelling(flag)) + U" = " + InQuotes(values.yes) + U')');
  }
  void AddTruth(const Node& flag, const TextValues& values, const Correction& correction) {
    const Text texts = values.areMarks ? U" " + values.yes : U"s " + values.yes + U" and " + values.no;
    mistakes.push_back(U'"' + Text(analysis.Spelling(flag)) + U"\" contains the text" + texts + U". Write: " +
                       ApplyCorrections(text, flag.position, {correction}));
  }

  // not retired
  void CheckCondition(const Node& condition) {
    const TextValues values = ValuesOf(condition);
    const bool isAlone = &condition == analysis.Clause();  // as a column of 0 and 1 can be
    if (values.yes.empty() || (values.areMarks && !isAlone)) return;
    const Text test = Text(analysis.Spelling(condition)) + U" = " + InQuotes(values.yes);
    AddTruth(condition, values, ReplaceNode(condition, test));
  }

  // The truth value that is written as 1 or TRUE.
  static std::optional<bool> TruthOf(const Node& node) {
    if (node.kind == Node::Number && !IsMissing(node.number)) return node.number != 0;
    if (node.kind != Node::Variable || !node.symbol->IsUnknown()) return {};
    const TextView value = EquivalentName(node.symbol->name);
    return value == U"1" ? std::optional(true) : value == U"0" ? std::optional(false) : std::nullopt;
  }
  // retired = 1, as a condition or assignment, or retired > 0
  void CheckComparison(const Node& flag, const Node& other, bool isOrder = false) {
    const std::optional<bool> truth = TruthOf(other);
    const TextValues values = truth ? ValuesOf(flag) : TextValues();
    if (values.yes.empty()) return;
    AddTruth(
        flag, values,
        isOrder ? AsNumber(flag, values) : ReplaceNode(other, InQuotes(*truth ? values.yes : values.no)));
  }

  // retired in (1)
  void CheckList(const Node& list) {
    const Node& flag = *list.arguments[0];
    const Constant& first = analysis.Parsed().tree.lists[static_cast<std::size_t>(list.constant)].front();
    const TextValues values = std::holds_alternative<double>(first) ? ValuesOf(flag) : TextValues();
    if (values.yes.empty()) return;
    const Text test = Text(analysis.Spelling(flag)) + U" = " + InQuotes(values.yes);
    AddTruth(flag, values, {flag.position, text.find(U')', list.position) + 1, test});
  }

  void CheckOperands(const Node& operation, bool mayBeMissing) {
    const Signature& signature = SignatureOf(operation.opcode);
    for (std::size_t i = 0; i < operation.arguments.size(); ++i) {
      const Node* const operand = operation.arguments[i];
      if (!operand || !operand->isText || signature.operands[i] != OperandKind::Number) continue;
      const TextValues values = ValuesOf(*operand);
      if (!values.yes.empty()) {
        if (!IsTested(operation)) AddTruth(*operand, values, AsNumber(*operand, values));
      } else if (values.areWords && !mayBeMissing && KeepsMissing(operation.opcode)) {
        AddWords(operation, *operand);
      } else if (const Node* const date = DateIn(*operand); date && MeetsDates(operation)) {
        mistakes.push_back(U'"' + Text(analysis.Spelling(*operand)) +
                           U"\" contains text. Write the date itself: " +
                           ApplyCorrections(text, operand->position,
                                            {ReplaceNode(*operand, Text(analysis.Spelling(*date)))}));
      }
    }
  }

  // Whether a condition asks if the result is missing.
  bool IsTested(const Node& operation) const {
    return std::ranges::any_of(analysis.Parsed().tree.nodes, [&](const Node& node) {
      return FindsMissing(node) && std::ranges::find(node.arguments, &operation) != node.arguments.end();
    });
  }

  // A date that a text variable contains in some rows. If it always contains the same, the date is known.
  const Node* DateIn(const Node& variable) const {
    if (variable.kind != Node::Variable || analysis.TextLiteral(variable)) return nullptr;
    for (const Statement& statement : analysis.Parsed().statements) {
      const bool isIt = statement.kind == Statement::Assign && statement.target->symbol == variable.symbol &&
                        statement.value->kind == Node::Text;
      if (!isIt || TextToNumber(statement.value->text)) continue;
      const Text value = source.encoding.Decode(statement.value->text);
      const auto hasIt = [&](const KnownColumn& column) { return column.isDate && column.isDate(value); };
      if (std::ranges::any_of(source.columns, hasIt)) return statement.value;
    }
    return nullptr;
  }
  bool MeetsDates(const Node& operation) const {
    return std::ranges::any_of(operation.arguments,
                               [&](const Node* each) { return each && analysis.HasDates(*each); });
  }

  // name = title & last, but not ok = member & paid, which are `yes` or blank
  void CheckAmpersands(const Node& value) {
    bool areMarks = true;
    const auto isText = [&](const Node& part) {
      const TextValues values = ValuesOf(part);
      areMarks &= values.areMarks;
      return (part.isText && part.kind != Node::Variable) || values.areWords;
    };
    const Node* first = &value;
    while (first->kind == Node::And && isText(*first->arguments[1])) first = first->arguments[0];
    if (first == &value || !isText(*first) || areMarks) return;
    const std::vector<Correction> joins = JoinTexts(value);
    if (joins.empty()) return;
    mistakes.push_back(U"\"&\" means \"and\". To concatenate texts, write: " +
                       ApplyCorrections(text, joins.front().begin, joins));
  }

  // name + status
  void AddWords(const Node& operation, const Node& operand) {
    Text sentence = U'"' + Text(analysis.Spelling(operand)) + U"\" contains texts that aren't numbers.";
    if (IsSum(operation)) {
      if (const std::vector<Correction> joins = JoinTexts(operation); !joins.empty()) {
        sentence += U" To concatenate texts, write: " + ApplyCorrections(text, operand.position, joins);
      }
    }
    mistakes.push_back(std::move(sentence));
  }
  // Replaces the signs of a sum or of a & b by ||, and removes the blanks behind the texts of its columns.
  // Returns nothing if there are numbers among them, for sum statements and for `a and b`.
  std::vector<Correction> JoinTexts(const Node& part) const {
    const auto continues = [&](const Node& node) {
      return node.kind == part.kind && node.opcode == part.opcode;
    };
    const Node* sum = &part;
    for (const Node& node : analysis.Parsed().tree.nodes) {
      if (continues(node) && node.arguments[0] == sum) sum = &node;
    }
    std::vector<Correction> corrections;
    for (const Node* each = sum; continues(*each);) {
      const std::size_t next = FirstLeaf(*each->arguments[1]).position;
      const std::size_t sign = next < text.size() ? text.rfind(IsSum(part) ? U'+' : U'&', next) : text.npos;
      if (sign == text.npos) return {};
      corrections.push_back(Replace(text, sign, sign + 1, U"||"));
      const Node& after = *each->arguments[1];
      each = each->arguments[0];
      const Node& before = continues(*each) ? *each->arguments[1] : *each;
      const bool isWord =
          before.position < text.size() && sign < before.position + analysis.Spelling(before).size();
      if (isWord || after.kind == Node::Number || before.kind == Node::Number) return {};
      if (before.kind == Node::Variable && before.isText) {
        corrections.push_back(ReplaceNode(before, U"trim(" + Text(analysis.Spelling(before)) + U')'));
      }
    }
    std::ranges::reverse(corrections);
    return corrections;
  }

  const AnalyzedText& analysis;
  const SourceText& source;
  const TextView text;
  std::map<const KnownColumn*, TextValues> known;
  std::vector<Text> mistakes;
};

}  // namespace

std::vector<Text> programs::FindMisusedTexts(const AnalyzedText& analysis, const SourceText& source) {
  return MisusedTextFinder(analysis, source).Find();
}

}  // namespace zolt
