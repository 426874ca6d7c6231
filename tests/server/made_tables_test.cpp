// Tables that commands make of another one, read in every way that there is: what one reader says of a
// column, all say.
#include <algorithm>
#include <charconv>
#include <set>
#include <sstream>

#include "tests/server/client_program.h"

namespace zolt {
namespace {

// Dates, texts and numbers with gaps, names that differ at their end, and some that results like to have.
constexpr const char* kSource =
    "city,city_f,day,average_household_income_2023,average_household_income_2024,_ClusterID_\n"
    "Rome,a,2020-01-31,10,20,7\n"
    "Oslo,b,2020-02-01,12,25,7\n"
    "Rome,b,2020-02-29,,30,8\n"
    "Bern,a,2021-04-01,9.5,,8\n"
    "Oslo,,2021-01-15,14,28,9\n"
    ",a,,11,22,9\n"
    "Rome,a,2020-04-05,13,26,7\n"
    "Bern,b,2019-12-24,8,16,8\n";

struct MadeTable {
  const char* command;  // makes the table `made`
  const char* columns;  // that it has beside those of its source, if these come along: NAME FORMAT
  const char* rows;     // null when they are those of the source with something beside them
};

const MadeTable kTables[] = {
    {"aggregate t average_household_income_2023:mean average_household_income_2024:mean --by city",
     "city $,city_f $,_average_household_income__Mean_ BEST,_average_household_incom_2_Mean_ BEST",
     "Bern,Bern,8.75,16\n"
     "Oslo,Oslo,13,26.5\n"
     "Rome,Rome,11.5,25.333333333333332\n"},
};

using Cells = std::vector<std::string>;

Cells Split(const std::string& text, char end) {
  Cells cells;
  std::istringstream rest(text);
  for (std::string cell; std::getline(rest, cell, end);) cells.push_back(cell);
  if (text.ends_with(end) && end != '\n') cells.emplace_back();
  return cells;
}

// What all readers know of a column.
struct Known {
  std::size_t missing = 0;
  std::string least, largest;  // of numbers and dates

  void Add(const std::string& cell) {
    if (cell.empty()) return void(++missing);
    if (least.empty() || IsLess(cell, least)) least = cell;
    if (largest.empty() || IsLess(largest, cell)) largest = cell;
  }
  static bool IsLess(const std::string& a, const std::string& b) {
    const bool areDates = a.size() == 10 && a[4] == '-' && a[7] == '-';
    return areDates ? a < b : std::stod(a) < std::stod(b);
  }
};

class MadeTables : public ClientProgram {
 protected:
  MadeTables() {
    std::ofstream(file) << kSource;
    EXPECT_EQ(Run("zolt load " + file + " t").text, "t has 8 rows of 6 columns.\n");
  }

  Cells Columns(const std::string& table) const {
    Cells columns = Split(Run("zolt columns " + table + " --csv | tail -n +2 | cut -d, -f 1,4").text, '\n');
    for (std::string& column : columns) std::ranges::replace(column, ',', ' ');
    return columns;
  }

  void ExpectSameAnswers(const std::string& rows) const {
    EXPECT_EQ(Run("zolt export made " + file + " && cat " + file).text, rows);
    const Cells lines = Split(rows, '\n'), names = Split(lines.at(0), ',');
    std::string statistics, expected;
    for (std::size_t i = 0; i < names.size(); ++i) {
      const std::string line = Run("zolt summary made --csv | grep '^" + names[i] + ",'").text;
      const Cells told = Split(line, ',');
      Known known;
      const bool isText = told.at(2).empty() && !told.at(7).empty();
      std::set<std::string> values;
      for (std::size_t row = 1; row < lines.size(); ++row) {
        const std::string cell = Split(lines[row], ',').at(i);
        isText ? void(values.insert(cell)) : known.Add(cell);
      }
      if (isText) {
        EXPECT_EQ(told[7], std::to_string(values.size() - values.count(""))) << names[i];
        continue;
      }
      EXPECT_EQ(told[1] + ' ' + told[2] + ' ' + told[3],
                std::to_string(known.missing) + ' ' + known.least + ' ' + known.largest)
          << names[i];
      statistics += " '" + names[i] + ":missing' '" + names[i] + ":min' '" + names[i] + ":max'";
      expected += (expected.empty() ? "" : ",") + std::to_string(known.missing) + ',' + known.least + ',' +
                  known.largest;
    }
    EXPECT_EQ(Run("zolt aggregate made" + statistics + " --csv | tail -1").text, expected + '\n');
  }
};

TEST_F(MadeTables, AnswerAllReadersAlike) {
  const Cells source = Columns("t");
  for (const auto& [command, columns, rows] : kTables) {
    SCOPED_TRACE(command);
    const Answer made = Run(std::string("zolt ") + command + " --into made");
    ASSERT_EQ(made.exitCode, 0) << made.text;
    Cells expected = Split(columns, ',');
    if (!rows) expected.insert(expected.begin(), source.begin(), source.end());
    EXPECT_EQ(Columns("made"), expected);
    const std::string found = Run("zolt fetch made --csv").text;
    if (rows) {
      EXPECT_EQ(found.substr(found.find('\n') + 1), rows);
    } else {
      EXPECT_EQ(Run("zolt fetch made --csv | cut -d, -f -" + std::to_string(source.size())).text, kSource);
    }
    ExpectSameAnswers(found);
    Run("for table in $(zolt tables --csv | grep -i '^made' | cut -d, -f 1); do zolt drop $table; done");
  }
}

}  // namespace
}  // namespace zolt
