// Formats a request as a line of the request log.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "request/request.h"

namespace zolt {

class LineMaker {
 public:
  LineMaker(const InstanceState& server, TextView serverName, std::uint16_t port);

  // Returns a line with its end, in the encoding of the log. For actions without a name it shows the code.
  std::string Make(const RequestContext& ccx, Status status, std::string_view actionName) const;

 private:
  Text StandardLine(const RequestContext& ccx, Status status, TextView action) const;
  Text CommonLine(const RequestContext& ccx, Status status, TextView action) const;

  const ActionLogOptions::Form form;
  const Transcoder& encoding;
  const Text name;
  const Text user;
  const std::string machine;
  const std::uint16_t port;
};

}  // namespace zolt
