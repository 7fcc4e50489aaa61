// How this program allocates memory, GTK included.
//
// GTK copies the passwords and recovery words of a panel many times, and frees them without wiping
// them. So what the window's thread allocates while a panel is open is kept out of swap space, and
// what it frees then is wiped. At all other times and for all other threads these functions only
// pass on what they are asked.
#include <dlfcn.h>
#include <malloc.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "desktop/platform_linux/kept_memory.hpp"

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // these have their own

using korvane::platform_linux::KeptMemory;

namespace {

// What stands behind a function of the same name here.
template <class Function>
Function* library_function(const char* name) {
  return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

}  // namespace

extern "C" {

void* __libc_malloc(std::size_t size);
void* __libc_calloc(std::size_t count, std::size_t size);
void* __libc_realloc(void* memory, std::size_t size);
void __libc_free(void* memory);

void* malloc(std::size_t size) noexcept {
  return KeptMemory::lives() ? KeptMemory::keep(__libc_malloc(size), size) : __libc_malloc(size);
}

void* calloc(std::size_t count, std::size_t size) noexcept {
  return KeptMemory::lives() ? KeptMemory::keep(__libc_calloc(count, size), count * size)
                             : __libc_calloc(count, size);
}

void free(void* memory) noexcept {
  if (KeptMemory::lives()) KeptMemory::wipe(memory, malloc_usable_size(memory));
  __libc_free(memory);
}

void* realloc(void* memory, std::size_t size) noexcept {
  if (!KeptMemory::lives()) return __libc_realloc(memory, size);
  if (memory == nullptr) return malloc(size);
  if (size == 0) {
    free(memory);
    return nullptr;
  }
  // The library would leave the old place as it is.
  void* const moved = malloc(size);
  if (moved == nullptr) return nullptr;
  std::memcpy(moved, memory, std::min(size, malloc_usable_size(memory)));
  free(memory);
  return moved;
}

void* g_slice_alloc(std::size_t size) {
  static auto* const allocate = library_function<void*(std::size_t)>("g_slice_alloc");
  return KeptMemory::lives() ? KeptMemory::keep(allocate(size), size) : allocate(size);
}

void g_slice_free1(std::size_t size, void* memory) {
  static auto* const release = library_function<void(std::size_t, void*)>("g_slice_free1");
  if (KeptMemory::lives()) KeptMemory::wipe(memory, size);
  release(size, memory);
}

}  // extern "C"

#endif
