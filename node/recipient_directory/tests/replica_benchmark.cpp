#include <benchmark/benchmark.h>

#include "node/recipient_directory/testing/directory_copy.hpp"

namespace korvane::recipient_directory {
namespace {

const addresses::SignedDirectory& full_directory() {
  static const addresses::SignedDirectory service = sample_service(addresses::MOST_RECORDS);
  return service;
}

void opening_a_full_directory(benchmark::State& state) {
  DirectoryCopy copy(full_directory());
  copy.feed(full_directory());
  for (auto _ : state) copy.reopen();
}

void verifying_its_pages_once(benchmark::State& state) {
  const auto& service = full_directory();
  const addresses::Verifier verifier = service.verifier();
  std::vector<Bytes> pages;
  for (std::size_t at = 0; at < service.records().size(); at += addresses::MOST_PAGE_RECORDS) {
    pages.push_back(service.page(at));
  }
  for (auto _ : state) {
    for (const Bytes& page : pages) {
      if (!verifier.verify_page(page)) state.SkipWithError("refused");
    }
  }
}

BENCHMARK(opening_a_full_directory)->Unit(benchmark::kMillisecond);
BENCHMARK(verifying_its_pages_once)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace korvane::recipient_directory
