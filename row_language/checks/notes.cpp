// Finds what may not be meant in a condition, if the rows show that it matters. These are all rules:
//
//   missing values   price < 5 also selects rows without a price
//   texts            status <> 'invoiced' also selects those with Invoiced, and day > '2024-01-15' some with
//                    earlier dates if these are written as 3.1.2024
//   units            vat > 5 selects none, since 5% is 0.05 (in units.cpp)
//   midnight         opened <= '2026-01-31' leaves out nearly all of that day
//   rounding errors  total - paid > 0 also selects those that were paid in parts
//   flags            units or price > 5 selects all rows with units
//
// They also hold for programs, whose conditions are clauses, too. Assignments have the rules for units and
// flags, and code = code + 1 loses leading zeros.
#include <set>

#include "row_language/checks/checks.h"

namespace zolt {
namespace {

using namespace programs;

constexpr std::size_t kMostNotes = 50;  // or conditions; longer texts have been generated

bool IsMissingConstant(TextView written) {
  return !written.empty() && KindOfConstant(written) == ConstantKind::Missing;
}
Text IsNoFlag(const Text& value) { return U"not missing(" + value + U") and " + value + U" not in (0 1)"; }

class ClauseNotes {
 public:
  explicit ClauseNotes(const AnalyzedText& itsText) : text(itsText), clause(*itsText.Clause()) {}

  std::vector<Note> Find() {
    for (auto node = text.Nodes().rbegin(); node != text.Nodes().rend(); ++node) {  // the outer ones first
      const bool isNegated = negated.contains(&*node) != (node->kind == Node::Not);
      if (isNegated) negated.insert(node->arguments.begin(), node->arguments.end());
    }
    for (const Node& node : text.Nodes()) {
      const auto& [first, second, third] = node.arguments;
      if (node.kind == Node::Not && text.ColumnOf(*first)) NoteMissing(*first, *first, {});  // not late
      if (IsJoined(node)) NoteFlag(*first), NoteFlag(*second);
      if (!IsComparison(node) && !IsList(node)) continue;
      if (!text.IsConstant(*first)) NoteTest(node, 0);
      if (second && !text.IsConstant(*second)) NoteTest(node, 1);
      if (second) NoteRounding(node);
    }
    NoteFlag(clause);
    const Text decided = certain.contains(&clause) ? Text() : DecidedBy(certain);
    for (Note& note : notes) {
      if (!note.missing.empty()) note.decided = decided;
    }
    return std::move(notes);
  }

 private:
  // Adds a note for those of its rows whose selection depends on this test.
  void Add(const Node& test, Note note) {
    if (note.rows.empty() || notes.size() == kMostNotes) return;
    const Node& its = text.Located(test);
    if (&its != &clause) note.decided = DecidedBy({{&its, U"not (" + Text(text.Whole(its)) + U')'}});
    notes.push_back(std::move(note));
  }
  // A clause for the rows that are only selected, or only left out, if these parts of the condition change.
  Text DecidedBy(const AnalyzedText::Replacements& parts) const {
    return U'(' + Text(text.Whole(clause)) + U") ~= (" + text.Replace(clause, parts) + U')';
  }

  // The operand of a comparison or list that isn't constant.
  void NoteTest(const Node& test, std::size_t place) {
    const Node &value = *test.arguments[place], *const other = test.arguments[1 - place];
    std::vector<TextView> constants;
    if (!other) constants = text.ElementsOf(test);
    if (other && text.IsConstant(*other)) constants = {text.Whole(*other)};
    const bool isCompared = !constants.empty(),
               treatsMissing = std::erase_if(constants, IsMissingConstant) > 0;  // price <> .
    const auto [ifLess, ifEqual, ifGreater] = AcceptedOrders(test, place);
    const bool isNegated = negated.contains(&test), isLimited = value.isShared && !isNegated,  // 1 <= x <= 5
        mayDecide = ifLess != isNegated || (ifEqual != isNegated && !isCompared);
    if (mayDecide && !isLimited && !treatsMissing)
      NoteMissing(test, value, value.isText && other && !other->isText ? U" + 0" : U"");
    const bool isFilled = treatsMissing && constants.empty();  // note > ''
    if (value.isText) return isFilled ? void() : NoteTexts(test, value, constants);
    Add(test, NoteOnTerms(text, value, other));
    if (text.HasDates(value)) {
      if (ifEqual != ifGreater) NoteMidnight(test, value, constants, ifGreater);
      return;
    }
    for (const TextView each : constants) Add(test, NoteOnNumber(text, value, Text(text.Whole(value)), each));
  }

