// Likely mistakes in conditions and programs that the command line explains, and notes about their rows.
#include "row_language/mistakes.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <initializer_list>
#include <random>
#include <span>
#include <tuple>

#include "host/api/calendar.h"
#include "host/api/missing.h"
#include "row_language/checks/constants.h"
#include "row_language/row_programs.h"
#include "row_language/where.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

bool IsDate(TextView text) { return (text.size() == 10 || text.size() == 19) && text[4] == U'-'; }

const std::vector<KnownColumn> kColumns{
    {U"region", true, 5},
    {U"product", true, 5},
    {U"Units", false, 8},
    {U"price", false, 8},
    {U"US Gross", false, 8},
    {U"old kind", true, 5},
    {U"when", false, 8, &IsDate},
    {U"at", false, 8, &IsDate, true},
    {.name = U"share", .isText = false, .length = 8, .isPercentage = true}};

SourceText Written(TextView text, Purpose purpose) {
  return {Text(text), purpose, kColumns, *CreateTranscoder(kUtf8)};
}
Text Mistake(TextView text, Purpose purpose = Purpose::Clause) {
  return ParsedText(Written(text, purpose)).FindMistake().value_or(Text());
}

// Follows advice such as "Write = instead of ==." until there is none, as people do. Returns the last
// mistake.
Text LastMistake(Text text, Purpose purpose) {
  constexpr TextView kWrite = U" Write ", kInstead = U" instead of ";
  for (int changes = 0; changes < 9; ++changes) {
    const ParsedText parsed(Written(text, purpose));
    const Text sentence = parsed.FindMistake().value_or(Text());
    const std::size_t better = sentence.find(kWrite), written = sentence.find(kInstead);
    if (better == sentence.npos || written == sentence.npos) return sentence;
    const std::size_t begin = better + kWrite.size(), end = written + kInstead.size();
    const Text piece = sentence.substr(end, sentence.size() - 1 - end);
    text = parsed.Source().text;
    const std::size_t place = text.find(piece);
    if (place == text.npos) return sentence;
    text.replace(place, piece.size(), U' ' + sentence.substr(begin, written - begin) + U' ');
  }
  return U"The advice doesn't help.";
}

struct MistakeCase {
  TextView text;
  Text sentence;
};
void TestMistakes(std::span<const MistakeCase> cases, Purpose purpose) {
  for (const auto& [text, sentence] : cases) {
    EXPECT_EQ(ToUtf8(Mistake(text, purpose)), ToUtf8(sentence)) << ToUtf8(text);
    const bool hasAdvice = sentence.find(U" instead of ") != sentence.npos;
    EXPECT_EQ(hasAdvice ? ToUtf8(LastMistake(Text(text), purpose)) : "", "") << ToUtf8(text);
  }
}

TEST(Mistakes, OfOtherLanguagesAreExplained) {
  const Text range = U"To select a range, write for example: 18 <= age <= 64",
             part =
                 U"To search in a text, write for example: index(city, 'New') > 0, or = 1 for its beginning",
             choice =
                 U"To choose between values, write for example: if units > 5 then size = 'big'; else size = "
                 U"'small';",
             change = U"To change a value, write for example: total = total + 1";
  const Text comma =
      U"Write lists as region in ('East' 'West'), \"and\" between conditions, and ; between changes.";
  const MistakeCase kClauses[] = {
      {U"region == 'a;b' && price != 4", U"== is unknown. Write = instead of ==."},
      {U"units => 3 and price =< 5", U"=> is unknown. Write >= instead of =>."},
      {U"price^2 > 4 or !missing(units)", U"^ is unknown. Write ** instead of ^."},
      {U"price < 3||price > 9", U"\"||\" joins texts. Between conditions, write \"or\"."},
      {U"region = 'East' || 'West'", U"\"||\" joins texts. Between conditions, write \"or\"."},
      {U"price > 3 || region in ('East')", U"\"||\" joins texts. Between conditions, write \"or\"."},
      {U"region = 'East'||missing(price)", U"\"||\" joins texts. Between conditions, write \"or\"."},
      {U"units not in (1:5)", U"Write ranges as 18 <= age <= 64, and comparisons as region = 'East'."},
      {U"region = 'East' and units between -3 and 5", range},
      {U"units not between 3 and 5", range},
      {U"region like 'E%'", part},
      {U"region not like '%as%'", part},
      {U"price is not null", U"Write missing(price) to find missing values, and = for others."},
      {U"region in {'East', 'West'}",
       U"Write lists as region in ('East' 'West'), and blocks of statements as do; ... end;"},
      {U"price > 5% and units = 1",
       U"Write 5% as 0.05, price + 5% as price * 1.05, and the remainder of a division as mod(a, b)."},
      {U"region = ('East', 'West')", comma},
      {U"units > 3, price < 5", comma},
      {U"price = (select max(price) from sales)", U""},
      {U"'East' in region", U""},
      {U"price == $5", U"== is unknown."},
      {U"units ^= 3 and region == 'a'", U"== is unknown. Write = instead of ==."},
      {U"price > 3 and left(region, 2) = 'Ea'", U""},
      {U"region != New York", U"Put text in quotes. Write 'New York' instead of New York."},
      {U"region = 'a' or New York", U"Put text in quotes. Write 'New York' instead of New York."},
      {U"price != null", U"!= is unknown. Write <> instead of !=."},
      {U"region = NA",
       U"There is no column NA. Put text in quotes. For missing values, write ''."},  // or Namibia
      {U"region = TRUE", U"There is no column TRUE. Put text in quotes."},
      {U"len(region) > 3", U"There is no function len. Did you mean length?"},
      {U"sqr(units) > 3", U"There is no function sqr. Did you mean sqrt?"},
      {U"find(region, 'st') > 0", U"There is no function find. Did you mean index(text, part)?"},
      {U"rand(1) < 0.7",
       U"There is no function rand. Did you mean mod(id, 10) < 7, which selects rows by the last digit of a "
       U"number?"},
      {U"price = 1,250.00", U"Write numbers without separators, and decimals with a point, unlike 1,250.00"},
      {U"substr(region, 0, 3) = 'Eas'",
       U"Positions begin at 1. For the last two characters, write for example: substr(region, "
       U"length(region) - 1)"},
      {U"substr(upper(region), -3) = 'AST'",
       U"Positions begin at 1. For the last two characters, write for example: substr(upper(region), "
       U"length(upper(region)) - 1)"},
      {U"price > mean(price)",
       U"mean(price) only sees one row. Instead, write the result of 'zolt aggregate TABLE COLUMN:mean'."},
      {U"region = max(region)",
       U"max(region) only sees one row. Instead, write the result of 'zolt aggregate TABLE COLUMN:max'."},
  };
  TestMistakes(kClauses, Purpose::Clause);
  const MistakeCase kPrograms[] = {
      {U"if price > 3 then half = 1; units = 2; else half = 0", choice},
      {U"if price > 3 then half = 1; elif price > 2 then half = 2", choice},
      {U"size = units > 5 ? 1 : 2", choice},
      {U"if left(region, 2) = 'Ea' then half = 1", U""},
      {U"region = upper region", U""},
      {U"half = price; half = half mod 3", U""},
      {U"set price = price * 2", change},
      {U"select (units); when (1) price += 2; end", change},
      {U"array a{2} price units; a{2} *= 2", change},
      {U"price := 3", change},
      {U"if price > 3 then {half = 1}",
       U"Write lists as region in ('East' 'West'), and blocks of statements as do; ... end;"},
      {U"price = 2 where region = 'East'", U"Write only the condition behind --where."},
      {U"price = 3, units = 2", comma},
      {U"array a{2} price units; if a{1} < 2 || units <= 3 then z = 5;",
       U"\"||\" joins texts. Between conditions, write \"or\"."},
      {U"array a{2} price units; z = a{1} = null", U"There is no column null. Write . instead of null."},
      {U"price = price * 1,022",
       U"Write numbers without separators, and decimals with a point, unlike 1,022"},
      {U"price = 12,50", U"Write numbers without separators, and decimals with a point, unlike 12,50"},
      {U"price=+10", U"=+ doesn't add. Write price = price +10 instead of price=+10."},
      {U"if units > 3 then price =+ 2 * units; x = 1",
       U"=+ doesn't add. Write price = price + 2 * units instead of price =+ 2 * units."},
      {U"half = price / 2; price = round(half, 2)",
       U"round() needs the unit, not the number of decimals. Write 0.01 instead of 2."},
      {U"digits = 1; x = round(price, digits)",
       U"round() needs the unit, not the number of decimals. Write 0.1 instead of 1."},
      {U"price = round( price , 0 )",
       U"round() needs the unit, not the number of decimals. Write 1.0 instead of 0."},
      {U"length n 20; n = region", U"The length of a text needs a dollar sign. Write $20 instead of 20."},
      {U"length v 100; v = 'East'", U"The length of a text needs a dollar sign. Write $100 instead of 100."},
  };
  TestMistakes(kPrograms, Purpose::Program);
}

