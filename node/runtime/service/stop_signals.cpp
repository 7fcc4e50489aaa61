#include "node/runtime/service/stop_signals.hpp"

#include <atomic>

namespace korvane::runtime {

namespace {

std::atomic<bool> signal_received = false;
static_assert(std::atomic<bool>::is_always_lock_free, "a signal handler may not lock");

void ask_to_stop(int) {
  signal_received.store(true);
  signal(SIGTERM, SIG_DFL);
  signal(SIGINT, SIG_DFL);
}

void set_handler(int number, void (*handler)(int), struct sigaction& before) {
  struct sigaction action{};
  action.sa_handler = handler;
  action.sa_flags = SA_RESTART;
  sigemptyset(&action.sa_mask);
  sigaction(number, &action, &before);
}

}  // namespace

StopSignals::StopSignals() {
  signal_received.store(false);
  set_handler(SIGTERM, ask_to_stop, terminate_);
  set_handler(SIGINT, ask_to_stop, interrupt_);
  set_handler(SIGPIPE, SIG_IGN, pipe_);
}

StopSignals::~StopSignals() {
  sigaction(SIGTERM, &terminate_, nullptr);
  sigaction(SIGINT, &interrupt_, nullptr);
  sigaction(SIGPIPE, &pipe_, nullptr);
}

bool StopSignals::received() const { return signal_received.load(); }

}  // namespace korvane::runtime
