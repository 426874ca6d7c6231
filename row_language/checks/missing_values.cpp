// Finds rows in which a condition is met because a value is missing, or in which a calculation has no result.
// Only the values tell that, so the program itself is run with additional statements that mark these rows.
#include <algorithm>
#include <map>
#include <optional>
#include <set>
#include <unordered_set>
#include <utility>

#include "row_language/checks/checks.h"

namespace zolt {
namespace {

using namespace programs;

// Operations that may have no result although their operands have values, which may be texts instead of
// numbers.
bool MayFail(const Node& node) {
  const Node* const second = node.arguments[1];
  const bool isByConstant = second && second->kind == Node::Number && second->number != 0;
  return ConvertsTexts(node) || IsLookup(node) ||
         Is(node, Opcode::Logarithm, Opcode::Logarithm10, Opcode::SquareRoot, Opcode::ArcSine,
            Opcode::LogGamma) ||
         (Is(node, Opcode::Divide, Opcode::Modulo, Opcode::Power) && !isByConstant);
}

// The values that decide a condition by being missing.
struct DecidingValue {
  Text written, failure;  // `failure` is a condition for rows in which its calculation has no result
};
struct DecidingValues {
  bool isAfterElse = false;  // where nobody expects that x = 3 was true
  bool mayBeOther = false;   // whether they may be missing without deciding
  std::vector<DecidingValue> values{};
};

Text Join(const auto& texts, TextView separator) {
  Text all;
  for (const Text& each : texts) all.append(&each == &*texts.begin() ? U"" : separator).append(each);
  return all;
}

class RowNoteWriter {
 public:
  // With `itsStops`, the program fails in these rows.
  explicit RowNoteWriter(const AnalyzedText& itsText, bool itsStops = false)
      : text(itsText), stops(itsStops) {
    for (const Node& node : text.Nodes()) {  // arguments first
      if (MayBeMissing(node)) mayBeMissing.insert(&node);
      if (IsTest(node)) tested.insert(Write(*node.arguments[0]));
    }
  }

  RowNotes Run() {
    if (text.Clause()) {
      AddDoubts(*text.Clause(), true);
    } else {
      for (const Node& node : text.Nodes()) {
        if (IsLookup(node)) AddLookup(node);
      }
      for (const SourcePlace& place : text.Parsed().places) {
        CopyUntil(place.position);
        Add(place);
      }
      CopyUntil(text.Written().size());
      if (stops)
        made.program = declarations + U"array " + own + U"stop{1} _temporary_; " + made.program;
      else
        SeparateColumns();
    }
    return std::move(made);
  }

 private:
  // Whether the value may be missing. Functions such as max() skip missing values.
  bool MayBeMissing(const Node& node) const {
    const auto may = [&](const Node* operand) { return operand && mayBeMissing.contains(operand); };
    if (node.kind == Node::Number) return IsMissing(node.number);  // mean() begins with one
    if (LeavesOutMissing(node) || Is(node, Opcode::Join))
      return may(node.arguments[0]) && may(node.arguments[1]);
    return node.kind == Node::Variable || node.kind == Node::Element || IsLookup(node) ||
           Is(node, Opcode::Substring) ||  // behind the end of a text
           (KeepsMissing(node) && std::ranges::any_of(node.arguments, may));
  }

  bool IsBlank(const Node& value) const {
    const Node* const literal = text.TextLiteral(value);
    return literal ? TrimRight(std::string_view(literal->text)).empty() : IsMissingLiteral(value);
  }
  // Whether the node asks for missing values: missing(x), x = .
  bool IsTest(const Node& node) const {
    return Is(node, Opcode::IsMissingNumber) || (IsComparison(node) && IsBlank(*node.arguments[1]));
  }

  // The source of a value, in parentheses if it needs them.
  Text Write(const Node& value) const {
    if (IsList(value)) return Write(*value.arguments[0]) + U" in " + Text(text.Spelling(value));
    const Text whole(text.Whole(value));
    return text.IsWritten(value) ? whole : U'(' + whole + U')';
  }

