#include "desktop/approval_device/ledger/marker.hpp"

#include <fmt/format.h>

#include "desktop/platform/application_identifier.hpp"
#include "foundation/crypto/hashing/sha2.hpp"
#include "foundation/values/bytes/writer.hpp"
#include "foundation/values/errors/result.hpp"

namespace korvane::approval_device {

namespace {

constexpr std::size_t MARKER_SIZE = 64;

platform::ItemName item_of(const std::string& account) {
  return {fmt::format("{}.releaser-checkpoint.v1", platform::APPLICATION_IDENTIFIER), account};
}

Bytes encode(const Marker& marker) {
  ByteWriter out(MARKER_SIZE);
  out.bytes(marker.instance).bytes(marker.head);
  return std::move(out).take();
}

}  // namespace

std::string PlatformMarker::account(const SlotIdentity& slot) {
  ByteWriter out;
  out.text("korvane/ledger-marker/v1").u8(0).u16_be(slot.suite).bytes(slot.network);
  out.bytes(slot.safe).bytes(slot.slot).bytes(slot.ledger);
  return to_hex(crypto::sha256(out.view()));
}

AuthorityResult<std::optional<Marker>> PlatformMarker::load(const SlotIdentity& slot) const {
  const std::string name = account(slot);
  const auto held = KORVANE_TRY(platform::lock_item(locks_, name));
  const auto stored = KORVANE_TRY(platform::load_item(keychain_, item_of(name), MARKER_SIZE));
  if (!stored) return std::nullopt;
  const ByteView bytes = *stored;
  return Marker{fixed_bytes<32>(bytes.first<32>()), fixed_bytes<32>(bytes.last<32>())};
}

AuthorityResult<> PlatformMarker::compare_and_store(const SlotIdentity& slot,
                                                    const std::optional<Marker>& expected,
                                                    const Marker& next) const {
  const std::string name = account(slot);
  const Bytes before = expected ? encode(*expected) : Bytes();
  return platform::compare_and_store(keychain_, locks_, name, item_of(name),
                                     expected ? std::optional<ByteView>(before) : std::nullopt,
                                     encode(next));
}

}  // namespace korvane::approval_device
