#include "client/texts.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <map>
#include <stdexcept>

#include "client/columns.h"
#include "client/frequencies.h"
#include "client/results.h"
#include "client/rows.h"
#include "client/tables.h"
#include "engines/texts/lexicon.h"
#include "programs/commands/command.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/result_tables.h"
#include "programs/commands/row_output.h"
#include "programs/commands/shown_numbers.h"
#include "programs/commands/text_table.h"
#include "programs/option_checks.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

using Parms = TxtParseParms;

struct TextOptions : TableRows {
  std::string column, id, language = "english", stop, start, synonyms, keep;
  int topics = 0;
  double support = 4;
  Output output{.usual = 10};
  bool hasAllWords = false;

  bool IsEnglish() const { return FindLanguage(language) == Language::English; }
};

TextsRequest MakeRequest(const TextOptions& options) {
  TextsRequest request{.texts = Decode(options.column),
                       .documents = Decode(options.id),
                       .synonyms = options.synonyms,
                       .stopList = options.stop,
                       .startList = options.start};
  Parms& parameters = request.parameters;
  parameters.parseFlags = Parms::kBaseForms | Parms::kOneRow;
  if (!options.hasAllWords) parameters.parseFlags |= Parms::kNoFunctionWords;
  parameters.tempTableFlags = Parms::kTerms;
  if (options.topics > 0) {
    if (options.IsEnglish()) parameters.parseFlags |= Parms::kSentiment;
    parameters.tempTableFlags |= Parms::kTopics;
    if (!options.keep.empty()) parameters.tempTableFlags |= Parms::kTermTopics | Parms::kProjections;
  }
  parameters.svdDimension = options.topics;
  parameters.reduceFreq = static_cast<std::int32_t>(options.support);
  FillField(parameters.language, options.language);
  return request;
}

void PrintTerms(const ServerAddress& server, const std::string& table, const Output& output) {
  const Selection all{table, U"_ispar ne '.'"};
  const QJTable terms = AskRows(server,
                                {.rows = all,
                                 .columns = {U"Term", U"Freq", U"NumDocs", U"Weight"},
                                 .count = output.Most(),
                                 .order = {{U"NumDocs", true}, {U"Term"}}},
                                {"tnnn"});
  TextTable shown({{"Term"}, {"Frequency", kNumbers}, {"Texts", kNumbers}, {"Weight", kNumbers}});
  for (std::size_t row = 0; row < terms.Rows(); ++row) {
    std::vector<std::string> cells{std::string(terms.Columns()[0].TextAt(row))};
    for (std::size_t i = 1; i < 4; ++i) cells.push_back(NumberText(terms.Columns()[i].Numbers()[row]));
    shown.AddRow(cells);
  }
  shown.Print();
  if (TextTable::IsForPeople()) output.PrintOmitted(AskNumRows(server, all), "term");
}

void PrintTopics(const ServerAddress& server, const TextsReply& reply, bool hasSentiment) {
  const QJTable topics =
      AskRows(server, {.rows = {reply.tables.at(Parms::kTopics)}, .order = {{U"_topicid"}}}, {"..t"});
  const std::string& texts = reply.tables.at(Parms::kMainTopics);
  std::map<double, double> counts;
  for (const ColumnLevels& column : AskFrequencies(server, {texts}, std::array<Text, 1>{U"_topicid"})) {
    for (const Level& level : column.levels) counts[level.value] = level.rows;
  }
  TextTable shown({{"Topic", kNumbers}, {"Texts", kNumbers}, {"Terms"}});
  for (std::size_t row = 0; row < topics.Rows(); ++row) {
    std::string words(topics.Columns()[2].TextAt(row));
    std::erase(words, '+');                          // marks terms with several forms
    words.resize(words.find_last_not_of(", ") + 1);  // separators of missing terms
    shown.AddRow({std::to_string(row + 1), NumberText(counts[row + 1.0]), words});
  }
  shown.Print();
  if (!TextTable::IsForPeople() || !hasSentiment) return;
  std::printf("\nSentiment: %s positive, %s negative\n",
              CountText(AskNumRows(server, {texts, U"SentimentProb > 0.5"}), "text").c_str(),
              CountText(AskNumRows(server, {texts, U"SentimentProb < 0.5"}), "text").c_str());
}

