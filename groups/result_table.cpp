#include "groups/result_table.h"

#include <algorithm>
#include <atomic>

#include "host/api/missing.h"
#include "request/reply.h"
#include "workers/pool.h"

namespace zolt {
namespace {

// A column that is a key for the second time gets a number: `year3` and `year3_f`.
Text NameOf(const GroupBy& groupBy, std::size_t place) {
  const auto isSame = [&](const FormattedColumn& other) {
    return other.column == groupBy.columns[place].column;
  };
  const auto end = groupBy.columns.begin() + static_cast<std::ptrdiff_t>(place);
  Text name = groupBy.columns[place].column->name;
  if (std::find_if(groupBy.columns.begin(), end, isSame) == end) return name;
  const std::string number = std::to_string(place + 1);
  name.resize(std::min(name.size(), RowLayout::kLongestName - 2 - number.size()));  // "_f" follows
  return name.append(number.begin(), number.end());
}

// As rows keep it. Of a bin the number that stands for it.
void AddRaw(const KeyColumn& column, const Levels& levels, std::uint32_t level, RowWriter& row) {
  if (column.place.isText) return void(row.Add(levels.Raw(level)));
  const double number = levels.Number(level);
  const bool isBin = column.bins && !IsMissing(number);
  row.Add(isBin ? column.bins->Anchor(static_cast<std::int64_t>(number)) : number);
}

Status WriteRows(RequestContext& ccx, const GroupBy& groupBy, const std::vector<const GroupKeys*>& partitions,
                 const RowLayout& layout, const WriteGroup& write, TableFile& file) {
  constexpr std::size_t kGroupsOfAPiece = 1024;
  const std::vector<GroupPlace> order = OrderGroups(partitions, groupBy.orders);
  // Where many values have one text, partitions may know different ones: together they know the smallest.
  GroupKeys together(groupBy.keys);
  const bool mayDiffer =
      groupBy.keys.size() > 1 && std::ranges::any_of(groupBy.keys, [](const KeyColumn& column) {
        return !column.ShowsRaw() && !column.bins;
      });
  for (std::size_t i = 0; mayDiffer && i < order.size(); ++i) {
    (void)together.Take(*partitions[order[i].partition], order[i].number);  // as group i
  }
  const std::size_t pieces = (order.size() + kGroupsOfAPiece - 1) / kGroupsOfAPiece;
  std::vector<std::shared_ptr<const FileBlock>> blocks(pieces);
  const auto writePiece = [&](std::size_t piece) -> Status {
    GroupRows rows(groupBy, layout);
    const std::size_t begin = piece * kGroupsOfAPiece;
    for (std::size_t i = begin; i < std::min(begin + kGroupsOfAPiece, order.size()); ++i) {
      mayDiffer ? rows.Begin(together, static_cast<std::uint32_t>(i))
                : rows.Begin(*partitions[order[i].partition], order[i].number);
      write(order[i], rows);
    }
    const std::vector<std::byte> bytes = rows.Take();
    RETURN_IF_FAILED(file.Limit().CheckMemLimit(static_cast<double>(bytes.size())));
    blocks[piece] = file.MakeBlock(bytes);
    return {};
  };
  RETURN_IF_FAILED(RunJobs(ccx.Workers(), pieces, pieces, writePiece));
  for (auto& block : blocks) {
    if (block) file.ShareBlock(std::move(block));
  }
  return {};
}

}  // namespace

void AddKeyColumns(const GroupBy& groupBy, RowLayout& layout) {
  for (std::size_t i = 0; i < groupBy.columns.size(); ++i) {
    const auto& [source, format] = groupBy.columns[i];
    const auto width = static_cast<std::int32_t>(Levels(groupBy.keys[i]).Width());
    qjVar column = *source;
    column.name = NameOf(groupBy, i);
    layout.AddRawVar(column, format);
    layout.AddFormattedVar(column, {.name = U"$", .width = width, .w = width});
  }
}

std::vector<std::string> AddNameColumn(const RequestContext& ccx, const std::vector<const qjVar*>& columns,
                                       RowLayout& layout) {
  constexpr std::size_t kLongest = 64;
  const Transcoder& encoding = *ccx.work.table->encoding;
  std::vector<std::string> names;
  std::size_t width = 1;
  for (const qjVar* const column : columns) {
    const std::string name = encoding.Encode(column->name);
    names.emplace_back(encoding.Cut(name, kLongest));
    width = std::max(width, names.back().size());
  }
  layout.AddChrVar(U"_Column_", static_cast<std::int64_t>(width));
  return names;
}

void AddKey(const GroupBy& groupBy, const GroupKeys& keys, std::uint32_t group, std::size_t column,
            RowWriter& row) {
  const Levels& levels = keys.Column(column);
  const std::uint32_t level = keys.Level(group, column);
  AddRaw(groupBy.keys[column], levels, level, row);
  row.Add(levels.Text(level));
}

RowWriter& GroupRows::Add() {
  for (std::size_t i = 0; i < groupBy.keys.size(); ++i) AddKey(groupBy, *keys, number, i, rows);
  return rows;
}

Status MakeGroupTable(RequestContext& ccx, const GroupBy& groupBy,
                      const std::vector<const GroupKeys*>& partitions, const RowLayout& layout,
                      const WriteGroup& write, TemporaryTable& made) {
  const bool isPartitioned = !groupBy.keys.empty() && !(ccx.header.flags2 & flag2::withoutPartitions);
  const bool compress =
      ccx.body.tables && ccx.body.tables->parameters.options & QJPLIM_MULTITABLE::kCompressResult;
  RETURN_IF_FAILED(
      AddTempTable(ccx, layout, made, compress && !isPartitioned ? Rows::Compressed : Rows::Plain));
  return Agreed(ccx, [&] {
    ServerTable& table = *made.table;
    RETURN_IF_FAILED(WriteRows(ccx, groupBy, partitions, layout, write, *table.file));
    if (!isPartitioned) return Status();
    const std::vector<TextView> catalogs = FormatCatalogs(ccx);  // those that the keys were written with
    table.formatCatalogs.assign(catalogs.begin(), catalogs.end());
    for (std::size_t i = 0; i < groupBy.keys.size(); ++i) {
      (table.partitionBy += (*table.columns)[2 * i].name) += U'\0';
    }
    return PartitionTable(ccx, table, compress);
  });
}

bool AnswerWithTable(RequestContext& ccx, Status& status, TemporaryTable& made) {
  if (made.table) status = SendTempTableResult(ccx, status, made);
  if (ccx.answered) return true;
  (void)Answer(ccx, status);
  return false;
}

}  // namespace zolt
