// The request log: one line for each request, with what the client requested, the parameters that the action
// used, and the result. Logging never affects the result of a request, and data from clients can't create
// further lines.
//
// line.h formats the lines, file.h writes the file. Actions list their parameters with request/log_items.h
// and can measure their phases with request/timing.h.
#pragma once

#include <mutex>
#include <string_view>

#include "actionlog/file.h"
#include "actionlog/line.h"

namespace zolt {

class ZoltSysLog {
 public:
  // `serverName` is the path of the server's key file.
  ZoltSysLog(const InstanceState& server, TextView serverName, std::uint16_t port);

  // Thread-safe. The first failure after a successful line is reported to the host.
  void Write(const RequestContext& ccx, Status status, std::string_view actionName);

  // Removes the file before the destructor does, unless it is to be kept: a process that is killed can't
  // remove it.
  void Withdraw();

 private:
  const InstanceState& instance;
  const LineMaker lines;

  std::mutex lock;
  LogFile file;
  bool isFailing = false;
};

}  // namespace zolt
