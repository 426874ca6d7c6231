// Creates a copy of a table with other partitions.
#include "actions/derived/wire.h"
#include "engines/new_tables/spread.h"
#include "request/body.h"
#include "request/flags.h"
#include "request/parameters.h"

namespace zolt {
namespace {

struct PartitionQuestion : QJPLIM_PARTITION_PARMS {
  std::vector<const qjVar*> columns;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_PARTITION_PARMS>(*this);
    if (nameCount != 0) list.Columns(columns, nameChars, nameCount);
  }
};

}  // namespace

Status RedistributeData(RequestContext& ccx) {
  Parameters<PartitionQuestion> question(ccx);
  RETURN_IF_FAILED(question.Read());
  if (question.nameCount == 0) question.columns = TakeAllColumns(ccx);
  // If a single long text makes all rows long, an uncompressed copy could take a thousand times as much
  // memory.
  const bool staysCompressed = ccx.header.flags2 & flag2::zoltClient &&
                               ccx.work.table->file->IsCompressed() &&
                               !(question.options & question.kDecompress);
  const Rows rows = question.options & question.kCompress || staysCompressed ? Rows::Compressed : Rows::Plain;
  TemporaryTable made;
  Spread spread{.columns = question.columns, .order = ccx.body.orderBy};
  Status status = Agreed(ccx, [&] { return ReadGroupBy(ccx, spread.groupBy); });
  if (status.Ok()) status = SpreadRows(ccx, ccx.work, spread, rows, made);
  return SendTempTableResult(ccx, status, made);
}

}  // namespace zolt
