// What commands tell about the rows that a condition or program is for, and which changes they refuse.
#include <gmock/gmock.h>

#include <atomic>
#include <regex>

#include "tests/relay.h"
#include "tests/server/client_program.h"

namespace zolt {
namespace {

class RowNotes : public ClientProgram {
 protected:
  RowNotes() {
    Run("printf "
        "'id,region,price,units,rank,day,empty\n1,East,2,6,1,2024-01-01,\n2,,4,1,DNF,2024-01-03,\n"
        "3,East,,6,3,,\n4,West,2,,2,2024-02-01,\n5,West,4,0,DNF,2024-01-02,\n' > " +
        file + "; zolt load " + file + " t");
  }

  // The values that the notes of a command are about, each with the number of rows.
  std::string ValuesIn(const std::string& command) {
    static const std::regex kNote(
        "(?:^|\n)(\\d+ )of the selected rows ha(?:s|ve) no value in (.+): missing values are less than all "
        "others\\.");
    const std::string text = Run("zolt " + command + " 2>&1 >/dev/null").text;
    std::string values;
    for (std::sregex_iterator note(text.begin(), text.end(), kNote); note != std::sregex_iterator(); ++note)
      values += (values.empty() ? "" : "; ") + (*note)[1].str() + (*note)[2].str();
    return values;
  }
};

TEST_F(RowNotes, TellMissingValuesThatMeetConditions) {
  const std::pair<const char*, const char*> cases[] = {
      {"price < 3 and id > 2", "1 price"},
      {"3 > price", "1 price"},
      {"region ~= 'East'", "1 region"},
      {"region ~= 'East;West'", "1 region"},
      {"substr(lower(region), 1, 1) ~= 'e'", "1 substr(lower(region), 1, 1)"},
      {"lower(region) ~= 'east' and trim(region) ~= ''", ""},
      {"not (price > 3 or units in (1 2))", "1 price; 1 units"},
      {"price < 3 and not missing(price)", ""},
      {"price < 3 and price ~= .", ""},
      {"price > 3 or region = 'East'", ""},
      {"price < 3 or region = 'East'", ""},
      {"price < units or region = 'East'", ""},
      {"abs(price - 5) < 4", "1 abs(price - 5)"},
      {"-price < 0", "1 -price"},
      {"5 > price / units", "3 price / units"},
      {"rank + 0 <= 2", "2 rank + 0"},
      {"max(price, 3) < 5 or price / units > 5", ""},
      {"day - '2024-01-01' < 2", "1 day - '2024-01-01'"},
      {"0 < price < 5 and units >= 1", ""},
      {"not units", "1 units"},
      {"not units and not missing(units)", ""},
      {"units and not id", ""},
      {"(price < 3) + (units < 3) = 2", "1 units"},
      {"mean(price, units) < 3 and id = 3 or mean(price, price) < 1", "1 mean(price, price)"},
  };
  for (const auto& [clause, values] : cases)
    EXPECT_EQ(ValuesIn("count t --where \"" + std::string(clause) + '"'), values) << clause;
}

TEST_F(RowNotes, TellMissingValuesThatDecideInPrograms) {
  const std::pair<const char*, const char*> cases[] = {
      {"if price < 3 then region = 'East'", "1 price"},
      {"cheap = price < 3; gain = price - units", "1 price"},
      {"if price > 3 then size = 1; else if 5 < units then size = 2", "1 price"},
      {"if price > 3 then size = 1", ""},
      {"if price > 3 and units > 5 then size = 1; else size = 2", "1 price"},
      {"if price > 3 then return; size = 1", "1 price"},
      {"if price = . then size = 0; else if price < 3 then size = 1; else size = 2", ""},
      {"if not missing(price) then cheap = price < 3", ""},
      {"weeks = (day - '2024-01-01') / 7; if weeks < 1 then kind = 'new'", "1 (day - '2024-01-01') / 7"},
      {"price = price * 2; if price < 3 then size = 1", "1 price * 2"},
      {"select; when (price > 3) size = 1; when (units < 5) size = 2; otherwise; end", "1 units"},
      {"if lookup('t', 'price', 'units', id) < 3 then x = 1", ""},
  };
  for (const auto& [program, values] : cases)
    EXPECT_EQ(ValuesIn("derive t \"" + std::string(program) + "\" --lookup t"), values) << program;
}

// An update may only clear values on purpose, and only in the branch that a row takes.
TEST_F(RowNotes, UpdatesThatWouldLoseValuesAreRefused) {
  const std::pair<std::string, bool> cases[] = {
      {"'units = log(units)' --where 'id > 2'", false},
      {"'id = id + units'", false},
      {"'sum = id + units; id = sum'", false},
      {"'id = units / unknown'", false},
      {"'other = price; price = half; half = other'", false},
      {"'select; when (id > 1) units = 8 / units; otherwise; end'", false},
      {"'if id > 3 then; else price = units / (id - 1)'", false},
      {"'if id < 3 then x = 5; units = x'", false},
      {"\"if id = 1 then x = 'A'; region = x\"", false},
      {"\"region = substr(region, index(region, '-') + 5)\"", false},
      {"\"region = substr(region, 1, index(region, '-'))\"", false},
      {"'units = put(8 / units, 8.2)'", false},
      {"'array a{2} price units; do i = 1 to 2; a{i} = a{i} / (id - 1); end'", false},
      {"'array a{2} price units; do i = 1 to 2; a{i} = a{i + 1}; end'", false},
      {"'part = id / units; if units = 1 then id = .; else id = part'", false},
      {"'if price / units < 1 then id = 9; else id = 8'", false},
      {"'if price / units >= 1 then id = 9; else id = 8'", false},
      {"'if price >= 3 then id = 9; else id = 3'", true},  // as before in the row without a price
      {"'if price >= 3 then id = 9; else if price >= 2 then id = 8; else id = 7'", false},
      {"'if price > 3 then return; id = 9'", false},
      {"\"if region = 'East' then region = 'E'; else region = 'W'\"", false},
      {"\"if region = 'East' then region = 'E'; else if region = 'West' then region = 'W'\"", true},
      {"\"if region = 'East' then id = 9; else id = 8\" --where 'not missing(region)'", true},
      {"\"if missing(region) then id = 7; else if region = 'East' then id = 9; else id = 8\"", true},
      {"'if price < 3 then id = 9; else id = 8' --force", true},
      {"'part = id / units; if units in (0 .) then id = .; else id = part'", true},
      {"'units = log(units)' --where 'id > 2 and not missing(log(units))'", true},
      {"'units = 8 / units' --where 'missing(units)'", true},
      {"'units = 8 / units; if missing(units) then units = 0'", true},
      {"'if units = 0 then id = 7; else if price / units < 1 then id = 9'", false},
      {"'if missing(price / units) then; else if price / units < 1 then id = 9'", true},
      {"'select; when (missing(price)) id = 8; when (price < 3) id = 9; otherwise; end'", true},
      {"'select (id); when (1) if price < 3 then id = 9; otherwise; end'", true},
      {"'if price < 3 then id = 9; if Missing( price ) then id = 8'", true},
      {"'if price >= 3 then id = 9; else if price = . then id = 8'", true},
      {"'select (price); when (3) id = 9; when (.) id = 8; otherwise id = 7; end'", true},
      {"\"if region <> 'East' then id = 9; if region in ('' 'n/a') then id = 8\"", true},
      {"'if price < 3 then id = 9; /* missing(price) */'", false},
      {"'if empty < 3 then id = 9'", false},
      {"\"if region = 'east' then region = 'East'\"", true},
      {"\"if region = 'east' then id = 8; else id = 9\"", false},
      {"\"if region <> 'east' then id = 8\"", false},
      {"'if price < 3 then price = .5'", false},
      {"'price = price * 2' --where 'price < 3'", true},  // as before in the row without a price
      {"'price = price * 2; id = 9' --where 'price < 3'", false},
      {"'empty = 9' --where 'price < 3'", false},
      {"'units + 6' --where 'price < 3'", false},
      {"'array a{2} units id; do i = 1 to 2; a{i} = 9; end' --where 'price < 3'", false},
      {"'if price < 3 then id = 8; if id = 9 then price = .'", false},
      {"'array a{2} price units; do i = 1 to 2; if a{i} = 4 then a{i} = .; end'", true},
      {"'old = units; units = price; price = old'", true},
      {"'x = .; if id > 3 then x = 2; price = x'", true},
      {"'length x $2; x = region; region = x'", false},
      {"'length x $5; x = region; region = x'", true},
      {"\"if id > 3 then x = region; else x = ''; region = x\"", true},
      {"\"half = rank / 2; if half < 1 then region = 'top'; else day = .\"", false},
  };
  Run("zolt copy t --into before");
  const std::string before = Run("zolt rows before --csv").text;
  for (const auto& [change, isDone] : cases) {
    const Answer told = Run("zolt copy before --into t --replace 2>/dev/null; zolt update t " + change);
    EXPECT_EQ(told.exitCode, isDone ? 0 : 1) << change << told.text;
    EXPECT_TRUE(isDone || Run("zolt rows t --csv").text == before) << change;
  }
}

TEST_F(RowNotes, MissingValuesPreventUpdates) {
  const std::string reason =
      "2 of the selected rows have no value in rank + 0: missing values are less than all others.\nNothing "
      "was changed. To change the rows anyway, add --force. To treat missing values, use ";
  const std::string refusal = reason + "missing(rank + 0).\n";
  EXPECT_EQ(Run("zolt update t 'id = 9' --where 'rank + 0 <= 2'").text, refusal);
  EXPECT_EQ(Run("zolt update t 'if rank + 0 <= 2 then id = 9'").text, reason + "if missing(rank + 0).\n");
  EXPECT_EQ(Run("zolt update t 'id = 9' --where 'rank + 0 <= 2 or id > 99 and not missing(rank + 0)'").text,
            refusal);
  EXPECT_EQ(Run("zolt update t 'id = 9' --where 'rank + 0 <= 2 and not missing(rank + 0)'").text,
            "t: 2 rows updated.\n");
  EXPECT_THAT(Run("zolt update t 'id = 9' --where 'rank + 0 <= 2' --force").text,
              testing::EndsWith("\nt: 4 rows updated.\n"));
  EXPECT_EQ(Run("zolt update t --force 'id = 9' --where 'pric < 3'").text,
            "There is no column pric. Did you mean price?\n");
}

TEST_F(RowNotes, AcceptDurationsInWholeMinutes) {
  Run("printf 'ordered,delivered,late\n2024-01-01 10:00,2024-02-01 11:00,0\n' > " + file + "; zolt load " +
      file + " visits");
  for (const std::string seconds : {"3600", "86400"}) {
    EXPECT_EQ(Run("zolt update visits 'late = 1' --where 'delivered - ordered > " + seconds + "'").text,
              "visits: 1 row updated.\n");
  }
}

// All commands tell the same. Updates are refused only if they change rows that a note is about.
TEST_F(RowNotes, AreTheSameForAllCommands) {
  Run("printf 'id,state,begins,ends,rate,grams,checked,total,code,due\n"
      "1,open,2024-06-01 08:00,2024-06-01 11:00,5%%,600,0,42,007,3.6.2024\n"
      "2,Open,2024-06-02 09:30,2024-06-02 10:15,10%%,250,0,17.5,12,12.6.2024\n"
      "3,paid,2024-06-03 10:00,2024-06-03 18:00,,1900,0,133,13,tbd\n' > " +
      file + "; zolt load " + file + " rows");
  const std::string day =
                        "A date without a time means midnight. All of this day is '2024-06-02' <= begins < "
                        "'2024-06-03'.",
                    grams = "1.250 has decimals. Write thousands without a point.",
                    rate = "All values of rate are much smaller than 5. Write 5% as 0.05.",
                    missing =
                        "1 of the selected rows has no value in rate: missing values are less than "
                        "all others.",
                    seconds = "Times are in seconds: write 7 days as 7 * 86400.";
  const struct {
    std::string clause, note;
    bool isRefused;
  } kClauses[] = {
      {"state <> 'open'", "state also has Open.", true},
      {"state = 'open'", "state also has Open.", false},
      {"state <> 'open' and id = 3", "", false},
      {"state <> 'open' and state <> 'Open'", "", false},
      {"state in ('open' 'Open')", "", false},
      {"state not in ('open' '')", "state also has Open.", true},
      {"state <> 'PAID'", "No row has state = 'PAID'. Did you mean paid?", true},
      {"state <> 'pad'", "No row has state = 'pad'. Did you mean paid?", true},
      {"state <> 'opn'", "No row has state = 'opn'. Did you mean Open?", true},
      {"state <> 'cancelled'", "", false},
      {"state = 'cancelled'", "No row has state = 'cancelled'. It has texts such as Open, open, paid.",
       false},
      {"begins > '2024-06-02'", day, true},
      {"begins <= '2024-06-02'", day, false},
      {"begins > '2024-06-02' and begins < '2024-06-03'", "", false},
      {"rate > 5", rate, false},
      {"rate < 5 and not missing(rate)", rate, true},
      {"grams > 1.250", grams, true},
      {"grams > '1.250'", grams, true},
      {"grams > 6 and id <> 999", "", false},
      {"ends - begins > 8",
       "All values of ends - begins are much larger than 8. Write 8 hours as 8 * 3600 seconds.", true},
      {"ends - begins > 60",
       "All values of ends - begins are much larger than 60. Write 8 hours as 8 * 3600 seconds.", true},
      {"ends > begins + 2", seconds, true},
      {"total <> grams * 0.07",
       "Some values differ only by rounding errors. Write round(grams * 0.07, 0.000001).", true},
      {"mod(grams * 0.07, 2) > 0",
       "Some values differ only by rounding errors. Write round(grams * 0.07, 0.000001).", true},
      {"due > '2024-06-05'",
       "due has dates as texts, which have another order. To sort dates, load the table with --date due.",
       true},
      {"code > '01'", "", false},
      {"due > ''", "", false},
      {"due > 'm'", "", false},
      {"abs(total - grams * 0.07) > 0.01", "", false},
      {"checked = 0 or checked > 1", "", false},
      {"rate > 0 and rate < 1", "", false},
      {"rate < 0.2 or rate < total", missing, true},  // either condition selects the row
      {"id and grams > 300", "id has other values than 0 and 1, and isn't compared with anything.", true},
  };
  for (const auto& [clause, note, isRefused] : kClauses) {
    const std::string where = " --where \"" + clause + '"', told = note.empty() ? "" : note + '\n';
    const std::string counted = Run("zolt count rows" + where).text;
    EXPECT_EQ(counted.substr(0, counted.rfind('\n', counted.size() - 2) + 1), told) << clause;
    EXPECT_THAT(Run("zolt delete-rows rows" + where + "; zolt restore-rows rows").text,
                testing::StartsWith(told + "rows: "));
    Run("zolt copy rows --into t --replace");
    EXPECT_THAT(Run("zolt update t 'checked = 1'" + where).text,
                testing::StartsWith(told + (isRefused ? "Nothing was changed." : "t: ")))
        << clause;
  }
  const std::pair<std::string, std::string> kUpdates[] = {
      {"rate = 5", rate},
      {"if id > 3 then rate = 5", rate + "\nt: 3 rows updated."},
      {"rate = rate + 5", rate},
      {"grams = grams * (1 - rate / 100)",
       "All values of rate are much smaller than 100. Write 5% as 0.05.\nNothing was changed."},
      {"grams = 1.250", grams},
      {"grams = 20; checked = 1", ""},
      {"ends = begins + 7", seconds},
      {"ends = begins + 60", seconds},
      {"ends = begins + 600", ""},
      {"ends = begins + 7 * 3600", ""},
      {"code = code + 1", "code has leading zeros, which numbers lose."},
      {"if state = 'open' then id = 7; else id = 8", "state also has Open.\nNothing was changed."},
      {"cheap = rate < 0.02; if not cheap then id = 7", missing + "\nt: 3 rows updated."},
      {"cheap = rate < 0.02; checked = cheap", missing + "\nNothing was changed."},
      {"cheap = 0; if rate < 0.02 then cheap = 1; if cheap then id = 7", missing + "\nNothing was changed."},
      {"part = 5; rate = part", rate},
      {"total = grams = 600", "total has other values than 0 and 1, and would only get these.\nNothing"},
      {"state = code = '007'", "state has other values than 0 and 1, and would only get these.\nNothing"},
      {"total = total > 40; state = state = 'paid'", ""},
      {"rate = rate * 1.1; if rate < 0.08 then rate = 0.08",
       "1 of the selected rows has no value in rate * 1.1: missing values are less than all "
       "others.\nNothing"},
      {"select (state); when ('open') id = 7; otherwise id = 8; end", "state also has Open.\nNothing"},
      {"if state = 'cancelled' then id = 7", ""},  // today
      {"checked = 0; checked = checked or id > 2", ""},
      {"if state = 'PAID' then id = 7", "No row has state = 'PAID'. Did you mean paid?\nt: 3 rows updated."},
  };
  for (const auto& [program, note] : kUpdates) {
    Run("zolt copy rows --into t --replace");
    const std::string result = Run("zolt update t \"" + program + '"').text;
    EXPECT_THAT(result, testing::StartsWith(note.empty() ? "t: 3 rows updated." : note)) << program;
  }
}

// The table is sorted by code.
TEST_F(RowNotes, FindOtherSpellingsInLaterRows) {
  Run("(echo code; yes B-20 | head -1500; echo b-12) > " + file + "; zolt load " + file + " t --replace");
  EXPECT_THAT(Run("zolt update t \"code = 'x'\" --where \"code <> 'B-12'\"").text,
              testing::StartsWith("No row has code = 'B-12'. Did you mean b-12?\nNothing was changed."));
}

// Accounts with more digits than numbers are texts, which --number rounds.
TEST_F(RowNotes, LongNumbersKeepTheirDigits) {
  Run("printf 'account,units\\n12,1\\n' > " + file + "; zolt load " + file +
      " short; printf 'account,units\\n7212111053530116917,1\\n7212111053530116918,2\\n' > " + file +
      "; zolt load " + file + " a");
  const std::pair<std::string, std::string> kCases[] = {
      {"count a --where 'missing(account + 0)'", "0\n"},
      {"count a --where 'substr(account, 19) + units = 10'", "1\n"},
      {"append short " + file,
       "Column \"account\" of the file contains numbers with more than 15 digits, but that of the table "
       "shorter ones. To keep all digits, load the table with --text account.\n"},
      {"append short --number account " + file,
       "short: 2 rows added.\nLong numbers lost their last digits in account.\n"},
  };
  for (const auto& [command, result] : kCases)
    EXPECT_THAT(Run("zolt " + command).text, testing::StartsWith(result)) << command;
}

TEST_F(RowNotes, FormulasMayDeleteRows) {
  Run("zolt columns t 'if missing(day) then delete; f = id * 2' --only f");
  EXPECT_EQ(Run("zolt rows t f --csv").text, "f\n2\n4\n\"\"\n8\n10\n");
}

// Previous servers don't check updates. For other clients, this server doesn't either.
TEST_F(RowNotes, UpdatesKeepValuesOnPreviousServers) {
  const Relay previous = ForOtherClients(address);
  const std::string zolt = "ZOLT_PORT=" + std::to_string(previous.address.port) + " zolt ";
  Run("zolt columns t 'inverse = 1 / (price - 3)'");
  const std::pair<std::string, std::string> cases[] = {
      {"'price = price / units'", "\"price\" would lose its value in 2 rows, "},
      {"'region = substr(region, id)' --where 'id > 2'", "\"region\" would lose its value in 1 row, "},
      {"'price = price / units' --where 'units > 0'", "t: 3 rows updated."},
      {"'price = 3' --where 'id = 1 or id = 3'", "t: 2 rows updated."},  // has no inverse
      {"'price = .; region = \"\"' --where 'inverse > 0'", "t: 2 rows updated."},
      {"'if price > 3 then units = 1; else units = 2' --force",
       "2 of the selected rows have no value in price"},
  };
  for (const auto& [change, result] : cases) {
    const std::string before = Run("zolt rows t --csv").text;
    EXPECT_THAT(Run(zolt + "update t " + change).text, testing::StartsWith(result)) << change;
    EXPECT_EQ(Run("zolt rows t --csv").text == before, result.front() == '"') << change;
  }
  EXPECT_EQ(Run("zolt rows t region price --csv").text, "region,price\nEast,3\n,\nEast,3\nWest,2\n,\n");
}

// Each request scans the table, except the one for its number of rows.
TEST_F(RowNotes, AreOnlyCountedWhereTheyMayApply) {
  std::atomic<int> requests;
  const Relay counting(geteuid(), address, [&requests] { ++requests; });
  const std::pair<std::string, int> cases[] = {
      {"count t --where 'units > 3'", 2},
      {"count t --where 'units > 3 and id = 2 or missing(price)'", 2},
      {"count t --where 'price < 3' --by region", 5},
      {"count t --where 'id < 9 and abs(id) < 9 and int(id) < 9'", 4},
      {"update t 'price = 2' --where 'units > 1'", 2},
  };
  for (const auto& [command, most] : cases) {
    requests = 0;
    const std::string port = "ZOLT_PORT=" + std::to_string(counting.address.port);
    EXPECT_EQ(Run(port + " zolt " + command).exitCode, 0) << command;
    EXPECT_EQ(requests, most) << command;
  }
}

}  // namespace
}  // namespace zolt
