/*
 * Opens files by name and returns one descriptor for each name, in the same order, empty where a
 * file can't be had. Without a service port it searches the given directories itself. Otherwise it
 * first asks the service to pass open descriptors through a Unix socket and, if that yields no
 * result, connects anew and asks for links that it opens and removes. Both exchanges follow a
 * fixed order of writes and reads on the channel, so no step can be moved or left out. An empty
 * optional means that the way failed as a whole, while empty descriptors concern single files.
 */
#include "engines/hadoop/block_files.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <optional>

#include "host/api/descriptors.h"
#include "runtime/process/clock.h"
#include "runtime/process/users.h"

namespace zolt {
namespace {

// Limits for texts that the service sends: the path of one link, and the list of directories.
constexpr std::int32_t kLongestFile = 511, kLongestList = 1 << 20;

bool IsFile(const Descriptor& file) {
  struct stat found {};
  // Asks about the open descriptor instead of the path, so the answer holds for the very file that
  // will be read. Directories, pipes and devices don't count.
  return file && fstat(file.Number(), &found) == 0 && S_ISREG(found.st_mode);
}

Descriptor OpenRegular(const std::string& path) {
  Descriptor file = OpenFile(path);
  return IsFile(file) ? std::move(file) : Descriptor();
}

// Searches the directory and all below it except hidden ones. Links to directories are skipped, since they
// may form cycles.
Descriptor SearchDirectory(const std::filesystem::path& directory, const std::string& name, int depth = 0) {
  constexpr int kDeepest = 11;
  // The directory itself comes before those below it. At the greatest depth this is still tried,
  // so 12 levels are searched, counting the first.
  if (Descriptor file = OpenRegular(directory / name)) return file;
  std::error_code unreadable;
  if (depth == kDeepest) return Descriptor();
  // With the error code, a directory that can't be opened counts as empty and the search goes on
  // elsewhere.
  for (const auto& entry : std::filesystem::directory_iterator(directory, unreadable)) {
    // is_directory follows links, hence the separate test for them.
    const bool isSearched = entry.is_directory(unreadable) && !entry.is_symlink(unreadable) &&
                            !entry.path().filename().string().starts_with('.');
    if (!isSearched) continue;
    if (Descriptor file = SearchDirectory(entry.path(), name, depth + 1)) return file;
  }
  return Descriptor();
}

// A Unix socket for receiving files. Its directory can't be listed, so only processes that are told its
// random name can connect.
class HiddenSocket {
 public:
  explicit HiddenSocket(QJHandle& host) {
    const auto random = host.NewSalt();
    std::array<unsigned long, 2> numbers;
    static_assert(sizeof numbers == sizeof random);
    std::memcpy(numbers.data(), random.data(), sizeof numbers);
    // One half of the random bytes goes into the name of the directory, which anyone can see in
    // /tmp, the other into that of the socket, which stays hidden.
    directory = Name("/tmp/sock_%u_%lu_%lu", static_cast<unsigned>(getpid()),
                     static_cast<unsigned long>(qjzdttme() * 1000), numbers[0]);
    path = directory + Name("/%lx", numbers[1]);
    // mkdir fails if the name exists, so a directory of somebody else isn't used. The umask limits
    // its mode, so chmod sets the final one: others may pass through but not list. If either
    // fails, the listener stays empty.
    if (mkdir(directory.c_str(), 0700) == 0 && chmod(directory.c_str(), 0711) == 0)
      listener = fd_server_setup(path);
  }
  ~HiddenSocket() {
    // The socket goes first, since rmdir removes only empty directories.
    unlink(path.c_str());
    rmdir(directory.c_str());
  }
  HiddenSocket(const HiddenSocket&) = delete;
  HiddenSocket& operator=(const HiddenSocket&) = delete;

  const std::string& Path() const { return path; }
  const Descriptor& Listener() const { return listener; }

 private:
  template <typename... Numbers>
  static std::string Name(const char* pattern, Numbers... numbers) {
    // Names must stay shorter than this, since snprintf returns the full length even when it cuts
    // the text. The directory takes at most 10 + 10 + 1 + 20 + 1 + 20 = 62 characters.
    char text[100];
    return {text, static_cast<std::size_t>(std::snprintf(text, sizeof text, pattern, numbers...))};
  }

