// A grid on two machines, each with its own network, host name and shared memory. They are namespaces of this
// machine, which only root may create.
#include <gmock/gmock.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "host/api/files.h"
#include "host/api/folder.h"
#include "tests/await.h"
#include "tests/mpiexec.h"
#include "tests/relay.h"

namespace zolt {
namespace {

namespace fs = std::filesystem;

// Exists as long as this object or the test process.
class Machine {
 public:
  // Each machine sees files of its own in the folder `own`.
  Machine(const std::string& name, const fs::path& hosts, const fs::path& own) {
    int ready[2];
    EXPECT_EQ(pipe(ready), 0);
    process = fork();
    if (process == 0) {
      prctl(PR_SET_PDEATHSIG, SIGKILL);
      const bool isMade = unshare(CLONE_NEWNET | CLONE_NEWUTS | CLONE_NEWNS | CLONE_NEWIPC) == 0 &&
                          sethostname(name.data(), name.size()) == 0 &&
                          mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                          mount("none", "/dev/shm", "tmpfs", 0, nullptr) == 0 &&
                          mount("none", own.c_str(), "tmpfs", 0, nullptr) == 0 &&
                          mount(hosts.c_str(), "/etc/hosts", nullptr, MS_BIND, nullptr) == 0 &&
                          std::system("ip link set lo up") == 0;
      (void)!write(ready[1], &isMade, isMade ? 1 : 0);
      close(ready[1]);
      if (!isMade) _exit(1);
      for (;;) pause();
    }
    close(ready[1]);
    char word;
    isThere = read(ready[0], &word, 1) == 1;
    close(ready[0]);
  }
  ~Machine() {
    for (const std::string& each : Processes()) kill(std::stoi(each), SIGKILL);
    waitpid(process, nullptr, 0);
  }
  Machine(const Machine&) = delete;
  Machine& operator=(const Machine&) = delete;

  bool IsThere() const { return isThere; }
  std::string Number() const { return std::to_string(process); }
  std::string Enter() const { return "nsenter -t " + Number() + " -n -u -m -i "; }
  fs::path Root() const { return "/proc/" + Number() + "/root"; }

  // The processes of this machine, including its init process.
  std::vector<std::string> Processes() const {
    std::vector<std::string> found;
    std::error_code gone;
    const fs::path network = fs::read_symlink("/proc/" + Number() + "/ns/net", gone);
    for (const auto& entry : fs::directory_iterator("/proc")) {
      const std::string name = entry.path().filename();
      const bool isProcess = name.find_first_not_of("0123456789") == name.npos;
      if (isProcess && fs::read_symlink(entry.path() / "ns/net", gone) == network && !gone) {
        found.push_back(name);
      }
    }
    return found;
  }

 private:
  pid_t process;
  bool isThere = false;
};

class MachinesSlow : public testing::Test {
 protected:
  void SetUp() override {
    fs::create_directories(own);
    std::ofstream(folder / "hosts") << "127.0.0.1 localhost\n10.77.0.1 alpha\n10.77.0.2 beta\n";
    alpha = std::make_unique<Machine>("alpha", folder / "hosts", own);
    beta = std::make_unique<Machine>("beta", folder / "hosts", own);
    const std::string join =
        "ip link add eth0 netns " + alpha->Number() + " type veth peer name eth0 netns " + beta->Number();
    if (!alpha->IsThere() || !beta->IsThere() || !RunCommand(join).hasSucceeded) {
      GTEST_SKIP() << "Only root can simulate several machines.";
    }
    int last = 1;
    for (const Machine* const machine : {alpha.get(), beta.get()}) {
      const std::string address = "10.77.0." + std::to_string(last++) + "/24";
      EXPECT_TRUE(RunCommand(machine->Enter() + "ip addr add " + address + " dev eth0").hasSucceeded);
      EXPECT_TRUE(RunCommand(machine->Enter() + "ip link set eth0 up").hasSucceeded);
    }
    // Stands for ssh: the first argument names the machine.
    std::ofstream(folder / "shell") << "#!/bin/sh\n[ $1 = beta ] && on=" << beta->Number()
                                    << " || on=" << alpha->Number()
                                    << "\nshift\nexec nsenter -t $on -n -u -m -i sh -c \"$*\"\n";
    fs::permissions(folder / "shell", fs::perms::owner_all);
    std::ofstream(folder / "rows.csv") << "name,x\na,1\nb,2\na,3\nc,4\nb,5\n";
  }
  void TearDown() override {
    alpha.reset();
    beta.reset();
    fs::remove_all(folder);
  }

