// Finds rows that a condition or a branch of a program selects because a value is missing, and thus less than
// all others.
#include "row_language/checks/checks.h"

namespace zolt::programs {
namespace {

class DoubtFinder {
 public:
  DoubtFinder(const AnalyzedText& itsText, std::vector<Note>& itsNotes) : text(itsText), notes(itsNotes) {
    for (const Node& node : text.Nodes()) {  // arguments first
      if (MayBeMissing(node)) mayBeMissing.insert(&node);
    }
  }

  void Find() {
    if (text.Clause()) Visit(*text.Clause(), true);
    for (const SourcePlace& place : text.Parsed().places) Visit(place);
  }

 private:
  // Functions such as max() skip missing values.
  bool MayBeMissing(const Node& node) const {
    const auto may = [&](const Node* operand) { return operand && mayBeMissing.contains(operand); };
    if (text.IsConstant(node)) return IsMissingLiteral(text.SourceOf(node));  // mean() begins with one
    if (LeavesOutMissing(node) || Is(node, Opcode::Join))
      return may(node.arguments[0]) && may(node.arguments[1]);
    return node.kind == Node::Variable || node.kind == Node::Element || Is(node, Opcode::Substring) ||
           IsLookup(node) || (KeepsMissing(node) && std::ranges::any_of(node.arguments, may));
  }

  // Whether a comparison or list may have this truth because an operand is missing.
  bool MayDecide(const Node& test, std::size_t operand, std::optional<bool> sense) const {
    const Node *const value = test.arguments[operand], *const other = test.arguments[1 - operand];
    const auto isBlank = [](TextView constant) { return KindOfConstant(constant) == ConstantKind::Missing; };
    if (!value || !mayBeMissing.contains(value) || text.IsConstant(*value) ||
        (other ? text.IsConstant(*other) && isBlank(text.Whole(text.SourceOf(*other)))
               : std::ranges::any_of(text.ElementsOf(test), isBlank)))
      return false;
    // After `else`, nobody expects that x = 3 was true.
    if ((IsList(test) || Is(test, Opcode::IsEqual)) && !text.Clause() && sense != true) return false;
    if (!sense) return true;
    const auto [ifLess, ifEqual, ifGreater] = AcceptedOrders(test, operand);
    return ifLess == *sense || (mayBeMissing.contains(other) && ifEqual == *sense);
  }

  // Adds notes for rows in which a condition has this truth, but not if the comparisons that missing values
  // decide are left out.
  void Visit(const Node& condition, bool isTrue) {
    deciding.clear();
    without.clear();
    with.clear();
    mayAdvise = true;
    const Text whole = text.InClauses(condition);
    if (whole.empty()) return;  // it depends on other rows or branches
    // With the truth that it needs, if it needs one.
    using Part = std::pair<const Node*, std::optional<bool>>;
    for (std::vector<Part> left{{&condition, isTrue}}; !left.empty();) {
      const auto [written, sense] = left.back();
      left.pop_back();
      const Node& node = text.SourceOf(*written);
      const auto& [first, second, third] = node.arguments;
      if (node.kind == Node::Not) {
        left.emplace_back(first, sense ? std::optional(!*sense) : sense);
      } else if (IsJoined(node)) {
        left.insert(left.end(), {{second, sense}, {first, sense}});
      } else if (IsComparison(node) || IsList(node)) {
        const auto addTruths = [&](const Node& part) {  // of (math < 2) + (german < 2) = 2
          if (IsTruth(part)) left.emplace_back(&part, std::nullopt);
          return !IsTruth(part);
        };
        for (const std::size_t i : {0, 1}) {
          if (MayDecide(node, i, sense)) Add(node, sense, *node.arguments[i], node.arguments[1 - i]);
          if (node.arguments[i]) VisitOperands(*node.arguments[i], addTruths);
        }
      } else if (!IsTruth(node) && sense != true) {  // not late
        Add(node, sense, node, nullptr);
      }
    }
    const Text certain = text.InClauses(condition, without);
    Text doubt = isTrue ? whole + U" and not " + certain : certain + U" and not " + whole;
    for (const Text& outer : path) doubt += U" and " + outer;
    for (const auto& [name, clause] : deciding) {
      const Text isMissing = U"missing(" + clause + U')';
      Note& note = notes.emplace_back(Note{Note::Missing, name, isMissing + U" and " + doubt});
      note.any = !text.Clause()        ? isMissing
                 : deciding.size() > 1 ? doubt
                                       : Text();  // the same for several notes
      note.isHarmful = isTrue && !IsTested(name) && std::ranges::count(path, U"1") == 0;
      if (!mayAdvise) continue;
      note.without = WithoutParentheses(certain);
      note.with = WithoutParentheses(text.InClauses(condition, with));
    }
  }

