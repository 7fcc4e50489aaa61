#pragma once

#include <condition_variable>
#include <mutex>
#include <optional>
#include <utility>

namespace korvane::proofs {

// Limits how many proofs are verified at once: each needs a permit. Do not wait for a permit inside
// a job of a worker pool, because holders of permits need the pool.
class VerificationPermits {
 public:
  static constexpr unsigned MOST_PERMITS = 4;

  // Returns the permits in its destructor.
  class Permit {
   public:
    Permit(Permit&& other) noexcept
        : permits_(other.permits_), count_(std::exchange(other.count_, 0)) {}
    Permit& operator=(Permit&& other) noexcept {
      std::swap(permits_, other.permits_);
      std::swap(count_, other.count_);
      return *this;
    }
    ~Permit() { permits_->release(count_); }

   private:
    friend class VerificationPermits;
    Permit(VerificationPermits& permits, unsigned count) : permits_(&permits), count_(count) {}

    VerificationPermits* permits_;
    unsigned count_;
  };

  // Takes a permit for one proof. Empty if none is free or another thread is waiting for one.
  std::optional<Permit> try_acquire();
  // Takes permits for up to MOST_PERMITS proofs. Waits without a timeout, because a verification
  // takes only milliseconds.
  Permit acquire(unsigned count);

 private:
  void release(unsigned count);

  std::mutex mutex_;
  std::condition_variable released_;
  unsigned active_ = 0;
  unsigned waiting_ = 0;
};

// The permits of this process.
VerificationPermits& verification_permits();

}  // namespace korvane::proofs
