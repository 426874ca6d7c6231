// Authorization of requests about recommenders, and lifetime of their data.
#include <gmock/gmock.h>

#include "actions/recommender/stored_recommender.h"
#include "client/recommender.h"
#include "client/tables.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/signature.h"
#include "request/wire.h"
#include "tests/await.h"
#include "tests/failure.h"
#include "tests/server/grid_fixture.h"
#include "tests/upload.h"

namespace zolt {
namespace {

// Runs a server of one or several processes with a table T and a recommender R, and speaks the
// protocol step by step. The Begin methods stop at a challenge, so that a test can choose the key,
// change R in the meantime or leave. The tests also look directly into the data of the processes,
// to take the right keys and to see whether a refused request has changed anything.
class RecommenderRights : public GridTest, public testing::WithParamInterface<int> {
 protected:
  static constexpr std::uint64_t kSigningKey = 4711;

  RecommenderRights() {
    // The parameter counts all processes, so one less is started in addition to the first.
    Start({.threads = 2, .signingKey = kSigningKey, .memoryPercent = 100}, GetParam() - 1);
    // User a rates two items and user b one. No part of R uses the salary, so it can stand for a
    // column that R must not reveal.
    Upload(address, "T",
           TestRows({{U"user", {}, {"a", "a", "b"}},
                     {U"item", {}, {"i", "k", "i"}},
                     {U"rate", {1, 2, 3}},
                     {U"salary", {1, 2, 3}}}));
    // R knows only the names of its columns so far. Tests that need ratings add T first.
    MakeRecommender(address, "R", {.user = U"user", .item = U"item", .rating = U"rate"});
  }

  // The clause is sent only together with a grant, although the header always announces its
  // length. So callers without a grant must leave it empty.
  Connection Ask(std::int32_t wanted, const std::string& name, const GrantTerms* grant, TextView where = {}) {
    Connection connection(address);
    QJPLIM_ACTION header = MakeHeader(action::recommender, name);
    header.subAction = wanted;
    // The length counts characters, while the clause itself is sent as their bytes.
    header.whereLength = static_cast<std::int32_t>(where.size());
    if (grant) header.flags |= flag::isSigned;
    connection.Write(header);
    if (!grant) return connection;
    const std::string token = MakeToken(kSigningKey, *grant);
    connection.Write(static_cast<std::int32_t>(token.size()));
    connection.Write(std::as_bytes(std::span(token)));
    connection.Write(std::as_bytes(std::span(where)));
    return connection;
  }

  // Returns the recommenders that a process has.
  std::vector<std::shared_ptr<StoredRecommender>> StoredIn(std::size_t process) {
    return Process(process).Data<StoredRecommenders>().All();
  }
  // R in the process that talks to clients.
  StoredRecommender& RecommenderOfClients() {
    // The last process talks to clients: number 2 of three, or number 0 if there is only one.
    return *StoredIn(static_cast<std::size_t>(GetParam()) - 1).at(0);
  }

  // Returns the tables and methods of R in all processes.
  std::vector<const void*> TablesAndMethods() {
    // The addresses serve as identities. A table or method that is added, removed or replaced
    // changes the list, so comparing two lists shows a change without looking at the contents.
    std::vector<const void*> all;
    for (std::size_t i = 0; i < static_cast<std::size_t>(GetParam()); ++i) {
      // Holding the shared state keeps it alive and consistent while its tables and methods are
      // listed.
      const StoredRecommender::SharedKnowledge known = StoredIn(i).at(0)->Now();
      all.push_back(known->ratings.get());
      for (const SourceTable& each : known->tables) all.push_back(each.visible.table.get());
      for (const SharedStoredMethod& each : known->methods) all.push_back(each.get());
    }
    return all;
  }

  // The values are the indexes of the keys in the identity of a recommender.
  enum Right : std::size_t { kQuery, kChange };
  // Proves a right by its key, whatever key the server asks for.
  void Prove(Connection& connection, Right right) {
    // The key comes straight from the memory of the server. If the server asks for another right
    // than the given one, it gets a wrong key, which is how the tests provoke a refusal.
    connection.AnswerChallenge(RecommenderOfClients().identity.Right(right).key);
    connection.Expect();
  }

