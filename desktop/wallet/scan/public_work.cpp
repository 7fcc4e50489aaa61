#include "desktop/wallet/scan/public_work.hpp"

#include "chain/ledger/limits.hpp"
#include "desktop/platform/keychain_items.hpp"
#include "desktop/wallet/records/program_digest.hpp"
#include "desktop/wallet/records/wallet_folder.hpp"
#include "foundation/crypto/hashing/hmac.hpp"
#include "foundation/crypto/hashing/sha2.hpp"
#include "foundation/system/files/paths.hpp"
#include "foundation/values/bytes/reader.hpp"
#include "foundation/values/bytes/writer.hpp"

// The file, by offset, with numbers little-endian:
//   0   "KORPUB01"
//   8   height and block id of the applied view, or zeros
//   48  for each block from height 1 on, its header and the hash of its work, 222 bytes
// At the end stands the HMAC-SHA-256 of the context and all this.
namespace korvane::wallet {
namespace {

constexpr std::string_view WORK_FILE = "verified-work-v2";
constexpr std::string_view MAGIC = "KORPUB01";
constexpr std::size_t WORK_HEAD_BYTES = 48;
constexpr std::size_t BLOCK_BYTES = ledger::Header::BYTES + 32;
constexpr std::size_t TAG_BYTES = 32;

}  // namespace

std::optional<Id> PublicWork::work_of(const ledger::Header& header) const {
  if (header.height == 0 || header.height > headers.size()) return std::nullopt;
  if (headers[header.height - 1] != header) return std::nullopt;
  return work_hashes[header.height - 1];
}

PublicWorkFile::PublicWorkFile(const WalletScope& scope, platform::Keychain& keychain,
                               system::PrivateDirectory directory, const Id& context)
    : scope_(scope), keychain_(&keychain), directory_(std::move(directory)), context_(context) {}

Result<PublicWorkFile> PublicWorkFile::create(const std::filesystem::path& directory,
                                              const WalletScope& scope,
                                              platform::Keychain& keychain) {
  auto opened = KORVANE_TRY(map_error(
      system::PrivateDirectory::open(directory.string(), {system::Access::any}), file_error));
  const auto path = KORVANE_TRY(map_error(system::real_path(directory.string()), file_error));
  const Id program = KORVANE_TRY(program_digest());
  const Id context =
      crypto::sha256({bytes_of("pelmira desktop public wallet verified receipt work v1"),
                      scope.network, scope.genesis, program, bytes_of(path)});
  return PublicWorkFile(scope, keychain, std::move(opened), context);
}

Result<SecretArray<32>> PublicWorkFile::key(bool create) const {
  auto key = platform::wallet_public_work_key(*keychain_, directory_, to_hex(context_), create);
  if (!key) return fail("Public work credential store unavailable.");
  if (!*key) return fail("Missing local public work key.");
  return **std::move(key);
}

Result<std::optional<PublicWork>> PublicWorkFile::load() const {
  constexpr std::uint64_t MOST =
      WORK_HEAD_BYTES + ledger::GREATEST_HEIGHT * BLOCK_BYTES + TAG_BYTES;
  const auto file = system::PrivateFile::open(directory_, WORK_FILE, system::ANY_FILE);
  if (!file && file.error().missing()) return std::nullopt;
  if (!file) return fail("Public work record is not a regular file.");
  const Bytes bytes = KORVANE_TRY(map_error(file->read_all(MOST), file_error));
  if (bytes.size() < WORK_HEAD_BYTES + TAG_BYTES) return fail("Missing public work tag.");
  const auto known = KORVANE_TRY(key(false));
  const ByteView content = ByteView(bytes).first(bytes.size() - TAG_BYTES);
  const Id tag = crypto::hmac_sha256(known, {context_, content});
  if (!equal_in_constant_time(tag, ByteView(bytes).last(TAG_BYTES)) ||
      !text_of(content).starts_with(MAGIC) ||
      (content.size() - WORK_HEAD_BYTES) % BLOCK_BYTES != 0) {
    return fail("Public work record is damaged.");
  }
  ByteReader reader(content.subspan(MAGIC.size()), "Public work record is damaged.");
  PublicWork work;
  VerifiedHead applied;
  applied.height = KORVANE_TRY(reader.u64());
  applied.tip = KORVANE_TRY(reader.fixed<32>());
  if (applied.height != 0) work.applied = applied;
  const std::size_t blocks = (content.size() - WORK_HEAD_BYTES) / BLOCK_BYTES;
  work.headers.reserve(blocks);
  work.work_hashes.reserve(blocks);
  for (std::size_t i = 0; i < blocks; ++i) {
    const ByteView header = KORVANE_TRY(reader.take(ledger::Header::BYTES));
    const auto decoded = KORVANE_TRY(
        or_text(ledger::Header::decode(header, scope_.network), "Public work record is damaged."));
    const Id hash = KORVANE_TRY(reader.fixed<32>());
    work.headers.push_back(decoded);
    work.work_hashes.push_back(hash);
  }
  return work;
}

Result<> PublicWorkFile::save(const wallet_engine::PublicReceiptChain& chain,
                              const std::optional<VerifiedHead>& applied) const {
  const auto& headers = chain.history().headers();
  ByteWriter writer(WORK_HEAD_BYTES + headers.size() * BLOCK_BYTES + TAG_BYTES);
  const VerifiedHead shown = applied.value_or(VerifiedHead{});
  writer.text(MAGIC).u64(shown.height).bytes(shown.tip);
  for (std::size_t i = 0; i < headers.size(); ++i) {
    const auto header =
        KORVANE_TRY(or_text(headers[i].encode(), "Wallet header encoding rejected."));
    writer.bytes(header).bytes(chain.work_hashes()[i]);
  }
  const auto known = KORVANE_TRY(key(true));
  writer.bytes(crypto::hmac_sha256(known, {context_, writer.view()}));
  return map_error(system::replace_file(directory_, WORK_FILE, writer.view()), file_error);
}

}  // namespace korvane::wallet