  void NoteMissing(const Node& test, const Node& value, TextView conversion) {
    if (notes.size() == kMostNotes) return;
    const Text name = Text(text.Whole(value)) + Text(conversion), isMissing = U"missing(" + name + U')';
    notes.push_back({.sentence = U"# no value in " + name + U": missing values are less than all others.",
                     .rows = isMissing + U" and (" + Text(text.Whole(clause)) + U')',
                     .missing = isMissing});
    const Node& its = text.Located(test);
    Text& written = certain.try_emplace(&its, text.Whole(its)).first->second;
    written = U'(' + written + (negated.contains(&its) ? U") or " : U") and not ") + isMissing;
  }

  void NoteTexts(const Node& test, const Node& value, const std::vector<TextView>& constants) {
    const KnownColumn* const column = text.ColumnOf(value);
    if (!column || constants.size() > kMostNotes) return;
    Note note{.rows = U"1", .column = column->name};
    if (IsOrder(test)) return Add(test, std::move(note));
    if (constants.empty()) return;
    for (const TextView each : constants) note.texts.emplace_back(TrimRight(Lexer(each).Current().text));
    Add(test, std::move(note));
  }

  void NoteMidnight(const Node& test, const Node& value, const std::vector<TextView>& constants,
                    bool isAfter) {
    for (const TextView each : constants) {
      const std::optional<std::int32_t> day = ReadDay(WithoutQuotes(each));
      const bool hasTime = each.find(U':') != each.npos;
      if (!day || hasTime || text.DatesOf(value) != DateKind::DateTimes) continue;
      const Text first = QuotedDay(*day), name(text.Whole(value)), next = QuotedDay(*day + 1);
      const bool isRange = isAfter && text.Written().find(WithoutQuotes(next)) != TextView::npos;
      if (isRange) continue;  // '2026-05-08' < opened < '2026-05-09'
      Add(test, {.sentence = U"A date without a time means midnight. All of this day is " + first + U" <= " +
                             name + U" < " + next + U'.',
                 .rows = first + U" < " + name + U" < " + next});
    }
  }

  void NoteRounding(const Node& test) {
    const auto& [first, second, third] = test.arguments;
    const Node* calculated = nullptr;  // whose first operand tells how large the errors may be
    const auto isCalculation = [&](const Node& part) {
      if (IsSum(part) || IsProduct(part) || Is(part, Opcode::AddSkipping)) calculated = &part;
      return calculated != nullptr;
    };
    if (first->isText || second->isText || text.HasDates(*first) || text.HasDates(*second)) return;
    const bool isFirst = HasPart(*first, isCalculation);
    if (!isFirst && !HasPart(*second, isCalculation)) return;
    const Text left(text.Whole(*first)), right(text.Whole(*second)),
        size(text.Whole(IsSum(*calculated) ? *calculated->arguments[0] : *calculated));
    const bool acceptsEqual = AcceptedOrders(test, 0)[1];
    Add(test, {.sentence = U"Some values differ only by rounding errors. Write round(" +
                           Text(text.Whole(*calculated)) + U", 0.000001).",
               .rows = U"0 < abs((" + left + U") - (" + right + U")) < 1e-12 * abs(" + size + U") and (" +
                       Text(text.Whole(test)) + (acceptsEqual ? U") = 0" : U") = 1")});
  }

  // units or price > 3, and in --where units > 3, the shell takes "> 3" for itself. Conditions of programs
  // are in parentheses.
  void NoteFlag(const Node& flag) {
    const Text name(text.Whole(flag));
    if (!text.ColumnOf(flag) || flag.isText) return;
    Add(flag, {.sentence = &flag == &clause && !text.Written().starts_with(U'(')
                               ? ExplainSingleValue(name)
                               : name + U" has other values than 0 and 1, and isn't compared with anything.",
               .rows = IsNoFlag(name)});
  }

