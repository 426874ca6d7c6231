// Encryption of data blocks with AES-256 in CBC mode, without padding. Key and initialization vector are
// derived from a secret of any length and a salt, so that equal data with the same secret gives different
// results.
#pragma once

#include <array>
#include <cstddef>
#include <span>
#include <vector>

#include "host/api/status.h"

struct evp_pkey_st;

namespace zolt {

inline constexpr std::size_t kCipherUnit = 16;  // the data must be a multiple of this size in bytes
using Salt = std::array<std::byte, 16>;

// A secret that is overwritten when it is destroyed.
class Secret {
 public:
  Secret() = default;
  explicit Secret(std::span<const std::byte> its) : bytes(its.begin(), its.end()) {}
  Secret(Secret&&) = default;
  Secret& operator=(Secret&& other) noexcept {
    bytes.swap(other.bytes);
    return *this;
  }
  ~Secret();

  std::span<const std::byte> View() const { return bytes; }
  bool IsEmpty() const { return bytes.empty(); }

 private:
  std::vector<std::byte> bytes;
};

// Overwrites data in a way that the compiler can't optimize away.
void Forget(std::span<std::byte> secret);

// Derives a secret of 64 bytes from a password. Deliberately slow, so that passwords can't be guessed by
// trying many.
Secret DeriveSecret(const Secret& password, const Salt& salt);

// Work in place. Without a salt equal data always gives equal results; use that only for deriving secrets.
Status Encrypt(const Secret& secret, std::span<const std::byte> salt, std::span<std::byte> data);
Status Decrypt(const Secret& secret, std::span<const std::byte> salt, std::span<std::byte> data);

// Key exchange: two processes that know each other's public keys share a secret, which an observer of their
// communication can't compute.
class KeyPair {
 public:
  using PublicKey = std::array<std::byte, 32>;

  KeyPair();  // random
  ~KeyPair();
  KeyPair(const KeyPair&) = delete;
  KeyPair& operator=(const KeyPair&) = delete;

  PublicKey Public() const;
  Secret SharedWith(const PublicKey& other) const;  // empty if `other` is no valid public key

 private:
  evp_pkey_st* const pair;
};

// Creates a salt that identifies the secret it belongs to: half of it is random, the other half is a digest
// of the random half and the secret.
Salt MakeSalt(const Secret& secret, const std::array<std::byte, 16>& random);
bool IsSaltOf(const Secret& secret, const Salt& salt);

}  // namespace zolt