  // Sends the request up to the challenge for the right to R.
  Connection BeginAddTable(RecommenderSource content) {
    // The request is addressed to the table, and the recommender follows only in the record. So
    // two rights are asked for: first the one to T, then the one to R.
    Connection connection = Ask(recommender::addTable, "T", nullptr);
    connection.Expect();
    RecommenderCreate record{};
    record.recNameLength = FillField(record.recName, "R");
    // A column name in one of these fields marks a table of items or users. For ratings both stay
    // empty.
    if (content == RecommenderSource::Items) record.itemColumnName[0] = U'i';
    if (content == RecommenderSource::Users) record.userColumnName[0] = U'u';
    connection.Write(record);
    connection.Authenticate();
    return connection;
  }
  Status AddTable(RecommenderSource content, Right right) {
    return StatusOfRequest([&] {
      Connection connection = BeginAddTable(content);
      Prove(connection, right);
      // Prove has already read the status that answers the key. This one belongs to the end of the
      // request.
      connection.Expect();
    });
  }

  // A request to build a method.
  struct Build {
    MethodKind kind;
    // goesOn asks to continue an existing method, isOurs keeps the flag of our own client in the
    // header, and byThreshold sets a limit of similarity.
    bool goesOn = false, isOurs = false, byThreshold = false;
    std::int32_t wanted = recommender::build;
    const char* label = "";
  };
  // Sends the request up to the challenge that clients expect before a build.
  Connection BeginBuild(const Build& build) {
    QJPLIM_ACTION header = MakeHeader(action::recommender, "R");
    header.subAction = build.wanted;
    // MakeHeader marks requests as coming from our own client, so the flag is cleared to act as
    // another one.
    if (!build.isOurs) header.flags2 &= ~flag2::zoltClient;
    Connection connection(address);
    connection.Write(header);
    // This proves the right to use R at all. A key asked for later, after the parameters, is left
    // to the caller, since it depends on the method.
    Prove(connection, kQuery);
    RecommendParms parameters = UsualRecommendParms(build.kind);
    if (build.goesOn) parameters.recomFlags |= parameters.kGoOn;
    if (build.byThreshold) parameters.simThreshold = 0.1;
    parameters.clusterSide = parameters.kRatingsOfItems;
    const std::string label = build.label;
    parameters.methodLabelLength = static_cast<std::int32_t>(label.size());
    connection.Write(parameters);
    connection.Write(std::as_bytes(std::span(label)));
    // Clusters and rules need a further record directly after the label. The server would wait for
    // it if it were missing.
    if (build.kind == MethodKind::Cluster) {
      ClusterRequest request;
      request.columns = {U"salary"};
      request.parameters.numClusters = 2;
      request.parameters.maxIterations = 5;
      request.parameters.seed = 1;
      WriteClusterRequest(connection, request);
    }
    if (build.kind == MethodKind::Arm) connection.Write(UsualRecommenderRules());
    return connection;
  }
  // Without a right no key is sent and only the final status is read, for builds in which the
  // server should ask nothing more.
  Status Finish(Connection& connection, std::optional<Right> asked) {
    return StatusOfRequest([&] {
      if (asked) Prove(connection, *asked);
      connection.Expect();
    });
  }
  Status Run(const Build& build, std::optional<Right> asked) {
    Connection connection = BeginBuild(build);
    return Finish(connection, asked);
  }
};

TEST_P(RecommenderRights, AskForTheKeyOfTheRight) {
  const SharedRecommender stored = StoredIn(static_cast<std::size_t>(GetParam()) - 1).at(0);
  const auto ask = [&](std::int32_t wanted, std::size_t right) {
    Connection connection = Ask(wanted, "R", nullptr);
    connection.AnswerChallenge(stored->identity.Right(right).key);
    return connection.ReadStatus().status;
  };
  // Neither right includes the other. The key for changes is refused for recommendations and
  // builds, just as the key for queries is refused for the requests below.
  for (const std::int32_t wanted : {recommender::recommend, recommender::build, recommender::buildAgain}) {
    EXPECT_EQ(ask(wanted, 0), Status());
    EXPECT_EQ(ask(wanted, 1), ZOLT_E_NOT_AUTHORIZED);
  }
  for (const std::int32_t wanted : {recommender::dropMethod, recommender::createAgain, recommender::drop}) {
    EXPECT_EQ(ask(wanted, 0), ZOLT_E_NOT_AUTHORIZED);
    EXPECT_EQ(ask(wanted, 1), Status());
  }
}

TEST_P(RecommenderRights, AcceptGrantsForTheirActionsOnly) {
  const GrantTerms ofRecommender{.action = action::recommender, .tableName = "R"};
  const GrantTerms ofTable{.action = action::recommender, .tableName = "T"};
  const GrantTerms ofAll{.action = action::recommender};
  const auto ask = [&](const GrantTerms& grant) {
    // Success means only that the server accepted the grant and went on to its challenge. The
    // answer to the key isn't read.
    return StatusOfRequest([&] { Ask(recommender::recommend, "R", &grant).AnswerChallenge(17); });
  };
  EXPECT_EQ(ask(ofRecommender), Status());
  EXPECT_NE(ask(ofTable), Status());

  // Access to the recommender may end, and so may access to its tables.
  const auto change = [&](std::int32_t wanted, const GrantTerms& grant) {
    return StatusOfRequest([&] { Ask(wanted, "R", &grant).Authenticate(); });
  };
  // This grant covers only some of the rows, so it must not suffice to drop anything for everyone.
  const GrantTerms ofSome{.action = action::recommender, .tableName = "R", .rowFilter = U"rate > 1"};
  EXPECT_EQ(change(recommender::createAgain, ofRecommender), ZOLT_E_NOT_AUTHORIZED);
  for (const std::int32_t wanted : {recommender::dropMethod, recommender::drop}) {
    EXPECT_EQ(change(wanted, ofSome), ZOLT_E_NOT_AUTHORIZED);
  }
  EXPECT_EQ(change(recommender::dropMethod, ofRecommender), Status());

  const auto addTable = [&](const GrantTerms& grant) {
    return StatusOfRequest([&] {
      Connection connection = Ask(recommender::addTable, "T", &grant);
      connection.Expect();
      RecommenderCreate record{};
      record.recNameLength = FillField(record.recName, "R");
      connection.Write(record);
      // The first of these proves the right to T, the second the right to R. A grant for T alone
      // fails at this point, while one that names no table covers both.
      connection.Authenticate();
      connection.Authenticate();
      connection.Expect();
    });
  };
  EXPECT_EQ(addTable(ofTable), ZOLT_E_NOT_AUTHORIZED);
  EXPECT_EQ(addTable(ofAll), Status());
}

TEST_P(RecommenderRights, RequireTheKeyOfTheTableOfUsers) {
  AddToRecommender(address, "R", RecommenderSource::Ratings, {"T"});
  QJPLIM_ACTION header = MakeHeader(action::recommender, "R");
  header.subAction = recommender::recommend;
  Connection connection(address);
  connection.Write(header);
  Prove(connection, kQuery);
  RecommendParms parameters = UsualRecommendParms(MethodKind::Avg);
  // T now also serves as the table of users. The key for R doesn't extend to it, so the server
  // asks again and must refuse the wrong key.
  FillField(parameters.userTableName, "T");
  connection.Write(parameters);
  connection.AnswerChallenge(17);
  EXPECT_EQ(connection.ReadStatus().status, ZOLT_E_NOT_AUTHORIZED);
}

TEST_P(RecommenderRights, RequireTheRightToChangeForFurtherTables) {
  using enum RecommenderSource;
  // The first table of items and the first one of ratings need only the right to query, but a
  // second one of items changes what others already use.
  EXPECT_EQ(AddTable(Items, kQuery), Status());
  EXPECT_EQ(AddTable(Items, kQuery), ZOLT_E_NOT_AUTHORIZED);
  EXPECT_EQ(AddTable(Ratings, kQuery), Status());
  const std::vector<const void*> before = TablesAndMethods();
  // R has no table of users yet, but it has ratings by now, so even the first table of users needs
  // the right to change.
  for (const RecommenderSource content : {Ratings, Items, Users}) {
    EXPECT_EQ(AddTable(content, kQuery), ZOLT_E_NOT_AUTHORIZED);
  }
  EXPECT_EQ(TablesAndMethods(), before);
  for (const RecommenderSource content : {Ratings, Items, Users})
    EXPECT_EQ(AddTable(content, kChange), Status());
}

TEST_P(RecommenderRights, RequireTheRightToChangeForExistingMethods) {
  AddToRecommender(address, "R", RecommenderSource::Ratings, {"T"});
  // Clients other than our own aren't asked for a key before every build.
  const struct {
    Build build;
    // Whether another client is asked for a key if the method exists already: for a plain build,
    // and for one that goes on. SlopeOne, for example, is asked only when going on, and rules only
    // when not.
    bool isAsked, isAskedToContinue;
  } kWays[] = {{{.kind = MethodKind::SlopeOne}, false, true},
               {{.kind = MethodKind::SlopeOne, .wanted = recommender::buildAgain}, false, true},
               {{.kind = MethodKind::Knn}, false, false},
               {{.kind = MethodKind::Knn, .byThreshold = true, .label = "near"}, true, true},
               {{.kind = MethodKind::Svd}, true, true},
               {{.kind = MethodKind::Cluster}, true, true},
               {{.kind = MethodKind::Arm}, true, false},
               {{.kind = MethodKind::Ensemble}, true, true}};
  for (const auto& testCase : kWays) {
    // Building again needs an existing method, which the entry before it creates.
    if (testCase.build.wanted != recommender::build) continue;
    EXPECT_EQ(Run(testCase.build, kQuery), Status());  // the method is new
  }
  // The entries are copied, so changing the build below doesn't affect the table.
  for (auto [build, isAsked, isAskedToContinue] : kWays) {
    for (const bool isOurs : {false, true}) {
      for (const bool goesOn : {false, true}) {
        SCOPED_TRACE(testing::Message()
                     << "kind " << static_cast<int>(build.kind) << ", action " << build.wanted
                     << (isOurs ? ", our client" : "") << (goesOn ? ", going on" : ""));
        build.isOurs = isOurs;
        build.goesOn = goesOn;
        // Our own client is always asked. Others are asked as the table says, so another client
        // that goes on with rules isn't.
        const bool expectsQuery = isOurs || (goesOn ? isAskedToContinue : isAsked);
        // A build without a question changes nothing. The exception among those with one is Svd
        // for another client that doesn't go on: it is asked, but the right to query suffices and
        // the method stays.
        const bool changes = expectsQuery && (isOurs || goesOn || build.kind != MethodKind::Svd);
        const std::vector<const void*> before = TablesAndMethods();
        const auto run = [&](Right right) {
          return Run(build, expectsQuery ? std::optional(right) : std::nullopt);
        };
        EXPECT_EQ(run(kQuery), changes ? ZOLT_E_NOT_AUTHORIZED : Status());
        // This holds in both cases: either the request was refused or it had nothing to change.
        EXPECT_EQ(TablesAndMethods(), before);
        EXPECT_EQ(run(kChange), Status());
        // With the right to change, the state must differ exactly when the query key was refused
        // before.
        EXPECT_EQ(TablesAndMethods() != before, changes);
        (void)Run({.kind = MethodKind::Ensemble}, kChange);  // it may have been removed with a member
      }
    }
  }
}

// Requests with only a label would otherwise use the new method.
TEST_P(RecommenderRights, RequireTheRightToChangeForLabelsOfRules) {
  AddToRecommender(address, "R", RecommenderSource::Ratings, {"T"});
  EXPECT_EQ(Run({.kind = MethodKind::Arm, .label = "X"}, kQuery), Status());
  // The method is new.
  EXPECT_EQ(Run({.kind = MethodKind::Knn, .isOurs = true, .label = "Y"}, kQuery), Status());
  // There is no Knn method with this label yet, but the rules already use it. So it doesn't count
  // as new, unlike the one with the label Y.
  EXPECT_EQ(Run({.kind = MethodKind::Knn, .label = "X"}, kQuery), ZOLT_E_NOT_AUTHORIZED);
  EXPECT_EQ(Run({.kind = MethodKind::Knn, .label = "X"}, kChange), Status());
}

// A method that was new when the server asked the client for a key may exist when the client answers.
TEST_P(RecommenderRights, ProtectMethodsCreatedDuringARequest) {
  // R has no ratings at this point, so the server asks only for the right to query.
  Connection adding = BeginAddTable(RecommenderSource::Ratings);
  // The challenge must have arrived before R changes. Otherwise the server might decide by the new
  // state and ask for the right to change, and the test would miss the case.
  Await([&] { return adding.HasAnswer(); });
  AddToRecommender(address, "R", RecommenderSource::Ratings, {"T"});
  Connection building = BeginBuild({.kind = MethodKind::SlopeOne, .isOurs = true});
  Await([&] { return building.HasAnswer(); });
  (void)BuildMethod(address, "R", UsualRecommendParms(MethodKind::SlopeOne));
  // The state is taken after both competing requests, so it must survive the two late answers
  // unchanged.
  const std::vector<const void*> before = TablesAndMethods();
  // The key is the one that was asked for, but the conditions have changed since. So the request
  // fails with a conflict instead of a missing right.
  EXPECT_EQ(Finish(adding, kQuery), ZOLT_E_TABLE_IN_CHANGE);
  EXPECT_EQ(Finish(building, kQuery), ZOLT_E_RECOM_METHOD_IN_WORK);
  EXPECT_EQ(TablesAndMethods(), before);
}

// Otherwise a method that the owner has interrupted would count as one of another user.
TEST_P(RecommenderRights, StoreNoMethodsOfClientsThatLeaveWhenAsked) {
  AddToRecommender(address, "R", RecommenderSource::Ratings, {"T"});
  Connection connection = BeginBuild({.kind = MethodKind::SlopeOne, .isOurs = true});
  // This is the second proof, since BeginBuild has already given one before the parameters.
  Prove(connection, kQuery);
  EXPECT_EQ(Status(connection.Read<std::uint32_t>()), ZOLT_E_TABLE_RIGHT_WANTED);
  // Only the sending direction ends, so the test can still read what the server does next.
  connection.EndWriting();
  const auto readAll = [&] {
    // Reading until the connection is lost makes the test wait until the server has given up the
    // request. Only then does it make sense to look for stored methods.
    for (;;) (void)connection.Read<std::byte>();
  };
  EXPECT_THROW(readAll(), ConnectionLost);
  EXPECT_TRUE(RecommenderOfClients().Now()->methods.empty());
}

// A client that may ask for recommendations can't find out what other columns the tables of ratings and users
// have.
TEST_P(RecommenderRights, RevealNoOtherColumnsToGrants) {
  AddToRecommender(address, "R", RecommenderSource::Ratings, {"T"});
  AddToRecommender(address, "R", RecommenderSource::Users, {"T"});
  const GrantTerms grant{.action = action::recommender, .tableName = "R"};
  // The basket is the transaction column of the rules and matters only to them. The clause goes
  // out with the grant.
  const auto build = [&](TextView where, MethodKind kind, TextView basket = {}) {
    Connection connection = Ask(recommender::build, "R", &grant, where);
    connection.Authenticate();
    RecommendParms parameters = UsualRecommendParms(kind);
    // Clusters of users involve the table of users, so its columns are tested as well.
    parameters.clusterSide = parameters.kUsers;
    connection.Write(parameters);
    if (kind == MethodKind::Cluster) WriteClusterRequest(connection, {});
    if (kind == MethodKind::Arm) {
      RecommenderRules rules = UsualRecommenderRules();
      FillField(rules.transactionColumn, basket);
      connection.Write(rules);
    }
    return StatusOfRequest([&] {
      connection.Authenticate();
      connection.Expect();
    });
  };
  for (const MethodKind kind : {MethodKind::SlopeOne, MethodKind::Cluster}) {
    // The salary exists in T, yet the client learns only that the variable is unknown.
    EXPECT_EQ(build(U"salary > 1", kind), ZOLT_E_WHERE_UNKNOWN_VAR);
  }
  EXPECT_EQ(build({}, MethodKind::Arm, U"salary"), ZOLT_E_VAR_NOT_GRANTED);
  // The item is one of the columns that R was created with, so a clause may use it.
  EXPECT_EQ(build(U"item = 'i'", MethodKind::SlopeOne), Status());
}

TEST_P(RecommenderRights, FreeUnusedData) {
  AddToRecommender(address, "R", RecommenderSource::Ratings, {"T"});
  const auto processes = static_cast<std::size_t>(GetParam());
  // Weak pointers watch the files without keeping them alive.
  std::vector<std::weak_ptr<const void>> known;
  for (std::size_t i = 0; i < processes; ++i)
    known.push_back(StoredIn(i).at(0)->Now()->tables.at(0).visible.file);
  std::vector<SharedRatings> readers;  // each process has the ratings of its users
  // The readers stand for requests that still use the ratings while the recommender is dropped.
  for (std::size_t i = 0; i < processes; ++i) readers.push_back(StoredIn(i).at(0)->Now()->ratings);
  AskDrop(address, "T");
  DropRecommender(address, "R");
  std::uint32_t users = 0;
  for (const SharedRatings& reader : readers) users += reader->users.Size();
  // The ratings stay readable after the drop. Users a and b are each held by one process, so the
  // sizes add up to 2 even if one of three processes has none.
  EXPECT_EQ(users, 2u);
  for (std::size_t i = 0; i < processes; ++i) {
    EXPECT_TRUE(StoredIn(i).empty());
    // The file must go although the readers still hold their ratings, so ratings must not keep
    // their source table alive.
    Await([&] { return known[i].expired(); });  // the last request ends a moment after its reply
  }
}

// With one process the same one talks to clients and holds all ratings. With three the ratings are
// spread, and a change must reach every process.
INSTANTIATE_TEST_SUITE_P(Processes, RecommenderRights, testing::Values(1, 3));

}  // namespace
}  // namespace zolt
