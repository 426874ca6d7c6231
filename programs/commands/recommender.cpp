// The command recommender, with its subcommands.
#include "client/recommender.h"
#include "client/results.h"
#include "programs/commands/messages.h"
#include "programs/commands/result_tables.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <limits>
#include <map>
#include <memory>

#include "client/columns.h"
#include "client/tables.h"
#include "engines/rules/wire.h"
#include "host/api/formats.h"
#include "host/api/missing.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/dates_in_texts.h"
#include "programs/commands/input_checks.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/row_output.h"
#include "programs/commands/text_table.h"
#include "programs/option_checks.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

const std::map<std::string, MethodKind> kMethods = {
    {"avg", MethodKind::Avg},         {"slopeone", MethodKind::SlopeOne}, {"knn", MethodKind::Knn},
    {"cluster", MethodKind::Cluster}, {"svd", MethodKind::Svd},           {"ensemble", MethodKind::Ensemble},
    {"rules", MethodKind::Arm}};
constexpr const char* kMethodHelp =
    "Method: avg (means), slopeone, knn (similar items), cluster, svd (matrix factorization), rules or "
    "ensemble (weighted sum of the others)";

const std::map<std::string, RecommenderSource> kContents = {{"ratings", RecommenderSource::Ratings},
                                                            {"items", RecommenderSource::Items},
                                                            {"users", RecommenderSource::Users}};

// A number in a description table, or missing.
double NumberOf(const QJTable& description, std::string_view label) {
  CheckShape(description, {"ttt"});
  for (std::size_t row = 0; row < description.Rows(); ++row) {
    if (description.Columns()[1].TextAt(row) != label) continue;
    return TextToNumber(description.Columns()[2].TextAt(row)).value_or(kMissing);
  }
  return kMissing;
}

// The validation error of a method; missing if it was built without --hold-out.
double ErrorOf(const QJTable& method) { return NumberOf(method, "Hold-out root mean squared error"); }

void WarnOfNoMinimum(const std::vector<QJTable>& built) {
  const auto end = std::ranges::find(built, U"RecommenderConvStatus", &QJTable::Name);
  if (end == built.end()) return;
  CheckShape(*end, {.first = "..n", .rows = 1});
  if (end->Columns()[2].Numbers()[0] != static_cast<std::int32_t>(ZOLT_T_OPTIM_8B2.Code())) return;
  PrintInfo("The optimization hasn't converged. Use a larger --penalty or fewer --factors.");
}

struct RecommenderOptions {
  std::string name, table, where, user = "user", item = "item", rating = "rating", person, users, kept;
  RecommenderSource content = RecommenderSource::Ratings;
  MethodKind method = MethodKind::Avg;
  double holdOut = 0, penalty = kMissing, support = 0;
  int factors = 10, neighbours = 10, most = 10, clusters = 10;

  RecommendParms Parameters() const {
    constexpr int kAlternating = 2, kMostSimilar = 1;
    RecommendParms parameters = UsualRecommendParms(method);
    parameters.nRecommend = most;
    parameters.neighbourhoodMode = kMostSimilar;
    parameters.numNeighbours = neighbours;
    parameters.svdTechnique = kAlternating;
    parameters.factorCount = factors;
    parameters.svdLambda = penalty;
    parameters.maxIterations = 20;
    parameters.fconv = 1e-3;
    parameters.seed = 1;
    parameters.holdProportion = holdOut;
    if (method == MethodKind::Ensemble) parameters.recomFlags |= parameters.kNormalizedWeights;
    if (method == MethodKind::Svd) parameters.recomFlags |= parameters.kDetails;
    parameters.clusterSide = content == RecommenderSource::Users ? parameters.kUsers : parameters.kItems;
    return parameters;
  }
  std::vector<Text> Keys() const { return {Decode(user), Decode(item)}; }
  // Which tables conditions of `build` are about.
  std::vector<Status> Described() const {
    if (method != MethodKind::Cluster) return {ZOLT_T_RECOMINFO_8C8};
    return {content == RecommenderSource::Users ? ZOLT_T_RECOMINFO_8C6 : ZOLT_T_RECOMINFO_8C5};
  }
  MethodOptions Parts() const {
    MethodOptions parts;
    parts.clusters.parameters.numClusters = clusters;
    parts.clusters.parameters.maxIterations = 100;
    parts.clusters.parameters.seed = 1;
    parts.rules.maxItems = 3;
    parts.rules.minConfidence = 0.1;
    if (support == 0) parts.rules.flags = ARMParms::kFittingSupport;
    if (support > 0) parts.rules.minSupport = support;
    return parts;
  }
};

