// Joins a fact table with its dimensions (star schema).
#include <algorithm>
#include <string>

#include "actions/derived/wire.h"
#include "engines/join/join.h"
#include "host/api/interruption.h"
#include "request/columns.h"
#include "request/copied_columns.h"
#include "request/parameters.h"
#include "results/table_reply.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

struct DimensionQuery : QJPLIM_DIMENSION {
  Text names;

  bool HasLongPrefix() const { return flags & kLongPrefix; }
  std::string_view Prefix() const {
    if (!HasLongPrefix()) return {prefix, static_cast<std::size_t>(prefixLength)};
    const std::string_view whole(tableName, sizeof tableName);
    const std::size_t begin = std::min(FieldText(tableName).size() + 1, whole.size());
    return whole.substr(begin, whole.find('\0', begin) - begin);
  }
};

struct SchemaQuery : QJPLIM_SCHEMA_PARMS {
  std::size_t tables;          // tables in the request
  const Transcoder* encoding;  // of their names
  std::vector<DimensionQuery> dimensions{};

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_SCHEMA_PARMS>(*this);
    if (!list.Check(dimensionCount > 0 && std::cmp_equal(dimensionCount, tables))) return;
    dimensions.resize(tables);
    for (std::size_t i = 0; i < dimensions.size(); ++i) {
      list.Record<QJPLIM_DIMENSION>(dimensions[i]);
      list.Elements(dimensions[i].names, dimensions[i].nameChars);
      list.Item("Dimension-" + std::to_string(i) + "=", Show(dimensions[i]));
    }
  }

  // Fills in defaults.
  void Complete() {
    for (std::size_t i = 0; i < dimensions.size(); ++i) {
      DimensionQuery& dimension = dimensions[i];
      if (dimension.prefixLength == 0) {
        const std::string defaultValue = "Dim" + std::to_string(i + 1);
        dimension.prefixLength =
            static_cast<std::int32_t>(defaultValue.copy(dimension.prefix, sizeof dimension.prefix));
      } else if (flags & kPrefixLabels) {
        dimension.flags |= dimension.kPrefixLabels;
      }
      if (FieldText(dimension.factKey).empty()) std::ranges::copy(dimension.key, dimension.factKey);
      if (FieldText(dimension.key).empty()) std::ranges::copy(dimension.factKey, dimension.key);
    }
  }

 private:
  Text Show(const DimensionQuery& dimension) const {
    Text shown;
    AddPart(shown, U"tableName=", encoding->Decode(FieldText(dimension.tableName)));
    AddPart(shown, U" varNames=", dimension.names);
    AddPart(shown, U" factKey=", FieldText(dimension.factKey));
    AddPart(shown, U" dimKey=", FieldText(dimension.key));
    AddPart(shown, U" dimName=", encoding->Decode(FieldText(dimension.prefix)));
    if (dimension.flags != 0) AddPart(shown, U" dimFlags=", FromAscii(std::to_string(dimension.flags)));
    return shown;
  }
};

// Checks the dimensions, and chooses the columns of the joined table.
class SchemaMaker {
 public:
  SchemaMaker(RequestContext& request, SchemaQuery& itsQuery) : ccx(request), query(itsQuery) {}

  Status Prepare() {
    RETURN_IF_FAILED(CheckTables());
    for (std::size_t i = 0; i < query.dimensions.size(); ++i) {
      RETURN_IF_FAILED(AddDimension(query.dimensions[i], ccx.furtherTables[i]));
    }
    LayOut();
    return {};
  }

  std::vector<Dimension> dimensions;
  RowLayout layout;

 private:
  struct NewColumn {
    qjVar column;
    const ServerTable* source;
    bool isRenamed;  // so that its name may already exist
  };

