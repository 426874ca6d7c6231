#include "client/texts.h"

#include <cstdio>

#include "client/rows.h"
#include "client/tables.h"
#include "programs/commands/command.h"
#include "programs/commands/text_table.h"

namespace zolt {
namespace {

using Parms = TxtParseParms;

struct TextOptions : TableRows {
  std::string column, language = "english";
  int least = 4, count = 20;
};

void PrintTerms(const ServerAddress& server, const std::string& table, int count) {
  const QJTable terms = AskRows(server, {.rows = {table, U"_ispar ne '.'"},
                                         .columns = {U"Term", U"NumDocs", U"Weight"},
                                         .count = count,
                                         .order = {U"-NumDocs"}});
  Print(terms);
}

void AddText(CLI::App& command, const ServerAddress& server) {
  const auto options = std::make_shared<TextOptions>();
  AddRows(command, *options);
  command.add_option("column", options->column, "That has the texts")->required();
  command.add_option("--language", options->language)->capture_default_str();
  command.add_option("--least", options->least, "Texts that a term needs")->capture_default_str();
  command.callback([&server, options] {
    TextsQuestion question{.texts = Decode(options->column)};
    question.parameters.tempTableFlags = Parms::kTerms;
    question.parameters.parseFlags = Parms::kBaseForms;
    question.parameters.reduceFreq = options->least;
    FillField(question.parameters.language, options->language);
    const TextsReply reply = AskTexts(server, options->Selected(), question);
    PrintTerms(server, reply.tables.at(Parms::kTerms), options->count);
    for (const auto& [flag, table] : reply.tables) AskDrop(server, table);
  });
}
const Command kText("text", "Tell what texts are about", AddText);

}  // namespace
}  // namespace zolt
