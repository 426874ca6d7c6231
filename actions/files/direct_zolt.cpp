// Loads a table from the folder that the processes of a grid share.
#include <algorithm>

#include "actions/files/load_rows.h"
#include "actions/files/storage.h"
#include "actions/files/wire.h"
#include "engines/new_tables/filter_rows.h"
#include "engines/values/class_levels.h"
#include "request/body.h"
#include "request/finish_table.h"
#include "request/flags.h"
#include "request/parameters.h"
#include "request/replace.h"
#include "request/saved_files.h"
#include "request/table_keys.h"
#include "request/tables.h"
#include "tables/columns/row_layout.h"
#include "tables/saved/table_file_names.h"

namespace zolt {
namespace {

struct DirectZoltQuery : DirectZoltParameters {
  std::string label;

  void Describe(ParameterList& list) {
    list.Record<DirectZoltParameters>(*this);
    list.Item("NlsenCoding=", labelEncoding);
    list.Elements("Label=", label, labelLength);
  }
};

void Define(const RequestContext& ccx, const StoredTable& stored, const DirectZoltQuery& query,
            ServerTable& table) {
  table.columns = std::make_shared<const qjVarList>(CompleteColumns(
      stored.columns, static_cast<std::int32_t>(stored.recordLength), ccx.header.flags & upload::plainTexts));
  if (const Transcoder* encoding = CreateTranscoder(stored.encoding)) table.encoding = encoding;
  const Transcoder* const ofLabel = CreateTranscoder(query.labelEncoding);
  table.label = (ofLabel ? *ofLabel : ccx.instance.transcoder).Decode(query.label);
  if (table.label.empty()) table.label = stored.label;
  table.partitionBy = stored.partitionBy;
  table.orderBy = stored.orderBy;
  if (!ccx.body.formatCatalog.empty()) table.formatCatalogs = {ccx.body.formatCatalog};
}

}  // namespace

Status DirectZolt(RequestContext& ccx) {
  if (ccx.instance.role == Role::Soloist) return ZOLT_E_NEEDS_GRID;
  std::optional<Folder> folder;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return FindFolder(ccx, folder); }));
  const std::string_view path = WithoutExtension(ccx.header.TableName());
  std::string name = IsOurClient(ccx) ? NewName(ccx) : "";
  if (name.empty()) name = TableNameOf(path, ccx.instance.transcoder.Id());
  TableList::Reservation place;
  RETURN_IF_FAILED(ReserveOrReplace(ccx, name, place));
  auto table = std::make_shared<ServerTable>(NewTable(ccx.instance, name));
  RETURN_IF_FAILED(Agreed(ccx, [&] { return MakeKeys(ccx, *table); }));
  ccx.client.Write(std::int32_t{0});

  const bool clientKeepsKeys = ccx.header.flags2 & flag2::handOverKeys;
  RETURN_IF_FAILED(
      Agreed(ccx, [&] { return clientKeepsKeys ? OfferKeys(ccx, *table) : PublishKeys(ccx, *table); }));
  Parameters<DirectZoltQuery> query(ccx);
  RETURN_IF_FAILED(query.Read());
  SentKey sent;
  RETURN_IF_FAILED(sent.Receive(ccx));
  if (clientKeepsKeys) RETURN_IF_FAILED(Agreed(ccx, [&] { return SettleKeys(ccx, *table); }));

  StoredRows stored;
  RETURN_IF_FAILED(stored.Open(ccx, folder, ToUtf8(ccx.instance.transcoder.Decode(path))));
  const Status loadable =
      Agreed(ccx, [&] { return stored.File() ? CheckLoaded(ccx, *table, *stored.File()) : Status(); });
  if (loadable.Failed()) {  // so that the name is free everywhere if the client retries at once
    place.reset();
    return Agreed(ccx, [&] { return loadable; });
  }
  Secret key;
  if (ccx.Grid().Maximum(stored.IsEncrypted()) > 0) {
    RETURN_IF_FAILED(sent.ToRead(ccx, stored.Table().passwordSalt, key));
  }
  Define(ccx, stored.Table(), query, *table);
  VisibleTable rows = WholeTable(table);
  RETURN_IF_FAILED(Agreed(ccx, [&] { return ChooseRows(ccx, rows, ccx.visible.where); }));
  const bool compress = ccx.header.subAction & upload::compress || stored.Table().Has(BlockHead::kCompressed);
  RETURN_IF_FAILED(stored.FillFromHadoop(ccx, key, rows.clause.get(), compress, *table));
  FinishTable(ccx, *table);
  RETURN_IF_FAILED(StoreLevels(ccx, table));
  return PublishOrReplace(ccx, std::move(place), table);
}

}  // namespace zolt
