// Finds texts that meet numbers in comparisons, lists, calculations and assignments.
#include <algorithm>
#include <regex>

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

// region = 5 and region in (5 7) with these numbers, or region > 5
[[noreturn]] void RefuseNumber(const AnalyzedText& text, const Node& value,
                               const std::vector<TextView>& numbers) {
  const KnownColumn& column = *text.ColumnOf(value);
  const TextValues& its = text.TextsOf(value);
  const Text has = its.other.empty() ? U"text" : U"texts such as \"" + its.other + U'"',
             load = AdviseLoading(text, value),
             sentence = U'"' + column.name + U"\" contains " + has + U", but is compared with a number.";
  const auto isThere = [&](TextView number) {
    return text.HasRows(NameLiteral(column) + U" = " + InQuotes(number));
  };
  const bool areTexts = its.areWords || (!numbers.empty() && its.other.empty());  // also codes such as 0104
  if (std::ranges::any_of(numbers, isThere) || (load.empty() && areTexts && !its.HaveUnits()))
    throw LikelyMistake(sentence, numbers.empty() ? U"" : U" Put text in quotes.");
  if (!load.empty()) throw LikelyMistake(sentence, U" ", load);
  throw LikelyMistake(sentence, U" To compare numbers, write: ",
                      text.With(text.Replace(value, ToNumber(text.Spelling(value), its))));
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
  const Text texts = text.InClauses(value), than = text.InClauses(other);
  // Codes such as n9 < n10, and '12' <= art < '13' for 1204a, but not way < '20' beside 100 km.
  const bool areCodes = (its.HaveUnits() && !(hasLimit && its.unit == U" ")) || others.HaveUnits();
  if (texts.empty() || than.empty() || areCodes) return;
  const Text sentence = U"Texts are compared by their characters. ", number = ToNumber(texts, its),
             limit = hasLimit ? LeadingNumber(text, other) : ToNumber(than, others),
             hasNumber = U"not missing(" + number + U") and ";
  if (hasLimit) {
    // The order is the same if all texts have as many digits before the mark, as 7,25 and 5.
    const std::size_t digits = std::min(limit.find(U'.'), limit.size());
    const Text hasSameLength = U"'0' <= substr(#, " + InDigits(digits) +
                               U", 1) <= '9' and not '0' <= substr(#, " + InDigits(digits + 1) +
                               U", 1) <= '9'";
    if (!text.HasRows(U"# ~= '' and not (" + hasSameLength + U')', texts)) return;
    if (its.mustBeLoaded) throw LikelyMistake(sentence, AdviseLoading(text, value));
    // Codes are ordered by their characters, as in zip < '1' for 01067 or account >= '44' for 445100, unless
    // some are numbers of this size. Numbers are only texts if they are codes, or if there are others.
    const bool mayBeCodes =
        !its.HaveUnits() && (text.HasRows(U"'00' <= # < '0:'", texts) ||
                             !text.HasRows(texts + U" ~= '' and missing(" + number + U')'));
    if (mayBeCodes && !text.HasRows(hasNumber + number + U" < 1" + Text(digits, U'0'))) return;
  }
  constexpr TextView kIsVersion = U"index(substr(#, index(#, '.') + 1), '.') > 0";  // 1.10.2
  if (!hasLimit && text.HasRows(kIsVersion, texts)) return;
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

// code = code + 1 beside 0104, and code = 104 unless other codes have three characters. If all have four,
// also code = '104'.
void CheckKeepsZeros(const AnalyzedText& text, const KnownColumn& column, const Node& value) {
  const Text name = NameLiteral(column), code(WithoutQuotes(text.Whole(text.SourceOf(value))));
  const bool isNumber = !code.empty() && std::ranges::all_of(code, IsAsciiDigit);
  if ((value.isText && !isNumber) || IsMissingLiteral(value)) return;
  if (!text.HasRows(U"'00' <= # < '0:'", name)) return;
  const auto length = static_cast<std::size_t>(column.length);
  Text instead = U"substr(put(1" + Text(length, U'0') + U" + (" + Text(text.Whole(value)) + U"), " +
                 InDigits(length + 1) + U".), 2)";
  if (isNumber) {
    std::size_t digits = code.size();
    const auto has = [&](TextView operation) {
      return text.HasRows(U"# ~= '' and length(#)" + Text(operation) + InDigits(digits), name);
    };
    if (has(U" = ")) return;
    while (digits < length && !has(U" = ")) ++digits;
    if (value.isText && has(U" ~= ")) return;
    instead = InQuotes(Text(digits - code.size(), U'0') + code);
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
  if (!its.HaveUnits()) return Text(value);
  const Text written(value), unit = InQuotes(its.unit), begin = InDigits(its.prefix.size() + 1),
                             size = U", index(" + written + U" || " + unit + U", " + unit + U") - " + begin;
  return U"substr(" + written + U", " + begin + (its.unit.empty() ? U"" : size) + U')';
}

Text ToNumber(TextView value, const TextValues& its) { return WithoutUnit(value, its) + U" + 0"; }

bool IsMissingLiteral(const Node& node) { return node.kind == Node::Number && IsMissing(node.number); }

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
  for (const auto& [date, compared] : BothOrders(node)) {
    if (text.HasDates(*date))
      CheckYears(text, *compared, text.Replace(*date, U"year(" + Text(text.Whole(*date)) + U')'));
    CheckIsDate(text, *date, *compared);
  }
  CheckOrder(text, node);
  const Node &first = *node.arguments[0], &second = *node.arguments[1];
  const bool areLiterals = IsLiteral(first) && IsLiteral(second), isMixed = first.isText != second.isText;
  for (const Node* const side : {&first, &second}) {
    if ((isMixed || areLiterals) && side->kind == Node::Text) CheckNameInQuotes(text, *side);
  }
  if (!isMixed) return;
  const Node &ofText = first.isText ? first : second, &ofNumber = first.isText ? second : first;
  if (areLiterals)
    throw LikelyMistake(U"There is no column ", text.Source().encoding.Decode(ofText.text), U".");
  if (const Node* const literal = text.TextLiteral(ofText))
    return CheckLiteral(text, ofNumber, literal->text);
  const TextValues& its = text.TextsOf(ofText);
  if (its.areMissing) return;
  if (text.HasDates(ofNumber)) RefuseDateWithText(text, ofNumber, ofText);
  if (!text.ColumnOf(ofText)) return;
  const bool isQuotable = text.IsConstant(ofNumber) && !IsOrder(node);  // also 25-34
  if (isQuotable && IsMissingLiteral(ofNumber)) RefuseMissingNumber(text, ofNumber);
  const bool areConverted = !its.areWords && !its.mustBeLoaded && !its.HaveUnits();
  if (!isQuotable && areConverted) return;
  RefuseNumber(text, ofText, std::vector(isQuotable ? 1 : 0, text.Whole(text.SourceOf(ofNumber))));
}

// region in (1 2)
void CheckMembership(const AnalyzedText& text, const Node& node) {
  if (!IsList(node)) return;
  const Node& value = *node.arguments[0];
  if (value.kind == Node::Text) return CheckNameInQuotes(text, value);
  for (const Constant& constant : text.Parsed().tree.lists[static_cast<std::size_t>(node.constant)]) {
    const auto* const each = std::get_if<std::string>(&constant);
    if (value.isText && text.ColumnOf(value) && !each && !text.TextsOf(value).areMissing)
      RefuseNumber(text, value, ReadList(text.Spelling(node)));
    if (!value.isText && each) CheckLiteral(text, value, *each);
  }
}

void CheckAssignment(const AnalyzedText& text, const Statement& statement) {
  const Node &target = *statement.target, &value = *statement.value;
  CheckIsDate(text, target, value);
  CheckWrittenText(text, value, target.isText && text.ColumnOf(target));
  if (text.Source().isStored && target.isText && IsMissingLiteral(value)) RefuseMissingNumber(text, value);
  CheckAssignedDate(text, target, value);
  if (!target.isText && text.IsNew() && text.TextsOf(value).areMisread)  // 12.700, which would become 12.7
    throw LikelyMistake(U"\"", text.Whole(value), U"\" contains texts that aren't numbers. ",
                        AdviseLoading(text, value));
  const KnownColumn* const column = text.ColumnOf(target);
  for (const KnownColumn& each : text.Source().columns) {
    const auto isIt = [&](const Symbol* member) { return member->name == each.name; };
    const bool isTarget =
        &each == column || (target.array && std::ranges::any_of(target.array->members, isIt));
    if (isTarget && each.isText && text.Source().purpose == Purpose::Update)
      CheckKeepsZeros(text, each, value);
  }
  if (!column) return;
  CheckPoint(text, target, value);
  const Node* const literal = text.TextLiteral(value);
  if (literal && !column->isText) CheckLiteral(text, target, literal->text);
}

// start = end; end = start, and low = min(low, high); high = max(low, high)
void CheckSwap(const AnalyzedText& text) {
  const auto reads = [](const Statement& each, const Statement& other) {
    return HasPart(*each.value, [&](const Node& part) { return part.symbol == other.target->symbol; });
  };
  const auto isOther = [](const Node& part) {
    return part.kind != Node::Variable && !Is(part, Opcode::Minimum, Opcode::Maximum);
  };
  const auto isPart = [&](const Statement& each) {
    return each.kind == Statement::Assign && text.ColumnOf(*each.target) && !HasPart(*each.value, isOther);
  };
  const std::vector<Statement>& statements = text.Statements();
  for (std::size_t i = 1; i < statements.size(); ++i) {
    const Statement &before = statements[i - 1], &each = statements[i];
    const bool isSwap = isPart(before) && isPart(each) && before.value->kind == each.value->kind &&
                        before.target->symbol != each.target->symbol && reads(before, each) &&
                        reads(each, before);
    if (!isSwap) continue;
    const Text first(text.Spelling(*before.target));
    Text old = U"old";
    while (text.Parsed().symbols.Find(old)) old += U'_';
    const std::size_t begin = before.target->position;
    std::vector<Correction> corrections{{begin, begin, old + U" = " + first + U"; "}};
    VisitOperands(*each.value, [&](const Node& part) {
      if (part.symbol == before.target->symbol) corrections.push_back(text.Replace(part, old));
      return true;
    });
    throw LikelyMistake(first, U" already has its new value there. Write: ",
                        text.WithAll(std::move(corrections)));
  }
}

}  // namespace zolt::programs
