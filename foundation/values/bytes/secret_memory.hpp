#pragma once

#include <cstddef>

namespace korvane {

// Memory for a secret, zeros at first, aligned as that of `new`.
//
// Up to a page of it lies in pages of their own, which the system writes neither into swap space
// nor into core files. The rest comes from the heap, and so does what these few pages cannot hold.
void* take_secret_memory(std::size_t size);
// Wipes it first. `size` is what was asked for.
void return_secret_memory(void* memory, std::size_t size) noexcept;

}  // namespace korvane
