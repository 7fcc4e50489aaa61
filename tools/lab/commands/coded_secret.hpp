#pragma once

#include <string_view>

#include "foundation/values/bytes/secret.hpp"

namespace korvane::lab {

// A secret that this program knows without having it in its memory, so that it can look there for
// copies that somebody else has left.
class CodedSecret {
 public:
  CodedSecret() = default;
  explicit CodedSecret(ByteView secret);
  static CodedSecret random_password();

  bool empty() const { return coded_.empty(); }
  SecretBytes decoded() const;
  // Whether 16 bytes from its beginning, middle or end stand anywhere in what this process can
  // write to.
  bool is_in_memory() const;

 private:
  Bytes coded_;
};

}  // namespace korvane::lab
