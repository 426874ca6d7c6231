#include "programs/commands/error_messages.h"

#include <algorithm>
#include <cctype>

#include "client/columns.h"
#include "client/tables.h"
#include "host/api/messages.h"
#include "programs/commands/column_statistic.h"
#include "programs/commands/command.h"
#include "programs/commands/input_checks.h"
#include "programs/commands/model_formula.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/terminal.h"
#include "programs/commands/words.h"
#include "row_language/checks/nearest_name.h"
#include "runtime/text/strings.h"
#include "tables/columns/column_name.h"

namespace zolt {
namespace {

// The commands, options and statistics of this program, with the words of others for the same.
constexpr std::pair<std::string_view, std::string_view> kOtherWords[] = {
    {"aggregate", "agg groupby group-by"},
    {"append", "insert union concat"},
    {"boxplot", "box"},
    {"cluster", "kmeans k-means"},
    {"columns", "schema fields variables"},
    {"copy", "cp clone duplicate partition"},
    {"correlation", "corr cor"},
    {"count", "nrow len freq value_counts"},
    {"distinct", "unique nunique uniq"},
    {"fit", "regression regress lm glm ols"},
    {"forecast", "arima ets"},
    {"forest", "randomforest random-forest rf"},
    {"histogram", "hist"},
    {"join", "merge lookup"},
    {"load", "import read open read_csv"},
    {"network", "neural"},
    {"percentiles", "quantiles quantile"},
    {"predict", "score"},
    {"recommender", "recommend"},
    {"tables", "list ls dir show"},  // before "rows", which is proposed if arguments follow
    {"rows", "select show view cat display"},
    {"rows --order", "sort"},
    {"rows --where", "filter query"},
    {"rules", "apriori"},
    {"save", "export write to_csv"},
    {"scatter", "plot"},
    {"smooth", "spline gam loess"},
    {"summary", "describe mean means"},
    {"tree", "rpart"},
    {"update", "modify edit"},
    {"--ahead", "--periods --horizon"},
    {"--at", "--percentiles --quantiles"},
    {"--bins", "--breaks --nbins"},
    {"--by", "--group --group-by --groupby -g"},
    {"--cells", "--values"},
    {"--clusters", "-k --centers --n-clusters"},
    {"--depth", "--max-depth --levels"},
    {"--function", "--method"},
    {"--hidden", "--layers --units"},
    {"--into", "--output --out -o --to --as"},
    {"--iterations", "--epochs"},
    {"--keep", "--select --columns --cols --include"},
    {"--order", "--sort --order-by --orderby --sort-by"},
    {"--rank", "--order --sort"},
    {"--where", "--filter --query --if -w"},
    {"--with", "--on --using"},
    {"-n", "--limit --head --top --n --first --count"},
    {":mean", ":avg :average"},
    {":n", ":count"},
    {":sum", ":total"},
};

// The word for one of other programs, if the command has it. Empty if there is none.
std::string EquivalentOf(const std::string& word, const std::function<bool(const std::string&)>& has) {
  const auto isIt = [&](const std::pair<std::string_view, std::string_view>& each) {
    const std::string others = ' ' + std::string(each.second) + ' ';
    return others.find(' ' + word + ' ') != others.npos && has(std::string(each.first));
  };
  const auto* const known = std::ranges::find_if(kOtherWords, isIt);
  return known == std::end(kOtherWords) ? "" : std::string(known->first);
}

std::string Suggest(const std::string& word, const std::vector<Text>& names) {
  const Text near = NearestName(Decode(word), names);
  return near.empty() ? "" : " Did you mean " + ForShell(WithoutControls(Encode(near))) + "?";
}

// " See 'zolt help recommender build'."
std::string SeeHelp(const CLI::App& command) {
  std::string words;
  for (const CLI::App* each = &command; each->get_parent(); each = each->get_parent())
    words = ' ' + each->get_name() + words;
  return " See 'zolt help" + words + "'.";
}

// Proposes a command or option. Those that delete, overwrite or stop must be typed as they are.
std::string SuggestWord(const CLI::App& command, const std::string& word, std::vector<Text> names) {
  constexpr TextView kHarmful[] = {U"delete-rows", U"drop",   U"purge-rows", U"stop",
                                   U"--all",       U"--drop", U"--replace"};
  const auto has = [&](const std::string& own) {
    const CLI::Option* const option = own.starts_with('-') ? command.get_option_no_throw(own) : nullptr;
    const bool isGiven = option && option->count() > 0;  // so another one was meant
    return !isGiven && std::ranges::count(names, Decode(own.substr(0, own.find(' ')))) > 0;
  };
  const std::string known = EquivalentOf(word, has);
  if (!known.empty()) return " Did you mean " + known + "?";
  std::erase_if(names, [&](const Text& name) { return std::ranges::count(kHarmful, name) > 0; });
  const std::string similar = Suggest(word, names);
  return similar.empty() ? SeeHelp(command) : similar;
}

// The options of a command, including those of its groups.
std::vector<const CLI::Option*> OptionsOf(const CLI::App& command) {
  std::vector<const CLI::Option*> options = command.get_options();
  for (const CLI::App* const part : command.get_subcommands({})) {
    if (part->get_name().empty()) std::ranges::copy(part->get_options(), std::back_inserter(options));
  }
  return options;
}

const CLI::App& Innermost(const CLI::App& app) {
  const auto within = app.get_subcommands();
  return within.empty() ? app : Innermost(*within.front());
}

std::string SuggestOption(const CLI::App& app, const CLI::App& command, const std::string& word) {
  std::vector<Text> names;
  for (const CLI::App* const place : {&command, &app}) {
    for (const CLI::Option* const option : OptionsOf(*place)) {
      for (const std::string& name : option->get_lnames()) names.push_back(U"--" + Decode(name));
      for (const std::string& name : option->get_snames()) names.push_back(U"-" + Decode(name));
    }
  }
  return SuggestWord(command, word.substr(0, word.find('=')), names);
}

// The names that a server message has in quotes.
std::vector<std::string> NamesIn(const std::string& message) {
  constexpr std::string_view kBehind = " .,;:)]";
  std::vector<std::string> names;
  for (std::size_t begin = 0; (begin = message.find('"', begin)) != message.npos;) {
    std::size_t end = message.find('"', begin + 1);
    // Quotes before other characters are part of the name.
    while (end < message.size() - 1 && kBehind.find(message[end + 1]) == kBehind.npos)
      end = message.find('"', end + 1);
    end = std::min(end, message.size());
    names.push_back(message.substr(begin + 1, end - begin - 1));
    begin = end + 1;
  }
  return names;
}

// A name as it was typed, also within a list or before a colon: the server returns names in capitals.
std::string AsTyped(const CLI::App& command, const std::string& name) {
  for (const CLI::Option* const option : OptionsOf(command)) {
    for (const std::string& words : option->results()) {
      for (const std::string& word : SplitList(words)) {
        for (const std::string& typed : {word, word.substr(0, word.find(':'))}) {
          if (IsSameName(Decode(typed), Decode(name))) return typed;
        }
      }
    }
  }
  return name;
}

// A message of the server with names as they were typed.
std::string WithTypedNames(const CLI::App& command, std::string message) {
  for (std::size_t begin = 0; (begin = message.find('"', begin)) != message.npos;) {
    const std::size_t end = message.find('"', ++begin);
    if (end == message.npos) break;
    const std::string typed = AsTyped(command, message.substr(begin, end - begin));
    message.replace(begin, end - begin, typed);
    begin += typed.size() + 1;
  }
  return message;
}

// What to do about errors of the server, in terms of this program.
constexpr std::pair<Status, const char*> kAdvice[] = {
    {ZOLT_E_PROGRAM_WITHOUT_OBJECTIVE, "Assign it to _objfnc_."},
    {ZOLT_E_PROGRAM_WITHOUT_PARAMETER, "--start must name the parameters of the program."},
    {ZOLT_E_RECOM_NO_ITEMS, "Add one: recommender add NAME TABLE --of items"},
    {ZOLT_E_RECOM_NO_USERS, "Add one: recommender add NAME TABLE --of users"},
    {ZOLT_E_TRANSFORM_TARGET_MISSING, "Name it with --target."},
    {ZOLT_E_EVENT_MISSING, "Name it with --event."},
    {ZOLT_E_MODEL_TRIALS_MISSING, "Name it with --trials."},
    {ZOLT_E_MODEL_RESPONSE_LEVELS,
     "For more classes, use 'zolt tree' without --number. To fit numbers, use neither --class nor "
     "--distribution binary for them. If they are among texts, load them with --number."},
    {ZOLT_E_RESPONSE_NOT_A_SHARE, "These don't include 0 and 1."},
    {ZOLT_E_CRYPT_KEY_MISSING, "Use --password FILE."},
    {ZOLT_E_TABLE_NOT_PARTITIONED, "Partition a copy: zolt copy TABLE --by COLUMNS --into NEW"},
    {ZOLT_E_EXTACTION_NOT_PARTITIONED, "Partition a copy: zolt copy TABLE --by COLUMNS --into NEW"},
    {ZOLT_E_PARTITIONS_DIFFER,
     "First partition the rows like the table: zolt copy SOURCE --by COLUMNS --into NEW"},
    {ZOLT_E_NEEDS_GRID, "Leave out --on-server."},
    {ZOLT_E_DIMENSION_PREFIX, "Use a copy of one of them: zolt copy TABLE --into NEW"},
};

std::string NoRight(const CLI::App& command) {
  const bool hasOthers =
      std::ranges::any_of(std::array{"--with", "--from", "--lookup", "--model"}, [&](const char* name) {
        const CLI::Option* const option = command.get_option_no_throw(name);
        return option && option->count() > 0;
      });
  return hasOthers
             ? "Permission denied: you can't read one of these tables, or can't add tables to this server."
             : "Permission denied: you can't add tables to this server.";
}

std::string Write(const std::vector<std::string>& words) {
  std::string command = " Write: zolt";
  for (const std::string& word : words) command += ' ' + ForShell(WithoutControls(word));
  return command;
}

// The words of the command line with the name of the command first, and options before it at the end.
std::vector<std::string> FromCommand(const CLI::App& command, std::span<const char* const> words) {
  if (!command.get_parent()) return {words.begin() + 1, words.end()};
  std::vector<std::string> ordered = FromCommand(*command.get_parent(), words);
  auto begin = ordered.begin();
  for (const CLI::App* each = command.get_parent(); each->get_parent(); each = each->get_parent()) ++begin;
  const auto isName = [&](const std::string& word) { return command.check_name(word); };
  if (const auto name = std::find_if(begin, ordered.end(), isName); name != ordered.end())
    std::rotate(begin, name, ordered.end());
  return ordered;
}

// Corrects options before their command, as in `--by region count sales`, and a first argument that was
// written as an option, as in `count --table sales`. Empty for other unknown options.
std::string InOrder(const CLI::App& command, std::span<const char* const> words, const std::string& option) {
  std::vector<std::string> ordered = FromCommand(command, words);
  if (command.get_option_no_throw(option.substr(0, option.find('=')))) return Write(ordered);
  const auto arguments = command.get_options([](const CLI::Option* each) { return each->get_positional(); });
  const bool isFirst = !arguments.empty() && option == "--" + arguments.front()->get_name();
  if (!isFirst || ordered.size() < 2 || ordered[1] != option) return "";
  ordered.erase(ordered.begin() + 1);
  return Write(ordered);
}

std::string UnknownOption(const CLI::App& app, std::span<const char* const> words) {
  const std::vector<std::string> unknown = app.remaining();
  const auto word = std::ranges::find_if(unknown, [](const std::string& each) {
    return each.starts_with('-') || each.starts_with("—");  // as text editors write --
  });
  const CLI::App& command = Innermost(app);
  const auto hasName = [](const CLI::App* part) { return !part->get_name().empty(); };
  const bool hasParts = std::ranges::any_of(command.get_subcommands({}), hasName);
  const bool isCommandUnknown = hasParts && word != unknown.begin();
  if (word == unknown.end() || isCommandUnknown) return "";
  if (const std::string ordered = InOrder(command, words, *word); !ordered.empty())
    return "Unexpected option: " + *word + "." + ordered;
  if (command.get_name() == "purge-rows" && (word->starts_with("--where") || *word == "--all")) {
    std::vector<std::string> typed = FromCommand(command, words);
    typed.front() = "delete-rows";  // whose rows can be restored until they are purged
    return "purge-rows only removes rows that were deleted before. First delete these, then use purge-rows "
           "without " +
           word->substr(0, word->find('=')) + '.' + Write(typed);
  }
  return command.get_name() + " has no option " + *word + "." + SuggestOption(app, command, *word);
}

// Corrects an option without its dashes, as in `count sales by region`. Empty for other words, also if the
// value of the option is missing.
std::string WithDashes(const CLI::App& command, std::span<const char* const> words, const std::string& word) {
  std::vector<std::string> ordered = FromCommand(command, words);
  const auto place = std::find(ordered.begin() + 1, ordered.end(), word);
  const CLI::Option* const option = command.get_option_no_throw("--" + word);
  if (place == ordered.end() || !option || option->count() > 0) return "";
  const bool hasValue = place + 1 != ordered.end() && !place[1].starts_with("--");
  if (!hasValue && option->get_items_expected_min() > 0) return "";
  place->insert(0, "--");
  return Write(ordered);
}

// Corrects a command whose table follows a column, as in `rows region sales` and `rows region from sales`.
// Empty if none does.
std::string WithTableFirst(const CLI::App& command, std::span<const char* const> words,
                           const std::vector<Text>& tables) {
  std::vector<std::string> ordered = FromCommand(command, words);
  for (const char* const argument : {"column", "columns", "statistics"}) {
    for (const std::string& word : WordsOf(command, argument)) {
      const auto place = std::find(ordered.begin() + 1, ordered.end(), word);
      const auto isIt = [&](const Text& name) { return IsSameName(name, Decode(word)); };
      if (place == ordered.end() || std::ranges::none_of(tables, isIt)) continue;
      const bool isAfterKeyword = place[-1] == "from" || place[-1] == "table";
      ordered.erase(place - isAfterKeyword, place + 1);
      ordered.insert(ordered.begin() + 1, word);
      return Write(ordered);
    }
  }
  return "";
}

std::string NoTable(const ServerAddress& server, const CLI::App& command, std::span<const char* const> words,
                    const std::string& typed) {
  const bool isInCapitals =
      std::ranges::none_of(typed, [](unsigned char each) { return std::islower(each) != 0; });
  std::vector<Text> names;
  for (const TableDescription& table : AskTables(server)) {
    names.push_back(Decode(table.name));
    const bool isThere = IsSameName(names.back(), Decode(typed)) && !typed.ends_with(' ');
    if (isThere) return "Table " + typed + " was just replaced. Try again.";
    if (isInCapitals) continue;
    for (QJChar& each : names.back()) each = FoldCase(each);
  }
  const std::string ordered = WithTableFirst(command, words, names);
  const std::string similar = Suggest(typed, names);
  return "There is no table " + typed + "." + (ordered.empty() || similar.empty() ? ordered + similar : "");
}

// Returns -price for the name "price desc" in --order, as SQL would have it. Empty for other names.
std::string OrderInSql(const CLI::App& command, const std::string& name,
                       const std::vector<ColumnInfo>& columns) {
  const CLI::Option* const order = command.get_option_no_throw("--order");
  const std::size_t end = name.rfind(' ');
  if (!order || order->count() == 0 || end == name.npos) return "";
  const std::vector<std::string> typed = SplitList(order->results().front());
  const std::string column = Trimmed(name.substr(0, end));
  if (std::ranges::count(typed, name) == 0 || !FindColumn(columns, Decode(column))) return "";
  const Text direction = Decode(name.substr(end + 1));
  const bool isDescending = IsSameName(direction, U"desc");
  if (!isDescending && !IsSameName(direction, U"asc")) return "";
  return ForShell((isDescending ? "-" : "") + ForList(column));
}

std::string ExplainStatus(const ServerAddress& server, const CLI::App& command,
                          std::span<const char* const> words, const RequestFailed& failure) {
  const std::vector<std::string> names = NamesIn(failure.what());
  const auto typed = [&](std::size_t i) { return WithoutControls(AsTyped(command, names.at(i))); };
  const CLI::Option* const option = command.get_option_no_throw("table");
  const std::string own = option && option->count() > 0 ? option->results().front() : "";
  switch (failure.reply.status.Code()) {
    case ZOLT_E_TABLE_NOT_FOUND.Code(): return NoTable(server, command, words, typed(0));
    case ZOLT_E_VAR_NOT_FOUND.Code():
    case ZOLT_E_TABLE_VAR_NOT_FOUND.Code(): {
      // Temporary copies of the table are dropped by now.
      const std::string table = names.size() > 1 && HasTable(server, names[1]) ? typed(1) : own;
      if (table.empty()) return failure.what();
      const std::vector<ColumnInfo> columns = AskColumnInfo(server, table);
      const std::string order = OrderInSql(command, typed(0), columns);
      if (!order.empty()) return "There is no column " + typed(0) + ". Did you mean " + order + "?";
      const std::string dashes = WithDashes(command, words, typed(0));
      if (!dashes.empty()) return "There is no column " + typed(0) + "." + dashes;
      return NoColumn(typed(0), columns, table == own ? "" : table);
    }
    case ZOLT_E_PERMISSION_VALUE.Code(): return NoRight(command);
    case ZOLT_E_TABLE_PROTECTION.Code():
      return "Permission denied: only the owner of this table can change it.";
    case ZOLT_E_SERVER_PROTECTION.Code():
    case ZOLT_E_SETTINGS_PROTECTION.Code(): return "Permission denied: administrator access required.";
    case ZOLT_E_CLIENT_IO.Code(): {  // the server is stopping, unless the message is about a file
      const bool isOfFile = failure.what() != GetMessageText(ZOLT_E_CLIENT_IO);
      return isOfFile ? failure.what() : "The server is stopping.";
    }
    case ZOLT_E_VAR_NOT_NUMERIC.Code():
      if (names.empty() || own.empty() || !FindColumn(AskColumnInfo(server, own), Decode(typed(0)))) break;
      return WithTypedNames(command, failure.what()) + AdviseNumbers(server, own, typed(0));
    case ZOLT_E_ID_VAR_EMPTY.Code(): return "No row has a value in the --time column.";
    case ZOLT_E_WHERE_UNKNOWN_VAR.Code(): {
      // Commands add conditions on the columns that they use. Only --where can be about other tables.
      const std::vector<ColumnInfo> columns =
          own.empty() || names.empty() ? std::vector<ColumnInfo>() : AskColumnInfo(server, own);
      if (!columns.empty() && !FindColumn(columns, Decode(typed(0)))) return NoColumn(typed(0), columns);
      [[fallthrough]];
    }
    case ZOLT_E_WHERE_INVALID.Code(): return "--where: " + std::string(failure.what());
    case ZOLT_E_VARS_DIFFER_BETWEEN_TABLES.Code():
      if (names.size() != 3) break;  // column, target and source; other messages have their own advice
      return WithTypedNames(command, failure.what()) +
             " To read a CSV file as the table has its values, append the file itself: zolt append " +
             ForShell(typed(1)) + " FILE";
    case ZOLT_E_NO_START_POINT.Code(): {
      const CLI::Option* const start = command.get_option_no_throw("--start");
      const bool hasStart = command.get_name() == "optimize" && start->count() > 0;
      return failure.what() +
             std::string(hasStart ? " --start requires all parameters, such as --start a=1.5,b=2" : "");
    }
    default: break;
  }
  const std::string message = WithTypedNames(command, failure.what());
  // The message may be more specific than the status.
  const auto* const advice = std::ranges::find_if(kAdvice, [&](const std::pair<Status, const char*>& each) {
    return failure.reply.status == each.first || failure.what() == GetMessageText(each.first);
  });
  return advice == std::end(kAdvice) ? message : message + ' ' + advice->second;
}

// The present name of a column that was renamed because its name was too long or taken, with the suffix of
// the old one, such as :month. Empty if there is none.
std::string PresentName(const std::string& name, const std::vector<ColumnInfo>& columns) {
  for (const auto& [record, label] : columns) {
    const std::size_t end = std::min(Encode(label).size(), name.size());
    const bool isWhole = end == name.size() || name[end] == ':';
    const TextView now = FieldText(record.name);
    if (isWhole && IsShortenedFrom(now, label) && IsSameName(label, Decode(name.substr(0, end))))
      return ForShell(ForList(WithoutControls(Encode(now))) + name.substr(end));
  }
  return "";
}

// Rephrases errors of CLI11 about values and combinations of options. Empty for other errors.
std::string WrongValue(const CLI::Error& error) {
  const std::string text = error.what();
  const auto after = [&](std::string_view words) {
    const std::size_t at = text.find(words);
    return at == text.npos ? std::string() : text.substr(at + words.size());
  };
  if (dynamic_cast<const CLI::ConversionError*>(&error)) {  // Could not convert: NAME = VALUE
    const std::string name = after(": ");
    return name.substr(0, name.find(" = ")) + ": expected a number, not \"" + after(" = ") + "\".";
  }
  if (dynamic_cast<const CLI::ExcludesError*>(&error)) {
    return text.substr(0, text.find(' ')) + " can't be combined with " + after(" excludes ") + '.';
  }
  return dynamic_cast<const CLI::RequiresError*>(&error) ? text + '.' : "";
}

}  // namespace

std::string NoColumn(const std::string& name, const std::vector<ColumnInfo>& columns,
                     const std::string& table) {
  const std::size_t colon = name.rfind(':');
  if (colon != name.npos && FindColumn(columns, Decode(name.substr(0, colon)))) {
    return "Unknown statistic, time step or format \"" + WithoutControls(name.substr(colon + 1)) + "\" in " +
           WithoutControls(name) + ". 'zolt help clauses' explains them.";
  }
  // Recommenders need names of the same type in all tables.
  if (FindColumn(columns, Decode(name))) return Encode(RenderMessage(ZOLT_E_VAR_TYPE, {name}));
  const std::string missing =
      "There is no column " + WithoutControls(name) + (table.empty() ? "" : " in " + table) + ".";
  const std::string now = PresentName(name, columns);
  if (!now.empty()) return missing + " It was renamed to " + now + '.';
  std::vector<Text> names;
  for (const ColumnInfo& column : columns) names.emplace_back(FieldText(column.record.name));
  const Text near = NearestName(Decode(name), names);
  return missing +
         (near.empty() ? "" : " Did you mean " + ForShell(ForList(WithoutControls(Encode(near)))) + "?");
}

std::string SuggestStatistic(const std::string& column, const std::string& statistic) {
  const std::string known = EquivalentOf(':' + statistic, [](const std::string&) { return true; });
  return known.empty() ? "" : " Did you mean " + ForShell(ForList(column) + known) + "?";
}

std::string NoCommand(const CLI::App& app, const std::string& word) {
  std::vector<Text> names;
  for (const CLI::App* const command : app.get_subcommands({})) names.push_back(Decode(command->get_name()));
  if (app.remaining().size() > 1) std::erase(names, U"tables");  // it takes no arguments
  return "There is no command " + word + "." + SuggestWord(app, word, names);
}

std::string ExplainParsing(const CLI::App& app, std::span<const char* const> words, const CLI::Error& error) {
  const bool isIncomplete =
      dynamic_cast<const CLI::RequiredError*>(&error) || dynamic_cast<const CLI::ArgumentMismatch*>(&error);
  // An unknown option may have shifted the arguments, so it is reported first.
  if (const std::string unknown = isIncomplete ? UnknownOption(app, words) : ""; !unknown.empty())
    return unknown;
  const CLI::App& command = Innermost(app);
  if (const std::string wrong = WrongValue(error); !wrong.empty()) return wrong;
  std::string parts;
  for (const CLI::App* const part : command.get_subcommands({})) {
    if (!part->get_name().empty()) parts += (parts.empty() ? "" : ", ") + part->get_name();
  }
  if (&command != &app && !parts.empty()) {
    const std::vector<std::string> others = app.remaining();
    return (others.empty() ? "Missing command after " + command.get_name()
                           : "There is no command " + command.get_name() + ' ' + others.front()) +
           ". Use one of " + parts + '.';
  }
  std::string text = error.what();
  constexpr std::string_view kOneOf = "Exactly 1 option from [";
  if (text.starts_with(kOneOf)) {  // Exactly 1 option from [A,B] is required and 2 were given
    const std::size_t comma = text.find(','), end = text.find(']');
    const std::string first = text.substr(kOneOf.size(), comma - kOneOf.size());
    if (!text.ends_with(" is required")) {
      return first + " can't be combined with " + text.substr(comma + 1, end - comma - 1) + '.';
    }
    text = first + " is required";
  }
  const bool isOfOption =
      dynamic_cast<const CLI::ArgumentMismatch*>(&error) != nullptr && text.starts_with('-');
  const std::string help = isIncomplete && !isOfOption ? SeeHelp(command) : "";
  constexpr std::string_view kCount = " required but received ";  // NAME: At least 2 required but received 1
  if (const std::size_t count = text.find(kCount); count != text.npos) {
    text = text.substr(0, text.find(':')) + ": expected " +
           text.substr(text.rfind(' ', count - 1) + 1, count - text.rfind(' ', count - 1) - 1) +
           (isOfOption ? " values" : "") + ", not " + text.substr(count + kCount.size());
  }
  if (text.ends_with(" missing")) return text.substr(0, text.find(':')) + " requires a value.";
  const std::size_t end = text.find(" is required");
  const bool isWord = end == text.find(' ') && end != text.npos && !text.starts_with('-');
  if (isWord) text = "Missing argument: " + text.substr(0, end) + '.';
  return text + (help.empty() || isWord ? "" : ".") + help;
}

namespace {

// A list without commas, such as `--by region product`: its option, its value, and the words that follow it.
struct BrokenList {
  const CLI::Option* option = nullptr;
  std::string value{};
  std::vector<std::string> others{};
  std::string dashes{};  // advice if the first of them is an option without its dashes

