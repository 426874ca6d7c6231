// Records of the action that runs external modules, in the wire format.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

// Followed by the names of columns (none: all), the file name of the module and a text for it. The result
// ends with the number of the module processes, which a later request can name in actionCount to reuse them.
// importFlags contains the number of seconds for which they wait.
struct QJPLIM_EXTERNAL_PARMS {
  Slot names;
  std::int32_t nameCount;
  std::int32_t nameChars;
  std::int32_t moduleChars;
  std::int32_t optionChars;
  std::int32_t reserved[4];
};
static_assert(sizeof(QJPLIM_EXTERNAL_PARMS) == 40);
static_assert(offsetof(QJPLIM_EXTERNAL_PARMS, moduleChars) == 16);

// In subAction of ExecuteExternal: ends processes that run modules, whose number is in actionCount. Such a
// request needs no table.
inline constexpr std::int32_t kEndProcesses = 1;

}  // namespace zolt
#pragma GCC diagnostic pop
