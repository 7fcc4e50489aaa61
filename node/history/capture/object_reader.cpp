#include "node/history/capture/object_reader.hpp"

#include <algorithm>

#include "chain/ledger/headers/difficulty.hpp"
#include "chain/ledger/proof_of_work/epoch_key.hpp"
#include "chain/ledger/proof_of_work/header_work.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::history {

using ledger::Header;
using ledger::HeaderTip;

namespace {

HistoryResult<> in_time(const Deadline& deadline) {
  return or_error(deadline.check(), Error::capture_expired);
}

HistoryResult<Id> id_of(const Header& header) {
  return or_error(header.id(), Error::capture_failed);
}

HistoryResult<U512> with_block(const U512& work, const Header& header) {
  const auto sum = checked_add(work, ledger::block_work(header.target));
  if (!sum) return refuse(Error::capture_failed);
  return *sum;
}

// The sum. Empty if it exceeds `most`.
std::optional<std::uint64_t> bounded_sum(std::uint64_t a, std::uint64_t b, std::uint64_t most) {
  const auto sum = checked_add(a, b);
  return sum && *sum <= most ? sum : std::nullopt;
}

// Copies a range of two consecutive parts.
Bytes stretch(const std::array<ByteView, 2>& parts, const Range& range) {
  Bytes bytes;
  bytes.reserve(range.length);
  std::uint64_t skip = range.offset;
  for (const ByteView part : parts) {
    const std::uint64_t from = std::min<std::uint64_t>(skip, part.size());
    append(bytes, part.subspan(from, std::min(range.length - bytes.size(), part.size() - from)));
    skip -= from;
  }
  return bytes;
}

HistoryResult<Bytes> stretch(const system::PrivateFile& file, const Range& range) {
  Bytes bytes(range.length);
  const std::size_t read = KORVANE_TRY(
      or_error(system::read_at(file.descriptor(), range.offset, bytes), Error::body_unavailable));
  if (read != bytes.size()) return refuse(Error::body_unavailable);
  return bytes;
}

}  // namespace

ObjectReader::ObjectReader(chain_driver::Driver::History history, const ledger::HeaderRules& rules,
                           std::shared_ptr<const Bytes> genesis, std::optional<Materials> materials)
    : history_(std::move(history)),
      rules_(rules),
      genesis_(std::move(genesis)),
      materials_(std::move(materials)) {}

HistoryResult<> ObjectReader::find_branch(const Target& target, const Deadline& deadline) {
  Id expected = target.tip;
  for (fork_ = target.height; fork_ > 0; --fork_) {
    KORVANE_TRY(in_time(deadline));
    if (const auto canonical = KORVANE_TRY(history_.canonical.header(fork_))) {
      const Id id = KORVANE_TRY(id_of(*canonical));
      if (id == expected) break;
    }
    if (!history_.branches) return refuse(Error::branch_not_retained);
    const auto retained = KORVANE_TRY(history_.branches->header(expected));
    if (!retained || retained->height != fork_) return refuse(Error::branch_not_retained);
    if (branch_.size() == MOST_FRAMES) return refuse(Error::capacity_exceeded);
    branch_.push_back(*retained);
    expected = retained->parent_id;
  }
  if (fork_ == 0 && expected != rules_.genesis_id) return refuse(Error::branch_not_retained);
  std::ranges::reverse(branch_);
  return {};
}

// Verifies the headers of the other branch. The node's own headers need no check: they were
// verified before they were stored.
HistoryResult<> ObjectReader::verify_branch(const Deadline& deadline) const {
  if (branch_.empty()) return {};
  HeaderTip tip = HeaderTip::genesis(rules_);
  const std::uint64_t window = ledger::MEDIAN_WINDOW;
  for (std::uint64_t at = fork_ < window ? 1 : fork_ - window + 1; at <= fork_; ++at) {
    const Header before = KORVANE_TRY(header(at));
    tip.timestamps.push(before.timestamp);
  }
  tip.height = fork_;
  tip.id = KORVANE_TRY(block_id(fork_));
  tip.work = KORVANE_TRY(canonical_work(fork_, deadline));
  const auto key_block = [&](std::uint64_t height) -> std::optional<Id> {
    const auto id = block_id(height);
    return id ? std::optional(*id) : std::nullopt;
  };
  for (const Header& next : branch_) {
    KORVANE_TRY(or_error(tip.check_next(rules_, next), Error::capture_failed));
    const auto enough = ledger::proof_of_work::verify(rules_.randomx, rules_.iterations, next, [&] {
      return ledger::randomx_epoch_key(rules_.genesis_id, next.height, key_block);
    });
    KORVANE_TRY(in_time(deadline));
    if (!enough || !*enough) return refuse(Error::capture_failed);
    KORVANE_TRY(or_error(tip.advance(next), Error::capture_failed));
  }
  return {};
}

