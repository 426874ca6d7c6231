// Fixture with a recommender R. Ratings are written as "x:p1q2 y:p2": after each user, a letter for the item
// and a digit for the rating, or a point for a missing one.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "client/recommender.h"
#include "host/api/formats.h"
#include "host/api/missing.h"
#include "tests/service_fixture.h"
#include "tests/test_rows.h"

namespace zolt {

class RecommenderTest : public ServiceTest {
 protected:
  ~RecommenderTest() override {
    (void)StatusOfRequest([&] { DropRecommender(address, "R"); });  // the test may have dropped it already
  }

  void UploadRatings(const std::string& name, const std::string& ratings) const {
    TestColumn user{U"user", {}, {}}, item{U"item", {}, {}}, rate{U"rate", {}};
    char userName = 0;
    for (std::size_t i = 0; i + 1 < ratings.size(); ++i) {
      if (ratings[i] == ' ') continue;
      if (ratings[i + 1] == ':') {
        userName = ratings[i++];
        continue;
      }
      user.texts.emplace_back(1, userName);
      item.texts.emplace_back(1, ratings[i]);
      rate.values.push_back(ratings[++i] == '.' ? kMissing : ratings[i] - '0');
    }
    AddTable(name, {user, item, rate});
  }
  // Adds the rows of a table to R.
  void Teach(const std::string& table, RecommenderSource content = RecommenderSource::Ratings,
             const Text& where = {}) const {
    AddToRecommender(address, "R", content, {table, where});
  }

  // Creates R with these ratings.
  void Learn(const std::string& ratings) const {
    UploadRatings("T", ratings);
    MakeRecommender(address, "R", {});
    Teach("T");
  }

  // Creates R with the ratings of many users and items, named by numbers from 1000 on. `rate` returns nothing
  // for items that a user hasn't rated. Returns the names of the users.
  std::vector<std::string> Learn(int userCount, int itemCount,
                                 const std::function<std::optional<double>(int user, int item)>& rate) const {
    std::vector<std::string> names, users, items;
    std::vector<double> rates;
    for (int user = 0; user < userCount; ++user) {
      names.push_back(std::to_string(1000 + user));
      for (int item = 0; item < itemCount; ++item) {
        const std::optional<double> its = rate(user, item);
        if (!its) continue;
        users.push_back(names.back());
        items.push_back(std::to_string(1000 + item));
        rates.push_back(*its);
      }
    }
    AddTable("T", {{U"user", {}, users}, {U"item", {}, items}, {U"rate", rates}});
    MakeRecommender(address, "R", {});
    Teach("T");
    return names;
  }

  // Sends a request that names only the method's label X.
  Connection AskOfX(std::int32_t wanted, MethodKind kind) const {
    QJPLIM_ACTION header = MakeHeader(action::recommender, "R");
    header.subAction = wanted;
    Connection connection = Ask(header);
    connection.Authenticate();
    RecommendParms parameters = UsualRecommendParms(kind);
    parameters.methodLabelLength = 1;
    connection.Write(parameters);
    connection.Write('X');
    return connection;
  }

  // Returns items with their predicted ratings.
  static std::vector<std::string> LinesOf(const QJTable& found) {
    std::vector<std::string> lines;
    for (std::size_t i = 0; i < found.Rows(); ++i) {
      lines.push_back(std::string(found.Columns()[2].TextAt(i)) + ' ' +
                      NumberToText(found.Columns()[4].Numbers()[i], 7));
    }
    return lines;
  }
  std::vector<std::string> Best(const RecommendParms& parameters, const std::string& user,
                                const Text& where = {}) const {
    return LinesOf(AskRecommendations(address, "R", parameters, {.users = {user}, .where = where}));
  }

  // Ratings of several tests.
  static constexpr const char* kKnown = "a:i5j3k4 b:i3j1k2l3 c:i4j3k4l5 d:i1j5l2";
};

}  // namespace zolt
