#include "actions/tables/upload.h"
#include "engines/values/class_levels.h"
#include "request/finish_table.h"
#include "request/flags.h"
#include "request/local_tables.h"
#include "request/replace.h"
#include "request/table_keys.h"
#include "request/tables.h"
#include "request/wire.h"

namespace zolt {
namespace {

Status Upload(RequestContext& ccx, const std::shared_ptr<ServerTable>& table,
              std::vector<std::byte>& copiedRows) {
  RETURN_IF_FAILED(Agreed(ccx, [&] { return MakeKeys(ccx, *table); }));
  ccx.client.Write(std::int32_t{0});
  RETURN_IF_FAILED(Agreed(ccx, [&] { return HandOverKeys(ccx, *table); }));
  ccx.explainsFailure = ccx.header.flags & flag::readByGeneral;
  RETURN_IF_FAILED(ReceiveTableData(ccx, table, copiedRows));
  FinishTable(ccx, *table);
  return StoreLevels(ccx, table);
}

}  // namespace

Status AddTable(RequestContext& ccx) {
  TableList::Reservation name;
  RETURN_IF_FAILED(ReserveOrReplace(ccx, ccx.header.TableName(), name));
  auto table = std::make_shared<ServerTable>(NewTable(ccx.instance, ccx.header.TableName()));
  std::vector<std::byte> copiedRows;
  RETURN_IF_FAILED(Upload(ccx, table, copiedRows));
  RETURN_IF_FAILED(PublishOrReplace(ccx, std::move(name), table));
  if (!copiedRows.empty()) ccx.instance.localTables->AddCopy(table, copiedRows);
  return {};
}

}  // namespace zolt
