// The same table in UTF-8, as this client creates it, and in Windows-1252, as other clients do.
#include <cstring>

#include "client/columns.h"
#include "client/rows.h"
#include "request/wire.h"
#include "tables/columns/row_layout.h"
#include "tests/server/client_program.h"

namespace zolt {
namespace {

const Transcoder& Windows() { return *CreateTranscoder(kWindows1252); }

class Encodings : public ClientProgram {
 protected:
  // Texts that few encodings contain, are longer in UTF-8, or begin with blanks.
  Encodings() {
    constexpr const char* kCities[] = {"Örebro", "Århus", "Évian", "Ålborg", "Oslo", " Oslo"};
    constexpr const char* kGoods[] = {"NESCAFÉ®", "thé", "Œuvre", "50 €"};
    std::ofstream csv(file);
    csv << "city,item,day,units,price,said\n";
    for (int i = 0; i < 60; ++i) {
      const int month = i % 6 + 1;
      csv << '"' << kCities[(i * i + i / 5) % 6] << "\"," << kGoods[(i + i / 7) % 4] << ",2020-0" << month
          << "-1" << i % 9 << ',' << i * 7 % 11 << ',' << i * 5 % 13 + i % 4 << ",A café in "
          << (i % 3 == 0 ? "Zürich is good" : "Málaga and a hôtel") << "\n";
    }
    csv.close();
    EXPECT_EQ(Run("zolt load " + file + " full").exitCode, 0);
    CopyToWindows("FULL", "WEST");
  }

  // Column widths fit the texts in that encoding.
  void CopyToWindows(const std::string& from, const std::string& to) const {
    const std::vector<ColumnInfo> columns = AskColumnInfo(address, from);
    const QJTable rows = AskRows(address, {.rows = {from}});
    RowLayout layout;
    for (std::size_t i = 0; i < columns.size(); ++i) {
      const QJPLIM_COLINFO& record = columns[i].record;
      if (record.type == QJPLIM_COLINFO::kNumeric) {
        qjVar column = NumericColumn(FieldText(record.name));
        column.format = FieldText(record.formatName);
        column.formatWidth = record.formattedWidth;
        column.formatW = record.formatWidth;
        layout.AddVar(column);
        continue;
      }
      std::size_t width = 1;
      for (std::size_t row = 0; row < rows.Rows(); ++row) {
        width = std::max(width, FromUtf8(rows.Columns()[i].TextAt(row)).size());
      }
      layout.AddChrVar(FieldText(record.name), static_cast<std::int64_t>(width));
    }
    RowWriter writer(layout);
    for (std::size_t row = 0; row < rows.Rows(); ++row) {
      for (const QJTabColumn& column : rows.Columns()) {
        column.IsNumeric() ? writer.Add(column.Numbers()[row])
                           : writer.Add(std::string_view(Windows().Encode(FromUtf8(column.TextAt(row)))));
      }
    }
    const auto length = static_cast<std::int32_t>(layout.RowLength());
    TableUpload upload(address, to, *layout.Columns(), {.recordLength = length, .encoding = kWindows1252});
    upload.Send(writer.Take());
    upload.Finish();
  }

  // Runs commands with the table's name in place of @, and drops tables created by --into.
  Answer RunWith(std::string commands, const std::string& table) const {
    for (std::size_t at; (at = commands.find('@')) != commands.npos;) commands.replace(at, 1, table);
    Answer answer = Run("OUT='" + file + "'; " + commands);
    const std::string upper = table == "full" ? "FULL" : "WEST";
    for (const std::string& name : {table, upper}) {
      for (std::size_t at; (at = answer.text.find(name)) != answer.text.npos;) {
        answer.text.replace(at, name.size(), "T");
      }
    }
    for (const char* const made :
         {"MADE", "MADE_VERTICES", "MADE_EDGES", "MODEL", "MADE_TERMS", "MADE_TOPICS"}) {
      (void)Run(std::string("zolt drop ") + made);
    }
    return answer;
  }

