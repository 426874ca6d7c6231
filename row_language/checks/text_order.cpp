// Notes about texts that are compared by their characters, although the numbers, times or dates in them are
// meant.
#include <algorithm>
#include <cstdlib>
#include <map>
#include <optional>

#include "row_language/checks/checks.h"

namespace zolt::programs {
namespace {

constexpr TextView kByCharacters =
                       U"Texts are compared by their characters, not by numbers in them, so 10 is less than "
                       U"9, and Q1 2024 less than Q4 2023.",
                   kAsTimes = U"Texts are compared by their characters, so 10:00 is less than 9:05.";

Text Write(auto number) { return FromAscii(std::to_string(number)); }

// Whether a text has a digit at this place, the first of which is 1.
Text HasDigit(const Text& value, std::size_t place) {
  return U"'0' <= substr(" + value + U", " + Write(place) + U", 1) <= '9'";
}

// start > stop beside 9:30 and 10:15, paid > ordered beside 13.06.2024 and 2024-05-02
void NoteColumns(const AnalyzedText& text, const Node& node, std::vector<Note>& notes) {
  constexpr std::size_t kLongest = 4;  // as years
  if (!IsOrder(node)) return;
  const auto& [first, second, third] = node.arguments;
  const Text a = text.InClauses(*first), b = text.InClauses(*second);
  const bool areTexts =
      first->isText && second->isText && !text.IsConstant(*first) && !text.IsConstant(*second);
  if (!areTexts || a.empty() || b.empty()) return;
  const auto isLongerAndLess = [](const Text& longer, const Text& other) {
    Text any;
    for (std::size_t place = 2; place <= kLongest; ++place)
      any += (place > 2 ? U" or " : U"(") + HasDigit(longer, place - 1) + U" and " + HasDigit(longer, place) +
             U" and not " + HasDigit(other, place);
    return any + U") and " + longer + U" < " + other;
  };
  const Text isNumber = U"'0' <= # < ':' and ";
  notes.push_back({.sentence = Text(kByCharacters),
                   .rows = Fill(isNumber, a) + Fill(isNumber, b) + U'(' + isLongerAndLess(a, b) + U" or " +
                           isLongerAndLess(b, a) + U')',
                   .refusal = Note::OfChanges});
}

// A text that is compared with a constant in quotes.
struct ComparedText : ComparedConstant {
  TextView name, constant;  // without parentheses and quotes
  std::optional<WrittenTime> time;

