#include "row_language/mistakes.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "host/api/formats.h"
#include "host/api/missing.h"
#include "row_language/analyzed_text.h"
#include "row_language/expression_parser.h"
#include "row_language/foreign_syntax.h"
#include "row_language/function_names.h"
#include "row_language/lexer.h"
#include "row_language/nearest_name.h"

namespace zolt {
namespace {

using namespace programs;

bool IsPlainName(TextView name) {
  const auto isPart = [](QJChar each) {
    return IsAsciiLetter(each) || IsAsciiDigit(each) || each == U'_' || each >= 0x80;
  };
  return !name.empty() && !IsAsciiDigit(name.front()) && std::ranges::all_of(name, isPart);
}

bool IsMissingLiteral(const Node& node) { return node.kind == Node::Number && IsMissing(node.number); }
// Whether a text stands for a missing number: empty or a dot.
bool IsMissingText(const std::string& text) { return text.find_first_not_of(" .") == text.npos; }

bool IsTruth(const Node& node) {
  const bool isTest = node.kind == Node::Operation && SignatureOf(node.opcode).result == OperandKind::None;
  return isTest || node.kind == Node::And || node.kind == Node::Or || node.kind == Node::Not;
}
bool IsJoin(const Node& node) { return node.kind == Node::Operation && node.opcode == Opcode::Join; }
bool IsList(const Node& node) {
  return node.kind == Node::Operation && node.opcode == Opcode::IsAmongNumbers;
}

// 'East' || 'West', which is unlikely to mean 'EastWest'.
bool JoinsLiterals(const Node& node) {
  const Node* first = &node;
  while (IsJoin(*first) && IsLiteral(*first->arguments[1])) first = first->arguments[0];
  return IsJoin(node) && IsLiteral(*first);
}

// The comparison next to the other operand of `and` or `or`.
const Node* FindComparison(const Node& condition) {
  const Node* node = &condition;
  while (node->kind == Node::And || node->kind == Node::Or) {
    node = node->arguments[IsLiteral(*node->arguments[1]) ? 0 : 1];
  }
  return IsComparison(*node) ? node : nullptr;
}

class MistakeFinder {
 public:
  explicit MistakeFinder(const SourceText& itsText)
      : source(itsText), text(itsText.text), analysis(source), dates(FindDateUses(analysis, text)) {}

  std::vector<Text> Find() {
    if (!analysis.Compiles()) return ExplainFailure(), std::move(mistakes);
    mistakes = FindMisusedTexts(analysis, source);
    if (dates.mistake) Add(*dates.mistake);
    if (analysis.Clause() && analysis.Clause()->kind == Node::Text)
      AddLoneLiteral(*analysis.Clause(), nullptr);
    for (const Symbol& symbol : analysis.Parsed().symbols.InOrder()) AddUnknown(symbol);
    if (analysis.IsNew()) {
      for (const Node& node : analysis.Parsed().tree.nodes) {
        AddStatistic(node), AddDecimals(node), AddPosition(node);
      }
    }
    for (const Node& node : analysis.Parsed().tree.nodes) {
      AddJoinForOr(node);
      AddLoneLiterals(node);
      AddNamesInFunctions(node);
      AddTextsInArithmetic(node);
      AddDatesAsTexts(node);
      AddKey(node);
      AddComparison(node);
      AddMembership(node);
    }
    for (const Statement& statement : analysis.Parsed().statements) AddAssignment(statement);
    return std::move(mistakes);
  }

  std::vector<Note> FindNotes() {
    if (!analysis.Compiles()) return {};
    for (const Node& node : analysis.Parsed().tree.nodes) {
      if (IsList(node)) AddLeadingSpaces(*node.arguments[0], U" in ", node);
      for (std::size_t i = 0; node.kind == Node::Operation && i < node.arguments.size(); ++i) {
        const bool isText = SignatureOf(node.opcode).operands[i] == OperandKind::Text;
        if (isText && node.arguments[i]) AddConverted(*node.arguments[i]);
      }
      if (!IsComparison(node)) continue;
      for (const std::size_t side : {0U, 1U}) {
        const Node &value = *node.arguments[side], &other = *node.arguments[1 - side];
        AddLeadingSpaces(value, U" = ", other);
        AddSeconds(value, other);
      }
    }
    return std::move(notes);
  }

 private:
  void Add(Text sentence) { mistakes.push_back(std::move(sentence)); }
  Correction ReplaceLeaf(const Node& leaf, const Text& instead) const {
    return {leaf.position, leaf.position + analysis.Spelling(leaf).size(), instead};
  }