  // Whether an operand may give a comparison this truth by being missing, and thus less than all others.
  bool MayDecide(const Node& comparison, std::size_t operand, bool sense, bool isAfterElse) const {
    if (!(IsComparison(comparison) || IsList(comparison)) || !comparison.arguments[operand]) return false;
    const Node &value = *comparison.arguments[operand], *const other = comparison.arguments[1 - operand];
    if (!mayBeMissing.contains(&value) || IsBlank(value) || tested.contains(Write(value))) return false;
    const Opcode opcode = comparison.opcode;
    const bool isEquality = IsList(comparison) || opcode == Opcode::IsEqual;
    if (isEquality && isAfterElse) return false;
    // In programs, only region ~= 'East' may forget empty texts: mark = 'x' finds none, and programs of
    // models compare texts with their formatted values, and test these.
    const bool isOfTexts = value.isText && (!other || other->isText);
    if (isOfTexts && !text.Clause() && (isEquality || !text.TextLiteral(*other))) return false;
    return (IsList(comparison) || !IsBlank(*other)) && MeetsIfMissing(comparison, operand, sense);
  }
  // Whether a comparison can have this truth if the operand is missing.
  bool MeetsIfMissing(const Node& comparison, std::size_t operand, bool sense) const {
    if (IsList(comparison)) return !sense;
    const auto [ifLess, ifEqual, ifGreater] = AcceptedOrders(comparison, operand);
    return ifLess == sense || (mayBeMissing.contains(comparison.arguments[1 - operand]) && ifEqual == sense);
  }
  // Whether a comparison can't have this truth if a value is missing, as 2 <= x in 2 <= x < 5.
  bool Excludes(const Node& comparison, const Text& missing, bool sense) const {
    if (!IsComparison(comparison) && !IsList(comparison)) return false;
    const auto isIt = [&](std::size_t i) {
      const Node* const value = comparison.arguments[i];
      return value && text.Whole(*value) == missing && !MeetsIfMissing(comparison, i, sense);
    };
    return isIt(0) || isIt(1);
  }

  // The condition that a variable stands for. Returns other nodes unchanged.
  const Node& ConditionOf(const Node& node) const {
    const Node& source = text.SourceThere(node);
    return IsTruth(source) ? source : node;
  }

  // Calls `visit` for comparisons whose truth is stored or calculated with.
  template <typename Visit>
  static void VisitTruths(const Node& value, Visit visit) {
    VisitOperands(value, [&](const Node& each) {
      if (IsTruth(each)) visit(each);
      return !IsTruth(each);
    });
  }

