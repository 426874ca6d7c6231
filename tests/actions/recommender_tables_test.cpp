// Source tables of recommenders, and concurrent use and changes.
#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <random>
#include <thread>

#include "client/changes.h"
#include "client/rows.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"
#include "tests/actions/recommender_fixture.h"
#include "tests/await.h"
#include "tests/relay.h"

namespace zolt {
namespace {

using testing::AnyOf;
using testing::ElementsAre;
using testing::IsEmpty;

// Both shared methods give results that can be worked out by hand: the first rests on averages,
// the other on mean differences between pairs of items. Expected values in the tests therefore
// come from arithmetic, not from earlier output.
class RecommenderTablesTest : public RecommenderTest {
 protected:
  // Uploads an item table with titles and years.
  void UploadItems(const std::string& names) const {
    // Two columns hold text and one holds numbers. Each letter of `names` becomes one row, so the
    // three columns grow in step.
    TestColumn item{U"item", {}, {}}, title{U"title", {}, {}}, year{U"year", {}};
    for (const char name : names) {
      item.texts.emplace_back(1, name);
      title.texts.push_back(std::string("Film ") + name);
      // The year is the character code of the item's letter, so 'i' gives 105 and 'l' gives 108.
      // Clauses on the year and checks of the answer rely on this.
      year.values.push_back(name);
    }
    AddTable("ITEMS", {item, title, year});
  }