  // A column whose name appears at `place` without the quotes that it needs.
  const KnownColumn* FindBareName(std::size_t place) const {
    const auto isIt = [&](const KnownColumn& column) {
      return !IsPlainName(column.name) &&
             FoldCase(text.substr(place, column.name.size())) == FoldCase(column.name);
    };
    const auto found = std::ranges::find_if(source.columns, isIt);
    return found == source.columns.end() ? nullptr : &*found;
  }
  // 'it''s new'n
  static Text Literal(const KnownColumn& column) {
    Text literal = U"'";
    for (const QJChar each : column.name) literal.append(each == U'\'' ? 2 : 1, each);
    return literal + U"'n";
  }
  void AddNameWithBlanks(const KnownColumn& column) {
    Add(U"Write a name with spaces as " + Literal(column) + U".");
  }
  void ExplainFailure() {
    AddNames();
    AddDatePattern();
    if (!mistakes.empty()) return;
    if (std::optional<Text> foreign = ExplainForeignSyntax(text)) return Add(std::move(*foreign));
    const std::optional<CompileError>& failure = analysis.Failure();
    if (failure && failure->status == QJ_E_WHERE_UNKNOWN_NAME) AddUnknownFunction(failure->position);
  }
  // shipped like '2024%'
  void AddDatePattern() {
    for (Lexer lexer(text); lexer.Current().kind != Token::End; lexer.Next()) {
      const Text name = FoldCase(lexer.Current().text);
      const auto isIt = [&](const KnownColumn& column) {
        return column.isDate && FoldCase(column.name) == name;
      };
      const Token next = lexer.Peek(), pattern = next.Is("not") ? lexer.Peek(next) : next;
      if (!pattern.Is("like") && !pattern.Is("contains")) continue;
      if (std::ranges::none_of(source.columns, isIt)) continue;
      return Add(U"To select a range of dates, write for example: '2024-01-01' <= " + Text(lexer.Spelling()) +
                 U" < '2024-02-01'");
    }
  }
  void AddUnknownFunction(std::size_t place) {
    const Text name(Lexer(text.substr(place)).Spelling()), own(EquivalentName(name));
    Add(U"There is no function " + name + U"." +
        Suggest(own.empty() ? NearestName(name, FunctionNames()) : own));
  }
  static Text Suggest(const Text& name) { return name.empty() ? Text() : U" Did you mean " + name + U"?"; }
  void AddNames() {
    for (Lexer lexer(text); lexer.Current().kind != Token::End; lexer.Next()) {
      if (lexer.Current().kind != Token::Name) continue;
      if (const KnownColumn* const column = FindBareName(lexer.Current().position)) {
        return AddNameWithBlanks(*column);
      }
    }
  }

  bool IsComparedWithTexts(const Symbol& symbol) const {
    return std::ranges::any_of(analysis.Parsed().tree.nodes, [&](const Node& node) {
      if (!IsComparison(node)) return false;
      const Node &first = *node.arguments[0], &second = *node.arguments[1];
      return (first.isText && second.symbol == &symbol) || (second.isText && first.symbol == &symbol);
    });
  }
  void AddUnknown(const Symbol& symbol) {
    if (source.purpose == Purpose::Objective) return;
    if (symbol.isRetained || symbol.isSpecial || symbol.isInput) return;
    const bool isLost = symbol.isAssigned && !symbol.isRead && source.purpose == Purpose::Update;
    if (!isLost && (symbol.isAssigned || !symbol.isRead)) return;
    if (const KnownColumn* const column = FindBareName(symbol.position)) return AddNameWithBlanks(*column);
    if (AddForeignValue(symbol)) return;
    Text sentence = U"There is no column " + symbol.name + U".";
    for (const KnownColumn& column : source.columns) {
      if (FoldCase(column.wholeName) == FoldCase(symbol.name))
        return Add(sentence + U" It was renamed to " + Literal(column) + U".");
    }
    std::vector<Text> names;
    for (const Symbol& each : analysis.Parsed().symbols.InOrder()) {
      if (&each != &symbol && (each.isInput || each.isAssigned)) names.push_back(each.name);
    }
    const Text near = NearestName(symbol.name, names);
    const Symbol* const similar = near.empty() ? nullptr : analysis.Parsed().symbols.Find(near);
    const bool isText = IsComparedWithTexts(symbol);
    const bool isLiteral = text[symbol.position] == U'\'' || text[symbol.position] == U'"';  // 'East'n
    if (similar && (similar->isText || !isText)) {
      sentence += Suggest(near);
    } else if (isText && !isLiteral) {
      sentence += PutInQuotes(symbol);
    }
    Add(std::move(sentence));
  }
  Text PutInQuotes(const Symbol& word) const {
    const Correction inQuotes{word.position, word.position + word.name.size(), U'"' + word.name + U'"'};
    return U" Put text in quotes: " + ApplyCorrections(text, word.position, {inQuotes});
  }

