#pragma once

#include <list>
#include <thread>

#include "foundation/system/sockets/listener.hpp"
#include "node/bootstrap/testing/checkpoint_source.hpp"
#include "node/mesh/discovery/connector.hpp"

namespace korvane::bootstrap {

// A node on this machine that serves an offered chain, in this process, until it is destroyed.
class SourceServer {
 public:
  // `number` chooses its keys.
  SourceServer(const ledger::Genesis& genesis, std::uint8_t number,
               std::unique_ptr<OfferedChain> chain, SourceWay way = SourceWay::honest);
  ~SourceServer();

  system::SocketAddress address() const { return listener_.local_address().value(); }
  const identity::Descriptor& descriptor() const { return descriptor_; }
  // What it offers from now on.
  void offer(std::unique_ptr<OfferedChain> chain) { *chain_.lock_always() = std::move(chain); }
  std::size_t served_receipts() { return (*chain_.lock_always())->served_receipts(); }
  std::size_t connections() const { return connections_; }

 private:
  void run();

  const SourceWay way_;
  Guarded<std::unique_ptr<OfferedChain>> chain_;
  const identity::Descriptor descriptor_;
  const std::unique_ptr<const mesh::Connector> connector_;
  const system::Listener listener_;
  std::atomic<std::size_t> connections_ = 0;
  const Cancellation stop_;
  std::thread thread_;
};

}  // namespace korvane::bootstrap
