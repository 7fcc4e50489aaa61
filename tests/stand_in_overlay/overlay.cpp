// A library that users preload, such as one that records the screen. It has a `dlsym` and a
// `dlvsym` of its own, which allocate memory.
#include <dlfcn.h>
#include <link.h>

#include <string>
#include <string_view>

namespace {

// Finds a function of the C library without the functions that this library replaces.
template <class Function>
Function* original(std::string_view name) {
  const link_map* library = _r_debug.r_map;
  while (!std::string_view(library->l_name).ends_with("/libc.so.6")) library = library->l_next;
  const ElfW(Sym)* symbol = nullptr;
  const char* names = nullptr;
  for (const ElfW(Dyn)* entry = library->l_ld; entry->d_tag != DT_NULL; ++entry) {
    if (entry->d_tag == DT_SYMTAB) symbol = reinterpret_cast<const ElfW(Sym)*>(entry->d_un.d_ptr);
    if (entry->d_tag == DT_STRTAB) names = reinterpret_cast<const char*>(entry->d_un.d_ptr);
  }
  while (names + symbol->st_name != name) ++symbol;
  return reinterpret_cast<Function*>(library->l_addr + symbol->st_value);
}

}  // namespace

extern "C" {

void* dlsym(void* library, const char* name) noexcept {
  const std::string copy = "too long to fit without memory: " + std::string(name);
  return original<decltype(dlsym)>("dlsym")(library, name);
}

void* dlvsym(void* library, const char* name, const char* version) noexcept {
  const std::string copy = "too long to fit without memory: " + std::string(name);
  return original<decltype(dlvsym)>("dlvsym")(library, name, version);
}

}  // extern "C"
