// Notes about texts that are compared with constants in another form: with other capitals, or by their
// characters although the numbers, times or dates in them are meant.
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

// Whether a text has a digit at this place, the first of which is 1.
Text HasDigit(const Text& value, std::size_t place) {
  return U"'0' <= substr(" + value + U", " + InDigits(place) + U", 1) <= '9'";
}

// The whole seconds of a text such as 9:05, 1:45 PM or -0:30:15. Missing for others.
constexpr TextView kSeconds =
    U"((1 - 2 * (# < '0')) * (abs(substr(#, 1, index(#, ':') - 1) + 0) * 3600 + substr(#, index(#, ':') + 1, "
    U"2) * 60 + max(substr(#, index(#, ':') + 4, 2) * (substr(#, index(#, ':') + 3, 1) = ':'), 0)) + 43200 * "
    U"((index(upper(#), 'P') > 0) - (index(upper(#), 'M') > 0 and substr(#, 1, 2) = '12')))";

// The value with so many digits before its colon.
Text WithZeros(TextView value, std::size_t digits) {
  return Fill(U"(substr(" + InQuotes(Text(digits - 1, U'0')) + U", index(#, ':') - 1) || #)", value);
}
// Whether zeros aren't enough to compare texts as times.
Text HasOtherOrder(std::size_t digits) {
  return U"('' < # < '0' or index(upper(#), 'M') > 0 or index(#, ':') > " + InDigits(digits + 1) + U')';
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
  const Text timeA = Fill(kSeconds, a), timeB = Fill(kSeconds, b), isNumber = U"'0' <= # < ':' and ";
  notes.push_back({.sentence = Text(kAsTimes) + U" Write: " +
                               text.WithAll({text.Replace(*first, WithZeros(text.Whole(*first), 2)),
                                             text.Replace(*second, WithZeros(text.Whole(*second), 2))}),
                   .rows = U"not missing(" + timeA + U") and not missing(" + timeB + U") and (" + a + U" < " +
                           b + U") ~= (" + timeA + U" < " + timeB + U')',
                   .without = Fill(HasOtherOrder(2), a) + U" or " + Fill(HasOtherOrder(2), b),
                   .refusal = Note::OfAll});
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
  // Whether the constant is a time such as 09:05 or 9:05:30, whose characters have its order.
  bool IsUsual() const { return time && time->colons > 0 && !time->hasHalf && time->seconds >= 0; }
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

// city = 'bonn', pay <> 'out' and pay not in ('out'), if the table has only Bonn and Out, and done <> 'y'
// beside yes and no
void NoteAbsent(const AnalyzedText& text, const std::vector<ComparedText>& all, const ComparedText& its,
                std::vector<Note>& notes) {
  if (its.IsOrdered()) return;
  const Text lower = FoldCase(its.constant);
  bool isOnly = true;
  for (const ComparedText& other : all) {
    if (&other == &its || other.name != its.name) continue;
    if (FoldCase(other.constant) == lower) return;  // status in ('paid' 'Paid')
    isOnly = false;
  }
  const bool isNegative = IsNegated(text, *its.node) != Is(*its.node, Opcode::IsUnequal);
  const Text value = text.InClauses(*its.value), constant = InQuotes(its.constant), folded = InQuotes(lower),
             sentence = Text(its.name) + U" is never " + constant +
                        (isNegative && isOnly ? U", so this leaves out no row." : U"."),
             hasIt = U"lower" + value + U" = " + folded;
  const Node& inner = Is(*its.value, Opcode::Lower, Opcode::Upper) ? *its.value->arguments[0] : *its.value;
  const SourceRange place = its.IsInList() ? SourceRange{its.node->position, its.all.end} : its.place;
  const Text constants(text.Written().substr(place.begin, place.end - place.begin));
  notes.push_back(
      {.sentence = sentence + U" To ignore capitals, write: " +
                   text.WithAll({text.Replace(*its.value, U"lower(" + Text(text.Whole(inner)) + U')'),
                                 {place.begin, place.end, FoldCase(constants)}}),
       .rows = value + U" = " + constant,
       .others = hasIt,
       .isAbsent = true,
       .told = isNegative             ? Note::Always
               : isOnly && its.isOnly ? Note::WhenCounting
                                      : Note::WhenReading,
       .refusal = Note::OfChanges});
  if (!isNegative || !isOnly) return;
  Note note{.sentence = sentence,
            .rows = value + U" = " + constant,
            .others = Fill(U"# ~= '' and (index(lower(#), " + folded + U") = 1 or index(" + folded +
                               U", trim(lower(#))) = 1)",
                           value),
            .without = hasIt,
            .isAbsent = true,
            .refusal = Note::OfChanges};
  notes.push_back(note);
  if (!text.Clause()) return;
  note.others.clear();  // city <> 'Osslo', which may also be intended
  note.refusal = Note::OfPurges;
  notes.push_back(std::move(note));
}

// A note about rows in which characters decide otherwise than meant. In its clauses, # stands for the value.
struct OrderNote : Note {
  Text wrong;  // a clause for these rows; `rows` may be one that is quick and tells whether there can be any
  bool isUnclear = false;  // whether other comparisons can't make up for it, as for months such as 9/87
};

constexpr TextView kIsTime = U"(index(#, ':') > 0 and '0' <= substr(#, index(#, ':') + 1, 1) <= '9')";

// class >= '10a' beside 9b, week < 'Week 2' beside Week 10, quarter > 'Q4 2023' beside Q1 2024
void NoteNumbers(const ComparedText& its, std::vector<OrderNote>& notes) {
  constexpr TextView kDigits = U"0123456789";
  const Text constant = InQuotes(its.constant);
  for (std::size_t begin = 0, end = 0;
       (begin = its.constant.find_first_of(kDigits, end)) < its.constant.size();) {
    end = std::min(its.constant.find_first_not_of(kDigits, begin), its.constant.size());
    if (its.time && begin > 0 && its.constant[begin - 1] == U':') continue;  // minutes have two digits
    const Text before(its.constant.substr(0, begin)), number(its.constant.substr(begin, end - begin)),
        // Decimals have the order of their characters, unlike 1.9 and 1.10.2.
        isVersion = before.ends_with(U'.') ? U" and index(substr(#, index(#, '.') + 1), '.') > 0" : U"",
        isAlike = InQuotes(before + U'0') + U" <= # < " + InQuotes(before + U':') + isVersion +
                  (its.time ? U" and not " + Text(kIsTime) : Text()) + U" and ",
        isLong = U'(' + HasDigit(U"#", end) + U" and " + HasDigit(U"#", end + 1) + U')';
    const std::size_t next = its.constant.find_first_of(kDigits, end);
    const bool isFollowed = next < its.constant.size() && its.constant[next - 1] != U'.' && !its.time;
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
                      .without = mayBeCode ? U"'00' <= # < '0:' and not " + Text(kIsTime) : U"",
                      .refusal = Note::OfChanges},
                     rows + U')',
                     begin == 0 && isFollowed});
  }
}

