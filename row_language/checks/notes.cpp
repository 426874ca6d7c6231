// Finds what may not be meant in conditions and programs. Each note has a clause that tells in which rows it
// makes a difference.
#include <cmath>
#include <map>
#include <regex>
#include <set>

#include "host/api/formats.h"
#include "row_language/checks/checks.h"

namespace zolt {
namespace {

using namespace programs;

// What may not be meant by a value, with a clause for the rows in which it matters. # stands for the value.
struct Doubt {
  Note::Kind kind;
  bool isHarmful;
  TextView rows, sentence;
};
constexpr Doubt kFlag{Note::SomeRows, true, U"not missing(#) and not (# in (0 1))",
                      U"# has other values than 0 and 1. It counts as true unless it is 0."},
    kLongNumber{Note::SomeRows, true, U"abs(# + 0) >= 2 ** 53",
                U"Calculations lose the last digits of long numbers in #."},
    kLongNumberAsText{Note::SomeRows, false, U"max(#, -10 * #) >= 1e12",
                      U"In computed columns, numbers with more than 12 digits become texts such as "
                      U"1.2345679E12."},
    kDateAsText{Note::SomeRows, false, U"1", U"\"||\" writes dates as numbers."},
    kNumberAsDate{Note::NoRow, true, U"year(#) >= 1970", U"# contains numbers, not dates."},
    kUnmatched{Note::NoRow, false, U"not missing(#)", U"No row has a match in #."},
    kTextAsNumber{Note::NoRow, false, U"not missing(# + 0)", U"No text in # is a number."},
    kDaysAddedToTimes{Note::NoRow, true, U"mod(#, 60) > 0",  // in whole minutes
                      U"Beside times, numbers are seconds."};

// A number was probably meant in another unit if hardly any value is more than `from` and up to `to` times as
// large, but some are at least `least` times as large.
struct Unit {
  double least, from, to;
  TextView sentence;
};
constexpr double kAll = 1e99;
constexpr Unit kShares{0, 0.25, kAll, U"# contains percentages, where 5% is 0.05."},
    kSharesFromCalculations{1.1, 0, 1.1, kShares.sentence}, kSeconds{60, 0, 1, kDaysAddedToTimes.sentence},
    kDays{365, -kAll, 1, U"Beside dates, numbers are days."},
    kFarNumbers{1e-9, 0.015, 50, U"Nearly all values of # are much larger or smaller than "};

constexpr std::size_t kMostNotes = 50;  // longer conditions have been generated

class NoteFinder {
 public:
  NoteFinder(const AnalyzedText& itsText, std::vector<Note>& itsNotes) : text(itsText), notes(itsNotes) {}

  void Find() {
    for (auto node = text.Nodes().rbegin(); node != text.Nodes().rend(); ++node) {  // the outer ones first
      const bool isNegated = negated.contains(&*node) != (node->kind == Node::Not);
      if (isNegated) negated.insert(node->arguments.begin(), node->arguments.end());
    }
    for (const Node& node : text.Nodes()) {
      const auto isIn = [&](const Node& test) {
        VisitOperands(test, [&](const Node& each) { return tests.emplace(&each, &test).second; });
      };
      if (IsComparison(node)) isIn(node);
      for (const Node* const each : node.arguments) {
        if (IsJoined(node) && each) isIn(*each);
      }
      if (Is(node, Opcode::IsMissingNumber)) tested.insert(node.arguments[0]);
    }
    for (const Node& node : text.Nodes()) {
      if (IsList(node) || IsComparison(node)) NoteTest(node);
      if (IsJoined(node)) NoteFlag(*node.arguments[0]), NoteFlag(*node.arguments[1]);
      if (node.kind == Node::Or) NoteGroups(node);
    }
    for (const DatePosition& date : text.Dates().places)
      NoteZone(WithoutQuotes(text.Written().substr(date.begin, date.end - date.begin)));
    if (text.Clause()) NoteFlag(*text.Clause()), NoteAll(*text.Clause());
    for (const Node& node : text.Nodes()) {
      if (node.kind == Node::Operation) NoteOperands(node);
    }
    NoteStatementsAfterIf();
    for (const auto& [target, value] : text.Assignments()) {
      const KnownColumn* const column = text.ColumnOf(*target);
      const bool isVariable = !column && !text.IsEmptyColumn(*target);
      if (isVariable && !target->isText && value->isText && !text.IsConstant(*value))
        NoteConverted(*value, true);
      if (column && text.Source().purpose == Purpose::Update) NoteChange(*column, *target, *value);
      const Node& sum = text.SourceOf(*value);
      const bool isTime = IsSum(sum) && text.DatesOf(sum) == DateKind::DateTimes;
      if (isTime && std::fmod(sum.arguments[1]->number, 60) != 0)  // due = ordered + 7
        Add(kDaysAddedToTimes, *sum.arguments[0], InLargerUnit(*sum.arguments[1], true));
    }
  }

