// Communication between the processes of a grid. A single process is a grid of size 1, whose calls copy data
// or do nothing, so callers need no special case.
//
// A failed call aborts the whole grid, so there are no status codes. All members of a communicator must make
// the same calls in the same order. Several threads can use different communicators concurrently, and also
// Send, Receive and Probe of the same communicator with different tags.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

#include "host/api/status.h"

namespace zolt {

class QJHandle;

// A group of processes that exchange messages. Its members are numbered from 0 by their ranks.
class Communicator {
 public:
  static constexpr int kAnySource = -1;
  static constexpr int kAnyTag = -1;
  // Sender, tag and length of a received message.
  struct Envelope {
    int source;
    int tag;
    std::size_t bytes;
  };
  using Bytes = std::span<const std::byte>;
  using Room = std::span<std::byte>;  // memory for received data
  static constexpr int kAllMembers = -1;
  // Merges `count` records `from` another member into the records of this one.
  using Merge = std::function<void(const std::byte* from, std::byte* into, std::size_t count)>;

  virtual ~Communicator() = default;
  virtual int Rank() const = 0;
  virtual int Size() const = 0;
  virtual std::unique_ptr<Communicator> Duplicate() = 0;
  // Aborts all processes of the grid immediately. For a member that can't continue without leaving the others
  // waiting, or that was told to end; in the latter case the grid reports success.
  enum class Outcome { Failure, Success };
  [[noreturn]] virtual void Abort(std::string_view reason, Outcome outcome = Outcome::Failure) = 0;

  // Messages between two members with the same tag arrive in order. The receiver's buffer must have the size
  // of the message.
  virtual void Send(Bytes data, int to, int tag) = 0;
  virtual Envelope Receive(Room data, int from, int tag) = 0;
  virtual Envelope Probe(int from, int tag) = 0;  // waits for a message without removing it

  virtual void Barrier() = 0;
  virtual void Broadcast(Room data, int root) = 0;
  // Part i of `out` is sent to member i, which receives it in part `Rank()` of its `in`. The same applies to
  // any further Size() parts.
  virtual void AllToAll(std::span<const Bytes> out, std::span<const Room> in) = 0;  // parts may be empty
  void AllGather(Bytes mine, Room all);
  // Merges the records of all members in the order of the members, so that the result is identical
  // everywhere. With a `receiver` only its records change.
  void Reduce(Room records, std::size_t recordSize, const Merge& merge, int receiver = kAllMembers);

  virtual std::int64_t Sum(std::int64_t mine) = 0;
  virtual std::int64_t Minimum(std::int64_t mine) = 0;
  virtual std::int64_t Maximum(std::int64_t mine) = 0;

  // Called several times per second while a call of this member waits for others. It must not use the
  // communicator.
  std::function<void()> onLongWait;
  // Can replace the status that this member contributes to an agreement.
  std::function<Status(Status)> onAgreement;
  std::uint64_t agreements = 0;  // number of agreements that this member has taken part in

  template <typename Record>
  requires std::is_trivially_copyable_v<Record>
  void Broadcast(Record& record, int root) { Broadcast(std::as_writable_bytes(std::span(&record, 1)), root); }

 private:
  void ReduceChunk(Room records, std::size_t recordSize, const Merge& merge, int receiver);
};

// The processes that mpiexec has started together, or a single process.
class QJGrid {
 public:
  virtual ~QJGrid() = default;
  virtual Communicator& World() = 0;
  virtual std::string ProcessorName() const = 0;
};

// A grid with this process only.
std::unique_ptr<QJGrid> CreateLocalGrid();

// The grid in which mpiexec has started this process, or a local grid. Must be created and destroyed by the
// main thread, once per process. Returns null if MPI isn't available; the host's journal contains the reason.
std::unique_ptr<QJGrid> JoinGrid(QJHandle& host);

// Returns the same status in all processes: success if all have succeeded, otherwise the smallest code as a
// signed number. Processes that have failed must also call it, so there must be no return between a step that
// can fail and its agreement.
inline Status ReconcileStatus(Communicator& grid, Status mine) {
  ++grid.agreements;
  if (grid.onAgreement) mine = grid.onAgreement(mine);
  const auto smallest = grid.Minimum(static_cast<std::int32_t>(mine.Code()));
  return Status(static_cast<std::uint32_t>(smallest));
}

}  // namespace zolt