// The condition with as many digits before all colons: '07:30' <= (substr('0', index(opens, ':') - 1) ||
// opens)
Text WithZeros(const AnalyzedText& text, const std::vector<ComparedText>& all, const ComparedText& first,
               std::size_t digits) {
  constexpr int kHour = 3600;
  const auto write = [](int number, std::size_t width) {
    const Text written = InDigits(number);
    return Text(width - std::min(written.size(), width), U'0') + written;
  };
  std::vector<Correction> corrections;
  for (const ComparedText& its : all) {
    if (its.name != first.name || !its.time || !its.IsOrdered()) continue;
    const int seconds = std::abs(its.time->seconds);
    const Text hour = (its.time->seconds < 0 ? U"-" : U"") + write(seconds / kHour, digits),
               rest = its.IsUsual() ? Text(its.constant.substr(its.constant.find(U':')))
                                    : U':' + write(seconds % kHour / 60, 2);
    corrections.push_back({its.place.begin, its.place.end, InQuotes(hour + rest)});
    corrections.push_back(text.Replace(*its.value, WithZeros(its.name, digits)));
  }
  return text.WithAll(std::move(corrections));
}

// opens < '9:30' beside 10:00, opens = '9:00' beside 09:00 or 9:00 AM
void NoteTimes(const AnalyzedText& text, const std::vector<ComparedText>& all, const ComparedText& its,
               std::vector<OrderNote>& notes) {
  if (!its.time || (its.time->IsNumber() && !its.IsOrdered())) return;
  const Text constant = InQuotes(its.constant), time(kSeconds), limit = InDigits(its.time->seconds),
             sign = its.IsBegin() ? U" < " : U" > ",
             whole = InQuotes(Text(its.constant.substr(0, its.constant.find(U'.'))) + U'.'),  // of 1:59.75
      hasOtherForm = U"index(#, ':') > 0" +
                     (its.IsUsual() ? U" and (index(#, ':') ~= " + InDigits(its.constant.find(U':') + 1) +
                                          U" or length(#) ~= " + InDigits(its.constant.size()) + U')'
                                    : Text()),
             isWrong = its.IsOrdered() ? U"(# " + sign + constant + U") ~= (" + time + sign + limit +
                                             U") and index(#, " + whole + U") ~= 1"
                                       : U"# ~= " + constant,
             isOther = U"not missing(" + time + U") and " + isWrong;
  const OrderNote otherForm{
      {.sentence = U"Some times in " + Text(its.name) + U" are written in another way than " +
                   (its.IsOrdered() ? Text(U"in the condition") : constant) +
                   U". Write them in the same way.",
       .rows = hasOtherForm,
       .without = its.IsOrdered() ? Text() : U"# = " + constant,
       .refusal = Note::OfAll},
      time + U" = " + limit + U" and " + isWrong};
  if (its.time->colons == 2) {  // '00:01:30' beside 01:39, which may be minutes
    notes.push_back(otherForm);
    notes.back().wrong.clear();
    notes.back().rows = U"index(#, ':') > 0 and index(substr(#, index(#, ':') + 1), ':') = 0";
  }
  if (!its.IsOrdered()) return notes.push_back(otherForm);
  // Zeros before them are enough if all are written like the constant otherwise.
  const std::size_t rest = its.IsUsual() ? its.constant.size() - its.constant.find(U':') : 3;
  for (const std::size_t digits : {2, 5}) {
    notes.push_back({{.sentence = Text(kAsTimes) + U" Write: " + WithZeros(text, all, its, digits),
                      .rows = hasOtherForm,
                      .without = U"not missing(" + time + U") and (" + HasOtherOrder(digits) +
                                 U" or length(#) >= index(#, ':') + " + InDigits(rest) + U')',
                      .refusal = Note::OfAll},
                     isOther});
  }
  notes.push_back(otherForm);
  notes.push_back({{.sentence = Text(kAsTimes), .rows = hasOtherForm, .refusal = Note::OfAll}, isOther});
}