TEST(Mistakes, InNamesAreExplained) {
  const MistakeCase kClauses[] = {
      {U"sold > 3", U"There is no column sold."},
      {U"shop = 'East'", U"There is no column shop."},
      {U"'the shop'n = 'East'", U"There is no column the shop."},
      {U"prcie > 3", U"There is no column prcie. Did you mean price?"},
      {U"produc = region", U"There is no column produc. Did you mean product?"},
      {U"'gross'n > 3", U"There is no column gross. Did you mean US Gross?"},
      {U"9 > gross and 'gross'n > 3", U"There is no column gross. Did you mean 'US Gross'n?"},
      {U"us gross > 3", U"Write this name as 'US Gross'n."},
      {U"'US Gross' > 3", U"Write this name as 'US Gross'n."},
      {U"'price' > 3", U"Column names need no quotes. Write price instead of 'price'."},
      {U"missing(\"units\")", U"Column names need no quotes. Write units instead of \"units\"."},
      {U"when + 30 < 'at'", U"Column names need no quotes. Write at instead of 'at'."},
      {U"year('US Gross') = 2024", U"Write this name as 'US Gross'n."},
      {U"upper('old kind') in ('A' 'B')", U"Write this name as 'old kind'n."},
      {U"region = East and price > 1",
       U"There is no column East. Put text in quotes. Write 'East' instead of East."},
      {U"region = North East and price > 1",
       U"Put text in quotes. Write 'North East' instead of North East."},
      {U"region = unit", U"There is no column unit. Put text in quotes. Write 'unit' instead of unit."},
  };
  TestMistakes(kClauses, Purpose::Clause);
  for (const TextView clause : {U"region = “North East”", U"region = “East”", U"region = ´East´"}) {
    const Text sentence = Mistake(clause);  // these aren't quotes, but nobody has texts with them
    EXPECT_EQ(sentence.find(U"'“"), sentence.npos) << ToUtf8(sentence);
    EXPECT_EQ(sentence.find(U"'´"), sentence.npos) << ToUtf8(sentence);
  }
  const MistakeCase kPrograms[] = {
      {U"price = 'US Gross'", U"Write this name as 'US Gross'n."},
      {U"label = 'region: ' || \"old kind\"", U"Write this name as 'old kind'n."},
      {U"half = 1; days to pay = price / 2", U"Write this name as 'days to pay'n."},
      {U"'unit cost' = price / units", U"Write this name as 'unit cost'n."},
      {U"half = cost / 2", U"There is no column cost."},
      {U"half = price / 2; more = haf + 1", U"There is no column haf. Did you mean half?"},
      {U"total = total + price; if total > 9 then total = 0",
       U"There is no column total. To use the value from the previous row, begin with: retain total;"},
      {U"if price > 3 then half = 1; else half = half / 2",
       U"There is no column half. To use the value from the previous row, begin with: retain half;"},
  };
  TestMistakes(kPrograms, Purpose::Program);
  // The column would lose its values.
  const MistakeCase kUpdates[] = {
      {U"half = price", U"There is no column half."},
      {U"other = price; price = half; half = other",
       U"There is no column half. To use the value from the previous row, begin with: retain half;"},
  };
  TestMistakes(kUpdates, Purpose::Update);
}

