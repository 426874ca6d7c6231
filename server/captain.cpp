#include "server/captain.h"

#include <condition_variable>
#include <cstring>
#include <list>
#include <mutex>

#include "runtime/process/heap.h"
#include "server/call.h"
#include "server/children/return.h"
#include "server/fast_path/worker_tasks.h"
#include "server/lines.h"
#include "server/serve.h"

namespace zolt {
namespace {

// How long a process that is told to end waits for the others. Then it aborts them.
constexpr Milliseconds kEndPatience{5000};

}  // namespace

// A thread that runs the requests of one communicator, one after the other.
class Captain::RequestThread {
 public:
  RequestThread(InstanceState& process, std::shared_ptr<Communicator> line)
      : instance(process),
        members(std::move(line)),
        thread(instance.host.CreateThread("socketThread", [this] { return Serve(); })) {}
  ~RequestThread() {
    {
      const std::lock_guard guard(lock);
      isOver = true;
    }
    called.notify_one();
  }

  bool HasThread() const { return thread != nullptr; }

  // The previous request may not have ended here yet.
  void Take(const Call& call, std::vector<std::byte> heard) {
    {
      const std::lock_guard guard(lock);
      requests.emplace_back(call, instance.end).client.Repeat(std::move(heard));
    }
    called.notify_one();
  }

  void Abandon() {
    const std::lock_guard guard(lock);
    if (!requests.empty()) requests.back().client.GiveUp();
  }

 private:
  struct Request {
    Request(const Call& theCall, const EndOfService& end) : call(theCall), client(nullptr, end) {}
    const Call call;
    ClientLink client;
  };

  Status Serve() {
    std::unique_lock guard(lock);
    for (;;) {
      while (!called.wait_for(guard, kLongWait, [this] { return isOver || !requests.empty(); })) {
        GiveBackMemoryOfThread();
      }
      if (requests.empty()) return {};
      Request& request = requests.front();
      guard.unlock();
      if (request.call.order == Call::kServe) {
        Follow(instance, request.client, request.call, members);
      } else {
        RunWorkerTask(instance, request.call, *members);
      }
      guard.lock();
      requests.pop_front();
    }
  }

  InstanceState& instance;
  const std::shared_ptr<Communicator> members;
  std::mutex lock;
  std::condition_variable called;
  std::list<Request> requests;
  bool isOver = false;
  const std::unique_ptr<QJThread> thread;
};

Captain::Captain(QJHandle& host, QJGrid& grid, const ServerOptions& options)
    : instance(host, grid, Role::Captain, options), announcement(host, *this) {}

Captain::~Captain() {
  if (thread) Stop();
}

void Captain::Stop() {
  if (Ended().Wait(kEndPatience) == QJ_E_WAIT_TIMEOUT) {
    instance.grid.World().Abort("Told to end, but the others go on.", Communicator::Outcome::Success);
  }
}

Status Captain::Start() {
  instance.bringBack = BringBack;
  RETURN_IF_FAILED(Assemble(instance, {}));
  thread = instance.host.CreateThread("mpiThread", [this] {
    const Status status = Attempt([this] { return Listen(); });
    if (status.Failed()) instance.grid.World().Abort(GetMessageText(status));
    requestThreads.clear();
    return status;
  });
  if (!thread) instance.grid.World().Abort(GetMessageText(ZOLT_E_THREAD_START));
  return {};
}

Status Captain::Listen() {
  Communicator& world = instance.grid.World();
  const int general = world.Size() - 1;
  for (;;) {
    std::vector<std::byte> message(world.Probe(general, Call::kTag).bytes);
    world.Receive(message, general, Call::kTag);
    Call call;
    std::memcpy(&call, message.data(), sizeof call);
    message.erase(message.begin(), message.begin() + sizeof call);
    switch (call.order) {
      case Call::kServe:
      case Call::kGiveRows:
      case Call::kTakeTable:
        requestThreads[static_cast<std::size_t>(call.line)]->Take(call, std::move(message));
        break;
      case Call::kAbandon: requestThreads[static_cast<std::size_t>(call.line)]->Abandon(); break;
      case Call::kAddLine: AddLine(); break;
      case Call::kDropLine: requestThreads.pop_back(); break;
      case Call::kGiveBack: instance.GiveBack(); break;
      case Call::kEnd: return {};
    }
  }
}

// Called in step with Lines::AddLine.
void Captain::AddLine() {
  const std::shared_ptr<Communicator> members = instance.grid.World().Duplicate();
  std::unique_ptr<RequestThread> line;
  const Status status = Agreed(instance.grid.World(), [&] {
    line = std::make_unique<RequestThread>(instance, members);
    return line->HasThread() ? Status() : ZOLT_E_THREAD_START;
  });
  if (status.Ok()) requestThreads.push_back(std::move(line));
}

}  // namespace zolt