  // price = null, active = true
  bool AddForeignValue(const Symbol& symbol) {
    const Text own(EquivalentName(symbol.name));
    if (own.empty() || IsAsciiLetter(own.front())) return false;
    if (own != U"." && IsComparedWithTexts(symbol)) return false;
    const std::size_t end = symbol.position + symbol.name.size();
    for (const Node& node : analysis.Parsed().tree.nodes) {
      const bool isGap = own == U"." && IsComparison(node) && node.arguments[1]->symbol == &symbol;
      if (!isGap || !analysis.ColumnOf(*node.arguments[0])) continue;
      const Correction missingTest{node.arguments[0]->position, end,
                                   (node.opcode == Opcode::IsUnequal ? U"not missing(" : U"missing(") +
                                       Text(analysis.Spelling(*node.arguments[0])) + U")"};
      Add(U"To test for missing values, write: " + ApplyCorrections(text, symbol.position, {missingTest}) +
          (node.arguments[0]->isText ? U"." + PutInQuotes(symbol) : U""));
      return true;
    }
    Add(U"Use \"" + own + U"\" instead of " + symbol.name + U": " +
        ApplyCorrections(text, symbol.position, {{symbol.position, end, own}}));
    return true;
  }

  // region = 'East' || 'West'
  bool ComparesWithJoin(const Node& node) const {
    return IsComparison(node) && analysis.ColumnOf(*node.arguments[0]) && JoinsLiterals(*node.arguments[1]);
  }
  // The text to insert before the literal behind a `||`, so that it is compared by itself.
  Text MissingAfter(std::size_t join) const {
    for (const Node& node : analysis.Parsed().tree.nodes) {
      if (!ComparesWithJoin(node)) continue;
      const Node& joined = *node.arguments[1];
      const std::size_t begin = node.arguments[0]->position, first = FirstLeaf(joined).position;
      if (first < join && join < joined.arguments[1]->position)
        return Text(text.substr(begin, first - begin));
    }
    return {};
  }
  // In `x = a || b = y`, the operator || is applied to `a` and `b`, since it has a higher precedence than
  // comparisons.
  void AddJoinForOr(const Node& node) {
    bool isForOr = ComparesWithJoin(node);
    if (IsJoin(node)) {
      isForOr = IsTruth(*node.arguments[0]) || IsTruth(*node.arguments[1]);
    } else if (IsComparison(node) && !isForOr) {
      const Node &first = *node.arguments[0], &second = *node.arguments[1];
      isForOr = (IsJoin(first) && first.isShared) || (IsJoin(second) && !first.isText);
    } else if (IsList(node) && IsComparison(*node.arguments[0])) {
      isForOr = IsJoin(*node.arguments[0]->arguments[1]);
    }
    if (!isForOr) return;
    std::vector<Correction> corrections;
    for (Lexer lexer(text); lexer.Current().kind != Token::End; lexer.Next()) {
      const Token& token = lexer.Current();
      if (!token.Is("||")) continue;
      corrections.push_back(Replace(text, token.position, token.end, U"or"));
      const std::size_t next = lexer.Peek().position;
      if (Text missing = MissingAfter(token.position); !missing.empty()) {
        corrections.push_back({next, next, std::move(missing)});
      }
    }
    Add(U"\"||\" concatenates texts. Use \"or\": " +
        ApplyCorrections(text, FirstLeaf(node).position, corrections));
  }

  // Inserts the column and operator of the comparison `other` before a literal.
  std::optional<Correction> Complete(const Node& literal, const Node* other) const {
    const Node* const comparison = other ? FindComparison(*other) : nullptr;
    if (!comparison || !analysis.ColumnOf(*comparison->arguments[0]) ||
        !IsLiteral(*comparison->arguments[1])) {
      return {};
    }
    const std::size_t begin = comparison->arguments[0]->position, end = comparison->arguments[1]->position;
    return Correction{literal.position, literal.position, Text(text.substr(begin, end - begin))};
  }
  std::vector<Correction> CompleteAll() const {
    std::vector<Correction> corrections;
    for (const Node& node : analysis.Parsed().tree.nodes) {
      if (node.kind != Node::And && node.kind != Node::Or) continue;
      const Node *const first = node.arguments[0], *const second = node.arguments[1];
      for (const auto& [literal, other] : {std::pair(first, second), std::pair(second, first)}) {
        const std::optional<Correction> missing =
            IsLiteral(*literal) ? Complete(*literal, other) : std::nullopt;
        if (missing) corrections.push_back(*missing);
      }
    }
    std::ranges::sort(corrections, {}, &Correction::begin);
    return corrections;
  }

  // region = 'East' or 'West'
  void AddLoneLiterals(const Node& node) {
    if (node.kind != Node::And && node.kind != Node::Or && node.kind != Node::Not) return;
    const Node *const first = node.arguments[0], *const second = node.arguments[1];
    // Programs that generate clauses begin or end them with a neutral element: 1 and region = 'East'.
    const auto isNeutral = [&](const Node& each) {
      return each.kind == Node::Number && each.number == (node.kind == Node::And ? 1 : 0);
    };
    if (IsLiteral(*first) && !isNeutral(*first)) AddLoneLiteral(*first, second);
    const bool isEnd = second && isNeutral(*second) && !Complete(*second, first);
    if (second && IsLiteral(*second) && !isEnd) AddLoneLiteral(*second, first);
  }
  void AddLoneLiteral(const Node& literal, const Node* other) {
    // The clause 1 selects all rows.
    if (literal.kind == Node::Number && !(other && FindComparison(*other))) return;
    Text sentence = Text(analysis.Spelling(literal)) + U" isn't a condition.";
    if (Complete(literal, other))
      sentence += U" Write: " + ApplyCorrections(text, literal.position, CompleteAll());
    Add(std::move(sentence));
  }

