/*
 * Runs the worker side of a grid: one thread listens to the General and hands each request, with
 * what its client has said, to the thread of the communicator that the command names. Each of
 * these threads has its own queue and lock, so requests on one communicator run in order while
 * different communicators work side by side. The list of these threads is changed by the listening
 * thread and needs no lock. Start must have made that thread before Ended or Stop is called.
 */
#include "server/captain.h"

#include <condition_variable>
#include <cstring>
#include <list>
#include <mutex>

#include "runtime/process/memory_cache.h"
#include "server/captain_command.h"
#include "server/communicator_pool.h"
#include "server/fast_path/worker_tasks.h"
#include "server/replicas/fetch_table.h"
#include "server/serve.h"

namespace zolt {
namespace {

// How long a process that is told to end waits until the General ends the grid. Then it aborts all processes.
constexpr Milliseconds kEndPatience{5000};

}  // namespace

// A thread that runs the requests of one communicator, one after the other.
class Captain::RequestThread {
 public:
  RequestThread(InstanceState& process, std::shared_ptr<Communicator> itsMembers)
      : instance(process),
        members(std::move(itsMembers)),
        thread(instance.host.CreateThread("socketThread", [this] { return Serve(); })) {}
  // Requests that still wait are run first: Serve returns only when the queue is empty.
  ~RequestThread() {
    {
      const std::lock_guard guard(lock);
      isOver = true;
    }
    called.notify_one();
  }

  bool HasThread() const { return thread != nullptr; }

  // The previous request may not have ended here yet.
  void Take(const CaptainCommand& call, std::vector<std::byte> clientData) {
    {
      const std::lock_guard guard(lock);
      // Replayed under the lock, or Serve could take up the request before its data is there.
      requests.emplace_back(call, instance.end).client.Replay(std::move(clientData));
    }
    called.notify_one();
  }

  void Abandon() {
    const std::lock_guard guard(lock);
    // A request stays in the queue while it runs, so the last one may be the one that Serve is
    // busy with. An empty queue means that it has ended.
    if (!requests.empty()) requests.back().client.GiveUp();
  }

 private:
  // A request that this thread is processing or has yet to process.
  struct Request {
    Request(const CaptainCommand& theCall, const ShutdownSignals& end)
        : call(theCall), client(nullptr, end) {}
    const CaptainCommand call;
    ClientLink client;
  };

  Status Serve() {
    std::unique_lock guard(lock);
    for (;;) {
      while (!called.wait_for(guard, kLongWait, [this] { return isOver || !requests.empty(); })) {
        ReleaseMemoryOfThread();
      }
      if (requests.empty()) return {};
      // Stays valid without the lock: appending to a std::list moves no element, and only this
      // thread removes any.
      Request& request = requests.front();
      guard.unlock();
      if (request.call.order == CaptainCommand::kServe) {
        ServeInCaptain(instance, request.client, request.call, members);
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
  // Declared last, so that the lock and the queue exist before Serve starts to use them.
  const std::unique_ptr<QJThread> thread;
};

Captain::Captain(QJHandle& host, QJGrid& grid, const ServerOptions& options)
    : instance(host, grid, Role::Captain, options), announcement(host, *this) {}

Captain::~Captain() {
  if (thread) Stop();
}

void Captain::Stop() {
  if (Ended().Wait(kEndPatience) == QJ_E_WAIT_TIMEOUT) {
    instance.grid.World().Abort("A worker process was told to end, so the whole grid is stopped.",
                                Communicator::Outcome::Success);
  }
}

Status Captain::Start() {
  instance.fetchFromReplica = FetchFromReplica;
  RETURN_IF_FAILED(CompleteStart(instance, {}));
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
  // The General has the highest rank: in a world of 4 processes it is 3, and the Captains are 0 to
  // 2.
  const int general = world.Size() - 1;
  for (;;) {
    // The size is asked first because the client's data varies in length. If 20 bytes of it follow
    // the command, these 20 are what remains for Take.
    std::vector<std::byte> message(world.Probe(general, CaptainCommand::kTag).bytes);
    world.Receive(message, general, CaptainCommand::kTag);
    CaptainCommand call;
    std::memcpy(&call, message.data(), sizeof call);
    message.erase(message.begin(), message.begin() + sizeof call);
    switch (call.order) {
      case CaptainCommand::kServe:
      case CaptainCommand::kSendRows:
      case CaptainCommand::kReceiveTable:
        requestThreads[static_cast<std::size_t>(call.communicator)]->Take(call, std::move(message));
        break;
      case CaptainCommand::kCancel:
        requestThreads[static_cast<std::size_t>(call.communicator)]->Abandon();
        break;
      case CaptainCommand::kAddCommunicator: AddCommunicator(); break;
      case CaptainCommand::kDropCommunicator: requestThreads.pop_back(); break;
      case CaptainCommand::kRelease: instance.ReleaseUnused(); break;
      case CaptainCommand::kEnd: return {};
    }
  }
}

// Called in step with CommunicatorPool::AddCommunicator.
void Captain::AddCommunicator() {
  const std::shared_ptr<Communicator> members = instance.grid.World().Duplicate();
  std::unique_ptr<RequestThread> added;
  const Status status = Agreed(instance.grid.World(), [&] {
    added = std::make_unique<RequestThread>(instance, members);
    return added->HasThread() ? Status() : ZOLT_E_THREAD_START;
  });
  // Commands carry an index into this list, so a thread that couldn't start must not take a place
  // in it.
  if (status.Ok()) requestThreads.push_back(std::move(added));
}

}  // namespace zolt