  const RecommendParms means = UsualRecommendParms(MethodKind::Avg);
  const RecommendParms slopeOne = UsualRecommendParms(MethodKind::SlopeOne);
};

// Ratings from T and U must act as if they stood in one table, and a table that can't be used must
// leave what was learned before as it was.
TEST_P(RecommenderTablesTest, JoinsTheRatingsOfSeveralTables) {
  Learn("a:i5j3k4 b:i3j1k2l3");
  UploadRatings("U", "c:i4j3k4l5 d:i1j5l2");
  for (int i = 0; i < 2; ++i) {  // adding a table again must not count its ratings twice
    Teach("U");
    BuildMethod(address, "R", slopeOne);
    // Over b, c and d, l exceeds i by 2/3 on average (3 users) and j by 1/3 (3 users); over b and
    // c it exceeds k by 1 (2 users). With a's ratings 5, 3 and 4 this gives (3 * 5.66667 + 3 *
    // 3.33333 + 2 * 5) / 8 = 4.625. Ratings counted twice or left out would shift it.
    EXPECT_THAT(Best(slopeOne, "a"), ElementsAre("l 4.625"));
    // a's ratings average 4 and those of l 10/3; the value lies halfway between them.
    EXPECT_THAT(Best(means, "a"), ElementsAre("l 3.66667"));
  }
  // The user column holds numbers here, so the table has no usable column of that name and is
  // refused.
  AddTable("NUMBERS", {{U"user", {1}}, {U"item", {}, {"i"}}, {U"rate", {1}}});
  EXPECT_EQ(StatusOfRequest([&] { Teach("NUMBERS"); }), ZOLT_E_VAR_NOT_FOUND);
  EXPECT_THAT(Best(means, "a"), ElementsAre("l 3.66667"));
  // Names may be longer than all earlier ones.
  AddTable("WIDE", {{U"user", {}, {"long", "a"}}, {U"item", {}, {"longer", "l"}}, {U"rate", {1, 5}}});
  Teach("WIDE");
  // WIDE also holds a rating of l by a, so l is no longer recommended and "longer" is the one item
  // a hasn't rated.
  EXPECT_THAT(Best(means, "a"), ElementsAre("longer 3.6"));
  // T names only a and b. Neither has rated "longer", and each has rated everything else by now,
  // which leaves one row per user.
  EXPECT_EQ(AskRecommendations(address, "R", means, {.userTable = "T"}).Rows(), 2u);
  // The table lists each rated item plus one without ratings, whose name is longer than those
  // stored so far.
  AddTable("I", {{U"item", {}, {"i", "j", "k", "l", "longer", "the longest"}}});
  Teach("I", RecommenderSource::Items);
}

TEST_P(RecommenderTablesTest, LearnsFromSelectedRatings) {
  Learn(kKnown);
  BuildMethod(address, "R", slopeOne, U"user ne 'c'");
  // The user's own ratings are used, even if the clause excludes them.
  EXPECT_THAT(Best(slopeOne, "a"), ElementsAre("l 4.2"));
  // The description of a method ends with the clause it was built with, hence the last row.
  const QJTable known = AskRecommender(address, "R", {"SlopeOne"}).at(0);
  EXPECT_EQ(known.Columns()[2].TextAt(known.Rows() - 1), "user ne 'c'");
  EXPECT_EQ(StatusOfRequest([&] { BuildMethod(address, "R", slopeOne, U"nobody = 1"); }),
            ZOLT_E_WHERE_UNKNOWN_VAR);

  // Two clauses work together here: that of the recommender drops the ratings of c, and that of
  // the table drops the ratings of 1.
  MakeRecommender(address, "S", {.where = U"user ne 'c'"});
  AddToRecommender(address, "S", RecommenderSource::Ratings, {"T", U"rate > 1"});
  // An unknown user has no average of their own, so the mean of all ratings is used. For i this
  // gives (27/8 + (5 + 3 + 10 * 3) / 12) / 2 = 3.27083.
  const QJTable all = AskRecommendations(address, "S", means, {.users = {"nobody"}});
  DropRecommender(address, "S");
  // i 5 3, j 3 5, k 4 2, l 3 2: a mean of 27/8, and ten more ratings of 3 for each item
  EXPECT_THAT(LinesOf(all), ElementsAre("i 3.27083", "j 3.27083", "k 3.1875", "l 3.14583"));
}

TEST_P(RecommenderTablesTest, SelectsItemsByNameOrTable) {
  Learn(kKnown);
  EXPECT_THAT(Best(means, "nobody", U"item in ('i', 'l')"), ElementsAre("i 3.23214", "l 3.24176"));
  // A clause on recommendations selects items, not ratings, so the rating column is unknown to it.
  // Columns of an item table can be used once that table has been added, as the clause on year and
  // title below shows.
  EXPECT_EQ(StatusOfRequest([&] { Best(means, "nobody", U"rate > 1"); }), ZOLT_E_WHERE_UNKNOWN_VAR);

  // The order differs from that of the ratings, and x has no ratings, so rows must be matched by
  // item name and not by position.
  UploadItems("xlkji");
  Teach("ITEMS", RecommenderSource::Items);
  AskDrop(address, "ITEMS");  // the recommender has its own copy
  // The year excludes i (105) and the title excludes l. x passes both conditions but has no
  // ratings, so j and k remain.
  const QJTable found = AskRecommendations(
      address, "R", means, {.users = {"nobody"}, .where = U"year > 105 and title ne 'Film l'"});
  std::vector<std::string> names;
  for (const QJTabColumn& column : found.Columns())
    names.emplace_back(column.Name().begin(), column.Name().end());
  // Checking the order here also justifies the fixed column numbers 5, 6 and 7 used below.
  EXPECT_THAT(names, ElementsAre("Recommender", "User", "Rank", "Rating", "kind", "item", "title", "year"));
  // The loop reads two rows, so the test must stop here if there are fewer.
  ASSERT_EQ(found.Rows(), 2u);
  for (std::size_t i = 0; i < 2; ++i) {
    const std::string item(found.Columns()[5].TextAt(i));
    EXPECT_EQ(found.Columns()[6].TextAt(i), "Film " + item);
    EXPECT_EQ(found.Columns()[7].Numbers()[i], item[0]);
  }
}

TEST_P(RecommenderTablesTest, DescribesItemsInTheEncodingOfTheRatings) {
  Learn(kKnown);
  RowLayout layout;
  layout.AddChrVar(U"item", 1);
  // Four bytes are enough for the title in Latin-1, but its last letter takes two bytes in UTF-8.
  // A column that kept its width of 4 would cut the converted text.
  layout.AddChrVar(U"title", 4);
  RowWriter rows(layout);
  for (const char* const item : {"i", "j", "k", "l"}) rows.Add(item).Add("Caf\xE9");
  const auto length = static_cast<std::int32_t>(layout.RowLength());
  TableUpload upload(address, "ITEMS", *layout.Columns(), {.recordLength = length, .encoding = kLatin1});
  upload.Send(rows.Take());
  upload.Finish();
  Teach("ITEMS", RecommenderSource::Items);
  const QJTable found = AskRecommendations(address, "R", means, {.users = {"a"}});
  EXPECT_EQ(found.Columns().back().TextAt(0), "Caf\u00E9");
  // The same text must also survive the way through a stored table. With `asTable` the answer
  // describes that table instead of listing items, and its second row holds the table's name.
  const QJTable result = AskRecommendations(address, "R", means, {.users = {"a"}, .asTable = true});
  const std::string name(result.Columns()[2].TextAt(1));
  EXPECT_EQ(AskRows(address, {.rows = {name}, .columns = {U"title"}}).Columns()[0].TextAt(0), "Caf\u00E9");
}

// A request may name tables for which the client must prove its rights, even if they aren't read.
TEST_P(RecommenderTablesTest, BuildsWithFurtherTables) {
  Learn(kKnown);
  // U is uploaded but not added to R. Its rating of i by a would change the result below if the
  // build used it.
  UploadRatings("U", "a:i1");
  // Talks to the server step by step, since each named table brings its own exchange. `count` is
  // the number of tables for which a challenge is expected, including the first.
  const auto build = [&](std::string_view names, int count) {  // `names`: one letter per table
    QJPLIM_ACTION header = MakeHeader(action::recommender, "R");
    header.subAction = recommender::build;
    header.flags2 |= flag2::multiTable;
    Connection connection = Ask(header);
    QJPLIM_MULTITABLE tables{};
    tables.namesLength = static_cast<std::int32_t>(names.size());
    connection.Write(tables);
    connection.Write(std::as_bytes(std::span(names)));
    connection.Authenticate();
    connection.Write(slopeOne);
    connection.AnswerChallenge();
    // The first challenge has been answered above. For each further table the server first sends a
    // status saying that its right is wanted, and then the challenge; reading them in another
    // order would put both sides out of step.
    for (int i = 1; i < count; ++i) {
      EXPECT_EQ(Status(connection.Read<std::uint32_t>()), ZOLT_E_TABLE_RIGHT_WANTED);
      connection.AnswerChallenge();
    }
    connection.Expect();
    connection.Authenticate();
    connection.Expect();
    EXPECT_EQ(connection.Read<std::int32_t>(), 0);
  };
  // Each name ends with a null character, so the length must be given: without it the view would
  // end after "U". The four bytes are U, null, T, null.
  build({"U\0T", 4}, 2);
  // This is the value without the rating from U, so naming a table doesn't add its ratings.
  EXPECT_THAT(Best(slopeOne, "a"), ElementsAre("l 4.625"));
  EXPECT_EQ(StatusOfRequest([&] { build({"X", 2}, 1); }), ZOLT_E_TABLE_NOT_FOUND);
}

TEST_P(RecommenderTablesTest, IncludesItemDescriptionsInPartitionedTables) {
  Learn(kKnown);
  UploadItems("ijkl");
  Teach("ITEMS", RecommenderSource::Items);
  const QJTable answer = AskRecommendations(address, "R", means, {.userTable = "T", .asTable = true});
  const std::string name(answer.Columns()[2].TextAt(1));
  // Sorting by user fixes the order of the two rows, so that the titles can be checked by
  // position.
  const QJTable rows =
      AskRows(address, {.rows = {name}, .columns = {U"User", U"title"}, .order = {{U"User"}}});
  ASSERT_EQ(rows.Rows(), 2u);  // the other users have rated all items
  EXPECT_EQ(rows.Columns()[1].TextAt(0), "Film l");
  EXPECT_EQ(rows.Columns()[1].TextAt(1), "Film k");

  QJPLIM_ACTION header = MakeHeader(action::numRows, name);
  // With a partition key, the count covers only the rows of one user. The key follows the header
  // as its length, 1, and its text, and selects one of the two rows.
  header.flags2 |= flag2::partitionKey;
  Connection ofOne = Ask(header);
  ofOne.Write(std::int32_t{1});
  ofOne.Write('a');
  ofOne.Authenticate();
  ofOne.Expect();
  EXPECT_EQ(ofOne.Read<std::int64_t>(), 1);
  AskDrop(address, name);
}

// The item table has a column "rating", which differs from the result's own "Rating" only in case.
// Both must be kept, so the description gets the suffix _2.
TEST_P(RecommenderTablesTest, RenamesClashingDescriptionColumns) {
  Learn("a:i5j3 b:i4");
  AddTable("ITEMS", {{U"item", {}, {"i", "j"}}, {U"rating", {7, 8}}});
  Teach("ITEMS", RecommenderSource::Items);
  const QJTable answer = AskRecommendations(address, "R", means, {.users = {"b"}, .asTable = true});
  const std::string name(answer.Columns()[2].TextAt(1));
  const QJTable rows = AskRows(address, {.rows = {name}, .columns = {U"Rating", U"rating_2"}});
  // b has rated i, so j is the only item left, and its description holds 8.
  ASSERT_EQ(rows.Rows(), 1u);
  // The rating is computed and needs a tolerance, while the description is a copied value and must
  // match exactly.
  EXPECT_NEAR(rows.Columns()[0].Numbers()[0], (4 + 48 / 11.) / 2, 1e-12);
  EXPECT_EQ(rows.Columns()[1].Numbers()[0], 8);
  AskDrop(address, name);
}

TEST_P(RecommenderTablesTest, RecommendsToAllUsersOfItsTable) {
  Learn(kKnown);
  AddTable("FEW", {{U"user", {}, {"a", "b"}}});
  // a occurs twice and the names aren't sorted: six rows, but five different users. The counts
  // below must tell rows from users.
  AddTable("ALL", {{U"user", {}, {"a", "e", "b", "c", "d", "a"}}});
  Teach("ALL", RecommenderSource::Users);
  const QJTable known = AskRecommender(address, "R").at(0);
  // Collects the description as pairs of label and value, so that the checks don't depend on the
  // order of its rows.
  std::map<std::string, std::string> values;
  for (std::size_t i = 0; i < known.Rows(); ++i) {
    values[std::string(known.Columns()[1].TextAt(i))] = known.Columns()[2].TextAt(i);
  }
  EXPECT_EQ(values["User table"], "ALL");
  EXPECT_EQ(values["Rows of the user table"], "6");
  EXPECT_EQ(values["Number of users"], "5");
  EXPECT_EQ(values["Rating table by item"], "T");
}

// Here the tables don't cover each other: ITEMS lacks j, USERS lacks b, and MORE brings a user and
// an item that neither lists. Direct requests accept this, while requests through the relay are
// refused.
TEST_P(RecommenderTablesTest, RecommendsItemsWithoutDescription) {
  Learn("a:i5j3 b:i4");
  UploadItems("i");
  AddTable("USERS", {{U"user", {}, {"a"}}});
  AddTable("MORE", {{U"user", {}, {"c"}}, {U"item", {}, {"longer"}}, {U"rate", {1}}});
  const Relay others = ForOtherClients(address);
  for (const auto& [table, content] : {std::pair("ITEMS", RecommenderSource::Items),
                                       {"USERS", RecommenderSource::Users},
                                       {"MORE", RecommenderSource::Ratings}}) {
    // Other clients expect that all are described.
    EXPECT_EQ(StatusOfRequest([&] { AddToRecommender(others.address, "R", content, {table}); }),
              ZOLT_E_RECOM_RATED_NOT_FOUND);
    Teach(table, content);
  }
  const QJTable answer = AskRecommendations(address, "R", means, {.users = {"b"}, .asTable = true});
  const std::string name(answer.Columns()[2].TextAt(1));
  const QJTable rows = AskRows(address, {.rows = {name}, .columns = {U"item", U"title", U"year"}});
  // b has rated only i, which leaves j and "longer". Items without a description must stay in the
  // result, with an empty text and a missing number in the added columns.
  ASSERT_EQ(rows.Rows(), 2u);
  EXPECT_EQ(rows.Columns()[0].TextAt(0), "j");
  EXPECT_EQ(rows.Columns()[0].TextAt(1), "longer");
  EXPECT_EQ(rows.Columns()[1].TextAt(1), "");
  EXPECT_TRUE(IsMissing(rows.Columns()[2].Numbers()[1]));
  AskDrop(address, name);
}

TEST_P(RecommenderTablesTest, AcceptsUsersOneByOne) {
  Learn(kKnown);
  const QJTable found = AskRecommendations(address, "R", means, {.users = {"a", "d", "x"}, .oneByOne = true});
  // a lacks only l and d lacks only k, while the unknown user x is offered all four items: 1 + 1 +
  // 4 rows.
  EXPECT_THAT(LinesOf(found),
              ElementsAre("l 3.66667", "k 3", testing::_, testing::_, testing::_, testing::_));
  EXPECT_EQ(AskRecommendations(address, "R", means, {}).Rows(), 0u);
  EXPECT_EQ(StatusOfRequest([&] {
              // The name that doesn't fit stands between two short ones. It must end the whole
              // request with a status, not be skipped or cut.
              AskRecommendations(address, "R", means, {.users = {"a", "too long", "b"}, .oneByOne = true});
            }),
            ZOLT_E_CLIENT_IO);
}

// The learned user names have one letter. If "anna" were cut to that width, it would be taken for
// a and get a's recommendations; it must be treated like any unknown user.
TEST_P(RecommenderTablesTest, DistinguishesUsersWithLongerNames) {
  Learn(kKnown);
  const std::vector<std::string> ofNewUsers = Best(means, "x");
  EXPECT_NE(Best(means, "a"), ofNewUsers);
  EXPECT_EQ(Best(means, "anna"), ofNewUsers);
  const QJTable found = AskRecommendations(address, "R", means, {.users = {"a", "anna"}});
  // The answer must also show the whole name.
  EXPECT_EQ(found.Columns()[1].TextAt(found.Rows() - 1), "anna");
}

TEST_P(RecommenderTablesTest, UpdatesNeighbours) {
  Learn(kKnown);
  RecommendParms nearest = UsualRecommendParms(MethodKind::Knn);
  BuildMethod(address, "R", nearest);
  // With this flag the second build works on the method that already exists, now with fewer
  // ratings.
  nearest.recomFlags |= nearest.kGoOn;
  BuildMethod(address, "R", nearest, U"user ne 'c'");
  EXPECT_EQ(Best(nearest, "a").size(), 1u);
}

TEST_P(RecommenderTablesTest, IsRebuiltFromChangedTables) {
  Learn("a:i5j3k4 b:i3j1k2l3");
  RecommendParms nearest = UsualRecommendParms(MethodKind::Knn);
  nearest.simMeasure = 1;
  nearest.simThreshold = 0.5;
  // Two methods with different settings are built, one of them with a clause. Each rebuild must
  // restore both with their own settings.
  BuildMethod(address, "R", nearest);
  BuildMethod(address, "R", slopeOne, U"user ne 'c'");
  RebuildRecommender(address, "R");  // nothing has changed
  // Only b has rated l, and c isn't in the table yet, so the clause excludes nobody. l differs
  // from i, j and k by 0, 2 and 1, so each of a's ratings 5, 3 and 4 leads to 5.
  EXPECT_THAT(Best(slopeOne, "a"), ElementsAre("l 5"));

  AskDrop(address, "T");
  RebuildRecommender(address, "R");  // a dropped table keeps its last state
  EXPECT_EQ(Best(slopeOne, "a").size(), 1u);
  UploadRatings("T", kKnown);
  RebuildRecommender(address, "R");
  EXPECT_EQ(AskRecommender(address, "R").at(1).Rows(), 2u);
  // The new T does contain ratings by c. 4.2 is the value without them, which shows that the
  // rebuild applied the clause again.
  EXPECT_THAT(Best(slopeOne, "a"), ElementsAre("l 4.2"));
  EXPECT_THAT(Best(nearest, "a"), ElementsAre("l 4.20231"));

  AskDrop(address, "T");
  AddTable("T", {{U"user", {}, {"a"}}});  // has no ratings, so the recommender still uses the old ones
  EXPECT_EQ(StatusOfRequest([&] { RebuildRecommender(address, "R"); }), ZOLT_E_VAR_NOT_FOUND);
  // The failed rebuild must not have removed or altered the methods.
  EXPECT_THAT(Best(slopeOne, "a"), ElementsAre("l 4.2"));

  // Clients respond to a failure and expect it again.
  QJPLIM_ACTION header = MakeHeader(action::recommender, "R");
  header.subAction = recommender::createAgain;
  Connection connection = Ask(header);
  connection.Authenticate();
  connection.Write(RecommendParms{});
  connection.AnswerChallenge();  // for the table that was loaded again
  EXPECT_EQ(connection.ReadStatus().status, ZOLT_E_VAR_NOT_FOUND);
  // The client acknowledges the failure with a number, after which the server must send the same
  // status once more.
  connection.Write(std::int32_t{1});
  EXPECT_EQ(connection.ReadStatus().status, ZOLT_E_VAR_NOT_FOUND);
}

TEST_P(RecommenderTablesTest, IsRebuiltWithAddedRatings) {
  Learn(kKnown);
  BuildMethod(address, "R", slopeOne);
  EXPECT_EQ(Best(slopeOne, "a").size(), 1u);
  // This rating completes a's items. Once the methods are rebuilt with it, nothing is left to
  // recommend to a, so the size of the answer shows which ratings were used.
  UploadRatings("More", "a:l5");
  Teach("More");
  RebuildRecommender(ForOtherClients(address).address, "R");  // other clients only rebuild changed tables
  EXPECT_EQ(Best(slopeOne, "a").size(), 1u);
  RebuildRecommender(address, "R");
  EXPECT_EQ(Best(slopeOne, "a").size(), 0u);
}

// These clients expect no further challenge.
TEST_P(RecommenderTablesTest, IsNotRebuiltFromOtherTablesByOtherClients) {
  Learn(kKnown);
  const Relay others = ForOtherClients(address);
  // Deleting rows changes T but keeps it the same table, so even these clients may rebuild from
  // it. Without l, a has rated everything.
  AskDeleteRows(address, {"T", U"item = 'l'"});
  RebuildRecommender(others.address, "R");
  EXPECT_THAT(Best(means, "a"), IsEmpty());
  AskDrop(address, "T");
  // This T has the old name but is a new table, for which rights must be proved anew. These
  // clients can't do that, so the rebuild is refused and the state without l remains.
  UploadRatings("T", kKnown);
  EXPECT_EQ(StatusOfRequest([&] { RebuildRecommender(others.address, "R"); }), ZOLT_E_NOT_AUTHORIZED);
  EXPECT_THAT(Best(means, "a"), IsEmpty());
  RebuildRecommender(address, "R");
  EXPECT_EQ(Best(means, "a").size(), 1u);
}

// A client that disconnects during its request must not change or block anything.
TEST_P(RecommenderTablesTest, HandlesClientsThatDisconnectAtAnyStep) {
  Learn(kKnown);
  using Step = std::function<void(Connection&)>;
  const auto ask = [](std::int32_t wanted, const char* name) {
    return [=](Connection& connection) {
      QJPLIM_ACTION header = MakeHeader(action::recommender, name);
      header.subAction = wanted;
      connection.Write(header);
    };
  };
  const Step prove = [](Connection& connection) { connection.Authenticate(); };
  // The returned function captures a copy of the record. This matters because several records in
  // the list below are temporaries that are gone before the steps run.
  const auto write = [](const auto& record) {
    return [=](Connection& connection) { connection.Write(record); };
  };
  RecommenderCreate another{}, same{};
  another.recNameLength = FillField(another.recName, "S");
  same.recNameLength = FillField(same.recName, "R");
  const std::vector<std::vector<Step>> requests = {
      {ask(recommender::create, ""), write(another), [](Connection& connection) { connection.Expect(); },
       prove, [](Connection& connection) { connection.Read<std::int32_t>(); }},
      {ask(recommender::addTable, "T"), write(same), [](Connection& connection) { connection.Expect(); },
       prove, prove},
      {ask(recommender::build, "R"), prove, write(slopeOne), prove},
      {ask(recommender::recommend, "R"), prove, write(means), prove, write(std::int32_t{1}), write('a')},
      {ask(recommender::createAgain, "R"), prove, write(means), write(std::int32_t{0})},
      {ask(recommender::dropMethod, "R"), prove},
      {ask(recommender::drop, "R")}};
  for (const std::vector<Step>& steps : requests) {
    // Runs each request up to each of its steps in turn. The connection is destroyed at the end of
    // each pass, which is the disconnection under test.
    for (std::size_t count = 1; count <= steps.size(); ++count) {
      Connection connection(address);
      for (std::size_t i = 0; i < count; ++i) steps[i](connection);
    }
  }
  EXPECT_THAT(Best(means, "a"), ElementsAre("l 3.66667"));
  EXPECT_THAT(Best(slopeOne, "a"), ElementsAre("l 4.625"));
  // Only R may be listed: a creation of S that was broken off must leave nothing behind.
  EXPECT_EQ(AskRecommender(address, "").at(0).Rows(), 1u);
}

TEST_P(RecommenderTablesTest, RecommendsWhileClientsChangeIt) {
  Learn(kKnown);
  UploadRatings("U", "e:i5j3k4l1 f:i3j1k2l3");
  RecommendParms anew = slopeOne;  // rebuilds even if it exists
  anew.recomFlags = anew.kGoOn;
  std::atomic<int> answered = 0;
  std::vector<std::jthread> clients;
  // The first 15 clients only ask for recommendations; the other five choose among five kinds of
  // request. Seeding with the client's number gives each of them the same choices in every run,
  // though not the same timing.
  for (unsigned client = 0; client < 20; ++client) {
    clients.emplace_back([&, client] {
      std::mt19937 random(client);
      for (int round = 0; round < 10; ++round) {
        const RecommendParms& method = random() % 2 ? means : slopeOne;
        const Status status = StatusOfRequest([&] {
          switch (client < 15 ? 0 : random() % 5) {
            // e and f rate the same four items, so l stays the only item a hasn't rated, whether
            // or not U has been added yet.
            case 0: EXPECT_EQ(Best(method, "a").size(), 1u); break;
            case 1: Teach(random() % 2 ? "U" : "T"); break;
            case 2: BuildMethod(address, "R", anew); break;
            case 3: DropRecommender(address, "S"); break;
            default:
              // Other clients may create, drop or fill S between these three requests, so each of
              // them can fail with one of the statuses allowed below.
              MakeRecommender(address, "S", {});
              AddToRecommender(address, "S", RecommenderSource::Ratings, {"T"});
              AskRecommendations(address, "S", method, {.users = {"a"}});
          }
        });
        answered += status.Ok();
        EXPECT_THAT(status,
                    AnyOf(Status(), ZOLT_E_RECOM_EXISTS, ZOLT_E_RECOM_NOT_FOUND, ZOLT_E_RECOM_NO_RATINGS,
                          ZOLT_E_TABLE_IN_CHANGE));  // another request is adding a table to S
      }
    });
  }
  // Destroying a `jthread` waits for it to end, so the count is final from here on.
  clients.clear();
  // There are 200 rounds, of which 150 belong to the clients that only ask.
  EXPECT_GT(answered, 150);
  (void)StatusOfRequest([&] { DropRecommender(address, "S"); });
}

TEST_P(RecommenderTablesTest, RebuildsMethodsConcurrently) {
  Learn(kKnown);
  RecommendParms alike = UsualRecommendParms(MethodKind::Knn), others = alike;
  alike.neighbourhoodMode = others.neighbourhoodMode = 2;
  alike.simThreshold = 0.2, others.simThreshold = 0.8;
  RecommendParms factors = UsualRecommendParms(MethodKind::Svd);
  factors.factorCount = 2;
  struct Case {
    RecommendParms mine, theirs;
  };
  // Both sides of a pair have the same kind, so they compete for the same label. They differ in
  // nothing but the clause, or also in mode, threshold or number of factors.
  const Case cases[] = {
      {slopeOne, slopeOne},
      {UsualRecommendParms(MethodKind::Knn), alike},
      {alike, others},
      {factors, UsualRecommendParms(MethodKind::Svd)},
      {UsualRecommendParms(MethodKind::Ensemble), UsualRecommendParms(MethodKind::Ensemble)}};
  for (const auto& [mine, theirs] : cases) {
    const std::string label(UsualLabel(mine.methodKind));
    const auto describe = [&] {
      const QJTable known = AskRecommender(address, "R", {label}).at(0);
      std::string all;
      for (std::size_t i = 0; i < known.Rows(); ++i) (all += known.Columns()[2].TextAt(i)) += '\n';
      return all;
    };
    BuildMethod(address, "R", mine, U"user ne 'c'");
    const std::string expected = describe();
    // The callback builds the competing method directly at the server, without a clause. It does
    // so on its first six calls only, so the disturbance ends.
    const Relay busy(geteuid(), address, [&, left = 6]() mutable {
      if (left-- > 0) BuildMethod(address, "R", theirs);
    });
    BuildMethod(busy.address, "R", mine, U"user ne 'c'");
    // The request with the clause must prevail: a description with the other side's settings, or
    // without the clause, would differ.
    EXPECT_EQ(describe(), expected) << label;
  }
}

// Two clients find that label X is unused, and then both build a method with it.
TEST_P(RecommenderTablesTest, UsesALabelForOneKindOfMethod) {
  Learn(kKnown);
  const auto begin = [&](MethodKind kind) {
    Connection connection = AskOfX(recommender::build, kind);
    // Waiting for the answer makes sure that the server has dealt with the start of this request
    // before the next one begins. All three are then open at once.
    Await([&] { return connection.HasAnswer(); });
    return connection;
  };
  const auto end = [](Connection connection) {
    connection.Authenticate();
    connection.Expect();
  };
  Connection slopes = begin(MethodKind::SlopeOne), factors = begin(MethodKind::Svd),
             others = begin(MethodKind::Svd);
  // The first request to finish decides the kind of X. The one of another kind must then fail,
  // although the label was unused when it began, while the second of the same kind is accepted.
  end(std::move(factors));
  EXPECT_EQ(StatusOfRequest([&] { end(std::move(slopes)); }), ZOLT_E_RECOM_METHOD_KIND);
  end(std::move(others));
  // Both successful requests share the label, so they leave one method, not two.
  EXPECT_EQ(AskRecommender(address, "R").at(1).Rows(), 1u);
}

// A request for recommendations builds a missing method, but must not replace one that another request has
// built meanwhile.
TEST_P(RecommenderTablesTest, KeepsMethodsBuiltDuringARecommendation) {
  std::mt19937 random(1);
  Learn(100, 60, [&](int, int) { return random() % 5; });
  const RecommendParms quick = UsualRecommendParms(MethodKind::Svd);
  RecommendParms slow = quick;
  // Many factors and iterations keep this build busy long enough for the quick one to overtake it.
  slow.factorCount = 40;
  slow.maxIterations = 60;
  std::jthread asking([&] { (void)Best(slow, "1000"); });
  // Gives the request time to start its build. If the quick method came first, there would be
  // nothing missing to build.
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  // The clause serves as a mark: the request for recommendations uses none, so the last row of the
  // description tells which method was kept.
  BuildMethod(address, "R", quick, U"user ne '1000'");
  // The slow request must have ended before the check, or it could still replace the method
  // afterwards.
  asking.join();
  const QJTable known = AskRecommender(address, "R", {"SVD"}).at(0);
  EXPECT_EQ(known.Columns()[2].TextAt(known.Rows() - 1), "user ne '1000'");
}

// Runs each test of the suite once per value in `kProcesses`; parameterized tests don't run
// without such an instantiation.
INSTANTIATE_TEST_SUITE_P(Processes, RecommenderTablesTest, kProcesses);

}  // namespace
}  // namespace zolt
