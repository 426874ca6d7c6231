// Clients that have proved no right yet. All that they may hold together is limited. When that isn't enough,
// the one that came first has to go: honest ones are strangers for a moment only, so none of them is sent
// away before those who come to stay.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <functional>
#include <list>
#include <mutex>
#include <stop_token>

namespace zolt {

class Strangers {
  using Clock = std::chrono::steady_clock;
  struct Entry {
    std::function<void()> sendAway;
    std::size_t bytes = 0;
    Clock::time_point visitBegin{};
  };
  using Entries = std::list<Entry>;

 public:
  static constexpr std::size_t kMostBytes = std::size_t{64} << 20;
  static constexpr std::size_t kMostVisitors = 8;
  static constexpr std::chrono::milliseconds kVisit{1000};

  // One of them, from its arrival on. `sendAway` ends its conversation; any thread may call it.
  class Stay {
   public:
    Stay(Strangers& others, std::function<void()> sendAway);
    ~Stay();
    Stay(const Stay&) = delete;
    Stay& operator=(const Stay&) = delete;

    void Take(std::size_t more);  // for what the client says

    // Some need the workers before they prove anything, or without, and could keep them waiting. So only a
    // few come to them at once, the latest first: silent ones would never let the others pass. Who takes long
    // has to go when others wait. False when this one has gone meanwhile.
    bool VisitWorkers(const std::stop_token& gone);

   private:
    Strangers& strangers;
    const Entries::iterator entry;
  };

  // False when there is none.
  bool SendFirstAway();

 private:
  void SendAway(Entries::iterator first);
  // Of the visitors the first one, if it is time. Returns when to look again, unless a place is free before.
  Clock::time_point EndLongVisit();
  void CallNextVisitor();

  std::mutex lock;
  Entries here;     // in the order of their arrival
  Entries leaving;  // who have been sent away
  std::size_t bytes = 0, leavingBytes = 0;
  std::condition_variable left;
  std::list<Entries::iterator> visitors;  // in the order in which their turns came
  std::list<std::condition_variable_any*> waiting;
};

}  // namespace zolt
