#include "programs/commands/predictions.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <functional>
#include <random>
#include <ranges>
#include <stdexcept>
#include <unordered_map>
#include <unordered_set>

#include "client/columns.h"
#include "client/derived.h"
#include "client/frequencies.h"
#include "client/networks.h"
#include "client/results.h"
#include "client/rows.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "client/trees.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/error_messages.h"
#include "programs/commands/input_checks.h"
#include "programs/commands/messages.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/scoped_table.h"
#include "programs/commands/terminal.h"
#include "row_language/checks/analyzed_text.h"
#include "runtime/text/literals.h"
#include "runtime/text/strings.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

constexpr TextView kNumber = U"_Number_", kProgram = U"_Program_", kResult = U"_Result_";
// Columns of a saved model: day 0 in the format of the response, if that is a date, and in the formats of the
// inputs that are dates. The labels of the latter are the names of the inputs.
constexpr TextView kAnswer = U"_Answer_", kInput = U"_Input";
// Arrays at the end of score code, which list its inputs with dates.
constexpr std::pair<TextView, DateKind> kDatedInputs[] = {{U"_date_inputs_", DateKind::Dates},
                                                          {U"_datetime_inputs_", DateKind::DateTimes}};

std::vector<Text> NamesOf(const std::vector<ColumnInfo>& columns) {
  std::vector<Text> names;
  for (const ColumnInfo& column : columns) names.emplace_back(FieldText(column.record.name));
  return names;
}
std::vector<Text> NamesOf(const ServerAddress& server, const std::string& table) {
  return NamesOf(AskColumnInfo(server, table));
}

// None if there is no such column.
DateKind DatesIn(const std::vector<ColumnInfo>& columns, TextView name) {
  const ColumnInfo* const column = FindColumn(columns, name);
  return column ? DatesOfFormat(FieldText(column->record.formatName)) : DateKind::None;
}

bool Has(const std::vector<Text>& names, TextView name) {
  return std::ranges::any_of(names, [&](const Text& each) { return IsSameName(each, name); });
}

// A free name for a result column, which the table may already have from another model.
Text NameBeside(const std::function<bool(TextView)>& isTaken, const Text& result) {
  const Text name = UniqueName(result, isTaken);
  if (name != result) {
    PrintInfo("The new column is called " + WithoutControls(Encode(name)) +
              ", because there is already a column " + WithoutControls(Encode(result)) + '.');
  }
  return name;
}
Text NameBeside(const std::vector<Text>& columns, const Text& result) {
  return NameBeside([&](TextView wanted) { return Has(columns, wanted); }, result);
}

Text Quoted(TextView text) { return U'\'' + DupSingleQuote(Text(text)) + U'\''; }

Text Cut(const ColumnName& name) {
  return UniqueName(name, [](TextView) { return false; });
}
Text NameOfPrediction(TextView target) { return Cut({{}, target, U"_predicted"}); }

Text Assign(TextView name, TextView value) {
  return GenerateNLiteral(Text(name)) + U" = " + Text(value) + U"; ";
}

Text LookUpIn(std::string_view table) { return U"lookup(" + Quoted(Decode(table)); }

// An expression for day 0 in the format of the response. Adding a number gives a formatted date. `number` is
// a key column of the model with the value 0.
Text DayZero(const std::string& model, TextView number) {
  const auto quoted = [](TextView name) { return Quoted(name) + U", "; };
  return LookUpIn(model) + U", " + quoted(kAnswer) + quoted(number) + U"0)";
}

// Predictions in the server's format.
struct Answers {
  const std::string& table;
  Text target;
  Text prediction;
  std::vector<std::pair<Text, Text>> chances{};  // classes with their probability columns; empty for numbers
  std::string model{};                           // table with the format of predicted dates
};

// A temporary table with predictions.
struct Predicted {
  std::string table;
  Text prediction;             // name of the predicted column
  std::vector<Text> inputs{};  // inputs without which the model predicts nothing
  bool lacksModels = false;    // of all rows, or of some groups
};

