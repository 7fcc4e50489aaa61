#include "node/history/capture/control.hpp"

#include <gtest/gtest.h>
#include <unistd.h>

#include "chain/ledger/limits.hpp"
#include "foundation/crypto/hashing/sha2.hpp"
#include "node/chain_driver/testing/driven_chain.hpp"
#include "node/history/testing/outside_verifier.hpp"

namespace korvane::history {
namespace {

using chain_driver::DrivenChain;

constexpr Error EXPIRED = Error::capture_expired;

class ControlTest : public testing::Test {
 protected:
  ControlTest() { chain.grow(6); }

  Control::Settings settings() const {
    return {identity, chain.genesis().encode(), Control::GREATEST_LIMITS, budget, stop};
  }
  // The block at a height of our chain, with the work up to it.
  Target target(std::uint64_t height) {
    const auto driver = chain.driver.lock_always();
    U512 work;
    for (std::uint64_t at = 1; at <= height; ++at) {
      work = *checked_add(work, ledger::block_work(driver->header(at).value()->target));
    }
    const ledger::Header header = driver->header(height).value().value();
    return {height, header.id().value(), work, header.execution_commitment};
  }
  Request request(const Target& wanted) const {
    return request_for(identity, context_of(chain.genesis()), wanted);
  }
  // All objects, in reads of `length` bytes.
  static std::vector<Bytes> read_all(Capture& capture, std::uint64_t length) {
    std::vector<Bytes> objects;
    for (std::uint64_t i = 0; i < capture.inventory().objects.size(); ++i) {
      Bytes bytes;
      const std::uint64_t size = capture.inventory().objects[i].bytes;
      while (bytes.size() < size) {
        const Range range{i, bytes.size(), std::min(length, size - bytes.size())};
        const Chunk chunk = capture.read(capture.inventory().capture_id, range).value();
        EXPECT_EQ(chunk.bytes.size(), range.length);
        EXPECT_EQ(chunk.sha256, crypto::sha256(chunk.bytes));
        EXPECT_EQ(chunk.object_digest, capture.inventory().objects[i].sha256);
        append(bytes, chunk.bytes);
      }
      objects.push_back(std::move(bytes));
    }
    return objects;
  }

