#pragma once

#include <map>
#include <memory>
#include <optional>

#include "foundation/concurrency/threads/guarded.hpp"
#include "foundation/system/sockets/address.hpp"

namespace korvane::sync {

// Connections of which nobody knows yet who has opened them, or what for. There are few places for
// them, and fewer for each address, so that no machine can take all.
class Newcomers {
 public:
  static constexpr std::size_t MOST = 8;
  static constexpr std::size_t MOST_EACH_ADDRESS = 2;
  static constexpr std::size_t MOST_EACH_SITE = 4;  // with many IPv6 networks

  // Free again when this is destroyed.
  class Place {
   public:
    Place(Newcomers& all, const system::IpAddress& address) : all_(all), address_(address) {}
    Place(const Place&) = delete;
    ~Place();
    // The peer has said what he wants: his address does not count any more.
    void known();

   private:
    Newcomers& all_;
    std::optional<system::IpAddress> address_;
  };
  // Null: there is none. It must not outlive this.
  std::shared_ptr<Place> enter(const system::IpAddress& address);
  bool full();

 private:
  struct Places {
    std::size_t taken = 0;
    std::map<system::IpAddress, std::size_t> by_address;
  };
  Guarded<Places> places_;
};

}  // namespace korvane::sync
