// Tables that are made of others.
#include "client/derived.h"

#include <cstdio>

#include "client/tables.h"
#include "programs/commands/command.h"
#include "programs/commands/made_tables.h"
#include "programs/commands/mistakes.h"

namespace zolt {
namespace {

struct NewTable : TableRows {
  std::string name;
  std::vector<std::string> columns;

  void Keep(const ServerAddress& server, const std::string& made) const {
    KeepMade(server, made, name);
    std::printf("%s has %s.\n", name.c_str(), CountText(AskTable(server, name).info.rows, "row").c_str());
  }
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

void AddPartition(CLI::App& command, const ServerAddress& server) {
  struct Question : NewTable {
    std::vector<std::string> by, order;
  };
  const auto question = std::make_shared<Question>();
  AddNewTable(command, *question);
  CLI::Option* const by = AddBy(command, question->by, "Columns whose values keep rows together");
  AddList(command, "--order", question->order, "Columns that order them; -date begins with the last")
      ->needs(by);
  command.callback([&server, question] {
    Selection rows = question->Selected(question->by);
    rows.by.withMissing = true;  // a copy has all rows
    for (const Text& column : Decode(question->order)) rows.by.order.push_back(OrderOf(column));
    question->Keep(server, AskPartition(server, rows));
  });
}
const Command kPartition("partition", "Copy a table and spread its rows by keys, or evenly", AddPartition,
                         Topic::Tables);

void AddDerive(CLI::App& command, const ServerAddress& server) {
  struct Question : NewTable {
    std::string program;
    std::vector<std::string> lookups;
  };
  const auto question = std::make_shared<Question>();
  AddNewTable(command, *question);
  command.add_option("program", question->program, "paid = units * lookup('PRICES', 'price', 'item', item)");
  AddKeep(command, question->columns);
  AddList(command, "--lookup", question->lookups, "Tables that the program looks up");
  command.callback([&server, question] {
    Derivation derivation{
        .rows = question->Selected(),
        .columns = Decode(question->columns),
        .program = ReadText(server, question->table, question->program, Purpose::Program, question->lookups)};
    derivation.rows.furtherTables = question->lookups;
    question->Keep(server, AskDerive(server, derivation));
  });
}
const Command kDerive("derive", "Make a table of some rows and columns, or of what a program writes",
                      AddDerive, Topic::Tables);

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
    question->Keep(server, AskJoin(server, question->Selected(), dimensions, question->asView));
  });
}
const Command kJoin("join", "Extend the rows of a table by columns of others", AddJoin, Topic::Tables);

}  // namespace
}  // namespace zolt
