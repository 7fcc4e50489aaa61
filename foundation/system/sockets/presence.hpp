#pragma once

#include <chrono>

#include "foundation/system/files/descriptor.hpp"
#include "foundation/system/sockets/stream.hpp"

namespace korvane::system {

// Whether the machine at the other end of a TCP connection is still there, however long the program
// on it has nothing to say. As long as this lives, the system asks that machine every second;
// after two minutes without an answer the connection ends. For the other side it is over only when
// the stream and this are gone.
class Presence {
 public:
  explicit Presence(const Stream& connection);

  // It has neither ended the connection nor been silent for so long.
  bool lasts(std::chrono::milliseconds patience) const;

 private:
  Descriptor descriptor_;  // of its own: the stream may be closed by another thread
};

}  // namespace korvane::system
