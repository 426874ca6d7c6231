// Caches the ports of Hadoop for clients that access it themselves.
#pragma once

#include <mutex>
#include <optional>

#include "engines/hadoop/commands.h"
#include "request/request.h"

namespace zolt {

class HadoopPortCache final : public InstanceData {
 public:
  explicit HadoopPortCache(InstanceState&) {}

  // Queries the helper on the first call. Returns zeros without Hadoop.
  HadoopPorts Find(RequestContext& ccx);
  void Forget();  // to be called after settings have changed

 private:
  std::mutex hadoopLock;
  std::optional<HadoopPorts> ports;
};

}  // namespace zolt
