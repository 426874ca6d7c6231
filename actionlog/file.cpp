#include "actionlog/file.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "host/api/file_names.h"
#include "runtime/process/named_values.h"

namespace zolt {
namespace {

constexpr mode_t kForOwner = 0600;
constexpr TextView kEnding = U".log";

Text FileName(TextView serverName) {
  const std::size_t slash = serverName.find_last_of(U'/');
  return Text(slash == TextView::npos ? U"zolt" : serverName.substr(slash + 1)).append(kEnding);
}

std::vector<Text> Directories(const QJHandle& host, const Text& chosen) {
  if (!chosen.empty()) return {chosen};
  std::vector<Text> directories{Option(host, U"OSENV.ZOLT_LOG_DIR"), U"/tmp", Option(host, U"OSENV.HOME")};
  std::erase(directories, Text());
  return directories;
}

// Replaces limits with which the log couldn't grow or be renamed by the defaults.
ActionLogOptions ValidOptions(ActionLogOptions options) {
  const ActionLogOptions usual;
  if (options.largestFile < 1) options.largestFile = usual.largestFile;
  if (options.oldFiles < 1) options.oldFiles = usual.oldFiles;
  return options;
}

bool IsMissingPath(TextView path) {
  const Status status = CheckPath(path);
  return status == QJ_E_FILE_NOT_FOUND || status == QJ_E_PATH_NOT_FOUND;
}

// Whether another user has created a file at this path, perhaps a link to a file of this user. It would
// prevent the log.
bool IsOfOtherUser(TextView path) {
  struct stat found {};
  if (lstat(ToSystemPath(path).c_str(), &found) != 0) return false;
  return found.st_uid != geteuid() || (S_ISREG(found.st_mode) && found.st_nlink > 1);
}

}  // namespace

LogFile::LogFile(const QJHandle& host, const ActionLogOptions& options, TextView serverName)
    : settings(ValidOptions(options)),
      name(FileName(serverName)),
      directories(Directories(host, options.directory)),
      isKept(options.keep) {}

Text LogFile::MissingFolder() const {
  return !directories.empty() && IsMissingPath(directories.front()) ? directories.front() : Text();
}

Text LogFile::Folder() const {
  const auto folder = std::ranges::find_if_not(directories, IsMissingPath);
  return folder == directories.end() ? Text() : *folder;
}

void LogFile::Withdraw() {
  if (isKept) return;
  isWithdrawn = true;
  if (path.empty()) return;
  (void)RemovePath(path);  // fails if the file has been removed already
  for (int number = 1; number <= settings.oldFiles; ++number) (void)RemovePath(OldFile(number));
}

Status LogFile::Append(std::string line) {
  if (isWithdrawn) return {};
  std::unique_ptr<AppendedFile> file;
  RETURN_IF_FAILED(Open(file));
  if (file->Size() > settings.largestFile) {
    lastOld = lastOld % settings.oldFiles + 1;
    (void)RenamePath(path, OldFile(lastOld));  // if this fails the file continues to grow
    RETURN_IF_FAILED(Open(file));
  }
  if (isIncomplete) line.insert(0, 1, '\n');
  const Status status = file->Append(line);
  isIncomplete = status.Failed();
  return status;
}

Status LogFile::Open(std::unique_ptr<AppendedFile>& file) {
  if (!path.empty() && AppendedFile::OpenGuarded(path, kForOwner, file).Ok()) return {};
  const Text folder = Folder();
  if (folder.empty()) return QJ_E_PATH_NOT_FOUND;
  path = folder + U'/' + name;
  if (IsOfOtherUser(path)) path = folder + U'/' + FromAscii(NewFileName("ZOLT")).append(kEnding);
  return AppendedFile::OpenGuarded(path, kForOwner, file).Ok() ? Status() : ZOLT_E_LOG_FOLDER;
}

Text LogFile::OldFile(int number) const { return path + U'.' + FromAscii(std::to_string(number)); }

}  // namespace zolt
