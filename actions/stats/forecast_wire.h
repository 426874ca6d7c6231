// Parameters of forecasts in the wire format.
#pragma once

#include <cstddef>
#include <cstdint>

#include "request/records.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wpadded"
namespace zolt {

// Followed by the names of the columns, the aggregators, and the items selected by the flags.
struct ForecastParms {
  static constexpr std::uint32_t kInformation = 0x1;
  static constexpr std::uint32_t kKnownOnly = 0x2;  // without future periods
  static constexpr std::uint32_t kAheadOnly = 0x4;
  static constexpr std::uint32_t kClientSeries = 0x8;
  static constexpr std::uint32_t kCovariates = 0x30;  // there are covariates
  static constexpr std::uint32_t kTimeName = 0x40;
  static constexpr std::uint32_t kAlpha = 0x80;
  static constexpr std::uint32_t kCompanions = 0x100;

  // Roles of columns; 0 is a column to be forecast. Only series sent by the client can have companions.
  static constexpr std::uint8_t kIsCovariate = 1, kHasCompanions = 2;

  Slot varNames;
  std::int32_t varNameCount;
  std::int32_t varNameChars;  // 0: all numeric columns except the time
  QJChar timeVar[36];
  QJChar timeFormat[36];
  std::uint32_t forecastFlags;
  std::int32_t lead;  // number of periods to forecast; 0: 6
  std::int32_t tail;  // use only the last periods, or the first ones if it is negative; 0: all
  std::int32_t aggregatorCount;
  Slot aggregators;
};
static_assert(sizeof(ForecastParms) == 328);
static_assert(offsetof(ForecastParms, forecastFlags) == 304);

// An additional column in series sent by the client, which belongs to one of the covariates.
struct XVarRecord {
  QJChar variable[36];
  QJChar companion[36];
  std::uint32_t flags;
};
static_assert(sizeof(XVarRecord) == 292);

}  // namespace zolt
#pragma GCC diagnostic pop
