#include "tests/server/client_program.h"

#include <atomic>
#include <thread>

#include "client/columns.h"
#include "request/action_codes.h"
#include "tables/columns/row_layout.h"
#include "tests/failure.h"
#include "tests/iris.h"
#include "tests/other_user.h"
#include "tests/relay.h"

namespace zolt {
namespace {

TEST_F(ClientProgram, ListsTables) {
  EXPECT_EQ(Run("zolt load " + file + " t").text, "t: 2 rows, 2 columns.\n");
  EXPECT_EQ(Run("zolt count t --where 'n > 1'").text, "1\n");
  EXPECT_THAT(Run("zolt load " + file).text, testing::StartsWith("client_"));
  EXPECT_EQ(Run("zolt drop $(basename " + file + " .csv)").exitCode, 0);
  EXPECT_EQ(Run("zolt load " + file + " one --where 'n > 1'; zolt drop one").text,
            "one: 1 row, 2 columns.\none: dropped.\n");
  EXPECT_EQ(Run("zolt columns t").text,
            "Column  Type    Bytes  Format  Label\n"
            "n       number      8  BEST\n"
            "größe   text        7  $\n");
  EXPECT_EQ(Run("zolt summary t").text,
            "Column  Missing  Minimum  Distribution  Maximum  Median  Mean   Std dev\nn             0        "
            "1  ██                  2     1.5   1.5  0.707107\n\nColumn  Missing  Distinct  Most "
            "frequent\ngröße         1         1  日 本 (1)\n");
  EXPECT_THAT(Run("zolt column t 'id = 1e15 + n'; zolt summary t id").text,
              testing::HasSubstr("1000000000000001  █"));
  EXPECT_EQ(Run("zolt drop t").exitCode, 0);
  // Names may contain terminal control sequences.
  const std::string name = " \"$(printf 'a\\033b')\"";
  EXPECT_EQ(Run("zolt load " + file + name + " > /dev/null 2>&1; zolt info" + name + " | head -1").text,
            "Table          A B\n");
  EXPECT_EQ(Run("zolt drop" + name).exitCode, 0);
  EXPECT_EQ(Run("zolt tables").text, "The server has no tables.\n");
}

TEST_F(ClientProgram, ShowsGroups) {
  Run("printf 'shop,price\\nRome,3\\nOslo,4\\nRome,5\\nRome,3\\n' > " + file + "; zolt load " + file + " t");
  EXPECT_EQ(Run("zolt summary t --by shop").text,
            "shop  Values  Missing  Sum     Mean  Std dev  Minimum  Maximum\n"
            "Oslo       1        0    4  4          .            4        4\n"
            "Rome       3        0   11  3.66667   1.1547        3        5\n");
  EXPECT_EQ(Run("zolt aggregate t price price:min shop:n --by shop").text,
            "shop  price:sum  price:min  shop:n\n"
            "Oslo          4          4       1\n"
            "Rome         11          3       3\n");
  EXPECT_EQ(Run("zolt distinct t --by shop").text,
            "shop  Column  Distinct  Missing\nOslo  shop           1        0\nOslo  price          1        "
            "0\nRome  shop           1        0\nRome  price          2        0\n");
  EXPECT_EQ(Run("zolt top t shop").text,
            "Rank  shop  Rows\n"
            "   1  Rome     3\n"
            "   2  Oslo     1\n");
  EXPECT_EQ(Run("zolt top t shop,price --rank price:mean -n 2").text,
            "Rank  shop  price  price:mean\n"
            "   1  Rome      5           5\n"
            "   2  Oslo      4           4\n");
}

// Output is formatted by several threads, and the widest cells come last.
TEST_F(ClientProgram, AlignsAndSortsManyGroups) {
  Run("(echo g,x; seq 30000 | sed 's/.*/&,1/'; echo 30001,1234567.5) > " + file);
  Run("zolt load " + file + " t");
  std::string expected = "g          x:sum\n", lines = "g,x:sum\n";
  for (int i = 1; i <= 30000; ++i) {
    expected += (std::to_string(i) + "    ").substr(0, 5) + "        1\n";
    lines += std::to_string(i) + ",1\n";
  }
  EXPECT_TRUE(Run("zolt aggregate t x:sum --by g").text == expected + "30001  1234567.5\n");
  EXPECT_TRUE(Run("zolt --csv aggregate t x:sum --by g").text == lines + "30001,1234567.5\n");
}

// Each group has its own range, although all box plots share a scale. Dates aren't plain numbers.
TEST_F(ClientProgram, ShowsTheRangeOfEachGroup) {
  Run("printf 'shop,price,day\\nRome,3,2020-01-31\\nOslo,4,\\nRome,5,2020-02-01\\nOslo,9,2020-02-01\\n' > " +
      file + "; zolt load " + file + " t");
  EXPECT_EQ(Run("zolt boxplot t price --by shop --csv").text,
            "shop,Column,Minimum,Maximum,Median\nOslo,price,4,9,6.5\nRome,price,3,5,4\n");
  EXPECT_EQ(Run("zolt top t day --csv").text, "Rank,day,Rows\n1,2020-02-01,2\n2,2020-01-31,1\n");
  EXPECT_EQ(Run("zolt top t day --csv --where 'missing(day)'").text, "Rank,day,Rows\n");
  EXPECT_EQ(Run("zolt top t day:month --csv").text, "Rank,day,Rows\n1,2020-02,2\n2,2020-01,1\n");
  EXPECT_THAT(Run("zolt aggregate t price:first --by shop").text, testing::HasSubstr("--along"));
}

// Users needn't know whether a column has times to ask for its months.
TEST_F(ClientProgram, GroupsDatesWithTimesByMonth) {
  Run("printf 'at,n\\n2020-01-31 23:59:59,1\\n2020-02-01 00:00:00,2\\n2020-02-29 11:30:00,4\\n' > " + file +
      "; zolt load " + file + " t");
  EXPECT_EQ(Run("zolt aggregate t n --time at:month --csv").text, "at,n:sum\n2020-01,1\n2020-02,6\n");
  EXPECT_EQ(Run("zolt aggregate t n --time at:month --window year --running").text,
            "at       n:sum\n2020-01      1  │\n2020-02      7  ╰──────────────╮\n");
  for (const std::string steps : {"minute", "minute7", "second", "hour6", "day", "month", "year5"}) {
    EXPECT_THAT(Run("zolt aggregate t n --time at:" + steps +
                    " --running --csv --where 'n < 4' | tail -1 | cut -d, -f 2")
                    .text,
                "3\n")
        << steps;
  }
}

// For dates in the distant future. Result columns have the requested names.
TEST_F(ClientProgram, ComputesRunningTotalsForDistantDates) {
  Run("printf 'until,n\\n1999-01-31,10\\n2020-02-01,20\\n9999-12-31,5\\n' > " + file + "; zolt load " + file +
      " t");
  EXPECT_EQ(Run("zolt aggregate t n --time until:year --running --csv | tail -1").text, "9999,35\n");
  EXPECT_THAT(Run("zolt aggregate t n --time until:day --running 2>&1").text,
              testing::StartsWith("There are 2922273 steps"));
  Run("(echo until,n; seq -f '2020-01-02,%g' 40000; echo 9999-12-31,1) > " + file + "; zolt load " + file +
      " days");
  EXPECT_THAT(Run("zolt aggregate days n --time until:day --running 2>&1").text,
              testing::StartsWith("There are 2914632 steps"));
  // Each group would have the months until then.
  Run("(echo until,n; seq -f '2020-01-02,%g' 20; echo 9999-12-31,1) > " + file + "; zolt load " + file +
      " months");
  EXPECT_THAT(Run("zolt aggregate months n --by n --time until:month --gaps 2>&1").text,
              testing::StartsWith("There are 95760 steps"));
  EXPECT_EQ(Run("zolt aggregate t n:p50 n:max n --by until:year --into u 2>/dev/null;"
                "zolt rows u --csv | head -1 | cut -d, -f 3-")
                .text,
            "n_p50,n_max,n_sum\n");
}

TEST_F(ClientProgram, KeepsFractionsOfSeconds) {
  const std::string rows =
      "at,n\n2020-01-31T23:59:59.250,1\n2020-02-01T00:00:00.000,2\n2020-02-01T00:00:00.007,4\n";
  std::ofstream(file) << rows;
  Run("zolt load " + file + " t");
  EXPECT_EQ(Run("zolt rows t --csv").text, rows);
  EXPECT_EQ(Run("zolt count t --by at --csv | wc -l").text, "4\n");
  EXPECT_EQ(Run("zolt count t --where \"at > '2020-02-01 00:00:00.005'\"").text, "1\n");
}

// A saved model must not reveal its data to users who may not read the table, in whichever form it is saved,
// nor by predictions for tables that they may read.
TEST_F(ClientProgram, LimitsSavedModelsToReadersOfTheirTables) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
  Run("printf 'n,y\\n1,1\\n3,2\\n2,4\\n5,5\\n' > " + file + "; zolt load " + file + " open");
  Run("umask 077; zolt load " + file + " secret");
  const std::string saved = file + ".zolt";
  for (const std::string table : {"open", "secret"}) {
    for (const std::string model :
         {"fit @ 'y = n'", "tree @ y n", "forest @ y n --trees 2", "network @ 'y = n'"}) {
      std::string command = "zolt " + model + " --model m";
      command.replace(command.find('@'), 1, table);
      EXPECT_EQ(Run(command).exitCode, 0) << command;
      EXPECT_EQ(Run("zolt save m " + saved + " --replace && zolt load " + saved + " again").exitCode, 0);
      for (const std::string known : {"m", "again"}) {
        EXPECT_EQ(Run("zolt predict open " + known + " --into by_" + known).exitCode, 0) << command;
      }
      for (const std::string made : {"M", "AGAIN", "BY_M", "BY_AGAIN"}) {
        Status status;
        StartAsUser(kOtherUser, [&] {
          status = StatusOfRequest([&] { (void)AskNumRows(address, {made}); });
        }).join();
        EXPECT_EQ(status, table == "open" ? Status() : ZOLT_E_NOT_AUTHORIZED) << command << ": " << made;
        EXPECT_EQ(Run("zolt drop " + made).exitCode, 0) << command;
      }
    }
  }
  std::filesystem::remove(saved);
}

// If there are no rows, no table is created or replaced.
TEST_F(ClientProgram, FitsNoModelWithoutRows) {
  Run("printf 'n,y,g\\n1,1,a\\n3,2,b\\n' > " + file + "; zolt load " + file + " t");
  for (const char* const more :
       {"", "--by g", "--model m", "--into m", "--residuals m", "--results m --by g"}) {
    const Answer answer = Run(std::string("zolt fit t 'y = n' --where 'n > 5' ") + more);
    EXPECT_EQ(answer.exitCode, 1) << more;
    EXPECT_EQ(answer.text, "No row has a value in all of \"y\", \"n\".\n") << more;
  }
  EXPECT_EQ(AskTables(address).size(), 1u);
}

// A computed column only matters to models that use it, and only if the other table lacks it.
TEST_F(ClientProgram, ReservesTheSameRowsForTheSameSeed) {
  Run("(echo x,y; for i in $(seq 99); do echo $i,$((i * i % 17)); done) > " + file + "; zolt load " + file +
      " t");
  const auto fit = [&](const std::string& seed) {
    return Run("zolt fit t y = x --csv --show fit --hold-out 0.3" + seed).text;
  };
  EXPECT_THAT(fit(""), testing::HasSubstr("\nMean squared error in validation,"));
  EXPECT_EQ(fit(""), fit(" --seed 1"));
  EXPECT_NE(fit(""), fit(" --seed 2"));
}

TEST_F(ClientProgram, ReportsTheErrorOfNumericPredictions) {
  Run("printf 'y,p,kind,kind_predicted\n1,2,a,a\n4,3,b,a\n' > " + file + "; zolt load " + file + " t");
  EXPECT_EQ(Run("zolt assess t y = p --bins 2").text,
            "error\nPrediction  Root mean squared error\np                                 "
            "1\n\nbins\nPrediction  Depth, %  Rows  Predicted  Actual\np                 50     1          3 "
            "      4\np                100     1          2       1\n");
  EXPECT_EQ(Run("zolt assess t y = p --csv --show error").text, "Prediction,Root mean squared error\np,1\n");
  EXPECT_THAT(Run("zolt assess t y = p --csv").text,
              testing::StartsWith("Prediction,\"Depth, %\",Lowest prediction,Rows,Predicted,"));
  EXPECT_THAT(Run("zolt assess t kind = p --event a --csv 2> /dev/null").text,
              testing::StartsWith("Prediction,Event,Cut-off,True positives,"));
  EXPECT_THAT(Run("zolt assess t kind = kind_predicted").text, testing::HasSubstr("use 'zolt crosstab'."));
  EXPECT_THAT(Run("zolt assess t kind = p").text, testing::HasSubstr("Name it with --event."));
}

TEST_F(ClientProgram, PredictsWithoutTheInputsOfOtherFormulas) {
  Run("printf 'n,x,y\\n1,1,1\\n3,2,2\\n2,4,4\\n5,5,5\\n' > " + file + "; zolt load " + file + " t");
  for (const char* const formula : {"a = n * 2", "model = n + 1", "twice = x * 2"}) {
    EXPECT_EQ(Run("zolt column t '" + std::string(formula) + "'").exitCode, 0) << formula;
  }
  EXPECT_EQ(Run("zolt fit t 'y = twice' --model m").exitCode, 0);
  const std::string known = Run("zolt predict t m --keep x --csv").text;
  EXPECT_THAT(known, testing::StartsWith("x,y_predicted\n1,1"));
  Run("zolt copy t --keep x --into less");
  EXPECT_EQ(Run("zolt predict less m --csv").text, known);
}

TEST_F(ClientProgram, PredictsColumnsOfAnyName) {
  Run("printf 'n,how much,of kind\\n1,1,a\\n3,2,b\\n2,4,b\\n5,5,a\\n' > " + file + "; zolt load " + file +
      " t");
  for (const std::string target : {"how much", "of kind"}) {
    for (const std::string model : {"tree t '@' n", "forest t '@' n --trees 2", "network t \"'@' = n\""}) {
      std::string command = "zolt " + model + " --into made";
      command.replace(command.find('@'), 1, target);
      EXPECT_EQ(Run(command).exitCode, 0) << command;
      EXPECT_THAT(Run("zolt rows made --csv").text, testing::HasSubstr(',' + target + "_predicted"))
          << command;
      Run("zolt drop made");
    }
  }
}

// Quotes in names are doubled unless the name is in other quotes.
TEST_F(ClientProgram, AcceptsNamesWithQuotesInModels) {
  Run("printf \"it's,y\\n1,2\\n2,4\\n4,7\\n\" > " + file + "; zolt load " + file + " t");
  const Answer expected = Run("zolt fit t \"y = \\\"it's\\\"\" --csv");
  EXPECT_THAT(expected.text, testing::HasSubstr("it's"));
  EXPECT_EQ(Run("zolt fit t \"y = 'it''s'n\" --csv").text, expected.text);
}

// Rows with missing input columns can't be scored.
TEST_F(ClientProgram, ScoresOnlyTablesWithTheColumnsOfTheModel) {
  Run("printf 'unit price,n,y\\n1,1,1\\n2,3,2\\n3,2,4\\n4,5,5\\n' > " + file + "; zolt load " + file + " t");
  Run("printf 'n,unit price\\n1,2\\n' > " + file + "; zolt load " + file + " turned");
  Run("printf 'n\\n1\\n' > " + file + "; zolt load " + file + " less");
  for (const char* const model :
       {"\"y = 'unit price'n n\"", "y = \"'unit price'n\" n", "y = 'unit price' n"}) {
    EXPECT_EQ(Run(std::string("zolt fit t ") + model + " --model m; zolt drop m").exitCode, 0) << model;
  }
  EXPECT_EQ(Run("zolt column t \"'in total'n = 'unit price'n * n\" 2> /dev/null; zolt rows t 'in total' "
                "--rows 1 --csv")
                .text,
            "in total\n1\n");
  EXPECT_EQ(Run("zolt fit t \"y = 'unit price'n n\" --model m").exitCode, 0);
  EXPECT_EQ(Run("zolt predict turned m --csv").exitCode, 0);
  const auto failed = Run("zolt predict less m");
  EXPECT_NE(failed.exitCode, 0);
  EXPECT_THAT(failed.text, testing::HasSubstr("unit price"));
}

TEST_F(ClientProgram, TreatsEventsOutOfTrialsAsBinary) {
  Run("printf 'x,n,of\\n1,2,10\\n2,4,9\\n3,7,10\\n4,7,8\\n' > " + file + "; zolt load " + file + " t");
  const std::string model = "zolt fit t 'n = x' --trials of --csv";
  EXPECT_THAT(Run(model).text, testing::HasSubstr("\nx,x,1.107"));
  EXPECT_EQ(Run(model + " --distribution binary").text, Run(model).text);
}

// The requested table must come first, for programs that read the output.
TEST_F(ClientProgram, AcceptsModelsInSeveralForms) {
  Run("(echo x,z,y; for i in 1 2 3 4 5 6 7 8 9; do echo $i,$((i * i % 7)),$((3 + i * i)); done) > " + file +
      "; zolt load " + file + " t");
  const std::string effects = " --csv | tail -n +3 | cut -d, -f 1 | tr '\\n' ' '";
  const std::pair<const char*, const char*> cases[] = {
      {"y = x z", "x z "},       {"y x z", "x z "},     {"y ~ x + z", "x z "},      {"y = x*z", "x z x*z "},
      {"y = x*z - x", "z x*z "}, {"y = x*x", "x x*x "}, {"y = z x*z z", "z x x*z "}};
  for (const auto& [model, found] : cases) {
    EXPECT_EQ(Run("zolt fit t '" + std::string(model) + "'" + effects).text, found) << model;
  }
  EXPECT_EQ(Run("zolt fit t y = x z" + effects).text, "x z ");
  EXPECT_THAT(Run("zolt fit t 'y = x*x - x'").text,
              testing::StartsWith("y = 3 + 1 x*x\n\nestimates\nEffect "));
  const std::string straight = Run("zolt fit t y = x --no-intercept").text;
  for (const std::string model : {"y = x - 1", "y~x-1", "y ~ -1 + x", "y = x+0", "y ~ 0 + x"})
    EXPECT_EQ(Run("zolt fit t '" + model + "'").text, straight) << model;
  const std::string tree = Run("zolt tree t y = x --csv").text;
  EXPECT_EQ(Run("zolt tree t y x --csv").text, tree);
  EXPECT_EQ(Run("zolt tree t 'y = x*z'").exitCode, 2);
}

TEST_F(ClientProgram, ShowsWhichModelItHasFitted) {
  Run("printf 'x,n\\n1,2\\n2,4\\n3,5\\n4,9\\n' > " + file + "; zolt load " + file + " t");
  EXPECT_THAT(Run("zolt fit t 'n = x' --distribution poisson").text,
              testing::ContainsRegex("Distribution +Poisson\nLink function +Log\n"));
  EXPECT_EQ(
      Run("zolt fit t 'n = x' --distribution poisson --show model --csv").text,
      "Description,Value\nSource table,T\nResponse variable,n\nDistribution,Poisson\nLink function,Log\n");
  EXPECT_EQ(Run("zolt fit t 'n = x' --show model --csv").text,
            "Description,Value\nSource table,T\nResponse variable,n\n");
}

TEST_F(ClientProgram, AcceptsCommasInAllLists) {
  Run("(echo n; seq 1 20) > " + file + "; zolt load " + file + " t");
  EXPECT_EQ(Run("zolt transform t n --outliers winsor --at 10,90 --prefix w --into u > /dev/null 2>&1; "
                "zolt aggregate u w_n:min w_n:max --csv")
                .text,
            "w_n:min,w_n:max\n2.5,18.5\n");
}

// Forecast tables truncate column names.
TEST_F(ClientProgram, ForecastsColumnsOfGroupsUnderTheirOwnNames) {
  Run("(echo g,t,income in thousands of euro,income in thousands of pounds; for i in 1 2 3 4 5 6; do "
      "echo a,$i,$i,7; done) > " +
      file + "; zolt load " + file + " t");
  EXPECT_EQ(Run("zolt forecast t 'income in thousands of euro' 'income in thousands of pounds' --time t "
                "--ahead 1 --by g --csv | cut -d, -f 1-3,6")
                .text,
            "g,t,income in thousands of euro_predicted,income in thousands of pounds_predicted\na,7,7,7\n");
}

TEST_F(ClientProgram, TellsWhichGroupsHaveNoRecentRows) {
  Run("(echo month,town,price; for i in 01 02 03 04 05 06 07 08 09; do echo 2023-$i,Leeds,3; [ $i -gt 06 ] "
      "|| "
      "echo 2023-$i,Hull,2; done; echo 2023-02,York,1) > " +
      file + "; zolt load " + file + " t");
  const std::string forecast = "zolt forecast t price --time month:month --ahead 1 --by town --csv";
  EXPECT_EQ(Run(forecast + " 2> /dev/null | cut -d, -f 1-3").text,
            "town,month,price_predicted\nHull,2023-07,2\nLeeds,2023-10,3\nYork,2023-03,1\n");
  EXPECT_THAT(Run(forecast + " 2>&1 > /dev/null").text,
              testing::StartsWith("Groups without recent rows: 2, the latest until 2023-06. "));
  EXPECT_EQ(Run(forecast + " --where \"town = 'Leeds'\" 2>&1 > /dev/null").text, "");
}

// A day without rows has no sum, but the commands in the message make it 0, also if its name is shortened.
TEST_F(ClientProgram, ExplainsHowToForecastSumsOfZero) {
  const std::string name = "net units of all shops in town", sum = "net units of all shops in town_s";
  Run("(echo day,shop," + name +
      "; for i in 01 02 03 07 09 10 15 16 17; do echo 2024-01-$i,a,4; echo "
      "2024-01-$i,b,4; "
      "done) > " +
      file + "; zolt load " + file + " t");
  for (const std::string by : {"", " --by shop"}) {
    const std::string forecast = " --time day --ahead 1" + by + " --csv 2>&1 > /dev/null";
    const std::string advice =
        Run("zolt forecast t '" + name + ":sum' --where \"shop in ('a' 'b')\"" + forecast).text;
    EXPECT_THAT(advice, testing::StartsWith(name + " has no values in some periods")) << by;
    const std::string commands = advice.substr(advice.find('\n') + 1);
    EXPECT_EQ(Run("(" + commands + ") > /dev/null 2>&1; echo $?").text, "0\n") << commands;
    EXPECT_EQ(Run("zolt count filled --where \"'" + sum + "'n = 0\" --csv | tail -1").text,
              by.empty() ? "8\n" : "16\n");
    EXPECT_EQ(Run("zolt forecast filled '" + sum + ":sum'" + forecast).text, "");
    EXPECT_THAT(Run("zolt forecast t '" + name + ":sum' --where \"shop = 'b'\"" + forecast).text,
                testing::ContainsRegex("--into filled_2\nzolt update filled_2 .*\nzolt forecast filled_2 "));
    EXPECT_EQ(Run("zolt forecast t '" + name + ":n'" + forecast + "; zolt drop filled 2> /dev/null").text,
              "");
  }
  for (const std::string time : {"2024-01-01 10:00:", "2024-01-", ""}) {
    Run("(echo at,n; for i in 11 14 17 23 26; do echo '" + time + "'$i,4; done) > " + file +
        "; zolt load --replace " + file + " t");
    const std::string advice = Run("zolt forecast t n:sum --time at --ahead 1 --csv 2>&1 > /dev/null").text;
    EXPECT_THAT(advice, testing::StartsWith("n has no values in some periods")) << time;
    const std::string commands = advice.substr(advice.find('\n') + 1);
    EXPECT_EQ(Run("(echo \"" + commands + "\" | sed s/WIDTH/3/ | sh) > /dev/null 2>&1; echo $?").text, "0\n")
        << commands;
    EXPECT_EQ(Run("zolt count filled --where 'n_sum = 0' --csv | tail -1; zolt drop filled").text,
              "1\nfilled: dropped.\n");
  }
}

// The condition in the message can be pasted, and leaves out exactly the period that it names.
TEST_F(ClientProgram, ExplainsUnusualLastValues) {
  std::ofstream csv(file);
  csv << "day,at,\"it's a \"\"$day\"\"\",step,shop,n\n";
  for (int i = 0; i < 20; ++i) {
    const std::string month = std::to_string(100 + i % 12 + 1).substr(1),
                      hour = std::to_string(100 + i).substr(1);
    const std::string day = std::to_string(2023 + i / 12) + '-' + month + "-05";
    for (const std::string shop : {"a", "b"}) {
      csv << day << ",2024-01-01 " << hour << ":30:00," << day << ',' << 0.1 * i << ',' << shop << ','
          << (i < 19        ? 100 + i * i % 7
              : shop == "a" ? 3
                            : 5)
          << '\n';
    }
  }
  csv.close();
  Run("zolt load " + file + " t");
  const struct {
    std::string options, message, where, next;
  } kCases[] = {
      {"--time day:month", "The last value of n:mean, 4 in 2024-08, is unusual", "day < '2024-08-01'",
       "2024-08"},
      {"--time at", "4 in 2024-01-01T19:30:00, is unusual", "at < '2024-01-01T19:30:00'",
       "2024-01-01T19:30:00"},
      {"--time step", "4 in period 1.9, is unusual", "step < 1.9", "1.9"},
      {R"(--time "it's a \"\$day\"")", "4 in 2024-08-05, is unusual", "'it''s a \"$day\"'n < '2024-08-05'",
       "2024-08-05"},
      {"--time day:month --where \"day > '2022-01-01' or n = 1\"", "in 2024-08, is unusual",
       "(day > '2022-01-01' or n = 1) and day < '2024-08-01'", "2024-08"},
      {"--time day:month --by shop", "The last value is unusual in 2 groups", "day < '2024-08-01'",
       "2024-08"},
  };
  for (const auto& [options, message, where, next] : kCases) {
    const std::string forecast = "zolt forecast t n --ahead 1 --csv " + options;
    const std::string advice = Run(forecast + " 2>&1 > /dev/null").text;
    EXPECT_THAT(advice, testing::HasSubstr(message));
    const std::string pasted = advice.substr(std::min(advice.find("--where"), advice.size()));
    EXPECT_EQ(Run("printf %s " + pasted).text, "--where" + where) << options;
    const std::string last = Run(forecast.substr(0, forecast.find(" --where")) + ' ' + pasted).text;
    EXPECT_THAT(last, testing::ContainsRegex("(\n|,)" + next + ",[^\n]*\n(n has less than two days|$)"))
        << options;
    EXPECT_THAT(last, testing::Not(testing::HasSubstr("unusual"))) << options;
  }
  // Replies to other clients, and those of previous servers, don't say which values are unusual.
  const Relay previous = ForOtherClients(address);
  for (const std::string options : {"--time day:month", "--time day:month --by shop"}) {
    const Answer answer =
        Run("zolt forecast t n --csv --port " + std::to_string(previous.address.port) + ' ' + options);
    EXPECT_EQ(answer.exitCode, 0) << answer.text;
    EXPECT_THAT(answer.text, testing::Not(testing::HasSubstr("unusual")));
  }
  // A month is over if another shop has later rows.
  const std::string ofOne = Run("zolt update t 'n = 100; day = day + 31' --where 'n = 5'; "
                                "zolt forecast t n --time day:month --by shop 2>&1 > /dev/null")
                                .text;
  EXPECT_THAT(ofOne, testing::HasSubstr("The last value is unusual in 1 group and"));
  EXPECT_THAT(ofOne, testing::Not(testing::HasSubstr("--where")));
}

TEST_F(ClientProgram, TellsWhichTimesForecastsOmit) {
  Run("(echo date,shop,x; echo 1900-01-01,a,5; for y in 2021 2022 2023; do for m in 01 04 07 10; do "
      "echo $y-$m-09,a,$y$m; done; done) > " +
      file + "; zolt load " + file + " t");
  for (const auto& [by, where] : {std::pair("", ""), {" --by shop", " in 1 group"}}) {
    const std::string forecast = std::string("zolt forecast t x --time date:quarter --csv") + by;
    EXPECT_EQ(Run(forecast + " 2>&1 > /dev/null").text,
              std::string("Omitted") + where + ": times that are far from all others, such as 1900Q1.\n");
    EXPECT_EQ(Run(forecast + " 2> /dev/null").text, Run(forecast + " --where 'date > 2020-01-01'").text);
  }
}

TEST_F(ClientProgram, ForecastsCountsOfDates) {
  Run("(echo day; for i in 01 02 02 05; do echo 2024-01-$i; done) > " + file + "; zolt load " + file + " t");
  EXPECT_EQ(Run("zolt forecast t day:n --time day:day --csv | cut -d, -f 1,2 | sed '1d;6q'").text,
            "2024-01-01,1\n2024-01-02,2\n2024-01-03,0\n2024-01-04,0\n2024-01-05,1\n");
}

TEST_F(ClientProgram, ExplainsForecastsWithoutValues) {
  Run("(echo t,x; for d in 1 2 3 4 5; do for h in 08 09 10 11 12; do for m in 00 15 30 45; do "
      "echo 2024-01-0$d $h:$m:00,$d$h; done; done; done) > " +
      file + "; zolt load " + file + " t");
  EXPECT_THAT(Run("zolt forecast t x --time t --ahead 6 2>&1 > /dev/null").text,
              testing::StartsWith("x never has values at the times of the next periods"));
  EXPECT_THAT(Run("zolt forecast t x --time t --ahead 80 2>&1").text,
              testing::HasSubstr("\n2024-01-06T08:00:00  "));
}

// A single row at another time prevents that hours are recognized.
TEST_F(ClientProgram, ExplainsHowToFindSeasons) {
  Run("(echo t,x,g; echo 2023-12-31 22:17,122,a; for d in 1 2 3; do for h in $(seq -w 0 23); do "
      "echo 2024-01-0$d $h:00,1$h,a; done; done) > " +
      file + "; zolt load " + file + " t");
  for (const std::string by : {"", " --by g"}) {
    const std::string forecast = "zolt forecast t x --csv 2>&1 > /dev/null" + by + " --time ";
    EXPECT_EQ(Run(forecast + "t").text,
              "No season can be found at these times. To forecast hours, write: --time t:hour\n");
    EXPECT_EQ(Run(forecast + "t:hour").text, "");
    EXPECT_EQ(Run(forecast + "t --where \"t < '2024-01-02'\"").text, "");
  }
}

// Such temperatures may fall below 0, and the hours of a day may differ.
TEST_F(ClientProgram, ExplainsWhyForecastsAreZeroOrFlat) {
  Run("(echo t,x,g; for d in 11 12 13 14 15 16 17 18 19; do echo 2024-11-$d,$((20 - d)),a; done) > " + file +
      "; zolt load " + file +
      " days; (echo t,x,g; for h in $(seq -w 0 23); do echo 2024-01-01 $h:00,1$h.5,a; "
      "done) > " +
      file + "; zolt load " + file + " hours");
  Run("(echo t,x,g; for y in 1 2 3; do for m in $(seq -w 12); do "
      "echo 202$y-$m-01,$((y * 100 + 1$m > 409 ? 0 : 90 + 1$m % 7)),a; done; done) > " +
      file + "; zolt load " + file + " months");
  for (const std::string by : {"", " --by g"}) {
    const std::string subject = by.empty() ? "x has " : "1 group has ";
    const std::string options = " x --time t --csv" + by + " 2>&1 > /dev/null";
    EXPECT_EQ(Run("zolt forecast days" + options).text,
              subject + "only whole numbers from 0 on, so the forecast doesn't fall below 0.\n");
    EXPECT_EQ(Run("zolt forecast days" + options + " --where \"t < '2024-11-15'\"").text, "");
    EXPECT_EQ(
        Run("zolt forecast hours" + options).text,
        subject + "less than two days of values, too few to show a daily season, so the forecast is flat.\n");
    EXPECT_EQ(Run("zolt forecast months" + options).text,
              subject +
                  "much lower values at the end than before, and the forecast assumes that this lasts. "
                  "If it doesn't, leave these periods out with --where.\n");
    EXPECT_EQ(Run("zolt forecast months" + options + " --where \"t < '2023-10-01'\"").text, "");
  }
}

TEST_F(ClientProgram, KeepsTheRowsOfClusters) {
  Run("(echo id,x; seq 1 9 | sed 's/.*/r&,&/'; seq 101 109 | sed 's/.*/r&,&/') > " + file + "; zolt load " +
      file + " t");
  Run("zolt cluster t x --clusters 2 --into c; zolt cluster c x --clusters 2 --into d --keep id");
  EXPECT_EQ(Run("zolt columns c --csv | cut -d, -f 1").text, "Column\nid\nx\n_ClusterID_\n");
  EXPECT_EQ(Run("zolt columns d --csv | cut -d, -f 1").text, "Column\nid\nx\n_ClusterID_\n");
  EXPECT_EQ(Run("zolt distinct c _ClusterID_ --where 'x > 50' --csv | tail -1").text, "_ClusterID_,1,0\n");
}

// The first two hundredths of the range contain two of the positions where the class changes.
TEST_F(ClientProgram, BinsSkewedColumnsByClass) {
  Run("(echo x,r; for i in $(seq 1 399); do echo $((i*i*i*i*i*i)),$((i/100%2)); done) > " + file +
      "; zolt load " + file + " t");
  EXPECT_THAT(Run("zolt transform t x --cut mdlp --target r --event 1 --csv").text,
              testing::HasSubstr("\nx,4,"));
}

TEST_F(ClientProgram, BinsByKnownTargetsOnly) {
  Run("printf 'x,r,id\\n1,a,7\\n1,b,6\\n1,,5\\n2,a,4\\n2,a,3\\n2,b,2\\n' > " + file + "; zolt load " + file +
      " t");
  EXPECT_THAT(
      Run("zolt transform t x --bins 2 --target r --event a --into u --csv 2> /dev/null | tail -1").text,
      testing::MatchesRegex("x,2,0.2202926.*,-0.1666666.*,0.1388888.*,0.7093881.*,_TRAN1_x\n"));
  EXPECT_EQ(Run("zolt rows u --csv --rows 1").text, "x,r,id,_TRAN1_x\n1,a,7,1\n");
  EXPECT_EQ(Run("zolt transform u x --bins 2 --target r --event a --csv | tail -1").text,
            Run("zolt transform t x --bins 2 --target r --event a --csv | tail -1").text);
  Run("zolt transform t x --bins 2 --into v --keep id");
  EXPECT_EQ(Run("zolt rows v --csv --rows 1").text, "id,x,_TRAN1_x\n7,1,1\n");
  for (const std::string options : {"--event c --target r --into w", "--at 90,10 --outliers trim --into w",
                                    "--cut mdlp --target r --weight id --into w"}) {
    const Answer answer = Run("zolt transform t x " + options);
    EXPECT_NE(answer.exitCode, 0) << answer.text;
    EXPECT_THAT(answer.text, testing::StartsWith(options.substr(0, options.find(' '))));
  }
  EXPECT_EQ(AskTables(address).size(), 3);
}

TEST_F(ClientProgram, CountsAllValuesInIntervals) {
  Run("printf 'one,few,ratings\\n-0.46497,0.1,1\\n,0.3,2\\n,0.9,\\n' > " + file + "; zolt load " + file +
      " t");
  const std::string ask = "zolt histogram t ";
  EXPECT_EQ(Run(ask + "one --bins 2 --csv | cut -d, -f 2,3").text, "To,Rows\n-0.46497,1\n");
  EXPECT_EQ(Run(ask + "few --csv").text,
            "From,To,Rows\n0.1,0.2,1\n0.2,0.4,1\n0.4,0.6,0\n0.6,0.8,0\n0.8,0.9,1\n");
  EXPECT_EQ(Run(ask + "ratings --csv").text, "From,To,Rows\n1,1,1\n2,2,1\n");
}

TEST_F(ClientProgram, TellsHowToListThePairsOfLargeCrossTables) {
  Run("(echo a,b; for i in $(seq 1001); do echo x$i,y$i; done) > " + file + "; zolt load " + file + " t");
  const Answer answer = Run("zolt crosstab t a b --csv | wc -l");
  EXPECT_THAT(answer.text,
              testing::HasSubstr("The table has 1001 rows and 1001 columns. To list only the pairs"));
  EXPECT_THAT(answer.text, testing::HasSubstr("1002\n"));
}

TEST_F(ClientProgram, ExplainsAcceptedFormats) {
  Run("printf 'n,body\\n1,good\\n' > " + file + "; zolt load " + file + " t");
  EXPECT_EQ(Run("zolt text t body --language German").exitCode, 0);
  EXPECT_THAT(Run("zolt text t body --language latin").text, testing::HasSubstr("latin"));
  EXPECT_THAT(Run("zolt text t n").text, testing::StartsWith("Column \"n\" contains numbers"));
}

TEST_F(ClientProgram, RefusesInvalidPatternOptions) {
  Run("zolt load " + file + " t");
  for (const std::string tree : {"tree", "forest"}) {
    EXPECT_EQ(Run("zolt " + tree + " t nobody").text, "There is no column nobody.\n") << tree;
  }
  for (const std::string request : {"--confidence 50", "--support -1", "--size 1"}) {
    EXPECT_EQ(Run("zolt rules t --basket n --item n " + request).exitCode, 2) << request;
  }
}

TEST_F(ClientProgram, KeepsEarlierPredictions) {
  Run("(echo x,y; seq 12 | sed 's/.*/&,&/') > " + file + "; zolt load " + file + " t");
  for (const std::string model : {"fit t 'y = x'", "tree t y x"}) {
    Run("zolt " + model + " --model m --into u");
    EXPECT_EQ(Run("zolt predict u m --csv | head -2").text,
              "The new column is called y_predicted_2, because there is already a column "
              "y_predicted.\nx,y,y_predicted,y_predicted_2\n1,1,1,1\n")
        << model;
    Run("zolt drop m; zolt drop u");
  }
}

TEST_F(ClientProgram, GrowsTreesThatPredictDates) {
  Run("(echo x,day; for i in 1 2 3 4; do echo $i,2020-01-0$i; echo $i,2020-01-0$i; done) > " + file +
      "; zolt load " + file + " t");
  EXPECT_EQ(Run("zolt tree t day = x --number --depth 2 --csv | cut -d, -f 4,5").text,
            "Rows,Predicted\n8,2020-01-02\n4,2020-01-03\n4,2020-01-01\n");
  EXPECT_EQ(Run("zolt tree t day x --where 'x > 4'").text, "No rows\n");
}

// The user's stop list is added to the default one.
TEST_F(ClientProgram, ExcludesWordsOfBothStopLists) {
  Run("printf 'n,body\\n1,The ship and the crew\\n' > " + file + "; zolt load " + file + " t");
  Run("printf 'Term\\nCrew\\n' > " + file + "; zolt load " + file + " own");
  const std::string ask = "zolt text t body --support 1 --csv --without own";
  EXPECT_EQ(Run(ask + " | cut -d, -f 1").text, "Term\nship\n");
  EXPECT_EQ(Run(ask + " --all-words | cut -d, -f 1").text, "Term\nand\nship\nthe\n");
  Run("printf 'n,body\n1,Das Boot und der Wind\n' > " + file + "; zolt load " + file + " g");
  EXPECT_EQ(Run("zolt text g body --support 1 --csv --language german | cut -d, -f 1").text,
            "Term\nboot\nwind\n");
}

TEST_F(ClientProgram, CopiesTablesWithAndWithoutCompression) {
  Run("zolt load --compress " + file +
      " t; zolt copy t --into plain; zolt copy plain --compress --into packed");
  for (const std::string name : {"plain", "packed"}) {
    EXPECT_EQ(Run("zolt rows " + name + " --csv").text, Run("zolt rows t --csv").text) << name;
  }
  EXPECT_EQ(Run("zolt copy t --into few --keep n --where 'n > 1'; zolt rows few --csv").text,
            "few: 1 row, 1 column.\nn\n2\n");
}

// A computed column by which a copy is partitioned or sorted becomes a stored one.
TEST_F(ClientProgram, PartitionsByComputedColumns) {
  Run("printf 'a,b\n3,x\n1,y\n2,x\n' > " + file + "; zolt load " + file +
      " t; zolt column t 'f = a * 2'; zolt column t 'g = f + 1'; zolt column t 'h = upper(b)'");
  const std::string rows = "a,b,f,g,h\n1,y,2,3,Y\n2,x,4,5,X\n3,x,6,7,X\n";
  const std::pair<const char*, const char*> cases[] = {
      {"--by f", "f"}, {"--by H --order -F", "f,h"}, {"--by a --order g", "g"},  {"--by b --order a,h", "h"},
      {"--by a", ""},  {"--by h,g,f", "f,g,h"},      {"--by g --compress", "g"},
  };
  for (const auto& [options, stored] : cases) {
    Run("zolt copy t --into u --replace " + std::string(options));
    EXPECT_EQ(Run("zolt rows u a b f g h --order a --csv").text, rows) << options;
    std::string found;
    for (const ColumnInfo& column : AskColumnInfo(address, "u")) {
      const std::string name = ToUtf8(FieldText(column.record.name));
      if (name > "b" && column.record.offset >= 0) found += (found.empty() ? "" : ",") + name;
    }
    EXPECT_EQ(found, stored) << options;
  }
  EXPECT_EQ(
      Run("zolt copy t --by f --where 'g > 3' --into t --replace; zolt rows t a g --order a --csv").text,
      "t: 2 rows, 5 columns.\na,g\n2,5\n3,7\n");
}

// The new formula is combined with the old one only if it uses the old values.
TEST_F(ClientProgram, ReplacesComputedColumns) {
  Run("printf 'region,day,n\nfar,2020-01-31,1\nnear,2020-02-01,20\n' > " + file + "; zolt load " + file +
      " t");
  const struct {
    std::string old, formula, values;
  } cases[] = {
      {"f = n * 2", "f = f * 2", "4\n80\n"},
      {"f = n * 2", "f = left(region)", "far\nnear\n"},
      {"f = n * 2", "f = 'off'", "off\noff\n"},
      {"f = n * 2", "if n > 9 then f = region; else f = 'f'", "f\nnear\n"},
      {"f = region", "f = n", "1\n20\n"},
      {"f = region", "f = 'rather far'", "rather far\nrather far\n"},
      {"f = day", "f = region", "far\nnear\n"},
      {"f = day", "f = f + 1", "2020-02-01\n2020-02-02\n"},
      {"f = day", "if f > '2020-01-31' then f = . --only f", "2020-01-31\n\"\"\n"},
  };
  for (const auto& [old, formula, values] : cases) {
    const std::size_t end = std::min(formula.find(" --only"), formula.size());
    Run("zolt columns t --drop f; zolt columns t '" + old + "'");
    Run("zolt columns t \"" + formula.substr(0, end) + '"' + formula.substr(end) + " --replace");
    EXPECT_EQ(Run("zolt rows t f --csv").text, "f\n" + values) << formula;
  }
  Run("zolt columns t --drop f; zolt columns t 'f = n'");
  const Answer refused = Run("zolt columns t 'f = f || region' --replace");
  EXPECT_EQ(refused.exitCode, 1);
  EXPECT_THAT(refused.text, testing::HasSubstr("turns numbers into texts"));
  EXPECT_EQ(Run("zolt rows t f --csv").text, "f\n1\n20\n");
  // Another client may have dropped the old formula.
  EXPECT_THAT(Run("zolt columns t 'g = g + 1' --replace").text, testing::StartsWith("There is no column g."));
  Run("zolt columns t 'if n > 1 then h = n; h = h + 1' --only h --replace");
  EXPECT_EQ(Run("zolt rows t h --csv").text, "h\n\"\"\n21\n");
  // The program begins with the formula of f.
  Run("zolt fit t n = f --code > " + file);
  EXPECT_THAT(Run("zolt columns t \"$(cat " + file + ")\" --replace").text,
              testing::HasSubstr("name it with --only"));
}

TEST_F(ClientProgram, CopiesComputedColumns) {
  Run("printf 'a\n1\n2\n' > " + file + "; zolt load " + file +
      " t; zolt column t 'b = a + 1'; "
      "zolt column t 'c = a * 2'; zolt copy t --compress --into packed; zolt update packed 'a = a + 10'");
  EXPECT_EQ(Run("zolt head packed --csv").text, "a,b,c\n11,12,22\n12,13,24\n");
}

// Far more groups than a program could list.
TEST_F(ClientProgram, PredictsByManyGroups) {
  {
    std::ofstream rows(file);
    rows << "k,c,x,y\n";
    for (int i = 0; i < 6 * 12'000; ++i) {
      const int k = i / 6, c = i % 2, x = i % 6;
      rows << k << ',' << "ab"[c] << ',' << x << ',' << k + (k % 7) * x + (k % 5) * c << '\n';
    }
  }
  Run("zolt load " + file + " t; zolt fit t y = x c --by k --into o --model m --csv > /dev/null");
  EXPECT_EQ(Run("zolt count o --where 'y_predicted > y - 1e-6 and y_predicted < y + 1e-6'").text, "72000\n");
  Run("printf 'k,c,x\\n11999,b,10\\n12000,b,10\\n5,c,10\\n' > " + file + "; zolt load " + file + " new");
  EXPECT_EQ(Run("zolt predict new m --keep k | tr -s ' '").text,
            "2 of 3 rows have no prediction: an input has a value that the model doesn't know.\n"
            " k y_predicted\n11999 12013\n12000 .\n 5 .\n");
}

// The tables of each model take 10 kB.
TEST_F(ClientProgram, PrintsManyModelsInLittleMemory) {
  Run("(echo k,x,y; seq 120000 | awk '{print int($1 / 3) \",\" $1 % 3 \",\" $1 * 7 % 11}') > " + file +
      "; zolt load " + file + " t");
#ifdef __SANITIZE_ADDRESS__
  const std::string limit;  // the sanitizer needs more
#else
  const std::string limit = "ulimit -v 350000; ";
#endif
  EXPECT_EQ(Run(limit + "zolt fit t y = x --by k --csv | wc -l").text, "80003\n");
  EXPECT_EQ(Run(limit + "zolt fit t y = x --by k | grep -c -e '^k = ' -e '^estimates$'").text, "80002\n");
}

// Programs that look up estimates of groups must match those that contain all of them.
TEST_F(ClientProgram, PredictsByGroupLikeTheirPrograms) {
  {
    std::ofstream rows(file);
    rows << "k,s,c,d,x,z,y\n";
    for (int i = 0; i < 600; ++i) {
      const int k = i % 4, c = i / 4 % (2 + k % 2), x = i * 37 % 67;
      rows << k << ",é'" << i / 7 % 2 << ',' << (i % 41 ? std::string(1, "abc"[c]) : "") << ','
           << "uv"[i / 13 % 2] << ',' << (i % 43 ? std::to_string(x) : "") << ',' << i * 53 % 97 << ','
           << 20 + k * x + 9 * c + i * 29 % 23 << '\n';
    }
  }
  Run("zolt load " + file + " t");
  for (const std::string model :
       {"x c --by k,s", "'x*c' 'c*d' --by k", "x c z --by k --select 0.01",
        "x c z 'x*d' --by k --with-missing --select 0.2", "x c --by k --distribution weibull",
        "x --by z:2. --where 'k = 1' --offset k --no-intercept"}) {
    const std::string fit = "zolt fit t y = " + model;
    Run(fit + " --into o --replace; " + fit + " --code > " + file);
    std::ofstream(file, std::ios::app)
        << "off = missing(P_y) ne missing(y_predicted) or abs(P_y - y_predicted) > 1e-9;";
    Run("zolt derive o --read " + file + " --into both --replace");
    EXPECT_EQ(Run("zolt count both --where 'off'").text, "0\n") << model;
    EXPECT_GT(std::atoi(Run("zolt count both --where 'P_y > 0'").text.c_str()), 100) << model;
  }
  EXPECT_EQ(AskTables(address).size(), 3u);  // temporary tables of estimates have been dropped
}

// No group has an estimated scale, from which the mean is computed.
TEST_F(ClientProgram, RunsProgramsOfGroupsWithoutModels) {
  Run("printf 'k,x,y\\n1,1,1e-300\\n1,2,1e300\\n2,3,1e-300\\n2,4,1e300\\n' > " + file + "; zolt load " +
      file + " t");
  EXPECT_THAT(Run("zolt fit t y = x --by k --distribution weibull --code > " + file).text,
              testing::EndsWith("(2 groups).\n"));
  EXPECT_EQ(Run("zolt derive t --read " + file + " --csv").text, "P_y\n\"\"\n\"\"\n\"\"\n\"\"\n");
}

// A constant response is predicted with certainty.
TEST_F(ClientProgram, PredictsTheOnlyLevel) {
  Run("printf 'x,y,sold\\n1,0,no\\n2,0,no\\n3,0,no\\n' > " + file + "; zolt load " + file + " t");
  const std::pair<const char*, const char*> cases[] = {{"'y = x' --distribution binary", "y_predicted\n0\n"},
                                                       {"'sold = x'", "sold_predicted\nno\n"}};
  for (const auto& [model, predicted] : cases) {
    Run(std::string("zolt fit t ") + model + " --replace --model m");
    EXPECT_EQ(Run("zolt predict t m --keep x --csv | cut -d, -f 2 | head -2").text, predicted);
  }
}

// Other tables have longer texts, which must not match their prefixes.
TEST_F(ClientProgram, DistinguishesTextsFromTheirPrefixes) {
  Run("printf 'side,y\\nnorth,1\\nsouth,5\\nnorth,2\\n' > " + file + "; zolt load " + file + " t");
  Run("printf 'side,y\\nnorth-east,8\\nsouth,7\\n' > " + file + "; zolt load " + file + " more");
  Run("zolt fit t 'y = side' --model m");
  EXPECT_EQ(Run("zolt predict more m --keep side --csv 2> /dev/null").text,
            "side,y_predicted\nnorth-east,\nsouth,5\n");
  EXPECT_EQ(
      Run("zolt fit t 'y = side' --code > " + file + "; zolt derive more --read " + file + " --csv").text,
      "P_y\n\"\"\n5\n");
  EXPECT_EQ(Run("zolt append t --from more --where \"side = 'south'\"").text, "t: 4 rows, 2 columns.\n");
  EXPECT_EQ(Run("zolt copy t --into u 2> /dev/null; zolt append u --from more; zolt count u --where \"side = "
                "'north-east'\"; zolt drop u 2> /dev/null")
                .text,
            "u: 6 rows, 2 columns.\n1\n");

  // The response isn't checked. Texts that a format truncates are equal on purpose.
  Run("printf 'side,y\\nnorth,a\\nsouth,b\\nnorth,b\\nsouth,b\\nsouth,a\\n' > " + file + "; zolt load " +
      file + " u");
  Run("printf 'side,y\\nnorth-east,a\\nsouth,bc\\nsouth,b\\n' > " + file + "; zolt load " + file + " longer");
  const std::string score = " --code > " + file + "; zolt derive longer --read " + file + " --csv";
  EXPECT_THAT(Run("zolt fit u 'y = side'" + score).text,
              testing::MatchesRegex("P_y\n\"\"\n0\\.666.*\n0\\.666.*\n"));
  EXPECT_THAT(Run("zolt fit t 'y = ' --by 'side:$1.'" + score).text, testing::HasSubstr("P_y\n1"));
}

// Includes new rows without a response, with longer texts, other classes and missing values.
TEST_F(ClientProgram, WritesProgramsThatMatchTheirModels) {
  {
    std::ofstream rows(file);
    rows << "k,x,n,sold,flag\n";
    for (int i = 0; i < 200; ++i) {
      const double x = i * 37 % 101 / 10.;
      const bool isFirst = i % 3 == 0, isSold = x + 3 * isFirst + i * 29 % 40 / 10. > 8;
      rows << (isFirst ? "AB" : "CD") << ',' << (i % 17 ? std::to_string(x) : "") << ','
           << 2 * x + 4 * isFirst + i % 7 / 10. << ',' << (isSold ? "yes" : "no") << ',' << isSold << '\n';
    }
  }
  Run("zolt load " + file + " t; printf 'k,x\nAB,1\nABC,1\nCD,2\nCDXY,2\nEF,3\n,4\nAB,\nCD,5\n' > " + file +
      "; zolt load " + file + " new");
  const struct {
    std::string model, variable, expected;
  } cases[] = {
      {"fit t 'n = k x'", "P_n", "n_predicted"},
      {"fit t 'sold = k x'", "P_sold", "chance_of_yes"},
      {"fit t 'flag = k x' --distribution binary", "P_flag", "chance_of_1"},
      {"network t 'n = k x' --hidden 2", "NN_n", "n_predicted"},
      {"network t 'sold = k x' --hidden 2", "(NN_sold = 'no') * (1 - NN_P_sold)", "chance_of_yes"},
  };
  for (const auto& [model, variable, expected] : cases) {
    Run("zolt " + model + " --model m --replace; zolt " + model + " --code > " + file +
        "; zolt predict new m --into old --replace");
    std::ofstream(file, std::ios::app)
        << "own = " << variable << "; gap = missing(own) ne missing(" << expected << ") or abs(own - "
        << expected << ") > 1e-9; known = not missing(" << expected << ");";
    Run("zolt derive old --read " + file + " --only gap,known --into both --replace");
    EXPECT_EQ(Run("zolt aggregate both gap:sum known:sum --csv").text, "gap:sum,known:sum\n0,3\n") << model;
  }
}

// A class may begin with a blank.
TEST_F(ClientProgram, PredictsClassesUnchanged) {
  {
    std::ofstream rows(file);
    rows << "x,c\n";
    for (int i = 0; i < 60; ++i) rows << (i < 30 ? i : i + 10) << (i < 30 ? ",b\n" : ",\" a\"\n");
  }
  Run("zolt load " + file + " t");
  for (const char* const model : {"tree", "fit", "network"}) {
    Run("zolt " + std::string(model) + " t 'c = x' --into told --replace");
    EXPECT_EQ(Run("zolt count told --where 'c = c_predicted'").text, "60\n") << model;
  }
}

// Values outside the original range belong to the outermost bins, in tables as in programs.
TEST_F(ClientProgram, FindsBinsForAllValues) {
  Run("(echo a,k,c; for i in $(seq 5 99); do echo $i,w,$((i > 50)); done; echo ,w,1) > " + file +
      "; zolt load " + file + " t; printf 'a\n-7\n500\n50\n\n' > " + file + "; zolt load " + file + " new");
  for (const char* const how : {"", " --cut quantile"}) {
    const std::string bins = "zolt transform t a --bins 5" + std::string(how);
    Run(bins + " --code > " + file);
    EXPECT_EQ(Run("zolt derive new --csv --read " + file).text, "_TRAN1_a\n1\n5\n3\n\"\"\n") << how;
    Run(bins + " --impute 0 --into filled --replace");
    EXPECT_EQ(Run("zolt rows filled _TRAN1_a --where 'missing(a)' --csv").text, "_TRAN1_a\n1\n") << how;
  }
  // Neither a temporary column nor the target itself may be used as input of the tree.
  Run("zolt transform t --target c --event 1 --cut tree --bins 4 --into binned");
  EXPECT_EQ(Run("zolt columns binned --csv | cut -d, -f 1").text, "Column\na\nk\nc\n_TRAN1_a\n");
  EXPECT_THAT(Run("zolt transform t a k --impute 0").text,
              testing::StartsWith("k contains texts, which aren't transformed.\n"));
}

// A copy may lack the rows on which these values depend. The formulas of other columns remain.
TEST_F(ClientProgram, CopiesKeepValuesThatDependOnOtherRows) {
  Run("printf 'x,name\n1,ab\n2,\n4,cd\n8,\n' > " + file + "; zolt load " + file + " t");
  for (const std::string column :
       {"'total + x' --only total", "'twice = total * 2'",
        "'retain last; gap = x - last; last = x' --only gap",
        "'retain known; if not missing(name) then known = name' --only known",
        "'array a{1} _temporary_; if x = . then goto on; a{1} = x; on: if x = . then same = 0; "
        "else same = a{1}' --only same",
        "\"'Zähler 1'n + 1\" --only 'Zähler 1'", "'retain rate 5; price = x * rate' --only price",
        "'last = upper(name)'"}) {
    Run("zolt columns t " + column);
  }
  const std::string saved = file + ".zolt";
  const std::pair<std::string, std::string> cases[] = {
      {"copy t --where 'x > 2' --into u; zolt update u 'x = 10'; zolt rows u total twice gap known same "
       "'Zähler 1' price last --csv",
       "u: 2 rows, 10 columns.\nu: 2 rows updated.\ntotal,twice,gap,known,same,Zähler 1,price,last\n"
       "7,14,2,cd,10,3,50,CD\n15,30,4,cd,10,4,50,\n"},
      {"copy t --by name --into parts; zolt copy parts --into u --replace; zolt rows u x total --csv",
       "parts: 4 rows, 10 columns.\nu: 4 rows, 10 columns.\nx,total\n2,2\n8,10\n1,1\n4,4\n"},
      {"save t " + saved + " --where 'x > 2'; rm " + saved,
       "The file has the formula of total, whose values may depend on other rows. To keep the values, use "
       "'zolt copy' with the same condition, and save the copy.\n" +
           saved + ": 2 rows.\n"},
      {"save t " + saved + "; rm " + saved, saved + ": 4 rows.\n"},
  };
  for (const auto& [command, text] : cases) EXPECT_EQ(Run("zolt " + command).text, text);
}

// Programs carry values from row to row, whichever threads process them.
TEST_F(ClientProgram, CarriesValuesFromRowToRow) {
  Run("(echo x; yes 1 | head -100000) > " + file + "; zolt load " + file + " t");
  Run("zolt columns t 'total + x' --only total");
  EXPECT_EQ(Run("zolt aggregate t total:max total:sum --csv").text,
            "total:max,total:sum\n100000,5000050000\n");
  Run("zolt derive t 'array a{1} _temporary_ (0); a{1} = a{1} + x; sum = a{1};' --into sums");
  EXPECT_EQ(Run("zolt aggregate sums sum:max sum:sum --csv").text, "sum:max,sum:sum\n100000,5000050000\n");

  Run("printf 'x,name,code\n1,ab,xy\n3,cd,zz\n' > " + file + "; zolt load " + file + " s");
  const std::pair<std::string, std::string> cases[] = {
      {"columns s 'if x > 2 then size = 1' --only size; zolt rows s size --csv",
       "s: 2 rows, 4 columns.\nsize\n\"\"\n1\n"},
      {"columns s 'c = name; do i = 1 to 3; c = c || \"-\" || name; end'; zolt rows s c --csv",
       "s: 2 rows, 5 columns.\nc\nab-ab-ab-ab\ncd-cd-cd-cd\n"},
      {"derive s 'retain last; before = last; last = name' --only before --csv", "before\n\"\"\nab\n"},
      {"update s 'code = c || c || c || code; if x > 2 then name = \"longer\"'; zolt rows s name code c "
       "--csv",
       "s: 2 rows updated.\nname,code,c\nab,ab-ab-ab-abab-ab-ab-abab-ab-ab-abxy,ab-ab-ab-ab\nlonger,"
       "cd-cd-cd-cdcd-cd-cd-cdcd-cd-cd-cdzz,longer-longer-longer-longer\n"},
      {"append s " + file + "; zolt rows s code --csv --rows 9 | tail -2", "s: 2 rows added.\nxy\nzz\n"},
      {"derive s 'if x > 2 then size2 = 1; else size2 = \"small\"' --csv",
       "Line 1, column 39: \"size2\" is assigned a number elsewhere, but a text here.\n"},
  };
  for (const auto& [command, text] : cases) EXPECT_EQ(Run("zolt " + command).text, text);

  // Longer than a format can be.
  Run("(echo id,t; echo 1,$(head -c 50000 /dev/zero | tr '\\0' x); echo 2,y) > " + file + "; zolt load " +
      file + " long; zolt update long 't = t || \"!\"' --where 'id = 2'");
  EXPECT_EQ(Run("zolt derive long 'u = t || \"?\"; n = length(u)' --only n --csv").text, "n\n50001\n3\n");
}

// The messages of the server contain the names.
TEST_F(ClientProgram, EnlargesColumnsWithQuotesInTheirNames) {
  Run("printf '\"a\"\"b\",b\nx,y\n' > " + file + "; zolt load " + file + " t");
  EXPECT_EQ(Run("timeout 9 zolt update t \"'a\\\"b'n = 'long'\"; zolt rows t --csv").text,
            "t: 1 row updated.\n\"a\"\"b\",b\nlong,y\n");
}

TEST_F(ClientProgram, WarnsOfTablesWithManyEmptyCells) {
  Run("(echo a,b; for i in $(seq 1100); do echo a$i,b$i; done) > " + file + "; zolt load " + file + " t");
  EXPECT_THAT(Run("zolt crosstab t a b 2>&1 > /dev/null").text,
              testing::MatchesRegex(".* 1100 rows and 1100 columns.* 'zolt count' with --by a,b.\n"));
  EXPECT_EQ(Run("zolt crosstab t a b --where 'index(a, \"a1\") = 1' 2>&1 > /dev/null").text, "");
}

TEST_F(ClientProgram, WritesAllDigitsOfProbabilitiesToCsv) {
  Run("(echo a,b; for i in 1 2 3 4 5 6 7 8 9 10; do printf '1,1\\n2,2\\n'; done) > " + file + "; zolt load " +
      file + " t");
  EXPECT_THAT(Run("zolt crosstab t a b --details").text, testing::HasSubstr("<0.0001"));
  EXPECT_THAT(Run("zolt crosstab t a b --details --csv --show measures").text,
              testing::Not(testing::HasSubstr("<")));
}

TEST_F(ClientProgram, TestsTheIntervalsThatItShows) {
  Run("(echo x,g; for i in $(seq 0 599); do echo $((i % 60)),$((i % 60 / 30)); done; echo ,1) > " + file +
      "; zolt load " + file + " t");
  const std::string answer = Run("zolt crosstab t x g --details --csv --show measures 2>&1").text;
  EXPECT_THAT(answer, testing::HasSubstr("x has 60 values: "));
  EXPECT_THAT(answer, testing::ContainsRegex("\nChi-Square,(600|599\\.99[0-9]*|600\\.00[0-9]*),3,"));
  EXPECT_THAT(Run("zolt count t --by x 2>&1").text, testing::ContainsRegex("\n\\(missing\\) +1 "));
  EXPECT_THAT(Run("zolt crosstab t g g --by x --csv").text, testing::HasSubstr("\n59,1,0,10\n"));
  for (const std::string shown : {"x g --by g", "x:8. g"})
    EXPECT_THAT(Run("zolt crosstab t " + shown + " 2>&1").text, testing::HasSubstr("values: 4 intervals"));
  // Without advice that was followed.
  EXPECT_EQ(Run("zolt crosstab t x g --bins 3 2>&1 > /dev/null").text, "");
  // The test uses the rows, whatever statistic the cells show.
  const std::string test = "zolt crosstab t x g --details --csv --show measures 2> /dev/null";
  EXPECT_EQ(Run(test + " --cells x:sum").text, Run(test).text);
}

// The peaks are so narrow that few points would leave out one of them.
TEST_F(ClientProgram, ShowsAccurateDensities) {
  Run("(echo x; for i in $(seq 108); do printf '11\\n12\\n'; done; yes 0 | head -14; yes 32 | head -13) > " +
      file + "; zolt load " + file + " t");
  EXPECT_THAT(Run("zolt density t x").text, testing::HasSubstr("\n 11    0.67"));
}

// Compared with R's chisq.test for the passengers of the Titanic, by class and sex.
TEST_F(ClientProgram, UsesFrequencies) {
  Run("printf 'class,sex,people\n1st,m,180\n2nd,m,179\n3rd,m,510\ncrew,m,862\n1st,f,145\n2nd,f,106\n"
      "3rd,f,196\ncrew,f,23\nnobody,f,0\n' > " +
      file + "; zolt load " + file + " t");
  const std::string ask = "zolt crosstab t class sex --frequency people --details --csv";
  EXPECT_EQ(Run(ask).text, "class,f,m\n1st,145,180\n2nd,106,179\n3rd,196,510\ncrew,23,862\n");
  EXPECT_THAT(Run(ask + " --show measures").text, testing::HasSubstr("\nChi-Square,349.914"));
}

TEST_F(ClientProgram, DistinguishesClassAndEventProbabilities) {
  Run("printf 'kind,kind_predicted,kind_chance\na,a,.9\nb,b,.8\nc,a,.4\n' > " + file + "; zolt load " + file +
      " t");
  EXPECT_THAT(Run("zolt assess t kind kind_chance --event a 2>&1").text,
              testing::HasSubstr("kind_chance is the probability of the predicted class"));
}

// Compared with scikit-learn's roc_auc_score and SciPy's ks_2samp.
TEST_F(ClientProgram, ReportsRankStatisticsOfPredictions) {
  Run("printf 'g,kind,p\n1,a,.9\n1,b,.5\n1,a,.4\n1,b,.1\n2,a,.2\n2,b,.8\n2,b,.7\n' > " + file +
      "; zolt load " + file + " t");
  const auto ranks = [&](const std::string& options) {
    return Run("zolt --csv --show ranks assess t kind=p " + options + " | cut -d, -f1-4").text;
  };
  EXPECT_EQ(ranks("--event a"), "Prediction,C (area under ROC),Gini,Gamma\np,0.5,0,0\n");
  EXPECT_EQ(ranks("--event a --by g"), "g,Prediction,C (area under ROC),Gini\n1,p,0.75,0.5\n2,p,0,-1\n");
  EXPECT_EQ(ranks("--event a,b"), "Prediction,Event,C (area under ROC),Gini\np,a,0.5,0\np,b,0.5,0\n");
  EXPECT_THAT(Run("zolt assess t kind=p --event a --by g").text, testing::HasSubstr("\n2  p           "));
  EXPECT_THAT(Run("zolt --csv --show ranks assess t kind=p --event a | cut -d, -f6").text,
              testing::StartsWith("Kolmogorov-Smirnov\n0.41666"));
  EXPECT_THAT(Run("zolt --csv --show ranks assess t kind=p --event a --step 0.5 | cut -d, -f6").text,
              testing::StartsWith("Kolmogorov-Smirnov\n0.41666"));
  // An event may be missing in the selected rows, but not in the whole table.
  EXPECT_EQ(Run("zolt assess t kind=p --event a --where \"kind = 'b'\"").exitCode, 0);
  EXPECT_THAT(Run("zolt assess t kind=p --event c 2>&1").text,
              testing::HasSubstr("No row of t has kind = c. Values: a, b"));
}

// Cuts by Fayyad and Irani's criterion for the petals of 150 irises, many of which have equal lengths.
TEST_F(ClientProgram, CutsBetweenTheValuesOfClasses) {
  std::ofstream table(file);
  table << "petal,kind\n";
  for (int i = 0; i < 150; ++i) table << kIrises[i][2] / 10.0 << ",k" << i / 50 << '\n';
  table.close();
  Run("zolt load " + file + " t");
  EXPECT_EQ(Run("zolt --csv --show bins transform t petal --cut mdlp --target kind --details").text,
            "column,bin,range,rows\npetal,1,1.0000 - 3.0000,50\npetal,2,3.0000 - 4.8000,45\n"
            "petal,3,4.8000 - 6.9000,55\n");
}

// Each class has its own predicted probability, which isn't used for other classes.
TEST_F(ClientProgram, PredictsTheProbabilitiesOfAllClasses) {
  Run("(echo x,kind; for i in $(seq 60); do echo $((i % 30)),k$((i % 30 / 10)); done) > " + file +
      "; zolt load " + file + " t");
  for (const std::string model : {"tree t kind x", "forest t kind x --trees 9", "network t 'kind = x'"}) {
    Run("zolt " + model + " --into own");
    EXPECT_THAT(Run("zolt head own --csv --rows 1").text,
                testing::StartsWith("x,kind,kind_predicted,chance_of_k0,chance_of_k1,chance_of_k2\n1,k0,k0,"))
        << model;
    EXPECT_EQ(Run("zolt count own --where 'abs(chance_of_k0 + chance_of_k1 + chance_of_k2 - 1) < 1e-9'").text,
              "60\n")
        << model;
    for (const std::string k : {"k0", "k1", "k2"}) {
      const std::string best = Run("zolt count own --where \"kind_predicted = '" + k + "' and chance_of_" +
                                   k + " = max(chance_of_k0, chance_of_k1, chance_of_k2)\"")
                                   .text;
      EXPECT_EQ(best, Run("zolt count own --where \"kind_predicted = '" + k + "'\"").text) << model;
    }
    EXPECT_EQ(Run("zolt assess own kind chance_of_k1 --event k1").exitCode, 0) << model;
    EXPECT_THAT(Run("zolt assess own kind chance_of_k1 --event k2 2>&1").text,
                testing::HasSubstr("chance_of_k1 is the probability of another class than k2"))
        << model;
    Run("zolt drop own");
  }
}

TEST_F(ClientProgram, NamesStatisticsOfNoGroups) {
  Run("printf 's,n\\na,1\\nb,2\\n' > " + file + "; zolt load " + file + " t");
  EXPECT_EQ(Run("zolt aggregate t n:sum n:max --by s --where 'n > 2' --csv").text, "s,n:sum,n:max\n");
}

TEST_F(ClientProgram, CountsNumbersInTheirOrder) {
  Run("printf 'n\\n0\\n-1\\n10\\n-2\\n-1\\n' > " + file + "; zolt load " + file + " t");
  EXPECT_EQ(Run("zolt count t --by n --csv").text, "n,Rows,%\n-2,1,20\n-1,2,40\n0,1,20\n10,1,20\n");
}

TEST_F(ClientProgram, CountsDotsAsTexts) {
  Run("printf 'word,n\\na,1\\nb,\\n,3\\n' > " + file + "; zolt load " + file +
      " t; zolt update t \"word = '.'\" " + "--where \"word = 'b'\"");
  EXPECT_EQ(Run("zolt count t --by word,n --csv | cut -d, -f 1-3").text,
            "word,n,Rows\n,3,1\n\".\",,1\na,1,1\n");
  EXPECT_THAT(Run("zolt count t --by word").text, testing::ContainsRegex("\n\\(missing\\) +1 .*\n\\. +1 "));
}

TEST_F(ClientProgram, WritesAllDigitsOfIdentifiersToCsv) {
  const std::string rows = "card,n\n4111111111111111,1\n9007199254740992,2\n";
  Run("printf '" + rows + "' > " + file + "; zolt load " + file + " t");
  EXPECT_EQ(Run("zolt rows t --csv").text, rows);
  EXPECT_EQ(Run("zolt aggregate t card:max --by n --csv").text,
            "n,card:max\n1,4111111111111111\n2,9007199254740992\n");
}

// Several threads format the rows.
TEST_F(ClientProgram, WritesManyRowsToCsvInOrder) {
  const std::string saved = file + ".saved.csv";
  Run(R"(seq 100000 | awk 'BEGIN { print "n,day,at,word" }
        { print $1 / 8 ",20" 10 + $1 % 90 "-01-31," ($1 % 7 ? "2001-02-03T04:05:06" : "") ","
                ($1 % 5 ? "w" $1 : "\"a, \"\"b\"\"\"") }' > )" +
      file + "; zolt load " + file + " t");
  EXPECT_EQ(Run("zolt rows t --csv | cmp - " + file + "; zolt save t " + saved + "; cmp " + saved + ' ' +
                file + "; rm " + saved)
                .text,
            saved + ": 100000 rows.\n");
  std::atomic<std::size_t> sent = 0;
  const Relay relay(
      geteuid(), address, [] {}, nullptr,
      [&](std::vector<std::byte>& reply) {
        constexpr std::size_t kMost = 2'000'000;
        if ((sent += reply.size()) > kMost) reply.clear();
      });
  const std::string port = "ZOLT_PORT=" + std::to_string(relay.address.port);
  const Answer lost =
      Run(port + " zolt rows t --csv 2>&1 > " + saved + "; cmp " + saved + ' ' + file + "; rm " + saved);
  EXPECT_THAT(lost.text, testing::MatchesRegex("The server closed the connection.\ncmp: EOF on .*\n"));
}

TEST_F(ClientProgram, RefusesModelNamesInUse) {
  Run("zolt load " + file + " t");
  const std::pair<const char*, const char*> cases[] = {
      {"--into new --model T", "There is a table T already. Use --replace to overwrite it.\n"},
      {"--model new --into t", "There is a table t already. Use --replace to overwrite it.\n"},
      {"--model new --into NEW", "Two new tables can't have the same name: NEW.\n"}};
  for (const auto& [names, text] : cases) {
    for (const char* const model : {"tree t n", "forest t n", "fit t 'n = größe'", "network t 'n = größe'"}) {
      const auto failed = Run(std::string("zolt ") + model + ' ' + names);
      EXPECT_EQ(failed.exitCode, 1) << model << ' ' << names;
      EXPECT_EQ(failed.text, text) << model << ' ' << names;
    }
  }
  EXPECT_EQ(Run("zolt tables --csv | wc -l").text, "2\n");
}

TEST_F(ClientProgram, ReplacesTablesOnlyOnRequest) {
  Run("printf 'n\n1\n2\n' > " + file + "; zolt load " + file + " t; zolt column t 'm = n + 1'");
  const std::string out = file + ".zolt";
  Run("rm -f " + out + "; zolt save t " + out);
  const std::pair<std::string, const char*> cases[] = {
      {"load " + file + " T --where 'n > 1'", "n\n2\n"},
      {"load " + out + " t", "n,m\n1,2\n2,3\n"},
      {"derive t 'k = n * 2' --into t", "k\n2\n4\n"},
      {"tree t k --number --model new --into t", "k,k_predicted\n2,3\n4,3\n"},
      {"save t " + out, "k,k_predicted\n2,3\n4,3\n"},
      {"column t 'm = k'", "k,k_predicted,m\n2,3,2\n4,3,4\n"},
      {"column t 'm = m + 1'", "k,k_predicted,m\n2,3,3\n4,3,5\n"},
  };
  for (const auto& [words, rows] : cases) {
    const std::string before = Run("zolt rows t --csv").text;
    const Answer refused = Run("zolt " + words);
    if (refused.exitCode != 0) {
      EXPECT_THAT(refused.text, testing::HasSubstr("already. Use --replace to overwrite it.\n"));
      EXPECT_EQ(Run("zolt rows t --csv").text, before) << words;
      EXPECT_EQ(Run("zolt " + words + " --replace").exitCode, 0) << words;
    }
    EXPECT_EQ(Run("zolt rows t --csv").text, rows) << words;
  }
  // After a failure the old table must still exist.
  const std::string before = Run("zolt rows t --csv").text;
  const std::string useless[] = {"load " + file + " t --where 'nobody > 1'", "load /nowhere.csv t",
                                 "load " + file + "x t", "column t 'm = k +'", "derive t 'x = 1 +' --into t"};
  for (const std::string& words : useless) {
    EXPECT_EQ(Run("zolt " + words + " --replace").exitCode, 1) << words;
    EXPECT_EQ(Run("zolt rows t --csv").text, before) << words;
  }
  EXPECT_EQ(Run("zolt tables --csv | wc -l").text, "3\n");
  std::filesystem::remove(out);
}

TEST_F(ClientProgram, WritesOnlyTablesToCsv) {
  EXPECT_EQ(Run("zolt tables --csv").text, "Table,Rows,Columns,Modified\n");
  Run("zolt load " + file + " t");
  // The heading is printed even if nothing is found.
  EXPECT_EQ(Run("zolt rules t --basket n --item n --csv").text, "rule,baskets,confidence,lift\n");
  EXPECT_EQ(Run("zolt cluster t n --where 'n > 2' --csv").text, "Column,Cluster,Rows,Mean\n");
  EXPECT_EQ(Run("zolt tree t größe --where 'n > 2' --csv").text,
            "Node,Parent,Condition,Rows,Predicted,Share\n");
}

TEST_F(ClientProgram, ConvertsToTheEncodingOfATable) {
  constexpr std::string_view kRows = "caf\xE9    n\x80      ";  // padded to words of 8 bytes
  RowLayout layout;
  layout.AddChrVar(U"word", 4);
  TableUpload upload(address, "T", *layout.Columns(), {.recordLength = 8, .encoding = kWindows1252});
  upload.Send(std::as_bytes(std::span(kRows)));
  upload.Finish();
  EXPECT_EQ(Run("printf 'word\nna\303\257f\n' > " + file + "; zolt append t " + file).text,
            "t: 1 row added.\n");
  EXPECT_EQ(Run("zolt rows t --csv").text, "word\ncafé\nn€\nnaïf\n");
  EXPECT_EQ(Run("zolt count t --by word --csv | cut -d, -f1 | sort").text, "café\nnaïf\nn€\nword\n");
  EXPECT_EQ(Run("zolt count t --by word | grep -c -e café -e naïf -e n€").text, "3\n");
  EXPECT_THAT(Run("printf 'word\nła\n' > " + file + "; zolt append t " + file).text,
              testing::HasSubstr("\"ła\" can't be stored in column \"word\""));
  // The column is widened to the length in the table's encoding, not in that of the file.
  Run("printf 'word\nnaïve\n' > " + file + "; zolt append t " + file);
  EXPECT_EQ(Run("zolt columns t --csv | cut -d, -f1-3").text, "Column,Type,Bytes\nword,text,5\n");
}

TEST_F(ClientProgram, PlotsDates) {
  Run("(echo day,n,m; for i in 1 2 3 4 5 6 7 8 9; do echo 2020-01-0$i,$i,$((i % 4)); done) > " + file +
      "; zolt load " + file + " t");
  EXPECT_THAT(Run("zolt scatter t n day --csv").text,
              testing::StartsWith("day_center,n_center,Rows\n2020-01-01,1,1\n"));
  EXPECT_THAT(Run("zolt scatter t n day").text, testing::HasSubstr("\n   2020-01-01  "));
  EXPECT_THAT(Run("zolt forecast t n --time day").text,
              testing::EndsWith("\n\nModel: exponential smoothing with trend\n\n"));
  EXPECT_THAT(Run("zolt smooth t n day m --points 2 --csv").text,
              testing::MatchesRegex("day,n\n2020-01-01,[^\n]*\n2020-01-09,[^\n]*\n"));
  EXPECT_THAT(Run("zolt smooth t n = day m --points 2 --csv --show m").text,
              testing::MatchesRegex("m,n\n0,[^\n]*\n3,[^\n]*\n"));
}

// Many groups with few rows would have far more steps than rows.
TEST_F(ClientProgram, FillsGapsOfGroupsOnRequest) {
  Run("printf 'day,g,n\\n2020-01-05,a,1\\n2020-03-07,a,2\\n2020-03-08,b,4\\n' > " + file + "; zolt load " +
      file + " t");
  const std::string ask = "zolt aggregate t n --time day:month --csv";
  EXPECT_EQ(Run(ask).text, "day,n:sum\n2020-01,1\n2020-02,\n2020-03,6\n");
  EXPECT_EQ(Run(ask + " --by g").text, "g,day,n:sum\na,2020-01,1\na,2020-03,2\nb,2020-03,4\n");
  EXPECT_THAT(Run(ask + " --by g --gaps").text, testing::HasSubstr("\na,2020-02,\n"));
}

// Later steps aren't known yet, and windows that begin before the group are incomplete.
TEST_F(ClientProgram, EndsGroupsWithTheirLastRow) {
  Run("printf 'g,d,n\\na,2024-01-05,1\\na,2024-02-05,2\\na,2024-04-05,4\\nb,2024-02-05,8\\nb,2024-03-05,16\\n"
      "c,2024-03-05,1\\nc,2024-05-05,32\\n' > " +
      file + "; zolt load " + file + " t");
  const std::string ask = "zolt aggregate t n --time d:month --by g --csv";
  EXPECT_EQ(Run(ask + " --running").text,
            "g,d,n:sum\na,2024-01,1\na,2024-02,3\na,2024-03,3\na,2024-04,7\nb,2024-02,8\nb,2024-03,24\n"
            "c,2024-03,1\nc,2024-04,1\nc,2024-05,33\n");
  EXPECT_THAT(Run(ask + " --running --gaps").text, testing::HasSubstr("\nb,2024-04,24\nb,2024-05,24\n"));
  EXPECT_THAT(Run(ask + " --window 2:quarter").text, testing::StartsWith("Invalid time step \"2:quarter\"."));
  EXPECT_EQ(Run(ask + " --window quarter").text,
            "g,d,n:sum\na,2024-03,3\na,2024-04,6\nb,2024-02,\nb,2024-03,\nc,2024-05,33\n");
}

// Differences such as 24.99 - 25 are rounded, and so are the edges of intervals.
TEST_F(ClientProgram, FindsIntervalsOfRoundedDifferences) {
  for (const std::string nominal : {"25", "1000"}) {
    Run("(echo x; for i in 85 90 95; do for j in 0 1 2 3 4; do echo " +
        std::to_string(std::stoi(nominal) - 1) + ".9$((i + j)); done; done) > " + file + "; zolt load " +
        file + " t --replace; zolt columns t 'd = x - " + nominal + "'");
    EXPECT_EQ(Run("zolt aggregate t d:n --time d:0.005 --csv").text, "d,d:n\n-0.015,5\n-0.01,5\n-0.005,5\n");
    EXPECT_EQ(Run("zolt histogram t d --bins 3 --csv | cut -d, -f 3").text, "Rows\n5\n5\n5\n");
    const std::string count = "; zolt count u --by _TRAN1_d --csv | cut -d, -f 2";
    EXPECT_EQ(Run("zolt transform t d --bins 3 --into u --replace > /dev/null 2>&1" + count).text,
              "Rows\n5\n5\n5\n");
    EXPECT_EQ(
        Run("zolt derive t \"$(zolt transform t d --bins 3 --code)\" --into u --replace 2> /dev/null" + count)
            .text,
        "Rows\n5\n5\n5\n");
  }
}

// 3 * 0.1 and 0.3 only differ in their last bit.
TEST_F(ClientProgram, ColumnsThatOnlyDifferByRoundingErrorsAreConstant) {
  Run("printf 'step,rate,y\\n3,0.1,5\\n1,0.3,6\\n3,0.1,5.5\\n1,0.3,6.1\\n3,0.1,4\\n1,0.3,7\\n' > " + file +
      "; zolt load " + file + " t; zolt columns t 'x = step * rate'");
  const std::pair<const char*, const char*> cases[] = {
      {"fit t y = x", "x has no estimate"},
      {"fit t y = x --distribution gamma", "x has no estimate"},
      {"fit t x = y", "The response has the same value in all rows"},
      {"smooth t y = x", "x has no curve"},
  };
  for (const auto& [command, text] : cases)
    EXPECT_THAT(Run("zolt " + std::string(command)).text, testing::HasSubstr(text)) << command;
}

// Without other inputs, the effect explains the same as the model.
TEST_F(ClientProgram, TestsEffectsWithManyLevels) {
  Run("(echo v,y; for i in $(seq 640); do echo v$((i % 320)),$((i * i % 37)); done) > " + file +
      "; zolt load " + file + " t");
  const auto testOf = [this](const std::string& table) {
    return Run("zolt fit t y = v --csv --show " + table +
               " | awk -F, 'NR == 2 {printf \"%d %.9g %.9g\", $2, $3, $5}'")
        .text;
  };
  EXPECT_THAT(testOf("effects"), testing::StartsWith("319 "));
  EXPECT_EQ(testOf("effects"), testOf("fit"));
  // Tests of levels that an interaction contains would take much longer than the model.
  Run("(echo v,g,y; for i in $(seq 2400); do echo v$((i % 600)),$((i / 600 % 2)),$((i * i % 37)); done) > " +
      file + "; zolt load " + file + " u");
  EXPECT_EQ(Run("zolt fit u y = 'v*g' --class v,g --csv --show effects | sed 1d | cut -d, -f1,2").text,
            "v,\ng,1\nv*g,599\n");
}

// Columns that determine each other up to rounding errors take no degrees of freedom from the levels.
TEST_F(ClientProgram, TestsLevelsBesideConvertedAndAddedColumns) {
  Run("printf 'site,kind,celsius,fahrenheit,fee,total,y\\n"
      "a,m,20.5,68.9,1.1,21.6,3\\nb,n,21.5,70.7,2.35,23.85,5\\nc,n,18.5,65.3,0.7,19.2,4\\n"
      "a,n,25,77,1.1,26.1,9\\nb,m,23.1,73.58,2.35,25.45,1\\nc,m,27.4,81.32,0.7,28.1,7\\n"
      "a,o,22.2,71.96,1.1,23.3,6\\nb,o,29,84.2,2.35,31.35,4\\nc,o,19.8,67.64,0.7,20.5,2\\n' > " +
      file + "; zolt load " + file + " t");
  Run("printf 'c,f,a,y\\n6,42.8,a0,11.6\\n12,53.6,a2,14.3\\n31,87.8,a1,13.5\\n28,82.4,a1,14.1\\n"
      "21,69.8,a2,14.4\\n1,33.8,a2,12.4\\n6,42.8,a1,11.7\\n31,87.8,a0,12.7\\n29,84.2,a1,12.9\\n29,84.2,a1,13."
      "0\\n"
      "27,80.6,a2,15.4\\n-1,30.2,a0,9.6\\n18,64.4,a2,13.9\\n9,48.2,a0,10.4\\n16,60.8,a2,12.0\\n8,46.4,a2,11."
      "9\\n"
      "4,39.2,a1,13.0\\n2,35.6,a1,11.1\\n-1,30.2,a1,10.2\\n28,82.4,a1,13.3\\n7,44.6,a0,10.1\\n' > " +
      file + "; zolt load " + file + " whole");
  Run("printf 'y,x,start,dur,stop\\n16.8,2.7,1700977688,82,1700977770\\n21.3,5.7,1700691324,71,1700691395\\n"
      "18.7,3.5,1700482083,3,1700482086\\n5.9,22.2,1700465485,36,1700465521\\n"
      "11.4,10.9,1700212309,26,1700212335\\n17.8,6,1700024223,3,1700024226\\n"
      "10.9,14,1700876498,98,1700876596\\n16.6,8.5,1700105657,33,1700105690\\n"
      "21,3.5,1700376116,13,1700376129\\n16.4,4.3,1700582756,31,1700582787\\n"
      "7.8,17.4,1700465091,85,1700465176\\n14,2.3,1700648951,2,1700648953\\n' > " +
      file + "; zolt load " + file + " times");
  const auto testOf = [this](const std::string& effect, const std::string& model,
                             const std::string& table = "t") {
    return Run("zolt fit " + table + " y = " + model + " --csv --show effects | awk -F, '$1 == \"" + effect +
               "\" {printf \"%d %.7g\", $2, $3}'")
        .text;
  };
  struct Case {
    std::string table, effect, model, same;  // `same` has no dependent columns
    std::string df = "2 ";
  };
  const Case cases[] = {{"t", "site", "celsius fahrenheit site", "celsius site"},
                        {"t", "site", "site fahrenheit celsius", "celsius site"},
                        {"t", "kind", "site celsius total kind", "site celsius kind"},
                        {"t", "kind", "celsius total site kind", "site celsius kind"},
                        {"whole", "a", "c f a", "c a"},
                        {"times", "x", "stop x start dur", "x start dur", "1 "}};
  for (const auto& [table, effect, model, same, df] : cases) {
    EXPECT_THAT(testOf(effect, model, table), testing::StartsWith(df)) << model;
    EXPECT_EQ(testOf(effect, model, table), testOf(effect, same, table)) << model;
  }
  // The fee is the difference of two inputs, so only one more difference between the sites remains.
  EXPECT_THAT(testOf("site", "celsius total site"), testing::StartsWith("1 "));
}

TEST_F(ClientProgram, TellsWhatResultsLeaveOutAndWhatToWriteInstead) {
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"v,bought,visitors\\nA,0,4821\\nA,1,179\\nB,0,4760\\nB,1,240",
       "crosstab t v bought --cells visitors --details", "use --frequency visitors."},
      {"n,germ,x\\n50,10,1\\n50,52,2\\n50,25,3\\n50,-1,4\\n50,,5\\n50,40,6\\n50,30,7",
       "fit t germ = x --trials n", "Omitted: 2 rows where germ isn't from 0 to n."},
      {"cat,year,units\\nA,x,-2\\nA,y,5\\nB,x,3\\nC,x,-1\\nC,y,", "crosstab t cat year --frequency units",
       "Omitted: 2 rows where units is negative. To add up all values, use --cells units:sum."},
      {"y,x,n\\n1,2,-2\\n2,3,5\\n4,5,3\\n5,7,2", "fit t y = x --weight n",
       "Omitted: 1 row where n is negative."},
      {"case,day\\n0001,2024-01-05\\n0002,2024-02-07", "forecast t case:n --time day:month",
       "To count rows, use a column with numbers or dates: day:n"},
      {"at,n\\n2024-01-01 08:15,1\\n2024-01-01 09:15,2", "count t --by at:HOUR2.", "time = mod(at, 86400)"},
      {"v,N kg/ha,y\\nA,0,5\\nA,80,6\\nB,0,5.5\\nB,80,7\\nA,40,5", "fit t y = 'v*N kg/ha'",
       "Write: \"v*'N kg/ha'n\""},
      // The file has no column "half".
      {"cd\\n<0.05\\n0.07\\n0.11\\n0.12",
       "columns t \"half = cd; if index(cd, '<') then half = substr(cd, 2) / 2\"; zolt aggregate t half:mean",
       "zolt columns t 'number = half + 0'"},
  };
  for (const auto& [rows, command, text] : cases) {
    Run("printf '" + std::string(rows) + "\\n' > " + file + "; zolt load " + file + " t --replace");
    EXPECT_THAT(Run("zolt " + std::string(command)).text, testing::HasSubstr(text)) << command;
  }
}

