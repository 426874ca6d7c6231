// The grid over MPI: a module of its own, so that a server that runs alone needs no MPI on its machine.
//
// MPI waits by turning round and round, which takes the processor from those that it waits for. So no call
// here blocks inside of it: it is posted, then tested, with pauses that grow while nothing comes.
//
// A call that fails ends all processes with a message; that is what MPI does unless it is told otherwise. Nor
// does a call throw: the others have begun it too.
#include <linux/futex.h>
#include <mpi.h>
#include <sched.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <climits>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <list>
#include <mutex>
#include <thread>
#include <vector>

#include "host/api/export.h"
#include "host/api/grid.h"

namespace zolt {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t kLargestLetter = 4096;          // bytes
constexpr std::size_t kPiece = std::size_t{8} << 20;  // bytes of a broadcast that travel together
constexpr unsigned kLastSeconds = 30;

using Clock = std::chrono::steady_clock;
using Test = std::function<bool()>;  // whether what is waited for has come

// Processes that have nothing else to do answer sooner. Many threads that wait at once need the turns: to
// sleep and to wake up is dearer for them than to yield.
constexpr auto kAwake = 150us;
constexpr int kYields = 50;
constexpr auto kLongYields = 1ms;  // others need the processor, and would have it for as long as they like
constexpr auto kShortWait = 8ms;
constexpr auto kLongWait = 100ms;  // after which, and again and again, onLongWait is called

// In proportion to the wait so far, so that it takes little longer than it must. An idle grid looks less and
// less often: to wake up is what it pays for.
Clock::duration NextSleep(Clock::duration waited) {
  return std::clamp<Clock::duration>(waited / 32, 10us, std::min<Clock::duration>(1ms + waited / 500, 20ms));
}

// Wakes a process that sleeps while it waits for messages.
class Bell {
 public:
  std::uint32_t Count() const { return state & ~kAsleep; }
  void Ring() {
    if (state.fetch_add(2) & kAsleep) syscall(SYS_futex, &state, FUTEX_WAKE, 1, nullptr, nullptr, 0);
  }
  // Until it has been rung after it was counted, or for so long. By one thread.
  void Await(std::uint32_t counted, Clock::duration longest) {
    std::uint32_t expected = counted;
    if (longest <= 0ns || !state.compare_exchange_strong(expected, counted | kAsleep)) return;
    const timespec time{longest / 1s, longest % 1s / 1ns};
    syscall(SYS_futex, &state, FUTEX_WAIT, counted | kAsleep, &time, nullptr, 0);
    state &= ~kAsleep;
  }

 private:
  static constexpr std::uint32_t kAsleep = 1;
  std::atomic<std::uint32_t> state = 0;
};

// Those of the processes on this machine lie in memory that they share.
class Bells {
 public:
  explicit Bells(MPI_Comm everybody) {
    MPI_Comm neighbours;
    MPI_Comm_split_type(everybody, MPI_COMM_TYPE_SHARED, 0, MPI_INFO_NULL, &neighbours);
    void* place;
    constexpr MPI_Aint kCacheLine = 64;  // none waits for what another one does
    MPI_Win_allocate_shared(kCacheLine, 1, MPI_INFO_NULL, neighbours, &place, &window);
    new (place) Bell;
    int rank, all, count;
    MPI_Comm_rank(everybody, &rank);
    MPI_Comm_size(everybody, &all);
    MPI_Comm_size(neighbours, &count);
    std::vector<int> ranks(static_cast<std::size_t>(count));
    MPI_Allgather(&rank, 1, MPI_INT, ranks.data(), 1, MPI_INT, neighbours);
    bells.resize(static_cast<std::size_t>(all));
    for (int i = 0; i < count; ++i) {
      MPI_Aint bytes;
      int unit;
      const auto of = static_cast<std::size_t>(ranks[static_cast<std::size_t>(i)]);
      MPI_Win_shared_query(window, i, &bytes, &unit, &bells[of]);
    }
    own = bells[static_cast<std::size_t>(rank)];
    MPI_Comm_free(&neighbours);
  }
  ~Bells() {
    own = nullptr;
    bells.clear();
    MPI_Win_free(&window);
  }
  Bells(const Bells&) = delete;
  Bells& operator=(const Bells&) = delete;

