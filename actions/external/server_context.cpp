#include "actions/external/server_context.h"

#include "engines/external/columns.h"
#include "request/body.h"
#include "request/columns.h"
#include "runtime/process/named_values.h"

namespace zolt {
namespace {

struct KeptByModules final : KeptState, KeptValue {
  explicit KeptByModules(InstanceState&) {}
};

ModuleContext::Question Describe(RequestContext& ccx, const ExternalQuestion& asked) {
  const ServerTable& table = *ccx.work.table;
  ModuleContext::Question question{.argument = asked.options,
                                   .tableName = table.wideName,
                                   .encoding = table.encoding,
                                   .session = &ccx.instance.transcoder,
                                   .locale = ccx.body.locale.value_or(ccx.instance.locale)};
  for (const qjVar* column : asked.columns) question.columns.push_back(ShowColumn(*column));
  asked.form.Place(question.columns);
  for (const TextView catalog : FormatCatalogs(ccx)) question.formatCatalogs.emplace_back(catalog);
  return question;
}

}  // namespace

ServerContext::ServerContext(RequestContext& request, const ExternalQuestion& asked,
                             const TemporaryTable& itsTable)
    : ModuleContext(request.instance.host, request.instance.Kept<KeptByModules>(), Describe(request, asked)),
      ccx(request),
      made(itsTable) {
  workerCount = ccx.Grid().Size() - 1;
  rank = ccx.Grid().Rank();
  requestContext = &ccx;
}

std::uint64_t ServerContext::ThreadFlags() const {
  return (ccx.work.table->partitions ? ModuleThread::kPartitioned : 0) |
         (ccx.instance.options.pinThreads ? ModuleThread::kPinned : 0);
}

Text ModuleFolder(const RequestContext& ccx) { return Option(ccx.instance.host, U"OSENV.ZOLT_MODULES"); }
std::filesystem::path ModulePath(const RequestContext& ccx, const ExternalQuestion& question) {
  return ToUtf8(ModuleFolder(ccx) + U'/' + question.module);
}

}  // namespace zolt
