#include "server/record_maps.h"

#include <gtest/gtest.h>

#include "request/server_records.h"
#include "request/wire.h"

namespace zolt {
namespace {

TEST(RecordMaps, HaveTheSizesThatTheirUsersPass) {
#define RECORD_MAP(name, size, layout) EXPECT_EQ(RecordSize(name##_map.data()), size##u) << #name;
#include "server/record_maps.def"
#undef RECORD_MAP
}

TEST(RecordMaps, AgreeWithTheRecords) {
  EXPECT_EQ(RecordSize(QJPLIM_ACTION_map.data()), sizeof(QJPLIM_ACTION));
  EXPECT_EQ(RecordSize(QJPLIM_SERVERINFO_map.data()), sizeof(QJPLIM_SERVERINFO));
}

TEST(RecordMaps, AreTerminatedLists) {
  const std::uint32_t correlation[] = {0x09000000, 0x08000001, 0x03000001, 0x03000001, 0x0A000000, 0};
  EXPECT_TRUE(std::ranges::equal(QJPLIM_CORR_PARMS_map, correlation));
  EXPECT_EQ(QJPLIM_MACHINE_map[1], 0x06400080u);
}

}  // namespace
}  // namespace zolt
