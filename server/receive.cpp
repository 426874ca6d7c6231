#include "server/receive.h"

#include <algorithm>
#include <limits>

#include "request/action_codes.h"
#include "request/flags.h"
#include "request/parameters.h"
#include "request/request_state.h"
#include "request/running_requests.h"
#include "runtime/text/strings.h"
#include "server/actions.h"

namespace zolt {
namespace {

constexpr std::size_t kLocaleLength = 5;

// Reads a short string: a comment, a signature or a key.
Status ReadCounted(ClientLink& client, std::string& target) {
  constexpr std::int32_t kLongest = 1 << 20;
  std::int32_t count;
  RETURN_IF_FAILED(client.Read(count));
  return count > kLongest ? ZOLT_E_NO_MEMORY : client.Read(target, count);
}

// For clients that also send the number of names.
Status ReadNames(ClientLink& client, std::vector<Text>& names, std::int32_t count, std::int32_t length) {
  RETURN_IF_FAILED(ReadNames(client, names, length));
  return std::cmp_equal(count, names.size()) ? Status() : ZOLT_E_INVALID_OPTION;
}

Status ReadOrderBy(ClientLink& client, OrderBy& orderBy) {
  std::int32_t count, length;
  RETURN_IF_FAILED(client.Read(count));
  RETURN_IF_FAILED(client.Read(length));
  RETURN_IF_FAILED(ReadNames(client, orderBy.names, count, length));
  RETURN_IF_FAILED(client.Read(orderBy.directions, count));
  return client.Read(orderBy.aggregators, count);
}

// Some clients send the name of an encoding instead of a locale. That of the server is accepted.
Status ReadLocale(RequestContext& ccx) {
  Text name;
  RETURN_IF_FAILED(ccx.client.Read(name, kLocaleLength));
  if (IsSameName(name, FromAscii(ccx.instance.transcoder.Name()))) return {};
  MutableStateOf(ccx).body.locale = CreateLocale(name);
  return ccx.body.locale ? Status() : ccx.journal->Report(ZOLT_E_NO_LOCALE, {TextView(name)});
}

Status ReadColumns(RequestContext& ccx) {
  TemporaryColumns& columns = MutableStateOf(ccx).body.columns.emplace();
  QJPLIM_COMPUTEDCOL_PARMS parameters;
  RETURN_IF_FAILED(ccx.client.Read(parameters));
  if (parameters.expressionLength == 0) {
    return ccx.journal->Report(ZOLT_E_EXPRESSION_MISSING, {ccx.header.TableName()});
  }
  RETURN_IF_FAILED(ccx.client.Read(columns.expression, parameters.expressionLength));
  if (const TextView name = FieldText(parameters.name); !name.empty()) {
    columns.names.emplace_back(name);
    return {};
  }

  std::int32_t count, length;
  RETURN_IF_FAILED(ccx.client.Read(count));
  RETURN_IF_FAILED(ccx.client.Read(length));
  return ReadNames(ccx.client, columns.names, count, length);
}

Status ReadTables(RequestContext& ccx) {
  FurtherTables& tables = MutableStateOf(ccx).body.tables.emplace();
  const QJPLIM_MULTITABLE& parameters = tables.parameters;
  RETURN_IF_FAILED(ccx.client.Read(tables.parameters));
  RETURN_IF_FAILED(ccx.client.Read(tables.formatNames, parameters.formatNamesLength));
  RETURN_IF_FAILED(ReadNames(ccx.client, tables.names, parameters.namesLength));
  for (std::string& name : tables.names) CanonicalizeTableName(name, ccx.instance.transcoder.Id());
  return KeepNamed(tables.names, parameters.nameCount);
}

Status ReadGroups(RequestContext& ccx) {
  GroupSelection& groups = MutableStateOf(ccx).body.groups.emplace();
  GroupBySpec& specification = groups.specification;
  RETURN_IF_FAILED(ccx.client.Read(specification));
  RETURN_IF_FAILED(ccx.client.Read(groups.lowerKey, specification.lowerKeyLength));
  RETURN_IF_FAILED(ccx.client.Read(groups.upperKey, specification.upperKeyLength));
  RETURN_IF_FAILED(ccx.client.Read(groups.tableName, specification.tableNameLength));

  const auto& tables = ccx.body.tables;
  if (groups.tableName.empty() && tables && !tables->names.empty()) groups.tableName = tables->names.front();
  if (!groups.tableName.empty() && !(ccx.body.groupNames.empty() && ccx.body.secondList.empty())) {
    return ccx.journal->Report(ZOLT_E_GROUP_TABLE_AND_VARS);
  }
  if (specification.limit < 0) {
    return ccx.journal->Report(ZOLT_E_BAD_PARM_VALUE,
                               {std::int64_t{specification.limit}, "GroupBySpecLimit"});
  }
  if (specification.limit == 0) specification.limit = std::numeric_limits<std::int32_t>::max();
  return {};
}

}  // namespace

Status ReceiveHeader(RequestContext& ccx) {
  QJPLIM_ACTION header;
  RETURN_IF_FAILED(ccx.client.Read(header));
  TakeHeader(ccx, header);
  ccx.logRecord.Begin(header);
  if (header.flags2 & flag2::representationFollows)
    RETURN_IF_FAILED(ccx.client.Read(MutableStateOf(ccx).body.representation));
  if (header.flags2 & flag2::comment)
    RETURN_IF_FAILED(ReadCounted(ccx.client, MutableStateOf(ccx).body.comment));
  if (header.flags & flag::isSigned)
    RETURN_IF_FAILED(ReadCounted(ccx.client, MutableStateOf(ccx).body.signature));
  return {};
}

void TakeHeader(RequestContext& ccx, const QJPLIM_ACTION& header) {
  MutableStateOf(ccx).running = ccx.instance.Data<RunningRequests>().Begin();
  MutableStateOf(ccx).header = header;
  MutableStateOf(ccx).action = &FindAction(header);
}

Status ReceiveWhereAndStuff(RequestContext& ccx) {
  QJPLIM_ACTION& header = MutableStateOf(ccx).header;
  ClientLink& client = ccx.client;
  RequestBody& body = MutableStateOf(ccx).body;

  if ((header.flags & flag::whereLengthFollows) && header.whereLength == 0) {
    RETURN_IF_FAILED(client.Read(header.whereLength));
  }
  RETURN_IF_FAILED(client.Read(MutableStateOf(ccx).visible.where, header.whereLength));
  RETURN_IF_FAILED(client.Read(body.groupNames, header.groupLength));
  if (header.groupLength > 0) RETURN_IF_FAILED(client.Read(body.secondList, header.secondListLength));
  if (header.flags & flag::orderBy) RETURN_IF_FAILED(ReadOrderBy(client, body.orderBy));
  RETURN_IF_FAILED(client.Read(body.formatCatalog, header.formatCatalogLength));
  if (header.flags2 & flag2::partitionKey) {
    RETURN_IF_FAILED(ReadCounted(client, body.partitionKey));
    // A single partition excludes work by partition; an empty key selects neither.
    if (body.partitionKey.empty()) {
      header.flags2 &= ~flag2::partitionKey;
    } else {
      header.flags &= ~flag::byPartition;
    }
  }
  if (header.flags2 & flag2::clientLocale) RETURN_IF_FAILED(ReadLocale(ccx));
  // Terminate has no columns, whatever its flags say.
  if ((header.flags & flag::computedColumns) && header.action != action::terminate)
    RETURN_IF_FAILED(ReadColumns(ccx));
  if (header.flags2 & flag2::multiTable) RETURN_IF_FAILED(ReadTables(ccx));
  if (header.flags2 & flag2::groupBySpecification) RETURN_IF_FAILED(ReadGroups(ccx));
  return {};
}

}  // namespace zolt