  // Whether the order is that of < and >=, for which texts that begin with the constant aren't below it.
  bool IsBegin() const {
    const auto [ifLess, ifEqual, ifGreater] = AcceptedOrders(*node, isReversed);
    return IsOrdered() && ifLess != ifEqual;
  }
};

std::vector<ComparedText> FindComparedTexts(const AnalyzedText& text) {
  std::vector<ComparedText> found;
  for (const ComparedConstant& its : FindComparedConstants(text)) {
    const TextView constant = WithoutQuotes(its.written);
    const bool isIt = its.value->isText && IsQuoted(its.written) && !constant.empty() &&
                      constant.find_first_of(U"'\"#") == constant.npos && !text.InClauses(*its.value).empty();
    if (isIt) found.push_back({its, text.Whole(*its.value), constant, ReadTime(constant)});
  }
  return found;
}

// A note about rows in which characters decide otherwise than meant. In its clauses, # stands for the value.
struct OrderNote : Note {
  Text wrong;  // a clause for these rows; `rows` may be one that is quick and tells whether there can be any
};

// class >= '10a' beside 9b, week < 'Week 2' beside Week 10, quarter > 'Q4 2023' beside Q1 2024
void NoteNumbers(const ComparedText& its, std::vector<OrderNote>& notes) {
  constexpr TextView kDigits = U"0123456789";
  const Text constant = InQuotes(its.constant);
  for (std::size_t begin = 0, end = 0;
       (begin = its.constant.find_first_of(kDigits, end)) < its.constant.size();) {
    end = std::min(its.constant.find_first_not_of(kDigits, begin), its.constant.size());
    // Decimals have the order of their characters, and minutes two digits.
    if (begin > 0 && (its.constant[begin - 1] == U'.' || its.constant[begin - 1] == U':')) continue;
    const Text before(its.constant.substr(0, begin)), number(its.constant.substr(begin, end - begin)),
        isAlike =
            InQuotes(before + U'0') + U" <= # < " + InQuotes(before + U':') + U" and index(#, ':') = 0 and ",
        isLong = U'(' + HasDigit(U"#", end) + U" and " + HasDigit(U"#", end + 1) + U')';
    const bool isNegative = before == U"-",  // -5 is less than -7
        isYear = before.find_first_of(kDigits) != before.npos && HasYear(number);
    // Codes are ordered by their characters, as in account < '45' for 445100 and zip < '1' for 01067.
    const bool mayBeginCodes = end == its.constant.size() && !isNegative && !isYear,
               mayBeCode = begin == 0 && (!its.time || its.time->IsNumber());
    Text rows = isAlike + U"(# < " + constant + U" and " + isLong;
    if (end > begin + 1) rows += U" or # > " + constant + U" and not " + HasDigit(U"#", end);
    if (isNegative) rows = isAlike + U"(# ~= " + constant;
    if (isYear)
      rows = U"(not (" + InQuotes(before) + U" <= # < " + InQuotes(before + U':') + U") and " +
             HasDigit(U"#", end) + U" and index(#, " + InQuotes(number) + U") = 0";
    notes.push_back({{.sentence = Text(kByCharacters),
                      .others = mayBeginCodes ? isAlike + U"not " + isLong : U"",
                      .without = mayBeCode ? U"'00' <= # < '0:' and index(#, ':') = 0" : U"",
                      .refusal = Note::OfChanges},
                     rows + U')'});
  }
}

// The seconds of a text such as 9:05, 1:45 PM or -0:30:15. Missing for others.
constexpr TextView kSeconds =
    U"((1 - 2 * (# < '0')) * (abs(substr(#, 1, index(#, ':') - 1) + 0) * 3600 + substr(#, index(#, ':') + 1, "
    U"2) * 60 + max(substr(#, index(#, ':') + 4, 2) + 0, 0)) + 43200 * ((index(upper(#), 'P') > 0) - "
    U"(index(upper(#), 'M') > 0 and substr(#, 1, 2) = '12')))";

// The condition with as many digits before all colons: '07:30' <= substr('00' || opens, index(opens, ':'))
Text WithZeros(const AnalyzedText& text, const std::vector<ComparedText>& all, const ComparedText& first) {
  constexpr int kHour = 3600, kWithSeconds = 8, kLeast = 2, kMost = 5;
  const int length = TextLength(*first.value),
            digits = std::clamp(length - (length < kWithSeconds ? 3 : 6), kLeast, kMost);
  std::vector<Correction> corrections;
  for (const ComparedText& its : all) {
    if (its.name != first.name || !its.time || !its.IsOrdered()) continue;
    const auto write = [](int number, int width) {
      const Text written = Write(number);
      return Text(static_cast<std::size_t>(std::max(width - static_cast<int>(written.size()), 0)), U'0') +
             written;
    };
    const int seconds = std::abs(its.time->seconds);
    const Text hour = write(seconds / kHour, digits), minute = U':' + write(seconds % kHour / 60, 2),
               second = its.time->colons == 2 ? U':' + write(seconds % 60, 2) : Text();
    corrections.push_back({its.place.begin, its.place.end,
                           InQuotes((its.time->seconds < 0 ? U"-" : U"") + hour + minute + second)});
    corrections.push_back(text.Replace(
        *its.value, Fill(U"substr(" + InQuotes(write(0, digits)) + U" || #, index(#, ':'))", its.name)));
  }
  return text.WithAll(std::move(corrections));
}

Note NoteOtherForm(const ComparedText& its, const Text& rows) {
  const Text constant = InQuotes(its.constant);
  return {.sentence = U"Some times in " + Text(its.name) + U" are written in another way than " + constant +
                      U". Write it in the same way.",
          .rows = rows,
          .without = its.IsOrdered() ? Text() : U"# = " + constant,
          .refusal = Note::OfAll};
}

// opens < '9:30' beside 10:00, opens = '9:00' beside 09:00 or 9:00 AM
void NoteTimes(const AnalyzedText& text, const std::vector<ComparedText>& all, const ComparedText& its,
               std::vector<OrderNote>& notes) {
  if (!its.time || (its.time->IsNumber() && !its.IsOrdered())) return;
  const bool isUsual = its.time->colons > 0 && !its.time->hasHalf && its.time->seconds >= 0;
  const Text constant = InQuotes(its.constant), time(kSeconds), limit = Write(its.time->seconds),
             sign = its.IsBegin() ? U" < " : U" > ",
             hasOtherForm = U"index(#, ':') > 0" +
                            (isUsual ? U" and (index(#, ':') ~= " + Write(its.constant.find(U':') + 1) +
                                           U" or length(#) ~= " + Write(its.constant.size()) + U')'
                                     : Text()),
             isWrong = its.IsOrdered()
                           ? U"(# " + sign + constant + U") ~= (" + time + sign + limit + U") and index(#, " +
                                 InQuotes(Text(its.constant) + U'.') + U") ~= 1"
                           : U"# ~= " + constant,
             isOther = U"not missing(" + time + U") and " + time + U" ~= " + limit + U" and " + isWrong;
  notes.push_back({NoteOtherForm(its, hasOtherForm), time + U" = " + limit + U" and " + isWrong});
  if (!its.IsOrdered()) return;
  notes.push_back({{.sentence = Text(kAsTimes) + U" Write: " + WithZeros(text, all, its),
                    .rows = hasOtherForm,
                    .without = U"not missing(" + time + U") and (# < '0' or index(upper(#), 'M') > 0)",
                    .refusal = Note::OfAll},
                   isOther});
  notes.push_back({{.sentence = Text(kAsTimes), .rows = hasOtherForm, .refusal = Note::OfAll}, isOther});
}

// due > '2024-06-16' beside `unknown`
void NoteWords(const AnalyzedText& text, const ComparedText& its, std::vector<OrderNote>& notes) {
  const auto [ifLess, ifEqual, ifGreater] = AcceptedOrders(*its.node, its.isReversed);
  const bool isNegated = IsNegated(text, *its.node);
  if (!text.Clause() || ifGreater == isNegated || !IsAsciiDigit(its.constant.front())) return;
  const auto [begin, end] = text.RangeOf(*its.node);
  const Text areNumbers = U" and " + Text(its.name) + U" < ':'";
  notes.push_back(
      {{.sentence =
            U"Words are greater than " + InQuotes(its.constant) + U". To leave them out, " +
            (isNegated ? U"add:" + areNumbers
                       : U"write: " + text.WithAll({{begin, begin, U"("}, {end, end, areNumbers + U')'}})),
        .refusal = Note::OfChanges},
       U"# >= 'A' and not '0' <= substr(#, length(#)) <= '9'"});  // no code
}

// day <= '2024-03-31' beside 2024-03-31 10:00
void NoteBeginnings(const AnalyzedText& text, const ComparedText& its, std::vector<OrderNote>& notes) {
  const bool isDate = IsWholeDate(its.constant) || !ReadMonth(its.constant).first.empty();
  if (its.IsBegin() || !isDate) return;
  const Text constant = InQuotes(its.constant),
             first = Fill(U"substr(#, 1, " + Write(its.constant.size()) + U')', its.name);
  notes.push_back({{.sentence = U"Some texts begin with " + constant +
                                U", but aren't equal to it. For all of them, write: " +
                                text.With(text.Replace(*its.value, first))},
                   constant + U" < # < " + InQuotes(Text(its.constant) + U'U')});  // behind a blank or T
}

// Whether the constant ends a range of all texts that begin with another one: 'DE1' <= code < 'DE2'
bool EndsBeginnings(const std::vector<ComparedText>& all, const ComparedText& its) {
  return std::ranges::any_of(all, [&](const ComparedText& other) {
    Text next(other.constant);
    ++next.back();
    return its.IsBegin() && other.name == its.name && next == its.constant;
  });
}

// Conditions for rows in which comparisons are decided otherwise than meant.
using Wrong = std::map<const Node*, Text>;

// A condition as it is meant.
Text Meant(const AnalyzedText& text, const Node& condition, const Wrong& wrong) {
  const auto& [first, second, third] = condition.arguments;
  if (condition.kind == Node::Not) return U"(not " + Meant(text, *first, wrong) + U')';
  if (IsJoined(condition))
    return U'(' + Meant(text, *first, wrong) + (condition.kind == Node::And ? U" and " : U" or ") +
           Meant(text, *second, wrong) + U')';
  const auto found = wrong.find(&condition);
  const Text written = text.InClauses(condition);
  return found == wrong.end() ? written : U'(' + written + U" ~= (" + found->second + U"))";
}

}  // namespace

void NoteOrderOfTexts(const AnalyzedText& text, std::vector<Note>& notes) {
  for (const Node& node : text.Nodes()) NoteColumns(text, node, notes);
  const std::vector<ComparedText> all = FindComparedTexts(text);
  std::map<TextView, Wrong> wrong;  // by the compared value
  std::vector<std::pair<const ComparedText*, OrderNote>> found;
  for (const ComparedText& its : all) {
    const auto fill = [value = text.InClauses(*its.value)](std::initializer_list<Text*> clauses) {
      for (Text* const clause : clauses) *clause = Fill(*clause, value);
    };
    if (its.time && its.time->colons == 2) {  // '00:01:30' beside 01:39, which may be minutes
      Note& note = notes.emplace_back(
          NoteOtherForm(its, U"index(#, ':') > 0 and index(substr(#, index(#, ':') + 1), ':') = 0"));
      fill({&note.rows, &note.without});
    }
    std::vector<OrderNote> own;
    NoteTimes(text, all, its, own);
    NoteBeginnings(text, its, own);
    if (its.IsOrdered()) NoteWords(text, its, own);
    if (its.IsOrdered() && !ReadDay(its.constant) && !EndsBeginnings(all, its)) NoteNumbers(its, own);
    for (OrderNote& note : own) {
      fill({&note.rows, &note.others, &note.without, &note.wrong});
      Text& rows = wrong[its.name][its.node];
      rows += (rows.empty() ? U"(" : U" or (") + note.wrong + U')';
      found.emplace_back(&its, std::move(note));
    }
  }
  // Ranges such as '10a' <= class <= '10b' are right although 9b isn't less than '10a'.
  for (auto& [its, note] : found) {
    const Node& condition = ConditionWith(text, *its->node);
    const Text written = &condition == its->node ? Text() : text.InClauses(condition);
    if (!written.empty())
      note.wrong =
          U'(' + note.wrong + U") and " + written + U" ~= " + Meant(text, condition, wrong[its->name]);
    (note.rows.empty() ? note.rows : note.others) = note.wrong;
    notes.push_back(std::move(note));
  }
}

}  // namespace zolt::programs