// The table of items, or else those of ratings, which contain items, too.
const std::vector<Status> kOfItems = {ZOLT_T_RECOMINFO_8C5, ZOLT_T_RECOMINFO_8C8};

// Names of a recommender's tables with the first of these labels that it has.
std::vector<std::string> TablesOf(const ServerAddress& server, const std::string& name,
                                  const std::vector<Status>& labels) {
  const QJTable description = AskRecommender(server, name).at(0);
  CheckShape(description, {"ttt"});
  std::vector<std::string> tables;
  for (const Status label : labels) {
    for (std::size_t row = 0; row < description.Rows(); ++row) {
      if (description.Columns()[1].TextAt(row) != GetMessageText(label)) continue;
      tables.push_back(Trimmed(description.Columns()[2].TextAt(row)));
    }
    if (!tables.empty()) break;
  }
  return tables;
}

// Checks a condition on these tables. Returns it with dates replaced by numbers.
Text CheckWhere(const ServerAddress& server, const RecommenderOptions& options,
                const std::vector<Status>& labels) {
  Text read = Decode(options.where);
  if (read.empty()) return read;
  const std::vector<std::string> tables = TablesOf(server, options.name, labels);
  for (const std::string& table : tables) {
    const bool isKnown = !DateColumns(server, table).All().empty();
    const Text its = CheckInput(ReadInput(server, table, options.where, Purpose::Clause));
    const bool isSame = &table == &tables.front() || its == read;
    if (isKnown ? !isSame : HasDates(its)) {
      throw std::runtime_error("--where can't contain dates, because " + WithoutControls(table) +
                               (isKnown ? " has other columns than " + WithoutControls(tables.front())
                                        : " doesn't exist any more") +
                               '.');
    }
    read = its;
  }
  return read;
}

void PrintRecommenders(const std::vector<QJTable>& found) {
  if (!found.empty()) return Print(found.front());
  if (TextTable::IsForPeople()) return PrintMessage("The server has no recommenders.");
  TextTable({{"Recommender"}, {"Owner"}, {"Time"}}).Print();
}

CLI::App& AddPart(CLI::App& command, const char* name, const char* help, RecommenderOptions& options) {
  CLI::App& part = *command.add_subcommand(name, help);
  part.add_option("name", options.name, "Name of the recommender")->required();
  return part;
}

CLI::Option* AddMethod(CLI::App& part, const char* name, MethodKind& method, const std::string& more = {}) {
  return part.add_option(name, method, kMethodHelp + more)
      ->transform(ValueOf(kMethods))
      ->type_name(name[0] == '-' ? "NAME" : "");
}

template <typename Condition>
bool AnyText(const QJTable& table, std::size_t column, Condition holds) {
  CheckShape(table, {std::string(column + 1, 't')});
  for (std::size_t row = 0; row < table.Rows(); ++row) {
    if (holds(table.Columns()[column].TextAt(row))) return true;
  }
  return false;
}

bool IsThere(const ServerAddress& server, const std::string& name) {
  const std::vector<QJTable> known = AskRecommender(server, "");
  const auto isIt = [&](std::string_view its) { return IsSameName(Decode(its), Decode(name)); };
  return !known.empty() && AnyText(known.front(), 0, isIt);
}

