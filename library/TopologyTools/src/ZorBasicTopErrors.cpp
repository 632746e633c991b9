/*
 * Holds the message tables of two error classes and the methods that hand them out. A message is a
 * text without its parameters, plus a row of one-byte segments that tell in order how many
 * characters to copy and which parameter to put between them. The tables are built at compile
 * time, and a macro gives both classes the same cloning and table access.
 */
#include "ZorBasicTopErrors.h"

#include <initializer_list>
#include <string_view>

#include "system/ZorMetaClass.h"

namespace {

// Messages as literal pieces, which run through the whole text in order, and the places of their parameters.
constexpr unsigned char Literal(unsigned iLength) { return static_cast<unsigned char>(0x80 + iLength); }
// The kinds number their parameters separately: the detailed Orientation message holds Text(1),
// Integer(1) and Text(2).
constexpr unsigned char Text(unsigned iNumber) { return static_cast<unsigned char>(0x30 + iNumber); }
// Numbers must stay below 16 here: Integer(16) would be 0x20, the same byte as Real(0), and
// Real(16) the same as Text(0).
constexpr unsigned char Integer(unsigned iNumber) { return static_cast<unsigned char>(0x10 + iNumber); }
constexpr unsigned char Real(unsigned iNumber) { return static_cast<unsigned char>(0x20 + iNumber); }

// The literal lengths must add up to the length of the text, so a changed text needs changed
// lengths too. In InvalidArguments 31 + 6 + 24 make up the 61 characters, with the first parameter
// after 31 of them and the second after 37.
constexpr ZorMsgDsc Message(const char* iText, std::initializer_list<unsigned char> iSegments) {
  ZorMsgDsc message{iText, 0, {}};
  for (const unsigned char segment : iSegments) message.Segments[message.SegmentCount++] = segment;
  return message;
}
// A text without parameters is one literal. It can hold at most 127 characters, as 0x80 + 128 no
// longer fits in the byte and would wrap to 0.
constexpr ZorMsgDsc Message(const char* iText) {
  return Message(iText, {Literal(static_cast<unsigned>(std::string_view(iText).size()))});
}

}  // namespace

constexpr ZorErrDsc ZorBasicTopInputError::errorTable[] = {
    {InvalidArguments, "InvalidArguments", Message("Wrong Parameters."),
     Message("The method you called requires . The  body cannot be created.",
             {Literal(31), Text(1), Literal(6), Text(2), Literal(24)})},
    {NullPointer, "NullPointer", Message("A necessary pointer was null."),
     Message("The pointer argument  was NULL -- resulting calculations cannot be computed.",
             {Literal(21), Text(1), Literal(55)})},
    {OperationError, "OperationError", Message("Computation Error."),
     Message("The  operation involving  was unsuccessful for the following reason: ",
             {Literal(4), Text(1), Literal(21), Text(2), Literal(44), Text(3)})},
    {NotImplemented, "NotImplemented", Message("Not implemented yet."),
     Message("The operation you're attempting is not implemented yet!")},
    {InvalidaDistance, "InvalidaDistance", Message("Invalid input parameter : ZorLength aDistance"),
     Message("The aDistance with the RELATIVE_L argument must be between -1 and 1. aDistance = ", {Literal(81), Real(1)})},
    {InvalidType, "InvalidType", Message("Wrong input type."), Message("Invalid basic body creation type for input parameters.")},
    {InvalidSubType, "InvalidSubType", Message("Wrong input subtype."),
     Message("Invalid basic body creation subtype for the  type.", {Literal(44), Text(1), Literal(6)})},
};
// Taken from the table, so a new row needs no count changed by hand.
constexpr unsigned ZorBasicTopInputError::errorTableLength = std::size(errorTable);

constexpr ZorErrDsc ZorBasicTopInternalError::errorTable[] = {
    {Argument, "Argument", Message("An argument wrong."), Message(".", {Text(1), Literal(1)})},
    {Orientation, "Orientation", Message("Incoherent orientation."),
     Message("The routine  has computed an Orientation of . ",
             {Literal(12), Text(1), Literal(32), Integer(1), Literal(2), Text(2)})},
    {RankOfEdge, "RankOfEdge", Message("The Rank of the Edge in the wire is outside its limits."),
     Message("The wire has  edges, but the vertex is on edge ", {Literal(13), Text(1), Literal(34), Text(2)})},
    {UnSuccessfulCreation, "UnSuccessfulCreation", Message("Can not create the body."),
     Message("Can not create the  body", {Literal(19), Text(1), Literal(5)})},
    {InvalidInput, "InvalidInput", Message("The Input is NULL ... "), Message(".", {Text(1), Literal(1)})},
    {NoVertex, "NoVertex", Message("The given input is not valid."),
     Message("No Vertex : .", {Literal(12), Text(1), Literal(1)})},
    {NoWire, "NoWire", Message("The given input is not valid."), Message("No wire : .", {Literal(10), Text(1), Literal(1)})},
    {Internal, "Internal", Message("An error occured with an operation."), Message(".", {Text(1), Literal(1)})},
    {Logical, "Logical", Message("The algorithem of the method cannot compute the information."),
     Message(".", {Text(1), Literal(1)})},
};
constexpr unsigned ZorBasicTopInternalError::errorTableLength = std::size(errorTable);

// CloneSelf gives a new object, which lets a kept error be thrown more than once, as
// ZorBasicBodyVertexEdges does. GetErrorTable hands out the static table itself, so callers must
// not free it.
#define ZorImplementBasicTopError(Class, Base)                                  \
  ZorImplementClass(Class, 1, Base, "ZorNull");                                 \
  ZorError* Class::CloneSelf() const { return new Class(*this); }               \
  void Class::GetErrorTable(unsigned* oCount, const ZorErrDsc** oTable) const { \
    *oCount = errorTableLength;                                                 \
    *oTable = errorTable;                                                       \
  }

ZorImplementBasicTopError(ZorBasicTopInputError, ZorQelInputError)
    ZorImplementBasicTopError(ZorBasicTopInternalError, ZorQelInternalError)
