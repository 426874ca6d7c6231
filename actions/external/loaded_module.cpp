// A module that is loaded into the server process. It is trusted: users who may write into the module folder
// could also replace the server.
#include <functional>

#include "actions/external/processes.h"
#include "actions/external/server_context.h"
#include "engines/external/columns.h"

namespace zolt {
namespace {

// Runs a step on a temporary thread. Thread-local data of the module is released when this thread ends;
// otherwise the module couldn't be unloaded.
Status RunOnOwnThread(QJHandle& host, const std::function<Status()>& step) {
  Status status = ZOLT_E_NO_MEMORY;  // if the system can't create a thread
  host.CreateThread("moduleThread", [&] {
    host.Trap([&] { status = Attempt(step); });
    return Status();
  });
  return status;
}

class LoadedModule final : public ModuleCode {
 public:
  LoadedModule(RequestContext& request, const ExternalQuery& requested, const TemporaryTable& newTable)
      : ccx(request), query(requested), context(ccx, query, newTable) {}

  Status Begin(DeclaredTable& declared) override {
    QJHandle& host = ccx.instance.host;
    const Status begun = RunSupervised([&]() -> Status {
      const Status tried = TryToLoad(host, ModuleFolder(ccx), query.module, query.code);
      if (tried == QJ_E_SERVICE_MISSING) {
        return context.Fail(ZOLT_E_EXTACTION_MESSAGE,
                            U"The module \"" + query.module + U"\" crashes when it is loaded.");
      }
      RETURN_IF_FAILED(tried);
      RETURN_IF_FAILED(entries.Load(host, query.code, ModulePath(ccx, query)));
      return context.FinalStatus(entries.init(&context, &host));
    });
    RETURN_IF_FAILED(begun);
    declared.recordLength = context.outputRecordLength;
    context.TakeRows(declared.recordLength);
    const Status read = Attempt([&]() -> Status {
      std::span<const ExtColumn> columns;
      RETURN_IF_FAILED(ReadDeclaredColumns(context, columns));
      return ReadColumns(columns, declared.recordLength, declared.columns);
    });
    return read.Ok() ? read : ZOLT_E_EXTACTION_OUTPUT;  // such as a fault behind the end of a name
  }

  Status Run(PoolThread& poolThread, RowsForModuleThread& rows) override {
    ModuleThread thread(context, rows, context.ThreadFlags(), static_cast<std::int32_t>(poolThread.Index()),
                        static_cast<std::int32_t>(poolThread.Count()));
    thread.requestContext = &ccx;
    thread.taskContext = &poolThread;
    return RunOnOwnThread(ccx.instance.host, [&] {
      const Interruption interruption(
          [&](std::size_t) { return poolThread.MustStop() ? ZOLT_E_CLIENT_IO : Status(); });
      return thread.Run(entries.run);
    });
  }

  Status End() override {
    if (!entries.term) return {};
    return RunSupervised([&] { return context.FinalStatus(entries.term(&context)); });
  }

 private:
  Status RunSupervised(const std::function<Status()>& step) {
    return RunOnOwnThread(ccx.instance.host, [&] { return Supervise(ccx, step); });
  }

  RequestContext& ccx;
  const ExternalQuery& query;
  ModuleEntries entries;  // must be destroyed after the context
  ServerContext context;
};

}  // namespace

std::unique_ptr<ModuleCode> MakeLoadedModule(RequestContext& ccx, const ExternalQuery& query,
                                             const TemporaryTable& newTable) {
  return std::make_unique<LoadedModule>(ccx, query, newTable);
}

}  // namespace zolt
