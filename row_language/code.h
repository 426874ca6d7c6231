// Bytecode of compiled clauses and programs: three-address instructions over registers. A Machine runs it row
// by row, a BatchMachine over many rows at once if no row depends on another.
//
// Numbers and texts have separate registers. Registers from 0 on hold variables and intermediate results,
// negative ones constants: register -1 is the first constant.
#pragma once

#include <algorithm>
#include <array>
#include <deque>
#include <memory>
#include <string>
#include <type_traits>
#include <vector>

#include "row_language/operations.h"
#include "row_language/where.h"

namespace zolt::programs {

enum class Opcode : std::uint16_t {
#define VALUE(name) name,
#define EFFECT(name) name,
#define TEST(name) name, JumpIf##name,
#include "row_language/operations.def"
#undef VALUE
#undef EFFECT
#undef TEST
  Jump,      // to instruction `result`
  JumpBack,  // the same for loops, whose iterations are limited
  Return,    // `result` to the caller: 0, kFailed, kRowSelected or the index of a failure message
  // Jump table: looks up a number or text and continues at one of the jumps that follow this instruction. The
  // first of them is the default.
  Switch,
  SwitchText,
  Output,  // writes the row, through the caller
  Put,     // writes a line to the journal
};

inline constexpr std::int32_t kFailed = 1;
inline constexpr std::int32_t kRowSelected = 2;  // the row is selected by a clause, or deleted by a program
// Results from here on are failures with a message in Code::failureMessages.
inline constexpr std::int32_t kFirstMessage = 3;

using Operands = std::array<std::int32_t, 4>;

// An instruction with up to four operands and a result or jump target.
struct Instruction {
  Opcode opcode;
  bool sense = true;    // the condition's value for which a conditional jump is taken
  bool isJoin = false;  // target of some jump
  std::int32_t result;
  Operands operands;

  explicit Instruction(Opcode operation, std::int32_t target = 0, const Operands& given = {})
      : opcode(operation), result(target), operands(given) {}
};

// Location of a bound variable's value, relative to an address that the caller passes for every row.
struct BoundLocation {
  std::int32_t area;
  ValueLocation value;
};

// Initial value of a variable for a pass over the rows.
struct InitialNumber {
  std::int32_t index;
  double value;
  std::int32_t count = 1;  // number of registers
};
// The value that a text register has before the first run.
struct InitialText {
  std::int32_t index;
  std::string value;
};

// Compiled code with its constants, which all threads share.
//
// The registers of variables come first: those that are cleared before every run, then the retained ones.
// Each text variable owns the buffer with its register's number.
struct Code {
  std::vector<Instruction> instructions;
  bool carriesValues = false;  // a run may read values that an earlier one has left
  bool hasOrder = false;  // rows must be run one by one, since they depend on earlier ones or on the caller
  std::size_t derivativesStart = 0;  // first instruction of the version that also computes derivatives
  std::vector<double> numbers;       // constant -1 - i is numbers[i]
  std::deque<std::string> strings;   // storage of `texts`
  std::vector<Slice> texts;
  std::vector<BoundLocation> locations;
  std::vector<std::size_t> buffers;  // sizes in bytes
  std::vector<Field> fields;
  std::vector<LinkedValue> linkedValues;
  std::deque<NumberTable> numberTables;
  std::deque<TextTable> textTables;
  std::vector<ElementRegisters> arrays;
  std::vector<Text> failureMessages;
  std::vector<InitialNumber> initialNumbers;
  std::vector<InitialText> initialTexts;
  std::int32_t clearedNumbers = 0;
  std::int32_t clearedTexts = 0;
  std::int32_t retainedNumbers = 0;  // end of the retained registers
  std::int32_t retainedTexts = 0;
  std::int32_t numberRegisters = 0;
  std::int32_t textRegisters = 0;
  const Transcoder* encoding = nullptr;

  double NumberConstant(std::int32_t operand) const { return numbers[static_cast<std::size_t>(~operand)]; }