  // Returns a condition for the rows that certainly give `condition` this truth. Adds the values that decide
  // in others to `missing`.
  Text Confirm(const Node& condition, bool sense, DecidingValues& missing) const {
    const Node* node = &ConditionOf(condition);
    for (; node->kind == Node::Not; node = &ConditionOf(*node->arguments[0])) sense = !sense;
    if (!IsJoined(*node)) return ConfirmPart(*node, sense, missing);
    const Node::Kind kind = node->kind;
    const bool areAllNeeded = (kind == Node::And) == sense;
    missing.mayBeOther |= !areAllNeeded;
    std::vector<const Node*> parts;
    for (; node->kind == kind; node = node->arguments[0]) parts.push_back(node->arguments[1]);
    parts.push_back(node);
    std::ranges::reverse(parts);
    auto& values = missing.values;
    const auto known = static_cast<std::ptrdiff_t>(values.size());
    std::vector<Text> confirmed;
    for (const Node* const part : parts) confirmed.push_back(Confirm(*part, sense, missing));
    const auto isExcluded = [&](const DecidingValue& value) {
      return std::ranges::any_of(
          parts, [&](const Node* part) { return Excludes(ConditionOf(*part), value.written, sense); });
    };
    if (areAllNeeded)
      values.erase(std::remove_if(values.begin() + known, values.end(), isExcluded), values.end());
    return U'(' + Join(confirmed, areAllNeeded ? U" and " : U" or ") + U')';
  }
  Text ConfirmPart(const Node& part, bool sense, DecidingValues& missing) const {
    auto& values = missing.values;
    Text all = (sense ? U"(" : U"(not ") + Text(WithoutParentheses(Write(part)));
    const auto decide = [&](const Node& value, bool isConverted) {
      const Text written = isConverted ? Write(value) + U" + 0" : Text(text.Whole(value));
      if (std::ranges::find(values, written, &DecidingValue::written) == values.end())
        values.push_back({written, text.Clause() || isUpdate ? FailureOf(value, isConverted) : Text()});
      all += U" and not missing(" + written + U')';
    };
    const bool isColumn = text.ColumnOf(part) && !part.isText;  // not late
    if (isColumn && !sense && !missing.isAfterElse && !tested.contains(Write(part))) decide(part, false);
    for (const std::size_t i : {0, 1}) {
      if (!MayDecide(part, i, sense, missing.isAfterElse)) continue;
      const Node &value = *part.arguments[i], *const other = part.arguments[1 - i];
      decide(value, value.isText && other && !other->isText);
    }
    const std::size_t known = values.size();  // (math < 2) + (german < 2) = 2
    for (const Node* const operand : part.arguments) {
      if (!operand) continue;
      VisitTruths(*operand, [&](const Node& each) {
        for (const bool truth : {true, false}) Confirm(each, truth, missing);
      });
    }
    for (std::size_t i = known; i < values.size(); ++i)
      all += U" and not missing(" + values[i].written + U')';
    return all + U')';
  }

  // Adds notes about rows that give a condition this truth, or any, because a value is missing.
  void AddDoubts(const Node& written, std::optional<bool> sense) {
    const Node& condition = ConditionOf(written);
    DecidingValues missing{.isAfterElse = sense == false,
                           .mayBeOther = !sense && (IsJoined(condition) || condition.kind == Node::Not)};
    Text doubt;
    for (const bool each : {true, false}) {
      if (sense.value_or(each) != each) continue;
      made.certain = Confirm(condition, each, missing);
      doubt += U" and not " + made.certain;
    }
    if (!missing.mayBeOther) doubt = made.certain = {};
    for (const auto& [value, failure] : missing.values) {
      const Text failed = failure.empty() ? Text() : failure + doubt;
      if (isUpdate && sense == true && !failed.empty()) Add({RowNotes::Misleads, value}, failed);
      Add({RowNotes::Decides, value, {}, failed}, U"missing(" + value + U')' + doubt);
    }
  }

  bool IsCalculation(const Node& node) const {
    const bool isMean = node.opcode == Opcode::Divide && text.IsWritten(node);
    return (KeepsMissing(node) && !isMean) || IsLookup(node) ||
           Is(node, Opcode::AddNumberToKey, Opcode::AddTextToKey);
  }
  // Conditions for rows in which an operand of a calculation is missing. Those of `isSum` are also the
  // operands of what variables contain.
  std::set<Text> MissingOperands(const Node& value, bool isSum) const {
    std::set<Text> all;
    VisitOperands(value, [&](const Node& each) {
      if (IsCalculation(each)) return true;
      const auto known = isSum ? operandsBehind.find(each.symbol) : operandsBehind.end();
      if (known != operandsBehind.end())
        all.insert(known->second.begin(), known->second.end());
      else if (mayBeMissing.contains(&each))
        all.insert(IsAbsent(each));
      return false;
    });
    return all;
  }