  // 'unit price' > 3, where a text literal is used as a name.
  bool AddNameInQuotes(const Node& literal) {
    const Text name = source.encoding.Decode(literal.text);
    const auto isIt = [&](const KnownColumn& column) { return FoldCase(column.name) == FoldCase(name); };
    const auto column = std::ranges::find_if(source.columns, isIt);
    if (column == source.columns.end()) return false;
    if (!IsPlainName(name)) return AddNameWithBlanks(*column), true;
    Add(U"Write column names without quotes: " +
        ApplyCorrections(text, literal.position, {ReplaceLeaf(literal, name)}));
    return true;
  }

  // missing('units')
  void AddNamesInFunctions(const Node& node) {
    if (node.kind != Node::Operation || IsComparison(node) || IsList(node)) return;
    const Signature signature = SignatureOf(node.opcode);
    for (std::size_t i = 0; i < node.arguments.size(); ++i) {
      const Node* const each = node.arguments[i];
      const bool isText = each && each->kind == Node::Text && signature.operands[i] == OperandKind::Number;
      if (isText && AddNameInQuotes(*each)) return;
    }
  }

  // region + 'x'
  void AddTextsInArithmetic(const Node& node) {
    constexpr Opcode kArithmetic[] = {Opcode::Add,   Opcode::Subtract, Opcode::Multiply, Opcode::Divide,
                                      Opcode::Power, Opcode::Negate,   Opcode::Minimum,  Opcode::Maximum};
    const bool isArithmetic = std::ranges::find(kArithmetic, node.opcode) != std::end(kArithmetic);
    if (node.kind != Node::Operation || !isArithmetic) return;
    for (const Node* const each : node.arguments) {
      if (!each || each->kind != Node::Text || IsNumber(*each)) continue;
      if (MeetsDate(*each)) return AddNoDate(each->text);
      const Text value = source.encoding.Decode(each->text);
      const auto hasIt = [&](const KnownColumn& column) { return column.isDate && column.isDate(value); };
      return Add(U"\"" + value + U"\" isn't a number. " +
                 (std::ranges::any_of(source.columns, hasIt)
                      ? U"Dates can only be compared with date columns and subtracted from them."
                      : U"To concatenate texts, use \"||\"."));
    }
  }

  // price > mean(price), the mean of a single value. Objectives are summed over all rows anyway.
  void AddStatistic(const Node& call) {
    // The parser adds a missing value to a single argument.
    const auto isAdded = [](const Node* value) {
      return value && IsMissingLiteral(*value) && value->position == Text::npos;
    };
    const Node& combined = call.opcode == Opcode::Divide ? *call.arguments[0] : call;  // mean() divides
    if (call.position == Text::npos || std::ranges::none_of(combined.arguments, isAdded)) return;
    if (source.purpose == Purpose::Objective) return;
    Add(Text(analysis.Spelling(call)) +
        U" only sees one row. Instead, write the result of 'zolt aggregate TABLE COLUMN:" +
        FoldCase(Lexer(text.substr(call.position)).Spelling()) + U"'.");
  }
  // round(price, 2), which gives multiples of 2, as round(price, 2.0) does
  void AddDecimals(const Node& call) {
    constexpr std::pair<TextView, TextView> kUnits[] = {{U"-3", U"1000"}, {U"-2", U"100"},  {U"-1", U"10"},
                                                        {U"0", U"1.0"},   {U"1", U"0.1"},   {U"2", U"0.01"},
                                                        {U"3", U"0.001"}, {U"4", U"0.0001"}};
    if (call.opcode != Opcode::Round) return;
    const TextView all = analysis.Spelling(call), arguments = TrimRight(all.substr(0, all.size() - 1));
    const std::size_t last = arguments.find_first_not_of(U' ', arguments.rfind(U',') + 1);
    for (const auto& [decimals, unit] : kUnits) {
      if (arguments.substr(last) != decimals) continue;
      const std::size_t begin = call.position + last;
      Add(U"Write the unit, such as 0.01 or 2.0, instead of the number of decimals: " +
          ApplyCorrections(text, begin, {{begin, begin + decimals.size(), Text(unit)}}));
    }
  }

