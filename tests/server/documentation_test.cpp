// Checks the documentation: its examples must run, and its lists must be complete.
#include <cstdlib>
#include <set>
#include <sstream>

#include "row_language/function_names.h"
#include "tests/server/client_program.h"

namespace zolt {
namespace {

// The compiler may have been given a relative path. Source() joins this to the build folder, and
// an absolute path simply replaces that folder.
const std::filesystem::path kSource = std::filesystem::path(__FILE__).parent_path() / "../..";

// A command that the documentation shows.
struct Example {
  std::string command;
  std::vector<std::string> output;  // some of the lines that it prints
};

// Returns the lines of fenced blocks, and commands that fill a table cell. Blocks with a language are
// skipped, such as ```console for commands that need another machine.
std::vector<Example> ExamplesOf(const std::string& page) {
  std::vector<Example> examples;
  std::istringstream lines(page);
  // In a block with prompts, lines after `$ ` are commands and the others are output. In a block
  // without prompts, each line that isn't empty is a command.
  bool isInBlock = false, isExample = false, hasPrompts = false;
  for (std::string line; std::getline(lines, line);) {
    if (line.starts_with("```")) {
      isInBlock = !isInBlock;
      // The closing fence looks the same as a plain opening one, so the new state of isInBlock has
      // to decide too.
      isExample = isInBlock && line == "```";
      hasPrompts = false;
    } else if (isExample && line.starts_with("$ ")) {
      hasPrompts = true;
      examples.push_back({line.substr(2), {}});
    } else if (isExample && !line.empty()) {
      // A prompt has always added an example before, so back() exists here.
      hasPrompts ? examples.back().output.push_back(line) : examples.push_back({line, {}});
    } else if (const std::size_t cell = line.find("| `zolt "); !isInBlock && cell != line.npos) {
      // Skips the bar, the space and the backtick, so that "| `zolt tables` |" gives `zolt
      // tables`.
      const std::size_t begin = cell + 3, end = line.find("` |", begin);
      if (end != line.npos) examples.push_back({line.substr(begin, end - begin), {}});
    }
  }
  return examples;
}

// A copy of the files that the pages use, and a server with a folder of modules in it.
class DocumentationSlow : public ClientProgram {
 protected:
  DocumentationSlow() {
    std::filesystem::create_directories(folder / "own");
    std::filesystem::copy(Source() / "programs/sample.csv", folder / "programs/sample.csv");
    // Without the recursive option, this copies the files of the folder but none of its
    // subfolders.
    std::filesystem::copy(Source() / "programs/samples", folder / "programs/samples");
    std::filesystem::create_directory_symlink(Source() / "modules", folder / "modules");
  }
  // remove_all deletes the link to the modules but doesn't follow it, so the source folder stays
  // complete.
  ~DocumentationSlow() override { std::filesystem::remove_all(folder); }

  // Finds the build folder two levels above the running test. canonical() throws if the source
  // folder doesn't exist.
  std::filesystem::path Source() const {
    const auto build = std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path();
    return std::filesystem::canonical(build / kSource);
  }
  std::string Read(const std::string& page) const {
    std::ifstream text(Source() / page);
    return {std::istreambuf_iterator<char>(text), {}};
  }
  // The port leads the commands to the server of this test, and the folder makes relative paths
  // from the pages work.
  Answer RunThere(const std::string& command) const {
    return Run("export ZOLT_PORT=" + std::to_string(server.Address().port) + "; cd '" + folder.string() +
               "'; " + command);
  }
  // Runs examples one after the other on the same server, so that later ones can use tables from
  // earlier ones.
  void Check(const std::string& page, const std::vector<Example>& examples) {
    for (const auto& [command, output] : examples) {
      // These aren't run and don't count.
      if (command.starts_with("zoltserver")) continue;
      const Answer answer = RunThere(command);
      EXPECT_EQ(answer.exitCode, 0) << page << ": " << command << '\n' << answer.text;
      for (const std::string& line : output) {
        // The line breaks on both sides demand a whole line: `12` must not match `120`. The one in
        // front of the answer lets its first line match.
        EXPECT_THAT('\n' + answer.text, testing::HasSubstr('\n' + line + '\n')) << page << ": " << command;
      }
      ++count;
    }
  }

  // Must stay above `server`, since members are initialized in this order and the server is given
  // a folder inside this one.
  const std::filesystem::path folder = MakeFolder();
  ServerProgram server{1, {"--modules", (folder / "own").string()}};
  int count = 0;

