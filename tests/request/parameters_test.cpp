#include "request/parameters.h"

#include <gtest/gtest.h>

#include "tests/results/local_request.h"

namespace zolt {
namespace {

using std::literals::operator""sv;

// Parameters of an action: a record that announces names and numbers, and these.
struct Record {
  std::int32_t nameChars;
  std::int32_t nameCount;
  std::int32_t cutCount;
  std::int32_t bins;
};

struct Query : Record {
  std::vector<Text> names;
  std::vector<double> cuts;

  void Describe(ParameterList& list) {
    list.Record<Record>(*this);
    list.Names("names=", names, nameChars, nameCount);
    list.Elements("cuts=", cuts, cutCount);
    list.Item("bins=", bins);
    list.ItemOrZero("all=", bins);
  }
};

// A request whose client has sent a record, two names and two numbers.
struct ReceivedQuery {
  explicit ReceivedQuery(const Record& record) {
    request.instance.log = [](const RequestContext&, Status) {};
    Send(std::as_bytes(std::span(&record, 1)));
    Send(std::as_bytes(std::span(U"a\0b\0"sv)));
    Send(std::as_bytes(std::span(cuts)));
  }
  void Send(std::span<const std::byte> bytes) {
    EXPECT_TRUE(request.client->WriteAll(bytes, kNoLimit).status.Ok());
  }

  const std::vector<double> cuts{1.5, 2};
  LocalRequest request;
  Parameters<Query> query{request.ccx};
};

TEST(ParametersTest, ReadsWhatIsDescribedAndShowsIt) {
  ReceivedQuery all({4, 2, 2, 0});
  ASSERT_TRUE(all.query.Read().Ok());
  EXPECT_EQ(all.query.names, (std::vector<Text>{U"a", U"b"}));
  EXPECT_EQ(all.query.cuts, all.cuts);
  EXPECT_EQ(all.request.ccx.logRecord.received, UR"( "names=a,b" "cuts=1.5,2" "all=0")");

  for (const Record& eitherOrder : {Record{4, 1, 0, 0}, Record{1, 4, 0, 0}}) {
    ReceivedQuery some(eitherOrder);
    ASSERT_TRUE(some.query.Read().Ok());
    EXPECT_EQ(some.query.names, std::vector<Text>{U"a"});
  }
}

TEST(ParametersTest, ValidatesCountsAndShowsRefusedOnes) {
  const std::pair<Record, Status> odd[] = {
      {{4, 3, 0, 7}, ZOLT_E_INVALID_OPTION}, {{4, -1, 0, 7}, ZOLT_E_INVALID_OPTION},
      {{-1, 0, 0, 7}, ZOLT_E_NO_MEMORY},     {{2'000'000, 0, 0, 7}, ZOLT_E_NO_MEMORY},
      {{4, 0, -1, 7}, ZOLT_E_NO_MEMORY},     {{4, 0, 0x7FFFFFFF, 7}, ZOLT_E_NO_MEMORY},
  };
  for (const auto& [record, status] : odd) {
    ReceivedQuery received(record);
    EXPECT_EQ(received.query.Read(), status) << record.nameChars << ' ' << record.nameCount;
    EXPECT_TRUE(received.request.ccx.logRecord.received.ends_with(UR"( "bins=7" "all=7")"));
  }
}

}  // namespace
}  // namespace zolt
