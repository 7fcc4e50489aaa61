#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <string_view>

#include "foundation/concurrency/threads/threads.hpp"
#include "foundation/concurrency/time/instant.hpp"
#include "foundation/values/bytes/secret.hpp"

namespace korvane::approval_device {

// The slot's password, with which a recovery seals new material. Forgotten half an hour after the
// last request, and a day after it was given at the latest.
class RecoveryPassword {
 public:
  explicit RecoveryPassword(SecretBytes password);
  ~RecoveryPassword();
  RecoveryPassword(const RecoveryPassword&) = delete;
  RecoveryPassword& operator=(const RecoveryPassword&) = delete;

  void record_activity();
  void clear();
  bool held();
  // False, and `use` is not called, if the password is forgotten. To use it is no activity.
  bool use_password(const std::function<void(std::string_view password)>& use);

  // What is held, apart from the thread that wipes it in time.
  struct State {
    SecretBytes password;
    Instant created;
    Instant last_activity;

    Instant deadline() const;
    void expire(Instant now);
  };

 private:
  void expire_in_time();

  std::mutex mutex_;
  std::condition_variable changed_;
  State state_;
  std::optional<Thread> thread_;
};

}  // namespace korvane::approval_device
