/*
 * Asks a helper for the ports once and answers later calls from memory, with a lock that makes
 * simultaneous first callers wait for the same answer.
 */
#include "engines/hadoop/ports.h"

#include "runtime/process/named_values.h"

namespace zolt {

HadoopPorts HadoopPortCache::Find(RequestContext& ccx) {
  const std::lock_guard guard(hadoopLock);
  if (ports) return *ports;
  // Zeros are stored before the attempt, so a failure is remembered too and not repeated until
  // Forget is called.
  ports.emplace();
  const QJHandle& host = ccx.instance.host;
  const bool hasHadoop =
      Option(host, U"OSENV.QJMPI_MAPRHDFSPREFIX").empty() && !Option(host, U"OSENV.QJMPI_DIR").empty();
  std::unique_ptr<HadoopChannel> channel;
  if (hasHadoop && HadoopChannel::Open(ccx, channel).Ok()) ports = getHadoopPorts(*channel);
  return *ports;
}

void HadoopPortCache::Forget() {
  const std::lock_guard guard(hadoopLock);
  ports.reset();
}

}  // namespace zolt
