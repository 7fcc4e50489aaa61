#include "tools/lab/publication/wallet_service.hpp"

#include <optional>

#include "desktop/wallet/testing/payment_service.hpp"
#include "foundation/system/testing/file_content.hpp"
#include "foundation/values/numbers/decimal.hpp"
#include "node/local_services/testing/submission_client.hpp"
#include "node/publication/wallet_history/generation_records.hpp"
#include "tests/harness/node_process.hpp"

namespace korvane::lab {

using namespace publication;
using namespace wallet_history;
using namespace ledger::wallet_generation;
using ledger::HeaderPage;
using ledger::HistoryContext;

namespace {

constexpr std::string_view PREFIX = "/api/v2/wallet/";

std::vector<std::string_view> split(std::string_view text, char by) {
  std::vector<std::string_view> parts;
  for (const auto part : std::views::split(text, by)) parts.emplace_back(part.begin(), part.end());
  return parts;
}

std::optional<std::string_view> parameter(std::string_view query, std::string_view name) {
  for (const std::string_view part : split(query, '&')) {
    if (part.starts_with(name) && part.substr(name.size()).starts_with('=')) {
      return part.substr(name.size() + 1);
    }
  }
  return std::nullopt;
}

}  // namespace

WalletService::Answer WalletService::file(const std::string& name) const {
  // Looks for the folder at each request, because a new node may not have made it yet.
  std::filesystem::path exported = directory_;
  for (const std::filesystem::path below : {"zer2-public", "node/zer2-public"}) {
    if (std::filesystem::exists(directory_ / below)) exported = directory_ / below;
  }
  Bytes bytes = system::content_of<Bytes>(exported / name);
  return {bytes.empty() ? 404u : 200u, std::move(bytes)};
}

WalletService::Answer WalletService::answer(const web_client::WebServer::Request& request) const {
  const std::string_view target = request.target;
  if (target.starts_with(PREFIX) && target.substr(PREFIX.size()) == "transactions") {
    return pay(request);
  }
  if (request.method != "GET") return {.status = 405, .body = {}};
  if (!target.starts_with(PREFIX)) return {};
  const std::string_view path = target.substr(PREFIX.size(), target.find('?') - PREFIX.size());
  const std::string_view query = target.substr(std::min(target.find('?'), target.size() - 1) + 1);
  const auto words = split(path, '/');
  if (path == "head") {
    Answer head = file(std::string(HEAD_FILE));
    if (head.status == 404) head.status = 503;
    return head;
  }
  if (path == "checkpoint") return file("wallet-checkpoint-zer2.bin");
  if (path == "genesis") return file(std::string(GENESIS_FILE));
  if (path == "headers") return headers(query);
  const auto id = from_hex<32>(words.back());
  if (!id) return {};
  if (words.size() == 2 && words[0] == "chunks") return file(chunk_name(*id));
  if (words.size() == 2 && words[0] == "roots") return file("../roots/" + to_hex(*id));
  const auto height = words.size() == 3 ? u64_from_decimal(words[1]) : std::nullopt;
  if (!height) return {};
  if (words[0] == "receipts") return file(receipt_name(*height, *id));
  if (words[0] == "generations") return file(manifest_name(*height, *id));
  return {};
}

WalletService::Answer WalletService::pay(const web_client::WebServer::Request& request) const {
  const auto genesis = ledger::Genesis::decode(file(std::string(GENESIS_FILE)).body);
  if (!genesis) return {.status = 503, .body = {}};
  const HistoryContext context(*genesis);
  return wallet::take_payment(context, request, [&](ByteView packet) {
    if (forgets_) return wallet::statement_of(context, packet);
    return local_services::submit_payment(harness::submission_socket(directory_), packet,
                                          Deadline(std::chrono::seconds(30)));
  });
}

WalletService::Answer WalletService::headers(std::string_view query) const {
  const auto number = [&](std::string_view name) {
    const auto text = parameter(query, name);
    return text ? u64_from_decimal(*text) : std::nullopt;
  };
  const auto height = number("height"), from = number("from"), limit = number("limit");
  const auto tip = from_hex<32>(parameter(query, "tip").value_or(""));
  if (!height || !from || !limit || !tip || *from == 0 || *from > *height || *limit == 0 ||
      *limit > HeaderPage::MOST_HEADERS) {
    return {.status = 400, .body = {}};
  }
  const auto genesis = ledger::Genesis::decode(file(std::string(GENESIS_FILE)).body);
  if (!genesis) return {};
  const HistoryContext context(*genesis);
  const auto manifest = Manifest::decode(context, file(manifest_name(*height, *tip)).body);
  if (!manifest) return {};
  HeaderPage page{{*height, *tip}, {}};
  const std::uint64_t end = std::min(*height + 1, *from + *limit);
  for (std::uint64_t next = *from; next < end;) {
    const Descriptor& descriptor = manifest->chunks[(next - 1) / CHUNK_RECORDS];
    const auto chunk = descriptor.decode_chunk(context, file(chunk_name(descriptor.digest)).body);
    if (!chunk) return {};
    for (; next < end && next < descriptor.first_height + descriptor.count; ++next) {
      const Record& record = chunk->records[next - descriptor.first_height];
      page.headers.push_back(record.decoded(context).value());
    }
  }
  const auto encoded = page.encode(context);
  return encoded ? Answer{200, *encoded} : Answer{};
}

}  // namespace korvane::lab
