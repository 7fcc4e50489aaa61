#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "foundation/system/files/private_directory.hpp"
#include "node/history/capture/error.hpp"
#include "node/history/capture/results.hpp"

namespace korvane::history {

// A file that was read and found right, with what the system said of it. Whoever exchanges or
// rewrites it afterwards changes that.
struct Pin {
  struct Identity {
    std::int64_t modified_seconds = 0, modified_nanoseconds = 0;
    std::int64_t changed_seconds = 0, changed_nanoseconds = 0;
    std::uint64_t device = 0, inode = 0, size = 0;

    bool operator==(const Identity&) const = default;
  };

  std::string path;
  Identity identity;

  static HistoryResult<Identity> identify(const std::string& path);
  HistoryResult<> check() const;
};
using Pins = std::vector<std::shared_ptr<const Pin>>;

// A capture that lies in files: what a verifier has read from a node. In the folder of the session,
// "captures/" and the capture's id in hex, stand
//   inventory.json   closed.json   object-0   object-1   …
// It must belong to this user alone, and so must they.
class FileArchive {
 public:
  static constexpr std::size_t MOST_OBJECTS = 4100;

  // Only a capture that was made for this very request.
  static HistoryResult<FileArchive> open(const std::filesystem::path& session, const Id& capture_id,
                                         const Request& expected);

  const Inventory& inventory() const { return inventory_; }
  const Closed& closed() const { return closed_; }

  // A whole object, of at most so many bytes. From now on its file must stay as it is.
  HistoryResult<Bytes> original(std::uint64_t object, std::uint64_t most);
  // The files of all objects, once each was read and while none has changed.
  HistoryResult<Pins> seal() const;

 private:
  FileArchive(std::string path, system::PrivateDirectory folder, Inventory inventory,
              const Closed& closed);

  std::string path_;
  system::PrivateDirectory folder_;
  Inventory inventory_;
  Closed closed_;
  Pins pins_;  // null pointers for objects that nobody has read
};

}  // namespace korvane::history