// Converts predictions to the common format. Of two classes, only the last one has a probability column.
Predicted Finish(const ServerAddress& server, Answers answers, std::vector<Text> columns) {
  std::vector<Text> names = NamesOf(server, answers.table);
  Text program;
  const auto add = [&](const Text& result, TextView value) {
    const Text name = NameBeside(names, result);
    names.push_back(name);
    columns.push_back(name);
    program += Assign(name, value);
  };
  const bool hasClasses = !answers.chances.empty();
  Selection rows{answers.table};
  Text prediction = GenerateNLiteral(answers.prediction);
  if (!answers.model.empty() && DatesIn(AskColumnInfo(server, answers.table), answers.prediction) !=
                                    DatesIn(AskColumnInfo(server, answers.model), kAnswer)) {
    // The quotient isn't a date, even if the table has a response of another kind.
    prediction = DayZero(answers.model, U"_NodeID_") + U" + " + prediction + U" / 1";
    rows.furtherTables = {answers.model};
  }
  const auto isNumber = [](const auto& chance) { return TextToNumber(TextView(chance.first)).has_value(); };
  const bool areAtRight = hasClasses && std::ranges::all_of(answers.chances, isNumber);
  add(NameOfPrediction(answers.target), areAtRight ? U"left(" + prediction + U")" : prediction);
  Predicted predicted{.table = {}, .prediction = columns.back()};
  std::ranges::sort(answers.chances);
  if (answers.chances.size() == 2) answers.chances.erase(answers.chances.begin());
  for (const auto& [level, chance] : answers.chances) add(NameOfChance(level), GenerateNLiteral(chance));
  predicted.table =
      AskScoredTable(server, {.rows = std::move(rows), .program = program, .variables = std::move(columns)});
  return predicted;
}

// Reports rows with categories that the trees don't know, given the column that marks them. Previous servers
// have none.
void PrintUnknown(const ServerAddress& server, const std::string& scored, const Text& mark) {
  const std::int64_t count =
      mark.empty() ? 0 : AskNumRows(server, {scored, GenerateNLiteral(mark) + U" = 1"});
  if (count == 0) return;
  const bool isOne = count == 1;
  PrintInfo(std::to_string(count) + " of " + CountText(AskNumRows(server, {scored}), "row") +
            (isOne ? " has" : " have") + " a category that the model doesn't know, and " +
            (isOne ? "is" : "are") + " predicted like most others.");
}

Predicted PredictWithTrees(const ServerAddress& server, const Selection& rows, const std::string& model,
                           const std::vector<Text>& known, const std::vector<Text>& columns) {
  const bool isForest = Has(known, U"_TreeID_");
  std::vector<Text> facts{U"_Target_"};
  const auto isOfClass = [](const Text& name) {
    return name.starts_with(U"_TargetVal") && name != U"_TargetValue_";
  };
  std::ranges::copy_if(known, std::back_inserter(facts), isOfClass);
  const QJTable root =
      AskRows(server,
              {.rows = {model, isForest ? U"_NodeID_ = 0 and _TreeID_ = 0" : U"_NodeID_ = 0"},
               .columns = facts,
               .count = 1},
              {.first = std::string(facts.size(), 't')});
  if (root.Rows() == 0) throw std::runtime_error("The saved tree is damaged: it has no root.");
  const auto fact = [&](std::size_t i) { return Decode(Trimmed(root.Columns()[i].TextAt(0))); };
  TreeRequest request{.target = fact(0), .carried = columns, .model = model};
  ScopedTable scored(server);
  if (isForest) {
    request.forest.flags = RandomForestOptions::kScore;
    scored.Take(AskForest(server, rows, request, true).made);
  } else {
    using Tree = QJPLIM_DTREE_PARMS;
    request.parameters.treeFlag = Tree::kScore | Tree::kAsTable;
    scored.Take(AskTree(server, rows, request).scored);
  }
  const AddedColumns added(server, scored.Name(), columns);
  Answers answers{scored.Name(), request.target, added.Find(isForest ? U"_Vote_" : U"_TargetMean_")};
  if (facts.size() > 1) answers.prediction = added.Front();
  for (std::size_t i = 1; i < facts.size(); ++i) {
    const Text column = (isForest ? U"_RF_P" : U"_DT_P") + Decode(std::to_string(i - 1)) + U'_';
    answers.chances.emplace_back(fact(i), added.Find(column));
  }
  if (answers.chances.empty() && Has(known, kAnswer)) answers.model = model;
  PrintUnknown(server, scored.Name(), added.Find(U"_Unknown_"));
  return Finish(server, std::move(answers), columns);
}

