#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <span>

#include "runtime/varlist/blob.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const auto list = zolt::zqjvCreateVarListFromBlob(std::as_bytes(std::span(data, size)));
  if (!list) return 0;
  // A list that could be read can be written and read again.
  const auto again = zolt::zqjvCreateVarListFromBlob(zolt::zqjvCreateBlobFromVarList(*list));
  if (!again || again->size() != list->size()) std::abort();
  for (const zolt::qjVar& var : *list) {
    if (list->FindName(var.name) == nullptr) std::abort();
  }
  return 0;
}
