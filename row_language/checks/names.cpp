// Finds unknown names, and names without the necessary quotes.
#include "row_language/checks/checks.h"
#include "row_language/checks/nearest_name.h"

namespace zolt::programs {
namespace {

bool IsPlainName(TextView name) {
  return !name.empty() && StartsName(name.front()) && std::ranges::all_of(name, ContinuesName);
}

// region = East and active = true, but not shop = 'East'
bool MeetsTexts(const AnalyzedText& text, const Symbol& symbol) {
  const auto meets = [&](const NodePair& operands) {
    return operands.first->isText && !IsLiteral(*operands.first) && operands.second->symbol == &symbol;
  };
  const auto compares = [&](const Node& node) {
    return IsComparison(node) && std::ranges::any_of(BothOrders(node), meets);
  };
  return std::ranges::any_of(text.Nodes(), compares) || std::ranges::any_of(text.Assignments(), meets);
}

// Whether a value is needed of a variable that never has one there, as in half = half / 2. Functions such as
// sum() and missing() leave out missing values.
bool IsNeededUnset(const AnalyzedText& text, const Symbol& symbol) {
  const auto isIt = [&](const Node* each) {
    return each && each->symbol == &symbol && text.IsUnchanged(*each);
  };
  const auto needs = [&](const Node& node) {
    return (KeepsMissing(node) || IsComparison(node)) && std::ranges::any_of(node.arguments, isIt);
  };
  const auto clears = [&](const NodePair& assigned) {  // price = half
    return text.ColumnOf(*assigned.first) && isIt(assigned.second);
  };
  return std::ranges::any_of(text.Nodes(), needs) || std::ranges::any_of(text.Assignments(), clears);
}

}  // namespace

// price > cost. In an update, also half = price, whose result would be lost.
void CheckName(const AnalyzedText& text, const Symbol& symbol) {
  const bool isParameter = text.Source().purpose == Purpose::Objective;
  if (symbol.isRetained || symbol.isSpecial || symbol.isInput || isParameter) return;
  const bool isLost = symbol.isAssigned && !symbol.isRead && text.Source().purpose == Purpose::Update;
  if (!isLost && !symbol.IsUnknown() && !IsNeededUnset(text, symbol)) return;
  CheckNameAt(text, symbol.position);
  const Lexer typed(text.Written().substr(symbol.position));
  const bool isQuoted = typed.Current().kind == Token::QuotedName;  // 'order'n
  const Text written(typed.Spelling()),
      sentence = U"There is no column " + (isQuoted ? symbol.name : written) + U'.';
  std::vector<Text> names;
  for (const KnownColumn& column : text.Source().columns) {
    if (FoldCase(column.wholeName) == FoldCase(symbol.name))
      throw Mistake(sentence, U" It was renamed to ", NameLiteral(column.name), U".");
  }
  for (const Symbol& each : text.Parsed().symbols.InOrder()) {
    if (&each != &symbol && (each.isInput || each.isAssigned)) names.push_back(each.name);
  }
  const Text near = NearestName(symbol.name, names);
  const bool isText = MeetsTexts(text, symbol);
  const Symbol* const similar = near.empty() ? nullptr : text.Parsed().symbols.Find(near);
  if (similar && (similar->isText || !isText))
    throw Mistake(sentence, U" Did you mean ", isQuoted || IsPlainName(near) ? near : NameLiteral(near),
                  U"?");
  const TextView value = EquivalentName(symbol.name);  // price = null, late = true
  if (isText)
    throw Mistake(sentence, U" Put text in quotes.",
                  value == U"."   ? U" For missing values, write ''."
                  : value.empty() ? Instead(QuoteWords(written), written)
                                  : Text());
  if (!value.empty() && !IsAsciiLetter(value.front())) throw Mistake(sentence, Instead(value, written));
  if (symbol.isAssigned && !isLost)
    throw Mistake(sentence, U" To use the value from the previous row, begin with: retain ", written, U";");
  throw Mistake(sentence);
}

Text QuoteWords(TextView words) {
  constexpr TextView kQuotes = U"‘’‚‛“”„‟´«»";  // of text editors, which the lexer takes for parts of names
  const std::size_t begin = std::min(words.find_first_not_of(kQuotes), words.size());
  return InQuotes(words.substr(begin, words.find_last_not_of(kQuotes) + 1 - begin));
}

// The column whose name is written at this place, also if it begins with a number, as 2022-23 does.
const KnownColumn* ColumnAt(const AnalyzedText& text, std::size_t place) {
  const TextView rest = text.Written().substr(std::min(place, text.Written().size()));
  const KnownColumn* longest = nullptr;
  for (const KnownColumn& column : text.Source().columns) {
    const std::size_t size = column.name.size();
    if (longest && size <= longest->name.size()) continue;
    const bool isWhole = rest.find_first_of(U"0123456789.eE", size) != size;
    if (isWhole && FoldCase(rest.substr(0, size)) == FoldCase(column.name)) longest = &column;
  }
  return longest;
}

// us gross > 3
void CheckNameAt(const AnalyzedText& text, std::size_t place) {
  const KnownColumn* const column = ColumnAt(text, place);
  if (column && !IsPlainName(column->name))
    throw Mistake(U"Write this name as ", NameLiteral(column->name), U".");
}

// 'unit price' > 3, missing("units"), but not total > '2022'
void CheckNameInQuotes(const AnalyzedText& text, const Node& value, bool mayBeNumber) {
  const ConstantKind kind = IsTextLiteral(value) ? KindOfConstant(text.Whole(value)) : ConstantKind::Number;
  if (kind != ConstantKind::Word && !(mayBeNumber && kind == ConstantKind::Numeral)) return;
  const Text name = text.Source().encoding.Decode(value.text);
  const Symbol* const column = text.Parsed().symbols.Find(name);
  if (!column || !column->isInput) return;
  if (!IsPlainName(name)) throw Mistake(U"Write this name as ", NameLiteral(column->name), U".");
  throw Mistake(U"Column names need no quotes.", Instead(name, text.Whole(value)));
}

// (2022 - 2015) / 2015, 24 / 12 and 0-4 > 200, if these are columns, but not year = 2022
void CheckNumbersAsNames(const AnalyzedText& text) {
  for (const Node& node : text.Nodes()) {
    const auto isConstant = [&](const Node* each) { return !each || text.IsConstant(*each); };
    const bool isCalculation = IsSum(node) || IsProduct(node) || LeavesOutMissing(node),
               areConstant = std::ranges::all_of(node.arguments, isConstant);
    if (!isCalculation && !(areConstant && IsComparison(node))) continue;
    const auto isName = [&](const Node* each) { return !each || ColumnAt(text, each->position); };
    const bool areNames = isCalculation && areConstant && std::ranges::all_of(node.arguments, isName);
    for (const Node* const each : node.arguments) {
      if (!each || each->kind != Node::Number) continue;
      const KnownColumn* const column = ColumnAt(text, each->position);
      const bool isYear = LooksLikeDate(each->number) && (areConstant || !IsSum(node));  // year - 2022
      if (column && (isYear || areNames || !std::ranges::all_of(column->name, IsAsciiDigit)))
        throw Mistake(column->name, U" is also a column. For that, write ", NameLiteral(column->name),
                      U", and for the number, write it with a point and blanks around signs.");
    }
  }
}

}  // namespace zolt::programs
