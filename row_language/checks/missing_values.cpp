// Finds rows that a condition or a branch of a program selects because a value is missing, and thus less than
// all others. What variables contain there is known only when the program runs, so it gets statements that
// mark these rows, and those in which a variable cuts a text.
#include <set>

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

  Text Find() {
    if (text.Clause()) Visit(*text.Clause(), true);
    for (const SourcePlace& place : text.Parsed().places) {
      CopyUntil(place.position);
      Visit(place);
    }
    CopyUntil(text.Written().size());
    return marks == 0 ? Text() : WithOwnColumns();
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

  // Whether the value comes from another row. In the first one, nobody expects it.
  bool IsKept(const Node& value) const {
    return HasPart(value, [&](const Node& part) {
      return part.symbol && part.symbol->isRetained && text.IsUnchanged(part);
    });
  }

  // Whether a comparison or list may have this truth because an operand is missing.
  bool MayDecide(const Node& test, std::size_t operand, std::optional<bool> sense, bool isElse) const {
    const Node *const value = test.arguments[operand], *const other = test.arguments[1 - operand];
    const auto isBlank = [](TextView constant) { return KindOfConstant(constant) == ConstantKind::Missing; };
    if (!value || !mayBeMissing.contains(value) || text.IsConstant(*value) ||
        (other ? text.IsConstant(*other) && isBlank(text.Whole(text.SourceOf(*other)))
               : std::ranges::any_of(text.ElementsOf(test), isBlank)))
      return false;
    // After `else`, nobody expects that x = 3 was true.
    if ((IsList(test) || Is(test, Opcode::IsEqual)) && isElse && sense != true) return false;
    // Where groups begin, as in region ~= last, one may have no value.
    if (Is(test, Opcode::IsUnequal) && (IsKept(*value) || IsKept(*other))) return false;
    if (!sense) return true;
    const auto [ifLess, ifEqual, ifGreater] = AcceptedOrders(test, operand);
    return ifLess == *sense || (mayBeMissing.contains(other) && ifEqual == *sense);
  }

  // Adds notes for rows in which a condition has this truth, but not if the comparisons that missing values
  // decide are left out. Without a truth, also for those that change the result of a calculation.
  void Visit(const Node& condition, std::optional<bool> truth) {
    deciding.clear();
    without.clear();
    with.clear();
    mayAdvise = true;
    const TextView whole = text.Whole(condition);
    if (!text.Clause() && whole.find(U';') != whole.npos) return;  // select (x); when (5)
    // With the truth that it needs, if it needs one.
    using Part = std::pair<const Node*, std::optional<bool>>;
    for (std::vector<Part> left{{&condition, truth}}; !left.empty();) {
      const auto [part, sense] = left.back();
      left.pop_back();
      const Node& node = *part;
      const auto& [first, second, third] = node.arguments;
      const auto addTruths = [&](const Node& operand) {  // of (math < 2) + (german < 2) = 2
        if (IsTruth(operand)) left.emplace_back(&operand, std::nullopt);
        return !IsTruth(operand);
      };
      if (node.kind == Node::Not) {
        left.emplace_back(first, sense ? std::optional(!*sense) : sense);
      } else if (IsJoined(node)) {
        left.insert(left.end(), {{second, sense}, {first, sense}});
      } else if (IsComparison(node) || IsList(node)) {
        for (const std::size_t i : {0, 1}) {
          if (MayDecide(node, i, sense, truth != true))
            Add(node, sense, *node.arguments[i], node.arguments[1 - i]);
          if (node.arguments[i]) VisitOperands(*node.arguments[i], addTruths);
        }
      } else if (!IsTruth(node) && !truth && &node == &condition) {
        VisitOperands(node, addTruths);
      } else if (!IsTruth(node) && sense != true) {  // not late
        Add(node, sense, node, nullptr);
      }
    }
    const Text certain = text.Replace(condition, without), more = text.Replace(condition, with);
    const auto compare = [&](TextView how) { return U'(' + Text(whole) + Text(how) + certain + U')'; };
    for (const auto& [name, isKept] : deciding) {
      const Text isMissing = U"missing(" + name + U") and ", doubt = compare(U") and not (");
      Note note{Note::Missing, name, isMissing + doubt, true};
      if (mayAdvise) note.without = WithoutParentheses(certain), note.with = WithoutParentheses(more);
      if (text.Clause()) {
        if (deciding.size() > 1) note.any = doubt;  // the same for several notes
        notes.push_back(std::move(note));
        continue;
      }
      const Text mayCount = isMissing + (isKept ? own + U"row > 1 and " : U"");
      if (truth != false) Mark(std::move(note), mayCount + compare(U") > ("));
      if (truth != true) Mark({Note::Missing, name, U""}, mayCount + compare(U") < ("));
    }
  }

  // Adds a value that may decide a test, also to the condition without such tests.
  void Add(const Node& test, std::optional<bool> sense, const Node& value, const Node* other) {
    const Node& part = text.Located(test);
    if (sense == true && part.kind == Node::And && value.isShared) return;  // 1 <= price <= 5
    const Text converted = value.isText && other && !other->isText ? U" + 0" : U"",
               name = Text(text.Whole(value)) + converted, isMissing = U"missing(" + name + U')',
               inner(text.Whole(part));
    deciding.emplace(name, IsKept(value));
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
    constexpr std::size_t kMostBefore = 50;  // conditions of a `select`
    const bool isWhen = place.kind == SourcePlace::When;
    if (isWhen || place.kind == SourcePlace::Branch) made += U" do; ";
    if (place.kind == SourcePlace::BranchEnd) made += U"; end; ";
    if (place.kind == SourcePlace::Select) selects.emplace_back();
    if (place.kind == SourcePlace::SelectEnd) selects.pop_back();
    if (isWhen) {
      for (const Node* const before : selects.back()) Visit(*before, false);
    }
    if (!place.value) return;
    if (isWhen && selects.back().size() < kMostBefore) selects.back().push_back(place.value);
    const bool isAssigned = place.kind == SourcePlace::Assignment;
    if (isAssigned) MarkCut(*place.target, *place.value);
    if (!isAssigned || IsTruth(*place.value)) Visit(*place.value, place.sense);
    if (isAssigned && HasPart(*place.value, IsTruth))
      Visit(*place.value, IsTruth(*place.value) ? std::optional(false) : std::nullopt);
  }

  // Adds a note of a program, and marks its rows there. Several places may have the same one.
  void Mark(Note note, const Text& doubt) {
    constexpr int kMostMarks = 50;  // longer programs have been generated
    note.isHarmful &= text.Source().purpose == Purpose::Update && !IsTested(note.sentence);
    if (!note.isHarmful) note.without = note.with = {};
    auto same = std::ranges::find_if(notes, [&](const Note& each) {
      return each.kind == note.kind && each.sentence == note.sentence && each.isHarmful == note.isHarmful &&
             each.without == note.without;
    });
    if (same == notes.end()) {
      if (marks == kMostMarks) return;
      note.rows = own + U"mark" + FromAscii(std::to_string(marks++));
      note.isMarked = true;
      same = notes.insert(notes.end(), std::move(note));
    }
    made += U"if " + doubt + U" then do; " + same->rows + U" = 1; __zolt_output = 1; end; ";
  }

  // length t $5; t = region || id
  void MarkCut(const Node& target, const Node& value) {
    const Symbol* const variable = target.symbol;
    const bool mayBeCut = variable && !variable->isInput && variable->isDeclared && target.isText &&
                          value.isText && TextLength(value) > variable->length;
    if (!mayBeCut) return;
    const Text cut = own + variable->name, whole(text.Whole(value));
    lengths += U"length " + NameLiteral(cut) + U" $" + FromAscii(std::to_string(variable->length)) + U"; ";
    made += NameLiteral(cut) + U" = " + whole + U"; ";
    Mark({Note::SomeRows,
          U"Some texts are too long for \"" + variable->name + U"\". Declare a larger length.", U"", true},
         NameLiteral(cut) + U" ~= (" + whole + U')');
  }

  // Whether a program treats rows without this value in another place, as after `when (missing(x))`.
  bool IsTested(const Text& name) const {
    Text all = FoldCase(text.Written()), value = FoldCase(name);
    std::erase(all, U' ');
    std::erase(value, U' ');
    const std::size_t dot = all.find(value + U"=.");  // not x = .5 and the assignment x = .
    const bool isCompared =
        dot != all.npos && TextView(U"0123456789;\0", 12).find(all[dot + value.size() + 2]) == TextView::npos;
    return isCompared || all.find(U"missing(" + value + U')') != all.npos;
  }

  void CopyUntil(std::size_t end) {
    made.append(text.Written().substr(copied, end - copied));
    copied = end;
  }

  // The program with variables in place of the columns that it assigns, since only updates can change these.
  // It returns the marked rows, and no others.
  Text WithOwnColumns() const {
    const Text rows = own + U"row";
    Text all = made.find(rows) == made.npos ? lengths : lengths + rows + U" + 1; ";
    std::set<Text> assigned;
    for (const Symbol& each : text.Parsed().symbols.InOrder()) {
      if (!each.isInput || !each.isAssigned) continue;
      assigned.insert(FoldCase(each.name));
      all += NameLiteral(own + each.name) + U" = " + NameLiteral(each.name) + U"; ";
    }
    std::size_t done = 0;
    bool begins = true;
    for (Lexer lexer(made); lexer.Current().kind != Token::End; lexer.Next()) {
      const Token &word = lexer.Current(), next = lexer.Peek();
      const bool isKeyword = begins && word.kind == Token::Name && !next.Is("=") && !next.Is("+") &&
                             !next.Is("{") && !next.Is("["),
                 isColumn = (word.kind == Token::Name || word.kind == Token::QuotedName) && !isKeyword &&
                            !next.Is("(") && assigned.contains(FoldCase(word.text));
      begins = word.Is(";") || word.Is(":");
      if (!isColumn && !(isKeyword && (word.Is("delete") || word.Is("output")))) continue;
      all.append(made, done, word.position - done);
      all += isColumn ? NameLiteral(own + word.text) : word.Is("delete") ? Text(U"return") : Text();
      done = word.end;
    }
    return all.append(made, done);
  }

  const AnalyzedText& text;
  std::vector<Note>& notes;
  std::unordered_set<const Node*> mayBeMissing;
  std::map<Text, bool> deciding;  // values that decide the last condition, and whether they are kept
  bool mayAdvise = true;
  AnalyzedText::Replacements without, with;  // comparisons that leave out missing values, or accept them
  const Text own = text.Source().OwnPrefix();
  Text made;                                      // the program, with statements that mark rows
  Text lengths;                                   // of variables for that
  std::size_t copied = 0;                         // end of the source in it
  int marks = 0;                                  // number of variables for that
  std::vector<std::vector<const Node*>> selects;  // conditions of statements that aren't complete
};

}  // namespace

Text FindDoubts(const AnalyzedText& text, std::vector<Note>& notes) {
  return DoubtFinder(text, notes).Find();
}

}  // namespace zolt::programs