 private:
  static Text Fill(TextView pattern, TextView value) {
    Text filled;
    for (const QJChar each : pattern) filled.append(each == U'#' ? value : TextView(&each, 1));
    return filled;
  }

  // Adds a note on a value that only depends on columns, with more behind its sentence.
  Note* Add(const Doubt& doubt, const Node& value, const Text& more = {}) {
    const Text written = text.InClauses(value);
    return Add(doubt.kind, value, written.empty() ? Text() : Fill(doubt.rows, written), doubt.isHarmful,
               Fill(doubt.sentence, text.Whole(value)) + more);
  }
  // Adds a note on a part of the text, unless the clause is empty. If it is in a condition, the note only
  // applies to rows for which its comparison matters.
  Note* Add(Note::Kind kind, const Node& part, Text rows, bool isHarmful, Text sentence) {
    if (rows.empty()) return nullptr;
    Note& note = notes.emplace_back(Note{kind, std::move(sentence), std::move(rows), isHarmful});
    const auto test = tests.find(&part);
    if (test == tests.end() || !text.Clause() || kind == Note::NoRow) return &note;
    const Node& its = text.Located(*test->second);
    const Text whole = text.InClauses(*text.Clause());
    if (&its == text.Clause() || whole.empty()) return &note;
    const Text matters = U'(' + note.rows + U") and " + whole + U" ~= (" +
                         text.Replace(*text.Clause(), {{&its, U"not " + text.InClauses(its)}}) + U')';
    (kind == Note::MostRows ? note.any : note.rows) = matters;
    return &note;
  }

  // Whether a program may also do something in rows that don't meet its condition.
  bool HasElse() const {
    return std::ranges::count(text.Parsed().statements, Statement::Jump, &Statement::kind) > 0;
  }

  // city = 'bonn', code <> '104', status in ('y' 'Y'). If the column has one of all these texts, others may
  // be missing today. But done <> 'no' changes the rows with false.
  void NoteTexts(const Node& test, const Node& value, const std::vector<TextView>& constants) {
    const KnownColumn* const column = text.ColumnOf(value);
    const Text name = text.InClauses(value);
    if (!column || name.empty()) return NoteExcluded(test, value, constants);
    const auto add = [&](Note::Kind kind, TextView constant, TextView all, bool isHarmful = false) -> Note& {
      return notes.emplace_back(Note{kind, U"No row has " + column->name + U" = " + Text(constant) + U'.',
                                     name + U" in (" + Text(all) + U')', isHarmful, column->name,
                                     Text(WithoutQuotes(constant))});
    };
    const auto isText = [](TextView each) {
      return IsQuoted(each) && KindOfConstant(each) != ConstantKind::Missing;
    };
    // After `else`, programs change the rows with other texts. But they also correct texts, as in
    // if done = 'no' then done = 'No'
    const auto isIt = [&](const NodePair& each) { return text.ColumnOf(*each.first) == column; };
    const bool excludes =
        (HasElse() || Excludes(test)) && (text.Clause() || !std::ranges::all_of(text.Assignments(), isIt));
    for (std::size_t i = 0; i < constants.size() && notes.size() < kMostNotes; ++i) {
      const TextView each = constants[i];
      if (excludes && isText(each)) add(Note::Excluded, each, each, true);
      if (KindOfConstant(each) == ConstantKind::Time) add(Note::Excluded, each, each);  // 9:30 and 09:30
    }
    if (!std::ranges::all_of(constants, isText)) return;
    const TextView all(constants.front().begin(), constants.back().end());
    const auto known = std::ranges::find_if(
        notes, [&](const Note& each) { return each.kind == Note::NoRow && each.column == column->name; });
    if (known != notes.end()) return void(known->rows += U" or " + name + U" in (" + Text(all) + U')');
    const auto mayBeFalse = [](const Node& each) { return each.kind == Node::Or || each.kind == Node::Not; };
    Note& note = add(Note::NoRow, constants.front(), all);
    note.preventsPurges = excludes;
    note.selectsNone =
        text.Clause() && !Is(test, Opcode::IsUnequal) && std::ranges::none_of(text.Nodes(), mayBeFalse);
  }

