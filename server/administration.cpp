// Actions that administer the server.
#include <unistd.h>

#include <algorithm>
#include <array>
#include <span>

#include "engines/hadoop/ports.h"
#include "request/authentication.h"
#include "request/flags.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "request/server_records.h"
#include "request/tables.h"
#include "request/wire.h"
#include "runtime/process/named_values.h"
#include "runtime/process/users.h"
#include "server/version.h"

namespace zolt {
namespace {

constexpr int kMostConcurrent = 4095;  // maximum for clients

// Fills a field of fixed size, whose last character remains NUL.
template <typename Character, std::size_t capacity>
void Fill(Character (&field)[capacity], std::basic_string_view<Character> text) {
  FillField(field, text.substr(0, capacity - 1));
}

Text InstallationDirectory(const QJHandle& host) {
  for (const TextView name : {U"OSENV.QJMPI_TOPDIR", U"OSENV.QJMPI_DIR"}) {
    if (Text directory = Option(host, name); !directory.empty()) return directory;
  }
  if (!host.NamedValueExists(U"OSENV.PIVULB_USED")) return Option(host, U"OSENV.ULBROOT");
  return U"/ulbgen/" + Option(host, U"OSENV.PIVENV") + U"/ulbdvd/com/" + Option(host, U"OSENV.PIVBOX");
}

void WriteCounted(ClientLink& client, std::string_view bytes) {
  client.Write(static_cast<std::int32_t>(bytes.size()));
  client.WriteBytes(bytes);
}

struct WantedSetting : QJPLIM_SETPARM {
  Text string;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_SETPARM>(*this);
    list.Item("type=", kind);
    list.Elements("stringValue=", string, textLength);
    list.Item("intValue=", number);
    list.Item("dobuleValue=", value);
  }
};

bool IsForGrids(std::int32_t kind) {
  return kind == QJPLIM_SETPARM::kHadoopHome || kind == QJPLIM_SETPARM::kMemoryPercent ||
         kind == QJPLIM_SETPARM::kStreamPercent || kind == QJPLIM_SETPARM::kVirtualMemory;
}

// Values that are missing or too small change nothing.
Status Apply(const WantedSetting& parameters, InstanceState& instance) {
  if (instance.role == Role::Soloist && IsForGrids(parameters.kind)) return ZOLT_E_INVALID_OPTION;
  switch (parameters.kind) {
    case QJPLIM_SETPARM::kMaxConcurrent:
      if (parameters.number < 1 || parameters.number > kMostConcurrent) return ZOLT_E_INVALID_OPTION;
      instance.maxConcurrent = parameters.number;
      return {};
    case QJPLIM_SETPARM::kShowTemporaryNames: instance.showTemporaryNames = parameters.number == 1; return {};
    case QJPLIM_SETPARM::kMemoryPercent:
    case QJPLIM_SETPARM::kStreamPercent: {
      const bool isForRows = parameters.kind == QJPLIM_SETPARM::kMemoryPercent;
      std::atomic<double>& percent = isForRows ? instance.memoryPercent : instance.streamPercent;
      if (parameters.value > 0) percent = std::min(parameters.value, 100.0);
      return {};
    }
    case QJPLIM_SETPARM::kVirtualMemory:
      if (parameters.value >= 0) instance.virtualBytes = parameters.value * 1024 * 1024;
      return {};
    case QJPLIM_SETPARM::kHadoopHome:
      if (parameters.string.empty()) return {};
      instance.Data<HadoopPortCache>().Forget();
      return instance.host.SetNamedValue(U"OSENV.HADOOP_HOME", parameters.string);
    default: return {};
  }
}

// Checks the administration key in the General. The client gets a status for this check before the reply.
Status ProveRight(RequestContext& ccx, Status refusal) {
  const ProtectionEntry& right = ccx.instance.protection[InstanceState::kAdministration];
  RETURN_IF_FAILED(Challenge(ccx, right, refusal));
  if (ccx.instance.TalksToClients()) ccx.client.Write(std::int32_t{0});
  return {};
}

}  // namespace

Status Terminate(RequestContext& ccx) {
  RETURN_IF_FAILED(ProveRight(ccx, ZOLT_E_SERVER_PROTECTION));
  ccx.instance.end.isUrgent = ccx.header.subAction != 0 && ccx.instance.role == Role::General;
  ccx.instance.end.reading.request_stop();
  return {};
}

Status ServerInfo(RequestContext& ccx) {
  InstanceState& instance = ccx.instance;
  ClientLink& client = ccx.client;
  QJPLIM_SERVERINFO info{};
  const std::vector<SharedTable> tables = TablesOf(ccx).list.All();
  info.tableCount = static_cast<std::int32_t>(std::ranges::count(tables, false, &ServerTable::isTemporary));
  info.workerCount = instance.grid.World().Size() - 1;
  Fill(info.startText, std::string_view(instance.startText));
  Fill(info.owner, std::string_view(UserName(getuid())));
  Fill(info.directory, TextView(InstallationDirectory(instance.host)));
  Fill(info.encoding, TextView(FromAscii(instance.transcoder.Name())));
  Fill(info.locale, TextView(instance.locale.Name()));
  info.startTime = instance.startTime;
  info.lastTableChange = instance.lastTableChange;
  info.lastConnection = instance.lastConnection;

  ccx.answered = true;  // this reply begins with 1 instead of a status
  client.Write(std::int32_t{1});
  client.Write(info);
  if (ccx.header.flags & flag::shortServerInfo) return {};
  for (const std::string& name : instance.hosts) WriteCounted(client, name);
  client.Write(instance.Data<HadoopPortCache>().Find(ccx));
  WriteCounted(client, instance.transcoder.Encode(Option(instance.host, U"OSENV.QJMPI_MAPRHDFSPREFIX")));
  return {};
}

Status ServerVersion(RequestContext& ccx) {
  SendRCAndMessages(ccx, {});
  ccx.client.Write(std::int32_t{sizeof kServerVersion});
  ccx.client.Write(kServerVersion);
  return {};
}

Status AskToSetParm(RequestContext& ccx) {
  return Challenge(ccx, ccx.instance.protection[InstanceState::kAdministration], ZOLT_E_SETTINGS_PROTECTION);
}

Status SetParm(RequestContext& ccx) {
  RETURN_IF_FAILED(Agreed(ccx, [&] { return ProveRight(ccx, ZOLT_E_SETTINGS_PROTECTION); }));
  Parameters<WantedSetting> setting(ccx);
  RETURN_IF_FAILED(setting.Read());
  return Apply(setting, ccx.instance);
}

}  // namespace zolt