  // A condition for rows in which a calculation has no result, but all its operands have values. Empty if
  // there can't be any. Texts that aren't numbers count as such operands. For a sum, one operand is enough:
  // it leaves out the whole value then.
  Text FailureOf(const Node& value, bool isConverted, bool isSum = false) const {
    bool mayFail = isConverted;
    VisitOperands(value, [&](const Node& each) {
      const bool isCalculation = IsCalculation(each);
      mayFail |= isCalculation && MayFail(each);
      return isCalculation;
    });
    const std::set<Text> operands = MissingOperands(value, isSum);
    const bool maySkip = isSum && operands.size() > 1;
    if (!mayFail && !maySkip) return {};
    const Text absent = Join(operands, maySkip ? U" and " : U" or ");
    return IsAbsent(value, isConverted) + (absent.empty() ? U"" : U" and not (" + absent + U')');
  }
  // Whether a value is missing, also as a number if it is converted to one.
  Text IsAbsent(const Node& value, bool isConverted = false) const {
    return U"missing(" + Write(value) + (isConverted ? U" + 0)" : U")");
  }
  // Adds a note about rows in which an assigned calculation fails.
  void AddFailure(const Node& target, const Node& assigned, bool isSum) {
    const Node& value = isSum ? text.SourceThere(assigned) : assigned;
    if (tested.contains(Write(target)) || IsBlank(value)) return;
    const bool isConverted = value.isText && !target.isText;
    const Text condition = FailureOf(value, isConverted, isSum);
    if (!condition.empty())
      Add({isConverted ? RowNotes::IsText : RowNotes::HasNoResult, Text(text.Whole(value))}, condition);
  }

  // The variable that is 1 while a value of an update is meant to be missing: the program has cleared it, or
  // copied a column. Only the program knows which branch a row takes.
  const Text& MarkOf(const Symbol& symbol) {
    const auto [mark, isNew] = marks.try_emplace(&symbol, Own(U"mark_", marks.size()));
    if (isNew)
      declarations += symbol.isRetained ? U"retain " + mark->second + U" 1; "
                                        : mark->second + (symbol.isInput ? U" = 1; " : U" = 0; ");
    return mark->second;
  }
  // The same for an element of an array, whose marks are an array, too.
  Text MarkOf(const Node& place) {
    if (place.kind != Node::Element) return MarkOf(*place.symbol);
    const Array& array = *place.array;
    const auto [all, isNew] = arrays.try_emplace(&array, Own(U"marks_", arrays.size()));
    if (isNew) {
      std::vector<Text> bounds, members;
      for (const auto& [lower, count] : array.dimensions)
        bounds.push_back(InDigits(lower) + U':' + InDigits(lower + count - 1));
      for (const Symbol* const member : array.members) members.push_back(MarkOf(*member));
      declarations += U"array " + all->second + U'{' + Join(bounds, U", ") + U"} " +
                      (members.empty() ? U"_temporary_" : Join(members, U" ")) + U"; ";
    }
    const TextView written = text.Spelling(place);
    return all->second + Text(written.substr(Lexer(written).Current().end));
  }
  // Whether an update may replace the value of a column there.
  bool IsReplaced(const Node& target) const {
    return isUpdate && (text.ColumnOf(target) || (target.array && !target.array->members.empty()));
  }
  // A condition for rows in which a text isn't only empty because nothing of it is left: a number in it is
  // missing, a row has no partner, or the text of index() wasn't found, as the blank behind the first word.
  Text FailureOfText(const Node& value) {
    Text failed = U"0";
    VisitOperands(value, [&](const Node& each) {
      const Node& source = text.SourceOf(each);
      const bool isSource = !each.isText || IsLookup(each), isVariable = each.symbol && !text.ColumnOf(each);
      if (isSource && !IsLiteral(each)) failed += U" or " + IsAbsent(each);
      if (each.isText && isVariable) failed += U" or " + IsAbsent(each) + U" and not " + MarkOf(each);
      if (Is(source, Opcode::Index)) failed += U" or " + Write(each) + U" = 0";
      return !IsLookup(each);
    });
    return failed;
  }
  // Adds a note about rows in which a column loses its value, unless that is meant to be missing.
  void AddLoss(const Node& target, const Node& value) {
    if (IsLiteral(value) && !IsBlank(value)) return;
    const bool isConverted = value.isText && !target.isText, isCopy = value.symbol || value.array;
    Text meant = IsBlank(value)                 ? U"1"
                 : isCopy                       ? MarkOf(value)
                 : value.isText && !isConverted ? U"not (" + FailureOfText(value) + U')'
                                                : U"0";
    if (isCopy && isConverted) meant += U" and " + IsAbsent(value);
    if (IsReplaced(target) && !IsBlank(value)) {
      // The server refuses texts that aren't numbers.
      Text lost = isConverted ? U"left(" + Write(value) + U") in ('' '.')" : IsAbsent(value);
      if (HasPart(value, ConvertsTexts)) {
        std::set<Text> operands = MissingOperands(value, false);
        operands.insert(U"0");  // if there are no others
        lost += U" and (" + Join(operands, U" or ") + U')';
      }
      Add({RowNotes::Clears, Text(text.Whole(value))},
          lost + U" and not " + IsAbsent(target) + U" and not (" + meant + U')');
    }
    made.program += MarkOf(target) + U" = " + meant + U"; ";
  }

