/*
 * Adapts a process to the launcher that started it, judging by environment variables and the
 * parent process. UseAllProcessors lifts a default binding, SlowStartHint lets a thread print
 * advice unless it is destroyed within ten seconds, and EndGridWithout leaves the end of the
 * launcher to a separate shell, which can outlive this process.
 */
#include "host/grid/mpi/start.h"

#include <sched.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>

namespace zolt {
namespace {

constexpr std::chrono::seconds kLongStart{10};

std::string Setting(const char* name) {
  const char* const value = std::getenv(name);
  return value ? value : "";
}

// Whether a process is mpiexec or the daemon that it has started on this machine.
bool IsMpiLauncher(pid_t process) {
  std::string name;
  // If the process is gone, the name stays empty and doesn't match.
  std::getline(std::ifstream("/proc/" + std::to_string(process) + "/comm"), name);
  return name == "mpiexec" || name == "mpirun" || name == "orterun" || name == "orted";
}

// mpiexec ends its processes at the first signal and then waits for the lost machine, so it must be killed.
// Afterwards this removes the files that it and the processes would have removed.
constexpr const char* kEndLauncher = R"(
trap '' TERM HUP INT
kill -TERM $1
for i in 1 2 3 4 5 6 7 8 9 10 11 12; do
  sleep 0.2
  kill -0 $1 2>/dev/null || break
done
kill -KILL $1 2>/dev/null
[ -z "$OMPI_MCA_orte_jobfam_session_dir" ] || rm -rf "$OMPI_MCA_orte_jobfam_session_dir"
[ -z "$OMPI_MCA_orte_top_session_dir" ] || rmdir "$OMPI_MCA_orte_top_session_dir" 2>/dev/null
[ -z "$OMPI_MCA_ess_base_jobid" ] || rm -f /dev/shm/vader_segment.*.$(printf %x "$OMPI_MCA_ess_base_jobid").*
rm -f /dev/shm/zolt_grants_$(id -u)*
)";

}  // namespace

void UseAllProcessors() {
  const bool isBound = std::getenv("OMPI_MCA_orte_bound_at_launch") != nullptr;
  const bool isWanted = std::getenv("OMPI_MCA_hwloc_base_binding_policy") != nullptr;
  if (!isBound || isWanted) return;
  cpu_set_t all;
  std::memset(&all, 0xFF, sizeof all);
  (void)sched_setaffinity(0, sizeof all, &all);
}

SlowStartHint::SlowStartHint() {
  // Only one process prints the advice. Without the variable no thread starts.
  if (Setting("OMPI_COMM_WORLD_RANK") != "0") return;
  thread = std::thread([this] {
    std::unique_lock guard(lock);
    if (changed.wait_for(guard, kLongStart, [this] { return isOver; })) return;
    std::fputs(
        "The processes can't connect to each other yet. If the machines also have local networks with the "
        "same\n"
        "addresses, such as those of containers, specify the network that connects the machines:\n"
        "  mpiexec --mca btl_tcp_if_include 10.0.0.0/24 ...\n",
        stderr);
  });
}

SlowStartHint::~SlowStartHint() {
  if (!thread.joinable()) return;
  {
    // Released before the join, because the thread needs the lock to return from its wait.
    const std::lock_guard guard(lock);
    isOver = true;
  }
  changed.notify_one();
  thread.join();
}

void EndGridWithout(const std::string& machine) {
  std::fprintf(stderr, "%s doesn't respond any more. The grid is stopped.\n", machine.c_str());
  const pid_t launcher = getppid();
  // Any other parent must not be killed, so this process ends just itself.
  if (!IsMpiLauncher(launcher)) return void(kill(getpid(), SIGTERM));
  // Prepared before the fork: in the child, an allocation could wait forever for a lock that
  // another thread held.
  const std::string number = std::to_string(launcher);
  if (fork() != 0) return;
  // In a session of its own, the shell isn't hit by signals to the process group that it came
  // from.
  setsid();
  // The second "sh" becomes $0 of the script and the number $1.
  execl("/bin/sh", "sh", "-c", kEndLauncher, "sh", number.c_str(), nullptr);
  _exit(1);
}

}  // namespace zolt
