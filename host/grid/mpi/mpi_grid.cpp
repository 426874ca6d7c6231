// The grid over MPI. It is a separate module, so that servers with a single process need no MPI.
//
// MPI waits actively, which takes processor time from the processes that it waits for. Therefore no call here
// blocks inside MPI: operations are started, then tested with increasing pauses.
//
// A failed call aborts all processes with a message, which is the default of MPI. No call throws, because the
// other processes have already begun it.
#include <mpi.h>
#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <list>
#include <mutex>
#include <numeric>
#include <optional>
#include <vector>

#include "host/api/export.h"
#include "host/api/grid.h"
#include "host/grid/mpi/start.h"
#include "host/grid/mpi/waiting.h"

namespace zolt {
namespace {

constexpr std::size_t kMaxBuffered = 4000;            // in bytes; MPI sends such messages in one step
constexpr std::size_t kChunk = std::size_t{8} << 20;  // bytes of a broadcast that are forwarded together
// Up to this number of members each one sends directly to all others, which avoids forwarding.
constexpr int kFewMembers = 16;
constexpr unsigned kLastSeconds = 30;

// The element type and count with which MPI transfers a number of bytes. Counts are ints, so longer data is
// one element of a derived type.
class Elements {
 public:
  explicit Elements(std::size_t bytes) {
    if (bytes <= INT_MAX) {
      count = static_cast<int>(bytes);
      return;
    }
    constexpr std::size_t kBlock = std::size_t{1} << 30;
    MPI_Datatype block, blocks;
    MPI_Type_contiguous(kBlock, MPI_BYTE, &block);
    MPI_Type_contiguous(static_cast<int>(bytes / kBlock), block, &blocks);
    const std::array lengths{1, static_cast<int>(bytes % kBlock)};
    const std::array places{MPI_Aint{0}, static_cast<MPI_Aint>(bytes / kBlock * kBlock)};
    const std::array types{blocks, MPI_BYTE};
    MPI_Type_create_struct(2, lengths.data(), places.data(), types.data(), &type);
    MPI_Type_commit(&type);
    MPI_Type_free(&blocks);
    MPI_Type_free(&block);
  }
  ~Elements() {
    if (type != MPI_BYTE) MPI_Type_free(&type);  // pending transfers keep it
  }
  Elements(const Elements&) = delete;
  Elements& operator=(const Elements&) = delete;

  int count = 1;
  MPI_Datatype type = MPI_BYTE;
};

class MpiCommunicator final : public Communicator {
 public:
  MpiCommunicator(MPI_Comm parent, WaitTopic its)
      : topic(its), messages(Copy(parent)), exchanges(Copy(messages)) {
    MPI_Comm_rank(messages, &rank);
    MPI_Comm_size(messages, &size);
  }
  ~MpiCommunicator() override {
    for (const BufferedMessage& message : buffered) (void)Finish(message.request);
    MPI_Comm_free(&messages);
    MPI_Comm_free(&exchanges);
  }

  int Rank() const override { return rank; }
  int Size() const override { return size; }
  std::unique_ptr<Communicator> Duplicate() noexcept override {
    return std::make_unique<MpiCommunicator>(messages, kRunningRequests);
  }
  void Abort(std::string_view reason, Outcome outcome) override {
    std::fprintf(stderr, "Process %d: %.*s\n", rank, static_cast<int>(reason.size()), reason.data());
    const int code = outcome == Outcome::Success ? 0 : 1;
    MPI_Abort(MPI_COMM_WORLD, code);
    std::_Exit(code);
  }

  void Send(Bytes data, int to, int tag) noexcept override {
    (void)Finish(BeginSend(messages, data, to, tag));
  }
  Envelope Receive(Room data, int from, int tag) noexcept override {
    return Read(Finish(PostReceive(messages, data, from, tag), ArrivalOf(data)));
  }
  Envelope Probe(int from, int tag) noexcept override {
    MPI_Status status;
    Await(topic, Arrival::WakesUp, onLongWait, [&] {
      int found;
      MPI_Iprobe(Source(from), Tag(tag), messages, &found, &status);
      return found;
    });
    return Read(status);
  }

  void Barrier() noexcept override {
    if (size <= kFewMembers) return void(ExchangeDirectly(0));
    MPI_Request request;
    MPI_Ibarrier(messages, &request);
    Finish(request);
  }

  // Members forward a part of the data while they receive the next one.
  void Broadcast(Room data, int root) noexcept override {
    if (size <= kFewMembers && data.size() <= kMaxBuffered) return BroadcastDirectly(root, data);
    while (!data.empty()) {
      const std::size_t bytes = std::min(data.size(), kChunk);
      MPI_Request request;
      MPI_Ibcast(data.data(), static_cast<int>(bytes), MPI_BYTE, root, messages, &request);
      Finish(request);
      data = data.subspan(bytes);
    }
  }

