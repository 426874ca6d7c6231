// Records of these actions as they cross the wire.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/wire.h"

namespace zolt {

struct QJPLIM_DISTINCT_COUNT_PARMS {
  Slot varNames;
  std::int32_t varNameCount;
  std::int32_t varNameChars;  // 0: all columns
  Slot formatNames;
  std::int32_t reserved;
  std::int32_t formatNameChars;
};
static_assert(sizeof(QJPLIM_DISTINCT_COUNT_PARMS) == 32);

struct QJPLIM_DISTINCT_COUNT {
  QJChar name[36];
  std::int32_t nameLength;
  std::int32_t reserved;
  std::int64_t distinct;  // negative: counting ended there
  std::int64_t missing;
};
static_assert(sizeof(QJPLIM_DISTINCT_COUNT) == 168);
static_assert(offsetof(QJPLIM_DISTINCT_COUNT, distinct) == 152);

}  // namespace zolt
