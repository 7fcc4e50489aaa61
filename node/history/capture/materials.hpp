#pragma once

#include "foundation/system/files/private_file.hpp"
#include "node/history/capture/error.hpp"
#include "node/history/capture/request.hpp"

namespace korvane::history {

// The open files of a checkpoint. They are read piece by piece, never as a whole.
struct Materials {
  system::PrivateFile certificate, witness, snapshot;

  // This checkpoint as an anchor at a height, with the digests of the files.
  HistoryResult<Anchor> anchor(std::uint64_t height, const Id& block_id) const;
};

}  // namespace korvane::history