  Status CheckTables() {
    for (std::size_t i = 0; i < query.dimensions.size(); ++i) {
      const DimensionQuery& dimension = query.dimensions[i];
      const bool hasPrefix =
          dimension.prefixLength > 0 && dimension.prefixLength <= std::ssize(dimension.prefix);
      if (!hasPrefix) return ZOLT_E_INVALID_OPTION;
      if (FieldText(dimension.key).empty()) return ZOLT_E_DIMENSION_WITHOUT_KEY;
      std::string name(FieldText(dimension.tableName));
      CanonicalizeTableName(name, ccx.instance.transcoder.Id());
      if (name != ccx.furtherTables[i].table->name) return ZOLT_E_INVALID_OPTION;
    }
    // Views refer to the rows of the fact table. Other clients get no compressed tables.
    const auto isCompressed = [](const VisibleTable& visible) { return visible.file->IsCompressed(); };
    const bool mustBePlain = !IsOurClient(ccx);
    if (((mustBePlain || query.flags & query.kView) && isCompressed(ccx.visible)) ||
        (mustBePlain && std::ranges::any_of(ccx.furtherTables, isCompressed))) {
      return ccx.journal->Report(ZOLT_E_TABLE_IS_COMPRESSED, {TextView(U"Schema")});
    }
    const auto isView = [](const VisibleTable& visible) { return visible.table->isView; };
    if (isView(ccx.visible) || std::ranges::any_of(ccx.furtherTables, isView)) return ZOLT_E_SCHEMA_OF_VIEW;
    std::vector<Text> prefixes;
    for (const DimensionQuery& dimension : query.dimensions) {
      const Text prefix = PrefixOf(dimension);
      const auto isSame = [&](const Text& other) { return IsSameName(prefix, other); };
      if (std::ranges::any_of(prefixes, isSame))
        return ccx.journal->Report(ZOLT_E_DIMENSION_PREFIX, {TextView(prefix)});
      prefixes.push_back(prefix);
    }
    return {};
  }

  Text PrefixOf(const DimensionQuery& dimension) const {
    return ccx.instance.transcoder.Decode(dimension.Prefix());
  }

  Status AddDimension(const DimensionQuery& wanted, const VisibleTable& table) {
    Dimension dimension{&table, nullptr, nullptr, {}};
    RETURN_IF_FAILED(FindColumn(ccx, FieldText(wanted.factKey), dimension.factKey));
    RETURN_IF_FAILED(FindColumn(ccx, table, FieldText(wanted.key), dimension.key));
    // Lengths of texts in different encodings aren't comparable.
    const Transcoder* const encoding = ccx.visible.table->encoding;
    const bool hasLengths = dimension.key->type == qjVar::kNumeric || table.table->encoding == encoding;
    if (dimension.factKey->type != dimension.key->type ||
        (hasLengths && dimension.factKey->length != dimension.key->length)) {
      return ccx.journal->Report(ZOLT_E_KEY_VARS_DIFFER,
                                 {TextView(dimension.factKey->name), TextView(dimension.key->name)});
    }
    std::vector<const qjVar*>& columns = dimension.columns;
    RETURN_IF_FAILED(AddColumns(ccx, table, wanted.names, columns));
    for (const qjVar* const column : columns) {
      if (column->offset < 0)
        return ccx.journal->Report(ZOLT_E_DIMENSION_COMPUTED_COLUMN, {TextView(column->name)});
    }
    if (columns.empty()) {
      for (const qjVar& column : *table.table->columns) {
        RETURN_IF_FAILED(CheckVarWithSig(ccx, table, column));
        if (column.offset >= 0) columns.push_back(&column);
      }
    }
    std::erase(columns, dimension.key);
    for (const qjVar* const column : columns) AddColumn(*column, *table.table, wanted);
    dimensions.push_back(std::move(dimension));
    return {};
  }

