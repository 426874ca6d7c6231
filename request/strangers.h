// Clients that have proved no right yet. All that they may hold together is limited. When that isn't enough,
// the one that came first has to go: honest ones are strangers for a moment only, so none of them is sent
// away before those who come to stay.
#pragma once

#include <cstddef>
#include <functional>
#include <list>
#include <mutex>

namespace zolt {

class Strangers {
  struct Entry {
    std::function<void()> sendAway;
    std::size_t bytes = 0;
  };
  using Entries = std::list<Entry>;

 public:
  static constexpr std::size_t kMostBytes = std::size_t{64} << 20;

  // One of them, from its arrival on. `sendAway` ends its conversation; any thread may call it.
  class Stay {
   public:
    Stay(Strangers& others, std::function<void()> sendAway);
    ~Stay();
    Stay(const Stay&) = delete;
    Stay& operator=(const Stay&) = delete;

    void Take(std::size_t more);  // for what the client says

   private:
    Strangers& strangers;
    const Entries::iterator entry;
  };

  // False when there is none.
  bool SendFirstAway();

 private:
  void SendAway(Entries::iterator first);

  std::mutex lock;
  Entries here;     // in the order of their arrival
  Entries leaving;  // who have been sent away
  std::size_t bytes = 0;
};

}  // namespace zolt
