// Fixture that sends the smallest request of every action that reads a table.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <span>
#include <string>
#include <vector>

#include "actions/files/wire.h"
#include "client/tables.h"
#include "request/flags.h"
#include "request/wire.h"
#include "tests/server/grid_fixture.h"
#include "tests/server/smallest_requests.h"

namespace zolt {

// Sorted, so that the order doesn't depend on the linker.
inline const std::vector<SmallestRequest>& AllSmallestRequests() {
  static const std::vector<SmallestRequest> all = [] {
    std::vector<SmallestRequest> sorted = SmallestRequests::Known();
    std::ranges::sort(sorted, {}, &SmallestRequest::action);
    return sorted;
  }();
  return all;
}

// Whether two replies are equal, except for the last digits of aligned numbers.
inline bool IsSame(const std::string& a, const std::string& b) {
  if (a.size() != b.size()) return false;
  const auto isNear = [&](std::size_t place) {
    double x, y;
    std::memcpy(&x, a.data() + place, sizeof x);
    std::memcpy(&y, b.data() + place, sizeof y);
    return std::abs(x - y) <= 1e-12 * std::max(std::abs(x), 1.0) &&
           std::max(std::abs(x), std::abs(y)) > 1e-30;
  };
  for (std::size_t i = 0; i < a.size(); ++i) {
    if (a[i] == b[i]) continue;
    constexpr std::size_t kWord = 4;
    std::size_t number = i < sizeof(double) ? 0 : (i - sizeof(double)) / kWord * kWord + kWord;
    while (number <= i && (number + sizeof(double) > a.size() || !isNear(number))) number += kWord;
    if (number > i) return false;
    i = number + sizeof(double) - 1;
  }
  return true;
}

// Starts a server or grid; the parameter is the number of processes.
class EveryActionFixture : public GridTest, public testing::WithParamInterface<int> {
 protected:
  static constexpr std::uint64_t kSigningKey = 4711;

  explicit EveryActionFixture(int threads = 2) {
    std::filesystem::create_directories(folder);
    EXPECT_TRUE(host->SetNamedValue(U"OSENV.QJMPI_MAPRHDFSPREFIX", FromAscii(folder)).Ok());
    const auto programs = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    const Text modules = (programs.parent_path() / "modules").u32string();
    EXPECT_TRUE(host->SetNamedValue(U"OSENV.ZOLT_MODULES", modules).Ok());
    EXPECT_TRUE(host->SetNamedValue(U"OSENV.ZOLT_FORCE_FAILURE", FromAscii(toFail)).Ok());
    Start({.threads = threads, .signingKey = kSigningKey, .memoryPercent = 100}, GetParam() - 1);
  }

  ~EveryActionFixture() override { std::filesystem::remove_all(folder); }

  // How a request selects rows of table T: flags of its header, and the data that follow it.
  struct RequestForm {
    std::uint32_t flags = 0, flags2 = 0;
    std::int32_t whereLength = 0;
    std::function<std::string(std::int32_t action)> body = [](std::int32_t) { return std::string(); };
  };
  static QJPLIM_ACTION HeaderFor(std::int32_t action, const RequestForm& form) {
    QJPLIM_ACTION header = MakeHeader(action, "T");
    header.flags |= form.flags;
    header.flags2 |= form.flags2;
    header.whereLength = form.whereLength;
    const bool isAboutAll = action == action::columnInfo || action == action::classLevels;
    FillField(header.firstColumn, isAboutAll ? U"" : U"x");
    FillField(header.secondColumn, U"y");
    if (action == action::exportTable) header.subAction = transfer::known;
    return header;
  }

  std::string Ask(const SmallestRequest& query, const RequestForm& form) {
    return AskServer(HeaderFor(query.action, form), form.body(query.action), query.parameters);
  }

  // Returns the reply, without the exchange that authenticates the client, and the contents of a created
  // file, or the reason for a failure.
  std::string AskServer(const QJPLIM_ACTION& header, const std::string& body, const std::string& parameters) {
    Connection connection(address);
    connection.Write(header);
    connection.Write(std::as_bytes(std::span(body)));
    std::string answer;
    try {
      connection.Authenticate();
      connection.Write(std::as_bytes(std::span(parameters)));
      ReadReply(connection, header.action, answer);
    } catch (const RequestFailed& failure) {
      return "refused: " + std::to_string(failure.reply.status.Code()) + ToUtf8(failure.reply.message);
    } catch (const ConnectionLost&) {
      if (header.action != action::saveTable) return answer;
      std::ifstream file(folder + "/t.ulbhdat", std::ios::binary);
      return answer.append(std::istreambuf_iterator<char>(file), {});
    }
  }

  const std::string folder = testing::TempDir() + "every_action_" + std::to_string(getpid());
  const std::string toFail = folder + "/failure";  // if the file exists, it names the process that is to fail
};

}  // namespace zolt
