#include "node/publication/host/saved_authorization.hpp"

#include "node/publication/checkpoints/checkpoint_terms.hpp"

namespace korvane::publication {

using ledger::Header;
using ledger::Statement;

Result<std::optional<SavedAuthorization>> find_authorization(const Statement& statement,
                                                             const KnownHeaders& headers) {
  const std::uint64_t authorization = statement.authorization_height;
  const auto is_canonical = [&](std::uint64_t height, const Id& block_id) -> Result<bool> {
    if (height > headers.height) return false;
    const Header header = KORVANE_TRY(headers.canonical(height));
    return header.id() == block_id;
  };
  const bool ours = KORVANE_TRY(is_canonical(authorization, statement.authorization_block_id));
  if (ours) return SavedAuthorization{KORVANE_TRY(headers.canonical(authorization)), true};

  if (authorization > headers.height && authorization - headers.height > CONFIRMATIONS) {
    return std::nullopt;
  }
  const auto found = KORVANE_TRY(headers.branch(authorization, statement.authorization_block_id));
  std::optional<Header> next = found;
  for (std::uint64_t steps = 0; next && steps < CONFIRMATIONS; ++steps) {
    if (next->height <= statement.anchor_height) return std::nullopt;
    const std::uint64_t height = next->height - 1;
    const Id parent = next->parent_id;
    const bool joins = KORVANE_TRY(is_canonical(height, parent));
    if (joins) return SavedAuthorization{*found, false};
    next = KORVANE_TRY(headers.branch(height, parent));
  }
  return std::nullopt;
}

}  // namespace korvane::publication
