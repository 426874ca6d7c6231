// The processes of a grid and what they tell each other. One process is a grid of size 1: its calls copy or
// do nothing, so that code above is written once.
//
// A failed call ends the whole grid; callers get no status to forget. All members of a communicator make the
// same calls in the same order. Several threads may use different communicators at once, and Send, Receive
// and Probe of the same one with tags of their own.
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

class Communicator {
 public:
  static constexpr int kAnySource = -1;
  static constexpr int kAnyTag = -1;
  struct Envelope {
    int source;
    int tag;
    std::size_t bytes;
  };
  using Bytes = std::span<const std::byte>;
  using Room = std::span<std::byte>;
  static constexpr int kEverybody = -1;
  // Combines `count` records `from` another member into those of this one.
  using Merge = std::function<void(const std::byte* from, std::byte* into, std::size_t count)>;

  virtual ~Communicator() = default;
  virtual int Rank() const = 0;
  virtual int Size() const = 0;
  virtual std::unique_ptr<Communicator> Duplicate() = 0;
  // Ends all processes of the grid at once. For a member that can't go on without leaving others waiting, or
  // that was told to end: then the grid hasn't failed.
  enum class Outcome { Failure, Success };
  [[noreturn]] virtual void Abort(std::string_view reason, Outcome outcome = Outcome::Failure) = 0;

  // Messages between two members on one tag arrive in order. The receiver's room is as large as the message.
  virtual void Send(Bytes data, int to, int tag) = 0;
  virtual Envelope Receive(Room data, int from, int tag) = 0;
  virtual Envelope Probe(int from, int tag) = 0;  // waits for a message and leaves it there

  virtual void Barrier() = 0;
  virtual void Broadcast(Room data, int root) = 0;
  // Part i of `out` goes to member i, into part `Rank()` of its `in`; the same for any further Size() parts.
  virtual void AllToAll(std::span<const Bytes> out, std::span<const Room> in) = 0;  // parts may be empty
  void AllGather(Bytes mine, Room all);
  // Merges the records of all members in the order of the members, so that all get the same bits. With one
  // receiver those of the others stay as they are.
  void Reduce(Room records, std::size_t recordSize, const Merge& merge, int receiver = kEverybody);

  virtual std::int64_t Sum(std::int64_t mine) = 0;
  virtual std::int64_t Minimum(std::int64_t mine) = 0;
  virtual std::int64_t Maximum(std::int64_t mine) = 0;

  // Called several times a second while a call of this member waits for others. It must not use the
  // communicator.
  std::function<void()> onLongWait;
  // May turn the status that this member brings to an agreement into another one.
  std::function<Status(Status)> onAgreement;
  std::uint64_t agreements = 0;  // that this member has taken part in

  template <typename Record>
  requires std::is_trivially_copyable_v<Record>
  void Broadcast(Record& record, int root) { Broadcast(std::as_writable_bytes(std::span(&record, 1)), root); }

 private:
  void ReducePiece(Room records, std::size_t recordSize, const Merge& merge, int receiver);
};

class QJGrid {
 public:
  virtual ~QJGrid() = default;
  virtual Communicator& World() = 0;
  virtual std::string ProcessorName() const = 0;
};

// The grid of one process.
std::unique_ptr<QJGrid> CreateLocalGrid();

// The grid that mpiexec has started this process in, or one of its own. Made and destroyed by the main
// thread, once a process. Null when MPI is missing here; the host's journal tells why.
std::unique_ptr<QJGrid> JoinGrid(QJHandle& host);

// Every process succeeds or all get the same failure: the smallest code, as signed numbers. Whoever has
// failed still takes part, so no return stands between a step that can fail and its agreement.
inline Status ReconcileStatus(Communicator& grid, Status mine) {
  ++grid.agreements;
  if (grid.onAgreement) mine = grid.onAgreement(mine);
  const auto smallest = grid.Minimum(static_cast<std::int32_t>(mine.Code()));
  return Status(static_cast<std::uint32_t>(smallest));
}

}  // namespace zolt