  // Suggests the list with the first words that follow it. Empty if it contains operators or a keyword, as in
  // `--by region price*size` and `--by region from sales`.
  std::string WithCommas(std::size_t count) const {
    std::string name = value, list = value;
    for (const std::string& word : std::span(others).first(std::min(count, others.size()))) {
      name += ' ' + word;
      list += ',' + word;
    }
    const bool hasKeyword = std::ranges::count(others, "from") > 0;
    if (hasKeyword || name.find_first_of("=~*+") != name.npos) return "";
    const std::vector<std::string> names = SplitList(list);
    if (names.size() == SplitList(value).size()) return "";
    const std::string begin = option->get_name() + ' ';
    return "Unexpected word: \"" + others.front() + "\"." +
           (dashes.empty() ? " If it is part of a name, write: " + begin + ForShell(name) + ". "
                           : dashes + '\n') +
           "Names in a list are separated by commas: " + begin + ForShell(JoinList(names));
  }
};

// Finds the first list of names that is followed by other words than options. One of those may be the table
// if it doesn't precede the list.
BrokenList FindBrokenList(const CLI::App& command, std::span<const char* const> words) {
  const auto isOption = [](std::string_view word) { return word.starts_with('-'); };
  const CLI::Option* const table = command.get_option_no_throw("table");
  const std::string first = table && table->count() > 0 ? table->results().front() : "";
  for (auto it = std::ranges::find(words, std::string_view(first)); it != words.end(); ++it) {
    const std::string word = *it, name = word.substr(0, word.find('='));
    const CLI::Option* const option = name.starts_with("--") ? command.get_option_no_throw(name) : nullptr;
    const bool isList = option && option->get_type_name() == "A,B" && name != "--event";  // a list of values
    const auto value = name == word ? it + 1 : it;
    if (!isList || value == words.end()) continue;
    BrokenList list{option,
                    name == word ? *value : word.substr(name.size() + 1),
                    {value + 1, std::find_if(value + 1, words.end(), isOption)}};
    if (list.others.empty()) continue;
    list.dashes = WithDashes(command, words, list.others.front());
    return list;
  }
  return {};
}

// Whether words belong to the list before them, as in `fit sales units = price --by region product`: the
// model is complete without them.
bool FollowModel(const CLI::App& command, const std::vector<std::string>& words) {
  if (words.empty() || !TakesModel(command.get_name())) return false;
  const std::vector<std::string> all = command.get_option("columns")->results();
  const auto end = std::find_end(all.begin(), all.end(), words.begin(), words.end());
  if (end == all.begin() || end == all.end()) return false;
  const std::string_view last = TrimBlanks(*std::prev(end));
  if (last.empty() || std::string_view("=~*+-,").find(last.back()) != last.npos) return false;
  return ParseModel({all.begin(), end}).hasEquals;
}

}  // namespace

void CheckAreKnown(const CLI::App& app, std::span<const char* const> words) {
  const auto fail = [](const std::string& message) {
    throw CLI::ValidationError(message, CLI::ExitCodes::ValidationError);
  };
  if (const std::string unknown = UnknownOption(app, words); !unknown.empty()) fail(unknown);
  const std::vector<std::string> others = app.remaining();
  const bool hasCommand = &Innermost(app) != &app;
  const BrokenList list = FindBrokenList(Innermost(app), words);
  if (!others.empty()) {
    if (!hasCommand) fail(NoCommand(app, others.front()));
    if (const std::string advice = list.WithCommas(others.size()); !advice.empty()) fail(advice);
    const std::string dashes = WithDashes(Innermost(app), words, others.front());
    fail("Unexpected word: \"" + others.front() + "\"." +
         (dashes.empty() ? SeeHelp(Innermost(app)) : dashes));
  }
  const std::string advice = list.WithCommas(list.others.size());
  if (!advice.empty() && FollowModel(Innermost(app), list.others)) fail(advice);
  if (!hasCommand) fail("The command is missing. 'zolt --help' lists all commands.");
}

std::string Explain(const ServerAddress& server, const CLI::App& app, std::span<const char* const> words,
                    const RequestFailed& failure) {
  std::string message = failure.what();
  try {
    message = ExplainStatus(server, Innermost(app), words, failure);
  } catch (const std::exception&) {  // the connection is lost, or the message has an unexpected form
  }
  return WithAdviceOnKeys(failure, std::move(message));
}

std::string WithAdviceOnKeys(const RequestFailed& failure, std::string message) {
  const bool isRefusal = message.starts_with("Permission denied");
  if (isRefusal && failure.reply.areKeysOld)
    message += " If the server was restarted, copied access keys must be copied again.";
  return message;
}

}  // namespace zolt
