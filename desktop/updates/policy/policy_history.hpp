#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "desktop/updates/manifest/manifest.hpp"
#include "foundation/system/files/private_directory.hpp"

namespace korvane::updates {

// What update-policy.json holds.
struct PolicyRecord {
  SignedPolicy current;
  // For each version that is demanded from some height on, the policy with the lowest one.
  std::vector<SignedPolicy> mandatory;
  // Every archive that was ever announced, by "PLATFORM:VERSION".
  std::map<std::string, Artifact> bindings;
  std::optional<std::uint64_t> highest_verified_height;

  static Result<PolicyRecord> parse(ByteView text);
  std::string text() const;
};

// A release as the user sees it.
struct Release {
  std::string id;  // "1.2.3:45", the version and the revision of its manifest
  std::string version;
  std::string notes;
  std::uint64_t size = 0;
};

struct Offer {
  Release release;
  Artifact artifact;
};

// The policies that this installation has accepted: which release is on offer, and whether mining
// has to wait for it. Once announced, an archive never changes, and no deadline moves away.
class PolicyHistory {
 public:
  // Both outlive this. `place` is the directory's path.
  PolicyHistory(const Maker& maker, const system::PrivateDirectory& directory,
                std::filesystem::path place, Version running, std::uint8_t cohort)
      : maker_(maker),
        directory_(directory),
        place_(std::move(place)),
        running_(running),
        cohort_(cohort) {}

  // What was saved. If it cannot be used it is put aside, and mining is held until the next policy
  // is accepted, with which a new record begins: also by later runs of the application.
  Result<> load();
  // "failed": it is in force but could not be saved, which holds mining too.
  Result<> accept(Policy policy);
  std::optional<Offer> offer() const;

  // So high the chain is for sure. True if another deadline has passed with it.
  Result<bool> observe_height(std::uint64_t height);
  bool holds_mining() const { return broken_ || overdue().has_value(); }
  // No record could be read, or none written.
  bool broken() const { return broken_; }

 private:
  Result<> restore(PolicyRecord record);
  Result<> note_deadline(const Policy& policy, PolicyRecord& record);
  Result<> save();
  std::optional<Version> overdue() const;

  const Maker& maker_;
  const system::PrivateDirectory& directory_;
  const std::filesystem::path place_;
  const Version running_;
  const std::uint8_t cohort_;
  std::optional<Manifest> current_;
  std::optional<PolicyRecord> record_;
  std::map<Version, std::uint64_t> deadlines_;
  std::optional<std::uint64_t> height_;
  bool broken_ = false;
};

// 0 to 99, the same for ever for an installation. Releases reach the low numbers first.
std::uint8_t cohort_of(const FixedBytes<16>& installation);

}  // namespace korvane::updates
