#pragma once

#include "chain/ledger/receipts/header_page.hpp"
#include "desktop/wallet/services/service_client.hpp"

namespace korvane::wallet {

// What has been read for longer is saved, so that nobody reads it again.
inline constexpr std::chrono::seconds BETWEEN_SAVES{30};

inline std::unexpected<ServiceError> reject(std::string text) {
  return std::unexpected(ServiceError{false, std::move(text)});
}

// Trouble on this machine, while a service is read.
template <class T>
ServiceResult<T> own(Result<T> result) {
  return map_error(std::move(result), own_failure);
}

// A block as a wallet takes it.
struct ServedBlock {
  FixedBytes<ledger::Header::BYTES> header;
  Id block_id;
  Bytes receipt;
  bool cached = false;  // found on this machine
};

struct ServedPage {
  std::vector<ledger::Header> headers;
  std::vector<ServedBlock> blocks;  // of the headers
};

// The chain up to one block, as one wallet service has it. What it says is not believed here: that
// headers hang together and receipts belong to them is for the wallet to find out. Threads may
// share it.
class ServedChain {
 public:
  // Receipts move in pages of so many: each may have 8 MB.
  static constexpr std::size_t PAGE = 16;

  // Client and context outlive this. `receipts` is a folder of receipts, or empty. The deadline is
  // that of everything; a service that stands still has as long as `patience`.
  ServedChain(const ServiceClient& client, std::string origin,
              const ledger::HistoryContext& context, const Head& head,
              std::filesystem::path receipts, Deadline deadline,
              std::chrono::seconds patience = ServiceClient::PATIENCE);

  const std::string& origin() const { return origin_; }
  const ledger::HeaderPage::Head& head() const { return head_; }

  ServiceResult<Head> newest_head() const;
  void move_to(const Head& head) { head_ = {head.height, head.tip}; }

  // At most 128.
  ServiceResult<std::vector<ledger::Header>> headers(std::uint64_t from, std::size_t count) const;
  ServiceResult<bool> contains(const VerifiedHead& block) const;
  // At most `PAGE`.
  ServiceResult<ServedPage> page(std::uint64_t from, std::size_t count) const;
  ServiceResult<ServedPage> page_of(std::vector<ledger::Header> headers) const;
  // From the service, whatever lies on this machine.
  ServiceResult<Bytes> receipt(std::uint64_t height, const Id& block_id) const;

 private:
  ServiceResult<> fetch_receipts(std::span<ServedBlock> blocks,
                                 std::span<const ledger::Header> headers) const;

  const ServiceClient& client_;
  std::string origin_;
  const ledger::HistoryContext& context_;
  ledger::HeaderPage::Head head_;
  std::filesystem::path receipts_;
  Deadline deadline_;
  std::chrono::seconds patience_;
};

}  // namespace korvane::wallet
