#pragma once

#include "node/peers/exchanges/peer.hpp"

// What two nodes with hole punching say on a connection of Route::probe, in place of a plain probe.
// Each message is the payload of an application frame with id 1:
//   0x70, token of 16 bytes   the probe; answered by 0x71 and the same token
namespace korvane::mesh {

// Both take 5 s at most.
peers::Reply<> punch(peers::Peer& peer);
// Answers either kind of probe.
peers::Reply<> respond_probe_or_punch(peers::Peer& peer);

}  // namespace korvane::mesh
