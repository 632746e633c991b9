#pragma once

#include <cstdlib>
#include <exception>
#include <initializer_list>
#include <string>
#include <vector>

#include "system/ZorBaseUnknown.h"
#include "system/ZorList.h"
#include "system/ZorString.h"

class ZorBody;
class ZorQelDiagnosis;

// One message of a compiled table: literal pieces (code 0x80 + length) and numbered parameters (high bits: 3 text, 1 integer,
// 2 real; low bits: number from 1).
struct ZorMsgDsc {
  const char* Text;
  unsigned SegmentCount;
  unsigned char Segments[6];
};
struct ZorErrDsc {
  unsigned Id;
  const char* Key;
  ZorMsgDsc Short;
  ZorMsgDsc Long;
};

// An error lives on the heap with one reference, the raiser's, which `Throw` hands to the exception.
class ZorPlatformAPI ZorError : public ZorBaseUnknown {
  ZorDeclareClass;
  explicit ZorError(unsigned iId, const char* iMsgKey = nullptr, const char* iCatalog = nullptr);
  // The id is the number that ends the key, else 0.
  ZorError(const char* iMsgKey, const char* iCatalog);
  ZorError(const ZorError& iOther);
  ZorError& operator=(const ZorError& iOther);

  ZorError* Setup(const char* iFile, int iLine);
  [[noreturn]] virtual void Throw(const char* iFile, int iLine, void* = nullptr);
  [[noreturn]] void Throw(const std::source_location& iPlace = std::source_location::current());
  void Flush();  // releases it

  // Parameters 1, 2, ... of the message. Either form fills any place of it, whatever kind the place asks for.
  void SetParameters(int iCount, const char* const* iTexts);
  void SetParameters(int iCount, const int* iNumbers);
  void SetParameters(std::initializer_list<double> iFigures);  // as texts

  unsigned GetId() const { return _Id; }
  const char* GetMsgId() const;  // the message key
  const char* GetCatalog() const { return _Catalog.c_str(); }
  ZorString GetMessage() const;                          // a sentence or two for the user, with the parameters
  ZorString GetShortMessage() const;                     // without parameters
  const char* GetFile() const { return _File.c_str(); }  // its name without a folder
  int GetLine() const { return _Line; }
  const std::string& GetParameter(int iNumber) const;  // from 1; empty when not set

  virtual ZorError* CloneSelf() const;
  virtual void GetErrorTable(unsigned* oCount, const ZorErrDsc** oTable) const;  // none by default

 private:
  const ZorErrDsc* FindEntry() const;

  unsigned _Id;
  int _Line = 0;
  std::string _Key;
  std::string _Catalog;
  std::string _File;
  std::vector<std::string> _Texts;
  std::vector<std::string> _Numbers;
};

// What travels through the blocks: `catch (ZorXHContext& caught)` catches the ZorError family alone, `throw;` raises on
// unchanged. An error that is neither taken nor raised again is flushed when the block ends. A block that wants to keep the error
// writes `held = caught.Take();` and later calls `held->Throw(...)` or `held->Flush()`; after Take, `throw;` has nothing left to
// raise.
class ZorPlatformAPI ZorXHContext : public std::exception {
 public:
  explicit ZorXHContext(ZorError* iError);  // takes the reference over
  ZorXHContext(const ZorXHContext& iOther);
  ZorXHContext& operator=(const ZorXHContext&) = delete;
  ~ZorXHContext() override;
  const char* what() const noexcept override;  // class, message and place of the error
  ZorError* Get() const { return _Error; }
  ZorError* Take();  // now the caller's, to keep, flush or throw
 private:
  ZorError* _Error;
  mutable std::string _Text;
};

#define ZorDeclareError(Class, Base)         \
  class ZorPlatformAPI Class : public Base { \
    ZorDeclareClass;                         \
    using Base::Base;                        \
    ZorError* CloneSelf() const override;    \
  }

