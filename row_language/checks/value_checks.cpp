// Finds texts that meet numbers in comparisons, lists, calculations and assignments.
#include <algorithm>
#include <regex>
#include <utility>

#include "host/api/formats.h"
#include "host/api/missing.h"
#include "row_language/checks/checks.h"

namespace zolt::programs {
namespace {

// Whether a text has a value as a number. Empty ones and dots are missing numbers.
bool IsNumber(const std::string& value) {
  return value.find_first_not_of(" .") == std::string::npos || TextToNumber(value);
}

// Refuses a text in place of a number or date: price > 'x', when = 'soon', month(when) in ('Jan' 'Feb')
void CheckLiteral(const AnalyzedText& text, const Node& value, const std::string& literal) {
  if (text.HasDates(value)) return CheckDate(text, literal);
  if (IsNumber(literal)) return;
  const KnownColumn* const column = text.ColumnOf(value);
  throw LikelyMistake(column ? U'"' + column->name + U"\" contains numbers, but \"" : Text(U"\""),
                      text.Source().encoding.Decode(literal), U"\" isn't a number.");
}

// region ~= ., if units > 2 then region = .
[[noreturn]] void RefuseMissingNumber(const AnalyzedText& text, const Node& missing) {
  throw LikelyMistake(U"For a missing text, write: ", text.With(text.Replace(missing, U"''")));
}

// region = 5 and region in (5 7) with these numbers, or region > 5, where '10' is less than '5'. In
// bonus < 5 and not (bonus > 5), texts without a number would be selected, too.
[[noreturn]] void RefuseNumber(const AnalyzedText& text, const Node& value,
                               const std::vector<TextView>& numbers, const Node* comparison = nullptr) {
  CheckHasValues(text, value);
  const KnownColumn& column = *text.ColumnOf(value);
  const TextValues& its = text.TextsOf(value);
  const Text has = its.other.empty() ? U"text" : U"texts such as \"" + its.other + U'"',
             load = AdviseLoading(text, value),
             sentence = U'"' + column.name + U"\" contains " + has + U", but is compared with a number.";
  const auto isThere = [&](TextView number) {
    return text.HasRows(NameLiteral(column) + U" = " + InQuotes(number));
  };
  const bool isOrder = numbers.empty(),  // which nobody means for texts such as 1h 5m
      areTexts = its.areWords || (!isOrder && its.other.empty());  // also codes such as 0104
  if (std::ranges::any_of(numbers, isThere) || (load.empty() && areTexts && !its.HaveUnits()))
    throw LikelyMistake(sentence, isOrder ? U"" : U" Put text in quotes.");
  if (!load.empty()) throw LikelyMistake(sentence, U" ", load);
  const Text number = ToNumber(text.Spelling(value), its), name = NameLiteral(column);
  Correction correction = text.Replace(value, number);
  const bool isWhole = comparison && !value.isShared && IsOrder(*comparison),
             isNegated = isWhole && IsNegated(text, *comparison);
  if (isWhole && AcceptedOrders(*comparison, comparison->arguments[1] == &value).front() != isNegated &&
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

// The number of a constant such as '500', '1,000' or '20 km'. Empty for codes such as 0104, and for dates.
Text LeadingNumber(const AnalyzedText& text, const Node& constant) {
  static const std::regex kNumber(R"((-?(0|[1-9]\d{0,20})?(\.\d{0,20})?)\D{0,20})"),
      kMarks(R"(,(?=\d{3}(\D|$)))");
  const Node* const literal = text.TextLiteral(constant);
  const std::string written = literal ? std::regex_replace(literal->text, kMarks, "") : "";
  std::smatch parts;
  const bool isNumber = std::regex_match(written, parts, kNumber) && TextToNumber(parts.str(1));
  return isNumber ? FromAscii(parts.str(1)) : Text();
}

// actual > planned, salary >= '500' beside 1200, dist > '20' beside 100 km, amount > '2000' beside 12.700 €
void CheckOrder(const AnalyzedText& text, const Node& comparison) {
  const Node &first = *comparison.arguments[0], &second = *comparison.arguments[1];
  if (!IsOrder(comparison) || !first.isText || !second.isText) return;
  const bool isReversed = text.IsConstant(first), hasLimit = isReversed || text.IsConstant(second);
  const Node &value = isReversed ? second : first, &other = isReversed ? first : second;
  if (hasLimit && LeadingNumber(text, other).empty()) return;  // without reading the column
  const TextValues &its = text.TextsOf(value), &others = text.TextsOf(other);
  const Text texts = text.InClauses(value), than = text.InClauses(other),
             limit = hasLimit ? LeadingNumber(text, other) : ToNumber(than, others);
  const bool areCodes = !hasLimit && (its.HaveUnits() || others.HaveUnits());  // n9 < n10
  if (texts.empty() || than.empty() || limit.empty() || areCodes) return;
  const Text sentence = U"Texts are compared by their characters. ", number = ToNumber(texts, its),
             hasNumber = U"not missing(" + number + U") and ";
  if (hasLimit) {
    // The order is the same if all texts have as many digits before the mark, as 7,25 and 5.
    const std::size_t digits = std::min(limit.find(U'.'), limit.size());
    const Text last = FromAscii(std::to_string(digits)), next = FromAscii(std::to_string(digits + 1));
    if (!text.HasRows(U"# ~= '' and not ('0' <= substr(#, " + last +
                          U", 1) <= '9' and not '0' <= substr(#, " + next + U", 1) <= '9')",
                      texts))
      return;
    if (its.mustBeLoaded) throw LikelyMistake(sentence, AdviseLoading(text, value));
    // Codes are ordered by their characters, as in zip < '1' for 01067 or account >= '44' for 445100, unless
    // some are numbers of this size. Numbers are only texts if they are codes, or if there are others.
    const bool mayBeCodes =
        !its.HaveUnits() && (text.HasRows(U"'00' <= # < '0:'", texts) ||
                             !text.HasRows(texts + U" ~= '' and missing(" + number + U')'));
    if (mayBeCodes && !text.HasRows(hasNumber + number + U" < 1" + Text(digits, U'0'))) return;
  }
  if (!text.HasRows(hasNumber + U"not missing(" + limit + U") and (" + texts + U" < " + than + U") ~= (" +
                    number + U" < " + limit + U')'))
    return;
  std::vector<Correction> corrections{text.Replace(value, ToNumber(text.Whole(value), its))};
  if (!hasLimit) corrections.push_back(text.Replace(other, ToNumber(text.Whole(other), others)));
  for (const ComparedConstant& each : FindComparedConstants(text)) {  // also the other end of a range
    if (!hasLimit || !each.IsOrdered() || text.Whole(*each.value) != text.Whole(value)) continue;
    const Text plain = LeadingNumber(text, each.Constant());
    if (!plain.empty()) corrections.push_back(text.Replace(text.SourceOf(each.Constant()), plain));
    corrections.push_back(text.Replace(*each.value, corrections.front().text));
  }
  throw LikelyMistake(sentence, U"To compare numbers, write: ", text.WithAll(std::move(corrections)));
}

void CheckMixedComparison(const AnalyzedText& text, const Node& comparison, const Node& ofText,
                          const Node& ofNumber) {
  if (text.HasDates(ofNumber)) return CheckDateWithText(text, ofNumber, ofText);
  if (IsLiteral(ofText) && IsLiteral(ofNumber))
    throw LikelyMistake(U"There is no column ", text.Source().encoding.Decode(ofText.text), U".");
  const bool isQuotable = text.IsConstant(ofNumber) && !IsOrder(comparison);  // also 25-34
  if (text.ColumnOf(ofText)) {
    if (isQuotable && IsMissingLiteral(ofNumber)) RefuseMissingNumber(text, ofNumber);
    const std::vector<TextView> numbers(isQuotable ? 1 : 0, text.Whole(text.SourceOf(ofNumber)));
    RefuseNumber(text, ofText, numbers, &comparison);
  }
  if (const Node* const literal = text.TextLiteral(ofText)) CheckLiteral(text, ofNumber, literal->text);
}

// plan = paid, if units > 2 then size = 1; else size = region
void CheckTextForNumber(const AnalyzedText& text, const Node& target, const Node& value) {
  const KnownColumn* const column = text.ColumnOf(value);
  if (!column || !column->isText || target.isText || target.kind != Node::Variable) return;
  const Text sentence = U'"' + column->name + U"\" contains texts that aren't numbers.",
             advice = AdviseLoading(text, value);
  if (!advice.empty() && text.IsNew()) throw LikelyMistake(sentence, U" ", advice);
  const Symbol& variable = *target.symbol;
  const bool isOfServer = variable.name.starts_with(U'_') && variable.name.ends_with(U'_');
  if (text.ColumnOf(target) || variable.isDeclared || isOfServer) return;
  CheckHasValues(text, value);
  const TextValues& its = text.TextsOf(value);
  throw LikelyMistake(U"\"", variable.name, U"\" is assigned a number elsewhere, but \"", column->name,
                      U"\" contains text. ",
                      its.areWords && !its.HaveUnits()
                          ? Text(U"Assign it to another variable.")
                          : U"To convert it to numbers, write: " + ToNumber(text.Spelling(value), its));
}

void CheckLength(const AnalyzedText& text, const KnownColumn& column, const std::string& value) {
  if (TrimRight(std::string_view(value)).size() <= static_cast<std::size_t>(column.length)) return;
  throw LikelyMistake(U"\"", text.Source().encoding.Decode(value), U"\" doesn't fit into \"", column.name,
                      U"\", which holds ", FromAscii(std::to_string(column.length)),
                      column.length == 1 ? U" byte." : U" bytes.");
}

// code = code + 1 beside 0104, and code = 104 unless other codes have three characters. If all have four,
// also code = '104'.
void CheckKeepsZeros(const AnalyzedText& text, const KnownColumn& column, const Node& value) {
  const Text name = NameLiteral(column);
  const bool isConstant = text.IsConstant(value);
  Text code(isConstant ? WithoutQuotes(text.Whole(text.SourceOf(value))) : TextView());
  const bool isNumber = !code.empty() && std::ranges::all_of(code, IsAsciiDigit);
  if ((value.isText && !isNumber) || IsMissingLiteral(value)) return;
  if (!text.HasRows(U"'00' <= " + name + U" < '0:'")) return;
  const auto length = static_cast<std::size_t>(column.length);
  const Text width = FromAscii(std::to_string(length + 1));
  Text instead =
      U"substr(put(1" + Text(length, U'0') + U" + (" + Text(text.Whole(value)) + U"), " + width + U".), 2)";
  if (isConstant) {
    std::size_t digits = code.size();
    const auto has = [&](TextView operation) {
      return text.HasRows(name + U" ~= '' and length(" + name + U')' + Text(operation) +
                          FromAscii(std::to_string(digits)));
    };
    if (has(U" = ")) return;
    while (digits < length && !has(U" = ")) ++digits;
    const bool lacksZeros = isNumber && !has(U" ~= ");
    if (value.isText && !lacksZeros) return;
    if (lacksZeros) code.insert(0, digits - code.size(), U'0');
    instead = InQuotes(code);
  }
  throw LikelyMistake(U"\"", column.name,
                      U"\" contains leading zeros, which numbers lose. Write for example: ",
                      text.With(text.Replace(value, instead)));
}

}  // namespace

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

Text AdviseLoading(const AnalyzedText& text, const Node& value) {
  if (!text.TextsOf(value).mustBeLoaded) return {};
  const Text& name = text.ColumnOf(value)->name;
  return U"To read numbers, load the table with --number " + (IsPlainName(name) ? name : U"COLUMN") + U'.';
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

void CheckHasValues(const AnalyzedText& text, const Node& value) {
  const KnownColumn* const column = text.ColumnOf(value);
  if (column && text.TextsOf(value).areMissing && !text.SourceOf(value).symbol->isAssigned)
    throw LikelyMistake(U"\"", column->name, U"\" has no values.");
}

// region + 'x'
void CheckArithmetic(const AnalyzedText& text, const Node& node) {
  if (!IsSum(node) && !IsProduct(node) &&
      !Is(node, Opcode::Power, Opcode::Negate, Opcode::Minimum, Opcode::Maximum))
    return;
  for (const Node* const each : node.arguments) {
    const Node* const literal = each ? text.TextLiteral(*each) : nullptr;
    if (!literal || IsNumber(literal->text)) continue;
    if (MeetsDate(text, *each)) {
      CheckDate(text, literal->text);
      continue;
    }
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
  for (const auto& [date, compared] : BothOrders(node)) {
    CheckYears(text, *date, *compared);
    CheckIsDate(text, *date, *compared);
  }
  CheckOrder(text, node);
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
  for (const Constant& constant : text.Parsed().tree.lists[static_cast<std::size_t>(node.constant)]) {
    const auto* const each = std::get_if<std::string>(&constant);
    if (value.isText && text.ColumnOf(value) && !each)
      RefuseNumber(text, value, ReadList(text.Spelling(node)));
    if (!value.isText && each) CheckLiteral(text, value, *each);
  }
}

void CheckAssignment(const AnalyzedText& text, const Statement& statement) {
  const Node &target = *statement.target, &value = *statement.value;
  const bool isUpdate = text.Source().purpose == Purpose::Update;
  CheckIsDate(text, target, value);
  CheckWrittenText(text, value, target.isText && text.ColumnOf(target));
  if (text.Source().isStored && target.isText && IsMissingLiteral(value)) RefuseMissingNumber(text, value);
  CheckAssignedDate(text, target, value);
  CheckTextForNumber(text, target, value);
  const KnownColumn* const column = text.ColumnOf(target);
  for (const KnownColumn& each : text.Source().columns) {
    const auto isIt = [&](const Symbol* member) { return member->name == each.name; };
    if (target.array && each.isText && std::ranges::any_of(target.array->members, isIt) && isUpdate)
      CheckKeepsZeros(text, each, value);
  }
  if (!column) return;
  if (column->isText && isUpdate) CheckKeepsZeros(text, *column, value);
  CheckPoint(text, target, value);
  if (const Node* const literal = text.TextLiteral(value))
    column->isText ? CheckLength(text, *column, literal->text) : CheckLiteral(text, target, literal->text);
}

// start = end; end = start, and low = min(low, high); high = max(low, high)
void CheckSwap(const AnalyzedText& text) {
  const auto reads = [&](const Statement& each, const Statement& other) {
    return HasPart(*each.value, [&](const Node& part) { return part.symbol == other.target->symbol; });
  };
  const auto isPart = [&](const Statement& each) {
    return each.kind == Statement::Assign && text.ColumnOf(*each.target) &&
           (each.value->kind == Node::Variable || (Is(*each.value, Opcode::Minimum, Opcode::Maximum) &&
                                                   each.value->arguments[0]->kind == Node::Variable &&
                                                   each.value->arguments[1]->kind == Node::Variable));
  };
  const Statement* previous = nullptr;
  for (const Statement& each : text.Statements()) {
    const Statement* const before = std::exchange(previous, isPart(each) ? &each : nullptr);
    if (!before || !previous || before->target->symbol == each.target->symbol ||
        before->value->kind != each.value->kind || !reads(*before, each) || !reads(each, *before))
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