  // substr(city, 0, 3) and substr(city, -3), which are empty
  void AddPosition(const Node& call) {
    if (call.opcode != Opcode::Substring || call.position == Text::npos) return;
    const Node& from = *call.arguments[1];
    const bool isNegative = from.opcode == Opcode::Negate;
    const Node& number = isNegative ? *from.arguments[0] : from;
    const bool isLiteral = number.kind == Node::Number && number.number <= kLongestText;
    if (!isLiteral || !(isNegative ? number.number >= 1 : number.number == 0)) return;
    const std::size_t open = text.find(U'(', call.position) + 1, comma = text.rfind(U',', number.position);
    const int before = static_cast<int>(number.number) - 1;
    // Shorter texts are kept whole.
    const Text last = U"max(length(" + Text(text.substr(open, comma - open)) + U')' +
                      (before > 0 ? U" - " + FromAscii(std::to_string(before)) : U"") + U", 1)";
    Correction correction = ReplaceLeaf(number, isNegative ? last : U"1");
    if (isNegative) correction.begin = text.rfind(U'-', number.position);
    Add(U"Positions begin at 1. Write: " + ApplyCorrections(text, number.position, {correction}));
  }

  // The texts in the table aren't those that the program uses if it changes the column.
  TextValues ValuesOf(const KnownColumn& column) const {
    const Symbol* const symbol = analysis.Parsed().symbols.Find(column.name);
    const bool isChanged = symbol && symbol->isAssigned;
    return source.describe && !isChanged ? source.describe(column) : TextValues();
  }
  // Its type isn't known, so it is neither a text nor a number.
  void AddEmptyColumn(const KnownColumn& column) { Add(U'"' + column.name + U"\" has no values."); }
  // region = 5, or `ordered` > 5, where '10' is less than '5'
  void AddTextsWithNumber(const KnownColumn& column, const Node* ordered = nullptr) {
    const TextValues texts = ValuesOf(column);
    if (texts.areMissing) return AddEmptyColumn(column);
    const Text sentence = U'"' + column.name + U"\" contains text, but is compared with a number. ";
    if (!ordered || texts.areWords) return Add(sentence + U"Put text in quotes.");
    const Text asNumber = Text(analysis.Spelling(*ordered)) + U" + 0";
    Add(sentence + U"To compare numbers, write: " +
        ApplyCorrections(text, ordered->position, {ReplaceLeaf(*ordered, asNumber)}));
  }
  // Whether `value` can be converted to a number of the column.
  bool IsValueOf(const KnownColumn& column, const std::string& value) const {
    if (IsMissingText(value)) return true;
    return column.isDate ? column.isDate(source.encoding.Decode(value)) : TextToNumber(value).has_value();
  }
  void AddNoDate(const std::string& value) {
    Add(U"\"" + source.encoding.Decode(value) + U"\" isn't a date. Write dates as '2005-01-31'.");
  }
  void AddNumbersWithText(const KnownColumn& column, const std::string& value) {
    if (IsValueOf(column, value)) return;
    if (column.isDate) return AddNoDate(value);
    Add(U"\"" + column.name + U"\" contains numbers, but is compared with \"" +
        source.encoding.Decode(value) + U"\".");
  }

  // when > 2005, which means a day in 1965
  template <typename Word>
  static bool IsWrittenAsDate(const Word& word) {
    return word.kind == Word::Number && LooksLikeDate(word.number);
  }
  bool AddUnquotedDate(const Node& date, const Node& value) {
    const std::size_t begin = FirstLeaf(value).position;
    if (!analysis.HasDates(date) || begin >= text.size() || IsSigned(begin)) return false;
    const TextView written = IsWrittenAsDate(value) ? analysis.Spelling(value) : CalculatedDate(value, begin);
    if (!written.empty()) AddNoDate(ToUtf8(written));
    return !written.empty();
  }
  // Three numbers without spaces that are no date, but a calculation: when > 1/31/2005, when = 2005-02-30
  TextView CalculatedDate(const Node& value, std::size_t begin) const {
    if (!analysis.IsNew() || analysis.HasDates(value)) return {};
    const TextView numbers = text.substr(begin, text.find_first_not_of(U"0123456789-/", begin) - begin);
    const auto signs = std::ranges::count_if(numbers, [](QJChar each) { return !IsAsciiDigit(each); });
    return signs < 2 || IsDate(ToUtf8(numbers)) ? TextView() : numbers;
  }
  // Dates that have been replaced by such numbers are written as +1947.
  bool IsSigned(std::size_t number) const { return number > 0 && text[number - 1] == U'+'; }