  void AllToAll(std::span<const Bytes> out, std::span<const Room> in) noexcept override {
    const auto own = static_cast<std::size_t>(rank), members = static_cast<std::size_t>(size);
    std::vector<MPI_Request> requests;
    Arrival arrival = Arrival::WakesUp;
    const auto add = [&](MPI_Request request, Bytes data) {
      requests.push_back(request);
      if (ArrivalOf(data) == Arrival::Polled) arrival = Arrival::Fetched;
    };
    for (std::size_t i = 1; i < members; ++i) {
      const std::size_t from = (own + i) % members;
      for (std::size_t k = from; k < in.size(); k += members) {
        if (!in[k].empty()) add(PostReceive(exchanges, in[k], static_cast<int>(from), 0), in[k]);
      }
    }
    const auto receives = static_cast<int>(requests.size());
    const bool fetches = arrival == Arrival::Fetched;
    for (std::size_t i = 1; i < members; ++i) {
      const std::size_t to = (own + members - i) % members;
      for (std::size_t k = to; k < out.size(); k += members) {
        if (!out[k].empty()) add(BeginSend(exchanges, out[k], static_cast<int>(to), 0), out[k]);
      }
    }
    for (std::size_t k = own; k < std::min(out.size(), in.size()); k += members) {
      std::ranges::copy(out[k], in[k].data());
    }
    if (fetches && Wakeups::AreAllHere()) {  // senders wait for the message that their parts have been read
      FinishAll(requests.data(), receives, arrival);
      for (int i = 1; i < size; ++i) Wakeups::WakeUp((rank + i) % size, topic);
    }
    FinishAll(requests.data(), static_cast<int>(requests.size()), arrival);
  }

  std::int64_t Sum(std::int64_t mine) noexcept override { return Combine(mine, MPI_SUM, std::plus()); }
  std::int64_t Minimum(std::int64_t mine) noexcept override {
    return Combine(mine, MPI_MIN, [](auto one, auto other) { return std::min(one, other); });
  }
  std::int64_t Maximum(std::int64_t mine) noexcept override {
    return Combine(mine, MPI_MAX, [](auto one, auto other) { return std::max(one, other); });
  }

 private:
  // Copy of a small message, which exists until it has been sent.
  struct BufferedMessage {
    std::vector<std::byte> data;
    MPI_Request request;
  };

  static int Source(int from) { return from == kAnySource ? MPI_ANY_SOURCE : from; }
  static int Tag(int tag) { return tag == kAnyTag ? MPI_ANY_TAG : tag; }

  // For messages between two members.
  static Arrival ArrivalOf(Bytes data) {
    return data.size() > kMaxBuffered ? Arrival::Polled : Arrival::WakesUp;
  }

  MPI_Status Finish(MPI_Request request, Arrival arrival = Arrival::Polled) const {
    MPI_Status status;
    Await(topic, arrival, onLongWait, [&] {
      int done;
      MPI_Test(&request, &done, &status);
      return done;
    });
    return status;
  }

  void FinishAll(MPI_Request* requests, int count, Arrival arrival) const {
    Await(topic, arrival, onLongWait, [&] {
      int done;
      MPI_Testall(count, requests, &done, MPI_STATUSES_IGNORE);
      return done;
    });
  }

  MPI_Comm Copy(MPI_Comm parent) const {
    MPI_Comm copy;
    MPI_Request request;
    MPI_Comm_idup(parent, &copy, &request);
    Finish(request);
    return copy;
  }

  // Small messages are copied, so that the sender can continue while the receiver is busy or asleep.
  MPI_Request BeginSend(MPI_Comm group, Bytes data, int to, int tag) {
    if (data.size() > kMaxBuffered) return PostSend(group, data, to, tag);
    const std::lock_guard guard(bufferLock);
    buffered.remove_if([](BufferedMessage& message) {
      int done;
      MPI_Test(&message.request, &done, MPI_STATUS_IGNORE);
      return done;
    });
    BufferedMessage& message =
        buffered.emplace_back(BufferedMessage{{data.begin(), data.end()}, MPI_REQUEST_NULL});
    message.request = PostSend(group, message.data, to, tag);
    return MPI_REQUEST_NULL;
  }

  MPI_Request PostSend(MPI_Comm group, Bytes data, int to, int tag) const {
    const Elements elements(data.size());
    MPI_Request request;
    MPI_Isend(data.data(), elements.count, elements.type, to, tag, group, &request);
    Wakeups::WakeUp(to, topic);
    return request;
  }
  static MPI_Request PostReceive(MPI_Comm group, Room data, int from, int tag) {
    const Elements elements(data.size());
    MPI_Request request;
    MPI_Irecv(data.data(), elements.count, elements.type, Source(from), Tag(tag), group, &request);
    return request;
  }

