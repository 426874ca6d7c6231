// How clients want to have their score code.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "request/log_items.h"
#include "results/program_text.h"

namespace zolt {

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
struct QJPLIM_CODEGEN_PARMS {
  static constexpr std::int32_t kKeepBlanks = 0x1;  // around the values of groups and classes
  static constexpr std::int32_t kComments = 0x2;
  static constexpr std::int32_t kRowPerLine = 0x4;
  static constexpr std::int32_t kStatements = 0x8;  // by which users would ask for the model, too
  static constexpr std::int32_t kOnlyStatements = 0x10;
  // Models of groups or of many levels leave their numbers to a second table, "Estimates", so that the
  // program is as short for a million of them as for one. It looks them up in kEstimatesTable, which the
  // client has to make of that.
  static constexpr std::int32_t kLookUp = 0x10000;
  static constexpr std::string_view kEstimatesTable = "_Model_";

  std::int32_t flags;
  std::int32_t lineSize;
  std::int32_t formatWidth;
  std::int32_t indentSize;
  std::uint32_t modelID;  // in the names of its arrays, which other programs may stand beside
  std::byte rest[36];
};
#pragma GCC diagnostic pop
static_assert(sizeof(QJPLIM_CODEGEN_PARMS) == 56);

inline CodeGenOptions LogOptions(const QJPLIM_CODEGEN_PARMS& wanted) {
  return {wanted.flags, wanted.lineSize, wanted.formatWidth, wanted.indentSize};
}

struct ProgramOptions {
  ProgramLayout layout;
  int numberWidth = 20;
  std::uint32_t id = 0;      // in the names of arrays and labels, so that programs can be joined
  bool keepsBlanks = false;  // around the values of groups and classes
  // For our own client: the program needs no response, and takes no text for the shorter one that it begins
  // with, however long the texts of its rows are.
  bool isForNewRows = false;
};

// What can't be used has its usual value.
ProgramLayout LayoutOf(const QJPLIM_CODEGEN_PARMS& wanted);
int NumberWidthOf(const QJPLIM_CODEGEN_PARMS& wanted);
ProgramOptions ReadProgramOptions(const RequestContext& ccx, const QJPLIM_CODEGEN_PARMS& wanted);

}  // namespace zolt
