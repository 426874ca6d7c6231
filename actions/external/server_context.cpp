#include "actions/external/server_context.h"

#include "engines/external/columns.h"
#include "request/body.h"
#include "request/columns.h"
#include "runtime/process/named_values.h"

namespace zolt {
namespace {

struct ModuleStates final : InstanceData, ModuleState {
  explicit ModuleStates(InstanceState&) {}
};

ModuleContext::RequestInfo Describe(RequestContext& ccx, const ExternalQuery& requested) {
  const ServerTable& table = *ccx.visible.table;
  ModuleContext::RequestInfo query{.argument = requested.options,
                                   .tableName = table.wideName,
                                   .encoding = table.encoding,
                                   .session = &ccx.instance.transcoder,
                                   .locale = ccx.body.locale.value_or(ccx.instance.locale)};
  for (const qjVar* column : requested.columns) query.columns.push_back(ToExtColumn(*column));
  requested.form.Place(query.columns);
  for (const TextView catalog : FormatCatalogs(ccx)) query.formatCatalogs.emplace_back(catalog);
  return query;
}

}  // namespace

ServerContext::ServerContext(RequestContext& request, const ExternalQuery& requested,
                             const TemporaryTable& itsTable)
    : ModuleContext(request.instance.host, request.instance.Data<ModuleStates>(),
                    Describe(request, requested)),
      ccx(request),
      newTable(itsTable) {
  workerCount = ccx.Grid().Size() - 1;
  rank = ccx.Grid().Rank();
  requestContext = &ccx;
}

std::uint64_t ServerContext::ThreadFlags() const {
  return (ccx.visible.table->partitions ? ModuleThread::kPartitioned : 0) |
         (ccx.instance.options.pinThreads ? ModuleThread::kPinned : 0);
}

Text ModuleFolder(const RequestContext& ccx) { return Option(ccx.instance.host, U"OSENV.ZOLT_MODULES"); }
std::filesystem::path ModulePath(const RequestContext& ccx, const ExternalQuery& query) {
  return ToUtf8(ModuleFolder(ccx) + U'/' + query.module);
}

}  // namespace zolt
