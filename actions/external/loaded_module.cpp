// A module that the server loads into its own process. It is trusted: whoever may put it into the folder
// could replace the server.
#include <optional>

#include "actions/external/server_context.h"
#include "engines/external/columns.h"

namespace zolt {
namespace {

class LoadedModule final : public ModuleCode {
 public:
  LoadedModule(RequestContext& request, const ExternalQuestion& asked, const TemporaryTable& made)
      : ccx(request), question(asked), context(ccx, question, made) {}

  Status Begin(DeclaredTable& declared) override {
    RETURN_IF_FAILED(entries.Load(ccx.instance.host, ModuleFolder(ccx), question.module));
    RETURN_IF_FAILED(context.Settle(entries.init(&context, &ccx.instance.host)));
    std::span<const ExtColumn> columns;
    RETURN_IF_FAILED(FindDeclared(context, columns));
    declared.recordLength = context.outputRecordLength;
    context.TakeRows(declared.recordLength);
    return ReadColumns(columns, declared.recordLength, declared.columns);
  }

  Status Run(Worker& worker, WorkerRows& rows) override {
    ModuleThread thread(context, rows, context.ThreadFlags(), static_cast<std::int32_t>(worker.Index()),
                        static_cast<std::int32_t>(worker.Count()));
    thread.requestContext = &ccx;
    thread.taskContext = &worker;
    return thread.Run(entries.run);
  }

  Status End() override { return entries.term ? context.Settle(entries.term(&context)) : Status(); }

 private:
  RequestContext& ccx;
  const ExternalQuestion& question;
  ModuleEntries entries;  // goes after the context
  ServerContext context;
};

}  // namespace

std::unique_ptr<ModuleCode> MakeLoadedModule(RequestContext& ccx, const ExternalQuestion& question,
                                             const TemporaryTable& made) {
  return std::make_unique<LoadedModule>(ccx, question, made);
}

}  // namespace zolt
