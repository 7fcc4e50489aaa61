// The program's own way to allocate memory, for GTK too.
//
// GTK copies the passwords and recovery words of a panel many times, and frees them without wiping
// them. So small memory is wiped when it is freed, and is kept out of swap space while a panel is
// open.
#include <dlfcn.h>
#include <malloc.h>

#include <cstdlib>
#include <cstring>

#include "desktop/platform_linux/kept_memory.hpp"

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // these have their own

using korvane::platform_linux::KeptMemory;

namespace {

constexpr std::size_t SMALL = 4096;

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

void* malloc(std::size_t size) noexcept { return KeptMemory::keep(__libc_malloc(size), size); }

void* calloc(std::size_t count, std::size_t size) noexcept {
  return KeptMemory::keep(__libc_calloc(count, size), count * size);
}

void free(void* memory) noexcept {
  const std::size_t size = malloc_usable_size(memory);
  if (size <= SMALL) explicit_bzero(memory, size);
  __libc_free(memory);
}

void* realloc(void* memory, std::size_t size) noexcept {
  if (memory == nullptr) return malloc(size);
  const std::size_t before = malloc_usable_size(memory);
  if (before > SMALL) return __libc_realloc(memory, size);
  if (size <= before) {
    explicit_bzero(static_cast<char*>(memory) + size, before - size);
    return __libc_realloc(memory, size);
  }
  void* const moved = malloc(size);
  if (moved == nullptr) return nullptr;
  std::memcpy(moved, memory, before);
  free(memory);
  return moved;
}

void* g_slice_alloc(std::size_t size) {
  static auto* const allocate = library_function<void*(std::size_t)>("g_slice_alloc");
  return KeptMemory::keep(allocate(size), size);
}

void g_slice_free1(std::size_t size, void* memory) {
  static auto* const release = library_function<void(std::size_t, void*)>("g_slice_free1");
  if (memory != nullptr) explicit_bzero(memory, size);
  release(size, memory);
}

}  // extern "C"

#endif
