// The commands copy and join.
#include "client/derived.h"

#include <algorithm>
#include <cstdio>
#include <optional>
#include <utility>

#include "client/columns.h"
#include "client/files.h"
#include "client/tables.h"
#include "programs/commands/column_statistic.h"
#include "programs/commands/command.h"
#include "programs/commands/error_messages.h"
#include "programs/commands/input_checks.h"
#include "programs/commands/messages.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/scoped_table.h"
#include "programs/commands/terminal.h"
#include "programs/commands/words.h"
#include "runtime/text/strings.h"
#include "runtime/time/date_formats.h"
#include "tables/columns/column_name.h"

namespace zolt {
namespace {

struct NewTable : TableRows {
  std::string name;
  std::vector<std::string> columns;
};

void AddNewTable(CLI::App& command, NewTable& made) {
  AddRows(command, made);
  AddInto(command, made.name, "Name of the new table")->required();
}

// Parses TABLE:KEY or TABLE:KEY=LOOKUP_KEY.
StarDimension ReadDimension(const std::string& text) {
  const std::size_t colon = text.find(':');
  if (colon == text.npos)
    throw CLI::ValidationError("--with", "\"" + text + "\" has no key column. Write TABLE:COLUMN.");
  StarDimension dimension{.table = text.substr(0, colon), .factKey = {}};
  dimension.prefix = dimension.table;
  std::string_view keys = std::string_view(text).substr(colon + 1);
  dimension.factKey = Decode(TakeWord(keys, '='));
  dimension.key = Decode(WithoutQuotes(std::string(keys)));
  return dimension;
}

// Columns of a table with a long name that is joined several times begin with Dim1, Dim2 and so on.
void ShortenRepeated(std::vector<StarDimension>& dimensions) {
  constexpr std::size_t kLong = 16;
  const auto isRepeated = [&](const StarDimension& dimension) {
    return dimension.table.size() > kLong &&
           std::ranges::count(dimensions, dimension.table, &StarDimension::table) > 1;
  };
  for (StarDimension& dimension : dimensions) {
    if (isRepeated(dimension)) dimension.prefix.clear();
  }
}

bool Contains(const std::vector<Text>& names, TextView wanted) {
  return std::ranges::any_of(names, [&](const Text& name) { return IsSameName(name, wanted); });
}

// Adds the computed columns of the source table to its copy, except those whose values it stores.
void CopyFormulas(const ServerAddress& server, const std::string& table, const std::string& copy,
                  const std::vector<Text>& stored) {
  try {
    for (const auto& [column, program] : AskFormulas(server, table)) {
      if (!Contains(stored, column)) AskAddColumn(server, copy, column, program);
    }
  } catch (...) {
    AskDrop(server, copy);
    throw;
  }
}

// Refuses periods such as born:year: the copy would show and group its dates by them.
void RefusePeriods(const std::string& table, const std::vector<std::string>& by) {
  for (const std::string& each : by) {
    const GroupColumn key(each);
    if (key.format.empty()) continue;
    const std::string year = Encode(UniqueName(Decode(key.name + "_year"), [](TextView) { return false; }));
    throw InvalidCommand("Tables are partitioned by whole values of " + key.name +
                         ". For parts of dates, first add a column: zolt columns " + ForShell(table) + ' ' +
                         ForShell(Encode(GenerateNLiteral(Decode(year)) + U" = year(" +
                                         GenerateNLiteral(Decode(key.name)) + U")")) +
                         "\nThen use --by " + ForShell(ForList(year)));
  }
}

// Views can't be partitioned, but their rows can be copied first.
std::string Copy(const ServerAddress& server, Selection rows, const std::vector<Text>& columns,
                 std::optional<bool> compress) {
  try {
    return AskPartition(server, rows, columns, compress);
  } catch (const RequestFailed& failure) {
    if (failure.reply.status != ZOLT_E_TABLE_IS_VIEW && failure.reply.status != ZOLT_E_NOT_ON_VIEW) throw;
  }
  const ScopedTable copy(server, AskDerive(server, {.rows = {rows.table, std::exchange(rows.where, {})}}));
  rows.table = copy.Name();
  return AskPartition(server, rows, columns, compress);
}

void AddCopy(CLI::App& command, const ServerAddress& server) {
  struct Arguments : NewTable {
    std::vector<std::string> by;
    std::vector<Grouping::Order> order;
    bool compress = false, decompress = false;
  };
  const auto arguments = std::make_shared<Arguments>();
  AddNewTable(command, *arguments);
  AddKeep(command, arguments->columns,
          "Columns to copy; all by default. Computed columns that are listed become stored ones");
  CLI::Option* const by = AddBy(
      command, arguments->by,
      "Partition the new table by these columns: rows with the same values are stored together. Computed "
      "columns in --by and --order become stored ones");
  AddOrder(command, arguments->order,
           "With --by, sort each partition by these columns; -date sorts in descending order")
      ->needs(by);
  command.add_flag("--compress", arguments->compress,
                   "Store the rows compressed; by default, only copies of compressed tables are compressed");
  command.add_flag("--no-compress", arguments->decompress, "Store the rows uncompressed")
      ->excludes("--compress");
  command.callback([&server, arguments] {
    Selection rows = arguments->Selected(arguments->by);
    RefusePeriods(arguments->table, arguments->by);
    rows.by.withMissing = true;  // also those with missing keys
    // The copy stores these columns, even if they are computed in the source.
    std::vector<Text> stored = rows.by.columns;
    TakeMinus(server, arguments->table, arguments->order);
    NoteSortedTexts(server, arguments->table, arguments->order);
    rows.by.order = arguments->order;
    for (const Grouping::Order& order : arguments->order) stored.push_back(order.column);
    std::vector<Text> columns = Decode(arguments->columns);
    bool hasFormulas = false;
    if (columns.empty()) {
      const bool losesPartitions =
          arguments->by.empty() && !AskTable(server, arguments->table).partitionBy.empty();
      if (losesPartitions || !arguments->where.empty())
        std::ranges::copy(ColumnsOfOtherRows(server, arguments->table), std::back_inserter(stored));
      for (const ColumnInfo& column : AskColumnInfo(server, arguments->table)) {
        const TextView name = FieldText(column.record.name);
        const bool isStored = column.record.offset >= 0 || Contains(stored, name);
        hasFormulas |= !isStored;
        if (isStored) columns.emplace_back(name);
      }
    }
    if (!hasFormulas && arguments->columns.empty()) columns.clear();
    const bool isSet = arguments->compress || arguments->decompress;
    const std::string copy =
        Copy(server, rows, columns, isSet ? std::optional(arguments->compress) : std::nullopt);
    if (hasFormulas) CopyFormulas(server, arguments->table, copy, columns);
    SaveResult(server, copy, arguments->name);
    if (arguments->compress) PrintMemory(server, arguments->name);
  });
}
const Command kCopy("copy", "Copy a table, or partition it by columns", AddCopy, Topic::Tables,
                    "copy sales --where 'units > 30' --into large");

// What a column contains, as far as it matters for a join.
std::string ValuesOf(const QJPLIM_COLINFO& column) {
  if (column.type != QJPLIM_COLINFO::kNumeric) return "texts";
  switch (DatesOfFormat(FieldText(column.formatName))) {
    case DateKind::Dates: return "dates";
    case DateKind::DateTimes: return "times";
    default: return "numbers";
  }
}

// Explains how to join texts with numbers. Empty if the texts aren't numbers.
std::string AdviseNumbers(const ServerAddress& server, const std::string& facts,
                          const StarDimension& dimension, bool areFactsTexts) {
  const std::string& table = areFactsTexts ? facts : dimension.table;
  Text factKey = dimension.factKey, key = dimension.key.empty() ? factKey : dimension.key;
  Text& texts = areFactsTexts ? factKey : key;
  const auto hasRows = [&](const Text& clause) { return AskNumRows(server, {table, clause}) > 0; };
  const std::vector<ColumnInfo> columns = AskColumnInfo(server, table);
  const Text column = GenerateNLiteral(texts);
  if (!hasRows(U"not missing(" + column + U" + 0)")) return "";
  const auto areAll = [&](const Text& clause) {
    return !hasRows(column + U" ~= '' and not (" + clause + U')');
  };
  const auto isNumber = [](const Text& text) { return text + U" = left(put(" + text + U" + 0, BEST22.15))"; };
  // Other codes such as 100 and 0100 or 1.1 and 1.10 could become equal.
  const Text width = Decode(std::to_string(FindColumn(columns, texts)->record.length));
  if (!areAll(isNumber(column)) &&
      !areAll(U"length(" + column + U") = " + width + U" and " + isNumber(U"('1' || " + column + U')')))
    return " To match them, load " + ForShell(areFactsTexts ? dimension.table : facts) + " with --text " +
           ForShell(ForList(Encode(areFactsTexts ? key : factKey))) + '.';
  const std::string conversion = ConvertTexts(table, columns, texts);
  return " To match them, convert the texts: " + conversion + "\nThen use --with " +
         ForShell(dimension.table + ':' + Encode(GenerateNLiteral(factKey) + U'=' + GenerateNLiteral(key)));
}

// Explains how to match several columns: population:town,year, or population:town and population:year.
void CheckHaveOneKey(const ServerAddress& server, const std::string& table,
                     const std::vector<StarDimension>& dimensions, const std::vector<ColumnInfo>& facts) {
  for (const StarDimension& dimension : dimensions) {
    std::vector<Text> names, itsNames;
    bool isRepeated = false;
    for (const auto& [other, factKey, key, columns, prefix] : dimensions) {
      if (other != dimension.table) continue;
      for (const Text& name : Decode(SplitList(Encode(factKey)))) names.push_back(name);
      for (const Text& name : Decode(SplitList(Encode(key.empty() ? factKey : key)))) {
        isRepeated |= Contains(itsNames, name);
        itsNames.push_back(name);
      }
    }
    const auto isColumn = [&](const Text& name) { return FindColumn(facts, name) != nullptr; };
    if (names.size() < 2 || names.size() != itsNames.size() || isRepeated || dimension.prefix.empty() ||
        !std::ranges::all_of(names, isColumn))
      continue;
    const std::vector<ColumnInfo> its = AskColumnInfo(server, dimension.table);
    const auto isIts = [&](const Text& name) { return FindColumn(its, name) != nullptr; };
    if (!std::ranges::all_of(itsNames, isIts)) continue;
    const Text key =
        UniqueName(U"key", [&](TextView name) { return FindColumn(facts, name) || FindColumn(its, name); });
    const auto combine = [&](const std::string& of, const std::vector<ColumnInfo>& all,
                             const std::vector<Text>& columns) {
      Text program;
      for (const Text& column : columns) {
        const Text name = GenerateNLiteral(column);
        // By default, texts of numbers have 12 characters.
        const bool isLong = FindColumn(all, column)->record.type == QJPLIM_COLINFO::kNumeric &&
                            AskNumRows(server, {of, U"left(put(" + name + U", BEST12.)) + 0 ~= " + name}) > 0;
        program += (program.empty() ? key + U" = " : U" || '|' || ") +
                   (isLong ? U"left(put(" + name + U", BEST22.15))" : name);
      }
      return "zolt columns " + ForShell(of) + ' ' + ForShell(Encode(program)) + '\n';
    };
    throw std::runtime_error("Tables are joined by one column. To match several, combine them in both:\n" +
                             combine(table, facts, names) + combine(dimension.table, its, itsNames) +
                             "Then use --with " + ForShell(dimension.table + ':' + Encode(key)));
  }
}

// Rejects joins of numbers with texts and of dates with date-times, which never match, and reports computed
// columns, which the server doesn't join.
void CheckJoin(const ServerAddress& server, const std::string& table,
               const std::vector<StarDimension>& dimensions) {
  const std::vector<ColumnInfo> facts = AskColumnInfo(server, table);
  CheckHaveOneKey(server, table, dimensions, facts);
  std::string left;
  const auto addComputed = [&](const std::string& of, const std::vector<ColumnInfo>& columns) {
    for (const auto& [record, label] : columns) {
      if (record.offset >= 0) continue;
      left += (left.empty() ? "" : ", ") + Encode(FieldText(record.name)) + " of " + of;
    }
  };
  addComputed(table, facts);
  for (const StarDimension& dimension : dimensions) {
    const std::vector<ColumnInfo> columns = AskColumnInfo(server, dimension.table);
    const Text& itsName = dimension.key.empty() ? dimension.factKey : dimension.key;
    const ColumnInfo *const key = FindColumn(facts, dimension.factKey), *const its =
                                                                            FindColumn(columns, itsName);
    if (!key) throw std::runtime_error(NoColumn(Encode(dimension.factKey), facts, table));
    if (!its) throw std::runtime_error(NoColumn(Encode(itsName), columns, dimension.table));
    const std::string values = ValuesOf(key->record), itsValues = ValuesOf(its->record);
    const bool areTexts = values == "texts", hasTexts = areTexts || itsValues == "texts";
    // Numbers without a format may be dates.
    const bool mayMatch =
        values == itsValues || (!hasTexts && (values == "numbers" || itsValues == "numbers"));
    if (!mayMatch) {
      // Columns without values have the type of texts, too.
      if (areTexts) TableRows{table, {}}.CheckAnyHas(server, {dimension.factKey});
      if (itsValues == "texts") TableRows{dimension.table, {}}.CheckAnyHas(server, {itsName});
      throw std::runtime_error(Encode(dimension.factKey) + " of " + table + " contains " + values + ", but " +
                               Encode(itsName) + " of " + dimension.table + " contains " + itsValues + "." +
                               (hasTexts
                                    ? AdviseNumbers(server, table, dimension, areTexts)
                                    : " To match them, compute the date of a time: floor(TIME / 86400)."));
    }
    if (dimension.columns.empty()) addComputed(dimension.table, columns);
  }
  if (!left.empty()) PrintInfo("Computed columns aren't included: " + left + '.');
}

std::string JoinTables(const ServerAddress& server, const Selection& facts,
                       const std::vector<StarDimension>& dimensions, bool asView,
                       std::vector<JoinedDimension>& joined) {
  try {
    return AskJoin(server, facts, dimensions, asView, &joined);
  } catch (const RequestFailed& failure) {
    if (failure.reply.status != ZOLT_E_TABLE_IS_COMPRESSED) throw;
  }
  if (asView) throw std::runtime_error("Views can't use compressed tables. To create a table, omit --view.");
  // Previous servers need uncompressed tables.
  const auto isPlain = [&](const StarDimension& dimension) {
    return AskCompressedSize(server, dimension.table).plainBytes == 0;
  };
  const auto compressed = std::ranges::find_if_not(dimensions, isPlain);
  const std::string& table = compressed == dimensions.end() ? facts.table : compressed->table;
  throw std::runtime_error(
      "Table " + table +
      " is compressed, so it can't be joined. First make an uncompressed copy: zolt copy " + ForShell(table) +
      " --no-compress --into NEW");
}

void AddJoin(CLI::App& command, const ServerAddress& server) {
  struct Arguments : NewTable {
    std::vector<std::string> dimensions;
    bool asView = false;
  };
  const auto arguments = std::make_shared<Arguments>();
  AddNewTable(command, *arguments);
  command
      .add_option(
          "--with", arguments->dimensions,
          "Lookup table and key column, such as products:item, or products:item=id if the key is "
          "called id there. Column price of products becomes products_price; it is missing in rows "
          "without a match. Missing keys match nothing. If several rows of products have the same key, the "
          "first one is used. Repeat the option for further tables")
      ->required()
      ->type_name("TABLE:COLUMN");
  command.add_flag("--view", arguments->asView,
                   "Create a view, which joins the rows when they are read and takes little memory. It "
                   "doesn't show later changes of the tables");
  command.callback([&server, arguments] {
    std::vector<StarDimension> dimensions;
    for (const std::string& text : arguments->dimensions) dimensions.push_back(ReadDimension(text));
    ShortenRepeated(dimensions);
    CheckJoin(server, arguments->table, dimensions);
    std::vector<JoinedDimension> joined;
    SaveResult(server, JoinTables(server, arguments->Selected(), dimensions, arguments->asView, joined),
               arguments->name);
    for (std::size_t i = 0; i < joined.size(); ++i) {
      const auto& [table, factKey, key, columns, prefix] = dimensions[i];
      const Text& its = key.empty() ? factKey : key;
      if (joined[i].ignored > 0) {
        PrintInfo("Ignored: " + CountText(joined[i].ignored, "row") + " of " + WithoutControls(table) +
                  ", because earlier rows have the same " + WithoutControls(Encode(its)) + '.');
      }
      if (!joined[i].isMatched && AskNumRows(server, {arguments->name}) > 0) {
        PrintInfo(WithoutControls("No row has a match in " + table + ": " + Encode(its) + " there and " +
                                  Encode(factKey) + " here have no value in common."));
      }
    }
  });
}
const Command kJoin("join", "Join a table with lookup tables", AddJoin, Topic::Tables,
                    "join sales --with products:product --into priced");

}  // namespace
}  // namespace zolt