  std::string directory, path;
  Descriptor listener;
};

void WriteNames(HadoopChannel& service, const std::vector<std::string>& names) {
  service.Write(static_cast<std::int32_t>(names.size()));
  for (const std::string& name : names) service.WriteText(name);
}

// Receives open file descriptors from the service. Returns nothing if the service doesn't support that.
std::optional<std::vector<Descriptor>> ReceiveFiles(RequestContext& ccx, HadoopChannel& service,
                                                    const std::vector<std::string>& names) {
  service.Begin(HadoopChannel::Command::OpenFiles);
  const HiddenSocket socket(ccx.instance.host);
  if (service.Read<std::int32_t>() != 0 || service.State().Failed() || !socket.Listener()) return {};
  const uid_t user = service.User();  // read now, since the service may have closed its connection later
  service.Write(std::int32_t{1});
  service.WriteText(socket.Path());
  service.Write(std::int32_t{0});
  WriteNames(service, names);
  // The service learns the path of the socket from this request. If it stayed in the buffer,
  // accept would wait for a connection that can't come.
  service.Flush();
  const Descriptor sender = fd_server_accept(socket.Listener());
  // The process that connected must run as the same user as the service, or its descriptors are
  // not taken.
  if (!sender || PeerUser(sender) != user) return {};
  std::vector<Descriptor> sent;
  while (Descriptor file = recv_fd(sender)) {
    // More files than names can't be matched to them, so the whole answer is dropped.
    if (sent.size() == names.size()) return {};
    sent.push_back(std::move(file));
  }
  if (service.ReadStatus() != 0 || service.Read<std::int32_t>() != 1) return {};
  (void)service.Read<std::int32_t>();
  std::vector<Descriptor> files(names.size());
  auto next = sent.begin();
  for (Descriptor& file : files) {
    // The service states for each name whether it sent a file, and `sent` has only those. With 1,
    // 0, 1 the first and third name get the two descriptors. The read stands first in the
    // condition so that it happens for each name, even when `sent` is used up.
    const bool isSent = service.Read<std::int32_t>() != 0 && next != sent.end();
    if (isSent && IsFile(*next)) file = std::move(*next);
    // Moves on even if the file was no regular one, or later names would get the wrong files.
    next += isSent ? 1 : 0;
  }
  return files;
}

// The service creates links that the server can read, in separate directories.
std::optional<std::vector<Descriptor>> ReceiveLinks(HadoopChannel& service,
                                                    const std::vector<std::string>& names) {
  service.Begin(HadoopChannel::Command::LinkFiles);
  if (service.ReadStatus() != 0) return {};
  service.Write(std::int32_t{1});
  service.WriteText(UserName(geteuid()));
  service.WriteText("");
  WriteNames(service, names);
  if (service.ReadStatus() != 0 || service.Read<std::int32_t>() != 1) return {};
  const std::string directories = service.ReadText(kLongestList);
  (void)service.Read<std::int32_t>();
  std::vector<Descriptor> files;
  for (std::size_t i = 0; i < names.size(); ++i) {
    const std::string link = service.ReadText(kLongestFile);
    // A missing link still takes its place in the list, so that files and names stay aligned.
    files.push_back(link.empty() ? Descriptor() : OpenRegular(link));
    // An open descriptor keeps its file when the name goes away, so the link can be removed at
    // once.
    if (!link.empty()) unlink(link.c_str());
  }
  // The list is separated by colons, and the directories are empty only now that the links are
  // gone. For "/a:/b" the parts begin at 0 and 3; the last one ends at the size, as find has no
  // match there.
  for (std::size_t begin = 0; begin < directories.size();) {
    const std::size_t end = std::min(directories.find(':', begin), directories.size());
    rmdir(directories.substr(begin, end - begin).c_str());
    begin = end + 1;
  }
  return files;
}

}  // namespace

Status OpenFiles(RequestContext& ccx, const BlockLocations& locations, const std::vector<std::string>& names,
                 std::vector<Descriptor>& files) {
  files.clear();
  if (names.empty()) return {};
  if (locations.servicePort == 0) {
    for (const std::string& name : names) {
      Descriptor& file = files.emplace_back();
      // Stops at the first directory that has the file. A name found in none keeps its empty
      // descriptor, and the call still succeeds.
      for (std::size_t i = 0; i < locations.directories.size() && !file; ++i) {
        file = SearchDirectory(locations.directories[i].data(), name);
      }
    }
    return {};
  }
  const auto connect = [&] { return HadoopChannel::OpenService(ccx, locations.servicePort); };
  auto service = connect();
  if (!service) {
    ccx.journal->Message(StatusLevel::Error, U"Failed to connect to DataNode Service on " +
                                                 FromAscii(ccx.instance.grid.ProcessorName()));
    return ZOLT_E_HDFS_UNREACHABLE;
  }
  std::optional received = ReceiveFiles(ccx, *service, names);
  // Needs a new connection, since the first exchange may have stopped halfway with answers still
  // unread.
  if (!received && (service = connect())) received = ReceiveLinks(*service, names);
  if (!received) return ZOLT_E_HDFS_UNREACHABLE;
  files = std::move(*received);
  return {};
}

}  // namespace zolt
