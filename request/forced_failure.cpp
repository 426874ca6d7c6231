/*
 * Installs a callback that replaces one status in the process whose rank the file names.
 */
#include "request/forced_failure.h"

#include <fstream>
#include <new>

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
  members.onAgreement = [step, code](Status mine) mutable {
    // With step 2, the first call returns `mine` and the second fails; later ones pass, as the
    // counter is then negative.
    if (--step != 0) return mine;
    return code == 0 ? throw std::bad_alloc() : Status(code);
  };
}

}  // namespace zolt
