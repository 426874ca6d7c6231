/*
 * Converts the options of a request into those of the generators. Values outside their range are
 * replaced by defaults, so a request filled with zeros still gives a usable layout.
 */
#include "score_code/program_options.h"

#include <algorithm>

#include "request/wire.h"
#include "runtime/process/keys.h"

namespace zolt {
namespace {

// Doesn't clamp: a line size of 300 becomes 72, not 254.
template <typename Number>
Number Within(Number value, Number least, Number most, Number usual) {
  return value >= least && value <= most ? value : usual;
}

}  // namespace

ProgramLayout LayoutOf(const QJPLIM_CODEGEN_PARMS& wanted) {
  ProgramLayout layout;
  layout.lineLength = static_cast<std::size_t>(Within(wanted.lineSize, 64, 254, 72));
  layout.indentation = static_cast<std::size_t>(Within(wanted.indentSize, 1, 10, 3));
  layout.hasComments = wanted.flags & wanted.kComments;
  layout.hasRowPerLine = wanted.flags & wanted.kRowPerLine;
  return layout;
}

int NumberWidthOf(const QJPLIM_CODEGEN_PARMS& wanted) {
  constexpr int kLeast = 12;  // fewer digits would change the model
  // 0 and 40 give 20, but 5 is within the range and is raised to 12.
  return std::max(Within(wanted.formatWidth, 1, 32, 20), kLeast);
}

ProgramOptions ReadProgramOptions(const RequestContext& ccx, const QJPLIM_CODEGEN_PARMS& wanted) {
  constexpr std::uint32_t kLargestID = 999'999'999;
  // Has at most nine digits, like the IDs that are accepted from the client.
  const std::uint32_t drawn = static_cast<std::uint32_t>(NewKey(ccx.instance.host) % kLargestID);
  return {LayoutOf(wanted), NumberWidthOf(wanted), wanted.modelID <= kLargestID ? wanted.modelID : drawn,
          (wanted.flags & wanted.kKeepBlanks) != 0, IsOurClient(ccx)};
}

}  // namespace zolt