 private:
  static std::filesystem::path MakeFolder() {
    // The process number keeps tests that run at the same time apart.
    const auto made = std::filesystem::temp_directory_path() / ("documentation_" + std::to_string(getpid()));
    std::filesystem::create_directories(made / "programs");
    std::filesystem::create_directories(made / "own");
    return made;
  }
};

TEST_F(DocumentationSlow, HasExamplesThatRunInReadingOrder) {
  const std::string readme = Read("README.md");
  Check("README.md", ExamplesOf(readme));
  std::set<std::string> pages;
  // Takes the target of each link in its order: "[Tables](docs/tables.md)" gives "docs/tables.md".
  // Every target is read as a file in the source folder.
  for (std::size_t link = 0; (link = readme.find("](", link)) != readme.npos;) {
    const std::string page = readme.substr(link + 2, readme.find(')', link) - link - 2);
    link += page.size();
    // Pages that are linked twice run once, at their first link.
    if (pages.insert(page).second) Check(page, ExamplesOf(Read(page)));
  }
  for (const auto& page : std::filesystem::directory_iterator(Source() / "docs")) {
    EXPECT_TRUE(pages.contains("docs/" + page.path().filename().string())) << page << " isn't linked.";
  }
  std::istringstream commands(Run("zolt --help | awk '/^  [a-z]/ {print $1}'").text);
  for (std::string command; commands >> command;) {
    constexpr std::string_view kExample = "Example: ";
    std::string help = Run("zolt help " + command).text;
    const std::size_t begin = help.find(kExample);
    ASSERT_NE(begin, help.npos) << help;
    // Everything after the word is the command, even if it spans several lines, which are joined
    // below.
    help = help.substr(begin + kExample.size());
    std::ranges::replace(help, '\n', ' ');
    Check("zolt help " + command, {{help, {}}});
  }
  // Would fail if the search for examples suddenly found few or none, which the other checks
  // wouldn't notice.
  EXPECT_GT(count, 100);
  // Has to come last, since no command can reach the server afterwards.
  EXPECT_EQ(server.Wait(), 0);  // an example has stopped it
}

// Code stays as it is, so that it can be copied. Other lines fit into the terminal.
TEST_F(DocumentationSlow, CanBeReadInTerminals) {
  for (const auto& source : std::filesystem::directory_iterator(Source() / "docs")) {
    const std::string page = source.path().stem();
    // Holds the lines of all blocks, with or without a language.
    std::set<std::string> code;
    std::istringstream markdown(Read("docs/" + page + ".md"));
    bool isInCode = false;
    for (std::string line; std::getline(markdown, line);) {
      if (line.starts_with("```")) {
        isInCode = !isInCode;
      } else if (isInCode) {
        code.insert(line);
      }
    }
    // `script` provides a terminal, so the help is laid out for 80 columns as a user would see it.
    // A terminal ends lines with carriage returns, which have to go before lines can be compared
    // with the code.
    std::istringstream shown(
        Run("script -qec 'stty cols 80; TERM=dumb zolt help " + page + "' /dev/null | tr -d '\\r'").text);
    std::set<std::string> found;
    for (std::string line; std::getline(shown, line);) {
      if (code.contains(line)) {
        found.insert(line);
        continue;
      }
      EXPECT_LE(line.size(), 80) << page;
      // Markup must not remain: no bar or # at the start, no fence, no backslash and no "](" of a
      // link.
      EXPECT_THAT(line, testing::Not(testing::ContainsRegex("^[|#]|^```|[\\]|[]][(]"))) << page;
    }
    // Each line of code must appear unchanged, so wrapping or indenting it would fail here.
    EXPECT_EQ(found, code) << page;
  }
}

// A row of the tables on the page about functions.
struct FunctionRow {
  std::string name, example, value;
};

std::vector<FunctionRow> FunctionsOf(const std::string& page) {
  std::vector<FunctionRow> rows;
  std::istringstream lines(page);
  for (std::string line; std::getline(lines, line);) {
    if (!line.starts_with("| `")) continue;
    // An escaped bar belongs to its cell, so a control character replaces it until the row is
    // split.
    for (std::size_t bar; (bar = line.find("\\|")) != line.npos;) line.replace(bar, 2, "\1");
    std::vector<std::string> cells;
    std::istringstream row(line.substr(2));
    for (std::string cell; std::getline(row, cell, '|');) {
      std::ranges::replace(cell, '\1', '|');
      std::erase(cell, '`');
      const std::size_t begin = std::min(cell.find_first_not_of(' '), cell.size());
      // For a blank cell, `begin` is its size and the length wraps around to a huge number, which
      // substr cuts to nothing.
      cells.push_back(cell.substr(begin, cell.find_last_not_of(' ') + 1 - begin));
    }
    // The name ends before its parenthesis. at() throws if a row has fewer than four cells.
    rows.push_back({cells.at(0).substr(0, cells[0].find('(')), cells.at(2), cells.at(3)});
  }
  return rows;
}

// Compares the page with the names in the code, where each must occur exactly once, and then
// computes all examples in a single program.
TEST_F(DocumentationSlow, ListsAllFunctionsWithTheirValues) {
  std::vector<std::string> known, described;
  for (const Text& name : programs::FunctionNames()) known.push_back(ToUtf8(name));
  std::string program, values;
  for (const auto& [name, example, value] : FunctionsOf(Read("docs/functions.md"))) {
    described.push_back(name);
    if (example.empty()) continue;
    // Each example gets its own column, numbered by its row on the page, so names stay unique even
    // if rows without an example are skipped.
    program += "v" + std::to_string(described.size()) + " = " + example + "; ";
    // Values with a comma get quotes, as in the CSV output.
    values += (values.empty() ? "" : ",") + (value.find(',') == value.npos ? value : '"' + value + '"');
  }
  EXPECT_THAT(described, testing::UnorderedElementsAreArray(known));
  RunThere("zolt load programs/sample.csv sales");
  // The shell gets the program in double quotes, so examples can contain single quotes but no
  // double ones.
  EXPECT_EQ(RunThere("zolt derive sales \"" + program + "\" -n 1 --csv | tail -1").text, values + "\n");
}

}  // namespace
}  // namespace zolt
