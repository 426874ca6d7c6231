// Output of the command line in terminals of any width.
#include <algorithm>
#include <functional>
#include <iterator>
#include <numeric>
#include <sstream>

#include "tests/server/client_program.h"

namespace zolt {
namespace {

class TerminalTest : public ClientProgram {
 protected:
  void Load(const std::string& lines) const {
    std::ofstream(file) << lines;
    ASSERT_EQ(Run("zolt load --replace " + file + " t").exitCode, 0);
  }
  // Returns the lines that a terminal of this width shows.
  std::vector<std::string> Show(int width, const std::string& commands) const {
    std::istringstream text(
        Run("script -qec \"stty cols " + std::to_string(width) + "; " + commands + "\" /dev/null").text);
    std::vector<std::string> lines;
    for (std::string line; std::getline(text, line);) lines.push_back(line.substr(0, line.find('\r')));
    return lines;
  }
  std::string Text(int width, const std::string& commands) const {
    std::string text;
    for (const std::string& line : Show(width, commands)) text += line + '\n';
    return text;
  }
};

// Counts the characters of a UTF-8 text. The line may contain no wide or combining ones.
std::ptrdiff_t CharactersOf(const std::string& line) {
  return std::ranges::count_if(line, [](char each) { return (each & 0xC0) != 0x80; });
}

TEST_F(TerminalTest, LimitsTheWidthOfLines) {
  std::string lines = "id,place,kind,office,amount,at,day,score,small\n";
  for (int i = 0; i < 60; ++i) {
    const std::string two = std::to_string(10 + i % 50),
                      office = "Department of Health, Region " + two.substr(1);
    lines += std::to_string(20240000 + i) + ",-122.419" + two + "551," + "abc"[i % 3] + ",\"" + office +
             " Office\"," + std::to_string(12345 + i * i % 77) + "." + two + "," +
             std::to_string(1717200000 + 3600 * i) + ",2024-01-" + std::to_string(10 + i % 20) + "," +
             std::to_string(i * 7 % 11) + ",1." + two + "e-9\n";
  }
  Load(lines);
  ASSERT_EQ(Run("zolt tree t kind = score amount --into guessed").exitCode, 0);
  const char* const commands[] = {"tables",
                                  "info t",
                                  "columns t",
                                  "rows t",
                                  "count t --by office",
                                  "summary t",
                                  "summary t --details",
                                  "summary t --by kind,office",
                                  "distinct t --by kind",
                                  "top t office,kind --rank amount:mean",
                                  "aggregate t amount:mean place:max --by office",
                                  "aggregate t amount:mean --time day:week --running",
                                  "percentiles t --by kind",
                                  "boxplot t --by kind",
                                  "histogram t amount",
                                  "density t place",
                                  "scatter t place = at",
                                  "scatter t office = kind",
                                  "scatter t kind = office",
                                  "correlation t",
                                  "crosstab t kind office",
                                  "crosstab t office kind --details",
                                  "fit t amount = score kind office",
                                  "fit t place = score --by kind",
                                  "smooth t place = at",
                                  "tree t kind = office amount",
                                  "tree t office = score",
                                  "forest t kind = score amount --trees 3",
                                  "network t kind = score",
                                  "forecast t amount --time day --ahead 3",
                                  "cluster t amount score",
                                  "transform t amount --bins 3 --details",
                                  "rules t --basket day --item office --support 1",
                                  "assess guessed kind = chance_of_a --event a"};
  std::ofstream(file) << [&] {
    std::string all;
    for (const char* const command : commands)
      all += std::string("echo '$ ") + command + "'; zolt " + command + '\n';
    return all;
  }();
  for (const int width : {40, 80, 200}) {
    std::string command;
    std::size_t count = 0;
    for (const std::string& line : Show(width, "sh " + file)) {
      if (line.starts_with("$ ")) {
        command = line;
        ++count;
      } else {
        EXPECT_LE(CharactersOf(line), width) << command << '\n' << line;
      }
    }
    EXPECT_EQ(count, std::size(commands));
  }
}

TEST_F(TerminalTest, RepeatsTheColumnsThatIdentifyRows) {
  Load("town,kind,n,m\nRome,a,1,4\nRome,b,2,6\nOslo,a,3,5\nOslo,b,5,1\nOslo,b,8,2\n");
  EXPECT_EQ(Text(40, "zolt summary t n --by town,kind"),
            "town  kind  Values  Missing  Sum  Mean\n"
            "Oslo  a          1        0    3   3\n"
            "Oslo  b          2        0   13   6.5\n"
            "Rome  a          1        0    1   1\n"
            "Rome  b          1        0    2   2\n"
            "\n"
            "town  kind  Std dev  Minimum  Maximum\n"
            "Oslo  a      .             3        3\n"
            "Oslo  b     2.12132        5        8\n"
            "Rome  a      .             1        1\n"
            "Rome  b      .             2        2\n");
  // These rows differ only in their position.
  EXPECT_EQ(Text(14, "zolt rows t"),
            "Row  town\n"
            "  1  Rome\n"
            "  2  Rome\n"
            "  3  Oslo\n"
            "  4  Oslo\n"
            "  5  Oslo\n"
            "\n"
            "Row  kind  n\n"
            "  1  a     1\n"
            "  2  b     2\n"
            "  3  a     3\n"
            "  4  b     5\n"
            "  5  b     8\n"
            "\n"
            "Row  m\n"
            "  1  4\n"
            "  2  6\n"
            "  3  5\n"
            "  4  1\n"
            "  5  2\n");
}

// Texts may be truncated at the end or in the middle.
TEST_F(TerminalTest, KeepsTruncatedTextsDistinct) {
  Load("office,n\n\"Department of Health, North\",1\n\"Department of Health, South\",2\n");
  EXPECT_EQ(Text(40, "zolt crosstab t office n"),
            "office                       1  2\n"
            "Department of Health, North  1  0\n"
            "Department of Health, South  0  1\n");
  EXPECT_EQ(Text(27, "zolt crosstab t office n"),
            "office                 1  2\n"
            "Department…lth, North  1  0\n"
            "Department…lth, South  0  1\n");
  EXPECT_EQ(Text(59, "zolt crosstab t n office"),
            "n  Department of Health, North  Department of Health, South\n"
            "1                            1                            0\n"
            "2                            0                            1\n");
  EXPECT_EQ(Text(50, "zolt crosstab t n office"),
            "n  Department …lth, North  Department …lth, South\n"
            "1                       1                       0\n"
            "2                       0                       1\n");
  Load(
      "report,n\n\"Quality of water in rural areas, 2021, final report\",1\n"
      "\"Quality of water in rural areas, 2022, final report\",2\n");
  EXPECT_EQ(Text(30, "zolt aggregate t n --by report"),
            "report                   n:sum\n"
            "…as, 2021, final report      1\n"
            "…as, 2022, final report      2\n");
}

// Numbers of the whole range are never truncated, as they would look like others.
TEST_F(TerminalTest, ShowsWholeIntervalsAboveColumns) {
  std::string lines = "n,kind\n";
  for (int i = 0; i < 200; ++i) lines += std::to_string(30'000'000 + i * 1'234'567) + ",a\n";
  Load(lines);
  for (const int width : {40, 80, 200}) {
    const std::string table = Text(width, "zolt crosstab t kind n 2> /dev/null");
    EXPECT_THAT(table, testing::HasSubstr("  50000000 to 150000000")) << table;
  }
}

// A pager writes to the terminal that standard error is connected to.
TEST_F(TerminalTest, UsesTheWidthOfThePagersTerminal) {
  Load("first,second\n1,2\n");
  const std::string divided = "first\n    1\n\nfirst  second\n    1       2\n";
  EXPECT_EQ(Text(12, "zolt rows t"), Text(12, "zolt rows t | cat"));
  EXPECT_EQ(Text(12, "zolt rows t > " + file + "; cat " + file), "first  second\n    1       2\n");
}

TEST_F(TerminalTest, ShowsCodeOnPagesInBold) {
  EXPECT_THAT(Text(80, "TERM=xterm zolt help texts"), testing::HasSubstr("\n\033[1mzolt text\033[0m lists "));
  EXPECT_THAT(Run("zolt help texts").text, testing::HasSubstr("\n`zolt text` lists "));
  EXPECT_THAT(Run("zolt help functions").text, testing::HasSubstr("  trim('tea  ') || 's'  "));
  EXPECT_THAT(
      Text(60, "TERM=dumb zolt help functions"),
      testing::HasSubstr("\nleft(t)\n  result: text without leading spaces\n  example: left('  tea')\n"));
}

TEST_F(TerminalTest, AlignsWideCharacters) {
  Load(
      "word,n\nที่นี่,1\nहिन्दी,2\n한국어,3\n👩‍💻,4\nمی‌خواهم,"
      "5\n");
  EXPECT_EQ(Run("zolt rows t").text,
            "word     n\n"
            "ที่นี่       1\n"
            "हिन्दी    2\n"
            "한국어   3\n"
            "👩‍💻       4\n"
            "می‌خواهم  5\n");
}

TEST_F(TerminalTest, DrawsWithAsciiCharactersInOtherLocales) {
  Load("town,n,day\nRome,1.5,2020-01-01\nOslo,7,2020-02-01\nOslo,3,2020-03-01\n");
  for (const std::string command :
       {"histogram t n", "density t n", "boxplot t n", "summary t", "count t --by town", "scatter t n = town",
        "aggregate t n --time day:month", "forecast t n --time day:month --ahead 1"}) {
    const std::string drawn = Run("export LC_ALL=C; zolt " + command).text;
    EXPECT_TRUE(std::ranges::all_of(drawn, [](char each) { return each > 0; })) << drawn;
    EXPECT_NE(Run("zolt " + command).text, drawn) << command;
  }
  EXPECT_EQ(Run("LC_ALL=C zolt count t --by town").text,
            "town  Rows     %\n"
            "Oslo     2  66.7  ##############################\n"
            "Rome     1  33.3  ###############\n");
}

TEST_F(TerminalTest, ShowsTheLimitsOfValues) {
  const std::pair<const char*, const char*> cases[] = {{"1.25e-09", "7.5e-09"},
                                                       {"12345.67", "98765.43"},
                                                       {"-122.41941551", "-122.41931593"},
                                                       {"16777217", "16777219"},
                                                       {"20240501", "20251231"},
                                                       {"1717200000", "1717286399"},
                                                       {"2020-01-31", "2024-12-31"},
                                                       {"2020-01-31T12:30:00", "2020-01-31T23:59:59"},
                                                       {"1.5e+299", "1e+300"}};
  for (const auto& [low, high] : cases) {
    Load("v,n\n" + std::string(low) + ",1\n" + high + ",2\n");
    for (const std::string command : {"histogram t v", "histogram t v --bins 3", "smooth t n = v"}) {
      std::istringstream lines(Run("zolt " + command).text);
      std::vector<std::string> words;
      for (std::string word; lines >> word;) words.push_back(word);
      EXPECT_EQ(std::ranges::count(words, low), 1) << command;
      EXPECT_EQ(std::ranges::count(words, high), 1) << command;
    }
    for (const char* const columns : {"v = n", "n = v"}) {
      const std::string plot = Run(std::string("zolt scatter t ") + columns).text;
      EXPECT_THAT(plot, testing::HasSubstr(low));
      EXPECT_THAT(plot, testing::HasSubstr(high));
    }
  }
  EXPECT_EQ(Run("zolt scatter t n = w").text, "There is no column w.\n");
}

TEST_F(TerminalTest, ShowsStoredValuesInFull) {
  Load("balance,place\n12345.67,-122.41941551\n0.1,-122.41931593\n");
  const std::string rows = " balance          place\n12345.67  -122.41941551\n    0.1   -122.41931593\n";
  EXPECT_EQ(Run("zolt rows t").text, rows);
  EXPECT_EQ(Run("zolt rows t --where 'balance = 12345.67 and place = -122.41941551' | wc -l").text, "2\n");
  EXPECT_THAT(Run("zolt summary t").text, testing::HasSubstr("-122.41941551"));
  EXPECT_THAT(Run("zolt aggregate t balance:max balance:median").text, testing::HasSubstr("12345.67"));
  Load("v\n123456789012345.6\n1000000000000000.5\n");
  EXPECT_EQ(Run("zolt rows t").text, "                 v\n 123456789012345.6\n1000000000000000.5\n");
}

TEST_F(TerminalTest, ShowsColumnsByTheirNames) {
  Load("VarName,Descr\nage,years\n");
  EXPECT_EQ(Run("zolt rows t").text, "VarName  Descr\nage      years\n");
}

// Sums have at most six digits, but at least two decimals.
TEST_F(TerminalTest, RoundsSumsToCents) {
  const std::pair<const char*, const char*> cases[] = {
      {"12345.67", "12345.67"},
      {"-12345.678", "-12345.68"},
      {"0.1234567", "0.123457"},
      {"1234.5678", "1234.57"},
      {"99999.999", "100000"},
      {"1234567.5", "1234567.5"},
      {"12345678901234.56", "12345678901234.6"},
      {"1234567890123450.5", "1234567890123450"},
      {"1000000000000000", "1000000000000000"},
      {"0.000000001", "1e-09"},
  };
  std::string lines = "k,v\n", expected;
  int key = 10;
  for (const auto& [value, shown] : cases) {
    lines += std::to_string(key) + ',' + value + '\n';
    expected += std::to_string(key++) + ' ' + shown + '\n';
  }
  Load(lines);
  EXPECT_EQ(Run("zolt aggregate t v:sum --by k | tail -n +2 | tr -s ' '").text, expected);
  Load("v\n0.1\n0.2\n");
  EXPECT_EQ(Run("zolt aggregate t v:sum | tail -1; zolt aggregate t v:sum --csv").text,
            "  0.3\nv:sum\n0.30000000000000004\n");
}

// Statistics have more digits if these distinguish them from the numbers around.
TEST_F(TerminalTest, ShowsDifferencesOfStatistics) {
  const struct {
    std::string values, shown;
  } cases[] = {
      {"1000.004 1000.0135", "1000.004 1000.014"},
      {"100.00012 50.00011 100.00034 7.1234567", "100.00012 50.0001 100.00034 7.12346"},
      {"100.00012 100.00034 5000000", "100.00012 100.00034 5000000"},  // despite a giant
      {"1000.0001 1000", "1000.0001 1000"},
      {"0.30000000000000004 0.3", "0.3 0.3"},  // a rounding error
      {"-1e-7 -1.0000004e-7", "-1e-07 -1.0000004e-07"},
      {"1234.5678", "1234.57"},
  };
  for (const auto& [values, shown] : cases) {
    std::string lines = "k,v\n", expected;
    std::istringstream words(values), shownWords(shown);
    int key = 10;
    for (std::string word; words >> word; ++key) {
      lines += std::to_string(key) + ',' + word + '\n';
      shownWords >> word;
      expected += std::to_string(key) + ' ' + word + '\n';
    }
    Load(lines);
    EXPECT_EQ(Run("zolt aggregate t v:mean --by k | tail -n +2 | tr -s ' '").text, expected);
  }
  // The mean is between the minimum and the maximum.
  Load("v\n1000.00012\n1000.00034\n");
  EXPECT_EQ(Run("zolt aggregate t v:min v:mean v:max | tail -1 | tr -s ' '").text,
            "1000.00012 1000.00023 1000.00034\n");
}

TEST_F(TerminalTest, ShowsTextsWithControlCharacters) {
  Load("t,n\n\1five,1\nsix\7,2\n");
  EXPECT_EQ(Run("zolt rows t").text, "t      n\n five  1\nsix    2\n");
}

TEST_F(TerminalTest, ShowsEachPointAtItsPlace) {
  std::string lines = "day,n\n";
  for (int i = 0; i < 60; ++i)
    lines += "2024-01-0" + std::to_string(1 + i % 4) + ',' + std::to_string(i % 7) + '\n';
  Load(lines);
  for (const std::string command : {"density t day", "density t day --csv", "smooth t n = day"}) {
    const std::string shown = Run("zolt " + command).text;
    for (const char* const date : {"2024-01-01", "2024-01-02", "2024-01-03", "2024-01-04"}) {
      const std::size_t at = shown.find(date);
      EXPECT_NE(at, shown.npos) << command << '\n' << shown;
      EXPECT_EQ(shown.find(date, at + 1), shown.npos) << command << '\n' << shown;
    }
  }
}

TEST_F(TerminalTest, RoundsOnlyWhatStaysTrue) {
  std::string lines = "basket,item\n0,tea\n";
  for (int i = 1; i < 200; ++i) lines += std::to_string(i) + ",tea\n" + std::to_string(i) + ",milk\n";
  Load(lines);
  EXPECT_EQ(Run("zolt rules t --basket basket --item item").text,
            "rule          baskets  confidence  lift\n"
            "tea ==> milk      199       99.5%  1.00\n"
            "milk ==> tea      199      100%    1.00\n");
  Load("item\nmilk\n" + [] {
    std::string others;
    for (int i = 0; i < 2999; ++i) others += "tea\n";
    return others;
  }());
  EXPECT_THAT(Run("zolt count t --by item").text, testing::HasSubstr("\ntea   2999  99.97  █"));
  Load("x,y\n1,3\n2,5\n3,7\n4,9\n");
  EXPECT_THAT(Run("zolt fit t y = x --show estimates").text, testing::HasSubstr("  infinite   <0.0001\n"));
  Load("v\n1000000000.013\n1000000000.025\n1000000000.041\n");
  EXPECT_EQ(Run("zolt transform t v --bins 2 --details --show bins").text,
            "column  bin  range                            rows\n"
            "v         1  1000000000.013 - 1000000000.027     2\n"
            "v         2  1000000000.027 - 1000000000.041     1\n");
}

// Notes count the rows of the tables that are printed.
TEST_F(TerminalTest, CountsOnlyShownTables) {
  std::string lines = "a,b\n";
  for (int i = 0; i < 20; ++i) lines += 'x' + std::to_string(i % 7) + ",y" + std::to_string(i % 7) + '\n';
  Load(lines);
  EXPECT_EQ(Run("zolt graph t a b --show components 2>&1 > /dev/null").text, "");
  EXPECT_EQ(Run("zolt graph t a b 2>&1 > /dev/null").text, "10 of 14 rows. Use -n 14 to show all.\n");
}

TEST_F(TerminalTest, PadsFilesOnlyToUsualTexts) {
  const std::string longText(30'000, 'x');
  Load("t,n\na,1\n" + longText + ",2\nb,3\n");
  for (const std::string command : {"count t --by t", "rows t", "aggregate t n --by t", "top t t"}) {
    std::istringstream lines(Run("zolt " + command).text);
    for (std::string line; std::getline(lines, line);) {
      EXPECT_TRUE(CharactersOf(line) < 300 || line.find(longText) != line.npos) << command;
    }
    EXPECT_THAT(Run("zolt " + command).text, testing::HasSubstr(longText)) << command;
  }
}

TEST_F(TerminalTest, UsesRoundHistogramBins) {
  std::string numbers = "n,die\n";
  for (int i = 1; i <= 1000; ++i) numbers += std::to_string(i / 8.0) + ',' + std::to_string(1 + i % 6) + '\n';
  Load(numbers);
  const auto rowsOf = [&](const std::string& command) {
    std::istringstream lines(Run("zolt " + command + " --csv | tail -n +2 | cut -d, -f 3").text);
    std::vector<int> rows;
    for (int count; lines >> count;) rows.push_back(count);
    return rows;
  };
  for (const std::string bins : {"", " --bins 5", " --bins 7", " --bins 40"}) {
    const std::vector<int> rows = rowsOf("histogram t n" + bins);
    EXPECT_TRUE(bins.empty() || std::to_string(rows.size()) == bins.substr(8)) << rows.size() << bins;
    EXPECT_EQ(std::accumulate(rows.begin(), rows.end(), 0), 1000);
    const auto [least, most] = std::ranges::minmax(rows);
    EXPECT_GT(least, most / 2) << bins;
  }
  EXPECT_THAT(Run("zolt histogram t die").text, testing::StartsWith("Value  Rows\n    1   166"));
  EXPECT_EQ(rowsOf("histogram t die").size(), 6u);
}

// Intervals contain the same number of possible values.
TEST_F(TerminalTest, DrawsUniformColumnsEvenly) {
  const auto two = [](int number) { return std::to_string(100 + number).substr(1); };
  const std::pair<int, std::function<std::string(int)>> cases[] = {
      {41, [](int i) { return std::to_string(i); }},
      {100, [](int i) { return std::to_string(1 + i); }},
      {8, [](int i) { return std::to_string(2015 + i); }},
      {9, [](int i) { return std::to_string(1 + i / 2.0); }},
      {2, [](int i) { return std::to_string(i) + ".5"; }},
      {60, [](int i) { return std::to_string(i) + ".99"; }},
      {41, [](int i) { return std::to_string(i / 2.0); }},
      {200, [](int i) { return std::to_string(i / 100.0); }},
      {25, [&](int i) { return "2024-01-" + two(1 + i); }},
      {24, [&](int i) { return std::to_string(2022 + i / 12) + '-' + two(1 + i % 12) + "-01"; }},
      {60, [&](int i) { return "2024-01-01 " + two(i / 4) + ':' + two(i % 4 * 15); }},
  };
  for (const auto& [count, value] : cases) {
    std::string lines = "v\n", picture;
    for (int i = 0; i < 40 * count; ++i) lines += value(i % count) + '\n';
    for (int i = 0; i < std::min(count, 12); ++i) picture += "█";
    Load(lines);
    EXPECT_THAT(Run("zolt summary t").text, testing::HasSubstr("  " + picture + "  ")) << value(0);
    std::istringstream bars(Run("zolt histogram t v --csv | tail -n +2 | cut -d, -f 3").text);
    const std::vector<int> rows{std::istream_iterator<int>(bars), {}};
    ASSERT_GE(rows.size(), std::min(count, 8)) << value(0);
    EXPECT_THAT(rows, testing::Each(rows[0])) << value(0);
  }
}

TEST_F(TerminalTest, OmitsOutliersFromHistograms) {
  std::string numbers = "n\n1000000000\n";
  for (int i = 0; i < 200; ++i) numbers += std::to_string(40 + i * 37 % 200 / 10.0) + '\n';
  Load(numbers);
  for (const std::string command : {"histogram", "density"}) {
    const std::string shown = Run("zolt " + command + " t n").text;
    EXPECT_GT(std::ranges::count(shown, '\n'), 8) << shown;
    EXPECT_THAT(shown,
                testing::HasSubstr("Omitted: 1 value outside these limits. The minimum is 40, the maximum "
                                   "1000000000.\n"));
  }
}

// A typing error would hide all other values. Group c has few rows, but other values, which stay visible. A
// group of three values may have an error, too.
TEST_F(TerminalTest, OmitsOutliersFromPicturesOnly) {
  std::string numbers = "n,g,code,half,zero\n50000,a,1,1,0\n";
  for (int i = 0; i < 300; ++i) {
    const char* const group = i == 100 || i == 200 ? "c,3" : i < 3 ? "d,4" : i % 2 ? "a,1" : "b,2";
    const double n = group[0] == 'c' ? 400 + i / 100 : i == 2 ? 70'000 : 40 + i * 37 % 200 / 10.0;
    numbers += std::to_string(n) + ',' + group + ',' + (i % 2 ? "1" : "10000") + ',' +
               (i % 50 == 7 ? "500" : "0") + '\n';
  }
  Load(numbers);
  const std::string inPlot =
      "\nOmitted: 2 values of n outside these limits. The minimum is 40, the maximum 70000.\n";
  const struct {
    std::string command, shown, omitted;
  } cases[] = {
      // The mean includes all values.
      {"summary t n", " 40  ▇▇██▇▇▇█▇▇▇█    70000    50.2  450.666 ",
       "\nOmitted from the pictures: 4 values of n outside 40 to 59.9.\n"},
      {"boxplot t n", "──█", "\nOmitted from the pictures: 4 values of n outside 40 to 59.9.\n"},
      {"boxplot t n --by g", " 70000 ", "\nOmitted from the pictures: 2 values of n outside 40 to 402.\n"},
      {"scatter t n = g", "\n402 │", inPlot},
      {"scatter t n = code", "\n402 │", inPlot},
      {"scatter t code = n", " 402\n", inPlot},
  };
  for (const auto& [command, shown, omitted] : cases) {
    const std::string text = Run("zolt " + command).text;
    EXPECT_THAT(text, testing::HasSubstr(shown)) << command;
    EXPECT_THAT(text, testing::HasSubstr(omitted)) << command;
  }
  EXPECT_THAT(Run("zolt summary t n --csv").text, testing::Not(testing::HasSubstr("Omitted")));
  // The box of group d would reach the edge if its quartile was that of all values.
  EXPECT_THAT(Run("zolt boxplot t n --by g").text, testing::Not(testing::HasSubstr("████")));
  // Frequent values aren't errors, however large they are.
  for (const std::string command :
       {"summary t half zero", "boxplot t half zero --by g", "scatter t half = zero"}) {
    EXPECT_THAT(Run("zolt " + command).text, testing::Not(testing::HasSubstr("Omitted"))) << command;
  }
  std::string pairs = "n,patient\n99000,p0\n";
  for (int i = 1; i < 40; ++i) pairs += std::to_string(90 + i * 7 % 20) + ",p" + std::to_string(i / 2) + '\n';
  Load(pairs);
  for (const std::string command : {"boxplot t n --by patient", "scatter t n = patient"}) {
    EXPECT_THAT(Run("zolt " + command).text, testing::HasSubstr("1 value of n outside")) << command;
  }
}

TEST_F(TerminalTest, DrawsAllOutliers) {
  std::string numbers = "n\n0\n60\n70\n100\n";
  for (int i = 0; i < 100; ++i) numbers += std::to_string(40 + i % 10) + '\n';
  Load(numbers);
  EXPECT_THAT(Run("zolt boxplot t n").text, testing::ContainsRegex("· +─█┃█─ +· +· +· "));
}

TEST_F(TerminalTest, CountsRowsThatAreLeftOutWithoutAValue) {
  Load("town,kind,n\nRome,a,1\nRome,,2\nOslo,b,3\nOslo,b,\n,a,5\n");
  EXPECT_EQ(Run("zolt crosstab t town kind").text,
            "town  a  b\nOslo  0  2\nRome  1  0\nOmitted: 2 rows without a value of town or kind.\n");
  EXPECT_EQ(Run("zolt crosstab t town kind --cells n:sum --shares 2> /dev/null").text,
            "town      a      b\nOslo    0.0  100.0\nRome  100.0    0.0\n"
            "Omitted: 3 rows without a value of town, kind or n.\n");
  EXPECT_EQ(Run("zolt crosstab t town kind --cells n:sum --shares --csv 2> /dev/null").text,
            "town,a,b\nOslo,0,100\nRome,100,0\n");
  EXPECT_THAT(Run("zolt crosstab t town town").text,
              testing::EndsWith("\nOmitted: 1 row without a value of town.\n"));
  const std::pair<const char*, const char*> aggregates[] = {
      {"--by Town", "town  n:sum\nOslo      3\nRome      3\nOmitted: 1 row without a value of Town.\n"},
      {"--by town,kind --where 'n > 1'",
       "town  kind  n:sum\nOslo  b         3\nOmitted: 2 rows without a value of town or kind.\n"},
      {"--by town --time n:9 2>&1 > /dev/null", "Omitted: 2 rows without a value of town or n.\n"},
      {"--by town --csv", "town,n:sum\nOslo,3\nRome,3\n"},
      {"--by town --into sums", "sums: 2 rows, 3 columns.\nOmitted: 1 row without a value of town.\n"},
      {"--by town --where 'not missing(town)'", "town  n:sum\nOslo      3\nRome      3\n"},
      {"--where 'n > 4'", "n:sum\n    5\n"},
  };
  for (const auto& [options, text] : aggregates)
    EXPECT_EQ(Run("zolt aggregate t n " + std::string(options)).text, text) << options;
  const std::pair<const char*, const char*> others[] = {
      {"top t town", "Omitted: 1 row without a value of town.\n"},
      {"top t town --where 'missing(town)'", "Omitted: 1 row without a value of town.\n"},
      {"top t kind --rank n -n 1", "Omitted: 1 row without a value of kind.\n"},
      {"top t town --where 'n >'", "--where: Line 1, column 4: expected a value at the end of the text.\n"},
      {"top t town --csv", ""},
      {"summary t n --by kind --where 'n > 1'", "Omitted: 1 row without a value of kind.\n"},
      {"distinct t n --by town,kind", "Omitted: 2 rows without a value of town or kind.\n"},
      {"distinct t n --by town --where 'n > 3'", "Omitted: 1 row without a value of town.\n"},
      {"cluster t n --radius 1 --neighbours 1", "Omitted: 1 row without a value of n.\n"},
      {"cluster t n --clusters 2", ""},
      {"count t --by town", ""},
  };
  for (const auto& [command, text] : others)
    EXPECT_EQ(Run("zolt " + std::string(command) + " 2>&1 > /dev/null").text, text) << command;
  EXPECT_EQ(Run("zolt top t town Town --where 'n > 2' --csv").text, "Rank,town,Rows\n1,Oslo,1\n");
}

}  // namespace
}  // namespace zolt
