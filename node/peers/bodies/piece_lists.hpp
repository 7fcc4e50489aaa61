#pragma once

#include <deque>
#include <memory>
#include <mutex>

#include "chain/ledger/blocks/body.hpp"
#include "node/peers/bodies/piece_descriptor.hpp"

namespace korvane::peers::propagation {

// The descriptors of the bodies that peers have asked for last. To make one, this node must hash
// the whole body: strangers could keep it busy with questions that cost them nothing. Shared by all
// threads.
class PieceLists {
 public:
  static constexpr std::size_t MOST = 8;
  // What they hold at most.
  static constexpr std::uint64_t BYTES = MOST * Descriptor::encoded_size(ledger::LONGEST_BODY);

  using List = std::shared_ptr<const Authenticated>;

  // Fails if the body is not that of the header. A body whose descriptor is known is not read
  // again, so check each piece of it before it goes out.
  AuthenticationResult<List> of(const ledger::Header& header, ByteView body,
                                std::uint64_t maximum_length);

 private:
  struct Place {
    explicit Place(const Id& block) : block_id(block) {}

    const Id block_id;
    std::mutex making;  // whoever asks for the same body meanwhile waits for its list
    List list;
  };
  std::shared_ptr<Place> place_of(const Id& block_id);

  std::mutex mutex_;
  std::deque<std::shared_ptr<Place>> places_;  // the last one asked for in front
};

}  // namespace korvane::peers::propagation
