#include "request/signature.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <new>

#include "request/action.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/tables.h"
#include "request/wire.h"

namespace zolt {
namespace {

// The beginning of a token; the texts whose lengths it contains follow.
struct TokenHeader {
  std::array<unsigned char, 16> digest;  // of all that follows
  std::uint64_t key;                     // zero except while the digest is computed
  std::int32_t action;
  std::int32_t nameLength;       // bytes
  std::int32_t rowFilterLength;  // 16-bit units, like the lengths below
  std::int32_t columnsLength;
  std::int32_t commentLength;
};
constexpr std::size_t kHeaderSize = 44;  // without the four bytes of padding at the end of the struct
static_assert(offsetof(TokenHeader, commentLength) + sizeof(std::int32_t) == kHeaderSize);

using Digest = std::array<unsigned char, 16>;

Digest DigestOf(std::string token, std::uint64_t key) {
  std::memcpy(token.data() + offsetof(TokenHeader, key), &key, sizeof key);
  const std::string_view covered = std::string_view(token).substr(sizeof(Digest));
  Digest digest{};
  EVP_Digest(covered.data(), covered.size(), digest.data(), nullptr, EVP_md5(), nullptr);
  return digest;
}

void Append(std::string& token, TextView text) {
  for (const QJChar character : text) {
    const auto unit = static_cast<std::uint16_t>(character);
    token.append(reinterpret_cast<const char*>(&unit), sizeof unit);
  }
}

// Removes and returns a text at the beginning of the token.
Text Take(std::string_view& rest, std::int32_t units) {
  Text text(static_cast<std::size_t>(units), U'\0');
  for (QJChar& character : text) {
    std::uint16_t unit;
    std::memcpy(&unit, rest.data(), sizeof unit);
    rest.remove_prefix(sizeof unit);
    character = unit;
  }
  return text;
}

// A list that consists of an empty name grants no column; an empty list grants all.
NameSet SplitNames(TextView list) {
  NameSet names;
  while (!list.empty()) names.emplace(TakeName(list));
  return names;
}

bool HasLengthsThatFit(const TokenHeader& header, std::size_t size) {
  std::int64_t bytes = kHeaderSize + std::int64_t{header.nameLength};
  bool isSound = header.nameLength >= 0;
  for (const std::int32_t units : {header.rowFilterLength, header.columnsLength, header.commentLength}) {
    isSound &= units >= 0;
    bytes += 2 * std::int64_t{units};
  }
  return isSound && bytes <= static_cast<std::int64_t>(size);
}

// The issuer encodes the name in UTF-8, the client in the encoding of the table.
Status CheckName(RequestContext& ccx, std::string_view granted, std::string_view asked) {
  if (granted == asked) return {};
  std::string known(asked);
  CanonicalizeTableName(known, ccx.instance.transcoder.Id());
  SharedTable table;
  if (TablesOf(ccx).list.Find(known, table) == ZOLT_E_TABLE_NOT_FOUND) return ZOLT_E_TABLE_NOT_FOUND;
  if (table && table->encoding->Id() != kUtf8 && ToUtf8(table->encoding->Decode(asked)) == granted) {
    return {};
  }
  if (!ccx.journal->HasMessages()) (void)ccx.journal->Report(ZOLT_E_TOKEN_OF_OTHER_TABLE, {asked, granted});
  return ZOLT_E_AUTH_FAILED;
}

}  // namespace

std::string MakeToken(std::uint64_t signingKey, const GrantTerms& terms) {
  const TokenHeader header{.digest = {},
                           .key = 0,
                           .action = terms.action,
                           .nameLength = static_cast<std::int32_t>(terms.tableName.size()),
                           .rowFilterLength = static_cast<std::int32_t>(terms.rowFilter.size()),
                           .columnsLength = static_cast<std::int32_t>(terms.columns.size()),
                           .commentLength = static_cast<std::int32_t>(terms.comment.size())};
  std::string token(reinterpret_cast<const char*>(&header), kHeaderSize);
  token += terms.tableName;
  Append(token, terms.rowFilter);
  Append(token, terms.columns);
  Append(token, terms.comment);
  const Digest digest = DigestOf(token, signingKey);
  std::copy(digest.begin(), digest.end(), token.begin());
  return token;
}

Status VerifySignature(RequestContext& ccx, std::string_view token, std::int32_t action,
                       std::string_view tableName, std::shared_ptr<const Grant>& grant) {
  const std::uint64_t key = ccx.instance.options.signingKey;
  if (key == 0 || token.size() < kHeaderSize) return ZOLT_E_AUTH_FAILED;
  const Digest digest = DigestOf(std::string(token), key);
  if (CRYPTO_memcmp(digest.data(), token.data(), digest.size()) != 0) return ZOLT_E_AUTH_FAILED;

  TokenHeader header;
  std::memcpy(&header, token.data(), kHeaderSize);
  // Any grant allows reading rows.
  const bool isMeant = header.action == action || action == action::fetchRowsOBY;
  if (!isMeant || !HasLengthsThatFit(header, token.size())) return ZOLT_E_AUTH_FAILED;
  std::string_view rest = token.substr(kHeaderSize);
  const std::string_view name = rest.substr(0, static_cast<std::size_t>(header.nameLength));
  rest.remove_prefix(name.size());
  const bool isForAnyName = action == ccx.action->code && ccx.action->isSignedForAnyName;
  if (!name.empty() && !isForAnyName) RETURN_IF_FAILED(CheckName(ccx, name, tableName));

  auto terms = std::make_shared<Grant>();
  terms->rowFilter = Take(rest, header.rowFilterLength);
  terms->columns = SplitNames(Take(rest, header.columnsLength));
  grant = std::move(terms);
  return {};
}

void ShareGrant(RequestContext& ccx, std::shared_ptr<const Grant>& grant) {
  if (!(ccx.header.flags & flag::isSigned)) return;
  Text rowFilter, columns;
  if (grant) {
    rowFilter = grant->rowFilter;
    for (const Text& name : grant->columns) (columns += name) += U'\0';
  }
  const int general = ccx.Grid().Size() - 1;
  BroadcastWhole(ccx.Grid(), general, rowFilter);
  BroadcastWhole(ccx.Grid(), general, columns);
  grant = std::make_shared<const Grant>(Grant{std::move(rowFilter), SplitNames(columns)});
}

}  // namespace zolt

std::int32_t signAction(zolt::QJPool* pool, const void* key, std::int32_t action, std::int32_t nameLength,
                        std::int32_t rowFilterLength, std::int32_t columnsLength, std::int32_t commentLength,
                        const char* tableName, const zolt::QJChar* rowFilter, const zolt::QJChar* columns,
                        const zolt::QJChar* comment, unsigned char** token) {
  const auto text = [](const zolt::QJChar* first, std::int32_t length) {
    return zolt::TextView(first, static_cast<std::size_t>(length));
  };
  *token = nullptr;
  try {
    std::uint64_t signingKey;
    std::memcpy(&signingKey, key, sizeof signingKey);
    const std::string made = zolt::MakeToken(signingKey, {action,
                                                          {tableName, static_cast<std::size_t>(nameLength)},
                                                          text(rowFilter, rowFilterLength),
                                                          text(columns, columnsLength),
                                                          text(comment, commentLength)});
    *token = static_cast<unsigned char*>(pool->allocate(made.size()));
    std::copy(made.begin(), made.end(), *token);
    return static_cast<std::int32_t>(made.size());
  } catch (const std::bad_alloc&) {
    return 0;
  }
}
