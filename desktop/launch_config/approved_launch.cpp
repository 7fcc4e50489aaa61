#include "desktop/launch_config/approved_launch.hpp"

#include <sstream>

#include "chain/addresses/public_network.hpp"

namespace korvane::launch_config {

const ApprovedLaunch& approved_launch() {
  static const ApprovedLaunch APPROVED = [] {
    ApprovedLaunch approved{
        from_hex<32>(KORVANE_LAUNCH_DIGEST), addresses::public_network().chain.network, {}};
    std::istringstream origins(KORVANE_WALLET_ORIGINS);
    for (std::string& origin : approved.wallet_origins) origins >> origin;
    return approved;
  }();
  return APPROVED;
}

}  // namespace korvane::launch_config
