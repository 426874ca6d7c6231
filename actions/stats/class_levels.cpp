#include "actions/stats/client_stats.h"
#include "request/flags.h"
#include "request/reply.h"
#include "request/wire.h"

namespace zolt {
namespace {

struct ClassColumn {
  FormattedColumn column;
  std::shared_ptr<const CountedLevels> levels;
};

// Finds the class column that the client names, or all visible class columns if it names none.
Status ChooseClassColumns(RequestContext& ccx, std::vector<const qjVar*>& columns) {
  const TextView name = FieldText(ccx.header.firstColumn);
  if (name.empty()) {
    columns = ColumnsWithLevels(ccx.visible);
    return columns.empty() ? ZOLT_E_NO_CLASS_COLUMNS : Status();
  }
  const qjVar* column;
  RETURN_IF_FAILED(FindColumn(ccx, name, column));
  if (column->measure == 1) columns.push_back(column);
  return {};
}

Status FindAllClassLevels(RequestContext& ccx, std::vector<ClassColumn>& found) {
  std::vector<const qjVar*> columns;
  RETURN_IF_FAILED(ChooseClassColumns(ccx, columns));
  VisibleTable all = ccx.visible;  // because rows are selected anew, without the request's clause
  RETURN_IF_FAILED(Agreed(ccx, [&] { return ChooseRows(ccx, all, {}); }));
  for (const FormattedColumn& column : FormatColumns(columns, {}, true)) {
    found.push_back({column, {}});
    RETURN_IF_FAILED(FindLevels(ccx, all, *column.column, found.back().levels));
  }
  return {};
}

template <typename Values>
Values Reversed(const Values& values, std::size_t count) {
  Values turned;
  const auto width = static_cast<std::ptrdiff_t>(count > 0 ? values.size() / count : 0);
  for (auto end = values.end(); end != values.begin(); end -= width) {
    turned.insert(turned.end(), end - width, end);
  }
  return turned;
}

CountedLevels Reversed(const CountedLevels& levels) {
  const std::size_t count = levels.rows.size();
  if (!levels.ends.empty()) {
    CountedLevels turned;
    for (std::size_t i = count; i-- > 0;) turned.AddLong(levels.rows[i], levels.Trimmed(i));
    return turned;
  }
  return {Reversed(levels.rows, count), Reversed(levels.values, count), Reversed(levels.Texts(), count)};
}

}  // namespace

Status ClassLevels(RequestContext& ccx) {
  std::vector<ClassColumn> found;
  const Status status = SendStatus(ccx, FindAllClassLevels(ccx, found), found);
  const bool isDescending = ccx.header.flags & flag::levelsDescending;
  for (const auto& [column, levels] : found) {
    WriteLevels(ccx.client, column, isDescending ? Reversed(*levels) : *levels);
  }
  return status;
}

}  // namespace zolt
