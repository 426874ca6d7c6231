#include "request/log_table.h"

#include "request/program_log.h"
#include "request/temporary.h"

namespace zolt {
namespace {

constexpr std::int64_t kTextWidth = 1024;  // bytes

Status Fill(RequestContext& ccx, const RowLayout& layout, const ServerTable& table) {
  const auto rank = static_cast<double>(ccx.Grid().Rank());
  RowWriter rows(layout);
  for (const ProgramLog::Line& line : ccx.programLog->Take()) {
    const std::string text = table.encoding->Encode(line.text);
    rows.Add(rank).Add(static_cast<double>(line.thread)).Add(table.encoding->Cut(text, kTextWidth));
  }
  return table.file->AddBufToFile(rows.Take());
}

}  // namespace

Status FinishDebugTempTable(RequestContext& ccx) {
  if (!ccx.programLog) return {};
  RowLayout layout;
  layout.AddNumVar(U"Rank");
  layout.AddNumVar(U"Thread");
  layout.AddChrVar(U"Text", kTextWidth);
  TemporaryTable log;
  Status status = AddTempTable(ccx, layout, log);
  if (status.Ok()) status = Agreed(ccx, [&] { return Fill(ccx, layout, *log.table); });
  status = CheckTempTablePreSend(ccx, status, {&log, 1});
  const std::string_view name = log.table ? std::string_view(log.table->name) : std::string_view();
  for (int times = ccx.programLog->isNamedTwice ? 2 : 1; times > 0; --times) {
    ccx.client.Write(static_cast<std::int32_t>(name.size()));
    ccx.client.WriteBytes(name);
  }
  return CheckTempTablePostSend(ccx, ccx.client.Flush(), {&log, 1});
}

}  // namespace zolt
