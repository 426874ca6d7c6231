/*
 * Implements a grid that consists of this process alone and needs no MPI. Sent messages are copied
 * into a queue under a mutex, and Receive and Probe sleep until a message with a fitting tag is
 * there, so one thread can wait for what another sends. Operations over all members have a single
 * contribution, which they return or copy.
 */
#include <unistd.h>

#include <algorithm>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <mutex>
#include <vector>

#include "host/api/grid.h"

namespace zolt {
namespace {

// Messages are buffered, since a process may send to itself before it receives.
class LocalCommunicator final : public Communicator {
 public:
  int Rank() const override { return 0; }
  int Size() const override { return 1; }
  std::unique_ptr<Communicator> Duplicate() override { return std::make_unique<LocalCommunicator>(); }
  void Abort(std::string_view reason, Outcome outcome) override {
    std::fprintf(stderr, "%.*s\n", static_cast<int>(reason.size()), reason.data());
    std::_Exit(outcome == Outcome::Success ? 0 : 1);
  }

  void Send(Bytes data, int, int tag) override {
    const std::lock_guard guard(lock);
    messages.push_back({tag, {data.begin(), data.end()}});
    // Wakes all waiting threads, since they may wait for different tags and a single wake-up could
    // reach one that this message doesn't fit.
    sent.notify_all();
  }

  // Takes the oldest message that fits. The room must be at least as long as that message; the
  // envelope tells the length that arrived.
  Envelope Receive(Room data, int, int tag) override {
    std::unique_lock guard(lock);
    const auto message = Find(guard, tag);
    std::copy_n(message->data.data(), message->data.size(), data.data());
    // Must come before the erasure, which destroys the message.
    const Envelope envelope = Describe(*message);
    messages.erase(message);
    return envelope;
  }

  Envelope Probe(int, int tag) override {
    std::unique_lock guard(lock);
    return Describe(*Find(guard, tag));
  }

  void Barrier() override {}
  void Broadcast(Room, int) override {}
  void AllToAll(std::span<const Bytes> out, std::span<const Room> in) override {
    // With one member, part i goes to room i. For 3 parts and 2 rooms, the first 2 parts are
    // copied.
    for (std::size_t i = 0; i < std::min(out.size(), in.size()); ++i) std::ranges::copy(out[i], in[i].data());
  }

  std::int64_t Sum(std::int64_t mine) override { return mine; }
  std::int64_t Minimum(std::int64_t mine) override { return mine; }
  std::int64_t Maximum(std::int64_t mine) override { return mine; }

 private:
  struct Message {
    int tag;
    std::vector<std::byte> data;
  };

  static Envelope Describe(const Message& message) { return {0, message.tag, message.data.size()}; }

  // Waits for the message, which another thread may send.
  std::deque<Message>::iterator Find(std::unique_lock<std::mutex>& guard, int tag) {
    const auto isIt = [tag](const Message& message) { return tag == kAnyTag || message.tag == tag; };
    auto found = messages.end();
    sent.wait(guard, [&] {
      found = std::ranges::find_if(messages, isIt);
      return found != messages.end();
    });
    return found;
  }

  std::mutex lock;
  std::condition_variable sent;
  std::deque<Message> messages;
};

class LocalGrid final : public QJGrid {
 public:
  Communicator& World() override { return world; }

  std::string ProcessorName() const override {
    // The zeros and the byte that is held back keep the name terminated even if it is cut off.
    char name[64] = {};
    return gethostname(name, sizeof(name) - 1) == 0 ? name : "localhost";
  }

 private:
  LocalCommunicator world;
};

}  // namespace

std::unique_ptr<QJGrid> CreateLocalGrid() { return std::make_unique<LocalGrid>(); }

}  // namespace zolt
