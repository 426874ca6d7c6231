// Who may use recommenders, and how long what they know is kept.
#include <gmock/gmock.h>

#include "actions/recommender/kept.h"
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

class RecommenderRights : public GridTest, public testing::WithParamInterface<int> {
 protected:
  static constexpr std::uint64_t kSigningKey = 4711;

  RecommenderRights() {
    Start({.threads = 2, .signingKey = kSigningKey, .memoryPercent = 100}, GetParam() - 1);
    Upload(address, "T",
           TestRows({{U"user", {}, {"a", "a", "b"}},
                     {U"item", {}, {"i", "k", "i"}},
                     {U"rate", {1, 2, 3}},
                     {U"salary", {1, 2, 3}}}));
    MakeRecommender(address, "R", {.user = U"user", .item = U"item", .rating = U"rate"});
  }

  Connection Ask(std::int32_t wanted, const std::string& name, const GrantTerms* grant, TextView where = {}) {
    Connection connection(address);
    QJPLIM_ACTION header = MakeHeader(action::recommender, name);
    header.subAction = wanted;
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

  std::vector<std::shared_ptr<KeptRecommender>> Kept(std::size_t process) {
    return Process(process).Kept<KeptRecommenders>().All();
  }
};

TEST_P(RecommenderRights, AsksForTheKeyOfTheRight) {
  const SharedRecommender kept = Kept(static_cast<std::size_t>(GetParam()) - 1).at(0);
  const auto ask = [&](std::int32_t wanted, std::size_t right) {
    Connection connection = Ask(wanted, "R", nullptr);
    connection.AnswerChallenge(kept->identity.Right(right).key);
    return connection.ReadStatus().status;
  };
  for (const std::int32_t wanted : {recommender::recommend, recommender::build, recommender::buildAgain}) {
    EXPECT_EQ(ask(wanted, 0), Status());
    EXPECT_EQ(ask(wanted, 1), ZOLT_E_NOT_AUTHORIZED);
  }
  for (const std::int32_t wanted : {recommender::dropMethod, recommender::createAgain, recommender::drop}) {
    EXPECT_EQ(ask(wanted, 0), ZOLT_E_NOT_AUTHORIZED);
    EXPECT_EQ(ask(wanted, 1), Status());
  }
}

TEST_P(RecommenderRights, TakesGrantsForWhatTheyName) {
  const GrantTerms ofRecommender{.action = action::recommender, .tableName = "R"};
  const GrantTerms ofTable{.action = action::recommender, .tableName = "T"};
  const GrantTerms ofAll{.action = action::recommender};
  const auto ask = [&](const GrantTerms& grant) {
    return FailureOf([&] { Ask(recommender::recommend, "R", &grant).AnswerChallenge(17); });
  };
  EXPECT_EQ(ask(ofRecommender), Status());
  EXPECT_NE(ask(ofTable), Status());

  // It may end, and so may what it opens.
  const auto change = [&](std::int32_t wanted, const GrantTerms& grant) {
    return FailureOf([&] { Ask(wanted, "R", &grant).ProveRight(); });
  };
  const GrantTerms ofSome{.action = action::recommender, .tableName = "R", .rowFilter = U"rate > 1"};
  EXPECT_EQ(change(recommender::createAgain, ofRecommender), ZOLT_E_NOT_AUTHORIZED);
  for (const std::int32_t wanted : {recommender::dropMethod, recommender::drop}) {
    EXPECT_EQ(change(wanted, ofSome), ZOLT_E_NOT_AUTHORIZED);
  }
  EXPECT_EQ(change(recommender::dropMethod, ofRecommender), Status());

  const auto teach = [&](const GrantTerms& grant) {
    return FailureOf([&] {
      Connection connection = Ask(recommender::addTable, "T", &grant);
      connection.Expect();
      RecommenderCreate record{};
      record.recNameLength = FillField(record.recName, "R");
      connection.Write(record);
      connection.ProveRight();
      connection.ProveRight();
      connection.Expect();
    });
  };
  EXPECT_EQ(teach(ofTable), ZOLT_E_NOT_AUTHORIZED);
  EXPECT_EQ(teach(ofAll), Status());
}

// Who may ask what people like doesn't find out what else the ratings' table knows of them.
TEST_P(RecommenderRights, TellsGrantsNothingOfOtherColumns) {
  TeachRecommender(address, "R", TaughtBy::Ratings, {"T"});
  const GrantTerms grant{.action = action::recommender, .tableName = "R"};
  const auto build = [&](TextView where, MethodKind kind, TextView basket = {}) {
    Connection connection = Ask(recommender::build, "R", &grant, where);
    connection.ProveRight();
    connection.Write(UsualRecommendParms(kind));
    if (kind == MethodKind::Arm) {
      RecommenderRules rules = UsualRecommenderRules();
      FillField(rules.transactionColumn, basket);
      connection.Write(rules);
    }
    return FailureOf([&] {
      connection.ProveRight();
      connection.Expect();
    });
  };
  EXPECT_EQ(build(U"salary > 1", MethodKind::SlopeOne), ZOLT_E_WHERE_INVALID);
  EXPECT_EQ(build({}, MethodKind::Arm, U"salary"), ZOLT_E_VAR_NOT_GRANTED);
  EXPECT_EQ(build(U"item = 'i'", MethodKind::SlopeOne), Status());
}

TEST_P(RecommenderRights, FreesWhatNobodyReadsAnyMore) {
  TeachRecommender(address, "R", TaughtBy::Ratings, {"T"});
  const auto processes = static_cast<std::size_t>(GetParam());
  std::vector<std::weak_ptr<const void>> known;
  for (std::size_t i = 0; i < processes; ++i) known.push_back(Kept(i).at(0)->Now()->tables.at(0).work.file);
  std::vector<SharedRatings> readers;  // each process has the ratings of its users
  for (std::size_t i = 0; i < processes; ++i) readers.push_back(Kept(i).at(0)->Now()->ratings);
  AskDrop(address, "T");
  DropRecommender(address, "R");
  std::uint32_t users = 0;
  for (const SharedRatings& reader : readers) users += reader->users.Size();
  EXPECT_EQ(users, 2u);
  for (std::size_t i = 0; i < processes; ++i) {
    EXPECT_TRUE(Kept(i).empty());
    Await([&] { return known[i].expired(); });  // the last request ends behind its answer
  }
}

INSTANTIATE_TEST_SUITE_P(Processes, RecommenderRights, testing::Values(1, 3));

}  // namespace
}  // namespace zolt
