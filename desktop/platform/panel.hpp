#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "foundation/values/bytes/secret.hpp"

namespace korvane::platform {

// What a panel shows from its beginning to its end. From top to bottom: title, message, words,
// fields, rows, buttons.
struct PanelContent {
  std::string title;
  std::string message = {};
  SecretBytes words = {};                // to be written down or learnt; nobody can copy them
  bool numbered = false;                 // `words` stand in three columns, each with its place
  std::vector<std::string> fields = {};  // labels of entries that hide what is typed
  std::string open_field = {};           // label of one that shows it, for many words
  std::string accept = "Continue";
  std::string generate = {};  // another button, if it has a text
  // Goes away when another program comes to the front.
  bool stays_in_front = false;
};

enum class Tone : std::uint8_t { plain, good, bad };

// One line under the fields. An empty one keeps its place free.
struct PanelRow {
  std::string mark;
  std::string text;
  Tone tone = Tone::plain;
  std::string hindrance = {};  // what to say of it while the texts are not accepted because of it
};

// What changes while it is open.
struct PanelState {
  bool obsolete = false;            // it goes away, cancelled
  bool accepts = true;              // whether the first button can be pressed
  std::string message = {};         // what was wrong, in place of the first one
  std::vector<PanelRow> rows = {};  // always the same number
};

// In the order of the fields.
using PanelTexts = std::vector<SecretBytes>;

// Called on the window's thread whenever a text changes, several times a second, and with `pressed`
// when the user is done: if the state does not accept the texts then, he can go on. Must not wait.
using PanelWatch = std::function<PanelState(const PanelTexts& texts, bool pressed)>;

enum class PanelEnd : std::uint8_t {
  unavailable,  // nobody has seen it: the application ends
  cancelled,
  accepted,
  generate,
};

struct PanelAnswer {
  PanelEnd end = PanelEnd::unavailable;
  PanelTexts texts = {};  // of an accepted one
};

// Where the user types his secrets. No page can reach it.
class Panel {
 public:
  virtual ~Panel() = default;

  // From any thread; returns with his answer. There is one panel at a time: each waits until those
  // before it are gone, and is watched from then on. Never call it with a lock that `watch` or the
  // window's thread may want.
  virtual PanelAnswer run(PanelContent content, const PanelWatch& watch) = 0;
};

}  // namespace korvane::platform