  const AnalyzedText& text;
  const Node& clause;
  std::vector<Note> notes;
  std::set<const Node*> negated;       // behind an odd number of `not`
  AnalyzedText::Replacements certain;  // tests that no row meets only because it lacks a value
};

}  // namespace

std::vector<Note> ParsedText::FindNotes() const {
  constexpr std::size_t kMostNodes = 10'000;
  const bool isClause = analysis->Compiles() && analysis->IsNew() && analysis->Clause();
  return isClause && analysis->Nodes().size() < kMostNodes ? ClauseNotes(*analysis).Find()
                                                           : std::vector<Note>();
}

std::set<Text> ParsedText::FindTestedForMissing() const {
  std::set<Text> names;
  const auto insert = [&](const Node& part) {
    if (part.symbol && part.symbol->isInput) names.insert(part.symbol->name);
    return true;
  };
  for (const Node& node : analysis->Nodes()) {
    const auto& [first, second, third] = node.arguments;
    std::vector<TextView> compared;
    if (IsComparison(node)) compared = {analysis->Whole(*first), analysis->Whole(*second)};
    if (IsList(node)) compared = analysis->ElementsOf(node);
    if (!Is(node, Opcode::IsMissingNumber) && std::ranges::none_of(compared, IsMissingConstant)) continue;
    VisitOperands(node, [&](const Node& part) {
      if (part.kind == Node::Variable) VisitOperands(analysis->SourceOf(part), insert);
      return true;
    });
  }
  return names;
}

std::vector<ProgramChange> ParsedText::FindChanges() const {
  const AnalyzedText& text = *analysis;
  if (!text.Compiles() || !text.IsNew()) return {ProgramChange()};
  std::vector<ProgramChange> found;
  // The conditions of each block. Nothing if they don't only depend on the columns.
  std::vector<std::optional<Text>> blocks{U"1"};
  for (const SourcePlace& place : text.Parsed().places) {
    if (found.size() >= kMostNotes) {
      found.emplace_back();
      break;
    }
    const Text value = place.value ? text.InClauses(*place.value) : Text();
    std::optional<Text> inner = blocks.back();
    if (inner && !value.empty())
      *inner = (*inner == U"1" ? U"" : *inner + U" and ") + (place.sense ? U"" : U"not ") + value;
    else if (place.kind != SourcePlace::Block)
      inner.reset();
    if (place.kind == SourcePlace::BranchEnd || place.kind == SourcePlace::Reached) blocks.pop_back();
    if (place.kind != SourcePlace::Assignment) {
      if (place.kind != SourcePlace::BranchEnd) blocks.push_back(std::move(inner));
      continue;
    }
    if (!blocks.back()) {
      found.emplace_back();
      continue;
    }
    const Node& source = text.SourceOf(*place.value);
    const KnownColumn* const column = text.ColumnOf(*place.target);
    ProgramChange change{*blocks.back(), *blocks.back(), {NoteOnTerms(text, source)}};
    const bool isVariable = place.target->kind == Node::Variable && !place.target->symbol->isInput;
    if (isVariable && text.Source().purpose == Purpose::Update && !text.Varies(*place.target->symbol))
      change.changes = U"0";  // cheap = price < 3, whose use is a condition or change itself
    if (column && column->isText == place.value->isText) {
      const Text name = NameLiteral(column->name);
      if (!value.empty()) change.changes += U" and " + name + U" ~= " + value;
      const auto isOwn = [&](const Node& part) { return text.ColumnOf(part) == column; };
      if (IsTruth(source) && !HasPart(source, isOwn))  // price = units = 0, unlike units = units > 0
        change.notes.push_back(
            {.sentence = column->name + U" has other values than 0 and 1, and would only get these.",
             .rows = IsNoFlag(name)});
      if (text.IsConstant(*place.value) && !text.HasDates(*place.target))
        change.notes.push_back(NoteOnNumber(text, *place.target, name, text.Whole(source)));
    } else if (column && column->isText) {  // phone = phone + 0
      change.notes.push_back({.sentence = column->name + U" has leading zeros, which numbers lose.",
                              .rows = U"'00' <= " + NameLiteral(column->name) + U" < '0:'"});
    }
    if (inner && IsTruth(source)) found.push_back({*inner, change.changes});
    found.push_back(std::move(change));
  }
  return found;
}

}  // namespace zolt
