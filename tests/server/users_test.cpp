// Protection of the users of one machine from each other. These tests need root to act as several users.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <grp.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <poll.h>
#include <pwd.h>
#include <sched.h>
#include <sys/inotify.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <sys/xattr.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <functional>
#include <latch>
#include <map>

#include "actions/files/wire.h"
#include "client/changes.h"
#include "client/columns.h"
#include "client/derived.h"
#include "client/files.h"
#include "client/load.h"
#include "client/recommender.h"
#include "client/rows.h"
#include "request/action_codes.h"
#include "runtime/process/keys.h"
#include "tests/await.h"
#include "tests/relay.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

namespace fs = std::filesystem;

class UsersTest : public ServiceTest {
 protected:
  UsersTest() { fs::create_directories(folder); }
  ~UsersTest() override { fs::remove_all(folder); }

  const fs::path folder = fs::path(testing::TempDir()) / ("users_" + std::to_string(getpid()));
};
INSTANTIATE_TEST_SUITE_P(Processes, UsersTest, testing::Values(1, 3));

// With these keys, the owner of the other server could read the tables of this user.
TEST_P(UsersTest, ServersOfOtherUsersGetNoKeys) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
  const std::string rows = folder / "rows.csv", exported = folder / "rows.zolt";
  std::ofstream(rows) << "user,item,rating\na,b,1\na,c,2\nd,b,3\n";
  (void)LoadCsv(address, rows, "T");
  (void)LoadCsv(address, rows, "MORE");

  using Server = ServerAddress;
  const std::pair<std::string, std::function<void(const Server&)>> queries[] = {
      {"read", [](const Server& server) { (void)AskNumRows(server, {"T"}); }},
      {"load", [&](const Server& server) { (void)LoadCsv(server, rows, "NEW"); }},
      {"change", [](const Server& server) { AskAddColumn(server, "T", U"r", U"r = rating * 2;"); }},
      {"export", [&](const Server& server) { ExportTable(server, "T", {}, exported); }},
      {"import", [&](const Server& server) { ImportTable(server, exported, "OLD"); }},
      {"create a recommender",
       [](const Server& server) {
         MakeRecommender(server, "R", {.user = U"user", .item = U"item", .rating = U"rating"});
       }},
      {"add ratings",
       [](const Server& server) { AddToRecommender(server, "R", RecommenderSource::Ratings, {"MORE"}); }},
      {"rebuild the recommender", [](const Server& server) { RebuildRecommender(server, "R"); }},
      {"drop the recommender", [](const Server& server) { DropRecommender(server, "R"); }},
      {"drop", [](const Server& server) { AskDrop(server, "T"); }},
  };
  const Relay ofOtherUser(kOtherUser, address), ofThisUser(geteuid(), address);
  for (const auto& [name, ask] : queries) {
    try {
      ask(ofOtherUser.address);
      ADD_FAILURE() << name;
    } catch (const std::runtime_error& refusal) {
      EXPECT_THAT(refusal.what(), testing::HasSubstr("requests the key of another server")) << name;
    }
    EXPECT_NO_THROW(ask(ofThisUser.address)) << name;
  }
  EXPECT_THROW(StopServer(ofOtherUser.address), ConnectionLost);
}

// A method that another user has built, here from a part of the ratings, changes no recommendations by
// default.
TEST_P(UsersTest, MethodsOfOtherUsersMustBeNamed) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
  const std::string rows = folder / "ratings.csv";
  std::ofstream(rows) << "user,item,rating\na,b,1\na,c,5\nd,b,3\nd,c,4\nd,e,5\nf,b,1\nf,e,1\nf,g,1\n";
  (void)LoadCsv(address, rows, "T");
  MakeRecommender(address, "R", {.user = U"user", .item = U"item", .rating = U"rating"});
  AddToRecommender(address, "R", RecommenderSource::Ratings, {"T"});
  const auto recommend = [&](const std::string& options = "") {
    const fs::path program = fs::read_symlink("/proc/self/exe").parent_path() / "zolt";
    const std::string line = '"' + program.string() + "\" --port " + std::to_string(address.port) +
                             " recommender for R a --csv " + options;
    FILE* const output = popen(line.c_str(), "r");
    std::string text;
    for (int byte; (byte = std::fgetc(output)) != EOF;) text += static_cast<char>(byte);
    EXPECT_EQ(pclose(output), 0);
    return text;
  };
  const auto build = [&](MethodKind kind, const Text& where = {}, const MethodOptions& options = {}) {
    return StatusOfRequest(
        [&] { (void)BuildMethod(address, "R", UsualRecommendParms(kind), where, options); });
  };
  const std::string before = recommend();
  const Relay tunnel(geteuid(), address);  // of the owner, but others can use it, too
  StartAsUser(kOtherUser, [&] {
    (void)BuildMethod(tunnel.address, "R", UsualRecommendParms(MethodKind::SlopeOne), U"rating = 1");
    (void)AskRecommendations(tunnel.address, "R", UsualRecommendParms(MethodKind::Svd),
                             {.users = {"a"}});  // builds it
  }).join();
  EXPECT_EQ(AskRecommender(address, "R").at(1).Rows(), 2u);
  EXPECT_EQ(recommend(), before);
  EXPECT_NE(recommend("--method slopeone"), before);
  EXPECT_EQ(build(MethodKind::Ensemble), ZOLT_E_RECOM_ENSEMBLE_EMPTY);
  // Ensembles of other clients combine all methods, also when the owner renews them.
  const Relay others = ForOtherClients(address);
  (void)BuildMethod(others.address, "R", UsualRecommendParms(MethodKind::Ensemble));
  (void)AskUpdate(address, {"T"}, U"rating = rating;");
  EXPECT_NO_THROW(RebuildRecommender(address, "R"));
  EXPECT_EQ(AskRecommender(address, "R").at(1).Rows(), 3u);
  EXPECT_TRUE(build(MethodKind::Ensemble, {}, {.members = {"SlopeOne"}}).Ok());
  EXPECT_TRUE(build(MethodKind::SlopeOne).Ok());
  EXPECT_TRUE(build(MethodKind::Ensemble).Ok());
  EXPECT_NE(recommend(), before);
  EXPECT_EQ(recommend(), recommend("--method slopeone"));
  DropRecommender(address, "R");
}

// The server of another user gets keys that were copied for it explicitly: it may be a tunnel to a server
// that this machine doesn't know.
TEST_P(UsersTest, ExplicitlyCopiedKeysAreSent) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
  AddTable("T", {{U"x", {1, 2, 3}}});
  for (const auto& file : fs::directory_iterator("/tmp")) {
    std::error_code gone;  // other servers run, too
    if (file.path().extension() == ".ulbzolt") fs::copy(file.path(), folder, gone);
  }
  const Relay tunnel(kOtherUser, address);
  ServerAddress server = tunnel.address;
  server.keys = folder;
  EXPECT_EQ(AskNumRows(server, {"T"}), 3);
}

// Clients that connect through a tunnel, or can't read the server's folder of keys, don't see the key files
// of their own tables either.
TEST(SharedServer, AcceptsCopiedKeysForTablesOfTheirUser) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
  const fs::path folder = fs::path(testing::TempDir()) / ("hidden_" + std::to_string(getpid())),
                 hidden = folder / "keys", copies = folder / "copies";
  fs::create_directories(hidden);
  fs::permissions(hidden, fs::perms::owner_all);
  {
    const ServerProgram program(1, {"--keys", hidden});
    fs::copy(hidden, copies);
    fs::permissions(copies, fs::perms::all);
    for (const auto& file : fs::directory_iterator(copies)) fs::permissions(file, fs::perms::all);
    ServerAddress server = program.Address();
    server.keys = copies;
    StartAsUser(kOtherUser, [&server] {
      Upload(server, "T", TestRows({{U"x", {1, 2, 3}}}));
      EXPECT_EQ(AskNumRows(server, {"T"}), 3);
      EXPECT_NO_THROW(AskDrop(server, "T"));
    }).join();
  }
  fs::remove_all(folder);
}

// Copies are also used for other servers: the client finds the key files of this machine by itself.
TEST(SharedServer, AcceptsPublicKeysFromClientsWithCopies) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
  const fs::path folder = fs::path(testing::TempDir()) / ("open_" + std::to_string(getpid())),
                 copies = folder / "copies";
  fs::create_directories(copies);
  {
    const ServerProgram program(1, {"--keys", folder, "--access", "600"});
    const auto upload = [&](const std::string& name, unsigned access) {
      const TestRows rows({{U"x", {1, 2, 3}}});
      TableUpload table(
          program.Address(), name, *rows.Layout().Columns(),
          {.recordLength = static_cast<std::int32_t>(rows.Layout().RowLength()), .access = access});
      table.Send(rows.Bytes(0, rows.Count()));
      table.Finish();
    };
    upload("ALL", 0744);
    upload("HERS", 0700);
    ServerAddress server = program.Address();
    server.keys = copies;
    StartAsUser(kOtherUser, [&server] {
      EXPECT_EQ(AskNumRows(server, {"ALL"}), 3);
      EXPECT_EQ(StatusOfRequest([&] { (void)AskNumRows(server, {"HERS"}); }), ZOLT_E_NOT_AUTHORIZED);
      EXPECT_EQ(StatusOfRequest([&] { AskDrop(server, "ALL"); }), ZOLT_E_NOT_AUTHORIZED);
    }).join();
    EXPECT_EQ(AskNumRows(server, {"HERS"}), 3);
  }
  fs::remove_all(folder);
}

// A folder for the key files of a server that sees no files of its remote users. Each of them has a folder of
// copies, and can use those of the keys with the permission `copied`.
struct RemoteUsers {
  explicit RemoteUsers(fs::perms copiedKeys = fs::perms::others_read) : copied(copiedKeys) {
    fs::create_directories(hidden);
    fs::permissions(hidden, fs::perms::owner_all);
  }
  ~RemoteUsers() { fs::remove_all(folder); }
  RemoteUsers(const RemoteUsers&) = delete;
  RemoteUsers& operator=(const RemoteUsers&) = delete;

