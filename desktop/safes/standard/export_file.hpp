#pragma once

#include <string>

#include "desktop/safes/standard/early_writes.hpp"
#include "foundation/system/files/descriptor.hpp"

namespace korvane::safes {

// A file outside of the safe that takes what is exported. It gets its name once it is whole: who
// finds it can rely on it, whatever ended the export. Where the file system knows no files without
// a name, it has one of its own beside its place until then.
class ExportFile {
 public:
  // `folder` need not be readable. Fails with EEXIST if there is something called `name`.
  static system::FileResult<ExportFile> create(system::Descriptor folder, std::string name,
                                               unsigned mode);
  ExportFile(ExportFile&&) = default;
  // Leaves nothing behind unless `publish` has succeeded.
  ~ExportFile();

  system::FileResult<> write(ByteView bytes);
  // When it returns, the file is on the disk under its name. Never replaces one.
  system::FileResult<> publish();

 private:
  ExportFile(system::Descriptor folder, std::string name)
      : folder_(std::move(folder)), name_(std::move(name)) {}

  system::Descriptor folder_;
  system::Descriptor file_;
  std::string name_;
  std::string temporary_;  // what it is called until it is published, if it has a name
  EarlyWrites early_;
};

}  // namespace korvane::safes
