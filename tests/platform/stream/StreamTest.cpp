/*
 * Checks the binary stream and the record layer on top of it by writing bytes with one
 * ZorQelStream and reading them with a second. Values are found by their order and type, not by
 * name, and blocks opened with a header may be nested and skipped. The later tests feed in values
 * that do not fit, spoiled sizes and unknown versions; there the reader leaves the caller's preset
 * value alone. Records describe their members once in Fields, which serves both directions.
 */
#include <gtest/gtest.h>

#include "stream/ZorQelStream.h"
#include "stream/ZorRecordFields.h"

TEST(Stream, EveryTypeComesBackAsItWas) {
  ZorQelStream writer;
  // These are the images of the three axes. With the shift (7, 8, 9), the point (1, 1, 1) gets X =
  // 0 - 1 + 0 + 7 = 6, which is checked below.
  const ZorMathVector columns[] = {{0, 1, 0}, {-1, 0, 0}, {0, 0, 2}};
  writer.OpenWriteStreamHeader(1);
  writer.WriteShort("iVersion", -3);
  writer.WriteUShort("", 65535);
  writer.WriteLong("", -2147483647);
  writer.WriteULong("", 4294967295u);
  writer.WriteBoolean("", true);
  writer.WriteFloat("", 0.1f);
  writer.WriteDouble("", 0.1);
  writer.WriteVector("", {1, 2, 3});
  writer.WritePoint("", {4, 5, 6});
  writer.WriteTransformation("", ZorMathTransformation(columns, {7, 8, 9}));
  writer.WriteLongArray("", std::vector<std::int32_t>{1, -2, 3});
  writer.WriteDoubleArray("", std::vector<double>{});
  writer.WriteText("", "two words");
  writer.CloseWriteStreamHeader();

  ZorQelStream reader(writer.GetBytes(), nullptr);
  std::int16_t shortValue = 0;
  std::uint16_t unsignedShort = 0;
  std::int32_t longValue = 0;
  std::uint32_t unsignedLong = 0;
  bool boolean = false;
  float floatValue = 0;
  double doubleValue = 0;
  ZorMathVector vector;
  ZorMathPoint point;
  ZorMathTransformation transformation;
  std::vector<std::int32_t> longs;
  // Starts with one entry, so that reading the empty array has to clear it.
  std::vector<double> doubles{1};
  ZorString text;
  reader.OpenReadStreamHeader(1);
  // The name differs from the one written, which shows that names play no part in finding a value.
  reader.ReadShort("", shortValue);
  reader.ReadUShort("", unsignedShort);
  reader.ReadLong("", longValue);
  reader.ReadULong("", unsignedLong);
  reader.ReadBoolean("", boolean);
  reader.ReadFloat("", floatValue);
  reader.ReadDouble("", doubleValue);
  reader.ReadVector("", vector);
  reader.ReadPoint("", point);
  reader.ReadTransformation("", transformation);
  reader.ReadLongArray("", longs);
  reader.ReadDoubleArray("", doubles);
  reader.ReadText("", text);
  EXPECT_TRUE(reader.IsAtEndOfBlock());
  EXPECT_FALSE(reader.IsDamaged());

  EXPECT_EQ(shortValue, -3);
  EXPECT_EQ(unsignedShort, 65535);
  EXPECT_EQ(longValue, -2147483647);
  EXPECT_EQ(unsignedLong, 4294967295u);
  EXPECT_TRUE(boolean);
  EXPECT_EQ(floatValue, 0.1f);
  EXPECT_EQ(doubleValue, 0.1);
  EXPECT_EQ(vector.Y, 2);
  EXPECT_EQ(point.Z, 6);
  EXPECT_EQ((transformation * ZorMathPoint{1, 1, 1}).X, 6);
  EXPECT_EQ(longs, (std::vector<std::int32_t>{1, -2, 3}));
  EXPECT_TRUE(doubles.empty());
  EXPECT_STREQ(text.GetText(), "two words");
}

