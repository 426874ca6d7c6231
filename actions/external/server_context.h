// What the modules of a request get from the server, or their processes through it.
#pragma once

#include "actions/external/module_code.h"
#include "engines/external/module_context.h"

namespace zolt {

class ServerContext final : public ModuleContext {
 public:
  ServerContext(RequestContext& request, const ExternalQuestion& asked, const TemporaryTable& itsTable);

  // ModuleThread::kPartitioned and kPinned.
  std::uint64_t ThreadFlags() const;

 private:
  // The new table has no rows if the columns that the module has declared were refused. It may try to add
  // some all the same when it ends.
  Status Add(std::span<const std::byte> some) override {
    TableFile& file = *made.table->file;
    return file.RowLength() > 0 ? file.AddBufToFile(some) : ZOLT_E_EXTACTION_OUTPUT;
  }
  void Tell(Status, const Text& message) override { ccx.journal->Message(StatusLevel::Error, message); }

  RequestContext& ccx;
  const TemporaryTable& made;
};

}  // namespace zolt
