#include "node/history/testing/outside_verifier.hpp"

#include <algorithm>
#include <optional>

#include "chain/ledger/limits.hpp"
#include "foundation/crypto/hashing/sha2.hpp"
#include "foundation/system/files/private_file.hpp"
#include "foundation/values/json/json.hpp"
#include "node/history/capture/control.hpp"

namespace korvane::history {

namespace {

Id named(std::string_view name) { return crypto::sha256(bytes_of(name)); }

Result<> write_json(const system::PrivateDirectory& folder, std::string_view name,
                    const JsonValue& value) {
  const std::string text = to_json(value);
  return or_text(system::replace_file(folder, name, bytes_of(text)), "record cannot be written");
}

}  // namespace

Request request_for(const Identity& identity, const Context& context, const Target& target) {
  return {.version = 1,
          .request_id = named("request"),
          .identity = identity,
          .context = context,
          .target = target,
          .observation = named("observation"),
          .observation_source = named("source"),
          .anchor = {0, context.genesis, {}, {}, {}},
          .prefix = {},
          .limits = Control::GREATEST_LIMITS};
}

CaptureReader CaptureReader::of(Capture capture) {
  const auto in_words = [](Error error) {
    return korvane::Error{std::string(chain_store::text(error)), {}};
  };
  const auto open = std::make_shared<Capture>(std::move(capture));
  return {[open, in_words](std::span<const Range> ranges) {
            return map_error(open->read_batch(open->inventory().capture_id, ranges), in_words);
          },
          [open, in_words] { return map_error(std::move(*open).close(), in_words); }};
}

Result<std::filesystem::path> write_capture(const Inventory& inventory, const CaptureReader& reader,
                                            const std::filesystem::path& session) {
  const auto captures = KORVANE_TRY(
      or_text(system::PrivateDirectory::create(session / "captures"), "no folder for captures"));
  const std::string name = to_hex(inventory.capture_id);
  const auto folder =
      KORVANE_TRY(or_text(captures.create_directory(name), "no folder for the capture"));
  KORVANE_TRY(write_json(folder, "inventory.json", to_json_value(inventory)));

  std::vector<Range> ranges;
  std::optional<system::PendingFile> file;
  const auto fetch = [&]() -> Result<> {
    const std::vector<Chunk> chunks = KORVANE_TRY(reader.read(ranges));
    if (chunks.size() != ranges.size()) return fail("not every range was answered");
    for (const Chunk& chunk : chunks) {
      if (crypto::sha256(chunk.bytes) != chunk.sha256) return fail("a chunk is damaged");
      if (chunk.offset == 0) {
        file.reset();
        file.emplace(KORVANE_TRY(or_text(system::PendingFile::create(folder), "no new file")));
      }
      KORVANE_TRY(or_text(file->write(chunk.bytes), "object cannot be written"));
      if (chunk.offset + chunk.bytes.size() < chunk.total) continue;
      KORVANE_TRY(or_text(file->publish_new("object-" + std::to_string(chunk.object)),
                          "object cannot be stored"));
    }
    ranges.clear();
    return {};
  };
  for (std::uint64_t object = 0; object < inventory.objects.size(); ++object) {
    const std::uint64_t size = inventory.objects[object].bytes;
    for (std::uint64_t at = 0; at < size; at += Range::MOST_BYTES) {
      ranges.push_back({object, at, std::min(Range::MOST_BYTES, size - at)});
      if (ranges.size() == Capture::MOST_RANGES) KORVANE_TRY(fetch());
    }
  }
  if (!ranges.empty()) KORVANE_TRY(fetch());
  const Closed closed = KORVANE_TRY(reader.close());
  KORVANE_TRY(write_json(folder, "closed.json", to_json_value(closed)));
  return session / "captures" / name;
}

}  // namespace korvane::history
