// Records of the actions that the server answers itself.
#pragma once

#include <cstdint>

#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

// Reply to the action Serverinfo.
struct QJPLIM_SERVERINFO {
  std::int32_t tableCount;
  std::int32_t workerCount;  // not counting the one that replies
  char startText[64];
  char owner[64];
  QJChar directory[128];  // of the installation
  QJChar encoding[36];
  Slot reserved;
  double startTime;  // seconds since 1960, like the next two
  double lastTableChange;
  double lastConnection;
  QJChar locale[10];
};
static_assert(sizeof(QJPLIM_SERVERINFO) == 864);
static_assert(offsetof(QJPLIM_SERVERINFO, encoding) == 648);
static_assert(offsetof(QJPLIM_SERVERINFO, locale) == 824);

// Parameters of the action Setparm, which changes a setting of the server.
struct QJPLIM_SETPARM {
  enum Kind : std::int32_t {
    kMaxConcurrent = 1,
    kHadoopHome = 3,
    kMemoryPercent = 4,
    kStreamPercent = 5,
    kShowTemporaryNames = 6,
    kVirtualMemory = 7,  // in MiB
  };

  std::int32_t kind;
  std::int32_t textLength;  // characters
  Slot text;
  std::int32_t number;
  std::int32_t reserved;
  double value;
};
static_assert(sizeof(QJPLIM_SETPARM) == 32);
static_assert(offsetof(QJPLIM_SETPARM, number) == 16);

}  // namespace zolt
#pragma GCC diagnostic pop