  void Run(const ServerProgram& program, uid_t user,
           const std::function<void(const ServerAddress&)>& step) const {
    ServerAddress server = program.Address();
    server.keys = folder / std::to_string(user);
    if (!fs::exists(server.keys)) {
      fs::copy(hidden, server.keys);
      EXPECT_EQ(chown(server.keys.c_str(), user, user), 0);
      for (const auto& key : fs::directory_iterator(server.keys)) {
        if ((key.status().permissions() & copied) == fs::perms::none) continue;
        EXPECT_EQ(chown(key.path().c_str(), user, user), 0);
      }
    }
    StartAsUser(user, [&] { step(server); }).join();
  }

  const fs::perms copied;
  const fs::path folder = fs::path(testing::TempDir()) / ("remote_" + std::to_string(getpid())),
                 hidden = folder / "keys";
};

TEST(SharedServer, LetsRemoteUsersStoreTheirKeys) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
  constexpr uid_t kAnna = kOtherUser + 1, kBob = kOtherUser + 2;
  const RemoteUsers users;
  const fs::path &folder = users.folder, &hidden = users.hidden;
  {
    const ServerProgram program(1, {"--keys", hidden, "--access", "666"});
    const auto as = [&](uid_t user, const std::function<void(const ServerAddress&)>& step) {
      users.Run(program, user, step);
    };
    const auto isRefused = [](const std::function<void()>& step) {
      const Status status = StatusOfRequest(step);
      return status == ZOLT_E_NOT_AUTHORIZED || status == ZOLT_E_TABLE_PROTECTION;
    };
    const TestRows rows({{U"x", {1, 2, 3}}});
    as(kAnna, [&](const ServerAddress& server) {
      for (const auto& [name, access] : {std::pair("HERS", 0600u), {"ALL", 0644u}}) {
        TableUpload table(
            server, name, *rows.Layout().Columns(),
            {.recordLength = static_cast<std::int32_t>(rows.Layout().RowLength()), .access = access});
        table.Send(rows.Bytes(0, rows.Count()));
        table.Finish();
        EXPECT_EQ(AskNumRows(server, {name}), 3);
      }
    });
    as(kBob, [&](const ServerAddress& server) {
      EXPECT_EQ(AskNumRows(server, {"ALL"}), 3);
      EXPECT_TRUE(isRefused([&] { (void)AskNumRows(server, {"HERS"}); }));
      for (const std::string table : {"HERS", "ALL"}) EXPECT_TRUE(isRefused([&] { AskDrop(server, table); }));
    });
    as(kAnna, [&](const ServerAddress& server) {  // a refused table leaves no keys behind
      TableSnapshot snapshot;
      ServerAddress command = server;
      command.snapshot = &snapshot;
      const auto countKeys = [&] {
        return std::distance(fs::recursive_directory_iterator(server.keys),
                             fs::recursive_directory_iterator());
      };
      const std::string made = AskDerive(command, {.rows = {"HERS"}, .program = U"y = x;"});
      const auto before = countKeys();
      (void)AskUpdate(server, {"HERS"}, U"x = 2;");
      EXPECT_THROW(AskRename(command, made, "HERS", {.mayReplace = true}), TableChanged);
      EXPECT_EQ(countKeys(), before);
    });
    as(kAnna, [&](const ServerAddress& server) {
      for (const std::string table : {"HERS", "ALL"}) EXPECT_NO_THROW(AskDrop(server, table));
    });
    const auto load = [&](const ServerAddress& server, const std::string& name, unsigned access) {
      return StatusOfRequest([&] {
        const auto length = static_cast<std::int32_t>(rows.Layout().RowLength());
        TableUpload(server, name, *rows.Layout().Columns(), {.recordLength = length, .access = access})
            .Finish();
      });
    };
    // Without a place for its keys, a private table would be accessible to all users, and only the server's
    // user can change others.
    const fs::path anna = folder / std::to_string(kAnna);
    fs::permissions(anna, fs::perms::owner_read | fs::perms::owner_exec);
    as(kAnna, [&](const ServerAddress& readOnly) {
      for (const unsigned access : {0600u, 0640u}) EXPECT_EQ(load(readOnly, "T", access), ZOLT_E_KEY_FILES);
      EXPECT_TRUE(load(readOnly, "T", 0644).Ok());
      int loaded = 0;
      for (const auto& file : fs::directory_iterator(readOnly.keys)) {
        ServerAddress withOneKey = readOnly;
        withOneKey.keys = file.path();
        if (load(withOneKey, "ONE", 0644).Failed()) continue;  // it isn't the key to add tables
        ++loaded;
        EXPECT_EQ(AskNumRows(withOneKey, {"ONE"}), 0);
      }
      EXPECT_EQ(loaded, 1);
    });
    for (const uid_t user : {kAnna, kBob}) {
      as(user, [&](const ServerAddress& server) {
        for (const std::string table : {"T", "ONE"}) {
          EXPECT_EQ(AskNumRows(server, {table}), 0);
          EXPECT_TRUE(isRefused([&] { AskDrop(server, table); }));
        }
      });
    }
    for (const std::string table : {"T", "ONE"}) EXPECT_NO_THROW(AskDrop(program.Address(), table));
    // Copies that were made with the folder for the keys of tables have a place for them there.
    for (const auto& file : fs::directory_iterator(hidden)) {
      if (!file.is_directory()) continue;
      const fs::path ofTables = anna / file.path().filename();
      fs::create_directory(ofTables);
      fs::permissions(ofTables, fs::perms::all);
    }
    as(kAnna, [&](const ServerAddress& server) { EXPECT_TRUE(load(server, "HERS", 0600).Ok()); });
    as(kBob, [&](const ServerAddress& server) {
      EXPECT_TRUE(isRefused([&] { (void)AskNumRows(server, {"HERS"}); }));
    });
    as(kAnna, [&](const ServerAddress& server) { EXPECT_NO_THROW(AskDrop(server, "HERS")); });
  }
}

void UploadFor(const ServerAddress& server, const std::string& name, unsigned access) {
  const TestRows rows({{U"x", {1, 2, 3}}});
  TableUpload table(server, name, *rows.Layout().Columns(),
                    {.recordLength = static_cast<std::int32_t>(rows.Layout().RowLength()), .access = access});
  table.Send(rows.Bytes(0, rows.Count()));
  table.Finish();
}

void JoinTables(const ServerAddress& server, const std::string& facts, const std::string& other,
                unsigned access = 0644) {
  const std::string joined = AskJoin(server, {facts}, {{.table = other, .factKey = U"x"}});
  AskRename(server, joined, "J", {.access = access});
}

Status AppendTo(const ServerAddress& server, const std::string& table, const std::string& more) {
  return StatusOfRequest([&] { (void)AskAppendTables(server, {table}, std::vector{more}); });
}

Status ReplaceFile(const ServerAddress& server, const std::string& table, const std::string& file) {
  return StatusOfRequest([&] { (void)AskSave(server, {table}, {.path = file, .replace = true}); });
}

// The server writes the key files of their tables for them, but the remote users have the keys, too.
TEST(SharedServer, HidesPrivateRowsFromRemoteUsers) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
  constexpr uid_t kAnna = kOtherUser + 1, kBob = kOtherUser + 2;
  const RemoteUsers users;
  fs::create_directories(users.folder / "files");
  {
    const ServerProgram program(
        2, {"--keys", users.hidden, "--access", "666", "--files", users.folder / "files"});
    const ServerAddress& local = program.Address();
    UploadFor(local, "SECRET", 0600);
    (void)AskSave(local, {"SECRET"}, {.path = "secret"});
    users.Run(program, kBob, [&](const ServerAddress& server) { UploadFor(server, "HIS", 0600); });
    users.Run(program, kAnna, [&](const ServerAddress& server) {
      for (const std::string name : {"HERS", "MORE"}) UploadFor(server, name, 0600);
      EXPECT_EQ(ReplaceFile(server, "HERS", "secret"), ZOLT_E_NOT_AUTHORIZED);
      for (int i = 0; i < 2; ++i) EXPECT_EQ(ReplaceFile(server, "HERS", "hers"), Status());
      JoinTables(server, "HERS", "MORE");
      EXPECT_EQ(AskNumRows(server, {"J"}), 3);
      AskDrop(server, "J");
      EXPECT_EQ(AppendTo(server, "HERS", "MORE"), Status());
    });
    EXPECT_EQ(ReplaceFile(local, "SECRET", "hers"), Status());

    const std::pair<std::string, std::string> pairs[] = {
        {"HERS", "SECRET"}, {"SECRET", "HERS"}, {"HERS", "HIS"}};
    for (const auto& [facts, other] : pairs) {
      SCOPED_TRACE(facts + " and " + other);
      JoinTables(local, facts, other);
      EXPECT_GT(AskNumRows(local, {"J"}), 0);
      users.Run(program, kAnna, [](const ServerAddress& server) {
        EXPECT_EQ(StatusOfRequest([&] { (void)AskNumRows(server, {"J"}); }), ZOLT_E_NOT_AUTHORIZED);
      });
      AskDrop(local, "J");
      EXPECT_EQ(AppendTo(local, "HERS", facts == "HERS" ? other : facts), ZOLT_E_NOT_AUTHORIZED);
    }
  }
}