Predicted PredictWithNetwork(const ServerAddress& server, const Selection& rows, const std::string& model,
                             const std::vector<Text>& known, const std::vector<Text>& columns) {
  constexpr std::int32_t kOutputs = 3;  // node type
  const bool hasClasses = Has(known, U"_LevName_");
  std::vector<Text> facts{U"_VarName_"};
  if (hasClasses) facts.insert(facts.end(), {U"_LevName_", U"_LevNameLen_"});
  const QJTable outputs = AskRows(server,
                                  {.rows = {model, U"_NodeType_ = " + Decode(std::to_string(kOutputs))},
                                   .columns = facts,
                                   .order = {{U"_NodeID_"}}},
                                  {hasClasses ? "ttn" : "t"});
  if (outputs.Rows() == 0) throw std::runtime_error("The saved network is damaged: it has no output nodes.");
  NetworkRequest request{.carried = columns, .model = model};
  request.parameters.neuralFlags = ANNParms::kScore;
  request.parameters.listNode = kOutputs;
  const NetworkReply reply = AskNetwork(server, rows, request, true);
  const ScopedTable scored(server, reply.made);
  const AddedColumns added(server, scored.Name(), columns);
  Answers answers{scored.Name(), Decode(Trimmed(outputs.Columns()[0].TextAt(0))), added.Front()};
  for (std::size_t i = 0; hasClasses && i < outputs.Rows(); ++i) {
    if (IsMissing(outputs.Columns()[2].Numbers()[i])) break;  // the target is numeric
    answers.chances.emplace_back(Decode(Trimmed(outputs.Columns()[1].TextAt(i))),
                                 added.Find(U"_Node_" + Decode(std::to_string(i))));
  }
  if (answers.chances.empty() && Has(known, kAnswer)) answers.model = model;
  Predicted predicted = Finish(server, std::move(answers), columns);
  if (!Has(known, U"_Missing_")) predicted.inputs = InputsOfNetwork(server, model);
  return predicted;
}

std::vector<DatedInput> DatedInputsOf(const std::vector<ColumnInfo>& model) {
  std::vector<DatedInput> inputs;
  for (const auto& [record, input] : model) {
    if (input.empty() || !FieldText(record.name).starts_with(kInput)) continue;
    inputs.push_back({input, DatesOfFormat(FieldText(record.formatName))});
  }
  return inputs;
}

PredictionProgram DownloadProgram(const ServerAddress& server, const std::string& table,
                                  const std::vector<ColumnInfo>& columns) {
  const QJTable lines = AskRows(server,
                                {.rows = {table, Text(kNumber) + U" >= 0"},
                                 .columns = {Text(kProgram), Text(kResult)},
                                 .order = {{Text(kNumber)}}},
                                {"tt"});
  PredictionProgram saved;
  for (std::size_t row = 0; row < lines.Rows(); ++row) {
    saved.program += Decode(lines.Columns()[0].TextAt(row)) + U'\n';
    const Text result = Decode(Trimmed(lines.Columns()[1].TextAt(row)));
    if (!result.empty()) saved.results.push_back(result);
  }
  saved.dates = DatesIn(columns, kAnswer);
  saved.inputs = DatedInputsOf(columns);
  saved.model = table;
  return saved;
}

Text Replaced(Text program, const Text& from, const Text& to) {
  for (std::size_t at = 0; (at = FindLiteral(program, from, at)) != program.npos; at += to.size()) {
    program.replace(at, from.size(), to);
  }
  return program;
}

// Results are renamed by text replacement: their names don't occur elsewhere in generated programs.
Text Renamed(Text program, const Text& result, const Text& name) {
  return Replaced(std::move(program), GenerateNLiteral(result), GenerateNLiteral(name));
}

// Whether a generated program assigns a value to a variable, which it doesn't do to columns.
bool IsAssigned(TextView program, const Text& name) {
  return FindLiteral(program, GenerateNLiteral(name) + U" =") != program.npos;
}

// Makes predicted dates dates: the server derives the format from the response, if the table has it, or from
// the model.
Text WithUnit(const ServerAddress& server, const std::string& table, const PredictionProgram& saved) {
  const DateColumns dates(server, table);
  const std::vector<KnownColumn>& all = dates.All();
  const Text& result = saved.results.front();
  const auto isResponse = [&](const KnownColumn& column) {
    const DateKind kind = dates.KindOf(column.name);
    return kind != DateKind::None && (saved.dates == DateKind::None || kind == saved.dates) &&
           IsSameName(NameOfPrediction(column.name), result);
  };
  const auto response = std::ranges::find_if(all, isResponse);
  if (response == all.end() && saved.dates == DateKind::None) return saved.program;
  const Text number =
      UniqueName(U"_Prediction_", [&](TextView name) { return dates.FindColumn(name) != nullptr; });
  const Text first = response == all.end()
                         ? DayZero(saved.model, kNumber)
                         : U"min(max(" + GenerateNLiteral(response->name) + U", 0), 0)";  // 0 for any date
  return Renamed(saved.program, result, number) + Assign(result, first + U" + " + GenerateNLiteral(number));
}

