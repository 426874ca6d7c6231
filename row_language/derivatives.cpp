#include "row_language/derivatives.h"

#include <algorithm>
#include <set>

#include "host/api/interruption.h"
#include "row_language/lexer.h"

namespace zolt::programs {
namespace {

// Bit mask of the arguments for which an operation is differentiable.
int SmoothArguments(Opcode opcode) {
  switch (opcode) {
    case Opcode::Add:
    case Opcode::Subtract:
    case Opcode::Multiply:
    case Opcode::Divide:
    case Opcode::Power:
    case Opcode::Modulo:
    case Opcode::AddSkipping:
    case Opcode::Minimum:
    case Opcode::Maximum: return 0b11;
    case Opcode::Choose: return 0b110;
    case Opcode::IfPresent: return 0b10;
    case Opcode::Copy:
    case Opcode::Negate:
    case Opcode::OrZero:
    case Opcode::Absolute:
    case Opcode::Exponential:
    case Opcode::Logarithm:
    case Opcode::Logarithm10:
    case Opcode::SquareRoot:
    case Opcode::Sine:
    case Opcode::Cosine:
    case Opcode::ArcSine:
    case Opcode::HyperbolicSine:
    case Opcode::HyperbolicCosine:
    case Opcode::HyperbolicTangent:
    case Opcode::NormalProbability:
    case Opcode::LogGamma:
    case Opcode::Digamma: return 0b1;
    default: return 0;
  }
}

// Step functions have the derivative 0 almost everywhere. Operations on texts aren't differentiable, and
// Trigamma isn't supported, since only a third derivative would need its own.
bool IsStep(Opcode opcode) {
  const Signature& signature = SignatureOf(opcode);
  const bool takesText = std::find(signature.operands.begin(), signature.operands.end(), OperandKind::Text) !=
                         signature.operands.end();
  return SmoothArguments(opcode) == 0 && !takesText && signature.result != OperandKind::Text &&
         opcode != Opcode::Trigamma;
}

// The nodes of an expression in post-order. Iterative, as expressions may be nested deeply.
std::vector<Node*> NodesOf(Node& root) {
  CheckInterruption();
  std::vector<Node*> found;
  std::set<const Node*> seen{&root};
  std::vector<std::pair<Node*, std::size_t>> path{{&root, 0}};
  while (!path.empty()) {
    auto& [node, next] = path.back();
    if (next == node->arguments.size()) {
      found.push_back(node);
      path.pop_back();
      continue;
    }
    Node* argument = node->arguments[next++];
    if (argument != nullptr && seen.insert(argument).second) path.emplace_back(argument, 0);
  }
  return found;
}

bool MayBe(const Node& target, const Symbol& symbol) {
  if (target.kind == Node::Variable) return target.symbol == &symbol;
  return std::ranges::count(target.array->members, &symbol) > 0;
}

constexpr std::size_t kMostNodes = 5'000'000;

[[noreturn]] void Fail() {
  throw CompileError{U"the objective converts a parameter to text, so it has no derivatives", 0};
}

// Builds simplified expressions: zero is a null pointer, and operations on constants are evaluated.
class ExpressionBuilder {
 public:
  explicit ExpressionBuilder(Tree& target) : tree(target) {}

  // A part of the original expression, whose value is reused.
  Node* Reuse(Node* node) const {
    if (node->kind == Node::Operation) node->isShared = true;
    return node;
  }
  Node* Number(double value) const { return value == 0 ? nullptr : tree.AddNumber(value); }
  Node* Plus(Node* x, Node* y) const { return x == nullptr ? y : y == nullptr ? x : Make(Opcode::Add, x, y); }
  Node* Minus(Node* x, Node* y) const {
    return y == nullptr ? x : x == nullptr ? Negative(y) : Make(Opcode::Subtract, x, y);
  }
  Node* Negative(Node* x) const {
    if (x == nullptr || x->kind != Node::Number) return x == nullptr ? x : tree.Add(Opcode::Negate, x);
    return tree.AddNumber(operations::Negate(x->number));
  }
  Node* Times(Node* x, Node* y) const {
    if (IsZero(x) || IsZero(y)) return nullptr;
    if (IsOne(*x)) return y;
    return IsOne(*y) ? x : Make(Opcode::Multiply, x, y);
  }
  Node* Over(Node* x, Node* y) const { return x == nullptr ? x : Make(Opcode::Divide, x, y); }
  Node* Of(Opcode function, Node* x, Node* y = nullptr, Node* z = nullptr) const {
    return tree.Add(function, x, y, z);
  }
  // Derivative `x` where the condition holds, otherwise `y`.
  Node* Choose(Node* condition, Node* x, Node* y) const {
    if (x == nullptr && y == nullptr) return nullptr;
    const auto orZero = [this](Node* term) { return term == nullptr ? tree.AddNumber(0) : term; };
    return tree.Add(Opcode::Choose, condition, orZero(x), orZero(y));
  }

