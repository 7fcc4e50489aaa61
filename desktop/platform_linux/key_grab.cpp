#include "desktop/platform_linux/key_grab.hpp"

#include <xcb/xcb.h>

#include <cstdlib>

namespace korvane::platform_linux {
namespace {

constexpr xcb_keysym_t LETTER_L = 0x6c;

// 0 if no key of this keyboard has the letter.
xcb_keycode_t key_of(xcb_connection_t* connection, xcb_keysym_t letter) {
  const xcb_setup_t* const setup = xcb_get_setup(connection);
  const int keys = setup->max_keycode - setup->min_keycode + 1;
  xcb_get_keyboard_mapping_reply_t* const mapping = xcb_get_keyboard_mapping_reply(
      connection,
      xcb_get_keyboard_mapping(connection, setup->min_keycode, static_cast<std::uint8_t>(keys)),
      nullptr);
  if (mapping == nullptr) return 0;
  const xcb_keysym_t* const letters = xcb_get_keyboard_mapping_keysyms(mapping);
  int found = 0;
  for (int key = 0; found == 0 && key < keys; ++key) {
    for (int i = 0; i < mapping->keysyms_per_keycode; ++i) {
      if (letters[key * mapping->keysyms_per_keycode + i] == letter)
        found = setup->min_keycode + key;
    }
  }
  std::free(mapping);
  return static_cast<xcb_keycode_t>(found);
}

}  // namespace

KeyGrab::~KeyGrab() {
  if (connection_ != nullptr) xcb_disconnect(connection_);
}

bool KeyGrab::grab() {
  // Under Wayland a grab is useless, because X11 sees only the keys that its own windows get.
  if (std::getenv("WAYLAND_DISPLAY") != nullptr || std::getenv("DISPLAY") == nullptr) return false;
  connection_ = xcb_connect(nullptr, nullptr);
  return xcb_connection_has_error(connection_) == 0 && grab_keys();
}

bool KeyGrab::grab_keys() {
  const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(connection_)).data->root;
  xcb_ungrab_key(connection_, XCB_GRAB_ANY, root, XCB_MOD_MASK_ANY);
  const xcb_keycode_t key = key_of(connection_, LETTER_L);
  if (key == 0) return false;
  // Reserves the keys also for the time when Caps Lock or Num Lock is on.
  for (const int locks :
       {0, +XCB_MOD_MASK_LOCK, +XCB_MOD_MASK_2, XCB_MOD_MASK_LOCK | XCB_MOD_MASK_2}) {
    const auto modifiers =
        static_cast<std::uint16_t>(XCB_MOD_MASK_CONTROL | XCB_MOD_MASK_SHIFT | locks);
    xcb_generic_error_t* const error = xcb_request_check(
        connection_, xcb_grab_key_checked(connection_, 1, root, modifiers, key, XCB_GRAB_MODE_ASYNC,
                                          XCB_GRAB_MODE_ASYNC));
    if (error != nullptr) {
      std::free(error);
      return false;
    }
  }
  return true;
}

int KeyGrab::descriptor() const { return xcb_get_file_descriptor(connection_); }

std::optional<int> KeyGrab::take_presses() {
  int presses = 0;
  while (xcb_generic_event_t* const event = xcb_poll_for_event(connection_)) {
    const int type = event->response_type & 0x7f;
    if (type == XCB_KEY_PRESS) ++presses;
    if (type == XCB_MAPPING_NOTIFY) grab_keys();  // another keyboard, or another layout
    std::free(event);
  }
  if (xcb_connection_has_error(connection_) != 0) return std::nullopt;
  return presses;
}

}  // namespace korvane::platform_linux