// due > '2024-06-16' beside `unknown`
void NoteWords(const AnalyzedText& text, const std::vector<ComparedText>& all, const ComparedText& its,
               std::vector<OrderNote>& notes) {
  // if due = 'unknown' then ...; else if due > '2024-06-16' then ...
  const bool mayBeKnown = !text.Clause() && std::ranges::count(all, its.name, &ComparedText::name) > 1;
  const auto [ifLess, ifEqual, ifGreater] = AcceptedOrders(*its.node, its.isReversed);
  const bool isNegated = IsNegated(text, *its.node);
  if (mayBeKnown || ifGreater == isNegated || !IsAsciiDigit(its.constant.front())) return;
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
             first = Fill(U"substr(#, 1, " + InDigits(its.constant.size()) + U')', its.name);
  notes.push_back({{.sentence = U"Some texts begin with " + constant +
                                U", but aren't equal to it. For all of them, write: " +
                                text.With(text.Replace(*its.value, first))},
                   constant + U" < # < " + InQuotes(Text(its.constant) + U'U')});  // behind a blank or T
}

// Whether two constants select all texts that begin with the first one: 'DE1' <= code < 'DE2'
bool SelectBeginnings(const std::vector<ComparedText>& all, const ComparedText& its) {
  return std::ranges::any_of(all, [&](const ComparedText& other) {
    const auto isNext = [](const ComparedText& first, const ComparedText& second) {
      Text next(first.constant);
      ++next.back();
      return next == second.constant;
    };
    return its.IsBegin() && other.IsBegin() && other.name == its.name &&
           (isNext(its, other) || isNext(other, its));
  });
}