// Remote users who may add tables can read what everybody can who may do that. If only the server's user may,
// they are this user.
TEST(SharedServer, KnowsWhatRemoteUsersCanRead) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
  for (const bool areServersUser : {false, true}) {
    SCOPED_TRACE(areServersUser);
    const RemoteUsers users(areServersUser ? fs::perms::owner_read : fs::perms::group_read);
    fs::create_directories(users.folder / "files");
    const ServerProgram program(2, {"--keys", users.hidden, "--access", areServersUser ? "640" : "660",
                                    "--files", users.folder / "files"});
    const ServerAddress& local = program.Address();
    UploadFor(local, "SHARED", 0640);
    UploadFor(local, "SECRET", 0600);
    (void)AskSave(local, {"SHARED"}, {.path = "shared"});
    const Status expected = areServersUser ? Status() : ZOLT_E_NOT_AUTHORIZED;
    users.Run(program, kOtherUser, [&](const ServerAddress& server) {
      UploadFor(server, "HERS", 0600);
      EXPECT_EQ(AppendTo(server, "HERS", "SHARED"), Status());
      EXPECT_EQ(ReplaceFile(server, "HERS", "shared"), expected);
    });
    EXPECT_EQ(AppendTo(local, "HERS", "SHARED"), Status());
    EXPECT_EQ(AppendTo(local, "HERS", "SECRET"), expected);
  }
}

// Runs a step as a user with these groups. New files belong to the first one.
void AsMember(uid_t user, const std::vector<gid_t>& groups, const std::function<void()>& step) {
  std::jthread([&] {
    ASSERT_EQ(syscall(SYS_setgroups, groups.size(), groups.data()), 0);
    ASSERT_EQ(syscall(SYS_setresgid, -1, groups.front(), -1), 0);
    ASSERT_EQ(syscall(SYS_setresuid, -1, user, -1), 0);
    step();
  }).join();
}

TEST(SharedServer, LetsGroupsShareTheirTables) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
  constexpr uid_t kAnna = kOtherUser + 1, kBob = kOtherUser + 2;
  constexpr gid_t kTeam = 60'010, kOther = 60'011;
  const fs::path folder = fs::path(testing::TempDir()) / ("groups_" + std::to_string(getpid()));
  fs::create_directories(folder / "files");
  fs::permissions(folder, fs::perms::all | fs::perms::sticky_bit);
  {
    const ServerProgram program(2, {"--keys", folder, "--access", "666", "--files", folder / "files"});
    const ServerAddress& server = program.Address();
    const auto canRead = [&] { return StatusOfRequest([&] { (void)AskNumRows(server, {"J"}); }).Ok(); };
    struct Case {
      gid_t his;
      unsigned access;
      bool isShared;
    };
    for (const auto& [his, access, isShared] : {Case{kTeam, 0640, true},
                                                {kTeam, 0660, true},
                                                {kTeam, 0664, true},
                                                {kTeam, 0600, false},
                                                {kOther, 0640, false},
                                                {kOther, 0660, false},
                                                {kOther, 0664, false}}) {
      SCOPED_TRACE(std::to_string(his) + ", " + std::to_string(access));
      AsMember(kAnna, {kTeam}, [&] { UploadFor(server, "HERS", 0640); });
      AsMember(kBob, {his}, [&] { UploadFor(server, "HIS", 0640); });
      AsMember(kAnna, {kTeam, his}, [&] {
        JoinTables(server, "HERS", "HIS", access);
        EXPECT_TRUE(canRead());
      });
      AsMember(kBob, {his}, [&] { EXPECT_EQ(canRead(), isShared); });
      AsMember(kOtherUser, {kOther}, [&] { EXPECT_FALSE(canRead()); });
      AsMember(kAnna, {kTeam, his}, [&] { EXPECT_NO_THROW(AskDrop(server, "J")); });
      AsMember(kAnna, {kTeam, his}, [&] {  // the name may be refused before fewer users get access
        TableSnapshot snapshot;
        ServerAddress command = server;
        command.snapshot = &snapshot;
        const auto replace = [&](const std::function<void()>& before) {
          snapshot = {};
          const std::string joined = AskJoin(command, {"HERS"}, {{.table = "HIS", .factKey = U"x"}});
          before();
          AskRename(command, joined, "HERS", {.access = access, .mayReplace = true});
        };
        EXPECT_THROW(replace([&] { (void)AskUpdate(server, {"HERS"}, U"x = 2;"); }), TableChanged);
        EXPECT_EQ(AskNumRows(server, {"HERS", U"x = 2"}), 3);
        EXPECT_NO_THROW(replace([] {}));
        EXPECT_EQ(AskNumRows(server, {"HERS", U"x = 2"}), 3);
      });
      for (const std::string table : {"HERS", "HIS"}) AskDrop(server, table);
    }

    // She is a member of the team, but her files belong to another group.
    AsMember(kBob, {kTeam}, [&] { UploadFor(server, "HIS", 0660); });
    AsMember(kAnna, {kOther, kTeam}, [&] {
      AskRename(server, AskDerive(server, {.rows = {"HIS"}}), "J", {.access = 0664});
      UploadFor(server, "HERS", 0640);
      const std::vector<std::string> more = {"HIS"};
      EXPECT_EQ(StatusOfRequest([&] { (void)AskAppendTables(server, {"HERS"}, more); }),
                ZOLT_E_NOT_AUTHORIZED);
      EXPECT_THAT([&] { (void)AskAppendTables(server, {"HERS"}, more); },
                  testing::ThrowsMessage<RequestFailed>(testing::HasSubstr("A private table can take")));
      AskRename(server, AskDerive(server, {.rows = {"HERS"}}), "PRIVATE", {.access = 0600});
      EXPECT_EQ(AppendTo(server, "PRIVATE", "HIS"), Status());
    });
    AsMember(kBob, {kTeam}, [&] {
      EXPECT_TRUE(canRead());
      EXPECT_EQ(StatusOfRequest([&] { AskDrop(server, "J"); }), ZOLT_E_NOT_AUTHORIZED);
    });
    AsMember(kAnna, {kOther, kTeam}, [&] {
      EXPECT_EQ(StatusOfRequest([&] { (void)AskUpdate(server, {"J"}, U"x = 2;"); }), Status());
      EXPECT_NO_THROW(AskDrop(server, "J"));
    });

    // All users may change her table until it gets rows that only the team can read. It doesn't give access
    // to the files of their owner.
    AsMember(kBob, {kTeam}, [&] {
      UploadFor(server, "MORE", 0640);
      EXPECT_EQ(ReplaceFile(server, "MORE", "more"), Status());
    });
    AsMember(kAnna, {kTeam}, [&] {
      UploadFor(server, "OPEN", 0666);
      EXPECT_EQ(AppendTo(server, "OPEN", "MORE"), Status());
      EXPECT_EQ(ReplaceFile(server, "OPEN", "more"), ZOLT_E_NOT_AUTHORIZED);
    });
    AsMember(kOtherUser, {kOther},
             [&] { EXPECT_EQ(StatusOfRequest([&] { AskDrop(server, "OPEN"); }), ZOLT_E_NOT_AUTHORIZED); });
    AsMember(kAnna, {kTeam}, [&] { EXPECT_NO_THROW(AskDrop(server, "OPEN")); });

    // The team may change this table, but not find out which rows it has.
    AsMember(kAnna, {kTeam}, [&] {
      UploadFor(server, "CLOSED", 0622);
      EXPECT_EQ(AppendTo(ForOtherClients(server).address, "CLOSED", "MORE"), Status());
    });
    constexpr uid_t kCarl = kBob + 1;
    AsMember(kCarl, {kTeam}, [&] {
      EXPECT_EQ(StatusOfRequest([&] {
                  (void)AskUpdate(server, {"CLOSED", U"x = 1"}, U"x = x;");
                }),
                ZOLT_E_NOT_AUTHORIZED);
    });

    // The same for a recommender.
    AsMember(kAnna, {kTeam},
             [&] { MakeRecommender(server, "R", {.user = U"x", .item = U"x", .rating = U"x"}); });
    for (const auto& file : fs::recursive_directory_iterator(folder)) {
      if (!file.path().filename().string().starts_with("R.")) continue;
      fs::permissions(file, fs::perms::group_read | fs::perms::others_read, fs::perm_options::add);
    }
    AsMember(kAnna, {kTeam}, [&] { AddToRecommender(server, "R", RecommenderSource::Ratings, {"MORE"}); });
    AsMember(kOtherUser, {kOther}, [&] {
      EXPECT_EQ(StatusOfRequest([&] { DropRecommender(server, "R"); }), ZOLT_E_NOT_AUTHORIZED);
    });
    AsMember(kAnna, {kTeam}, [&] { EXPECT_NO_THROW(DropRecommender(server, "R")); });
  }
  fs::remove_all(folder);
}

// They don't become its owners.
TEST(SharedServer, LetsColleaguesRenewRecommenders) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
  constexpr uid_t kAnna = kOtherUser + 1, kBob = kOtherUser + 2;
  constexpr gid_t kTeam = 60'010;
  for (const int processes : {1, 3}) {
    const ServerProgram program(processes, {"--access", "666"});
    const ServerAddress& server = program.Address();
    const auto keyToChange = [&server] {
      QJPLIM_ACTION header = MakeHeader(action::recommender, "R");
      header.subAction = recommender::drop;
      Connection connection(server);
      connection.Write(header);
      connection.Expect();
      return fs::path(connection.Read<Text>(connection.Read<std::int32_t>()));
    };
    AsMember(kAnna, {kTeam}, [&] {
      UploadFor(server, "T", 0664);
      MakeRecommender(server, "R", {.user = U"x", .item = U"x", .rating = U"x"});
      AddToRecommender(server, "R", RecommenderSource::Ratings, {"T"});
    });
    const fs::path key = keyToChange();
    fs::permissions(key, fs::perms::group_read, fs::perm_options::add);
    AsMember(kBob, {kTeam}, [&] {
      // Other clients get the keys. With hers, he could replace her saved files.
      EXPECT_NO_THROW(RebuildRecommender(ForOtherClients(server).address, "R"));
      EXPECT_NO_THROW(RebuildRecommender(server, "R"));
      (void)AskUpdate(server, {"T"}, U"x = x + 1;");
      EXPECT_NO_THROW(RebuildRecommender(server, "R"));
      // She couldn't use it any more.
      AskDrop(server, "T");
      UploadFor(server, "T", 0600);
      EXPECT_EQ(StatusOfRequest([&] { RebuildRecommender(server, "R"); }), ZOLT_E_NOT_AUTHORIZED);
    });
    EXPECT_EQ(keyToChange(), key);
    const auto isHis = [](const fs::directory_entry& file) {
      struct stat found {};
      return file.path().filename().string().starts_with("R.") && stat(file.path().c_str(), &found) == 0 &&
             found.st_uid == kBob;
    };
    EXPECT_EQ(std::count_if(fs::directory_iterator(key.parent_path()), {}, isHis), 1);
    AsMember(kAnna, {kTeam}, [&] { EXPECT_NO_THROW(DropRecommender(server, "R")); });
  }
}

