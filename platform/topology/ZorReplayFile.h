#pragma once

#include <cstdint>
#include <cstring>
#include <span>

// A replay file: the signature, then chunks, each a head and so many bytes. Numbers are little-endian.
inline constexpr char ZorReplaySignature[8] = {'Z', 'o', 'r', 'R', 'e', 'p', 'l', '1'};

// Handed to the operators that compare their own part of an output; those before 3 knew fewer fields.
inline constexpr int ZorReplayOutputVersion = 4;

struct ZorReplayChunk {
  static constexpr std::uint32_t Mark = 0x6b6e6843;
  enum Content : std::uint32_t { Input = 1, Output = 2 };

  std::uint32_t Start = Mark;
  std::uint32_t Kind = Input;
  std::uint32_t Number = 0;  // of the run, from 1: an output follows its input, maybe behind those of other threads
  std::uint32_t Checksum = 0;
  std::uint64_t Size = 0;
};

// FNV-1a, folded to 32 bits.
inline std::uint32_t ZorGetChecksum(std::span<const std::byte> iBytes) {
  std::uint64_t sum = 0xcbf29ce484222325u;
  for (const std::byte byte : iBytes) sum = (sum ^ static_cast<std::uint8_t>(byte)) * 0x100000001b3u;
  return static_cast<std::uint32_t>(sum ^ (sum >> 32));
}