// For each comparison, a clause for the rows in which its characters decide otherwise than meant.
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

void AddOr(Text& all, const Text& clause) {
  const Text part = U'(' + clause + U')';
  if (!clause.empty() && all.find(part) == all.npos) all += (all.empty() ? U"" : U" or ") + part;
}

}  // namespace

void NoteOrderOfTexts(const AnalyzedText& text, std::vector<Note>& notes) {
  constexpr std::size_t kMost = 8;  // comparisons that each note can repeat
  for (const Node& node : text.Nodes()) NoteColumns(text, node, notes);
  std::vector<ComparedText> all = FindComparedTexts(text);
  if (all.size() > kMost) std::erase_if(all, [](const ComparedText& its) { return !its.IsOrdered(); });
  Wrong wrong;
  std::map<TextView, Wrong> ofSame;  // by the compared value
  // Notes with the same sentence about a condition are one, since each would repeat all of it.
  std::vector<std::pair<const ComparedText*, OrderNote>> found;
  for (const ComparedText& its : all) {
    NoteAbsent(text, all, its, notes);
    std::vector<OrderNote> own;
    NoteTimes(text, all, its, own);
    NoteBeginnings(text, its, own);
    if (its.IsOrdered()) NoteWords(text, all, its, own);
    if (its.IsOrdered() && !ReadDay(its.constant) && !SelectBeginnings(all, its)) NoteNumbers(its, own);
    for (OrderNote& note : own) {
      for (Text* const clause : {&note.rows, &note.others, &note.without, &note.wrong})
        *clause = Fill(*clause, text.InClauses(*its.value));
      AddOr(wrong[its.node], note.wrong);
      AddOr(ofSame[its.name][its.node], note.wrong);
      const auto known = std::ranges::find_if(found, [&](const auto& other) {
        return &ConditionWith(text, *other.first->node) == &ConditionWith(text, *its.node) &&
               other.second.sentence == note.sentence && other.second.others == note.others &&
               other.second.without == note.without && other.second.wrong.empty() == note.wrong.empty();
      });
      OrderNote& merged = known == found.end()
                              ? found.emplace_back(&its, OrderNote{note, {}, note.isUnclear}).second
                              : known->second;
      if (known != found.end()) AddOr(merged.rows, note.rows);
      AddOr(merged.wrong, note.wrong);
    }
  }
  for (auto& [its, note] : found) {
    // Ranges such as '10a' <= class <= '10b' are right although 9b isn't less than '10a'.
    const Node& condition = ConditionWith(text, *its->node);
    const bool isAlone = &condition == its->node || all.size() > kMost || note.isUnclear;
    const Text written = isAlone ? Text() : text.InClauses(condition);
    if (!written.empty() && !note.wrong.empty())
      note.wrong = U'(' + note.wrong + U") and (" + written + U" ~= " + Meant(text, condition, wrong) +
                   U" or " + written + U" ~= " + Meant(text, condition, ofSame[its->name]) + U')';
    if (!note.wrong.empty()) (note.rows.empty() ? note.rows : note.others) = note.wrong;
    notes.push_back(std::move(note));
  }
}

}  // namespace zolt::programs
