// How long the phases of an action take. Its line in the action log tells that when the client asks for it
// with flag2::timePhases.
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

// As long as it lives the action is under way.
class ActionTiming {
 public:
  ActionTiming(RequestContext& request, TextView actionName);
  ~ActionTiming();
  ActionTiming(const ActionTiming&) = delete;
  ActionTiming& operator=(const ActionTiming&) = delete;

  TimingObject* Object() { return timing ? &*timing : nullptr; }  // null when nobody wants to know

 private:
  RequestContext& ccx;
  std::optional<TimingObject> timing;
};

// The same for a phase. Without an object it measures nothing.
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