  void ExpectSameResults(const std::string& commands) const {
    const Answer full = RunWith(commands, "full"), west = RunWith(commands, "west");
    EXPECT_EQ(full.exitCode, 0) << commands << '\n' << full.text;
    EXPECT_EQ(full.text, west.text) << commands;
  }
};

TEST_F(Encodings, HaveTheSameResults) {
  for (const char* const commands : {
           "zolt head @; zolt rows @ --csv; zolt rows @ city item --arrow | cksum",
           "zolt rows @ city --where \"city in ('Örebro' 'Århus') or item = 'Œuvre'\" --csv",
           "zolt count @ --where \"city = 'Москва' or item in ('Москва' '?')\"",
           "zolt count @ --by city,item; zolt count @ --by city --csv",
           "zolt crosstab @ city item; zolt crosstab @ item units --by city --csv",
           "zolt summary @ units --by city; zolt summary @ units --by 'city:$1.' --csv",
           "zolt aggregate @ units:sum city:n --by city,item",
           "zolt aggregate @ city:mode city:max item:min --by item --csv",
           "zolt aggregate @ units:sum --by city --into made; zolt rows made --csv",
           "zolt top @ city --rank units; zolt top @ item --csv",
           "zolt top @ city item -n 5; zolt top @ city:$3. --rank price --csv",
           "zolt distinct @ --by city; zolt percentiles @ units --by city; zolt boxplot @ units --by item",
           "zolt scatter @ units price --csv",
           "zolt tree @ city units price item --model model; "
           "zolt predict @ model --keep city --csv",
           "zolt forest @ item units price city --model model --trees 5; zolt predict @ model --csv",
           "zolt network @ city = units price item --hidden 2 --model model; zolt predict @ model "
           "--csv",
           "zolt fit @ 'units = city item price'; zolt fit @ 'units = price' --by city",
           "zolt fit @ 'units = city price' --model model; zolt predict @ model --keep city --csv",
           "zolt transform @ price --bins 3 --target city --event Örebro",
           "zolt graph @ city item --central | sort",
           "zolt rules @ --basket day --item item; zolt rules @ --basket city --item item --csv | "
           "tr -s ' '",
           "zolt text @ said --language english",
           "zolt forecast @ units --time day --ahead 2 --by item --csv",
           "zolt copy @ --by city --into made; zolt rows made --order city,units,price --csv",
           "zolt derive @ \"name = upper(city) || '/' || lower(item); n = length(item); i = index(item, 'É');"
           " s = substr(city, 2, 3); p = put(city, $4.) || '!'\" --into made; zolt rows made --csv",
           "zolt column @ \"short = substr(item, 1, 3)\"; zolt head @ --rows 3",
           "zolt update @ \"item = 'Žižek'\" --where \"city = 'Évian'\"; zolt count @ --by item",
           "zolt delete-rows @ --where \"item = 'Žižek'\"; zolt count @ --by item",
           "zolt copy @ --compress --into made > /dev/null 2>&1; zolt rows made --csv",
           "zolt save @ $OUT.csv > /dev/null; cat $OUT.csv; rm $OUT.csv",
           "zolt save @ $OUT.zolt > /dev/null; zolt load $OUT.zolt made > /dev/null; rm $OUT.zolt; "
           "zolt rows made --csv",
       }) {
    ExpectSameResults(commands);
  }
}

// Two tables in one request may have different encodings.
TEST_F(Encodings, CanBeCombinedInARequest) {
  Run("printf 'city,owner,size\\nÖrebro,Müller,1\\nÅrhus,Ørsted,2\\nOslo,d’Œuvre,3\\n' > " + file +
      "; zolt load " + file + " fullshops");
  CopyToWindows("FULLSHOPS", "WESTSHOPS");
  for (const std::string commands : {
           "zolt join @ --with %shops:city --into made; zolt rows made --csv | tail -n +2",
           "zolt join @ --with %shops:city --view --into made; zolt aggregate made units:sum --by "
           "city,%shops_owner --csv | tail -n +2",
           "zolt join %shops --with @:city --into made; zolt rows made --csv",
           "zolt derive @ \"owner = lookup('%shops', 'owner', 'city', city); s = lookup('%shops', 'size', "
           "'owner',"
           " 'd’Œuvre')\" --lookup %shops --keep city --into made 2>/dev/null; zolt rows made --csv",
           "zolt copy @ --into made; zolt append made --from %; zolt count made --by city,item --csv",
           "zolt tree % city units price item --model model; zolt predict @ model --keep city --csv",
           "zolt forest % item units price city --trees 3 --model model; zolt predict @ model --csv",
           "zolt network % city = units item --hidden 2 --model model; zolt predict @ model --csv",
           "zolt fit % 'units = city item' --model model; zolt predict @ model --keep item --csv",
           "zolt recommender create trips @ --user city --item day --rating units;"
           " zolt recommender for trips Örebro; zolt recommender add trips % --of items;"
           " zolt recommender for trips Évian; zolt recommender drop trips",
       }) {
    const auto run = [&](const char* first, const std::string& second) {
      std::string both = commands;
      for (std::size_t at; (at = both.find('%')) != both.npos;) both.replace(at, 1, second);
      return RunWith(both, first).text;
    };
    const std::string expected = run("full", "full");
    EXPECT_THAT(expected, testing::HasSubstr("Ö")) << commands;
    for (const auto& [first, second] : {std::pair("full", "west"), {"west", "full"}, {"west", "west"}}) {
      EXPECT_EQ(run(first, second), expected) << first << ' ' << second << ": " << commands;
    }
  }
}

// No "?" takes their place, and what is lost otherwise stays.
TEST_F(Encodings, RefuseUnencodableTexts) {
  Run("printf 'city,owner\\nМосква,Müller\\nÖrebro,Müller\\n' > " + file + "; zolt load " + file + " east");
  const struct {
    std::string commands, answer;
  } cases[] = {
      {"zolt update west \"city = 'Москва'\"", "\"Москва\" has characters that the encoding of the table"},
      {"zolt column west \"other = 'Москва'\"", "\"Москва\" has characters that the encoding of the table"},
      {"zolt copy west --into made; zolt update made \"item = '?'\"; zolt delete-rows made --where \"item "
       "= "
       "'Ж'\"",
       "0 rows deleted."},
      {"zolt copy west --into made; zolt columns made > /dev/null; zolt append made --from east",
       "east has a column \"owner\""},
      {"zolt copy west --keep city --into made; zolt copy east --keep city --into more; "
       "zolt append made --from more --move; zolt count more",
       "\"Москва\" of table \"more\""},
      {"zolt join west --with east:city --into made; zolt count made --where \"(east_owner = 'Müller') ne "
       "(city = 'Örebro')\"",
       "columns.\n0\n"},
      {"zolt join west --with east:city=owner --into made", "\"Москва\" of table \"east\""},
  };
  for (const auto& [commands, answer] : cases) {
    EXPECT_THAT(Run(commands).text, testing::HasSubstr(answer)) << commands;
    (void)Run("zolt drop made; zolt drop more");
  }
}

}  // namespace
}  // namespace zolt
