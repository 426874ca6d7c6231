// The processes of a grid and what they tell each other. One process is a grid of size 1: its calls copy or
// do nothing, so that code above is written once.
//
// A failed call ends the whole grid; callers get no status to forget. All members of a communicator make the
// same calls in the same order. Several threads may use different communicators at once.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "host/api/status.h"

namespace zolt {

class Communicator {
 public:
  static constexpr int kAnySource = -1;
  static constexpr int kAnyTag = -1;
  struct Envelope {
    int source;
    int tag;
    std::size_t bytes;
  };
  // Combines `from` into `into`, both `count` records of the size given to Reduce. Associative and
  // commutative.
  using Merge = std::function<void(const std::byte* from, std::byte* into, std::size_t count)>;

  virtual ~Communicator() = default;
  virtual int Rank() const = 0;
  virtual int Size() const = 0;
  virtual std::unique_ptr<Communicator> Duplicate() = 0;

  virtual void Barrier() = 0;
  virtual void Broadcast(std::span<std::byte> data, int root) = 0;
  // Sizes may pass 2^31; messages between two members on one tag arrive in order.
  virtual void Send(std::span<const std::byte> data, int to, int tag) = 0;
  virtual void Receive(std::span<std::byte> data, int from, int tag) = 0;
  virtual Envelope Probe(int from, int tag) = 0;  // waits for a message and tells its size, source and tag
  virtual void AllReduce(std::span<std::byte> records, std::size_t recordSize, const Merge& merge) = 0;
  virtual void Reduce(std::span<std::byte> records, std::size_t recordSize, const Merge& merge, int root) = 0;
  virtual void AllGather(std::span<const std::byte> mine, std::span<std::byte> all) = 0;
  // Block i of `out` goes to member i; sizes are in bytes and may differ, 0 included.
  virtual void AllToAll(std::span<const std::byte> out, std::span<const std::size_t> outSizes,
                        std::span<std::byte> in, std::span<const std::size_t> inSizes) = 0;

  virtual std::int64_t Sum(std::int64_t mine) = 0;
  virtual std::int64_t Minimum(std::int64_t mine) = 0;
  virtual std::int64_t Maximum(std::int64_t mine) = 0;

  template <typename Record>
  void Broadcast(Record& record, int root) {
    Broadcast(std::as_writable_bytes(std::span(&record, 1)), root);
  }
};

class QJGrid {
 public:
  virtual ~QJGrid() = default;
  virtual Communicator& World() = 0;
  virtual std::string ProcessorName() const = 0;
  [[noreturn]] virtual void Abort(int code, std::string_view reason) = 0;
};

// The grid of one process.
std::unique_ptr<QJGrid> CreateLocalGrid();

// Every process succeeds or all get the same failure: the smallest code, as signed numbers. Whoever has
// failed still takes part, so no return stands between a step that can fail and its agreement.
inline Status ReconcileStatus(Communicator& grid, Status mine) {
  const auto smallest = grid.Minimum(static_cast<std::int32_t>(mine.Code()));
  return Status(static_cast<std::uint32_t>(smallest));
}

}  // namespace zolt
