#include "node/bootstrap/download/offer_paths.hpp"

#include <algorithm>

namespace korvane::bootstrap {

namespace {

constexpr std::string_view PREFIX = "signed-bootstrap-offers-";
constexpr std::size_t MOST_OFFERS = 12;

// The folders in a folder. What cannot be read is left out.
std::vector<Path> folders_in(const Path& directory) {
  std::vector<Path> folders;
  std::error_code error;
  std::filesystem::directory_iterator entry(directory, error);
  for (; !error && entry != std::filesystem::directory_iterator(); entry.increment(error)) {
    std::error_code unknown;
    if (entry->symlink_status(unknown).type() == std::filesystem::file_type::directory) {
      folders.push_back(entry->path());
    }
  }
  return folders;
}

bool names_id(std::string_view text) { return from_hex<32>(text).has_value(); }

}  // namespace

Path offer_quarantine_path(const Path& directory, const Manifest& offer) {
  return directory / (std::string(PREFIX) + to_hex(offer.statement().anchor_block_id)) /
         to_hex(offer.binding);
}

std::vector<Path> retained_offer_paths(const Path& directory, const Path& current) {
  struct Found {
    std::filesystem::file_time_type time;
    Path path;
  };
  std::vector<Found> found;
  for (const Path& checkpoint : folders_in(directory)) {
    const std::string name = checkpoint.filename().string();
    if (!name.starts_with(PREFIX) || !names_id(std::string_view(name).substr(PREFIX.size()))) {
      continue;
    }
    for (const Path& offer : folders_in(checkpoint)) {
      if (offer == current || !names_id(offer.filename().string())) continue;
      std::error_code error;
      const auto time = std::filesystem::last_write_time(offer, error);
      if (!error) found.push_back({time, offer});
    }
  }
  std::ranges::sort(found, std::greater(), &Found::time);
  if (found.size() > MOST_OFFERS) found.resize(MOST_OFFERS);
  std::vector<Path> paths;
  for (Found& one : found) paths.push_back(std::move(one.path));
  return paths;
}

}  // namespace korvane::bootstrap