// The columns that show the formats of dates: of the response, if the program predicts it, and of the inputs.
std::vector<qjVar> DateFormats(const ServerAddress& server, const std::string& table,
                               const PredictionProgram& program) {
  std::vector<qjVar> columns;
  int inputs = 0;
  for (const auto& [column, label] : AskColumnInfo(server, table)) {
    const TextView name = FieldText(column.name), format = FieldText(column.formatName);
    if (column.type != QJPLIM_COLINFO::kNumeric || DatesOfFormat(format) == DateKind::None) continue;
    qjVar dates = NumericColumn(kAnswer);
    dates.format = format;
    dates.formatWidth = column.formattedWidth;
    dates.formatW = column.formatWidth;
    dates.formatD = column.formatDecimals;
    if (program.results.size() == 1 && IsSameName(NameOfPrediction(name), program.results.front()))
      columns.push_back(dates);
    if (FindLiteral(program.program, GenerateNLiteral(Text(name))) == TextView::npos) continue;
    dates.name = Text(kInput) + Decode(std::to_string(inputs++)) + U'_';
    dates.label = name;
    columns.push_back(std::move(dates));
  }
  return columns;
}

std::vector<std::string> SplitLines(const std::string& text) {
  std::vector<std::string> lines(1);
  for (const char each : text) each == '\n' ? lines.emplace_back() : lines.back() += each;
  return lines;
}

// Uploads a program as a table with the access permissions of the source table: a row for each line, then the
// estimates. The caller finishes the upload.
TableUpload UploadProgram(const ServerAddress& server, const std::string& source, const std::string& table,
                          const PredictionProgram& program) {
  const std::vector<std::string> lines = SplitLines(Encode(program.program));
  std::vector<std::string> results;
  for (const Text& result : program.results) results.push_back(Encode(result));
  const auto longest = [](const std::vector<std::string>& texts) {
    return std::max<std::int64_t>(std::ssize(std::ranges::max(texts, {}, std::ranges::size)), 1);
  };
  const QJTable none(U"");
  const QJTable& estimates = program.estimates ? *program.estimates : none;
  RowLayout layout;
  layout.AddNumVar(kNumber);
  layout.AddChrVar(kProgram, longest(lines));
  layout.AddChrVar(kResult, program.estimates ? longest(results) : 4 * ColumnName::kLongest);
  const std::vector<qjVar> dates = DateFormats(server, source, program);
  for (const qjVar& column : dates) layout.AddVar(column);
  for (const QJTabColumn& column : estimates.Columns()) {
    if (column.IsNumeric()) {
      layout.AddNumVar(column.Name());
    } else {
      layout.AddChrVar(column.Name(), std::max<std::int64_t>(static_cast<std::int64_t>(column.Width()), 1));
    }
  }
  TableUpload upload(server, table, *layout.Columns(),
                     {.recordLength = static_cast<std::int32_t>(layout.RowLength()),
                      .access = PermissionsToCopy(server, source, getegid()),
                      .mayReplace = NewTableNames::mayReplace});
  RowWriter writer(layout);
  for (std::size_t i = 0; i < lines.size(); ++i) {
    writer.Add(static_cast<double>(i)).Add(lines[i]).Add(i < results.size() ? results[i] : "");
    for (std::size_t date = 0; date < dates.size(); ++date) writer.Add(0.0);
    for (const QJTabColumn& column : estimates.Columns())
      column.IsNumeric() ? writer.Add(kMissing) : writer.Add("");
    upload.Send(writer.View());
  }
  for (std::size_t i = 0; i < estimates.Rows(); ++i) {
    writer.Add(kMissing).Add("").Add("");
    for (std::size_t date = 0; date < dates.size(); ++date) writer.Add(0.0);
    for (const QJTabColumn& column : estimates.Columns()) {
      column.IsNumeric() ? writer.Add(column.Numbers()[i]) : writer.Add(column.TextAt(i));
    }
    upload.Send(writer.View());
  }
  return upload;
}

// The table with the estimates of a program, under the name by which the program looks them up.
LinkedTable DescribeEstimates(const ServerAddress& server, const PredictionProgram& saved) {
  LinkedTable estimates = DescribeLinked(server, {saved.model}).front();
  estimates.name = Decode(std::string(QJPLIM_CODEGEN_PARMS::kEstimatesTable));
  return estimates;
}

