#pragma once

#include <memory>
#include <vector>

namespace korvane::stark {

// An allocator that leaves new elements uninitialized. Many threads fill a large table, and would
// otherwise wait until one thread has written zeros to all of it.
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
