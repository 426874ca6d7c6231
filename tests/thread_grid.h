// A grid whose processes are threads of the test program, so that tests need no MPI.
#pragma once

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <iostream>
#include <list>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "host/api/grid.h"

extern "C" __attribute__((weak)) int HeldLocks();  // defined by test programs that count locks

namespace zolt {

// Passes messages between threads, each of which has an inbox.
class ThreadCommunicator final : public Communicator {
  static constexpr int kCollective = -2;  // message tag of collective calls

 public:
  // State shared by the members of a communicator.
  struct Shared {
    struct Message {
      int from, tag;
      std::vector<std::byte> data;
    };
    // A receive call that waits for a message from this process, with this tag.
    struct Request {
      bool Fits(const Message& message) const {
        return (message.from == from || from == kAnySource) &&
               (message.tag == tag || (tag == kAnyTag && message.tag != kCollective));
      }
      int from, tag;
    };
    // Received messages of a member. A message wakes only the threads that wait for it, as waking all would
    // take most of the time of tests.
    struct Inbox {
      std::mutex lock;
      std::condition_variable arrived;
      std::deque<Message> messages;
      std::list<Request> requests;  // of the waiting threads
    };

    explicit Shared(int members, bool child = false)
        : size(members), isChild(child), inboxes(static_cast<std::size_t>(members)) {}
    std::shared_ptr<Shared> Child(std::size_t number) {
      const std::lock_guard guard(lock);
      while (children.size() <= number) children.push_back(std::make_shared<Shared>(size, true));
      return children[number];
    }

    const int size;
    const bool isChild;
    std::vector<Inbox> inboxes;
    std::mutex lock;
    std::vector<std::shared_ptr<Shared>> children;
  };

  ThreadCommunicator(std::shared_ptr<Shared> group, int ownRank)
      : shared(std::move(group)), rank(ownRank), own(shared->inboxes[static_cast<std::size_t>(ownRank)]) {}

  int Rank() const override { return rank; }
  int Size() const override { return shared->size; }
  std::unique_ptr<Communicator> Duplicate() override {
    return std::make_unique<ThreadCommunicator>(shared->Child(duplicates++), rank);
  }
  void Abort(std::string_view reason, Outcome /*outcome*/ = Outcome::Failure) override {
    std::cerr << "Process " << rank << ": " << reason << '\n';
    std::abort();
  }

  void Send(Bytes data, int to, int tag) override {
    Shared::Inbox& inbox = shared->inboxes[static_cast<std::size_t>(to)];
    bool isAwaited = false;
    {
      const std::lock_guard guard(inbox.lock);
      const auto& message =
          inbox.messages.emplace_back(Shared::Message{rank, tag, {data.begin(), data.end()}});
      for (const Shared::Request& request : inbox.requests) isAwaited |= request.Fits(message);
    }
    if (isAwaited) inbox.arrived.notify_all();
  }
  Envelope Receive(Room data, int from, int tag) override {
    std::unique_lock guard(own.lock);
    const auto message = Find(guard, from, tag);
    std::copy(message->data.begin(), message->data.end(), data.begin());
    const Envelope envelope = Describe(*message);
    own.messages.erase(message);
    return envelope;
  }
  Envelope Probe(int from, int tag) override {
    std::unique_lock guard(own.lock);
    return Describe(*Find(guard, from, tag));
  }

  void Barrier() override { (void)Sum(0); }
  void Broadcast(Room data, int root) override {
    std::vector<Bytes> out(static_cast<std::size_t>(Size()));
    std::vector<Room> in(out.size());
    if (rank == root) std::fill(out.begin(), out.end(), data);
    in[static_cast<std::size_t>(root)] = data;
    AllToAll(out, in);
  }
  void AllToAll(std::span<const Bytes> out, std::span<const Room> in) override {
    // Members of the world communicator may take part one at a time, under a lock. In other communicators no
    // thread may hold a lock of its own process.
    if (shared->isChild && HeldLocks && HeldLocks() > 0) Abort("called a collective function under a lock");
    for (int to = 0; to < Size(); ++to) Send(out[static_cast<std::size_t>(to)], to, kCollective);
    for (int from = 0; from < Size(); ++from) Receive(in[static_cast<std::size_t>(from)], from, kCollective);
    const auto size = static_cast<std::size_t>(Size());
    for (std::size_t i = size; i < out.size(); ++i) {
      if (!out[i].empty()) Send(out[i], static_cast<int>(i % size), kCollective);
    }
    for (std::size_t i = size; i < in.size(); ++i) {
      if (!in[i].empty()) Receive(in[i], static_cast<int>(i % size), kCollective);
    }
  }

  std::int64_t Sum(std::int64_t mine) override {
    return Combine(mine, [](std::int64_t a, std::int64_t b) { return a + b; });
  }
  std::int64_t Minimum(std::int64_t mine) override {
    return Combine(mine, [](std::int64_t a, std::int64_t b) { return std::min(a, b); });
  }
  std::int64_t Maximum(std::int64_t mine) override {
    return Combine(mine, [](std::int64_t a, std::int64_t b) { return std::max(a, b); });
  }

 private:
  std::deque<Shared::Message>::iterator Find(std::unique_lock<std::mutex>& guard, int from, int tag) {
    const Shared::Request request{from, tag};
    auto& messages = own.messages;
    auto found = messages.end();
    const auto hasCome = [&] {
      found = std::ranges::find_if(messages, [&](const auto& message) { return request.Fits(message); });
      return found != messages.end();
    };
    while (!hasCome()) {
      const auto waiting = own.requests.insert(own.requests.end(), request);
      const bool isHere = own.arrived.wait_for(guard, std::chrono::milliseconds(100), hasCome);
      own.requests.erase(waiting);
      if (isHere) break;
      if (!onLongWait) continue;
      guard.unlock();
      onLongWait();
      guard.lock();
    }
    return found;
  }

  static Envelope Describe(const Shared::Message& message) {
    return {message.from, message.tag, message.data.size()};
  }

  template <typename Operation>
  std::int64_t Combine(std::int64_t mine, Operation operation) {
    std::vector<std::int64_t> all(static_cast<std::size_t>(Size()));
    AllGather(std::as_bytes(std::span(&mine, 1)), std::as_writable_bytes(std::span(all)));
    std::int64_t result = all[0];
    for (std::size_t i = 1; i < all.size(); ++i) result = operation(result, all[i]);
    return result;
  }

  const std::shared_ptr<Shared> shared;
  const int rank;
  Shared::Inbox& own;
  std::size_t duplicates = 0;
};

// The grid as one of its processes, which is a thread, sees it.
class ThreadGrid final : public QJGrid {
 public:
  ThreadGrid(std::shared_ptr<ThreadCommunicator::Shared> group, int rank) : world(std::move(group), rank) {}
  Communicator& World() override { return world; }
  // Each process reports a host name of its own, all of which are addresses of this machine.
  std::string ProcessorName() const override { return "127.0.0." + std::to_string(world.Rank() + 1); }

 private:
  ThreadCommunicator world;
};

// Calls step(world) in each process of a grid with that many processes, in parallel.
template <typename Step>
void RunInGrid(int processes, Step step) {
  const auto group = std::make_shared<ThreadCommunicator::Shared>(processes);
  std::vector<std::jthread> threads;
  for (int rank = 0; rank < processes; ++rank) {
    threads.emplace_back([&, rank] {
      ThreadCommunicator world(group, rank);
      step(world);
    });
  }
}

}  // namespace zolt