// A block with a version, an inner block and a value, then a second block with one value.
static std::vector<std::byte> MakeNestedRecord() {
  ZorQelStream writer;
  writer.OpenWriteStreamHeader(1);
  writer.WriteShort("iVersion", 2);
  writer.OpenWriteStreamHeader(1);
  writer.WriteLong("inner", 10);
  writer.WriteLong("inner", 11);
  writer.CloseWriteStreamHeader();
  writer.WriteLong("outer", 20);
  writer.CloseWriteStreamHeader();
  writer.OpenWriteStreamHeader(1);
  writer.WriteLong("next", 30);
  writer.CloseWriteStreamHeader();
  // Copies the bytes into a vector, because the writer ends with this function.
  return {writer.GetBytes().begin(), writer.GetBytes().end()};
}

// Answers -1 when nothing could be read, since ReadLong then leaves its argument untouched. No
// record here holds a -1 that is read through it.
static int ReadNext(ZorQelStream& ioReader) {
  int value = -1;
  ioReader.ReadLong("", value);
  return value;
}

TEST(Stream, ClosingSkipsWhatWasNotRead) {
  ZorQelStream reader(MakeNestedRecord(), nullptr);
  reader.OpenReadStreamHeader(1);
  reader.OpenReadStreamHeader(1);  // passes over the version
  EXPECT_EQ(ReadNext(reader), 10);
  // The value 11 is still unread in the inner block; closing passes over it, so the next read
  // finds 20.
  reader.CloseReadStreamHeader();
  EXPECT_EQ(ReadNext(reader), 20);
  EXPECT_EQ(ReadNext(reader), -1);  // past the end of the block: the preset stays
  reader.CloseReadStreamHeader();
  reader.OpenReadStreamHeader(1);
  EXPECT_EQ(ReadNext(reader), 30);
}

TEST(Stream, ABlockLeftOpenDoesNotHideTheNext) {
  ZorQelStream reader(MakeNestedRecord(), nullptr);
  reader.OpenReadStreamHeader(1);
  reader.OpenReadStreamHeader(1);
  EXPECT_EQ(ReadNext(reader), 10);  // its reader refuses it here, and both blocks stay open
  // Neither open block holds another block, so the search passes 11 and 20, leaves both and
  // reaches the block with 30.
  reader.OpenReadStreamHeader(1);
  EXPECT_EQ(ReadNext(reader), 30);
  reader.OpenReadStreamHeader(1);  // there is none: an empty one
  EXPECT_EQ(ReadNext(reader), -1);
  EXPECT_FALSE(reader.IsDamaged());
}

// The width of the target decides, not the type written: 5 fits an unsigned short, while 70000
// exceeds a short and -1 has no unsigned value. A refused value is still consumed, or the final 6
// would not be found, and the stream counts as damaged from then on.
TEST(Stream, IntegersFitOrKeepThePreset) {
  ZorQelStream writer;
  writer.WriteShort("", 5);
  writer.WriteLong("", 70000);
  writer.WriteShort("", -1);
  writer.WriteDouble("", 1.5);
  writer.WriteLong("", 6);
  ZorQelStream reader(writer.GetBytes(), nullptr);
  std::uint16_t version = 65535;
  std::int16_t small = -7;
  std::uint32_t positive = 9;
  reader.ReadUShort("", version);
  reader.ReadShort("", small);
  reader.ReadULong("", positive);
  EXPECT_EQ(version, 5);
  EXPECT_EQ(small, -7);
  EXPECT_EQ(positive, 9u);
  EXPECT_EQ(ReadNext(reader), -1);  // a real number is no integer, but takes its place in the order
  EXPECT_EQ(ReadNext(reader), 6);
  EXPECT_TRUE(reader.IsDamaged());
}