  std::string OnGrid(const Machine& from, const std::string& machines, const std::string& program) const {
    return from.Enter() +
           "env OMPI_ALLOW_RUN_AS_ROOT=1 OMPI_ALLOW_RUN_AS_ROOT_CONFIRM=1 mpiexec "
           "--mca ess_hnp_forward_signals none --mca plm_rsh_agent " +
           (folder / "shell").string() + " --oversubscribe --host " + machines + " " +
           Quoted(programs / program) + " ";
  }
  void Start(const std::string& options = "") {
    server = popen((OnGrid(*alpha, "alpha,beta,beta", "zoltserver") +
                    "--port 0 --memory 100 --log none --keys " + own.string() + options + " 2>&1")
                       .c_str(),
                   "r");
    ASSERT_EQ(std::fscanf(server, "port %d", &port), 1);
  }
  // Ends the server and returns what it has printed.
  std::string End() {
    std::string output;
    for (int character; (character = std::fgetc(server)) != EOF;) output += static_cast<char>(character);
    (void)pclose(server);
    return output;
  }
  // Starts a server that can save tables, or skips the test.
  void StartForAllUsers() {
    fs::create_directory(folder / "files");
    Start(" --access 666 --files " + (folder / "files").string());
    if (AskAs(kAnna, *alpha, "077", "help").hasSucceeded) return;
    EXPECT_TRUE(Ask(*alpha, "stop").hasSucceeded);
    (void)End();
    GTEST_SKIP() << "Other users have no access to the programs of this build.";
  }
  ProgramResult Ask(const Machine& from, const std::string& query) const {
    return RunCommand(from.Enter() + Quoted(programs / "zolt") + " --host alpha --port " +
                      std::to_string(port) + " " + query);
  }
  static gid_t GroupOf(uid_t user) { return user == kCarl ? kOther : kTeam; }
  // The same as another user, with this umask, and optionally through a tunnel.
  ProgramResult AskAs(uid_t user, const Machine& from, const std::string& mask, const std::string& query,
                      const Relay* tunnel = nullptr) const {
    const std::string number = std::to_string(user), copies = own / number;
    const std::string place = tunnel ? " --port " + std::to_string(tunnel->address.port)
                                     : " --host alpha --port " + std::to_string(port);
    return RunCommand(from.Enter() + "setpriv --reuid " + number + " --regid " +
                      std::to_string(GroupOf(user)) + " --clear-groups sh -c 'umask " + mask +
                      "; exec \"$0\" \"$@\"' " + Quoted(programs / "zolt") + place +
                      (&from == beta.get() ? " --keys " + copies : "") + " " + query);
  }
  // Runs a step in the network of a machine.
  static void In(const Machine& machine, const std::function<void()>& step) {
    std::jthread([&] {
      EnterNetwork(machine);
      step();
    }).join();
  }
  static void EnterNetwork(const Machine& machine) {
    const Descriptor network = OpenFile("/proc/" + machine.Number() + "/ns/net");
    EXPECT_EQ(setns(network.Number(), CLONE_NEWNET), 0);
  }
  // Forwards a port of beta to the server, like the ssh -L of this user.
  std::unique_ptr<Relay> MakeTunnel(uid_t user) const {
    std::unique_ptr<Relay> tunnel;
    const auto connectAsUser = [this, user, isThere = false]() mutable {
      if (std::exchange(isThere, true)) return;
      EnterNetwork(*alpha);
      EXPECT_EQ(syscall(SYS_setresuid, -1, user, -1), 0);
    };
    In(*beta, [&] {
      tunnel =
          std::make_unique<Relay>(0, ServerAddress{.port = static_cast<std::uint16_t>(port)}, connectAsUser);
    });
    return tunnel;
  }
  // Copies the key files that a user can read from alpha to beta.
  void CopyKeysFor(uid_t user) const {
    const fs::path copies = OwnOf(*beta) / std::to_string(user);
    fs::create_directory(copies);
    EXPECT_EQ(chown(copies.c_str(), user, GroupOf(user)), 0);
    for (const auto& file : fs::recursive_directory_iterator(OwnOf(*alpha))) {
      const fs::path copy = copies / file.path().lexically_relative(OwnOf(*alpha));
      struct stat found {};
      EXPECT_EQ(stat(file.path().c_str(), &found), 0);
      const bool isReadable = found.st_uid == user || found.st_mode & S_IROTH ||
                              (found.st_gid == GroupOf(user) && found.st_mode & S_IRGRP);
      if (!file.is_directory() && !isReadable) continue;
      file.is_directory() ? (void)fs::create_directory(copy) : (void)fs::copy_file(file.path(), copy);
      EXPECT_EQ(chown(copy.c_str(), user, GroupOf(user)), 0);
    }
  }
  static std::string Quoted(const fs::path& path) { return "'" + path.string() + "'"; }
  fs::path OwnOf(const Machine& machine) const { return machine.Root() / own.relative_path(); }
  void ExpectNoFilesLeft(const Machine& machine) const {
    Await([&] { return machine.Processes().size() == 1; });
    // One small file per user may remain where processes were killed: the next ones use it again.
    for (const auto& file : fs::directory_iterator(machine.Root() / "dev/shm"))
      EXPECT_THAT(file.path().filename().string(), testing::StartsWith("zolt_grants_"));
    EXPECT_TRUE(fs::is_empty(OwnOf(machine)));
  }