  // Texts that are dates, with or without a time, or missing.
  bool IsDate(const std::string& value) const {
    const auto column = std::ranges::find_if(source.columns, &KnownColumn::isDate);
    return column == source.columns.end() || IsValueOf(*column, value);
  }
  // shipped > note
  void AddDateWithText(const Node& date, const Node& other) {
    const Node* const literal = analysis.TextLiteral(other);
    if (literal && IsDate(literal->text)) return;
    if (literal) return AddNoDate(literal->text);
    const KnownColumn* const column = analysis.ColumnOf(other);
    const bool isEmpty = column && ValuesOf(*column).areMissing;
    isEmpty ? AddEmptyColumn(*column) : AddDateAsText(date);
  }
  void AddDateAsText(const Node& date) {
    Add(U"Dates can't be used as text. To convert them, write: " + ConvertDate(date));
  }
  Text ConvertDate(const Node& date) const {
    const bool hasTimes = analysis.DatesOf(date) == DateKind::DateTimes;
    return U"put(" + NameOf(date) + (hasTimes ? U", E8601DT19.)" : U", E8601DA10.)");
  }
  Text NameOf(const Node& value) const {
    const bool isName = value.kind == Node::Variable && value.position < text.size();
    return isName ? Text(analysis.Spelling(value)) : U"value";
  }
  // index(shipped, '2024'), but `put` and || may write numbers
  void AddDatesAsTexts(const Node& node) {
    if (node.kind != Node::Operation) return;
    const bool isCall = node.position != Text::npos && !IsList(node),
               isKey = node.opcode == Opcode::AddTextToKey;
    if (!isCall && !isKey) return;
    const Signature signature = SignatureOf(node.opcode);
    for (std::size_t i = 0; i < node.arguments.size(); ++i) {
      const Node* const each = node.arguments[i];
      if (each && signature.operands[i] == OperandKind::Text && analysis.HasDates(*each))
        return AddDateAsText(*each);
    }
  }
  // lookup('rates', 'rate', 'day', ordered)
  void AddKey(const Node& node) {
    if (node.kind != Node::Operation || node.opcode != Opcode::AddNumberToKey || node.constant == 0) return;
    const Node& value = *node.arguments[1];
    if (IsWrittenAsDate(value) && !IsSigned(value.position))
      return AddNoDate(ToUtf8(analysis.Spelling(value)));
    const Node* const literal = analysis.TextLiteral(value);
    if (literal && !IsDate(literal->text)) return AddNoDate(literal->text);
    if (static_cast<DateKind>(node.constant) < analysis.DatesOf(value))
      AddTimesForDates(U"The key column", value);
  }
  void AddTimesForDates(const Text& column, const Node& value) {
    Add(column + U" contains dates without times. To leave out the times, write: floor(" + NameOf(value) +
        U" / 86400)");
  }
  // Whether a date can be written in place of a literal.
  bool MeetsDate(const Node& literal) const {
    return std::ranges::find(dates.places, literal.position, &DatePosition::begin) != dates.places.end();
  }
  // Whether a text has a value as a number or date.
  bool IsNumber(const Node& literal) const {
    if (IsMissingText(literal.text) || TextToNumber(literal.text)) return true;
    return MeetsDate(literal) && IsDate(literal.text);
  }
  // year(when) > '2005-01-31'
  void AddNoNumber(const Node& literal) {
    if (IsNumber(literal)) return;
    Add(U"\"" + source.encoding.Decode(literal.text) + U"\" is compared with a number, but isn't one.");
  }

  void AddComparison(const Node& node) {
    if (!IsComparison(node)) return;
    const Node &first = *node.arguments[0], &second = *node.arguments[1];
    if (AddUnquotedDate(first, second) || AddUnquotedDate(second, first)) return;
    const bool areLiterals = IsLiteral(first) && IsLiteral(second);
    if (first.isText == second.isText && !areLiterals) return;
    for (const Node* const side : {&first, &second}) {
      if (side->kind == Node::Text && AddNameInQuotes(*side)) return;
    }
    if (first.isText == second.isText) return;
    const Node &ofText = first.isText ? first : second, &ofNumber = first.isText ? second : first;
    if (analysis.HasDates(ofNumber)) return AddDateWithText(ofNumber, ofText);
    if (areLiterals) return Add(U"There is no column " + source.encoding.Decode(ofText.text) + U".");
    const KnownColumn *const texts = analysis.ColumnOf(ofText), *const numbers = analysis.ColumnOf(ofNumber);
    const bool isQuotable =
        ofNumber.kind == Node::Number && (node.opcode == Opcode::IsEqual || node.opcode == Opcode::IsUnequal);
    if (texts && isQuotable && IsMissingLiteral(ofNumber)) return AddMissingText(ofNumber);
    if (texts) return AddTextsWithNumber(*texts, isQuotable ? nullptr : &ofText);
    const Node* const literal = analysis.TextLiteral(ofText);
    if (!literal) return;
    if (numbers) return AddNumbersWithText(*numbers, literal->text);
    AddNoNumber(*literal);
  }

