// Runs an external module on the visible rows. Its output is a new table.
#include <algorithm>

#include "actions/external/module_code.h"
#include "actions/external/processes.h"
#include "engines/external/module_context.h"
#include "engines/external/module_file.h"
#include "request/flags.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "request/tables.h"
#include "request/wire.h"
#include "runtime/varlist/blob.h"

namespace zolt {
namespace {

struct ExternalParameters : ExternalQuery {
  void Describe(ParameterList& list) {
    constexpr std::size_t kShown = 256;  // characters
    list.Record<QJPLIM_EXTERNAL_PARMS>(*this);
    if (moduleChars <= 0) return;
    if (nameChars != 0) list.Columns(columns, nameChars, nameCount);
    list.Elements("fileName=", module, moduleChars);
    list.Elements(options, optionChars);
    list.Item("parameter=", options.substr(0, kShown));
  }
};

// Sets the columns of the new table, which must be the same in all processes.
Status DefineColumns(RequestContext& ccx, DeclaredTable& declared, ServerTable& table) {
  std::vector<std::byte> own = zqjvCreateBlobFromVarList(declared.columns);
  const auto length = std::as_bytes(std::span(&declared.recordLength, 1));
  own.insert(own.end(), length.begin(), length.end());
  std::vector<std::byte> coordinators = own;
  BroadcastWhole(ccx.Grid(), ccx.Grid().Size() - 1, coordinators);
  return Agreed(ccx, [&] {
    if (own != coordinators) return ZOLT_E_EXTACTION_OUTPUT;
    table.columns = std::make_shared<const qjVarList>(std::move(declared.columns));
    table.file =
        std::make_shared<TableFile>(static_cast<std::size_t>(declared.recordLength), TablesOf(ccx).Limit());
    return Status();
  });
}

Status RunOnRows(RequestContext& ccx, const NarrowRows& form, ModuleCode& code, TableFile& target) {
  return Agreed(ccx, [&]() -> Status {
    DistributedRows distributed(form);
    RETURN_IF_FAILED(distributed.Distribute(ccx));
    return ccx.Threads().Run([&](PoolThread& thread) {
      RowsForModuleThread rows(ccx, distributed, thread, target);
      return code.Run(thread, rows);
    });
  });
}

Status Execute(RequestContext& ccx, const NarrowRows& form, ModuleCode& code,
               const TemporaryTable& newTable) {
  DeclaredTable declared;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return Supervise(ccx, [&] { return code.Begin(declared); }); }));
  RETURN_IF_FAILED(DefineColumns(ccx, declared, *newTable.table));
  return RunOnRows(ccx, form, code, *newTable.table->file);
}

Status ExecuteAndEnd(RequestContext& ccx, const NarrowRows& form, ModuleCode& code,
                     const TemporaryTable& newTable) {
  const Status status = Execute(ccx, form, code, newTable);
  const Status ended = Agreed(ccx, [&] { return Supervise(ccx, [&] { return code.End(); }); });
  return status.Failed() ? status : ended;
}

// The coordinator reads the module for all processes, so that they don't load different versions if its owner
// replaces it meanwhile.
Status ReadForAll(RequestContext& ccx, ExternalQuery& query) {
  const int root = ccx.Grid().Size() - 1;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    if (ccx.Grid().Rank() != root) return Status();
    return Supervise(ccx, [&] { return ReadModule(ModulePath(ccx, query), query.code); });
  }));
  BroadcastWhole(ccx.Grid(), root, query.code);
  return {};
}

Status RunInModuleProcess(RequestContext& ccx, const ExternalQuery& query, const TemporaryTable& newTable,
                          std::int32_t& number) {
  ModuleProcesses& processes = ccx.instance.Data<ModuleProcesses>();
  std::shared_ptr<ModuleProcess> process;
  const bool isProgram = IsProgram(query.code);
  if (isProgram) {
    number = 0;  // the process can't be reused
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      process = ModuleProcess::StartProgram(ccx.instance.host, ModulePath(ccx, query));
      return process ? Status() : ZOLT_E_MODULE_NOT_LOADED;
    }));
  } else {
    RETURN_IF_FAILED(processes.Join(ccx, number, process));
  }
  std::unique_ptr<RemoteModule> code;
  Status status =
      Agreed(ccx, [&] { return code = MakeRemoteModule(ccx, query, newTable, *process), Status(); });
  if (status.Ok()) status = ExecuteAndEnd(ccx, query.form, *code, newTable);
  const bool isSound = code && code->IsSound();
  code.reset();
  if (isProgram && !isSound) process->Kill();
  process.reset();
  if (!isProgram) processes.Leave(ccx, number, isSound);
  return status;
}

Status Run(RequestContext& ccx, ExternalQuery& query, TemporaryTable& newTable, std::int32_t& number) {
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    const bool hasFolder = !ModuleFolder(ccx).empty();
    if (!hasFolder) {
      ccx.journal->Message(StatusLevel::Error,
                           U"This server runs no modules: it was started without the option --modules.");
    }
    return hasFolder && IsPlainFileName(query.module) ? Status() : ZOLT_E_MODULE_NOT_LOADED;
  }));
  RETURN_IF_FAILED(ReadForAll(ccx, query));
  RETURN_IF_FAILED(AddTempTable(ccx, {}, newTable));
  if (ccx.header.flags2 & flag2::builtinExternalAction)
    return RunInModuleProcess(ccx, query, newTable, number);
  std::unique_ptr<ModuleCode> code;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return code = MakeLoadedModule(ccx, query, newTable), Status(); }));
  return ExecuteAndEnd(ccx, query.form, *code, newTable);
}

Status Send(RequestContext& ccx, Status status, TemporaryTable& newTable, std::int32_t number) {
  status = CheckTempTablePreSend(ccx, status, {&newTable, 1});
  RETURN_IF_FAILED(status);
  SendRCAndMessages(ccx, {});
  ccx.client.Write(std::int32_t{1});
  SendOneTempTable(ccx, newTable);
  if (ClientLevel(ccx) >= 2) ccx.client.Write(number);
  return CheckTempTablePostSend(ccx, ccx.client.Flush(), {&newTable, 1});
}

}  // namespace

Status ExecuteExternal(RequestContext& ccx) {
  if (!ccx.visible.table) {  // without a table, the request ends module processes
    ccx.instance.Data<ModuleProcesses>().End(ccx, ccx.header.actionCount);
    ccx.answered = true;  // by the end of the connection
    return {};
  }
  Parameters<ExternalParameters> query(ccx);
  RETURN_IF_FAILED(query.Read());
  if (query.moduleChars <= 0) return ZOLT_E_MODULE_NAME_MISSING;
  if (query.columns.empty()) query.columns = UseAllColumns(ccx);
  query.form = NarrowRows(query.columns, ccx.visible.file->RowLength());
  TemporaryTable newTable;
  std::int32_t number = ccx.header.actionCount;
  Status status = Run(ccx, query, newTable, number);
  if (status == ZOLT_E_MODULE_NOT_LOADED || status == ZOLT_E_MODULE_LACKS_ENTRY) {
    status = ccx.journal->Report(status, {TextView(query.module)});
  }
  return Send(ccx, status, newTable, number);
}

}  // namespace zolt