TEST_F(ClientProgram, AnswersQuestionsAboutUnevenData) {
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"g,x\\na,\\nb,2\\nc,1", "top t g --rank x:mean --smallest", "Rank,g,x:mean\n1,c,1\n2,b,2\n3,a,\n"},
      {"g,x\\na,\\nb,2\\nc,1", "top t g --rank x:mean --smallest -n 1", "Rank,g,x:mean\n1,c,1\n"},
      {"x,day\\n1,2024-01-01\\n3,2024-01-02\\n4,2024-01-05\\n6,2024-01-06", "crosstab t day x --bins 2",
       "day,1 to 3.5,3.5 to 6\n2024-01-01 to 2024-01-04,2,0\n2024-01-04 to 2024-01-07,0,2\n"},
      // Intervals of one and two days.
      {"x,day\n1,2024-01-01\n1,2024-01-02\n1,2024-01-03\n1,2024-01-04\n1,2024-01-05",
       "crosstab t day x --bins 3",
       "day,1\n2024-01-01 to 2024-01-03,2\n2024-01-03 to 2024-01-05,2\n2024-01-05 to 2024-01-06,1\n"},
      {"x,y\n0,1\n21,1\n55,1\n100,1", "crosstab t x y --bins 3", "x,1\n0 to 34,2\n34 to 68,1\n68 to 102,1\n"},
      {"x,y\\n1,a\\n2,b\\n3,c\\n4,a", "crosstab t x y --bins 2", "x,a,b,c\n1 to 2.5,1,1,0\n2.5 to 4,1,0,1\n"},
      {"x,y\\n1000000000.01,1\\n1000000000.02,1\\n1000000000.03,2", "crosstab t x y --bins 2",
       "x,1,2\n1000000000.01 to 1000000000.02,1,0\n1000000000.02 to 1000000000.03,1,1\n"},
      // Empty bins tell nothing about the target.
      {"x,y\\n1,0\\n1,0\\n2,1\\n9,1\\n9,0",
       "transform t x --bins 8 --target y --event 1 | grep ^x | cut -c 1-9", "x,8,3.362\n"},
      // The same as oneway.test(var.equal = TRUE) in R.
      {"x,y\\n1,1\\n1,2\\n1,3\\n1,4\\n1,5\\n1,6\\n2,7\\n2,8\\n2,9\\n2,10\\n2,11\\n2,12",
       "transform t x --bins 2 --target y | grep ^x | cut -c 1-9", "x,2,30.85\n"},
      {"x\\n0\\n0\\n0\\n0\\n3\\n5", "transform t x --bins 2 --cut quantile --details --show bins",
       "column,bin,range,rows\nx,1,0.0000 - 3.0000,4\nx,2,3.0000 - 5.0000,2\n"},
      {"x,n\\n1,-3\\n2,1\\n,0\\n3,1\\n4,2", "transform t x --impute mean --weight n",
       "column,imputed\nx,3.25\n"},
      {"x\\n4.7e-10\\n5.2e-10\\n3.1e-10", "summary t --details | grep 'of mean'",
       "t of mean 0,6.842105263157895\n"},
  };
  for (const auto& [rows, command, text] : cases) {
    Run("printf '" + std::string(rows) + "\\n' > " + file + "; zolt load " + file + " t --replace");
    EXPECT_EQ(Run("zolt --csv " + std::string(command) + " 2> /dev/null").text, text) << command;
  }
}