// Refuses numbers such as 20240106 in an input that was a date in the table of the model.
void CheckInputHasDates(const ServerAddress& server, const std::string& table, const Text& input) {
  const QJPLIM_VARINFO found = AskSummary(server, {table}, std::span(&input, 1)).at(0);
  if (LooksLikeDate(found.min) && LooksLikeDate(found.max))
    RefuseNumbers(Encode(input), found.max, ", but the model was trained with dates");
}

// Returns the inputs that have dates in the table of the model and dates with times in this one, or the other
// way round.
std::vector<DatedInput> FindOtherDates(const ServerAddress& server, const std::string& table,
                                       std::vector<DatedInput> inputs) {
  if (inputs.empty()) return inputs;
  const std::vector<ColumnInfo> columns = AskColumnInfo(server, table);
  std::erase_if(inputs, [&](const DatedInput& input) {
    const DateKind here = DatesIn(columns, input.name);
    const ColumnInfo* const column = FindColumn(columns, input.name);
    const bool isNumeric = column && column->record.type == QJPLIM_COLINFO::kNumeric;
    if (isNumeric && here == DateKind::None) CheckInputHasDates(server, table, input.name);
    return here == DateKind::None || input.dates == DateKind::None || here == input.dates;
  });
  return inputs;
}

// Returns a generated program with other names for variables and columns.
Text WithNames(const programs::AnalyzedText& program,
               const std::unordered_map<const programs::Symbol*, Text>& names) {
  const TextView text = program.Written();
  // Elsewhere, names such as `end` are keywords.
  std::unordered_set<std::size_t> values;
  for (const programs::Node& node : program.Nodes()) values.insert(node.position);
  Text renamed;
  std::size_t done = 0;
  bool isDeclaration = false;
  for (programs::Lexer lexer(text); lexer.Current().kind != programs::Token::End; lexer.Next()) {
    const programs::Token& word = lexer.Current();
    const bool isText = word.kind == programs::Token::TextLiteral;
    const auto name = names.find(isText ? nullptr : program.Parsed().symbols.Find(word.text));
    if (name != names.end() && (isDeclaration || values.contains(word.position))) {
      renamed.append(text.substr(done, word.position - done)).append(name->second);
      done = word.end;
    }
    isDeclaration =
        !word.Is(";") && (isDeclaration || word.Is("array") || word.Is("drop") || word.Is("length"));
  }
  return renamed.append(text.substr(done));
}

// Binds a generated program to the columns of a table, and returns those that it reads. Inputs get the kind
// of dates that the model knows, and variables other names than columns have, such as the results of an
// earlier run. Throws if the table lacks a column.
std::vector<Text> Bind(const ServerAddress& server, const std::string& table, PredictionProgram& saved) {
  const DateColumns columns(server, table);
  Text text = saved.program;
  LeaveOutFormulas(text, columns.All());
  std::vector<LinkedTable> linked;
  if (!saved.model.empty()) linked.push_back(DescribeEstimates(server, saved));
  const programs::AnalyzedText program(
      SourceText{std::move(text), Purpose::Program, columns.All(), *CreateTranscoder(kUtf8), linked});
  std::vector<Text> inputs;
  if (!program.Compiles()) return inputs;  // the server explains why
  const Text own = program.Source().OwnPrefix();
  std::unordered_map<const programs::Symbol*, Text> names;
  const auto rename = [&](const programs::Symbol& symbol) {
    return names[&symbol] = own + FromAscii(std::to_string(names.size()));
  };
  const programs::SymbolTable& symbols = program.Parsed().symbols;
  for (const programs::Symbol& symbol : symbols.InOrder()) {
    if (symbol.IsUnknown())
      throw std::runtime_error(NoColumn(Encode(symbol.name), AskColumnInfo(server, table)));
    if (!symbol.isInput || Has(saved.results, symbol.name)) continue;
    const bool isResult = saved.results.empty() && !symbol.isDropped;
    if (!symbol.isAssigned) {
      if (symbol.isRead) inputs.push_back(symbol.name);
    } else if (isResult) {
      names[&symbol] = GenerateNLiteral(NameBeside(NamesOf(server, table), symbol.name));
    } else {
      rename(symbol);
    }
  }
  for (const auto& [array, dates] : kDatedInputs) {
    const programs::Array* const listed = symbols.FindArray(array);
    if (!listed) continue;
    for (const programs::Symbol* const input : listed->members) saved.inputs.push_back({input->name, dates});
  }
  std::erase_if(saved.inputs, [&](const DatedInput& input) { return !Has(inputs, input.name); });
  Text conversions;
  for (const DatedInput& input : FindOtherDates(server, table, saved.inputs)) {
    const Text name = GenerateNLiteral(input.name), converted = rename(*symbols.Find(input.name));
    conversions += Assign(converted, input.dates == DateKind::Dates ? U"floor(" + name + U" / 86400)"
                                                                    : name + U" * 86400") +
                   U"drop " + converted + U"; ";
  }
  if (!names.empty()) saved.program = conversions + WithNames(program, names);
  return inputs;
}