  // Whether a comparison or list leaves out the constants.
  bool Excludes(const Node& test) const { return Is(test, Opcode::IsUnequal) != negated.contains(&test); }

  // substr(code, 1, 3) <> 'MT', index(lower(city), 'Bonn') = 0. Nobody leaves out what isn't there.
  void NoteExcluded(const Node& test, const Node& value, const std::vector<TextView>& constants) {
    const bool isFound = Is(text.SourceOf(value), Opcode::Index) && constants.front() == U"0",
               isText = value.isText && KindOfConstant(constants.front()) != ConstantKind::Missing;
    const bool selectsOthers = AcceptedOrders(test, 0)[1] == negated.contains(&test);
    if (!text.Clause() || selectsOthers == isFound || !(isFound || isText)) return;
    const Text all(constants.front().begin(), constants.back().end()),
        in = text.InClauses(value), found = isFound ? Text(U" > 0") : U" in (" + all + U')';
    Note* const note = Add(Note::NoRow, value, in.empty() ? in : in + found, false,
                           U"No row has " + Text(text.Whole(value)) + found + U'.');
    if (note) note->preventsPurges = note->isOfChanges = true;
  }

  // A comparison or list.
  void NoteTest(const Node& test) {
    const std::size_t place = !IsList(test) && text.IsConstant(*test.arguments[0]);
    const Node &value = *test.arguments[place], &whole = IsList(test) ? text.Located(test) : test;
    const Node* const other = IsList(test) ? nullptr : &text.SourceOf(*test.arguments[1 - place]);
    if (text.IsConstant(value)) return;
    if (other) {
      for (const auto& [each, limit] : BothOrders(test)) NoteDuration(*each, *limit);
      NoteRounding(test, value, *other);
    }
    if (other && other->isText != value.isText) {  // one of them is converted
      const Node& texts = *test.arguments[value.isText ? place : 1 - place];
      if (!text.IsConstant(texts)) return NoteConverted(texts);
    }
    if (other && !text.IsConstant(*other)) {
      if (value.isText && IsOrder(test)) NoteOrder(test, value, U"");
      return;
    }
    const std::vector<TextView> constants = other ? std::vector{text.Whole(*other)} : text.ElementsOf(test);
    if (value.isText)
      return IsOrder(test) ? NoteOrder(test, value, constants.front()) : NoteTexts(test, value, constants);
    for (const TextView each : constants) {
      if (!NoteNumber(value, each)) NoteFarNumber(test, value, each);
    }
    NoteExcluded(test, value, constants);
    if (text.DatesOf(value) == DateKind::DateTimes) NoteMidnight(whole, place, value, constants);
  }

