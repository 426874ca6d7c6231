// Rights and how clients prove them. A right is a key, and the key lies in an item store whose path everybody
// may know: who can read the file may use the right. The server names the file, the client answers with the
// key.
#pragma once

#include <cstdint>
#include <string_view>

#include "host/api/kernel.h"
#include "host/api/status.h"
#include "host/api/text.h"

namespace zolt {

class RequestContext;

struct ProtectionEntry {
  Text name;  // of the item store
  std::uint64_t key = 0;
};

// From the system's random source; neither 0 nor all ones, which stand for no key.
std::uint64_t NewKey(QJHandle& host);

// Creates an empty item store, for its owner alone, under a name that nobody has: the directory, the stem
// with all but letters and digits replaced, the time and the process.
Status MakeFileName(TextView directory, std::string_view stem, Text& path);

// Asks the client for the key. A signed request has proved its rights already.
Status Challenge(RequestContext& ccx, const ProtectionEntry& entry, Status refusal);

}  // namespace zolt
