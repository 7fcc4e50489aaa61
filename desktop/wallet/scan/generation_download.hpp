#pragma once

#include "desktop/wallet/scan/chain_scan.hpp"

namespace korvane::wallet {

// On a network of tests a single service on this machine supplies the whole history at once, and
// nothing authenticates it. Nothing of it is kept.
ServiceResult<ScanPoint> download_generation(const ScanTools& tools, const ServiceClient& client);

}  // namespace korvane::wallet
