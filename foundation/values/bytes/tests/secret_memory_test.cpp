#include <gtest/gtest.h>
#include <sys/mman.h>

#include <algorithm>
#include <fstream>
#include <sstream>
#include <thread>

#include "foundation/values/bytes/secret.hpp"

namespace korvane {
namespace {

// Whether the system writes this memory neither into swap space nor into core files.
bool stays_in_memory(const void* memory) {
  std::ifstream maps("/proc/self/smaps");
  bool here = false;
  for (std::string line; std::getline(maps, line);) {
    std::uintptr_t begin = 0, end = 0;
    if (std::sscanf(line.c_str(), "%lx-%lx ", &begin, &end) == 2) {
      const auto address = reinterpret_cast<std::uintptr_t>(memory);
      here = address >= begin && address < end;
    } else if (here && line.starts_with("VmFlags:")) {
      return line.contains(" lo ") && line.contains(" dd ");
    }
  }
  return false;
}

// Whether memory can be locked. Some users may not do this, and sanitizers only pretend to do it.
bool can_lock() {
  void* const page = mmap(nullptr, 1, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  madvise(page, 1, MADV_DONTDUMP);
  mlock(page, 1);
  const bool locked = stays_in_memory(page);
  munmap(page, 1);
  return locked;
}

TEST(SecretMemory, IsKeptFromTheDisk) {
  if (!can_lock()) GTEST_SKIP() << "no memory can be locked here";
  struct Key {
    std::uint64_t elements[6];
  };
  const SecretBytes bytes(32), page(4096);
  const SecretArray<32> array;
  const Secret<Key> value;
  for (const void* secret :
       {static_cast<const void*>(bytes.data()), static_cast<const void*>(page.data() + 4095),
        static_cast<const void*>(array.data()), static_cast<const void*>(&*value)}) {
    EXPECT_TRUE(stays_in_memory(secret));
  }
}

// Uses more memory than the locked pages hold, so that some secrets are on the heap.
TEST(SecretMemory, BelongsToOneThreadAndBeginsWithZeros) {
  std::atomic<int> faults = 0;
  const auto use = [&](std::uint8_t mark) {
    std::vector<SecretBytes> held(150);
    for (std::size_t i = 0; i < 30'000; ++i) {
      SecretBytes& secret = held[i * 7 % held.size()];
      faults += !std::ranges::all_of(secret, [&](std::uint8_t byte) { return byte == mark; });
      secret = SecretBytes(i * 31 % (i % 9 == 0 ? 5000 : 300));
      faults += !std::ranges::all_of(secret, [](std::uint8_t byte) { return byte == 0; });
      std::ranges::fill(secret, mark);
    }
  };
  std::vector<std::jthread> threads;
  for (std::uint8_t mark = 1; mark <= 8; ++mark) threads.emplace_back(use, mark);
  threads.clear();
  EXPECT_EQ(faults, 0);
}

}  // namespace
}  // namespace korvane