TEST(Mistakes, InLogicAreExplained) {
  const Text joined = U" isn't a condition. Write || between texts, and ; between changes.";
  const MistakeCase kClauses[] = {
      {U"region = 'East' or 'West'",
       U"'West' isn't a condition. Write region in ('East' 'West') instead of region = 'East' or 'West'."},
      {U"units = 8 or 9 or price = 2",
       U"9 isn't a condition. Write units in (8 9) instead of units = 8 or 9."},
      {U"not price = 7 or 19",
       U"19 isn't a condition. Write price not in (7 19) instead of not price = 7 or 19."},
      {U"region <> 'a' or 'b'",
       U"'b' isn't a condition. Write region not in ('a' 'b') instead of region <> 'a' or 'b'."},
      {U"when = 2023-1-5 or 2023-02-06",
       U"'2023-02-06' isn't a condition. Write when in ('2023-01-05' '2023-02-06') instead of when = "
       U"'2023-01-05' or '2023-02-06'."},
      {U"price > 2 and region = 'a' or 'b'", U"'b' isn't a condition."},
      {U"region <> 'a' and not 'b'", U"'b' isn't a condition."},
      {U"price = - 9 or - 5",
       U"- 5 isn't a condition. Write price in (-9 -5) instead of price = - 9 or - 5."},
      {U"price <> (15 or 30)", U"15 isn't a condition."},
      {U"price = not 5", U"5 isn't a condition."},
      {U"price = min(price, 1,000)",
       U"Write numbers without separators, and decimals with a point, unlike 1,000"},
      {U"price in (999.5, 2,500)",
       U"Write numbers without separators, and decimals with a point, unlike 2,500"},
      {U"-units",
       U"The condition is only \"-units\", without a comparison. Put all of it in quotes, because the shell "
       U"takes < and > for itself: --where 'units < 2'"},
      {U"price + units",
       U"The condition is only \"price + units\", without a comparison. Put all of it in quotes, because the "
       U"shell takes < and > for itself: --where 'units < 2'"},
      {U"price > 3 and region", U"region is a text, not a condition. Write for example: region = 'yes'"},
      {U"(price and units) > 3", U"price and units is true or false, but never 3."},
      {U"units <> '' or units <> '5'",
       U"units <> '' or units <> '5' is true for all rows. Did you mean \"and\"?"},
      {U"units > '20' or units < '40'",
       U"units > '20' or units < '40' is true for all rows. Did you mean \"and\"?"},
      {U"when > '2005/9/15' or when < '2005/10/1'",
       U"when > '2005/9/15' or when < '2005/10/1' is true for all rows. Did you mean \"and\"?"},
      {U"units = 1 or year(when)", U"year(when) isn't a condition."},
      {U"region <> 'a' or (region <> 'b') or units = 1",
       U"region <> 'a' or (region <> 'b') is true for all rows. Did you mean \"and\"?"},
      {U"price > 18 or price < 65", U"price > 18 or price < 65 is true for all rows. Did you mean \"and\"?"},
      {U"price <> 2/100 or price <> 5/100",
       U"price <> 2/100 or price <> 5/100 is true for all rows. Did you mean \"and\"?"},
      {U"when > '2024-01-01' or when < '2024-01-31'",
       U"when > '2024-01-01' or when < '2024-01-31' is true for all rows. Did you mean \"and\"?"},
      {U"units = 1 and region = 'a' and region = 'b'",
       U"units = 1 and region = 'a' and region = 'b' is true for no row."},
      {U"price > 18 or region = 'a' or (price < 65)",
       U"price > 18 or region = 'a' or (price < 65) is true for all rows. Did you mean \"and\"?"},
      {U"1 or 2 = units", U"1 isn't a condition."},
      {U"units <> 5 and 1", U"1 isn't a condition. Write units not in (5 1) instead of units <> 5 and 1."},
      {U"units = -5 or 0 and price > 3", U"0 isn't a condition."},
      {U"price <= -5 and not 18 > price", U"price <= -5 and not 18 > price is true for no row."},
      {U"5 <= price <= 18 and price > 65", U"5 <= price <= 18 and price > 65 is true for no row."},
      {U"units = 1 or 11 <= month(when) <= 2", U"11 <= month(when) <= 2 is true for no row."},
      {U"at >= '2005-05-29 02:41:00' and at < '2005-05-01 07:30:00'",
       U"at >= '2005-05-29 02:41:00' and at < '2005-05-01 07:30:00' is true for no row."},
      {U"price >= 18 <= 64", U"18 is compared with 64, which are both constants."},
      {U"'pryce' > 3", U"'pryce' is compared with 3, which are both constants."},
  };
  TestMistakes(kClauses, Purpose::Clause);
  EXPECT_EQ(LastMistake(U"region = 'East' or 'West' or 'North'", Purpose::Clause), U"");
  const MistakeCase kPrograms[] = {
      {U"if price > 3 then size = 1; if units > 3 then size = 2; else size = 3",
       U"size = 1 has no effect, because the next \"if\" changes all rows. Write \"else if\" there."},
      {U"if price > 3 then size = 1; if units > 3 then size + 2; else size + 3", U""},
      {U"it = region; if it then ok = 1", U"it is a text, not a condition. Write for example: it = 'yes'"},
      {U"do while (region); region = ''; end",
       U"region is a text, not a condition. Write for example: region = 'yes'"},
      {U"label = region & product", U"product" + joined},
      {U"if units > 7 then x = 1; else if units > 21 then x = 2",
       U"No row reaches units > 21, because units > 7 comes first. Change their order."},
      {U"if region = 'a' then x = 1; else if 5 <= units then x = 2; else if units = 9 then x = 3",
       U"No row reaches units = 9, because 5 <= units comes first. Change their order."},
  };
  TestMistakes(kPrograms, Purpose::Program);
  const MistakeCase kUpdates[] = {
      {U"price = price * 1.1 and units = 1", U"price * 1.1" + joined},
      {U"price = 1 and units = 3", U"1" + joined},
      {U"price = units; units = price",
       U"price already has its new value there. Begin with old = price; and use that."},
  };
  TestMistakes(kUpdates, Purpose::Update);
  // These lose values, too.
  for (const TextView program : {U"price = min(price, units); units = max(price, units)",
                                 U"price = price || 0", U"select (price); when (price > 3) units = 1; end"})
    EXPECT_NE(Mistake(program, Purpose::Update), U"") << ToUtf8(program);
}

TEST(Mistakes, InKindsOfValuesAreExplained) {
  const Text noDate = U" isn't a date. Write dates as '2005-01-31'.",
             calculated =
                 U" is read as a calculation. Write dates as '2005-01-31', texts in quotes, "
                 U"and calculations with blanks around their signs.";
  const MistakeCase kClauses[] = {
      // numbers
      {U"price in (3 'x')", U"price is a number, but 'x' isn't."},
      {U"year(when) > '2005-01-31'", U"year(when) is a number, but '2005-01-31' isn't."},
      {U"units = 18-64",
       U"18-64 is read as a calculation. Write 18 <= units <= 64 instead of units = 18-64."},
      {U"price = - 9-- 5",
       U"- 9-- 5 is read as a calculation. Write -9 <= price <= -5 instead of price = - 9-- 5."},
      {U"price in (- 9 - 5)", U"A list can't contain ranges or calculations: (- 9 - 5)"},
      {U"units in (18- 64)",
       U"18- 64 is read as a calculation. Write 18 <= units <= 64 instead of units in (18- 64)."},
      {U"price <> -9 - 5",
       U"-9 - 5 is read as a calculation. Write not (-9 <= price <= 5) instead of price <> -9 - 5."},
      {U"not units in (1-5)",
       U"1-5 is read as a calculation. Write 1 <= units <= 5 instead of units in (1-5)."},
      {U"month(when) not in (1-3)",
       U"1-3 is read as a calculation. Write not (1 <= month(when) <= 3) instead of month(when) not in "
       U"(1-3)."},
      {U"(price = 1-2) + (units = 1) = 2",
       U"1-2 is read as a calculation. Write 1 <= price <= 2 instead of price = 1-2."},
      {U"month(when) = 12-2", U"12-2" + calculated},
      {U"units >= 2010-12", U"2010-12" + calculated},
      {U"units in (1..5)", U"A list can't contain ranges or calculations: (1..5)"},
      {U"units in (5-2000, 7)", U"A list can't contain ranges or calculations: (5-2000, 7)"},
      // texts
      {U"region = 5", U"region is a text. Put texts in quotes."},
      {U"region in (0104 '1104')", U"region is a text. Put texts in quotes."},
      {U"price > 5 and region ~= .", U"region is a text. Write '' instead of .."},
      {U"region + 'x' = 'Eastx'", U"'x' isn't a number. To join texts, write || between them."},
      {U"index(at, '2005') > 0",
       U"at is a date, not a text. For its text, write for example: put(at, E8601DT19.)"},
      {U"upper(region) not in ('EAST' 'West')", U"upper(region) is never 'West'."},
      {U"upper(region) = when",
       U"when is a date, not a text. For its text, write for example: put(when, E8601DA10.)"},
      // dates
      {U"when > 2005", U"2005" + noDate},
      {U"when >= '2005'", U"'2005'" + noDate},
      {U"when >= 2024-03", U"2024-03" + noDate},
      {U"'2024-03' <= when < '2024-05-01'", U"'2024-03'" + noDate},
      {U"when > 1/31/05", U"1/31/05" + noDate},
      {U"when = '2024-02-30'", U"'2024-02-30'" + noDate},
      {U"when in (2005)", U"2005" + noDate},
      {U"when not in ('2005-01-31' '2005-02')", U"'2005-02'" + noDate},
      {U"when - '31.01.2005' > 7", U"'31.01.2005'" + noDate},
      {U"2025 - when > 7", U"2025" + noDate},
      {U"max(when, '1980') > 7", U"'1980'" + noDate},
      {U"at < 12", U"12" + noDate},
      {U"when > '08:00'", U"'08:00'" + noDate},
      {U"'08:00' <= at < '9:30'",
       U"at is a date. To compare times of the day, write for example: 9 * 3600 <= mod(at, 86400) < 17 * "
       U"3600"},
      {U"when = units", U"when is a date, but units is a number."},
      {U"when > when - at", U"when is a date, but when - at is a number."},
  };
  TestMistakes(kClauses, Purpose::Clause);
  const MistakeCase kPrograms[] = {
      {U"price = 'x'", U"price is a number, but 'x' isn't."},
      {U"price = 'n/a'", U"price is a number, but 'n/a' isn't. Write . instead of 'n/a'."},
      {U"array a{2} units price; i = 2; z = a[i] > 'x'", U"a[i] is a number, but 'x' isn't."},
      {U"label = region + ' (' + product", U"' (' isn't a number. To join texts, write || between them."},
      {U"if price > 3 then tax = '5%'; else tax = '5%'; total = units * tax",
       U"'5%' isn't a number. To join texts, write || between them."},
      {U"found = index(region, 004)", U"004 is read as a number. Write '004' instead of 004."},
      {U"code = 0104", U"0104 is read as a number. Write '0104' instead of 0104."},
      {U"region = 5-12", U"region is a text. Put texts in quotes."},
      {U"select (region); when (.) half = 1; end", U"region is a text. Write '' instead of .."},
      {U"when = 2005", U"2005" + noDate},
      {U"at = '9:30'", U"'9:30'" + noDate},
      {U"ok = when + 1 > 2005", U"2005" + noDate},
      {U"due = when + 3; if due in (7, 2005) then ok = 1", U"7" + noDate},
      {U"first = '2005'; ok = when > first", U"'2005'" + noDate},
      {U"retain n 0; if when > n then n = when; ok = n > 2005", U"2005" + noDate},
      {U"last = max(when, '2005-01-31', 'x')", U"'x'" + noDate},
      {U"when = at + 3600",
       U"when contains dates without times. Write floor((at + 3600) / 86400) instead of at + 3600."},
      {U"when = at + 28", U"when contains dates without times. Write floor(at / 86400) instead of at."},
      {U"if price > 1 then d = '2005-01-31'; if when < d then ok = 1",
       U"d contains text. To make it a date, begin with: d = when;"},
      {U"if price > 1 then t = 'a'; else t = at",
       U"at is a date, not a text. For its text, write for example: put(at, E8601DT19.)"},
      {U"ok = price < when < at",
       U"To use dates together with dates and times, convert them to seconds: when * 86400"},
      {U"array d{2} when at; do i = 1 to 2; ok = year(d{i}); end",
       U"To use dates together with dates and times, convert them to seconds: day * 86400"},
  };
  TestMistakes(kPrograms, Purpose::Program);
  // Advice for these must not join a date with a number, convert the target or lose the date.
  const std::tuple<TextView, Purpose, TextView> kWrong[] = {
      {U"due = '2005-01-31' + 30", Purpose::Program, U"||"},
      {U"when = region", Purpose::Update, U"put(when"},
      {U"if price > 1 then d = '2005-01-31'; else d = '2006-01-31'; days = max(when, d)", Purpose::Program,
       U"put("},
  };
  for (const auto& [program, purpose, advice] : kWrong) {
    const Text sentence = Mistake(program, purpose);
    EXPECT_NE(sentence, U"") << ToUtf8(program);
    EXPECT_EQ(sentence.find(advice), sentence.npos) << ToUtf8(sentence);
  }
}

