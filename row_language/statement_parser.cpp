#include "row_language/statement_parser.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "host/api/missing.h"

namespace zolt::programs {
namespace {

constexpr std::int64_t kMostElements = 10'000'000;  // in all arrays
constexpr const QJChar* kInvalidCount =
    U"invalid number of elements: an array has at least 1, and all arrays together have up to 10,000,000";
// In all ranges such as x1-x20, as few characters name many variables.
constexpr std::int64_t kMostNames = 1'000'000;
constexpr std::int32_t kDefaultLength = 8;

// Declares a variable. The largest of several lengths applies; columns keep their own.
void Declare(Symbol& symbol, bool isText, std::int32_t length) {
  if (symbol.location != kNone) return;
  symbol.isText = symbol.isTyped ? symbol.isText || isText : isText;
  symbol.isTyped = symbol.isDeclared = true;
  if (!isText) return;
  symbol.length = std::max(symbol.hasLength ? symbol.length : 1, length);
  symbol.hasLength = true;
}

// Columns and the objective aren't retained: they have a value in every row.
void Retain(Symbol& symbol, const std::optional<Constant>& initial = {}) {
  if (symbol.location != kNone || symbol.start) return;
  symbol.isRetained = true;
  if (!symbol.initial) symbol.initial = initial;
}

// Whether a number may be too long for the text variable to which it is assigned.
bool MayOverflow(const Node& target) {
  const bool isVariable = target.kind == Node::Variable;
  const bool isText = isVariable ? target.symbol->isText : target.array->isText;
  return isText && (isVariable ? target.symbol->length : target.array->length) < target.numberWidth;
}

// A name that ends in a number, for ranges. Leading zeros are kept: x02 follows x01.
struct NumberedName {
  explicit NumberedName(const Text& name) {
    const auto start = std::find_if_not(name.rbegin(), name.rend(), IsAsciiDigit).base();
    const std::string text(start, name.end());
    stem.assign(name.begin(), start);
    digits = text.size();
    std::from_chars(text.data(), text.data() + digits, number);
  }

  bool CanEndWith(const NumberedName& last) const {
    return number >= 0 && last.number >= number && FoldCase(stem) == FoldCase(last.stem);
  }
  Text With(std::int32_t other) const {
    const std::string text = std::to_string(other);
    return stem + Text(digits - std::min(digits, text.size()), U'0') + FromAscii(text);
  }

