#pragma once

#include "tests/harness/network_room.hpp"
#include "tools/lab/lab.hpp"

namespace korvane::lab {

// Nodes with public addresses, each on a machine of its own, that know one bootstrap node and
// nobody else.

// They find neighbours. Then some are killed, cut off or moved, while blocks arrive.
Result<> run_mesh(harness::NetworkRoom room, const std::string& directory, std::size_t nodes);
// Each knows three others only. Times a long block on its way to all of them.
struct Spread {
  std::size_t nodes = 12;  // even
  std::size_t slots = 64;
  std::uint64_t megabits = 100;         // of each node's line
  std::optional<std::uint64_t> upload;  // bytes a minute that a node gives to others
  std::size_t blocks = 1;               // one after the other
};
Result<> run_spread(harness::NetworkRoom room, const std::string& directory, const Spread& how);
// They know one node with a slow line, and nobody else. Times a long block on its way to them.
struct Home {
  std::size_t peers = 24;
  std::size_t slots = 16;
  std::uint64_t megabits = 8;  // of that line
  // By which it is known:
  //   long    many packets wait before it
  //   short   as few as usual
  //   burst   the same, but it is fast for two seconds
  //   shared  as short, and a second node in the house fetches blocks from the first, over IPv6
  std::string line = "long";
};
Result<> run_home(harness::NetworkRoom room, const std::string& directory, const Home& how);
// So many strangers, each in a network of his own, want blocks from the node that a mesh peer gets
// them from, and come back as soon as they are sent away. By `way`:
//   still  reads the first message and nothing more
//   again  reads all of a block as often as he gets it
//   slow   the same, over a line of 2 Mbit/s
//   proxy  the same, and everybody reaches that node through one proxy, whose address is private
Result<> run_greedy(harness::NetworkRoom room, const std::string& directory, std::size_t strangers,
                    const std::string& way);
// Three of them sign checkpoints, and hear of each other through others only.
Result<> run_mesh_signers(harness::NetworkRoom room, const std::string& directory);
// More of them than the bootstrap node has places, and none that others can reach.
Result<> run_crowd(harness::NetworkRoom room, const std::string& directory, std::size_t more);
// One machine opens so many connections to the bootstrap node, each as somebody else.
Result<> run_strangers(harness::NetworkRoom room, const std::string& directory,
                       std::size_t strangers);
// So many addresses hold sixty connections each to the bootstrap node and say nothing, or no more
// than their first word. Fails if they keep anybody out.
Result<> run_silent(harness::NetworkRoom room, const std::string& directory, std::size_t addresses);
// The signers of checkpoints change the limits for everybody.
Result<> run_policy(harness::NetworkRoom room, const std::string& directory);

}  // namespace korvane::lab
