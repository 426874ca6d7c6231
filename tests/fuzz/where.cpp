// Compiles arbitrary clauses. Both ways to evaluate a valid clause must select the same rows.
#include "row_language/where.h"

#include <cstdlib>
#include <cstring>

#include "host/api/missing.h"

namespace {

using namespace zolt;

constexpr std::size_t kRows = 300;
// A leading byte, x, y, a and b make 26 bytes. The offsets in Resolve follow from this order: 1,
// 9, 17 and 23.
constexpr std::size_t kRowLength = 1 + 8 + 8 + 6 + 3;

// Returns rows with unaligned numbers x and y and texts a and b. Each has few distinct values, so that
// conditions match.
const std::string& Rows() {
  static const std::string rows = [] {
    constexpr double kNumbers[] = {kMissing, MissingOfRank(2), -1, -0.0, 0, 1, 2.5, 1e300, 19000, HUGE_VAL};
    constexpr std::string_view kTexts[] = {"      ",
                                           "a     ",
                                           "ab    ",
                                           " b    ",
                                           "\xC3\xA9t\xC3\xA9 ",
                                           "12    ",
                                           "\xFF"
                                           "123 ",
                                           "A"};
    std::string made;
    for (std::size_t row = 0; row < kRows; ++row) {
      // x changes with each row and y every seven rows, so that they meet in many pairs: row 75
      // takes x from index 5 and y from index 75 / 7 % 10 = 0.
      const double x = kNumbers[row % 10], y = kNumbers[row / 7 % 10];
      made += '-';
      made.append(reinterpret_cast<const char*>(&x), sizeof x)
          .append(reinterpret_cast<const char*>(&y), sizeof y);
      // Six more spaces and the cut bring each text to its full length, so "A" becomes an A and
      // five spaces.
      made += (std::string(kTexts[row % 8]) + "      ").substr(0, 6);
      made += (std::string(kTexts[row / 3 % 8]) + "      ").substr(0, 3);
    }
    return made;
  }();
  return rows;
}

std::optional<ValueLocation> Resolve(TextView name) {
  // Setting bit 0x20 turns X into x, so case doesn't matter. Names of another length become 0,
  // which no case matches.
  switch (name.size() == 1 ? name[0] | 0x20 : 0) {
    case 'x': return ValueLocation{.isText = false, .offset = 1};
    case 'y': return ValueLocation{.isText = false, .isComputed = true, .offset = 9};
    case 'a': return ValueLocation{.isText = true, .offset = 17, .length = 6};
    case 'b': return ValueLocation{.isText = true, .isComputed = true, .offset = 23, .length = 3};
    default: return {};
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const Transcoder& utf8 = *CreateTranscoder(kUtf8);
  std::shared_ptr<const WhereClause> clause;
  const Text text = utf8.Decode({reinterpret_cast<const char*>(data), size});
  if (CompileWhere({{text, Resolve}}, {.encoding = &utf8}, clause).Failed()) return 0;
  const auto program = clause->CreateProgram();
  const char* rows = Rows().data();
  // The same rows are passed twice, so that the offsets in Resolve fit whichever area a value is
  // read from.
  const auto selected = program->Select({rows, kRowLength, kRows, rows, kRowLength});
  auto next = selected.begin();
  for (std::size_t row = 0; row < kRows; ++row) {
    // Walks the selection beside the rows, which needs ascending numbers. With 2 and 5 selected,
    // next stays on 2 for rows 0 and 1 and moves to 5 after row 2.
    const bool isSelected = next != selected.end() && *next == row;
    next += isSelected;
    if (program->Evaluate(rows + row * kRowLength, rows + row * kRowLength) != isSelected) std::abort();
  }
  return 0;
}