TEST(Mistakes, AreNotFoundInCorrectTexts) {
  constexpr TextView kClauses[] = {
      U"when in (2005-01-31) and units in (.5 2.5)",
      U"(units in (- 1 2) or units in (1,+2)) and when >= (when + when) / 2",
      U"'2005-01-31' - 7 < when < '2005-01-31' + 7 and (when < '2005-01-31' - 7 or when > '2005-02-28' + 7)",
      U"when not in ('2005-01-31' '2006-01-31') and region in ('12-34' 'a-b' '2024/25')",
      U"when >= '2005-9-15' and when <= '2005-10-5' or units > '-5' and units < '-1'",
      U"when + 1/24/60 > at / 86400 - 5/24/3600",
      U"when < 1/24/60 + when",
      U"when > 2005-01-31 and when + 30 > '2005-01-31' and year(when) = '2005'",
      U"when > '2005-01-31' and at < '2005-01-31' and when > . and when ~= ''",
      U"when > 2024-03-01 - 1 and at > 2024-03-05 and at - 24 * 3600 * when < 2005",
      U"floor(at / 86400) = when and when > at / 86400 - 1 and mod(when, 7) = 0",
      U"at - floor(at / 3600) * 3600 < 2005",
      U"units = 1 and region > 5",
      U"1 < region < 5",
      U"1 <= units <= 5 and not (region in ('East' 'West') or missing(price))",
      U"units in (1 -5, 3) and price = '3' and price ~= '' and 'US Gross'n > .",
      U"price in (1,250) or price in (100,200, 300) or price > 7/100",
      U"sum(units, .) > mean(price, units) and round(price, 5) = round(units)",
      U"substr(region, 1, 3) = 'Eas' or substr(region, length(region) - 2) = 'ast'",
      U"region || 'x' = 'Eastx' and trim(region) || units ~= 'a'",
      U"region ~= '5...' and region ~= '...' and lower(region) > 'E' and lower(region) = 'é'",
      U"region in ('price' 'US Gross') or index(region, 'old kind') > 0",
      U"region < '2024-07-01' or product = '01/07/2024' or product = '2024' or product > 'k.A.'",
      U"1",
      U"1 and region = 'East'",  // as scripts write it
      U"0 or units > 3",
      U"region = 'East' and 1",
      U"units = 3 and 1",
      U"region = 'East' or 0",
      U"units or price > 3 and (units and units) = 1 and (price > 3 or units) = 1",
      U"price and not 'US Gross'n",
      U"(price > 3) + (units > 3) >= 1",
      U"price > 18 and price < 65 or price < 5 or price > 90 or price = . or price <> 7 and price < 9",
      U"price > 5 or price <= 5 or units < 5 or product < 'a' or product > 'b'",
      U"region <> 'a' or product <> 'b' or region = 'c' or product = 'd'",
      U"units = 5 and units = 5.0 and region = 'East' and region = \"East\"",
      U"missing(region + 0) or region * 1 = . or . = region + 1",
      U"price >",  // which the compiler explains
      U"region = 'East",
  };
  for (const TextView clause : kClauses) EXPECT_EQ(ToUtf8(Mistake(clause)), "") << ToUtf8(clause);
  constexpr TextView kPrograms[] = {
      U"half = price",
      U"units * 2; half = 1",
      U"region = 'Northern'",
      U"price = round(max(price, 1)) + round(units, 2.0)",
      U"/*- Permanent Computed column r -*/ r = round(price, 2); p = substr(region, 0); "
      U"/*-------------------------------------------*/",
      U"length best 8; best = max(best, price); do i = 1 to 2; last = max(last, units); end",
      U"if price > 3 then best = max(best, price); if missing(best) then best = units",
      U"do i = 1 to 3; if missing(best) or price / i > best then best = price / i; end",
      U"array sums{2} one two; sums{1} = = 1",  // which the compiler explains
      U"half = price / 2; if half > 3 or half < 1 then half = 'none';",
      U"if price > 3 then size = 1; else size = region;",
      U"tax = '5%'; if price > 3 then tax = '5'; total = units * tax",
      U"tax = '5%'; do i = 1 to 2; total = units * tax; tax = '5'; end",
      U"tax = '5%'; array taxes{2} tax rate; taxes{units} = '5'; total = units * tax",
      U"days = when - '2005-01-31' + '1' + '' - '.'",
      U"next = when - 1826; rest = 1800-50; none = 0 - 1; half = 5/10; minute = 1/24/60; last = 2024-1; "
      U"since = 2024-03-05; ok = when > since",
      U"d = when; if missing(d) then d = 2021-03-04",
      U"d = when; if price > 1 then d = '2005-01-31'; do d = '2005-01-31' to '2005-02-03'; output; end",
      U"d = 2; if price > 1 then d = when; ok = d > 2005",
      U"do i = 1 to 3; d = when; ok = year(d); d = at; ok = year(d); end",
      U"length n 8; n = '5'; length t $9; t = 5; m = 'a'; if missing(m) then ok = 1",
      U"d = '2005-01-31'; ok = when > d; d = '2006-01-31'; ok = when > d",
      U"if price > 1 then n = 5; if units > n and units < 3 then ok = 1",
      U"retain d 0 sum 0; gap = when - d; sum = sum + gap; d = when; ok = sum > 2005",
      U"if price > 1 then do; d = at; ok = year(d); end; else do; d = when; ok = year(d); end",
      U"d = price; ok = d > 2005; d = when",
      U"array a{2} price units; ok = when + a{units} < at",
      U"array a{2} price units; ok = a{units} > '5' and a{1} > 2005",
      U"t = at; h = t - 3600; t = when; d = t + 1",
      U"key = region || when; put when; ok = missing(when); price = when",
      U"length n 20; n = units",
      U"x = sum(units, price - 'US Gross'n)",
      U"label = region || ' ' || upper(region)",
      U"label = 'price' || ': ' || price; kind = 'units'",
      U"half = region / 2; if half = . then half = 0",
      U"total = sum(price, region); most = max(region, price)",
      U"do i = 1 to product; ok = i; end",
      U"n + region",
      U"x = + 5; y=-5; x = (price=+5)",
      U"if units > 21 then x = 1; else if units > 7 then x = 2; else if units <= 7 then x = 3",
      U"if units > 7 then x = 1; else do; units = units * 9; if units > 7 then x = 2; end",
      U"if units > 7 then x = 1; if units > 21 then x = 2",
  };
  for (const TextView program : kPrograms)
    EXPECT_EQ(ToUtf8(Mistake(program, Purpose::Program)), "") << ToUtf8(program);
  constexpr TextView kUpdates[] = {
      U"half = price; price = units; units = half",
      U"do i = 1 to 3; if i > 1 then price = half; half = i; end",
      U"if price > 3 then price = units; units = price",
      U"price = units; units = price + 1; price = units",
      U"price = (region = 'East' or units) + 0",
      U"price = price > 3; units = price = 5; units = units and region = 'East'",
      U"if units = 1 then region = 'K9'; else region = ''",
  };
  for (const TextView program : kUpdates)
    EXPECT_EQ(ToUtf8(Mistake(program, Purpose::Update)), "") << ToUtf8(program);
  EXPECT_EQ(Mistake(U"_objfnc_ = sum(-(price - m)**2)", Purpose::Objective), U"");
}

