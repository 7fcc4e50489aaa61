#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "desktop/platform/window.hpp"
#include "foundation/values/bytes/embedded_file.hpp"

namespace korvane::application {

// The files of the web interface, as the build has packed them.
class Assets {
 public:
  explicit Assets(std::span<const EmbeddedFile> files) : files_(files) {}

  // Nothing if there is no file of exactly this path, or if it is damaged.
  std::optional<Bytes> get(std::string_view path) const;
  // What the web view is served for an address. An unknown path gives the page: it has one for all.
  std::optional<platform::PageFile> serve(std::string_view encoded_path) const;

 private:
  std::span<const EmbeddedFile> files_;
};

}  // namespace korvane::application