  WorkerPool pool{"test", 2};
  DrivenChain chain{pool};
  const Identity identity{Id{{1}}, Id{{2}}, Id{{3}}, Id{{4}}};
  const Budget budget{std::uint64_t{200} << 20};
  const Cancellation stop;
};

TEST_F(ControlTest, HandsOutAStretchOfTheChain) {
  Control control = Control::create(chain.driver, settings()).value();
  Request wanted = request(target(5));
  wanted.prefix = Prefix{Id{{9}}, target(2)};
  Capture capture = control.begin(wanted, {}).value();
  const Inventory inventory = capture.inventory();
  EXPECT_EQ(inventory.request, wanted);
  EXPECT_EQ(inventory.canonical_height, 6);
  EXPECT_EQ(inventory.digest, inventory_digest(inventory));
  ASSERT_EQ(inventory.objects.size(), 4);
  EXPECT_EQ(control.begin(wanted, {}).error(), Error::capacity_exceeded);

  chain.grow(1);  // the node goes on meanwhile
  const std::vector<Bytes> objects = read_all(capture, 100);
  EXPECT_EQ(objects[0], chain.genesis().encode());
  for (std::uint64_t height = 3; height <= 5; ++height) {
    const auto block = chain.driver.lock_always()->body(height).value();
    Bytes frame;
    append(frame, block->header().encode().value());
    append(frame, block->bytes());
    EXPECT_EQ(objects[height - 2], frame);
    EXPECT_EQ(inventory.objects[height - 2],
              (Object{ObjectKind::frame, height, false, frame.size(), crypto::sha256(frame)}));
  }
  const Closed closed = std::move(capture).close().value();
  EXPECT_EQ(closed, (Closed{inventory.capture_id, inventory.digest, inventory.total_bytes}));
  EXPECT_EQ(budget.available(), budget.maximum());
  EXPECT_TRUE(control.begin(wanted, {}));

  wanted.prefix->target = target(5);
  EXPECT_EQ(control.begin(wanted, {}).value().inventory().objects.size(), 1);
}

TEST_F(ControlTest, RefusesRequestsThatItCannotServe) {
  Control control = Control::create(chain.driver, settings()).value();
  const Target second = target(2);
  const struct {
    Error error;
    std::function<void(Request&)> change;
  } cases[] = {
      {Error::context_mismatch, [](Request& r) { r.version = 2; }},
      {Error::context_mismatch, [](Request& r) { r.request_id = {}; }},
      {Error::context_mismatch, [](Request& r) { r.observation_source = {}; }},
      {Error::context_mismatch, [](Request& r) { r.identity.process_run = {}; }},
      {Error::context_mismatch, [](Request& r) { r.context.rules = {}; }},
      {Error::capacity_exceeded, [](Request& r) { r.limits.headers = 4; }},
      {Error::capacity_exceeded, [](Request& r) { r.limits.headers = 1'000'001; }},
      {Error::capacity_exceeded, [](Request& r) { r.limits.wall = {60, 1}; }},
      {Error::capacity_exceeded, [](Request& r) { r.limits.expiry = {59, 0}; }},
      {Error::capacity_exceeded, [](Request& r) { r.limits.expiry = {300, 1}; }},
      {Error::capacity_exceeded, [](Request& r) { r.limits.memory_bytes = 25'296'896; }},
      {Error::capacity_exceeded, [](Request& r) { r.limits.frame_bytes = 1000; }},
      {Error::capacity_exceeded, [](Request& r) { r.limits.object_bytes = 1000; }},
      {Error::anchor_not_ancestor, [](Request& r) { r.anchor.witness.bytes[0] = 1; }},
      {Error::body_unavailable, [](Request& r) { r.anchor.height = 2; }},
      {Error::branch_not_retained, [](Request& r) { r.target.tip.bytes[0] ^= 1; }},
      {Error::branch_not_retained, [](Request& r) { r.target.height = 0; }},
      {Error::context_mismatch,
       [](Request& r) { r.target.work = *checked_sub(r.target.work, U512(1)); }},
      {Error::context_mismatch, [](Request& r) { r.target.execution = {}; }},
      {Error::anchor_not_ancestor, [&](Request& r) { r.prefix = Prefix{{}, second}; }},
      {Error::anchor_not_ancestor,
       [&](Request& r) { r.prefix = Prefix{Id{{9}}, second}, r.prefix->target.height = 0; }},
      {Error::anchor_not_ancestor,
       [&](Request& r) { r.prefix = Prefix{Id{{9}}, second}, r.prefix->target.height = 6; }},
      {Error::anchor_not_ancestor,
       [&](Request& r) { r.prefix = Prefix{Id{{9}}, second}, r.prefix->target.work = {}; }},
      {EXPIRED, [](Request& r) { r.limits.wall = {0, 1}; }},
      {EXPIRED, [](Request& r) { r.limits.wall = r.limits.expiry = {0, 1}; }},
  };
  const Request good = request(target(5));
  for (const auto& [error, change] : cases) {
    Request bad = good;
    change(bad);
    const auto begun = control.begin(bad, {});
    ASSERT_FALSE(begun) << &change - &cases[0].change;
    EXPECT_EQ(chain_store::text(begun.error()), chain_store::text(error));
    EXPECT_EQ(budget.available(), budget.maximum());
  }
  EXPECT_TRUE(control.begin(good, {}));

  Control::Settings foreign = settings();
  foreign.identity.release = {};
  EXPECT_EQ(Control::create(chain.driver, foreign).error(), Error::context_mismatch);
}

TEST_F(ControlTest, IsReadInOrder) {
  Control control = Control::create(chain.driver, settings()).value();
  const Request wanted = request(target(1));
  Capture capture = control.begin(wanted, {}).value();
  const Id id = capture.inventory().capture_id;
  const std::uint64_t genesis = capture.inventory().objects[0].bytes;

  const Range wrong[] = {{0, 1, 1}, {1, 0, 1}, {0, 0, 0}, {0, 0, 65537}};
  for (const Range& range : wrong) {
    EXPECT_EQ(capture.read(id, range).error(), Error::context_mismatch);
  }
  EXPECT_EQ(capture.read({}, {0, 0, 1}).error(), Error::context_mismatch);
  const Range gap[] = {{0, 0, 10}, {0, 10, 10}, {0, 21, 1}};
  EXPECT_EQ(capture.read_batch(id, gap).error(), Error::context_mismatch);
  EXPECT_EQ(capture.read_batch(id, std::vector<Range>(9)).error(), Error::capacity_exceeded);
  // None of this has moved anything. A batch may go on into the next object.
  const Range right[] = {{0, 0, 10}, {0, 10, 60000}, {0, 60010, genesis - 60010}, {1, 0, 200}};
  EXPECT_EQ(capture.read_batch(id, right).value()[3].bytes.size(), 200);

  EXPECT_EQ(std::move(capture).close().error(), Error::capture_failed);
  capture = control.begin(wanted, {}).value();
  EXPECT_FALSE(capture.ended());
  stop.cancel();
  EXPECT_EQ(capture.read_batch(capture.inventory().capture_id, std::span(right).first(1)).error(),
            EXPIRED);
  EXPECT_TRUE(capture.ended());
  EXPECT_EQ(control.begin(wanted, {}).error(), EXPIRED);
}

TEST_F(ControlTest, FollowsBranchesThatAreKept) {
  DrivenChain other(pool);
  for (std::uint64_t i = 0; i < 2; ++i) {
    const ledger::Header header = chain.driver.lock_always()->header(i + 1).value().value();
    const auto block = chain.driver.lock_always()->store().block(i + 1).value();
    ASSERT_TRUE(other.driver.lock_always()->accept_observed_with_receipts(header, block.body));
  }
  other.grow(2, {.variant = 7});
  U512 work = target(2).work;
  Target lost;
  for (std::uint64_t height = 3; height <= 4; ++height) {
    const auto block = other.driver.lock_always()->store().block(height).value();
    ASSERT_TRUE(chain.driver.lock_always()->retain_fast_body(block.header, block.body).value());
    work = *checked_add(work, ledger::block_work(block.header.target));
    lost = {height, block.header.id().value(), work, block.header.execution_commitment};
  }
  Control control = Control::create(chain.driver, settings()).value();
  const auto observed = control.original_header(4, lost.tip).value();
  EXPECT_EQ(observed.origin, HeaderOrigin::retained_branch);
  EXPECT_EQ(control.original_header(4, target(4).tip).value().origin, HeaderOrigin::canonical);
  EXPECT_EQ(control.original_header(3, lost.tip).error(), Error::context_mismatch);
  EXPECT_EQ(control.original_header(4, Id{{1}}).error(), Error::branch_not_retained);
  EXPECT_EQ(control.original_header(0, lost.tip).error(), Error::context_mismatch);

  Capture capture = control.begin(request(lost), {}).value();
  const std::vector<Bytes> objects = read_all(capture, Range::MOST_BYTES);
  ASSERT_EQ(objects.size(), 5);
  EXPECT_FALSE(capture.inventory().objects[2].retained_branch);
  EXPECT_TRUE(capture.inventory().objects[3].retained_branch);
  EXPECT_TRUE(equal(ByteView(objects[4]).first(190), observed.header));
  EXPECT_TRUE(std::move(capture).close());

  Request wrong = request(lost);
  wrong.target.work = target(4).work;
  wrong.target.work.limbs[0] += 1;
  EXPECT_EQ(control.begin(wrong, {}).error(), Error::context_mismatch);
}

TEST_F(ControlTest, GivesTheFilesOfACheckpoint) {
  chain.grow(34);
  const auto checkpoint = chain.checkpoint();
  const system::TemporaryDirectory files;
  const auto folder = system::PrivateDirectory::open(files.path()).value();
  const auto written = [&](std::string_view name, const Bytes& bytes) {
    EXPECT_TRUE(system::replace_file(folder, name, bytes));
    return system::PrivateFile::open(folder, name).value();
  };
  const auto materials = [&] {
    return Materials{written("certificate", checkpoint.certificate),
                     written("witness", checkpoint.witness),
                     written("snapshot", checkpoint.snapshot)};
  };
  Request wanted = request(target(40));
  wanted.anchor = materials().anchor(checkpoint.height(), target(checkpoint.height()).tip).value();
  EXPECT_EQ(wanted.anchor.snapshot, crypto::sha256(checkpoint.snapshot));

  Control control = Control::create(chain.driver, settings()).value();
  Capture capture = control.begin(wanted, materials()).value();
  const std::vector<Bytes> objects = read_all(capture, 5000);
  EXPECT_EQ(objects[1], checkpoint.certificate);
  EXPECT_EQ(objects[2], checkpoint.witness);
  EXPECT_EQ(objects[3], checkpoint.snapshot);
  EXPECT_TRUE(std::move(capture).close());

  Request other = wanted;
  other.anchor.id = target(1).tip;
  EXPECT_EQ(control.begin(other, materials()).error(), Error::anchor_not_ancestor);
  other = request(target(40));
  EXPECT_EQ(control.begin(other, materials()).error(), Error::anchor_not_ancestor);

  // A file that changes after it was hashed is noticed with its last byte.
  capture = control.begin(wanted, materials()).value();
  const Id id = capture.inventory().capture_id;
  const std::uint64_t genesis = capture.inventory().objects[0].bytes;
  ASSERT_TRUE(capture.read(id, {0, 0, 60000}));
  ASSERT_TRUE(capture.read(id, {0, 60000, genesis - 60000}));
  const auto open = system::PrivateFile::open_writable(folder, "certificate").value();
  ASSERT_EQ(pwrite(open.descriptor(), "x", 1, 0), 1);
  ASSERT_TRUE(capture.read(id, {1, 0, 1000}));
  EXPECT_EQ(capture.read(id, {1, 1000, checkpoint.certificate.size() - 1000}).error(),
            Error::capture_failed);
}

}  // namespace
}  // namespace korvane::history
