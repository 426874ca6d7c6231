// Sort orders that are stored with a table, so that clients can page through large ones.
#include <algorithm>
#include <optional>
#include <utility>

#include "actions/rows/orders.h"
#include "actions/rows/wire.h"
#include "request/body.h"
#include "request/heartbeat.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "request/tables.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

// Progress values for the client.
constexpr std::int32_t kSorted = 1, kDone = 100;
constexpr std::chrono::seconds kMaxSilence{10};  // maximum time without a message to the client

struct SortOrderQuery : QJPLIM_SORT_PARMS {
  OrderRequest order;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_SORT_PARMS>(*this);
    list.Columns(order.columns, nameChars, nameCount);
    list.Elements(order.directions, nameCount);
    std::vector<std::int32_t> shown;
    for (const std::int8_t direction : order.directions) {
      shown.push_back(std::min<std::int32_t>(static_cast<std::uint8_t>(direction), 3));
    }
    list.Item("SortOrder=", shown);
  }
};

bool IsSame(const SortOrder& a, const SortOrder& b) {
  const auto isSameName = [](TextView mine, TextView other) {
    while (!mine.empty() && !other.empty()) {
      if (!IsSameName(TakeName(mine), TakeName(other))) return false;
    }
    return mine.empty() && other.empty();
  };
  return a.table->file == b.table->file && a.partition == b.partition && a.directions == b.directions &&
         a.most == b.most && a.formulas == b.formulas && a.rights == b.rights && a.where == b.where &&
         a.isOurs == b.isOurs && a.conditions == b.conditions && isSameName(a.names, b.names);
}

// Returns 0 unless all processes have it: a purge may have removed it in some.
std::int32_t FindSame(RequestContext& ccx, const SortOrder& wanted) {
  const auto tables = LockTables(ccx);
  const auto orders = ccx.visible.table->identity->orders.All();
  const auto found =
      std::ranges::find_if(orders, [&](const auto& stored) { return IsSame(*stored, wanted); });
  return static_cast<std::int32_t>(ccx.Grid().Minimum(found == orders.end() ? 0 : (*found)->number));
}

std::int32_t StoreOrder(RequestContext& ccx, SortOrder order) {
  const auto tables = LockTables(ccx);
  const std::shared_ptr<TableIdentity>& identity = ccx.visible.table->identity;
  order.number = ++identity->lastOrder;
  identity->orders.Add(std::make_shared<const SortOrder>(std::move(order)));
  return identity->lastOrder;
}

Status Add(RequestContext& ccx, SortOrderQuery& query, std::int32_t& number) {
  if (query.order.directions.size() != query.order.columns.size()) return ZOLT_E_INVALID_OPTION;
  if (ccx.body.tables) query.order.formats = ccx.body.tables->formatNames;
  SortOrder order = DescribeOrder(ccx, query.order);
  number = FindSame(ccx, order);
  if (number != 0) return {};

  std::optional<Heartbeat> heartbeat;  // also sends while this process waits for the others
  const Status status = Agreed(ccx, [&] {
    if (ccx.instance.TalksToClients()) heartbeat.emplace(ccx.client, kSorted, kMaxSilence);
    RETURN_IF_FAILED(MakeSortKey(ccx, query.order, order.key));
    RowSource source;
    RowNumbers rows;
    RETURN_IF_FAILED(SortRows(ccx, *order.key, order.most, source, rows));
    order.rows = std::make_shared<const RowNumbers>(std::move(rows));
    return Status();
  });
  heartbeat.reset();
  RETURN_IF_FAILED(status);
  ccx.client.Write(kSorted);
  number = StoreOrder(ccx, std::move(order));
  return {};
}

}  // namespace

Status AddSortOrder(RequestContext& ccx) {
  Parameters<SortOrderQuery> query(ccx);
  std::int32_t number = 0;
  Status status = query.Read();
  // The status that clients expect if there are no names.
  if (status == ZOLT_E_FORMAT_INVALID) status = ZOLT_E_NO_MEMORY;
  if (status.Ok()) status = Add(ccx, query, number);
  if (query.nameChars != 0) ccx.client.Write(kDone);  // otherwise nothing has begun
  status = SendStatus(ccx, status);
  if (status.Ok()) ccx.client.Write(number);
  return status;
}

Status SortOrderInfo(RequestContext& ccx) {
  std::vector<SortOrders::Order> orders = ccx.visible.table->identity->orders.All();
  std::erase_if(orders, [&](const auto& order) { return !MayUse(ccx.visible, *order); });
  SendRCAndMessages(ccx, {});
  ccx.client.Write(static_cast<std::int32_t>(orders.size()));
  for (const auto& order : orders) {
    ccx.client.Write(order->number);
    ccx.client.Write(static_cast<std::int32_t>(order->names.size()));
    ccx.client.WriteText(order->names);
    ccx.client.Write(std::as_bytes(std::span(order->directions)));
  }
  return {};
}

}  // namespace zolt
