#include "threads/protection.h"

#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cstring>
#include <string>

#include "host/api/items.h"
#include "runtime/host/clock.h"
#include "threads/request.h"

namespace zolt {

std::uint64_t NewKey(QJHandle& host) {
  for (;;) {
    std::uint64_t key;
    std::memcpy(&key, host.NewSalt().data(), sizeof key);
    if (key != 0 && ~key != 0) return key;
  }
}

Status MakeFileName(TextView directory, std::string_view stem, Text& path) {
  constexpr int kAttempts = 10;
  std::string plain(stem);
  std::replace_if(
      plain.begin(), plain.end(), [](unsigned char byte) { return byte > 'z' || !std::isalnum(byte); }, '_');
  const auto milliseconds = static_cast<std::uint64_t>(qjzdttme() * 1000);
  for (int attempt = 1; attempt <= kAttempts; ++attempt) {
    path = Text(directory) + FromAscii("/" + plain + "." + std::to_string(milliseconds + attempt) + "." +
                                       std::to_string(getpid()) + ".ulbzolt");
    if (CreateItemStore(path).Ok()) return {};
  }
  return ZOLT_E_REQUEST_80D;
}

Status Challenge(RequestContext& ccx, const ProtectionEntry& entry, Status refusal) {
  ccx.client.Write(std::int32_t{0});
  ccx.client.Write(static_cast<std::int32_t>(entry.name.size()));
  ccx.client.WriteText(entry.name);
  std::uint64_t answer;
  RETURN_IF_FAILED(ccx.client.Read(answer));
  if (answer == entry.key || ccx.header.flags & flag::isSigned) return {};
  return ccx.journal->Report(refusal);
}

}  // namespace zolt
