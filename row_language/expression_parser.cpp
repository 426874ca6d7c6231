/*
 * Turns tokens into nodes of a syntax tree by precedence climbing. ParseBinary loops over the
 * operators that bind tightly enough and calls ParseOperand for what stands between them, which
 * comes back to ParseBinary for parentheses, signs, indexes and arguments. The parsing methods
 * share the lexer's current token: they are entered on the first token they handle and leave the
 * lexer on the first one after it. Formats, lists and linked values go into side tables of the
 * tree, and the node keeps the index in `constant`. Errors leave as a CompileError with a position
 * in the source.
 */
#include "row_language/expression_parser.h"

#include <algorithm>
#include <utility>

#include "host/api/missing.h"
#include "row_language/function_names.h"

namespace zolt::programs {
namespace {

// Maximum nesting depth, since callers have small stacks. Chains of operators don't nest.
constexpr int kDeepest = 700;

// Precedence of the operators, beginning with the lowest.
enum Level { kOr = 1, kAnd, kNot, kComparison, kJoin, kSum, kProduct, kSign, kPower };

struct Operator {
  std::string_view word;
  Level level;
  Opcode opcode = Opcode::Copy;
};

// The levels kNot and kSign have no row, since ParseOperand handles prefixes. `in` ranks as a
// comparison, but ParseBinary goes by its opcode to parse a list instead of a right operand.
constexpr Operator kOperators[] = {
    {"or", kOr},
    {"|", kOr},
    {"and", kAnd},
    {"&", kAnd},
    {"=", kComparison, Opcode::IsEqual},
    {"eq", kComparison, Opcode::IsEqual},
    {"~=", kComparison, Opcode::IsUnequal},
    {"^=", kComparison, Opcode::IsUnequal},
    {"<>", kComparison, Opcode::IsUnequal},
    {"ne", kComparison, Opcode::IsUnequal},
    {"<", kComparison, Opcode::IsLess},
    {"lt", kComparison, Opcode::IsLess},
    {"<=", kComparison, Opcode::IsLessOrEqual},
    {"le", kComparison, Opcode::IsLessOrEqual},
    {">", kComparison, Opcode::IsGreater},
    {"gt", kComparison, Opcode::IsGreater},
    {">=", kComparison, Opcode::IsGreaterOrEqual},
    {"ge", kComparison, Opcode::IsGreaterOrEqual},
    {"in", kComparison, Opcode::IsAmongNumbers},
    {"||", kJoin, Opcode::Join},
    {"+", kSum, Opcode::Add},
    {"-", kSum, Opcode::Subtract},
    {"*", kProduct, Opcode::Multiply},
    {"/", kProduct, Opcode::Divide},
    {"**", kPower, Opcode::Power},
};

const Operator* FindOperator(const Token& token) {
  const auto* found = std::find_if(std::begin(kOperators), std::end(kOperators),
                                   [&](const Operator& candidate) { return token.Is(candidate.word); });
  return found == std::end(kOperators) ? nullptr : found;
}

bool BeginsOperand(const Token& token) {
  if (token.kind == Token::Symbol) return token.Is("(") || token.Is("-") || token.Is("+") || token.Is("~");
  return token.kind != Token::End;
}

// The operator, including `not in`, that continues the expression after an operand. A word at the beginning
// of a line that no operand follows is a name and starts the next statement.
const Operator* FindOperator(const Lexer& lexer) {
  const Token& word = lexer.Current();
  // `not` alone has no row in the table. For `not in` the result is the row of `in` while the
  // lexer still stands on `not`, which ParseMembership then skips.
  const bool isNegated = word.Is("not") && lexer.Peek().Is("in");
  if (word.kind == Token::Name && word.afterBreak && !BeginsOperand(lexer.Peek())) return nullptr;
  return FindOperator(isNegated ? lexer.Peek() : word);
}

void Use(Symbol& symbol, bool isTarget) {
  symbol.kind = ProgramSymbol::Variable;
  (isTarget ? symbol.isAssigned : symbol.isRead) = true;
}

// The value of a constant index, or missing if the index must be computed for each row.
double ConstantOf(const Node& index) {
  if (index.kind == Node::Number) return index.number;
  const bool isNegative = index.kind == Node::Operation && index.opcode == Opcode::Negate;
  return isNegative ? operations::Negate(ConstantOf(*index.arguments[0])) : kMissing;
}

constexpr double kToTheEnd = 1e9;
// As `most`, it also tells ParseCall to fold the arguments pairwise instead of passing them to one
// operation.
constexpr int kAnyNumber = 1'000'000;

// A function that maps to one opcode.
struct Function {
  std::string_view name;
  Opcode opcode;
  int fewest = 1;
  // Apart from kAnyNumber, this exceeds `fewest` by at most one, as ParseCall fills in a single
  // default, and stays within the three operands of an operation.
  int most = 1;
  double missingArgument = 0;  // default for the last argument
};

constexpr Function kFunctions[] = {
    {"missing", Opcode::IsMissingNumber},
    {"left", Opcode::Left},
    {"trim", Opcode::Trim},
    {"upper", Opcode::Upper},
    {"lower", Opcode::Lower},
    {"substr", Opcode::Substring, 2, 3, kToTheEnd},
    {"length", Opcode::Length},
    {"index", Opcode::Index, 2, 2},
    {"abs", Opcode::Absolute},
    {"int", Opcode::Truncate},
    {"floor", Opcode::Floor},
    {"ceil", Opcode::Ceiling},
    {"round", Opcode::Round, 1, 2, 1},
    {"mod", Opcode::Modulo, 2, 2},
    {"exp", Opcode::Exponential},
    {"log", Opcode::Logarithm},
    {"log10", Opcode::Logarithm10},
    {"sqrt", Opcode::SquareRoot},
    {"sin", Opcode::Sine},
    {"cos", Opcode::Cosine},
    {"arsin", Opcode::ArcSine},
    {"sinh", Opcode::HyperbolicSine},
    {"cosh", Opcode::HyperbolicCosine},
    {"tanh", Opcode::HyperbolicTangent},
    {"probnorm", Opcode::NormalProbability},
    {"lgamma", Opcode::LogGamma},
    {"year", Opcode::Year},
    {"month", Opcode::Month},
    {"day", Opcode::Day},
    {"weekday", Opcode::Weekday},
    {"min", Opcode::Minimum, 1, kAnyNumber},
    {"max", Opcode::Maximum, 1, kAnyNumber},
    {"sum", Opcode::AddSkipping, 1, kAnyNumber},
};

}  // namespace

// The three names without a row in kFunctions are those that ParseCall recognizes itself; a
// further one must be added in both places.
std::vector<Text> FunctionNames() {
  std::vector<Text> names{U"mean", U"put", U"lookup"};
  for (const Function& function : kFunctions) names.push_back(FromAscii(function.name));
  return names;
}

// Shows the current token and its position, so it must be called before the lexer moves past the
// offending token. At most 64 characters of the token are quoted.
void ExpressionParser::Fail(std::string_view message, Status status) const {
  const Token& token = lexer.Current();
  Text text = FromAscii(message);
  if (token.kind == Token::End) {
    text += U" at the end of the text";
  } else {
    const TextView shown = token.kind == Token::Number ? lexer.Spelling() : token.text;
    text.append(U" at \"").append(shown.substr(0, 64)).append(U"\"");
  }
  throw CompileError{std::move(text), token.position, status};
}

void ExpressionParser::FailForeign(const ForeignText& foreign) const {
  throw CompileError{U'"' + foreign.text + U"\" has characters that the encoding of the table, " +
                         FromAscii(context.encoding.Name()) + U", doesn't support",
                     foreign.position};
}

void ExpressionParser::Expect(std::string_view symbol) {
  if (!lexer.Current().Is(symbol)) Fail("expected \"" + std::string(symbol) + "\"");
  lexer.Next();
}

// Raises the depth without lowering it. ParseBinary restores the value it found on entry, which
// also gives back the levels that its membership lists added.
void ExpressionParser::Deepen() {
  if (++depth > kDeepest)
    Fail("the expression has more than " + std::to_string(kDeepest) + " levels of nesting");
}

// Parses operators of level `least` or higher and leaves a lower one to the caller. In `a * b + c`
// the right side of `*` is parsed with kSign, so it ends at `+`, and the loop makes (a * b) + c.
// In `a + b * c` the right side of `+` is parsed with kProduct and takes b * c.
Node* ExpressionParser::ParseBinary(int least) {
  const int outerDepth = depth;
  Deepen();
  const std::size_t begin = lexer.Current().position;
  Node* left = ParseOperand();
  Locate(left, begin);
  Node* compared = nullptr;  // b in a < b < c, which means a < b and b < c
  const Operator* next = nullptr;
  while ((next = FindOperator(lexer)) != nullptr && next->level >= least) {
    if (next->opcode == Opcode::IsAmongNumbers) {
      Deepen();  // the list may contain conditions on the value
      left = ParseMembership(left);
      Locate(left, begin);
      // A comparison after a list applies to its result: `x in (1, 2) = y` isn't a chain.
      compared = nullptr;
      continue;
    }
    lexer.Next();
    // One level higher makes operators group from the left: a - b - c is (a - b) - c. A power
    // keeps its level and groups from the right, so a ** b ** c is a ** (b ** c), and each further
    // `**` nests one call deeper.
    Node* right = ParseBinary(next->level + (next->level != kPower));
    if (next->level <= kAnd) {
      left = tree.Add(next->level == kOr ? Node::Or : Node::And, left, right);
    } else if (compared == nullptr) {
      left = tree.Add(next->opcode, left, right);
    } else {
      // The middle operand now has two parents, the comparisons on either side of it. For a < b <
      // c < d the tree is (a < b and b < c) and c < d.
      compared->isShared = true;
      left = tree.Add(Node::And, left, tree.Add(next->opcode, compared, right));
    }
    Locate(left, begin);
    compared = next->level == kComparison ? right : nullptr;
  }
  depth = outerDepth;
  return left;
}

// The range ends where the lexer has got to, so this must follow directly on the expression's last
// token. A later call for the same node replaces its range, which is how parentheses around an
// operand come to be included.
void ExpressionParser::Locate(const Node* expression, std::size_t begin) {
  if (tree.ranges) (*tree.ranges)[expression] = {begin, lexer.Passed()};
}

// `not` is an operator if an operand follows, otherwise a name, as in `not or x`.
bool ExpressionParser::IsNegation() const {
  if (lexer.Current().Is("~")) return true;
  if (!lexer.Current().Is("not")) return false;
  // In `not or x` the word after `not` is an operator with an operand behind it, so `not` is a
  // variable. In `not or = 1` no operand follows `or`, so that is the variable and `not` negates
  // the comparison.
  const Token next = lexer.Peek();
  const bool isOperator = next.kind == Token::Name && FindOperator(next) != nullptr;
  return BeginsOperand(next) && !(isOperator && BeginsOperand(lexer.Peek(next)));
}

Node* ExpressionParser::ParseOperand() {
  if (IsNegation()) {
    lexer.Next();
    // Binds looser than comparisons and tighter than `and`: `not a = b and c` is (not (a = b)) and
    // c.
    return tree.Add(Node::Not, ParseBinary(kComparison));
  }
  const Token& token = lexer.Current();
  if (token.Is("-")) {
    const std::size_t position = token.position;
    lexer.Next();
    // The operand takes in powers but no products, so -a ** 2 is -(a ** 2), whereas -a * b is (-a)
    // * b.
    Node* const negative = tree.Add(Opcode::Negate, ParseBinary(kPower));
    negative->position = position;
    return negative;
  }
  if (token.Is("+")) {
    lexer.Next();
    return ParseBinary(kPower);
  }
  if (token.Is("(")) {
    lexer.Next();
    Node* inner = ParseBinary(kOr);
    Expect(")");
    return inner;
  }
  // An array hides a function of the same name. Quoted names go to ParseVariable and never call a
  // function.
  if (token.kind == Token::Name && lexer.Peek().Is("(") && symbols.FindArray(token.text) == nullptr) {
    const std::size_t position = token.position;
    Node* const call = ParseCall();
    call->position = position;
    return call;
  }
  if (token.kind == Token::Name || token.kind == Token::QuotedName) return ParseVariable(false);

  Node* literal = nullptr;
  if (token.kind == Token::Number) {
    literal = tree.AddNumber(token.number);
  } else if (token.kind == Token::TextLiteral) {
    literal = tree.AddText(context.encoding.EncodeToCompare(token.text));
    if (!context.encoding.Has(token.text)) {
      // Not an error yet, as a text that the table can't hold may still be compared. The index
      // lets ParseAssigned report it if the literal is assigned.
      literal->foreign = static_cast<std::int32_t>(tree.foreignTexts.size());
      tree.foreignTexts.push_back({token.text, token.position});
    }
  } else {
    Fail("expected a value");
  }
  literal->position = token.position;
  lexer.Next();
  return literal;
}

Node* ExpressionParser::ParseVariable(bool isTarget) {
  const Token name = lexer.Current();
  if (name.kind != Token::Name && name.kind != Token::QuotedName) Fail("expected a name");
  lexer.Next();
  const Token& next = lexer.Current();
  const bool isElement = next.Is("{") || next.Is("[");
  if (isElement || next.Is("(")) {
    if (Array* array = symbols.FindArray(name.text)) {
      Node* const element = ParseElement(*array, isTarget);
      element->position = name.position;
      Locate(element, name.position);
      return element;
    }
    if (isElement) throw CompileError{U'"' + name.text + U"\" isn't an array", name.position};
  }
  Symbol& symbol = symbols.Mention(name.text, name.position);
  Use(symbol, isTarget);
  Node* const variable = tree.AddVariable(symbol);
  variable->position = name.position;
  Locate(variable, name.position);
  return variable;
}

// An element with a constant index is replaced by its variable, so that only this one counts as used.
Node* ExpressionParser::ParseElement(Array& array, bool isTarget) {
  const std::string_view closing = lexer.Current().Is("{") ? "}" : lexer.Current().Is("[") ? "]" : ")";
  Node* index = nullptr;
  std::int64_t position = 0;
  for (const Array::Dimension& dimension : array.dimensions) {
    lexer.Next();
    Node* given = ParseBinary(kOr);
    const auto lower = static_cast<double>(dimension.lower);
    const auto count = static_cast<double>(dimension.count);
    // The place counts from zero within the dimension and is missing if the index isn't constant
    // or lies outside.
    const double place = operations::Within(ConstantOf(*given), lower, count);
    const bool isKnown = !IsMissing(place) && position >= 0;
    // With dimensions of 2 and 3 members, both from 1, the index {2, 3} has the places 1 and 2:
    // position goes from 0 to 0 * 2 + 1 = 1 and then to 1 * 3 + 2 = 5, the last of six. Once
    // unknown, position stays kNone.
    position = isKnown ? position * dimension.count + static_cast<std::int64_t>(place) : kNone;
    // Each of several indexes is checked by itself. Otherwise {1, 4} in a 2 by 3 array would have
    // the position 0 * 3 + 3 = 3, which belongs to {2, 1}.
    if (array.dimensions.size() > 1) {
      given = tree.Add(Opcode::Within, given, tree.AddNumber(lower), tree.AddNumber(count));
    }
    if (index != nullptr) index = tree.Add(Opcode::Multiply, index, tree.AddNumber(count));
    index = index != nullptr ? tree.Add(Opcode::Add, index, given) : given;
    if (&dimension != &array.dimensions.back() && !lexer.Current().Is(",")) Fail("expected another index");
  }
  Expect(closing);

  if (position >= 0 && !array.members.empty()) {
    Symbol& member = *array.members[static_cast<std::size_t>(position)];
    Use(member, isTarget);
    return tree.AddVariable(member);
  }
  // A computed index may hit any member, so all count as used. The flag of the array makes this
  // loop run once for reading and once for assigning, however often elements occur.
  if (!std::exchange(isTarget ? array.isAssigned : array.isRead, true)) {
    for (Symbol* member : array.members) {
      Use(*member, isTarget);
      member->isCached = true;
    }
  }
  Node* element = tree.AddElement(array, position >= 0 ? nullptr : index);
  // Either the constant position, with no index node, or kNone with an index to compute. A
  // constant index that is out of range takes the second way as well.
  element->constant = static_cast<std::int32_t>(position);
  return element;
}

Node* ExpressionParser::ParseCall() {
  const Token name = lexer.Current();
  const bool isMean = name.Is("mean");
  const bool isPut = name.Is("put");
  const bool isLookup = name.Is("lookup");
  const Function* function = std::find_if(std::begin(kFunctions), std::end(kFunctions),
                                          [&](const Function& each) { return name.Is(each.name); });
  if (!isMean && !isPut && !isLookup && function == std::end(kFunctions))
    Fail("unknown function", QJ_E_WHERE_UNKNOWN_NAME);
  lexer.Next();
  lexer.Next();
  if (isPut) return ParsePut();
  if (isLookup) return ParseLookup();

  std::vector<Node*> values{ParseBinary(kOr)};
  while (lexer.Current().Is(",")) {
    lexer.Next();
    values.push_back(ParseBinary(kOr));
  }
  // For mean(), `function` points past the table, so it must not be read before this return.
  if (isMean) {
    Expect(")");
    return ParseMean(values);
  }
  const int count = static_cast<int>(values.size());
  if (count < function->fewest || count > function->most) {
    std::string required = std::to_string(function->fewest);
    if (function->most > function->fewest) required += " or " + std::to_string(function->most);
    throw CompileError{name.text + U"() requires " + FromAscii(required) +
                           (function->most == 1 ? U" argument" : U" arguments") + U", not " +
                           FromAscii(std::to_string(count)),
                       name.position};
  }
  Expect(")");

  if (function->most == kAnyNumber) {
    if (count == 1) values.push_back(tree.AddNumber(kMissing));
    Node* result = values[0];
    // max(a, b, c) becomes Maximum(Maximum(a, b), c).
    for (std::size_t i = 1; i < values.size(); ++i) result = tree.Add(function->opcode, result, values[i]);
    return result;
  }
  // round(x) becomes Round(x, 1). The resizing then pads unused operands with null pointers.
  if (count < function->most) values.push_back(tree.AddNumber(function->missingArgument));
  values.resize(3);
  return tree.Add(function->opcode, values[0], values[1], values[2]);
}

// Builds the mean from simpler operations instead of an opcode of its own: mean(2, missing, 4) is
// (2 + 4) / (1 + 0 + 1) = 3. Each value occurs in both the sum and the count, hence isShared.
Node* ExpressionParser::ParseMean(const std::vector<Node*>& values) {
  Node* sum = tree.AddNumber(kMissing);
  Node* count = tree.AddNumber(0);
  for (Node* value : values) {
    value->isShared = true;
    sum = tree.Add(Opcode::AddSkipping, sum, value);
  }
  for (Node* value : values) count = tree.Add(Opcode::Add, count, tree.Add(Opcode::IsPresent, value));
  return tree.Add(Opcode::Divide, sum, count);
}

// Parses the arguments of put(value, format).
Node* ExpressionParser::ParsePut() {
  Node* value = ParseBinary(kOr);
  if (!lexer.Current().Is(",")) Fail("expected \",\" and a format");
  // The format is read as raw text from behind the comma, so the lexer must not have passed the
  // comma yet.
  const std::size_t position = lexer.Current().end;
  const TextView text = lexer.NextFormat();
  const bool isNumeric = !text.starts_with(U'$');
  const auto parts = StripFormat(text, isNumeric);
  auto format = parts ? context.formatter.GetFormat(parts->name, parts->decimals, parts->width) : nullptr;
  // Also null if StripFormat found no format, so `parts` can be read after this check.
  if (format == nullptr) {
    throw CompileError{U"unknown format \"" + Text(text) + U"\"; formats are written as DATE9. or 8.2",
                       position};
  }
  Expect(")");

  Node* result = tree.Add(isNumeric ? Opcode::PutNumber : Opcode::PutText, value);
  result->constant = static_cast<std::int32_t>(tree.formats.size());
  const int mostBytes = isNumeric ? 1 : context.encoding.MostBytes();
  // Space in bytes: $10. needs 40 where a character can take 4 bytes, while numbers are counted
  // with one byte per character. Without a width in the format, its usual one applies.
  result->width = parts->width != 0 ? parts->width * mostBytes : format->UsualWidth();
  if (!isNumeric) result->number = parts->width;
  tree.formats.push_back(std::move(format));
  return result;
}

Text ExpressionParser::ParseQuoted() {
  if (lexer.Current().kind != Token::TextLiteral) Fail("expected a name in quotes");
  Text name = lexer.Current().text;
  lexer.Next();
  return name;
}

// Parses lookup('table', 'column', 'key column', value, ...). The names must be literals, so that the type of
// the result is known.
Node* ExpressionParser::ParseLookup() {
  const std::size_t position = lexer.Current().position;
  const Text tableName = ParseQuoted();
  const LinkedTable* table = context.linkedTables.Find(tableName);
  if (table == nullptr) {
    throw CompileError{U"lookup() can't read table \"" + tableName +
                           U"\": name it with the option --lookup of 'zolt derive'",
                       position};
  }
  const auto parseColumn = [&] {
    Expect(",");
    const std::size_t place = lexer.Current().position;
    const Text name = ParseQuoted();
    const LinkedTable::Column* column = LinkedTables::Find(*table, name);
    if (column == nullptr) {
      throw CompileError{U"table \"" + tableName + U"\" has no column \"" + name + U'"', place};
    }
    return column;
  };
  const LinkedTable::Column* wanted = parseColumn();
  if (!LinkedTables::IsRepresentable(*table, *wanted)) {
    throw CompileError{U"texts of table \"" + tableName + U"\" have characters that the encoding " +
                           FromAscii(context.encoding.Name()) + U" doesn't support",
                       position};
  }
  std::vector<const LinkedTable::Column*> keys;
  Node* key = tree.AddText("");
  // At least one key is required. lookup('t', 'c', 'k', x, 'm', y) appends x and then y to the
  // key, the same order in which `keys` goes to IndexOf(), so neither may be reordered alone.
  do {
    keys.push_back(parseColumn());
    Expect(",");
    // The type of the key column, not that of the value, decides how the value is appended.
    key =
        tree.Add(keys.back()->isText ? Opcode::AddTextToKey : Opcode::AddNumberToKey, key, ParseBinary(kOr));
    key->constant = static_cast<std::int32_t>(keys.back()->unit.kind);
  } while (lexer.Current().Is(","));
  Expect(")");

  Node* result = tree.Add(wanted->isText ? Opcode::LookUpText : Opcode::LookUp, key);
  result->constant = static_cast<std::int32_t>(tree.linkedValues.size());
  result->width = wanted->length;
  tree.linkedValues.push_back(
      {context.linkedTables.IndexOf(*table, keys), wanted->offset, wanted->length, wanted->unit});
  return result;
}

Node* ExpressionParser::ParseMembership(Node* value) {
  const bool isNegated = lexer.Current().Is("not");
  if (isNegated) lexer.Next();
  lexer.Next();
  Node* result = ParseAmong(value);
  return isNegated ? tree.Add(Node::Not, result) : result;
}

// A list of both numbers and texts is split into two lists.
Node* ExpressionParser::ParseAmong(Node* value) {
  const std::size_t position = lexer.Current().position;
  std::vector<Constant> list = ParseList(Purpose::Compare);
  // Numbers move to the front, and `texts` marks where the texts begin: (1, 'a', 2) becomes 1, 2,
  // 'a' and gives two tests joined by `or`.
  const auto texts = std::stable_partition(list.begin(), list.end(), [](const Constant& constant) {
    return std::holds_alternative<double>(constant);
  });
  const auto isAmong = [&](auto begin, auto end) {
    Node* result = tree.Add(Opcode::IsAmongNumbers, value);
    result->position = position;
    result->constant = static_cast<std::int32_t>(tree.lists.size());
    tree.lists.emplace_back(begin, end);
    return result;
  };
  if (texts == list.begin() || texts == list.end()) return isAmong(list.begin(), list.end());
  value->isShared = true;
  Node* first = isAmong(list.begin(), texts);
  return tree.Add(Node::Or, first, isAmong(texts, list.end()));
}

Node* ExpressionParser::ParseAssigned() {
  Node* const value = Parse();
  // Looks at the top node alone, so a literal that can't be represented is still allowed inside a
  // comparison.
  if (value->foreign != kNone) FailForeign(tree.foreignTexts[static_cast<std::size_t>(value->foreign)]);
  return value;
}

Constant ExpressionParser::ParseConstant(Purpose purpose) {
  const bool isNegative = lexer.Current().Is("-");
  const bool isSigned = isNegative || lexer.Current().Is("+");
  if (isSigned) lexer.Next();
  const Token token = lexer.Current();
  if (token.kind != Token::Number && (token.kind != Token::TextLiteral || isSigned))
    Fail("expected a constant");
  tree.budget.Spend(sizeof(Constant) + token.text.size());
  lexer.Next();
  if (token.kind == Token::TextLiteral) {
    const bool isForeign = purpose == Purpose::Assign && !context.encoding.Has(token.text);
    if (isForeign) FailForeign({token.text, token.position});
    return context.encoding.EncodeToCompare(token.text);
  }
  return isNegative ? operations::Negate(token.number) : token.number;
}

std::vector<Constant> ExpressionParser::ParseList(Purpose purpose) {
  Expect("(");
  std::vector<Constant> list{ParseConstant(purpose)};
  while (!lexer.Current().Is(")")) {
    // The comma is optional, so (1 -2) holds the two constants 1 and -2. After a comma another
    // constant must follow: (1,) fails.
    if (lexer.Current().Is(",")) lexer.Next();
    // Always fails here, with a message that asks for the parenthesis instead of a constant.
    if (lexer.Current().kind == Token::End) Expect(")");
    list.push_back(ParseConstant(purpose));
  }
  lexer.Next();
  return list;
}

}  // namespace zolt::programs
