#include "tools/lab/directory_service.hpp"

#include <fmt/format.h>

#include <filesystem>

#include "foundation/system/files/private_file.hpp"

namespace korvane::lab {

namespace {

const Id KEY_SEED{{0x44}};  // this key is no secret
constexpr std::uint64_t NOON = 1'800'000'000;

}  // namespace

DirectoryService::DirectoryService(const Id& network, const Id& genesis)
    : service_({network, genesis}, KEY_SEED.bytes, 4) {}

std::size_t DirectoryService::count() const {
  const std::lock_guard lock(mutex_);
  return service_.records().size();
}

void DirectoryService::grow(std::size_t records) {
  const std::lock_guard lock(mutex_);
  for (std::size_t i = 0; i < records; ++i) {
    const std::uint64_t number = service_.records().size() + (variant_ << 32);
    const std::string address = addresses::sample_address(service_.chain().network, number);
    service_.append(service_.registration(address, NOON, {{1}}), NOON);
  }
}

Bytes DirectoryService::page(std::size_t head, std::size_t start, std::size_t most) const {
  const std::lock_guard lock(mutex_);
  return service_.page_of(head, start, most);
}

Id DirectoryService::head_hash(std::size_t head) const {
  const std::lock_guard lock(mutex_);
  return service_.position(head).hash;
}

DirectoryService::Record DirectoryService::record(std::size_t number) const {
  const std::lock_guard lock(mutex_);
  const Bytes& bytes = service_.records().at(number);
  return {bytes, service_.verifier().verify_record(bytes).value().fingerprint};
}

std::unique_ptr<DirectoryService> DirectoryService::twin() const {
  auto twin =
      std::make_unique<DirectoryService>(service_.chain().network, service_.chain().genesis);
  const std::lock_guard lock(mutex_);
  for (const Bytes& record : service_.records()) twin->service_.append(record);
  twin->variant_ = variant_ + 1;
  return twin;
}

void leave_in_inbox(const DirectoryService& service, const std::string& node, std::size_t head,
                    std::size_t each) {
  const std::string inbox = node + "/zer2-directory/inbox";
  const std::string pages = fmt::format("{}/{}", inbox, to_hex(service.head_hash(head)));
  for (const std::string& folder : {node + "/zer2-directory", inbox, pages}) {
    std::ignore = system::PrivateDirectory::create(folder);
  }
  const auto write = [](const std::string& folder, const std::string& name, const Bytes& bytes) {
    const auto opened = system::PrivateDirectory::open(folder);
    if (opened) std::ignore = system::replace_file(*opened, name, bytes);
  };
  for (std::size_t start = 0; start < head; start += each) {
    write(pages, fmt::format("{}.page", start), service.page(head, start, each));
  }
  write(inbox, "head.bin", service.page(head, head, 1));
}

}  // namespace korvane::lab
