#pragma once

#include "foundation/system/files/private_file.hpp"
#include "node/history/capture/error.hpp"
#include "node/history/capture/request.hpp"

namespace korvane::history {

// The open files of a checkpoint. They are read piece by piece, never as a whole.
struct Materials {
  system::PrivateFile certificate, witness, snapshot;

  // Returns the anchor for this checkpoint, with the digests of its files.
  HistoryResult<Anchor> anchor(std::uint64_t height, const Id& block_id) const;
};

}  // namespace korvane::history
