#pragma once

#include <memory>
#include <vector>

namespace korvane::stark {

// Leaves new elements as the memory was. Large tables are filled by many threads, and one thread
// that first wrote zeros to all of it would hold them up.
template <class T>
struct RawAllocator : std::allocator<T> {
  template <class Other>
  struct rebind {
    using other = RawAllocator<Other>;
  };
  template <class Element, class... Arguments>
  void construct(Element* element, Arguments&&... arguments) {
    if constexpr (sizeof...(Arguments) != 0) {
      std::construct_at(element, std::forward<Arguments>(arguments)...);
    }
  }
};

template <class T>
using RawVector = std::vector<T, RawAllocator<T>>;

}  // namespace korvane::stark
