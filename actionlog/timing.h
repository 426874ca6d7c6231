// How long the phases of an action take. Clients ask for it with flag2::timePhases.
//
//   TimingObject timing(rank, U"CLUST");
//   timing.TimingStart(U"seeds");
//   ...
//   timing.TimingCheck(U"seeds");
//   timing.TimingStop();
//   timing.TimingToLog(ccx.logRecord);
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <limits>
#include <map>

#include "host/api/status.h"
#include "request/flags.h"
#include "request/log_record.h"

namespace zolt {

// Used by the thread of the request alone.
class TimingObject {
 public:
  static constexpr std::size_t kMostTags = 4096;

  TimingObject(int processRank, TextView actionName);

  // Begins to measure a phase, anew when its tag is known. Refuses new tags when there are kMostTags.
  Status TimingStart(TextView tag);
  // Counts the time since the phase was last started, as often as it is called.
  Status TimingCheck(TextView tag);
  // The whole action has taken the time since this object was made.
  void TimingStop();

  void TimingToLog(ZoltLogRecord& record) const;
  // The file PREFIX_RANK.zoltTiming, made anew.
  Status TimingWrite(TextView prefix) const;

 private:
  using Clock = std::chrono::steady_clock;

  struct TimingEntry {
    Clock::time_point start = Clock::now();
    std::int64_t count = 0;
    double total = 0;  // seconds, like the next two
    double minimum = std::numeric_limits<double>::max();
    double maximum = std::numeric_limits<double>::lowest();
  };

  // All lines of the table, each in that pattern.
  Text Lines(std::string_view pattern) const;

  const int rank;
  const Text name;
  TimingEntry overall;
  std::map<Text, TimingEntry, std::less<>> entries;  // by their tags
};

}  // namespace zolt
