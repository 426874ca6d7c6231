// The read replica beside this process.
#pragma once

#include <memory>
#include <mutex>

#include "host/api/programs.h"
#include "request/children.h"
#include "server/children/set_up.h"

namespace zolt {

class OwnChild final : public KeptState {
 public:
  explicit OwnChild(InstanceState& instance) : server(instance), replicas(instance.Kept<Children>()) {}
  ~OwnChild() override { End(); }

  // Starts the replica and returns when it is ready.
  Status Start(const SetUpOfChild& setUp);
  void End();

  std::uint16_t Port() const { return port; }
  const std::array<ProtectionEntry, 3>& Rights() const { return rights; }

 private:
  Status SendSetUp(const SetUpOfChild& setUp);
  Status Watch();

  InstanceState& server;
  Children& replicas;
  std::uint16_t port = 0;
  std::array<ProtectionEntry, 3> rights;
  std::mutex lock;
  std::unique_ptr<QJProgram> program;  // null when the replica has ended
  std::unique_ptr<QJThread> watcher;
};

// Starts the replicas of all processes unless they are running. Collective.
Status StartChildren(RequestContext& ccx);

}  // namespace zolt
