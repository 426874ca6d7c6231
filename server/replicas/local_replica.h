// The read replica beside this process.
#pragma once

#include <memory>
#include <mutex>

#include "host/api/programs.h"
#include "request/replicas.h"
#include "server/replicas/set_up.h"

namespace zolt {

class LocalReplica final : public InstanceData {
 public:
  explicit LocalReplica(InstanceState& instance)
      : server(instance), replicas(instance.Data<ReadReplicas>()) {}
  ~LocalReplica() override { End(); }

  // Starts the replica and returns when it is ready.
  Status Start(const ReplicaSetUp& setUp);
  void End();

  std::uint16_t Port() const { return port; }
  const std::array<ProtectionEntry, 3>& Rights() const { return rights; }

 private:
  Status SendSetUp(const ReplicaSetUp& setUp);
  Status Watch();

  InstanceState& server;
  ReadReplicas& replicas;
  std::uint16_t port = 0;
  std::array<ProtectionEntry, 3> rights;
  std::mutex lock;
  std::unique_ptr<QJProgram> program;  // null when the replica has ended
  std::unique_ptr<QJThread> watcher;
};

// Starts the replicas of all processes unless they are running. Collective.
Status StartReplicas(RequestContext& ccx);

}  // namespace zolt
