#include "node/recipient_directory/frames.hpp"

#include <gtest/gtest.h>

#include "foundation/values/bytes/writer.hpp"

namespace korvane::recipient_directory {
namespace {

TEST(Frames, HaveOneForm) {
  const Bytes data(CHUNK_BYTES, 7);
  const Position start{5, {{1}}}, head{6, {{2}}};
  const struct {
    Frame frame;
    std::size_t size;
  } sound[] = {
      {Ready(), 2},
      {HeadNotice(), 292},
      {PageRequest{head, start, 1}, 84},
      {PageRequest{head, head, 128}, 84},
      {Announcement{Announcement::Item::page, 4716, {}}, 39},
      {Announcement{Announcement::Item::evidence, 4716, {}}, 39},
      {Chunk{16, data}, 16392},
      {EvidenceNotice{{{3}}}, 34},
      {EvidenceRequest{{{3}}}, 34},
      {Status{Status::Code::busy, 250}, 7},
  };
  for (const auto& [frame, size] : sound) {
    Bytes bytes = encode(frame);
    EXPECT_EQ(bytes.size(), size);
    EXPECT_EQ(decode(bytes), frame);
    bytes.push_back(0);
    EXPECT_EQ(decode(bytes), std::nullopt) << bytes[0];
    bytes.resize(size - 1);
    EXPECT_EQ(decode(bytes), std::nullopt) << bytes[0];
    bytes = encode(frame);
    bytes[1] = 1;
    EXPECT_EQ(decode(bytes), std::nullopt) << bytes[0];
  }
  const Frame impossible[] = {
      PageRequest{start, head, 1},
      PageRequest{head, {6, {{1}}}, 1},
      PageRequest{head, start, 0},
      PageRequest{head, start, 129},
      PageRequest{{10'001, {{1}}}, start, 1},
      PageRequest{head, {0, {{1}}}, 1},
      PageRequest{head, {5, {}}, 1},
      Announcement{Announcement::Item::page, 289, {}},
      Announcement{Announcement::Item::page, 524'289, {}},
      Announcement{Announcement::Item::evidence, 4715, {}},
      Announcement{Announcement::Item(3), 4716, {}},
      Chunk{0, {}},
      Chunk{524'288 - 16'383, data},
      Status{Status::Code::nothing, 1},
      Status{Status::Code::busy, 249},
      Status{Status::Code::busy, 5001},
      Status{Status::Code(4), 0},
  };
  for (const Frame& frame : impossible) {
    const Bytes bytes = encode(frame);
    EXPECT_EQ(decode(bytes), std::nullopt) << to_hex(ByteView(bytes).first(7));
  }
}

}  // namespace
}  // namespace korvane::recipient_directory
