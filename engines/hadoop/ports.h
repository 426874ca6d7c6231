// Where clients find Hadoop who speak with it themselves.
#pragma once

#include <mutex>
#include <optional>

#include "engines/hadoop/commands.h"
#include "request/request.h"

namespace zolt {

class HadoopPortsFound final : public KeptState {
 public:
  explicit HadoopPortsFound(InstanceState&) {}

  // Asks the helper when somebody wants to know for the first time. Zeros where there is no Hadoop.
  HadoopPorts Find(RequestContext& ccx);
  void Forget();  // after the settings have changed

 private:
  std::mutex hadoopLock;
  std::optional<HadoopPorts> ports;
};

}  // namespace zolt