Predicted PredictWithProgram(const ServerAddress& server, const Selection& rows, PredictionProgram saved,
                             std::vector<Text> columns) {
  const std::vector<Text> all = NamesOf(server, rows.table);
  if (columns.empty()) columns = all;
  Predicted predicted;
  predicted.lacksModels = saved.program.find(kNoModel) != saved.program.npos;
  predicted.inputs = Bind(server, rows.table, saved);
  if (saved.program.find(kWithMissing) != saved.program.npos) predicted.inputs.clear();
  Text program = saved.results.size() == 1 ? WithUnit(server, rows.table, saved) : saved.program;
  for (const Text& result : saved.results) {
    columns.push_back(NameBeside(all, result));
    if (predicted.prediction.empty()) predicted.prediction = columns.back();
    if (columns.back() != result) program = Renamed(std::move(program), result, columns.back());
  }
  Selection scored = rows;
  if (!saved.model.empty()) {
    scored.furtherTables = {saved.model};
    program =
        Replaced(std::move(program), LookUpIn(QJPLIM_CODEGEN_PARMS::kEstimatesTable), LookUpIn(saved.model));
  }
  program =
      CheckInput(ReadInput(server, rows.table, Encode(program), Purpose::Program, scored.furtherTables));
  predicted.table =
      AskScoredTable(server, {.rows = scored, .program = program, .variables = std::move(columns)});
  return predicted;
}

// The columns that are numbers in a saved tree, forest or network.
std::vector<Text> NumbersOfModel(const ServerAddress& server, const std::string& model,
                                 const std::vector<Text>& known) {
  const bool isNetwork = Has(known, U"_VarName_"), hasClasses = Has(known, U"_LevNameLen_");
  const Selection numbers{model, !isNetwork ? U"_VarType_ = 1" : hasClasses ? U"missing(_LevNameLen_)" : U""};
  const Text column = isNetwork ? U"_VarName_" : U"_NodeName_";
  std::vector<Text> names;
  for (const ColumnLevels& all : AskFrequencies(server, numbers, std::span(&column, 1))) {
    for (const Level& each : all.levels) names.push_back(Decode(Trimmed(each.text)));
  }
  return names;
}

// Copies rows to a temporary table if columns without values are texts there, but numbers in a saved tree,
// forest or network: CSV files don't tell the type of an empty column. Otherwise, returns an empty name.
std::string WithTypesOfModel(const ServerAddress& server, const Selection& rows, const std::string& model,
                             const std::vector<Text>& known) {
  const std::vector<ColumnInfo> columns = AskColumnInfo(server, rows.table);
  const auto isText = [](const ColumnInfo& each) { return each.record.type != QJPLIM_COLINFO::kNumeric; };
  if (std::ranges::none_of(columns, isText)) return "";
  const std::vector<Text> numbers = NumbersOfModel(server, model, known);
  std::vector<Text> others;
  Text program;
  for (const ColumnInfo& column : columns) {
    const Text name(FieldText(column.record.name));
    const bool isOther = isText(column) && Has(numbers, name);
    isOther ? void(program += Assign(name, U".")) : others.push_back(name);
    // The server refuses texts.
    if (isOther && AskNumRows(server, TableRows{rows.table, {}}.With({name})) > 0) return "";
  }
  if (program.empty() || others.empty()) return "";
  const ScopedTable copy(server, AskDerive(server, {.rows = rows, .columns = others}));
  return AskDerive(server, {.rows = {copy.Name()}, .columns = others, .program = program});
}

// Reports rows without a prediction and returns the name of the table.
std::string PrintUnpredicted(const ServerAddress& server, const Selection& rows, const Predicted& predicted) {
  const std::int64_t count = AskNumMissing(server, {predicted.table}, {predicted.prediction});
  if (count > 0) PrintUnpredicted(server, rows, count, predicted.inputs, predicted.lacksModels);
  return predicted.table;
}

