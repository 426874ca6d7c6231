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
// They also hold for conditions of programs. Assignments are checked for units, flags and lost leading zeros.
#include <set>

#include "row_language/checks/checks.h"

namespace zolt {
namespace {

using namespace programs;

constexpr std::size_t kMostNotes = 50, kMostNodes = 10'000;  // longer texts have been generated
constexpr TextView kIsNoFlag = U" not in ('' '0' '1')";

bool IsMissingConstant(TextView written) { return KindOfConstant(written) == ConstantKind::Missing; }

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
      if (IsJoined(node)) NoteFlag(*first);
      if (IsJoined(node)) NoteFlag(*second);
      if (!IsComparison(node) && !IsList(node)) continue;
      if (!text.IsConstant(*first)) NoteTest(node, 0);
      if (second && !text.IsConstant(*second)) NoteTest(node, 1);
      if (second) NoteRounding(node);
    }
    NoteFlag(clause);
    for (Note& note : notes) {
      if (!note.missing.empty() && !certain.contains(&clause)) Restrict(note, certain);
    }
    return std::move(notes);
  }

 private:
  Text Enclosed(const Node& node) const { return U'(' + Text(text.Whole(node)) + U')'; }
  // Restricts a note to rows that would be left out, or selected, if these parts of the condition changed.
  void Restrict(Note& note, const AnalyzedText::Replacements& parts) const {
    note.rows += U" and " + Enclosed(clause) + U" ~= (" + text.Replace(clause, parts) + U')';
  }

  // Adds a note for those of its rows whose selection depends on this test.
  void Add(const Node& test, Note note) {
    if (note.rows.empty() || notes.size() == kMostNotes) return;
    const Node& its = text.Located(test);
    if (&its != &clause) Restrict(note, {{&its, U"not " + Enclosed(its)}});
    notes.push_back(std::move(note));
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
        acceptsMissing = ifLess != isNegated || (ifEqual != isNegated && !isCompared);
    if (acceptsMissing && !isLimited && !treatsMissing)
      NoteMissing(test, value, value.isText && other && !other->isText ? U" + 0" : U"");
    if (treatsMissing && constants.empty()) return;  // note > ''
    if (value.isText) return NoteTexts(test, value, constants);
    Add(test, NoteOnTerms(text, value));
    for (const TextView each : constants) {
      Add(test, NoteOnNumber(text, value, Enclosed(value), each));
      if (ifEqual != ifGreater) NoteMidnight(test, value, each, ifGreater);
    }
  }

  void NoteMissing(const Node& test, const Node& value, TextView conversion) {
    const Text name = Text(text.Whole(value)) + Text(conversion), isMissing = U"missing(" + name + U')';
    if (notes.size() == kMostNotes) return;
    notes.push_back({.sentence = U"# no value in " + name + U": missing values are less than all others.",
                     .rows = isMissing + U" and " + Enclosed(clause),
                     .missing = isMissing});
    const Node& its = text.Located(test);
    Text& written = certain.try_emplace(&its, text.Whole(its)).first->second;
    written = U'(' + written + (negated.contains(&its) ? U") or " : U") and not ") + isMissing;
  }

  void NoteTexts(const Node& test, const Node& value, const std::vector<TextView>& constants) {
    const KnownColumn* const column = text.ColumnOf(value);
    const bool isWord = !constants.empty() && constants[0].find_first_of(U"0123456789") == TextView::npos;
    if (!column || constants.size() > kMostNotes || (IsOrder(test) ? isWord : constants.empty())) return;
    Note note{.rows = U"1", .column = column->name};
    for (const TextView each : constants) {
      if (!IsOrder(test)) note.texts.emplace_back(TrimRight(Lexer(each).Current().text));
    }
    Add(test, std::move(note));
  }

  void NoteMidnight(const Node& test, const Node& value, TextView date, bool isAfter) {
    const std::optional<std::int32_t> day = ReadDay(WithoutQuotes(date));
    if (!day || date.find(U':') != date.npos || text.DatesOf(value) != DateKind::DateTimes) return;
    const Text first = QuotedDay(*day), name(text.Whole(value)), next = QuotedDay(*day + 1);
    if (isAfter && text.Written().find(WithoutQuotes(next)) != TextView::npos)
      return;  // '2026-05-08' < opened < '2026-05-09'
    Add(test, {.sentence = U"A date without a time means midnight. All of this day is " + first + U" <= " +
                           name + U" < " + next + U'.',
               .rows = first + U" < " + name + U" < " + next});
  }

  void NoteRounding(const Node& test) {
    const auto& [first, second, third] = test.arguments;
    const Node* calculated = nullptr;  // whose first operand tells how large the errors may be
    const auto isCalculation = [&](const Node& part) {
      if (IsSum(part) || IsProduct(part) || Is(part, Opcode::AddSkipping)) calculated = &part;
      return calculated != nullptr;
    };
    if (first->isText || second->isText || text.HasDates(*first) || text.HasDates(*second)) return;
    if (!HasPart(*first, isCalculation) && !HasPart(*second, isCalculation)) return;
    const Node& size = IsSum(*calculated) ? *calculated->arguments[0] : *calculated;
    const bool acceptsEqual = AcceptedOrders(test, 0)[1];
    Add(test, {.sentence = U"Some values differ only by rounding errors. Write round(" +
                           Text(text.Whole(*calculated)) + U", 0.000001).",
               .rows = U"0 < abs(" + Enclosed(*first) + U" - " + Enclosed(*second) + U") < 1e-12 * abs" +
                       Enclosed(size) + U" and " + Enclosed(test) + (acceptsEqual ? U" = 0" : U" = 1")});
  }

  // units or price > 3, or --where units > 3 without quotes. Conditions of programs are in parentheses.
  void NoteFlag(const Node& flag) {
    const Text name(text.Whole(flag));
    if (!text.ColumnOf(flag) || flag.isText) return;
    Add(flag, {.sentence = &flag == &clause && !text.Written().starts_with(U'(')
                               ? ExplainSingleValue(name)
                               : name + U" has other values than 0 and 1, and isn't compared with anything.",
               .rows = name + Text(kIsNoFlag)});
  }

  const AnalyzedText& text;
  const Node& clause;
  std::vector<Note> notes;
  std::set<const Node*> negated;       // behind an odd number of `not`
  AnalyzedText::Replacements certain;  // tests that no row meets only because it lacks a value
};

}  // namespace

