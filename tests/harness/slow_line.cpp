#include "tests/harness/slow_line.hpp"

#include <fcntl.h>
#include <linux/if.h>
#include <linux/if_tun.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <deque>
#include <random>

#include "foundation/concurrency/time/instant.hpp"

namespace korvane::harness {

using system::Descriptor;

namespace {

constexpr std::size_t LONGEST_FRAME = 2048;

Descriptor make_device(const std::string& name) {
  Descriptor device(open("/dev/net/tun", O_RDWR | O_NONBLOCK | O_CLOEXEC));
  ifreq settings{};
  settings.ifr_flags = IFF_TAP | IFF_NO_PI;
  name.copy(settings.ifr_name, IFNAMSIZ - 1);
  if (!device || ioctl(device.number(), TUNSETIFF, &settings) != 0) return {};
  return device;
}

}  // namespace

Result<std::unique_ptr<SlowLine>> SlowLine::start(const std::string& first,
                                                  const std::string& second,
                                                  std::chrono::milliseconds delay,
                                                  std::size_t loses_one_in) {
  std::unique_ptr<SlowLine> line(new SlowLine);
  line->ends_[0] = make_device(first);
  line->ends_[1] = make_device(second);
  if (!line->ends_[0] || !line->ends_[1]) return fail("this system makes no network devices");
  line->thread_ = KORVANE_TRY(
      start_thread("slow-line", 0, [=, all = line.get()] { all->forward(delay, loses_one_in); }));
  return line;
}

SlowLine::~SlowLine() { stop_ = true; }

void SlowLine::forward(std::chrono::milliseconds delay, std::size_t loses_one_in) const {
  struct Frame {
    Instant due;
    Bytes bytes;
  };
  std::deque<Frame> on_their_way[2];  // frames from each end to the other one
  std::mt19937 random(7);
  while (!stop_) {
    pollfd ends[] = {{ends_[0].number(), POLLIN, 0}, {ends_[1].number(), POLLIN, 0}};
    const bool idle = on_their_way[0].empty() && on_their_way[1].empty();
    poll(ends, 2, idle ? 50 : 1);
    const Instant now = std::chrono::steady_clock::now();
    for (std::size_t from : {0u, 1u}) {
      auto& frames = on_their_way[from];
      for (;;) {
        Bytes frame(LONGEST_FRAME);
        const auto length = read(ends_[from].number(), frame.data(), frame.size());
        if (length <= 0) break;
        frame.resize(static_cast<std::size_t>(length));
        if (loses_one_in == 0 || random() % loses_one_in != 0) {
          frames.push_back({now + delay, std::move(frame)});
        }
      }
      for (; !frames.empty() && frames.front().due <= now; frames.pop_front()) {
        const Bytes& frame = frames.front().bytes;
        std::ignore = write(ends_[1 - from].number(), frame.data(), frame.size());
      }
    }
  }
}

}  // namespace korvane::harness
