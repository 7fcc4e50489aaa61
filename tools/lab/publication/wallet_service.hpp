#pragma once

#include <atomic>
#include <filesystem>

#include "chain/ledger/receipts/header_page.hpp"
#include "foundation/concurrency/threads/threads.hpp"
#include "foundation/system/sockets/listener.hpp"
#include "tools/lab/lab.hpp"

namespace korvane::lab {

// Answers wallets from the export directory of a node, as public services do: over plain HTTP,
// below "/api/v2/wallet/".
//   head                                    503 before there is one
//   checkpoint                              404 while none is final
//   headers?height=H&tip=T&from=F&limit=N   from a generation whose head is block T at height H
//   generations/H/T   chunks/ID   receipts/HEIGHT/ID
// A query behind the others is not looked at. For the laboratory alone there are "genesis", and
// "roots/ID" with the root of the note tree after a block.
class WalletService {
 public:
  // `directory` is that of a node, or the exported one itself.
  WalletService(std::filesystem::path directory, const system::SocketAddress& address);
  ~WalletService();

  system::SocketAddress address() const { return *listener_.local_address(); }

 private:
  struct Answer {
    unsigned status = 404;
    Bytes body;
  };

  void serve();
  Answer answer(std::string_view target) const;
  Answer headers(std::string_view query) const;
  Answer file(const std::string& name) const;  // 404 if it is missing or empty

  std::filesystem::path directory_;
  system::Listener listener_;
  std::atomic<bool> stopped_ = false;
  std::vector<Thread> threads_;
};

}  // namespace korvane::lab
