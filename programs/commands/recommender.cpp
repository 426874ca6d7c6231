// What people would like, by what they and others have rated.
#include "client/recommender.h"
#include "client/results.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <limits>
#include <map>

#include "client/tables.h"
#include "engines/rules/wire.h"
#include "host/api/formats.h"
#include "host/api/missing.h"
#include "programs/commands/command.h"
#include "programs/commands/made_tables.h"
#include "programs/commands/shown_rows.h"
#include "programs/commands/text_table.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

const std::map<std::string, MethodKind> kMethods = {
    {"avg", MethodKind::Avg},         {"slopeone", MethodKind::SlopeOne}, {"knn", MethodKind::Knn},
    {"cluster", MethodKind::Cluster}, {"svd", MethodKind::Svd},           {"ensemble", MethodKind::Ensemble},
    {"rules", MethodKind::Arm}};
constexpr const char* kMethodHelp = "avg, slopeone, knn, cluster, svd, ensemble (of these) or rules";

const std::map<std::string, TaughtBy> kContents = {
    {"ratings", TaughtBy::Ratings}, {"items", TaughtBy::Items}, {"users", TaughtBy::Users}};

// Missing where the description has none.
double NumberOf(const QJTable& description, std::string_view label) {
  CheckShape(description, {"ttt"});
  for (std::size_t row = 0; row < description.Rows(); ++row) {
    if (description.Columns()[1].TextAt(row) != label) continue;
    return TextToNumber(description.Columns()[2].TextAt(row)).value_or(kMissing);
  }
  return kMissing;
}

// Missing when the method has been built without a share that was held out.
double ErrorOf(const QJTable& method) { return NumberOf(method, "Hold-out root mean squared error"); }

void WarnOfNoMinimum(const std::vector<QJTable>& built) {
  const auto end = std::ranges::find(built, U"RecommenderConvStatus", &QJTable::Name);
  if (end == built.end()) return;
  CheckShape(*end, {.first = "..n", .rows = 1});
  if (end->Columns()[2].Numbers()[0] != static_cast<std::int32_t>(ZOLT_T_OPTIM_8B2.Code())) return;
  PrintNote("The search stopped before it found a minimum. A larger --penalty or fewer --factors help.");
}