  static void Ring(int rank) {
    if (Bell* const bell = bells[static_cast<std::size_t>(rank)]) bell->Ring();
  }
  static Bell& Own() { return *own; }

 private:
  MPI_Win window;
  static inline Bell* own = nullptr;
  static inline std::vector<Bell*> bells;  // null for processes elsewhere
};

// Threads that have waited for a while sleep here, and one of them, the poller, tests for all. So a process
// with hundreds of requests whose clients are silent wakes up as often as with one.
class SharedPoll {
 public:
  void Await(const std::function<void()>& onLongWait, const Test& test, Clock::time_point start) {
    Waiter self{test, start, onLongWait ? start + kLongWait : Clock::time_point::max()};
    std::unique_lock guard(lock);
    waiters.push_back(&self);
    if (const auto now = Clock::now(); now + NextSleep(now - start) < nextPoll) Bells::Own().Ring();
    while (!self.isDone) {
      if (Clock::now() >= self.nextCall) {
        self.isCalling = true;
        if (!hasPoller) WakeNextPoller(self);
        guard.unlock();
        onLongWait();
        guard.lock();
        self.isCalling = false;
        self.nextCall = Clock::now() + kLongWait;
      } else if (!hasPoller) {
        hasPoller = true;
        PollForAll(guard, self);
        hasPoller = false;
        WakeNextPoller(self);
      } else if (onLongWait) {
        self.wake.wait_until(guard, self.nextCall);
      } else {
        self.wake.wait(guard);
      }
    }
    std::erase(waiters, &self);
    if (!hasPoller) WakeNextPoller(self);
  }

 private:
  struct Waiter {
    const Test& test;
    const Clock::time_point start;
    Clock::time_point nextCall;  // of onLongWait
    bool isCalling = false;      // it, without the lock
    bool isDone = false;
    std::condition_variable wake{};
  };

  // Until the poller has what it waits for itself, or has to call its onLongWait.
  void PollForAll(std::unique_lock<std::mutex>& guard, const Waiter& poller) {
    Bell& bell = Bells::Own();
    Clock::time_point lastRung = poller.start;
    for (std::uint32_t count = bell.Count();; count = bell.Count()) {
      Clock::time_point latest = lastRung;
      for (Waiter* const waiter : waiters) {
        if (waiter->isDone) continue;
        latest = std::max(latest, waiter->start);
        if (!waiter->test()) continue;
        waiter->isDone = true;
        waiter->wake.notify_one();
      }
      const auto now = Clock::now();
      if (poller.isDone || now >= poller.nextCall) return;
      nextPoll = std::min(now + NextSleep(now - latest), poller.nextCall);
      guard.unlock();
      bell.Await(count, nextPoll - now);
      guard.lock();
      if (bell.Count() != count) lastRung = Clock::now();  // MPI may need some tests to see what has come
    }
  }

  // As long as somebody waits, somebody polls or has been woken to do so. A thread that finds no poller and
  // can't become one, because it leaves or calls its onLongWait, must therefore pass the wake-up on: it may
  // have been meant for this thread.
  void WakeNextPoller(const Waiter& self) {
    for (Waiter* const waiter : waiters) {
      if (waiter != &self && !waiter->isDone && !waiter->isCalling) return waiter->wake.notify_one();
    }
  }