// Half of the values are equal, so that the interquartile range is 0. The density is that of R with the same
// bandwidth.
TEST_F(ClientProgram, EstimatesDensitiesOfMostlyEqualValues) {
  Run("(echo x; yes 0 | head -80; seq 20) > " + file + "; zolt load " + file + " t");
  EXPECT_EQ(Run("zolt density t x --csv | awk -F, 'NR > 1 && $2 > most { most = $2 } END { printf \"%.3f\", "
                "most }'")
                .text,
            "0.157");
}

// Communities of different components can be counted together. Groups without edges are shown, too.
TEST_F(ClientProgram, ShowsAllComponentsOfGraphs) {
  Run("printf 'a,b,g\\nx,y,1\\ny,z,1\\np,q,1\\nr,r,2\\ns,s,2\\n' > " + file + "; zolt load " + file + " t");
  EXPECT_EQ(Run("zolt graph t a b --by g --show components --csv").text,
            "g,Component,Vertices,Communities\n1,1,3,1\n1,0,2,1\n2,0,1,1\n2,1,1,1\n");
  EXPECT_EQ(Run("zolt graph t a b --into k 2> /dev/null; zolt count k_vertices --by _Community_ --csv | cut "
                "-d, -f 2")
                .text,
            "Rows\n2\n1\n1\n3\n");
}

