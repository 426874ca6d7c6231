// The server as a module that a host program loads.
#include <filesystem>

#include "request/action_codes.h"
#include "request/wire.h"
#include "tests/server/server_fixture.h"

namespace zolt {
namespace {

TEST(ModuleTest, ServesItsHostProgram) {
  const auto host = CreateHostHandle();
  const auto grid = CreateLocalGrid();
  const auto program = std::filesystem::read_symlink("/proc/self/exe");
  const auto module =
      host->LoadLibrary((program.parent_path().parent_path() / "lib" / "zolt" / "zolt.so").u32string());
  ASSERT_NE(module, nullptr);
  const auto enter = reinterpret_cast<int (*)(QJHandle*, int*, int*)>(module->FindEntry("qjextver"));
  int major = 0, minor = 0;
  EXPECT_EQ(enter(host.get(), &major, &minor), 0);
  EXPECT_EQ(major, 7);
  EXPECT_EQ(minor, 1);

  ServerOptions options;
  options.encoding = kLatin1;
  const std::unique_ptr<ServerExtension> server(
      reinterpret_cast<ServerEntry*>(module->FindEntry("zolt"))(grid.get(), &options));
  ASSERT_TRUE(server->Start().Ok());
  Connection connection({.port = server->Port()});
  connection.Write(MakeHeader(action::serverVersion));
  connection.Expect();
  NamedValue encoding;
  ASSERT_TRUE(host->GetNamedValue(U"QJNLS.RUX_SESSION_CEI", encoding).Ok());
  EXPECT_EQ(std::get<std::int64_t>(encoding), kLatin1);
}

}  // namespace
}  // namespace zolt
