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

class NoteFinder {
 public:
  NoteFinder(const AnalyzedText& itsText, std::vector<Note>& itsNotes) : text(itsText), notes(itsNotes) {}

  void Find() {
    for (auto node = text.Nodes().rbegin(); node != text.Nodes().rend(); ++node) {  // the outer ones first
      const bool isNegated = negated.contains(&*node) != (node->kind == Node::Not);
      if (isNegated) negated.insert(node->arguments.begin(), node->arguments.end());
    }
    for (const Node& node : text.Nodes()) {
      part = IsComparison(node) ? &node : nullptr;
      if (IsList(node) || IsComparison(node)) NoteTest(node);
      if (part) VisitOperands(node, [&](const Node& each) { return tests.emplace(&each, part).second; });
      for (const Node* const each : node.arguments) {
        if (IsJoined(node) && each) part = each, NoteFlag(*each);
      }
      part = nullptr;
      if (node.kind == Node::Or) NoteGroups(node);
      if (Is(node, Opcode::IsMissingNumber)) tested.insert(node.arguments[0]);
    }
    part = nullptr;
    for (const DatePosition& date : text.Dates().places)
      NoteZone(WithoutQuotes(text.Written().substr(date.begin, date.end - date.begin)));
    if (text.Clause()) NoteFlag(*text.Clause());
    for (const Node& node : text.Nodes()) {
      const auto test = tests.find(&node);
      part = test == tests.end() ? nullptr : test->second;
      if (node.kind == Node::Operation) NoteOperands(node);
    }
    part = nullptr;
    for (const auto& [target, value] : text.Assignments()) {
      NoteAddedSeconds(*value);
      const KnownColumn* const column = text.ColumnOf(*target);
      const bool isVariable = !column && !text.IsEmptyColumn(*target);
      if (isVariable && !target->isText && value->isText && !text.IsConstant(*value))
        NoteConverted(*value, true);
      if (column && text.Source().purpose == Purpose::Update) NoteChange(*column, *target, *value);
    }
  }