// The condition that ratings have a user and an item; others would be those of a user or item without a name.
// The server reports columns that don't exist.
Text HasNames(const ServerAddress& server, const RecommenderOptions& options) {
  const std::vector<ColumnInfo> columns = AskColumnInfo(server, options.table);
  std::vector<Text> known = options.Keys();
  std::erase_if(known, [&](const Text& name) { return !FindColumn(columns, name); });
  return TableRows{options.table, ""}.With(known).where;
}

void Create(const ServerAddress& server, const RecommenderOptions& options, const std::string& name) {
  MakeRecommender(
      server, name,
      {Decode(options.user), Decode(options.item), Decode(options.rating), HasNames(server, options)});
  try {
    AddToRecommender(server, name, RecommenderSource::Ratings, {options.table, Decode(options.where)});
  } catch (...) {
    DropRecommender(server, name);
    throw;
  }
}

// Creates a recommender. An existing one can't be renamed, so a trial checks the ratings before it is
// dropped.
void CreateOrReplace(const ServerAddress& server, const RecommenderOptions& options) {
  if (IsThere(server, options.name)) {
    if (!NewTableNames::mayReplace) {
      throw std::runtime_error("There is a recommender " + WithoutControls(options.name) +
                               " already. Use --replace to overwrite it.");
    }
    const std::string trial = "TRIAL_" + std::to_string(getpid());
    Create(server, options, trial);
    DropRecommender(server, trial);
    DropRecommender(server, options.name);
  }
  Create(server, options, options.name);
}

// Association rules, if most users have few of the items: they tell which items a user may take, not only how
// the user would like them. Otherwise the method with the smallest known error, or else the first one that
// was built, except for ensembles. Methods that were built from a part of the ratings come last, as their
// errors aren't comparable. Leaves out those of users who can't change the recommender.
MethodKind FindBest(const ServerAddress& server, const std::string& name) {
  constexpr double kUnknown = std::numeric_limits<double>::infinity();
  const std::vector<QJTable> known = AskRecommender(server, name);
  const QJTable& built = known.at(1);
  const bool areFewRated = NumberOf(known[0], GetMessageText(ZOLT_T_RECOMINFO_93A)) > 0.5;
  MethodKind best = MethodKind::Avg;
  std::pair least(true, kUnknown);  // whether it was built from a part of the ratings, and its error
  for (const MethodKind kind : {MethodKind::Svd, MethodKind::Knn, MethodKind::SlopeOne, MethodKind::Cluster,
                                MethodKind::Arm, MethodKind::Ensemble}) {
    const std::string label(UsualLabel(kind));
    if (!AnyText(built, 2, [&](std::string_view its) { return its == label; })) continue;
    const QJTable method = AskRecommender(server, name, {label}).at(0);
    if (AnyText(method, 1, [](std::string_view its) { return its == kUsedByDefault; })) continue;
    // The condition of clusters selects items or users, not ratings.
    const bool isOfSome = kind != MethodKind::Cluster && AnyText(method, 1, [](std::string_view its) {
                            return its == GetMessageText(ZOLT_T_RECOMINFO_95F);
                          });
    if (kind == MethodKind::Arm && !isOfSome && areFewRated) return kind;
    const double error = ErrorOf(method);
    if (kind == MethodKind::Ensemble && IsMissing(error)) continue;
    const std::pair rank(isOfSome, IsMissing(error) ? kUnknown : error);
    if (best == MethodKind::Avg || rank < least) {
      best = kind;
      least = rank;
    }
  }
  return best;
}