HistoryResult<Header> ObjectReader::header(std::uint64_t height) const {
  if (height > fork_) return branch_[height - fork_ - 1];
  const auto found = KORVANE_TRY(history_.canonical.header(height));
  if (!found) return refuse(Error::capture_failed);
  return *found;
}

HistoryResult<Id> ObjectReader::block_id(std::uint64_t height) const {
  if (height == 0) return rules_.genesis_id;
  const Header found = KORVANE_TRY(header(height));
  return id_of(found);
}

// The store knows only the work of the whole chain. So this adds up the work of the blocks from the
// nearer end.
HistoryResult<U512> ObjectReader::canonical_work(std::uint64_t height,
                                                 const Deadline& deadline) const {
  const std::uint64_t newest = history_.canonical.height();
  const bool from_above = newest - height < height;
  U512 sum;
  std::uint64_t next = from_above ? height + 1 : 1;
  for (const std::uint64_t end = from_above ? newest : height; next <= end; ++next) {
    KORVANE_TRY(in_time(deadline));
    const auto block = KORVANE_TRY(history_.canonical.header(next));
    if (!block) return refuse(Error::capture_failed);
    sum = KORVANE_TRY(with_block(sum, *block));
  }
  if (!from_above) return sum;
  const auto rest = checked_sub(history_.head.work, sum);
  if (!rest) return refuse(Error::capture_failed);
  return *rest;
}

HistoryResult<U512> ObjectReader::work(std::uint64_t height, const Deadline& deadline) const {
  U512 sum = KORVANE_TRY(canonical_work(std::min(height, fork_), deadline));
  for (std::uint64_t next = fork_ + 1; next <= height; ++next) {
    sum = KORVANE_TRY(with_block(sum, branch_[next - fork_ - 1]));
  }
  return sum;
}

HistoryResult<bool> ObjectReader::has(const Target& target, const Deadline& deadline) const {
  const Header found = KORVANE_TRY(header(target.height));
  const Id id = KORVANE_TRY(id_of(found));
  const U512 work = KORVANE_TRY(this->work(target.height, deadline));
  return id == target.tip && work == target.work && found.execution_commitment == target.execution;
}

HistoryResult<std::uint64_t> ObjectReader::frame_size(const Header& header) const {
  if (header.height <= fork_) return history_.canonical.size(header);
  return history_.branches->size(header, ledger::LONGEST_BODY);
}

HistoryResult<chain_store::FrameView> ObjectReader::frame(const Header& header) const {
  return header.height <= fork_ ? history_.canonical.frame(header)
                                : history_.branches->frame(header);
}

