// Tables that are made of others.
#include "client/derived.h"

#include <algorithm>
#include <cstdio>
#include <optional>

#include "client/columns.h"
#include "client/files.h"
#include "client/tables.h"
#include "programs/commands/command.h"
#include "programs/commands/made_tables.h"
#include "programs/commands/text_table.h"
#include "runtime/time/date_formats.h"

namespace zolt {
namespace {

struct NewTable : TableRows {
  std::string name;
  std::vector<std::string> columns;
};

void AddNewTable(CLI::App& command, NewTable& made) {
  AddRows(command, made);
  AddInto(command, made.name, "The name of the new table")->required();
}

// TABLE:KEY, or TABLE:KEY=ITS_KEY where the dimension has another name for it.
StarDimension ReadDimension(const std::string& text) {
  const std::size_t colon = text.find(':'), equals = text.find('=');
  if (colon == text.npos) throw CLI::ValidationError("--with", "\"" + text + "\" names no key.");
  StarDimension dimension{.table = text.substr(0, colon), .factKey = {}};
  constexpr std::size_t kLongest = 16;  // that the server takes
  if (dimension.table.size() <= kLongest) dimension.prefix = dimension.table;
  dimension.factKey = Decode(text.substr(colon + 1, equals - colon - 1));
  if (equals != text.npos) dimension.key = Decode(text.substr(equals + 1));
  return dimension;
}

// Columns that the table works out are worked out by the copy, too, unless some are named.
void CopyFormulas(const ServerAddress& server, const std::string& table, const std::string& copy) {
  try {
    for (const auto& [column, program] : AskFormulas(server, table)) {
      AskAddColumn(server, copy, column, program);
    }
  } catch (...) {
    AskDrop(server, copy);
    throw;
  }
}

void AddCopy(CLI::App& command, const ServerAddress& server) {
  struct Question : NewTable {
    std::vector<std::string> by, order;
    bool compress = false, decompress = false;
  };
  const auto question = std::make_shared<Question>();
  AddNewTable(command, *question);
  AddKeep(command, question->columns, "Only these columns");
  CLI::Option* const by = AddBy(command, question->by, "Columns whose values keep rows together");
  AddList(command, "--order", question->order, "Columns that order them; -date begins with the last")
      ->needs(by);
  command.add_flag("--compress", question->compress, "Compress the rows; those of compressed tables stay so");
  command.add_flag("--no-compress", question->decompress, "Decompress the rows of a compressed table")
      ->excludes("--compress");
  command.callback([&server, question] {
    Selection rows = question->Selected(question->by);
    rows.by.withMissing = true;  // a copy has all rows
    for (const Text& column : Decode(question->order)) rows.by.order.push_back(OrderOf(column));
    std::vector<Text> columns = Decode(question->columns);
    bool hasFormulas = false;
    if (columns.empty()) {
      for (const ColumnInfo& column : AskColumnInfo(server, question->table)) {
        const bool isComputed = column.record.offset < 0;
        hasFormulas |= isComputed;
        if (!isComputed) columns.emplace_back(FieldText(column.record.name));
      }
    }
    if (!hasFormulas && question->columns.empty()) columns.clear();
    const bool isTold = question->compress || question->decompress;
    const std::string copy =
        AskPartition(server, rows, columns, isTold ? std::optional(question->compress) : std::nullopt);
    if (hasFormulas) CopyFormulas(server, question->table, copy);
    KeepMade(server, copy, question->name);
    if (question->compress) TellSizes(server, question->name);
  });
}
const Command kCopy("copy", "Copy rows and columns of a table, and put rows together by keys", AddCopy,
                    Topic::Tables, "copy sales --where 'units > 30' --into large");

// Days and date-times never have the same values. Computed columns stay behind, as the rows don't have them.
void CheckJoin(const ServerAddress& server, const std::string& table,
               const std::vector<StarDimension>& dimensions) {
  const std::vector<ColumnInfo> facts = AskColumnInfo(server, table);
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
    if (!key || !its) continue;
    const DateKind kind = DatesOfFormat(FieldText(key->record.formatName)),
                   itsKind = DatesOfFormat(FieldText(its->record.formatName));
    if (kind != DateKind::None && itsKind != DateKind::None && kind != itsKind) {
      const auto wordOf = [](DateKind each) { return each == DateKind::Dates ? " has dates" : " has times"; };
      throw std::runtime_error(Encode(dimension.factKey) + " of " + table + wordOf(kind) + ", but " +
                               Encode(itsName) + " of " + dimension.table + wordOf(itsKind) +
                               ": none would match. floor(TIME / 86400) is the date of a time.");
    }
    if (dimension.columns.empty()) addComputed(dimension.table, columns);
  }
  if (!left.empty()) PrintNote("These computed columns are left out: " + left + '.');
}

std::string JoinTables(const ServerAddress& server, const Selection& facts,
                       const std::vector<StarDimension>& dimensions, bool asView) {
  try {
    return AskJoin(server, facts, dimensions, asView);
  } catch (const RequestFailed& failure) {
    if (failure.reply.status != ZOLT_E_TABLE_IS_COMPRESSED) throw;
  }
  const auto isPlain = [&](const StarDimension& dimension) {
    return AskCompressedSize(server, dimension.table).plainBytes == 0;
  };
  const auto compressed = std::ranges::find_if_not(dimensions, isPlain);
  const std::string& table = compressed == dimensions.end() ? facts.table : compressed->table;
  throw std::runtime_error("Table " + table +
                           " is compressed, and can't be joined. Make a copy that isn't: zolt copy " + table +
                           " --no-compress --into NEW");
}

void AddJoin(CLI::App& command, const ServerAddress& server) {
  struct Question : NewTable {
    std::vector<std::string> dimensions;
    bool asView = false;
  };
  const auto question = std::make_shared<Question>();
  AddNewTable(command, *question);
  command
      .add_option("--with", question->dimensions,
                  "Another table and the column whose values choose its row, such as products:item, or "
                  "products:item=id where it has another name there. Its columns come as products_price")
      ->required();
  command.add_flag("--view", question->asView, "Put the rows together when they are read: saves memory");
  command.callback([&server, question] {
    std::vector<StarDimension> dimensions;
    for (const std::string& text : question->dimensions) dimensions.push_back(ReadDimension(text));
    CheckJoin(server, question->table, dimensions);
    KeepMade(server, JoinTables(server, question->Selected(), dimensions, question->asView), question->name);
  });
}
const Command kJoin("join", "Extend the rows of a table by columns of others", AddJoin, Topic::Tables,
                    "join sales --with products:product --into both");

}  // namespace
}  // namespace zolt
