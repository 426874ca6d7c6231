// Files and directories by their paths.
//
// A missing file in a directory that exists is QJ_E_FILE_NOT_FOUND; a missing directory, with "/" at its end
// or on the way to a file, is QJ_E_PATH_NOT_FOUND; all else that the system refuses is QJ_E_SERVICE_MISSING.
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
Status RenamePath(TextView from, TextView to);  // replaces what is there
Status GetFileSize(TextView path, std::int64_t& bytes);

// A file that only grows. What is appended in one call stays together, whoever else appends to the file.
class AppendedFile {
 public:
  static Status Open(TextView path, std::unique_ptr<AppendedFile>& file);  // made when it is missing
  // The same for what not everybody may read. It always has these permission bits and belongs to this user:
  // what somebody else has put in its place, be it a link, is refused.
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