TEST_F(ClientProgram, IncludesGroupKeysInCsv) {
  Run("printf 'shop,size,n,m\\nRome,s,1,1\\nRome,l,2,3\\nOslo,s,3,4\\nOslo,l,5,6\\n' > " + file +
      "; zolt load " + file + " t");
  EXPECT_EQ(Run("zolt crosstab t size n --by shop --csv").text,
            "shop,size,1,2,3,5\nOslo,l,0,0,0,1\nOslo,s,0,0,1,0\nRome,l,0,1,0,0\nRome,s,1,0,0,0\n");
  EXPECT_THAT(
      Run("zolt fit t 'm = n' --by shop --csv").text,
      testing::AllOf(testing::StartsWith("shop,Effect,Parameter,"), testing::HasSubstr("\nRome,n,n,")));
  EXPECT_THAT(Run("zolt fit t 'm = n' --by shop").text, testing::Not(testing::HasSubstr("\n\n\n")));
}

// Saved results can be filtered.
TEST_F(ClientProgram, AnalysesSavedGraphComponents) {
  Run("printf 'a,b,c\\nx,y,m\\np,q,m\\nu,v,w\\n' > " + file + "; zolt load " + file + " t");
  Run("zolt graph t a b c --into k");
  EXPECT_THAT(Run("zolt graph k a b --by _HypGrp_").text,
              testing::HasSubstr("\ncomponents\n_HypGrp_  Component  Vertices  Communities\n0                "
                                 " 0         2            1  "));
  for (const std::string key : {"_Value_", "_Index_", "_Community_"}) {
    EXPECT_EQ(Run("zolt column k '" + key +
                  " = c' 2> /dev/null; zolt graph k a b --csv --show components --by " + key + " | wc -l")
                  .text,
              "4\n")
        << key;
  }
  const std::string name = "a_name_that_takes_31_characters";
  EXPECT_THAT(Run("zolt column k '" + name + " = 1'; zolt graph k a b --by " + name).text,
              testing::HasSubstr("\ncomponents\n" + name + "  Component"));
}