// Makes a temporary table of a program and its estimates. Only temporary tables can be added to the snapshot
// of a command, so the uploaded table is copied.
std::string MakeEstimates(const ServerAddress& server, const std::string& source,
                          const PredictionProgram& program) {
  ServerAddress alone = server;
  alone.snapshot = nullptr;
  const std::string table = "MODEL_" + std::to_string(std::random_device()());
  UploadProgram(alone, source, table, program).Finish();
  const ScopedTable uploaded(alone, table);
  AskDropWhenIdle(alone, table, std::chrono::minutes(10));  // in case this command is killed
  return AskPartition(alone, {table});
}

}  // namespace

std::vector<Text> InputsOfNetwork(const ServerAddress& server, const std::string& model) {
  const QJTable nodes = AskRows(
      server, {.rows = {model, U"_NodeType_ = 1"}, .columns = {U"_VarName_"}, .order = {{U"_NodeID_"}}},
      {"t"});
  std::vector<Text> names;
  for (std::size_t i = 0; i < nodes.Rows(); ++i) {
    const Text name = Decode(Trimmed(nodes.Columns()[0].TextAt(i)));
    if (names.empty() || names.back() != name) names.push_back(name);
  }
  return names;
}

void PrintUnpredicted(const ServerAddress& server, const Selection& rows, std::int64_t count,
                      const std::vector<Text>& inputs, bool lackModels) {
  std::string text = CountText(AskNumRows(server, rows), "row");
  text = std::to_string(count) + " of " + text + (count == 1 ? " has" : " have") + " no prediction";
  const std::int64_t missing = inputs.empty() ? 0 : AskNumMissing(server, rows, inputs);
  const std::string other =
      lackModels ? " no estimates were found for their model" : " has a value that the model doesn't know";
  // The formula of a computed column may have a result although one of its own inputs is missing.
  text += missing == count  ? ": an input is missing"
          : missing > count ? ": an input is missing or" + other
          : missing == 0    ? (lackModels ? ":" : ": an input") + other
                            : ": in " + std::to_string(missing) + " an input is missing, in " +
                               std::to_string(count - missing) + (lackModels ? "" : " it") + other;
  PrintInfo(text + '.');
}

Text NameOfChance(TextView level) { return Cut({Text(kChanceOf), level, {}}); }

void ModelOutput::AddTo(CLI::App& command) {
  NewTableNames::Add(command,
                     command.add_option("--model", model, "Save the model as a table, for 'zolt predict'")
                         ->type_name("TABLE"));
  CLI::Option* const table = AddInto(command, into, "Save a table of the rows with predictions");
  AddKeep(command, columns, "Columns to include in the table of --into; all by default")->needs(table);
}

void ModelOutput::Finish(const ServerAddress& server, const Selection& rows, const std::string& made) const {
  ScopedTable saved(server, made);
  std::vector<std::pair<std::string, std::string>> tables;
  if (!into.empty()) tables.emplace_back(Predict(server, rows, made, Decode(columns)), into);
  if (!model.empty()) tables.emplace_back(saved.Release(), model);
  SaveResult(server, tables);
}

void ModelOutput::Finish(const ServerAddress& server, const Selection& rows, const PredictionProgram& program,
                         std::vector<std::pair<std::string, std::string>> tables) const {
  if (!into.empty()) {
    ScopedTable passing(server);
    if (program.estimates) passing.Take(MakeEstimates(server, rows.table, program));
    const PredictionProgram saved{program.program, program.results, nullptr, passing.Name()};
    const Predicted predicted = PredictWithProgram(server, rows, saved, Decode(columns));
    tables.emplace_back(PrintUnpredicted(server, rows, predicted), into);
  }
  if (model.empty()) return SaveResult(server, tables);
  TableUpload upload = UploadProgram(server, rows.table, model, program);
  SaveResult(server, tables);  // fails if a table that it replaces has changed; then there is no new model
  upload.Finish();
  DescribeIfKept([&] { PrintTableSize(server, model); });
}

std::string ClassText(std::string_view shown) {
  return TextToNumber(shown) ? Trimmed(shown) : std::string(TrimRight(shown));
}

