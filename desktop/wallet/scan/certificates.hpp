#pragma once

#include "desktop/wallet_engine/light_client/light_state.hpp"

namespace korvane::wallet {

// What the wallet services have shown of blocks that the network's signers have declared final. A
// service can hide its certificate and never forge one, so the highest one that holds binds every
// view of the chain, whoever supplies it.
class Certificates {
 public:
  explicit Certificates(const Id& network) : network_(network) {}

  // What is none is left out.
  void add(ByteView certificate);
  struct Highest {
    // What the signers have signed who are in office in a view, whether it holds the block or not.
    std::optional<wallet_engine::AnnouncedCheckpoint> block;
    // There is a higher one of later signers, of whom nobody can tell yet who they are.
    bool has_later = false;
  };
  Highest highest(const wallet_engine::LightState& view) const;

  enum class Standing : std::uint8_t {
    fits,     // the signed block is part of the view, or nothing is known to be final
    refuted,  // it holds another block in its place, or ends below
    // Its signers come into office only behind this view, if at all: a view in which they are in
    // office has precedence.
    unknown,
  };
  struct Verdict {
    Standing standing = Standing::fits;
    std::optional<wallet_engine::VerifiedCheckpoint> checkpoint;  // the highest that holds
  };
  Verdict judge(const wallet_engine::LightState& view) const;

 private:
  struct Shown {
    std::uint64_t anchor_height;
    std::uint64_t roster;
    Bytes certificate;
  };

  Id network_;
  std::vector<Shown> certificates_;  // the highest first
};

}  // namespace korvane::wallet