// The type of a column without values isn't known yet, unlike that of columns with single letters.
TEST(Mistakes, ColumnsWithoutValuesMayHaveAnyType) {
  for (const TextView program :
       {U"ok = due = 0 or due in (0 1)", U"ok = when > due", U"ok = not due and price > 3"}) {
    for (const std::int32_t length : {0, 1}) {
      SourceText written = Written(program, Purpose::Program);
      written.columns.push_back({U"due", true, length});
      EXPECT_EQ(ParsedText(written).FindMistake().has_value(), length > 0) << ToUtf8(program);
    }
  }
}

TEST(Mistakes, NumbersMayBeNamesOfColumns) {
  constexpr std::pair<TextView, TextView> kCases[] = {
      {U"growth = 100 * (2022 - 2015) / 2015", U"2022"},
      {U"ok = 2022 > 400", U"2022"},
      {U"more = price * 2022", U"2022"},
      {U"most = mean(2015, 2022)", U"2015"},
      {U"ok = 2015-16 > 400", U"2015-16"},
      {U"growth = 100 * ('2022'n - '2015'n) / '2015'n", U""},
      {U"ok = units = 2022 and units > '2015' and units - 2015.0 > 2022.0 / 2015.0 and -2022 < units; price "
       U"= 2022",
       U""},
      {U"ok = when > 2022-01-31 or 2022.5 / 20 > 20220 / 7 or 1e3 < 3", U""},
      {U"at = at + 7 * 86400; price = price * (1 - 0.2); n + 1", U""},
      {U"ok = 1 = 1 and price > 3", U""},
  };
  for (const auto& [program, column] : kCases) {
    SourceText written = Written(program, Purpose::Program);
    for (const TextView name : {U"2015-16", U"2015", U"2022", U"1", U"7"})
      written.columns.push_back({Text(name), false, 8});
    const Text sentence = Text(column) + U" is also a column. For that, write '" + Text(column) +
                          U"'n, and for the number, write it with a point and blanks around signs.";
    EXPECT_EQ(ToUtf8(ParsedText(written).FindMistake().value_or(Text())),
              column.empty() ? "" : ToUtf8(sentence))
        << ToUtf8(program);
  }
}

TEST(Mistakes, NumbersInQuotesMayBeNamesOfColumns) {
  SourceText written = Written(U"growth = '2024'n / '2023' - 1", Purpose::Program);
  for (const TextView name : {U"2023", U"2024"}) written.columns.push_back({Text(name), false, 8});
  EXPECT_EQ(ToUtf8(ParsedText(written).FindMistake().value_or(Text())), "Write this name as '2023'n.");
  written.text = U"late = '2024'n > '2023'";
  EXPECT_FALSE(ParsedText(written).FindMistake());
}

// Tables store formulas whose missing numbers become the text ".".
TEST(Mistakes, MissingTextsOfFormulasAreWrittenInQuotes) {
  constexpr std::pair<TextView, bool> kCases[] = {
      {U"size = 'big'; if price < 3 then size = .;", true},
      {U"length size $5; size = .A", true},
      {U"size = price; if price < 3 then size = .", false},
  };
  for (const auto& [program, isMistake] : kCases) {
    SourceText written = Written(program, Purpose::Program);
    EXPECT_FALSE(ParsedText(written).FindMistake()) << ToUtf8(program);
    written.isStored = true;
    EXPECT_EQ(ParsedText(written).FindMistake().has_value(), isMistake) << ToUtf8(program);
  }
}

// Other clients may have meant a subtraction in a formula that the server has copied.
TEST(Mistakes, DatesAreOnlyPutInQuotesInNewTexts) {
  const Text program =
      U"/*- Permanent Computed column r -*/ r = 2024-03-05; /*-------------------------------------------*/";
  EXPECT_EQ(ParsedText(Written(program, Purpose::Program)).Source().text, program);
  EXPECT_EQ(ParsedText(Written(U"r = 2024-03-05", Purpose::Program)).Source().text, U"r = '2024-03-05'");
}

// A row of a table with the first columns of kColumns that notes are about.
struct NotedRow {
  std::string region{};
  double price = 1, units = 1, at = 0;

  static std::optional<ValueLocation> Resolve(TextView name) {
    if (IsSameName(name, U"region")) return ValueLocation{.isText = true, .offset = 0, .length = kText};
    std::int64_t offset = kText;
    for (const TextView number : {U"price", U"units", U"at"}) {
      if (IsSameName(name, number)) return ValueLocation{.isText = false, .offset = offset};
      offset += 8;
    }
    return {};
  }
  // Whether a clause selects the row. Its dates are literals, which the server doesn't know.
  bool Meets(const Text& clause) const {
    const ParsedText parsed(Written(clause, Purpose::Clause));
    Text read = parsed.Source().text;
    std::vector<DatePosition> places = parsed.FindDates();
    for (; !places.empty(); places.pop_back()) {
      const auto& place = places.back();
      const TextView literal = TextView(read).substr(place.begin, place.end - place.begin);
      const std::int64_t day = programs::ReadDay(programs::WithoutQuotes(literal)).value_or(0);
      const std::int64_t number = place.hasTimes ? day * static_cast<std::int64_t>(kDayLength) : day;
      read.replace(place.begin, place.end - place.begin, FromAscii(std::to_string(number)));
    }
    std::shared_ptr<const WhereClause> compiled;
    const bool isValid =
        CompileWhere({{read, Resolve}}, {.encoding = CreateTranscoder(kUtf8)}, compiled).Ok();
    EXPECT_TRUE(isValid) << ToUtf8(read);
    std::string values = region;
    values.resize(kText, ' ');
    for (const double number : {price, units, at})
      values.append(reinterpret_cast<const char*>(&number), sizeof number);
    return isValid && compiled->CreateProgram()->Evaluate(values.data());
  }