PredictionProgram MakePredictionProgram(const Text& program, const Text& response,
                                        const std::vector<std::string>& levels, const QJTable* estimates) {
  constexpr std::size_t kLongestName = 29;  // limit of the server
  constexpr std::size_t kMostNames = 100;
  const std::size_t length = response.size() > kLongestName ? response.size() - 2 : response.size();
  // If the table has such a column, the server adds a number.
  const Text usual = U"P_" + response.substr(0, length);
  std::vector<Text> columns;
  Text result = usual;
  while (!IsAssigned(program, result) && columns.size() < kMostNames) {
    columns.push_back(result);
    result = UniqueName(usual, [&](TextView name) { return Has(columns, name); });
  }
  const Text fitted = GenerateNLiteral(result);
  // The model may read a column with the usual name: the predictions of another one.
  const auto isRead = [&](TextView name) {
    return FindLiteral(program, GenerateNLiteral(Text(name))) != TextView::npos;
  };
  const Text predicted = NameBeside(isRead, NameOfPrediction(response));
  PredictionProgram saved{program, {predicted}, estimates};
  if (levels.empty()) {
    saved.program += Assign(predicted, fitted);
    return saved;
  }
  const Text no = Decode(levels.front()), yes = Decode(levels.back()), name = GenerateNLiteral(predicted);
  const std::size_t width = std::max(levels.front().size(), levels.back().size());
  // A line break keeps the lines short, whose length determines the size of the rows.
  const auto add = [&](const Text& statement) { saved.program += statement + (estimates ? U"\n" : U""); };
  add(U"length " + name + U" $" + Decode(std::to_string(width)) + U"; ");
  add(U"if missing(" + fitted + U") then " + Assign(predicted, U"''"));
  add(U"else if " + fitted + U" >= 0.5 then " + Assign(predicted, Quoted(yes)));
  add(U"else " + Assign(predicted, Quoted(no)));
  saved.results.push_back(NameOfChance(yes));
  saved.program += Assign(saved.results.back(), fitted);
  return saved;
}

void PrintScoreCode(const ServerAddress& server, const std::string& table, std::string_view program) {
  std::fwrite(program.data(), 1, program.size(), stdout);
  const DateColumns columns(server, table);
  const programs::AnalyzedText analysis(
      SourceText{Decode(program), Purpose::Program, columns.All(), *CreateTranscoder(kUtf8)});
  for (const auto& [array, dates] : kDatedInputs) {
    std::string names;
    int count = 0;
    for (const programs::Symbol& symbol : analysis.Parsed().symbols.InOrder()) {
      if (!symbol.isRead || columns.KindOf(symbol.name) != dates) continue;
      names += ' ' + Encode(GenerateNLiteral(symbol.name));
      ++count;
    }
    if (count > 0) std::printf("   array %s{%d}%s;\n", Encode(array).c_str(), count, names.c_str());
  }
}

std::string BindScoreCode(const ServerAddress& server, const std::string& table, const std::string& program,
                          std::vector<Text> results) {
  if (program.find("Code Generated by ") == program.npos) return program;
  PredictionProgram code{Decode(program), std::move(results)};
  Bind(server, table, code);
  return Encode(code.program);
}

void CheckDates(const ServerAddress& server, const std::string& table, const std::string& model) {
  const std::vector<DatedInput> inputs = DatedInputsOf(AskColumnInfo(server, model));
  for (const auto& [input, ofModel] : FindOtherDates(server, table, inputs)) {
    const bool hasTimes = ofModel == DateKind::Dates;
    throw std::runtime_error('"' + WithoutControls(Encode(input)) + "\" contains dates " +
                             (hasTimes ? "with" : "without") + " times, but " + model +
                             " was trained with dates " + (hasTimes ? "without" : "with") +
                             " times. Train it with the same kind of dates.");
  }
}

std::string Predict(const ServerAddress& server, const Selection& rows, const std::string& model,
                    std::vector<Text> columns) {
  const std::vector<ColumnInfo> described = AskColumnInfo(server, model);
  const std::vector<Text> known = NamesOf(described);
  if (Has(known, kProgram)) {
    return PrintUnpredicted(
        server, rows,
        PredictWithProgram(server, rows, DownloadProgram(server, model, described), std::move(columns)));
  }
  const bool isNetwork = Has(known, U"_StdData_");
  if (!isNetwork && !Has(known, U"_DTreeVarType_"))
    throw std::runtime_error(model + " isn't a model that was saved with --model.");
  CheckDates(server, rows.table, model);
  if (columns.empty()) columns = NamesOf(server, rows.table);
  const ScopedTable copy(server, WithTypesOfModel(server, rows, model, known));
  const Selection used = copy.Name().empty() ? rows : Selection{copy.Name()};
  return PrintUnpredicted(server, used,
                          isNetwork ? PredictWithNetwork(server, used, model, known, columns)
                                    : PredictWithTrees(server, used, model, known, columns));
}

}  // namespace zolt