TEST_F(ClientProgram, FormatsDatesInGraphs) {
  Run("printf 'day,shop\\n2020-01-05,Rome\\n2020-01-05,Oslo\\n' > " + file + "; zolt load " + file + " t");
  EXPECT_THAT(Run("zolt graph t day shop --csv").text, testing::HasSubstr("\n2020-01-05,0,1,1\n"));
}

TEST_F(ClientProgram, DropsTemporaryTables) {
  Run("printf 'a,b,n\nx,y,1\np,q,2\n' > " + file + "; zolt load " + file + " t; zolt load " + file +
      " k_edges");
  const std::string memory = "zolt rows _T_ZOLTMEMORY TableAllocatedMemory --csv";
  const std::string before = Run(memory).text;
  EXPECT_THAT(Run("zolt graph t a b --into k").text, testing::HasSubstr("There is a table k_EDGES already."));
  EXPECT_EQ(Run("zolt graph t a b --by n --into m && zolt drop m m_vertices m_edges").exitCode, 0);
  Await([&] { return Run(memory).text == before; });
}

TEST_F(ClientProgram, DropsTemporaryTablesOfFailedCommands) {
  Run("for i in $(seq 60); do echo $((i/3)),p$((i%3)),$i,$((i*i%7)); done > " + file +
      "; sed -i '1i basket,item,x,y' " + file + "; zolt load " + file + " t");
  const std::string memory = "zolt rows _T_ZOLTMEMORY TableAllocatedMemory --csv";
  const std::string before = Run(memory).text;
  std::atomic<int> next;  // number of requests before the one that fails
  const Relay failing(
      geteuid(), address, [] {},
      [&next](QJPLIM_ACTION& header) {
        constexpr std::int32_t kUnknown = 9999;
        if (header.action != action::dropTable && next-- == 0) header.action = kUnknown;
        return std::string();
      });
  const std::string port = "ZOLT_PORT=" + std::to_string(failing.address.port) + " ";
  for (const std::string command :
       {"cluster t x y --into k", "graph t basket item", "rules t --basket basket --item item"}) {
    int failures = 0, saved = 0;
    for (int request = 0;; ++request) {
      next = request;
      failures += Run(port + "zolt " + command).exitCode != 0;
      const bool hasFailed = next < 0, isSaved = HasTable(address, "k");
      if (isSaved) AskDrop(address, "k");
      Await([&] { return Run(memory).text == before; });
      if (!hasFailed) break;
      saved += isSaved;  // only the message about the new table has failed
    }
    EXPECT_GT(failures, 3) << command;
    EXPECT_EQ(saved > 0, command.ends_with(" k")) << command;
  }
}

TEST_F(ClientProgram, FindsComponentsTooLargeForShortestPaths) {
  Run("(echo a,b; seq 70000 | sed 's/.*/x&,hub/') > " + file + "; zolt load " + file + " t");
  const std::string said = Run("zolt graph t a b").text;
  EXPECT_THAT(said, testing::HasSubstr("0     70001 "));
  EXPECT_THAT(said, testing::HasSubstr(
                        "the largest component has 70001 vertices. To compute it anyway, use --central.\n"));
  EXPECT_THAT(Run("zolt graph t a b --central --csv -n 1").text, testing::HasSubstr("hub,0,2449965000,1\n"));
}

TEST_F(ClientProgram, CountsTheTextsOfTopics) {
  Run("(echo Col1,body; for i in $(seq 12); do echo 7,apple pear plum cherry peach melon lemon orange grape; "
      "done;"
      " for i in $(seq 10); do echo 7,hammer saw drill nail screw pliers wrench chisel clamp; done;"
      " for i in $(seq 8); do echo 7,violin flute drum trumpet harp cello oboe piano guitar; done) > " +
      file + "; zolt load " + file + " t");
  const std::string answer =
      "topics\nTopic  Texts  Terms\n    1      8  trumpet, violin, guitar, piano, flute\n    2     10  "
      "wrench, pliers, hammer, chisel, screw\n    3     12  orange, cherry, peach, melon, "
      "lemon\n\nSentiment: 0 texts positive, 0 texts negative\n";
  EXPECT_EQ(Run("zolt text t body --topics 3 -n 0").text, answer);
  EXPECT_THAT(
      Run("zolt text t body --topics 3 -n 0 --id Col1 --into known").text,
      testing::AllOf(testing::StartsWith(answer),
                     testing::HasSubstr("Column \"Col1\" was renamed to \"Col1_2\" in known_TEXTS.\n")));
  EXPECT_EQ(Run("zolt tables | cut -d' ' -f1 | tail -n +2 | sort").text,
            "KNOWN_TERMS\nKNOWN_TEXTS\nKNOWN_TOPICS\nKNOWN_WEIGHTS\nT\n");
}

TEST_F(ClientProgram, SavesGroups) {
  Run("zolt load " + file + " t");
  EXPECT_EQ(Run("zolt top t n --into best 2> /dev/null; zolt count best").text, "2\n");
}

// Support is relative to all baskets, however often an item occurs in one of them.
TEST_F(ClientProgram, FindsSequencesOfManyBaskets) {
  Run("(echo who,what,day; printf '%s\\n' 1,a,1 1,a,2 1,a,3 1,a,4 1,a,5 1,b,6 2,a,1 2,b,2 3,a,1 4,c,1) > " +
      file + "; zolt load " + file + " t");
  EXPECT_EQ(Run("zolt rules t --basket who --item what --time day --support 0.5 --into often 2> /dev/null; "
                "zolt count often")
                .text,
            "sequence  baskets\na ==> b         2\n1\n");
  // Relative to all four baskets, not to the three with the most frequent item.
  EXPECT_THAT(Run("zolt rules t --basket who --item what --support 0.6").text,
              testing::HasSubstr("no two items occur together in 3 baskets"));
}

// With a minimum support of two baskets, all their common items would be frequent.
TEST_F(ClientProgram, FindsRulesDespiteLargeBaskets) {
  Run("(echo who,what; for i in $(seq 300); do echo 1,$i; echo 2,$i; done; for i in 3 4 5 6; do echo $i,tea; "
      "echo $i,milk; done) > " +
      file + "; zolt load " + file + " t");
  EXPECT_EQ(Run("zolt rules t --basket who --item what --csv | sort").text,
            "milk ==> tea,4,1,1.5\nrule,baskets,confidence,lift\ntea ==> milk,4,1,1.5\n");
  EXPECT_THAT(Run("zolt rules t --basket who --item what --where \"what = '7'\"").text,
              testing::HasSubstr("none of 2 baskets has two items"));
}

TEST_F(ClientProgram, ExplainsWhyThereAreNoRules) {
  Run("(echo who,what; for i in 1 2 3; do echo $i,tea; echo $i,milk; echo 1$i,tea; echo 2$i,tea; echo "
      "3$i,milk; "
      "echo 4$i,milk; done) > " +
      file + "; zolt load " + file + " t");
  const std::string command = "zolt rules t --basket who --item what ";
  for (const auto& [options, reason] :
       {std::pair("", "none reaches the minimum confidence (--confidence 0.5)."),
        std::pair("--support 4", "no two items occur together in 4 baskets (--support 4).")}) {
    EXPECT_EQ(Run(command + options).text, std::string("No rules: ") + reason + '\n');
    EXPECT_EQ(Run(command + options + " --csv").text, "rule,baskets,confidence,lift\n");
    EXPECT_EQ(Run(command + options + " --into made").exitCode, 1) << options;
  }
  EXPECT_EQ(Run("zolt tables --csv | wc -l").text, "2\n");
}

// There are too many pairs of items to find them all.
TEST_F(ClientProgram, CountsBasketsDespiteAHugeOne) {
  Run("(echo who,what; seq -f 1,%.0f 60000; for i in 2 3 4 5 6 7 8 9; do echo $i,tea; echo $i,milk; done) "
      "> " +
      file + "; zolt load " + file + " t");
  for (const std::string support : {"4", "0.4"}) {
    EXPECT_EQ(Run("zolt rules t --basket who --item what --csv --support " + support + " | sort").text,
              "milk ==> tea,8,1,1.125\nrule,baskets,confidence,lift\ntea ==> milk,8,1,1.125\n")
        << support;
  }
}

TEST_F(ClientProgram, ReplacesRecommendersOnlyOnSuccess) {
  EXPECT_EQ(Run("zolt recommender info --csv").text, "Recommender,Owner,Time\n");
  Run("printf 'user,item,rating\\na,x,5\\na,y,3\\nb,x,4\\n' > " + file + "; zolt load " + file + " t");
  const std::string create = "zolt recommender create films t";
  EXPECT_EQ(Run(create).exitCode, 0);
  EXPECT_THAT(Run(create).text, testing::HasSubstr("--replace"));
  EXPECT_EQ(Run(create + " --replace --user nobody").exitCode, 1);
  EXPECT_EQ(Run("zolt recommender info films").exitCode, 0);
  EXPECT_EQ(Run(create + " --replace; zolt recommender drop films").exitCode, 0);
}

TEST_F(ClientProgram, ReportsTheErrorOfRecommendations) {
  Run("awk 'BEGIN {print \"user,item,rating\"; for (u = 0; u < 40; ++u) for (i = 0; i < 12; ++i) "
      "if ((u * 7 + i * i) % 11 < 7) print u \",\" i \",\" 1 + (u + i + u * i % 3) % 5}' > " +
      file + "; zolt load " + file + " t; zolt recommender create r t");
  constexpr const char* kError = "Hold-out root mean squared error";
  EXPECT_THAT(Run("zolt recommender build r avg --hold-out 0.9").text, testing::HasSubstr(kError));
  EXPECT_THAT(Run("zolt recommender build r avg").text, testing::HasSubstr("--hold-out"));
  // Without a known error, an ensemble isn't preferred to other methods.
  Run("for m in slopeone knn ensemble; do zolt recommender build r $m; done");
  const std::string best = Run("zolt recommender for r 3 --csv").text;
  EXPECT_EQ(best, Run("zolt recommender for r 3 --method knn --csv").text);
  EXPECT_NE(best, Run("zolt recommender for r 3 --method ensemble --csv").text);
  EXPECT_THAT(Run("zolt recommender build r svd --penalty 0 --factors 4").text,
              testing::HasSubstr("--penalty"));
  EXPECT_THAT(Run("zolt recommender build r svd").text, testing::Not(testing::HasSubstr("--penalty")));
  Run("zolt recommender drop r");
}

// Rules are the default if users have rated few of the items, even repeatedly, and no condition selected
// ratings.
TEST_F(ClientProgram, ChoosesAMethodToRecommendItems) {
  for (const auto& [share, method] : {std::pair("7", "knn"), std::pair("3", "rules")}) {
    Run("awk 'BEGIN {print \"user,item,rating\"; for (u = 0; u < 40; ++u) for (i = 0; i < 12; ++i) "
        "if ((u * 7 + i * i) % 11 < " +
        std::string(share) +
        ") for (k = 0; k < 3; ++k) print u \",\" i \",\" 1 + (u + i + u * i % 3) % 5}' > " + file +
        "; zolt load " + file + " t --replace; zolt recommender create r t --replace");
    const auto isUsed = [&](const std::string& name) {
      return Run("zolt recommender for r 3 --csv").text ==
             Run("zolt recommender for r 3 --csv --method " + name).text;
    };
    Run("zolt recommender build r knn; zolt recommender build r rules --support 2");
    EXPECT_THAT(Run("zolt recommender info r --csv").text, testing::HasSubstr("Number of methods,2\n"));
    EXPECT_TRUE(isUsed(method)) << share;
    EXPECT_FALSE(isUsed(method == std::string("knn") ? "rules" : "knn")) << share;
    Run("zolt recommender build r rules --support 2 --where 'item > 2'");
    EXPECT_TRUE(isUsed("knn")) << share;
  }
  Run("zolt recommender drop r");
}

TEST_F(ClientProgram, FindsNumbersAmongSavedUsersAndItems) {
  Run("printf 'user,item,rating\n1,7,5\n1,12,3\n2,7,4\n2,12,2\n3,7,1\n3,12,1\n10,7,4\n' > " + file +
      "; zolt load " + file +
      " t; zolt recommender create r t; zolt recommender for r --all-users t --into best");
  EXPECT_EQ(Run("zolt count best --where \"User = '10' and Item = 12\"").text, "1\n");
  Run("zolt rules t --basket user --item item --into sets");
  EXPECT_EQ(Run("zolt count sets --where \"item1_f = '7' and _Rule_ = '7 ==> 12'\"").text, "1\n");
  // Also if the items of the other table are texts.
  Run("zolt load " + file + " texts --text item");
  EXPECT_EQ(Run("zolt rules texts --basket user --item item --match sets --csv | wc -l").text, "7\n");
  Run("zolt recommender drop r; zolt drop best; zolt drop sets; zolt drop texts");
}

TEST_F(ClientProgram, ChecksConditionsOfClustersInTheirTable) {
  Run("printf 'user,item,rating\na,x,5\na,y,3\nb,x,4\nb,z,2\nc,y,1\n' > " + file + "; zolt load " + file +
      " t; zolt recommender create r t");
  const std::string build = "zolt recommender build r cluster --clusters 2 --where ";
  EXPECT_THAT(Run(build + "'price > 10'").text, testing::HasSubstr("no item table"));
  Run("printf 'item,price,made\nx,11,2020-01-01\ny,12,2021-01-01\nz,5,2022-01-01\n' > " + file +
      "; zolt load " + file + " items; zolt recommender add r items --of items");
  Run("printf 'user,age\na,31\nb,32\nc,5\n' > " + file + "; zolt load " + file +
      " users; zolt recommender add r users --of users");
  EXPECT_THAT(Run(build + "'price > 10'").text, testing::HasSubstr("price > 10"));
  EXPECT_EQ(Run(build + "\"made < '2021-06-01'\"").exitCode, 0);
  EXPECT_THAT(Run(build + "'age > 10' --of users").text, testing::HasSubstr("age > 10"));
  EXPECT_THAT(Run(build + "'price > 10' --of users").text, testing::HasSubstr("There is no column price"));
  EXPECT_THAT(Run("zolt recommender build r knn --where 'price > 10'").text,
              testing::HasSubstr("There is no column price"));
  Run("zolt recommender drop r; zolt drop items; zolt drop users");
}

TEST_F(ClientProgram, JoinsAndDerivesTables) {
  Run("printf 'shop,land\\nRome,it\\nOslo,no\\n' > " + file + "; zolt load " + file + " lands");
  Run("printf 'shop,price\\nRome,3\\nOslo,4\\n,1\\nRome,5\\n' > " + file + "; zolt load " + file + " t");
  EXPECT_EQ(Run("zolt copy t --into spread --by shop --order -price; zolt head spread --csv").text,
            "spread: 4 rows, 2 columns.\nshop,price\n,1\nOslo,4\nRome,5\nRome,3\n");
  EXPECT_EQ(Run("zolt derive t --into prices 'all = price + 1' --keep shop --where 'price > 3'; "
                "zolt head prices --csv")
                .text,
            "prices: 2 rows, 2 columns.\nall,shop\n5,Oslo\n6,Rome\n");
  EXPECT_EQ(Run("zolt join t --into both --with lands:shop --view; zolt head both --csv").text,
            "both: 4 rows, 3 columns.\nshop,price,lands_land\nRome,3,it\nOslo,4,no\n,1,\nRome,5,it\n");
  // Texts with different column widths must not match by prefix.
  Run("printf 'town,size\nRome,1\nOslo,2\nOsloveien,3\n' > " + file + "; zolt load " + file + " towns");
  EXPECT_EQ(Run("zolt join lands --into wide --with towns:shop=town; zolt head wide --csv").text,
            "wide: 2 rows, 3 columns.\nshop,land,towns_size\nRome,it,1\nOslo,no,2\n");
  EXPECT_EQ(Run("zolt join towns --into more --with lands:town=shop; zolt head more --csv").text,
            "more: 3 rows, 3 columns.\ntown,size,lands_land\nRome,1,it\nOslo,2,no\nOsloveien,3,\n");
}

TEST_F(ClientProgram, ReportsRowsThatJoinsIgnore) {
  Run("printf 'item,units\nA,1\nB,2\n' > " + file + "; zolt load " + file + " t");
  Run("printf 'item,price\nA,3\nLong,4\nA,5\nLong,6\nA,7\n' > " + file + "; zolt load " + file + " items");
  EXPECT_EQ(Run("zolt join t --with items:item --with t:units --into both; zolt rows both --csv").text,
            "both: 2 rows, 4 columns.\n"
            "Ignored: 3 rows of items, because earlier rows have the same item.\n"
            "item,units,items_price,t_item\nA,1,3,A\nB,2,,B\n");
}

TEST_F(ClientProgram, ShowsStoredLevels) {
  Run("printf 'town\nRome\nOslo\n\"\"\nRome\n' > " + file);
  Run("zolt load --levels " + file + " t");
  EXPECT_EQ(Run("zolt columns t --csv").text, "Column,Type,Bytes,Format,Label,Levels\ntown,text,4,$,,3\n");
  EXPECT_EQ(Run("zolt count t --by town --csv").text, "town,Rows,%\n,1,25\nOslo,1,25\nRome,2,50\n");
}

TEST_F(ClientProgram, PlotsMoreLevelsThanCells) {
  Run("(echo name; seq -f n%03g 0 99) > " + file + "; zolt load " + file + " t");
  const std::string plot = Run("zolt scatter t name name").text;
  EXPECT_THAT(plot, testing::StartsWith("name\nn097 │ "));
  EXPECT_THAT(plot, testing::HasSubstr("\nn000 │█"));
  EXPECT_THAT(plot, testing::HasSubstr("\n      n000 n007 n014 "));
}

TEST_F(ClientProgram, ReportsTruncatedOutput) {
  Run("(echo n,word; for i in $(seq 30); do echo $i,w$i; done) > " + file + "; zolt load " + file + " t");
  const std::pair<const char*, const char*> cases[] = {
      {"rows t", "20 of 30 rows. Use -n 30 to show all.\n"},
      {"rows t --where 'n > 3'", "20 of 27 rows. Use -n 27 to show all.\n"},
      {"derive t 'm = n'", "20 of 30 rows. Use -n 30 to show all.\n"},
      {"top t n", "10 of 30 groups. Use -n 30 to show all.\n"},
      {"graph t n word", "10 of 60 rows. Use -n 60 to show all.\n"},
      {"rows t -n 30", ""},
      {"rows t -n 5", ""},
      {"rows t --where 'n > 10'", ""},
  };
  for (const auto& [words, note] : cases) {
    const std::string ask = "zolt " + std::string(words);
    EXPECT_EQ(Run(ask + " 2>&1 > /dev/null").text, note) << words;
    EXPECT_TRUE(Run(ask).text.ends_with(note)) << words;
    EXPECT_EQ(Run(ask + " --csv 2>&1 > /dev/null").text, "") << words;
  }
  EXPECT_EQ(Run("zolt top t word --csv | wc -l").text, "31\n");
}

TEST_F(ClientProgram, WritesRowsForUsersAndPrograms) {
  Run("zolt load " + file + " t");
  EXPECT_EQ(Run("zolt rows t n --order -n").text, "n\n2\n1\n");
  EXPECT_EQ(Run("zolt head t --rows 1 --csv").text, "n,größe\n1,\"日\n本\"\n");
  EXPECT_EQ(Run("zolt derive t 'half = n / 2' --keep n --csv").text, "half,n\n0.5,1\n1,2\n");
  EXPECT_EQ(Run("zolt derive t 'half = n / 2' --into halves; zolt head halves").text,
            "halves: 2 rows, 1 column.\nhalf\n 0.5\n 1\n");
  EXPECT_THAT(Run("zolt derive t 'half = / 2'").text, testing::StartsWith("Line 1, column 8: "));
}

TEST_F(ClientProgram, SelectsRowsByProgramsWithoutVariables) {
  Run("printf 'g,n\\nb,4\\na,1\\na,2\\nb,3\\n' > " + file + "; zolt load " + file +
      " t; zolt copy t --by g --into parts");
  const std::string first = "zolt derive parts 'if __first_in_partition then output'";
  EXPECT_EQ(Run(first + " --keep n --csv").text, "n\n1\n4\n");
  EXPECT_EQ(Run(first + " --keep n,g --csv").text, "n,g\n1,a\n4,b\n");
  EXPECT_EQ(Run("zolt derive t 'if n < 3 then delete' --keep n --into large; zolt rows large --csv").text,
            "large: 2 rows, 1 column.\nn\n4\n3\n");
  EXPECT_THAT(Run(first + " --keep m").text, testing::HasSubstr("There is no column m."));
  EXPECT_THAT(Run(first).text, testing::HasSubstr("assigns no value"));
}

TEST_F(ClientProgram, WritesAllTablesForPrograms) {
  Run("printf 'town,n,m\\n\"a, b\",0.123456789,1\\nOslo,,1\\n' > " + file + "; zolt load " + file +
      " t --text m");
  EXPECT_EQ(Run("zolt summary t --csv").text,
            "Column,Missing,Minimum,Maximum,Median,Mean,Std dev,Distinct,Most "
            "frequent\nn,1,0.123456789,0.123456789,0.123456789,0.123456789,,,\ntown,0,,,,,,2,\"a, b (1), "
            "Oslo (1)\"\nm,0,,,,,,1,1 (2)\n");
  EXPECT_EQ(Run("zolt columns t --csv | cut -d, -f 1,2").text, "Column,Type\ntown,text\nn,number\nm,text\n");
  EXPECT_EQ(Run("zolt top t town --csv | head -1").text, "Rank,town,Rows\n");
  EXPECT_THAT(Run("zolt graph t town m --csv").text,
              testing::StartsWith("Vertex,Component,Betweenness,Closeness\n"));
  EXPECT_EQ(Run("zolt graph t town m --csv --show components").text,
            "Component,Vertices,Communities\n0,3,1\n");
  EXPECT_EQ(Run("zolt graph t town m --csv --show part | tail -1").text,
            "There is no result table part. Use one of central, components.\n");
  // A single table has the name that it has beside others, or that of its command.
  for (const std::string ask : {"zolt crosstab t town m --show counts", "zolt count t --show count"}) {
    const Answer answer = Run(ask);
    EXPECT_EQ(answer.exitCode, 0) << ask;
    EXPECT_EQ(answer.text, Run(ask.substr(0, ask.find(" --show"))).text);
  }
  EXPECT_EQ(Run("zolt crosstab t town m --show measures").text,
            "There is no result table measures. The only one is counts.\n");
  EXPECT_THAT(Run("zolt transform t n --impute 5 --csv").text, testing::StartsWith("column,imputed"));
  Run("(echo a,b; seq -f %g,1 9; seq -f %g,9 101 109) > " + file + "; zolt load " + file + " c");
  EXPECT_EQ(Run("zolt cluster c a b --clusters 2 --csv | cut -d, -f 1,3,4").text,
            "Column,Rows,Mean\na,18,55\na,9,105\na,9,5\nb,18,5\nb,9,9\nb,9,1\n");
  Run("printf 'x,y,one\\n1,1,1\\n2,2,1\\n3,2,1\\n' > " + file + "; zolt load " + file + " r");
  EXPECT_THAT(
      Run("zolt correlation r --csv").text,
      testing::MatchesRegex("Column,x,y,one\nx,[01].*,0.8660254.*,\ny,0.8660254.*,[01].*,\none,,,\n"));
}

