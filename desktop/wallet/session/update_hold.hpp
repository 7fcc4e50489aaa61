#pragma once

#include <atomic>

namespace korvane::wallet {

// What the updater keeps others from. It raises the flags, and outlives whoever reads them.
struct UpdateHold {
  std::atomic<bool> installing = false;  // no wallet opens, and nobody mines
  std::atomic<bool> mining_blocked = false;
};

}  // namespace korvane::wallet
