#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <vector>

#include "host/api/grid.h"

namespace zolt {
namespace {

// A process may send to itself before it receives, so messages are kept.
class LocalCommunicator final : public Communicator {
 public:
  int Rank() const override { return 0; }
  int Size() const override { return 1; }
  std::unique_ptr<Communicator> Duplicate() override { return std::make_unique<LocalCommunicator>(); }

  void Barrier() override {}
  void Broadcast(std::span<std::byte>, int) override {}

  void Send(std::span<const std::byte> data, int, int tag) override {
    messages.push_back({tag, {data.begin(), data.end()}});
  }

  void Receive(std::span<std::byte> data, int, int tag) override {
    const auto message = Find(tag);
    std::copy(message->data.begin(), message->data.end(), data.begin());
    messages.erase(message);
  }

  Envelope Probe(int, int tag) override {
    const auto message = Find(tag);
    return {0, message->tag, message->data.size()};
  }

  void AllReduce(std::span<std::byte>, std::size_t, const Merge&) override {}
  void Reduce(std::span<std::byte>, std::size_t, const Merge&, int) override {}

  void AllGather(std::span<const std::byte> mine, std::span<std::byte> all) override {
    std::copy(mine.begin(), mine.end(), all.begin());
  }

  void AllToAll(std::span<const std::byte> out, std::span<const std::size_t>, std::span<std::byte> in,
                std::span<const std::size_t>) override {
    std::copy(out.begin(), out.end(), in.begin());
  }

  std::int64_t Sum(std::int64_t mine) override { return mine; }
  std::int64_t Minimum(std::int64_t mine) override { return mine; }
  std::int64_t Maximum(std::int64_t mine) override { return mine; }

 private:
  struct Message {
    int tag;
    std::vector<std::byte> data;
  };

  // Nobody else can send what is missing: waiting for it would be for ever.
  std::deque<Message>::iterator Find(int tag) {
    const auto found = std::find_if(messages.begin(), messages.end(), [tag](const Message& message) {
      return tag == kAnyTag || message.tag == tag;
    });
    if (found == messages.end()) std::abort();
    return found;
  }

  std::deque<Message> messages;
};

class LocalGrid final : public QJGrid {
 public:
  Communicator& World() override { return world; }

  std::string ProcessorName() const override {
    char name[64] = {};
    return gethostname(name, sizeof(name) - 1) == 0 ? name : "localhost";
  }

  void Abort(int code, std::string_view reason) override {
    std::fprintf(stderr, "%.*s\n", static_cast<int>(reason.size()), reason.data());
    std::_Exit(code);
  }

 private:
  LocalCommunicator world;
};

}  // namespace

std::unique_ptr<QJGrid> CreateLocalGrid() { return std::make_unique<LocalGrid>(); }

}  // namespace zolt
