// Records of the action that lets modules work on rows, as they cross the wire.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

// Names of columns follow, without any all are meant, then the file of the module and a text for it. The
// answer ends with the number of the processes that have run the module beside the server, for a later
// request to name them in actionCount; importFlags says how many seconds they wait for that.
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

}  // namespace zolt
#pragma GCC diagnostic pop
