#include "host/api/cipher.h"

#include <dlfcn.h>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/kdf.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <stdexcept>
#include <string_view>

namespace zolt {
namespace {

// OpenSSL is loaded when it is first needed. Few commands use it, and loading it takes a third of the time
// that most commands need.
void* FindInLibrary(const char* name) {
  static void* const library = dlopen("libcrypto.so." OPENSSL_MSTR(OPENSSL_SHLIB_VERSION), RTLD_NOW);
  void* const function = library ? dlsym(library, name) : nullptr;
  return function ? function : throw std::runtime_error("OpenSSL's libcrypto can't be loaded.");
}
#define CRYPTO(function) reinterpret_cast<decltype(&function)>(FindInLibrary(#function))

struct Release {
  void operator()(EVP_PKEY* key) const { CRYPTO(EVP_PKEY_free)(key); }
  void operator()(EVP_PKEY_CTX* context) const { CRYPTO(EVP_PKEY_CTX_free)(context); }
  void operator()(EVP_CIPHER_CTX* context) const { CRYPTO(EVP_CIPHER_CTX_free)(context); }
};
template <typename Object>
using Owned = std::unique_ptr<Object, Release>;

const unsigned char* Raw(const std::byte* bytes) { return reinterpret_cast<const unsigned char*>(bytes); }
unsigned char* Raw(std::byte* bytes) { return reinterpret_cast<unsigned char*>(bytes); }

// Key and initialization vector of AES, which are overwritten at the end.
struct KeyAndVector {
  std::array<std::byte, 32> key;
  std::array<std::byte, 16> vector;