  // size > 0.7, which selects all rows that have a size
  void NoteAll(const Node& clause) {
    for (const auto& [value, limit] : BothOrders(clause)) {
      const Node* const constant = limit ? &text.SourceOf(*limit) : nullptr;
      if (!IsOrder(clause) || !text.ColumnOf(*value) || !text.IsConstant(*constant) || constant->number == 0)
        continue;
      const Text in = text.InClauses(*value);
      Note* const note =
          Add(Note::NoRow, *value, U"not missing(" + in + U") and not " + text.InClauses(clause), false,
              U"The condition is true for all rows that have a value in " + Text(text.Whole(*value)) + U'.');
      if (note) note->preventsPurges = note->isOfChanges = true;
    }
  }

  // region = 'East' or region = 'West' and price > 5
  void NoteGroups(const Node& either) {
    const auto isEquality = [](const Node& test) { return IsList(test) || Is(test, Opcode::IsEqual); };
    for (const std::size_t i : {0, 1}) {
      const Node &both = *either.arguments[i], *alone = either.arguments[1 - i], *nearest = &both;
      const SourceRange range = text.RangeOf(both);
      const bool isInParentheses = text.Whole(both).size() < range.end - range.begin;
      while (nearest->kind == Node::And) nearest = nearest->arguments[1 - i];
      while (alone->kind == Node::Or) alone = alone->arguments[i];
      if (both.kind != Node::And || isInParentheses || !isEquality(*nearest) || !isEquality(*alone) ||
          text.Whole(*nearest->arguments[0]) != text.Whole(*alone->arguments[0]))
        continue;
      const Text in = text.InClauses(*alone), others = text.Replace(both, {{nearest, U"1"}});
      Note* const note = Add(
          Note::SomeRows, *alone, in.empty() ? in : in + U" and not (" + others + U')', true,
          U"\"and\" comes before \"or\". Put the conditions that belong together in parentheses, if these "
          U"are meant: (" +
              Text(text.Whole(both)) + U')');
      if (note) note->isOfChanges = true;
    }
  }

  // opens >= '9:30' beside 10:00, paid < '2024-03-05' beside 05/03/24, opens < closes
  void NoteOrder(const Node& test, const Node& value, TextView written) {
    const KnownColumn* const column = text.ColumnOf(value);
    const TextView constant = WithoutQuotes(written);
    const Text its = text.InClauses(value), name = column ? column->name : Text(),
               calculated = column || its.empty() ? Text() : its.substr(1, its.size() - 2);
    const bool isSize = !constant.empty() && constant.find_first_not_of(U"SMLX") == constant.npos,
               isWord = !isSize && std::ranges::none_of(constant, IsAsciiDigit);
    if (written.empty() ? !column : its.empty() || isWord) return;
    // The branches of a program may leave out words such as unknown.
    const Text rows = text.Clause() || constant > U":" ? U"" : U"'0' <= " + its + U" < ':'";
    const bool changesAll = HasElse() && text.Source().purpose == Purpose::Update;
    std::array<bool, 3> accepted = AcceptedOrders(test, &value == test.arguments[1]);
    const auto negate = [&] { std::ranges::transform(accepted, accepted.begin(), std::logical_not()); };
    if (negated.contains(&test)) negate();
    for (const bool areSelected : {true, false}) {  // then others
      notes.push_back(
          {Note::Order, calculated, rows, areSelected || changesAll, name, Text(constant), accepted});
      notes.back().isOfChanges = !column;  // since all results must be calculated
      if (changesAll) negate();
    }
  }

  // `in`: a value in clauses, or empty.
  Note* AddUnit(const Unit& unit, const Node& value, const Text& in, double number, const Text& more = {}) {
    const auto times = [&](double factor) { return Short(std::abs(number) * factor); };
    const Text size = unit.from < 0 ? in : U"abs(" + in + U')',
               rows = unit.least == 0 ? U"1" : size + U" >= " + times(unit.least);
    Note* const note = Add(Note::MostRows, value, in.empty() ? in : rows, true,
                           Fill(unit.sentence, text.Whole(value)) + more);
    if (note) note->others = times(unit.from) + U" < " + size + U" <= " + times(unit.to);
    return note;
  }
  static Text Short(double number) {
    constexpr int kWidth = 15;  // hides rounding errors
    return FromAscii(NumberToText(number, kWidth));
  }
  // A value in clauses, also a column that the program assigns.
  Text ColumnInClauses(const Node& value) const {
    const KnownColumn* const column = text.ColumnOf(value);
    return column ? NameLiteral(column->name) : text.InClauses(value);
  }

