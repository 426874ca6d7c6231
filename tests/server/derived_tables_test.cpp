// Checks tables that commands derive from others with every way to read them: all must return the same
// values.
#include <algorithm>
#include <charconv>
#include <set>
#include <sstream>

#include "tests/server/client_program.h"

namespace zolt {
namespace {

// Dates, texts and numbers with missing values, and names that differ only at their end.
constexpr const char* kCities =
    "city,city_f,day,average_household_income_2023,average_household_income_2024,_ClusterID_\n"
    "Rome,a,2020-01-31,10,20,7\n"
    "Oslo,b,2020-02-01,12,25,7\n"
    "Rome,b,2020-02-29,,30,8\n"
    "Bern,a,2021-04-01,9.5,,8\n"
    "Oslo,,2021-01-15,14,28,9\n"
    ",a,,11,22,9\n"
    "Rome,a,2020-04-05,13,26,7\n"
    "Bern,b,2019-12-24,8,16,8\n";
// Columns with names that result tables also use.
constexpr const char* kResultNames =
    "x,y,y_predicted,_TargetMean_,NN_y,_PRED_,_Score_,_HypGrp_\n"
    "1,2,10,20,30,40,a,6\n"
    "2,4,11,21,31,41,b,6\n"
    "3,6,12,22,32,42,a,6\n"
    "4,8,13,23,33,43,b,7\n"
    "5,10,14,24,34,44,a,7\n"
    ",12,15,25,35,45,,7\n";

// Marks tables whose rows aren't compared with fixed text. The test compares the pointer and not
// the characters, so entries must use this constant itself. Columns and the agreement of all
// readers are still checked for them.
constexpr const char* kAny = "any rows";

// A command that derives a table, and the expected contents of this table.
struct DerivedTable {
  // The test puts `zolt ` in front, so only further commands after && or ; have to name the
  // program themselves. Without `rows`, the second word must be the source table, because the test
  // takes its name from there.
  const char* command;  // creates the table `made`
  // Its expected columns and rows, with values as pandas has them: NAME FORMAT for each column. Without
  // `rows`, all columns of the source are copied and `columns` lists the others.
  const char* columns;
  // Null asks for a comparison with the source table, kAny for none, and other text must match all
  // rows in their order.
  const char* rows = nullptr;
};

// Read by the server, which the first test starts.
const bool kHasModules =
    setenv("ZOLT_MODULES",
           (std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path() / "modules").c_str(),
           true) == 0;

// The values can be checked by hand from kCities. Bern has the incomes 9.5 and 8 for 2023, hence
// the mean 8.75; for 2024 one of its two values is missing, so the mean is 16. The row without a
// city is in no group by city, but a copy keeps it. Names end after 32 characters, so
// `average_household_income_2023_mean` loses its last two letters. Where a name is already taken,
// as with `_Score_` in `results`, a number makes the new one unique.
const DerivedTable kTables[] = {
    {"aggregate people average_household_income_2023:mean average_household_income_2024:mean --by city "
     "--into made",
     "city $,city_f $,average_household_income_2023_me BEST,average_household_income_2024_me BEST",
     "Bern,Bern,8.75,16\n"
     "Oslo,Oslo,13,26.5\n"
     "Rome,Rome,11.5,25.333333333333332\n"},
    {"aggregate people _ClusterID_:n --by city,city_f --into made",
     "city $,city_2_f $,city_f $,city_f_f $,_ClusterID__n BEST",
     "Bern,Bern,a,a,1\n"
     "Bern,Bern,b,b,1\n"
     "Oslo,Oslo,b,b,1\n"
     "Rome,Rome,a,a,2\n"
     "Rome,Rome,b,b,1\n"},
    {"aggregate people day:min day:median day:last day:n --along day --by city --into made",
     "city $,city_f $,day_min E8601DA,day_median E8601DA,day_last E8601DA,day_n BEST",
     "Bern,Bern,2019-12-24,2020-08-12,2021-04-01,2\n"
     "Oslo,Oslo,2020-02-01,2020-07-24,2021-01-15,2\n"
     "Rome,Rome,2020-01-31,2020-02-29,2020-04-05,3\n"},
    {"aggregate people _ClusterID_:p10 _ClusterID_:p90 --by city_f --into made",
     "city_f $,city_f_f $,_ClusterID__p10 BEST,_ClusterID__p90 BEST",
     "a,a,7,9\n"
     "b,b,7,8\n"},
    {"aggregate people _ClusterID_:n --by day:month --into made", "day E8601DA,day_f $,_ClusterID__n BEST",
     "2019-12-01,2019-12,1\n"
     "2020-01-01,2020-01,1\n"
     "2020-02-01,2020-02,2\n"
     "2020-04-01,2020-04,1\n"
     "2021-01-01,2021-01,1\n"
     "2021-04-01,2021-04,1\n"},
    {"top people city --rank day:max --into made", "city $,city_f $,_Score_ E8601DA",
     "Bern,Bern,2021-04-01\n"
     "Oslo,Oslo,2021-01-15\n"
     "Rome,Rome,2020-04-05\n"},
    {"top people city --rank _ClusterID_ --into made", "city $,city_f $,_Score_ BEST",
     "Bern,Bern,16\n"
     "Oslo,Oslo,16\n"
     "Rome,Rome,22\n"},
    {"top results _Score_ --rank x --into made", "_Score_ $,_Score__f $,_Score1_ BEST",
     "a,a,9\n"
     "b,b,6\n"},
    {"copy people --by city --order -day --into made",
     "city $,city_f $,day E8601DA,average_household_income_2023 BEST,average_household_income_2024 BEST,"
     "_ClusterID_ BEST",
     ",a,,11,22,9\n"
     "Bern,a,2021-04-01,9.5,,8\n"
     "Bern,b,2019-12-24,8,16,8\n"
     "Oslo,,2021-01-15,14,28,9\n"
     "Oslo,b,2020-02-01,12,25,7\n"
     "Rome,a,2020-04-05,13,26,7\n"
     "Rome,b,2020-02-29,,30,8\n"
     "Rome,a,2020-01-31,10,20,7\n"},
    {"derive people 'average_household_income_in_all_years_a = average_household_income_2023 + 1; "
     "average_household_income_in_all_years_b = average_household_income_2024 + 1;' --keep day --into made",
     "average_household_income_in_all_ BEST,average_household_income_in_al_2 BEST,day E8601DA",
     "11,21,2020-01-31\n"
     "13,26,2020-02-01\n"
     ",31,2020-02-29\n"
     "10.5,,2021-04-01\n"
     "15,29,2021-01-15\n"
     "12,23,\n"
     "14,27,2020-04-05\n"
     "9,17,2019-12-24\n"},
    {"derive people 'next = day + 1; days = next - day; latest = max(day, next);' --into made",
     "next E8601DA,days BEST,latest E8601DA",
     "2020-02-01,1,2020-02-01\n"
     "2020-02-02,1,2020-02-02\n"
     "2020-03-01,1,2020-03-01\n"
     "2021-04-02,1,2021-04-02\n"
     "2021-01-16,1,2021-01-16\n"
     ",,\n"
     "2020-04-06,1,2020-04-06\n"
     "2019-12-25,1,2019-12-25\n"},
    {"derive people 'next = _ClusterID_ + 1' --keep day --into made", "next BEST,day E8601DA",
     "8,2020-01-31\n"
     "8,2020-02-01\n"
     "9,2020-02-29\n"
     "9,2021-04-01\n"
     "10,2021-01-15\n"
     "10,\n"
     "8,2020-04-05\n"
     "9,2019-12-24\n"},
    {"rules people --basket _ClusterID_ --item city --support 1 --into made",
     "_SetSize_ BEST,_SetCount_ BEST,_SetSupport_ BEST,_Confidence_ BEST,_ExpConf_ BEST,_Lift_ BEST,"
     "_NumLHS_ BEST,_NumRHS_ BEST,_Rule_ $,city1 $,city2 $,city3 $",
     kAny},
    {"graph results x y --into made",
     "_HypGrp2_ BEST,x BEST,y BEST,y_predicted BEST,_TargetMean_ BEST,NN_y BEST,_PRED_ BEST,_Score_ $,"
     "_HypGrp_ BEST",
     kAny},
    {"forecast people average_household_income_2023 average_household_income_2024 --time day --by city "
     "--ahead 1 --into made",
     "city $,city_f $,_Date_ E8601DA,"
     "_average_household_Mean_Actual_ BEST,_average_househol_Mean_Predict_ BEST,"
     "_average_househo_Mean_Residual_ BEST,_average_household_Mean_StdErr_ BEST,"
     "_average_household__Mean_Upper_ BEST,_average_household__Mean_Lower_ BEST,"
     "_average_househo_2_Mean_Actual_ BEST,_average_househ_2_Mean_Predict_ BEST,"
     "_average_house_2_Mean_Residual_ BEST,_average_househo_2_Mean_StdErr_ BEST,"
     "_average_househol_2_Mean_Upper_ BEST,_average_househol_2_Mean_Lower_ BEST",
     kAny},
    {"text people city --support 1 --into made && zolt copy made_terms --into made",
     "Term $,Attribute $,Freq BEST,NumDocs BEST,_keep $,Key BEST,Parent BEST,Parent_id BEST,Weight BEST,"
     "_ispar $",
     kAny},
    {"recommender create made people --user city --item city_f --rating _ClusterID_ && "
     "zolt recommender for made Rome --into made; zolt recommender drop made",
     "Recommender $,User $,Item $,Rank BEST,Rating BEST", kAny},
    {"copy people --by _ClusterID_ --into made_parts && zolt external made_parts mean.so day "
     "average_household_income_2024 --options average_household_income_2024 --into made",
     "day E8601DA,average_household_income_2024 BEST,above BEST", kAny},
    {"copy people --into made", ""},
    {"copy people --compress --into made", ""},
    {"join people --with land:city=place --into made",
     "land_a_name_of_a_land_that_is_to $,land_a_name_of_a_land_that_is_t1 BEST"},
    {"transform people average_household_income_2023 --impute mean --into made", "_TRAN1_v1 BEST"},
    {"transform people day --impute max --into made", "_TRAN1_day E8601DA"},
    {"fit results 'y = x' --into made", "y_predicted_2 BEST"},
    {"fit people 'day = average_household_income_2023' --into made", "day_predicted E8601DA"},
    {"fit results 'y = x' --residuals made",
     "_PRED1_ BEST,_RESID_ BEST,_STUDENT_ BEST,_RSTUDENT_ BEST,_LEVERAGE_ BEST,_PRESS_ BEST"},
    {"tree results y x --number --into made", "y_predicted_2 BEST"},
    {"forest results y x --number --into made", "y_predicted_2 BEST"},
    {"network results y = x --hidden 2 --into made", "y_predicted_2 BEST"},
    {"cluster people average_household_income_2023 --clusters 2 --into made", "_ClusterID1_ BEST"},
};

using Cells = std::vector<std::string>;

// Cuts text at each `end`, without regard to quotes, so values must not contain the separator.
// Empty text gives no cells at all, which suits entries that expect no further columns.
Cells Split(const std::string& text, char end) {
  Cells cells;
  std::istringstream rest(text);
  for (std::string cell; std::getline(rest, cell, end);) cells.push_back(cell);
  // getline reports no empty cell after a final separator, so "a,b," would give two cells instead
  // of three. After a final line break nothing follows, hence the exception.
  if (end != '\n' && text.ends_with(end)) cells.emplace_back();
  return cells;
}

// Summary of one column as the rows of the table show it: as text, so that no digit is lost.
struct Summary {
  std::size_t missing = 0;
  std::string least, largest;      // of numbers and dates
  // A set, so its size is the number of distinct texts that the summary must show.
  std::set<std::string> values{};  // of texts