// Runs a step in which the folder optionally has a file system without access control lists. Returns false if
// the system allows no such folder.
bool RunWithFolder(const fs::path& folder, bool hasLists, const std::function<void()>& step) {
  bool isReady = hasLists;
  std::jthread([&] {
    if (!hasLists) {  // only this thread and those that it starts see it
      isReady = unshare(CLONE_NEWNS) == 0 && mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                mount("none", folder.c_str(), "ramfs", 0, nullptr) == 0;
    }
    if (isReady) step();
  }).join();
  return isReady;
}

// A connection of this user, for our own client or for another client program.
Relay ConnectAs(uid_t user, const ServerAddress& server, bool isOther) {
  const auto change = [isOther](QJPLIM_ACTION& header) {
    if (isOther) header.flags2 &= ~flag2::zoltClient;
    return std::string();
  };
  return Relay(
      user, server, [] {}, change);
}

std::vector<fs::path> KeyFilesOf(const std::string& table, const fs::path& folder) {
  std::vector<fs::path> files;
  for (const auto& file : fs::recursive_directory_iterator(folder)) {
    if (file.path().filename().string().starts_with(table + ".")) files.push_back(file);
  }
  std::ranges::sort(files);
  return files;
}

// Anna and Bob are colleagues, Carl is a stranger, and so is Dora, who has no account. Other users can use
// the tunnels of Anna and of the server's user, who then seem to be the client. If Anna connects to a program
// of Carl, it can pass on to her the questions that the server asks him. The server notices this except for
// files of teams, as it doesn't know the groups of his program.
class SavedFilesTest : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(AccessControlLists, SavedFilesTest, testing::Bool());

TEST_P(SavedFilesTest, BelongToTheirUsersAndTeams) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
  const auto find = [](const char* name) {
    const passwd* const account = getpwnam(name);
    return account ? std::pair(account->pw_uid, account->pw_gid) : std::pair(uid_t{0}, gid_t{0});
  };
  const auto [anna, team] = find("sync");
  const auto [bob, teamOfBob] = find("_apt");
  const auto [carl, others] = find("daemon");
  if (anna == 0 || bob == 0 || carl == 0 || team != teamOfBob) {
    GTEST_SKIP() << "This machine lacks some of the usual users.";
  }
  constexpr uid_t kServer = 0, kDora = kOtherUser;

  struct Case {
    uid_t user, connection;  // that of another user is a tunnel
    std::string table;       // to save; empty: loads the file
    std::string file;
    bool isAllowed, isAllowedToOthers;  // to our own client, and to other client programs
    bool needsLists = false;            // other users or programs are recognized only by access control lists
  };
  const Case cases[] = {{anna, anna, "HERS", "hers", true, true},
                        {anna, anna, "HIS", "hers", true, false, true},
                        {anna, anna, "HIS", "ours", true, false},
                        {anna, anna, "OURS", "hers", true, GetParam()},
                        {anna, anna, "HERS", "roots", false, false},
                        {anna, kServer, "HERS", "hers", true, false, true},
                        {anna, carl, "HERS", "hers", false, false},
                        {bob, bob, "HIS", "hers", false, false},
                        {bob, bob, "HIS", "ours", true, true},
                        {bob, bob, "OURS", "hers", false, false},
                        {bob, bob, "OURS", "ours", true, false},
                        {bob, anna, "OURS", "ours", true, false, true},
                        {bob, anna, "OURS", "hers", false, false, true},
                        {carl, carl, "EVIL", "hers", false, false},
                        {carl, anna, "EVIL", "hers", false, false, true},
                        {carl, carl, "PLACED", "hers", false, false},
                        {carl, carl, "LEFT", "hers", false, false},
                        {carl, carl, "LENT", "hers", false, false},
                        {bob, bob, "RATED", "hers", false, false},
                        {carl, carl, "OPEN", "hers", false, false},
                        {carl, carl, "OPEN", "open", true, true},
                        {carl, kServer, "OPEN", "roots", false, false},
                        {kDora, kDora, "FORGED", "ours", false, false, true},
                        {bob, bob, "HIS", "forged", true, true},
                        {carl, carl, "INITIAL", "open", true, true},
                        {carl, carl, "INITIAL", "roots", false, false},
                        {anna, anna, "OURS", "old", true, true, true},
                        {bob, bob, "HIS", "old", false, false},
                        {anna, anna, "HERS", "copied", false, false},
                        {kServer, kServer, "HERS", "hers", true, false},
                        {kServer, kServer, "ROOTS", "hers", true, true},
                        {anna, anna, "", "hers", true, true},
                        {anna, kServer, "", "hers", true, true, true},
                        {anna, carl, "", "hers", false, false},
                        {anna, anna, "", "roots", false, false},
                        {bob, bob, "", "hers", false, false},
                        {bob, bob, "", "ours", true, true},
                        {bob, carl, "", "ours", true, true, true},
                        {carl, carl, "", "ours", false, false},
                        {carl, anna, "", "hers", false, false, true},
                        {carl, carl, "", "open", true, true},
                        {kDora, kDora, "", "ours", false, false},
                        {kServer, kServer, "", "hers", true, true}};

  const fs::path folder = fs::path(testing::TempDir()) / ("saved_" + std::to_string(getpid())),
                 keys = folder / "keys", files = folder / "files", backup = folder / "backup",
                 initial = folder / "initial.csv";
  for (const fs::path& each : {keys, files}) fs::create_directories(each);
  std::ofstream(initial) << "x\n1\n";
  const auto test = [&] {
    fs::permissions(keys, fs::perms::all | fs::perms::sticky_bit);
    const ServerProgram program(3, {"--keys", keys, "--access", "666", "--files", files, "--load", initial});
    const ServerAddress& server = program.Address();
    const std::string nameOfInitial = AskTables(server).at(0).name;
    const auto as = [&](uid_t user, const std::function<void()>& step) {
      const gid_t group = user == anna || user == bob ? team : user == kServer ? 0 : others;
      AsMember(user, {group}, step);
    };
    const auto upload = [&](uid_t user, const std::string& table, unsigned access) {
      as(user, [&] { UploadFor(server, table, access); });
    };
    for (const auto& [table, access] : {std::pair("HERS", 0600u), {"OURS", 0660u}, {"OPEN", 0666u}}) {
      upload(anna, table, access);
    }
    upload(bob, "HIS", 0660);
    upload(carl, "EVIL", 0600);
    upload(kDora, "FORGED", 0600);
    upload(kServer, "ROOTS", 0600);
    for (const auto& [user, table, file] : {std::tuple(anna, "HERS", "hers"),
                                            {anna, "OURS", "ours"},
                                            {anna, "OPEN", "open"},
                                            {anna, "OURS", "old"},
                                            {kServer, "ROOTS", "roots"}}) {
      as(user, [&] { EXPECT_EQ(ReplaceFile(server, table, file), Status()); });
    }
    removexattr((files / "old.ulbhdat").c_str(), "user.zolt.changers");  // as saved by an earlier version
    fs::copy_file(files / "hers.ulbhdat", files / "copied.ulbhdat");     // without its extended attributes

    // Carl moves key files that Anna has stored in a folder of his to the place of his own, of which he has
    // copies. Dora gives hers the group of the team, as all users can in a folder with the setgid bit.
    const fs::path copies = folder / "copies", ofTeam = keys / "team";
    for (const fs::path& each : {copies, ofTeam}) fs::create_directories(each);
    EXPECT_EQ(chown(ofTeam.c_str(), kServer, team), 0);
    fs::permissions(ofTeam, fs::perms::all | fs::perms::set_gid);
    const auto copy = [&](const fs::path& key) {
      fs::copy_file(key, copies / key.filename());
      fs::permissions(copies / key.filename(), fs::perms(0644));
    };
    const auto replaceKeys = [&](uid_t user, const std::string& table) {
      const fs::path own = keys / std::to_string(user);
      fs::create_directories(own);
      EXPECT_EQ(chown(own.c_str(), user, others), 0);
      fs::permissions(own, fs::perms::all | fs::perms::sticky_bit);
      for (const fs::path& key : KeyFilesOf(table, keys)) {
        copy(key);
        if (Readers(key).Owner() != NameOrNumber(user)) continue;
        as(anna, [&] { EXPECT_TRUE(WriteKey({(own / "key").u32string(), 1}, 0, 0700).Ok()); });
        as(user, [&] { fs::rename(own / "key", key); });
      }
    };
    replaceKeys(carl, "EVIL");
    {  // he has already done so while he loaded this table
      const Relay ofHis = ConnectAs(carl, server, false);
      ServerAddress address = ofHis.address;
      address.keys = keys;
      as(anna, [&] { UploadFor(address, "PLACED", 0600); });
    }
    for (const fs::path& key : KeyFilesOf("PLACED", keys)) copy(key);
    // And here he leaves before the server looks at them, the second time through her tunnel.
    const Relay ofHers = ConnectAs(anna, server, false);
    ServerAddress lent = ofHers.address;
    lent.keys = keys;
    for (const auto& [table, address] : {std::pair("LEFT", server), {"LENT", lent}}) {
      std::optional<Connection> connection;
      as(carl, [&] {
        connection.emplace(address);
        WriteLoad(*connection, MakeHeader(action::addTable, table), {.access = 0600});
        connection->Authenticate();
        EXPECT_EQ(ReceiveKeys(*connection, 0600), Status());
      });
      replaceKeys(carl, table);
      const auto signal = [&](int number) {
        for (const pid_t process : program.ProcessIds()) kill(process, number);
      };
      signal(SIGSTOP);
      connection->Write(std::int32_t{0});
      const TestRows rows({{U"x", {1, 2, 3}}});
      DescribeTable(*connection, *rows.Layout().Columns(),
                    {.recordLength = static_cast<std::int32_t>(rows.Layout().RowLength())});
      connection->Write(std::int64_t{0});
      connection->Write(std::int32_t{0});
      connection.reset();
      signal(SIGCONT);
      Await([&] { return std::ranges::count(AskTables(server), table, &TableDescription::name) == 1; });
    }
    // Bob may change a recommender of Anna, so that another program gets its keys.
    std::string rated;
    as(anna, [&] {
      MakeRecommender(server, "R", {.user = U"x", .item = U"x", .rating = U"x"});
      AddToRecommender(server, "R", RecommenderSource::Ratings, {"OURS"});
    });
    for (const fs::path& key : KeyFilesOf("R", keys)) fs::permissions(key, fs::perms(0640));
    as(bob, [&] {
      RebuildRecommender(ForOtherClients(server).address, "R");
      const QJTable answer = AskRecommendations(server, "R", UsualRecommendParms(MethodKind::SlopeOne),
                                                {.users = {"1"}, .asTable = true});
      rated = answer.Columns()[2].TextAt(1);
    });
    replaceKeys(bob, "R");
    for (const fs::path& key : KeyFilesOf("FORGED", keys)) {
      as(kDora, [&] {
        fs::copy_file(key, ofTeam / "key");
        fs::permissions(ofTeam / "key", fs::perms(0640));
        fs::rename(ofTeam / "key", key);
      });
    }
    as(kDora, [&] { EXPECT_EQ(ReplaceFile(server, "FORGED", "forged"), Status()); });
    EXPECT_TRUE(RunCommand("cp -a " + files.string() + " " + backup.string()).hasSucceeded);

    const std::map<std::string, std::string> names{{"INITIAL", nameOfInitial}, {"RATED", rated}};
    for (const auto& [user, connection, table, file, isAllowed, isAllowedToOthers, needsLists] : cases) {
      const bool isTunnel = user != connection;
      if (needsLists && !GetParam()) continue;
      for (const bool isOther : {false, true}) {
        SCOPED_TRACE(std::to_string(user) + " by " + std::to_string(connection) + ": " + table + " as " +
                     file + (isOther ? ", other program" : ""));
        for (const auto& left : fs::directory_iterator(files)) fs::remove(left);  // with its attributes
        EXPECT_TRUE(RunCommand("cp -a " + backup.string() + "/. " + files.string()).hasSucceeded);
        const Relay relay = ConnectAs(connection, server, isOther);
        ServerAddress address = relay.address;
        if (isTunnel) address.keys = keys;
        if (std::ranges::count(std::array{"EVIL", "PLACED", "LEFT", "LENT", "RATED"}, table) > 0) {
          address.keys = copies;
        }
        Status status;
        std::string loaded;
        as(user, [&] {
          status = table.empty()
                       ? StatusOfRequest([&] { loaded = AskLoad(address, file); })
                       : ReplaceFile(address, names.contains(table) ? names.at(table) : table, file);
        });
        EXPECT_EQ(status, (isOther ? isAllowedToOthers : isAllowed) ? Status() : ZOLT_E_NOT_AUTHORIZED);
        if (file == "forged") {  // the file now has rows of the team
          as(kDora, [&] {
            EXPECT_EQ(StatusOfRequest([&] { (void)AskLoad(server, file); }), ZOLT_E_NOT_AUTHORIZED);
          });
        }
        if (loaded.empty()) continue;
        as(kDora, [&] {
          EXPECT_EQ(StatusOfRequest([&] { (void)AskNumRows(server, {loaded}); }).Ok(), file == "open");
        });
        as(user, [&] { EXPECT_EQ(StatusOfRequest([&] { AskDrop(server, loaded); }), Status()); });
      }
    }
    if (!GetParam()) {  // she can't prove that she is the owner, except by tables of her own
      as(anna, [&] {
        const auto save = [&] { (void)AskSave(server, {"HIS"}, {.path = "hers", .replace = true}); };
        EXPECT_THAT(ToUtf8(Failure(save).message),
                    testing::HasSubstr("can replace it with tables of their own"));
      });
    }
    // Other programs also give the third key to all users or to the group, with umask 022, 002 and 027.
    const Relay otherProgram = ConnectAs(anna, server, true);
    for (const unsigned access : {0755, 0775, 0750}) {
      SCOPED_TRACE(access);
      as(anna, [&] {
        UploadFor(otherProgram.address, "T", access);
        const std::string file = "t" + std::to_string(access);
        for (int i = 0; i < 2; ++i) EXPECT_EQ(ReplaceFile(otherProgram.address, "T", file), Status());
        AskDrop(server, "T");
      });
    }
    // The server removes such a key when the request ends, which may be after its answer.
    Await([&] { return KeyFilesOf("USER", keys).empty(); });
  };
  if (!RunWithFolder(keys, GetParam(), test)) GTEST_LOG_(INFO) << "Can't mount a file system.";
  fs::remove_all(folder);
}

