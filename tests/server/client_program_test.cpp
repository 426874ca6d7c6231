// The command-line client, as a person uses it.
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "tests/server_program.h"

namespace zolt {
namespace {

struct Answer {
  int exitCode;
  std::string text;  // errors too
};

class ClientProgram : public testing::Test {
 protected:
  ClientProgram() { std::ofstream(file) << "n,größe\n1,\"日\n本\"\n2,\n"; }
  ~ClientProgram() override { std::filesystem::remove(file); }

  Answer Run(const std::string& words, std::uint16_t port) const {
    const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    const std::string environment = port ? "ZOLT_PORT=" + std::to_string(port) : "-u ZOLT_PORT";
    const std::string line =
        "{ env " + environment + " " + (folder / "zolt").string() + " " + words + "; } 2>&1";
    std::FILE* const output = popen(line.c_str(), "r");
    std::string text;
    for (int byte; (byte = std::fgetc(output)) != EOF;) text += static_cast<char>(byte);
    return {WEXITSTATUS(pclose(output)), text};
  }
  Answer Run(const std::string& words) const { return Run(words, server.Address().port); }

  const std::string file =
      std::filesystem::temp_directory_path() / ("client_" + std::to_string(getpid()) + ".csv");
  const ServerProgram server;
};

TEST_F(ClientProgram, ShowsWhatTheServerHolds) {
  EXPECT_EQ(Run("load " + file + " t").text, "t has 2 rows of 2 columns.\n");
  EXPECT_EQ(Run("count t --where 'n > 1'").text, "1\n");
  EXPECT_EQ(Run("columns t").text,
            "Column  Type    Bytes  Format  Label\n"
            "n       number      8  BEST\n"
            "größe   text        7  $\n");
  EXPECT_EQ(Run("drop t").exitCode, 0);
  EXPECT_EQ(Run("tables").text, "The server holds no tables.\n");
}

TEST_F(ClientProgram, TellsWhatIsWrong) {
  const std::string longName = "count " + std::string(300, 'n');
  const struct {
    std::string words;
    int exitCode;
    const char* text;
  } cases[] = {
      {"", 2, "No command"},
      {"--help", 0, "Subcommands:"},
      {"lod x y", 2, "no command \"lod\""},
      {"--prt 3 tables", 2, "\"--prt\""},
      {"count t --were x", 2, "\"--were\""},
      {"load x ''", 2, "needs a name"},
      {"tables --port 70000", 2, "65535"},
      {"tables --port 1", 1, "No server answers at 127.0.0.1:1."},
      {longName, 1, "too long"},
      {"count nothing", 1, "\"NOTHING\" was not found"},
      {"tables > /dev/full", 1, "can't be written"},
  };
  for (const auto& [words, exitCode, text] : cases) {
    const Answer answer = Run(words);
    EXPECT_EQ(answer.exitCode, exitCode) << words;
    EXPECT_THAT(answer.text, testing::HasSubstr(text)) << words;
  }
  EXPECT_THAT(Run("tables", 0).text, testing::HasSubstr("ZOLT_PORT"));
}

TEST_F(ClientProgram, KnowsWhoAnswers) {
  std::unique_ptr<QJListener> listener;
  ASSERT_TRUE(QJListener::Listen(0, QJListener::Reach::ThisHost, listener).Ok());
  const std::jthread other([&] {
    const auto client = listener->Accept();
    const std::string greeting(640, 'S');
    (void)client->WriteAll(std::as_bytes(std::span(greeting)));
  });
  const Answer answer = Run("tables", listener->Port());
  EXPECT_EQ(answer.exitCode, 1);
  EXPECT_THAT(answer.text, testing::HasSubstr("is no zolt server"));
}

}  // namespace
}  // namespace zolt