  // Adds a value that may decide a test, also to the condition without such tests.
  void Add(const Node& test, std::optional<bool> sense, const Node& value, const Node* other) {
    const Node& part = text.Located(test);
    if (sense == true && part.kind == Node::And && value.isShared) return;  // 1 <= price <= 5
    const Text converted = value.isText && other && !other->isText ? U" + 0" : U"",
               name = Text(text.Whole(value)) + converted,
               clause = text.Clause() ? name : Text(WithoutParentheses(text.InClauses(value))) + converted,
               isMissing = U"missing(" + clause + U')';
    const Text inner(WithoutParentheses(text.InClauses(part)));
    deciding.emplace(name, clause);
    Text& certain = without.try_emplace(&part, inner).first->second;
    mayAdvise = mayAdvise && sense && part.kind != Node::And;  // a < b < 5 has other parts
    if (!sense) {                                              // has the opposite truth if it doesn't count
      certain = U'(' + certain + U") ~= " + isMissing;
      return;
    }
    // If both values are missing, they are equal.
    const auto accepts = [&](std::size_t order) { return AcceptedOrders(test, 0)[order] == *sense; };
    const std::size_t less = &value == test.arguments[0] ? 0 : 2;
    const bool areBoth = other && mayBeMissing.contains(other) && accepts(less) != accepts(1);
    const Text alone = areBoth ? U'(' + isMissing + (accepts(1) ? U" and missing(" : U" and not missing(") +
                                     Text(text.Whole(*other)) + U"))"
                               : isMissing;
    const bool isNeeded = *sense != (part.kind == Node::Not);
    certain += (isNeeded ? U" and not " : U" or ") + isMissing;
    with.try_emplace(&part, inner).first->second += (isNeeded ? U" or " : U" and not ") + alone;
  }

  void Visit(const SourcePlace& place) {
    const Node* const value = place.value;
    const bool isAssigned = place.kind == SourcePlace::Assignment, isWhen = place.kind == SourcePlace::When;
    if (value && (!isAssigned || IsTruth(text.SourceOf(*value)))) {
      Visit(*value, place.sense);
      if (isAssigned || isWhen) Visit(*value, false);  // the next `when` needs that
    }
    if (place.kind == SourcePlace::BranchEnd) path.pop_back();
    if (place.kind != SourcePlace::Branch && !isWhen) return;
    const Text known = value ? text.InClauses(*value) : Text();
    path.push_back(known.empty() ? U"1"  // it depends on other rows or branches
                   : place.sense ? known
                                 : U"not " + known);
  }

  // Whether a program treats rows without this value in another place, as after `when (missing(x))`.
  bool IsTested(const Text& name) const {
    Text all = FoldCase(text.Written()), value = FoldCase(name);
    std::erase(all, U' ');
    std::erase(value, U' ');
    const std::size_t dot = all.find(value + U"=.");  // not x = .5 and the assignment x = .
    const bool isCompared =
        dot != all.npos && TextView(U"0123456789;\0", 12).find(all[dot + value.size() + 2]) == TextView::npos;
    return !text.Clause() && (isCompared || all.find(U"missing(" + value + U')') != all.npos);
  }

  const AnalyzedText& text;
  std::vector<Note>& notes;
  std::unordered_set<const Node*> mayBeMissing;
  std::map<Text, Text> deciding;  // values that decide the last condition, as written and for clauses
  bool mayAdvise = true;
  AnalyzedText::Replacements without, with;  // comparisons that leave out missing values, or accept them
  std::vector<Text> path;                    // conditions of the branches around a place
};

}  // namespace

void FindDoubts(const AnalyzedText& text, std::vector<Note>& notes) { DoubtFinder(text, notes).Find(); }

}  // namespace zolt::programs
