// Files and directories by path.
//
// QJ_E_FILE_NOT_FOUND means that the file is missing in an existing directory, QJ_E_PATH_NOT_FOUND that a
// directory is missing, either before the file name or with "/" at the end of the path. All other failures
// are QJ_E_SERVICE_MISSING.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "host/api/status.h"
#include "host/api/text.h"

namespace zolt {

Status CheckPath(TextView path);
Status RemovePath(TextView path);
Status RenamePath(TextView from, TextView to);  // replaces an existing file
Status GetFileSize(TextView path, std::int64_t& bytes);

// A file that data is appended to. The data of each call stays together, even if other processes append to
// the file, too.
class AppendedFile {
 public:
  static Status Open(TextView path, std::unique_ptr<AppendedFile>& file);  // creates the file if necessary
  // The same for files with restricted access, which always have these permission bits and this owner. Files
  // of other users and links at this path are refused.
  static Status OpenGuarded(TextView path, mode_t rights, std::unique_ptr<AppendedFile>& file);

  explicit AppendedFile(int opened) : descriptor(opened) {}
  ~AppendedFile();
  AppendedFile(const AppendedFile&) = delete;
  AppendedFile& operator=(const AppendedFile&) = delete;

  Status Append(std::string_view data);
  std::int64_t Size() const;

 private:
  int descriptor;
};

std::string ToSystemPath(TextView path);

}  // namespace zolt