  // if stock = 0 then sold = 'yes'; discount = 0
  void NoteStatementsAfterIf() {
    const std::vector<SourcePlace>& places = text.Parsed().places;
    for (std::size_t i = 3; i < places.size() && text.Source().purpose == Purpose::Update; ++i) {
      const SourcePlace &branch = places[i - 3], &first = places[i - 2], &next = places[i];
      const bool isBoth =
          branch.kind == SourcePlace::Branch && branch.sense && first.kind == SourcePlace::Assignment &&
          places[i - 1].kind == SourcePlace::BranchEnd && next.kind == SourcePlace::Assignment;
      if (!isBoth || !text.IsConstant(*next.value) ||
          text.ColumnOf(*first.target) == text.ColumnOf(*next.target))
        continue;
      const std::size_t end = text.RangeOf(*first.value).end;
      const TextView between = text.Written().substr(end, next.position - end);
      const Text condition = text.InClauses(*branch.value), target = ColumnInClauses(*next.target),
                 written = Text(text.Whole(*next.target)) + U" = " + Text(text.Whole(*next.value));
      if (between.find_first_not_of(U"; ") != between.npos || condition.empty() || target.empty()) continue;
      Note* const note = Add(
          Note::SomeRows, *next.value,
          U"not " + condition + U" and " + target + U" ~= " + Text(text.Whole(*next.value)), true,
          written + U" changes all rows. To change only some, write: then do; ...; " + written + U"; end");
      if (note) note->isOfChanges = true;
    }
  }

  // Whether people see a number as a percentage.
  bool IsShare(const Node& value) const {
    const Node* source = &text.SourceOf(value);
    while (IsSum(*source) || Is(*source, Opcode::Absolute, Opcode::Round, Opcode::Minimum, Opcode::Maximum))
      source = &text.SourceOf(*source->arguments[0]);
    const KnownColumn* const column = text.ColumnOf(*source);
    return column && column->isPercentage;
  }

  // share < 5, profit > 1.250, and price = 1.299 in updates. Returns whether the number is doubtful.
  bool NoteNumber(const Node& value, TextView written) {
    static const std::regex kGroups(R"(-?[1-9]\d{0,2}\.\d{3})");
    constexpr double kLeastShare = 1.1;  // since some are 104%
    const TextView digits = WithoutQuotes(written);
    const double number = TextToNumber(digits).value_or(0), size = std::abs(number);
    const bool isRounded = digits.ends_with(U'0');  // nobody writes the last zero of a decimal
    const Text in = ColumnInClauses(value);
    if (!(size > 0) || in.empty() || text.HasDates(value)) return false;
    if (IsShare(value)) {
      Unit unit = kShares;
      if (size < kLeastShare && text.ColumnOf(value)) unit.from = kFarNumbers.from;
      return size >= kLeastShare / 10 &&
             AddUnit(unit, value, in, number, Instead(Short(number / 100), written));
    }
    if (!std::regex_match(ToUtf8(digits.substr(0, 12)), kGroups) || (!isRounded && text.Clause()))
      return false;
    Note& note = *AddUnit(isRounded ? Unit{1000 / size, 0, 0, U""} : kFarNumbers, value, in, number);
    note.sentence = Text(written) + (isRounded ? U" is " + Short(number) : U" has decimals") +
                    U". Write thousands without a point.";
    if (isRounded) note.others = U"abs(" + in + U" - round(" + in + U", 0.01)) > 0.0001";
    return true;
  }