TEST_F(ClientProgram, GroupsByMonths) {
  Run("printf 'day,n\\n2015-01-31,1\\n2015/1/2,2\\n2016-2-29,3\\nNA,4\\n' > " + file + "; zolt load " + file +
      " t");
  EXPECT_EQ(Run("zolt rows t day --csv").text, "day\n2015-01-31\n2015-01-02\n2016-02-29\n\"\"\n");
  EXPECT_THAT(Run("zolt summary t n --by n:5.1 --csv").text, testing::HasSubstr("\n1.0,"));
  EXPECT_EQ(Run("zolt summary t n --by day:month --csv | cut -d, -f 1,2,4").text,
            "day,Values,Sum\n2015-01,2,3\n2016-02,1,3\n");
  EXPECT_THAT(Run("zolt summary t day").text, testing::HasSubstr("2015-01-02"));
  EXPECT_THAT(Run("zolt summary t day --details --csv").text, testing::HasSubstr("Maximum,2016-02-29\n"));
  EXPECT_EQ(Run("zolt aggregate t day:max n --by day:year --csv").text,
            "day,day:max,n:sum\n2015,2015-01-31,3\n2016,2016-02-29,3\n");
  EXPECT_EQ(Run("zolt count t --by day:month --csv 2> /dev/null | cut -d, -f 1,2").text,
            "day,Rows\n,1\n2015-01,2\n2016-02,1\n");
  EXPECT_EQ(Run("zolt crosstab t day:year n --csv").text, "day,1,2,3\n2015,1,1,0\n2016,0,0,1\n");
  Run("zolt derive t \"'order, day'n = day\" --keep n --into orders");
  for (const std::string day : {"'order, day'", "'order, day'n", "'ORDER, DAY'N"}) {
    EXPECT_EQ(Run("zolt count orders --by \"" + day + ":year,n\" --csv 2> /dev/null | tail -1").text,
              "2016,3,1,25\n")
        << day;
    EXPECT_THAT(Run("zolt aggregate orders n --time \"" + day + ":year\" --csv").text,
                testing::HasSubstr("\n2016,3\n"))
        << day;
    EXPECT_THAT(Run("zolt forecast orders n --time \"" + day + ":year\" --csv").text,
                testing::HasSubstr("\n2016,3,"))
        << day;
    EXPECT_EQ(Run("zolt crosstab orders \"" + day + ":year\" n --csv | tail -1").text, "2016,0,0,1\n") << day;
    EXPECT_EQ(Run("zolt aggregate orders \"" + day + ":max\" --csv | tail -1").text, "2016-02-29\n") << day;
    EXPECT_EQ(Run("zolt top orders n --rank \"" + day + ":max\" --csv | sed -n 2p").text, "1,3,2016-02-29\n")
        << day;
    EXPECT_EQ(Run("zolt join orders --with \"t:" + day + "=day\" --into both --replace").exitCode, 0) << day;
  }
  // The table's date format also applies to rows that are added later.
  EXPECT_EQ(Run("zolt append t " + file + "; zolt rows t day --csv --rows 5 | tail -1").text,
            "t: 4 rows added.\n2015-01-31\n");
  Run("printf 'day\\n2015-02-29\\n' > " + file);
  EXPECT_THAT(Run("zolt load " + file + " u --date day").text, testing::HasSubstr("isn't a date"));
  EXPECT_EQ(Run("zolt count u").exitCode, 1);
  // The table that was to be replaced stays unchanged.
  EXPECT_EQ(Run("zolt load " + file + " t --date day --replace").exitCode, 1);
  EXPECT_EQ(Run("zolt count t").exitCode, 0);
  Run("printf 'month,season\\n2015-01,2010-11\\n2015-02,2011-12\\n' > " + file);
  EXPECT_EQ(Run("zolt load " + file + " m 2> /dev/null; zolt rows m --csv").text,
            "month,season\n2015-01-01,2010-11\n2015-02-01,2011-12\n");
  Run("printf 'day\\n1/2/2015\\n' > " + file);
  EXPECT_THAT(Run("zolt load " + file + " u --date day").text, testing::HasSubstr("day:dmy or day:mdy"));
  EXPECT_THAT(Run("zolt load " + file + " u; zolt drop u").text, testing::HasSubstr("--date day:dmy"));
  EXPECT_EQ(Run("zolt load " + file + " u --date day:dmy; zolt head u").text,
            "u: 1 row, 1 column.\nday\n2015-02-01\n");
}

TEST_F(ClientProgram, CountsTheLastMonthByItself) {
  Run("(echo month,x; seq 12 | sed 's/$/,1/') > " + file + "; zolt load " + file + " t");
  EXPECT_EQ(Run("zolt aggregate t --time month:3 x:n --csv").text, "month,x:n\n0,2\n3,3\n6,3\n9,3\n12,1\n");
  EXPECT_EQ(Run("zolt aggregate t --time month:5 x:n --csv").text, "month,x:n\n0,4\n5,5\n10,3\n");
}

TEST_F(ClientProgram, ComparesDates) {
  Run("printf 'day,at,n\\n2015-01-31,2015-01-31 12:00,1\\n2015-02-01,2015-02-01 00:00:00,2\\n' > " + file +
      "; zolt load " + file + " t");
  const std::pair<const char*, const char*> cases[] = {
      {"day > '2015-01-31'", "2\n"},
      {"'2015-02-01' > day", "1\n"},
      {"day > 2015-01-31", "2\n"},
      {"day in ('2015-01-31', '2016-01-01') or n = 5", "1\n"},
      {"at >= '2015-02-01'", "2\n"},
      {"at = '2015-01-31T12:00:00' and n = 1", "1\n"},
      {"put(day, E8601DA10.) = '2015-02-01'", "2\n"},
      {"day not in ('2015-01-31')", "2\n"},
      {"year(at) = 2015 and day( at ) = 31", "1\n"},
      {"n = 2015 - 2 - 2012", "1\n"}};
  for (const auto& [clause, answer] : cases) {
    EXPECT_EQ(Run("zolt rows t n --csv --where \"" + std::string(clause) + "\" | tail -n +2").text, answer)
        << clause;
  }
  EXPECT_EQ(Run("zolt derive t \"isLate = day > '2015-01-31'\" --csv").text, "isLate\n0\n1\n");
  EXPECT_EQ(Run("zolt derive t 'next = day + 1; days = next - day' --csv").text,
            "next,days\n2015-02-01,1\n2015-02-02,1\n");
  EXPECT_EQ(
      Run("zolt derive t \"days = day - '2015-01-30'; hours = (at - 2015-01-31) / 3600; before = day - 1\" "
          "--csv")
          .text,
      "days,hours,before\n1,12,2015-01-30\n2,24,2015-01-31\n");
}

// Spreadsheets have them in headings and cells.
TEST_F(ClientProgram, FindsLineBreaks) {
  Run("printf '\"net\nsales\",town\n1,\"New\nYork\"\n5,New York\n' > " + file + "; zolt load " + file +
      " t; zolt append t " + file);
  EXPECT_EQ(
      Run("zolt columns t \"twice = 'net sales'n * 2\"; zolt aggregate t 'net sales:sum' twice:sum --csv")
          .text,
      "t: 4 rows, 3 columns.\nnet sales:sum,twice:sum\n12,24\n");
  EXPECT_EQ(
      Run("zolt count t --where \"town = 'New\nYork' and 'net sales'n = 1 and index(town, '\n') > 0\"").text,
      "2\n");
  EXPECT_EQ(Run("zolt load " + file + " york --where \"town = 'New\nYork'\"").text,
            "york: 1 row, 2 columns.\n");
  Run("printf 'id,note\n1,\"two\nlines\"\n2,\n3,one\n' > " + file + "; zolt load " + file + " notes");
  EXPECT_EQ(Run("zolt delete-rows notes --where \"note = 'two\nlines'\"").text,
            "notes: 1 of 3 rows deleted.\n");
  Run("zolt tree t 'net sales' town --model m; zolt predict t m --into made");
  EXPECT_EQ(Run("zolt count made --where \"'net sales_predicted'n + 0 = 'net sales'n\"").text, "4\n");
}

// The types of the columns are known only when the file has been read.
TEST_F(ClientProgram, ComparesDatesOfFiles) {
  Run("printf 'day,at,due,n\n1989-07-29,1989-07-29 12:00,29/07/1989,1\n"
      "2014-12-03,2014-12-03 00:00:00,3/12/2014,2\n,,,3\n1970-01-01,1970-01-01 23:59:59,1/1/1970,4\n' > " +
      file);
  const struct {
    const char *clause, *options, *rows;
  } cases[] = {
      {"day > '2000-01-01'", "", "2\n"},
      {"day > 2000-01-01", "--compress", "2\n"},
      {"at >= '1989-07-29 12:00:00'", "--date due:dmy", "1\n2\n"},
      {"year(at) = 1970", "--levels", "4\n"},
      {"due in ('1970-01-01', '2014-12-03')", "--date due:dmy", "2\n4\n"},
      {"day > '2'", "--text day", "2\n"},
      {"day = '1970-01-01' or n = 3", "--text day", "3\n4\n"},
  };
  for (const auto& [clause, options, rows] : cases) {
    const std::string load = " t --replace " + std::string(options) + " --where \"" + clause + '"';
    for (const std::string& source : {file, "/dev/stdin < " + file}) {
      EXPECT_EQ(Run("zolt load " + source + load).exitCode, 0) << clause;
      EXPECT_EQ(Run("zolt rows t n --csv").text, "n\n" + std::string(rows)) << clause;
    }
  }
  EXPECT_EQ(Run("zolt load " + file + " t --replace --where \"day < '1980-01-01'\" 2>&1 | grep missing").text,
            "1 of the selected rows has no value in day: missing values are less than all others.\n");
  const Answer refused = Run("zolt load " + file + " t --replace --where \"n > 'A'\"");
  EXPECT_EQ(refused.text, "n is a number, but 'A' isn't.\n");
  EXPECT_EQ(refused.exitCode, 1);
  EXPECT_THAT(Run("zolt load " + file + " t --replace --text n --where 'n > 1'").text,
              testing::StartsWith("t: 3 rows"));
}

// Ratings without a user or item don't count.
TEST_F(ClientProgram, ComparesDatesOfRecommenders) {
  Run("printf 'user,item,rating,day\na,x,5,2020-01-01\na,y,3,2020-01-02\nb,x,4,2020-01-03\n"
      "b,z,2,2020-01-04\n,x,1,2020-01-05\nb,,1,2020-01-06\n' > " +
      file + "; zolt load " + file + " t");
  Run("printf 'item,made,rank\nx,2001-01-31,2001-02-01\ny,2002-01-31,\nz,2003-01-31,2003-02-01\n' > " + file +
      "; zolt load " + file + " items");
  const auto count = [&](const std::string& options) {
    return Run("zolt recommender create r t --replace " + options +
               "; zolt recommender info r --csv | grep 'Number of ratings'")
        .text;
  };
  EXPECT_THAT(count("--where \"day > '2020-01-01'\""), testing::HasSubstr(",3"));
  EXPECT_THAT(count(""), testing::HasSubstr(",4"));
  Run("zolt recommender add r items --of items");
  EXPECT_THAT(Run("zolt recommender build r slopeone --where \"day > 'soon'\"").text,
              testing::HasSubstr("isn't a date"));
  EXPECT_EQ(
      Run("zolt recommender for r a --method avg --csv --where \"made > '2002-12-31'\" | cut -d, -f2,4-")
          .text,
      "Rank,item,made,rank\n1,z,2003-01-31,2003-02-01\n");
  Run("zolt drop items");
  EXPECT_THAT(Run("zolt recommender for r a --method avg --where \"made > '2002-12-31'\"").text,
              testing::HasSubstr("can't contain dates"));
  Run("zolt recommender drop r");
}

TEST_F(ClientProgram, RefusesUsersOfAnotherTypeThanInTheRatings) {
  Run("printf 'user,item,rating\na,x,5\n' > " + file + "; zolt load " + file + " t");
  Run("printf 'user\n1\n' > " + file + "; zolt load " + file + " users");
  EXPECT_EQ(Run("zolt recommender create r t; zolt recommender add r users --of users").text,
            "Column \"user\" has the wrong type, number instead of text or text instead of number.\n");
  Run("zolt recommender drop r; zolt drop users");
}

TEST_F(ClientProgram, AcceptsListsWithCommasOrBlanks) {
  Run("printf 'a,b,\"c, d\"\\n1,2,3\\n' > " + file + "; zolt load " + file + " t");
  for (const char* const columns : {"b a", "b,a"}) {
    EXPECT_EQ(Run("zolt rows t --csv " + std::string(columns)).text, "b,a\n2,1\n") << columns;
  }
  EXPECT_EQ(Run("zolt rows t --csv --order -a,b \"'c, d',a\"").text, "\"c, d\",a\n3,1\n");
}

TEST_F(ClientProgram, AcceptsNamesWithSpecialCharacters) {
  std::ofstream(file) << "id,net sales,\"a, b\",-x,x=y,day:month,it's,\"\"\"q\"\"\"\n"
                         "1,5,1,2,1,2024-01-31,7,1\n2,7,1,1,3,2024-02-01,7,1\n3,6,2,3,2,2024-02-02,8,2\n";
  ASSERT_EQ(Run("zolt load " + file + " t; zolt columns t \"' late'n = id\"").exitCode, 0);
  // Writes the ids in the order of the rows.
  const auto ids = [](const std::string& order) {
    return "rows t id --order " + order + " --csv | tail -n +2 | tr -d '\\n'";
  };
  const std::pair<std::string, const char*> cases[] = {
      {ids("'net sales'"), "132"},
      {ids("\"-'net sales'\""), "231"},
      {ids("'-\"net sales\"'"), "231"},
      {ids("\"'a, b' , -'net sales'\""), "213"},
      {ids("\"'-x'\""), "213"},
      {ids("\"-'-x'\""), "312"},
      {ids("-x=y"), "231"},
      {ids("\"'-net sales'\""), "231"},
      {ids("' late'"), "123"},
      {ids("id --order x=y"), "123"},
      {"copy t --by id --order \"-'-x'\" --into u; zolt drop u", "u: 3 rows, 9 columns.\nu: dropped.\n"},
      {"count t --by \"it's, 'a, b'\" --csv",
       "\"it's\",\"a, b\",Rows,%\n7,1,2,66.66666666666666\n8,2,1,33.33333333333333\n"},
      {"distinct t '\"net sales\"' --csv", "Column,Distinct,Missing\nnet sales,3,0\n"},
      {"distinct t \"'\"'\"q\"'\"', -x\" --csv", "Column,Distinct,Missing\n\"\"\"q\"\"\",2,0\n-x,3,0\n"},
      {"crosstab t \"it's,'a, b'\" --csv", "\"it's\",1,2\n7,2,0\n8,0,1\n"},
      {"aggregate t \"id:max, 'a, b':mean\" x=y --csv",
       "id:max,\"a, b:mean\",x=y:sum\n3,1.3333333333333333,6\n"},
      {"aggregate t 'a, b:mean' 'net sales:max,id' --csv",
       "\"a, b:mean\",net sales:max,id:sum\n1.3333333333333333,7,6\n"},
      {"crosstab t 'a, b' it\\'s --csv", "\"a, b\",7,8\n1,2,0\n2,0,1\n"},
      {"aggregate t id --by day:month:month --csv", "day:month,id:sum\n2024-01,1\n2024-02,5\n"},
      {"aggregate t day:month:max --by it\\'s --csv", "\"it's\",day:month:max\n7,2024-02-01\n8,2024-02-02\n"},
      {"count t --by it\\'s --by day:month:month --csv | cut -d, -f 1-3 | tail -n +2",
       "7,2024-01,1\n7,2024-02,1\n8,2024-02,1\n"},
      {"join t --with \"t:'x=y'=id\" --into u; zolt rows u t_id --csv", "u: 3 rows"},
      {"fit t \"id = 'x=y' it's\" --show effects --csv | cut -d, -f 1", "x=y"},
  };
  for (const auto& [words, text] : cases)
    EXPECT_THAT(Run("zolt " + words).text, testing::HasSubstr(text)) << words;
}

// Each name is written without its special characters, and then as the message suggests.
TEST_F(ClientProgram, SuggestsNamesThatCanBeCopied) {
  std::ofstream(file) << "id,-net sales,length=height,\"weight, net\",\"\"\"quoted\"\"\",it's here,[unit]\n"
                         "1,1,1,1,1,1,1\n2,2,2,2,2,2,2\n4,4,4,4,4,4,4\n";
  ASSERT_EQ(Run("zolt load " + file + " t; zolt columns t \"' leading'n = id\"").exitCode, 0);
  for (const std::string command : {"rows t @", "rows t --order @", "count t --by id,@", "aggregate t @:mean",
                                    "fit t @ = id", "join t --with t:@=id --into u --replace"}) {
    const auto write = [&](const std::string& word) {
      return "zolt " + command.substr(0, command.find('@')) + word + command.substr(command.find('@') + 1);
    };
    for (const char* const typed : {"'net sales'", "'length height'", "'weight net'", "quoted",
                                    R"("'\"quotd\"'")", "leading", "'its here'", "unit"}) {
      const std::string text = Run(write(typed)).text;
      constexpr std::string_view kBegin = "Did you mean ";
      const std::size_t begin = text.find(kBegin), end = text.rfind('?');
      ASSERT_TRUE(begin < end && end != text.npos) << write(typed) << '\n' << text;
      const std::string copied = write(text.substr(begin + kBegin.size(), end - begin - kBegin.size()));
      const Answer answer = Run(copied);
      EXPECT_EQ(answer.exitCode, 0) << copied << '\n' << answer.text;
    }
  }
}

// In lists of names, an argument that is the name of a column is this column.
TEST_F(ClientProgram, TakesNamesWithCommasInLists) {
  std::ofstream(file) << "id,\"Matrix, The\",Heat\n1,4,5\n2,3,3\n3,5,4\n";
  ASSERT_EQ(Run("zolt load " + file + " t").exitCode, 0);
  EXPECT_EQ(Run("zolt rows t id --order \"-Matrix, The\" --csv").text, "id\n3\n1\n2\n");
  const std::string name = "\"Matrix, The\"";
  const std::vector<std::string> commands = {"rows t " + name,
                                             "rows t id,Heat --order Heat,-id",
                                             "correlation t Heat " + name,
                                             "summary t " + name,
                                             "percentiles t " + name,
                                             "count t --by " + name,
                                             "aggregate t \"Matrix, The:mean\" --by " + name,
                                             "copy t --into u --replace --keep " + name,
                                             "load " + file + " t --replace --text \"'Matrix, The'\""};
  for (const std::string& command : commands) EXPECT_EQ(Run("zolt " + command).exitCode, 0) << command;
  EXPECT_EQ(Run("zolt load " + file + " t --replace --text " + name).text,
            "The file has no column \"Matrix\". Write names with commas in quotes: \"'Matrix, The'\"\n");
}

TEST_F(ClientProgram, TellsThatTextsOfNumbersAreSortedAsTexts) {
  Run("printf 'size,id\\n7,1\\n12,2\\nk.A.,3\\n10,4\\n' > " + file + "; zolt load " + file + " t");
  for (const std::string command : {"rows t --order -size", "aggregate t size:max", "aggregate t size:min"}) {
    EXPECT_THAT(Run("zolt " + command).text, testing::HasSubstr("load it with --number size.")) << command;
  }
  EXPECT_THAT(Run("zolt rows t --order id").text, testing::Not(testing::HasSubstr("--number")));
}

// Accounts balance if the same amounts are in both columns.
TEST_F(ClientProgram, SumsOfAmountsDontDependOnTheirOrder) {
  Run("printf 'account,debit,credit\\n1,0.1,0.3\\n1,0.2,0.2\\n1,0.3,0.1\\n2,1e9,0.01\\n2,0.01,1e9\\n' > " +
      file + "; zolt load " + file + " t; zolt aggregate t debit credit --by account --into sums");
  EXPECT_EQ(Run("zolt rows sums debit_sum credit_sum --csv").text,
            "debit_sum,credit_sum\n0.6,0.6\n1000000000.01,1000000000.01\n");
  EXPECT_EQ(Run("zolt count sums --where 'debit_sum ~= credit_sum'").text, "0\n");
}

// A point may separate thousands, if the column has such numbers.
TEST_F(ClientProgram, TellsHowNumbersAreRead) {
  Run("printf 'account,shop,sales,plan\\n8400,12,950,900\\n8300,14,12000,-9200\\n' > " + file +
      "; zolt load " + file + " t");
  const std::pair<std::string, std::string> kCases[] = {
      {"count t --where 'sales > 10.000'", "10.000 has decimals. Write thousands without a point.\n2\n"},
      {"update t 'sales = 1.250'",
       "1.250 has decimals. Write thousands without a point.\nNothing was changed. To change the rows "
       "anyway, add "
       "--force.\n"},
      {"count t --where 'sales * 1.100 > 987.654 and shop - 1.000 > 2.500'", "2\n"},
  };
  for (const auto& [command, answer] : kCases) EXPECT_EQ(Run("zolt " + command).text, answer) << command;
  Run("printf 'gross,tare\\n1250.125,10.250\\n9.500,1.000\\n' > " + file + "; zolt load " + file +
      " t --replace");
  EXPECT_EQ(Run("zolt count t --where 'gross > 10.000 and gross - tare > 10.250'").text, "1\n");
}

// The first digits of an account are its class.
TEST_F(ClientProgram, ComparesCodesByTheirFirstDigits) {
  Run("printf 'account\\n411000\\n445100\\n445710\\n707000\\n' > " + file + "; zolt load " + file +
      " t --text account");
  EXPECT_EQ(Run("zolt count t --where \"account >= '445' and account < '446'\"").text, "2\n");
  EXPECT_EQ(Run("zolt count t --where \"'5' > account\"").text, "3\n");
}

// The rows to be predicted may lack the column of the response.
TEST_F(ClientProgram, PredictsWithSavedModels) {
  Run("(echo id,x,kind,bought,price,large; for i in $(seq 40); do echo $i,$((i % 10)),k$((i % 3)),$([ $((i % "
      "10 + "
      "i % 7)) -gt 8 ]"
      " && echo yes || echo no),$((i % 10 * 3 + i % 7)),$((i % 10 / 5)); done) > " +
      file + "; zolt load " + file + " t");
  Run("printf 'id,x,kind\\n1,0,k1\\n2,9,k2\\n' > " + file + "; zolt load " + file + " new");
  const std::pair<const char*, const char*> models[] = {
      {"tree t", ""}, {"forest t", ""}, {"fit t", " ~ "}, {"network t", " = "}};
  for (const auto& [command, is] : models) {
    const std::string start = "zolt " + std::string(command), end = std::string(is) + " x kind' ";
    const auto model = [&](const char* target) {
      return *is ? start + " '" + target + end : start + ' ' + target + " x kind ";
    };
    const Answer kept =
        Run(model("bought") +
            "--model m --into own --keep id,bought > /dev/null 2>&1; zolt head own --csv --rows 1;"
            " zolt predict new m --keep id --csv; zolt drop m own 2> /dev/null");
    EXPECT_THAT(kept.text, testing::MatchesRegex(
                               "id,bought,bought_predicted,chance_of_yes\n1,no,no,0[.0-9e-]*\n"
                               "id,bought_predicted,chance_of_yes\n1,no,0[.0-9e-]*\n2,yes,[01][.0-9]*\n"))
        << command;
    EXPECT_THAT(
        Run(model("price") + "--model m > /dev/null 2>&1; zolt predict new m --csv; zolt drop m").text,
        testing::StartsWith("id,x,kind,price_predicted\n1,0,k1,"))
        << command;
  }
  EXPECT_EQ(Run("zolt tree t large x --model m > /dev/null 2>&1; zolt predict new m --keep id --csv").text,
            "id,large_predicted,chance_of_1\n1,0,0\n2,1,1\n");
  EXPECT_THAT(Run("zolt predict t new").text, testing::HasSubstr("isn't a model"));
  // Leading blanks distinguish classes.
  Run("(echo n,kind; for i in 1 2; do echo '1,\"a\"'; echo '5,\" a\"'; done) > " + file + "; zolt load " +
      file + " blanks; zolt fit blanks 'n = kind' --into fitted");
  EXPECT_EQ(Run("zolt rows fitted --csv --rows 2").text, "n,kind,n_predicted\n1,a,1\n5, a,5\n");
}

TEST_F(ClientProgram, TruncatesLongTextsToTheTerminal) {
  Run("(echo name,n,text; printf '%0200d,7,x%0200d\\n' 0 0) > " + file + "; zolt load " + file + " t");
  const std::string text = Run("script -qec 'stty cols 40; zolt head t' /dev/null").text;
  EXPECT_THAT(text, testing::HasSubstr("\n" + std::string(19, '0') + "…  7\r\n"));
  EXPECT_THAT(text, testing::HasSubstr("…  x" + std::string(16, '0') + "…\r\n"));
}