  void AddMembership(const Node& node) {
    if (!IsList(node)) return;
    const Node& value = *node.arguments[0];
    if (value.kind == Node::Text) return (void)AddNameInQuotes(value);
    if (analysis.HasDates(value)) return AddNoDates(node);
    const KnownColumn* const column = analysis.ColumnOf(value);
    if (!column) return;
    AddRange(node);
    for (const Constant& constant : analysis.Parsed().tree.lists[static_cast<std::size_t>(node.constant)]) {
      const auto* const each = std::get_if<std::string>(&constant);
      if (column->isText && !each) return AddTextsWithNumber(*column);
      if (!column->isText && each) AddNumbersWithText(*column, *each);
    }
  }
  // when in (2005), but 2005-01-31 is a date
  void AddNoDates(const Node& list) {
    for (Lexer lexer(text.substr(list.position)); !lexer.Current().Is(")"); lexer.Next()) {
      const Token& each = lexer.Current();
      const bool isNumber =
          IsWrittenAsDate(each) && !lexer.Peek().Is("-") && !IsSigned(list.position + each.position);
      if (isNumber) return AddNoDate(ToUtf8(lexer.Spelling()));
    }
    for (const Constant& constant : analysis.Parsed().tree.lists[static_cast<std::size_t>(list.constant)]) {
      const auto* const each = std::get_if<std::string>(&constant);
      if (each && !IsDate(*each)) return AddNoDate(*each);
    }
  }

  // (1-5) and (1 - 5) are lists of 1 and -5, and (1..5) is one of 1 and 0.5.
  void AddRange(const Node& list) {
    Lexer lexer(text.substr(list.position));
    for (Token before; !lexer.Current().Is(")"); before = lexer.Current(), lexer.Next()) {
      const Token &sign = lexer.Current(), last = lexer.Peek();
      const auto spelled = [&](const Token& number) {
        const TextView all = text.substr(list.position + number.position, number.end - number.position);
        const std::size_t begin = all.starts_with(U'.'), end = all.size() - all.ends_with(U'.');
        return Text(all.substr(begin, end - begin));
      };
      if (before.kind != Token::Number) continue;
      if (sign.kind == Token::Number && sign.position == before.end) {
        return AddRange(list, spelled(before), spelled(sign));
      }
      const bool isSign = sign.position > before.end && last.position == sign.end;  // 1 -5
      if (sign.Is("-") && last.kind == Token::Number && !isSign) {
        return AddRange(list, spelled(before), spelled(last));
      }
    }
  }
  void AddRange(const Node& list, const Text& from, const Text& to) {
    Add(U"A list can't contain a range. Write: " + from + U" <= " +
        Text(analysis.Spelling(*list.arguments[0])) + U" <= " + to);
  }

  void AddAssignment(const Statement& statement) {
    if (statement.kind != Statement::Assign || AddUnquotedDate(*statement.target, *statement.value)) return;
    if (source.isStored && statement.target->isText && IsMissingLiteral(*statement.value))
      return AddMissingText(*statement.value);
    const DateKind unit = analysis.DatesOf(*statement.value);
    if (statement.target->isText && unit != DateKind::None) return AddDateAsText(*statement.value);
    const KnownColumn* const column = analysis.ColumnOf(*statement.target);
    if (!column) return AddTextsForNumbers(*statement.target, *statement.value);
    if (column->isDate && !column->hasTimes && unit == DateKind::DateTimes)
      return AddTimesForDates(U'"' + column->name + U'"', *statement.value);
    const Node* const literal = analysis.TextLiteral(*statement.value);
    if (!literal) return;
    const std::string& value = literal->text;
    if (column->isText) return AddLongText(*column, value);
    if (IsValueOf(*column, value)) return;
    if (column->isDate) return AddNoDate(value);
    Add(U"\"" + column->name + U"\" contains numbers, but \"" + source.encoding.Decode(value) +
        U"\" isn't a number.");
  }
  // region ~= ., if units > 2 then region = .
  void AddMissingText(const Node& missing) {
    Add(U"For a missing text, write: " +
        ApplyCorrections(text, missing.position, {ReplaceLeaf(missing, U"''")}));
  }
  // if units > 2 then size = 1; else size = region
  void AddTextsForNumbers(const Node& target, const Node& value) {
    const KnownColumn* const column = analysis.ColumnOf(value);
    if (!column || !column->isText || target.kind != Node::Variable) return;
    const Symbol& variable = *target.symbol;
    const bool isOfServer = variable.name.starts_with(U'_') && variable.name.ends_with(U'_');
    if (variable.isText || variable.isDeclared || isOfServer) return;
    const TextValues texts = ValuesOf(*column);
    if (texts.areMissing) return AddEmptyColumn(*column);
    Add(U"\"" + variable.name + U"\" is assigned a number elsewhere, but \"" + column->name +
        U"\" contains text. " +
        (texts.areWords ? U"Assign it to another variable."
                        : U"To convert it to numbers, write: " + Text(analysis.Spelling(value)) + U" + 0"));
  }
  void AddLongText(const KnownColumn& column, const std::string& value) {
    if (TrimRight(std::string_view(value)).size() <= static_cast<std::size_t>(column.length)) return;
    Add(U"\"" + source.encoding.Decode(value) + U"\" doesn't fit into \"" + column.name +
        U"\", which holds " + FromAscii(std::to_string(column.length)) +
        (column.length == 1 ? U" byte." : U" bytes."));
  }

