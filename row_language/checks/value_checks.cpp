// Finds texts that meet numbers in comparisons, lists, calculations and assignments.
#include <algorithm>
#include <cmath>
#include <utility>

#include "host/api/formats.h"
#include "host/api/missing.h"
#include "row_language/checks/checks.h"

namespace zolt::programs {
namespace {

// Whether a text stands for a missing number: empty or a dot.
bool IsMissingText(const std::string& text) { return text.find_first_not_of(" .") == text.npos; }

// The texts in the table aren't those that the program uses if it changes the column.
TextValues ValuesOf(const AnalyzedText& text, const KnownColumn& column) {
  const Symbol* const symbol = text.Parsed().symbols.Find(column.name);
  return symbol && symbol->isAssigned ? TextValues() : text.TextsOf(column);
}

// Whether a text has a value as a number or date.
bool IsNumber(const AnalyzedText& text, const Node& node, const std::string& value) {
  if (IsMissingText(value) || TextToNumber(value)) return true;
  return MeetsDate(text, node) && IsDate(text, value);
}

// region ~= ., if units > 2 then region = .
[[noreturn]] void RefuseMissingNumber(const AnalyzedText& text, const Node& missing) {
  throw LikelyMistake(U"For a missing text, write: ", text.With(text.Replace(missing, U"''")));
}

// Whether rows are selected that don't meet a part of the condition, as in not (price < 5).
bool IsNegated(const AnalyzedText& text, const Node& part) {
  const Node* inner = &part;
  bool isNegated = false;
  for (const Node& node : text.Nodes()) {  // from the inner to the outer ones
    if (std::ranges::find(node.arguments, inner) == node.arguments.end()) continue;
    isNegated ^= node.kind == Node::Not;
    inner = &node;
  }
  return isNegated;
}

// region = 5 and region in (5 7) with these numbers, or region > 5, where '10' is less than '5'. In
// bonus < 5 and not (bonus > 5), texts without a number would be selected, too.
[[noreturn]] void RefuseNumber(const AnalyzedText& text, const KnownColumn& column, const Node& value,
                               const std::vector<TextView>& numbers, const Node* comparison = nullptr) {
  CheckHasValues(text, column);
  const TextValues its = ValuesOf(text, column);
  // The order of texts such as 1h 5m is never meant.
  const bool areWords = its.areWords && its.other.find_first_of(U"0123456789") == Text::npos;
  const Text has = areWords || its.other.empty() ? U"text" : U"texts such as \"" + its.other + U'"',
             sentence = U'"' + column.name + U"\" contains " + has + U", but is compared with a number.";
  const auto isThere = [&](TextView number) {
    return text.HasRows(NameLiteral(column) + U" = " + InQuotes(number));
  };
  Text advice =
      std::ranges::any_of(numbers, isThere) ? Text(U"Put text in quotes.") : AdviseLoading(text, column);
  const bool areTexts = its.areWords || (!numbers.empty() && its.other.empty());  // also codes such as 0104
  if (advice.empty() && areTexts && !its.HaveUnits()) {
    if (numbers.empty() && !areWords) throw LikelyMistake(sentence);
    advice = U"Put text in quotes.";
  }
  if (!advice.empty()) throw LikelyMistake(sentence, U" ", advice);
  const Text number = ToNumber(text.Spelling(value), its), name = NameLiteral(column);
  Correction correction = text.Replace(value, number);
  const bool isOrder = comparison && !value.isShared && IsOrder(*comparison),
             isNegated = isOrder && IsNegated(text, *comparison);
  if (isOrder && AcceptedOrders(*comparison, comparison->arguments[1] == &value).front() != isNegated &&
      text.HasRows(U"not missing(" + name + U") and missing(" + ToNumber(name, its) + U')')) {
    const auto [begin, end] = text.RangeOf(*comparison);
    const TextView written = text.Written();
    const Text whole = Text(written.substr(begin, correction.begin - begin)) + correction.text +
                       Text(written.substr(correction.end, end - correction.end)),
               isMissing = U"missing(" + number + U')';
    correction = {begin, end,
                  isNegated ? U'(' + whole + U" or " + isMissing + U')' : whole + U" and not " + isMissing};
  }
  throw LikelyMistake(sentence, U" To compare numbers, write: ", text.With(correction));
}

// actual > planned, which are only texts because some rows have others than numbers
void CheckOrderOfColumns(const AnalyzedText& text, const Node& comparison) {
  const Node &first = *comparison.arguments[0], &second = *comparison.arguments[1];
  const Text a = text.ColumnOf(first) ? text.InClauses(first) : Text(),
             b = text.ColumnOf(second) ? text.InClauses(second) : Text();
  if (a.empty() || b.empty() || !first.isText || !second.isText) return;
  if (!text.HasRows(U"not missing(" + a + U" + 0) and not missing(" + b + U" + 0) and (" + a + U" < " + b +
                    U") ~= (" + a + U" + 0 < " + b + U" + 0)"))
    return;
  const std::size_t end = text.RangeOf(first).end, last = text.RangeOf(second).end;
  throw LikelyMistake(U"Texts are compared by their characters. To compare numbers, write: ",
                      text.WithAll({{end, end, U" + 0"}, {last, last, U" + 0"}}));
}

// price > 'x', when > 'soon', month(when) in ('Jan' 'Feb')
void CheckIsNumber(const AnalyzedText& text, const Node& number, const std::string& value) {
  const KnownColumn* const column = text.ColumnOf(number);
  if (text.HasDates(number) || (column && column->isDate)) return CheckDate(text, value);
  if (IsMissingText(value) || TextToNumber(value)) return;
  const Text shown = U'"' + text.Source().encoding.Decode(value) + U'"';
  if (column)
    throw LikelyMistake(U"\"", column->name, U"\" contains numbers, but is compared with ", shown, U".");
  throw LikelyMistake(shown, U" is compared with a number, but isn't one.");
}

void CheckMixedComparison(const AnalyzedText& text, const Node& comparison, const Node& ofText,
                          const Node& ofNumber) {
  if (text.HasDates(ofNumber)) return CheckDateWithText(text, ofNumber, ofText);
  if (IsLiteral(ofText) && IsLiteral(ofNumber))
    throw LikelyMistake(U"There is no column ", text.Source().encoding.Decode(ofText.text), U".");
  const bool isQuotable = text.IsConstant(ofNumber) && !IsOrder(comparison);  // also 25-34
  if (const KnownColumn* const texts = text.ColumnOf(text.SourceOf(ofText))) {
    if (isQuotable && IsMissingLiteral(ofNumber)) RefuseMissingNumber(text, ofNumber);
    const std::vector<TextView> numbers(isQuotable ? 1 : 0, text.Whole(text.SourceOf(ofNumber)));
    RefuseNumber(text, *texts, ofText, numbers, &comparison);
  }
  const Node* const literal = text.TextLiteral(ofText);
  if (!literal) return;
  if (text.ColumnOf(ofNumber) || !IsNumber(text, ofText, literal->text))
    CheckIsNumber(text, ofNumber, literal->text);
}

// if units > 2 then size = 1; else size = region
void CheckTextForNumber(const AnalyzedText& text, const Node& target, const Node& value) {
  const KnownColumn* const column = text.ColumnOf(value);
  if (!column || !column->isText || target.kind != Node::Variable) return;
  const Symbol& variable = *target.symbol;
  const bool isOfServer = variable.name.starts_with(U'_') && variable.name.ends_with(U'_');
  if (variable.isText || variable.isDeclared || isOfServer) return;
  CheckHasValues(text, *column);
  const TextValues its = ValuesOf(text, *column);
  Text advice = AdviseLoading(text, *column);
  if (advice.empty()) {
    advice = its.areWords && !its.HaveUnits()
                 ? U"Assign it to another variable."
                 : U"To convert it to numbers, write: " + ToNumber(text.Spelling(value), its);
  }
  throw LikelyMistake(U"\"", variable.name, U"\" is assigned a number elsewhere, but \"", column->name,
                      U"\" contains text. ", advice);
}

void CheckLength(const AnalyzedText& text, const KnownColumn& column, const std::string& value) {
  if (TrimRight(std::string_view(value)).size() <= static_cast<std::size_t>(column.length)) return;
  throw LikelyMistake(U"\"", text.Source().encoding.Decode(value), U"\" doesn't fit into \"", column.name,
                      U"\", which holds ", FromAscii(std::to_string(column.length)),
                      column.length == 1 ? U" byte." : U" bytes.");
}

// code = code + 1 beside 0104, and code = 104 unless other codes have three characters
void CheckKeepsZeros(const AnalyzedText& text, const KnownColumn& column, const Node& value) {
  const Text name = NameLiteral(column);
  if (value.isText || IsMissingLiteral(value) || !text.HasRows(U"'00' <= " + name + U" < '0:'")) return;
  const Text whole(text.Whole(value));
  const bool isConstant = text.IsConstant(value);
  if (isConstant && text.HasRows(U"length(" + name + U") = " + FromAscii(std::to_string(whole.size()))))
    return;
  const Text zeros(static_cast<std::size_t>(column.length), U'0'),
      width = FromAscii(std::to_string(column.length + 1)),
      written = U"substr(put(1" + zeros + U" + (" + whole + U"), " + width + U".), 2)";
  throw LikelyMistake(U"\"", column.name,
                      U"\" contains leading zeros, which numbers lose. Write for example: ",
                      text.With(text.ReplaceWhole(value, isConstant ? InQuotes(whole) : written)));
}

}  // namespace

Text AdviseLoading(const AnalyzedText& text, const KnownColumn& column) {
  if (!ValuesOf(text, column).mustBeLoaded) return {};
  return U"To read numbers, load the table with --number " +
         (IsPlainName(column.name) ? column.name : U"COLUMN") + U'.';
}

Text WithoutUnit(TextView value, const TextValues& its) {
  const Text written(value), unit = InQuotes(its.unit),
                             begin = FromAscii(std::to_string(its.prefix.size() + 1));
  if (!its.HaveUnits()) return written;
  return U"substr(" + written + U", " + begin +
         (its.unit.empty() ? U"" : U", index(" + written + U" || " + unit + U", " + unit + U") - " + begin) +
         U')';
}

Text ToNumber(TextView value, const TextValues& its) { return WithoutUnit(value, its) + U" + 0"; }

bool IsMissingLiteral(const Node& node) { return node.kind == Node::Number && IsMissing(node.number); }

bool IsValueOf(const AnalyzedText& text, const KnownColumn& column, const std::string& value) {
  if (IsMissingText(value)) return true;
  return column.isDate ? column.isDate(text.Source().encoding.Decode(value))
                       : TextToNumber(value).has_value();
}

void CheckHasValues(const AnalyzedText& text, const KnownColumn& column) {
  if (ValuesOf(text, column).areMissing) throw LikelyMistake(U"\"", column.name, U"\" has no values.");
}

// region + 'x'
void CheckArithmetic(const AnalyzedText& text, const Node& node) {
  if (!IsSum(node) && !IsProduct(node) &&
      !Is(node, Opcode::Power, Opcode::Negate, Opcode::Minimum, Opcode::Maximum))
    return;
  for (const Node* const each : node.arguments) {
    const Node* const literal = each ? text.TextLiteral(*each) : nullptr;
    if (!literal || IsNumber(text, *each, literal->text)) continue;
    if (MeetsDate(text, *each)) return CheckDate(text, literal->text);
    const Text value = text.Source().encoding.Decode(literal->text);
    const auto hasIt = [&](const KnownColumn& column) { return column.isDate && column.isDate(value); };
    throw LikelyMistake(U"\"", value, U"\" isn't a number. ",
                        std::ranges::any_of(text.Source().columns, hasIt)
                            ? U"Dates can only be compared with date columns and subtracted from them."
                            : U"To concatenate texts, use \"||\".");
  }
}

void CheckComparison(const AnalyzedText& text, const Node& node) {
  if (!IsComparison(node)) return;
  const Node &first = *node.arguments[0], &second = *node.arguments[1];
  CheckYears(text, first, second);
  CheckYears(text, second, first);
  CheckIsDate(text, first, second);
  CheckIsDate(text, second, first);
  if (IsOrder(node)) CheckOrderOfColumns(text, node);
  if (first.isText == second.isText && !(IsLiteral(first) && IsLiteral(second))) return;
  for (const Node* const side : {&first, &second}) {
    if (side->kind == Node::Text) CheckNameInQuotes(text, *side);
  }
  if (first.isText == second.isText) return;
  CheckMixedComparison(text, node, first.isText ? first : second, first.isText ? second : first);
}

// region in (1 2)
void CheckMembership(const AnalyzedText& text, const Node& node) {
  if (!IsList(node)) return;
  const Node& value = *node.arguments[0];
  if (value.kind == Node::Text) return CheckNameInQuotes(text, value);
  const KnownColumn* const column = text.ColumnOf(value);
  for (const Constant& constant : text.Parsed().tree.lists[static_cast<std::size_t>(node.constant)]) {
    const auto* const each = std::get_if<std::string>(&constant);
    if (column && column->isText && !each) RefuseNumber(text, *column, value, ReadList(text.Spelling(node)));
    if (!value.isText && each) CheckIsNumber(text, value, *each);
  }
}

void CheckAssignment(const AnalyzedText& text, const Statement& statement) {
  if (statement.kind != Statement::Assign) return;
  const Node &target = *statement.target, &value = *statement.value;
  CheckIsDate(text, target, value);
  CheckWrittenText(text, value);
  if (text.Source().isStored && target.isText && IsMissingLiteral(value)) RefuseMissingNumber(text, value);
  CheckAssignedDate(text, target, value);
  const KnownColumn* const column = text.ColumnOf(target);
  if (!column) return CheckTextForNumber(text, target, value);
  if (column->isText && text.Source().purpose == Purpose::Update) CheckKeepsZeros(text, *column, value);
  CheckPoint(text, target, value);
  const KnownColumn* const texts = column->isText ? nullptr : text.ColumnOf(text.SourceOf(value));
  if (texts && texts->isText && text.IsNew()) {  // plan = paid
    const Text advice = AdviseLoading(text, *texts);
    const Text sentence = U'"' + texts->name + U"\" contains texts that aren't numbers. ";
    if (!advice.empty()) throw LikelyMistake(sentence, advice);
  }
  const Node* const literal = text.TextLiteral(value);
  if (!literal) return;
  if (column->isText) return CheckLength(text, *column, literal->text);
  if (IsValueOf(text, *column, literal->text)) return;
  if (column->isDate) CheckDate(text, literal->text);
  throw LikelyMistake(U"\"", column->name, U"\" contains numbers, but \"",
                      text.Source().encoding.Decode(literal->text), U"\" isn't a number.");
}

// start = end; end = start, and low = min(low, high); high = max(low, high)
void CheckSwap(const AnalyzedText& text) {
  const auto reads = [&](const Statement& each, const Statement& other) {
    return HasPart(*each.value, [&](const Node& part) { return part.symbol == other.target->symbol; });
  };
  const auto isPart = [&](const Statement& each) {
    return each.kind == Statement::Assign && text.ColumnOf(*each.target) &&
           (each.value->kind == Node::Variable || Is(*each.value, Opcode::Minimum, Opcode::Maximum));
  };
  const Statement* previous = nullptr;
  for (const Statement& each : text.Statements()) {
    const Statement* const before = std::exchange(previous, isPart(each) ? &each : nullptr);
    if (!before || !previous || before->target->symbol == each.target->symbol || !reads(*before, each) ||
        !reads(each, *before))
      continue;
    const Text first(text.Spelling(*before->target)), second(text.Spelling(*each.target));
    Text old = U"old";
    while (text.Parsed().symbols.Find(old)) old += U'_';
    std::vector<Correction> corrections;
    const SourceRange value = text.RangeOf(*each.value);
    VisitOperands(*each.value, [&](const Node& part) {
      if (part.symbol == before->target->symbol) corrections.push_back(text.Replace(part, old));
      return true;
    });
    std::ranges::sort(corrections, {}, &Correction::begin);
    const Text changed = Corrected(text.Written().substr(0, value.end), corrections).substr(value.begin);
    throw LikelyMistake(first, U" already has its new value there. Write: ", old, U" = ", first, U"; ", first,
                        U" = ", text.Whole(*before->value), U"; ", second, U" = ", changed);
  }
}

}  // namespace zolt::programs