// New files in a folder with the setgid bit have the group of the folder, whoever creates them.
TEST(SharedServer, KnowsWhichUsersBelongToTheGroupsOfTheirFiles) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
  const passwd* const stranger = getpwnam("daemon");
  const group* const team = getgrnam("games");
  if (!stranger || !team) GTEST_SKIP() << "This machine lacks some of the usual users.";
  constexpr uid_t kAnna = kOtherUser + 1, kBob = kOtherUser + 2;
  const fs::path folder = fs::path(testing::TempDir()) / ("members_" + std::to_string(getpid())),
                 files = folder / "files", ofTeam = folder / "team";
  for (const fs::path& each : {files, ofTeam}) fs::create_directories(each);
  fs::permissions(folder, fs::perms::all | fs::perms::sticky_bit);
  EXPECT_EQ(chown(ofTeam.c_str(), 0, team->gr_gid), 0);
  fs::permissions(ofTeam, fs::perms::all | fs::perms::set_gid);
  {
    const ServerProgram program(3, {"--keys", folder, "--access", "666", "--files", files});
    const ServerAddress& server = program.Address();
    AsMember(kAnna, {team->gr_gid}, [&] {
      UploadFor(server, "HERS", 0660);
      EXPECT_EQ(ReplaceFile(server, "HERS", "shared"), Status());
    });
    AsMember(kBob, {team->gr_gid}, [&] {
      UploadFor(server, "HIS", 0660);
      EXPECT_EQ(ReplaceFile(server, "HIS", "shared"), Status());
    });
    AsMember(stranger->pw_uid, {stranger->pw_gid}, [&] { UploadFor(server, "EVIL", 0600); });
    std::vector<fs::path> keys;
    for (const auto& key : fs::recursive_directory_iterator(folder)) {
      struct stat found {};
      if (stat(key.path().c_str(), &found) == 0 && found.st_uid == stranger->pw_uid) keys.push_back(key);
    }
    EXPECT_EQ(keys.size(), 3u);
    AsMember(stranger->pw_uid, {stranger->pw_gid}, [&] {
      for (const fs::path& key : keys) {
        fs::copy_file(key, ofTeam / "key");
        fs::permissions(ofTeam / "key", fs::perms(0640));
        fs::rename(ofTeam / "key", key);
      }
      EXPECT_EQ(AskNumRows(server, {"EVIL"}), 3);
      EXPECT_EQ(ReplaceFile(server, "EVIL", "shared"), ZOLT_E_NOT_AUTHORIZED);
    });
    // With these rows, only the team could read his table.
    AsMember(stranger->pw_uid, {stranger->pw_gid}, [&] {
      for (const fs::path& key : keys) fs::permissions(key, fs::perms(0644));
    });
    AsMember(kBob, {team->gr_gid},
             [&] { EXPECT_EQ(AppendTo(server, "EVIL", "HIS"), ZOLT_E_NOT_AUTHORIZED); });
  }
  fs::remove_all(folder);
}

// In a user namespace, all users and groups outside of it have the same numbers.
TEST(SharedServer, ConfusesNoTeamsOutsideOfItsNamespace) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can create files of another user.";
  const fs::path key = fs::path(testing::TempDir()) / ("key_" + std::to_string(getpid()));
  std::ofstream(key).close();
  EXPECT_EQ(chown(key.c_str(), kOtherUser, kOtherUser), 0);
  fs::permissions(key, fs::perms(0640));
  EXPECT_NE(Readers(key).Description(), "");
  const pid_t child = fork();
  if (child == 0) _exit(unshare(CLONE_NEWUSER) == 0 ? !Readers(key).Description().empty() : 2);
  int status = 0;
  waitpid(child, &status, 0);
  fs::remove(key);
  if (WEXITSTATUS(status) == 2) GTEST_SKIP() << "This machine allows no user namespaces.";
  EXPECT_EQ(status, 0);
}

// Sends the request up to the server's first question or its reply.
void AskToReplace(Connection& connection, const Selection& table, const std::string& file) {
  Ask(connection, MakeHeader(action::saveTable, table.table), table);
  QJPLIM_SAVE_PARMS parameters{};
  parameters.fullPath = parameters.replace = true;
  FillField(parameters.path, FromUtf8(file));
  connection.Write(parameters);
  connection.Write(FileKeyHead{});
}