  // grams > 0.5 and kind = 'fish', which selects nearly all fish
  void NoteFarNumber(const Node& test, const Node& value, TextView written) {
    constexpr double kTolerance = 0.01;
    const double number = TextToNumber(written).value_or(0);
    const Text in = text.InClauses(value), whole = text.InClauses(test);
    if (!text.Clause() || !IsOrder(test) || !text.ColumnOf(value) || text.HasDates(value) || whole.empty() ||
        !(std::abs(number) > kTolerance) || notes.size() >= kMostNotes)
      return;
    const bool isFraction = std::abs(number) < 1;  // beside whole numbers other than 0 and 1
    const Text selected = (negated.contains(&test) ? U"not " : U"") + whole, size = U"abs(" + in + U')';
    Note& note = *AddUnit(kFarNumbers, *text.Clause(), in, number);
    note.sentence = Fill(kFarNumbers.sentence, text.Whole(value)) + Text(written) + U'.';
    note.rows = selected + U" and " + size + (isFraction ? U" > 1" : U" > 0");
    note.others += (isFraction ? U" and " + in + U" ~= floor(" + in + U')' : Text()) + U" or " + size +
                   U" > 0 and not (" + selected + U')';
    note.preventsPurges = note.isOfChanges = true, note.isHarmful = false;
  }

  // shipped - ordered > 5, shipped > ordered + 5, mod(ordered, 86400) < 12, '2024-06-01' - born > 18
  void NoteDuration(const Node& value, const Node& other) {
    constexpr double kMostHours = 1000;  // or days; larger numbers are seconds
    const Node &source = text.SourceOf(value),
               &duration = Is(source, Opcode::Absolute) ? *source.arguments[0] : source;
    const auto& [first, second, third] = duration.arguments;
    const bool isDate = text.HasDates(duration);
    if (!IsSum(duration) && (isDate || !Is(duration, Opcode::Modulo))) return;
    const DateKind dates = std::max(text.DatesOf(*first), text.DatesOf(*second));
    const Node& number = isDate ? *second : text.SourceOf(other);
    const bool areTimes = dates == DateKind::DateTimes,
               isSince = text.IsConstant(isDate ? *first : *second) && !Is(duration, Opcode::Modulo);
    if (dates == DateKind::None || (isSince && (isDate || !areTimes)) || number.kind != Node::Number ||
        !(std::abs(number.number) > 0) || std::abs(number.number) > kMostHours)
      return;
    const Text in = text.InClauses(isDate ? *first : duration), limit = text.InClauses(other);
    if (in.empty() || limit.empty()) return;
    AddUnit(areTimes ? kSeconds : kDays, value, isDate ? U'(' + limit + U" - " + in + U')' : in,
            number.number, InLargerUnit(number, areTimes));
  }
  Text InLargerUnit(const Node& number, bool areTimes) const {
    return (areTimes ? U" For days, write: " : U" For years, write: ") + Text(text.Whole(number)) +
           (areTimes ? U" * 86400" : U" * 365.25");
  }

  // at <= '2024-03-31' and at in ('2024-03-31'), which leave out nearly all of this day
  void NoteMidnight(const Node& test, std::size_t place, const Node& value,
                    const std::vector<TextView>& constants) {
    const auto [ifLess, ifEqual, ifGreater] = AcceptedOrders(test, place);
    const TextView written = constants.front();
    const std::optional<std::int32_t> day =
        written.find(U':') == written.npos ? ReadDay(WithoutQuotes(written)) : std::nullopt;
    if (!day || (ifLess != ifGreater && ifLess != ifEqual)) return;
    const Text name(text.Whole(value)), first = QuotedDay(*day), next = QuotedDay(*day + 1),
                                        all = first + U" <= " + name + U" < " + next,
                                        better = ifLess && ifEqual ? name + U" < " + next
                                                 : ifLess          ? U"not (" + all + U')'
                                                 : ifEqual         ? all
                                                                   : name + U" >= " + next;
    const bool selectsMore = ifGreater != negated.contains(&test);
    const Text in = text.InClauses(value);
    Add(Note::SomeRows, value, in.empty() ? in : first + U" < " + in + U" < " + next, selectsMore,
        U"A date without a time means midnight." +
            (constants.size() > 1 ? Text() : Instead(better, text.Whole(test))));
  }