  // Adds notes about values that are shortened when they are converted or stored.
  void AddShortened(const Node& target, const Node& value) {
    const bool isDeclared = target.symbol && target.symbol->isDeclared && !text.ColumnOf(target);
    if (isDeclared && target.isText && value.isText && TextLength(value) > target.symbol->length) {
      const Text shortened = Own(U"short_", made.notes.size());
      declarations += U"length " + shortened + U" $" + InDigits(target.symbol->length) + U"; ";
      made.program += shortened + U" = " + Write(value) + U"; ";
      Add({RowNotes::IsTooLong, target.symbol->name}, shortened + U" ~= " + Write(value));
    }
    if (target.isText && !value.isText) AddLostDigits(value);
    AddParts(value);
  }
  // In computed columns, numbers that are converted to texts may lose digits.
  void AddLostDigits(const Node& converted) {
    if (!text.Source().isStored || !mayBeMissing.contains(&converted) || text.HasDates(converted)) return;
    const Text number = Write(converted);  // a minus is a character, too
    Add({RowNotes::LosesDigits, Text(text.Whole(converted))},
        U"max(" + number + U", -10 * " + number + U") >= 1e12");
  }
  // Adds notes about operands of a value.
  void AddParts(const Node& value) {
    VisitOperands(value, [&](const Node& each) {
      for (const Node* const operand : OperandsAs(OperandKind::Text, each)) {
        if (!operand->isText) AddLostDigits(*operand);
      }
      // Functions leave out calculations without a result: min(rate / weight, 1). But sum(rate / weight, 0)
      // and max(lookup(...), 1) probably replace them.
      for (const Node* const operand : each.arguments) {
        if (!operand || !Is(each, Opcode::Minimum, Opcode::Maximum)) continue;
        const Node& hidden = text.SourceThere(*operand);
        if (!KeepsMissing(hidden)) continue;
        const Text failure = isUpdate ? IsAbsent(hidden) : FailureOf(hidden, false);
        if (!failure.empty()) Add({RowNotes::HasNoResult, Text(text.Whole(hidden))}, failure);
      }
      if (each.array && each.array->dimensions.size() == 1 && each.arguments[0]) {  // may be outside
        const auto& [lower, count] = each.array->dimensions.front();
        Add({RowNotes::HasNoResult, Text(text.Whole(each))}, U"not " + InDigits(lower) + U" <= " +
                                                                 Write(*each.arguments[0]) + U" < " +
                                                                 InDigits(lower + count));
      }
      return true;
    });
  }

