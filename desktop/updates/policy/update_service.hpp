#pragma once

#include <functional>

#include "desktop/updates/manifest/manifest.hpp"
#include "foundation/concurrency/limits/cancellation.hpp"
#include "foundation/web_client/request.hpp"

namespace korvane::updates {

// The maker's server. What it sends is believed only if the maker has signed it.
class UpdateService {
 public:
  UpdateService(Maker maker, web_client::Client client)
      : maker_(std::move(maker)), client_(std::move(client)) {}

  const Maker& maker() const { return maker_; }

  Result<Policy> fetch_policy(const Cancellation& cancellation) const;
  // Fails with "package_invalid" unless the server sends exactly the archive that the manifest
  // names. An error of `store` ends the download.
  Result<> download(const Artifact& artifact, const std::function<Result<>(ByteView)>& store,
                    const Cancellation& cancellation) const;

 private:
  // Fails with `if_larger` if the file has more than `most` bytes.
  Result<Bytes> fetch(const std::string& url, std::size_t most, const char* if_larger,
                      const Cancellation& cancellation) const;

  Maker maker_;
  web_client::Client client_;
};

}  // namespace korvane::updates