// Like ReplaceFile, but the client doesn't announce that it may replace a file, or is another program.
Status ReplaceUnannounced(const ServerAddress& server, const Selection& table, const std::string& file) {
  return StatusOfRequest([&] {
    Connection connection(server);
    AskToReplace(connection, table, file);
    connection.Expect();
  });
}

// The last question is whether the client belongs to the server's user, who then becomes the file's owner.
TEST(SharedServer, HidesPrivateRowsOfItsUserIfTheClientLeaves) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
  const fs::path folder = fs::path(testing::TempDir()) / ("left_" + std::to_string(getpid())),
                 files = folder / "files";
  fs::create_directories(files);
  fs::permissions(folder, fs::perms::all | fs::perms::sticky_bit);
  {
    const ServerProgram program(2, {"--keys", folder, "--access", "666", "--files", files});
    const ServerAddress& server = program.Address();
    UploadFor(server, "PRIVATE", 0600);
    StartAsUser(kOtherUser, [&] {
      UploadFor(server, "HERS", 0600);
      EXPECT_EQ(ReplaceFile(server, "HERS", "hers"), Status());
    }).join();
    const auto identity = [&] { return OpenFile(files / "hers.ulbhdat").Identity(); };
    const auto before = identity();
    {
      Connection connection(server);
      AskToReplace(connection, {"PRIVATE"}, "hers");
      for (const bool answers : {true, true, false}) {
        EXPECT_EQ(Status(connection.Read<std::uint32_t>()), ZOLT_E_TABLE_RIGHT_WANTED);
        if (answers) connection.AnswerChallenge();
      }
    }
    Await([&] { return identity() != before; });
    StartAsUser(kOtherUser, [&] {
      EXPECT_EQ(StatusOfRequest([&] { (void)AskLoad(server, "hers"); }), ZOLT_E_NOT_AUTHORIZED);
    }).join();
  }
  fs::remove_all(folder);
}

// All users can stop this server, so its key for that doesn't show who a client is.
TEST(SharedServer, KnowsItsUserIfOthersCanStopIt) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
  const fs::path folder = fs::path(testing::TempDir()) / ("stopped_" + std::to_string(getpid())),
                 files = folder / "files";
  fs::create_directories(files);
  fs::permissions(folder, fs::perms::all | fs::perms::sticky_bit);
  {
    const ServerProgram program(3, {"--keys", folder, "--access", "777", "--files", files});
    UploadFor(program.Address(), "PRIVATE", 0600);
    UploadFor(program.Address(), "SHARED", 0664);
    EXPECT_EQ(ReplaceFile(program.Address(), "PRIVATE", "private"), Status());
    EXPECT_EQ(ReplaceFile(program.Address(), "SHARED", "private"), Status());
    const Relay ofServer(geteuid(), program.Address());
    ServerAddress server = ofServer.address;
    server.keys = folder;
    StartAsUser(kOtherUser, [&] {
      UploadFor(program.Address(), "EVIL", 0600);
      EXPECT_EQ(ReplaceFile(server, "EVIL", "private"), ZOLT_E_NOT_AUTHORIZED);
    }).join();
  }
  fs::remove_all(folder);
}

// Renames a table for a client that wants its keys but leaves their files to the server. Stores copies.
void RenameForKeys(const ServerAddress& server, const std::string& temporary, const std::string& name) {
  QJPLIM_ACTION header = MakeHeader(action::promote, temporary);
  std::ranges::copy(name, header.tableName + temporary.size() + 1);
  header.flags2 = 0;
  header.actionCount = 1;
  Connection connection(server);
  connection.Write(header);
  connection.Authenticate();
  connection.Authenticate();  // permission to add tables
  connection.Expect();
  for (int right = 0; right < 3; ++right) {
    const fs::path file(connection.Read<Text>(connection.Read<std::int32_t>()));
    const auto key = connection.Read<std::uint64_t>();
    EXPECT_TRUE(WriteKey({(fs::path(server.keys) / file.filename()).u32string(), key}, right).Ok());
  }
}

// Clients that store no key files leave that to the server, whose user then seems to be the owner.
TEST(SharedServer, ProtectsFilesOfItsUserFromClientsWhoseKeysItStores) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
  const RemoteUsers users;
  fs::create_directories(users.folder / "files");
  {
    const ServerProgram program(
        2, {"--keys", users.hidden, "--access", "666", "--files", users.folder / "files"});
    UploadFor(program.Address(), "SECRET", 0600);
    EXPECT_EQ(ReplaceFile(program.Address(), "SECRET", "secret"), Status());
    const Relay ofServer(geteuid(), program.Address()), ofOthers = ForOtherClients(program.Address());
    users.Run(program, kOtherUser, [&](ServerAddress server) {
      server.port = ofOthers.address.port;
      UploadFor(server, "FROM_OTHERS", 0600);
      server.port = ofServer.address.port;
      UploadFor(server, "FROM_OURS", 0600);
      UploadFor(server, "OPEN", 0644);  // else its keys would protect the other table
      RenameForKeys(server, AskDerive(server, {.rows = {"OPEN"}}), "RENAMED");
      for (const std::string table : {"FROM_OTHERS", "FROM_OURS", "RENAMED"}) {
        SCOPED_TRACE(table);
        EXPECT_EQ(AskNumRows(server, {table}), 3);
        EXPECT_EQ(ReplaceFile(server, table, "secret"), ZOLT_E_NOT_AUTHORIZED);
        for (const bool isOther : {false, true}) {
          EXPECT_EQ(ReplaceUnannounced(server, {.table = table, .asOtherClient = isOther}, "secret"),
                    ZOLT_E_NOT_AUTHORIZED);
        }
      }
    });
  }
}

TEST(SharedServer, AsksForTheKeysOfTheTableThatItSaves) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
  const fs::path folder = fs::path(testing::TempDir()) / ("saved_" + std::to_string(getpid())),
                 files = folder / "files";
  fs::create_directories(files);
  fs::permissions(folder, fs::perms::all | fs::perms::sticky_bit);
  {
    const ServerProgram program(3, {"--keys", folder, "--access", "666", "--files", files});
    const ServerAddress& server = program.Address();
    StartAsUser(kOtherUser, [&] {
      UploadFor(server, "HERS", 0600);
      EXPECT_EQ(ReplaceFile(server, "HERS", "hers"), Status());
      UploadFor(server, "SHARED", 0664);
      Connection connection(server);
      QJPLIM_ACTION header = MakeHeader(action::saveTable, "SHARED");
      header.flags2 |= flag2::multiTable;
      connection.Write(header);
      QJPLIM_MULTITABLE asked{};
      asked.options = asked.kMayReplace;
      connection.Write(asked);
      connection.AnswerChallenge();
      // The server now waits for the third key of this table, which is replaced.
      const TestRows rows({{U"x", {1, 2}}});
      const auto length = static_cast<std::int32_t>(rows.Layout().RowLength());
      TableUpload table(server, "SHARED", *rows.Layout().Columns(),
                        {.recordLength = length, .access = 0664, .mayReplace = true});
      table.Send(rows.Bytes(0, rows.Count()));
      table.Finish();
      connection.Expect();
      QJPLIM_SAVE_PARMS parameters{};
      parameters.fullPath = parameters.replace = true;
      FillField(parameters.path, U"hers");
      connection.Write(parameters);
      connection.Write(FileKeyHead{});
      EXPECT_EQ(StatusOfRequest([&] { connection.Expect(); }), Status());
    }).join();
  }
  fs::remove_all(folder);
}

// She is a member of the server's group, but her files belong to another one, which may change her tables.
TEST(SharedServer, LetsUsersChangeTablesThatTheyLoadFromSavedFiles) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
  constexpr uid_t kAnna = kOtherUser + 1;
  constexpr gid_t kOther = 60'011;
  const fs::path folder = fs::path(testing::TempDir()) / ("loaded_" + std::to_string(getpid())),
                 keys = folder / "keys", files = folder / "files";
  for (const fs::path& each : {keys, files}) fs::create_directories(each);
  fs::permissions(keys, fs::perms::all | fs::perms::sticky_bit);
  {
    const ServerProgram program(2, {"--keys", keys, "--access", "660", "--files", files});
    const ServerAddress& server = program.Address();
    UploadFor(server, "SHARED", 0640);
    (void)AskSave(server, {"SHARED"}, {.path = "shared"});
    for (const unsigned access : {0600, 0644, 0664, 0666}) {
      SCOPED_TRACE(access);
      AsMember(kAnna, {kOther, getegid()}, [&] {
        const std::string loaded = AskLoad(server, "shared.ulbhdat", {}, {.access = access});
        EXPECT_EQ(StatusOfRequest([&] { (void)AskUpdate(server, {loaded}, U"x = 2;"); }), Status());
        EXPECT_EQ(StatusOfRequest([&] { AskDrop(server, loaded); }), Status());
      });
    }
  }
  fs::remove_all(folder);
}

// Gives all new files of a folder an access control list with this entry. Returns whether the file system
// supports it.
bool SetDefaultList(const fs::path& folder, const posix_acl_xattr_entry& entry) {
  constexpr auto kNobody = static_cast<std::uint32_t>(ACL_UNDEFINED_ID);
  struct {
    posix_acl_xattr_header head{POSIX_ACL_XATTR_VERSION};
    posix_acl_xattr_entry entries[5]{{ACL_USER_OBJ, 7, kNobody},
                                     {ACL_GROUP_OBJ, 5, kNobody},
                                     {},
                                     {ACL_MASK, 7, kNobody},
                                     {ACL_OTHER, 5, kNobody}};
  } list;
  list.entries[2] = entry;
  if (entry.e_tag == ACL_USER) std::swap(list.entries[1], list.entries[2]);  // the system expects this order
  return setxattr(folder.c_str(), "system.posix_acl_default", &list, sizeof list, 0) == 0;
}

