// Measures the phases of an action. With flag2::timePhases their times are written to the request log.
//
//   ActionTiming timing(ccx, U"CLUST");
//   {
//     const TimedPhase phase(timing.Object(), U"DynamLevel");
//     ...
//   }
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <limits>
#include <map>
#include <optional>

#include "host/api/status.h"
#include "request/request.h"

namespace zolt {

// The times of an action and of its phases. Used only by the thread that runs the request.
class TimingObject {
 public:
  static constexpr std::size_t kMostTags = 4096;

  TimingObject(int processRank, TextView actionName);

  // Starts or restarts the clock of a phase. Fails for a new tag if there are kMostTags.
  Status TimingStart(TextView tag);
  // Adds the time since the last TimingStart of this phase; can be called repeatedly.
  Status TimingCheck(TextView tag);
  // Sets the total time of the action: since this object was created.
  void TimingStop();

  void TimingToLog(ZoltLogRecord& record) const;  // adds a table of these times
  // Writes the table to a new file PREFIX_RANK.zoltTiming.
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

  // Formats each line of the table with this pattern.
  Text Lines(std::string_view pattern) const;

  const int rank;
  const Text name;
  TimingEntry overall;
  std::map<Text, TimingEntry, std::less<>> entries;  // by tag
};

// Measures the action during its lifetime.
class ActionTiming {
 public:
  ActionTiming(RequestContext& request, TextView actionName);
  ~ActionTiming();
  ActionTiming(const ActionTiming&) = delete;
  ActionTiming& operator=(const ActionTiming&) = delete;

  TimingObject* Object() { return timing ? &*timing : nullptr; }  // null if nothing is measured

 private:
  RequestContext& ccx;
  std::optional<TimingObject> timing;
};

// Measures a phase during its lifetime; does nothing without an object.
class TimedPhase {
 public:
  TimedPhase(TimingObject* itsTiming, TextView itsTag);
  ~TimedPhase();
  TimedPhase(const TimedPhase&) = delete;
  TimedPhase& operator=(const TimedPhase&) = delete;

 private:
  TimingObject* const timing;
  const TextView tag;
};

}  // namespace zolt