  // Adds one cell. Empty cells count as missing and go no further, so they affect neither the
  // extremes nor the distinct texts.
  void Add(const std::string& cell, bool isText) {
    if (cell.empty()) return void(++missing);
    if (isText) return void(values.insert(cell));
    // Empty text means that no value came yet. This can't be mistaken for a value, as empty cells
    // have already returned above.
    if (least.empty() || IsLess(cell, least)) least = cell;
    if (largest.empty() || IsLess(largest, cell)) largest = cell;
  }
  // Dates in the form 2020-01-31 sort correctly as text. Numbers must be converted, because "10"
  // sorts before "9" as text. Only `a` is examined, so both cells must come from the same column.
  static bool IsLess(const std::string& a, const std::string& b) {
    const bool areDates = a.size() == 10 && a[4] == '-' && a[7] == '-';
    return areDates ? a < b : std::stod(a) < std::stod(b);
  }
};

// Loads three source tables before each test. `people` has missing values of every kind, `results`
// has names that commands would choose for their own columns, and `land` has names that are too
// long.
class DerivedTables : public ClientProgram {
 protected:
  DerivedTables() {
    Load("people", kCities);
    Load("results", kResultNames);
    // With the prefix `land_`, both long names have the same first 32 characters. The join must
    // therefore change the second one, which the table above expects to end in `t1` instead of
    // `to`.
    Load("land",
         "place,a_name_of_a_land_that_is_too_long,a_name_of_a_land_that_is_too_wide\nRome,it,1\nOslo,no,2\n");
  }

