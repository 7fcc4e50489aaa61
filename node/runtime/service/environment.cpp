#include "node/runtime/service/environment.hpp"

#include <sys/resource.h>

#include <cstdlib>
#include <filesystem>

namespace korvane::runtime {

namespace {

std::string_view variable(const char* name) {
  const char* value = std::getenv(name);
  return value == nullptr ? std::string_view() : value;
}

std::optional<std::string> setting(const char* name) {
  const char* value = std::getenv(name);
  if (value == nullptr) return std::nullopt;
  return value;
}

}  // namespace

bool on_build_machine() {
  const std::string_view ci = variable("CI");
  return std::getenv("GITHUB_ACTIONS") != nullptr || ci == "1" || ci == "true";
}

Result<> refuse_isolated_production(const std::string& directory) {
  std::error_code error;
  const auto entry = std::filesystem::symlink_status(
      std::filesystem::path(directory) / "isolated-production", error);
  if (std::getenv("PELMIRA_ZER2_ISOLATED_PRODUCTION") != nullptr ||
      entry.type() != std::filesystem::file_type::not_found) {
    return fail("isolated production control requires a supported rehearsal build");
  }
  return {};
}

std::optional<std::string> submission_socket() { return setting("PELMIRA_ZER2_SUBMIT_SOCKET"); }

std::optional<std::string> history_release() { return setting("PELMIRA_ZER2_HISTORY_RELEASE"); }

void allow_many_files() {
  rlimit limit{};
  if (getrlimit(RLIMIT_NOFILE, &limit) != 0) return;
  limit.rlim_cur = limit.rlim_max;
  std::ignore = setrlimit(RLIMIT_NOFILE, &limit);
}

}  // namespace korvane::runtime
