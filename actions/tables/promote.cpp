#include "actions/tables/actions.h"
#include "actions/tables/keys.h"
#include "request/parameters.h"
#include "request/protection.h"
#include "request/reply.h"
#include "request/tables.h"

namespace zolt {
namespace {

constexpr std::int32_t kTellAll = 1;  // in actionCount

// It follows the name of the temporary table in the same field, after a NUL.
std::string_view NewName(const RequestContext& ccx) {
  const std::string_view field(ccx.header.tableName, sizeof ccx.header.tableName);
  std::string_view rest = field.substr(ccx.header.TableName().size());
  if (!rest.empty()) rest.remove_prefix(1);
  return rest.substr(0, rest.find('\0'));
}

struct Tag {
  std::string_view text;

  void Describe(ParameterList& list) { list.Item("tag=", text); }
};

Status CheckNewName(RequestContext& ccx, const std::string& name) {
  const ServerTable& table = *ccx.work.table;
  if (!table.isTemporary) return ccx.journal->Report(ZOLT_E_86F, {TextView(table.wideName)});
  if (name.empty()) return ccx.journal->Report(ZOLT_E_86E, {TextView(table.wideName)});
  return CheckIsFree(ccx, name);
}

void TellAll(ClientLink& client, const ServerTable& table) {
  WriteKeys(client, table);
  client.Write(static_cast<std::int32_t>(table.columns->size()));
  client.Write(table.file->liveRows);
  client.Write(static_cast<std::int64_t>(table.file->StoredBytes()));
}

}  // namespace

Status Promote(RequestContext& ccx) {
  Parameters<Tag> tag(ccx, {NewName(ccx)});
  RETURN_IF_FAILED(tag.Read());
  std::string name(tag.text);
  UpperCaseText(name, ccx.instance.transcoder.Id());
  RETURN_IF_FAILED(Agreed(ccx, [&] { return CheckNewName(ccx, name); }));
  const ProtectionEntry& right = AskedOf(ccx, ccx.instance.protection[InstanceState::kAddTables]);
  RETURN_IF_FAILED(Agreed(ccx, [&] { return Challenge(ccx, right, ZOLT_E_PERMISSION_VALUE); }));
  ccx.client.Write(std::int32_t{0});

  auto table = std::make_shared<ServerTable>(*ccx.work.table);
  table->name = name;
  table->wideName = ccx.instance.transcoder.Decode(name);
  table->isTemporary = false;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return MakeKeys(ccx, *table); }));
  RETURN_IF_FAILED(Agreed(ccx, [&] { return PublishKeys(ccx, *table); }));
  RETURN_IF_FAILED(ReplaceTable(ccx, table));

  SendRCAndMessages(ccx, {});
  if (ccx.header.actionCount == kTellAll) TellAll(ccx.client, *table);
  return {};
}

}  // namespace zolt