  // at >= '2025-03-01T10:00+02:00'. But Z is the usual notation of logs, whose times `load` keeps.
  void NoteZone(TextView date) {
    const std::size_t zone = date.find_first_of(U"+-", date.find(U':'));
    if (date.find_first_of(U"123456789", zone) == date.npos) return;
    notes.push_back({Note::SomeRows,
                     U"Time zones are ignored, so write times without " + Text(date.substr(zone)) + U'.',
                     U"1", true});
  }

  // total <> units * price, and total - net - tax <> 0, which find equal ones
  void NoteRounding(const Node& test, const Node& first, const Node& second) {
    const auto isInexact = [&](const Node& each) {
      const KnownColumn* const column = text.ColumnOf(each);
      return IsProduct(each) || (IsSum(each) && !text.HasDates(*each.arguments[0])) ||
             Is(each, Opcode::AddSkipping) || (column && column->isComputed);
    };
    const Text in = text.InClauses(first), other = text.InClauses(second), whole = text.InClauses(test);
    const bool areNumbers =
        !first.isText && !second.isText && !text.HasDates(first) && !text.HasDates(second);
    if (!areNumbers || whole.empty() ||
        !(HasPart(text.SourceOf(first), isInexact) || HasPart(text.SourceOf(second), isInexact)))
      return;
    const bool isLimit = IsOrder(test) && text.IsConstant(second) && second.number != 0;
    // The errors of a difference are as large as those of its operands.
    const Node& source = text.SourceOf(first);
    const Text size = U"max(abs(" + other + U"), abs(" +
                      (IsSum(source) ? text.InClauses(*source.arguments[1]) : other) + U"))",
               areClose = U"0 < abs(" + in + U" - " + other + U") < 1e-12 * " + size + U" and ";
    Note* const note =
        Add(Note::SomeRows, first, areClose + whole + (AcceptedOrders(test, 0)[1] ? U" = 0" : U" = 1"), true,
            U"Some values differ only by rounding errors. To treat them as equal, round both sides: round(" +
                Text(text.Whole(first)) + (isLimit ? U", 0.000001)" : U", 0.01)"));
    if (note) note->isOfChanges = isLimit;
  }

  // a and b > 3, where `a` counts as true unless it is 0
  void NoteFlag(const Node& value) {
    if (!text.ColumnOf(value) || value.isText) return;
    Note* const note = Add(kFlag, value);
    if (note && &value == text.Clause())
      note->kind = Note::CutOff, note->sentence = ExplainSingleValue(text.Whole(value));
  }

  // region + code, start > 9 beside 9:30, surcharge > 1 beside 1,5 or 20 %
  void NoteConverted(const Node& texts, bool isHarmful = false) {
    if (text.IsEmptyColumn(texts)) return;
    const KnownColumn* const column = text.ColumnOf(texts);
    Text unread = U"missing(# + 0) and (0";  // but not words, or - for missing values
    for (const QJChar digit : TextView(U"0123456789")) unread += U" or index(#, '" + Text(1, digit) + U"')";
    unread += U')';
    for (const Doubt& doubt : {Doubt{Note::Unread, true, unread, U""}, kTextAsNumber}) {
      Note* const note = column || doubt.kind != Note::Unread ? Add(doubt, texts) : nullptr;
      if (note) note->isHarmful |= isHarmful, note->column = column ? column->name : Text();
    }
  }

