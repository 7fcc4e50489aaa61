#include "node/sync/rounds/fork_search.hpp"

#include "node/peers/exchanges/body_exchange.hpp"
#include "node/peers/exchanges/header_exchange.hpp"

namespace korvane::sync {

using chain_driver::BodyStep;
using chain_driver::CheckStep;
using chain_driver::DiscoveryMode;
using chain_driver::DiscoveryRequest;
using chain_driver::DiscoveryStep;
using chain_driver::HeaderStep;
using chain_driver::Owner;

namespace {

class ForkSearch {
 public:
  ForkSearch(peers::Peer& peer, const RoundContext& context, RequestIds& ids,
             std::uint32_t allowance)
      : peer_(peer), context_(context), ids_(ids), allowance_(allowance) {}

  // False: there is nothing more to learn, or not now.
  RoundResult<bool> go_on(const peers::BlockPosition& target) {
    if (allowance_ == 0) return false;
    const DiscoveryMode mode =
        peer_.settings.mesh_version ? DiscoveryMode::mesh : DiscoveryMode::pinned;
    DiscoveryStep step = KORVANE_TRY(ask(context_.with_owner, [&](Owner& owner) {
      return owner.branch_discovery_next({target.height, target.block_id}, peer_.fingerprint(),
                                         mode);
    }));
    if (std::holds_alternative<CheckStep>(step)) return true;
    if (const auto* header = std::get_if<HeaderStep>(&step)) return fetch(*header);
    if (auto* body = std::get_if<BodyStep>(&step)) return fetch(*body);
    return false;
  }

 private:
  // A request that was handed out comes back, whatever happens.
  class Carried {
   public:
    Carried(const RoundContext& context, const DiscoveryRequest& request)
        : context_(context), request_(request) {}
    ~Carried() {
      if (returned_) return;
      std::ignore = ask(context_.with_owner,
                        [this](Owner& owner) { return owner.discovery_deferred(request_); });
    }
    void returned() { returned_ = true; }

   private:
    const RoundContext& context_;
    const DiscoveryRequest& request_;
    bool returned_ = false;
  };

  // Whether the peer can be asked by block id, and may still be asked.
  RoundResult<bool> may_ask() {
    if (peer_.facts.exact_blocks != true) {
      const std::uint64_t id = KORVANE_TRY(ids_.next());
      const bool exact = KORVANE_TRY(in_round(probe_exact_blocks(peer_, id)));
      --allowance_;
      if (!exact || allowance_ == 0) return false;
    }
    --allowance_;
    return true;
  }

  RoundResult<bool> fetch(const HeaderStep& step) {
    Carried carried(context_, step.request);
    const bool allowed = KORVANE_TRY(may_ask());
    if (!allowed) return false;
    const std::uint64_t id = KORVANE_TRY(ids_.next());
    const auto header = KORVANE_TRY(in_round(
        fetch_header_by_id(peer_, id, {step.request.block.height, step.request.block.block_id})));
    carried.returned();
    KORVANE_TRY(ask(context_.with_owner,
                    [&](Owner& owner) { return owner.discovery_received(step.request, header); }));
    return true;
  }

  RoundResult<bool> fetch(BodyStep& step) {
    Carried carried(context_, step.request);
    const bool allowed = KORVANE_TRY(may_ask());
    if (!allowed) return false;
    const std::uint64_t id = KORVANE_TRY(ids_.next());
    const auto fetched = fetch_body(peer_, id, step.header, step.claim.deadline(), &step.claim);
    if (!fetched && fetched.error() == peers::Code::not_available) return false;
    if (!fetched) return std::unexpected(RoundError::of(fetched.error()));
    KORVANE_TRY(in_round(or_text(step.claim.check_active(std::chrono::steady_clock::now()),
                                 "body ownership expired before retention")));
    carried.returned();
    KORVANE_TRY(ask(context_.with_owner, [&](Owner& owner) {
      return owner.discovery_body(step.request, step.header, fetched->body.body());
    }));
    step.claim.lease().mark_terminal();
    return true;
  }

  peers::Peer& peer_;
  const RoundContext& context_;
  RequestIds& ids_;
  std::uint32_t allowance_;
};

}  // namespace

RoundResult<> discover_fork(peers::Peer& peer, const RoundContext& context, RequestIds& ids,
                            const peers::BlockPosition& target, std::uint32_t allowance) {
  ForkSearch search(peer, context, ids, allowance);
  for (;;) {
    const bool more = KORVANE_TRY(search.go_on(target));
    if (!more) return {};
  }
}

}  // namespace korvane::sync
