// The client's options for generated score code.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "request/log_items.h"
#include "score_code/program_text.h"

namespace zolt {

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
// The options in the format of requests.
struct QJPLIM_CODEGEN_PARMS {
  static constexpr std::int32_t kKeepBlanks = 0x1;  // around the values of group and class variables
  static constexpr std::int32_t kComments = 0x2;
  static constexpr std::int32_t kRowPerLine = 0x4;
  // Also returns the statements with which users would request the model.
  static constexpr std::int32_t kStatements = 0x8;
  static constexpr std::int32_t kOnlyStatements = 0x10;
  // For models with many groups or levels, the estimates are returned in a second table, "Estimates", so that
  // the length of the program doesn't depend on their number. The program looks them up in kEstimatesTable,
  // which the client has to create from that table.
  static constexpr std::int32_t kLookUp = 0x10000;
  static constexpr std::string_view kEstimatesTable = "_Model_";

  std::int32_t flags;
  std::int32_t lineSize;
  std::int32_t formatWidth;
  std::int32_t indentSize;
  std::uint32_t modelID;  // part of the names of arrays, so that several programs can be combined
  std::byte rest[36];

  // Requests a commented program whose numbers have all their digits.
  static constexpr QJPLIM_CODEGEN_PARMS Exact() {
    QJPLIM_CODEGEN_PARMS wanted{};
    wanted.flags = kKeepBlanks | kComments;
    wanted.formatWidth = 32;
    return wanted;
  }
};
#pragma GCC diagnostic pop
static_assert(sizeof(QJPLIM_CODEGEN_PARMS) == 56);

inline CodeGenOptions LogOptions(const QJPLIM_CODEGEN_PARMS& wanted) {
  return {wanted.flags, wanted.lineSize, wanted.formatWidth, wanted.indentSize};
}

// The same options in the form that the generators of programs use.
struct ProgramOptions {
  ProgramLayout layout;
  int numberWidth = 20;
  std::uint32_t id = 0;  // part of the names of arrays and labels, so that several programs can be combined
  bool keepsBlanks = false;  // around the values of group and class variables
  // For our own client: the program doesn't need the response, and a text that is longer than those of the
  // model's table doesn't match its truncated form.
  bool isForNewRows = false;
};

// Replaces invalid options by their defaults.
ProgramLayout LayoutOf(const QJPLIM_CODEGEN_PARMS& wanted);
int NumberWidthOf(const QJPLIM_CODEGEN_PARMS& wanted);
ProgramOptions ReadProgramOptions(const RequestContext& ccx, const QJPLIM_CODEGEN_PARMS& wanted);

}  // namespace zolt