// Counts and sizes that promise more than there is.
TEST(Stream, LyingSizesReadAsNothing) {
  ZorQelStream writer;
  writer.OpenWriteStreamHeader(1);
  writer.WriteDoubleArray("", std::vector<double>{1, 2, 3});
  writer.CloseWriteStreamHeader();
  const std::vector<std::byte> good(writer.GetBytes().begin(), writer.GetBytes().end());
  for (std::size_t place = 2; place < 15; ++place) {  // the block's size, the letter and the count
    std::vector<std::byte> bad = good;
    // One spoiled byte for each round, in a fresh copy. In the count, 3 turns into at least 255 or
    // a negative number, though only three doubles follow.
    bad[place] = std::byte{0xff};
    ZorQelStream reader(bad, nullptr);
    std::vector<double> values{7};
    reader.OpenReadStreamHeader(1);
    reader.ReadDoubleArray("", values);
    EXPECT_EQ(values, std::vector<double>{7}) << place;
    EXPECT_TRUE(reader.IsDamaged()) << place;
  }
}

namespace {
struct Hole {
  double Radius = 0;
  bool IsThrough = false;
  // One list of members for reading and writing, so the two orders cannot drift apart.
  void Fields(ZorRecordFields& ioFields) { ioFields(Radius, IsThrough); }
  bool operator==(const Hole&) const = default;
};
struct Plate {
  // The version that is written, and the highest one that is read.
  static constexpr short Version = 2;
  double Sides[2] = {0, 0};
  std::vector<Hole> Holes;
  int Colour = 7;  // since version 2
  void Fields(ZorRecordFields& ioFields) {
    ioFields(Sides);
    ioFields.List(Holes);
    // A member added later must be asked for behind its version. Without the condition, a record
    // of version 1 would be read past its last member.
    if (ioFields.GetVersion() >= 2) ioFields(Colour);
  }
  bool operator==(const Plate&) const = default;
};
}  // namespace

TEST(RecordFields, ReadWhatTheyWrote) {
  const Plate plate{{3, 4}, {{1, true}, {2, false}}, 9};
  ZorQelStream writer;
  ZorWriteRecord(writer, plate);
  ZorQelStream reader(writer.GetBytes(), nullptr);
  Plate read;
  // The answer is the version found in the record.
  EXPECT_EQ(ZorReadRecord(reader, read), 2);
  EXPECT_EQ(read, plate);
  EXPECT_FALSE(reader.IsDamaged());
}

TEST(RecordFields, KnowVersionsUpToTheirOwn) {
  // Versions 1 and 2 are known. For 0 and 3 the answer is 0 and the record keeps its defaults,
  // although the same values follow in the stream.
  for (const short version : {0, 1, 2, 3}) {
    ZorQelStream writer;
    writer.OpenWriteStreamHeader(1);
    writer.WriteShort("iVersion", version);
    for (const double side : {3, 4}) writer.WriteDouble("Side", side);
    // A list begins with its number of entries; 0 puts the colour directly behind it.
    writer.WriteLong("Holes", 0);
    writer.WriteLong("Colour", 9);
    writer.CloseWriteStreamHeader();
    ZorQelStream reader(writer.GetBytes(), nullptr);
    Plate read;
    EXPECT_EQ(ZorReadRecord(reader, read), version == 3 ? 0 : version);
    // Version 1 leaves the 9 unread, so Colour stays 7.
    EXPECT_EQ(read, (version == 1 ? Plate{{3, 4}, {}, 7} : version == 2 ? Plate{{3, 4}, {}, 9} : Plate()));
  }
}

// A number of entries without an end, with none behind it or with a block in the place of one.
TEST(RecordFields, ReadNoMoreEntriesThanThereAre) {
  for (const bool hasBlock : {false, true}) {
    ZorQelStream writer;
    writer.OpenWriteStreamHeader(1);
    writer.WriteShort("iVersion", 1);
    for (const double side : {3, 4}) writer.WriteDouble("Side", side);
    writer.WriteLong("Holes", 2147483647);
    if (hasBlock) {
      writer.OpenWriteStreamHeader(1);
      writer.CloseWriteStreamHeader();
    }
    writer.CloseWriteStreamHeader();
    ZorQelStream reader(writer.GetBytes(), nullptr);
    Plate read;
    ZorReadRecord(reader, read);
    // Bounds the list by the bytes there are. Trusting the count would append 2147483647 holes.
    EXPECT_LE(read.Holes.size(), writer.GetBytes().size());
  }
}