std::vector<Note> ParsedText::FindNotes() const {
  const AnalyzedText& text = *analysis;
  if (!text.Compiles() || !text.IsNew() || !text.Clause() || text.Nodes().size() >= kMostNodes) return {};
  return ClauseNotes(text).Find();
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
    for (const Node* const each : node.arguments) {
      if (each) VisitOperands(analysis->SourceOf(*each), insert);
    }
  }
  return names;
}

std::vector<ProgramChange> ParsedText::FindChanges() const {
  const AnalyzedText& text = *analysis;
  if (!text.Compiles() || !text.IsNew()) return {ProgramChange()};
  std::vector<ProgramChange> found;
  bool hasOthers = false;          // in unknown rows, or too many to note
  std::vector<Text> blocks{U"1"};  // their conditions; empty if these don't only depend on the columns
  for (const SourcePlace& place : text.Parsed().places) {
    const Text outer = found.size() < kMostNotes ? blocks.back() : Text(),
               value = place.value && !outer.empty() ? text.InClauses(*place.value) : Text();
    Text inner;  // for the rows of the block in which the value is true, or false
    if (!value.empty())
      inner = (outer == U"1" ? U"" : outer + U" and ") + (place.sense ? U"" : U"not ") + value;
    if (place.kind == SourcePlace::Block) blocks.push_back(outer);
    if (place.kind == SourcePlace::Branch) blocks.push_back(inner);
    if (place.kind == SourcePlace::Reached) blocks.back() = inner;
    if (place.kind == SourcePlace::BranchEnd) blocks.pop_back();
    if (place.kind != SourcePlace::Assignment) continue;
    hasOthers |= outer.empty();
    if (outer.empty()) continue;
    const Node &target = *place.target, &source = text.SourceOf(*place.value);
    ProgramChange change{outer, outer, {NoteOnTerms(text, source)}};
    if (const KnownColumn* const column = text.ColumnOf(target)) {
      const bool isConverted = target.isText != place.value->isText;
      const Text name = NameLiteral(column->name);
      if (!isConverted && !value.empty()) change.changes += U" and " + name + U" ~= " + value;
      if (!target.isText) change.notes.push_back(NoteOnNumber(text, target, name, text.Whole(source)));
      const auto isOwn = [&](const Node& part) { return text.ColumnOf(part) == column; };
      if (IsTruth(source) && !HasPart(source, isOwn))  // price = units = 0, unlike units = units > 0
        change.notes.push_back(
            {.sentence = column->name + U" has other values than 0 and 1, and would only get these.",
             .rows = name + Text(kIsNoFlag)});
      if (target.isText && isConverted)  // phone = phone + 0
        change.notes.push_back({.sentence = column->name + U" has leading zeros, which numbers lose.",
                                .rows = U"'00' <= " + name + U" < '0:'"});
    } else if (target.kind == Node::Variable && !target.symbol->isInput && !text.Varies(*target.symbol)) {
      change.changes = U"0";  // only the use of this variable changes rows
    }
    if (!inner.empty() && IsTruth(source)) found.push_back({inner, change.changes});
    found.push_back(std::move(change));
  }
  if (hasOthers) found.emplace_back();
  return found;
}

}  // namespace zolt