  static constexpr int kText = 24;  // bytes
};

// The sentences of those notes that matter for a table, and the texts that notes compare with a column.
std::string NotesFor(const std::vector<NotedRow>& rows, TextView clause) {
  const ParsedText parsed(Written(clause, Purpose::Clause));
  EXPECT_EQ(ToUtf8(parsed.FindMistake().value_or(Text())), "") << ToUtf8(clause);
  const auto hasRow = [&](const Text& where) {
    return std::ranges::any_of(rows, [&](const NotedRow& row) { return row.Meets(where); });
  };
  std::string told;
  for (const Note& note : parsed.FindNotes()) {
    if ((note.unless.empty() || !hasRow(note.unless)) && hasRow(note.rows)) told += ToUtf8(note.sentence);
    for (const Text& text : note.texts) told += ToUtf8(note.column + U' ' + text + U';');
  }
  return told;
}

TEST(Mistakes, AreNotSoughtInVeryLongNumbers) {  // which would overflow the stack
  const ParsedText parsed(Written(U"units = " + Text(100'000, U'9'), Purpose::Clause));
  EXPECT_FALSE(parsed.FindMistake());
}

TEST(Mistakes, ThatOnlyRowsTellAreNoted) {
  using Rows = std::vector<NotedRow>;
  const double noon = DayOf({2024, 12, 31}) * kDayLength + kDayLength / 2;
  const Rows rows{{"East", 0.07, 3000, noon}, {"", 0.19, 0, noon - kDayLength / 2}},
      gaps{{"East", kMissing, 7}, {"East", 3, kMissing}}, midnight{{"", 1, 1, noon - kDayLength / 2}};
  const std::string day =
                        "A date without a time means midnight. All of this day is '2024-12-31' <= at < "
                        "'2025-01-01'.",
                    price = "# no value in price: missing values are less than all others.",
                    units = "# no value in units: missing values are less than all others.",
                    times = "Times are in seconds: write 7 days as 7 * 86400.";
  const struct {
    const Rows& rows;
    TextView clause;
    std::string told;
  } kClauses[] = {
      {gaps, U"price < 5", price},
      {gaps, U"price < 5 or units > 9", price},
      {gaps, U"price < 5 or units < 9", ""},  // each row meets the other condition, too
      {gaps, U"price < 5 or region = 'East'", "region East;"},
      {gaps, U"price < 5 and not missing(price)", ""},
      {gaps, U"not missing(price) and not (price >= 5 or units > 9)", units},
      {gaps, U"not (1 <= price <= 2)", price},
      {gaps, U"1 <= price <= 5", ""},
      {gaps, U"price <> . and price <> 5", ""},
      {gaps, U"price <= units", price},
      {gaps, U"not price and not missing(units)", price},
      {gaps, U"region > 5", ""},
      {gaps, U"region < 5", "# no value in region + 0: missing values are less than all others."},
      {rows, U"region in ('east ' \"it's\") and price > 0", "region east;region it's;"},
      {rows, U"units > 3 and price < 5", ""},
      {rows, U"at + 7 > '2024-12-31 10:00'", times},
      {rows, U"at + 7 * 3600 > '2024-12-31 10:00'", ""},
      {rows, U"at <= '2024-12-31'", day},
      {rows, U"at < '2024-12-31' or at >= '2024-12-31'", ""},
      {rows, U"at in ('2024-12-31')", day},
      {rows, U"at <= '2024-12-31' and price > 0.1", ""},  // the other condition leaves out noon
      {midnight, U"at <= '2024-12-31'", ""},
      {rows, U"units",
       "The condition is only \"units\", without a comparison. Put all of it in quotes, "
       "because the shell takes < and > for itself: --where 'units < 2'"},
  };
  for (const auto& [table, clause, told] : kClauses)
    EXPECT_EQ(NotesFor(table, clause), told) << ToUtf8(clause);
}

// The clauses for the rows that a program changes, without those of assignments that always run.
TEST(Mistakes, ConditionsOfProgramsAreClauses) {
  constexpr std::pair<TextView, TextView> kCases[] = {
      {U"if price < 3 then units = 1; else if region = 'East' then do; units = 2; price = 1; end; units = 3",
       U"(price < 3); not (price < 3) and (region = 'East'); not (price < 3) and (region = 'East'); "},
      {U"if missing(price) then return; if price < 3 then units = 1",
       U"not (missing(price)) and (price < 3); "},
      {U"half = price / 2; if half < 3 then cheap = units < half",
       U"((price / 2) < 3) and (units < (price / 2)); ((price / 2) < 3); "},
      {U"price = price * 2; if price < 3 then units = 1", U"((price * 2) < 3); "},
      {U"price = region + 0; if price < 3 then units = 1", U"((region + 0) < 3); "},
      {U"price = region; if price < 3 then units = 1", U""},  // a text that becomes a number
      {U"if units > 3 then price = 2; if price < 3 then units = 1", U"(units > 3); "},
      {U"select; when (price < 3) units = 1; when (price < 5) units = 2; otherwise units = 3; end; units = 4",
       U"(price < 3); not (price < 3) and (price < 5); not (price < 3) and not (price < 5); "},
      {U"select (units); when (1, 2) price = 2; otherwise price = 3; end; if price < 3 then units = 4",
       U"(((units) = (1)) or ((units) = (2))); not (((units) = (1)) or ((units) = (2))); "},
      {U"retain last; if price > last then units = 1; last = price", U""},
  };
  for (const auto& [program, clauses] : kCases) {
    Text found;
    for (const ProgramChange& each : ParsedText(Written(program, Purpose::Update)).FindChanges()) {
      if (each.condition != U"1") found += each.condition + U"; ";
    }
    EXPECT_EQ(ToUtf8(found), ToUtf8(clauses)) << ToUtf8(program);
  }
}

TEST(Mistakes, NumbersMayLookLikeDates) {
  for (const double date : {1583., 1850., 2024., 2100., 202412., 20240112., 19991231.})
    EXPECT_TRUE(LooksLikeDate(date)) << date;
  for (const double number :
       {0., 20., 1582., 2101., 23387., 202413., 20241301., 20240100., 20240112.5, -2024., 2020730400.})
    EXPECT_FALSE(LooksLikeDate(number)) << number;
  EXPECT_FALSE(LooksLikeDate(std::nan("")));
}

TEST(Mistakes, VariablesMayBeUnassigned) {
  constexpr std::pair<TextView, bool> kCases[] = {
      {U"if price > 3 then size = 1;", true},
      {U"select (region); when ('East') size = 1; end;", true},
      {U"size = price; if price > 3 then size = 1;", false},
      {U"n = 2; size = price * n;", false},
      {U"if price > 3 then size = 'a';", false},             // otherwise blank
      {U"retain size; if price > 3 then size = 1;", false},  // keeps its last value
      {U"if price > 3 then size + 1;", false},
  };
  for (const auto& [program, maySkip] : kCases) {
    EXPECT_EQ(MayLeaveUnset(Written(program, Purpose::Program), U"SIZE"), maySkip) << ToUtf8(program);
  }
}

TEST(Mistakes, FormulasMayUseOtherRows) {
  constexpr std::pair<TextView, bool> kCases[] = {
      {U"r + price", true},
      {U"retain last; r = price - last; last = price", true},
      {U"retain r; if price > 0 then r = price", true},
      {U"retain r; if price > 0 then r = price; else r = 0", false},
      {U"r = __first_in_partition", true},
      {U"retain rate 5; r = price * rate", false},
      {U"n = 0; do i = 1 to 3; n + i; end; r = price * n", false},
      {U"if price = . then goto on; n = 0; n + price; on: if price = . then r = 0; else r = 1", false},
  };
  for (const auto& [program, uses] : kCases) {
    EXPECT_EQ(UsesOtherRows(Written(program, Purpose::Program), U"r"), uses) << ToUtf8(program);
  }
}

TEST(Mistakes, FormulasMayUseTheOldValuesOfTheirColumn) {
  using enum OldValues;
  const struct {
    TextView formula;
    OldValues ofNumbers, ofTexts;
  } cases[] = {
      {U"f = f * 2", Used, Converted},
      {U"f = upper(F)", Converted, Used},
      {U"f = left(region) || 'f' /* f */", Unused, Unused},
      {U"if units > 9 then f = region; else f = product", Unused, Unused},
      {U"if units > 9 then f = .; else f = 'f'n", Used, Used},
      {U"if f > 9 then f = 1", Used, Converted},
      {U"f = price; f = f * 2", Unused, Unused},
      {U"if units > 9 then f = price; f = f * 2", Used, Converted},
      {U"if units > 9 then f = price; else f = 0; f = f * 2", Unused, Unused},
      {U"do i = 1 to 3; if i > 1 then f = f * 2; else f = 1; end", Used, Converted},
      {U"do until (f > 9); f = price; end", Unused, Unused},
      {U"do while (f > 9); f = price; end", Used, Converted},
      {U"array a{2} f price; i = 2; f = a{i}", Used, Used},
      {U"array a{9} _temporary_; a{f} = 1; f = a{2}", Used, Converted},
      {U"select (region); when ('East') f = 1; otherwise f = f + 1; end", Used, Converted},
      {U"f + units", Unused, Unused},  // a running total
      {U"f = f * * 2", Unknown, Unknown},
  };
  for (const auto& [formula, ofNumbers, ofTexts] : cases) {
    const SourceText written = Written(formula, Purpose::Program);
    EXPECT_EQ(FindUseOfOldValues(written, {U"f", false, 8}), ofNumbers) << ToUtf8(formula);
    EXPECT_EQ(FindUseOfOldValues(written, {U"f", true, 5}), ofTexts) << ToUtf8(formula);
  }
}

TEST(Mistakes, FormulasMayFollowOthers) {
  constexpr std::tuple<TextView, TextView, bool> kCases[] = {
      {U"f = units; if f > 3 then f = 3", U"f = f * 2", true},
      {U"if units > 3 then do; f = 3; return; end; f = units", U"f = f * 2", false},
      {U"t = price; f = t", U"f = f * 2", true},
      {U"t = price; f = t", U"if units > 3 then T = 2; f = f * t", false},
      {U"f + units", U"f = f * 2", false},
  };
  for (const auto& [old, formula, can] : kCases) {
    EXPECT_EQ(CanFollow(Written(formula, Purpose::Program), Written(old, Purpose::Program), U"F"), can)
        << ToUtf8(old);
  }
}

// Marks the dates that are found with braces, and inserts conversions.
Text WithDates(TextView text, Purpose purpose) {
  const ParsedText parsed(Written(text, purpose));
  Text found = parsed.Source().text;  // which has quotes around 2005-01-31
  std::vector<DatePosition> places = parsed.FindDates();
  for (; !places.empty(); places.pop_back()) {
    const DatePosition& place = places.back();
    found.insert(place.end, place.inserted.empty() ? U"}" : Text(place.inserted));
    if (place.inserted.empty()) found.insert(place.begin, U"{");
  }
  return found;
}

TEST(Mistakes, DatesAreFoundByTheirColumns) {
  constexpr std::pair<TextView, TextView> kCases[] = {
      {U"when not in ('2005-01-31', 7) and price = '2005'",
       U"when not in ({'2005-01-31'}, 7) and price = '2005'"},
      {U"'a' < region and \"2005-01-31\" < when", U"'a' < region and {\"2005-01-31\"} < when"},
      {U"max(when + 1, '2005-01-31') > 2005-02-01", U"max(when + {1}, {'2005-01-31'}) > {'2005-02-01'}"},
      {U"put(when, E8601DA10.) = '2005-01-31'", U"put(when, E8601DA10.) = '2005-01-31'"},
      {U"put(at, E8601DA10.) = '' or put(at + 60, monyy7.) = ''",
       U"put(floor(at / 86400), E8601DA10.) = '' or put(floor((at + {60}) / 86400), monyy7.) = ''"},
      {U"put(when, E8601DT19.) = put(at, E8601DT10.)",
       U"put(when * 86400, E8601DT19.) = put(at, E8601DT10.)"},
      {U"put(at / 86400, DATE9.) = put(at, 12.)", U"put(at / 86400, DATE9.) = put(at, 12.)"},
      {U"year(at) = 2005 and year(when) = 2005", U"year(floor(at / 86400)) = 2005 and year(when) = 2005"},
      {U"day(at + 60) = day(max(at, '2005-01-31'))",
       U"day(floor((at + {60}) / 86400)) = day(floor(max(at, {'2005-01-31'}) / 86400))"},
      {U"year('2005-01-31') = 2005", U"year({'2005-01-31'}) = 2005"},
      {U"at > when and when = when", U"at > when * 86400 and when = when"},
      {U"when <= at < (when + 1)", U"when * 86400 <= at < (when * 86400 + {1} * 86400)"},
      {U"'2005-01-31' < when < at", U"{'2005-01-31'} < when * 86400 < at"},
      {U"at - when > when - at", U"at * 1 - when * 86400 > when * 86400 - at"},
      {U"at < when + (when - at) / 86400", U"at < when * 86400 + ((when * 86400 - at) / 86400) * 86400"},
      {U"max(when, 7, at) > '2005-01-31'", U"max(when * 86400, {7} * 86400, at) > {'2005-01-31'}"},
      {U"0 < when < at", U"{0} < when * 86400 < at"},
      {U"when > 2005/01/31 - 3 and when = 2005/01/31",
       U"when > {'2005-01-31'} - 3 and when = {'2005-01-31'}"},
      {U"when > 2005-01-31-30", U"when > {'2005-01-31'}-30"},
      {U"when > 2005-01-31 + 3 and at < '2005-01-31' + units",
       U"when > {'2005-01-31'} + 3 and at < {'2005-01-31'} + units"},
      {U"when > 7 + 2005-01-31 and at >= 2005/01/31 - 14",
       U"when > 7 + {'2005-01-31'} and at >= {'2005-01-31'} * 86400 - 14 * 86400"},
      {U"at < '2005-01-31' - 2 * 365 and at > '2005-01-31' + 5 / (24 * 60)",
       U"at < {'2005-01-31'} * 86400 - (2 * 365) * 86400 and at > {'2005-01-31'} * 86400 + (5 / (24 * 60)) * "
       U"86400"},
      {U"'2005-01-31' + 1800 <= at < '2005-01-31' + 8.5 * 3600 + 10 * 60",
       U"{'2005-01-31'} + 1800 <= at < {'2005-01-31'} + 8.5 * 3600 + 10 * 60"},
      {U"at > '2005-01-31' + 600 and at < '2005-01-31' + 12 * 365",
       U"at > {'2005-01-31'} * 86400 + 600 * 86400 and at < {'2005-01-31'} * 86400 + (12 * 365) * 86400"},
      {U"when <= '2005-01-31' + 7 <= at", U"when * 86400 <= {'2005-01-31'} * 86400 + 7 * 86400 <= at"},
      {U"at > '2005-01-31' + 24 * 60 * 60 and at <= '2005-01-31' + 86399 and at > '2005-01-31 10:00' + 7",
       U"at > {'2005-01-31'} + 24 * 60 * 60 and at <= {'2005-01-31'} + 86399 and at > {'2005-01-31 10:00'} + "
       U"7"},
      {U"at - 86400 * when < 7 and when = floor(at / 86400)",
       U"at - 86400 * when < 7 and when = floor(at / 86400)"},
  };
  for (const auto& [clause, marked] : kCases)
    EXPECT_EQ(WithDates(clause, Purpose::Clause), marked) << ToUtf8(clause);
}

TEST(Mistakes, VariablesWithDatesAndTimesAreInSeconds) {
  constexpr std::pair<TextView, TextView> kCases[] = {
      {U"d = when; if d < at then d = at", U"d = when * 86400; if d < at then d = at"},
      {U"d = at; if d < when then d = when", U"d = at; if d < when * 86400 then d = when * 86400"},
      {U"d = when; if missing(d) then d = at; ok = month(d) = 1 and d > '2005-01-31'",
       U"d = when * 86400; if missing((d / 86400)) then d = at; ok = month(floor(d / 86400)) = 1 and d > "
       U"{'2005-01-31'}"},
      {U"if price > 1 then goto times; d = when; goto all; times: d = at; all: ok = d < when",
       U"if price > 1 then goto times; d = when * 86400; goto all; times: d = at; all: ok = d < when * "
       U"86400"},
      {U"retain d; ok = year(d); d = when; if price > 1 then d = at",
       U"retain d; ok = year(floor(d / 86400)); d = when * 86400; if price > 1 then d = at"},
      {U"d = when; days = d - when; if price > 1 then d = at",
       U"d = when * 86400; days = (d / 86400) - when; if price > 1 then d = at"},
      {U"d = when; next = d + 7; if price > 1 then d = at",
       U"d = when; next = d + {7}; if price > 1 then d = at"},
      {U"d = when; next = d; if price > 1 then d = at", U"d = when; next = d; if price > 1 then d = at"},
      {U"d = when; ok = year(d); d = at", U"d = when; ok = year(d); d = at"},
      {U"days = 30; ok = at < '2005-01-31' + days",
       U"days = 30; ok = at < {'2005-01-31'} * 86400 + days * 86400"},
  };
  for (const auto& [program, marked] : kCases) {
    EXPECT_EQ(Mistake(program, Purpose::Program), U"") << ToUtf8(program);
    EXPECT_EQ(ToUtf8(WithDates(program, Purpose::Program)), ToUtf8(marked));
  }
}

// Each variable gets the value that the next one had in the previous row.
TEST(Mistakes, DatesAreFoundInLongChainsOfVariables) {
  constexpr int kVariables = 3000;
  const auto name = [](int number) { return U'v' + FromAscii(std::to_string(number)); };
  Text program = U"retain v0-v" + FromAscii(std::to_string(kVariables)) + U';';
  for (int i = kVariables; i > 0; --i) program += name(i) + U" = " + name(i - 1) + U';';
  program += U"v0 = when; late = at > " + name(kVariables);
  const std::vector<DatePosition> places = ParsedText(Written(program, Purpose::Program)).FindDates();
  ASSERT_EQ(places.size(), 1u);
  EXPECT_EQ(places[0].inserted, U" * 86400");
}

// Draws programs with all kinds of statements, also without blanks, semicolons or anything to do.
class DrawnProgram {
 public:
  explicit DrawnProgram(std::uint32_t seed) : random(seed) {
    text = U"array a{2} price units; array t{0:1} _temporary_; ";
    for (int i = 0; i < 3; ++i) Statement(3);
  }

  Text text;

 private:
  void Statement(int depth) {
    const auto condition = [&] {
      return Any({U"price < 3", U"not units", U"region ~= 'East' or price > units", U"a{i} < t{0}"});
    };
    const auto block = [&](const Text& begin) {
      text += begin;
      for (int i = 0; i < 2; ++i) Statement(depth - 1);
      text += U"end" + Any({U";", U"\n", U" ;"});
    };
    switch (random() % (depth > 0 ? 12 : 6)) {
      case 0: text += U";"; break;
      case 1: text += Any({U"return;", U"output;", U"delete;", U"total + price;", U"put 'x' price;"}); break;
      case 2: text += U"/* ; */"; [[fallthrough]];
      case 3:
      case 4:
      case 5:
        text += Any({U"price", U"x", U"a{i}", U"t{i - 1}", U"'US Gross'n"}) + U"=" +
                Any({U".", U"x", U"units", U"a{i + 1}", U"price / units", U"(price < 3) + 1"}) +
                Any({U";", U"\n"});
        break;
      case 6: block(U"do;"); break;
      case 7: block(U"do i = 1 to 2;"); break;
      case 8: block(U"do while (x < 3); x = 3;"); break;
      case 9:
        text += U"select;";
        for (int i = 0; i < 2; ++i) {
          text += U"when(" + condition() + U")";
          Statement(depth - 1);
        }
        text += U"otherwise" + Any({U" ", U""});
        Statement(depth - 1);
        text += U"end;";
        break;
      default:
        text += U"if " + condition() + U" then" + Any({U" ", U""});
        Statement(depth - 1);
        if (random() % 2 == 0) return;
        text += U"else" + Any({U" ", U""});
        Statement(depth - 1);
    }
  }
  Text Any(std::initializer_list<TextView> all) { return Text(all.begin()[random() % all.size()]); }

  std::mt19937 random;
};

bool CompilesWithColumns(const Text& program) {
  const auto compiler = CreateCompiler({CreateTranscoder(kUtf8)});
  const std::size_t area = compiler->DeclareArray();
  for (const KnownColumn& column : kColumns) {
    column.isText ? compiler->BindString(area, column.name, 0, column.length)
                  : compiler->BindNumeric(area, column.name, 0);
  }
  compiler->AddSource(program);
  return compiler->ParseProgram().Ok();
}

// Updates would fail if the clauses that count their rows were invalid.
TEST(Mistakes, NotesOfAllProgramsHaveValidClauses) {
  int count = 0;
  for (std::uint32_t seed = 0; seed < 2000; ++seed) {
    const Text program = DrawnProgram(seed).text;
    if (!CompilesWithColumns(program)) continue;
    for (const ProgramChange& change : ParsedText(Written(program, Purpose::Update)).FindChanges()) {
      std::vector<Text> clauses{change.condition + U" and " + change.changes};
      std::vector<Note> notes = ParsedText(Written(change.condition, Purpose::Clause)).FindNotes();
      std::ranges::copy(change.notes, std::back_inserter(notes));
      for (const Note& note : notes) {
        for (const Text& clause : {note.rows, note.unless}) {
          if (!clause.empty()) clauses.push_back(clause);
        }
      }
      for (const Text& clause : clauses)
        EXPECT_TRUE(CompilesWithColumns(U"found = " + clause)) << ToUtf8(program) << "\n" << ToUtf8(clause);
      count += static_cast<int>(clauses.size());
    }
  }
  EXPECT_GT(count, 500);
}

}  // namespace
}  // namespace zolt