// Whether a user has rated an item. True if that isn't known because a table was dropped.
bool HasRatings(const ServerAddress& server, const std::string& name, const std::string& user) {
  const Text column = GenerateNLiteral(Decode(TablesOf(server, name, {ZOLT_T_RECOMINFO_8C3}).at(0))),
             isUser = column + U" || '' = '" + DupSingleQuote(Decode(user)) + U'\'';
  return std::ranges::any_of(TablesOf(server, name, {ZOLT_T_RECOMINFO_8C8}), [&](const std::string& table) {
    try {
      return AskNumRows(server, {table, isUser}) > 0;
    } catch (const RequestFailed&) {
      return true;
    }
  });
}

// Tells why a user gets no recommendations, or only those for everybody.
void ExplainRecommendations(const ServerAddress& server, const RecommenderOptions& options,
                            const QJTable& answer) {
  const std::string user = WithoutControls(options.person);
  if (user.empty()) return;
  if (!HasRatings(server, options.name, options.person)) {
    PrintInfo(user + " has no ratings, so only those of other users count.");
  } else if (answer.Rows() == 0) {
    PrintInfo(user + " has already rated all items" +
              (options.where.empty() ? "." : " that match the condition."));
  }
}

void Recommend(const ServerAddress& server, const RecommenderOptions& options) {
  RecommendationRequest request{.userTable = options.users,
                                .where = CheckWhere(server, options, kOfItems),
                                .asTable = !options.kept.empty()};
  if (!options.person.empty()) request.users = {options.person};
  const QJTable answer = AskRecommendations(server, options.name, options.Parameters(), request);
  ExplainRecommendations(server, options, answer);
  if (!request.asTable) {
    const std::vector<std::string> items = TablesOf(server, options.name, kOfItems);
    const DateColumns dates = items.empty() ? DateColumns() : DateColumns(server, items.front());
    // The columns of the items come last. They can have the names of others.
    const auto rating = std::ranges::find(answer.Columns(), U"Rating", &QJTabColumn::Name);
    return Print(answer, 1, [&](const QJTabColumn& column, double value) {
      const bool isDate = &column > std::to_address(rating) && dates.Has(column.Name());
      return isDate ? std::optional(dates.Show(column.Name(), value)) : std::nullopt;
    });
  }
  CheckShape(answer, {.first = "..t", .rows = 2});
  SaveResult(server, std::string(answer.Columns()[2].TextAt(1)), options.kept);
}

void AddAdding(CLI::App& command, const ServerAddress& server,
               const std::shared_ptr<RecommenderOptions>& options) {
  CLI::App& add = AddPart(command, "add",
                          "Add a table of ratings, items or users, or read a changed one again", *options);
  add.add_option("table", options->table,
                 "Table whose user and item columns have the same names as in the ratings")
      ->required();
  add.add_option("--of", options->content, "Contents of the table: ratings (the default), items or users")
      ->transform(ValueOf(kContents))
      ->type_name("CONTENTS");
  AddWhere(add, options->where);
  add.callback([&server, options] {
    AddToRecommender(server, options->name, options->content, {options->table, Decode(options->where)});
  });
  AddPart(command, "renew", "Read changed tables again and rebuild all methods", *options)
      .callback([&server, options] { RebuildRecommender(server, options->name); });
}

