#pragma once

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "desktop/wallet/channel/summary.hpp"
#include "foundation/concurrency/time/clock.hpp"
#include "foundation/values/json/value.hpp"

namespace korvane::wallet {

// For the page. Never waits, whatever lock the caller holds.
using SendEvent = std::function<void(const std::string& name, const JsonValue& value)>;

// How far the wallet has come, and when (seconds since 1970).
struct SyncStatus {
  std::optional<std::uint64_t> verified_height;  // of the chain, without a wallet
  std::optional<std::uint64_t> verified_at;
  std::optional<std::uint64_t> cached_height;
  std::optional<std::uint64_t> applied_height;  // of the view that the user sees
  std::optional<std::uint64_t> applied_at;
  std::optional<std::string> trouble;  // what the user has to mend before it comes further

  JsonValue to_json() const;
};

// The last block whose payments the user sees.
struct AppliedView {
  Id tip;
  std::uint64_t height = 0;
};

// When the wallet looks at the chain by itself: every ten minutes, when somebody asks, and when a
// payment waits for it. Any thread may call.
class BackgroundSync {
 public:
  using Generation = std::uint64_t;

  BackgroundSync(const Clock& clock, SendEvent send_event);

  // What runs is given up, and begins anew at once unless it is suspended. `stop` is for good.
  void schedule(bool suspended, bool stop);
  void sync_now();
  void schedule_payment(std::uint64_t unix_seconds);

  // Waits until it is time. Nothing: it has stopped. For one thread.
  std::optional<Generation> next();
  // Whether `next` would not wait.
  bool is_due();
  // Whether what began with this one is still wanted.
  bool current(Generation generation);

  SyncStatus status();
  std::optional<AppliedView> applied_view();
  // Of the chain. Nothing without a look at it in the last hour: a wallet opens with the view that
  // it has kept, and the chain may be much longer by now.
  std::optional<std::uint64_t> chain_height();
  // A view that the user sees now.
  void restore_applied(const Summary& summary);
  // The same, and its payments are looked after.
  void applied(const Summary& summary);
  void publish(std::optional<std::uint64_t> verified_height,
               std::optional<std::uint64_t> cached_height);
  // What has hindered the last look at the chain. It is soon repeated, to see whether that is over.
  void note_trouble(const std::optional<std::string>& trouble);

 private:
  void hurry(std::chrono::seconds wait);  // the next look comes then at the latest

  const Clock& clock_;
  const SendEvent send_event_;

  std::mutex schedule_mutex_;
  std::condition_variable changed_;
  Instant due_;
  Generation generation_ = 0;
  bool suspended_ = false;
  bool stopped_ = false;

  std::mutex status_mutex_;  // never held together with the other one
  std::optional<AppliedView> applied_;
  SyncStatus status_;
};

}  // namespace korvane::wallet
