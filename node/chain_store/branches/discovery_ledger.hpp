#pragma once

#include <cstdint>
#include <expected>
#include <functional>
#include <map>
#include <optional>
#include <string_view>
#include <vector>

#include "node/chain_store/branches/branch_store.hpp"

namespace korvane::chain_store::branches {

// Why a discovery does not go on. The texts are the names with a capital letter at each word.
enum class DiscoveryError : std::uint8_t {
  configuration,      // this is no block to look for
  expired,            // the time for this branch is over
  capacity,           // this peer has had its share
  unknown_candidate,  // never begun, or forgotten
  in_flight,          // a request must come back first
  complete,           // there is nothing left to ask for
  stale_request,      // nobody waits for this answer
  invalid_header,     // not the one that was asked for
  ancestor_mismatch,  // the way to our own chain is not known yet
};
std::string_view text(DiscoveryError error);
// Whether it is no fault of anybody: ask again later.
constexpr bool passes(DiscoveryError error) {
  return error == DiscoveryError::expired || error == DiscoveryError::capacity ||
         error == DiscoveryError::in_flight || error == DiscoveryError::complete;
}
template <class T = void>
using DiscoveryResult = std::expected<T, DiscoveryError>;

struct DiscoveryLimits {
  std::size_t candidates = 8;     // branches at a time, of which two may be unfinished
  std::uint64_t requests = 1024;  // this and the next two: in one window
  std::uint64_t headers = 2048;
  std::uint64_t body_bytes = std::uint64_t{4} << 30;
  std::size_t candidate_headers = 1024;  // of one branch
  std::uint32_t questions = 4;           // for the same header
  std::uint64_t candidate_ms = 900'000;
  std::uint64_t window_ms = 3'600'000;
  std::size_t held_headers = std::size_t{1} << 18;  // of all peers together: 50 MB
};

// What was asked. It names the request until it comes back, answered or not.
struct DiscoveryRequest {
  std::uint64_t ledger = 0;  // of this window
  std::uint64_t id = 0;
  Id peer;
  Id candidate;
  Position block;
  bool body = false;  // else its header
};

// The books of what one peer tells about other branches than ours: which ones, how far back each is
// known, what it was asked and what that has cost. One peer cannot use up what another needs.
//
// A branch is followed from its tip back, header by header, until it meets our own chain; then come
// the bodies. Times are milliseconds that never run backwards.
class DiscoveryLedger {
 public:
  DiscoveryLedger(const Id& peer, const Id& chain_id, const DiscoveryLimits& limits,
                  std::uint64_t now);

  // Begins anew once the window is over.
  void renew_expired_window(std::uint64_t now);

  // The next header wanted. `done`: it is the block at which the branch leaves our chain.
  struct Cursor {
    Position block;
    bool done = false;
  };
  // A branch that is known already goes on.
  DiscoveryResult<Cursor> begin(const Position& tip, std::uint64_t now);
  DiscoveryResult<DiscoveryRequest> request(const Id& candidate, std::uint64_t now);
  // A header that was found on this node, or came as an answer.
  DiscoveryResult<Cursor> receive_header(const Id& candidate, const ledger::Header& header,
                                         std::uint64_t now);
  DiscoveryResult<> confirm_ancestor(const Id& candidate, std::uint64_t now);
  // The headers behind the ancestor, the oldest first.
  DiscoveryResult<std::vector<ledger::Header>> path(const Id& candidate, std::uint64_t now);

  DiscoveryResult<DiscoveryRequest> request_body(const Id& candidate, const Position& block,
                                                 std::uint64_t now);
  // The request is over, whatever came.
  DiscoveryResult<> finish_request(const DiscoveryRequest& request, std::uint64_t now);
  DiscoveryResult<> charge_body(std::uint64_t bytes);

  // There is nothing more to learn of this branch. `light`: because it cannot win by its work, and
  // whoever wants it all the same drops it and begins anew.
  void finish(const Id& candidate, bool light = false);
  bool finished(const Id& candidate) const;
  bool finished_as_light(const Id& candidate) const;
  // Bodies that had arrived are gone: whatever was complete may not be so any more.
  void look_again() {
    std::erase_if(candidates_,
                  [](const auto& entry) { return entry.second.finished && !entry.second.light; });
  }
  // It leads nowhere.
  void drop(const Id& candidate) { candidates_.erase(candidate); }
  // The peer made it up: it is not asked any more in this window.
  void distrust();
  bool distrusted() const { return distrusted_; }

  std::size_t held_headers() const;

 private:
  struct Candidate {
    std::vector<ledger::Header> headers;  // the newest first
    Cursor cursor;
    std::uint64_t tip_height = 0;
    std::uint64_t deadline = 0;
    std::uint32_t questions = 0;  // for the header at the cursor
    std::optional<std::uint64_t> header_request;
    std::map<std::uint64_t, Id> body_requests;
    bool finished = false, light = false;

    bool waiting() const { return header_request || !body_requests.empty(); }
  };
  DiscoveryResult<> check_time(std::uint64_t now) const;
  DiscoveryResult<Candidate*> find(const Id& candidate, std::uint64_t now);

  Id peer_, chain_id_;
  DiscoveryLimits limits_;
  std::uint64_t window_ = 0;  // its number, unique in this process
  std::uint64_t end_ = 0;
  std::uint64_t requests_ = 0, headers_ = 0, body_bytes_ = 0;
  bool distrusted_ = false;
  std::map<Id, Candidate> candidates_;
};

}  // namespace korvane::chain_store::branches
