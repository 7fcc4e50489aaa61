#include "node/bootstrap/download/candidate.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "chain/ledger/snapshots/genesis_header_rules.hpp"
#include "foundation/system/log/operator_line.hpp"
#include "node/bootstrap/download/cold_session.hpp"

namespace korvane::bootstrap {

using ledger::AdmissionPlan;
using ledger::Header;
using ledger::RunVerification;
using ledger::VerifiedHeaders;
using sync::RoundError;
using sync::RoundResult;

namespace {

constexpr std::uint64_t IMPORT_BESIDE = std::uint64_t{2} << 20;  // beside what a source may bring

RoundResult<> stored(Result<> result) { return sync::in_round(std::move(result)); }

}  // namespace

bool Prepared::holds(const BlockPosition& block) const {
  return block.height <= plan.tip_height() && plan.headers().id(block.height) == block.block_id;
}

Result<ImportEncodings> ImportEncodings::of(const Manifest& offer, const ledger::Genesis& genesis) {
  ImportEncodings encodings;
  encodings.genesis = genesis.encode();
  encodings.genesis_id = genesis.genesis_id();
  encodings.certificate = KORVANE_TRY(
      or_text(offer.checkpoint.certificate.encode(), "bootstrap certificate encoding rejected"));
  encodings.witness =
      KORVANE_TRY(or_text(offer.checkpoint.witness.encode(ledger::MOST_COMPONENT_BYTES),
                          "bootstrap witness encoding rejected"));
  return encodings;
}

chain_store::generations::ImportInput ImportEncodings::input(const AdmissionPlan& plan,
                                                             ByteView snapshot) const {
  return {.genesis = genesis,
          .plan = plan,
          .certificate = certificate,
          .witness = witness,
          .snapshot = snapshot,
          .pinned_genesis_id = genesis_id};
}

chain_store::generations::ImportLimits import_limits(const Download& run) {
  return {.headers = run.policy.max_headers,
          .verification_bytes = run.payload_each + IMPORT_BESIDE};
}

Result<Candidate> Candidate::create(const Download& run, Quarantine quarantine,
                                    std::span<const std::unique_ptr<Prepared>> prepared,
                                    std::span<const Path> older, const Deadline& deadline) {
  Candidate candidate(run, std::move(quarantine), prepared);
  KORVANE_TRY(candidate.begin(older, deadline));
  return candidate;
}

Result<> Candidate::begin(std::span<const Path> older, const Deadline& deadline) {
  KORVANE_TRY(find_known(deadline));
  downwards_ = known_.has_value();
  if (downwards_) return {};

  next_height_ = KORVANE_TRY(quarantine_.next_header(deadline));
  if (next_height_ > 1) {
    auto own = KORVANE_TRY(quarantine_.forward_prefix(deadline));
    if (!own.ids.empty()) prefixes_.push_back(std::move(own));
  }
  for (const Path& directory : older) {
    if (!deadline.check()) break;
    auto other = quarantine_.other_forward_prefix(directory, deadline);
    if (other && !other->ids.empty()) prefixes_.push_back(*std::move(other));
  }
  const BlockPosition head = cursor_;
  cursor_ = KORVANE_TRY(quarantine_.reverse_cursor(deadline));
  const auto cached = cache_ != nullptr ? cache_->has_headers() : false;
  // What an interrupted start has fetched upwards goes on upwards, unless others know more.
  const bool own_only = next_height_ > 1 && prefixes_.size() == 1;
  downwards_ = cursor_ != head || !prepared_.empty() || (cached && *cached) ||
               (!prefixes_.empty() && !own_only);
  return find_known(deadline);
}

const RetainedPrefix* Candidate::prefix_to(const BlockPosition& block) const {
  for (const RetainedPrefix& prefix : prefixes_) {
    if (block.height <= prefix.ids.size() && prefix.ids[block.height - 1] == block.block_id) {
      return &prefix;
    }
  }
  return nullptr;
}

bool Candidate::complete() const {
  if (!downwards_) return next_height_ > offer().head_height;
  return known_ || cursor_.height == 0 || prefix_to(cursor_) != nullptr;
}

std::uint64_t Candidate::next_height() const {
  if (!downwards_) return next_height_;
  const std::uint64_t head = offer().head_height;
  return complete() ? head + 1 : head - cursor_.height + 1;
}

std::optional<std::uint64_t> Candidate::durable_height() const {
  if (downwards_) return std::nullopt;
  return next_height_ - 1;
}

std::optional<std::uint64_t> Candidate::durable_suffix() const {
  if (!downwards_) return std::nullopt;
  return offer().head_height - cursor_.height;
}

RoundResult<> Candidate::pull(sync::BootstrapPull& pull, std::uint64_t most) {
  if (complete()) return {};
  most = std::min({most, pull.allowance(), std::uint64_t{Quarantine::MOST_HEADERS}});
  return downwards_ ? pull_downwards(pull, most) : pull_upwards(pull, most);
}

RoundResult<> Candidate::pull_upwards(sync::BootstrapPull& pull, std::uint64_t most) {
  std::vector<std::uint64_t> heights;
  const std::uint64_t end = std::min(next_height_ + most, offer().head_height + 1);
  for (std::uint64_t height = next_height_; height < end; ++height) heights.push_back(height);
  const auto answers = KORVANE_TRY(pull.headers(heights));
  std::vector<Header> headers;
  for (const auto& header : answers) {
    if (!header) return sync::round_fail(RoundError::Kind::peer_unavailable);
    headers.push_back(*header);
  }
  KORVANE_TRY(stored(quarantine_.put_headers(headers)));
  next_height_ = end;
  return {};
}

RoundResult<> Candidate::pull_downwards(sync::BootstrapPull& pull, std::uint64_t most) {
  std::vector<std::uint64_t> heights;
  for (std::uint64_t i = 0; i < std::min(most, cursor_.height); ++i) {
    heights.push_back(cursor_.height - i);
  }
  const auto answers = KORVANE_TRY(pull.headers(heights));
  std::vector<Header> headers;
  BlockPosition wanted = cursor_;
  for (const auto& header : answers) {
    // The peer may follow another chain by now.
    if (!header || !step(wanted, *header)) break;
    headers.push_back(*header);
    if (may_be_known(wanted)) break;
  }
  if (headers.empty()) return sync::round_fail(RoundError::Kind::peer_unavailable);
  cursor_ = KORVANE_TRY(sync::in_round(quarantine_.put_reverse_headers(cursor_, headers)));
  return {};
}

bool Candidate::may_be_known(const BlockPosition& block) const {
  if (block.height == 0 || prefix_to(block) != nullptr) return true;
  if (std::ranges::any_of(prepared_, [&](const auto& other) { return other->holds(block); })) {
    return true;
  }
  const auto cached = cache_ != nullptr ? cache_->contains(block.block_id) : false;
  return cached && *cached;
}

Result<> Candidate::find_known(const Deadline& deadline) {
  if (known_) return {};
  if (cursor_.height == 0) {
    if (cursor_.block_id == run_.genesis.genesis_id()) return {};
    return fail("bootstrap reverse headers do not reach pinned genesis");
  }
  for (const auto& other : prepared_) {
    if (!other->holds(cursor_)) continue;
    auto memory = KORVANE_TRY(quarantine_.reserve_history());
    auto run = KORVANE_TRY(or_text(other->plan.headers().prefix(cursor_.height),
                                   "bootstrap candidate prefix rejected"));
    known_.emplace(std::move(run), std::move(memory));
    return {};
  }
  if (cache_ == nullptr) return {};
  const auto cached = cache_->contains(cursor_.block_id);
  if (cached && !*cached) return {};
  if (cached) {
    auto memory = KORVANE_TRY(quarantine_.reserve_history());
    if (auto run = cache_->load(cursor_, deadline)) {
      known_.emplace(*std::move(run), std::move(memory));
      return {};
    }
  }
  cache_ = nullptr;  // what cannot be read is fetched
  return {};
}

Result<std::vector<Header>> Candidate::gather(const Deadline& deadline) const {
  if (!downwards_) {
    auto history = KORVANE_TRY(quarantine_.headers_bounded(deadline));
    return std::move(history.headers);
  }
  std::vector<Header> headers;
  if (!known_ && cursor_.height > 0) {
    const RetainedPrefix* const prefix = prefix_to(cursor_);
    if (prefix == nullptr) return fail("bootstrap reverse history has no matching parent");
    headers.assign(prefix->headers.begin(),
                   prefix->headers.begin() + static_cast<std::ptrdiff_t>(cursor_.height));
  }
  const auto suffix = KORVANE_TRY(quarantine_.reverse_suffix(cursor_, deadline));
  headers.insert(headers.end(), suffix.begin(), suffix.end());
  return headers;
}

VerifiedHeaders Candidate::verified_before(std::span<const Header> headers,
                                           const Deadline& deadline) const {
  const auto rules = ledger::header_rules(run_.genesis, run_.policy.max_headers);
  auto nothing = VerifiedHeaders::from_authenticated(rules, {}, {});
  if (cache_ == nullptr) return nothing;
  // A header is never there without those below it.
  const auto cached = [this](const Header& header) {
    const auto id = header.id();
    const auto held = id ? cache_->contains(*id) : false;
    return held && *held;
  };
  const auto end = std::ranges::partition_point(headers, cached);
  if (end == headers.begin()) return nothing;
  const Header& last = *std::prev(end);
  auto run = cache_->load({last.height, last.id().value()}, deadline);
  return run ? *std::move(run) : nothing;
}

void Candidate::remember(const RunVerification& run, std::uint64_t known,
                         const Deadline& deadline) const {
  if (cache_ == nullptr || run.verified() == known) return;
  const auto done = cache_->remember(run.verified_prefix(), known, deadline);
  if (done) return;
  system::operator_line("Signed bootstrap authorized header cache write skipped: " +
                        done.error().text);
  cache_ = nullptr;
}

Result<> Candidate::verify(RunVerification& run, const Deadline& deadline) const {
  const auto may_go_on = [&deadline] { return deadline.check().has_value(); };
  // Whoever has invented a chain has not worked for its newest headers.
  const std::uint64_t size = run.size(), tail = std::min(size, AdmissionPlan::MOST_DISTANCE);
  constexpr std::string_view REFUSED = "bootstrap complete header history rejected";
  std::uint64_t known = run.verified(), first = size - tail, last = size;
  for (;;) {
    KORVANE_TRY(or_text(run.check(first, last, run_.pool, may_go_on), std::string(REFUSED)));
    remember(run, known, deadline);
    known = run.verified();
    if (known == size) return {};
    first = known;
    last = run.next_step();
  }
}

Result<std::unique_ptr<Prepared>> Candidate::prepare(const Deadline& deadline) && {
  const Manifest& offer = this->offer();
  const auto may_go_on = [&deadline] { return deadline.check().has_value(); };
  if (!may_go_on()) return fail("bootstrap header verification deadline expired");
  if (!complete()) return fail("bootstrap complete header acquisition is unfinished");
  const std::vector<Header> headers = KORVANE_TRY(gather(deadline));
  Budget::Reservation memory;
  if (known_) {
    memory = std::move(known_->memory);
  } else {
    memory = KORVANE_TRY(quarantine_.reserve_history());
  }
  prefixes_.clear();
  auto base = known_ ? std::move(known_->run) : verified_before(headers, deadline);
  const std::uint64_t known = base.size();
  const auto further = std::span(headers).subspan(known_ ? 0 : known);
  known_.reset();

  auto run = KORVANE_TRY(or_text(RunVerification::begin(std::move(base), further, may_go_on),
                                 "bootstrap complete header history rejected"));
  if (run.size() != offer.head_height || run.tip_id() != offer.head_id ||
      run.claimed_work() != offer.head_work) {
    return fail("bootstrap advertised work or tip differs from verified headers");
  }
  constexpr std::string_view RANGE = "bootstrap checkpoint range or local work floor rejected";
  if (run.claimed_tail_work() < run_.policy.work_floor ||
      run.claimed_work_behind(offer.checkpoint_height()) < run_.policy.work_floor) {
    return fail(std::string(RANGE));
  }
  KORVANE_TRY(verify(run, deadline));

  const AdmissionPlan::Run verified =
      std::make_shared<const VerifiedHeaders>(std::move(run).finish());
  const std::uint64_t checkpoint = offer.checkpoint_height();
  const auto selected = KORVANE_TRY(or_text(
      AdmissionPlan::select_signed({&verified, 1}, run_.policy.work_floor), std::string(RANGE)));
  const auto plan = KORVANE_TRY(or_text(
      selected.at_checkpoint(checkpoint, checkpoint + 1, offer.head_height), std::string(RANGE)));
  // Who has signed it can be said before anything else is fetched.
  const ImportEncodings encodings = KORVANE_TRY(ImportEncodings::of(offer, run_.genesis));
  KORVANE_TRY(chain_store::generations::preflight(encodings.input(plan, {}), import_limits(run_)));
  KORVANE_TRY(quarantine_.bind_verified_headers(*verified));
  system::operator_line(
      fmt::format("Signed bootstrap head {}: {} cached headers, {} newly verified headers",
                  verified->size(), known, verified->size() - known));
  return std::make_unique<Prepared>(std::move(quarantine_), plan, std::move(memory));
}

}  // namespace korvane::bootstrap