HistoryResult<Inventory> ObjectReader::prepare(const Request& request, const Id& capture_id,
                                               const Deadline& deadline) {
  const Target& target = request.target;
  KORVANE_TRY(find_branch(target, deadline));
  KORVANE_TRY(verify_branch(deadline));
  if (target.height == 0) return refuse(Error::context_mismatch);
  const bool right = KORVANE_TRY(has(target, deadline));
  if (!right) return refuse(Error::context_mismatch);

  const Anchor& anchor = request.anchor;
  if (anchor.height > target.height) return refuse(Error::anchor_not_ancestor);
  const Id anchor_id = KORVANE_TRY(block_id(anchor.height));
  if (anchor_id != anchor.id) return refuse(Error::anchor_not_ancestor);

  std::uint64_t proved = 0;
  if (const auto& prefix = request.prefix) {
    proved = prefix->target.height;
    if (prefix->cache == Id() || proved == 0 || proved > target.height) {
      return refuse(Error::anchor_not_ancestor);
    }
    const bool ancestor = KORVANE_TRY(has(prefix->target, deadline));
    if (!ancestor) return refuse(Error::anchor_not_ancestor);
  }

  Inventory inventory{capture_id, request, history_.head.tip.height, history_.head.tip.block_id, {},
                      0,          {}};
  std::vector<Object>& objects = inventory.objects;
  objects.reserve(4 + target.height - proved);
  objects.push_back({ObjectKind::genesis, 0, false, genesis_->size(), crypto::sha256(*genesis_)});
  if (materials_) {
    // `Control` has compared the digests of these files with the anchor.
    const struct {
      ObjectKind kind;
      const system::PrivateFile& file;
      const Id& digest;
    } files[] = {{ObjectKind::certificate, materials_->certificate, anchor.certificate},
                 {ObjectKind::witness, materials_->witness, anchor.witness},
                 {ObjectKind::snapshot, materials_->snapshot, anchor.snapshot}};
    for (const auto& [kind, file, digest] : files) {
      const std::uint64_t size = file.facts().size;
      if (size == 0) return refuse(Error::body_unavailable);
      objects.push_back({kind, 0, false, size, digest});
    }
  }
  const Limits& limits = request.limits;
  for (const Object& object : objects) {
    const auto total = bounded_sum(inventory.total_bytes, object.bytes, limits.object_bytes);
    if (!total) return refuse(Error::capacity_exceeded);
    inventory.total_bytes = *total;
  }
  std::uint64_t frames = 0;
  for (std::uint64_t height = proved + 1; height <= target.height; ++height) {
    KORVANE_TRY(in_time(deadline));
    const Header header = KORVANE_TRY(this->header(height));
    const std::uint64_t size = KORVANE_TRY(frame_size(header));
    const auto sum = bounded_sum(frames, size, limits.frame_bytes);
    const auto total = bounded_sum(inventory.total_bytes, size, limits.object_bytes);
    if (!sum || !total) return refuse(Error::capacity_exceeded);
    frames = *sum;
    inventory.total_bytes = *total;
    const chain_store::FrameView frame = KORVANE_TRY(this->frame(header));
    if (frame.size() != size) return refuse(Error::body_unavailable);
    objects.push_back({ObjectKind::frame, height, height > fork_, size,
                       crypto::sha256({frame.header, frame.body})});
  }
  KORVANE_TRY(in_time(deadline));
  inventory.digest = inventory_digest(inventory);
  return inventory;
}

HistoryResult<Bytes> ObjectReader::cut(const Object& object, const Range& range) const {
  switch (object.kind) {
    case ObjectKind::genesis:
      return stretch({*genesis_, {}}, range);
    case ObjectKind::certificate:
      return stretch(materials_->certificate, range);
    case ObjectKind::witness:
      return stretch(materials_->witness, range);
    case ObjectKind::snapshot:
      return stretch(materials_->snapshot, range);
    case ObjectKind::frame:
      break;
  }
  const Header header = KORVANE_TRY(this->header(object.height));
  const chain_store::FrameView frame = KORVANE_TRY(this->frame(header));
  if (frame.size() != object.bytes) return refuse(Error::capture_failed);
  return stretch({frame.header, frame.body}, range);
}

HistoryResult<Chunk> ObjectReader::chunk(const Inventory& inventory, const Range& range) {
  const Object& object = inventory.objects[range.object];
  if (range.offset == 0) reading_ = Reading{range.object, 0, {}};
  KORVANE_REQUIRE(reading_.object == range.object && reading_.offset == range.offset,
                  "a captured object was not read in order");
  Bytes bytes = KORVANE_TRY(cut(object, range));
  crypto::Sha256 hash = reading_.hash;
  hash.update(bytes);
  const std::uint64_t end = range.offset + range.length;
  if (end == object.bytes && hash.finish() != object.sha256) return refuse(Error::capture_failed);
  reading_ = Reading{range.object, end, std::move(hash)};
  const Id digest = crypto::sha256(bytes);
  return Chunk{range.object, range.offset, object.bytes, object.sha256, digest, std::move(bytes)};
}

}  // namespace korvane::history