void CheckHasTexts(const ServerAddress& server, const std::string& table, const std::string& name) {
  for (const ColumnInfo& column : AskColumnInfo(server, table)) {
    const bool isIt = IsSameName(FieldText(column.record.name), Decode(name));
    if (isIt && column.record.type == QJPLIM_COLINFO::kNumeric) {
      throw std::runtime_error("Column \"" + name + "\" contains numbers, not texts.");
    }
  }
}

void AddText(CLI::App& command, const ServerAddress& server) {
  const auto options = std::make_shared<TextOptions>();
  const auto number = [&](const char* name, int& value, int least, int most, const char* text) {
    command.add_option(name, value, text)->check(Between(least, most))->capture_default_str();
  };
  AddRows(command, *options);
  AddColumn(command, "column", options->column, "Column with the texts")->required();
  number("--topics", options->topics, 0, 1000, "Number of topics to find; 0 lists terms only");
  options->output.AddTo(command);
  command
      .add_option("--support", options->support,
                  "Minimum number of texts that contain a term, or below 1 their fraction")
      ->check(AtLeast(0.0))
      ->capture_default_str();
  std::string languages;
  for (const std::string& name : LanguageNames()) languages += (languages.empty() ? "" : ", ") + name;
  command.add_option("--language", options->language, "Language of the texts: " + languages)
      ->transform(OneOf(LanguageNames()))
      ->type_name("NAME")
      ->capture_default_str();
  AddColumn(command, "--id", options->id, "Column that identifies the texts in the tables of --into");
  command
      .add_option("--without", options->stop, "Stop list: table whose column Term lists base forms to ignore")
      ->type_name("TABLE");
  command
      .add_option("--words", options->start,
                  "Start list: table whose column Term lists the only base forms to use")
      ->excludes("--without")
      ->type_name("TABLE");
  command
      .add_option("--synonyms", options->synonyms,
                  "Table with columns Term and Parent; each Term is counted as its Parent")
      ->type_name("TABLE");
  command.add_flag("--all-words", options->hasAllWords,
                   "Include function words such as \"the\" and \"with\"");
  AddInto(command, options->keep,
          "Save the terms as TABLE_TERMS and, with --topics, the topics as TABLE_TOPICS, the weights of "
          "terms in topics as TABLE_WEIGHTS and the topics of each text as TABLE_TEXTS",
          {"_TERMS", "_TOPICS", "_WEIGHTS", "_TEXTS"});
  command.callback([&server, options] {
    CheckHasTexts(server, options->table, options->column);
    if (options->support < 1) {
      const auto texts = static_cast<double>(AskNumRows(server, options->Selected()));
      options->support = std::max(std::ceil(options->support * texts), 1.0);
    }
    TextsReply reply = AskTexts(server, options->Selected(), MakeRequest(*options));
    const std::pair<std::uint32_t, const char*> names[] = {{Parms::kTerms, "_TERMS"},
                                                           {Parms::kTopics, "_TOPICS"},
                                                           {Parms::kTermTopics, "_WEIGHTS"},
                                                           {Parms::kProjections, "_TEXTS"}};
    std::vector<std::pair<std::string, std::string>> kept;
    std::vector<std::string> others;
    for (auto& [flag, table] : reply.tables) {
      const auto* const name = std::ranges::find(names, flag, &std::pair<std::uint32_t, const char*>::first);
      if (options->keep.empty() || name == std::end(names)) {
        others.push_back(table);
      } else {
        kept.emplace_back(table, options->keep + name->second);
        table = kept.back().second;
      }
    }
    const std::vector<SavedTable> saved = SaveTables(server, kept);
    const bool hasTerms = options->output.Most() > 0;
    if (hasTerms && NamedTables::Begin("terms"))
      PrintTerms(server, reply.tables.at(Parms::kTerms), options->output);
    if (options->topics > 0 && NamedTables::Begin("topics")) {
      PrintTopics(server, reply, options->IsEnglish());
    }
    for (const std::string& table : others) AskDrop(server, table);
    PrintSaved(server, saved);
  });
}
const Command kText("text", "Find topics and terms in texts", AddText, Topic::Models,
                    "text reviews body --topics 3");

}  // namespace
}  // namespace zolt
