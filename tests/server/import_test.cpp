// Import of files into new and existing tables, and export.
#include <bit>
#include <cmath>
#include <random>

#include "request/action_codes.h"
#include "request/wire.h"
#include "runtime/time/date_formats.h"
#include "tables/saved/csv_lines.h"
#include "tests/arrow_reader.h"
#include "tests/server/client_program.h"

namespace zolt {
namespace {

class Imports : public ClientProgram {
 protected:
  Imports() { std::filesystem::create_directories(folder); }
  ~Imports() override { std::filesystem::remove_all(folder); }

  Answer RunInFolder(const std::string& commands) const { return Run("cd " + folder + "; " + commands); }
  void Write(const std::string& name, const std::string& text) const {
    std::ofstream(folder + '/' + name) << text;
  }

  const std::string folder = file + "_files";
};

TEST_F(Imports, AppendTheSameFilesAsLoad) {
  const struct {
    const char *first, *second;
    const char* answer;  // or a part of it
    const char* rows;
  } cases[] = {
      {"Jan,Jan\n1,2\n", "Jan,Jan\n3,4\n", "t: 1 row added.\n", "Jan,Jan_2\n1,2\n3,4\n"},
      {"price,Price\n1,2\n", "Price,price\n4,3\n", "added", "price,Price_2\n1,2\n3,4\n"},
      {"a,a,a_2\n1,2,3\n", "a,a_2,a\n4,6,5\n", "added", "a,a_2,a_2_2\n1,2,3\n4,5,6\n"},
      {"a,a,a_2\n1,2,3\n", "a_2,a_2_2,a\n5,6,4\n", "added", "a,a_2,a_2_2\n1,2,3\n4,5,6\n"},
      {"a,a,a_2\n1,2,3\n", "a,a_2,A_2_2\n4,5,6\n", "added", "a,a_2,a_2_2\n1,2,3\n4,5,6\n"},
      {"a,a,a_2\n1,2,3\n", "a,a_2,a_2_2,new\n4,5,6,7\n", "has no column \"new\"", nullptr},
      {"a,\n1,2\n", "a,\n3,4\n", "added", "a,column2\n1,2\n3,4\n"},
      {"average_household_income_in_2023_a,average_household_income_in_2023_b\n1,2\n",
       "average_household_income_in_2023_b,average_household_income_in_2023_a\n4,3\n", "added",
       "average_household_income_in_2023,average_household_income_in_20_2\n1,2\n3,4\n"},
      {"average_household_income_in_2023_a,average_household_income_in_2023\n1,2\n",
       "average_household_income_in_2023_a,average_household_income_in_2023\n3,4\n", "added",
       "average_household_income_in_2023,average_household_income_in_20_2\n1,2\n3,4\n"},
      {"day\n2024-05-01\n", "day\n20240502\n", "added", "day\n2024-05-01\n2024-05-02\n"},
      {"at\n2024-05-01T10:00:00\n", "at\n20240502\n", "added",
       "at\n2024-05-01T10:00:00\n2024-05-02T00:00:00\n"},
      {"day\n2024-05-01\n", "day\n2024-05-02\n19845\n", "Line 3 has \"19845\" in column \"day\"", nullptr},
      {"day\n2024-05-01\n", "day\n2024-05-02\nsoon\n",
       "To read dates, use --date day. To keep texts, load the table with --text day.\n", nullptr},
      {"day\n2024-05-01\n", "day\n01/02/2024\n", "Use --date day:dmy or --date day:mdy.", nullptr},
      {"day\n2024-05-01\n", "day\n10-11-12\n", "Use --date day:ymd, --date day:dmy or --date day:mdy.",
       nullptr},
      {"zip\n12345\n", "zip\n12345\n01067\n", "Line 3 has \"01067\" in column \"zip\"", nullptr},
      {"zip\n12345\n", "zip\n01067\n", "--text zip", nullptr},
      {"month\n11.2024\n", "month\n01.2025\n", "--text month. To read numbers, use --number month.\n",
       nullptr},
      {"rate\n11.5\n", "rate\n11.2034\n", "added", "rate\n11.5\n11.2034\n"},
      {"phone\n12345\n", "phone\n+4930123456\n", "the leading plus would be lost", nullptr},
      {"price\n1\n", "price\n12.500 €\n",
       "To read 12500, use --decimal ','. To read 12.5, use --decimal '.'.\n", nullptr},
      {"day\n2024-05-01\n", "day\n1/15/24\n", "Use --date day:mdy.", nullptr},
      {"n\n1\n", "n\nx\n",
       "but that of the table numbers. To read numbers, use --number n. To keep texts, load the table with "
       "--text n.\n",
       nullptr},
      {"word,n\na,1\n", "word,n\nlonger than before,2\n", "added", "word,n\na,1\nlonger than before,2\n"},
      {"a,b\n1,x\n", "a\n2\n",
       "The file doesn't have these columns, whose values are missing in the new rows: b.", "a,b\n1,x\n2,\n"},
      {"a,b\n1,x\n", "a,b\n2\n3,y\n", "1 row has fewer fields than columns, first in line 2",
       "a,b\n1,x\n2,\n3,y\n"},
      {"a,b\n1,x\n", "# Pumps\nMay\na,b\n2,y\n",
       "2 lines above the column names were skipped, first \"# Pumps\"", "a,b\n1,x\n2,y\n"},
      {"a,at\n1,2024-05-01T10:00:00\n", "a,at\n2,2024-05-01T10:00:00+02:00\n",
       "their time zones were ignored", "a,at\n1,2024-05-01T10:00:00\n2,2024-05-01T10:00:00\n"},
  };
  for (const auto& [first, second, answer, rows] : cases) {
    Write("first.csv", first);
    Write("second.csv", second);
    const std::string load = "zolt load first.csv t --replace 2> /dev/null; ",
                      before = RunInFolder(load + "zolt rows t --csv").text;
    EXPECT_THAT(RunInFolder("zolt append t second.csv").text, testing::HasSubstr(answer)) << second;
    const std::string after = RunInFolder("zolt rows t --csv").text;
    EXPECT_EQ(after, rows ? rows : before) << second;
  }
}

// Files in which no value is known yet are as usual as others.
TEST_F(Imports, AppendTextsAsMissingDatesIfTheCallerWantsDates) {
  Write("t.csv", "task,done\n1,2024-01-23\n");
  for (const char* const done : {"open", "open\n3,2024-02-21"}) {
    Write("more.csv", "task,done\n2," + std::string(done) + '\n');
    EXPECT_EQ(RunInFolder("zolt load t.csv --replace 2> /dev/null; zolt append t more.csv --date done 2>&1 | "
                          "grep done; zolt rows t --csv | sed -n 3p")
                  .text,
              "done: 1 text became a missing value, \"open\" in line 2.\n2,\n");
  }
  EXPECT_THAT(RunInFolder("zolt load more.csv --replace --date task").text,
              testing::HasSubstr("isn't a date"));
}

// The values of a computed column aren't stored, so others than those of its formula would be lost.
TEST_F(Imports, AppendNoOtherValuesToComputedColumns) {
  Write("t.csv", "n,city\n1,Rome\n");
  Write("other.csv", "n\n2\n");
  const std::string load = "zolt load t.csv --replace; zolt columns t 'twice = n * 2'; ",
                    other = "zolt load other.csv --replace; zolt columns other 'twice = ";
  const struct {
    std::string added, append, rows;  // no rows: refused
  } kCases[] = {
      {"n,twice\n2,4\n", "zolt append t more.csv", "2,,4\n"},
      {"n,twice\n2,99\n", "zolt append t more.csv", ""},
      {"n,twice\n2,\n", "zolt append t more.csv", ""},
      {"n;twice\n2,125;4,250\n", "zolt append t more.csv", "2.125,,4.25\n"},
      {"n,twice\n2,four\n", "zolt append t more.csv", ""},
      {"n,city\n3,Oslo\n", "zolt append t more.csv", "3,Oslo,6\n"},
      {"", other + "99'; zolt append t --from other --move", ""},
      {"", other + "n + n'; zolt append t --from other", "2,,4\n"},
  };
  for (const auto& [added, append, rows] : kCases) {
    Write("more.csv", added);
    const std::string answer = RunInFolder(load + append).text;
    EXPECT_EQ(answer.find("\"twice\" is computed in t, but 1 new row has") != answer.npos, rows.empty())
        << append << answer;
    EXPECT_EQ(RunInFolder("zolt rows t --csv").text, "n,city,twice\n1,Rome,2\n" + rows) << append << added;
    if (!rows.empty()) continue;
    const std::string advice = answer.substr(std::min(answer.rfind("zolt copy"), answer.size()));
    EXPECT_EQ(RunInFolder("zolt drop t2 2> /dev/null; " + advice).text, "t2: 1 row, 3 columns.\n");
  }
  EXPECT_EQ(RunInFolder("zolt append t2 --from other 2> /dev/null; zolt rows t2 --csv").text,
            "n,city,twice\n1,Rome,2\n2,,4\n");
}

// They are compared as texts, even if they look like dates.
TEST_F(Imports, AppendComputedTexts) {
  Write("t.csv", "day\n2024-01-05\n");
  EXPECT_EQ(RunInFolder("(zolt load t.csv --replace; zolt columns t 'month = substr(put(day, E8601DA10.), 1, "
                        "7)'; zolt save t more.csv) > log 2>&1; zolt append t more.csv")
                .text,
            "t: 1 row added.\n");
}

// A column that joins texts from row to row grows with the table. It isn't cut where it would get too long.
TEST_F(Imports, AppendNoTextsThatMakeJoinedOnesTooLong) {
  const std::string name = std::string(100, 'a') + '\n';
  Write("t.csv", "name\n" + name + name + name + name + name + name + name + name + name);
  Write("long.csv", "name\n" + name + name);
  Write("short.csv", "name\nc\n");
  const std::string load =
      "zolt load t.csv --replace; zolt load long.csv --replace; zolt load short.csv --replace; "
      "zolt columns t 'retain list; list = list || name' --only list; ";
  const std::pair<std::string, int> kCases[] = {
      {"long.csv", 900},
      {"short.csv", 901},
      {"--from long", 900},
      {"--from short", 901},
      {"--from short,long", 900},
      {"--from short,long --where \"name = 'c' and list <> ''\"", 901},
      {"--from long --where \"name <> 'c'\"", 900},
  };
  for (const auto& [added, length] : kCases) {
    const std::string answer = RunInFolder(load + "zolt append t " + added).text;
    const std::string refusal =
        "A value doesn't fit into \"list\", which holds 1024 bytes. Nothing was appended. To enlarge it, "
        "write: ";
    const std::size_t advice = answer.find(refusal);
    EXPECT_EQ(advice != answer.npos, length == 900) << added << answer;
    EXPECT_EQ(RunInFolder("zolt derive t 'n = length(list)' --csv | tail -1").text,
              std::to_string(length) + '\n')
        << added;
    if (advice == answer.npos) continue;
    RunInFolder(answer.substr(advice + refusal.size()) + "zolt append t " + added);
    EXPECT_EQ(RunInFolder("zolt derive t 'n = length(list) > 1024' --csv | tail -1").text, "1\n") << added;
  }
}

// Tables that commands have made can be used like others.
TEST_F(Imports, ResultsBecomeInputs) {
  Write("t.csv",
        "id,day,at,code,x,y,y_predicted\n1,2024-01-15,2024-01-15T10:00:00,7,1,2,2.1\n"
        "2,2024-03-31,2024-03-31T11:00:00,x,2,4,4.2\n3,2023-03-31,2023-03-31T12:00:00,,3,5,5.5\n"
        "4,2023-04-02,2023-04-02T12:00:00,8,4,9,8.8\n");
  Write("names_of_all_the_codes.csv", "number,name\n7,seven\n,none\n");
  Write("prices.csv", "day\n12\n");
  const struct {
    std::string commands, result;
  } kCases[] = {
      {"aggregate t x:sum --by day:year --into r; zolt derive r 'since = day - 2000' --into s; zolt rows s "
       "--csv",
       "since\n23\n24\n"},
      {"aggregate t x:sum --by day:month --into r; zolt columns r 'due = day + 14'; zolt count r --by due "
       "--csv | "
       "cut -d, -f1",
       "due\n2023-03-15\n2023-04-15\n2024-01-15\n2024-03-15\n"},
      {"aggregate t y:sum --by x --into r; zolt count r --where \"x_f = '3'\"", "1\n"},
      {"columns t 'number = code + 0'; zolt join t --with names_of_all_the_codes:number --into r; zolt rows "
       "r "
       "names_of_all_the_codes_name --csv",
       "names_of_all_the_codes_name\nseven\n\"\"\n\"\"\n\"\"\n"},
      {"join t --with names_of_all_the_codes:x=number --into r 2>&1 | tail -1",
       "No row has a match in names_of_all_the_codes: number there and x here have no value in common.\n"},
      {"derive t \"name = lookup('names_of_all_the_codes', 'name', 'number', x)\" --only name --csv "
       "--lookup names_of_all_the_codes 2>&1 | head -1",
       "name\n"},
      {"join t --with names_of_all_the_codes:x,y=number,name --into r 2>&1 | tail -2",
       "zolt columns names_of_all_the_codes \"key = number || '|' || name\"\n"
       "Then use --with names_of_all_the_codes:key\n"},
      {"join t --with names_of_all_the_codes:x=number --where 'x > 9' --into r 2>&1",
       "r: 0 rows, 8 columns.\n"},
      {"join t --with names_of_all_the_codes:x=number --into v --view; zolt copy v --by x --into r; zolt "
       "count r",
       "4\n"},
      {"fit t y = y_predicted --into r > r.txt; zolt count r --where 'missing(y_predicted_2)'", "0\n"},
      {"fit t y = x --code > p; zolt derive t --read p --keep x --into r; zolt derive r --read p --keep P_y "
       "--into "
       "s; zolt count s --where 'P_y = P_y_2'",
       "4\n"},
      {"copy t --by code --order x --into s; zolt derive s 'first = __first_in_partition' --only first "
       "--keep y "
       "--csv | head -1",
       "first,y\n"},
      {"load prices.csv r > /dev/null 2>&1; zolt append t --from r 2>&1 | cut -d. -f1",
       "\"day\" contains dates in t, but numbers such as 12 in r\n"},
      {"copy t --by day:year --into r 2>&1 | tail -1", "Then use --by day_year\n"},
      {"columns t 'total + x' --only total 2> /dev/null; zolt rows t --csv > r.csv; "
       "zolt append t r.csv 2>&1 | head -1",
       "Not appended: values of total, which t computes from row to row.\n"},
      {"forecast t x --time day:year --by code --into r 2> /dev/null; zolt count r --where '_Date_ = 2024'",
       "3\n"},
      {"forecast t x --time id --by day:year,day:month --into r 2> /dev/null; zolt count r --by day,day2 "
       "--csv | cut -d, -f1,2 | head -3",
       "day,day2\n2023,2023-03-01\n2023,2023-04-01\n"},
      {"graph t code id --by day:year --into r 2> /dev/null; zolt count r_vertices --where 'day = 2024'; "
       "zolt count r --where \"day_s = 2024 and day_f = '2024'\"",
       "4\n2\n"},
      {"graph t code id --by x --into r --replace 2> /dev/null; zolt count r --where \"x_f = '2'\"", "1\n"},
  };
  for (const auto& [commands, result] : kCases) {
    RunInFolder(
        "for t in r s v; do zolt drop $t; done; zolt load t.csv --replace; zolt load "
        "names_of_all_the_codes.csv --replace");
    const std::string silent = commands.find("2>&1") == commands.npos ? "exec 2> /dev/null; " : "";
    EXPECT_EQ(RunInFolder(silent + "zolt " + commands).text, result) << commands;
  }
}

// On a single process and on a grid, from files and from other tables.
TEST_F(Imports, GiveColumnsWithoutValuesTheTypeOfAppendedOnes) {
  const ServerProgram grid(3);
  const std::string onGrid = "export ZOLT_PORT=" + std::to_string(grid.Address().port) + "; ";
  const struct {
    const char *first, *change, *second;
    const char* type;
    int rows;
    bool isForTables = true;  // the rows may also come from another table
  } cases[] = {
      {"a,b\n1,\n", "", "a,b\n2,10\n3,9\n", "number,8,BEST", 3},
      {"a,b\n", "", "b,a\n10,2\n9,3\n", "number,8,BEST", 2},
      {"a,b\n1,\n", "", "a,b\n2,2024-05-01\n", "number,8,E8601DA", 2},
      {"a,b\n1,\n", "", "a,b\n2,\n", "text,1,$", 2},
      {"a,b\n1,x\n", "zolt delete-rows t --all; zolt purge-rows t", "a,b\n2,10\n", "number,8,BEST", 1},
      {"a,b\n1,5\n", "zolt delete-rows t --all; zolt purge-rows t", "a,b\n2,long\n", "text,4,$", 1},
      {"a,b\n1,2024-05-01\n", "zolt delete-rows t --all; zolt purge-rows t", "a,b\n2,10\n", "number,8,BEST",
       1},
      {"a,b\n1,\n", "zolt copy t --compress --into t --replace", "a,b\n2,10\n", "number,8,BEST", 2},
      {"a,b\n1,\n", "zolt copy t --by a --into t --replace", "a,b\n2,10\n", "number,8,BEST", 2, false},
      {"a,b\n1,\n", "zolt column t 'twice = 2 * a'", "a,b\n2,10\n", "number,8,BEST", 2},
      // These are read as texts: a deleted row has one, or something depends on the type.
      {"a,b\n1,x\n", "zolt delete-rows t --all", "a,b\n2,10\n", "text,2,$", 1, false},
      {"a,b\n1,\n", "zolt column t 'long = length(b)'", "a,b\n2,10\n", "text,2,$", 2, false},
      {"a,b\n1,\n", "zolt copy t --by b --into t --replace", "a,b\n2,10\n", "text,2,$", 2, false},
      {"a,b\n1,\n", "zolt copy t --by a --order b --into t --replace", "a,b\n2,10\n", "text,2,$", 2, false},
  };
  for (const std::string& server : {std::string(), onGrid}) {
    for (const auto& [first, change, second, type, rows, isForTables] : cases) {
      Write("first.csv", first);
      Write("second.csv", second);
      const std::string load = server + "(zolt drop t; zolt load first.csv t\n" + change + "\n",
                        show = ") > log 2>&1; zolt columns t --csv | grep ^b; zolt count t";
      const std::string expected = "b," + std::string(type) + ",\n" + std::to_string(rows) + '\n';
      EXPECT_EQ(RunInFolder(load + "zolt append t second.csv" + show).text, expected) << second << change;
      if (!isForTables) continue;
      EXPECT_EQ(
          RunInFolder(load + "zolt load second.csv more --replace; zolt append t --from more" + show).text,
          expected)
          << second << change;
    }
  }
}

// Conditions apply to the types after that.
TEST_F(Imports, SelectAppendedRowsByDate) {
  Write("none.csv", "day,n\n,1\n");
  Write("dates.csv", "day,n\n2010-01-01,2\n1990-01-01,3\n");
  RunInFolder("zolt load none.csv; zolt load dates.csv");
  const struct {
    std::string target, sources, clause;
    const char* rows;
  } cases[] = {
      {"none", "dates", "day > '2000-01-01'", "n\n1\n2\n"},
      {"none", "none,dates", "1000 < year(day) < 2000", "n\n1\n3\n"},
      {"dates", "none", "day < '2000-01-01'", "n\n2\n3\n1\n"},
  };
  for (const auto& [target, sources, clause, rows] : cases) {
    RunInFolder("zolt load " + target + ".csv t --replace; zolt append t --from " + sources + " --where \"" +
                clause + '"');
    EXPECT_EQ(RunInFolder("zolt rows t n --csv").text, rows) << clause;
  }
}

// The first values determine the type, also if several tables are appended at once.
TEST_F(Imports, AgreeOnTheTypesOfSeveralTables) {
  const ServerProgram grid(3);
  Write("empty.csv", "n,b\n1,\n");
  Write("number.csv", "n,b\n2,10\n");
  Write("date.csv", "n,b\n3,2024-05-01\n");
  for (const std::string& server :
       {std::string(), "export ZOLT_PORT=" + std::to_string(grid.Address().port) + "; "}) {
    RunInFolder(server +
                "for name in empty number date; do zolt load $name.csv; done; "
                "zolt copy empty --by b --into empty --replace");
    for (const auto& [sources, rows] : {std::pair("empty,number", "n,b\n1,\n1,\n2,10\n"),
                                        {"number,empty", "n,b\n1,\n1,\n2,10\n"},
                                        {"number,date", "n,b\n1,\n"},
                                        {"date,number", "n,b\n1,\n"}}) {
      RunInFolder(server + "zolt load empty.csv t --replace; zolt append t --from " + sources);
      EXPECT_EQ(RunInFolder(server + "zolt rows t --order n --csv").text, rows) << sources;
    }
  }
}

// Names that were shortened differ only in their labels.
TEST_F(Imports, MatchTheColumnsOfOtherTables) {
  const std::string name = "average_household_income_in_2023_";
  Write("first.csv", name + "a," + name + "b,word\n1,2,x\n");
  Write("second.csv", "word," + name + "b," + name + "a\nmuch longer,4,3\n");
  Write("other.csv", name + "c\n5\n");
  RunInFolder("zolt load first.csv; zolt load second.csv; zolt load other.csv");
  EXPECT_EQ(RunInFolder("zolt append first --from second").text, "first: 2 rows, 3 columns.\n");
  EXPECT_EQ(RunInFolder("zolt rows first --csv | tail -n +2").text, "1,2,x\n3,4,much longer\n");
  EXPECT_THAT(RunInFolder("zolt append first --from other").text,
              testing::HasSubstr("other has a column \"" + name + "c\", which first lacks."));
  // Previous versions read such times as texts.
  Write("log.csv", "at\n\"2024-01-31 10:00:07,125\"\n");
  RunInFolder("zolt load log.csv log --text at; zolt load log.csv more");
  RunInFolder("for name in log more; do zolt copy $name --by at --into by_$name; done");
  for (const std::string target : {"log", "by_log"}) {
    EXPECT_THAT(RunInFolder("zolt append " + target + " --from by_more").text,
                testing::HasSubstr("append the file itself: zolt append " + target + " FILE"));
  }
  EXPECT_EQ(RunInFolder("zolt append log log.csv").text, "log: 1 row added.\n");
}

// Texts are extended only for rows that are appended.
TEST_F(Imports, AppendLongerTextsOfOtherTables) {
  const ServerProgram grid(3);
  Write("first.csv", "n,word\n1,a\n");
  Write("second.csv", "n,word\n2,bb\n3,cccc\n");
  for (const std::string& server :
       {std::string(), "export ZOLT_PORT=" + std::to_string(grid.Address().port) + "; "}) {
    RunInFolder(server + "zolt load first.csv; zolt load second.csv");
    for (const auto& [options, bytes] : {std::pair("--where 'length(word) < 3'", "2\n"), {"", "4\n"}}) {
      RunInFolder(server + "zolt append first --from second " + options);
      EXPECT_EQ(RunInFolder(server + "zolt columns first --csv | grep ^word | cut -d, -f3").text, bytes);
    }
    EXPECT_EQ(RunInFolder(server + "zolt rows first --csv --order n").text,
              "n,word\n1,a\n2,bb\n2,bb\n3,cccc\n");
    // The keys of partitions get longer, too.
    RunInFolder(
        server +
        "zolt copy first --by word --into parts; zolt load second.csv more; "
        "zolt update more \"word = 'dddd'\" --where 'n = 3'; zolt copy more --by word --into more --replace");
    RunInFolder(server + "zolt append parts --from more");
    EXPECT_EQ(RunInFolder(server + "zolt count parts --by word --csv | cut -d, -f1,2").text,
              "word,Rows\na,1\nbb,3\ncccc,1\ndddd,1\n");
  }
}

// A long text makes all rows long, whether the table or the file has the others.
TEST_F(Imports, CompressTablesThatALongTextMakesLarge) {
  const ServerProgram grid(3);
  std::string many = "n,word\n";
  for (int n = 1; n <= 2300; ++n) many += std::to_string(n) + ",a\n";
  Write("few.csv", "n,word\n0," + std::string(60'000, 'x') + '\n');
  Write("many.csv", many);
  Write("both.csv", many + "0," + std::string(60'000, 'x') + '\n');
  const std::string onGrid = "export ZOLT_PORT=" + std::to_string(grid.Address().port) + "; ";
  for (const std::string& server : {std::string(), onGrid}) {
    for (const std::string way :
         {"load many.csv t --replace; zolt append t few.csv",
          "load few.csv t --replace; zolt append t many.csv",
          "load many.csv t --replace; zolt append t both.csv",
          "load many.csv t --replace; zolt load few.csv more --replace; zolt append t --from more",
          "load many.csv t --replace; zolt copy t --by word --into t --replace; zolt append t few.csv"}) {
      EXPECT_THAT(
          RunInFolder(server + "zolt " + way).text,
          testing::EndsWith("The longest text in word has 60000 bytes; every row takes as much memory. The "
                            "rows are stored compressed.\n"))
          << way;
      EXPECT_EQ(RunInFolder(server + "zolt append t many.csv; zolt summary t n --csv | cut -d, -f4-5").text,
                "t: 2300 rows added.\nMaximum,Median\n2300,1150\n")
          << way;
    }
  }
  // This table was compressed before, but empty.
  EXPECT_EQ(RunInFolder("(zolt load many.csv t --replace; zolt copy t --where 'n < 0' --compress --into t "
                        "--replace) > log 2>&1; zolt append t many.csv")
                .text,
            "t: 2300 rows added.\n");
  // Nothing could be appended to a table that is both sorted and compressed.
  EXPECT_EQ(
      RunInFolder("(zolt load many.csv t --replace; zolt copy t --by word --order n --into t --replace) > "
                  "log 2>&1; zolt append t few.csv; zolt append t few.csv")
          .text,
      "t: 1 row added.\nt: 1 row added.\n");
}

TEST_F(Imports, ReportWhichTextsCountAsMissing) {
  const struct {
    const char* text;
    const char* answer;
    const char* missing;
  } cases[] = {
      // R writes missing texts and TRUE and FALSE without quotes.
      {"\"\",\"sex\"\n\"1\",\"m\"\n\"2\",NA\n\"3\",\"NA\"\n",
       "Unquoted NA was read as a missing value in sex.\n", "1"},
      {"\"\",\"ok\"\n\"1\",TRUE\n\"2\",NA\n", "read as a missing value in ok.\n", "1"},
      {"\"\",\"ok\"\n\"1\",NA\n\"2\",NA\n", "read as a missing value in ok.\n", "2"},
      {"\"\",\"size\"\n\"1\",\".\"\n\"2\",\"2\"\n", "rows, 2 columns.", "0"},
      // NA is a text here (Namibia), unless other values are missing, too.
      {"n,code\n1,NA\n2,ZA\n", "NA was read as text in code.\n", "0"},
      {"n,code\n1,NA\n2,ZA\n3,DE\n4,unknown\n", "NA was read as text in code.\n", "0"},
      {"n,word\n1,NA\n2,no\n3,no\n4,many\n", "read as a missing value in word.\n", "1"},
      {"n,size\n1,NA\n2,S\n3,L\n4,XL\n", "read as a missing value in size.\n", "1"},
      {"n,word\n1,NA\nNA,many\n", "read as a missing value in word.\n", "1"},
      {"n,fee\n1,-\n2,-\n3,5\n", "fee was read as text because of \"-\" in line 2.\n", "0"},
  };
  for (const auto& [text, answer, missing] : cases) {
    Write("some.csv", text);
    EXPECT_THAT(RunInFolder("zolt load some.csv t --replace").text, testing::HasSubstr(answer)) << text;
    EXPECT_EQ(RunInFolder("zolt summary t --csv | tail -1 | cut -d, -f2").text, std::string(missing) + '\n')
        << text;
  }
}

// The texts of the table tell whether NA is one, too, unless the file quotes texts.
TEST_F(Imports, AppendMissingTextsAsTheTableHasThem) {
  const struct {
    std::string first, second, options, last;
  } cases[] = {
      {"1,ZA\n2,DE\n", "3,NA\n", "", "3,\"NA\""},
      {"1,ZA\n2,DE\n", "3,Total\n4,NA\n", "", "4,\"NA\""},
      {"1,ZA\n2,DE\n3,unknown\n", "4,NA\n", "", "4,\"NA\""},
      {"1,no\n2,no\n3,many\n", "4,NA\n", "", "4,"},
      {"1,S\n2,L\n3,XL\n", "4,NA\n", "", "4,"},
      {"1,many\n2,few\n", "3,no\n4,NA\n", "", "4,"},
      {"1,many\n2,NA\n", "3,NA\n", " --text 'a code'", "3,\"NA\""},
      {"1,ZA\n2,DE\n", "3,\"ZA\"\n4,NA\n", "", "4,"},
      {"1,\n", "2,ZA\n3,NA\n", "", "3,\"NA\""},
  };
  for (const auto& [first, second, options, last] : cases) {
    Write("first.csv", "n,a code\n" + first);
    Write("second.csv", "n,a code\n" + second);
    RunInFolder("zolt load first.csv t --replace" + options + "; zolt append t second.csv");
    EXPECT_EQ(RunInFolder("zolt rows t --csv | tail -1").text, last + '\n') << first << second;
  }
}

// The suggested options can be typed as they are.
TEST_F(Imports, SuggestOptionsForAmbiguousValues) {
  const struct {
    std::string name, values;
    const char* rows;
  } cases[] = {
      {"day", "1/15/24\n2/3/24\n", "2024-01-15\n2024-02-03\n"},
      {"arrival day", "15.01.99\n31.01.24\n", "1999-01-15\n2024-01-31\n"},
      {"\"day, if known\"", "15.01.99\n31.01.24\n", "1999-01-15\n2024-01-31\n"},
      {"guest's day", "15.01.99\n31.01.24\n", "1999-01-15\n2024-01-31\n"},
      {"month", "10.2024\n01.2025\n", "2024-10-01\n2025-01-01\n"},
      {"month", "10.2024\n11.2024\n", "2024-10-01\n2024-11-01\n"},
      {"price", "12.500 €\n950 €\n", "12.5\n950\n"},
  };
  for (const auto& [name, values, rows] : cases) {
    Write("some.csv", name + '\n' + values);
    const std::string answer = RunInFolder("zolt load some.csv t --replace").text;
    const std::size_t begin = answer.find(" --");
    ASSERT_NE(begin, answer.npos) << name;
    const std::string option = answer.substr(begin, answer.find_last_of('.') - begin);
    RunInFolder("zolt load some.csv t --replace" + option);
    EXPECT_EQ(RunInFolder("zolt rows t --csv | tail -n +2").text, rows) << option;
  }
}

TEST_F(Imports, FindColumnsByTheirNamesInTheTable) {
  Write("some.csv", ";Id\n15.01.24;1\n");
  EXPECT_THAT(RunInFolder("zolt load some.csv t").text, testing::HasSubstr(" --date column1:dmy.\n"));
  EXPECT_EQ(RunInFolder("zolt load some.csv t --replace --date column1:dmy --text id").text,
            "t: 1 row, 2 columns.\n");
  EXPECT_EQ(RunInFolder("zolt rows t --csv").text, "column1,Id\n2024-01-15,1\n");
}

TEST_F(Imports, RefuseFilesThatWouldLoseData) {
  Write("t.csv", "n,word\n1,a\n2,b\n");
  Write("names.csv", "n,word\n");
  Write("cut.zolt", "ZOLTFIL");
  Write("bytes.csv", std::string("n\n1\0\n", 5));
  Write("times.csv", "at\n2024-05-01T10:00:00\n");
  Write("days.csv", "at,k\n2024-05-01,1\n");
  Write("codes.csv", "code,old\n1.10,007\n1.1,010\n");
  RunInFolder(
      "zolt load t.csv; zolt load times.csv; zolt load days.csv; zolt load codes.csv --text code,old; zolt "
      "copy t --compress --into packed; "
      "zolt column t 'twice = n * 2'; zolt save t whole.zolt");
  std::filesystem::create_symlink("t.csv", folder + "/link.csv");
  const std::string before = RunInFolder("zolt rows t --csv").text;
  const std::pair<const char*, const char*> cases[] = {
      {"load names.csv t --replace", "has no rows. Table t was not changed."},
      {"load cut.zolt t --replace", "isn't an exported table"},
      {"load bytes.csv t --replace", "NUL bytes"},
      {"load whole.zolt t --replace --compress", "zolt copy t --compress --into NEW"},
      {"load whole.zolt t --replace --label x", "--label can only be used with CSV files"},
      {"load whole.zolt t --replace --text word", "--text can only be used with CSV files"},
      {"load whole --on-server --text word", "--text can only be used with CSV files"},
      {"save t t.arrow 2> /dev/null; zolt load t.arrow t --replace", "NUL bytes"},
      {"join times --with days:at --into t --replace", "To match them, compute the date"},
      {"join codes --with days:code=k --into t --replace", "To match them, load days with --text k."},
      {"join codes --with days:old=k --into t --replace", "convert the texts: zolt columns codes"},
      {"join packed --with t:n --view --into both", "omit --view"},
      {"update t 'n = 1' --where \"$NOTHING\"", "The condition of --where is empty"},
      {"update t 'n = word'", "A text that isn't a number can't be stored in the numeric column \"n\"."},
      {"update t 'n = upper(word)'",
       "A text that isn't a number can't be stored in the numeric column \"n\"."},
      {"update t 'n = word * 2' --where 'n = 2'",
       "A text that isn't a number can't be stored in the numeric column \"n\"."},
      {"delete-rows t --where ''", "The condition of --where is empty"},
      {"save t other", "unknown extension: use .csv for spreadsheets"},
      {"save t nowhere/t.csv", "there is no directory"},
      {"save t /sys/t.zolt", "/sys/t.zolt can't be written: /sys: "},
      {"save t link.csv --replace", "that is a link"},
      {"save t $(printf %0300d 1).csv", "File name too long"},
  };
  for (const auto& [command, answer] : cases) {
    const Answer refused = RunInFolder("zolt " + std::string(command));
    EXPECT_NE(refused.exitCode, 0) << command;
    EXPECT_THAT(refused.text, testing::HasSubstr(answer)) << command;
    EXPECT_EQ(RunInFolder("zolt rows t --csv").text, before) << command;
  }
  EXPECT_THAT(RunInFolder("zolt join t --with days:n=k --into both").text,
              testing::HasSubstr("Computed columns aren't included: twice of t.\n"));
  EXPECT_EQ(
      RunInFolder("zolt join packed --with packed:n --into more 2> /dev/null; zolt rows more --csv").text,
      "n,word,packed_word\n1,a,a\n2,b,b\n");
}
TEST_F(Imports, KeepTheOldTableWithoutRoomForBoth) {
  const ServerProgram grid(2);
  const auto limitMemory = [&](double percent) {
    QJPLIM_SETPARM setting{};
    setting.kind = QJPLIM_SETPARM::kMemoryPercent;
    setting.value = percent;
    Connection connection(grid.Address());
    connection.Write(MakeHeader(action::setParm));
    connection.Authenticate();
    connection.Write(setting);
    connection.Expect();
  };
  const std::string port = "export ZOLT_PORT=" + std::to_string(grid.Address().port) + "; ";
  Write("t.csv", "n\n1\n2\n");
  limitMemory(100);
  RunInFolder(port + "zolt load t.csv; zolt save t t.zolt");
  limitMemory(1e-6);
  for (const std::string name : {"t.csv", "t.zolt"}) {
    const Answer refused = RunInFolder(port + "zolt load " + name + " t --replace");
    EXPECT_NE(refused.exitCode, 0);
    EXPECT_THAT(refused.text,
                testing::HasSubstr("The old table t was kept, as there isn't enough memory for both."));
    EXPECT_THAT(refused.text, testing::EndsWith("first drop the old one: zolt drop t\n"));
    EXPECT_EQ(RunInFolder(port + "zolt count t").text, "2\n");
  }
  EXPECT_THAT(RunInFolder(port + "zolt load t.csv new").text, testing::Not(testing::HasSubstr("old table")));
}

// Files have an index of their batches, of 65,536 rows each; streams have none.
TEST_F(Imports, ExportArrowFilesAndStreams) {
  Write("t.csv", "n,word\n1,größer\n,\n");
  RunInFolder("zolt load t.csv; zolt copy t --where 'n > 9' --into none");
  RunInFolder("zolt derive t 'w = word; do i = 1 to 65536; output; end;' --where 'n = 1' --into many");
  const auto read = [this](const std::string& name) {
    std::ifstream saved(folder + '/' + name, std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(saved), {});
  };
  for (const std::string table : {"t", "none", "many"}) {
    RunInFolder("zolt save " + table + " a.arrow --replace; zolt save " + table +
                " a.arrows --replace; zolt rows " + table + " --arrow > printed");
    const std::string indexed = read("a.arrow"), stream = read("a.arrows");
    ASSERT_GT(stream.size(), 100u);
    EXPECT_TRUE(stream == read("printed"));
    EXPECT_TRUE(indexed.substr(8, stream.size()) == stream);
    EXPECT_TRUE(ArrowReader::OfFile(std::as_bytes(std::span(indexed))).Shown() ==
                ArrowReader(std::as_bytes(std::span(stream))).Shown())
        << table;
  }
}

TEST_F(Imports, StorePeriodsAsTheirFirstDays) {
  Write("t.csv",
        "day,at,n\n2024-07-17,2024-07-17T10:20:30,1\n2024-07-03,2024-07-03T11:00:01,2\n2024-08-09,2024-08-"
        "09T10:20:30,3\n");
  RunInFolder("zolt load t.csv");
  const std::pair<const char*, const char*> cases[] = {
      {"--time day:month", "2024-07-01 2024-08-01 "},
      {"--by day:month", "2024-07-01 2024-08-01 "},
      {"--by day:week", "2024-07-01 2024-07-15 2024-08-05 "},
      {"--by day:year", "2024 "},
      {"--time at:year", "2024 "},
      {"--by at:quarter", "2024-07-01T00:00:00 "},
      {"--by day", "2024-07-03 2024-07-17 2024-08-09 "},
      {"--by at:hour", "2024-07-03T11:00:00 2024-07-17T10:00:00 2024-08-09T10:00:00 "},
  };
  for (const auto& [words, begins] : cases) {
    EXPECT_EQ(
        RunInFolder(
            "zolt aggregate t n:sum " + std::string(words) +
            " --into made --replace 2> /dev/null; zolt rows made --csv | tail -n +2 | cut -d, -f1 | sort | "
            "tr '\\n' ' '")
            .text,
        begins)
        << words;
  }
  Write("links.csv", "a,b,day\nx,y,2024-07-17\ny,z,2024-07-03\n");
  EXPECT_EQ(
      RunInFolder(
          "(zolt load links.csv; zolt graph links a b --by day:month --into parts) 2> /dev/null; "
          "(zolt rows parts day_s --csv; zolt rows parts_VERTICES day --csv) | sort | uniq -c | tr -s ' '")
          .text,
      " 5 2024-07-01\n 1 day\n 1 day_s\n");
  Write("long.csv", "day,k,n\n2024-05-13,a,1\n2024-06-12,a,2\n2024-07-03,a,2\n2024-07-17,a,3\n");
  EXPECT_EQ(
      RunInFolder(
          "zolt load long.csv l; zolt forecast l n --time day:month --by k --ahead 1 --into f; zolt rows f "
          "_Date_ --csv")
          .text.substr(0),
      RunInFolder(
          "printf 'l: 4 rows, 3 columns.\\nf: 4 rows, 9 columns.\\n_Date_\\n2024-05-01\\n2024-06-01\\n"
          "2024-07-01\\n2024-08-01\\n'")
          .text);
}

// Random tables with any kind of value, as the lines of a CSV file.
class RandomTable {
 public:
  explicit RandomTable(unsigned seed) : random(seed) {
    const std::size_t columns = 1 + random() % 6;
    for (std::size_t i = 0; i < columns; ++i) {
      kinds.push_back(random() % 5);
      AddQuoted(AnyText(40) + static_cast<char>('a' + i), text += i == 0 ? "" : ",");
    }
    text += '\n';
    const std::size_t rows = 1 + random() % 40;
    for (std::size_t row = 0; row < rows; ++row) {
      for (std::size_t i = 0; i < columns; ++i) {
        if (i > 0) text += ',';
        const bool isMissing = row > 0 && random() % 5 == 0;  // the types follow from the first row
        if (!isMissing) AddValue(kinds[i], row == 0);
        if (isMissing && columns == 1) text += "\"\"";
      }
      text += '\n';
    }
  }

  std::string text;

 private:
  std::string AnyText(std::size_t most) {
    constexpr std::string_view kParts[] = {"x", "B",  " ",  ",", ";", "|",  "\t", "#",
                                           "'", "\"", "NA", "7", "é", "日", "-",  "."};
    std::string any;
    for (std::size_t i = random() % most; i > 0; --i) any += kParts[random() % std::size(kParts)];
    return any;
  }
  void AddValue(std::size_t kind, bool isFirst) {
    char date[kLongestDate];
    const double day = static_cast<double>(random() % 6'700'000) - 137'000;
    const double value = std::bit_cast<double>((std::uint64_t{random()} << 32) | random());
    switch (kind) {
      case 0: return AddQuoted(AnyText(12) + (isFirst ? "a" : random() % 2 ? "z" : "NA"), text);
      case 1: return void(text.append(date, WriteDate(DateKind::Dates, 0, std::min(day, 6'589'000.0), date)));
      case 2: {
        const double seconds =
            std::round((std::min(day, 6'000'000.0) + 0.5) * 86'400'000 + random() % 40'000'000) / 1000;
        return void(text.append(date, WriteDate(DateKind::DateTimes, 0, seconds, date)));
      }
      case 3: return AddQuoted(".", text);
      default:
        return AddNumber(std::isfinite(value) && random() % 2 ? value : random() % 100'000 / 100., text);
    }
  }

  std::mt19937 random;
  std::vector<std::size_t> kinds;
};

TEST_F(Imports, RoundTripRandomTables) {
  for (const int processes : {1, 3}) {
    std::optional<ServerProgram> grid;
    if (processes > 1) grid.emplace(processes);
    const std::string port =
        "export ZOLT_PORT=" + std::to_string((grid ? grid->Address() : address).port) + "; exec 2> errors; ";
    const auto rowsOf = [&](const std::string& table) {
      return RunInFolder(port + "zolt rows " + table + " --csv").text;
    };
    for (unsigned seed = 0; seed < 25; ++seed) {
      SCOPED_TRACE(testing::Message() << processes << " processes, seed " << seed);
      Write("any.csv", RandomTable(seed).text);
      ASSERT_EQ(
          RunInFolder(port +
                      "zolt load any.csv t --replace && zolt save t t.zolt --replace && zolt save t t.csv "
                      "--replace && zolt load t.zolt z --replace && zolt load t.csv c --replace && zolt "
                      "append c t.csv || cat errors")
              .text,
          "");
      const std::string rows = rowsOf("t"), lines = rows.substr(rows.find('\n') + 1);
      EXPECT_EQ(rowsOf("z"), rows);
      const std::string twice = rowsOf("c");
      EXPECT_EQ(twice.size(), rows.size() + lines.size());
      if (processes == 1) {
        EXPECT_EQ(twice, rows + lines);
      }
    }
  }
}

}  // namespace
}  // namespace zolt
