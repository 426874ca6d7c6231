/*
 * Switches the session to UTF-8, checks that an unknown encoding fails without replacing it, and
 * finally restores the encoding found at the start.
 */
#include "runtime/process/session.h"

#include <gtest/gtest.h>

namespace zolt {
namespace {

TEST(Session, SwitchesToKnownEncodingsOnly) {
  const EncodingId before = zSessCei();
  EXPECT_TRUE(zsknls(kUtf8).Ok());
  EXPECT_EQ(SessionTranscoder().Decode("é"), U"é");
  EXPECT_TRUE(zsknls(12345).Failed());
  EXPECT_EQ(zSessCei(), kUtf8);
  EXPECT_TRUE(zsknls(before).Ok());
}

}  // namespace
}  // namespace zolt
