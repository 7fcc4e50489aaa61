#include "chain/ledger/checkpoints/authorization_witness.hpp"

#include <limits>
#include <utility>

#include "foundation/values/bytes/endian.hpp"

namespace korvane::ledger {
namespace {

using Refusal = CheckpointCertificateError;

constexpr std::string_view WITNESS_MAGIC = "PM2W";
constexpr std::uint16_t WITNESS_VERSION = 1;
constexpr std::size_t WITNESS_HEAD_BYTES = 10;
constexpr std::size_t COMPONENT_BYTES = 42;
static_assert(WITNESS_HEAD_BYTES + COMPONENTS * COMPONENT_BYTES ==
              AuthorizationWitness::LEAST_BYTES);

const Component& governance_of(const std::array<Component, COMPONENTS>& components) {
  return components[std::to_underlying(ComponentId::governance) - 1u];
}

}  // namespace

CertificateResult<> AuthorizationWitness::check_shape(std::uint64_t bound) const {
  if (governance.size() > bound || governance.size() > std::numeric_limits<std::uint32_t>::max()) {
    return std::unexpected(Refusal::bound);
  }
  for (std::size_t i = 0; i < components.size(); ++i) {
    if (std::to_underlying(components[i].id) != i + 1) return std::unexpected(Refusal::witness);
  }
  return {};
}

CertificateResult<Bytes> AuthorizationWitness::encode(std::uint64_t bound) const {
  KORVANE_TRY(check_shape(bound));
  ByteWriter writer(LEAST_BYTES + governance.size());
  writer.text(WITNESS_MAGIC)
      .u16(WITNESS_VERSION)
      .u32(static_cast<std::uint32_t>(governance.size()));
  for (const Component& component : components) {
    writer.u16(std::to_underlying(component.id)).u64(component.length).bytes(component.digest);
  }
  writer.bytes(governance);
  return std::move(writer).take();
}

CertificateResult<AuthorizationWitness> AuthorizationWitness::decode(ByteView bytes,
                                                                     std::uint64_t bound) {
  if (bytes.size() < LEAST_BYTES || text_of(bytes.first(WITNESS_MAGIC.size())) != WITNESS_MAGIC ||
      load_le<std::uint16_t>(bytes.data() + 4) != WITNESS_VERSION) {
    return std::unexpected(Refusal::witness);
  }
  const auto length = load_le<std::uint32_t>(bytes.data() + 6);
  if (length > bound) return std::unexpected(Refusal::bound);
  if (bytes.size() - LEAST_BYTES != length) return std::unexpected(Refusal::witness);
  AuthorizationWitness witness;
  for (std::size_t i = 0; i < COMPONENTS; ++i) {
    const ByteView entry = bytes.subspan(WITNESS_HEAD_BYTES + i * COMPONENT_BYTES, COMPONENT_BYTES);
    witness.components[i] = {static_cast<ComponentId>(load_le<std::uint16_t>(entry.data())),
                             load_le<std::uint64_t>(entry.data() + 2),
                             fixed_bytes<32>(entry.last<32>())};
  }
  const ByteView governance = bytes.subspan(LEAST_BYTES);
  witness.governance.assign(governance.begin(), governance.end());
  KORVANE_TRY(witness.check_shape(bound));
  return witness;
}

CertificateResult<WitnessBinding> AuthorizationWitness::verify_binding(
    const Statement& statement, const VerifiedHeaders& headers, std::uint64_t bound) const {
  KORVANE_TRY(check_shape(bound));
  if (statement.chain_id == Id{}) return std::unexpected(Refusal::chain_mismatch);
  const std::uint64_t height = statement.authorization_height;
  if (height < statement.anchor_height) return std::unexpected(Refusal::height_order);
  if (headers.size() < height) return std::unexpected(Refusal::header_unavailable);
  if (height == 0) return std::unexpected(Refusal::witness);
  const Header& header = headers.headers()[height - 1];
  if (header.chain_id != statement.chain_id) return std::unexpected(Refusal::chain_mismatch);
  if (headers.id(height) != statement.authorization_block_id)
    return std::unexpected(Refusal::witness);

  const auto component = Component::from_local_encoding(ComponentId::governance, governance, bound);
  if (component != governance_of(components)) return std::unexpected(Refusal::witness);
  if (aggregate_descriptors(header.chain_id, header.height, header.parent_id, components) !=
      header.execution_commitment) {
    return std::unexpected(Refusal::witness);
  }
  return WitnessBinding{governance, header.height, header.chain_id};
}

}  // namespace korvane::ledger
