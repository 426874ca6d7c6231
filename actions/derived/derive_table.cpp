// Derives a table: a selection of rows and columns, the concatenation with a second table, or the output of a
// program.
#include "actions/derived/wire.h"
#include "engines/new_tables/copy.h"
#include "engines/new_tables/derive.h"
#include "engines/new_tables/spread.h"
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
  Derivation(RequestContext& request, const DeriveParameters& itsQuestion, TemporaryTable& itsResult)
      : ccx(request), question(itsQuestion), made(itsResult) {}

  Status Run() {
    if (question.secondTableLength == 0) return question.program.empty() ? CopySome() : RunProgram();
    const std::string_view name(question.secondTable, sizeof question.secondTable);
    if (question.secondTableLength < 0 || question.secondTableLength > std::ssize(name))
      return ZOLT_E_INVALID_OPTION;
    RETURN_IF_FAILED(
        BindNamedTable(ccx, name.substr(0, static_cast<std::size_t>(question.secondTableLength)), second));
    const bool isProgram = question.mode == question.RunProgram || question.mode == question.RunProgramOnce;
    return isProgram ? RunProgram() : AddSecond();
  }

 private:
  // The client gets the status before rows are created.
  void Begin() { ccx.client.Write(std::int32_t{0}); }
  bool IsGrouped() const { return question.IsPartitioned() && !ccx.body.groupNames.empty(); }
  bool KeepsPartitions() const {
    return question.IsPartitioned() && !IsGrouped() && ccx.work.table->partitions;
  }

  // If rows are partitioned or ordered anew, this can need columns that the result doesn't have.
  Status CopySome() {
    const bool isReordered = KeepsPartitions() && !ccx.body.orderBy.names.empty();
    if (IsGrouped() || isReordered) {
      Spread spread{.columns = question.columns, .order = IsGrouped() ? OrderOfGroups() : ccx.body.orderBy};
      RETURN_IF_FAILED(Agreed(ccx, [&] {
        return IsGrouped() ? ReadGroupBy(ccx, spread.groupBy)
                           : GroupByPartition(ccx, ccx.work, spread.groupBy);
      }));
      return SpreadRows(ccx, ccx.work, spread, Rows::Plain, made, [this] { Begin(); });
    }
    CopiedColumns copied(ccx);
    RETURN_IF_FAILED(Agreed(ccx, [&] { return ChooseColumns(copied); }));
    RETURN_IF_FAILED(AddTempTable(ccx, copied.Layout(), made));
    if (KeepsPartitions()) {
      made.table->partitionBy = ccx.work.table->partitionBy;
      made.table->orderBy = ccx.work.table->orderBy;
    }
    Begin();
    return CopyRows(ccx, ccx.work, *made.table, copied.Map());
  }

  // The order of the partitioned source table, unless the client specifies one.
  OrderBy OrderOfGroups() const {
    const ServerTable& table = *ccx.work.table;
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
    for (const qjVar* const column : question.columns) RETURN_IF_FAILED(copied.Add(ccx.work, *column));
    if (!KeepsPartitions()) return {};
    for (const qjVar* const column : PartitionColumns(*ccx.work.table)) {
      RETURN_IF_FAILED(copied.Add(ccx.work, *column));
    }
    for (TextView names = ccx.work.table->orderBy; !names.empty();) {
      const qjVar* const column = ccx.work.table->columns->FindName(TakeOrderedName(names).name);
      if (column) RETURN_IF_FAILED(copied.Add(ccx.work, *column));
    }
    return {};
  }

  Status RunProgram() {
    using enum DeriveQuestion::Partitions;
    RETURN_IF_FAILED(DeriveRows(ccx,
                                {.program = question.program,
                                 .columns = question.Names(),
                                 .partitions = KeepsPartitions() ? Kept : None},
                                made, [this] { Begin(); }));
    if (!IsGrouped()) return {};
    made.table->partitionBy = ccx.body.groupNames;
    return SpreadPartitions(ccx, *made.table);
  }

  Status ChooseColumns(CopiedColumns& copied, std::vector<const qjVar*>& more) {
    RETURN_IF_FAILED(ChooseColumns(copied));
    if (question.names.empty()) more = AllColumns(second);
    for (const Text& name : question.Names()) {
      RETURN_IF_FAILED(FindColumn(ccx, second, name, more.emplace_back()));
    }
    for (const qjVar* const column : more) copied.AddEmpty(second, *column);
    return {};
  }

  // Columns that only one of the tables has are missing in the rows of the other.
  Status AddSecond() {
    if (IsGrouped() || KeepsPartitions()) return ZOLT_E_ACTION_NOT_APPLICABLE;
    CopiedColumns copied(ccx, ccx.work.table->encoding);
    std::vector<const qjVar*> more;
    RETURN_IF_FAILED(Agreed(ccx, [&] { return ChooseColumns(copied, more); }));
    RETURN_IF_FAILED(AddTempTable(ccx, copied.Layout(), made));
    std::vector<RowMap::Move> moves;
    RETURN_IF_FAILED(Agreed(ccx, [&] { return MapColumns(ccx, second, more, *made.table, moves); }));
    Begin();
    if (question.mode != question.AddTable) return {};
    RETURN_IF_FAILED(CopyRows(ccx, ccx.work, *made.table, copied.Map()));
    const RowMap map(*made.table->columns, made.table->file->RowLength(), std::move(moves));
    return Agreed(ccx, [&] { return CollectRows(ccx, second, map, *made.table->file); });
  }

  RequestContext& ccx;
  const DeriveParameters& question;
  TemporaryTable& made;
  Work second;
};

}  // namespace

Status DeriveTable(RequestContext& ccx) {
  Parameters<DeriveParameters> question(ccx);
  RETURN_IF_FAILED(question.Read());
  if (question.nameChars == 0) question.columns = TakeAllColumns(ccx);
  TemporaryTable made;
  const Status status = Derivation(ccx, question, made).Run();
  return SendTempTableResult(ccx, status, made);
}

}  // namespace zolt
