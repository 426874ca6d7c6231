#include "request/reply.h"

#include <algorithm>

#include "request/flags.h"
#include "request/wire.h"
#include "tables/memory.h"

namespace zolt {
namespace {

MessageArgument Table(const RequestContext& ccx) { return ccx.header.TableName(); }
MessageArgument Where(const RequestContext& ccx) { return TextView(ccx.visible.where); }
MessageArgument GroupLimit(const RequestContext& ccx) { return std::int64_t{ccx.header.actionCount}; }

// Statuses whose messages have an argument that is known from the request.
constexpr struct {
  Status status;
  MessageArgument (*argument)(const RequestContext&);
} kExplanations[] = {
    {ZOLT_E_TABLE_IN_CHANGE, Table},       {ZOLT_E_TABLE_NOT_FOUND, Table},  {ZOLT_E_NOT_AUTHORIZED, Table},
    {ZOLT_E_TABLE_WITHOUT_COLUMNS, Table}, {ZOLT_E_NO_CLASS_COLUMNS, Table}, {ZOLT_E_WHERE_INVALID, Where},
    {ZOLT_E_WHERE_NOT_BOUND, Where},       {ZOLT_W_GROUP_LIMIT, GroupLimit},
};

void WriteStatus(RequestContext& ccx, Status status) {
  if (status.Ok() || !ccx.explainsFailure) return ccx.client.Write(status.Code());

  // The client reads the message from the General.
  const bool wantsText = ccx.header.flags & flag::isSigned || !(ccx.header.flags & flag::noJournal);
  const bool isExplained = ccx.instance.TalksToClients() && wantsText;
  const auto lines = isExplained ? ccx.journal->Lines() : std::vector<JournalLine>();
  ccx.client.Write(status.Code());
  if (lines.empty()) return ccx.client.Write(std::int32_t{0});
  const JournalLine& first = lines.front();
  // Other clients remove everything up to the first colon.
  const bool hasColon = first.text.find(U':') != Text::npos;
  const TextView prefix = hasColon && !IsOurClient(ccx) ? U"ERROR: " : U"";
  ccx.client.Write(static_cast<std::int32_t>(prefix.size() + first.text.size()));
  ccx.client.Write(static_cast<std::int32_t>(first.level));
  ccx.client.WriteText(prefix);
  ccx.client.WriteText(first.text);
}

}  // namespace

void WriteErrorMessage(RequestContext& ccx, Status status) {
  if (status.Ok() || ccx.journal->HasMessages()) return;
  const auto* explanation = std::find_if(std::begin(kExplanations), std::end(kExplanations),
                                         [status](const auto& entry) { return entry.status == status; });
  if (explanation != std::end(kExplanations)) {
    (void)ccx.journal->Report(status, {explanation->argument(ccx)});
  } else if (status == ZOLT_E_MEMORY_LIMIT) {
    ccx.journal->Message(StatusLevel::Error, ExplainMemoryLimit());
  } else if (!NeedsArguments(status)) {  // messages with arguments can't be completed here
    (void)ccx.journal->Report(StatusLevel::Error, status);
  }
}

void SendRCAndMessages(RequestContext& ccx, Status status) {
  ccx.answered = true;
  WriteStatus(ccx, status);
  if (!ccx.instance.TalksToClients()) ccx.client.SuppressWrites();
}

Status SendStatus(RequestContext& ccx, Status status) {
  WriteErrorMessage(ccx, status);
  SendRCAndMessages(ccx, status);
  return status;
}

}  // namespace zolt
