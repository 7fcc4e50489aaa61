#pragma once

#include <functional>
#include <span>

#include "desktop/wallet/payments/engine.hpp"
#include "desktop/wallet_engine/keys/wallet_material.hpp"

// The one file that a wallet cannot do without: its secret, sealed under the password.
namespace korvane::wallet {

using SealedWallet = wallet_engine::WalletMaterial::Sealed;

WordResult<SealedWallet> read_existing_wallet(const std::filesystem::path& custody_file);
// "already_exists" if there is anything at all.
WordResult<bool> check_no_wallet(const std::filesystem::path& custody_file);
// A file of the user's, of at most a byte more than a wallet has.
WordResult<Bytes> read_wallet_backup(const std::filesystem::path& file);

// Never replaces anything.
WordResult<bool> persist_custody(const std::filesystem::path& custody_file, ByteView sealed);
// Keeps the earlier file beside it, for good. Only if that still is `previous`, as
// `read_wallet_backup` gives it, and `check` agrees once more. It may be damaged: then no password
// opens it, and nothing but the words helps. `useless` are records that go with the earlier file.
WordResult<bool> replace_recovered_wallet(const std::filesystem::path& custody_file,
                                          ByteView previous, const SealedWallet& next,
                                          const std::function<WordResult<bool>()>& check,
                                          std::span<const std::string> useless = {});

// Where there is no wallet, the records of one that somebody has removed would stand in the way of
// the next one. They are kept beside it, for good, under another name.
WordResult<bool> put_records_aside(const std::filesystem::path& custody_file);

}  // namespace korvane::wallet
