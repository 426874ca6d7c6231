// Public data files and typical tasks of new users.
#include <unicode/unistr.h>

#include <array>
#include <sstream>

#include "tests/server/client_program.h"

namespace zolt {
namespace {

// Runs documented shell commands and many subcommands of the zolt program on public data files,
// and checks what they print. RunThere executes commands in the folder of these files, with OUT
// set to the path, without ending, of files that they may write, which the destructor removes. The
// documentation test replays the text pages line by line. PrintedResults loads three tables for
// each test, and its tests run the entries of kCommands to measure line widths or to let the
// output fail.
class PublicFiles : public ClientProgram {
 protected:
  ~PublicFiles() override {
    for (const char* const ending : {".csv", ".zolt"}) std::filesystem::remove(file + ending);
  }

  Answer RunThere(const std::string& commands) const {
    // The build folder is two levels above the test program, and a relative __FILE__ is resolved
    // from there: /b/tests/t and ../tests/server/x.cpp give /b/../tests/server/files. An absolute
    // __FILE__ replaces the left side of the operator.
    const auto build = std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path();
    const std::string folder = build / std::filesystem::path(__FILE__).parent_path() / "files";
    // Because of the && operators, no command runs in a wrong folder if the change of folder
    // fails.
    return Run("cd '" + folder + "' && export OUT='" + file + "' && " + commands);
  }
};

// Files with commands after "$ ", followed by lines that the output must contain.
TEST_F(PublicFiles, MatchTheirDocumentation) {
  const std::string pages = RunThere("ls *.txt").text;
  // Without this, an empty listing would let the test pass with no page read.
  EXPECT_THAT(pages, testing::HasSubstr("first_hour.txt"));
  std::istringstream names(pages);
  for (std::string name; std::getline(names, name);) {
    SCOPED_TRACE(name);
    std::istringstream page(RunThere("cat " + name).text);
    Answer answer{};
    std::string command;
    int commands = 0;
    for (std::string line; std::getline(page, line);) {
      if (line.starts_with("$ ")) {
        ++commands;
        // Keeps the answer for the lines that follow, which belong to this command until the next
        // "$ ".
        answer = RunThere(command = line.substr(2));
        EXPECT_EQ(answer.exitCode, 0) << command << '\n' << answer.text;
      } else if (!line.empty() && commands > 0) {
        // The added line breaks tie the match to the start of an output line: "a b" is found in "a
        // bc" but not in "x a b". Text before the first command is skipped as explanation.
        EXPECT_THAT('\n' + answer.text, testing::HasSubstr('\n' + line)) << command;
      }
    }
    // Catches pages whose commands are not recognized, as these would otherwise pass without a
    // check.
    EXPECT_GT(commands, 5);
    DropAll();
  }
}

// Returns the first of the widest lines. It counts code points instead of bytes, since a character
// such as an accented letter takes several bytes in UTF-8 but one column.
std::string LongestLine(const std::string& text) {
  std::istringstream lines(text);
  std::string longest;
  for (std::string line; std::getline(lines, line);) {
    const auto width = [](const std::string& each) {
      return icu::UnicodeString::fromUTF8(each).countChar32();
    };
    // A terminal ends lines with a carriage return and a line feed, and the former must not count
    // as a column.
    if (!line.empty() && line.back() == '\r') line.pop_back();
    if (width(line) > width(longest)) longest = line;
  }
  return longest;
}

// Commands that print tables or plots.
constexpr const char* kCommands[] = {"info",
                                     "info penguins",
                                     "tables",
                                     "columns penguins",
                                     "count penguins",
                                     "head penguins",
                                     "rows penguins species --order -year",
                                     "derive penguins \"x = year + 1\" --keep species",
                                     "summary penguins",
                                     "summary penguins --by species",
                                     "summary penguins --details",
                                     "percentiles penguins",
                                     "boxplot penguins --by species",
                                     "histogram penguins body_mass_g",
                                     "density penguins body_mass_g",
                                     "count penguins --by species,sex",
                                     "distinct penguins",
                                     "top penguins species",
                                     "top penguins species island --rank body_mass_g",
                                     "crosstab penguins species island --details",
                                     "aggregate penguins body_mass_g:mean --by species",
                                     "scatter penguins body_mass_g bill_length_mm",
                                     "correlation penguins",
                                     "fit penguins body_mass_g = bill_length_mm",
                                     "fit penguins \"body_mass_g = species\"",
                                     "tree penguins species",
                                     "forest penguins species --trees 5",
                                     "network penguins \"species = body_mass_g\" --hidden 2 --iterations 9",
                                     "cluster penguins body_mass_g bill_length_mm",
                                     "smooth penguins body_mass_g bill_length_mm",
                                     "forecast economics unemploy --time date",
                                     "optimize air \"_objfnc_ = -(Ozone - m)**2;\"",
                                     "transform penguins",
                                     "rules penguins --basket year --item species",
                                     "assess air Ozone Temp",
                                     "text penguins species",
                                     "graph penguins species island"};

// Loads the public files for commands that print results.
class PrintedResults : public PublicFiles {
 protected:
  PrintedResults() {
    // The third table is named air, as the entries of kCommands expect.
    RunThere("zolt load penguins.csv; zolt load economics.csv; zolt load airquality.csv air");
  }

  void ExpectLoss(const std::string& command, const std::string& form) const {
    // The order of the redirections matters: errors go to the captured output first, and only then
    // is the normal output sent to /dev/full, where each write fails for lack of space. The other
    // way round, the message would be lost as well.
    const Answer lost = RunThere("zolt " + command + form + " 2>&1 > /dev/full");
    EXPECT_EQ(lost.exitCode, 1) << command << form;
    EXPECT_THAT(lost.text, testing::HasSubstr("can't be written")) << command << form;
  }
};

using PrintedResultsSlow = PrintedResults;

// Each command has separate code for output to programs and to users.
TEST_F(PrintedResultsSlow, FitIntoTerminalsAndReportWriteErrors) {
  for (const std::string command : kCommands) {
    // The script tool provides a terminal, which stty sets to 80 columns, and its option -e passes
    // on the exit code of the command. The command stands in single quotes, so entries of
    // kCommands must not contain any.
    const Answer shown = RunThere("script -qec 'stty cols 80; zolt " + command + "' /dev/null");
    EXPECT_EQ(shown.exitCode, 0) << command << '\n' << shown.text;
    const std::string longest = LongestLine(shown.text);
    EXPECT_LE(icu::UnicodeString::fromUTF8(longest).countChar32(), 80) << command << '\n' << longest;
    ExpectLoss(command, " --arrow");
  }
}

TEST_F(PrintedResultsSlow, ReportWriteErrorsOfTexts) {
  for (const std::string command : kCommands) {
    // Covers output for users and as CSV. The Arrow form is covered by the test above.
    for (const char* const form : {"", " --csv"}) ExpectLoss(command, form);
  }
}

}  // namespace
}  // namespace zolt