  // An operand that is the same for all rows and threads, selected by its type.
  template <typename T>
  const std::remove_cvref_t<T>& Shared(std::size_t index) const;
};

// How an instruction encodes an operand, depending on the type of the function's parameter.
enum class OperandKind : std::uint8_t {
  None,
  Number,
  Text,
  Buffer,
  Cell,
  Field,
  NumberTable,
  TextTable,
  Encoding,
  LinkedValue,
  Array
};

template <typename T>
constexpr OperandKind KindOf() {
  using Bare = std::remove_cvref_t<T>;
  if constexpr (std::is_same_v<Bare, double>) return OperandKind::Number;
  if constexpr (std::is_same_v<Bare, Slice>) return OperandKind::Text;
  if constexpr (std::is_same_v<Bare, Buffer>) return OperandKind::Buffer;
  if constexpr (std::is_same_v<Bare, Cell>) return OperandKind::Cell;
  if constexpr (std::is_same_v<Bare, Field>) return OperandKind::Field;
  if constexpr (std::is_same_v<Bare, NumberTable>) return OperandKind::NumberTable;
  if constexpr (std::is_same_v<Bare, TextTable>) return OperandKind::TextTable;
  if constexpr (std::is_same_v<Bare, Transcoder>) return OperandKind::Encoding;
  if constexpr (std::is_same_v<Bare, LinkedValue>) return OperandKind::LinkedValue;
  if constexpr (std::is_same_v<Bare, NumberArray> || std::is_same_v<Bare, TextArray>)
    return OperandKind::Array;
  return OperandKind::None;
}

template <typename T>
const std::remove_cvref_t<T>& Code::Shared(std::size_t index) const {
  if constexpr (KindOf<T>() == OperandKind::Field) {
    return fields[index];
  } else if constexpr (KindOf<T>() == OperandKind::NumberTable) {
    return numberTables[index];
  } else if constexpr (KindOf<T>() == OperandKind::TextTable) {
    return textTables[index];
  } else if constexpr (KindOf<T>() == OperandKind::LinkedValue) {
    return linkedValues[index];
  } else {
    static_assert(KindOf<T>() == OperandKind::Encoding);
    return *encoding;
  }
}

// Types of the result and the operands of an operation.
struct Signature {
  OperandKind result;  // None for tests and effects
  std::array<OperandKind, 4> operands;
};

template <typename Result, typename... Parameters>
constexpr Signature SignatureOf(Result (*)(Parameters...)) {
  return {KindOf<Result>(), {KindOf<Parameters>()...}};
}

// Array operations need the registers of a single row.
template <auto Operation>
constexpr bool kTakesArray = SignatureOf(Operation).operands[0] == OperandKind::Array;

// Text operations may process thousands of bytes.
template <auto Operation>
constexpr bool kTakesText = [] {
  const auto isText = [](OperandKind kind) {
    return kind == OperandKind::Text || kind == OperandKind::Buffer;
  };
  const Signature signature = SignatureOf(Operation);
  return isText(signature.result) ||
         std::any_of(signature.operands.begin(), signature.operands.end(), isText);
}();

// Signature of an operation from operations.def; a test and its conditional jump share it.
const Signature& SignatureOf(Opcode opcode);

// Calls an operation with the operands of an instruction, which the frame decodes by their types.
template <auto Operation>
struct Invoke;

template <typename Result, typename... Parameters, Result (*Operation)(Parameters...)>
struct Invoke<Operation> {
  template <typename Frame>
  static Result On(const Frame& frame, const Instruction& instruction) {
    return [&]<std::size_t... I>(std::index_sequence<I...>) {
      return Operation(frame.template Operand<Parameters>(instruction.operands[I])...);
    }
    (std::index_sequence_for<Parameters...>());
  }
};

// Throws a CompileError if the registers and buffers of a thread would need too much memory.
void CheckSize(const Code& code);

bool IsJump(Opcode opcode);  // forwards only
bool HasLoops(const Code& code);
bool HasTexts(const Code& code);

// The conditional jump for a test.
constexpr Opcode JumpOf(Opcode test) { return static_cast<Opcode>(static_cast<int>(test) + 1); }

}  // namespace zolt::programs