  static Envelope Read(MPI_Status status) {
    MPI_Count bytes;
    MPI_Get_elements_x(&status, MPI_BYTE, &bytes);
    return {status.MPI_SOURCE, status.MPI_TAG, static_cast<std::size_t>(bytes)};
  }

  void BroadcastDirectly(int root, Room data) {
    if (data.empty()) return;
    if (rank != root) return void(Finish(PostReceive(exchanges, data, root, 0), Arrival::WakesUp));
    for (int to = 0; to < size; ++to) {
      if (to != rank) (void)BeginSend(exchanges, data, to, 0);
    }
  }

  std::array<std::int64_t, kFewMembers> ExchangeDirectly(std::int64_t mine) {
    std::array<std::int64_t, kFewMembers> all;
    std::array<MPI_Request, kFewMembers> requests;
    const Room room = std::as_writable_bytes(std::span(all));
    constexpr std::size_t kBytes = sizeof mine;
    for (int i = 0; i < size; ++i) {
      const auto from = static_cast<std::size_t>(i);
      requests[from] =
          i == rank ? MPI_REQUEST_NULL : PostReceive(exchanges, room.subspan(from * kBytes, kBytes), i, 0);
    }
    for (int step = 1; step < size; ++step) {  // avoids that all send to the same process first
      (void)BeginSend(exchanges, std::as_bytes(std::span(&mine, 1)), (rank + step) % size, 0);
    }
    all[static_cast<std::size_t>(rank)] = mine;
    FinishAll(requests.data(), size, Arrival::WakesUp);
    return all;
  }

  template <typename Choose>
  std::int64_t Combine(std::int64_t mine, MPI_Op operation, Choose choose) {
    if (size <= kFewMembers) {
      const auto all = ExchangeDirectly(mine);
      return std::accumulate(all.begin() + 1, all.begin() + size, all[0], choose);
    }
    MPI_Request request;
    MPI_Iallreduce(MPI_IN_PLACE, &mine, 1, MPI_INT64_T, operation, messages, &request);
    Finish(request);
    return mine;
  }

  const WaitTopic topic;
  MPI_Comm messages;
  MPI_Comm exchanges;  // separate, so that messages of callers can't interfere
  int rank, size;
  std::mutex bufferLock;
  std::list<BufferedMessage> buffered;
};

class MpiGrid final : public QJGrid {
 public:
  MpiGrid() { start.reset(); }
  // MPI ends when all processes do. If one hangs, the alarm ends this process, and mpiexec then ends the
  // others.
  ~MpiGrid() override { alarm(kLastSeconds); }

  Communicator& World() override { return world; }

  std::string ProcessorName() const override {
    std::array<char, MPI_MAX_PROCESSOR_NAME> name;
    int length;
    MPI_Get_processor_name(name.data(), &length);
    return {name.data(), static_cast<std::size_t>(length)};
  }

 private:
  // Initializes MPI, and finalizes it at the end.
  struct Session {
    Session() {
      UseAllProcessors();
      int threads;
      MPI_Init_thread(nullptr, nullptr, MPI_THREAD_MULTIPLE, &threads);
      if (threads == MPI_THREAD_MULTIPLE) return;
      std::fputs("This installation of MPI doesn't support several threads.\n", stderr);
      MPI_Abort(MPI_COMM_WORLD, 1);
    }
    ~Session() {
      MPI_Finalize();
      alarm(0);
    }
  };

  // The last process communicates with users and clients. Users expect it on the machine where they have
  // called mpiexec, which starts its first process there. So the first process becomes the last.
  struct RankOrder {
    RankOrder() {
      int rank, size;
      MPI_Comm_rank(MPI_COMM_WORLD, &rank);
      MPI_Comm_size(MPI_COMM_WORLD, &size);
      MPI_Comm_split(MPI_COMM_WORLD, 0, rank == 0 ? size : rank, &members);
    }
    ~RankOrder() { MPI_Comm_free(&members); }
    RankOrder(const RankOrder&) = delete;
    RankOrder& operator=(const RankOrder&) = delete;

    MPI_Comm members;
  };

  std::optional<SlowStartHint> start{std::in_place};
  // Exists until the end, because MPI would wait for a lost machine there, too.
  MachineDatagrams datagrams{EndGridWithout};
  const Session session;  // must outlive the communicators
  const RankOrder order;
  const Wakeups wakeups{order.members, datagrams};
  MpiCommunicator world{order.members, kNewRequests};
};

}  // namespace

ZOLT_EXPORT QJGrid* JoinMpi() { return std::make_unique<MpiGrid>().release(); }

}  // namespace zolt
