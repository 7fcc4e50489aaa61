#include "desktop/wallet_engine/keys/wallet_keys.hpp"

#include "chain/proofs/notes/hasher.hpp"
#include "foundation/crypto/hashing/blake3.hpp"
#include "foundation/values/bytes/endian.hpp"

namespace korvane::wallet_engine {
namespace {

const crypto::HashContext SPEND_KEY("pelmira native wallet spend key v1");
const crypto::HashContext VIEW_KEY("pelmira native wallet ML-KEM view key v1");
const crypto::HashContext CHANGE_KEY("pelmira native wallet sender change key v1");
const crypto::HashContext SCHEDULING_KEY("pelmira native wallet automatic note scheduling v1");

// What every key is made from. The hasher wipes itself.
class Source {
 public:
  Source(const Id& network, const SecretArray<32>& seed, std::uint32_t account)
      : network_(network), seed_(seed) {
    store_le(account_, account);
  }

  void derive(const crypto::HashContext& label, std::span<std::uint8_t> out) const {
    label.start().update(seed_.view()).update(network_).update(account_).finish_into(out);
  }
  template <std::size_t N>
  SecretArray<N> derive(const crypto::HashContext& label) const {
    SecretArray<N> key;
    derive(label, key.view());
    return key;
  }

 private:
  const Id& network_;
  const SecretArray<32>& seed_;
  std::uint8_t account_[4];
};

// The first twelve numbers of the stream that are elements; the others are skipped.
Secret<proofs::Digest> derive_spend_key(const Source& source) {
  Secret<proofs::Digest> key;
  for (std::size_t size = 256;; size *= 2) {
    SecretBytes stream(size);
    source.derive(SPEND_KEY, {stream.data(), stream.size()});
    std::size_t found = 0;
    for (std::size_t at = 0; at < size; at += 4) {
      const auto element = stark::Field::from_canonical(load_le<std::uint32_t>(stream.data() + at));
      if (!element) continue;
      key->elements[found++] = *element;
      if (found == proofs::Digest::ELEMENTS) return key;
    }
  }
}

}  // namespace

Result<WalletKeys> WalletKeys::from_seed(const Id& network, const SecretArray<32>& seed,
                                         std::uint32_t account) {
  if (network == Id{}) return fail("wallet requires a nonzero engineering network ID");
  const Source source(network, seed, account);
  Secret<proofs::Digest> spend = derive_spend_key(source);
  auto view = KORVANE_TRY(or_text(proofs::RecipientViewKey::from_seed(proofs::Hasher::owner(*spend),
                                                                      source.derive<64>(VIEW_KEY)),
                                  "wallet view-key derivation failed"));
  return WalletKeys(network, std::move(spend), std::move(view), {source.derive<32>(CHANGE_KEY)},
                    source.derive<32>(SCHEDULING_KEY));
}

}  // namespace korvane::wallet_engine
