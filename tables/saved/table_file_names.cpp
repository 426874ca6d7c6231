/*
 * Converts between table names and file paths as plain text: the extension is cut off or added,
 * slashes become dots, and CanonicalizeTableName gives table names their final form.
 */
#include "tables/saved/table_file_names.h"

#include <algorithm>
#include <filesystem>

#include "runtime/text/strings.h"

namespace zolt {
namespace {

constexpr std::string_view kExtension = ".ulbhdat";

std::string WithDots(std::string name, EncodingId encoding) {
  std::ranges::replace(name, '/', '.');
  CanonicalizeTableName(name, encoding);
  return name;
}

}  // namespace

std::string_view WithoutExtension(std::string_view path) {
  std::string lower(path);
  LowerCaseText(lower, kUtf8);
  // Without the extension, find returns npos and substr keeps the whole path. IsTableFile relies
  // on this when it compares the lengths.
  return path.substr(0, lower.find(kExtension));
}

bool IsTableFile(std::string_view path) { return WithoutExtension(path).size() < path.size(); }

std::string TableFileName(std::string_view path) {
  std::string name(path);
  return path.ends_with(kExtension) ? name : name.append(kExtension);
}

std::string TableNameOf(std::string_view path, EncodingId encoding) {
  // Without a slash, npos + 1 wraps to 0, so the path stays whole.
  const std::string_view rest = path.substr(path.find('/') + 1);
  return WithDots(rest.find('/') == rest.npos ? "HADOOP." + std::string(rest) : std::string(rest), encoding);
}

std::string TableNameOfCsv(std::string_view path, EncodingId encoding) {
  constexpr std::string_view kCsv = ".CSV";
  // "./sales.csv" becomes "sales.csv".
  const std::string plain = std::filesystem::path(path).lexically_normal();
  std::string name = WithDots(plain.substr(plain.starts_with('/')), encoding);
  // A name that is just the extension is kept, as nothing would be left of it.
  if (name.size() > kCsv.size() && name.ends_with(kCsv)) name.resize(name.size() - kCsv.size());
  return name;
}

}  // namespace zolt