  // Adds a note about a lookup that finds no row of its table, at the beginning of the program. Its key must
  // be known there.
  void AddLookup(const Node& lookup) {
    const std::vector<Text> names = NamesInLookup(text.Spelling(lookup));  // table, column, keys
    const std::vector<Text> keys(names.begin() + 2, names.end());
    std::vector<Text> values(keys.size());
    Text found;
    const Node* last = lookup.arguments[0];
    for (std::size_t i = keys.size(); i-- > 0; last = last->arguments[0]) {
      const Text value = text.InClauses(*last->arguments[1]);
      if (value.empty()) return;
      found = U", " + InQuotes(keys[i]) + U", " + value + found;
      values[i] = WithoutParentheses(value);
    }
    Add({RowNotes::FindsNothing, DescribeNoMatch(names[0], Join(keys, U", "), Join(values, U", "))},
        U"not missing(lookup(" + InQuotes(names[0]) + U", " + InQuotes(keys[0]) + found + U"))");
  }
  // The texts in quotes of a call that aren't part of a key's value.
  static std::vector<Text> NamesInLookup(TextView call) {
    std::vector<Text> names;
    int depth = 0, argument = 0;
    for (Lexer lexer(call); lexer.Current().kind != Token::End; lexer.Next()) {
      const Token& token = lexer.Current();
      depth += token.Is("(") - token.Is(")");
      argument += depth == 1 && token.Is(",");
      const bool isName = argument < 2 || argument % 2 == 0;
      if (isName && depth == 1 && token.kind == Token::TextLiteral) names.push_back(token.text);
    }
    return names;
  }

  void Add(RowNotes::Note note, const Text& condition) {
    auto known = std::ranges::find(made.notes, note);
    const bool isFull = known == made.notes.end() && made.notes.size() >= kMostNotes && !stops;
    if (isFull && note.kind != RowNotes::Clears) return;
    if (isFull) known = std::ranges::find(made.notes, note.kind, &RowNotes::Note::kind);  // counts all others
    const bool isLookup = note.kind == RowNotes::FindsNothing;
    if (isLookup && known != made.notes.end()) return;
    const Text variable = Own(U"note_", known - made.notes.begin());
    if (known == made.notes.end()) {
      note.rows = text.Clause() ? condition : variable;
      made.notes.push_back(std::move(note));
    }
    if (text.Clause()) return;
    made.program += isLookup
                        ? variable + U" = " + condition + U"; "
                        : U"if " + condition + U" then " + (stops ? own + U"stop{0}" : variable) + U" = 1; ";
  }

  void Add(const SourcePlace& place) {
    made.hasBranches |= place.kind == SourcePlace::Branch || place.kind == SourcePlace::When;
    switch (place.kind) {
      case SourcePlace::Assignment:
        VisitTruths(*place.value, [&](const Node& each) { AddDoubts(each, {}); });
        AddShortened(*place.target, *place.value);
        if (isUpdate && !place.isSum) AddLoss(*place.target, *place.value);
        if (!IsReplaced(*place.target)) AddFailure(*place.target, *place.value, place.isSum);
        if (!place.isSum && place.target->symbol)
          operandsBehind[place.target->symbol].merge(MissingOperands(*place.value, true));
        break;
      case SourcePlace::Branch:
        made.program += U" do; ";
        AddBranch(*place.value, place.sense);
        break;
      case SourcePlace::Reached: AddBranch(*place.value, place.sense); break;
      case SourcePlace::BranchEnd: made.program += U"; end; "; break;
      case SourcePlace::Select: selects.emplace_back(); break;
      case SourcePlace::SelectEnd: selects.pop_back(); break;
      case SourcePlace::When:
        made.program += U" do; ";
        for (const Node* const before : selects.back()) AddBranch(*before, false);
        if (!place.value) break;
        AddBranch(*place.value, true);
        if (selects.back().size() < kMostBefore) selects.back().push_back(place.value);
        break;
    }
  }
  void AddBranch(const Node& condition, bool sense) {
    AddParts(condition);
    AddDoubts(condition, sense);
  }
  // A name that the source doesn't have.
  Text Own(TextView kind, std::integral auto number) const { return own + Text(kind) + InDigits(number); }
  void CopyUntil(std::size_t end) {
    made.program.append(text.Written().substr(copied, end - copied));
    copied = end;
  }

