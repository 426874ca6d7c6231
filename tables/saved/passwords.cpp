/*
 * Checks passwords and turns them into encryption keys. Both variants of convertPwdToBinary reject
 * blank and overlong passwords first; then one derives the key from the salt, and the other
 * encrypts the padded password with the derivation key. getCryptPwdFromServerConfig only extracts
 * the password from its file, so the limit of 64 bytes applies later, when the key is made.
 */
#include "tables/saved/passwords.h"

#include <algorithm>
#include <array>

#include "host/api/folder.h"
#include "host/api/language.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

constexpr std::size_t kLongestPassword = 64;  // bytes

bool IsBlank(std::span<const std::byte> bytes) {
  std::string_view rest(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  const Transcoder& utf8 = *CreateTranscoder(kUtf8);
  // Next removes a character from the view. Empty input is blank, too.
  while (!rest.empty()) {
    if (!IsSpace(utf8.Next(rest))) return false;
  }
  return true;
}

Status Check(const Secret& password) {
  if (password.View().size() > kLongestPassword) return ZOLT_E_PASSWORD_TOO_LONG;
  return IsBlank(password.View()) ? ZOLT_E_PASSWORD_EMPTY : Status();
}

}  // namespace

Status convertPwdToBinary(const Secret& password, const Salt& salt, Secret& key) {
  RETURN_IF_FAILED(Check(password));
  key = DeriveSecret(password, salt);
  return {};
}

Status convertPwdToBinary(const Secret& password, const Secret& derivationKey, Secret& key) {
  RETURN_IF_FAILED(Check(password));
  // The key always has 64 bytes: a password of 3 bytes is followed by 61 zeros.
  std::array<std::byte, kLongestPassword> padded{};
  std::ranges::copy(password.View(), padded.begin());
  const Status status = Encrypt(derivationKey, {}, padded);
  if (status.Ok()) key = Secret(padded);
  Forget(padded);
  return status;
}

Status getCryptPwdFromServerConfig(const std::string& file, Secret& password) {
  constexpr std::size_t kLongestLine = 256, kLongestFile = 4096;
  const Descriptor opened = OpenFile(file);
  if (!opened) return {};
  // The extra byte reveals a file that is longer than allowed.
  std::array<std::byte, kLongestFile + 1> content;
  const std::int64_t size = opened.Read(content);
  if (size < 0) return ZOLT_E_PASSWORD_ENCODING;
  const std::span text = std::span(content).first(static_cast<std::size_t>(size));
  const auto end = std::ranges::find(text, std::byte{'\n'});
  std::span line(text.begin(),
                 std::min<std::size_t>(kLongestLine, static_cast<std::size_t>(end - text.begin())));
  // What exceeds 256 bytes of the first line counts as rest and is an error unless blank. Blank
  // lines at the end are accepted.
  const std::span rest = text.subspan(line.size());
  if (!line.empty() && line.back() == std::byte{'\r'}) line = line.first(line.size() - 1);
  Status status;
  if (line.empty()) {
    status = ZOLT_E_PASSWORD_EMPTY;
  } else if (!IsBlank(rest) || text.size() > kLongestFile) {
    status = ZOLT_E_PASSWORD_FILE_LINES;
  } else {
    password = Secret(line);
  }
  Forget(content);
  return status;
}

}  // namespace zolt
