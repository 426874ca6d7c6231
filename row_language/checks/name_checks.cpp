// Finds unknown names, names with missing or needless quotes, and literals that stand for conditions.
#include <algorithm>
#include <optional>
#include <set>
#include <tuple>

#include "host/api/language.h"
#include "row_language/checks/checks.h"
#include "row_language/checks/nearest_name.h"

namespace zolt::programs {
namespace {

[[noreturn]] void RefuseWithoutQuotes(const KnownColumn& column) {
  throw LikelyMistake(U"Write this name as ", NameLiteral(column), U".");
}

// region = East, but not shop = 'East'
bool IsComparedWithTexts(const AnalyzedText& text, const Symbol& symbol) {
  const auto isIt = [&](const auto& operands) {
    const auto& [value, other] = operands;
    return value->isText && !IsLiteral(*value) && other->symbol == &symbol;
  };
  return std::ranges::any_of(text.Nodes(), [&](const Node& node) {
    return IsComparison(node) && std::ranges::any_of(BothOrders(node), isIt);
  });
}

// Writes words without quotes, or in those of text editors, as a text.
Correction PutInQuotes(const AnalyzedText& text, std::size_t begin, std::size_t end) {
  const TextView words = text.Written().substr(begin, end - begin);
  return {begin, end, U'"' + Text(WithoutTypographicQuotes(words)) + U'"'};
}
Text AdviseQuotes(const AnalyzedText& text, const Symbol& word) {
  return U" Put text in quotes: " +
         text.With(PutInQuotes(text, word.position, word.position + word.name.size()));
}

// price = null, city = null, active = true
void CheckForeignValue(const AnalyzedText& text, const Symbol& symbol) {
  Text own(EquivalentName(symbol.name));
  if (IsComparedWithTexts(text, symbol)) own = own == U"." ? U"''" : U"";
  if (own.empty() || IsAsciiLetter(own.front())) return;
  throw LikelyMistake(U"Use \"", own, U"\" instead of ", symbol.name, U": ",
                      text.With({symbol.position, symbol.position + symbol.name.size(), own}));
}

// The column whose name is written at this place, also if it begins with a number, as 2022-23 does.
const KnownColumn* ColumnAt(const AnalyzedText& text, std::size_t place) {
  if (place >= text.Written().size()) return nullptr;
  const TextView rest = text.Written().substr(place);
  const auto fold = [](QJChar each) { return zolt::FoldCase(each); };
  const KnownColumn* longest = nullptr;
  for (const KnownColumn& column : text.Source().columns) {
    const std::size_t size = column.name.size();
    if (longest && size <= longest->name.size()) continue;
    const bool isWhole = rest.find_first_of(U"0123456789.eE", size) != size;
    if (isWhole && std::ranges::equal(rest.substr(0, size), column.name, {}, fold, fold)) longest = &column;
  }
  return longest;
}

// Whether a program may collect a value in a variable that has none at first, in several statements or a
// loop: if units > 3 then score = sum(score, 2); if price > 5 then score = sum(score, 1), if missing(first)
// then ...
bool CollectsValue(const AnalyzedText& text, const Symbol& variable) {
  const auto isIt = [&](const Node& part) { return part.symbol == &variable; };
  const auto isTest = [&](const Node& part) {
    return Is(part, Opcode::IsMissingNumber) && isIt(*part.arguments[0]);
  };
  const Statement* first = nullptr;  // that reads it
  int assignments = 0;
  std::set<std::int32_t> labels;
  bool hasLoop = false;
  for (const Statement& each : text.Statements()) {
    if (!first && each.value && HasPart(*each.value, isIt)) first = &each;
    assignments += each.kind == Statement::Assign && isIt(*each.target);
    if (each.kind == Statement::Bind) labels.insert(each.label);
    hasLoop |= each.kind == Statement::Jump && labels.contains(each.label);
  }
  if (!first || assignments == 0 || (assignments == 1 && !hasLoop)) return false;
  return first->target ? isIt(*first->target) && !KeepsMissing(*first->value)
                       : HasPart(*first->value, isTest);
}

// total in total - 2022, but not year in year = 2022
bool HasNoYears(const AnalyzedText& text, const Node& value) {
  const Text written = text.InClauses(value);
  return text.LacksRows(written, WithinYears(written));
}

}  // namespace

Text InQuotes(TextView text) {
  Text literal = U"'";
  for (const QJChar each : text) literal.append(each == U'\'' ? 2 : 1, each);
  return literal + U'\'';
}
bool IsPlainName(TextView name) {
  const auto isPart = [](QJChar each) {
    return IsAsciiLetter(each) || IsAsciiDigit(each) || each == U'_' || each >= 0x80;
  };
  return !name.empty() && !IsAsciiDigit(name.front()) && std::ranges::all_of(name, isPart);
}

Text NameLiteral(const KnownColumn& column) { return InQuotes(column.name) + U'n'; }

// us gross > 3
void CheckBareName(const AnalyzedText& text, std::size_t place) {
  const KnownColumn* const column = ColumnAt(text, place);
  if (!column || IsPlainName(column->name)) return;
  std::vector<Correction> names;  // also the others, as in tx.date - accept.dt > 30
  for (Lexer lexer(text.Written()); lexer.Current().kind != Token::End; lexer.Next()) {
    const std::size_t begin = lexer.Current().position;
    const KnownColumn* const each = lexer.Current().kind == Token::Name ? ColumnAt(text, begin) : nullptr;
    const bool isNext = names.empty() || names.back().end <= begin;
    if (!each || !isNext || IsPlainName(each->name)) continue;
    const std::size_t end = begin + each->name.size();
    const bool isEnclosed =
        begin > 0 && (text.Written()[begin - 1] == U'`' || text.Written()[begin - 1] == U'[');
    names.push_back({begin - isEnclosed, end + isEnclosed, NameLiteral(*each)});
  }
  if (names.size() < 2) RefuseWithoutQuotes(*column);
  throw LikelyMistake(U"Write such names in quotes: ", text.WithAll(std::move(names)));
}

// city = Los Angeles
void CheckBareWords(const AnalyzedText& text) {
  if (text.Source().purpose != Purpose::Clause) return;
  for (Lexer lexer(text.Written()); lexer.Current().kind != Token::End; lexer.Next()) {
    if (!IsAmong(lexer.Current(), {"=", "~=", "<>", "<", "<=", ">", ">="})) continue;
    const std::size_t begin = lexer.Peek().position;
    while (lexer.Peek().kind == Token::Name && !IsKeyword(lexer.Peek())) {
      lexer.Next();
      const Correction quoted = PutInQuotes(text, begin, lexer.Current().end);
      if (AnalyzedText(text, Corrected(text.Written(), {quoted})).Compiles())
        throw LikelyMistake(U"Put text in quotes: ", text.With(quoted));
    }
  }
}

// set price = 5 where units > 3
void CheckWhere(const AnalyzedText& text) {
  if (text.Source().purpose == Purpose::Clause || text.Source().isStored) return;
  const TextView written = text.Written();
  std::size_t begin = 0;
  for (Lexer lexer(written); lexer.Current().kind != Token::End; lexer.Next()) {
    if (begin == 0 && lexer.Current().Is("set")) begin = lexer.Peek().position;
    const std::size_t place = lexer.Current().position;
    if (!lexer.Current().Is("where") || place == 0 || written[place - 1] != U' ') continue;  // np.where()
    throw LikelyMistake(U"Write the condition behind --where, and the assignment as: ",
                        TrimRight(written.substr(begin, place - begin)));
  }
}

// lead time = promised - ordered, where the compiler expects "=" behind the first word, as in set price = 5
void CheckNewName(const AnalyzedText& text, const CompileError& failure) {
  if (!failure.message.starts_with(U"expected \"=\"")) return;
  Lexer lexer(text.Written());
  while (lexer.Peek().position < failure.position) lexer.Next();
  const Token first = lexer.Current();
  if (first.Is("else"))
    throw LikelyMistake(
        U"\"else\" must follow the statement behind \"then\". For several statements, write: do; ... end;");
  if (IsAmong(first, {"elseif", "elsif", "elif"}))
    throw LikelyMistake(U"Write \"else if\": ", text.With({first.position, first.end, U"else if"}));
  if (IsAmong(first, {"set", "let", "update"}))
    throw LikelyMistake(U"Write the assignment as: ",
                        text.With({first.position, lexer.Peek().position, U""}));
  while (lexer.Peek().kind == Token::Name || lexer.Peek().Is("-")) lexer.Next();
  const std::size_t end = lexer.Current().end;
  if (first.kind != Token::Name || first.end == end || !lexer.Peek().Is("=")) return;
  RefuseWithoutQuotes({Text(text.Written().substr(first.position, end - first.position)), false, 0});
}

// price > cost. In an update, also h = note; note = unit; unit = h, where the column is called units.
void CheckName(const AnalyzedText& text, const Symbol& symbol) {
  const SourceText& source = text.Source();
  if (source.purpose == Purpose::Objective) return;
  if (symbol.isRetained || symbol.isSpecial || symbol.isInput) return;
  const bool isLost = symbol.isAssigned && !symbol.isRead && source.purpose == Purpose::Update;
  const bool isDeclared = symbol.isDeclared && symbol.isAssigned;  // length best 8; best = max(best, price)
  if (!isLost && (isDeclared || !text.IsReadFirst(symbol))) return;
  CheckBareName(text, symbol.position);
  CheckForeignValue(text, symbol);
  const Text written(Lexer(text.Written().substr(symbol.position)).Spelling());  // such as 'order'n
  Text sentence = U"There is no column " + written + U".";
  for (const KnownColumn& column : source.columns) {
    if (FoldCase(column.wholeName) == FoldCase(symbol.name))
      throw LikelyMistake(sentence, U" It was renamed to ", NameLiteral(column), U".");
  }
  std::vector<Text> names;
  for (const Symbol& each : text.Parsed().symbols.InOrder()) {
    if (&each != &symbol && (each.isInput || each.isAssigned)) names.push_back(each.name);
  }
  const Text near = NearestName(symbol.name, names);
  const auto isIt = [&](const Node& part) { return part.symbol == &symbol; };
  if (near.empty() && source.purpose == Purpose::Program && CollectsValue(text, symbol)) return;
  const auto isTotal = [&](const Statement& each) {  // total = total + price
    return each.kind == Statement::Assign && isIt(*each.target) && Is(*each.value, Opcode::Add) &&
           HasPart(*each.value, isIt);
  };
  const auto decides = [&](const Statement& each) {  // if shop = last then same = 1; last = shop
    return each.kind == Statement::JumpIf && HasPart(*each.value, isIt);
  };
  const bool isSum = std::ranges::any_of(text.Statements(), isTotal);
  if (near.empty() && symbol.isAssigned && (isSum || std::ranges::any_of(text.Statements(), decides)))
    throw LikelyMistake(sentence, U" To use the value that it gets in the previous row, begin with: retain ",
                        written, isSum ? U" 0;" : U";");
  const Symbol* const similar = near.empty() ? nullptr : text.Parsed().symbols.Find(near);
  const bool isText = IsComparedWithTexts(text, symbol);
  if (similar && (similar->isText || !isText)) {
    sentence += U" Did you mean " + (IsPlainName(near) ? near : NameLiteral({near, false, 0})) + U"?";
  } else if (isText && written == symbol.name) {
    sentence += AdviseQuotes(text, symbol);
  }
  throw LikelyMistake(sentence);
}

// 'unit price' > 3, where a text literal is used as a name
void CheckNameInQuotes(const AnalyzedText& text, const Node& literal) {
  CheckNameInQuotes(text, text.Source().encoding.Decode(literal.text), literal.position);
}
void CheckNameInQuotes(const AnalyzedText& text, const Text& name, std::size_t place) {
  for (const KnownColumn& column : text.Source().columns) {
    if (FoldCase(column.name) != FoldCase(name)) continue;
    if (!IsPlainName(name)) RefuseWithoutQuotes(column);
    throw LikelyMistake(U"Write column names without quotes: ",
                        text.With({place, place + Lexer(text.Written().substr(place)).Current().end, name}));
  }
}

// missing('units'), upper("region")
void CheckNamesInFunctions(const AnalyzedText& text, const Node& node) {
  if (IsComparison(node) || IsList(node)) return;
  const bool isOfText = Is(node, Opcode::Left, Opcode::Trim, Opcode::Upper, Opcode::Lower, Opcode::Substring);
  for (const Node* const each : OperandsAs(isOfText ? OperandKind::Text : OperandKind::Number, node)) {
    if (each->kind == Node::Text) CheckNameInQuotes(text, *each);
  }
}

// (2022 - 2015) / 2015 or 2022 > 400, if there is a column for each year, but not year = 2022 or 7 * 86400
void CheckNumbers(const AnalyzedText& text) {
  std::vector<Correction> corrections;
  for (const Node& node : text.Nodes()) {
    if (node.kind != Node::Operation) continue;
    const bool isConstant =
        node.opcode != Opcode::Negate && std::ranges::all_of(node.arguments, [&](const Node* each) {
          return !each || (text.IsConstant(*each) && !each->isText);
        });
    const auto& [first, second, third] = node.arguments;
    if (node.opcode == Opcode::IsEqual && first->number == second->number) continue;  // 1 = 1 in scripts
    for (const Node* const each : node.arguments) {
      const KnownColumn* const column =
          each && each->kind == Node::Number ? ColumnAt(text, each->position) : nullptr;
      if (!column) continue;
      const Node* const other = each == first ? second : first;  // null for a single operand
      const bool isCalculated = !std::ranges::all_of(column->name, IsAsciiDigit),  // 0-4
          mayBeYear = IsSum(node) || (IsComparison(node) && each == first),
                 isYear = LooksLikeDate(each->number) &&
                          (isConstant || IsProduct(node) || (mayBeYear && HasNoYears(text, *other)));
      if (!isCalculated && !isYear && !(isConstant && IsTruth(node))) continue;
      const std::size_t begin = each->position;
      corrections.push_back({begin, begin + column->name.size(), NameLiteral(*column)});
    }
  }
  if (corrections.empty()) return;
  const auto [begin, end, column] = *std::ranges::min_element(corrections, {}, &Correction::begin);
  const Text name(text.Written().substr(begin, end - begin));
  const bool isNumber = std::ranges::all_of(name, IsAsciiDigit);
  throw LikelyMistake(name,
                      isNumber ? U" is a number, but also a column. For the number, write " + name + U".0."
                               : Text(U" is a calculation, but also a column."),
                      U" For the column, write: ", text.WithAll(std::move(corrections)));
}

}  // namespace zolt::programs
