// Invalid replies, as no server should send them: the command line must report them.
#include <algorithm>
#include <atomic>
#include <cstring>
#include <optional>

#include "host/api/results.h"
#include "tests/relay.h"
#include "tests/server/client_program.h"

namespace zolt {
namespace {

// What is wrong with a result table.
enum class Change { NoRows, NoColumns, LessColumns, OtherTypes, OtherName };
// Holds each enumerator once, because the test below loops over this array and runs its whole
// script once per change.
constexpr Change kChanges[] = {Change::NoRows, Change::NoColumns, Change::LessColumns, Change::OtherTypes,
                               Change::OtherName};

// Builds a new table with one fault and leaves the source as it was. Columns are declared before
// any cell is added, then cells go in row by row, in column order.
QJTable Changed(const QJTable& table, Change change) {
  QJTable changed(change == Change::OtherName ? U"Other" : TextView(table.Name()));
  std::span<const QJTabColumn> columns = table.Columns();
  if (change == Change::NoColumns) columns = {};
  // Of five columns the first two stay. A single column leaves none, as with NoColumns.
  if (change == Change::LessColumns) columns = columns.first(columns.size() / 2);
  std::vector<cDesc> descriptions;
  for (const QJTabColumn& column : columns) {
    // The comparison works as an exclusive or: OtherTypes turns true into false and false into
    // true, and any other change keeps the type.
    const bool isNumeric = column.IsNumeric() != (change == Change::OtherTypes);
    descriptions.push_back(
        {column.Name(), isNumeric ? CellType::Numeric : CellType::Character, column.Label()});
  }
  changed.AddColumns(descriptions);
  for (std::size_t row = 0; row < (change == Change::NoRows ? 0 : table.Rows()); ++row) {
    for (const QJTabColumn& column : columns) {
      if (change == Change::OtherTypes) {
        // The cell must fit the flipped type declared above, so a column that was numeric gets the
        // text "1" and a text column the number 1.
        column.IsNumeric() ? changed.Add(std::string_view("1")) : changed.Add(1);
      } else {
        column.IsNumeric() ? changed.Add(column.Numbers()[row]) : changed.Add(column.TextAt(row));
      }
    }
    changed.EndRow();
  }
  return changed;
}

// Tables can begin anywhere in a reply, after their length.
std::optional<QJTable> FindTable(std::span<const std::byte> reply, std::int32_t& length) {
  constexpr std::byte kBegin[4] = {std::byte{0xFF}, std::byte{0xFF}, std::byte{0xFF}, std::byte{0xFF}};
  if (reply.size() < sizeof length + sizeof kBegin) return {};
  // Copied rather than cast, since the caller tries every byte offset and the length may be
  // unaligned.
  std::memcpy(&length, reply.data(), sizeof length);
  const auto rest = reply.subspan(sizeof length);
  // Most offsets hold no real length. This check keeps the end of the copy below within the reply,
  // and cmp_greater compares signed with unsigned without converting a negative number.
  if (length <= 0 || std::cmp_greater(length, rest.size())) return {};
  if (std::memcmp(rest.data(), kBegin, sizeof kBegin) != 0) return {};
  const std::vector<std::byte> blob(rest.begin(), rest.begin() + length);  // at a multiple of 8
  return ReadTableBlob(blob);
}

// Returns the number of changed tables.
int ChangeTables(std::vector<std::byte>& reply, Change change) {
  // Tries each offset and replaces a table together with the length before it. The size of the
  // reply is read again in each pass, because a replacement can be shorter or longer than the
  // original.
  int count = 0;
  for (std::size_t at = 0; at < reply.size(); ++at) {
    std::int32_t length;
    const std::optional<QJTable> table = FindTable(std::span(reply).subspan(at), length);
    if (!table) continue;
    const QJTable other = Changed(*table, change);
    const TableBlob blob(other);
    const auto size = static_cast<std::int32_t>(blob.Length());
    std::vector<std::byte> bytes(sizeof size);
    std::memcpy(bytes.data(), &size, sizeof size);
    blob.Write([&](std::span<const std::byte> part) { bytes.insert(bytes.end(), part.begin(), part.end()); });
    const auto begin = reply.begin() + static_cast<std::ptrdiff_t>(at);
    // Erasing invalidates the old iterators, so the insertion uses the one returned, which points
    // to where the table was.
    const auto next = reply.erase(begin, begin + static_cast<std::ptrdiff_t>(sizeof length) + length);
    reply.insert(next, bytes.begin(), bytes.end());
    // Moves to the last byte of the replacement, and the loop then steps past it, so the new table
    // isn't searched again. With 100 bytes put at 20, the next offset is 120.
    at += bytes.size() - 1;
    ++count;
  }
  return count;
}

TEST_F(ClientProgram, ReportsInvalidReplies) {
  std::string lines = "id,day,kind,note,x,y,p\n";
  for (int i = 0; i < 60; ++i) {
    // Row 13, for example, is "1,2024-01-23,b,the fox ran at home,3,16,0.6". Starting at 10 keeps
    // the day at two digits, and p stays between 0.1 and 0.8.
    lines += std::to_string(i % 12) + ",2024-01-" + std::to_string(10 + i % 20) + ',' + "abc"[i % 3] +
             ",the fox " + (i % 2 ? "ran" : "slept") + " at home," + std::to_string(i * 7 % 11) + ',' +
             std::to_string(i * i % 17) + ",0." + std::to_string(1 + i % 8) + '\n';
  }
  // The temporary stream closes at the end of the statement, so the file is complete before the
  // command reads it.
  std::ofstream(file) << lines;
  ASSERT_EQ(Run("zolt load " + file +
                " t && zolt recommender create r t --user id --item kind --rating x && "
                "zolt recommender build r slopeone")
                .exitCode,
            0);
  // The script runs once per change against the same server, hence --replace wherever a model is
  // stored.
  const std::string commands[] = {"summary t",
                                  "top t kind x --rank y:mean",
                                  "aggregate t x:mean --by kind",
                                  "aggregate t x:mean --time day:week",
                                  "fit t y = x",
                                  "fit t y = x kind --by id",
                                  "fit t kind = x --where \"kind ~= 'c'\" --model m --replace",
                                  "fit t y = x --code",
                                  "tree t kind = x --model m --replace",
                                  "forest t kind = x y --trees 2",
                                  "network t kind = x --hidden 2 --iterations 3",
                                  "network t y = x --hidden 2 --iterations 3 --code",
                                  "forecast t x --time day --ahead 2",
                                  "forecast t x y --time day --ahead 2 --csv",
                                  "cluster t x y --clusters 2 --code",
                                  "transform t x --bins 3 --details",
                                  "transform t x --bins 3 --target kind --event a --cut monotone --details",
                                  "transform t x --bins 3 --code",
                                  "rules t --basket id --item kind --support 2",
                                  "assess t kind = p --event a",
                                  "assess t y = x",
                                  "text t note --support 1",
                                  "optimize t '_objfnc_ = -(y - m)**2;'",
                                  "recommender info r",
                                  "recommender build r knn",
                                  "recommender for r 3"};
  std::string script;
  for (const std::string& command : commands) {
    // The order of redirections matters: errors go to the pipe first, then normal output is
    // dropped, so tail sees only the last error line. PIPESTATUS gives the exit code of zolt, not
    // of tail, and needs bash. The echoed command is cut at its first quote, which could end the
    // echoed string early.
    script += "zolt " + command + " 2>&1 > /dev/null | tail -n 1; echo \"= ${PIPESTATUS[0]} " +
              command.substr(0, command.find_first_of("'\"")) + "\"\n";
  }
  std::ofstream(file) << script;
  for (const Change change : kChanges) {
    // Declared before the relay, whose callback refers to it, so that it outlives the relay.
    std::atomic<int> changes = 0;
    const Relay relay(
        geteuid(), address, [] {}, nullptr,
        [&](std::vector<std::byte>& reply) { changes += ChangeTables(reply, change); });
    std::istringstream said(
        Run("export ZOLT_PORT=" + std::to_string(relay.address.port) + "; bash " + file).text);
    std::string line, reason;
    std::size_t count = 0;
    while (std::getline(said, line)) {
      // An error line comes before the status line of its command, so it is kept until that line
      // arrives.
      if (!line.starts_with("= ")) {
        reason = line;
        continue;
      }
      ++count;
      // Parsing stops at the space: "= 1 summary t" gives 1.
      const int exitCode = std::stoi(line.substr(2));
      // A shell reports death by a signal as 128 plus its number, such as 139 for a segmentation
      // fault, so a crash fails here.
      EXPECT_LE(exitCode, 2) << line << '\n' << reason;
      EXPECT_TRUE(exitCode == 0 || !reason.empty()) << line;
      // Messages of containers contain C++ names.
      EXPECT_EQ(reason.find("::"), reason.npos) << line << '\n' << reason;
      // Otherwise a later command that fails silently would pass with this message.
      reason.clear();
    }
    // Fails if the script ended early, which the checks in the loop wouldn't notice.
    EXPECT_EQ(count, std::size(commands));
    EXPECT_GT(changes, static_cast<int>(std::size(commands)));
  }
}

// Indexes in replies: row and column of a cell, and branches of a node.
TEST_F(ClientProgram, ChecksIndexesInReplies) {
  // Three of the six rows have u and three have v, hence the proportion of 0.5 below.
  std::ofstream(file) << "a,b\nx,u\nx,v\ny,u\ny,v\ny,v\nx,u\n";
  ASSERT_EQ(Run("zolt load " + file + " t").exitCode, 0);
  // The crosstab pattern is the rows 0, 0, 1, 1 of four cells, then their columns 0, 1, 0, 1. In
  // the tree pattern, the last two integers are the little-endian halves of the double 0.5, which
  // make the match more specific than 1 and 2 alone.
  const struct {
    std::string command;
    std::vector<std::int32_t> places;
  } cases[] = {{"zolt crosstab t a b", {0, 0, 1, 1, 0, 1, 0, 1}},
               {"zolt tree t a = b --leaf 1", {1, 2, 0, 0x3FE00000}}};  // followed by a proportion of 0.5
  for (const auto& [command, places] : cases) {
    int changes = 0;
    const Relay relay(
        geteuid(), address, [] {}, nullptr,
        [&](std::vector<std::byte>& reply) {
          const auto bytes = std::as_bytes(std::span(places));
          const auto found = std::ranges::search(reply, bytes);
          if (found.empty()) return;
          constexpr std::int32_t kFar = 1 << 28;
          // Overwrites the second integer of the match, a row in the first case and a branch in
          // the second, with 268435456, far outside such small results. The size of the reply
          // stays the same.
          std::memcpy(&found[sizeof kFar], &kFar, sizeof kFar);
          ++changes;
        });
    const Answer answer = Run("ZOLT_PORT=" + std::to_string(relay.address.port) + ' ' + command);
    EXPECT_EQ(answer.text, "The server sent a reply in an unexpected format.\n") << command;
    EXPECT_EQ(answer.exitCode, 1);
    // Exactly one reply matched, so the error above can be put down to the changed index.
    EXPECT_EQ(changes, 1);
  }
}

}  // namespace
}  // namespace zolt
