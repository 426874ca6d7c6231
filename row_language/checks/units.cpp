// Finds numbers that may have another unit than the values beside them: vat > 5, where 5% is 0.05.
#include <cmath>
#include <regex>

#include "host/api/formats.h"
#include "row_language/checks/checks.h"

namespace zolt::programs {
namespace {

// Whether a value is the difference of two times, in seconds.
bool IsDuration(const AnalyzedText& text, const Node& value) {
  const Node &source = text.SourceOf(value),
             &difference = Is(source, Opcode::Absolute) ? *source.arguments[0] : source;
  const auto areTimes = [&](const Node* each) { return text.DatesOf(*each) == DateKind::DateTimes; };
  return Is(difference, Opcode::Subtract) && !text.HasDates(difference) &&
         (areTimes(difference.arguments[0]) || areTimes(difference.arguments[1]));
}

}  // namespace

Note NoteOnNumber(const AnalyzedText& text, const Node& value, const Text& in, TextView written,
                  const Node* others) {
  constexpr double kMinutes = 300;  // ordered + 60 rather means days than a minute
  static const std::regex kThousands(R"(-?[1-9]\d{0,2}\.\d\d0)");
  const double number = TextToNumber(WithoutQuotes(written)).value_or(0);
  const Text size = U"abs(" + in + U')';
  if (std::regex_match(ToUtf8(written.substr(0, 10)), kThousands))
    return {.sentence = Text(written) + U" has decimals. Write thousands without a point.",
            .rows = size + U" >= 1000",
            .unless = U"abs(" + in + U" - round(" + in + U", 0.01)) > 0.0001"};
  const auto times = [&](double factor) { return FromAscii(NumberToText(std::abs(number) * factor, 15)); };
  const KnownColumn* const column = text.ColumnOf(value);
  if (column && column->isPercentage && std::abs(number) > 1)
    return {.sentence = U"All values of " + column->name + U" are much smaller than " + Text(written) +
                        U". Write 5% as 0.05.",
            .rows = size + U" > 0",
            .unless = size + U" >= " + times(0.25)};  // few percentages are above 100%
  if (IsDuration(text, value) && number != 0)
    return {.sentence = U"All values of " + Text(text.Whole(value)) + U" are much larger than " +
                        Text(written) + U". Write 8 hours as 8 * 3600 seconds.",
            .rows = size + U" > " + times(15),
            .unless = U"0 < " + size + U" <= " + times(15)};
  const auto areTimes = [&](const Node& each) { return text.DatesOf(each) == DateKind::DateTimes; };
  const bool areMinutes = std::abs(number) >= kMinutes && std::fmod(number, 60) == 0;
  if (!areTimes(value) || number == 0 || areMinutes) return {};
  const auto haveSeconds = [](const Text& each) { return U"mod(" + each + U", 60) > 0"; };
  return {.sentence = U"Times are in seconds: write 7 days as 7 * 86400.",
          .rows = U"not missing(" + in + U')',
          .unless = haveSeconds(in) +
                    (others && areTimes(*others) ? U" or " + haveSeconds(text.InClauses(*others)) : U"")};
}

Note NoteOnTerms(const AnalyzedText& text, const Node& value, const Node* others) {
  Note found;
  const auto meet = [&](const Node& term, const Node& number) {
    const Text in = text.InClauses(term);
    if (number.kind == Node::Number && !in.empty() && found.rows.empty())
      found = NoteOnNumber(text, term, in, text.Whole(number), others);
  };
  VisitOperands(value, [&](const Node& part) {
    const Node *const first = part.arguments[0], *const second = part.arguments[1];
    if (IsSum(part)) meet(*first, *second), meet(*second, *first);
    if (Is(part, Opcode::Divide) && second->number == 100)
      VisitOperands(*first, [&](const Node& factor) { return meet(factor, *second), IsProduct(factor); });
    return !IsComparison(part);
  });
  return found;
}

}  // namespace zolt::programs
