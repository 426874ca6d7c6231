// Tables that are made of others.
#include "client/derived.h"

#include <cstdio>

#include "client/columns.h"
#include "client/files.h"
#include "client/tables.h"
#include "programs/commands/command.h"
#include "programs/commands/made_tables.h"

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
    bool compress = false;
  };
  const auto question = std::make_shared<Question>();
  AddNewTable(command, *question);
  AddKeep(command, question->columns, "Only these columns");
  CLI::Option* const by = AddBy(command, question->by, "Columns whose values keep rows together");
  AddList(command, "--order", question->order, "Columns that order them; -date begins with the last")
      ->needs(by);
  command.add_flag("--compress", question->compress, "Keep the rows compressed");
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
    const std::string copy = AskPartition(server, rows, columns, question->compress);
    if (hasFormulas) CopyFormulas(server, question->table, copy);
    KeepMade(server, copy, question->name);
    if (question->compress) TellSizes(server, question->name);
  });
}
const Command kCopy("copy", "Copy rows and columns of a table, and put rows together by keys", AddCopy,
                    Topic::Tables, "copy sales --where 'units > 30' --into large");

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
    KeepMade(server, AskJoin(server, question->Selected(), dimensions, question->asView), question->name);
  });
}
const Command kJoin("join", "Extend the rows of a table by columns of others", AddJoin, Topic::Tables,
                    "join sales --with products:product --into both");

}  // namespace
}  // namespace zolt
