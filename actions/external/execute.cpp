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

struct Described : ExternalQuestion {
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
Status Settle(RequestContext& ccx, DeclaredTable& declared, ServerTable& table) {
  std::vector<std::byte> mine = zqjvCreateBlobFromVarList(declared.columns);
  const auto length = std::as_bytes(std::span(&declared.recordLength, 1));
  mine.insert(mine.end(), length.begin(), length.end());
  std::vector<std::byte> ofRoot = mine;
  BroadcastWhole(ccx.Grid(), ccx.Grid().Size() - 1, ofRoot);
  return Agreed(ccx, [&] {
    if (mine != ofRoot) return ZOLT_E_EXTACTION_OUTPUT;
    table.columns = std::make_shared<const qjVarList>(std::move(declared.columns));
    table.file =
        std::make_shared<TableFile>(static_cast<std::size_t>(declared.recordLength), TablesOf(ccx).Limit());
    return Status();
  });
}

Status RunOnRows(RequestContext& ccx, const NarrowRows& form, ModuleCode& code, TableFile& target) {
  return Agreed(ccx, [&]() -> Status {
    DealtRows dealt(form);
    RETURN_IF_FAILED(dealt.Deal(ccx));
    return ccx.Workers().Run([&](Worker& thread) {
      WorkerRows rows(ccx, dealt, thread, target);
      return code.Run(thread, rows);
    });
  });
}

Status Execute(RequestContext& ccx, const NarrowRows& form, ModuleCode& code, const TemporaryTable& made) {
  DeclaredTable declared;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return Supervise(ccx, [&] { return code.Begin(declared); }); }));
  RETURN_IF_FAILED(Settle(ccx, declared, *made.table));
  return RunOnRows(ccx, form, code, *made.table->file);
}

Status ExecuteAndEnd(RequestContext& ccx, const NarrowRows& form, ModuleCode& code,
                     const TemporaryTable& made) {
  const Status status = Execute(ccx, form, code, made);
  const Status ended = Agreed(ccx, [&] { return Supervise(ccx, [&] { return code.End(); }); });
  return status.Failed() ? status : ended;
}

// The coordinator reads the module for all processes, so that they don't load different versions if its owner
// replaces it meanwhile.
Status ReadForAll(RequestContext& ccx, ExternalQuestion& question) {
  const int root = ccx.Grid().Size() - 1;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    if (ccx.Grid().Rank() != root) return Status();
    return Supervise(ccx, [&] { return ReadModule(ModulePath(ccx, question), question.code); });
  }));
  BroadcastWhole(ccx.Grid(), root, question.code);
  return {};
}

Status RunBeside(RequestContext& ccx, const ExternalQuestion& question, const TemporaryTable& made,
                 std::int32_t& number) {
  ModuleProcesses& processes = ccx.instance.Kept<ModuleProcesses>();
  std::shared_ptr<ModuleProcess> process;
  const bool isProgram = IsProgram(question.code);
  if (isProgram) {
    number = 0;  // the process can't be reused
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      process = ModuleProcess::StartProgram(ccx.instance.host, ModulePath(ccx, question));
      return process ? Status() : ZOLT_E_MODULE_NOT_LOADED;
    }));
  } else {
    RETURN_IF_FAILED(processes.Join(ccx, number, process));
  }
  std::unique_ptr<RemoteModule> code;
  Status status =
      Agreed(ccx, [&] { return code = MakeRemoteModule(ccx, question, made, *process), Status(); });
  if (status.Ok()) status = ExecuteAndEnd(ccx, question.form, *code, made);
  const bool isSound = code && code->IsSound();
  code.reset();
  if (isProgram && !isSound) process->Kill();
  process.reset();
  if (!isProgram) processes.Leave(ccx, number, isSound);
  return status;
}

Status Run(RequestContext& ccx, ExternalQuestion& question, TemporaryTable& made, std::int32_t& number) {
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    const bool hasFolder = !ModuleFolder(ccx).empty();
    if (!hasFolder) {
      ccx.journal->Message(StatusLevel::Error,
                           U"This server runs no modules: it was started without the option --modules.");
    }
    return hasFolder && IsPlainFileName(question.module) ? Status() : ZOLT_E_MODULE_NOT_LOADED;
  }));
  RETURN_IF_FAILED(ReadForAll(ccx, question));
  RETURN_IF_FAILED(AddTempTable(ccx, {}, made));
  if (ccx.header.flags2 & flag2::builtinExternalAction) return RunBeside(ccx, question, made, number);
  std::unique_ptr<ModuleCode> code;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return code = MakeLoadedModule(ccx, question, made), Status(); }));
  return ExecuteAndEnd(ccx, question.form, *code, made);
}

Status Send(RequestContext& ccx, Status status, TemporaryTable& made, std::int32_t number) {
  status = CheckTempTablePreSend(ccx, status, {&made, 1});
  RETURN_IF_FAILED(status);
  SendRCAndMessages(ccx, {});
  ccx.client.Write(std::int32_t{1});
  SendOneTempTable(ccx, made);
  if (ClientLevel(ccx) >= 2) ccx.client.Write(number);
  return CheckTempTablePostSend(ccx, ccx.client.Flush(), {&made, 1});
}

}  // namespace

Status ExecuteExternal(RequestContext& ccx) {
  if (!ccx.work.table) {  // without a table, the request ends module processes
    ccx.instance.Kept<ModuleProcesses>().End(ccx, ccx.header.actionCount);
    ccx.answered = true;  // by the end of the connection
    return {};
  }
  Parameters<Described> question(ccx);
  RETURN_IF_FAILED(question.Read());
  if (question.moduleChars <= 0) return ZOLT_E_MODULE_NAME_MISSING;
  if (question.columns.empty()) question.columns = TakeAllColumns(ccx);
  question.form = NarrowRows(question.columns, ccx.work.file->RowLength());
  TemporaryTable made;
  std::int32_t number = ccx.header.actionCount;
  Status status = Run(ccx, question, made, number);
  if (status == ZOLT_E_MODULE_NOT_LOADED || status == ZOLT_E_MODULE_LACKS_ENTRY) {
    status = ccx.journal->Report(status, {TextView(question.module)});
  }
  return Send(ccx, status, made, number);
}

}  // namespace zolt
