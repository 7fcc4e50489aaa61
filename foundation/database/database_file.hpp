#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <utility>

#include "foundation/database/database.hpp"
#include "foundation/database/failure.hpp"

namespace korvane::database {

class Descriptor {
 public:
  explicit Descriptor(int number = -1) : number_(number) {}
  Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
  Descriptor& operator=(Descriptor&& other) noexcept {
    std::swap(number_, other.number_);
    return *this;
  }
  ~Descriptor();

  int get() const { return number_; }
  explicit operator bool() const { return number_ >= 0; }

 private:
  int number_;
};

// A name in an open directory: it stays right when a folder above is renamed.
struct Place {
  static DatabaseResult<Place> find(const std::filesystem::path& path);

  DatabaseResult<FileIdentity> identity() const;  // of a regular file; links are not followed
  DatabaseResult<> remove() const;  // the file and its lock file, as far as they exist
  DatabaseResult<> flush() const;   // the directory

  Descriptor directory;
  std::string name;
};

// The file of one open database. Of each file there is one object in a process, and while it lives
// no other process gets one.
class DatabaseFile {
 public:
  static DatabaseResult<std::unique_ptr<DatabaseFile>> create(const std::filesystem::path& path);
  static DatabaseResult<std::unique_ptr<DatabaseFile>> open(const std::filesystem::path& path);
  DatabaseFile(const DatabaseFile&) = delete;
  DatabaseFile& operator=(const DatabaseFile&) = delete;
  ~DatabaseFile();

  int descriptor() const { return file_.get(); }
  FileIdentity identity() const { return identity_; }
  // Whether its name still leads to this file.
  bool in_place() const;
  // Whether there is no room for this file to grow.
  bool disk_full() const;
  // A new lock file for the engine. The old one holds nothing once its process has ended.
  DatabaseResult<> renew_lock_file() const;

 private:
  friend DatabaseResult<> rename_database(const std::filesystem::path&,
                                          const std::filesystem::path&);
  DatabaseFile(Place place, Descriptor file, FileIdentity identity)
      : place_(std::move(place)), file_(std::move(file)), identity_(identity) {}
  static DatabaseResult<std::unique_ptr<DatabaseFile>> take(Place place, Descriptor file);

  Place place_;  // guarded by the list of open files
  Descriptor file_;
  FileIdentity identity_;
};

}  // namespace korvane::database
