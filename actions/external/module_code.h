// The code of a module, wherever it runs. Every process of a request has its own; what comes of the calls is
// agreed by who makes them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <vector>

#include "actions/external/dealt_rows.h"
#include "actions/external/wire.h"
#include "request/temporary.h"

namespace zolt {

struct ExternalQuestion : QJPLIM_EXTERNAL_PARMS {
  std::vector<const qjVar*> columns;
  Text module, options;
  std::vector<std::byte> code;  // of the module, the same in all processes
  NarrowRows form;
};

struct DeclaredTable {
  qjVarList columns{qjVarList::Namesakes::Keep};
  std::int32_t recordLength = 0;
};

class ModuleCode {
 public:
  virtual ~ModuleCode() = default;
  virtual Status Begin(DeclaredTable& declared) = 0;
  virtual Status Run(Worker& worker, WorkerRows& rows) = 0;
  virtual Status End() = 0;  // after failures, too
};

class ModuleProcess;

// In the server itself. What it makes goes to `made`, which has its columns when Run is called.
std::unique_ptr<ModuleCode> MakeLoadedModule(RequestContext& ccx, const ExternalQuestion& question,
                                             const TemporaryTable& made);

// In a process beside the server.
class RemoteModule : public ModuleCode {
 public:
  virtual bool IsSound() const = 0;  // the process, which may then work for others
};
std::unique_ptr<RemoteModule> MakeRemoteModule(RequestContext& ccx, const ExternalQuestion& question,
                                               const TemporaryTable& made, ModuleProcess& process);

// The folder of the modules that this server runs; empty when there are none.
Text ModuleFolder(const RequestContext& ccx);
std::filesystem::path ModulePath(const RequestContext& ccx, const ExternalQuestion& question);

}  // namespace zolt
