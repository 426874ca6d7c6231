// The frame of each request: hello, header, body and status reply.
#include <array>
#include <functional>
#include <limits>

#include "host/api/messages.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

using std::literals::operator""sv;

using FrameTest = ServiceTest;
INSTANTIATE_TEST_SUITE_P(Processes, FrameTest, kProcesses);

constexpr std::int32_t kServerVersion = 60;
constexpr std::int32_t kHuge = std::numeric_limits<std::int32_t>::max();

TEST_P(FrameTest, SendsItsVersion) {
  Connection connection = Ask(MakeHeader(kServerVersion));
  EXPECT_EQ(connection.Hello().version, 13);
  EXPECT_EQ(connection.Hello().serverFlags, 0x88000000u);  // serving, and logging
  EXPECT_NE(connection.Hello().representation.byteOrder, 0);
  EXPECT_EQ((connection.Read<std::array<std::int32_t, 6>>()), (std::array{0, 16, 1, 0, 9, 13}));
}

TEST_P(FrameTest, RefusesUnknownActions) {
  for (const std::int32_t action : {99, 1, 0, -1, 98}) {
    const StatusReply reply = Ask(MakeHeader(action)).ReadStatus();
    EXPECT_EQ(reply.status.Code(), 0x84BFC807u);
    EXPECT_EQ(reply.level, StatusLevel::Error);
    EXPECT_EQ(reply.message, RenderMessage(ZOLT_E_ACTION_NOT_APPLICABLE));
  }
}

TEST_P(FrameTest, LeavesTheMessageOutWhenTheClientWantsNone) {
  QJPLIM_ACTION header = MakeHeader(99);
  header.flags |= flag::noJournal;
  EXPECT_EQ(Ask(header).ReadStatus().message, U"");
}

TEST_P(FrameTest, ReadsEveryFieldOfTheBody) {
  QJPLIM_ACTION header = MakeHeader(kServerVersion);
  header.flags |= flag::whereLengthFollows | flag::orderBy | flag::computedColumns;
  header.flags2 = flag2::representationFollows | flag2::comment | flag2::partitionKey | flag2::clientLocale |
                  flag2::multiTable;
  header.groupCount = 1;
  header.groupLength = 2;
  header.formatCatalogLength = 3;
  Connection connection = Ask(header);
  connection.Write(RepresentationDescriptor{});
  connection.Write(std::int32_t{7});
  connection.Write(std::array{'c', 'o', 'm', 'm', 'e', 'n', 't'});

  connection.Write(std::int32_t{5});
  connection.WriteText(U"a > 1");
  connection.WriteText(U"g\0"sv);
  connection.Write(std::array{2, 4});  // ORDER BY
  connection.WriteText(U"a\0b\0"sv);
  connection.Write(std::array<std::int8_t, 2>{1, 2});
  connection.Write(std::array{0, 0});
  connection.WriteText(U"LIB");
  connection.Write(std::int32_t{1});
  connection.Write('k');
  connection.WriteText(U"de_DE");
  connection.Write(QJPLIM_COMPUTEDCOL_PARMS{.name = {}, .expressionLength = 5, .expression = {}});
  connection.WriteText(U"x = 1");
  connection.Write(std::array{1, 1});
  connection.WriteText(U"x");
  QJPLIM_MULTITABLE tables{};
  tables.namesLength = 3;
  connection.Write(tables);
  connection.Write(std::array{'t', '\0', 'u'});
  connection.Expect();
}

TEST_P(FrameTest, ReadsTheChosenGroups) {
  QJPLIM_ACTION header = MakeHeader(kServerVersion);
  header.flags2 = flag2::groupBySpecification;
  GroupBySpec groups{};
  groups.tableNameLength = 4;
  const auto ask = [&] {
    Connection connection = Ask(header);
    connection.Write(groups);
    connection.Write(std::array{'T', 'O', 'P', 'S'});
    return connection.ReadStatus().status.Code();
  };
  EXPECT_EQ(ask(), 0u);
  groups.limit = -1;
  EXPECT_EQ(ask(), 0x84BFC83Du);
}

// Invalid lengths and counts from an unauthenticated client, and the status that refuses each. The server
// doesn't wait for the data that it refuses.
struct BadInput {
  const char* what;
  std::function<void(QJPLIM_ACTION& header)> announce;
  std::vector<std::int32_t> send;
  std::uint32_t status;
};

TEST_P(FrameTest, RefusesBadLengths) {
  const auto flags = [](std::uint32_t bits) { return [=](QJPLIM_ACTION& header) { header.flags |= bits; }; };
  const auto flags2 = [](std::uint32_t bits) {
    return [=](QJPLIM_ACTION& header) { header.flags2 |= bits; };
  };
  const std::vector<BadInput> inputs = {
      {"nothing bad: the server's encoding", flags2(flag2::clientLocale), {'u', 't', 'f', '-', '8'}, 0},
      {"negative WHERE", [](auto& header) { header.whereLength = -1; }, {}, 0x84BFC803},
      {"huge WHERE", [](auto& header) { header.whereLength = kHuge; }, {}, 0x84BFC803},
      {"negative WHERE later", flags(flag::whereLengthFollows), {-1}, 0x84BFC803},
      {"negative groups", [](auto& header) { header.groupLength = -5; }, {}, 0x84BFC803},
      {"huge catalogue", [](auto& header) { header.formatCatalogLength = kHuge; }, {}, 0x84BFC803},
      {"negative comment", flags2(flag2::comment), {-1}, 0x84BFC803},
      {"large comment before admission", flags2(flag2::comment), {2'000'000}, 0x84BFC803},
      {"negative signature", flags(flag::isSigned), {-1}, 0x84BFC803},
      {"negative key", flags2(flag2::partitionKey), {-1}, 0x84BFC803},
      {"more order names than there are", flags(flag::orderBy), {2, 1, 'a'}, 0x84BFC80E},
      {"more order names than allowed", flags(flag::orderBy), {1, 2'000'000}, 0x84BFC803},
      {"no locale", flags2(flag2::clientLocale), {'x', 'y', 'z', '_', '1'}, 0x84BFC933},
  };
  for (const BadInput& input : inputs) {
    QJPLIM_ACTION header = MakeHeader(kServerVersion);
    input.announce(header);
    Connection connection = Ask(header);
    for (const std::int32_t word : input.send) connection.Write(word);
    EXPECT_EQ(connection.ReadStatus().status.Code(), input.status) << input.what;
  }
  ExpectService();
}

TEST_P(FrameTest, RefusesSignaturesWhileNoKeyIsSet) {
  QJPLIM_ACTION header = MakeHeader(action::terminate);
  header.flags |= flag::isSigned;
  Connection connection = Ask(header);
  connection.Write(std::int32_t{44});
  connection.Write(std::array<char, 44>{});
  EXPECT_EQ(connection.ReadStatus().status.Code(), 0x84BFC867u);
}

TEST_P(FrameTest, SurvivesClientsThatDisconnect) {
  { Connection connection(address); }
  {
    Connection connection(address);
    connection.Write(std::array<char, 100>{});
  }
  {
    QJPLIM_ACTION header = MakeHeader(kServerVersion);
    header.whereLength = 1000;
    Connection connection = Ask(header);
    connection.WriteText(U"half a ");
  }
  ExpectService();
}

}  // namespace
}  // namespace zolt
