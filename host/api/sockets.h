// TCP sockets and waits on several of them. A lost peer is a status, never a signal.
//
// One thread reads and one writes a socket at a time; any thread may ask whether it is readable or shut it
// down, which ends the reads and writes of the others. Time limits are those of the whole call, kNoLimit has
// none; they end only waits, so that bytes which lie there are read however late the reader comes.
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

// How far a read or write came. Statuses: QJ_E_WAIT_TIMEOUT, or QJ_E_SERVICE_MISSING for a lost connection.
struct Transfer {
  std::size_t moved = 0;  // bytes
  Status status;
};

class QJSocket {
 public:
  // Null when nobody listens there or the limit has passed. `host` is a name or an address.
  static std::unique_ptr<QJSocket> Connect(std::string_view host, std::uint16_t port,
                                           Milliseconds limit = kNoLimit);

  // Takes over a connected stream socket. One that carries short messages must not hold them back: those that
  // come from Connect or a listener don't.
  explicit QJSocket(int connected);
  ~QJSocket();
  QJSocket(const QJSocket&) = delete;
  QJSocket& operator=(const QJSocket&) = delete;

  // What has come, at least a byte: 0 bytes with status 0 mean that the peer has closed its side.
  Transfer Read(std::span<std::byte> target, Milliseconds limit = kNoLimit);
  // What lies there, perhaps nothing, as after an end or a failure, of which Read tells. Never waits.
  std::size_t ReadAtOnce(std::span<std::byte> target);
  // What the system takes now, at least a byte.
  Transfer Write(std::span<const std::byte> data, Milliseconds limit = kNoLimit);
  // All of it, else the status isn't 0; the peer's end in between is a lost connection.
  Transfer ReadExactly(std::span<std::byte> target, Milliseconds limit = kNoLimit);
  Transfer WriteAll(std::span<const std::byte> data, Milliseconds limit = kNoLimit);
  // The same before the end of what is written: the peer hears of both at once.
  Transfer WriteLast(std::span<const std::byte> data, Milliseconds limit = kNoLimit);

  // Whether a read would return at once, be it with bytes or because the peer is gone.
  bool WaitReadable(Milliseconds limit = kNoLimit) const;
  // Whether the peer has closed its side or is gone; bytes that it sent before may still be read.
  bool PeerHasClosed() const;
  std::size_t BytesAvailable() const;

  Status ShutdownWrite();  // the peer reads what was written, then the end
  void Shutdown();         // both ways
  void KeepAlive();        // notice a peer whose machine has gone

  std::string PeerAddress() const;  // numeric
  bool IsOfThisMachine() const;     // the peer
  int Descriptor() const { return descriptor; }

 private:
  int descriptor;
};

class QJListener {
 public:
  enum class Reach {
    ThisHost,    // the IPv4 loopback address
    Everywhere,  // every address, of IPv6 too where there is one
  };

  // Port 0 takes a free one. Fails with QJ_E_PORT_IN_USE when the port is in use, else with
  // QJ_E_SERVICE_MISSING.
  static Status Listen(std::uint16_t port, Reach reach, std::unique_ptr<QJListener>& listener);

  explicit QJListener(int listening) : descriptor(listening) {}
  ~QJListener();
  QJListener(const QJListener&) = delete;
  QJListener& operator=(const QJListener&) = delete;

  std::uint16_t Port() const;
  // The next client; null when the limit passed first, the process has no descriptor left for him, he has
  // gone again or the listener was shut down.
  std::unique_ptr<QJSocket> Accept(Milliseconds limit = kNoLimit);
  void Shutdown();  // from any thread: refuses further clients and ends a waiting Accept
  int Descriptor() const { return descriptor; }

 private:
  int descriptor;
};

// Waits for any of several sockets, listeners or other descriptors. Any thread may add, remove, wait or wake.
class QJSelector {
 public:
  QJSelector();
  ~QJSelector();
  QJSelector(const QJSelector&) = delete;
  QJSelector& operator=(const QJSelector&) = delete;

  // The descriptor must be removed before it is closed.
  Status Add(int descriptor);
  void Remove(int descriptor);
  // Those that a read or accept on wouldn't wait for; empty after the limit or a wake. One stays ready until
  // it has been read.
  std::vector<int> Wait(Milliseconds limit = kNoLimit);
  void Wake();  // ends one wait, the running or else the next one

 private:
  int epoll;
  int wakeup;
};

}  // namespace zolt
