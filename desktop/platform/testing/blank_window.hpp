#pragma once

#include <atomic>
#include <future>
#include <mutex>
#include <utility>
#include <vector>

#include "desktop/platform/window.hpp"

namespace korvane::platform {

// Shows nothing. A test plays the page.
class BlankWindow : public Window {
 public:
  Result<> open(const WindowSettings&, PageHost& host) override {
    opened_.set_value(&host);
    return {};
  }
  void send_event(std::string name, std::string json) override {
    const std::lock_guard held(mutex_);
    events_.emplace_back(std::move(name), std::move(json));
  }
  bool in_front() const override { return shown_in_front; }
  void reload(std::string) override {
    host().page_loads([this] { ++reloads; });
  }

  // Waits until the application has opened the window.
  PageHost& host() { return *host_.get(); }
  std::vector<std::pair<std::string, std::string>> events() {
    const std::lock_guard held(mutex_);
    return events_;
  }

  std::atomic<bool> shown_in_front = false;
  std::atomic<int> reloads = 0;  // how often the page was replaced

 private:
  std::promise<PageHost*> opened_;
  std::shared_future<PageHost*> host_ = opened_.get_future();
  std::mutex mutex_;
  std::vector<std::pair<std::string, std::string>> events_;
};

}  // namespace korvane::platform
