// Finds numbers that may have another unit than the values beside them: vat > 5, where 5% is 0.05.
#include <cmath>
#include <regex>

#include "host/api/formats.h"
#include "row_language/checks/checks.h"

namespace zolt::programs {
namespace {

// Whether a value is the difference of two times, in seconds.
bool IsDuration(const AnalyzedText& text, const Node& value) {
  const Node& source = text.SourceOf(value);
  const auto& [first, second, third] = source.arguments;
  if (Is(source, Opcode::Absolute)) return IsDuration(text, *first);
  return Is(source, Opcode::Subtract) && !text.HasDates(source) &&
         std::max(text.DatesOf(*first), text.DatesOf(*second)) == DateKind::DateTimes;
}

}  // namespace

Note NoteOnNumber(const AnalyzedText& text, const Node& value, const Text& in, TextView written) {
  static const std::regex kThousands(R"(-?[1-9]\d{0,2}\.\d\d0)");
  const Text digits(WithoutQuotes(written)), size = U"abs(" + in + U')', times = U" * abs(" + digits + U')';
  const double number = std::abs(TextToNumber(digits).value_or(0));
  if (in.empty() || number == 0) return {};
  if (std::regex_match(ToUtf8(digits.substr(0, 10)), kThousands))
    return {.sentence = digits + U" has decimals. Write thousands without a point.",
            .rows = size + U" >= 1000",
            .unless = U"abs(" + in + U" - round(" + in + U", 0.01)) > 0.0001"};
  const KnownColumn* const column = text.ColumnOf(value);
  const Text all = U"All values of " + Text(text.Whole(value)) + U" are much ";
  if (column && column->isPercentage && number > 1)
    return {.sentence = all + U"smaller than " + digits + U". Write 5% as 0.05.",
            .rows = size + U" > 0",
            .unless = size + U" >= 0.25" + times};             // few percentages are above 100%
  if (number >= 300 && std::fmod(number, 60) == 0) return {};  // whole minutes; 60 rather means days
  if (IsDuration(text, value))
    return {.sentence = all + U"larger than " + digits + U". Write 8 hours as 8 * 3600 seconds.",
            .rows = size + U" > 0",
            .unless = U"0 < " + size + U" <= 15" + times};
  if (text.DatesOf(value) != DateKind::DateTimes) return {};
  Text haveSeconds = U"0";
  for (const KnownColumn& each : text.Source().columns) {
    if (each.hasTimes && text.Parsed().symbols.Find(each.name)->isRead)
      haveSeconds += U" or mod(" + NameLiteral(each.name) + U", 60) > 0";
  }
  return {.sentence = U"Times are in seconds: write 7 days as 7 * 86400.",
          .rows = U"not missing(" + in + U')',
          .unless = haveSeconds};
}

Note NoteOnTerms(const AnalyzedText& text, const Node& value) {
  Note found;
  const auto meet = [&](const Node& term, const Node& number) {
    if (number.kind == Node::Number && found.rows.empty())
      found = NoteOnNumber(text, term, text.InClauses(term), text.Whole(number));
  };
  VisitOperands(value, [&](const Node& part) {
    const Node *const first = part.arguments[0], *const second = part.arguments[1];
    const auto meetSecond = [&](const Node& factor) {
      meet(factor, *second);
      return IsProduct(factor);
    };
    if (Is(part, Opcode::Divide) && second->number == 100) VisitOperands(*first, meetSecond);
    if (IsSum(part)) meet(*first, *second);
    if (IsSum(part)) meet(*second, *first);
    return !IsComparison(part);
  });
  return found;
}

}  // namespace zolt::programs
