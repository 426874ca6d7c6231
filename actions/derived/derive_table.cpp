// Derives a table: a selection of rows and columns, the concatenation with a second table, or the output of a
// program.
#include "actions/derived/wire.h"
#include "engines/new_tables/copy.h"
#include "engines/new_tables/derive.h"
#include "engines/new_tables/repartition.h"
#include "request/access.h"
#include "request/body.h"
#include "request/parameters.h"
#include "runtime/text/strings.h"
#include "tables/partitions.h"

namespace zolt {
namespace {

struct DeriveParameters : QJPLIM_DERIVE_PARMS {
  std::vector<const qjVar*> columns;
  Text names, program;
  std::string extraText;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_DERIVE_PARMS>(*this);
    if (nameChars != 0) list.Columns(columns, nameChars, nameCount);
    list.Elements(names, columnChars);
    list.Elements(program, programChars);
    list.Elements(extraText, extraBytes);
  }

  std::vector<Text> Names() const {
    std::vector<Text> split;
    for (TextView rest = names; !rest.empty();) split.emplace_back(TakeName(rest));
    return split;
  }
  bool IsPartitioned() const { return !(flags & kNotPartitioned); }
};

class Derivation {
 public:
  Derivation(RequestContext& request, const DeriveParameters& itsQuery, TemporaryTable& itsResult)
      : ccx(request), query(itsQuery), newTable(itsResult) {}

  Status Run() {
    if (query.secondTableLength == 0) return query.program.empty() ? CopySome() : RunProgram();
    const std::string_view name(query.secondTable, sizeof query.secondTable);
    if (query.secondTableLength < 0 || query.secondTableLength > std::ssize(name))
      return ZOLT_E_INVALID_OPTION;
    const Status bound =
        BindNamedTable(ccx, name.substr(0, static_cast<std::size_t>(query.secondTableLength)), second);
    // Clients expect the status for a wrong key to the server.
    if (bound == ZOLT_E_NOT_AUTHORIZED) return ZOLT_E_PERMISSION_VALUE;
    RETURN_IF_FAILED(bound);
    const bool isProgram = query.mode == query.RunProgram || query.mode == query.RunProgramOnce;
    return isProgram ? RunProgram() : AddSecond();
  }

 private:
  // The client gets the status before rows are created.
  void Begin() { ccx.client.Write(std::int32_t{0}); }
  bool IsGrouped() const { return query.IsPartitioned() && !ccx.body.groupNames.empty(); }
  bool KeepsPartitions() const {
    return query.IsPartitioned() && !IsGrouped() && ccx.visible.table->partitions;
  }

  // If rows are partitioned or ordered anew, this can need columns that the result doesn't have.
  Status CopySome() {
    const bool isReordered = KeepsPartitions() && !ccx.body.orderBy.names.empty();
    if (IsGrouped() || isReordered) {
      Repartitioning repartitioning{.columns = query.columns,
                                    .order = IsGrouped() ? OrderOfGroups() : ccx.body.orderBy};
      LevelOptions options = ReadLevelOptions(ccx.header);
      options.keepsMissing = true;  // a copy has all rows
      RETURN_IF_FAILED(Agreed(ccx, [&] {
        return IsGrouped() ? ReadGroupBy(ccx, options, repartitioning.groupBy)
                           : GroupByPartition(ccx, ccx.visible, repartitioning.groupBy);
      }));
      return RepartitionRows(ccx, ccx.visible, repartitioning, Rows::Plain, newTable, [this] { Begin(); });
    }
    CopiedColumns copied(ccx);
    RETURN_IF_FAILED(Agreed(ccx, [&] { return ChooseColumns(copied); }));
    RETURN_IF_FAILED(AddTempTable(ccx, copied.Layout(), newTable));
    if (KeepsPartitions()) {
      newTable.table->partitionBy = ccx.visible.table->partitionBy;
      newTable.table->orderBy = ccx.visible.table->orderBy;
    }
    Begin();
    return CopyRows(ccx, ccx.visible, *newTable.table, copied.Map());
  }

