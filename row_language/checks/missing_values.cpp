// Finds rows that a condition or a branch of a program selects because a value is missing, and thus less than
// all others. What variables contain there is known only when the program runs, so it gets statements that
// mark these rows, and those in which a variable cuts a text.
#include <set>

#include "row_language/checks/checks.h"

namespace zolt::programs {
namespace {

Text WithoutBlanks(TextView value) {
  Text spelled = FoldCase(value);
  std::erase(spelled, U' ');
  return spelled;
}

class DoubtFinder {
 public:
  DoubtFinder(const AnalyzedText& itsText, std::vector<Note>& itsNotes) : text(itsText), notes(itsNotes) {
    for (const Node& node : text.Nodes()) {  // arguments first
      if (MayBeMissing(node)) mayBeMissing.insert(&node);
      for (const std::size_t i : {0, 1}) {
        if (FindsMissing(node, i)) treated.insert(WithoutBlanks(text.Whole(*node.arguments[i])));
      }
    }
  }

  Text Find() {
    if (text.Clause()) Visit(*text.Clause(), true);
    for (const SourcePlace& place : text.Parsed().places) {
      CopyUntil(place.position);
      Visit(place);
    }
    CopyUntil(text.Written().size());
    for (Note& note : notes) {
      if (note.isMarked) note.any = doubtful;
    }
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

  // Whether a test finds out whether its operand is missing: missing(x), x = ., x in (. 5)
  bool FindsMissing(const Node& test, std::size_t operand) const {
    const Node *const value = test.arguments[operand], *const other = test.arguments[1 - operand];
    const auto isBlank = [](TextView constant) { return KindOfConstant(constant) == ConstantKind::Missing; };
    if (!value || (!IsComparison(test) && !IsList(test))) return value && Is(test, Opcode::IsMissingNumber);
    return other ? text.IsConstant(*other) && isBlank(text.Whole(text.SourceOf(*other)))
                 : std::ranges::any_of(text.ElementsOf(test), isBlank);
  }

  // Whether a comparison or list may have this truth because an operand is missing.
  bool MayDecide(const Node& test, std::size_t operand, std::optional<bool> sense, bool isElse) const {
    const Node *const value = test.arguments[operand], *const other = test.arguments[1 - operand];
    if (!value || !mayBeMissing.contains(value) || text.IsConstant(*value) || FindsMissing(test, operand))
      return false;
    // After `else`, nobody expects that x = 3 was true. But an update replaces values there.
    if ((IsList(test) || Is(test, Opcode::IsEqual)) && isElse && sense != true && !isUpdate) return false;
    // Where groups begin, as in region ~= last, one may have no value.
    if (Is(test, Opcode::IsUnequal) && (IsKept(*value) || IsKept(*other))) return false;
    if (!sense) return true;
    const auto [ifLess, ifEqual, ifGreater] = AcceptedOrders(test, operand);
    return ifLess == *sense || (mayBeMissing.contains(other) && ifEqual == *sense);
  }

  // Adds notes for rows in which a condition has this truth, but not if the comparisons that missing values
  // decide are left out. Without a truth, also for those that change the result of a calculation. `advice` is
  // for a program that leaves out such rows, with # in place of a condition.
  void Visit(const Node& condition, std::optional<bool> truth, Text advice = {}) {
    deciding.clear();
    without.clear();
    mayAdvise = true;
    const TextView whole = text.Whole(condition);
    const bool isOfValue = !text.Clause() && whole.find(U';') != whole.npos;  // select (x); when (5)
    if (isOfValue && truth != false) return;
    if (isOfValue) advice = U"if # then; else select";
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
    const Text met(isOfValue ? U"0" : whole),
        certain(isOfValue ? U"1" : WithoutParentheses(text.Replace(condition, without)));
    const auto compare = [&](const QJChar* how) {
      return U"((" + met + U") " + how + U" (" + certain + U"))";
    };
    const bool isSingle = isOfValue || (deciding.size() == 1 && without.contains(&condition));
    for (const auto& [name, isKept] : deciding) {
      const Text isMissing = U"missing(" + name + U')',
                 mayCount = isMissing + (isKept ? U" and " + own + U"row > 1 and " : U" and ");
      Note note{Note::Missing, name, isMissing + U" and " + compare(U"and not"), true};
      if (mayAdvise) note.without = certain;
      if (text.Clause()) {
        if (mayAdvise && isSingle && !areBoth) note.with = met + U" or " + isMissing;
        if (deciding.size() > 1) note.any = compare(U"and not");  // the same for several notes
        notes.push_back(std::move(note));
        continue;
      }
      if (truth != false) Mark(note, mayCount + compare(U">"));
      if (isUpdate) note.kind = Note::Unmet;
      note.without = isSingle || mayAdvise ? advice : U"";
      if (const std::size_t place = note.without.find(U'#'); place != Text::npos)
        note.without.replace(place, 1, isSingle ? isMissing : certain);
      if (truth != true) Mark(std::move(note), mayCount + compare(U"<"));
    }
  }

  // Adds a value that may decide a test, also to the condition without such tests.
  void Add(const Node& test, std::optional<bool> sense, const Node& value, const Node* other) {
    const Node& part = text.Located(test);
    if (sense == true && part.kind == Node::And && value.isShared) return;  // 1 <= price <= 5
    const Text converted = value.isText && other && !other->isText ? U" + 0" : U"",
               name = Text(text.Whole(value)) + converted, isMissing = U"missing(" + name + U')',
               column = usesOthers ? Text() : text.InClauses(value);
    if (name.empty()) return;  // select (price / 2)
    deciding.emplace(name, IsKept(value));
    doubtful += column.empty() ? U" or 1" : U" or missing(" + column + converted + U')';
    areBoth = mayBeMissing.contains(other);  // and then equal
    Text& certain = without.try_emplace(&part, text.Whole(part)).first->second;
    mayAdvise = mayAdvise && sense && part.kind != Node::And;  // a < b < 5 has other parts
    certain = !sense ? U'(' + certain + U") ~= " + isMissing   // has the opposite truth if it doesn't count
                     : certain + (*sense != (part.kind == Node::Not) ? U" and not " : U" or ") + isMissing;
  }

  void Visit(const SourcePlace& place) {
    const bool isWhen = place.kind == SourcePlace::When;
    if (isWhen || place.kind == SourcePlace::Branch) made += U" do; ";
    if (place.kind == SourcePlace::BranchEnd) made += U"; end; ";
    if (place.kind == SourcePlace::Select) selects.emplace_back();
    if (place.kind == SourcePlace::SelectEnd) selects.pop_back();
    if (isWhen) {
      for (const Node* const before : selects.back())
        Visit(*before, false, place.value ? U"when (#); when" : U"when (#); otherwise");
    }
    if (!place.value) return;
    if (isWhen && selects.back().size() < kMost) selects.back().push_back(place.value);
    const bool isAssigned = place.kind == SourcePlace::Assignment;
    if (isAssigned) MarkCut(*place.target, *place.value);
    if (!isAssigned || IsTruth(*place.value))
      Visit(*place.value, place.sense, place.kind == SourcePlace::Branch ? U"else if # then; else" : U"");
    if (isAssigned && HasPart(*place.value, IsTruth))
      Visit(*place.value, IsTruth(*place.value) ? std::optional(false) : std::nullopt);
  }

  // Adds a note of a program, and marks its rows there. Several places may have the same one.
  void Mark(Note note, const Text& doubt) {
    if (isUpdate && treated.contains(WithoutBlanks(note.sentence))) return;
    if (!isUpdate) note.without = {};
    auto same = std::ranges::find_if(notes, [&](const Note& each) {
      return each.kind == note.kind && each.sentence == note.sentence && each.without == note.without;
    });
    if (same == notes.end()) {
      if (marks == kMost) return;
      note.rows = own + U"mark" + FromAscii(std::to_string(marks++));
      note.isMarked = true;
      same = notes.insert(notes.end(), std::move(note));
    }
    made += U"if " + doubt + U" then do; " + same->rows + U" = 1; __zolt_output = 1; end; ";
  }

  // length t $5; t = region || id
  void MarkCut(const Node& target, const Node& value) {
    const Symbol* const variable = target.symbol;
    if (!variable || variable->isInput || !variable->isDeclared || !target.isText || !value.isText ||
        TextLength(value) <= variable->length)
      return;
    const Text cut = own + variable->name, whole(text.Whole(value));
    lengths += U"length " + NameLiteral(cut) + U" $" + FromAscii(std::to_string(variable->length)) + U"; ";
    made += NameLiteral(cut) + U" = " + whole + U"; ";
    doubtful += U" or 1";
    Mark({Note::SomeRows,
          U"Some texts are too long for \"" + variable->name + U"\". Declare a larger length.", U"", true},
         NameLiteral(cut) + U" ~= (" + whole + U')');
  }

  void CopyUntil(std::size_t end) {
    made.append(text.Written().substr(copied, end - copied));
    copied = end;
  }

  // The program with variables in place of the columns that it assigns, since only updates can change these.
  // It returns the marked rows, but not those in which an update changes nothing.
  Text WithOwnColumns() const {
    const Text rows = own + U"row";
    Text all = made.find(rows) == made.npos ? lengths : lengths + rows + U" + 1; ", isSame = U"1";
    std::set<Text> assigned;
    for (const Symbol& each : text.Parsed().symbols.InOrder()) {
      if (!each.isInput || !each.isAssigned) continue;
      assigned.insert(FoldCase(each.name));
      const Text copy = NameLiteral(own + each.name), column = NameLiteral(each.name);
      all += copy + U" = " + column + U"; ";
      isSame += U" and " + copy + U" = " + column;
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
    all.append(made, done);
    return isUpdate && !usesOthers ? all + U"; if " + isSame + U" then __zolt_output = 0;" : all;
  }

  static constexpr std::size_t kMost = 50;  // marks, or conditions; longer programs have been generated
  const AnalyzedText& text;
  std::vector<Note>& notes;
  std::unordered_set<const Node*> mayBeMissing;
  std::set<Text> treated;         // values for whose absence the program has a test
  std::map<Text, bool> deciding;  // values that decide the last condition, and whether they are kept
  bool mayAdvise = true, areBoth = false;
  AnalyzedText::Replacements without;  // comparisons that leave out missing values
  const Text own = text.Source().OwnPrefix();
  const bool isUpdate = text.Source().purpose == Purpose::Update,
             usesOthers = !text.Source().linked.empty() || UsesOtherRows(text.Source(), {});  // rows
  Text made;                                      // the program, with statements that mark rows
  Text lengths;                                   // of variables for that
  std::size_t copied = 0;                         // end of the source in it
  std::size_t marks = 0;                          // number of variables for that
  Text doubtful = U"0";                           // a clause for all rows that may be marked
  std::vector<std::vector<const Node*>> selects;  // conditions of statements that aren't complete
};

}  // namespace

Text FindDoubts(const AnalyzedText& text, std::vector<Note>& notes) {
  return DoubtFinder(text, notes).Find();
}

}  // namespace zolt::programs
