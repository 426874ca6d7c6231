// The code of a module, independent of where it runs. Each process of a request has an object of its own; the
// callers synchronize the statuses of the calls.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <vector>

#include "actions/external/distributed_rows.h"
#include "actions/external/wire.h"
#include "request/temporary.h"

namespace zolt {

// Parameters of the request, and the module that it names.
struct ExternalQuery : QJPLIM_EXTERNAL_PARMS {
  std::vector<const qjVar*> columns;
  Text module, options;
  std::vector<std::byte> code;  // of the module, identical in all processes
  NarrowRows form;
};

// Columns of the new table, as the module declares them when it begins.
struct DeclaredTable {
  qjVarList columns{qjVarList::Namesakes::Keep};
  std::int32_t recordLength = 0;
};

class ModuleCode {
 public:
  virtual ~ModuleCode() = default;
  virtual Status Begin(DeclaredTable& declared) = 0;
  virtual Status Run(PoolThread& thread, RowsForModuleThread& rows) = 0;
  virtual Status End() = 0;  // also called after failures
};

class ModuleProcess;

// Runs in the server process. Output rows are added to `newTable`, whose columns must be defined before Run
// is called.
std::unique_ptr<ModuleCode> MakeLoadedModule(RequestContext& ccx, const ExternalQuery& query,
                                             const TemporaryTable& newTable);

// Runs in a separate process.
class RemoteModule : public ModuleCode {
 public:
  virtual bool IsSound() const = 0;  // whether the process can be reused for other requests
};
std::unique_ptr<RemoteModule> MakeRemoteModule(RequestContext& ccx, const ExternalQuery& query,
                                               const TemporaryTable& newTable, ModuleProcess& process);

// The folder with the modules that this server can run; empty if there is none.
Text ModuleFolder(const RequestContext& ccx);
std::filesystem::path ModulePath(const RequestContext& ccx, const ExternalQuery& query);

}  // namespace zolt
