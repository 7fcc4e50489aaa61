#pragma once

#include <cstddef>

namespace korvane::platform_linux {

// As long as one lives, the system writes nothing into swap space that its thread allocates, and
// what its thread frees is wiped: GTK copies what is typed and shown, and nobody can tell it where
// to. The program's own `malloc` and `free` ask here. Only for the thread of the window.
class KeptMemory {
 public:
  KeptMemory();
  ~KeptMemory() { --lives_; }
  KeptMemory(const KeptMemory&) = delete;
  KeptMemory& operator=(const KeptMemory&) = delete;

  static bool lives() noexcept { return lives_ != 0; }
  // The next two are for all that is allocated and freed while one lives. Where the user may lock
  // no more, the first one does nothing.
  static void* keep(void* memory, std::size_t size) noexcept;
  static void wipe(void* memory, std::size_t size) noexcept;

 private:
  static constinit inline thread_local int lives_ = 0;
};

}  // namespace korvane::platform_linux
