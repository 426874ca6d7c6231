// TCP sockets, and waiting for several of them. A lost connection is reported as a status, never as a signal.
//
// One thread can read and another one write a socket concurrently. Any thread may test whether it is
// readable, or shut it down, which ends reads and writes of other threads. Time limits apply to the whole
// call; kNoLimit waits forever. They limit only waiting: available data is always read.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "host/api/kernel.h"
#include "host/api/status.h"

namespace zolt {

// Result of a read or write. Failures: QJ_E_WAIT_TIMEOUT, or QJ_E_SERVICE_MISSING for a lost connection.
struct Transfer {
  std::size_t moved = 0;  // bytes
  Status status;
};

class QJSocket {
 public:
  // Returns null if the connection is refused or the time limit is reached. `host` is a name or an address.
  static std::unique_ptr<QJSocket> Connect(std::string_view host, std::uint16_t port,
                                           Milliseconds limit = kNoLimit);

  // Takes ownership of a connected stream socket. If it is used for short messages, TCP_NODELAY must be set,
  // as it is by Connect and QJListener.
  explicit QJSocket(int connected);
  ~QJSocket();
  QJSocket(const QJSocket&) = delete;
  QJSocket& operator=(const QJSocket&) = delete;

  // Reads available data, waiting for at least one byte. 0 bytes with status 0 mean that the peer has closed
  // its side.
  Transfer Read(std::span<std::byte> target, Milliseconds limit = kNoLimit);
  // Reads available data without waiting. 0 bytes may also mean the end or a failure, which Read reports.
  std::size_t ReadAtOnce(std::span<std::byte> target);
  // Writes as much as the system accepts, at least one byte.
  Transfer Write(std::span<const std::byte> data, Milliseconds limit = kNoLimit);
  // Transfer all bytes or fail. If the peer closes the connection before that, it counts as lost.
  Transfer ReadExactly(std::span<std::byte> target, Milliseconds limit = kNoLimit);
  Transfer WriteAll(std::span<const std::byte> data, Milliseconds limit = kNoLimit);
  // The same, and closes the sending side. The peer receives the data and the end together.
  Transfer WriteLast(std::span<const std::byte> data, Milliseconds limit = kNoLimit);

  // Whether a read would return immediately, either with data or because the connection is closed.
  bool WaitReadable(Milliseconds limit = kNoLimit) const;
  // Whether the peer has closed its side or is gone. Data that it sent before can still be read.
  bool PeerHasClosed() const;
  std::size_t BytesAvailable() const;

  Status ShutdownWrite();  // the peer receives all data, then the end
  void Shutdown();         // in both directions
  void KeepAlive();        // detects that the machine of the peer has gone

  std::string PeerAddress() const;  // numeric
  bool IsOfThisMachine() const;     // whether the peer is on this machine
  int Descriptor() const { return descriptor; }

 private:
  int descriptor;
};

class QJListener {
 public:
  enum class Reach {
    ThisHost,    // the IPv4 loopback address
    Everywhere,  // all addresses, including IPv6 if available
  };

  // Port 0 selects a free port. Fails with QJ_E_PORT_IN_USE if the port is used, and with
  // QJ_E_SERVICE_MISSING otherwise.
  static Status Listen(std::uint16_t port, Reach reach, std::unique_ptr<QJListener>& listener);

  explicit QJListener(int listening) : descriptor(listening) {}
  ~QJListener();
  QJListener(const QJListener&) = delete;
  QJListener& operator=(const QJListener&) = delete;

  std::uint16_t Port() const;
  // Returns the next client. Null if the time limit is reached, the process has no file descriptor left, the
  // client has gone already, or the listener is shut down.
  std::unique_ptr<QJSocket> Accept(Milliseconds limit = kNoLimit);
  void Shutdown();  // thread-safe: refuses further clients and ends a waiting Accept
  int Descriptor() const { return descriptor; }

 private:
  int descriptor;
};

// Waits for several sockets, listeners or other descriptors. Thread-safe.
class QJSelector {
 public:
  QJSelector();
  ~QJSelector();
  QJSelector(const QJSelector&) = delete;
  QJSelector& operator=(const QJSelector&) = delete;

  // Descriptors must be removed before they are closed.
  Status Add(int descriptor);
  void Remove(int descriptor);
  // Returns the descriptors that can be read or accepted from without waiting. Empty after the time limit or
  // Wake. A descriptor is returned again until it has been read.
  std::vector<int> Wait(Milliseconds limit = kNoLimit);
  void Wake();  // ends the current or the next wait

 private:
  int epoll;
  int wakeup;
};

}  // namespace zolt
