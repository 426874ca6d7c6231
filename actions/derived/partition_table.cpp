// Creates a copy of a table with other partitions.
#include "actions/derived/wire.h"
#include "engines/new_tables/repartition.h"
#include "request/body.h"
#include "request/parameters.h"

namespace zolt {
namespace {

struct PartitionQuery : QJPLIM_PARTITION_PARMS {
  std::vector<const qjVar*> columns;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_PARTITION_PARMS>(*this);
    if (nameCount != 0) list.Columns(columns, nameChars, nameCount);
  }
};

}  // namespace

Status RedistributeData(RequestContext& ccx) {
  Parameters<PartitionQuery> query(ccx);
  RETURN_IF_FAILED(query.Read());
  if (query.nameCount == 0) query.columns = UseAllColumns(ccx);
  const Rows rows = query.options & query.kCompress     ? Rows::Compressed
                    : query.options & query.kDecompress ? Rows::Plain
                                                        : RowsLike(ccx, ccx.visible);
  TemporaryTable newTable;
  Repartitioning repartitioning{.columns = query.columns, .order = ccx.body.orderBy};
  Status status = Agreed(ccx, [&] { return ReadGroupBy(ccx, repartitioning.groupBy); });
  if (status.Ok()) status = RepartitionRows(ccx, ccx.visible, repartitioning, rows, newTable);
  return SendTempTableResult(ccx, status, newTable);
}

}  // namespace zolt
