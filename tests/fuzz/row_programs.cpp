// Compiles arbitrary texts. Valid programs must run without faults, with the same result row by row and in
// batches.
#include "row_language/row_programs.h"

#include <cstdlib>
#include <cstring>

#include "host/api/missing.h"

namespace {

using namespace zolt;

// The members fill 8 + 8 + 6 + 2 = 24 bytes without padding, so comparing whole rows with memcmp
// sees only bytes that were set.
struct Row {
  double x;
  double r;
  char a[6];
  char c[2];
};

std::vector<Row> Rows() {
  constexpr double kNumbers[] = {kMissing, -1, 0, 1, 2.5, 1e300, 19000};
  std::vector<Row> rows;
  for (int i = 0; i < 40; ++i) {
    // The seven numbers repeat while the second character of a runs from a space to 'G' (32 + 39 =
    // 71), so that rows with the same x still differ.
    rows.push_back({kNumbers[i % 7], 0, {'a', static_cast<char>(' ' + i), ' ', ' ', ' ', ' '}, {' ', ' '}});
  }
  return rows;
}

std::unique_ptr<ProgramCompiler> Compile(TextView text) {
  auto compiler = CreateCompiler({.encoding = CreateTranscoder(kUtf8), .mostJumps = 1000});
  const std::size_t area = compiler->DeclareArray();
  // x and a are bound before parsing, so that the program finds them as fields. r and c follow
  // after it, when the program has settled their types.
  compiler->BindNumeric(area, U"x", offsetof(Row, x));
  compiler->BindString(area, U"a", offsetof(Row, a), sizeof(Row::a));
  compiler->AddSource(text);
  if (compiler->ParseProgram().Failed()) return nullptr;
  (void)compiler->BindNumeric(area, U"r", offsetof(Row, r));  // null if the program has made it a text
  (void)compiler->BindString(area, U"c", offsetof(Row, c), sizeof(Row::c));
  return compiler;
}

// Compiles the text anew and derives r, then the derivatives themselves, by at most three numeric
// symbols that are read but not assigned. Both steps come before GenerateCode, so that code for
// the derivatives is generated and run too.
void Differentiate(TextView text) {
  const auto compiler = Compile(text);
  std::vector<ProgramSymbol*> variables;
  for (ProgramSymbol* symbol : compiler->Symbols()) {
    const bool isParameter = symbol->isRead && !symbol->isAssigned && !symbol->isText && symbol->name != U"x";
    if (isParameter && variables.size() < 3) variables.push_back(symbol);
  }
  ProgramSymbol* function = compiler->FindSymbol(U"r");
  if (function == nullptr || function->isText) return;
  const auto gradient = compiler->Differentiate({&function, 1}, variables);
  if (!gradient) return;
  std::vector<ProgramSymbol*> first;
  for (const DerivativeEntry& entry : *gradient) first.push_back(entry.symbol);
  (void)compiler->Differentiate(first, variables).has_value();
  if (compiler->GenerateCode().Failed()) std::abort();
  const auto program = compiler->CreateProgram();
  for (Row& row : Rows()) {
    char* const areas[] = {reinterpret_cast<char*>(&row)};
    (void)program->Run(areas, true);
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const Text text = FromUtf8({reinterpret_cast<const char*>(data), size});
  const auto compiler = Compile(text);
  if (compiler == nullptr) return 0;
  if (compiler->GenerateCode().Failed()) std::abort();

  std::vector<Row> oneByOne = Rows(), atOnce = Rows();
  const auto program = compiler->CreateProgram();
  // One failing row marks the whole run, since RunRows returns a single result for all rows.
  bool hasFailed = false;
  for (Row& row : oneByOne) {
    char* const areas[] = {reinterpret_cast<char*>(&row)};
    hasFailed |= program->Run(areas) == RowProgram::Result::Error;
  }
  const ProgramArea area{reinterpret_cast<char*>(atOnce.data()), sizeof(Row)};
  const bool hasFailedAtOnce =
      compiler->CreateProgram()->RunRows({&area, 1}, atOnce.size()) == RowProgram::Result::Error;
  if (hasFailed != hasFailedAtOnce) std::abort();
  // After an error both ways only have to agree that there was one. The rows are compared if
  // neither failed.
  if (!hasFailed && std::memcmp(oneByOne.data(), atOnce.data(), sizeof(Row) * atOnce.size()) != 0)
    std::abort();
  Differentiate(text);
  return 0;
}
