// Finds what may be intended in conditions and programs, but often isn't.
#include <algorithm>
#include <set>

#include "host/api/missing.h"
#include "row_language/checks.h"

namespace zolt {
namespace {

using namespace programs;

// Variables and arrays of the program are unknown in the conditions of notes, so these contain only literals
// and names of columns.
Text InCondition(const AnalyzedText& text, const Node& value) {
  const KnownColumn* const column = text.ColumnOf(value);
  const Node* const literal = text.TextLiteral(value);
  return column    ? NameLiteral(*column)
         : literal ? InQuotes(text.Source().encoding.Decode(literal->text))
                   : Text();
}

std::vector<Text> TextsOfList(const AnalyzedText& text, const Node& list) {
  std::vector<Text> texts;
  for (const Constant& constant : text.Parsed().tree.lists[static_cast<std::size_t>(list.constant)]) {
    const auto* const each = std::get_if<std::string>(&constant);
    if (each) texts.push_back(InQuotes(text.Source().encoding.Decode(*each)));
  }
  return texts;
}

// trim(city) = 'Berlin' and substr(trim(city), 1, 3) = 'Ber', which leave out " Berlin"
void NoteLeadingSpaces(const AnalyzedText& text, const Node& value, const std::vector<Text>& others,
                       std::vector<Note>& notes) {
  const Node* trimmed = &value;
  while (trimmed && trimmed->opcode != Opcode::Trim && trimmed->opcode != Opcode::Left)
    trimmed = trimmed->arguments[0];
  if (!value.isText || !trimmed || trimmed->opcode == Opcode::Left) return;
  const Node& leaf = FirstLeaf(*trimmed);
  if (!text.ColumnOf(leaf) || leaf.symbol->isAssigned) return;
  const Text name = InCondition(text, leaf);
  Text isMeant = U"0";
  for (const Text& each : others) {
    if (!each.empty()) isMeant += U" or index(upper(left(" + name + U")), upper(" + each + U")) = 1";
  }
  notes.push_back({U"Some texts begin with spaces, which trim() keeps. To remove them, write left() instead.",
                   U"left(" + name + U") ~= " + name + U" and (" + isMeant + U')'});
}

// shipped - ordered > 5, which may mean days, unlike numbers of more than a year
void NoteSeconds(const AnalyzedText& text, const Node& difference, const Node& limit,
                 std::vector<Note>& notes) {
  const bool isSmall = limit.kind == Node::Number && 0 < limit.number && limit.number <= 366;
  if (!isSmall || difference.opcode != Opcode::Subtract || text.HasDates(difference)) return;
  const Node &from = *difference.arguments[0], &to = *difference.arguments[1];
  const bool haveTimes = std::max(text.DatesOf(from), text.DatesOf(to)) == DateKind::DateTimes;
  if (!text.IsWritten(from) || !text.IsWritten(to) || !haveTimes) return;
  notes.push_back({U"Differences of times are in seconds. For days, write: (" + Text(text.Spelling(from)) +
                   U" - " + Text(text.Spelling(to)) + U") / 86400"});
}

// 'Day ' || day, but region || day may be a key; barcode || '', which merges keys in computed columns
void NoteConverted(const AnalyzedText& text, const Node& value, std::vector<Note>& notes) {
  if (text.HasDates(value)) {
    notes.push_back({U"\"||\" writes dates as numbers. To convert them, write: " + ConvertDate(text, value)});
  } else if (text.Source().isStored && !value.isText && text.ColumnOf(value)) {
    const Text name = InCondition(text, value);
    notes.push_back(
        {U"In computed columns, numbers with more than 12 digits become texts such as "
         U"1.2345679E12. To keep all digits, write: left(put(" +
             Text(text.Spelling(value)) + U", BEST22.15))",
         U"max(" + name + U", -10 * " + name + U") >= 1e12"});  // a minus is a character, too
  }
}

using Columns = std::set<const KnownColumn*>;

// Adds the columns whose missing values make `value` missing.
void AddNeeded(const AnalyzedText& text, const Node* value, Columns& needed) {
  for (std::vector<const Node*> left{value}; !left.empty();) {
    const Node* const each = left.back();
    left.pop_back();
    if (!each) continue;
    if (const KnownColumn* const column = text.ColumnOf(*each)) needed.insert(column);
    if (each->kind != Node::Operation || !KeepsMissing(each->opcode)) continue;
    left.insert(left.end(), each->arguments.begin(), each->arguments.end());
  }
}

}  // namespace

std::vector<Note> ParsedText::FindNotes() const {
  const AnalyzedText& text = *analysis;
  std::vector<Note> notes;
  if (!text.Compiles()) return notes;
  for (const Node& node : text.Parsed().tree.nodes) {
    if (IsList(node)) NoteLeadingSpaces(text, *node.arguments[0], TextsOfList(text, node), notes);
    for (std::size_t i = 0; node.kind == Node::Operation && i < node.arguments.size(); ++i) {
      const bool isText = SignatureOf(node.opcode).operands[i] == OperandKind::Text;
      if (isText && node.arguments[i]) NoteConverted(text, *node.arguments[i], notes);
    }
    if (!IsComparison(node)) continue;
    for (const std::size_t side : {0U, 1U}) {
      const Node &value = *node.arguments[side], &other = *node.arguments[1 - side];
      NoteLeadingSpaces(text, value, {InCondition(text, other)}, notes);
      NoteSeconds(text, value, other, notes);
    }
  }
  return notes;
}

std::vector<Text> ParsedText::FindImplicitlyMissing() const {
  const AnalyzedText& text = *analysis;
  Columns open, told;
  if (!text.Compiles()) return {};
  const auto& nodes = text.Parsed().tree.nodes;
  const auto& statements = text.Parsed().statements;
  const bool hasNot = std::ranges::find(nodes, Node::Not, &Node::kind) != nodes.end(),
             hasElse = std::ranges::find(statements, Statement::Jump, &Statement::kind) != statements.end();
  for (const Node& node : nodes) {
    if (node.kind != Node::Operation) continue;
    const Node* const second = node.arguments[1];
    const bool isLess = node.opcode == Opcode::IsLess || node.opcode == Opcode::IsLessOrEqual,
               isGreater = node.opcode == Opcode::IsGreater || node.opcode == Opcode::IsGreaterOrEqual,
               isOther = node.opcode == Opcode::IsUnequal || (hasElse && (isLess || isGreater)),
               isAmong = node.opcode == Opcode::IsAmongNumbers;
    const bool isMissing = second && IsMissingLiteral(*second);
    if (isLess || isOther || (hasNot && (IsComparison(node) || isAmong))) {
      AddNeeded(text, node.arguments[0], open);
    }
    if (isGreater || isOther || (hasNot && IsComparison(node))) AddNeeded(text, second, open);
    if (node.opcode == Opcode::IsMissingNumber || isMissing) AddNeeded(text, node.arguments[0], told);
  }
  std::vector<Text> names;
  for (const KnownColumn& column : text.Source().columns) {
    // Programs of models compare texts with their formatted values.
    const bool isMeant =
        told.contains(&column) || (column.isText && text.Source().purpose != Purpose::Clause);
    if (open.contains(&column) && !isMeant) names.push_back(column.name);
  }
  return names;
}

}  // namespace zolt
