// Processes beside the server that run modules. Each process of a grid has its own, and those that have been
// started for one request have a number together. They may wait for further requests of the same client,
// which only the process that talks to clients keeps count of.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "engines/external/message_line.h"
#include "host/api/programs.h"
#include "request/request.h"

namespace zolt {

// It ends with this object.
class ModuleProcess {
 public:
  // Null when it can't be started or doesn't answer.
  static std::unique_ptr<ModuleProcess> Start(QJHandle& host, const Text& moduleFolder);
  // A module that is a program of its own. It serves one request.
  static std::unique_ptr<ModuleProcess> StartProgram(QJHandle& host, const std::string& path);
  ~ModuleProcess();

  bool IsAlive() { return Tell(ProcessOrder::TellAlive); }
  // Null when it doesn't listen any more.
  std::unique_ptr<QJSocket> Connect() const;
  const ProcessSecret& Secret() const { return secret; }

  bool IsProgram() const { return isProgram; }
  bool Invite(std::uint16_t port);  // a program, which then comes there
  void Kill();                      // or it would be waited for

 private:
  ModuleProcess(std::unique_ptr<QJProgram> started, const ProcessSecret& itsSecret)
      : program(std::move(started)), secret(itsSecret) {}
  bool Tell(ProcessOrder order);

  const std::unique_ptr<QJProgram> program;
  const ProcessSecret secret;
  std::int32_t port = 0;
  bool isProgram = false;
  std::mutex talking;  // on its standard input
};

class ModuleProcesses final : public KeptState {
 public:
  explicit ModuleProcesses(InstanceState& instance) : server(instance) {}

  // Ends those that have waited long enough, in all processes of the server.
  void Housekeep() override;

  // For a request: those that it names, if they are its client's and still there, or new ones. Collective.
  Status Join(RequestContext& ccx, std::int32_t& number, std::shared_ptr<ModuleProcess>& process);
  // The request needs them no more. Who has seen one fail lets all go. Collective.
  void Leave(RequestContext& ccx, std::int32_t number, bool isSound);
  // As soon as no request needs them. Collective.
  void End(RequestContext& ccx, std::int32_t number);

 private:
  using Clock = std::chrono::steady_clock;
  struct Group {
    std::int32_t number;
    std::shared_ptr<ModuleProcess> process;
    // Where clients are answered.
    std::string owner;
    std::chrono::seconds patience;
    int users = 1;
    Clock::time_point idleSince{};

    bool IsOver(Clock::time_point now) const { return users == 0 && now - idleSince >= patience; }
  };

  std::vector<Group>::iterator Find(std::int32_t number);
  std::int32_t Reuse(const RequestContext& ccx);
  std::shared_ptr<ModuleProcess> Take(std::int32_t number);
  void Forget(std::int32_t number);

  InstanceState& server;
  std::mutex lock;  // never held while a process is spoken to
  std::vector<Group> groups;
};

}  // namespace zolt
