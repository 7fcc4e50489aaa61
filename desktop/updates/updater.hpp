#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "desktop/updates/install/installation.hpp"
#include "desktop/updates/policy/policy_history.hpp"
#include "foundation/concurrency/threads/threads.hpp"

namespace korvane::updates {

// What the web interface shows.
struct Status {
  std::string state;  // "current", "available", …
  bool mining_blocked = false;
  std::optional<Release> release;    // on offer
  std::optional<std::string> error;  // a word of failures.hpp

  JsonValue to_json() const;
};

// Knows whether there is a newer release, holds mining when one is overdue, and installs it when
// the user asks for it. Any thread may call.
class DesktopUpdater {
 public:
  // All of it outlives the updater.
  struct Services {
    std::optional<Path> data_directory;
    const platform::ApplicationBundle& bundle;
    std::string version;                // that runs
    std::optional<Maker> maker;         // none: there are no updates
    std::string root_certificate = {};  // of the maker's server; empty: those of this machine
    // Read by others without a lock.
    std::atomic<bool>& installing;
    std::atomic<bool>& mining_blocked;
    std::function<void(const Status&)> changed;
    std::function<void()> stop_mining;  // for a policy: without waiting
    // How high the chain is, as far as the node or the wallet have verified it.
    std::function<std::optional<std::uint64_t>()> verified_height;
    InstallationSteps installation;
  };
  explicit DesktopUpdater(Services services);
  ~DesktopUpdater();

  // Reads what is saved. Before anything else, and before mining could begin.
  void start();
  // Looks for releases from now on, every six hours, and follows the chain.
  void monitor();
  // No more of this, and no installation. Waits until the threads have ended.
  void end();

  Status status();
  Result<Status> check();
  // Of the release that the user has seen. Takes as long as the download.
  Result<> install(const std::string& release_id);
  void observe_height(std::uint64_t height);

 private:
  struct State;
  struct Running;

  Path folder() const;  // of its own data
  Result<std::unique_ptr<Running>> begin();
  Result<Offer> confirm_offer(const std::string& release_id);
  Result<> download_and_install(const std::string& release_id);
  void notify();
  bool sleep(std::chrono::seconds time);  // false: the end has come

  const Services services_;
  std::unique_ptr<Running> running_;    // set once, by `start`
  std::optional<std::string> failure_;  // why `start` could not do its work
  const Cancellation end_;
  std::mutex sleep_mutex_;
  std::condition_variable ending_;
  std::vector<Thread> threads_;
};

}  // namespace korvane::updates
