#include "node/runtime/commands/command_line.hpp"

int main(int argc, char** argv) {
  return korvane::runtime::run_command_line({argv + 1, argv + argc},
                                            korvane::runtime::native_proofs());
}
