#pragma once

#include <cstddef>
#include <string_view>

#include "foundation/values/bytes/bytes.hpp"

namespace korvane {

// A file that the build has packed into the program (`korvane_embed` in cmake).
struct EmbeddedFile {
  std::string_view path;  // within the packed folder, such as "/assets/page.css"
  std::size_t size = 0;
  ByteView brotli;  // the compressed content
};

}  // namespace korvane
