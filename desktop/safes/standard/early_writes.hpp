#pragma once

#include <cstdint>

namespace korvane::safes {

// Lets the disk work on a new file while its next part is made, and waits for it where it falls
// behind: then a flush is short, so is the wait of who wants to cancel, and what counts as done is
// done. What goes wrong here shows at the flush.
class EarlyWrites {
 public:
  // So many more bytes stand at its end.
  void wrote(int file, std::uint64_t bytes);

 private:
  std::uint64_t size_ = 0;
};

}  // namespace korvane::safes
