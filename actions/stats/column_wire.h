// Descriptions of columns in the wire format.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

// Followed by the label.
struct QJPLIM_COLINFO {
  static constexpr std::int32_t kNumeric = 1;
  static constexpr std::int32_t kCharacter = 2;

  std::int32_t type;
  std::int32_t attributeA;
  std::int32_t isClass;
  std::int32_t length;          // bytes
  std::int32_t formattedWidth;  // characters
  std::int32_t offset;          // in the row; negative for a computed column
  std::int32_t number;
  std::int32_t reserved1;
  std::int64_t reserved2;
  std::int32_t nameLength;
  std::int32_t formatNameLength;
  std::int32_t formatWidth;
  std::int32_t formatDecimals;
  QJChar name[36];
  QJChar formatName[36];
  std::int32_t labelLength;  // characters
  std::int32_t reserved3;
  Slot label;
  std::int32_t attributeC;
  std::int32_t reserved4;
};
static_assert(sizeof(QJPLIM_COLINFO) == 368);
static_assert(offsetof(QJPLIM_COLINFO, label) == 352);

}  // namespace zolt
#pragma GCC diagnostic pop
