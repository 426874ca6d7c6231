#include "threads/forced_failure.h"

#include <fstream>

#include "host/api/files.h"

namespace zolt {

void ForceFailure(const QJHandle& host, Communicator& members) {
  members.onAgreement = nullptr;
  NamedValue file;
  if (host.GetNamedValue(U"OSENV.ZOLT_FORCE_FAILURE", file).Failed()) return;
  int rank, step;
  std::uint32_t code;
  if (!(std::ifstream(ToSystemPath(std::get<Text>(file))) >> rank >> step >> code)) return;
  if (rank != members.Rank()) return;
  members.onAgreement = [step, code](Status mine) mutable { return --step == 0 ? Status(code) : mine; };
}

}  // namespace zolt
