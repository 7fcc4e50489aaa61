#pragma once

#include "node/publication/checkpoints/checkpoint_terms.hpp"
#include "node/publication/host/observer.hpp"

namespace korvane::publication {

// Ready while the chain is as it was when this was made, and the observer sees no trouble. It must
// not outlive the observer's lock.
class ResidentSigningReadiness final : public SigningReadiness {
 public:
  ResidentSigningReadiness(const Observer& observer, const chain_store::Store& store)
      : observer_(observer), then_(Context::of(store)) {}

  Readiness guard(const chain_store::Store& store) const override;

 private:
  struct Context {
    ImmutableContext chain;
    Id tip;
    Id roster_digest;

    static Context of(const chain_store::Store& store);
    bool operator==(const Context&) const = default;
  };

  const Observer& observer_;
  const Context then_;
};

}  // namespace korvane::publication