  std::mutex lock;
  std::vector<Waiter*> waiters;
  bool hasPoller = false;
  Clock::time_point nextPoll;
};

SharedPoll sharedPoll;  // of this process

// Tests until something has come, and leaves the processor to others in between. `onLongWait` may be empty.
template <typename HasCome>
void Await(const std::function<void()>& onLongWait, HasCome test) {
  const auto start = Clock::now();
  for (int yields = 1;; ++yields) {
    if (test()) return;
    sched_yield();
    const auto waited = Clock::now() - start;
    if (waited > kLongYields || (waited > kAwake && yields >= kYields)) break;
  }
  // Threads sleep 50 us longer than they want to unless they say that it matters.
  thread_local const int punctual = prctl(PR_SET_TIMERSLACK, 1000);
  (void)punctual;
  for (Clock::duration waited = Clock::now() - start; waited < kShortWait; waited = Clock::now() - start) {
    if (test()) return;
    std::this_thread::sleep_for(NextSleep(waited));
  }
  sharedPoll.Await(onLongWait, std::ref(test), start);
}

// MPI counts in int. What is longer is one element of a type of its own.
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
    if (type != MPI_BYTE) MPI_Type_free(&type);  // transfers under way keep it
  }
  Elements(const Elements&) = delete;
  Elements& operator=(const Elements&) = delete;

  int count = 1;
  MPI_Datatype type = MPI_BYTE;
};

class MpiCommunicator final : public Communicator {
 public:
  explicit MpiCommunicator(MPI_Comm parent) : messages(Copy(parent)) {
    MPI_Comm_rank(messages, &rank);
    MPI_Comm_size(messages, &size);
  }
  ~MpiCommunicator() override {
    for (const Letter& letter : letters) (void)Finish(letter.request);
    MPI_Comm_free(&messages);
    if (exchanges != MPI_COMM_NULL) MPI_Comm_free(&exchanges);
  }

  int Rank() const override { return rank; }
  int Size() const override { return size; }
  std::unique_ptr<Communicator> Duplicate() noexcept override {
    return std::make_unique<MpiCommunicator>(messages);
  }
  void Abort(std::string_view reason) override {
    std::fprintf(stderr, "Process %d: %.*s\n", rank, static_cast<int>(reason.size()), reason.data());
    MPI_Abort(MPI_COMM_WORLD, 1);
    std::_Exit(1);
  }

  void Send(Bytes data, int to, int tag) noexcept override {
    (void)Finish(BeginSend(messages, data, to, tag));
  }
  Envelope Receive(Room data, int from, int tag) noexcept override {
    return Read(Finish(PostReceive(messages, data, from, tag)));
  }
  Envelope Probe(int from, int tag) noexcept override {
    MPI_Status status;
    Await(onLongWait, [&] {
      int found;
      MPI_Iprobe(Source(from), Tag(tag), messages, &found, &status);
      return found;
    });
    return Read(status);
  }

  void Barrier() noexcept override {
    MPI_Request request;
    MPI_Ibarrier(messages, &request);
    Finish(request);
  }

  // Members pass a piece on while the next one comes.
  void Broadcast(Room data, int root) noexcept override {
    while (!data.empty()) {
      const std::size_t bytes = std::min(data.size(), kPiece);
      MPI_Request request;
      MPI_Ibcast(data.data(), static_cast<int>(bytes), MPI_BYTE, root, messages, &request);
      Finish(request);
      data = data.subspan(bytes);
    }
  }

  void AllToAll(std::span<const Bytes> out, std::span<const Room> in) noexcept override {
    if (exchanges == MPI_COMM_NULL) exchanges = Copy(messages);
    const auto own = static_cast<std::size_t>(rank);
    std::vector<MPI_Request> requests;
    for (std::size_t i = 1; i < in.size(); ++i) {
      const std::size_t from = (own + i) % in.size();
      if (!in[from].empty()) requests.push_back(PostReceive(exchanges, in[from], static_cast<int>(from), 0));
    }
    for (std::size_t i = 1; i < out.size(); ++i) {
      const std::size_t to = (own + out.size() - i) % out.size();
      if (!out[to].empty()) requests.push_back(BeginSend(exchanges, out[to], static_cast<int>(to), 0));
    }
    std::copy_n(out[own].data(), out[own].size(), in[own].data());
    Await(onLongWait, [&] {
      int done;
      MPI_Testall(static_cast<int>(requests.size()), requests.data(), &done, MPI_STATUSES_IGNORE);
      return done;
    });
  }

  std::int64_t Sum(std::int64_t mine) noexcept override { return Combine(mine, MPI_SUM); }
  std::int64_t Minimum(std::int64_t mine) noexcept override { return Combine(mine, MPI_MIN); }
  std::int64_t Maximum(std::int64_t mine) noexcept override { return Combine(mine, MPI_MAX); }