// All key files then have an access control list, which admits nobody else to those of private tables.
TEST(SharedServer, CopiesPrivateTablesIfTheKeyFolderHasAnAccessControlList) {
  const fs::path folder = fs::path(testing::TempDir()) / ("listed_" + std::to_string(getpid()));
  fs::create_directories(folder);
  if (!SetDefaultList(folder, {ACL_USER, 5, kOtherUser})) {
    GTEST_SKIP() << "The file system has no access control lists.";
  }
  {
    const ServerProgram program(1, {"--keys", folder});
    const ServerAddress& server = program.Address();
    UploadFor(server, "SECRET", 0600);
    EXPECT_NO_THROW(AskRename(server, AskDerive(server, {.rows = {"SECRET"}}), "COPY", {.access = 0644}));
    EXPECT_EQ(AskNumRows(server, {"COPY"}), 3);
  }
  fs::remove_all(folder);
}

// The same list in all key files admits the same users, so a team can use what its members make.
TEST(SharedServer, LetsGroupsShareTheirTablesIfTheKeyFolderHasAnAccessControlList) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
  constexpr uid_t kAnna = kOtherUser + 1, kBob = kOtherUser + 2, kCarl = kOtherUser + 3;
  constexpr gid_t kTeam = 60'010, kOther = 60'011, kHers = 60'012;
  const fs::path folder = fs::path(testing::TempDir()) / ("shared_" + std::to_string(getpid()));
  for (const int processes : {1, 3}) {
    fs::create_directories(folder / "files");
    fs::permissions(folder, fs::perms::all | fs::perms::sticky_bit);
    if (!SetDefaultList(folder, {ACL_GROUP, 7, kTeam})) {
      GTEST_SKIP() << "The file system has no access control lists.";
    }
    const ServerProgram program(processes,
                                {"--keys", folder, "--access", "666", "--files", folder / "files"});
    const ServerAddress& server = program.Address();
    for (const unsigned access : {0660u, 0664u, 0644u, 0640u, 0600u}) {
      SCOPED_TRACE(access);
      const bool mayTeamChange = access & 0020, mayTeamRead = access & 0040, mayAllRead = access & 0004;
      AsMember(kAnna, {kTeam}, [&] { UploadFor(server, "HERS", access); });
      const auto canUse = [&](uid_t user, const std::string& table) {
        const gid_t group = user == kCarl ? kOther : kTeam;
        std::array<bool, 2> can{};  // read and change
        AsMember(user, {group}, [&] {
          can = {StatusOfRequest([&] { (void)AskNumRows(server, {table}); }).Ok(),
                 StatusOfRequest([&] { (void)AskUpdate(server, {table}, U"x = x;"); }).Ok()};
        });
        return can;
      };
      EXPECT_THAT(canUse(kBob, "HERS"), testing::ElementsAre(mayTeamRead, mayTeamChange));
      EXPECT_THAT(canUse(kCarl, "HERS"), testing::ElementsAre(mayAllRead, false));
      if (!mayTeamRead) continue;
      AsMember(kBob, {kTeam}, [&] {
        AskRename(server, AskDerive(server, {.rows = {"HERS"}}), "COPY", {.access = access});
        JoinTables(server, "HERS", "COPY", access);
        UploadFor(server, "MODEL", PermissionsToCopy(server, "HERS", kTeam));
      });
      for (const std::string table : {"COPY", "J"}) {
        EXPECT_THAT(canUse(kAnna, table), testing::ElementsAre(true, mayTeamChange)) << table;
        EXPECT_THAT(canUse(kCarl, table), testing::ElementsAre(mayAllRead, false)) << table;
      }
      EXPECT_TRUE(canUse(kAnna, "MODEL")[0]);
      for (const std::string table : {"COPY", "J", "MODEL"}) {
        AsMember(table == "MODEL" || !mayTeamChange ? kBob : kAnna, {kTeam},
                 [&] { EXPECT_NO_THROW(AskDrop(server, table)); });
      }
      AsMember(kAnna, {kTeam}, [&] { AskDrop(server, "HERS"); });
    }
    if (processes == 1) continue;  // only grids save files
    // Her key files also admit her own group.
    AsMember(kAnna, {kHers, kTeam}, [&] {
      UploadFor(server, "OURS", 0660);
      EXPECT_EQ(ReplaceFile(server, "OURS", "ours"), Status());
    });
    AsMember(kBob, {kTeam}, [&] {
      EXPECT_EQ(ReplaceFile(server, "OURS", "ours"), Status());
      EXPECT_EQ(StatusOfRequest([&] { (void)AskLoad(server, "ours"); }), Status());
    });
    AsMember(kCarl, {kOther}, [&] {
      UploadFor(server, "EVIL", 0660);
      EXPECT_EQ(ReplaceFile(server, "EVIL", "ours"), ZOLT_E_NOT_AUTHORIZED);
    });
  }
  fs::remove_all(folder);
}

// The server of another user could otherwise let a client of root create files such as /etc/nologin.
TEST(SharedServer, LetsClientsCreateOnlyKeyFiles) {
  const fs::path folder = fs::path(testing::TempDir()) / ("chosen_" + std::to_string(getpid())),
                 rows = folder / "rows.csv";
  fs::create_directories(folder);
  std::ofstream(rows) << "x\n1\n";
  {
    const ServerProgram program(1, {"--keys", folder});
    const auto bytesOf = [](TextView text) { return std::as_bytes(std::span(text)); };
    const auto changeEndings = [&](std::vector<std::byte>& reply) {
      const auto ending = bytesOf(U".ulbzolt");
      auto at = std::ranges::search(reply, bytesOf(U"/CHOSEN.")).begin();
      while ((at = std::search(at, reply.end(), ending.begin(), ending.end())) != reply.end()) {
        std::ranges::copy(bytesOf(U".profile"), at);
      }
    };
    const Relay dishonest(
        geteuid(), program.Address(), [] {}, nullptr, changeEndings);
    EXPECT_EQ(StatusOfRequest([&] { (void)LoadCsv(dishonest.address, rows, "CHOSEN"); }), ZOLT_E_KEY_FILES);
    const auto isOther = [](const fs::directory_entry& file) {
      return file.path().extension() == ".profile";
    };
    EXPECT_EQ(std::count_if(fs::recursive_directory_iterator(folder), {}, isOther), 0);
  }
  fs::remove_all(folder);
}

// Another user who watches a folder, and all folders that appear there, to create files before their owners
// do.
class FileRace {
 public:
  explicit FileRace(const fs::path& folder) {
    user = StartAsUser(kOtherUser, [this, folder] { Run(folder); });
    isWatching.wait();
  }
  ~FileRace() {
    isOver = true;
    user.join();
  }
  FileRace(const FileRace&) = delete;
  FileRace& operator=(const FileRace&) = delete;

 private:
  void Run(const fs::path& folder) {
    const Descriptor events(inotify_init1(IN_CLOEXEC));
    std::map<int, fs::path> watched;
    const auto watch = [&](const fs::path& path) {
      const int number = inotify_add_watch(events.Number(), path.c_str(), IN_CREATE | IN_DELETE | IN_ONLYDIR);
      if (number >= 0) watched[number] = path;
    };
    watch(folder);
    isWatching.count_down();
    alignas(inotify_event) std::array<char, 4096> buffer;
    for (pollfd ready{events.Number(), POLLIN, 0}; !isOver;) {
      if (poll(&ready, 1, 10) <= 0) continue;
      const ssize_t bytes = read(events.Number(), buffer.data(), buffer.size());
      for (ssize_t at = 0; at < bytes;) {
        const auto& event = *reinterpret_cast<const inotify_event*>(&buffer[static_cast<std::size_t>(at)]);
        at += static_cast<ssize_t>(sizeof event + event.len);
        if (event.len == 0) continue;
        const fs::path path = watched[event.wd] / event.name;
        watch(path);
        if (!path.string().ends_with(".ulbzolt")) continue;  // created by this user
        for (const char* ending : {"", ".new", ".log"}) {
          const Descriptor made(open((path.string() + ending).c_str(), O_WRONLY | O_CREAT | O_EXCL, 0644));
        }
      }
    }
  }

  std::latch isWatching{1};
  std::atomic<bool> isOver = false;
  std::jthread user;
};

TEST(SharedServer, LetsNoOtherUserCreateItsFilesFirst) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
  constexpr uid_t kAnna = kOtherUser + 1;
  const fs::path folder = fs::path(testing::TempDir()) / ("race_" + std::to_string(getpid())),
                 keys = folder / "keys", copies = folder / "copies";
  for (const int processes : {1, 3}) {
    fs::create_directories(keys);
    fs::permissions(keys, fs::perms::all | fs::perms::sticky_bit);
    fs::create_directories(copies);
    const FileRace otherUser(keys);
    setenv("ZOLT_LOG_DIR", keys.c_str(), true);
    const ServerProgram program(processes, {"--keys", keys, "--access", "666"});
    unsetenv("ZOLT_LOG_DIR");
    const auto isOfServer = [](const fs::directory_entry& file) {
      struct stat found {};
      return file.is_regular_file() && stat(file.path().c_str(), &found) == 0 && found.st_uid == geteuid();
    };
    for (const auto& file : fs::directory_iterator(keys)) {
      if (isOfServer(file) && file.path().extension() == ".ulbzolt") fs::copy(file, copies);
    }
    std::vector<std::string> tables;
    for (int i = 0; i < 10; ++i) tables.push_back("T" + std::to_string(i));
    StartAsUser(kAnna, [&] {
      const TestRows rows({{U"x", {1, 2, 3}}});
      const auto length = static_cast<std::int32_t>(rows.Layout().RowLength());
      for (std::string& name : tables) {
        EXPECT_NO_THROW(TableUpload(program.Address(), name, *rows.Layout().Columns(),
                                    {.recordLength = length, .access = 0600})
                            .Finish());
        EXPECT_NO_THROW(AskRename(program.Address(), name, name + "B", {.access = 0600}));
        name += 'B';
      }
    }).join();
    ServerAddress server = program.Address();
    server.keys = copies;
    StartAsUser(kOtherUser, [&] {
      for (const std::string& name : tables) {
        EXPECT_EQ(StatusOfRequest([&] { (void)AskNumRows(server, {name}); }), ZOLT_E_NOT_AUTHORIZED);
        EXPECT_EQ(StatusOfRequest([&] { AskDrop(server, name); }), ZOLT_E_NOT_AUTHORIZED);
      }
    }).join();
    const auto isLog = [&](const fs::directory_entry& file) {
      return isOfServer(file) && file.path().extension() == ".log" && file.file_size() > 0;
    };
    EXPECT_EQ(std::count_if(fs::directory_iterator(keys), {}, isLog), 1);
  }
  fs::remove_all(folder);
}