 private:
  static bool IsZero(const Node* node) {
    return node == nullptr || (node->kind == Node::Number && node->number == 0);
  }
  static bool IsOne(const Node& node) { return node.kind == Node::Number && node.number == 1; }
  Node* Make(Opcode opcode, Node* x, Node* y) const {
    if (x->kind != Node::Number || y->kind != Node::Number) return tree.Add(opcode, x, y);
    switch (opcode) {
      case Opcode::Add: return Number(operations::Add(x->number, y->number));
      case Opcode::Subtract: return Number(operations::Subtract(x->number, y->number));
      case Opcode::Multiply: return Number(operations::Multiply(x->number, y->number));
      default: return Number(operations::Divide(x->number, y->number));
    }
  }

  Tree& tree;
};

}  // namespace

Differentiator::Origin Differentiator::OriginOf(Variable variable) const {
  const auto known = origins.find(variable);
  return known == origins.end() ? Origin{variable, {}} : known->second;
}

// Mixed derivatives don't depend on the order of the parameters, so each is computed once.
Differentiator::Origin Differentiator::Derived(Variable variable, std::size_t parameter) const {
  Origin origin = OriginOf(variable);
  auto& list = origin.parameters;
  list.insert(std::upper_bound(list.begin(), list.end(), parameter), parameter);
  return origin;
}

bool Differentiator::Depends(Variable variable, std::size_t parameter) const {
  if (const auto* symbol = std::get_if<Symbol*>(&variable);
      symbol != nullptr && *symbol == parameters[parameter]) {
    return true;
  }
  if (const auto* array = std::get_if<Array*>(&variable); array != nullptr && !(*array)->members.empty()) {
    const auto& members = (*array)->members;
    return std::any_of(members.begin(), members.end(),
                       [&](Symbol* member) { return Depends(member, parameter); });
  }
  return dependent.contains(Derived(variable, parameter));
}

bool Differentiator::Depends(Node& value, std::size_t parameter) const {
  std::set<const Node*> found;
  for (const Node* node : NodesOf(value)) {
    bool depends = false;
    if (node->kind == Node::Variable) depends = Depends(node->symbol, parameter);
    if (node->kind == Node::Element) depends = Depends(node->array, parameter);
    if (node->kind == Node::Operation) {
      const int smooth = SmoothArguments(node->opcode);
      for (std::size_t i = 0; i < node->arguments.size(); ++i) {
        if (!found.contains(node->arguments[i])) continue;
        if (smooth == 0 && !IsStep(node->opcode)) Fail();
        depends |= (smooth >> i & 1) != 0;
      }
    }
    if (depends) found.insert(node);
  }
  return found.contains(&value);
}

bool Differentiator::AddDependent(const Node& target, std::size_t parameter) {
  if (target.isText) Fail();
  if (target.kind == Node::Variable) return dependent.insert(Derived(target.symbol, parameter)).second;
  if (target.array->members.empty()) return dependent.insert(Derived(target.array, parameter)).second;
  bool isNew = false;
  for (Symbol* member : target.array->members) isNew |= dependent.insert(Derived(member, parameter)).second;
  return isNew;
}

Differentiator::Variable Differentiator::TargetOf(const Statement& assignment) {
  const Node& target = *assignment.target;
  return target.kind == Node::Variable ? Variable(target.symbol) : Variable(target.array);
}

bool Differentiator::HasLevel(const Statement& statement, std::size_t level) const {
  return statement.kind == Statement::Assign && OriginOf(TargetOf(statement)).parameters.size() == level;
}

// The derivative of a companion with respect to an earlier parameter is that of another companion with
// respect to a later one.
std::size_t Differentiator::FirstParameter(const Statement& assignment) const {
  const std::vector<std::size_t> before = OriginOf(TargetOf(assignment)).parameters;
  return before.empty() ? 0 : before.back();
}

// Iterates until nothing changes, since variables of loops may depend on each other.
void Differentiator::FindDependent(std::size_t level) {
  for (bool isNew = true; isNew;) {
    isNew = false;
    for (const Statement& statement : program.statements) {
      if (!HasLevel(statement, level)) continue;
      for (std::size_t parameter = FirstParameter(statement); parameter < parameters.size(); ++parameter) {
        if (Depends(*statement.value, parameter)) isNew |= AddDependent(*statement.target, parameter);
      }
    }
  }
}

Symbol& Differentiator::CompanionOf(Symbol& symbol, std::size_t parameter) {
  const Origin origin = Derived(&symbol, parameter);
  if (const auto known = companions.find(origin); known != companions.end())
    return *std::get<Symbol*>(known->second);
  Symbol& companion = program.symbols.AddHidden();
  companion.kind = ProgramSymbol::Derivative;
  companion.isTyped = true;
  companion.isAssigned = true;
  companion.isRetained = symbol.isRetained;
  companion.start = &symbol == parameters[parameter] ? 1 : 0;
  companion.initial = companion.start;
  companions.emplace(origin, &companion);
  origins.emplace(&companion, origin);
  return companion;
}

Array& Differentiator::CompanionOf(Array& array, std::size_t parameter) {
  const Origin origin = Derived(&array, parameter);
  if (const auto known = companions.find(origin); known != companions.end())
    return *std::get<Array*>(known->second);
  Array& companion = program.symbols.AddHiddenArray();
  companion.dimensions = array.dimensions;
  companion.size = array.size;
  companion.isCompanion = true;
  for (Symbol* member : array.members) {
    companion.members.push_back(&CompanionOf(*member, parameter));
    companion.members.back()->isCached = true;
  }
  companions.emplace(origin, &companion);
  origins.emplace(&companion, origin);
  return companion;
}

Node* Differentiator::DerivativeOf(Node& value, std::size_t parameter) {
  std::map<const Node*, Node*> known;
  for (Node* node : NodesOf(value)) {
    if (Node* derivative = DerivativeOf(*node, known, parameter)) known.emplace(node, derivative);
  }
  const auto found = known.find(&value);
  return found == known.end() ? nullptr : found->second;
}

Node* Differentiator::DerivativeOf(Node& node, const std::map<const Node*, Node*>& known,
                                   std::size_t parameter) {
  const ExpressionBuilder builder(program.tree);
  if (node.kind == Node::Variable) {
    if (node.symbol == parameters[parameter]) return builder.Number(1);
    if (!Depends(node.symbol, parameter)) return nullptr;
    return program.tree.AddVariable(CompanionOf(*node.symbol, parameter));
  }
  if (node.kind == Node::Element) {
    if (!Depends(node.array, parameter)) return nullptr;
    Node* element = program.tree.AddElement(CompanionOf(*node.array, parameter), node.arguments[0]);
    element->constant = node.constant;
    return element;
  }
  if (node.kind != Node::Operation) return nullptr;

  const auto derivativeAt = [&](std::size_t argument) {
    const auto found = known.find(node.arguments[argument]);
    return found == known.end() ? nullptr : found->second;
  };
  Node* const du = derivativeAt(0);
  Node* const dv = derivativeAt(1);
  Node* const dw = derivativeAt(2);
  if (du == nullptr && dv == nullptr && dw == nullptr) return nullptr;
  const auto u = [&] { return builder.Reuse(node.arguments[0]); };
  const auto v = [&] { return builder.Reuse(node.arguments[1]); };
  const auto self = [&] { return builder.Reuse(&node); };
  const auto number = [&](double value) { return program.tree.AddNumber(value); };
  // If x is 0, a*x is 0 for every a, and so are its powers and roots, although their derivatives are infinite
  // there.
  const auto unlessZero = [&](Node* derivative) {
    if (du == nullptr || du->kind == Node::Number) return derivative;
    Node* size = builder.Plus(builder.Of(Opcode::Absolute, u()), builder.Of(Opcode::Absolute, du));
    return builder.Choose(builder.Of(Opcode::IsEqual, size, number(0)), nullptr, derivative);
  };

  switch (node.opcode) {
    case Opcode::Copy: return du;
    case Opcode::Add: return builder.Plus(du, dv);
    case Opcode::Subtract: return builder.Minus(du, dv);
    case Opcode::Negate: return builder.Negative(du);
    case Opcode::Multiply: return builder.Plus(builder.Times(du, v()), builder.Times(u(), dv));
    case Opcode::Divide: return builder.Over(builder.Minus(du, builder.Times(self(), dv)), v());
    case Opcode::Power: {
      // Without a logarithm if the exponent is constant, since the base may be negative.
      Node* less = builder.Minus(v(), number(1));
      Node* power = less == nullptr                                   ? number(1)
                    : less->kind == Node::Number && less->number == 1 ? u()
                                                                      : builder.Of(Opcode::Power, u(), less);
      Node* byBase = builder.Times(builder.Times(v(), power), du);
      const bool isSmooth = v()->kind == Node::Number && v()->number >= 2;
      if (!isSmooth) byBase = unlessZero(byBase);
      if (dv == nullptr) return byBase;
      // 0 to any power remains 0, though its logarithm doesn't exist.
      Node* byExponent = builder.Choose(builder.Of(Opcode::IsEqual, self(), number(0)), nullptr,
                                        builder.Times(self(), builder.Of(Opcode::Logarithm, u())));
      return builder.Plus(byBase, builder.Times(byExponent, dv));
    }
    case Opcode::Modulo:
      return builder.Minus(
          du, builder.Times(builder.Of(Opcode::Truncate, builder.Of(Opcode::Divide, u(), v())), dv));
    case Opcode::OrZero: return builder.Of(Opcode::IfPresent, u(), du);
    case Opcode::AddSkipping:
      return builder.Plus(du == nullptr ? du : builder.Of(Opcode::IfPresent, u(), du),
                          dv == nullptr ? dv : builder.Of(Opcode::IfPresent, v(), dv));
    case Opcode::IfPresent: return dv == nullptr ? dv : builder.Of(Opcode::IfPresent, u(), dv);
    case Opcode::Choose: return builder.Choose(u(), dv, dw);
    case Opcode::Minimum:
    case Opcode::Maximum: return builder.Choose(builder.Of(Opcode::IsEqual, self(), u()), du, dv);
    case Opcode::Absolute:
      return builder.Choose(builder.Of(Opcode::IsLess, u(), number(0)), builder.Negative(du), du);
    case Opcode::Exponential: return builder.Times(self(), du);
    case Opcode::Logarithm: return builder.Over(du, u());
    case Opcode::Logarithm10: return builder.Over(du, builder.Times(u(), number(std::log(10.0))));
    case Opcode::SquareRoot: return unlessZero(builder.Over(du, builder.Times(number(2), self())));
    case Opcode::Sine: return builder.Times(builder.Of(Opcode::Cosine, u()), du);
    case Opcode::Cosine: return builder.Negative(builder.Times(builder.Of(Opcode::Sine, u()), du));
    case Opcode::HyperbolicSine: return builder.Times(builder.Of(Opcode::HyperbolicCosine, u()), du);
    case Opcode::HyperbolicCosine: return builder.Times(builder.Of(Opcode::HyperbolicSine, u()), du);
    case Opcode::HyperbolicTangent:
      return builder.Times(builder.Minus(number(1), builder.Times(self(), self())), du);
    case Opcode::ArcSine:
      return builder.Over(du,
                          builder.Of(Opcode::SquareRoot, builder.Minus(number(1), builder.Times(u(), u()))));
    case Opcode::NormalProbability: {
      constexpr double kDensityAtZero = 0.3989422804014327;
      Node* exponent = builder.Times(number(-0.5), builder.Times(u(), u()));
      return builder.Times(builder.Times(number(kDensityAtZero), builder.Of(Opcode::Exponential, exponent)),
                           du);
    }
    case Opcode::LogGamma: return builder.Times(builder.Of(Opcode::Digamma, u()), du);
    case Opcode::Digamma: return builder.Times(builder.Of(Opcode::Trigamma, u()), du);
    default: return nullptr;
  }
}

std::size_t Differentiator::EndOfGroup(std::size_t first, std::size_t level) const {
  std::size_t end = first;
  while (HasLevel(program.statements[end], level) && (end == first || level > 0)) ++end;
  return end;
}

void Differentiator::AddCompanions(std::size_t level) {
  std::vector<Statement> list;
  for (std::size_t i = 0; i < program.statements.size();) {
    const std::size_t end = EndOfGroup(i, level);
    for (std::size_t member = i; member < end; ++member) {
      const Statement& assignment = program.statements[member];
      for (std::size_t parameter = FirstParameter(assignment); parameter < parameters.size(); ++parameter) {
        if (Depends(TargetOf(assignment), parameter)) list.push_back(DerivativeOf(assignment, parameter));
      }
    }
    const std::size_t next = std::max(end, i + 1);
    list.insert(list.end(), program.statements.begin() + static_cast<std::ptrdiff_t>(i),
                program.statements.begin() + static_cast<std::ptrdiff_t>(next));
    i = next;
  }
  program.statements = std::move(list);
}

Statement Differentiator::DerivativeOf(const Statement& assignment, std::size_t parameter) {
  if (program.tree.nodes.size() > kMostNodes)
    throw CompileError{U"the objective is too complicated to compute its derivatives"};
  Node* value = DerivativeOf(*assignment.value, parameter);
  const Node& target = *assignment.target;
  Statement result{.kind = Statement::Assign, .isDerivative = true};
  result.value = value != nullptr ? value : program.tree.AddNumber(0);
  if (target.kind == Node::Variable) {
    result.target = program.tree.AddVariable(CompanionOf(*target.symbol, parameter));
  } else {
    result.target = program.tree.AddElement(CompanionOf(*target.array, parameter), target.arguments[0]);
    result.target->constant = target.constant;
  }
  return result;
}

// Recognizes a derivative that is the same for all rows, as its only assignment is a constant.
void Differentiator::SetConstant(Symbol& derivative) const {
  const Node* value = nullptr;
  for (const Statement& statement : program.statements) {
    if (statement.kind != Statement::Assign || !MayBe(*statement.target, derivative)) continue;
    const bool isOnly = statement.target->kind == Node::Variable && value == nullptr;
    if (!isOnly || statement.value->kind != Node::Number) return;
    value = statement.value;
  }
  derivative.kind = ProgramSymbol::ConstantDerivative;
  derivative.value = value == nullptr ? 0 : value->number;
}

std::vector<DerivativeEntry> Differentiator::Differentiate(std::span<ProgramSymbol* const> functions,
                                                           std::span<ProgramSymbol* const> variables) {
  const std::size_t firstNode = program.tree.nodes.size();
  if (parameters.empty()) {
    for (const ProgramSymbol* variable : variables)
      parameters.push_back(static_cast<const Symbol*>(variable));
  }
  const std::size_t level =
      functions.empty() ? 0 : OriginOf(static_cast<Symbol*>(functions[0])).parameters.size();
  const bool isNextLevel = level == levelCount && std::ranges::equal(parameters, variables);
  if (!isNextLevel || level > 1)
    throw CompileError{U"only first and second derivatives by the same parameters are supported"};
  ++levelCount;
  FindDependent(level);
  AddCompanions(level);
  for (std::size_t i = firstNode; i < program.tree.nodes.size(); ++i) FindType(program.tree.nodes[i]);

  std::vector<DerivativeEntry> entries;
  for (std::size_t function = 0; function < functions.size(); ++function) {
    for (std::size_t variable = 0; variable < variables.size(); ++variable) {
      Symbol& derivative = CompanionOf(static_cast<Symbol&>(*functions[function]), variable);
      SetConstant(derivative);
      entries.push_back({&derivative, function, variable});
    }
  }
  return entries;
}

}  // namespace zolt::programs
