#pragma once

#include "desktop/application/start/application.hpp"
#include "desktop/wallet/short_addresses/short_directory.hpp"

namespace korvane::application {

// The network that this installation belongs to, read once. Outlives the application that it joins.
class Network {
 public:
  Network(std::optional<platform::Path> data_directory, const Clock& clock);

  // Adds its commands. From now on the page hears of it.
  void join(Application& application);

  const wallet::InstalledChain& chain() const { return chain_; }
  wallet::ShortDirectory& short_addresses() { return short_addresses_; }

 private:
  const std::optional<platform::Path> data_directory_;
  const wallet::InstalledChain chain_;
  Application* application_ = nullptr;  // set before anything runs
  wallet::ShortDirectory short_addresses_;
};

}  // namespace korvane::application