 private:
  // Adds a note on a value that only depends on columns. In the clause, # stands for it. A note on a part of
  // a condition only applies to rows for which this part matters.
  Note* Add(Note::Kind kind, const Node& value, TextView clause, bool isHarmful, const auto&... sentence) {
    return Add(kind, text.InClauses(value), clause, isHarmful, sentence...);
  }
  Note* Add(Note::Kind kind, const Text& written, TextView clause, bool isHarmful, const auto&... sentence) {
    if (written.empty()) return nullptr;
    Note& note = notes.emplace_back(Note{kind, U"", U"", isHarmful});
    (note.sentence.append(sentence), ...);
    QJChar quote = 0;  // around names such as 'order #'n
    for (const QJChar each : clause) {
      note.rows += each == U'#' && quote == 0 ? written : Text(1, each);
      if (quote == 0 ? each == U'\'' || each == U'"' : each == quote) quote ^= each;
    }
    const bool isOfPart = part && text.Clause() && kind != Note::NoRow;
    const Node* const its = isOfPart ? &text.Located(*part) : nullptr;
    const Text whole = its ? text.InClauses(*text.Clause()) : Text();
    if (its == text.Clause() || whole.empty()) return &note;
    const Text matters = U'(' + note.rows + U") and " + whole + U" ~= (" +
                         text.Replace(*text.Clause(), {{its, U"not " + text.InClauses(*its)}}) + U')';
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
    constexpr std::size_t kMost = 50;  // notes; longer conditions have been generated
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
    for (std::size_t i = 0; i < constants.size() && notes.size() < kMost; ++i) {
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
    if (!text.Clause() || (isFound ? Excludes(test) : !isText || !Excludes(test))) return;
    const Text all(constants.front().begin(), constants.back().end()),
        found = isFound ? Text(U" > 0") : U" in (" + all + U')';
    Note* const note =
        Add(Note::NoRow, value, U'#' + found, false, U"No row has ", text.Whole(value), found, U".");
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
    for (const TextView each : constants) NoteNumber(value, each);
    NoteExcluded(test, value, constants);
    if (text.DatesOf(value) == DateKind::DateTimes) NoteMidnight(whole, place, value, constants);
  }

  // region = 'East' or region = 'West' and price > 5
  void NoteGroups(const Node& either) {
    for (const std::size_t i : {0, 1}) {
      const Node &both = *either.arguments[i], *alone = either.arguments[1 - i], *nearest = &both;
      const SourceRange range = text.RangeOf(both);
      const bool isInParentheses = text.Whole(both).size() < range.end - range.begin;
      if (both.kind != Node::And || isInParentheses) continue;
      while (nearest->kind == Node::And) nearest = nearest->arguments[1 - i];
      while (alone->kind == Node::Or) alone = alone->arguments[i];
      const auto isEquality = [](const Node& test) { return IsList(test) || Is(test, Opcode::IsEqual); };
      if (!isEquality(*nearest) || !isEquality(*alone) ||
          text.Whole(*nearest->arguments[0]) != text.Whole(*alone->arguments[0]))
        continue;
      Note* const note =
          Add(Note::SomeRows, *alone, U"# and not (" + text.Replace(both, {{nearest, U"1"}}) + U')', true,
              U"\"and\" comes before \"or\". Put the conditions that belong together in parentheses.");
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

  // Multiples of a number. It was probably meant in another unit if hardly any value is more than `from` and
  // up to `to` times as large, but some are at least `least` times as large.
  struct Unit {
    double least, from, to;
  };
  static constexpr double kAll = 1e99;

  Note* AddUnit(const Text& value, double number, const Unit& unit, const auto&... sentence) {
    constexpr int kWidth = 15;  // hides rounding errors
    const auto times = [&](double factor) {
      return FromAscii(NumberToText(std::abs(number) * factor, kWidth));
    };
    const Text size = unit.from < 0 ? value : U"abs(" + value + U')';
    Note* const note =
        Add(Note::MostRows, value, unit.least == 0 ? Text(U"1") : size + U" >= " + times(unit.least), true,
            sentence...);
    if (note) note->others = times(unit.from) + U" < " + size + U" <= " + times(unit.to);
    return note;
  }

  // Whether people see a number as a percentage.
  bool IsShare(const Node& value) const {
    const Node* source = &text.SourceOf(value);
    while (IsSum(*source) || Is(*source, Opcode::Absolute, Opcode::Round, Opcode::Minimum, Opcode::Maximum))
      source = &text.SourceOf(*source->arguments[0]);
    const KnownColumn* const column = text.ColumnOf(*source);
    return column && column->isPercentage;
  }

  // A number, percentage or calculation that was written for shares as if they were up to 100.
  void NoteShare(const Node& share, double number, const Text& better, TextView written) {
    constexpr Unit kShares{0, 0.25, kAll};
    const KnownColumn* const column = text.ColumnOf(share);
    AddUnit(column ? NameLiteral(column->name) : text.InClauses(share), number, kShares, text.Whole(share),
            kPercentages, Instead(better, written));
  }

  // share < 5, profit > 1.250, grams < 0.5, and price = 1.299 in updates
  void NoteNumber(const Node& value, TextView written) {
    static const std::regex kGroups(R"(-?[1-9]\d{0,2}\.\d{3})");
    constexpr double kTolerance = 0.01, kLeastShare = 1.1;  // since some are 104%
    constexpr Unit kOthers{1e-9, 0.015, 50};
    const KnownColumn* const column = text.ColumnOf(value);
    const Text in = column ? NameLiteral(column->name) : text.InClauses(value);
    const TextView name = text.Whole(value), digits = WithoutQuotes(written);
    const double number = TextToNumber(digits).value_or(0), size = std::abs(number);
    const bool isRounded = digits.ends_with(U'0');  // nobody writes the last zero of a decimal
    if (!(size > kTolerance) || text.HasDates(value)) return;
    if (IsShare(value)) {
      if (size >= (column ? kLeastShare : kLeastShare / 10))
        NoteShare(value, number, FromAscii(NumberToText(number / 100, 15)), written);
    } else if (std::regex_match(ToUtf8(digits.substr(0, 12)), kGroups) && (isRounded || !text.Clause())) {
      const Text read = isRounded ? U" is " + FromAscii(NumberToText(number, 12)) : Text(U" has decimals");
      Note* const note = AddUnit(in, number, isRounded ? Unit{1000 / size, 0, 0} : kOthers, written, read,
                                 U". Write thousands without a point.");
      if (note && isRounded) note->others = U"abs(" + in + U" - round(" + in + U", 0.01)) > 0.0001";
    } else if (column && text.Clause()) {
      Note* const note = AddUnit(in, number, kOthers, U"Nearly all values of ", name,
                                 U" are much larger or smaller than ", written, U".");
      note->preventsPurges = note->isOfChanges = true, note->isHarmful = false;
    }
  }

  // shipped - ordered > 5, shipped > ordered + 5, mod(ordered, 86400) < 12, '2024-06-01' - born > 18
  void NoteDuration(const Node& value, const Node& other) {
    constexpr Unit kSeconds{60, 0, 1}, kDays{365, -kAll, 1};
    const Node &source = text.SourceOf(value),
               &duration = Is(source, Opcode::Absolute) ? *source.arguments[0] : source;
    const auto& [first, second, third] = duration.arguments;
    const bool isDate = text.HasDates(duration);
    if (!IsSum(duration) && (isDate || !Is(duration, Opcode::Modulo))) return;
    if (isDate && text.IsConstant(*first)) return;
    const DateKind dates = std::max(text.DatesOf(*first), text.DatesOf(*second));
    const Node& number = isDate ? *second : text.SourceOf(other);
    const bool isSince = dates == DateKind::Dates && !isDate && text.IsConstant(*second);  // a written date
    if (dates == DateKind::None || isSince || number.kind != Node::Number || !(std::abs(number.number) > 0))
      return;
    const Text in = isDate ? U'(' + text.InClauses(other) + U" - " + text.InClauses(*first) + U')'
                           : text.InClauses(duration);
    if (dates == DateKind::DateTimes)
      AddUnit(in, number.number, kSeconds, kSecondsOfTimes, text.Whole(number), U" * 86400");
    else
      AddUnit(in, number.number, kDays, U"Beside dates, numbers are days. For years, write: ",
              text.Whole(number), U" * 365.25");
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
    Add(Note::SomeRows, value, first + U" < # < " + next, selectsMore,
        U"A date without a time means midnight.",
        constants.size() > 1 ? Text() : Instead(better, text.Whole(test)));
  }

  // at >= '2025-03-01T10:00+02:00'. But Z is the usual notation of logs, whose times `load` keeps.
  void NoteZone(TextView date) {
    const std::size_t zone = date.find_first_of(U"+-", date.find(U':'));
    if (date.find_first_of(U"123456789", zone) == date.npos) return;
    notes.push_back({Note::SomeRows,
                     U"Time zones are ignored, so write times without " + Text(date.substr(zone)) + U'.',
                     U"1", true});
  }

  // due = ordered + 7 if these are in whole minutes
  void NoteAddedSeconds(const Node& value) {
    const Node& sum = text.SourceOf(value);
    const bool isIt = IsSum(sum) && text.DatesOf(sum) == DateKind::DateTimes;
    if (isIt && std::fmod(sum.arguments[1]->number, 60) != 0)
      Add(Note::NoRow, *sum.arguments[0], U"mod(#, 60) ~= 0", true, kSecondsOfTimes,
          text.Whole(*sum.arguments[1]), U" * 86400");
  }

  // total <> units * price, and total - net - tax <> 0, which find equal ones
  void NoteRounding(const Node& test, const Node& first, const Node& second) {
    const auto isInexact = [&](const Node& each) {
      const KnownColumn* const column = text.ColumnOf(each);
      return IsProduct(each) || (IsSum(each) && !text.HasDates(*each.arguments[0])) ||
             Is(each, Opcode::AddSkipping) || (column && column->isComputed);
    };
    const Text other = text.InClauses(second), whole = text.InClauses(test);
    const bool areNumbers =
        !first.isText && !second.isText && !text.HasDates(first) && !text.HasDates(second);
    if (!areNumbers || whole.empty() ||
        !(HasPart(text.SourceOf(first), isInexact) || HasPart(text.SourceOf(second), isInexact)))
      return;
    // The errors of a difference are as large as those of its operands.
    const Node& source = text.SourceOf(first);
    const Text size = U"max(abs(" + other + U"), abs(" +
                      (IsSum(source) ? text.InClauses(*source.arguments[1]) : other) + U"))",
               areClose = U"0 < abs(# - " + other + U") < 1e-12 * " + size + U" and ";
    Note* const note =
        Add(Note::SomeRows, first, areClose + whole + (AcceptedOrders(test, 0)[1] ? U" = 0" : U" = 1"), true,
            U"Some values differ only by rounding errors. To treat them as equal, round both sides: round(",
            text.Whole(first), U", 0.01)");
    if (note) note->isOfChanges = IsOrder(test) && text.IsConstant(second) && second.number != 0;
  }

  // a and b > 3, where `a` counts as true unless it is 0
  void NoteFlag(const Node& value) {
    if (!text.ColumnOf(value) || value.isText) return;
    const TextView rows = U"not missing(#) and not (# in (0 1))";
    const TextView name = text.Whole(value);
    if (&value == text.Clause()) return void(Add(Note::CutOff, value, rows, true, ExplainSingleValue(name)));
    Add(Note::SomeRows, value, rows, true, name,
        U" has other values than 0 and 1. It counts as true unless it is 0.");
  }

  // region + code, start > 9 beside 9:30, surcharge > 1 beside 1,5 or 20 %
  void NoteConverted(const Node& texts, bool isHarmful = false) {
    if (text.IsEmptyColumn(texts)) return;
    const std::size_t known = notes.size();
    const KnownColumn* const column = text.ColumnOf(texts);
    Text unread = U"missing(# + 0) and (0";  // but not words, or - for missing values
    for (const QJChar digit : TextView(U"0123456789")) unread += U" or index(#, '" + Text(1, digit) + U"')";
    if (column) Add(Note::Unread, texts, unread + U')', true);
    Add(Note::NoRow, texts, U"not missing(# + 0)", isHarmful, U"No text in ", text.Whole(texts),
        U" is a number.");
    for (std::size_t i = known; column && i < notes.size(); ++i) notes[i].column = column->name;
  }

  // region + code, year(founded), 'Day ' || day, mod(account, 2) for long numbers
  void NoteOperands(const Node& node) {
    for (const Node* const each : OperandsAs(OperandKind::Number, node)) {
      const bool isCalculated = (KeepsMissing(node) || LeavesOutMissing(node)) && !tested.contains(&node);
      if (!each->isText || text.IsConstant(*each) || !isCalculated) continue;
      NoteConverted(*each);
      Add(Note::SomeRows, *each, U"abs(# + 0) >= 2 ** 53", true,
          U"Calculations lose the last digits of long numbers in ", text.Whole(*each), U".");
    }
    const Node &first = *node.arguments[0], *const second = node.arguments[1];
    if (IsSum(node) && IsShare(first)) NoteNumber(first, text.Whole(*second));
    const bool isDivided = Is(node, Opcode::Divide) && text.Whole(*second) == U"100";
    if (isDivided && IsShare(first)) NoteShare(first, 100, Text(text.Whole(first)), text.Whole(node));
    if (IsSum(node) && IsShare(*second) && !text.IsConstant(first) && !IsShare(first))
      NoteShare(*second, 10,
                Text(text.Whole(first)) + U" * (1 " + (Is(node, Opcode::Add) ? U'+' : U'-') + U' ' +
                    Text(text.Whole(*second)) + U')',
                text.Whole(node));
    if (IsLookup(node))
      Add(Note::NoRow, node, U"not missing(#)", false, U"No row has a match in ", text.Whole(node), U".");
    if (IsSum(node) && ColumnAt(text, second->position) && LooksLikeDate(second->number))
      Add(Note::NoRow, first, U"1583 <= # <= 2100", true, text.Whole(*second),
          U" is read as a number. For the column, write ", NameLiteral(text.Whole(*second)), U".");
    if (IsOfDates(node) && text.ColumnOf(first) && !text.HasDates(first) && !first.isText)
      Add(Note::NoRow, first, U"year(#) >= 1970", true, text.Whole(first), U" contains numbers, not dates.");
    if (!Is(node, Opcode::Join)) return;
    for (const Node* const each : OperandsAs(OperandKind::Text, node)) {
      if (text.Source().isStored && !each->isText && !text.HasDates(*each))
        Add(Note::SomeRows, *each, U"max(#, -10 * #) >= 1e12", false,
            U"In computed columns, numbers with more than 12 digits become texts such as 1.2345679E12.",
            Instead(U"left(put(" + Text(text.Whole(*each)) + U", BEST22.15))", text.Whole(*each)));
      if (text.HasDates(*each))
        Add(Note::SomeRows, *each, U"1", false, U"\"||\" writes dates as numbers.",
            Instead(AsText(text, *each), text.Whole(*each)));
    }
  }

  // price = (units = 3), code = code + 1. But late = late > 0 is meant.
  void NoteChange(const KnownColumn& column, const Node& target, const Node& value) {
    const Text name = NameLiteral(column.name);
    if (text.IsConstant(value)) NoteNumber(target, text.Whole(value));
    if (column.isPercentage && IsProduct(value))  // 100 * sold / all
      AddUnit(text.InClauses(value), 1, {1.1, 0, 1.1}, column.name, kPercentages);
    const auto isColumn = [&](const Node& each) { return text.ColumnOf(each) == &column; };
    if (IsTruth(value) && !column.isText && !HasPart(value, isColumn))
      notes.push_back({Note::SomeRows,
                       column.name + U" has other numbers than 0 and 1, and would only have these.",
                       U"not missing(" + name + U") and not (" + name + U" in (0 1))", true});
    if (column.isText && !value.isText && !IsMissingLiteral(value))
      notes.push_back({Note::SomeRows, column.name + U" has leading zeros, which numbers lose.",
                       U"'00' <= " + name + U" < '0:'", true});
  }

  static constexpr TextView kPercentages = U" contains percentages, where 5% is 0.05.",
                            kSecondsOfTimes = U"Beside times, numbers are seconds. For days, write: ";

  const AnalyzedText& text;
  std::vector<Note>& notes;
  std::set<const Node*> tested;              // values that may be missing
  std::set<const Node*> negated;             // behind an odd number of `not`
  std::map<const Node*, const Node*> tests;  // the comparisons that operations are in
  const Node* part = nullptr;                // of the condition, on which notes are added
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
