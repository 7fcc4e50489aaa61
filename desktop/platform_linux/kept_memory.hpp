#pragma once

#include <cstddef>

namespace korvane::platform_linux {

// As long as one lives, the system writes nothing into swap space that its thread allocates: GTK
// copies what is typed and shown, and nobody can tell it where to. The program's own `malloc` asks
// here. Only for the thread of the window.
class KeptMemory {
 public:
  KeptMemory();
  ~KeptMemory() { --lives_; }
  KeptMemory(const KeptMemory&) = delete;
  KeptMemory& operator=(const KeptMemory&) = delete;

  // To be called with all new memory. Does nothing where the user may lock no more.
  static void* keep(void* memory, std::size_t size) noexcept {
    if (lives_ != 0 && memory != nullptr) lock(memory, size);
    return memory;
  }

 private:
  static void lock(const void* memory, std::size_t size) noexcept;

  static constinit inline thread_local int lives_ = 0;
};

}  // namespace korvane::platform_linux