TEST_F(ClientProgram, RefusesLikelyMistakes) {
  Run("printf 'town,n\\nRome,1\\nOslo,2\\n' > " + file + "; zolt load " + file + " t");
  const std::pair<const char*, const char*> refused[] = {
      {"count t --where 'town = 5'", "town is a text. Put texts in quotes.\n"},
      {"derive t 'half = m / 2' --csv", "There is no column m.\n"},
      {"update t 'n = 3; m = 4'", "There is no column m.\n"},
      {"column t \"towns = town + 's'\"", "'s' isn't a number. To join texts, write || between them.\n"},
      {"update t 'n = 3' --where \"n > 'x'\"", "n is a number, but 'x' isn't.\n"},
      {"delete-rows t --where \"town = 'Rome' or 'Oslo'\"",
       "'Oslo' isn't a condition. Write town in ('Rome' 'Oslo') instead of town = 'Rome' or 'Oslo'.\n"}};
  for (const auto& [words, text] : refused) {
    const Answer answer = Run("zolt " + std::string(words));
    EXPECT_EQ(answer.text, text);
    EXPECT_EQ(answer.exitCode, 1) << words;
  }
  // The shell takes < and > for itself.
  for (const std::string rest : {"n", "n*n"}) {
    const Answer answer = Run("zolt update t 'n = 3' --where " + rest + " > /dev/null");
    EXPECT_THAT(answer.text,
                testing::StartsWith("The condition is only \"" + rest + "\", without a comparison. Put all"));
    EXPECT_EQ(answer.exitCode, 1);
  }
  EXPECT_THAT(Run("zolt load " + file + " u --where n > /dev/null").text,
              testing::HasSubstr("The condition is only \"n\", without a comparison."));
  EXPECT_THAT(Run("zolt update t 'town = town + n'").text,
              testing::EndsWith("uses a text that isn't a number. To concatenate texts, use \"||\".\n"));
  EXPECT_EQ(Run("zolt rows t --csv").text, "town,n\nRome,1\nOslo,2\n");
  EXPECT_EQ(Run("zolt update t \"m = n; n = '1'; if m > '1' then n = ''\" --where \"n < '3'\"").text,
            "t: 2 rows updated.\n");
  EXPECT_EQ(Run("zolt update t \"town = 'Roma'\" --where \"town = 'Rome'\"; zolt rows t town --csv").text,
            "t: 1 row updated.\ntown\nRoma\nOslo\n");
}

// Rows aren't lost for a mistake: those that were deleted can be restored, and only these are purged.
TEST_F(ClientProgram, PurgesDeletedRows) {
  Run("printf 'town,n\\nRoma,3\\nOslo,\\nBern,9\\n' > " + file + "; zolt load " + file + " t");
  const std::string note =
      "1 of the selected rows has no value in n: missing values are less than all others.\n";
  const std::pair<std::string, std::string> kCases[] = {
      {"columns t 'few = n < 5'", note + "t: 3 rows, 3 columns.\n"},
      {"delete-rows t --where 'n < 5'", note + "t: 2 of 3 rows deleted.\n"},
      {"restore-rows t --where 'missing(n)'", "t: 1 of 2 deleted rows restored.\n"},
      {"purge-rows t --where \"town = 'Oslo'\"",
       "purge-rows only removes rows that were deleted before. First delete these, then use purge-rows "
       "without "
       "--where. Write: zolt delete-rows t --where \"town = 'Oslo'\"\n"},
      {"purge-rows t", "t: 1 row purged.\n"},
      {"restore-rows t", "t: 0 of 0 deleted rows restored.\n"},
      {"rows t town --csv", "town\nOslo\nBern\n"},
  };
  for (const auto& [command, result] : kCases) EXPECT_EQ(Run("zolt " + command).text, result) << command;
}

// They can't be restored from a file.
TEST_F(ClientProgram, TellsThatDeletedRowsAreOmitted) {
  Run("printf 'town,n\\nRoma,3\\nOslo,1\\nBern,9\\n' > " + file + "; zolt load " + file + " t");
  EXPECT_THAT(Run("zolt info t --csv").text, testing::Not(testing::HasSubstr("eleted")));
  EXPECT_EQ(Run("zolt save t " + file + " --replace").text, file + ": 3 rows.\n");
  Run("zolt delete-rows t --where 'n < 5'");
  EXPECT_THAT(Run("zolt info t --csv").text, testing::EndsWith("\nDeleted rows,2\n"));
  const std::string omitted = "Omitted: 2 deleted rows.\n";
  for (const char* const ending : {".csv", ".arrow", ".zolt"}) {
    const std::string saved = file + ending;
    EXPECT_EQ(Run("zolt save t " + saved + "; rm " + saved).text, saved + ": 1 row.\n" + omitted);
    EXPECT_EQ(Run("zolt save t " + saved + " --where 'n > 5'; rm " + saved).text, saved + ": 1 row.\n");
  }
}

TEST_F(ClientProgram, ComparesDatesThatAreTexts) {
  Run("printf 'sent,fee\\n03/07/2024,none\\n04/07/2024,3\\n' > " + file + "; zolt load " + file + " texts");
  Run("zolt copy texts --into all; zolt columns all 'day = substr(sent, 1, 2)'");
  // Only the table has this column, which it computes for new rows.
  EXPECT_EQ(Run("zolt append all --from texts --where 'day < 4'").text, "all: 3 rows, 3 columns.\n");
  EXPECT_EQ(Run("zolt append all --from texts --where \"day = '03'\"").text, "all: 4 rows, 3 columns.\n");
  Run("printf 'version,paid,at\\n1.9.4,28/11/25,2024-03-15 09:30\\n1.10.12,02/12/25,2024-03-31 16:45\\n"
      "2.0.10,k.A.,2024-04-01\\n' > " +
      file + "; zolt load " + file + " dated");
  const std::pair<std::string, std::string> kDated[] = {
      {"version = '1.10.12'", "1\n"},
      {"paid = '2025-11-28'",
       "No row has paid = '2025-11-28'. It has texts such as 02/12/25, 28/11/25, k.A..\n0\n"},
      {"paid in ('28/11/25' '29/11/25')", "1\n"},
      {"at <= '2024-04-01'", "3\n"},
      {"at <= '2024-03-31'",
       "A date without a time means midnight. All of this day is '2024-03-31' <= at < '2024-04-01'.\n1\n"},
      {"floor(at / 86400) = '2024-03-31'", "1\n"},
  };
  for (const auto& [where, answer] : kDated)
    EXPECT_EQ(Run("zolt count dated --where \"" + where + "\"").text, answer) << where;
}

// A column without values has the type of texts.
TEST_F(ClientProgram, LeavesMissingValuesMissing) {
  Run("printf 'id,kind,discount\n1,a,\n2,b,\n' > " + file + "; zolt load " + file + " t");
  const std::pair<const char*, const char*> cases[] = {
      {"count t --where 'discount > 0 or discount in (1 2)'", "0\n"},
      {"density t discount", "No row has a value in \"discount\".\n"},
  };
  for (const auto& [words, text] : cases) EXPECT_EQ(Run("zolt " + std::string(words)).text, text);
  // The server would write "." into the rows.
  EXPECT_THAT(Run("zolt column t \"sort = kind; if id = 2 then sort = .\"").text, testing::HasSubstr("''"));
  EXPECT_EQ(Run("zolt update t 'discount = discount * 2; if id = 2 then kind = .'; zolt rows t --csv").text,
            "t: 2 rows updated.\nid,kind,discount\n1,a,\n2,,\n");
  EXPECT_EQ(Run("zolt update t \"discount = 'none'\" --where 'id = 1'; zolt rows t --csv").text,
            "t: 1 row updated.\nid,kind,discount\n1,a,none\n2,,\n");
}

// R and Python write TRUE and True, which become texts.
TEST_F(ClientProgram, TellsWhichTextsAColumnHas) {
  Run("printf 'name,late flag,wind\\nAmy,True,3\\nBob,False,5\\nCy,,5\\n' > " + file + "; zolt load " + file +
      " t; zolt copy t --where 'wind > 9' --into none");
  const std::string noCondition =
                        "'late flag'n is a text, not a condition. Write for example: 'late flag'n = 'yes'\n",
                    noText = "No row has late flag = 'yes'. Did you mean True?\n";
  const std::pair<std::string, std::string> kCases[] = {
      {"count t --where \"not 'late flag'n\"", noCondition},
      {"append none --from t --where \"'late flag'n and wind > 3\"", noCondition},
      {"load " + file + " new --where \"not 'late flag'n\"", noCondition},
      {"count t --where \"'late flag'n = 'yes'\"", noText + "0\n"},
      {"load " + file + " new --where \"'late flag'n = 'yes'\"", "new: 0 rows, 3 columns.\n"},
      {"load " + file + " new --replace --where \"name <> 'Amy'\"", "new: 2 rows, 3 columns.\n"},
      {"load " + file + " new --replace --where \"name <> 'amy'\"",
       "new: 3 rows, 3 columns.\nNo row has name = 'amy'. Did you mean Amy?\n"},
      {"count t --where \"'late flag'n = TRUE\"", "There is no column TRUE. Put text in quotes.\n"},
      {"count t --where \"'late flag'n = 'TRUE'\"", "No row has late flag = 'TRUE'. Did you mean True?\n0\n"},
      {"update t 'wind = 1' --where \"'late flag'n not in ('True' 'Fal%') and not missing('late flag'n)\"",
       "No row has late flag = 'Fal%'. Did you mean False?\nNothing was changed. To change the rows anyway, "
       "add --force.\n"},
      {"count t --where \"'late flag'n = 'True' or missing('late flag'n)\"", "2\n"},
  };
  for (const auto& [command, told] : kCases) EXPECT_EQ(Run("zolt " + command).text, told) << command;
  Run("printf 'id,paid\\n1,Y\\n2,N\\n' > " + file + "; zolt load " + file + " t --replace");
  EXPECT_EQ(Run("zolt delete-rows t --where 'paid and id < 9'").text,
            "paid is a text, not a condition. Write for example: paid = 'yes'\n");
  EXPECT_THAT(Run("zolt count t --where name = \"it's\"").text,
              testing::EndsWith("--where \"name = 'it''s'\"\n"));
}

TEST_F(ClientProgram, ComparesColumnsWithNamesOfOperators) {
  Run("printf 'in,or\\n12,TRUE\\nx,new\\n' > " + file + "; zolt load " + file + " t");
  EXPECT_EQ(Run("zolt count t --where \"or = 'new' and not missing(in)\"").text, "1\n");
  EXPECT_EQ(Run("zolt count t --where 'in + 0 = 12 or missing(or)'").text, "1\n");
}

// Programs contain formulas for computed columns, which the scored table may also have.
TEST_F(ClientProgram, AppliesModelsOfComputedColumns) {
  Run("(echo x,y,z,path; for i in $(seq 30); do echo \"$i,$((i % 7)),$((i * i % 11)),$((i % 2))/*\"; "
      "done) > " +
      file + "; zolt load " + file + " t; zolt column t 'sum = x + y'; zolt column t 'far = x * z'");
  Run("zolt derive t 'one = 1' --keep sum --into stored; printf 'x,y\\n1,1\\n' > " + file + "; zolt load " +
      file + " others");
  const std::pair<const char*, const char*> learnt[] = {{"fit t 'z = sum'", "P_z"},
                                                        {"cluster t sum z", "ClusterID"},
                                                        {"network t z = path sum", "NN_z"},
                                                        {"transform t sum --bins 3", "_TRAN1_sum"}};
  for (const auto& [command, result] : learnt) {
    Run("zolt " + std::string(command) + " --code > " + file);
    const std::string score = "zolt derive t --csv --read " + file + " --only " + result;
    const std::string own = Run(score).text;
    EXPECT_THAT(own, testing::MatchesRegex(std::string(result) + "\n(-?[0-9.]+\n)+")) << command;
    Run("zolt columns t --drop far; zolt columns t --drop sum");
    EXPECT_EQ(Run(score).text, own) << command;  // computed by formulas
    Run("zolt column t 'sum = x + y'; zolt column t 'far = x * z'");
  }
  EXPECT_EQ(
      Run("zolt fit t 'sum = x y' --model m > /dev/null 2>&1; zolt predict t m --keep sum --csv | head -2;"
          " zolt predict others m --csv")
          .text,
      "sum,sum_predicted\n2,2\nx,y,sum_predicted\n1,1,2\n");
  EXPECT_THAT(Run("zolt fit t 'x = sum' --model s > /dev/null 2>&1; zolt predict stored s --csv").text,
              testing::StartsWith("one,sum,x_predicted\n1,2,"));
  // If the column is text in another table, its numeric values are used.
  Run("zolt cluster t sum --code > " + file + ".code; printf 'sum\\nabc\\n3\\n' > " + file + "; zolt load " +
      file + " texts");
  EXPECT_THAT(Run("zolt predict texts s --csv 2> /dev/null").text,
              testing::MatchesRegex("sum,x_predicted\nabc,\n3,[0-9.]+\n"));
  EXPECT_THAT(
      Run("zolt derive texts --only ClusterID --csv --read " + file + ".code; rm " + file + ".code").text,
      testing::MatchesRegex("ClusterID\n-1\n[0-9]\n"));
}

// On a full disk the rest of a truncated output may be lost as well.
TEST_F(ClientProgram, ReportsIncompleteOutput) {
  Run("(echo n; seq 100000) > " + file + "; zolt load " + file + " t");
  for (const char* const command : {"rows t --csv", "rows t -n 100000", "derive t 'm = n' --csv"}) {
    const Answer answer = Run("zolt " + std::string(command) + " > /dev/full");
    EXPECT_EQ(answer.exitCode, 1) << command;
    EXPECT_THAT(answer.text, testing::HasSubstr("can't be written")) << command;
  }
}

// Another process may create the file while rows are written.
TEST_F(ClientProgram, KeepsFilesCreatedMeanwhile) {
  (void)Run("zolt load " + file + " t");
  for (const std::string ending : {".csv", ".arrow", ".zolt"}) {
    const std::filesystem::path saved = file + ending;
    const Relay relay(getuid(), address, [&] {
      const bool hasBegun =
          std::filesystem::exists(saved.parent_path() / ('.' + saved.filename().string() + ".part"));
      if (hasBegun) std::ofstream(saved) << "theirs";
    });
    const std::string command =
        "ZOLT_PORT=" + std::to_string(relay.address.port) + " zolt save t " + saved.string();
    EXPECT_EQ(Run(command + "; cat " + saved.string()).text,
              "There is a file " + saved.string() + " already.\ntheirs");
    EXPECT_EQ(Run(command + " --replace").text, saved.string() + ": 2 rows.\n");
    std::filesystem::remove(saved);
  }
}

// Another client may move the new rows to another table at once. Appending them again would add them twice.
TEST_F(ClientProgram, AppendsToTablesThatAreDroppedAfterwards) {
  const Relay relay(getuid(), address, [&] { Run("[ $(zolt count t) = 2 ] || zolt drop t"); });
  for (const std::string& source : {file, std::string("--from more")}) {
    Run("zolt load " + file + " t; zolt load " + file + " more --replace");
    const Answer answer = Run("ZOLT_PORT=" + std::to_string(relay.address.port) + " zolt append t " + source);
    EXPECT_EQ(answer.exitCode, 0) << answer.text;
    EXPECT_EQ(Run("zolt count t").exitCode, 1);
  }
}

TEST_F(ClientProgram, TellsIfAppendedRowsLimitTheAccessToTheTable) {
  Run("umask 022; zolt load " + file + " t; zolt load " + file + " open; umask 077; zolt load " + file +
      " secret");
  for (const auto& [source, isTold] : {std::pair("open", false), {"secret", true}, {"secret", false}}) {
    const Answer answer = Run(std::string("umask 022; zolt append t --from ") + source);
    EXPECT_EQ(answer.exitCode, 0) << answer.text;
    EXPECT_EQ(answer.text.find("Fewer users can read t now") != answer.text.npos, isTold) << answer.text;
  }
}

TEST_F(ClientProgram, LeavesFilesAsTheyWereWhenTheDiskIsFull) {
  const std::string disk = file + "_disk";
  const auto onDisk = [&](const std::string& commands) {
    return Run("mkdir " + disk + "; unshare -rm sh -c 'mount -t tmpfs -o size=64k none " + disk + " && cd " +
               disk + " && " + commands + "'; rmdir " + disk);
  };
  if (onDisk("echo ready").text != "ready\n") GTEST_SKIP() << "Only root can mount a small file system.";
  (void)Run("zolt load " + file + " t; zolt derive t \"do i = 1 to 1e5; output; end;\" --into many");
  for (const std::string name : {"t.csv", "t.arrow", "t.zolt"}) {
    EXPECT_EQ(onDisk("zolt save t " + name + " 2> /dev/null; cp " + name + " before; zolt save many " + name +
                     " --replace; cmp before " + name + "; ls -A")
                  .text,
              name + " can't be written: the disk is full.\nbefore\n" + name + "\n");
  }
}

TEST_F(ClientProgram, SplitsTablesThatAreTooWideForTheTerminal) {
  Run("zolt load " + file + " t");
  EXPECT_EQ(Run("script -qec 'stty cols 25; zolt columns t' /dev/null").text,
            "Column  Type    Bytes\r\n"
            "n       number      8\r\n"
            "größe   text        7\r\n"
            "\r\n"
            "Column  Format  Label\r\n"
            "n       BEST\r\n"
            "größe   $\r\n");
}

TEST_F(ClientProgram, ExplainsErrors) {
  const std::string longName = "zolt count " + std::string(300, 'n');
  const struct {
    std::string words;
    int exitCode;
    const char* text;
  } cases[] = {
      {"zolt", 2, "The command is missing"},
      {"zolt --help", 0, "\nTables:\n  append "},
      {"zolt lod x y", 2, "There is no command lod. Did you mean load?\n"},
      {"zolt --prt 3 tables", 2, "tables has no option --prt. Did you mean --port?\n"},
      {"zolt count t --were x", 2, "count has no option --were. Did you mean --where?\n"},
      {"zolt load x ''", 2, "is empty"},
      {"zolt load x.csv " + file, 2, "is a file, not a name for the table"},
      {"zolt load x --on-server --where \"day > '2015-01-31'\"", 2, "--where can't contain dates"},
      {"zolt load x --on-server --where \"day - n > '2015-01-31'\"", 2, "--where can't contain dates"},
      {"zolt load x --on-server --where 'year(day) = 2015'", 2, "functions of dates"},
      {"zolt load " + file + " s; zolt delete-rows s", 2, "--all"},
      {"zolt crosstab t a b --values n", 2, "crosstab has no option --values. Did you mean --cells?"},
      {"zolt fit t a = b --csv --table effects", 2, "fit has no option --table. See 'zolt help fit'.\n"},
      // With all words in their order.
      {"zolt --by 'unit price' count t --where 'n > 1'", 2,
       "Write: zolt count t --where 'n > 1' --by 'unit price'\n"},
      {"zolt recommender --of items add films t", 2, "Write: zolt recommender add films t --of items\n"},
      {"zolt save --file t.csv t", 2, "save has no option --file. See 'zolt help save'.\n"},
      {"zolt count --table t --by n", 2, "Unexpected option: --table. Write: zolt count t --by n\n"},
      {"zolt count t by n", 2, "Unexpected word: \"by\". Write: zolt count t --by n\n"},
      {"zolt count t —by n", 2, "count has no option —by. Did you mean --by?\n"},
      // Nothing that deletes or stops is proposed by similarity.
      {"zolt dorp t", 2, "There is no command dorp. See 'zolt help'.\n"},
      {"zolt stpo", 2, "There is no command stpo. See 'zolt help'.\n"},
      {"zolt delete-row t --where 'n = 1'", 2, "There is no command delete-row. See 'zolt help'.\n"},
      {"zolt columns t --dorp n", 2, "columns has no option --dorp. See 'zolt help columns'.\n"},
      {"zolt count t --by", 2, "--by requires a value."},
      {"zolt derive t", 2, "Missing argument: program. See 'zolt help derive'.\n"},
      {"zolt update t n = 3", 2, "Unexpected word: \"=\". See 'zolt help update'.\n"},
      {"zolt cluster t n -k 2", 2, "cluster has no option -k. Did you mean --clusters?"},
      {"zolt mean t n", 2, "There is no command mean. Did you mean summary?"},
      {"zolt show", 2, "There is no command show. Did you mean tables?"},
      {"zolt show t", 2, "There is no command show. Did you mean rows?"},
      {"zolt count t --group-by n", 2, "count has no option --group-by. Did you mean --by?"},
      {"zolt rows t --order-by n", 2, "rows has no option --order-by. Did you mean --order?"},
      {"zolt drop t --order-by n", 2, "drop has no option --order-by. See 'zolt help drop'.\n"},
      {"zolt join t --on s:n --into u", 2, "join has no option --on. Did you mean --with?"},
      {"zolt fit s n", 2, "Missing predictors of n. See 'zolt help fit'.\n"},
      {"zolt fit s 'n = größe *'", 2, "Invalid model"},
      {"zolt fit s 'n = n*größe - n:größe'", 2, "no effect n:größe to leave out. Write: - n*größe\n"},
      {"zolt fit s net n = größe", 2, "Invalid model"},
      {"zolt fit table s n = größe", 1, "There is no table table. Write: zolt fit s n '=' größe\n"},
      {"zolt scatter s n", 2, "n requires a column for the horizontal axis. See 'zolt help scatter'.\n"},
      {"zolt aggregate s n --into u", 2, "--by or --time"},
      {"zolt append s " + file + " --where 'n > 1'", 2, "--where"},
      {"env -u ZOLT_PORT zolt --help", 0, "UINT=7000"},
      {"zolt load " + file + " t; zolt derive t 'm = n' --keep x", 1, "There is no column x."},
      {"zolt cluster t n größe", 1, "größe contains text, but cluster requires numbers"},
      {"zolt top t n --rank n:median", 1, "Use one of max, mean, min, n, sum; 'zolt aggregate' has more."},
      {"zolt top t n --rank n:avg", 1, "Unknown statistic \"avg\". Did you mean n:mean?"},
      {"zolt aggregate t n:avg", 2, "Unknown statistic \"avg\". Did you mean n:mean?"},
      {"zolt rows t --order 'größe,n DESC'", 1, "There is no column n DESC. Did you mean -n?"},
      {"zolt rows t 'n desc' --order n", 1, "There is no column n desc.\n"},
      {"zolt copy t --by n --into parts; zolt append parts --from t", 1,
       "First partition the rows like the table: zolt copy SOURCE --by COLUMNS --into NEW"},
      {"zolt update parts 'if not __first_in_partition then n = 0'", 1,
       "zolt columns parts 'first = __first_in_partition'\n"},
      {"zolt derive t 'm + n; if __LAST_in_partition then output'", 1,
       "t isn't partitioned. Partition a copy: zolt copy t --by COLUMNS --into NEW\n"},
      {"zolt derive t 'm = x /* __first_in_partition */'", 1, "There is no column x"},
      {"zolt join t --with s:x --into u", 1, "There is no column x in t."},
      {"zolt recommender dorp r", 2, "There is no command recommender dorp. Use one of create, "},
      {"zolt append t x --from s", 2, "file can't be combined with --from."},
      {"zolt count 't '", 1, "There is no table t . Did you mean t?\n"},
      {"zolt rows n from t -n 1", 1, "There is no table n. Write: zolt rows t n -n 1\n"},
      {"zolt rows n t -n 1", 1, "There is no table n. Write: zolt rows t n -n 1\n"},
      {"zolt rows t order n", 1, "There is no column order. Write: zolt rows t --order n\n"},
      {"zolt rows t order", 1, "There is no column order.\n"},
      {"zolt append t --from nothing", 1, "There is no table nothing.\n"},
      {"zolt columns t --drop nothing", 1, "There is no column nothing.\n"},
      {"zolt rows t --where 'n >'", 1, "--where: Line 1, column 4: expected a value"},
      {"zolt aggregate t n --time n:5 --where 'n > 9'", 1, "No row has a value in the --time column.\n"},
      {"zolt boxplot t größe", 1, "Column \"größe\" of table \"t\" is not numeric.\n"},
      {"zolt fit t n = größe --link log", 2, "--link requires --distribution. See 'zolt help fit'.\n"},
      {"zolt fit t n = größe --link logit", 2, "such as --distribution binary.\n"},
      {"zolt delete-rows t --all --where 'n = 1'", 2, "--where can't be combined with --all."},
      {"zolt transform t n --at 5", 2, "--at: expected 2 values, not 1\n"},
      {"zolt transform t n --at 0.07,0.95", 2, "--at: expected percentages. Write: --at 7,95\n"},
      {"zolt percentiles t n --at 0.25,0.5", 2,
       "--at: expected percentages. Write: --at 25,50. For percentiles"},
      {"zolt tables --keys /nowhere", 2, "There are no access keys at /nowhere"},
      {"zoltserver --port 0 --keys /nowhere", 1, "to the folder \"/nowhere\", which doesn't exist.\n"},
      {"zolt help recommender build", 0, "Usage: zolt recommender build [OPTIONS] name [method]"},
      {"zolt recommender drop", 2, "Missing argument: name. See 'zolt help recommender drop'.\n"},
      {"zolt aggregate t größe", 1, "größe has no numbers to sum. Write größe:n, for example.\n"},
      {"zolt aggregate t n --by n größe", 1, "To group by it, write: --by n,größe\n"},
      {"zolt aggregate t n größe:median", 1, "größe has no numbers. Write größe:n, for example.\n"},
      {"zolt top t n --rank größe:n", 1, "größe has no numbers. To count rows, use a column with numbers"},
      {"zolt fit t 'n = m'", 1, "There is no column m.\n"},
      // Also in conditions and temporary copies of the command.
      {"zolt scatter t n = m", 1, "There is no column m.\n"},
      {"zolt assess t m = n", 1, "There is no column m.\n"},
      {"zolt crosstab t n größe --frequency m", 1, "There is no column m.\n"},
      {"zolt forecast t m --time n --by größe", 1, "There is no column m.\n"},
      {"zolt aggregate t n --time m:hour", 1, "There is no column m.\n"},
      {"zolt tree t größe = n --class m", 1, "There is no column m.\n"},
      {"zolt copy t --into a+b; zolt rows a-b", 1, "Did you mean a+b?\n"},
      {"zolt count t --by n größe", 2, "Names in a list are separated by commas: --by n,größe\n"},
      {"zolt fit t n = größe --by a 'b c' d", 2, "separated by commas: --by 'a,b c,d'\n"},
      {"zolt count t --by a , \"'b, c'\"", 2, "separated by commas: --by \"a,'b, c'\"\n"},
      {"zolt count t --by größe,unit price", 2, "part of a name, write: --by 'größe,unit price'. "},
      {"zolt fit t n größe --by a b", 1, "There is no column b.\n"},
      {"zolt derive t --keep n größe 'm = n'", 2, "separated by commas: --keep n,größe\n"},
      // The next word may be an option without its dashes, if a value follows it.
      {"zolt load x t --text code date day:dmy", 2,
       "Unexpected word: \"date\". Write: zolt load x t --text code --date day:dmy\n"
       "Names in a list are separated by commas: --text code,date,day:dmy\n"},
      {"zolt load x t --text order date --number n", 2, "part of a name, write: --text 'order date'. "},
      {"zolt fit t n = größe --by a where 'n > 1'", 2, "größe --by a --where 'n > 1'\n"},
      // Words after a list that don't belong to it.
      {"zolt derive t --keep n 'm = n' größe", 2, "Unexpected word: \"größe\". See 'zolt help derive'"},
      {"zolt derive t 'm = n' --keep n from t", 2, "Unexpected word: \"from\". See 'zolt help derive'"},
      {"zolt count --by n t größe", 2, "Unexpected word: \"größe\". See 'zolt help count'"},
      {"zolt fit t n = größe --by a b*c", 1, "There is no column b.\n"},
      {"zolt fit t n = größe '*' --by a b", 1, "There is no column b.\n"},
      {"zolt network t n = größe --hidden 5 b", 1, "There is no column b.\n"},
      {"zolt assess t n = größe --event 5 b", 2, "größe contains classes"},
      {"zolt optimize t '_objfnc_ = 3*m;' --start m=0", 1, "limit of"},
      {"zolt tables --port 70000", 2, "65535"},
      {"zolt tables --port 1", 1, "Can't connect to 127.0.0.1:1."},
      {"zolt column t 'if n > 1 then big = 1; else small = 1;'", 2, "--only"},
      {longName, 1, "longer than 255 bytes"},
      {"zolt count nothing", 1, "There is no table nothing.\n"},
      {"zolt count nothing --by day:month", 1, "There is no table nothing.\n"},
      {"zolt tables > /dev/full", 1, "can't be written"},
      {"zolt --help > /dev/full", 1, "can't be written"},
      {"printf 'a b,c\n1,x\n' > " + file + "; zolt load " + file +
           " s --replace; zolt aggregate s c --by 'a b'",
       1, "write: --by 'a b,c'\n"},
      {"zolt fit s a b = c", 2, "in quotes: 'a b'\n"},
      // Columns without values aren't texts.
      {"printf 'k,none\n1,\n' > " + file + "; zolt load " + file +
           " s --replace; zolt aggregate s k none:mean --csv",
       0, "k:sum,none:mean\n1,\n"},
      {"printf 'k,my load\n1,<50\n2,\"1,250\"\n3,340\n' > " + file + "; zolt load " + file +
           " beds; zolt aggregate beds 'my load:p90'",
       1, "for example. To read its texts as numbers, load it with --number 'my load'.\n"},
      {"zolt percentiles beds 'my load'", 1,
       "is not numeric. To read its texts as numbers, load it with --number 'my load'.\n"},
      {"zolt scatter beds \"k = 'my load'\"", 0,
       "my load has texts, so each of its numbers is a category. To read its texts as numbers, load it with "
       "--number 'my load'.\n"},
      {"printf 'k,frost\\n1,WAHR\\n2,FALSCH\\n3,WAHR\\n' > " + file + "; zolt load " + file +
           " days; zolt count days --where 'not frost'",
       1, "frost is a text, not a condition. Write for example: frost = 'yes'\n"},
      {"zolt assess s k = none", 1, "No row has a value in \"none\".\n"},
      {"zolt join s --with s:none=k --into u", 1, "No row has a value in \"none\".\n"},
      {"zolt join s --with s:k=none --into u", 1, "No row has a value in \"none\".\n"},
  };
  for (const auto& [words, exitCode, text] : cases) {
    const Answer answer = Run(words);
    EXPECT_EQ(answer.exitCode, exitCode) << words;
    EXPECT_THAT(answer.text, testing::HasSubstr(text)) << words;
  }
}

