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

// The sign that stands for any characters in a pattern such as 'Ea%' or '*st'. Empty for other texts.
Text MarkOf(TextView constant) {
  constexpr TextView kAny = U"%*";
  const std::size_t begin = constant.find_first_not_of(kAny), end = constant.find_last_not_of(kAny) + 1;
  if (begin >= constant.size() || (begin == 0 && end == constant.size())) return {};
  return Text(1, begin > 0 ? constant.front() : constant.back());
}

// city = 'bonn', pay <> 'out' and pay not in ('out'), if the table has only Bonn and Out, city = 'Bo%', and
// done <> 'y' beside yes and no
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
  const bool isNegative = IsNegated(text, *its.node) != Is(*its.node, Opcode::IsUnequal),
             leavesOutNone = isNegative && isOnly;
  const Text value = text.InClauses(*its.value), constant = InQuotes(its.constant), folded = InQuotes(lower);
  Note note{.sentence = Text(its.name) + U" is never " + constant +
                        (leavesOutNone ? U", so this leaves out no row." : U"."),
            .rows = value + U" = " + constant,
            .isAbsent = true,
            .refusal = Note::OfChanges};
  const Node& inner = Is(*its.value, Opcode::Lower, Opcode::Upper) ? *its.value->arguments[0] : *its.value;
  const SourceRange place = its.IsInList() ? SourceRange{its.node->position, its.all.end} : its.place;
  const Text constants(text.Written().substr(place.begin, place.end - place.begin));
  Note& capitals = notes.emplace_back(note);
  capitals.sentence += U" To ignore capitals, write: " +
                       text.WithAll({text.Replace(*its.value, U"lower(" + Text(text.Whole(inner)) + U')'),
                                     {place.begin, place.end, FoldCase(constants)}});
  capitals.others = U"lower" + value + U" = " + folded;
  if (!isNegative) capitals.told = isOnly && its.isOnly ? Note::WhenCounting : Note::WhenReading;
  if (const Text mark = MarkOf(its.constant); !mark.empty()) {
    const Text instead = MatchPattern(text.Whole(*its.value), its.written, its.isNegated);
    note.sentence +=
        U" To search in a text, write" +
        (its.isOnly ? U": " + text.With({its.all.begin, its.all.end, instead}) : U' ' + instead + U'.');
    note.others = MatchPattern(value, its.written, false);
    note.without = U"index(" + value + U", " + InQuotes(mark) + U") > 0";  // 5% beside 10%, A* beside B*
    if (!isNegative) note.told = Note::WhenReading;
    return notes.push_back(std::move(note));
  }
  if (!leavesOutNone) return;
  note.without = capitals.others;
  note.others = Fill(
      U"# ~= '' and (index(lower(#), " + folded + U") = 1 or index(" + folded + U", trim(lower(#))) = 1)",
      value);
  notes.push_back(note);
  if (!text.Clause()) return;
  note.others.clear();  // city <> 'Osslo', which may also be intended
  note.refusal = Note::OfPurges;
  notes.push_back(std::move(note));
}

// The following notes are about rows in which characters decide otherwise than meant. In their clauses, #
// stands for the value.

