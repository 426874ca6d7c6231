// The action log: a line for each request that the server has answered, with what the client asked for, what
// the action made of it and how it ended. Logging never changes how a request ends, and whatever clients send
// stays within the line of its own request.
//
// line.h makes the line, file.h keeps the file. Actions list their parameters with items.h and may time their
// phases with timing.h.
#pragma once

#include <mutex>
#include <string_view>

#include "actionlog/file.h"
#include "actionlog/line.h"

namespace zolt {

class ZoltSysLog {
 public:
  // Of a server that is known by this name, the path of a file, and answers at this port.
  ZoltSysLog(const InstanceState& server, TextView serverName, std::uint16_t port);

  // From any thread. The first line that can't be written after others could is reported to the host.
  void Write(const RequestContext& ccx, Status status, std::string_view actionName);

  // Removes the file before the time, unless it is to be kept: who is killed removes nothing.
  void Withdraw();

 private:
  const InstanceState& instance;
  const LineMaker lines;

  std::mutex lock;
  LogFile file;
  bool isFailing = false;
};

}  // namespace zolt
