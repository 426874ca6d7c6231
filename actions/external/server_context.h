// The server's functions and data for modules, or for their processes.
#pragma once

#include "actions/external/module_code.h"
#include "engines/external/module_context.h"

namespace zolt {

class ServerContext final : public ModuleContext {
 public:
  ServerContext(RequestContext& request, const ExternalQuery& requested, const TemporaryTable& itsTable);

  // Returns ModuleThread::kPartitioned and kPinned.
  std::uint64_t ThreadFlags() const;

 private:
  // The new table has no rows if the declared columns were invalid, but the module may still try to add some
  // when it ends.
  Status Add(std::span<const std::byte> some) override {
    TableFile& file = *newTable.table->file;
    return file.RowLength() > 0 ? file.AddBufToFile(some) : ZOLT_E_EXTACTION_OUTPUT;
  }
  void ReportMessage(Status, const Text& message) override {
    ccx.journal->Message(StatusLevel::Error, message);
  }

  RequestContext& ccx;
  const TemporaryTable& newTable;
};

}  // namespace zolt
