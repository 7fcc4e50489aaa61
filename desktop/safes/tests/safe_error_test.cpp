#include "desktop/safes/safe_error.hpp"

#include <gtest/gtest.h>

namespace korvane::safes {
namespace {

TEST(SafeErrors, ReachTheWebInterfaceUnderOneCode) {
  const std::string code = "SAFE_OPERATION_FAILED";
  const std::error_code denied(EACCES, std::system_category());
  const struct {
    CommandError error;
    std::string message;
  } cases[] = {
      {safe_operation_failed(SafeError::io), "The file operation could not be completed."},
      {safe_operation_failed(SafeError::invalid_format),
       "The safe is damaged or uses an unsupported format."},
      {safe_operation_failed(SafeError::authentication),
       "The password is incorrect or the safe is damaged."},
      {safe_operation_failed(SafeError::invalid_password),
       "Use a valid password of 1 to 1024 normalized UTF-8 bytes."},
      {safe_operation_failed(SafeError::invalid_name), "The name or destination is not supported."},
      {safe_operation_failed(SafeError::read_only), "The safe is open read-only."},
      {safe_operation_failed(SafeError::busy),
       "The safe is in use or needs to be reopened after a failed write."},
      {safe_operation_failed(SafeError::limit), "The safe's prototype limit has been reached."},
      {safe_operation_failed(SafeError::random), "Secure random generation failed."},
      {safe_operation_failed(SafeError::unsupported),
       "This filesystem operation is not supported."},
      {safe_operation_failed(SafeError::name_taken), "Another file of this name is already there."},
      {safe_operation_failed(SafeError::disk_full), "The disk is full."},
      {safe_operation_failed(SafeError::file_changed),
       "The file was changed while it was read. Import it again."},
      {safe_operation_failed(SafeError::no_access),
       "You do not have permission for this file or folder."},
      {safe_operation_failed(denied), "Permission denied (os error 13)"},
      {temporary_file_not_kept(denied),
       "failed to persist temporary file: Permission denied (os error 13)"},
      {safe_operation_failed("own text"), "own text"},
  };
  for (const auto& [error, message] : cases) EXPECT_EQ(error, (CommandError{code, message}));
}

}  // namespace
}  // namespace korvane::safes