  // region + code, year(founded), 'Day ' || day, mod(account, 2) for long numbers
  void NoteOperands(const Node& node) {
    for (const Node* const each : OperandsAs(OperandKind::Number, node)) {
      const bool isCalculated = (KeepsMissing(node) || LeavesOutMissing(node)) && !tested.contains(&node);
      if (!each->isText || text.IsConstant(*each) || !isCalculated) continue;
      NoteConverted(*each);
      Add(kLongNumber, *each);
    }
    const Node &first = *node.arguments[0], *const second = node.arguments[1];
    const bool isAdded = IsSum(node), isShare = (isAdded || IsProduct(node)) && IsShare(first);
    const Text name(text.Whole(first)), other(second ? text.Whole(*second) : TextView());
    if (isAdded && isShare) NoteNumber(first, other);
    if (Is(node, Opcode::Divide) && isShare && other == U"100")
      AddUnit(kShares, first, ColumnInClauses(first), 100, Instead(name, text.Whole(node)));
    if (isAdded && !isShare && IsShare(*second) && !text.IsConstant(first))  // price - discount
      AddUnit(kShares, *second, ColumnInClauses(*second), 10,
              Instead(name + U" * (1 " + (Is(node, Opcode::Add) ? U'+' : U'-') + U' ' + other + U')',
                      text.Whole(node)));
    if (IsLookup(node)) Add(kUnmatched, node);
    if (isAdded && ColumnAt(text, second->position) && LooksLikeDate(second->number))
      Add({Note::NoRow, true, U"1583 <= # <= 2100", U""}, first,
          other + U" is read as a number. For the column, write " + NameLiteral(other) + U'.');
    if (IsOfDates(node) && text.ColumnOf(first) && !text.HasDates(first) && !first.isText)
      Add(kNumberAsDate, first);
    if (!Is(node, Opcode::Join)) return;
    for (const Node* const each : OperandsAs(OperandKind::Text, node)) {
      const TextView written = text.Whole(*each);
      if (text.HasDates(*each))
        Add(kDateAsText, *each, Instead(AsText(text, *each), written));
      else if (text.Source().isStored && !each->isText)
        Add(kLongNumberAsText, *each, Instead(U"left(put(" + Text(written) + U", BEST22.15))", written));
    }
  }

  // price = (units = 3), code = code + 1. But late = late > 0 is meant.
  void NoteChange(const KnownColumn& column, const Node& target, const Node& value) {
    const Text name = NameLiteral(column.name);
    if (text.IsConstant(value)) NoteNumber(target, text.Whole(value));
    if (column.isPercentage && IsProduct(value))  // 100 * sold / all
      AddUnit(kSharesFromCalculations, target, text.InClauses(value), 1);
    const auto isColumn = [&](const Node& each) { return text.ColumnOf(each) == &column; };
    if (IsTruth(value) && !column.isText && !(IsOrder(value) && HasPart(value, isColumn)))
      notes.push_back({Note::SomeRows,
                       column.name + U" has other numbers than 0 and 1, and would only have these.",
                       U"not missing(" + name + U") and not (" + name + U" in (0 1))", true});
    if (column.isText && !value.isText && !IsMissingLiteral(value))
      notes.push_back({Note::SomeRows, column.name + U" has leading zeros, which numbers lose.",
                       U"'00' <= " + name + U" < '0:'", true});
  }

  const AnalyzedText& text;
  std::vector<Note>& notes;
  std::set<const Node*> tested;              // values that may be missing
  std::set<const Node*> negated;             // behind an odd number of `not`
  std::map<const Node*, const Node*> tests;  // the comparisons and flags that values are in
};

}  // namespace

Text ParsedText::MarkRows() const {
  std::vector<Note> notes;
  return FindDoubts(*analysis, notes);
}

std::vector<Note> ParsedText::FindNotes() const {
  constexpr std::size_t kMost = 10'000;  // longer texts have been generated
  std::vector<Note> notes;
  if (!analysis->Compiles() || !analysis->IsNew() || analysis->Nodes().size() > kMost) return notes;
  NoteFinder(*analysis, notes).Find();
  (void)FindDoubts(*analysis, notes);  // whose advice is right only if there is no other note
  return notes;
}

}  // namespace zolt
