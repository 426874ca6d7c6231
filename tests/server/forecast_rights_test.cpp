// Authorization of forecasts for series that the client sends, without a table.
#include <gtest/gtest.h>

#include "actions/stats/forecast_wire.h"
#include "client/selection.h"
#include "request/action_codes.h"
#include "request/signature.h"
#include "request/wire.h"
#include "tests/failure.h"
#include "tests/server/grid_fixture.h"

namespace zolt {
namespace {

class ForecastRights : public GridTest, public testing::WithParamInterface<int> {
 protected:
  static constexpr std::uint64_t kSigningKey = 4711;

  ForecastRights() { Start({.threads = 2, .signingKey = kSigningKey, .memoryPercent = 100}, GetParam() - 1); }

  // Returns the status of a request whose client proves its right with `key` or with `grant`.
  Status Ask(std::uint64_t key, const GrantTerms* grant = nullptr) const {
    return StatusOfRequest([&] {
      QJPLIM_ACTION header = MakeHeader(action::forecast, "");
      if (grant) header.flags |= flag::isSigned;
      Connection connection(address);
      connection.Write(header);
      if (grant) {
        const std::string token = MakeToken(kSigningKey, *grant);
        connection.Write(static_cast<std::int32_t>(token.size()));
        connection.Write(std::as_bytes(std::span(token)));
      }
      connection.AnswerChallenge(key);
      connection.Expect();
      ForecastParms parameters{};
      parameters.forecastFlags = parameters.kClientSeries;
      FillField(parameters.timeVar, U"year");
      WriteWithNames(connection, parameters, std::vector<Text>{U"x"});
      connection.Expect();
      connection.Write(std::int32_t{0});  // rows
      connection.Expect();
    });
  }
};

TEST_P(ForecastRights, RequireTheKeyOrAGrant) {
  const std::uint64_t key = general->Instance().protection[InstanceState::kForecastWithoutTable].key;
  EXPECT_EQ(Ask(key), Status());
  EXPECT_EQ(Ask(key + 1), ZOLT_E_TABLE_PROTECTION);
  const GrantTerms ofForecasts{.action = action::forecast}, ofOthers{.action = action::numRows};
  EXPECT_EQ(Ask(0, &ofForecasts), Status());
  EXPECT_NE(Ask(key, &ofOthers), Status());
}

INSTANTIATE_TEST_SUITE_P(Processes, ForecastRights, testing::Values(1, 3));

}  // namespace
}  // namespace zolt
