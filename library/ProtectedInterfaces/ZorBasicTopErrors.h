#pragma once

#include <initializer_list>
#include <source_location>

#include "ZorBrindleExport.h"
#include "system/ZorError.h"

// The library's own errors. The id picks an entry of the class's table, which gives key and texts.

// The caller gave something that the library can't use.
class ZorBrindleAPI ZorBasicTopInputError : public ZorQelInputError {
  ZorDeclareClass;
  enum Ids : unsigned {
    InvalidArguments = 0x20001,
    NullPointer = 0x20002,
    OperationError = 0x20003,
    NotImplemented = 0x20004,
    InvalidaDistance = 0x20005,
    InvalidType = 0x20006,
    InvalidSubType = 0x20007
  };
  using ZorQelInputError::ZorQelInputError;
  ZorBasicTopInputError* Self() { return this; }
  static ZorBaseUnknown* CreateItself() { return nullptr; }  // never made by name
  ZorError* CloneSelf() const override;
  void GetErrorTable(unsigned* oCount, const ZorErrDsc** oTable) const override;

  static const ZorErrDsc errorTable[];
  static const unsigned errorTableLength;
};

// A computation of the library failed.
class ZorBrindleAPI ZorBasicTopInternalError : public ZorQelInternalError {
  ZorDeclareClass;
  enum Ids : unsigned {
    Argument = 0x20011,
    Orientation = 0x20012,
    RankOfEdge = 0x20013,
    UnSuccessfulCreation = 0x20014,
    InvalidInput = 0x20015,
    NoVertex = 0x20016,
    NoWire = 0x20017,
    Internal = 0x20018,
    Logical = 0x20019
  };
  using ZorQelInternalError::ZorQelInternalError;
  ZorBasicTopInternalError* Self() { return this; }
  static ZorBaseUnknown* CreateItself() { return nullptr; }
  ZorError* CloneSelf() const override;
  void GetErrorTable(unsigned* oCount, const ZorErrDsc** oTable) const override;

  static const ZorErrDsc errorTable[];
  static const unsigned errorTableLength;
};

// Raises one of them, with the texts of its long message in order.
template <class Error>
[[noreturn]] void ZorRaiseBasicTop(unsigned iId, std::initializer_list<const char*> iTexts,
                                   const std::source_location& iPlace = std::source_location::current()) {
  auto* const error = new Error(iId);
  error->SetParameters(static_cast<int>(iTexts.size()), iTexts.begin());
  error->Throw(iPlace);
}
