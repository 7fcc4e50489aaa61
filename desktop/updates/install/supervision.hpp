#pragma once

#include <optional>
#include <span>
#include <string>

#include "desktop/platform/application_bundle.hpp"
#include "desktop/updates/install/control_directory.hpp"

namespace korvane::updates {

// The first argument of a program that looks after an installation, and of a new version that is
// only to show that it runs; the nonce stands behind that one.
inline constexpr const char* SUPERVISOR_ARGUMENT = "--korvane-desktop-update-supervisor";
inline constexpr const char* HEALTH_ARGUMENT = "--korvane-desktop-update-health";

// Whom a health run tells that it is well.
struct HealthProbe {
  Path control;
  std::string nonce;
};

struct Beginning {
  std::optional<int> exit_status;         // the process has done its work already
  std::optional<HealthProbe> health_run;  // it starts only to show that it can
};

// The first thing that the program does. Looks after an installation, or ends one that was
// interrupted. Whatever has happened, the application opens. If it had to wait for another one to
// end, it asks again: that one may have begun an installation.
Beginning begin(const platform::ApplicationBundle& bundle, std::span<const std::string> arguments);

// The status with which a health run ends now. `check` looks whether this installation is whole.
int report_health(const HealthProbe& probe, const std::string& own_version,
                  const std::function<Result<>()>& check);

// Whether the last installation of this folder ended with the earlier version.
bool was_rolled_back(const Path& bundle);

}  // namespace korvane::updates