struct RecommenderOptions {
  std::string name, table, where, user = "user", item = "item", rating = "rating", person, users, kept;
  TaughtBy content = TaughtBy::Ratings;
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
    if (method == MethodKind::Ensemble) parameters.recomFlags |= parameters.kShares;
    if (method == MethodKind::Svd) parameters.recomFlags |= parameters.kDetails;
    parameters.clusterSide = content == TaughtBy::Users ? parameters.kUsers : parameters.kItems;
    return parameters;
  }
  MethodParts Parts() const {
    MethodParts parts;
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

void PrintRecommenders(const std::vector<QJTable>& found) {
  if (!found.empty()) return Print(found.front());
  if (TextTable::IsForPeople()) return PrintRemark("The server knows no recommenders.");
  TextTable({{"Recommender"}, {"Owner"}, {"Time"}}).Print();
}

CLI::App& AddPart(CLI::App& command, const char* name, const char* help, RecommenderOptions& options) {
  CLI::App& part = *command.add_subcommand(name, help);
  part.add_option("name", options.name, "Of the recommender")->required();
  return part;
}

CLI::Option* AddMethod(CLI::App& part, const char* name, MethodKind& method, const std::string& more = {}) {
  return part.add_option(name, method, kMethodHelp + more)
      ->transform(CLI::CheckedTransformer(kMethods, CLI::ignore_case).description(""));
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

void Create(const ServerAddress& server, const RecommenderOptions& options, const std::string& name) {
  MakeRecommender(server, name, {Decode(options.user), Decode(options.item), Decode(options.rating)});
  try {
    TeachRecommender(server, name, TaughtBy::Ratings, {options.table, Decode(options.where)});
  } catch (...) {
    DropRecommender(server, name);
    throw;
  }
}

// None can be given another name: an older one stays until a trial has shown that these ratings will do.
void CreateOrReplace(const ServerAddress& server, const RecommenderOptions& options) {
  if (IsThere(server, options.name)) {
    if (!NewNames::mayReplace) {
      throw std::runtime_error("There is a recommender " + WithoutControls(options.name) +
                               " already. --replace puts the new one in its place.");
    }
    const std::string trial = "TRIAL_" + std::to_string(getpid());
    Create(server, options, trial);
    DropRecommender(server, trial);
    DropRecommender(server, options.name);
  }
  Create(server, options, options.name);
}

// The method with the smallest known error; without any the first one that has been built, but no ensemble.
// Errors of methods that were built from some of the ratings aren't comparable: these come behind the others.
MethodKind FindBest(const ServerAddress& server, const std::string& name) {
  constexpr double kUnknown = std::numeric_limits<double>::infinity();
  const QJTable built = AskRecommender(server, name).at(1);
  MethodKind best = MethodKind::Avg;
  std::pair least(true, kUnknown);  // whether it was built from some of the ratings, and its error
  for (const MethodKind kind : {MethodKind::Svd, MethodKind::Knn, MethodKind::SlopeOne, MethodKind::Cluster,
                                MethodKind::Arm, MethodKind::Ensemble}) {
    const std::string label(UsualLabel(kind));
    if (!AnyText(built, 2, [&](std::string_view its) { return its == label; })) continue;
    const QJTable method = AskRecommender(server, name, {label}).at(0);
    const bool isOfSome =
        AnyText(method, 1, [](std::string_view its) { return its == GetMessageText(ZOLT_T_RECOMINFO_95F); });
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

void Recommend(const ServerAddress& server, const RecommenderOptions& options) {
  RecommendationWish wish{
      .userTable = options.users, .where = Decode(options.where), .asTable = !options.kept.empty()};
  if (!options.person.empty()) wish.users = {options.person};
  const QJTable answer = AskRecommendations(server, options.name, options.Parameters(), wish);
  if (!wish.asTable) return Print(answer, 1);
  CheckShape(answer, {.first = "..t", .rows = 2});
  KeepMade(server, std::string(answer.Columns()[2].TextAt(1)), options.kept);
}

void AddAdding(CLI::App& command, const ServerAddress& server,
               const std::shared_ptr<RecommenderOptions>& options) {
  CLI::App& add =
      AddPart(command, "add", "Learn more from a further table, or from one that has changed", *options);
  add.add_option("table", options->table, "With the columns that the recommender knows")->required();
  add.add_option("--of", options->content, "What it has rows of: ratings, items or users")
      ->transform(CLI::CheckedTransformer(kContents, CLI::ignore_case).description(""));
  AddWhere(add, options->where);
  add.callback([&server, options] {
    TeachRecommender(server, options->name, options->content, {options->table, Decode(options->where)});
  });
  AddPart(command, "renew", "Read all tables that have changed again, and build all methods anew", *options)
      .callback([&server, options] { RenewRecommender(server, options->name); });
}

void AddRecommender(CLI::App& command, const ServerAddress& server) {
  const auto options = std::make_shared<RecommenderOptions>();
  command.require_subcommand(1);

  CLI::App& create = AddPart(command, "create", "Learn who has rated what", *options);
  create.add_option("ratings", options->table, "Table with a row for each rating")->required();
  AddWhere(create, options->where);
  create.add_option("--user", options->user, "Column that tells users apart")->capture_default_str();
  create.add_option("--item", options->item, "Column with what they have rated")->capture_default_str();
  create.add_option("--rating", options->rating, "Column with numbers")->capture_default_str();
  NewNames::AddReplace(create);
  create.callback([&server, options] { CreateOrReplace(server, *options); });

  AddAdding(command, server, options);

  CLI::App& build = AddPart(command, "build", "Build a method, or build it anew", *options);
  AddMethod(build, "method", options->method);
  AddWhere(build, options->where);
  build.add_option("--factors", options->factors, "Of svd")->capture_default_str();
  build.add_option("--penalty", options->penalty,
                   "Penalty on large factors of svd; by default the number of ratings decides");
  build.add_option("--neighbours", options->neighbours, "Similar items that count for knn")
      ->capture_default_str();
  build
      .add_option("--support", options->support,
                  "Fewest users who know all items of a rule; below 1 a share of all users. By default the "
                  "ratings decide")
      ->check(AtLeast(0));
  build.add_option("--hold-out", options->holdOut,
                   "Share of the users of whom a rating is kept back, to tell how good the method is");
  build.add_option("--clusters", options->clusters, "How many, of items or users that are alike")
      ->capture_default_str();
  build.add_option("--of", options->content, "Clusters of items or of users")
      ->transform(CLI::CheckedTransformer(kContents, CLI::ignore_case).description(""));
  build.callback([&server, options] {
    if (options->support > 0 && options->support < 1) {
      options->support *= NumberOf(AskRecommender(server, options->name).at(0), "Number of users");
    }
    const std::vector<QJTable> built =
        BuildMethod(server, options->name, options->Parameters(), Decode(options->where), options->Parts());
    if (options->method == MethodKind::Avg) {
      return built.empty() ? PrintRemark("Means need no building. --hold-out tells their error.")
                           : Print(built.front(), 1);
    }
    Print(AskRecommender(server, options->name, {std::string(UsualLabel(options->method))}).at(0), 1);
    WarnOfNoMinimum(built);
  });

  CLI::App& wish = AddPart(command, "for", "Tell what a user would like", *options);
  CLI::Option* const user = wish.add_option("user", options->person, "As the ratings name him");
  const CLI::Option* const method =
      AddMethod(wish, "--method", options->method, "; else the best one that has been built");
  wish.add_option("--where", options->where,
                  "Only items for which this holds: about their table or their name");
  wish.add_option("-n,--rows", options->most, "Items for each user")->capture_default_str();
  wish.add_option("--everybody-in", options->users,
                  "For all users that this table names, such as the ratings")
      ->excludes(user);
  AddInto(wish, options->kept, "Make a table with this name of all that is found");
  wish.callback([&server, options, method] {
    if (options->person.empty() && options->users.empty()) {
      throw WrittenWrongly("Which user? Or all of them: --everybody-in " +
                           (options->table.empty() ? std::string("TABLE") : options->table));
    }
    if (method->count() == 0) options->method = FindBest(server, options->name);
    Recommend(server, *options);
  });

  CLI::App& info = *command.add_subcommand("info", "Tell about recommenders and their methods");
  info.add_option("name", options->name, "Of one of them");
  info.callback([&server, options] {
    const std::vector<QJTable> found = AskRecommender(server, options->name);
    if (options->name.empty()) return PrintRecommenders(found);
    if (NamedTables::Begin("recommender")) Print(found.at(0), 1);
    if (found.size() > 1 && NamedTables::Begin("methods")) Print(found[1], 1);
  });

  AddPart(command, "drop", "Forget it", *options).callback([&server, options] {
    DropRecommender(server, options->name);
  });
}
const Command kRecommender("recommender", "Tell what people would like, by their ratings", AddRecommender,
                           Topic::Patterns, "recommender for films USER");

}  // namespace
}  // namespace zolt
