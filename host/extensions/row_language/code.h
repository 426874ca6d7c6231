// Compiled code, or bytecode: three-address instructions over registers, which a Machine runs row by row and,
// when no row depends on another, a BatchMachine over many rows at once.
//
// There are two sets of registers, one for numbers and one for texts. Registers from 0 on belong to variables
// and intermediate results, negative ones are constants: register -1 is the first constant.
#pragma once

#include <algorithm>
#include <array>
#include <deque>
#include <memory>
#include <string>
#include <type_traits>
#include <vector>

#include "host/api/where.h"
#include "host/extensions/row_language/operations.h"

namespace zolt::programs {

enum class Opcode : std::uint16_t {
#define VALUE(name) name,
#define EFFECT(name) name,
#define TEST(name) name, JumpIf##name,
#include "host/extensions/row_language/operations.def"
#undef VALUE
#undef EFFECT
#undef TEST
  Jump,      // to `result`
  JumpBack,  // the same towards the beginning; a run makes a limited number of them
  Return,    // `result` to the caller: 0, kFailed, kChosen or a failure with a reason
  // Follows a number or a text in a table to one of the jumps behind this instruction; the first of them is
  // for values that the table lacks.
  Switch,
  SwitchText,
  Output,  // the row, through the caller
  Put,     // a line into the journal
};

inline constexpr std::int32_t kFailed = 1;
inline constexpr std::int32_t kChosen = 2;       // the row, by a clause, or to be deleted by a program
inline constexpr std::int32_t kFirstReason = 3;  // from here on: failures that Code::reasons explains

using Operands = std::array<std::int32_t, 4>;

struct Instruction {
  Opcode opcode;
  bool sense = true;    // a conditional jump is taken when its test gives this
  bool isJoin = false;  // some jump leads here
  std::int32_t result;
  Operands operands;

  explicit Instruction(Opcode operation, std::int32_t target = 0, const Operands& given = {})
      : opcode(operation), result(target), operands(given) {}
};

// Where a bound variable's value lies: from an address on that the caller gives for every row.
struct Place {
  std::int32_t area;
  ValuePlace value;
};

// What a variable holds at the beginning of a pass over the rows.
struct InitialNumber {
  std::int32_t index;
  double value;
  std::int32_t count = 1;  // of registers
};
struct InitialText {
  std::int32_t index;
  std::string value;
};

// What all threads share.
//
// The registers of variables come first: those that begin every run missing or blank, then those that keep
// their values. Each text variable owns the buffer with the number of its register.
struct Code {
  std::vector<Instruction> instructions;
  bool carriesValues = false;  // a run may read what an earlier one has left
  bool hasOrder = false;       // rows must be run one by one: they depend on those before, or on the caller
  std::size_t derivativesStart = 0;  // of the version that works out derivatives too
  std::vector<double> numbers;       // constant -1 - i is numbers[i]
  std::deque<std::string> strings;   // what `texts` points to
  std::vector<Slice> texts;
  std::vector<Place> places;
  std::vector<std::size_t> buffers;  // their sizes
  std::vector<Field> fields;
  std::vector<LinkedValue> linkedValues;
  std::deque<NumberTable> numberTables;
  std::deque<TextTable> textTables;
  std::vector<ElementPlaces> arrays;
  std::vector<Text> reasons;  // of failures
  std::vector<InitialNumber> initialNumbers;
  std::vector<InitialText> initialTexts;
  std::int32_t clearedNumbers = 0;
  std::int32_t clearedTexts = 0;
  std::int32_t keptNumbers = 0;  // where those end that keep their values
  std::int32_t keptTexts = 0;
  std::int32_t numberRegisters = 0;
  std::int32_t textRegisters = 0;
  const Transcoder* encoding = nullptr;

  double NumberConstant(std::int32_t operand) const { return numbers[static_cast<std::size_t>(~operand)]; }

  // The operand of a type that is the same for all rows and threads.
  template <typename T>
  const std::remove_cvref_t<T>& Shared(std::size_t index) const;
};

// How an operand is written in an instruction, by the type of the function's parameter.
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

struct Signature {
  OperandKind result;  // None for tests and effects
  std::array<OperandKind, 4> operands;
};

template <typename Result, typename... Parameters>
constexpr Signature SignatureOf(Result (*)(Parameters...)) {
  return {KindOf<Result>(), {KindOf<Parameters>()...}};
}

// Those need the registers of a single row.
template <auto Operation>
constexpr bool kTakesArray = SignatureOf(Operation).operands[0] == OperandKind::Array;

// Those may work on thousands of bytes.
template <auto Operation>
constexpr bool kTakesText = [] {
  const auto isText = [](OperandKind kind) {
    return kind == OperandKind::Text || kind == OperandKind::Buffer;
  };
  const Signature signature = SignatureOf(Operation);
  return isText(signature.result) ||
         std::any_of(signature.operands.begin(), signature.operands.end(), isText);
}();

// Of an operation from operations.def; a test and its jump have the same.
const Signature& SignatureOf(Opcode opcode);

// Calls an operation with the operands of an instruction, which the frame finds by their types.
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

// Fails when a thread would need too much memory for the registers and buffers.
void CheckSize(const Code& code);

bool IsJump(Opcode opcode);  // forwards
bool HasLoops(const Code& code);
bool HasTexts(const Code& code);

// The jump whose condition is this test.
constexpr Opcode JumpOf(Opcode test) { return static_cast<Opcode>(static_cast<int>(test) + 1); }

}  // namespace zolt::programs