  static constexpr uid_t kAnna = 60'002, kBob = 60'003, kCarl = 60'004;
  static constexpr gid_t kTeam = 60'010, kOther = 60'011;  // Carl belongs to the other group
  const fs::path programs = fs::read_symlink("/proc/self/exe").parent_path();
  const fs::path folder = fs::absolute(testing::TempDir()) / ("machines_" + std::to_string(getpid()));
  const fs::path own = folder / "own";
  std::unique_ptr<Machine> alpha, beta;
  FILE* server = nullptr;
  int port = 0;
};

TEST_F(MachinesSlow, ServeClientsOfBothMachines) {
  Start();
  const std::string file = (folder / "rows.csv").string(), copies = own / "copies";
  EXPECT_THAT(Ask(*beta, "load " + file + " rows").output, testing::HasSubstr("can't add tables"));
  fs::create_directory(OwnOf(*beta) / "copies");
  for (const auto& key : fs::directory_iterator(OwnOf(*alpha))) {
    fs::copy_file(key.path(), OwnOf(*beta) / "copies" / key.path().filename());
  }
  const std::string keys = " --keys " + copies;
  EXPECT_THAT(Ask(*beta, "load " + file + " rows" + keys).output, testing::HasSubstr("5 rows"));
  EXPECT_THAT(RunCommand(OnGrid(*beta, "beta,alpha,alpha", "zolt") + "load --host alpha --port " +
                         std::to_string(port) + keys + " " + file + " given")
                  .output,
              testing::HasSubstr("5 rows"));
  const ProgramResult there = Ask(*beta, "summary rows --by name" + keys),
                      here = Ask(*alpha, "summary rows --by name");
  EXPECT_THAT(there.output, testing::HasSubstr("3.5"));
  EXPECT_EQ(there.output, here.output);
  EXPECT_EQ(Ask(*alpha, "summary given --by name").output, here.output);
  // The estimates are in an intermediate table whose keys aren't among the copies.
  EXPECT_TRUE(Ask(*beta, "fit rows x = name --by name --into guessed" + keys).hasSucceeded);
  EXPECT_EQ(Ask(*beta, "count guessed --where 'x_predicted > 3.4 and x_predicted < 3.6'" + keys).output,
            "2\n");
  EXPECT_THAT(Ask(*alpha, "tables").output, testing::Not(testing::HasSubstr("MODEL_")));
  fs::remove_all(OwnOf(*beta) / "copies");
  EXPECT_TRUE(Ask(*alpha, "stop").hasSucceeded);
  EXPECT_EQ(End(), "\n");
  for (const Machine* const machine : {alpha.get(), beta.get()}) ExpectNoFilesLeft(*machine);
}

// The user of a client on another machine is unknown, also if it has copies of this user's keys.
TEST_F(MachinesSlow, ProtectFilesFromClientsOfOtherMachines) {
  StartForAllUsers();
  if (IsSkipped()) return;
  const std::string rows = (folder / "rows.csv").string();
  const auto save = [&](uid_t user, const Machine& from, const std::string& names) {
    const ProgramResult saved = AskAs(user, from, "002", "save " + names + " --on-server --replace");
    EXPECT_EQ(saved.hasSucceeded, saved.output.find("ermission denied") == saved.output.npos) << saved.output;
    return saved.hasSucceeded;
  };
  EXPECT_TRUE(AskAs(kAnna, *alpha, "077", "load " + rows + " hers").hasSucceeded);
  EXPECT_TRUE(AskAs(kAnna, *alpha, "002", "load " + rows + " shared").hasSucceeded);
  for (const uid_t user : {kAnna, kBob}) CopyKeysFor(user);
  for (const std::string names : {"hers hers", "shared shared"}) {
    EXPECT_TRUE(save(kAnna, *alpha, names)) << names;
    EXPECT_FALSE(save(kAnna, *beta, names)) << names;
  }

  EXPECT_TRUE(AskAs(kAnna, *beta, "077", "load " + rows + " secret").hasSucceeded);
  EXPECT_TRUE(save(kAnna, *beta, "secret secret"));
  for (const auto& [file, advice] :
       {std::pair("hers", "who can load it on the server's machine"), {"secret", "only the server's user"}}) {
    const ProgramResult loaded = AskAs(kAnna, *beta, "022", "load " + std::string(file) + " --on-server");
    EXPECT_THAT(loaded.output, testing::HasSubstr(advice));
  }

  // Files of tables from other machines belong to all clients there, also if all users may change the table.
  for (const uid_t user : {kAnna, kBob}) {
    const std::string table = "from_" + std::to_string(user);
    EXPECT_TRUE(AskAs(user, *beta, "000", "load " + rows + " " + table).hasSucceeded);
    EXPECT_TRUE(save(user, *beta, table + " elsewhere"));
    EXPECT_FALSE(save(user, *beta, table + " hers"));
  }
  for (const std::string table : {"hers", "from_60003"}) {
    EXPECT_FALSE(save(kAnna, *alpha, table + " elsewhere"));
    EXPECT_TRUE(save(kAnna, *alpha, table + " " + table));
  }
  EXPECT_TRUE(Ask(*alpha, "save shared elsewhere --on-server --replace").hasSucceeded);

  // Only the server's user can use the table that another client program loads from a private file.
  CopyKeysFor(geteuid());
  std::unique_ptr<Relay> others;
  In(*beta, [&] {
    const ServerAddress address{.host = "10.77.0.1", .port = static_cast<std::uint16_t>(port)};
    others.reset(new Relay(ForOtherClients(address)));
  });
  for (const auto& [user, isAllowed] : {std::pair(kAnna, false), {geteuid(), true}}) {
    const ProgramResult loaded = AskAs(user, *beta, "022", "load hers --on-server", others.get());
    EXPECT_EQ(loaded.hasSucceeded, isAllowed) << loaded.output;
  }

  for (const uid_t user : {kAnna, kBob, geteuid()}) fs::remove_all(OwnOf(*beta) / std::to_string(user));
  EXPECT_TRUE(Ask(*alpha, "stop").hasSucceeded);
  EXPECT_EQ(End(), "\n");
}

// Others on the machine where she works can use her tunnel.
TEST_F(MachinesSlow, ProtectFilesFromOtherUsersOfTunnels) {
  StartForAllUsers();
  if (IsSkipped()) return;
  const std::string rows = (folder / "rows.csv").string();
  EXPECT_TRUE(Ask(*alpha, "load " + rows + " roots").hasSucceeded);
  EXPECT_TRUE(Ask(*alpha, "save roots --on-server").hasSucceeded);
  for (const auto& [mask, table] : {std::pair("077", "hers"), {"002", "shared"}}) {
    EXPECT_TRUE(AskAs(kAnna, *alpha, mask, "load " + rows + " " + table).hasSucceeded);
    EXPECT_TRUE(AskAs(kAnna, *alpha, mask, "save " + std::string(table) + " --on-server").hasSucceeded);
  }
  for (const uid_t user : {kBob, kCarl}) CopyKeysFor(user);

  for (const uid_t owner : {kAnna, geteuid()}) {
    const std::unique_ptr<Relay> tunnel = MakeTunnel(owner);
    const auto save = [&](uid_t user, const std::string& names) {
      const ProgramResult saved =
          AskAs(user, *beta, "002", "save " + names + " --on-server --replace", tunnel.get());
      EXPECT_EQ(saved.hasSucceeded, saved.output.find("ermission denied") == saved.output.npos)
          << saved.output;
      return saved.hasSucceeded;
    };
    const std::string name = "from_beta_" + std::to_string(owner);
    for (const std::string mask : {"077", "000"}) {
      const std::string table = name + "_" + mask;
      EXPECT_TRUE(AskAs(kCarl, *beta, mask, "load " + rows + " " + table, tunnel.get()).hasSucceeded);
      for (const std::string file : {"hers", "shared", "roots"}) {
        EXPECT_FALSE(save(kCarl, table + " " + file)) << table << " as " << file;
      }
      for (int i = 0; i < 2; ++i) EXPECT_TRUE(save(kCarl, table + " " + table));
    }
    for (const std::string file : {"hers", "shared"}) EXPECT_FALSE(save(kBob, "shared " + file)) << file;
  }
  for (const uid_t user : {kBob, kCarl}) fs::remove_all(OwnOf(*beta) / std::to_string(user));
  EXPECT_TRUE(Ask(*alpha, "stop").hasSucceeded);
  EXPECT_EQ(End(), "\n");
}

TEST_F(MachinesSlow, EndWhenOneMachineIsLost) {
  Start();
  EXPECT_TRUE(Ask(*alpha, "load " + (folder / "rows.csv").string() + " rows").hasSucceeded);
  std::this_thread::sleep_for(std::chrono::seconds(2));  // the processes have connected to each other
  EXPECT_TRUE(RunCommand(beta->Enter() + "ip link set eth0 down").hasSucceeded);
  EXPECT_THAT(End(), testing::HasSubstr("beta doesn't respond any more."));
  for (const Machine* const machine : {alpha.get(), beta.get()}) ExpectNoFilesLeft(*machine);
}

}  // namespace
}  // namespace zolt
