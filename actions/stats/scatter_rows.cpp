// The values of some columns row by row, for clients that draw every point themselves.
#include <algorithm>
#include <array>
#include <cstring>
#include <limits>
#include <utility>

#include "actions/stats/actions.h"
#include "actions/stats/wire.h"
#include "engines/ordered_rows.h"
#include "host/api/missing.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

struct PointsQuestion : QJPLIM_SCATTERPLOTREAL_PARMS {
  std::vector<const qjVar*> columns;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_SCATTERPLOTREAL_PARMS>(*this);
    list.NumericColumns(columns, varNameChars, varNameCount);
    list.Item("Category=", category);
  }
};

// Of the rows that a clause selects those that have a value in one of the columns at least.
class DrawableRows final : public WhereClause {
 public:
  DrawableRows(std::shared_ptr<const WhereClause> itsClause, std::vector<WhereColumn> itsColumns)
      : clause(std::move(itsClause)), columns(std::move(itsColumns)) {}

  std::unique_ptr<WhereProgram> CreateProgram() const override {
    return std::make_unique<Program>(clause ? clause->CreateProgram() : nullptr, columns);
  }

 private:
  class Program final : public WhereProgram {
   public:
    Program(std::unique_ptr<WhereProgram> itsWhere, std::vector<WhereColumn> itsColumns)
        : where(std::move(itsWhere)), columns(std::move(itsColumns)) {}

    bool Evaluate(const char* row, const char* computed) override {
      return (!where || where->Evaluate(row, computed)) && HasValue(row, computed);
    }
    std::span<const std::uint16_t> Select(const RowBatch& batch) override {
      std::size_t count = 0;
      const auto look = [&](std::size_t row) {
        places[count] = static_cast<std::uint16_t>(row);
        count += HasValue(batch.first + row * batch.rowLength, batch.computed + row * batch.computedLength);
      };
      if (where) {
        std::ranges::for_each(where->Select(batch), look);
      } else {
        for (std::size_t row = 0; row < batch.count; ++row) look(row);
      }
      return std::span(places).first(count);
    }

   private:
    bool HasValue(const char* row, const char* computed) const {
      return std::ranges::any_of(columns, [&](const WhereColumn& column) {
        double value;
        std::memcpy(&value, (column.isComputed ? computed : row) + column.offset, sizeof value);
        return !IsMissing(value);
      });
    }

    const std::unique_ptr<WhereProgram> where;
    const std::vector<WhereColumn> columns;
    std::array<std::uint16_t, kMaxRows> places;
  };

  const std::shared_ptr<const WhereClause> clause;
  const std::vector<WhereColumn> columns;
};

// The column by which clients tell points apart: its values, or their texts in a format of the request.
Status AddCategory(RequestContext& ccx, const qjVar* column, RecordLayout& records,
                   QJPLIM_SCATTERPLOTREAL& answer) {
  const bool isNumeric = column->type == qjVar::kNumeric;
  TextView formats = ccx.body.tables ? ccx.body.tables->formatNames : TextView();
  const TextView format = TakeName(formats);
  if (!format.empty() && !StripFormat(format, isNumeric)) return ZOLT_E_FORMAT_82E;

  answer.categoryOffset = static_cast<std::int32_t>(records.FieldsLength());
  answer.categoryKind = isNumeric && format.empty() ? answer.kNumeric : answer.kText;
  if (format.empty()) {
    records.Add(PlaceOf(*column));
  } else {
    const FormattedColumn category = FormatColumns({column}, format, true).front();
    std::shared_ptr<const Format> loaded;
    RETURN_IF_FAILED(LoadFormat(ccx, category, loaded));
    records.Add(PlaceOf(*column), std::move(loaded), static_cast<std::size_t>(category.format.width));
  }
  answer.categoryWidth = static_cast<std::int32_t>(records.Fields().back().width);
  return {};
}

Status LayOutPoints(RequestContext& ccx, const PointsQuestion& question, RecordLayout& records,
                    QJPLIM_SCATTERPLOTREAL& answer, Text& names) {
  for (const qjVar* const column : question.columns) {
    records.Add(PlaceOf(*column));
    (names += column->name) += U'\0';
  }
  if (const TextView category = FieldText(question.category); !category.empty()) {
    const qjVar* column;
    RETURN_IF_FAILED(FindColumn(ccx, category, column));
    RETURN_IF_FAILED(AddCategory(ccx, column, records, answer));
    (names += column->name) += U'\0';
  }
  answer.columns = static_cast<std::int32_t>(question.columns.size());
  answer.nameChars = static_cast<std::int32_t>(names.size());
  answer.rowLength = static_cast<std::int32_t>(records.Length());
  return {};
}

}  // namespace

Status RealScatterPlot(RequestContext& ccx) {
  Parameters<PointsQuestion> question(ccx);
  RecordLayout records(RecordLayout::Head::None);
  QJPLIM_SCATTERPLOTREAL answer{};
  Text names;
  Work work = ccx.work;
  std::unique_ptr<OrderedRows> rows;
  const auto find = [&]() -> Status {
    RETURN_IF_FAILED(question.Read());
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      work.clause = std::make_shared<DrawableRows>(work.clause, PlacesOf(question.columns));
      return LayOutPoints(ccx, question, records, answer, names);
    }));
    constexpr std::int64_t kMost = std::numeric_limits<std::int32_t>::max();  // that clients can count
    RETURN_IF_FAILED(FindTableOrder(ccx, work, kMost + 1, rows));
    return rows->Total() > kMost ? ZOLT_E_NO_MEMORY : Status();
  };
  const Status status = Answer(ccx, find());
  ccx.client.Write(std::int32_t{status.Ok()});
  if (status.Failed()) return status;
  answer.rows = static_cast<std::int32_t>(rows->Total());
  ccx.client.Write(answer);
  ccx.client.WriteText(names);
  return SendRows(ccx, *rows, 0, rows->Total(), records);
}

}  // namespace zolt
