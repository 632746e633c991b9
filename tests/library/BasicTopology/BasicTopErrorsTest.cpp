/*
 * Checks the errors of basic topology from three sides: the finished messages, the tables they are
 * put together from, and the object that is caught after a raise. Keys and texts are compared to
 * the letter, so a change in a table shows up here. MakeError builds an error without throwing it,
 * while the last test goes through the raising function to see what that adds.
 */
#include "ZorBasicTopErrors.h"

#include <gtest/gtest.h>

#include <numeric>
#include <span>

#include "system/ZorMetaClass.h"

// Makes an error with its parameters filled in. Adopt takes over the object from new, so the
// handle releases it. Texts and numbers are set separately and keep their own order: for 0x20012
// the texts "Turn" and "Neither." end up on either side of the number 3. An empty list sets a
// count of 0.
template <class Error>
static ZorHandle<ZorError> MakeError(unsigned iId, std::initializer_list<const char*> iTexts = {},
                                     std::initializer_list<int> iNumbers = {}) {
  const auto error = ZorHandle<ZorError>::Adopt(new Error(iId));
  error->SetParameters(static_cast<int>(iTexts.size()), iTexts.begin());
  error->SetParameters(static_cast<int>(iNumbers.size()), iNumbers.begin());
  return error;
}

TEST(BasicTopErrors, Messages) {
  using Input = ZorBasicTopInputError;
  using Internal = ZorBasicTopInternalError;
  // The parameters fill the gaps of the long text in their order: "a line" and "circular" give
  // "requires a line. The circular body". The short text stays the same whatever the parameters
  // are.
  const struct {
    ZorHandle<ZorError> Error;
    const char *Key, *Short, *Long;
  } cases[] = {
      {MakeError<Input>(0x20001, {"a line", "circular"}), "InvalidArguments", "Wrong Parameters.",
       "The method you called requires a line. The circular body cannot be created."},
      {MakeError<Input>(0x20002, {"iWire"}), "NullPointer", "A necessary pointer was null.",
       "The pointer argument iWire was NULL -- resulting calculations cannot be computed."},
      {MakeError<Input>(0x20003, {"GetParam", "the point", "none"}), "OperationError", "Computation Error.",
       "The GetParam operation involving the point was unsuccessful for the following reason: none"},
      {MakeError<Input>(0x20004), "NotImplemented", "Not implemented yet.",
       "The operation you're attempting is not implemented yet!"},
      {MakeError<Input>(0x20005, {"2.5"}), "InvalidaDistance", "Invalid input parameter : ZorLength aDistance",
       "The aDistance with the RELATIVE_L argument must be between -1 and 1. aDistance = 2.5"},
      {MakeError<Input>(0x20006), "InvalidType", "Wrong input type.", "Invalid basic body creation type for input parameters."},
      {MakeError<Input>(0x20007, {"Linear"}), "InvalidSubType", "Wrong input subtype.",
       "Invalid basic body creation subtype for the Linear type."},
      {MakeError<Internal>(0x20011, {"Bad"}), "Argument", "An argument wrong.", "Bad."},
      {MakeError<Internal>(0x20012, {"Turn", "Neither."}, {3}), "Orientation", "Incoherent orientation.",
       "The routine Turn has computed an Orientation of 3. Neither."},
      {MakeError<Internal>(0x20013, {}, {4, 5}), "RankOfEdge", "The Rank of the Edge in the wire is outside its limits.",
       "The wire has 4 edges, but the vertex is on edge 5"},
      {MakeError<Internal>(0x20014, {"planar"}), "UnSuccessfulCreation", "Can not create the body.",
       "Can not create the planar body"},
      {MakeError<Internal>(0x20015, {"Wire"}), "InvalidInput", "The Input is NULL ... ", "Wire."},
      {MakeError<Internal>(0x20016, {"end"}), "NoVertex", "The given input is not valid.", "No Vertex : end."},
      {MakeError<Internal>(0x20017, {"first"}), "NoWire", "The given input is not valid.", "No wire : first."},
      {MakeError<Internal>(0x20018, {"Lost"}), "Internal", "An error occured with an operation.", "Lost."},
      {MakeError<Internal>(0x20019, {"Lost"}), "Logical", "The algorithem of the method cannot compute the information.",
       "Lost."},
  };
  for (const auto& one : cases) {
    // The strings are compared by content, as equal texts need not have the same address.
    EXPECT_STREQ(one.Error->GetMsgId(), one.Key);
    EXPECT_STREQ(one.Error->GetShortMessage().GetText(), one.Short);
    EXPECT_STREQ(one.Error->GetMessage().GetText(), one.Long);
  }
}

// Readers of the tables put messages together themselves.
TEST(BasicTopErrors, TablesAreSortedAndPiecesCoverTheirTexts) {
  const struct {
    const ZorErrDsc* Table;
    unsigned Length, ExpectedLength, FirstId;
  } tables[] = {{ZorBasicTopInputError::errorTable, ZorBasicTopInputError::errorTableLength, 7, 0x20001},
                {ZorBasicTopInternalError::errorTable, ZorBasicTopInternalError::errorTableLength, 9, 0x20011}};
  for (const auto& one : tables) {
    ASSERT_EQ(one.Length, one.ExpectedLength);
    for (unsigned i = 0; i < one.Length; i++) {
      // Numbers run without gaps from the first one, up to 0x20007 in one table and 0x20019 in the
      // other, so a row's place follows from its number.
      EXPECT_EQ(one.Table[i].Id, one.FirstId + i);
      for (const ZorMsgDsc* message : {&one.Table[i].Short, &one.Table[i].Long}) {
        const std::span codes(message->Segments, message->SegmentCount);
        // A code of 0x80 or more stands for a piece of literal text, and what it has above 0x80 is
        // the length: 0x85 adds 5. Smaller codes add nothing.
        const auto addLiteral = [](unsigned sum, unsigned char code) { return code < 0x80 ? sum : sum + code - 0x80; };
        // The lengths must add up to the whole text. A smaller sum would leave characters unused,
        // and a larger one would make a reader run past the end.
        EXPECT_EQ(std::accumulate(codes.begin(), codes.end(), 0u, addLiteral), std::string_view(message->Text).size())
            << message->Text;
      }
    }
  }
}

TEST(BasicTopErrors, CloneAndClass) {
  try {
    ZorRaiseBasicTop<ZorBasicTopInputError>(ZorBasicTopInputError::InvalidSubType, {"Linear"});
  } catch (ZorXHContext& caught) {
    // The copy is a new object with a handle of its own, and the comparisons below set it against
    // the one still held by the exception.
    const auto clone = ZorHandle<ZorError>::Adopt(caught.Get()->CloneSelf());
    EXPECT_STREQ(clone->IsA(), "ZorBasicTopInputError");
    // The class can also be asked for by the name of a base class.
    EXPECT_TRUE(clone->IsAKindOf("ZorQelInputError"));
    EXPECT_STREQ(clone->GetMetaObject()->GetFramework(), "Brindle");
    EXPECT_STREQ(clone->GetMessage().GetText(), caught.Get()->GetMessage().GetText());
    // The error keeps the place of the raise, which is this file and not the one that holds the
    // raising function. The path before the name depends on the build, so just the end is
    // compared; renaming this file means changing the text.
    EXPECT_TRUE(std::string_view(clone->GetFile()).ends_with("BasicTopErrorsTest.cpp"));
    EXPECT_GT(clone->GetLine(), 0);
  }
}