 private:
  struct Letter {
    std::vector<std::byte> data;
    MPI_Request request;
  };

  static int Source(int from) { return from == kAnySource ? MPI_ANY_SOURCE : from; }
  static int Tag(int tag) { return tag == kAnyTag ? MPI_ANY_TAG : tag; }

  MPI_Status Finish(MPI_Request request) const {
    MPI_Status status;
    Await(onLongWait, [&] {
      int done;
      MPI_Test(&request, &done, &status);
      return done;
    });
    return status;
  }

  MPI_Comm Copy(MPI_Comm parent) const {
    MPI_Comm copy;
    MPI_Request request;
    MPI_Comm_idup(parent, &copy, &request);
    Finish(request);
    return copy;
  }

  // A copy of a small message travels while the sender goes on: its receiver may be busy or asleep.
  MPI_Request BeginSend(MPI_Comm group, Bytes data, int to, int tag) {
    if (data.size() > kLargestLetter) return PostSend(group, data, to, tag);
    const std::lock_guard guard(letterLock);
    letters.remove_if([](Letter& letter) {
      int done;
      MPI_Test(&letter.request, &done, MPI_STATUS_IGNORE);
      return done;
    });
    Letter& letter = letters.emplace_back(Letter{{data.begin(), data.end()}, MPI_REQUEST_NULL});
    letter.request = PostSend(group, letter.data, to, tag);
    return MPI_REQUEST_NULL;
  }

  static MPI_Request PostSend(MPI_Comm group, Bytes data, int to, int tag) {
    const Elements elements(data.size());
    MPI_Request request;
    MPI_Isend(data.data(), elements.count, elements.type, to, tag, group, &request);
    Bells::Ring(to);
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

  std::int64_t Combine(std::int64_t mine, MPI_Op operation) {
    MPI_Request request;
    MPI_Iallreduce(MPI_IN_PLACE, &mine, 1, MPI_INT64_T, operation, messages, &request);
    Finish(request);
    return mine;
  }

  MPI_Comm messages;
  // No caller's message gets between ours. Made with the first exchange: many requests have none.
  MPI_Comm exchanges = MPI_COMM_NULL;
  int rank, size;
  std::mutex letterLock;
  std::list<Letter> letters;
};

class MpiGrid final : public QJGrid {
 public:
  // MPI ends when all processes do. One that hangs must not keep the others: the alarm ends this process, and
  // mpiexec all of them.
  ~MpiGrid() override { alarm(kLastSeconds); }

  Communicator& World() override { return world; }

  std::string ProcessorName() const override {
    std::array<char, MPI_MAX_PROCESSOR_NAME> name;
    int length;
    MPI_Get_processor_name(name.data(), &length);
    return {name.data(), static_cast<std::size_t>(length)};
  }

 private:
  struct Session {
    Session() {
      int threads;
      MPI_Init_thread(nullptr, nullptr, MPI_THREAD_MULTIPLE, &threads);
      if (threads == MPI_THREAD_MULTIPLE) return;
      std::fputs("This MPI can't be used by several threads.\n", stderr);
      MPI_Abort(MPI_COMM_WORLD, 1);
    }
    ~Session() {
      MPI_Finalize();
      alarm(0);
    }
  };

  // The last process talks to people and clients. They look for it where they have called mpiexec, which
  // starts its first one there.
  struct Order {
    Order() {
      int rank, size;
      MPI_Comm_rank(MPI_COMM_WORLD, &rank);
      MPI_Comm_size(MPI_COMM_WORLD, &size);
      MPI_Comm_split(MPI_COMM_WORLD, 0, rank == 0 ? size : rank, &members);
    }
    ~Order() { MPI_Comm_free(&members); }
    Order(const Order&) = delete;
    Order& operator=(const Order&) = delete;

    MPI_Comm members;
  };

  const Session session;  // outlives the communicators
  const Order order;
  const Bells bells{order.members};
  MpiCommunicator world{order.members};
};

}  // namespace

ZOLT_EXPORT QJGrid* JoinMpi() { return std::make_unique<MpiGrid>().release(); }

}  // namespace zolt