// The suggested lines can be copied, also if names are unusual.
TEST_F(ClientProgram, ExplainsHowToJoinOtherKeys) {
  std::ofstream(file) << "k,it's k,number\n1,01,a\n2,02,b\n";
  Run("zolt load " + file + " t; zolt load " + file + " 'of 2'; printf 'ean,shop\\n4006381333931,1\\n" +
      "4006381333948,1\\n' > " + file + "; zolt load " + file + " stock; zolt load " + file + " prices");
  const struct {
    std::string facts, with, matches;
  } kCases[] = {{"t", "\"of 2:k=it's k\"", "\"k = 'of 2_k'n\""},
                {"'of 2'", "\"t:it's k=k\"", "'number = t_number'"},
                {"stock", "prices:ean,shop", "'ean = prices_ean'"}};
  for (const auto& [facts, with, matches] : kCases) {
    const std::string join = "zolt join " + facts + " --into u --replace ";
    const std::string answer = Run(join + "--with " + with).text, then = "\nThen use ";
    const std::size_t command = answer.find("zolt columns"), option = answer.find(then);
    ASSERT_LT(command, option) << answer;
    const std::string advice =
        answer.substr(command, option - command) + " && " + join + answer.substr(option + then.size());
    EXPECT_THAT(Run(advice + "zolt count u --where " + matches).text, testing::EndsWith("\n2\n")) << advice;
  }
  EXPECT_EQ(Run("zolt join t --with 'of 2:k=number' --into v").text,
            "k of t contains numbers, but number of of 2 contains texts.\n");
  // Article 0100 isn't 100.
  for (const std::string others : {"100", "20", "A1"}) {
    std::ofstream(file) << "k\n0100\n" << others << '\n';
    EXPECT_THAT(
        Run("zolt load " + file + " codes --text k --replace; zolt join codes --with t:k --into v").text,
        testing::EndsWith(" To match them, load t with --text k.\n"));
  }
}

// `load` reports the new names once, and they remain known.
TEST_F(ClientProgram, RemembersTheFullNamesOfColumns) {
  const std::string name = "visitors, in thousands per calendar month";
  std::ofstream(file) << '"' << name << "\",x\n1,2\n3,4\n";
  const std::string report = "Column \"" + name + "\" was renamed to ";
  EXPECT_THAT(Run("zolt load " + file + " t").text, testing::HasSubstr(report));
  EXPECT_EQ(Run("zolt copy t --into u").text, "u: 2 rows, 2 columns.\n");
  EXPECT_EQ(Run("zolt copy t --into t --replace").text, "t: 2 rows, 2 columns.\n");
  EXPECT_THAT(Run("zolt transform t x --function log --into v").text,
              testing::Not(testing::HasSubstr("was renamed")));
  const std::string now = "\"'visitors, in thousands per calen'\"";
  for (const std::string command : {"rows t ", "count t --by ", "copy t --into w --keep "}) {
    EXPECT_THAT(Run("zolt " + command + "\"'" + name + "'\"").text,
                testing::EndsWith(" It was renamed to " + now + ".\n"));
    EXPECT_EQ(Run("zolt " + command + now).exitCode, 0) << command;
  }
  for (const std::string& command : {std::string("count t"), "load " + file + " x"}) {
    EXPECT_THAT(Run("zolt " + command + " --where \"'" + name + "'n > 1\"").text,
                testing::EndsWith(" It was renamed to 'visitors, in thousands per calen'n.\n"));
  }
}

TEST_F(ClientProgram, SaysWhichSignsWereLeftOut) {
  Run("printf 'price;cost;share;code;people;total;area\n$5;$7;5%%;$07;14 072;1 234,50;5,12,104\n' > " + file);
  const std::string signs =
      "The sign $ was left out in price, cost.\n"
      "In conditions and formulas, write 5% as 0.05 for share.\n"
      "The sign between thousands was left out in people, area.\n";
  EXPECT_EQ(Run("zolt load " + file + " t").text, "t: 1 row, 7 columns.\n" + signs);
  EXPECT_EQ(Run("zolt append t " + file).text, "t: 1 row added.\n" + signs);
  EXPECT_EQ(Run("zolt load " + file + " u --text price,cost,share,people,area").text,
            "u: 1 row, 7 columns.\n");
}

TEST_F(ClientProgram, KeepsTheSignOfPercentages) {
  const std::string percentages = "n,share\n1,45%\n2,4.25%\n3,4.3%\n4,0.0123%\n5,-5%\n6,0%\n7,\n",
                    numbers = "n,share\n1,0.45\n2,0.0425\n3,0.043\n4,0.000123\n5,-0.05\n6,0\n7,\n",
                    saved = file + ".saved.csv", other = file + ".other.csv";
  std::ofstream(file) << percentages;
  Run("zolt load " + file + " t");
  EXPECT_EQ(Run("zolt rows t --csv").text, numbers);
  EXPECT_THAT(Run("zolt rows t").text, testing::HasSubstr("\n1  45%\n2   4.25%\n3   4.3%\n"));
  EXPECT_THAT(Run("zolt count t --by share").text, testing::HasSubstr("\n4.25%         1  14.3"));
  EXPECT_EQ(Run("zolt aggregate t n:sum --by share --into sums").exitCode, 0);
  EXPECT_THAT(Run("zolt rows sums").text, testing::HasSubstr("4.25%"));
  // 400% may be meant, but rarely is.
  const std::string where = " --where 'share < 5 and n < 7'",
                    note = "All values of share are much smaller than 5. Write 5% as 0.05.\n";
  EXPECT_EQ(Run("zolt count t" + where).text, note + "6\n");
  for (const std::string& change : {"update t 'n = 1'" + where, std::string("update t 'share = 5'")})
    EXPECT_THAT(Run("zolt " + change).text, testing::StartsWith(note + "Nothing was changed."));
  Run("printf 'n,share\n1,150%%\n2,1%%\n' > " + other + "; zolt load " + other + " growth");
  EXPECT_EQ(Run("zolt count growth --where 'share > 1.2'").text, "1\n");
  EXPECT_EQ(Run("zolt update growth 'share = 2' --where 'share > 1.8'").exitCode, 0);  // a correct limit
  EXPECT_THAT(Run("zolt aggregate growth share:mean share:std share:cv").text,
              testing::HasSubstr("75.5%   105.359%   139.548"));
  // Also calculated ones with all digits.
  Run("zolt update t 'share = share / 3' --where 'n < 5'");
  Run("zolt update t 'share = share / 1000000000000' --where 'n = 4'");
  const std::string exact = Run("zolt rows t --csv").text;
  Run("zolt save t " + saved);
  EXPECT_THAT(Run("cat " + saved).text, testing::HasSubstr("\n1,15%\n2,1.4166666666666668%\n"));
  Run("zolt load " + saved + " u");
  EXPECT_EQ(Run("zolt rows u --csv").text, exact);

  std::ofstream(file) << "n,share\n8,21%\n";
  std::ofstream(other) << "n,share\n8,21\n";
  Run("zolt load " + file + " signs");
  Run("zolt load " + other + " plain");
  std::ofstream(saved) << "n,share\n9,0.21\n";
  Run("zolt load " + saved + " old");  // other versions have loaded percentages without their sign
  const std::string mixed =
      "\"share\" contains percentages in t, where 21% is 0.21, but other numbers in plain. Nothing was "
      "changed. If these are percentages, write: zolt update plain 'share = share / 100'\n";
  const std::string lacksSign =
                        "Column \"share\" of the file contains numbers without the sign %, but that of the "
                        "table percentages. If 21 means 21%, write the sign in the file.",
                    hasSign =
                        "Column \"share\" of the file contains percentages, but that of the table other "
                        "numbers. If 21% means 21 there, leave out the sign in the file. If it means 0.21, "
                        "write that instead.\n";
  const std::pair<std::string, std::string> kCases[] = {
      {"t " + other, lacksSign + "\n"},
      {"t " + other + " --number share", lacksSign + "\n"},
      {"t " + saved, lacksSign + " If 0.21 does, use --number share.\n"},
      {"plain " + file, hasSign},
      {"plain " + file + " --number share", hasSign},
      {"t --from plain", mixed},
      {"plain --from t", mixed},
  };
  for (const auto& [arguments, refusal] : kCases) EXPECT_EQ(Run("zolt append " + arguments).text, refusal);
  // After the advice, 4.1 is equal to 0.041.
  Run("printf 'n,share\n1,4.1\n2,57.25\n' > " + other + "; zolt load " + other + " exact");
  const std::string advice = Run("zolt append t --from exact").text;
  Run(advice.substr(std::min(advice.find("zolt update"), advice.size())));
  EXPECT_EQ(Run("zolt count exact --where 'share in (0.041, 0.5725)'").text, "2\n");
  const std::vector<std::string> accepted{"t " + file, "t " + saved + " --number share", "t --from old",
                                          "old " + file, "old --from signs"};
  for (const std::string& arguments : accepted) {
    EXPECT_EQ(Run("zolt append " + arguments).exitCode, 0) << arguments;
  }
  for (const char* const large : {"-3,000.5", "3,000", "(30)"}) {
    Run("printf 'share\n\"" + std::string(large) + "\"\n' > " + other);
    EXPECT_NE(Run("zolt append t " + other + " --number share").exitCode, 0) << large;
  }
  // 1.2 beside 1.2% isn't 120%.
  Run("printf 'share\n1.2\n0.5\n' > " + other + "; zolt load " + other + " few");
  Run("printf 'share\n1.2%%\n0.5%%\n' > " + saved + "; zolt load " + saved + " small");
  for (const char* const arguments : {"few --from small", "small --from few"})
    EXPECT_THAT(Run("zolt append " + std::string(arguments)).text,
                testing::HasSubstr("Nothing was changed."));
  EXPECT_NE(Run("zolt append few " + saved).exitCode, 0);
  std::filesystem::remove(saved);
  std::filesystem::remove(other);
}

TEST_F(ClientProgram, SaysIfTheFirstLineContainsValues) {
  const std::string note = "The first line contains values, which were taken for column names.\n";
  const std::pair<std::string, std::string> kCases[] = {
      {"1,2", note}, {"pump,2024-01-31 10:00:00.5", note}, {"town,2024", ""}, {"town,2024-01", ""}};
  for (const auto& [names, message] : kCases) {
    std::ofstream(file) << names << '\n' << (message.empty() ? "A,5" : names) << '\n';
    EXPECT_EQ(Run("zolt load " + file + " t --replace").text, "t: 1 row, 2 columns.\n" + message);
  }
}

TEST_F(ClientProgram, SaysHowToReadDecimalCommas) {
  const std::string texts = "Values such as 1,5 or 1.500.000 were read as text in ",
                    advice = "To read decimal commas, use --decimal ','.\n";
  const std::pair<std::string, std::string> kCases[] = {
      {"people,share\n15971,\"12,5\"\n", texts + "share. " + advice},
      {"people,share\n15.971,\"12,5\"\n",
       texts + "share.\nThe decimal mark is ambiguous, so a point was assumed in people.\n" + advice},
  };
  for (const auto& [lines, message] : kCases) {
    std::ofstream(file) << lines;
    EXPECT_EQ(Run("zolt load " + file + " t --replace").text, "t: 1 row, 2 columns.\n" + message);
    EXPECT_EQ(Run("zolt load " + file + " t --replace --decimal ,; zolt rows t --csv").text,
              "t: 1 row, 2 columns.\npeople,share\n15971,12.5\n");
  }
  EXPECT_THAT(Run("printf 'people\n\"3,5\"\n' > " + file + "; zolt append t " + file).text,
              testing::EndsWith("but that of the table numbers. " + advice));
}

TEST_F(ClientProgram, SaysThatTextsDontSortDates) {
  std::ofstream(file) << "n,sent,day\n1,28.12.2023,2023-12-28\n2,open,open\n3,03.02.2024,2024-02-03\n";
  Run("zolt load " + file + " t");
  const std::string note =
      " has dates as texts, which have another order. To sort dates, load the table with --date ";
  for (const char* const command : {"aggregate t COLUMN:max", "rows t --order -COLUMN",
                                    "copy t --by n --order COLUMN --into sorted --replace"}) {
    const auto run = [&](const std::string& column) {
      std::string words = std::string("zolt ") + command;
      return Run(words.replace(words.find("COLUMN"), 6, column)).text;
    };
    EXPECT_THAT(run("sent"), testing::HasSubstr("sent" + note + "sent.\n")) << command;
    EXPECT_THAT(run("day"), testing::Not(testing::HasSubstr(note))) << command;
  }
  Run("zolt load " + file + " t --replace --date sent");
  EXPECT_EQ(Run("zolt aggregate t sent:max --csv").text, "sent:max\n2024-02-03\n");
}

TEST_F(ClientProgram, SaysHowToReadNumbersBesideTexts) {
  std::ofstream(file)
      << "free beds,town,staff\n1,A,1\n2,B,2\n-,C,-\n4,D,4\n5,E,5\n6,F,6\n7,G,7\n8,H,8\n9,I,9\n"
         "10,J,10\n11,K,11\n";
  const std::string reason = "\"-\" in line 4", advice = "To read numbers, use ",
                    option = "--number 'free beds,staff'";
  const auto each = [&](const std::string& result) {
    return "free beds" + result + reason + ".\nstaff" + result + reason + ".\n";
  };
  const std::string lost = each(": 1 text became a missing value, ");
  EXPECT_EQ(Run("zolt load " + file + " t").text,
            "t: 11 rows, 3 columns.\n" + each(" was read as text because of ") + advice + option + ".\n");
  for (const char* const command : {"rows t --order staff", "copy t --by town --order staff --into sorted"}) {
    EXPECT_THAT(Run(std::string("zolt ") + command).text, testing::HasSubstr("so 10 comes before 9."))
        << command;
  }
  EXPECT_EQ(Run("zolt load " + file + " t --replace " + option).text, "t: 11 rows, 3 columns.\n" + lost);
  const std::string refusal =
      "Column \"free beds\" of the file contains texts such as " + reason +
      ", but that of the table numbers. " + advice +
      "--number 'free beds'. To keep texts, load the table with --text 'free beds'.\n";
  EXPECT_EQ(Run("zolt append t " + file).text, refusal);
  Run("zolt copy t --where 'staff < 0' --into none");
  EXPECT_EQ(Run("zolt append none " + file).text, refusal);
  EXPECT_EQ(Run("zolt append t " + file + ' ' + option).text, "t: 11 rows added.\n" + lost);
}

using HelpSlow = ClientProgram;

TEST_F(HelpSlow, FitsIntoTheTerminal) {
  EXPECT_EQ(
      Run("for command in '' $(zolt --help | awk '/^  [a-z]/ {print $1}'); do zolt $command --help; done "
          "| awk 'length > 80'")
          .text,
      "");
}

// Some versions of CLI11 refuse what others accept.
TEST_F(HelpSlow, HasNoArgumentNamedLikeAnOption) {
  EXPECT_EQ(Run("for command in $(zolt --help | awk '/^  [a-z]/ {print $1}'); do zolt $command --help | "
                "awk '/^Options/ {options = 1} !options && /^  [a-z]/ {sub(/\\..*/, \"\", $1); words[$1]} "
                "options && match($0, /--[a-z-]+/) && substr($0, RSTART + 2, RLENGTH - 2) in words'; done")
                .text,
            "");
}

// Users who don't remember one exactly would choose the other.
TEST_F(HelpSlow, HasNoOptionsThatDifferByALetter) {
  const std::string names =
      Run("for command in $(zolt --help | awk '/^  [a-z]/ {print $1}') 'recommender create' 'recommender "
          "add' "
          "'recommender build' 'recommender for'; do zolt $command --help; done | "
          "awk '/^  -/ && match($0, /--[a-z-]+/) {print substr($0, RSTART + 2, RLENGTH - 2)}' | sort -u")
          .text;
  EXPECT_THAT(names, testing::HasSubstr("\nwhere\n"));
  std::istringstream lines(names);
  for (std::string name; std::getline(lines, name);) {
    EXPECT_THAT('\n' + names, testing::Not(testing::HasSubstr('\n' + name + "s\n")));
  }
}

// Renamed options keep their old names, which no help text shows.
TEST_F(ClientProgram, AcceptsOldNamesOfOptions) {
  Run("(echo x,y,a,b; seq 20 | sed 's/.*/&,&.5,v&,w&/') > " + file + "; zolt load " + file + " t");
  const std::pair<std::string, std::string> names[] = {
      {"zolt cluster t x --radius 3", "zolt cluster t x --within 3"},
      {"zolt network t y = x --restarts 1", "zolt network t y = x --tries 1"},
      {"zolt graph t a b --show components", "zolt graph t a b --show parts"},
      {"zolt recommender for r --all-users t", "zolt recommender for r --everybody-in t"},
      {"zoltserver --replicas 0 --port x", "zoltserver --children 0 --port x"}};
  for (const auto& [current, old] : names) {
    const Answer expected = Run(current), found = Run(old);
    EXPECT_EQ(found.exitCode, expected.exitCode) << old;
    EXPECT_EQ(found.text, expected.text) << old;
    EXPECT_THAT(found.text, testing::Not(testing::HasSubstr("no option"))) << old;
  }
  EXPECT_THAT(Run("zolt cluster --help; zolt network --help; zoltserver --help").text,
              testing::Not(testing::ContainsRegex("--within|--tries|--children")));
}

TEST_F(ClientProgram, ReportsTheServer) {
  std::unique_ptr<QJListener> listener;
  ASSERT_TRUE(QJListener::Listen(0, QJListener::Reach::ThisHost, listener).Ok());
  const std::jthread other([&] {
    const auto client = listener->Accept();
    const std::string greeting(640, 'S');
    (void)client->WriteAll(std::as_bytes(std::span(greeting)));
  });
  const Answer answer = Run("zolt tables --port " + std::to_string(listener->Port()));
  EXPECT_EQ(answer.exitCode, 1);
  EXPECT_THAT(answer.text, testing::HasSubstr("isn't a zolt server"));
}

}  // namespace
}  // namespace zolt
