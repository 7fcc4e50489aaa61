#pragma once

#include "foundation/values/bytes/bytes.hpp"

namespace korvane::chain_driver {

// The headers that may become the next blocks, and who fetches their bodies: what the chain's owner
// asks of it and tells it. All calls come under the owner lock; the hub takes only its own.
class HeaderHub {
 public:
  virtual ~HeaderHub() = default;

  // Whether somebody already waits for a source of this block's body.
  virtual bool waiting_for_source(const Id& block_id) const = 0;
};

}  // namespace korvane::chain_driver
