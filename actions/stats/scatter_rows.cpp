// Values of columns row by row, for clients that draw all points themselves.
#include <limits>

#include "actions/stats/plot_wire.h"
#include "engines/sort/ordered_rows.h"
#include "request/body.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "runtime/text/strings.h"
#include "scan/missing_value_filter.h"

namespace zolt {
namespace {

struct PointsQuery : QJPLIM_SCATTERPLOTREAL_PARMS {
  std::vector<const qjVar*> columns;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_SCATTERPLOTREAL_PARMS>(*this);
    list.NumericColumns(columns, varNameChars, varNameCount);
    list.Item("Category=", category);
  }
};

// Adds the column that distinguishes points: its values, or texts if the request has a format for it.
Status AddCategory(RequestContext& ccx, const qjVar* column, RecordLayout& records,
                   QJPLIM_SCATTERPLOTREAL& result) {
  const bool isNumeric = column->type == qjVar::kNumeric;
  TextView formats = ccx.body.tables ? ccx.body.tables->formatNames : TextView();
  const TextView format = TakeName(formats);
  if (!format.empty() && !StripFormat(format, isNumeric)) return ZOLT_E_UNKNOWN_FORMAT;

  result.categoryOffset = static_cast<std::int32_t>(records.FieldsLength());
  result.categoryKind = isNumeric && format.empty() ? result.kNumeric : result.kText;
  if (format.empty()) {
    records.Add(PlaceOf(*column));
  } else {
    FormattedColumn category = FormatColumns({column}, format, true).front();
    std::shared_ptr<const Format> loaded;
    RETURN_IF_FAILED(LoadFormat(ccx, ccx.visible, category, loaded));
    records.Add(PlaceOf(*column), std::move(loaded), static_cast<std::size_t>(category.format.width));
  }
  result.categoryWidth = static_cast<std::int32_t>(records.Fields().back().width);
  return {};
}

Status LayOutPoints(RequestContext& ccx, const PointsQuery& query, RecordLayout& records,
                    QJPLIM_SCATTERPLOTREAL& result, Text& names) {
  for (const qjVar* const column : query.columns) {
    records.Add(PlaceOf(*column));
    (names += column->name) += U'\0';
  }
  if (const TextView category = FieldText(query.category); !category.empty()) {
    const qjVar* column;
    RETURN_IF_FAILED(FindColumn(ccx, category, column));
    RETURN_IF_FAILED(AddCategory(ccx, column, records, result));
    (names += column->name) += U'\0';
  }
  result.columns = static_cast<std::int32_t>(query.columns.size());
  result.nameChars = static_cast<std::int32_t>(names.size());
  result.rowLength = static_cast<std::int32_t>(records.Length());
  return {};
}

}  // namespace

Status RealScatterPlot(RequestContext& ccx) {
  Parameters<PointsQuery> query(ccx);
  RecordLayout records(RecordLayout::Head::None);
  QJPLIM_SCATTERPLOTREAL result{};
  Text names;
  VisibleTable visible = ccx.visible;
  std::unique_ptr<OrderedRows> rows;
  const auto find = [&]() -> Status {
    RETURN_IF_FAILED(query.Read());
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      visible.clause = WithoutMissing(visible.clause, PlacesOf(query.columns), ValuesIn::AnyColumn);
      return LayOutPoints(ccx, query, records, result, names);
    }));
    constexpr std::int64_t kMost = std::numeric_limits<std::int32_t>::max();  // limit of clients
    RETURN_IF_FAILED(FindTableOrder(ccx, visible, kMost + 1, rows));
    return rows->Total() > kMost ? ZOLT_E_NO_MEMORY : Status();
  };
  const Status status = SendStatus(ccx, find());
  ccx.client.Write(std::int32_t{status.Ok()});
  if (status.Failed()) return status;
  result.rows = static_cast<std::int32_t>(rows->Total());
  ccx.client.Write(result);
  ccx.client.WriteText(names);
  return SendRows(ccx, *rows, 0, rows->Total(), records);
}

}  // namespace zolt
