#include "node/publication/testing/signer_file.hpp"

#include <fcntl.h>

#include "foundation/system/files/paths.hpp"
#include "foundation/values/testing/results.hpp"

namespace korvane::publication {

void write_signer_file(const std::string& path, const ledger::Genesis& genesis, std::uint8_t slot,
                       std::size_t key) {
  Id seed;
  seed.bytes.fill(static_cast<std::uint8_t>(key + 1));  // the seeds of `ledger::Governors`
  ByteWriter record;
  record.text("PM2KEY01").bytes(ImmutableContext::of(genesis).encode()).u8(slot).bytes(seed);
  const crypto::HashContext check("pelmira zer2 checkpoint test signer record v1");
  record.bytes(check.hash(record.view()));
  const system::Descriptor file(open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  KORVANE_REQUIRE(file && system::write_all(file.number(), record.view()),
                  "no file for the signer");
}

}  // namespace korvane::publication