  // The order of the partitioned source table, unless the client specifies one.
  OrderBy OrderOfGroups() const {
    const ServerTable& table = *ccx.visible.table;
    OrderBy order = ccx.body.orderBy;
    if (!table.partitions || !order.names.empty()) return order;
    for (TextView names = table.orderBy; !names.empty();) {
      const auto [name, isDescending] = TakeOrderedName(names);
      if (!table.columns->FindName(name)) continue;
      order.names.emplace_back(name);
      order.directions.push_back(isDescending);
    }
    return order;
  }

  Status ChooseColumns(CopiedColumns& copied) {
    for (const qjVar* const column : query.columns) RETURN_IF_FAILED(copied.Add(ccx.visible, *column));
    if (!KeepsPartitions()) return {};
    for (const qjVar* const column : PartitionColumns(*ccx.visible.table)) {
      RETURN_IF_FAILED(copied.Add(ccx.visible, *column));
    }
    for (TextView names = ccx.visible.table->orderBy; !names.empty();) {
      const qjVar* const column = ccx.visible.table->columns->FindName(TakeOrderedName(names).name);
      if (column) RETURN_IF_FAILED(copied.Add(ccx.visible, *column));
    }
    return {};
  }

  Status RunProgram() {
    using enum DeriveOptions::Partitions;
    RETURN_IF_FAILED(DeriveRows(
        ccx,
        {.program = query.program, .columns = query.Names(), .partitions = KeepsPartitions() ? Always : None},
        newTable, [this] { Begin(); }));
    if (!IsGrouped()) return {};
    newTable.table->partitionBy = ccx.body.groupNames;
    return RepartitionTable(ccx, *newTable.table);
  }

  Status ChooseColumns(CopiedColumns& copied, std::vector<const qjVar*>& secondColumns) {
    RETURN_IF_FAILED(ChooseColumns(copied));
    if (query.names.empty()) secondColumns = AllColumns(second);
    for (const Text& name : query.Names()) {
      RETURN_IF_FAILED(FindColumn(ccx, second, name, secondColumns.emplace_back()));
    }
    for (const qjVar* const column : secondColumns) copied.AddEmpty(second, *column);
    return {};
  }

  // Columns that only one of the tables has are missing in the rows of the other.
  Status AddSecond() {
    if (IsGrouped() || KeepsPartitions()) return ZOLT_E_ACTION_NOT_APPLICABLE;
    CopiedColumns copied(ccx, ccx.visible.table->encoding);
    std::vector<const qjVar*> secondColumns;
    RETURN_IF_FAILED(Agreed(ccx, [&] { return ChooseColumns(copied, secondColumns); }));
    RETURN_IF_FAILED(AddTempTable(ccx, copied.Layout(), newTable));
    std::vector<RowMap::Move> moves;
    RETURN_IF_FAILED(
        Agreed(ccx, [&] { return MapColumns(ccx, second, secondColumns, *newTable.table, moves); }));
    Begin();
    if (query.mode != query.AddTable) return {};
    RETURN_IF_FAILED(CopyRows(ccx, ccx.visible, *newTable.table, copied.Map()));
    const RowMap map(*newTable.table->columns, newTable.table->file->RowLength(), std::move(moves));
    return Agreed(ccx, [&] { return CollectRows(ccx, second, map, *newTable.table->file); });
  }

  RequestContext& ccx;
  const DeriveParameters& query;
  TemporaryTable& newTable;
  VisibleTable second;
};

}  // namespace

Status DeriveTable(RequestContext& ccx) {
  Parameters<DeriveParameters> query(ccx);
  RETURN_IF_FAILED(query.Read());
  if (query.nameChars == 0) query.columns = UseAllColumns(ccx);
  TemporaryTable newTable;
  const Status status = Derivation(ccx, query, newTable).Run();
  return SendTempTableResult(ccx, status, newTable);
}

}  // namespace zolt
