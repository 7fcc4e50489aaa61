#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "desktop/approval_device/protocol/session.hpp"
#include "foundation/concurrency/threads/threads.hpp"
#include "foundation/system/sockets/listener.hpp"

namespace korvane::approval_device {

// A device's port on this computer. One thread proves to each client who the device is and hands
// over its session, one client after the other. Nothing that a client does ends it, and a silent
// one holds it for 5 seconds at most.
class Worker {
 public:
  // Without it, clients learn that the device is there and nothing else.
  using Serve = std::move_only_function<void(Session&)>;

  // Port 0 lets the system choose.
  static IoResult<system::Listener> bind(std::uint16_t port);
  static Result<std::unique_ptr<Worker>> start(system::Listener listener, ReleaserIdentity identity,
                                               Serve serve);
  // Ends the connection that is served, within a moment, and waits for the thread.
  ~Worker();
  Worker(const Worker&) = delete;
  Worker& operator=(const Worker&) = delete;

  bool is_running() const { return thread_ && !thread_->finished(); }

 private:
  Worker(system::Listener listener, ReleaserIdentity identity, Serve serve);
  void work();
  void serve_client(system::Stream stream);

  system::Listener listener_;
  ReleaserIdentity identity_;
  Serve serve_;
  Cancellation stop_;
  std::optional<Thread> thread_;
};

}  // namespace korvane::approval_device