  // The stream is a temporary object that closes at the end of its statement. The file is thus
  // complete before the command reads it.
  void Load(const std::string& name, const char* rows) const {
    std::ofstream(file) << rows;
    EXPECT_EQ(Run("zolt load " + file + ' ' + name).exitCode, 0);
  }

  // Returns NAME FORMAT for each column.
  Cells Columns(const std::string& table) const {
    // Skips the heading and keeps the first and fourth fields, so that a line such as `city,$`
    // becomes `city $`. ExpectSameAnswers recognizes texts by this final dollar sign.
    Cells columns = Split(Run("zolt columns " + table + " --csv | tail -n +2 | cut -d, -f 1,4").text, '\n');
    for (std::string& column : columns) std::ranges::replace(column, ',', ' ');
    return columns;
  }

  // Takes the output of `zolt rows` as the reference and computes missing values, extremes and
  // distinct texts from it. A saved file, the summary and an aggregation of the table `made` must
  // all agree with them.
  void ExpectSameAnswers(const std::string& rows) const {
    // The file is shown only if saving succeeds, so a failure can't pass because of an older file.
    // Messages are discarded, as they would mix with the rows.
    EXPECT_EQ(Run("zolt save made " + file + " --replace 2> /dev/null && cat " + file).text, rows);
    const Cells lines = Split(rows, '\n'), columns = Columns("made"), names = Split(lines.at(0), ',');
    const Cells summary = Split(Run("zolt summary made --csv").text, '\n');
    const Cells headings = Split(summary.at(0), ',');
    // Looks up one cell of the summary by the name of the column and the heading.
    const auto shown = [&](const std::string& name, const char* heading) {
      // The comma belongs to the search, so that `day` doesn't find the line of `day_f`.
      const auto isIts = [&](const std::string& line) { return line.starts_with(name + ','); };
      const auto line = std::ranges::find_if(summary, isIts);
      const auto place = std::ranges::find(headings, heading) - headings.begin();
      // A column without a line gives a word that equals no expected number. An unknown heading
      // makes at() throw.
      return line == summary.end() ? "nothing" : Split(*line, ',').at(static_cast<std::size_t>(place));
    };
    std::string query, answer;
    for (std::size_t i = 0; i < names.size(); ++i) {
      // Names and formats are paired by position, so both listings must have the same order.
      const bool isText = columns.at(i).ends_with('$');
      Summary facts;
      // Row 0 is the heading. Cells stay text, so the results below are compared digit by digit.
      for (std::size_t row = 1; row < lines.size(); ++row) facts.Add(Split(lines[row], ',').at(i), isText);
      const std::string missing = std::to_string(facts.missing);
      EXPECT_EQ(shown(names[i], "Missing"), missing) << names[i];
      // All statistics go into one query, and `answer` grows in the same order. For a copy of
      // `people` it begins with 1,1,1,2019-12-24,2021-04-01: one missing value each in `city`,
      // `city_f` and `day`, then the extremes of `day`.
      query += " '" + names[i] + ":missing'";
      // Only the first column finds `answer` empty, since a count always has at least one digit.
      answer += (answer.empty() ? "" : ",") + missing;
      if (isText) {
        EXPECT_EQ(shown(names[i], "Distinct"), std::to_string(facts.values.size())) << names[i];
        // Texts have no extremes here, so they must add neither to the query nor to the answer.
        continue;
      }
      // If all values are missing, the extremes are empty and the summary must show empty cells.
      EXPECT_EQ(shown(names[i], "Minimum"), facts.least) << names[i];
      EXPECT_EQ(shown(names[i], "Maximum"), facts.largest) << names[i];
      query += " '" + names[i] + ":min' '" + names[i] + ":max'";
      answer += ',' + facts.least + ',' + facts.largest;
    }
    // Without groups the aggregation returns a single row, which is the last line after the
    // heading.
    EXPECT_EQ(Run("zolt aggregate made" + query + " --csv | tail -1").text, answer + '\n');
  }
};

// The listing must show the percentile with its decimal place, not rounded to 2 or 3.
TEST_F(DerivedTables, NameTheirPercentiles) {
  Run("zolt aggregate people day:p2.5 --by city --into made");
  EXPECT_THAT(Run("zolt columns made").text, testing::HasSubstr("Percentile 2.5 of day"));
}

// Runs each entry of kTables and checks its rows, its columns and then the agreement of all
// readers. Every entry starts with the three source tables only, because the last step removes
// what it made.
TEST_F(DerivedTables, GiveAllReadersTheSameValues) {
  ASSERT_TRUE(kHasModules);
  for (const auto& [command, columns, rows] : kTables) {
    // Adds the command to every failure below, including those in ExpectSameAnswers, which doesn't
    // know it.
    SCOPED_TRACE(command);
    const Answer made = Run(std::string("zolt ") + command);
    // Ends the whole test, so entries after a failing command don't run.
    ASSERT_EQ(made.exitCode, 0) << made.text;
    const std::string found = Run("zolt rows made --csv").text;
    Cells expected = Split(columns, ',');
    if (rows && rows != kAny) {
      // Leaves out the heading, as Columns() checks the names later.
      EXPECT_EQ(found.substr(found.find('\n') + 1), rows);
    }
    if (!rows) {
      const std::string name = Split(command, ' ').at(1);
      const Cells source = Columns(name);
      expected.insert(expected.begin(), source.begin(), source.end());
      // Limits the comparison to the columns of the source: `-f -6` for `people`, `-f -8` for
      // `results`. They must come first and unchanged, in the same order of rows.
      const std::string begin = " --csv | cut -d, -f -" + std::to_string(source.size());
      EXPECT_EQ(Run("zolt rows made" + begin).text, Run("zolt rows " + name + begin).text);
    }
    EXPECT_EQ(Columns("made"), expected);
    ExpectSameAnswers(found);
    // Commands with several steps leave helpers such as `made_terms` and `made_parts`, so
    // everything that starts with MADE goes. The listing has names in capitals.
    Run("for table in $(zolt tables --csv | grep '^MADE' | cut -d, -f 1); do zolt drop $table; done");
  }
}

}  // namespace
}  // namespace zolt