  // Replaces columns that the program assigns by variables, because a program that only computes columns
  // can't change others. Neither can it write or delete rows.
  void SeparateColumns() {
    Text before;
    std::map<Text, Text> names;
    for (const Symbol& symbol : text.Parsed().symbols.InOrder()) {
      // A stored formula may replace that of a column, which the source doesn't know then.
      const bool isReplaced = text.Source().isStored && !symbol.isSpecial;
      if (!symbol.isAssigned || !(symbol.isInput || isReplaced)) continue;
      const Text variable = Own(U"new_", names.size());
      names.emplace(FoldCase(symbol.name), variable);
      if (!symbol.isInput) continue;
      if (marks.contains(&symbol)) made.changes.push_back({symbol.name, variable, marks.at(&symbol)});
      if (symbol.isText) before += U"length " + variable + U" $" + InDigits(symbol.length) + U"; ";
      before += variable + U" = " + InQuotes(symbol.name) + U"n; ";
    }
    std::vector<Correction> corrections;
    for (Lexer lexer(made.program); lexer.Current().kind != Token::End; lexer.Next()) {
      const Token &word = lexer.Current(), next = lexer.Peek();
      if (word.kind != Token::Name && word.kind != Token::QuotedName) continue;
      const auto name = names.find(FoldCase(word.text));
      const bool isStatement = word.kind == Token::Name && (next.Is(";") || next.kind == Token::End);
      if (name != names.end() && !next.Is("("))
        corrections.push_back({word.position, word.end, name->second});
      else if (isStatement && (word.Is("delete") || word.Is("output")))
        corrections.push_back({word.position, word.end, word.Is("delete") ? U"return" : U""});
    }
    made.program = declarations + before + Corrected(made.program, corrections);
  }

  static constexpr std::size_t kMostNotes = 40;   // programs can compute up to 50 columns efficiently
  static constexpr std::size_t kMostBefore = 50;  // conditions of a `select` that each statement repeats

  const AnalyzedText& text;
  const Text own = text.Source().OwnPrefix();
  const bool stops, isUpdate = text.Source().purpose == Purpose::Update;
  std::unordered_set<const Node*> mayBeMissing;
  std::map<const Symbol*, std::set<Text>> operandsBehind;  // of assigned variables
  std::set<Text> tested;                                   // values that the text compares with missing ones
  RowNotes made;
  std::map<const Symbol*, Text> marks;            // of values that are meant to be missing
  std::map<const Array*, Text> arrays;            // of these marks
  Text declarations;                              // at the beginning of the program
  std::size_t copied = 0;                         // end of the source that is in the program
  std::vector<std::vector<const Node*>> selects;  // conditions of the statements that aren't complete
};

}  // namespace

Text DescribeNoMatch(TextView table, TextView itsKey, TextView key) {
  return U"No row has a match in " + Text(table) + U": " + Text(itsKey) + U" there and " + Text(key) +
         U" here have no value in common.";
}

RowNotes ParsedText::FindRowNotes() const {
  return analysis->Compiles() ? RowNoteWriter(*analysis).Run() : RowNotes();
}

Text ParsedText::FailWhereNoted() const {
  const RowNotes made = analysis->Compiles() ? RowNoteWriter(*analysis, true).Run() : RowNotes();
  const auto isOfAll = [](const RowNotes::Note& note) { return note.kind == RowNotes::FindsNothing; };
  return std::ranges::any_of(made.notes, isOfAll) ? Text() : made.program;
}

}  // namespace zolt