  // trim(city) = 'Berlin', which leaves out " Berlin"
  void AddLeadingSpaces(const Node& value, TextView comparison, const Node& other) {
    const Node* trimmed = &value;  // upper(trim(city))
    while (trimmed && trimmed->opcode != Opcode::Trim) trimmed = trimmed->arguments[0];
    const bool isTrimmed = value.isText && trimmed && analysis.ColumnOf(FirstLeaf(*trimmed)),
               areWritten = std::max(value.position, other.position) < text.size();
    if (!isTrimmed || !areWritten || source.purpose != Purpose::Clause) return;
    const Text written(analysis.Spelling(value)), rest = Text(comparison) + Text(analysis.Spelling(other));
    notes.push_back(
        {U"Some texts begin with spaces, which trim() keeps. To remove them, write left() instead.",
         U"left(" + written + U')' + rest + U" and not (" + written + rest + U')'});
  }

  // shipped - ordered > 5, which may mean days, unlike numbers of more than a year
  void AddSeconds(const Node& difference, const Node& limit) {
    const bool isSmall = limit.kind == Node::Number && 0 < limit.number && limit.number <= 366;
    if (!isSmall || difference.opcode != Opcode::Subtract || analysis.HasDates(difference)) return;
    const Node &from = *difference.arguments[0], &to = *difference.arguments[1];
    const bool areWritten = std::max(from.position, to.position) < text.size(),
               haveTimes = std::max(analysis.DatesOf(from), analysis.DatesOf(to)) == DateKind::DateTimes;
    if (!areWritten || !haveTimes) return;
    notes.push_back({U"Differences of times are in seconds. For days, write: (" +
                     Text(analysis.Spelling(from)) + U" - " + Text(analysis.Spelling(to)) + U") / 86400"});
  }

  // 'Day ' || day, but region || day may be a key; barcode || '', which merges keys in computed columns
  void AddConverted(const Node& value) {
    if (analysis.HasDates(value)) {
      notes.push_back({U"\"||\" writes dates as numbers. To convert them, write: " + ConvertDate(value)});
    } else if (source.isStored && !value.isText && analysis.ColumnOf(value)) {
      const Text name(analysis.Spelling(value));
      notes.push_back(
          {U"In computed columns, numbers with more than 12 digits become texts such as "
           U"1.2345679E12. To keep all digits, write: left(put(" +
               name + U", BEST22.15))",
           U"max(" + name + U", -10 * " + name + U") >= 1e12"});  // a minus is a character, too
    }
  }

  const SourceText& source;
  const TextView text;
  const AnalyzedText analysis;
  const DateUses dates;
  std::vector<Text> mistakes;
  std::vector<Note> notes;
};

}  // namespace

bool MayLeaveUnset(const SourceText& program, TextView variable) {
  const AnalyzedText analysis(program);
  const Symbol* const symbol = analysis.Compiles() ? analysis.Parsed().symbols.Find(variable) : nullptr;
  if (!symbol || symbol->isText || symbol->isRetained) return false;
  for (const Statement& statement : analysis.Parsed().statements) {
    if (statement.kind == Statement::Assign && statement.target->symbol == symbol) return false;
    if (statement.kind != Statement::Assign && statement.kind != Statement::Bind) return true;
  }
  return true;
}

bool LooksLikeDate(double number) {
  const auto isYear = [](double year) { return year >= 1900 && year <= 2100; };
  if (isYear(number)) return true;
  const double year = std::floor(number / 10000), monthAndDay = number - year * 10000;
  const double month = std::floor(monthAndDay / 100), day = monthAndDay - month * 100;
  return isYear(year) && month >= 1 && month <= 12 && day >= 1 && day <= 31 && day == std::floor(day);
}

bool IsSingleValue(TextView clause) {
  const bool hasComment = clause.find(U"/*") != clause.npos,
             isOneWord = !hasComment && clause.find_first_of(U" \n()<>=~&|'\"") == clause.npos;
  if (isOneWord) return !clause.empty();
  try {
    const Lexer lexer(clause);
    const Token::Kind kind = lexer.Current().kind;
    const bool isValue = kind == Token::Name || kind == Token::QuotedName || kind == Token::Number;
    return isValue && lexer.Peek().kind == Token::End;
  } catch (const CompileError&) {
    return false;
  }
}

std::vector<Text> FindMistakes(const SourceText& source) {
  try {
    std::optional<ForeignOperators> foreign = FindForeignOperators(source.text);
    if (!foreign) return MistakeFinder(source).Find();
    // In retired == True, the text would remain wrong with the right operator.
    SourceText corrected = source;
    corrected.text = foreign->corrected;
    const AnalyzedText analysis(corrected);
    std::vector<Text> misused;
    if (analysis.Compiles()) misused = FindMisusedTexts(analysis, corrected);
    return misused.empty() ? std::vector{std::move(foreign->explanation)} : misused;
  } catch (const CompileError&) {  // unterminated quotes or comments
    return {};
  }
}

std::vector<Note> FindNotes(const SourceText& source) { return MistakeFinder(source).FindNotes(); }

}  // namespace zolt
