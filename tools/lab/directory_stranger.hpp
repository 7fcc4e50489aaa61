#pragma once

#include <atomic>

#include "node/sync/mesh_sessions/directory_exchange.hpp"
#include "tools/lab/directory_service.hpp"

namespace korvane::lab {

// A peer who means no good when it comes to short addresses. What he asks for himself he takes as
// slowly as he may, so that nobody else gets his place.
class DirectoryStranger final : public sync::DirectoryExchange {
 public:
  enum class Way {
    heads,   // shows heads and has no pages for them
    cut,     // has all pages, each of which begins and ends elsewhere
    spoilt,  // has pages of which one byte is wrong
  };
  DirectoryStranger(const DirectoryService& service, Way way) : service_(service), way_(way) {}

  bool fetch(peers::Peer& peer, const Cancellation& end) override;
  bool serve(peers::Peer& peer, std::uint64_t request, const Cancellation& end) override;
  bool has_more(const Id&) override { return false; }

  std::size_t asked() const { return asked_; }    // how often somebody wanted to hear him
  std::size_t places() const { return places_; }  // that he had

 private:
  Bytes page_for(std::size_t head, std::size_t start) const;

  const DirectoryService& service_;
  const Way way_;
  std::atomic<std::size_t> asked_ = 0, places_ = 0;
};

}  // namespace korvane::lab
