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
      NoteAddedDays(*value, nullptr);
      const KnownColumn* const column = text.ColumnOf(*target);
      const bool isVariable = !column && !text.IsEmptyColumn(*target);
      if (isVariable && !target->isText && value->isText && !text.IsConstant(*value))
        NoteNumber(*value, true);
      if (column && text.Source().purpose == Purpose::Update) NoteChange(*column, *target, *value);
    }
  }

 private:
  // Adds a note on a value that only depends on columns. In the clause, # stands for it. A note on a part of
  // a condition only applies to rows for which this part matters.
  void Add(Note::Kind kind, const Node& value, TextView clause, bool isHarmful, const auto&... sentence) {
    const Text written = text.InClauses(value);
    if (written.empty()) return;
    Text rows;
    for (const QJChar each : clause) rows.append(each == U'#' ? written : Text(1, each));
    const bool isOfPart = part && text.Clause() && (kind == Note::SomeRows || kind == Note::Unread);
    const Node* const its = isOfPart ? &text.Located(*part) : nullptr;
    const Text whole = its ? text.InClauses(*text.Clause()) : Text();
    if (its != text.Clause() && !whole.empty())
      rows = U'(' + rows + U") and " + whole + U" ~= (" +
             text.Replace(*text.Clause(), {{its, U"not " + text.InClauses(*its)}}) + U')';
    Note& note = notes.emplace_back(Note{kind, U"", std::move(rows), isHarmful});
    (note.sentence.append(sentence), ...);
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
    if (!column || name.empty()) return;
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
    const bool excludes = (HasElse() || Is(test, Opcode::IsUnequal) != negated.contains(&test)) &&
                          (text.Clause() || !value.symbol->isAssigned);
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
    add(Note::NoRow, constants.front(), all).selectsNone =
        text.Clause() && !Is(test, Opcode::IsUnequal) && std::ranges::none_of(text.Nodes(), mayBeFalse);
  }

  // A comparison or list.
  void NoteTest(const Node& test) {
    const std::size_t place = !IsList(test) && text.IsConstant(*test.arguments[0]);
    const Node &value = *test.arguments[place], &whole = IsList(test) ? text.Located(test) : test;
    const Node* const other = IsList(test) ? nullptr : &text.SourceOf(*test.arguments[1 - place]);
    if (text.IsConstant(value)) return;
    if (other) {
      for (const auto& [each, limit] : BothOrders(test)) NoteAddedDays(*each, limit);
      const bool isZero = other->kind == Node::Number && other->number == 0;  // total - paid > 0
      if (!IsOrder(test) || isZero || !text.IsConstant(*other)) NoteRounding(test, value, *other);
    }
    if (other && other->isText != value.isText) {  // one of them is converted
      const Node& texts = *test.arguments[value.isText ? place : 1 - place];
      if (!text.IsConstant(texts)) return NoteNumber(texts);
    }
    if (other && !text.IsConstant(*other)) {
      if (value.isText && IsOrder(test)) NoteOrder(test, value, U"");
      return;
    }
    const std::vector<TextView> constants = other ? std::vector{text.Whole(*other)} : text.ElementsOf(test);
    if (value.isText)
      return IsOrder(test) ? NoteOrder(test, value, constants.front()) : NoteTexts(test, value, constants);
    for (const TextView each : constants) {
      NotePercentage(value, each);
      NoteThousands(value, each);
      NoteDays(value, each);
    }
    if (text.DatesOf(value) == DateKind::DateTimes) NoteMidnight(whole, place, value, constants);
  }

  // opens >= '9:30' beside 10:00, paid < '2024-03-05' beside 05/03/24, opens < closes
  void NoteOrder(const Node& test, const Node& value, TextView written) {
    const KnownColumn* const column = text.ColumnOf(value);
    const TextView constant = WithoutQuotes(written);
    if (!column || (!written.empty() && std::ranges::none_of(constant, IsAsciiDigit))) return;
    // The branches of a program may leave out words such as unknown.
    const Text rows = text.Clause() || constant > U":" ? U"" : U"'0' <= " + text.InClauses(value) + U" < ':'";
    const bool changesAll = HasElse() && text.Source().purpose == Purpose::Update;
    std::array<bool, 3> accepted = AcceptedOrders(test, &value == test.arguments[1]);
    const auto negate = [&] { std::ranges::transform(accepted, accepted.begin(), std::logical_not()); };
    if (negated.contains(&test)) negate();
    for (const bool areSelected : {true, false}) {  // then others
      notes.push_back(
          {Note::Order, U"", rows, areSelected || changesAll, column->name, Text(constant), accepted});
      if (changesAll) negate();
    }
  }

  // share < 5, and share = 21 in updates, if no share reaches a quarter of it: 1.2 is correct beside 104%. So
  // is 1.01 as a limit of shares with a tolerance.
  void NotePercentage(const Node& value, TextView constant) {
    constexpr double kLimit = 1.1;
    constexpr int kWidth = 15;  // hides rounding errors
    const KnownColumn* const column = text.ColumnOf(value);
    const double number = TextToNumber(WithoutQuotes(constant)).value_or(0);
    if (!column || !column->isPercentage || !(std::abs(number) >= kLimit)) return;
    const Text share = FromAscii(NumberToText(number / 100, kWidth)),
               near = FromAscii(NumberToText(std::abs(number) / 4, kWidth));
    notes.push_back({Note::NoRow,
                     column->name + U" contains percentages, where 5% is 0.05." + Instead(share, constant),
                     U"abs(" + NameLiteral(column->name) + U") >= " + near, true});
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

  static bool MayBeDays(double number) { return 0 < std::abs(number) && std::abs(number) <= 366; }

  // shipped - ordered > 5 for dates with times
  void NoteDays(const Node& value, TextView written) {
    const Node &source = text.SourceOf(value),
               &difference = Is(source, Opcode::Absolute) ? *source.arguments[0] : source;
    const bool isInSeconds = Is(difference, Opcode::Subtract) && !text.HasDates(difference) &&
                             std::max(text.DatesOf(*difference.arguments[0]),
                                      text.DatesOf(*difference.arguments[1])) == DateKind::DateTimes;
    if (isInSeconds && MayBeDays(TextToNumber(written).value_or(0)))
      Add(Note::SomeRows, difference, U"abs(#) >= 86400", true,
          U"Differences of times are in seconds. For days, write: (", text.Whole(difference), U") / 86400");
  }

  // shipped > ordered + 7 for dates with times, and due = ordered + 7 if these are in whole minutes
  void NoteAddedDays(const Node& value, const Node* other) {
    const Node& sum = text.SourceOf(value);
    const bool isIt = IsSum(sum) && text.DatesOf(sum) == DateKind::DateTimes;
    if (!isIt || !MayBeDays(sum.arguments[1]->number)) return;
    const bool mayBeMinutes = std::fmod(sum.arguments[1]->number, 60) == 0;
    const Text days(text.Whole(*sum.arguments[1])), time = text.InClauses(*sum.arguments[0]);
    if (!other && mayBeMinutes) return;
    Add(other ? Note::SomeRows : Note::NoRow, other ? *other : *sum.arguments[0],
        other ? U"abs(# - " + time + U") >= 86400" : U"mod(#, 60) ~= 0", true,
        U"Numbers that are added to times are seconds.", Instead(days + U" * 86400", days));
  }

  // profit > 1.250 beside 12000, since nobody writes the last zero of a decimal
  void NoteThousands(const Node& value, TextView written) {
    static const std::regex kGroups(R"(-?[1-9]\d{0,2}\.\d\d0)");
    const std::string number = ToUtf8(WithoutQuotes(written).substr(0, 12));
    if (std::regex_match(number, kGroups))
      Add(Note::SomeRows, value, U"abs(#) >= 1000 and # = floor(#)", true, written, U" is ",
          FromAscii(NumberToText(*TextToNumber(number), 12)), U". Write thousands without a point.");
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
    Add(Note::SomeRows, first, areClose + whole + (AcceptedOrders(test, 0)[1] ? U" = 0" : U" = 1"), true,
        U"Some values differ only by rounding errors. To treat them as equal, round both sides: round(",
        text.Whole(first), U", 0.01)");
  }

  // a and b > 3, where `a` counts as true unless it is 0
  void NoteFlag(const Node& value) {
    if (!text.ColumnOf(value) || value.isText) return;
    const TextView rows = U"not missing(#) and not (# in (0 1))";
    const TextView name = text.Whole(value);
    if (&value == text.Clause()) return Add(Note::CutOff, value, rows, true, ExplainSingleValue(name));
    for (const Note::Kind kind : {Note::SomeRows, Note::OfChanges})
      Add(kind, value, rows, true, name,
          U" has other values than 0 and 1. It counts as true unless it is 0.");
  }

  // region + code, start > 9 beside 9:30, surcharge > 1 beside 1,5 or 20 %
  void NoteNumber(const Node& texts, bool isHarmful = false) {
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
      NoteNumber(*each);
      Add(Note::SomeRows, *each, U"abs(# + 0) >= 2 ** 53", true,
          U"Calculations lose the last digits of long numbers in ", text.Whole(*each), U".");
    }
    const Node &first = *node.arguments[0], *const second = node.arguments[1];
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
    if (text.IsConstant(value)) NotePercentage(target, text.Whole(value));
    const auto isColumn = [&](const Node& each) { return text.ColumnOf(each) == &column; };
    if (IsTruth(value) && !column.isText && !HasPart(value, isColumn))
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