  ~KeyAndVector() { Forget(std::as_writable_bytes(std::span(this, 1))); }
};

bool Derive(const Secret& secret, std::span<const std::byte> salt, KeyAndVector& made) {
  constexpr std::string_view kPurpose = "rows of a table";
  const Owned<EVP_PKEY_CTX> hkdf(CRYPTO(EVP_PKEY_CTX_new_id)(EVP_PKEY_HKDF, nullptr));
  const std::span target = std::as_writable_bytes(std::span(&made, 1));
  std::size_t length = target.size();
  return hkdf && CRYPTO(EVP_PKEY_derive_init)(hkdf.get()) > 0 &&
         CRYPTO(EVP_PKEY_CTX_set_hkdf_md)(hkdf.get(), CRYPTO(EVP_sha256)()) > 0 &&
         (salt.empty() || CRYPTO(EVP_PKEY_CTX_set1_hkdf_salt)(hkdf.get(), Raw(salt.data()),
                                                              static_cast<int>(salt.size())) > 0) &&
         CRYPTO(EVP_PKEY_CTX_set1_hkdf_key)(hkdf.get(), Raw(secret.View().data()),
                                            static_cast<int>(secret.View().size())) > 0 &&
         CRYPTO(EVP_PKEY_CTX_add1_hkdf_info)(hkdf.get(),
                                             reinterpret_cast<const unsigned char*>(kPurpose.data()),
                                             static_cast<int>(kPurpose.size())) > 0 &&
         CRYPTO(EVP_PKEY_derive)(hkdf.get(), Raw(target.data()), &length) > 0;
}

Status Run(const Secret& secret, std::span<const std::byte> salt, std::span<std::byte> data, bool encrypt) {
  constexpr std::size_t kMost = std::size_t{1} << 30;  // OpenSSL uses int for lengths
  if (data.size() % kCipherUnit != 0) return ZOLT_E_CRYPT_BLOCK_LENGTH;
  const bool isKey = std::ranges::any_of(secret.View(), [](std::byte byte) { return byte != std::byte{}; });
  KeyAndVector made;
  const Owned<EVP_CIPHER_CTX> cipher(CRYPTO(EVP_CIPHER_CTX_new)());
  if (!isKey || !cipher || !Derive(secret, salt, made) ||
      !CRYPTO(EVP_CipherInit_ex)(cipher.get(), CRYPTO(EVP_aes_256_cbc)(), nullptr, Raw(made.key.data()),
                                 Raw(made.vector.data()), encrypt) ||
      !CRYPTO(EVP_CIPHER_CTX_set_padding)(cipher.get(), 0)) {
    return ZOLT_E_CRYPT_WRONG_KEY;
  }
  while (!data.empty()) {
    const std::span chunk = data.first(std::min(data.size(), kMost));
    int written = 0;
    if (!CRYPTO(EVP_CipherUpdate)(cipher.get(), Raw(chunk.data()), &written, Raw(chunk.data()),
                                  static_cast<int>(chunk.size()))) {
      return ZOLT_E_CRYPT_WRONG_KEY;
    }
    if (static_cast<std::size_t>(written) != chunk.size()) return ZOLT_E_CRYPT_BLOCK_LENGTH;
    data = data.subspan(chunk.size());
  }
  return {};
}

constexpr std::size_t kHalf = std::tuple_size_v<Salt> / 2;

void Sign(const Secret& secret, Salt& salt) {
  std::array<unsigned char, EVP_MAX_MD_SIZE> digest;
  unsigned length = 0;
  const std::span random = std::span<const std::byte>(salt).first(kHalf);
  CRYPTO(HMAC)
  (CRYPTO(EVP_sha256)(), secret.View().data(), static_cast<int>(secret.View().size()), Raw(random.data()),
   random.size(), digest.data(), &length);
  std::ranges::copy(std::as_bytes(std::span(digest)).first(kHalf), salt.begin() + kHalf);
}

}  // namespace

Secret::~Secret() { Forget(bytes); }

void Forget(std::span<std::byte> secret) {
  if (!secret.empty()) explicit_bzero(secret.data(), secret.size());
}

Secret DeriveSecret(const Secret& password, const Salt& salt) {
  constexpr std::uint64_t kSteps = 1 << 15, kWidth = 8, kRounds = 3, kMemory = std::uint64_t{64} << 20;
  std::array<std::byte, 64> made;
  const std::span from = password.View();
  const bool isMade =
      CRYPTO(EVP_PBE_scrypt)(reinterpret_cast<const char*>(from.data()), from.size(), Raw(salt.data()),
                             salt.size(), kSteps, kWidth, kRounds, kMemory, Raw(made.data()), made.size());
  Secret secret = isMade ? Secret(made) : throw std::bad_alloc();
  Forget(made);
  return secret;
}

Status Encrypt(const Secret& secret, std::span<const std::byte> salt, std::span<std::byte> data) {
  return Run(secret, salt, data, true);
}

Status Decrypt(const Secret& secret, std::span<const std::byte> salt, std::span<std::byte> data) {
  return Run(secret, salt, data, false);
}

KeyPair::KeyPair() : pair(CRYPTO(EVP_PKEY_Q_keygen)(nullptr, nullptr, "X25519")) {}

KeyPair::~KeyPair() { CRYPTO(EVP_PKEY_free)(pair); }

KeyPair::PublicKey KeyPair::Public() const {
  PublicKey half{};
  std::size_t length = half.size();
  if (pair) (void)CRYPTO(EVP_PKEY_get_raw_public_key)(pair, Raw(half.data()), &length);
  return half;
}

Secret KeyPair::SharedWith(const PublicKey& other) const {
  const Owned<EVP_PKEY> peer(
      CRYPTO(EVP_PKEY_new_raw_public_key)(EVP_PKEY_X25519, nullptr, Raw(other.data()), other.size()));
  const Owned<EVP_PKEY_CTX> exchange(CRYPTO(EVP_PKEY_CTX_new)(pair, nullptr));
  std::array<std::byte, 32> shared;
  std::size_t length = shared.size();
  const bool isShared = peer && exchange && CRYPTO(EVP_PKEY_derive_init)(exchange.get()) > 0 &&
                        CRYPTO(EVP_PKEY_derive_set_peer)(exchange.get(), peer.get()) > 0 &&
                        CRYPTO(EVP_PKEY_derive)(exchange.get(), Raw(shared.data()), &length) > 0;
  Secret secret = isShared ? Secret(shared) : Secret();
  Forget(shared);
  return secret;
}

Salt MakeSalt(const Secret& secret, const std::array<std::byte, 16>& random) {
  Salt salt = random;
  Sign(secret, salt);
  return salt;
}

bool IsSaltOf(const Secret& secret, const Salt& salt) {
  Salt own = salt;
  Sign(secret, own);
  return CRYPTO(CRYPTO_memcmp)(own.data(), salt.data(), salt.size()) == 0;
}

}  // namespace zolt

#undef CRYPTO