ZorDeclareError(ZorQelInputError, ZorError);
ZorDeclareError(ZorQelInternalError, ZorError);
ZorDeclareError(ZorGeometricObjectsInputError, ZorQelInputError);
ZorDeclareError(ZorGeoOpeInputError, ZorQelInputError);
ZorDeclareError(ZorMathInError, ZorQelInputError);
ZorDeclareError(ZorGeoObIntError, ZorQelInternalError);
ZorDeclareError(ZorTopObjInternalError, ZorQelInternalError);
ZorDeclareError(TopologicalOperatorsInternalError, ZorQelInternalError);
ZorDeclareError(ZorToleranceError, ZorQelInternalError);
ZorDeclareError(ZorQelNoMoreMemoryError, ZorQelInternalError);
ZorDeclareError(ZorTopOpIntError, ZorQelInternalError);

// Wrong input of an operator, with diagnoses that name the cells to blame.
class ZorPlatformAPI ZorTopOpInError : public ZorQelInputError {
  ZorDeclareClass;
  using ZorQelInputError::ZorQelInputError;
  ZorTopOpInError(const ZorTopOpInError& iOther);
  ~ZorTopOpInError() override;
  // Mode 0 replaces, 1 adds. The references are taken over.
  void SetDiagnosisList(const ZorListPtr<ZorQelDiagnosis>& iDiagnoses, int iMode);
  // Mode 0 gives a reference with each, 1 only shows them.
  void GetDiagnosisList(ZorListPtr<ZorQelDiagnosis>& oDiagnoses, int iMode) const;
  ZorError* CloneSelf() const override;

 private:
  ZorListPtr<ZorQelDiagnosis> _Diagnoses;
};

class ZorPlatformAPI ZorQelDiagnosis : public ZorBaseUnknown {
  ZorDeclareClass;
  ZorQelDiagnosis(const char* iMsgKey, const char* iCatalog);
  void SetLocation(const ZorListPtr<ZorBody>& iFirst, const ZorListPtr<ZorBody>& iSecond, int iMode);
  void GetLocation(ZorListPtr<ZorBody>& oFirst, ZorListPtr<ZorBody>& oSecond, int iMode) const;
  const char* GetMsgId() const { return _Key.c_str(); }
  ZorString GetMessage() const;  // what it says to the user

 private:
  std::string _Key;
  std::string _Catalog;
  ZorListPtr<ZorBody> _First;
  ZorListPtr<ZorBody> _Second;
};

// The error to raise instead of a held one, maybe the same object: errors of the geometry become errors of the topological
// operators with the same number, key, parameters and place. Takes the held reference over.
ZorPlatformAPI ZorError* ZorTopOpErrorConverter(ZorError* iError);

// Something impossible was met. Counts it, stays silent and RETURNS: the caller goes on with its neutral value.
ZorPlatformAPI void ZorQelnull(const std::source_location& iPlace = std::source_location::current());
ZorPlatformAPI unsigned ZorGetQelnullCount();  // of the calling thread
[[noreturn]] ZorPlatformAPI void ZorRaiseQelnull(const std::source_location& iPlace = std::source_location::current());

// What a raised error says: its number, its key, and the catalogue of its texts. system/ZorNamedErrors.h lists them.
struct ZorNamedError {
  unsigned Id;
  const char* Key;
  const char* Catalog = "ZorTopologicalOperators";
  constexpr ZorNamedError In(const char* iCatalog) const { return {Id, Key, iCatalog}; }
};

// An error of the table with the place that names it. A function that raises for its callers passes their place on.
struct ZorRaisedError {
  constexpr ZorRaisedError(const ZorNamedError& iError, const std::source_location& iPlace = std::source_location::current())
      : Error(iError), Place(iPlace) {}
  ZorNamedError Error;
  std::source_location Place;
};

// Raises with the place of the call. Texts are the message's parameters, in order.
template <class Error = ZorTopOpInError, class... Texts>
[[noreturn]] void ZorRaise(const ZorRaisedError& iRaised, Texts... iTexts) {
  auto* error = new Error(iRaised.Error.Id, iRaised.Error.Key, iRaised.Error.Catalog);
  if constexpr (sizeof...(Texts) > 0) {
    const char* const texts[] = {iTexts...};
    error->SetParameters(static_cast<int>(sizeof...(Texts)), texts);
  }
  error->Throw(iRaised.Place);
}
// The service of that name does not exist yet.
[[noreturn]] ZorPlatformAPI void ZorRaiseNotImplemented(const char* iService,
                                                        const std::source_location& iPlace = std::source_location::current());
