#include "node/recipient_directory/testing/directory_copy.hpp"

#include "foundation/values/testing/results.hpp"

namespace korvane::recipient_directory {

using addresses::SignedDirectory;

namespace {

constexpr std::uint64_t RECORDED_AT = 1'800'000'000;

template <class T>
T need(Taken<T> taken) {
  if (!taken) raise_fault(taken.error().reason(), __FILE__, __LINE__);
  if constexpr (!std::is_void_v<T>) return *std::move(taken);
}

}  // namespace

SignedDirectory sample_service(std::size_t records) {
  SignedDirectory service({{{1}}, {{2}}}, Id{{3}}.bytes, 0);
  grow(service, records);
  return service;
}

void grow(SignedDirectory& service, std::size_t records, std::uint64_t variant) {
  const Id& network = service.chain().network;
  for (std::size_t i = 0; i < records; ++i) {
    const std::uint64_t number = service.records().size() + (variant << 32);
    service.append(
        service.registration(addresses::sample_address(network, number), RECORDED_AT, {{4}}),
        RECORDED_AT);
  }
}

DirectoryCopy::DirectoryCopy(const SignedDirectory& service) : verifier(service.verifier()) {
  reopen();
}

void DirectoryCopy::reopen() {
  replica.reset();
  replica = must(Replica::open(folder.path("replica.kvdb"), Id{{5}}, verifier));
}

void DirectoryCopy::feed(const SignedDirectory& service, std::size_t each,
                         std::optional<std::size_t> last) {
  const std::size_t count = last.value_or(service.records().size());
  const SignedHead head = need(replica->accept_head(service.page_of(count, count)));
  for (Position start = need(replica->end()); start.count < count;) {
    start = need(replica->apply_page(head, start, service.page_of(count, start.count, each), {}));
  }
}

std::variant<Replica::Found, Replica::Missing> DirectoryCopy::lookup(const SignedDirectory& service,
                                                                     std::size_t record) const {
  const Bytes& bytes = service.records().at(record);
  return replica->lookup(service.verifier().verify_record(bytes).value().fingerprint);
}

bool DirectoryCopy::finds(const SignedDirectory& service, std::size_t record) const {
  const auto answer = lookup(service, record);
  const auto* const found = std::get_if<Replica::Found>(&answer);
  return found != nullptr && found->record == service.records()[record];
}

}  // namespace korvane::recipient_directory