  Text stem;
  std::size_t digits = 0;
  std::int32_t number = -1;
};

}  // namespace

void StatementParser::Parse() {
  ParseStatements();
  Add(Statement::Bind, endLabel);
}

void StatementParser::ParseFormula(std::span<const Text> names) {
  std::vector<Symbol*> results;
  for (const Text& name : names) results.push_back(&program.symbols.Mention(name, 0));
  program.symbols.StartFormula();
  failureLabel = NewLabel();
  const std::size_t first = program.statements.size();
  ParseStatements();
  for (std::size_t i = first; i < program.statements.size(); ++i) {
    Statement& statement = program.statements[i];
    if (statement.kind != Statement::Assign || !MayOverflow(*statement.target)) continue;
    statement.label = failureLabel;
    mayFail = true;
  }
  program.symbols.EndFormula();
  if (mayFail) {
    Add(Statement::Jump, endLabel);
    Add(Statement::Bind, failureLabel);
    for (Symbol* const result : results) {
      Node* const target = program.tree.AddVariable(*result);
      Add(Statement::Clear).target = target;
    }
  }
  Add(Statement::Bind, endLabel);
}

void StatementParser::ParseStatements() {
  endLabel = NewLabel();
  labels.Open();
  // Formulas of tables convert numbers as in the table, so that a model finds the texts to which it was
  // fitted.
  const std::int32_t ownWidth = program.tree.numberWidth;
  for (const CopiedFormula& formula : copied) {
    ParseUntil(formula.begin);
    program.tree.numberWidth = kNumberWidth;
    ParseUntil(formula.end);
    program.tree.numberWidth = ownWidth;
  }
  ParseUntil(TextView::npos);
  if (!open.empty()) expressions.Fail("missing \"end\" of a block");
  labels.Close();
}

void StatementParser::ParseUntil(std::size_t position) {
  while (lexer.Current().kind != Token::End && lexer.Current().position < position) ParseStatement();
}

Statement& StatementParser::Add(Statement::Kind kind, std::int32_t label) {
  program.tree.budget.Spend(sizeof(Statement));
  Statement& statement = program.statements.emplace_back();
  statement.kind = kind;
  statement.label = label;
  statement.nodesEnd = program.tree.nodes.size();
  return statement;
}

void StatementParser::AddJumpIf(Node* condition, bool sense, std::int32_t label) {
  Statement& jump = Add(Statement::JumpIf, label);
  jump.value = condition;
  jump.sense = sense;
}

void StatementParser::AddPlace(SourcePlace::Kind kind, const Node* value, bool sense) {
  if (program.findsPlaces) program.places.push_back({kind, value, sense});
}

void StatementParser::Assign(Symbol& variable, Node* value) {
  variable.kind = ProgramSymbol::Variable;
  variable.isAssigned = true;
  Node* target = program.tree.AddVariable(variable);
  Statement& assignment = Add(Statement::Assign);
  assignment.target = target;
  assignment.value = value;
}

Node* StatementParser::Keep(Node* value) {
  if (value->kind == Node::Number || value->kind == Node::Text) return value;
  Symbol& hidden = program.symbols.AddHidden();
  Assign(hidden, value);
  return program.tree.AddVariable(hidden);
}

// After an expression or `end`, a line break also ends the statement if the next token can't continue it,
// since texts are copied into generated code without a semicolon.
void StatementParser::EndStatement(bool mayEndWithLine) {
  const Token& token = lexer.Current();
  if (token.Is(";")) {
    lexer.Next();
  } else if (token.kind != Token::End && !(mayEndWithLine && token.afterBreak)) {
    expressions.Fail("expected \";\"");
  }
}

// Keywords aren't reserved: columns may have the same names.
bool StatementParser::IsKeyword(std::string_view word) const {
  const Token& token = lexer.Current();
  if (token.kind != Token::Name || !token.Is(word)) return false;
  const Token next = lexer.Peek();
  if (next.Is("(") && program.symbols.FindArray(token.text) != nullptr) return false;
  return !next.Is("=") && !next.Is("+") && !next.Is("{") && !next.Is("[");
}

StatementParser::Method StatementParser::FindKeyword() const {
  static constexpr std::pair<std::string_view, Method> kKeywords[] = {
      {"if", &StatementParser::ParseIf},         {"do", &StatementParser::ParseDo},
      {"end", &StatementParser::ParseEnd},       {"select", &StatementParser::ParseSelect},
      {"when", &StatementParser::ParseWhen},     {"otherwise", &StatementParser::ParseOtherwise},
      {"goto", &StatementParser::ParseGoto},     {"return", &StatementParser::ParseReturn},
      {"output", &StatementParser::ParseOutput}, {"delete", &StatementParser::ParseDelete},
      {"put", &StatementParser::ParsePut},       {"length", &StatementParser::ParseLength},
      {"drop", &StatementParser::ParseDrop},     {"retain", &StatementParser::ParseRetain},
      {"array", &StatementParser::ParseArray},
  };
  for (const auto& [word, method] : kKeywords) {
    if (IsKeyword(word)) return method;
  }
  return nullptr;
}

void StatementParser::ParseStatement() {
  const Token& token = lexer.Current();
  const bool isName = token.kind == Token::Name || token.kind == Token::QuotedName;
  if (isName && lexer.Peek().Is(":")) {
    const std::int32_t label = NewLabel();
    labels.Define(FoldCase(token.text), label);
    Add(Statement::Bind, label);
    lexer.Next();
    lexer.Next();
    return;
  }
  const Method keyword = FindKeyword();
  const bool isInSelect = !open.empty() && open.back().kind == Open::Select;
  if (isInSelect && keyword != &StatementParser::ParseWhen && keyword != &StatementParser::ParseOtherwise &&
      keyword != &StatementParser::ParseEnd) {
    expressions.Fail("expected \"when\", \"otherwise\" or \"end\"");
  }
  if (token.Is(";")) {
    lexer.Next();
    Complete();
  } else if (keyword != nullptr) {
    if (keyword != &StatementParser::ParseEnd) lexer.Next();
    (this->*keyword)();
  } else {
    ParseAssignment();
  }
}

// Ends a statement and all constructs whose last part it was, such as `if` without `else`.
void StatementParser::Complete() {
  while (!open.empty()) {
    const Open block = open.back();
    switch (block.kind) {
      case Open::Then: {
        AddPlace(SourcePlace::BranchEnd);
        if (IsKeyword("else")) {
          open.back().kind = Open::Else;
          open.back().end = NewLabel();
          Add(Statement::Jump, open.back().end);
          Add(Statement::Bind, block.next);
          lexer.Next();
          AddPlace(SourcePlace::Branch, block.condition, false);
          return;
        }
        // After `if x > 3 then return;`, all other statements are like those after `else`.
        const Statement::Kind last = program.statements.back().kind;
        if (last == Statement::Jump || last == Statement::Delete)
          AddPlace(SourcePlace::Reached, block.condition, false);
        Add(Statement::Bind, block.next);
        break;
      }
      case Open::Else:
        AddPlace(SourcePlace::BranchEnd);
        Add(Statement::Bind, block.end);
        break;
      case Open::When:
        AddPlace(SourcePlace::BranchEnd);
        AddPlace(SourcePlace::Reached, block.condition, false);
        Add(Statement::Jump, block.end);
        if (block.next != kNone) Add(Statement::Bind, block.next);
        open.pop_back();
        return;
      default: return;
    }
    open.pop_back();
  }
}

void StatementParser::ParseAssignment() {
  Node* target = expressions.ParseVariable(true);
  const bool isSum = lexer.Current().Is("+");
  if (!isSum && !lexer.Current().Is("=")) expressions.Fail("expected \"=\"");
  lexer.Next();
  Node* value = expressions.ParseAssigned();
  if (isSum) {
    // A sum statement (total + x) starts at 0 and skips missing values.
    const auto sum = [](Symbol& symbol) {
      symbol.isRead = true;
      Retain(symbol, 0.0);
    };
    if (target->kind == Node::Variable) sum(*target->symbol);
    if (target->kind == Node::Element && !std::exchange(target->array->isSummed, true)) {
      for (Symbol* member : target->array->members) sum(*member);
    }
    Tree& tree = program.tree;
    Node* old = tree.Add(Opcode::OrZero, target);
    value = tree.Add(Opcode::Add, old, tree.Add(Opcode::OrZero, value));
  }
  if (program.findsPlaces) program.places.push_back({SourcePlace::Assignment, value, true, target});
  const bool mayBeOutside = target->kind == Node::Element && target->arguments[0];
  mayFail |= mayBeOutside;
  Statement& assignment = Add(Statement::Assign, mayBeOutside ? failureLabel : kNone);
  assignment.target = target;
  assignment.value = value;
  assignment.isWritten = true;
  EndStatement(true);
  Complete();
}

void StatementParser::ParseIf() {
  Node* condition = expressions.Parse();
  expressions.Expect("then");
  open.push_back({.kind = Open::Then, .next = NewLabel(), .condition = condition});
  AddPlace(SourcePlace::Branch, condition);
  AddJumpIf(condition, false, open.back().next);
}

void StatementParser::Enter(Open block) {
  labels.Open();
  open.push_back(block);
}

void StatementParser::ParseDo() {
  const bool isWhile = lexer.Current().Is("while") && lexer.Peek().Is("(");
  const bool isUntil = lexer.Current().Is("until") && lexer.Peek().Is("(");
  if (lexer.Current().Is(";")) {
    lexer.Next();
    Enter({.kind = Open::Group});
    return;
  }
  if (!isWhile && !isUntil) return ParseCountedLoop();

  lexer.Next();
  Open loop{.kind = Open::Loop, .end = NewLabel(), .start = NewLabel()};
  Add(Statement::Bind, loop.start);
  lexer.Next();
  Node* condition = expressions.Parse();
  expressions.Expect(")");
  if (isWhile) {
    AddJumpIf(condition, false, loop.end);
  } else {
    loop.condition = condition;
  }
  EndStatement(true);
  Enter(loop);
}

void StatementParser::ParseCountedLoop() {
  Open loop{.kind = Open::Loop, .end = NewLabel(), .start = NewLabel()};
  const std::size_t position = lexer.Current().position;
  const Node* counter = expressions.ParseVariable(true);
  if (counter->kind != Node::Variable) {
    throw CompileError{U"the counter of a loop can't be an element of an array", position};
  }
  loop.counter = counter->symbol;
  loop.counter->isRead = true;
  expressions.Expect("=");
  Node* first = expressions.Parse();
  expressions.Expect("to");
  Node* last = Keep(expressions.Parse());
  loop.step = program.tree.AddNumber(1);
  if (lexer.Current().Is("by")) {
    lexer.Next();
    loop.step = Keep(expressions.Parse());
  }
  EndStatement(true);

  Assign(*loop.counter, first);
  Add(Statement::Bind, loop.start);
  AddJumpIf(program.tree.Add(Opcode::IsPast, program.tree.AddVariable(*loop.counter), last, loop.step), true,
            loop.end);
  Enter(loop);
}

void StatementParser::ParseEnd() {
  if (open.empty() || open.back().kind < Open::Group || open.back().kind > Open::Select) {
    expressions.Fail("\"end\" without a block");
  }
  lexer.Next();
  const Open block = open.back();
  open.pop_back();
  labels.Close();
  if (block.counter != nullptr) {
    Node* counter = program.tree.AddVariable(*block.counter);
    Assign(*block.counter, program.tree.Add(Opcode::Add, counter, block.step));
  }
  if (block.condition != nullptr) AddJumpIf(block.condition, true, block.end);
  if (block.kind == Open::Loop) Add(Statement::Jump, block.start);
  if (block.kind != Open::Group) Add(Statement::Bind, block.end);
  if (block.kind == Open::Select) AddPlace(SourcePlace::BranchEnd);
  EndStatement(true);
  Complete();
}

void StatementParser::ParseSelect() {
  Open select{.kind = Open::Select, .end = NewLabel()};
  if (lexer.Current().Is("(")) {
    lexer.Next();
    Node* subject = expressions.Parse();
    expressions.Expect(")");
    select.subject = subject->kind == Node::Variable ? subject : Keep(subject);
  }
  EndStatement(select.subject != nullptr);
  AddPlace(SourcePlace::Block);
  Enter(select);
}

void StatementParser::ParseWhen() {
  if (open.empty() || open.back().kind != Open::Select || open.back().hasOtherwise) {
    expressions.Fail("\"when\" is outside of a select, or follows \"otherwise\"");
  }
  const Open select = open.back();
  const auto parse = [&] {
    lexer.Next();
    Node* value = expressions.Parse();
    return select.subject == nullptr ? value : program.tree.Add(Opcode::IsEqual, select.subject, value);
  };
  if (!lexer.Current().Is("(")) expressions.Fail("expected \"(\"");
  Node* condition = parse();
  while (lexer.Current().Is(",")) condition = program.tree.Add(Node::Or, condition, parse());
  expressions.Expect(")");
  open.push_back({.kind = Open::When, .next = NewLabel(), .end = select.end, .condition = condition});
  AddPlace(SourcePlace::Branch, condition);
  AddJumpIf(condition, false, open.back().next);
}

void StatementParser::ParseOtherwise() {
  if (open.empty() || open.back().kind != Open::Select || open.back().hasOtherwise) {
    expressions.Fail("\"otherwise\" is outside of a select, or repeated");
  }
  open.back().hasOtherwise = true;
  open.push_back({.kind = Open::When, .end = open.back().end});
  AddPlace(SourcePlace::Block);
}

void StatementParser::ParseGoto() {
  const Token name = lexer.Current();
  if (name.kind != Token::Name && name.kind != Token::QuotedName) expressions.Fail("expected a label");
  labels.Mention(FoldCase(name.text), name.position);
  Add(Statement::Jump);
  lexer.Next();
  EndStatement(false);
  Complete();
}

void StatementParser::ParseReturn() {
  Add(Statement::Jump, endLabel);
  EndStatement(false);
  Complete();
}

void StatementParser::ParseOutput() {
  program.hasOutput = true;
  Add(Statement::Output);
  EndStatement(false);
  Complete();
}

void StatementParser::ParseDelete() {
  if (!program.writesRows) return ParseReturn();
  Add(Statement::Delete);
  EndStatement(false);
  Complete();
}

// Texts are written unchanged, values without surrounding blanks and with a blank between two of them.
void StatementParser::ParsePut() {
  Tree& tree = program.tree;
  Node* line = tree.AddText("");
  bool followsValue = false;
  while (!lexer.Current().Is(";") && lexer.Current().kind != Token::End) {
    Node* item = nullptr;
    if (lexer.Current().kind == Token::TextLiteral) {
      item = tree.AddText(encoding.Encode(lexer.Current().text));
      lexer.Next();
      followsValue = false;
    } else {
      item = tree.Add(Opcode::Left, expressions.ParseVariable(false));
      if (followsValue) line = tree.Add(Opcode::Join, line, tree.AddText(" "));
      followsValue = true;
    }
    line = tree.Add(Opcode::Join, line, item);
  }
  Add(Statement::Put).value = line;
  EndStatement(false);
  Complete();
}

// Parses `$8`, or `$` alone. Generated code also writes `$0` for empty columns.
std::int32_t StatementParser::ParseTextLength() {
  lexer.Next();
  if (lexer.Current().kind != Token::Number) return kDefaultLength;
  const double length = operations::OrZero(lexer.Current().number);
  lexer.Next();
  return static_cast<std::int32_t>(std::clamp(length, 1.0, static_cast<double>(kLongestText)));
}

// Parses a list of names and ranges such as x1-x20.
std::vector<Symbol*> StatementParser::ParseNames() {
  std::vector<Symbol*> names;
  while (lexer.Current().kind == Token::Name || lexer.Current().kind == Token::QuotedName) {
    const Token first = lexer.Current();
    names.push_back(&program.symbols.Mention(first.text, first.position));
    lexer.Next();
    if (!lexer.Current().Is("-")) continue;
    lexer.Next();
    const NumberedName from(first.text), to(lexer.Current().text);
    if (!from.CanEndWith(to) || to.number - from.number > kMostNames - program.rangedNames) {
      expressions.Fail("expected a range of up to 1,000,000 names, such as x1-x20,");
    }
    program.rangedNames += to.number - from.number;
    for (std::int32_t number = from.number; number < to.number;) {
      names.push_back(&program.symbols.Mention(from.With(++number), first.position));
    }
    lexer.Next();
  }
  return names;
}

void StatementParser::ParseLength() {
  do {
    const std::vector<Symbol*> names = ParseNames();
    const bool isText = lexer.Current().Is("$");
    if (names.empty() || (!isText && lexer.Current().kind != Token::Number)) {
      expressions.Fail("expected names and a length");
    }
    const std::int32_t length = ParseTextLength();
    for (Symbol* symbol : names) Declare(*symbol, isText, length);
  } while (!lexer.Current().Is(";") && lexer.Current().kind != Token::End);
  EndStatement(false);
  Complete();
}

void StatementParser::ParseDrop() {
  for (Symbol* symbol : ParseNames()) symbol->isDropped = true;
  EndStatement(false);
  Complete();
}

void StatementParser::ParseRetain() {
  do {
    const std::vector<Symbol*> names = ParseNames();
    if (names.empty()) expressions.Fail("expected names");
    for (Symbol* symbol : names) Retain(*symbol);
    if (lexer.Current().Is(";") || lexer.Current().kind == Token::End) break;
    const Constant value = expressions.ParseConstant(ExpressionParser::Purpose::Assign);
    for (Symbol* symbol : names) {
      symbol->initial = value;
      const auto* text = std::get_if<std::string>(&value);
      if (text == nullptr || symbol->isTyped) continue;
      symbol->isTyped = symbol->isText = true;
      symbol->length = std::clamp(static_cast<std::int32_t>(text->size()), 1, kLongestText);
    }
  } while (!lexer.Current().Is(";") && lexer.Current().kind != Token::End);
  EndStatement(false);
  Complete();
}

void StatementParser::ParseArray() {
  const Token name = lexer.Current();
  if (name.kind != Token::Name && name.kind != Token::QuotedName) expressions.Fail("expected a name");
  lexer.Next();
  Array array;
  ParseDimensions(array);
  array.isText = lexer.Current().Is("$");
  const bool isDeclared = array.isText;
  if (isDeclared) array.length = ParseTextLength();

  if (lexer.Current().Is("_temporary_")) {
    lexer.Next();
    if (lexer.Current().Is("(")) ParseInitialValues(array);
  } else {
    array.members = ParseNames();
    if (static_cast<std::int64_t>(array.members.size()) != array.size) {
      expressions.Fail("expected a name for each element of the array, or \"_temporary_\",");
    }
    for (Symbol* member : array.members) {
      if (isDeclared) Declare(*member, true, array.length);
      // Behind a text, new variables are texts, too, but can become longer.
      if (array.isText && !member->isTyped) {
        member->isTyped = member->isText = true;
        member->length = array.length;
      }
      array.isText |= member->isText;
      array.length = std::max(array.length, member->length);
    }
  }
  program.symbols.AddArray(name.text) = std::move(array);
  EndStatement(false);
  Complete();
}

// Parses {3}, {0:4} or {3,2} with any kind of brackets.
void StatementParser::ParseDimensions(Array& array) {
  const Token& token = lexer.Current();
  const std::string_view closing = token.Is("{") ? "}" : token.Is("[") ? "]" : token.Is("(") ? ")" : "";
  if (closing.empty()) expressions.Fail("expected the number of elements");
  std::size_t position = token.position;
  const auto parseBound = [&] {
    position = lexer.Current().position;
    const double* bound = std::get_if<double>(
        &array.initial.emplace_back(expressions.ParseConstant(ExpressionParser::Purpose::Assign)));
    const bool isUsable = bound != nullptr && std::abs(*bound) <= static_cast<double>(kMostElements);
    if (!isUsable) throw CompileError{kInvalidCount, position};
    return static_cast<std::int64_t>(*bound);
  };
  do {
    lexer.Next();
    Array::Dimension dimension{1, parseBound()};
    if (lexer.Current().Is(":")) {
      lexer.Next();
      dimension.lower = dimension.count;
      dimension.count = parseBound() - dimension.lower + 1;
    }
    if (dimension.count < 1 || dimension.count > (kMostElements - program.elementCount) / array.size) {
      throw CompileError{kInvalidCount, position};
    }
    array.size *= dimension.count;
    array.dimensions.push_back(dimension);
  } while (lexer.Current().Is(","));
  expressions.Expect(closing);
  array.initial.clear();
  program.elementCount += array.size;
}

void StatementParser::ParseInitialValues(Array& array) {
  const std::size_t position = lexer.Current().position;
  array.initial = expressions.ParseList(ExpressionParser::Purpose::Assign);
  if (static_cast<std::int64_t>(array.initial.size()) > array.size) {
    throw CompileError{U"an array has more initial values than elements", position};
  }
  const auto* text = std::get_if<std::string>(&array.initial.front());
  if (text == nullptr || array.isText) return;
  array.isText = true;
  for (const Constant& value : array.initial) {
    const auto* each = std::get_if<std::string>(&value);
    if (each != nullptr) array.length = std::max(array.length, static_cast<std::int32_t>(each->size()));
  }
}

}  // namespace zolt::programs
