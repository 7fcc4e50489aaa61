#pragma once

#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "desktop/platform/notifier.hpp"

namespace korvane::platform {

class RecordingNotifier : public Notifier {
 public:
  void show(std::string_view title, std::string_view text) override {
    const std::lock_guard held(mutex_);
    shown_.emplace_back(title, text);
  }
  std::vector<std::pair<std::string, std::string>> shown() {
    const std::lock_guard held(mutex_);
    return shown_;
  }

 private:
  std::mutex mutex_;
  std::vector<std::pair<std::string, std::string>> shown_;
};

}  // namespace korvane::platform