// class >= '10a' beside 9b, week < 'Week 2' beside Week 10, quarter > 'Q4 2023' beside Q1 2024. Adds notes
// that hold whatever the other comparisons are, as for months such as 9/87, to `unclear`.
void NoteNumbers(const ComparedText& its, std::vector<Note>& notes, std::vector<Note>& unclear) {
  constexpr TextView kDigits = U"0123456789";
  const Text constant = InQuotes(its.constant);
  for (std::size_t begin = 0, end = 0;
       (begin = its.constant.find_first_of(kDigits, end)) < its.constant.size();) {
    end = std::min(its.constant.find_first_not_of(kDigits, begin), its.constant.size());
    const Text before(its.constant.substr(0, begin)), number(its.constant.substr(begin, end - begin)),
        // Decimals have the order of their characters, unlike 1.9 and 1.10.2.
        isVersion = before.ends_with(U'.') ? U" and index(substr(#, index(#, '.') + 1), '.') > 0" : U"",
        isTime = U"index(#, ':') > 0 and '0' <= substr(#, index(#, ':') + 1, 1) <= '9'",
        isAlike = InQuotes(before + U'0') + U" <= # < " + InQuotes(before + U':') + isVersion + U" and " +
                  (its.time ? U"not (" + isTime + U") and " : Text()),
        hasDigit = HasDigit(U"#", end), isLong = U'(' + hasDigit + U" and " + HasDigit(U"#", end + 1) + U')';
    const bool isYear = before.find_first_of(kDigits) != before.npos && HasYear(number);
    const std::size_t next = its.constant.find_first_of(kDigits, end);
    const bool isUnclear =
        begin == 0 && next < its.constant.size() && its.constant[next - 1] != U'.' && !its.time;
    // Codes are ordered by their characters, as in account < '45' for 445100 and zip < '1' for 01067.
    const bool mayBeginCodes = end == its.constant.size() && !isYear,
               mayBeCode = begin == 0 && (!its.time || its.time->IsNumber());
    (isUnclear ? unclear : notes)
        .push_back({.sentence = Text(kByCharacters),
                    .rows = isYear
                                ? U"not (" + InQuotes(before) + U" <= # < " + InQuotes(before + U':') +
                                      U") and " + hasDigit + U" and index(#, " + InQuotes(number) + U") = 0"
                                : isAlike + U"(# < " + constant + U" and " + isLong + U" or # > " + constant +
                                      U" and not " + hasDigit + U')',
                    .others = mayBeginCodes ? isAlike + U"not " + isLong : U"",
                    .without = mayBeCode ? U"'00' <= # < '0:'" : U"",
                    .refusal = Note::OfChanges});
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

Text HaveOtherForm(const ComparedText& its) {
  return U"Some times in " + Text(its.name) + U" are written in another way than " + InQuotes(its.constant) +
         U". Write them in the same way.";
}

// time < '00:01:30' beside 01:39, which may be minutes
void NoteMinutes(const AnalyzedText& text, const ComparedText& its, std::vector<Note>& notes) {
  if (!its.time || its.time->colons < 2) return;
  const Text value = text.InClauses(*its.value);
  notes.push_back({.sentence = HaveOtherForm(its),
                   .rows = Fill(U"index(#, ':') > 0 and index(substr(#, index(#, ':') + 1), ':') = 0", value),
                   .without = its.IsOrdered() ? Text() : value + U" = " + InQuotes(its.constant),
                   .refusal = Note::OfAll});
}

// opens < '9:30' beside 10:00, opens = '9:00' beside 09:00 or 9:00 AM
void NoteTimes(const AnalyzedText& text, const std::vector<ComparedText>& all, const ComparedText& its,
               std::vector<Note>& notes) {
  if (!its.time || (its.time->IsNumber() && !its.IsOrdered())) return;
  const std::size_t colon = its.constant.find(U':');
  const Text constant = InQuotes(its.constant), time(kSeconds), limit = InDigits(its.time->seconds),
             sign = its.IsBegin() ? U" < " : U" > ",
             hasOtherForm =
                 U"index(#, ':') > 0 and " +
                 (its.IsUsual() ? U"(index(#, ':') ~= " + InDigits(colon + 1) + U" or length(#) ~= " +
                                      InDigits(its.constant.size()) + U") and "
                                : Text()),
             whole = InQuotes(Text(its.constant.substr(0, its.constant.find(U'.'))) + U'.'),  // of 1:59.75
      isWrong = its.IsOrdered() ? U"(#" + sign + constant + U") ~= (" + time + sign + limit +
                                      U") and index(#, " + whole + U") ~= 1"
                                : U"# ~= " + constant,
             isOther = hasOtherForm + U"not missing(" + time + U") and " + isWrong;
  const Note otherForm{.sentence = HaveOtherForm(its),
                       .rows = hasOtherForm + time + U" = " + limit + U" and " + isWrong,
                       .without = U"# = " + constant,
                       .refusal = Note::OfAll};
  if (!its.IsOrdered()) return notes.push_back(otherForm);
  // Zeros before them are enough if all are written like the constant otherwise.
  const std::size_t rest = its.IsUsual() ? its.constant.size() - colon : 3;
  for (const std::size_t digits : {2, 5}) {
    notes.push_back({.sentence = Text(kAsTimes) + U" Write: " + WithZeros(text, all, its, digits),
                     .rows = isOther,
                     .without = U"not missing(" + time + U") and (" + HasOtherOrder(digits) +
                                U" or length(#) >= index(#, ':') + " + InDigits(rest) + U')',
                     .refusal = Note::OfAll});
  }
  notes.push_back(otherForm);
  notes.push_back({.sentence = Text(kAsTimes), .rows = isOther, .refusal = Note::OfAll});
}

// due > '2024-06-16' beside `unknown`
void NoteWords(const AnalyzedText& text, const std::vector<ComparedText>& all, const ComparedText& its,
               std::vector<Note>& notes) {
  // if due = 'unknown' then ...; else if due > '2024-06-16' then ...
  const bool mayBeKnown = !text.Clause() && std::ranges::count(all, its.name, &ComparedText::name) > 1;
  const auto [ifLess, ifEqual, ifGreater] = AcceptedOrders(*its.node, its.isReversed);
  const bool isNegated = IsNegated(text, *its.node);
  if (mayBeKnown || ifGreater == isNegated || !IsAsciiDigit(its.constant.front())) return;
  const auto [begin, end] = text.RangeOf(*its.node);
  const Text areNumbers = U" and " + Text(its.name) + U" < ':'";
  notes.push_back(
      {.sentence =
           U"Words are greater than " + InQuotes(its.constant) + U". To leave them out, " +
           (isNegated ? U"add:" + areNumbers
                      : U"write: " + text.WithAll({{begin, begin, U"("}, {end, end, areNumbers + U')'}})),
       .rows = U"# >= 'A' and not '0' <= substr(#, length(#)) <= '9'",  // no code
       .refusal = Note::OfChanges});
}

// day <= '2024-03-31' beside 2024-03-31 10:00
void NoteBeginnings(const AnalyzedText& text, const ComparedText& its, std::vector<Note>& notes) {
  const bool isDate = IsWholeDate(its.constant) || !ReadMonth(its.constant).first.empty();
  if (its.IsBegin() || !isDate) return;
  const Text constant = InQuotes(its.constant),
             first = Fill(U"substr(#, 1, " + InDigits(its.constant.size()) + U')', its.name);
  notes.push_back({U"Some texts begin with " + constant +
                       U", but aren't equal to it. For all of them, write: " +
                       text.With(text.Replace(*its.value, first)),
                   constant + U" < # < " + InQuotes(Text(its.constant) + U'U')});  // behind a blank or T
}

// Whether two constants select all texts that begin with the first one: 'DE1' <= code < 'DE2'
bool SelectBeginnings(const std::vector<ComparedText>& all, const ComparedText& its) {
  const auto next = [](const ComparedText& each) {
    Text constant(each.constant);
    ++constant.back();
    return constant;
  };
  return its.IsBegin() && std::ranges::any_of(all, [&](const ComparedText& other) {
           return other.IsBegin() && other.name == its.name &&
                  (next(its) == other.constant || next(other) == its.constant);
         });
}

// A condition as it is meant.
Text Meant(const AnalyzedText& text, const Node& condition, const WrongRows& wrong) {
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

Text RowsThatMatter(const AnalyzedText& text, const Node& comparison, const Text& rows,
                    const WrongRows& wrong) {
  const Node& condition = ConditionWith(text, comparison);
  const Text written = &condition == &comparison ? Text() : text.InClauses(condition);
  return written.empty() ? rows : U'(' + rows + U") and " + written + U" ~= " + Meant(text, condition, wrong);
}

void NoteOrderOfTexts(const AnalyzedText& text, std::vector<Note>& notes) {
  constexpr std::size_t kMost = 8;  // comparisons, all of which each note repeats
  for (const Node& node : text.Nodes()) NoteColumns(text, node, notes);
  std::vector<ComparedText> all = FindComparedTexts(text);
  if (all.size() > kMost) std::erase_if(all, [](const ComparedText& its) { return !its.IsOrdered(); });
  const bool areMany = all.size() > kMost;
  if (areMany) all.erase(all.begin() + kMost, all.end());
  WrongRows wrong;
  std::vector<std::pair<const Node*, Note>> found;  // with their comparisons
  for (const ComparedText& its : all) {
    NoteAbsent(text, all, its, notes);
    NoteMinutes(text, its, notes);
    std::vector<Note> own, unclear;
    NoteTimes(text, all, its, own);
    NoteBeginnings(text, its, own);
    if (its.IsOrdered()) NoteWords(text, all, its, own);
    if (its.IsOrdered() && !SelectBeginnings(all, its)) NoteNumbers(its, own, unclear);
    for (std::vector<Note>* const some : {&own, &unclear}) {
      for (Note& note : *some) {
        for (Text* const clause : {&note.rows, &note.others, &note.without})
          *clause = Fill(*clause, text.InClauses(*its.value));
      }
    }
    std::ranges::move(unclear, std::back_inserter(notes));
    for (Note& note : own) {
      Text& rows = wrong[its.node];
      rows += (rows.empty() ? U"(" : U" or (") + note.rows + U')';
      found.emplace_back(its.node, std::move(note));
    }
  }
  for (auto& [comparison, note] : found) {
    // Ranges such as '10a' <= class <= '10b' are right although 9b isn't less than '10a'.
    if (!areMany) note.rows = RowsThatMatter(text, *comparison, note.rows, wrong);
    notes.push_back(std::move(note));
  }
}

}  // namespace zolt::programs