// The option --access determines which users may change the tables, not the permissions of the files from
// which they are loaded.
TEST(SharedServer, ProtectsInitialTablesByItsWritePermissions) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
  const fs::path folder = fs::path(testing::TempDir()) / ("begun_" + std::to_string(getpid())),
                 csv = folder / "text.csv", saved = folder / "saved.zolt";
  fs::create_directories(folder);
  std::ofstream(csv) << "x\n1\n2\n";
  {
    const ServerProgram program;
    (void)LoadCsv(program.Address(), csv, "T");
    ExportTable(program.Address(), "T", {}, saved);
  }
  for (const std::string access : {"644", "666"}) {
    const ServerProgram program(1, {"--access", access, "--load", csv, "--load", saved});
    const std::vector<TableDescription> tables = AskTables(program.Address());
    EXPECT_EQ(tables.size(), 2u);
    StartAsUser(kOtherUser, [&] {
      for (const TableDescription& table : tables) {
        EXPECT_EQ(AskNumRows(program.Address(), {table.name}), 2);
        const bool isDropped = StatusOfRequest([&] { AskDrop(program.Address(), table.name); }).Ok();
        EXPECT_EQ(isDropped, access == "666") << table.name;
      }
    }).join();
  }
  fs::remove_all(folder);
}

// A service runs as a user of its own. Its tables belong to the users that load them, and others may read
// them, too.
TEST(SharedServer, ServesAllUsersByDefault) {
  constexpr uid_t kAnna = kOtherUser + 1, kBob = kOtherUser + 2;
  if (geteuid() != 0) GTEST_SKIP() << "Only root can act as another user.";
  const fs::path programs = fs::read_symlink("/proc/self/exe").parent_path();
  const fs::path keys = fs::path(testing::TempDir()) / ("keys_" + std::to_string(getpid()));
  fs::create_directories(keys);
  fs::permissions(keys, fs::perms::all | fs::perms::sticky_bit);
  const auto as = [](uid_t user, const std::string& words) {
    const std::string number = std::to_string(user);
    return "setpriv --reuid " + number + " --regid " + number + " --clear-groups sh -c '" + words + " 2>&1'";
  };
  if (std::system(as(kAnna, "test -x \"" + (programs / "zolt").string() + '"').c_str()) != 0) {
    GTEST_SKIP() << "Other users have no access to the programs of this build.";
  }
  const fs::path files = keys / "files";
  const fs::path folder = keys / "hers";
  for (const fs::path& each : {files, folder}) {
    fs::create_directories(each);
    fs::permissions(each, fs::perms::all);
  }
  const std::string rows = keys / "rows.csv";
  std::ofstream(rows) << "a\n1\n2\n";

  for (const int processes : {1, 3}) {
    std::string start;
    for (const std::string& word : CommandLine(processes, "zoltserver")) start += '"' + word + "\" ";
    start += "--port 0 --memory 100 --threads 2 --log none --access 766 --keys " + keys.string();
    if (processes > 1) start += " --files " + files.string();
    FILE* const server = popen(as(kOtherUser, "exec " + start).c_str(), "r");
    int port = 0;
    ASSERT_EQ(std::fscanf(server, "port %d", &port), 1);
    const auto ask = [&](uid_t user, const std::string& query, const std::string& before = "") {
      const std::string line =
          before + '"' + (programs / "zolt").string() + "\" --port " + std::to_string(port) + " ";
      FILE* const output = popen(as(user, line + query).c_str(), "r");
      std::string said;
      for (int character; (character = std::fgetc(output)) != EOF;) said += static_cast<char>(character);
      return pclose(output) == 0 ? "" : said;
    };
    EXPECT_EQ(ask(kAnna, "load " + rows + " hers", "umask 077; "), "");
    EXPECT_EQ(ask(kAnna, "load " + rows + " all"), "");
    EXPECT_EQ(ask(kAnna, "summary hers"), "");
    EXPECT_EQ(ask(kBob, "summary all"), "");
    EXPECT_EQ(ask(0, "summary hers"), "");
    EXPECT_THAT(ask(kBob, "summary hers"), testing::HasSubstr("Permission denied"));
    // The server's own folder is never outdated.
    for (const auto& [folderOfKeys, isOld] : {std::pair(keys, false), {files, true}}) {
      const std::string refusal = ask(kBob, "summary hers --keys " + folderOfKeys.string());
      EXPECT_THAT(refusal, testing::HasSubstr("Permission denied"));
      EXPECT_EQ(refusal.find("must be copied again") != refusal.npos, isOld) << refusal;
    }
    EXPECT_EQ(ask(kAnna, "copy all --by a --into parts"), "");
    EXPECT_EQ(ask(kAnna, "summary parts"), "");
    EXPECT_EQ(ask(kBob, "summary parts"), "");
    EXPECT_THAT(ask(kBob, "drop parts"), testing::HasSubstr("Permission denied"));
    EXPECT_EQ(ask(kAnna, "drop parts"), "");
    EXPECT_EQ(ask(kAnna, "copy hers --by a --into more"), "");
    EXPECT_EQ(ask(kAnna, "summary more"), "");
    EXPECT_THAT(ask(kBob, "summary more"), testing::HasSubstr("Permission denied"));
    EXPECT_THAT(ask(kBob, "drop more"), testing::HasSubstr("Permission denied"));
    EXPECT_EQ(ask(kAnna, "drop more"), "");
    // The key files of a table are removed after the last request that uses it.
    const auto countKeys = [&] {
      const auto isOfTable = [](const fs::directory_entry& file) {
        return file.path().filename().string().starts_with("MADE.");
      };
      return std::count_if(fs::recursive_directory_iterator(keys), {}, isOfTable);
    };
    EXPECT_EQ(ask(kAnna, "copy all --into made"), "");
    EXPECT_EQ(ask(kAnna, "load " + rows + " made --replace"), "");
    EXPECT_EQ(ask(kAnna, "derive made \"b = a\" --into made --replace"), "");
    Await([&] { return countKeys() == 3; });
    {
      Connection reader({.port = static_cast<std::uint16_t>(port)});
      reader.Write(MakeHeader(action::numRows, "made"));
      reader.Expect();
      const Text store = reader.Read<Text>(reader.Read<std::int32_t>());
      EXPECT_EQ(ask(kAnna, "drop made"), "");
      EXPECT_NE(getKeyFromStore(store), ProtectionEntry::kNoKey);
    }
    Await([&] { return countKeys() == 0; });
    for (const std::string table : {"hers", "all"}) {
      const bool isPrivate = table == "hers";
      for (const std::string ending : {".zolt", ".csv"}) {
        const fs::path copy = folder / (table + ending);
        EXPECT_EQ(ask(kAnna, "save " + table + " " + copy.string()), "");
        EXPECT_EQ(fs::status(copy).permissions(), fs::perms(isPrivate ? 0600 : 0644));
        if (ending == ".zolt") {
          EXPECT_EQ(ask(kAnna, "load " + copy.string() + " again"), "");
          EXPECT_EQ(ask(kBob, "summary again") == "", !isPrivate);
          EXPECT_EQ(ask(kAnna, "drop again"), "");
        }
        fs::remove(copy);
      }
      if (processes == 1) continue;  // a single process saves no tables
      EXPECT_EQ(ask(kAnna, "save " + table + " " + table + " --on-server"), "");
      if (isPrivate) {
        // "another user", or which one if the system hasn't told where Bob's connection comes from
        EXPECT_THAT(ask(kBob, "load hers.ulbhdat"), testing::HasSubstr("the saved table belongs to "));
      }
      EXPECT_EQ(ask(kAnna, "load " + table + ".ulbhdat"), "");
      const std::string loaded = "HADOOP." + table;
      EXPECT_EQ(ask(kAnna, "summary " + loaded), "");
      EXPECT_EQ(ask(kBob, "summary " + loaded) == "", !isPrivate);
      EXPECT_THAT(ask(kBob, "drop " + loaded), testing::HasSubstr("Permission denied"));
      // All name the same file.
      for (const std::string& words : {loaded + " " + table, loaded, table}) {
        EXPECT_THAT(ask(kAnna, "save " + words + " --on-server"),
                    testing::HasSubstr("Use --replace to overwrite it."));
      }
      EXPECT_EQ(ask(kAnna, "save " + loaded + " " + table + " --on-server --replace"), "");
      EXPECT_NE(ask(kBob, "save all " + table + " --on-server --replace"), "");
      EXPECT_THAT(ask(kAnna, "save all ../all --on-server --replace"),
                  testing::StartsWith("The server can't write ../all: another client may be saving it"));
      EXPECT_EQ(ask(kAnna, "drop " + loaded), "");
    }
    EXPECT_EQ(ask(0, "stop"), "");
    EXPECT_EQ(pclose(server), 0);
  }
  fs::remove_all(keys);
}

}  // namespace
}  // namespace zolt