void AddRecommender(CLI::App& command, const ServerAddress& server) {
  const auto options = std::make_shared<RecommenderOptions>();
  command.require_subcommand(1);

  CLI::App& create = AddPart(command, "create", "Create a recommender from a table of ratings", *options);
  create.add_option("ratings", options->table, "Table with a row for each rating")->required();
  AddWhere(create, options->where);
  AddColumn(create, "--user", options->user, "Column with the user")->capture_default_str();
  AddColumn(create, "--item", options->item, "Column with the rated item")->capture_default_str();
  AddColumn(create, "--rating", options->rating, "Column with the rating, a number")->capture_default_str();
  NewTableNames::AddReplace(create);
  create.callback([&server, options] {
    CreateOrReplace(server, *options);
    PrintInfo(TableRows{options->table, options->where}.DescribeOmitted(server, options->Keys()));
  });

  AddAdding(command, server, options);

  CLI::App& build = AddPart(command, "build", "Build or rebuild a method", *options);
  AddMethod(build, "method", options->method, "; avg by default");
  AddWhere(build, options->where);
  build.add_option("--factors", options->factors, "For svd: number of factors")->capture_default_str();
  build
      .add_option("--penalty", options->penalty,
                  "For svd: L2 penalty on the factors; by default it depends on the number of ratings")
      ->check(AtLeast(0.0));
  build.add_option("--neighbours", options->neighbours, "For knn: number of nearest neighbours")
      ->capture_default_str();
  build
      .add_option("--support", options->support,
                  "For rules: minimum number of users who rated all items of a rule, or below 1 their "
                  "fraction; by default it depends on the ratings")
      ->check(AtLeast(0.0));
  build
      .add_option("--hold-out", options->holdOut,
                  "Fraction of the users, such as 0.2, for whom a rating is held out to measure the error")
      ->check(Between(0.0, 1.0));
  build.add_option("--clusters", options->clusters, "For cluster: number of clusters")->capture_default_str();
  build.add_option("--of", options->content, "For cluster: cluster items (the default) or users")
      ->transform(ValueOf(kContents))
      ->type_name("CONTENTS");
  build.callback([&server, options] {
    if (options->support > 0 && options->support < 1) {
      options->support *= NumberOf(AskRecommender(server, options->name).at(0), "Number of users");
    }
    const std::vector<QJTable> built =
        BuildMethod(server, options->name, options->Parameters(),
                    CheckWhere(server, *options, options->Described()), options->Parts());
    if (options->method == MethodKind::Avg) {
      return built.empty()
                 ? PrintMessage("Method avg needs no building. Use --hold-out to measure its error.")
                 : Print(built.front(), 1);
    }
    Print(AskRecommender(server, options->name, {std::string(UsualLabel(options->method))}).at(0), 1);
    WarnOfNoMinimum(built);
  });

  CLI::App& recommend =
      AddPart(command, "for", "Recommend items for a user, or for all users of a table", *options);
  CLI::Option* const user = recommend.add_option("user", options->person, "User to recommend items for");
  const CLI::Option* const method = AddMethod(
      recommend, "--method", options->method,
      "; by default rules, if they were built and users rated less than half of the items, or else the "
      "one with the smallest error, which 'build --hold-out' measures");
  recommend.add_option("--where", options->where, "Only items that match a condition on the table of items")
      ->type_name("CONDITION");
  recommend.add_option("-n,--rows", options->most, "Number of items for each user")->capture_default_str();
  recommend
      .add_option("--all-users,--everybody-in", options->users,
                  "Recommend items for all users in this table, such as the ratings")
      ->excludes(user)
      ->type_name("TABLE");
  AddInto(recommend, options->kept, "Save the recommendations as a table");
  recommend.callback([&server, options, method] {
    if (options->person.empty() && options->users.empty()) {
      throw InvalidCommand("The user is missing. For all users, write: --all-users " +
                           (options->table.empty() ? "TABLE" : ForShell(options->table)));
    }
    if (method->count() == 0) options->method = FindBest(server, options->name);
    Recommend(server, *options);
  });

  CLI::App& info = *command.add_subcommand("info", "List recommenders, or the methods of one");
  info.add_option("name", options->name, "Name of a recommender");
  info.callback([&server, options] {
    const std::vector<QJTable> found = AskRecommender(server, options->name);
    if (options->name.empty()) return PrintRecommenders(found);
    if (NamedTables::Begin("recommender")) Print(found.at(0), 1);
    if (found.size() > 1 && NamedTables::Begin("methods")) Print(found[1], 1);
  });

  AddPart(command, "drop", "Drop a recommender", *options).callback([&server, options] {
    DropRecommender(server, options->name);
  });
}
const Command kRecommender("recommender", "Recommend items from users' ratings", AddRecommender,
                           Topic::Models, "recommender for films 7");

}  // namespace
}  // namespace zolt
