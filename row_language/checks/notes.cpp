// Finds what may be intended in conditions and programs, but often isn't.
#include <algorithm>
#include <cmath>

#include "row_language/checks/checks.h"

namespace zolt {
namespace {

using namespace programs;

// bin ~= 'planned bin' and first || "last", which use this text instead of the column
void NoteNamesInQuotes(const AnalyzedText& text, const Node& node, std::vector<Note>& notes) {
  for (const auto& [value, other] : BothOrders(node)) {
    const bool isUsed = IsComparison(node) || Is(node, Opcode::Join);
    if (!isUsed || value->kind != Node::Text || !text.IsWritten(*value) || !text.IsNew()) continue;
    const TextView written = text.Spelling(*value), name = WithoutQuotes(written);
    const bool isName = written.front() == U'"' && !name.ends_with(U' ');
    const KnownColumn* const compared = other ? text.ColumnOf(*other) : nullptr;
    for (const KnownColumn& column : text.Source().columns) {
      const bool mayBeIt = isName || (name.find(U' ') != name.npos && column.isText && compared);
      if (!mayBeIt || &column == compared || FoldCase(column.name) != FoldCase(name)) continue;
      // Tables may have both: status = "open" beside a column called open.
      const Text others = other && IsComparison(node) ? text.InClauses(*other) : Text();
      notes.push_back({.sentence = Text(written) + U" was read as a text. For the column, write: " +
                                   text.With(text.Replace(*value, NameLiteral(column))),
                       .rows = others.empty() ? Text() : others + U" = " + Text(written),
                       .isAbsent = !others.empty()});
    }
  }
}

// A week, month or year. Other numbers may be minutes or hours.
bool IsPeriod(const Node& node) {
  const double days = node.kind == Node::Number ? node.number : 0;
  return days == 7 || (28 <= days && days <= 31) || (365 <= days && days <= 366);
}
// 5, 65 * 365.25, 8/24 or minutes / 1440, but not 7 * 24 * 3600
bool MayBeDays(const AnalyzedText& text, const Node& value) {
  if (value.kind != Node::Operation) return MayBeDays(value) && text.IsWritten(value);
  if (value.opcode == Opcode::Divide) {
    const Node &divided = *value.arguments[0], &by = *value.arguments[1];
    const bool isOfDay =
        by.kind == Node::Number && (by.number == 24 || by.number == 1440 || by.number == 86400);
    return isOfDay || (divided.opcode == Opcode::Divide && MayBeDays(text, divided));
  }
  if (value.opcode != Opcode::Multiply) return false;
  return HasPart(value, IsPeriod) && !HasPart(value, [](const Node& part) {
           return part.kind == Node::Number && (part.number == 24 || part.number == 60 || part.number > 366);
         });
}

// A value without its sign and decimals: the difference in late > 5 and ceil(late) > 5, where late = end -
// start.
const Node& WithoutSign(const AnalyzedText& text, const Node& value) {
  const Node& source = text.SourceOf(value);
  return Is(source, Opcode::Negate, Opcode::Absolute, Opcode::Ceiling, Opcode::Floor, Opcode::Round)
             ? WithoutSign(text, *source.arguments[0])
             : source;
}

// Whether a value that meets times seems to be in days, also if it is a column of small whole numbers.
bool AreDays(const AnalyzedText& text, const Node& value) {
  if (MayBeDays(text, WithoutSign(text, value))) return true;
  const KnownColumn* const column = text.ColumnOf(value);
  const Text number = column && !column->isText && !column->isDate ? NameLiteral(*column) : Text();
  return !number.empty() && text.HasRows(U"# > 0", number) &&
         !text.HasRows(U"not missing(#) and (# > 31 or # ~= floor(#))", number);
}

// Whether an operation takes a difference of times for days: late > 5, late in (2 7), late / 7 and late * 24,
// but not late * 24 / 86400.
bool TakesDays(const AnalyzedText& text, const Node& operation, const Node* other) {
  if (IsComparison(operation)) return AreDays(text, *other);
  if (Is(operation, Opcode::Divide)) return IsPeriod(text.SourceOf(*other));
  if (Is(operation, Opcode::Multiply)) {
    const auto isDay = [](const Node& each) { return each.kind == Node::Number && each.number == 86400; };
    return (other->number == 24 || other->number == 1440) && std::ranges::none_of(text.Nodes(), isDay);
  }
  const auto isDay = [](const Constant& each) {
    const double* const number = std::get_if<double>(&each);
    return number && 0 < *number && *number <= kMostDays;
  };
  return IsList(operation) &&
         std::ranges::all_of(text.Parsed().tree.lists[static_cast<std::size_t>(operation.constant)], isDay);
}

// shipped - ordered > 5 and days = shipped - ordered, if the column has days or is a new one with this name
void NoteDifferences(const AnalyzedText& text, std::vector<Note>& notes) {
  const auto check = [&](const Node& value, const auto& isInDays) {
    const Node& difference = WithoutSign(text, value);
    if (difference.opcode != Opcode::Subtract || text.HasDates(difference)) return;
    const Node &from = *difference.arguments[0], &to = *difference.arguments[1];
    const bool haveTimes = std::max(text.DatesOf(from), text.DatesOf(to)) == DateKind::DateTimes;
    const Text seconds = haveTimes ? text.InClauses(difference) : Text();
    if (seconds.empty() || !text.IsWritten(from) || !text.IsWritten(to) || !isInDays()) return;
    notes.push_back({U"Differences of times are in seconds. For days, write: (" + Text(text.Spelling(from)) +
                         U" - " + Text(text.Spelling(to)) + U") / 86400",
                     U"abs" + seconds + U" >= 86400"});
  };
  for (const Statement& each : text.Statements()) {
    if (each.kind != Statement::Assign) continue;
    const Symbol* const variable = each.target->symbol;
    const bool isCalledDays =
        variable && !variable->isRead && FoldCase(variable->name).find(U"days") != Text::npos;
    check(*each.value, [&] { return isCalledDays || AreDays(text, *each.target); });
  }
  for (const Node& node : text.Nodes()) {
    for (const auto& operands : BothOrders(node)) {
      const Node *const value = operands.first, *const other = operands.second;
      if (value) check(*value, [&] { return TakesDays(text, node, other); });
    }
  }
}

// mod(account, 2) = 0 and score = account, where accounts have more digits than a number can store
void NoteLostDigits(const AnalyzedText& text, std::vector<Note>& notes) {
  const auto check = [&](const Node& number) {
    const Text value = number.isText && !text.IsConstant(number) ? text.InClauses(number) : Text();
    if (value.empty()) return;
    notes.push_back({.sentence = U"Calculations lose the last digits of long numbers in \"" +
                                 Text(text.Whole(text.SourceOf(number))) + U"\".",
                     .rows = Fill(U"abs(# + 0) >= 2 ** 53", value),
                     .refusal = Note::OfChanges});
  };
  for (const Node& node : text.Nodes()) {
    if (!ConvertsTexts(node) || IsTested(text, node)) continue;
    for (const Node* const operand : OperandsAs(OperandKind::Number, node)) check(*operand);
  }
  for (const Statement& each : text.Statements()) {
    if (each.kind == Statement::Assign && !each.target->isText) check(*each.value);
  }
}

// Whether a value is a sum, product, quotient or computed column, which may have rounding errors, unlike
// region + 0.
bool MayBeInexact(const AnalyzedText& text, const Node& value) {
  const auto isInexact = [&](const Node& part) {
    if (const KnownColumn* const column = text.ColumnOf(part)) return column->isComputed && !column->isText;
    if (!IsSum(part) && !IsProduct(part) && !Is(part, Opcode::AddSkipping)) return false;
    const Node& second = *part.arguments[1];
    return second.kind != Node::Number || (second.number != 0 && second.number != 1);
  };
  const Node& source = text.SourceOf(value);
  return HasPart(source, isInexact) &&
         !HasPart(source, [&](const Node& part) { return text.HasDates(part); });
}

// net <> units * price, which finds equal ones, and off = 0.1, which doesn't find 1 - 18 / 20
void NoteRoundingErrors(const AnalyzedText& text, const Node& node, std::vector<Note>& notes) {
  if (!IsComparison(node) && !IsList(node)) return;
  const Text list = IsList(node) ? U" in " + Text(text.Spelling(node)) : Text();
  bool mayDiffer = list.find(U'.') != Text::npos, isZero = false;
  std::vector<Text> values;
  std::vector<Correction> corrections;
  for (const Node* const value : {node.arguments[0], node.arguments[1]}) {
    if (!value) continue;
    values.push_back(value->isText || value->isShared ? Text() : text.InClauses(*value));
    if (values.back().empty() || text.HasDates(*value)) return;
    if (text.IsConstant(*value)) {
      const double number = text.SourceOf(*value).number;
      isZero |= number == 0;
      mayDiffer |= number != std::floor(number) && !IsOrder(node);
      continue;
    }
    mayDiffer |= MayBeInexact(text, *value);
    corrections.push_back(text.Replace(*value, U"round(" + Text(text.Whole(*value)) + U", 1e-9)"));
  }
  if (!mayDiffer || corrections.empty()) return;
  const Text &first = values.front(), &second = values.back();
  Text rows;
  if (IsList(node)) {
    rows = U"round(" + first + U", 1e-9)" + list + U" and not (" + first + list + U')';
  } else {
    const bool isMore = Is(node, Opcode::IsGreater, Opcode::IsLessOrEqual);
    const Text difference = !IsOrder(node) ? U"abs(" + first + U" - " + second + U')'
                            : isMore       ? first + U" - " + second
                                           : second + U" - " + first;
    rows = U"0 < " + difference + U" < 5e-10";
    if (!isZero) rows += U" * min(1, abs(" + second + U")) and abs(" + second + U") > 1e-6";
  }
  notes.push_back(
      {.sentence = U"Some values differ only by rounding errors. To treat them as equal, write: " +
                   text.WithAll(std::move(corrections)),
       .rows = RowsThatMatter(text, node, rows, {{&node, rows}}),
       .refusal = Note::OfChanges});
}

// The rows in which a sum and the time that it is compared with are a day or more apart, unlike in ended >
// started + 30 for runs of minutes. All rows for other sums.
Text DaysApart(const AnalyzedText& text, const Node& sum) {
  for (const Node& node : text.Nodes()) {
    if (!IsComparison(node) || (node.arguments[0] != &sum && node.arguments[1] != &sum)) continue;
    const Text first = text.InClauses(*node.arguments[0]), second = text.InClauses(*node.arguments[1]);
    if (!first.empty() && !second.empty()) return U"abs(" + first + U" - " + second + U") >= 86400";
  }
  return U"1";
}

// shipped > ordered + 30, shipped > '2005-01-31 10:00' + 30, shipped > ordered + days
void NoteSumsOfTimes(const AnalyzedText& text, std::vector<Note>& notes) {
  const auto isTime = [&](const Node& value) {
    const auto isIt = [&](const DatePosition& each) { return each.begin == value.position && each.hasTimes; };
    const bool isLiteral = text.TextLiteral(value) && std::ranges::any_of(text.Dates().places, isIt);
    return isLiteral || text.DatesOf(value) == DateKind::DateTimes;
  };
  std::vector<Correction> days;
  Text rows;
  for (const Node& node : text.Nodes()) {
    if (!IsSum(node)) continue;
    for (const auto& [time, number] : BothOrders(node)) {
      if (!isTime(*time) || !AreDays(text, *number)) continue;
      const std::size_t end = text.RangeOf(*number).end;
      rows += (days.empty() ? U"" : U" or ") + DaysApart(text, node);
      days.push_back({end, end, U" * 86400"});
    }
  }
  if (days.empty()) return;
  notes.push_back(
      {U"Numbers that are added to times are seconds. For days, write: " + text.WithAll(std::move(days)),
       rows});
}

// at <= '2024-03-31', which leaves out nearly all of this day
void NoteWholeDays(const AnalyzedText& text, std::vector<Note>& notes) {
  WholeDays found = FindWholeDays(text);
  if (found.corrections.empty()) return;
  notes.push_back({U"A date without a time means midnight. For whole days, write: " +
                       text.WithAll(std::move(found.corrections)),
                   found.rows});
}

// active = 'true' beside yes and no, which may also be a correction
void NoteOtherTruths(const AnalyzedText& text, std::vector<Note>& notes) {
  for (const Statement& each : text.Statements()) {
    const bool isText = each.kind == Statement::Assign && each.value->kind == Node::Text;
    const Text word = isText ? FoldCase(text.Source().encoding.Decode(each.value->text)) : Text();
    const bool isYes = word == U"yes" || word == U"true", isNo = word == U"no" || word == U"false";
    if (!(isYes || isNo) || !text.ColumnOf(*each.target)) continue;
    const TextValues values = text.TextsOf(*each.target);
    const Text& known = isYes ? values.yes : values.no;
    if (known.empty() || FoldCase(known) == word) continue;
    notes.push_back({U"Before, \"" + Text(text.Spelling(*each.target)) + U"\" contained " + known +
                     U" instead of " + word + U'.'});
  }
}

// 'Day ' || day, but region || day may be a key
void NoteConverted(const AnalyzedText& text, const Node& node, std::vector<Note>& notes) {
  for (const Node* const value : OperandsAs(OperandKind::Text, node)) {
    if (text.HasDates(*value))
      notes.push_back(
          {U"\"||\" writes dates as numbers. To convert them, write: " + ConvertDate(text, *value)});
  }
}

}  // namespace

std::vector<Note> ParsedText::FindNotes() const {
  std::vector<Note> notes;
  if (!analysis->Compiles()) return notes;
  for (const auto find : {NoteSumsOfTimes, NoteDifferences, NoteWholeDays, NoteOrderOfTexts, NoteOtherTruths})
    find(*analysis, notes);
  for (const Node& node : analysis->Nodes()) {
    for (const auto find : {NoteNamesInQuotes, NoteConverted, NoteRoundingErrors})
      find(*analysis, node, notes);
  }
  NoteLostDigits(*analysis, notes);
  return notes;
}

}  // namespace zolt
