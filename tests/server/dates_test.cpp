// Dates must stay dates in the output of all commands, and be sorted by time.
#include "tests/server/client_program.h"

#include "host/api/calendar.h"
#include "tests/relay.h"

namespace zolt {
namespace {

class Dates : public ClientProgram {
 protected:
  Dates() {
    std::ofstream(file) << "day,at,kind,n\n"
                           "2019-12-31,2019-12-31 23:30:00,a,1\n"
                           "2020-04-01,2020-04-01 08:15:00,a,2\n"
                           "2020-02-01,2020-02-01 09:00:00,b,4\n"
                           "2020-04-03,2020-04-03 08:45:00,b,8\n"
                           ",,b,16\n";
    Run("zolt load " + file + " t");
  }

  std::string Show(const std::string& query) const { return Run("zolt " + query + " --csv").text; }
};

TEST_F(Dates, ReportIgnoredTimeZones) {
  std::ofstream(file) << "at\n2024-03-30 00:00:00+01:00\n2024-03-31 00:00:00+02:00\n";
  EXPECT_THAT(Run("zolt load " + file + " zoned").text, testing::HasSubstr("\"at\""));
  EXPECT_EQ(Show("rows zoned"), "at\n2024-03-30T00:00:00\n2024-03-31T00:00:00\n");
}

TEST_F(Dates, ReportTimesThatAreSortedAsTexts) {
  std::ofstream(file) << "start,end,score,sorted\n9:05,10:10,9:05, 9:05\n"
                         "8:00,17:00,10:72,10:00\n10:00,12:15,8:00, 8:00\n,,,\n";
  const std::string report = Run("zolt load " + file + " shifts").text, start = "conditions: ";
  EXPECT_THAT(report, testing::HasSubstr("Times in start are texts"));
  Run(report.substr(report.find(start) + start.size()));
  EXPECT_EQ(Run("zolt count shifts --where \"start >= '09:00'\"").text, "2\n");
  EXPECT_EQ(Run("zolt count shifts --where '\"\" < start < end'").text, "3\n");
  EXPECT_THAT(Run("zolt load " + file + " shifts --replace --text start").text,
              testing::Not(testing::HasSubstr(start)));
}

// All commands use the same words for months and other periods, format them alike and sort them by time.
TEST_F(Dates, HaveTheSamePeriodsInAllCommands) {
  const struct {
    std::string part, rows;
  } kCases[] = {
      {"day:year", "2019,1\n2020,14\n"},
      {"at:quarter", "2019Q4,1\n2020Q1,4\n2020Q2,10\n"},
      {"day:month", "2019-12,1\n2020-02,4\n2020-04,10\n"},
      {"at:month", "2019-12,1\n2020-02,4\n2020-04,10\n"},
      {"at:week", "2020-W01,1\n2020-W05,4\n2020-W14,10\n"},
      {"at:day", "2019-12-31,1\n2020-02-01,4\n2020-04-01,2\n2020-04-03,8\n"},
      {"at:hour", "2019-12-31T23,1\n2020-02-01T09,4\n2020-04-01T08,2\n2020-04-03T08,8\n"},
      {"day:DATE.", "31DEC2019,1\n01FEB2020,4\n01APR2020,2\n03APR2020,8\n"},
      {"at:MONYY7.", "DEC2019,1\nFEB2020,4\nAPR2020,10\n"},
  };
  for (const auto& [part, rows] : kCases) {
    const std::string column = part.substr(0, part.find(':'));
    const std::string sums = column + ",n:sum\n" + rows;
    EXPECT_EQ(Show("aggregate t n:sum --by " + part), sums);
    EXPECT_EQ(Run("zolt summary t n --csv --by " + part + " | cut -d, -f 1,4").text,
              column + ",Sum\n" + rows);
    Run("zolt aggregate t n:sum --into made --by " + part);
    EXPECT_EQ(Run("zolt rows made --csv | cut -d, -f 2,3 | tail -n +2").text, rows) << part;
    Run("zolt drop made");
    if (part.ends_with('.')) continue;
    EXPECT_EQ(Run("zolt aggregate t n:sum --csv --time " + part + " | grep -v ',$'").text, sums);
    EXPECT_EQ(Run("zolt crosstab t " + part + " kind --csv | wc -l").text,
              std::to_string(1 + std::ranges::count(rows, '\n')) + "\n");
  }
}

// Each value is compared with those below it: less, equal or greater. Minus signs are combinations that are
// refused. A date counts as its midnight.
TEST_F(Dates, AreComparedWithAllKindsOfValues) {
  constexpr std::pair<std::string_view, std::string_view> kValues[] = {
      {"day", "<--=<-=<=<---"},
      {"time", "-->=-><>=---"},
      {"n", ">-->----=<<"},
      {"t", "--=>->>>--"},
      {"d", "<-=<=<---"},
      {"s", "-><>=---"},
      {"w", ">->>>--"},
      {"c", "<=<<<<"},
      {"day + 1", ">>---"},
      {"'2024-01-11'", "<<--"},
      {"'2024-01-11 09:00'", "<--"},
      {"'5'", "--"},
      {"23386", ">"},
      {"2024", ""},
  };
  std::ofstream(file) << "day,time,n,t\n2024-01-11,2024-01-11 09:00:00,5,x\n";
  Run("zolt load " + file + " kinds");
  for (const auto* first = std::begin(kValues); first != std::end(kValues); ++first) {
    std::string found;
    for (const auto* second = first + 1; second != std::end(kValues); ++second) {
      const auto compare = [&](const char* comparison) {
        return '(' + std::string(first->first) + comparison + std::string(second->first) + ')';
      };
      const std::string result =
          Run("zolt derive kinds \"d = day; s = time; w = t; c = '2024-01-11'; r = " + compare("<") +
              " + 2 * " + compare("=") + " + 3 * " + compare(">") + "\" --only r --csv 2>/dev/null")
              .text;
      found += result == "r\n1\n" ? '<' : result == "r\n2\n" ? '=' : result == "r\n3\n" ? '>' : '-';
    }
    EXPECT_EQ(found, first->second) << first->first;
  }
}

// Each row of the table changes or remains in its own way, or the command is refused.
TEST_F(Dates, MeetOtherKindsOfValuesInCommands) {
  std::ofstream(file)
      << "day,time,n,t\n2024-01-11,2024-01-10 08:00:00,1,x\n2024-01-20,2024-01-20 12:30:00,2,y\n";
  constexpr std::pair<const char*, const char*> kCases[] = {
      {"update a 'time = day; n = 0'",
       "2024-01-11,2024-01-11T00:00:00,0,x\n2024-01-20,2024-01-20T00:00:00,0,y\n"},
      {"update a \"due = day + 3; if due > '2024-01-20' then n = 0\"",
       "2024-01-11,2024-01-10T08:00:00,1,x\n2024-01-20,2024-01-20T12:30:00,0,y\n"},
      {"update a 'day = time'", ""},
      {"update a 'day = max(day, time)'", ""},
      {"update a 'day = 20240112'", ""},
      {"update a \"if time > '2024-01-11 12' then n = 0\"", ""},  // noon must not become midnight
      {"update a 'day = month(day)'", ""},
      {"update a 'day = year(day) * 100 + month(day)'", ""},
      {"update a 'time = weekday(time)'", ""},
      {"update a 'day = n'", ""},
      {"update a 'day = round(day) + 1'",
       "2024-01-12,2024-01-10T08:00:00,1,x\n2024-01-21,2024-01-20T12:30:00,2,y\n"},
      {"update a 't = day'", ""},
      {"update a 'day = floor(time / 86400)'",
       "2024-01-10,2024-01-10T08:00:00,1,x\n2024-01-20,2024-01-20T12:30:00,2,y\n"},
      {"delete-rows a --where 'day < time'", "2024-01-11,2024-01-10T08:00:00,1,x\n"},
      {"delete-rows a --where 'day <= time < day + 1'", "2024-01-11,2024-01-10T08:00:00,1,x\n"},
      {"delete-rows a --where \"day + 1 > '12.01.2024'\"", ""},
      {"delete-rows a --where \"day = '2024-01-20 09:00'\"", ""},
      {"delete-rows a --where \"day > '1965-03-15' and n = 2\"", "2024-01-11,2024-01-10T08:00:00,1,x\n"},
      {"delete-rows a --where \"day in ('1965-03-15' '2024-01-20')\"",
       "2024-01-11,2024-01-10T08:00:00,1,x\n"},
      {"delete-rows a --where 'year(time + 86400 * 360) = 2025 and n = 2'",
       "2024-01-11,2024-01-10T08:00:00,1,x\n"},
  };
  Run("zolt load " + file + " a");
  const std::string old = Show("rows a");
  for (const auto& [command, rows] : kCases) {
    Run("zolt load " + file + " a --replace; zolt " + command);
    EXPECT_EQ(Show("rows a"), *rows ? "day,time,n,t\n" + std::string(rows) : old) << command;
  }
  Run("zolt load " + file + " a --replace");
  // The server doesn't format these differences as dates.
  EXPECT_EQ(Show("derive a 'retain last; gap = day - last; last = day' --only gap"), "gap\n\"\"\n9\n");
  EXPECT_EQ(Show("derive a 'gap = time - day' --only gap"), "gap\n-57600\n45000\n");
  // But it does format dates in a variable that is assigned other values later.
  EXPECT_EQ(Show("derive a 'd = time; later = d + 600; d = n' --only later"),
            "later\n2024-01-10T08:10:00\n2024-01-20T12:40:00\n");
}

// The column names need quotes, or look like an operator, a keyword or a function.
TEST_F(Dates, HavePartsWhateverTheirColumnIsCalled) {
  const std::string first = "2024-02-01 09:00,", second = "2023-12-31 23:30,";
  std::ofstream(file) << "Order Date,it's,or,then,year\n"
                      << first << first << first << first << "2024-02-01 09:00\n"
                      << second << second << ",,\n";
  Run("zolt load " + file + " od");
  for (const std::string name : {"'Order Date'n", "'it''s'n", "or", "then", "year"}) {
    for (const std::string condition : {"year(@) = 2024", "month(@) = 2", "1 = day(@)", "weekday( @ ) = 5"}) {
      std::string clause = condition;
      clause.replace(clause.find('@'), 1, name);
      EXPECT_EQ(Run("zolt count od --where \"" + clause + '"').text, "1\n") << clause;
    }
  }
}

// Variables get the kinds of their values: numbers, dates, or dates with times.
TEST_F(Dates, AreKnownInVariables) {
  std::ofstream(file) << "day,at,n\n2015-01-01,2015-01-04 10:00:00,1\n2015-01-15,2015-01-05 10:00:00,2\n";
  Run("zolt load " + file + " r");
  const struct {
    std::string program, variable, values;
  } kCases[] = {
      {"retain a b c d e; e = d; d = c; c = b; b = a; a = n; due = day + 1; late = at > due", "late", "1 0"},
      {"retain last 0; last = max(last, day + 3); early = at < last", "early", "0 1"},
      {"due = 0; if n = 2 then due = day + 3; early = at < due", "early", "0 1"},
      {"retain last 0; next = last + 7; late = at > next; last = day", "late", "1 0"},
      {"retain prev longest; gap = day - prev; prev = day; longest = max(longest, gap)", "longest",
       "\"\" 14"},
      {"soon = at - day * 86400 < 32400", "soon", "0 1"},
      {"gap = day - floor(at / 86400)", "gap", "-3 10"},
      {"last = max(day, at)", "last", "2015-01-04T10:00:00 2015-01-15T00:00:00"},
      {"late = day > 2015/01/10", "late", "0 1"},
      {"if '1965-01-10' < day then late = 1", "late", "1 1"},  // 1836 days after 1960 began
      {"t = day; y = year(t); t = at", "y", "2015 2015"},
      {"t = day; y = year(t); if n = 2 then t = at", "y", "2015 2015"},
      {"t = day; next = t + 7; if n = 2 then t = at", "next", "2015-01-08 2015-01-22"},
      {"due = at; if n = 2 then due = day + 3", "due", "2015-01-04T10:00:00 2015-01-18T00:00:00"},
      {"due = day; if missing(due) or n = 2 then due = at", "due", "2015-01-01T00:00:00 2015-01-05T10:00:00"},
      {"due = day; if due < at and n = 2 then due = at", "due", "2015-01-01T00:00:00 2015-01-15T00:00:00"},
      {"d = day; if n = 2 then d = at; y = year(d) + month(d) / 100", "y", "2015.01 2015.01"},
      {"retain last; do i = 1 to 2; last = at; if n = 2 then last = day; end", "last",
       "2015-01-04T10:00:00 2015-01-15T00:00:00"},
      {"t = day; if n = 1 then output; t = at; if n = 2 then output", "t",
       "2015-01-01T00:00:00 2015-01-05T10:00:00"},
      {"gap = mean(day, day, at) - at", "gap", "-196800 552000"},
      {"gap = at - '2015-01-04 09:59:59.75'", "gap", "0.25 86400.25"},
      {"do t = at to day + 5 by 86400; last = t; end", "last", "2015-01-05T10:00:00 2015-01-19T10:00:00"},
      {"e = '2015-01-18'; do t = day to e; last = t; end", "last", "2015-01-18 2015-01-18"},
      {"lim = day; if n = 1 then lim = '2015-01-01'; else lim = '2015-01-10'; gap = day - lim", "gap", "0 5"},
  };
  for (const auto& [program, variable, values] : kCases) {
    std::string shown = Show("derive r \"" + program + "\" --only " + variable);
    std::ranges::replace(shown, '\n', ' ');
    EXPECT_EQ(shown, variable + ' ' + values + ' ') << program;
  }
  EXPECT_THAT(Show("derive r \"if n = 1 then lim = '2015-01-01'; else lim = '2015-01-10'; gap = day - lim\""),
              testing::Not(testing::StartsWith("lim,gap")));  // lim is a text, so there would be no results
}

TEST_F(Dates, CanBeLookedUp) {
  Run("zolt derive t \"then = lookup('T', 'at', 'n', n / 2) + 60;\" --lookup t --into made");
  EXPECT_EQ(
      Show("rows made"),
      "then\n\"\"\n2019-12-31T23:31:00\n2020-04-01T08:16:00\n2020-02-01T09:01:00\n2020-04-03T08:46:00\n");
}

TEST_F(Dates, CanBeResponses) { EXPECT_THAT(Show("smooth t day = n"), testing::HasSubstr("n,day\n1,20")); }

// Rows to be predicted have no dates yet.
TEST_F(Dates, ArePredictedForRowsWithoutThem) {
  Run("zolt copy t --keep n --into fresh");
  for (const std::string target : {"day", "at"}) {
    for (const std::string model :
         {"fit t '@ = n'", "tree t @ n", "forest t @ n --trees 3", "network t '@ = n'"}) {
      std::string command = "zolt " + model + " --model m";
      command.replace(command.find('@'), 1, target);
      Run(command);
      const std::string known = Show("predict t m --keep n");
      EXPECT_THAT(known, testing::HasSubstr("\n1,20")) << command;
      EXPECT_EQ(Show("predict fresh m"), known) << command;
      Run("zolt drop m");
    }
  }
}

TEST_F(Dates, RefuseInvalidPeriods) {
  const struct {
    std::string command, message;
  } kCases[] = {
      {"aggregate t n --time day:hour", "dates without times"},
      {"aggregate t n --by day:hour", "dates without times"},
      {"aggregate t n --time at:1", "at:month"},
      {"aggregate t n --time day", "day:month"},
      {"aggregate t n --time n:month", "doesn't contain dates"},
      {"top t n:month", "doesn't contain dates"},
      {"aggregate t day", "day:max"},
      {"top t kind --rank at:sum", "at:max"},
  };
  for (const auto& [command, message] : kCases) {
    const Answer answer = Run("zolt " + command);
    EXPECT_NE(answer.exitCode, 0) << command;
    EXPECT_THAT(answer.text, testing::HasSubstr(message)) << command;
  }
}

// The days on which rows happen to occur don't affect future weeks and quarters.
TEST_F(Dates, AreForecastByPeriod) {
  std::ofstream(file) << "day,n\n2020-01-06,1\n2020-01-15,2\n2020-01-20,3\n2020-01-31,4\n2020-02-07,5\n"
                         "2020-02-10,6\n2020-02-23,7\n2020-02-24,8\n";
  Run("zolt load " + file + " weeks");
  EXPECT_EQ(Run("zolt forecast weeks n --time day:week --ahead 2 --csv | cut -d, -f 1 | tail -3").text,
            "2020-W09\n2020-W10\n2020-W11\n");
  EXPECT_EQ(Run("zolt forecast weeks n --time n --by day:month --ahead 1 --csv | cut -d, -f 1,2").text,
            "day,n\n2020-01,5\n2020-02,9\n");
  std::ofstream(file) << "day,n\n2019-02-06,1\n2019-06-30,2\n2019-07-01,3\n2019-12-31,4\n2020-02-07,5\n";
  Run("zolt load " + file + " quarters");
  EXPECT_EQ(Run("zolt forecast quarters n --time day:quarter --ahead 2 --csv | cut -d, -f 1 | tail -3").text,
            "2020Q1\n2020Q2\n2020Q3\n");
}

// An export in the middle of a week would be a bad week, and make the next ones bad, too.
TEST_F(Dates, UnfinishedPeriodsArentForecastFrom) {
  const std::string toKeep = "zolt aggregate sold n:sum --time day:week --into complete",
                    advice = " If it is complete, forecast this table: " + toKeep + '\n';
  const struct {
    int days, perWeek;  // from Monday, 1 January 2024
    std::string step, answer;
  } kCases[] = {
      {59, 7, "week",
       "Omitted: 2024-W09, which seems unfinished: its rows end with 2024-02-28." + advice + "2024-W09,,7\n"},
      {63, 7, "week", "2024-W10,,7\n"},
      {61, 5, "week", "2024-W10,,5\n"},
      {60, 5, "week",
       "Omitted: 2024-W09, which seems unfinished: its rows end with 2024-02-29." + advice + "2024-W09,,5\n"},
      {63, 1, "week", "2024-W10,,1\n"},
      {63, 7, "day", "2024-03-04,,1\n"},
  };
  for (const auto& [days, perWeek, step, answer] : kCases) {
    std::ofstream rows(file);
    rows << "day,n\n";
    for (int day = 0; day < days; ++day) {
      const CalendarDate date = CalendarDateOf(DayOf({2024, 1, 1}) + day);
      if (day % 7 < perWeek) rows << date.year << '-' << date.month << '-' << date.day << ",1\n";
    }
    rows.close();
    Run("zolt load " + file + " sold --replace");
    const std::string ahead = "zolt forecast sold n:sum --ahead 1 --csv --time day:" + step;
    EXPECT_EQ(Run(ahead + " | tail -1 | cut -d, -f 1-3").text, answer);
    if (answer.find(advice) == answer.npos) continue;
    const std::string ofWeeks = "; zolt forecast complete n_sum --time day --ahead 1 --csv";
    EXPECT_EQ(Run(toKeep + " --replace 2> /dev/null" + ofWeeks + " | tail -1 | cut -d, -f 1").text,
              "2024-03-04\n");
  }
}

TEST_F(Dates, ForecastsTellWhatToWriteInsteadOfTexts) {
  const std::pair<std::string, std::string> kCases[] = {
      {"2024-W05", "Write them as dates, such as 2015-01-31."},
      {"2024Q1", "Write them as dates, such as 2015-01-31."},
      {"3/5/2024 7:15 AM", "To read them as dates, load it with --date at:dmy or --date at:mdy."},
      {"05.03.24", "To read them as dates, load it with --date at:dmy."}};
  for (const auto& [text, advice] : kCases) {
    Run("printf 'at,n\n" + text + ",1\n' > " + file + "; zolt load " + file + " sold --replace");
    for (const std::string step : {"", ":minute"}) {
      EXPECT_EQ(Run("zolt forecast sold n --time at" + step).text,
                "at contains texts such as \"" + text + "\". " + advice + '\n');
    }
  }
}

TEST_F(Dates, ForecastsKeepMonthsThatEndWithHolidays) {
  std::ofstream rows(file);
  rows << "day,n\n";
  for (int day = DayOf({2022, 1, 1}); day < DayOf({2024, 1, 1}); ++day) {
    const CalendarDate date = CalendarDateOf(day);
    if (date.month == 12 && date.day > 20) continue;
    rows << date.year << '-' << date.month << '-' << date.day << ",1\n";
  }
  rows.close();
  Run("zolt load " + file + " closed");
  const std::string ahead = "zolt forecast closed n:mean --time day:month --ahead 1 --csv";
  EXPECT_EQ(Run(ahead + " | tail -1 | cut -d, -f 1-3").text, "2024-01,,1\n");
}

TEST_F(Dates, SumsArentForecastFromPartialFirstPeriods) {
  std::ofstream rows(file);
  rows << "day,n\n";
  for (int day = DayOf({2021, 1, 20}); day < DayOf({2023, 1, 1}); ++day) {
    const CalendarDate date = CalendarDateOf(day);
    rows << date.year << '-' << date.month << '-' << date.day << ",1\n";
  }
  rows.close();
  Run("zolt load " + file + " begun");
  const std::string command = " --time day:month --ahead 1 --csv",
                    begin = " 2> /dev/null | sed -n 2p | cut -d, -f 1";
  EXPECT_THAT(
      Run("zolt forecast begun n:sum" + command).text,
      testing::HasSubstr("Omitted: 2021-01, which seems incomplete: its rows begin with 2021-01-20."));
  EXPECT_EQ(Run("zolt forecast begun n:sum" + command + begin).text, "2021-02\n");
  EXPECT_EQ(Run("zolt forecast begun n:mean" + command + begin).text, "2021-01\n");
  // The same with a group that begins later, beside one that begins with a month.
  Run("zolt columns begun \"g = 'a'; if day < '2021-12-01' then g = 'b'\"");
  Run("zolt copy begun --into later --where \"day >= '2021-02-01' and (g = 'b' or day >= '2021-12-17')\"");
  const std::string groups =
      Run("zolt forecast later n:sum --by g --ahead 1 --time day:month --into ahead --replace").text;
  EXPECT_THAT(groups, testing::HasSubstr("Omitted in 1 group: the first period, such as 2021-12"));
  EXPECT_EQ(Run("zolt aggregate ahead _Date_:min --by g --csv").text,
            "g,_Date_:min\na,2022-01-01\nb,2021-02-01\n");
  // One payment in the middle of the first month is as much as those at the beginning of the others.
  const std::string payments = " --where \"day(day) = 1 or day = '2021-01-20'\"";
  EXPECT_EQ(Run("zolt forecast begun n:sum" + command + payments + begin).text, "2021-01\n");
}

TEST_F(Dates, UnusualValuesOfForecastsAreTold) {
  std::ofstream rows(file);
  rows << "day,n\n";
  for (int day = 1; day < 29; ++day) rows << "2024-02-" << day << ',' << 1.5 + day % 2 << '\n';
  rows << "2024-02-29,91.25\n";
  rows.close();
  Run("zolt load " + file + " steady");
  EXPECT_THAT(Run("zolt forecast steady n:mean --time day --ahead 1").text,
              testing::HasSubstr("The last value of n:mean, 91.25 in 2024-02-29, is unusual"));
}

TEST_F(Dates, ForecastsTellWhetherAClosureLasts) {
  constexpr int kOfDay[] = {100, 110, 105, 120, 180, 260, 90};
  const std::string ends = "values of n:mean are 0, and the forecast assumes that this ends.\n",
                    lasts =
                        "n has much lower values at the end than before, and the forecast assumes that this "
                        "lasts. If it doesn't, leave these periods out with --where.\n";
  for (const auto& [closed, told] :
       {std::pair(8, "The last 8 " + ends), {14, "The last 14 " + ends}, {35, lasts}, {60, lasts}}) {
    std::ofstream rows(file);
    rows << "day,n\n";
    for (int i = 0; i < 300; ++i) {
      const CalendarDate date = CalendarDateOf(DayOf({2024, 1, 1}) + i);
      rows << date.year << '-' << date.month << '-' << date.day << ','
           << (i < 300 - closed ? kOfDay[i % 7] + i * 7 % 11 : 0) << '\n';
    }
    rows.close();
    Run("zolt load " + file + " cafe --replace");
    const std::string forecast = "zolt forecast cafe n --time day --ahead 7 --csv";
    EXPECT_EQ(Run(forecast + " 2>&1 > /dev/null").text, told);
    // The last day ahead is a Saturday.
    const double saturday = std::stod(Run(forecast + " 2> /dev/null | tail -1 | cut -d, -f 3").text);
    EXPECT_NEAR(saturday, told == lasts ? 0 : 265, told == lasts ? 0 : 15) << closed;
  }
}

// Behind months and days that are only numbers, forecasts would continue with 202313 and 20231232.
TEST_F(Dates, ArentForecastAsNumbers) {
  const std::string refused = "load it with --date 'the time'.\n";
  const struct {
    std::string times, option, answer;
  } kCases[] = {
      {"202311\n202312\n", "", refused},
      {"202311\n202312\n", "--date 'the time'", "\n2024-01-01,"},
      {"189011\n189012\n", "", refused},
      {"189011\n189012\n", "--date 'the time'", "\n1891-01-01,"},
      {"20231230\n20231231\n", "", refused},
      {"202311\n202312\n202313\n", "", "\n202314,"},
      {"20231230\n20231231\n20231232\n20240101\n", "", "\n20240102,"},
      {"2022\n2023\n", "", "\n2024,"},
      {"2024030520\n2024030521\n2024030522\n2024030523\n", "", "\n2024030600,"},
  };
  for (const auto& [times, option, answer] : kCases) {
    std::ofstream(file) << "the time\n" << times;
    Run("zolt load " + file + " counts --replace " + option);
    EXPECT_THAT(Run("zolt forecast counts 'the time:n' --time 'the time' --ahead 1 --csv").text,
                testing::HasSubstr(answer));
  }
  // Other clients may expect the next number.
  const Relay others = ForOtherClients(address);
  EXPECT_THAT(Run("zolt forecast counts 'the time:n' --time 'the time' --ahead 1 --csv --port " +
                  std::to_string(others.address.port))
                  .text,
              testing::HasSubstr("\n2024030524,"));
}

}  // namespace
}  // namespace zolt
