// Clients that haven't proved a right yet. The memory for all of them together is limited. When the limit is
// reached, the client that connected first is disconnected: honest clients authenticate within moments, so
// they are less affected than connections that are held open on purpose.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <functional>
#include <list>
#include <mutex>
#include <stop_token>

namespace zolt {

class UnauthenticatedClients {
  using Clock = std::chrono::steady_clock;
  // An unauthenticated client.
  struct Entry {
    std::function<void()> disconnect;
    std::size_t bytes = 0;
    Clock::time_point admittedAt{};
  };
  using Entries = std::list<Entry>;

 public:
  static constexpr std::size_t kMostBytes = std::size_t{64} << 20;
  static constexpr std::size_t kMostAdmitted = 8;
  static constexpr std::chrono::milliseconds kMaxAdmission{1000};  // while other requests wait

  // Registers a client from its connection on. `disconnect` closes the connection; it is called from any
  // thread.
  class Registration {
   public:
    Registration(UnauthenticatedClients& itsClients, std::function<void()> disconnect);
    ~Registration();
    Registration(const Registration&) = delete;
    Registration& operator=(const Registration&) = delete;

    void Take(std::size_t more);  // counts bytes that were allocated for the client's input

    // Some requests need the other processes before the client has proved a right, or without one, and could
    // keep these processes waiting. Only a few such requests are admitted at once, the latest first, so that
    // silent clients can't block the processes. A request that was admitted too long ago is cancelled when
    // another one is waiting. Returns false if this client has been disconnected.
    bool AwaitAdmission(const std::stop_token& gone);

   private:
    UnauthenticatedClients& unauthenticated;
    const Entries::iterator entry;
  };

  // Disconnects the client that connected first. Returns false if there is none.
  bool DisconnectFirst();

 private:
  void Disconnect(Entries::iterator first);
  // Cancels the request that was admitted first if its time is over. Returns the time when to check again,
  // unless a place becomes free before.
  Clock::time_point CancelOverdueRequest();
  void AdmitNext();

  std::mutex lock;
  Entries connected;     // in the order of their connection
  Entries disconnected;  // disconnected, but still holding memory
  std::size_t bytes = 0, disconnectedBytes = 0;
  std::condition_variable memoryFreed;
  std::list<Entries::iterator> admitted;  // in the order of their admission
  std::list<std::condition_variable_any*> waiting;
};

}  // namespace zolt
