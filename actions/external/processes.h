// Processes that run modules outside the server. Each process of a grid has its own, and those of one request
// share a number. They can be reused by further requests of the same client. Only the coordinator keeps track
// of that.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "engines/external/message_connection.h"
#include "host/api/programs.h"
#include "request/request.h"

namespace zolt {

// A process, which ends with this object.
class ModuleProcess {
 public:
  // Returns null if the process can't be started or doesn't respond.
  static std::unique_ptr<ModuleProcess> Start(QJHandle& host, const Text& moduleFolder);
  // Starts a module that is an executable program. It serves one request.
  static std::unique_ptr<ModuleProcess> StartProgram(QJHandle& host, const std::string& path);
  ~ModuleProcess();

  bool IsAlive() { return SendOrder(ProcessOrder::TellAlive); }
  // Returns null if the process no longer listens.
  std::unique_ptr<QJSocket> Connect() const;
  const ProcessSecret& Secret() const { return secret; }

  bool IsProgram() const { return isProgram; }
  bool Invite(std::uint16_t port);  // lets a program connect to this port
  void Kill();                      // otherwise the destructor waits for it

 private:
  ModuleProcess(std::unique_ptr<QJProgram> started, const ProcessSecret& newSecret)
      : program(std::move(started)), secret(newSecret) {}
  bool SendOrder(ProcessOrder order);

  const std::unique_ptr<QJProgram> program;
  const ProcessSecret secret;
  std::int32_t port = 0;
  bool isProgram = false;
  std::mutex streamMutex;  // serializes access to its standard input
};

// Loads a module in a separate process, before the server does. If it crashed while the server loads it, the
// system's loader would stay locked, and all later requests would wait for it. Each version is tried once.
// Fails with QJ_E_SERVICE_MISSING if the module crashes.
Status TryToLoad(QJHandle& host, const Text& folder, const Text& module, std::span<const std::byte> code);

// The running module processes of this server process.
class ModuleProcesses final : public InstanceData {
 public:
  explicit ModuleProcesses(InstanceState& instance) : server(instance) {}

  // Ends processes that have been idle for too long, in all processes of the server.
  void Housekeep() override;

  // Returns the processes that the request names, if they belong to its client and still run, or new ones.
  // Collective.
  Status Join(RequestContext& ccx, std::int32_t& number, std::shared_ptr<ModuleProcess>& process);
  // Releases the processes after a request. They end if any of them isn't sound. Collective.
  void Leave(RequestContext& ccx, std::int32_t number, bool isSound);
  // Ends the processes as soon as no request uses them. Collective.
  void End(RequestContext& ccx, std::int32_t number);

 private:
  using Clock = std::chrono::steady_clock;
  // The module process of this server process that belongs to a number.
  struct Group {
    std::int32_t number;
    std::shared_ptr<ModuleProcess> process;
    // Only in the coordinator.
    std::string owner;
    std::chrono::seconds maxIdle;
    int users = 1;
    Clock::time_point idleSince{};

    bool IsOver(Clock::time_point now) const { return users == 0 && now - idleSince >= maxIdle; }
  };

  std::vector<Group>::iterator Find(std::int32_t number);
  std::int32_t Reuse(const RequestContext& ccx);
  std::shared_ptr<ModuleProcess> Take(std::int32_t number);
  void Remove(std::int32_t number);

  InstanceState& server;
  std::mutex lock;  // never held while communicating with a process
  std::vector<Group> groups;
};

}  // namespace zolt