  void AddColumn(const qjVar& source, const ServerTable& table, const DimensionQuery& dimension) {
    const Text prefix = PrefixOf(dimension);
    qjVar column = source;
    column.name = prefix + U"_" + source.name;
    if (dimension.flags & dimension.kPrefixLabels && !column.label.empty()) {
      column.label = prefix + U" " + column.label;
    }
    if (dimension.HasLongPrefix() && column.name.size() > ColumnName::kLongest) {
      if (column.label.empty()) column.label = column.name;
      column.name = UniqueName(ColumnName({}, prefix, U"_" + source.name), [](TextView) { return false; });
    }
    const bool isRenamed =
        column.name.size() > ColumnName::kLongest || ccx.visible.table->columns->FindName(column.name);
    added.push_back({std::move(column), &table, isRenamed});
  }

  // Replaces the last characters by a number.
  static void MakeUnique(NameSet& taken, Text& name) {
    for (int i = 1; !taken.insert(name).second; ++i) {
      CheckInterruption();
      const Text number = FromAscii(std::to_string(i));
      name.replace(name.size() - std::min(number.size(), name.size()), name.npos, number);
    }
  }

  void LayOut() {
    NameSet taken;
    for (const qjVar& column : *ccx.visible.table->columns) {
      if (column.offset < 0) continue;
      (void)CopyColumn(*ccx.visible.table, column, layout);
      taken.insert(column.name);
    }
    for (const NewColumn& each : added) {
      if (!each.isRenamed) taken.insert(each.column.name);
    }
    for (auto& [column, source, isRenamed] : added) {
      const Text whole = column.name;
      column.name.resize(std::min(whole.size(), ColumnName::kLongest));
      if (isRenamed) MakeUnique(taken, column.name);
      if (column.label.empty() && column.name != whole) column.label = whole;
      (void)CopyColumn(*source, column, layout, {}, ccx.visible.table->encoding);
    }
  }

  RequestContext& ccx;
  SchemaQuery& query;
  std::vector<NewColumn> added;
};

Status Join(RequestContext& ccx, SchemaQuery& query, TemporaryTable& newTable,
            std::vector<std::int64_t>& counts) {
  SchemaMaker schema(ccx, query);
  RETURN_IF_FAILED(Agreed(ccx, [&] { return Supervise(ccx, [&] { return schema.Prepare(); }); }));
  const bool isView = query.flags & query.kView;
  const auto isCompressed = [&](const VisibleTable& table) {
    return RowsLike(ccx, table) == Rows::Compressed;
  };
  const bool compress =
      !isView && (isCompressed(ccx.visible) || std::ranges::any_of(ccx.furtherTables, isCompressed));
  RETURN_IF_FAILED(AddTempTable(ccx, schema.layout, newTable, compress ? Rows::Compressed : Rows::Plain));
  newTable.table->partitionBy = ccx.visible.table->partitionBy;
  newTable.table->orderBy = ccx.visible.table->orderBy;
  for (const VisibleTable& further : ccx.furtherTables) {
    const std::vector<Text>& catalogs = further.table->formatCatalogs;
    newTable.table->formatCatalogs.insert(newTable.table->formatCatalogs.end(), catalogs.begin(),
                                          catalogs.end());
  }
  return JoinRows(ccx, ccx.visible, schema.dimensions, isView, newTable, counts);
}

}  // namespace

Status MakeSchema(RequestContext& ccx) {
  Parameters<SchemaQuery> query(ccx, {{}, ccx.furtherTables.size(), &ccx.instance.transcoder});
  RETURN_IF_FAILED(query.Read());
  query.Complete();
  TemporaryTable newTable;
  std::vector<std::int64_t> counts;
  const Status status = Join(ccx, query, newTable, counts);
  return SendTableReply(ccx, status, {&newTable, 1}, AfterFailure::Nothing, [&] {
    SendTemporaryTables(ccx, {&newTable, 1});
    if (IsOurClient(ccx)) ccx.client.Write(std::as_bytes(std::span(counts)));
  });
}

}  // namespace zolt
