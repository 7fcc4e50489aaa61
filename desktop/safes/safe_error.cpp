#include "desktop/safes/safe_error.hpp"

#include <fmt/format.h>

#include <utility>

namespace korvane::safes {
namespace {

std::string text_with_number(const std::error_code& error) {
  return fmt::format("{} (os error {})", error.message(), error.value());
}

}  // namespace

std::string_view text(SafeError error) {
  switch (error) {
    case SafeError::io:
      return "The file operation could not be completed.";
    case SafeError::invalid_format:
      return "The safe is damaged or uses an unsupported format.";
    case SafeError::authentication:
      return "The password is incorrect or the safe is damaged.";
    case SafeError::invalid_password:
      return "Use a valid password of 1 to 1024 normalized UTF-8 bytes.";
    case SafeError::invalid_name:
      return "The name or destination is not supported.";
    case SafeError::read_only:
      return "The safe is open read-only.";
    case SafeError::busy:
      return "The safe is in use or needs to be reopened after a failed write.";
    case SafeError::limit:
      return "The safe's prototype limit has been reached.";
    case SafeError::random:
      return "Secure random generation failed.";
    case SafeError::unsupported:
      return "This filesystem operation is not supported.";
    case SafeError::name_taken:
      return "Another file of this name is already there.";
    case SafeError::disk_full:
      return "The disk is full.";
    case SafeError::file_changed:
      return "The file was changed while it was read. Import it again.";
    case SafeError::no_access:
      return "You do not have permission for this file or folder.";
    case SafeError::moved:
      return "The folder of this safe was moved or deleted. Open it where it is now.";
    case SafeError::destination_taken:
      return "The file operation could not be completed. A file of this name is already there: "
             "choose another name.";
    case SafeError::no_safe:
      return "The safe is damaged or uses an unsupported format. No vault is in this folder: the "
             "name of a vault's own folder ends in \".korvane\".";
    case SafeError::linked:
      return "The name or destination is not supported. It is a link: open the folder to which it "
             "leads.";
    case SafeError::refused_name:
      return "The file operation could not be completed. This disk takes no names with any of "
             "\\ : * ? \" < > | in them: choose another name.";
    case SafeError::conflicted_copies:
      return "The safe is damaged or uses an unsupported format. Move the conflicted copies out of "
             "its folder and keep them: they may list what another computer has stored.";
    case SafeError::piece_missing:
      return "The file operation could not be completed. A part of a stored file is missing: open "
             "the safe read-only to get at all others.";
    case SafeError::piece_damaged:
      return "The safe is damaged or uses an unsupported format. Only a stored file is: open the "
             "safe read-only to get at all others.";
    case SafeError::index_missing:
      return "The file operation could not be completed. The newest list of files is missing: if "
             "this folder is synchronised, wait until everything has arrived.";
  }
  std::unreachable();
}

SafeError safe_error(crypto::SealError error) {
  switch (error) {
    case crypto::SealError::authentication:
      return SafeError::authentication;
    case crypto::SealError::chunk_size:
      return SafeError::invalid_format;
    case crypto::SealError::invalid_password:
      return SafeError::invalid_password;
  }
  std::unreachable();
}

CommandError safe_operation_failed(std::string message) {
  return {"SAFE_OPERATION_FAILED", std::move(message)};
}

CommandError safe_operation_failed(SafeError error) {
  return safe_operation_failed(std::string(text(error)));
}

CommandError safe_operation_failed(const std::error_code& error) {
  return safe_operation_failed(text_with_number(error));
}

CommandError temporary_file_not_kept(const std::error_code& error) {
  return safe_operation_failed("failed to persist temporary file: " + text_with_number(error));
}

}  // namespace korvane::safes
