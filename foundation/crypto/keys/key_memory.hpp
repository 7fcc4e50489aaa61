#pragma once

namespace korvane::crypto {

// While one lives, what OpenSSL allocates for its thread never gets into swap space, however long
// it is used afterwards. For the making of secret keys.
class KeyMemory {
 public:
  KeyMemory();
  ~KeyMemory();
  KeyMemory(const KeyMemory&) = delete;
  KeyMemory& operator=(const KeyMemory&) = delete;
};

}  // namespace korvane::crypto
