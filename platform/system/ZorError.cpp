/*
 * Builds errors, throws them and turns them into text. An error carries a number, a key, a place
 * and parameters; throwing notes the place and wraps the error in a ZorXHContext, which holds one
 * reference for the catcher. The text comes from the error table if that has an entry for the
 * number, else from the sentence for the key, else from the key itself or the class name and
 * number. Operator errors also hold references to diagnoses, and a converter turns certain
 * geometric errors into operator errors.
 */
#include "system/ZorError.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <span>
#include <stdexcept>

#include "system/ErrorSentences.h"
#include "system/ZorMetaClass.h"
#include "system/ZorNamedErrors.h"

namespace {

// Numbers that catchers know by heart, for errors made from their key alone.
struct KnownNumber {
  const char* Key;
  unsigned Id;
};
constexpr KnownNumber knownNumbers[] = {
    {"TopOpInNull", 0},
    {"TopOpInInvalidOperator", 5},
    {"TopOpInNonManifold", 6},
    {"TopOpInInvalidDimension", 7},
    {"TopOpInNonConnectedBody", 12},
    {"TopOpIntNotImplemented", 14},
    {"TopOpIntAllGeo", 19},
    {"TopOpInLinearCurve", 21},
    {"TopOpIn3DCurve", 22},
    {"TopOpInInvalidBodySize", 23},
    {"TopOpInNotLyingOn", 35},
    {"TopOpInPtNotLyingOnShell", 37},
    {"TopOpInTooSmallLength", 38},
    {"TopOpIntInvalidInput", 51},
};

unsigned NumberOfKey(const char* iKey) {
  if (!iKey) return 0;
  for (const KnownNumber& known : knownNumbers)
    if (std::strcmp(known.Key, iKey) == 0) return known.Id;
  // Other keys are numbered by the digits at their end: "SomeKey_012" gives 12, and a key that
  // ends in a letter gives 0.
  const char* digits = iKey + std::strlen(iKey);
  while (digits > iKey && std::isdigit(static_cast<unsigned char>(digits[-1]))) --digits;
  return static_cast<unsigned>(std::strtoul(digits, nullptr, 10));
}

// Answered by reference when an entry is missing, so it can't be a local of the function.
const std::string noText;

// Parameters count from 1; 0, negative numbers and those past the end answer the empty text.
const std::string& EntryOrEmpty(const std::vector<std::string>& iEntries, int iNumber) {
  return iNumber < 1 || iNumber > static_cast<int>(iEntries.size()) ? noText : iEntries[static_cast<std::size_t>(iNumber) - 1];
}

// Where a build stood is nobody's business.
const char* WithoutFolder(const char* iFile) {
  if (!iFile) return "";
  // Just absolute paths are cut: "/a/b/c.cpp" becomes "c.cpp". The leading slash guarantees that
  // strrchr finds one.
  return *iFile == '/' ? std::strrchr(iFile, '/') + 1 : iFile;
}

// As no parameter is known, each bracketed clause that names one drops out of the sentence.
std::string SentenceWithoutParameters(std::string_view iKey) {
  return RenderErrorSentence(FindErrorSentence(iKey), [](int) { return std::string_view(); });
}

constexpr int integerParameter = 1;

// Puts the literal pieces and the parameters of a compiled message together. `iParameter(kind, number)` answers a text.
template <class Parameter>
std::string Render(const ZorMsgDsc& iMessage, Parameter iParameter) {
  std::string rendered;
  std::string_view text = iMessage.Text ? iMessage.Text : "";
  const std::span codes(iMessage.Segments);
  // The count and each length are cut to what is there, so a message whose codes promise more than
  // it holds ends early instead of reading past its end.
  for (const unsigned char code : codes.first(std::min<std::size_t>(iMessage.SegmentCount, codes.size()))) {
    // Below 0x80 a code is a parameter, its kind in the upper four bits and its number in the
    // lower four: 0x12 is number 2 of kind 1. From 0x80 on it gives the length of the next literal
    // piece: 0x85 takes five characters.
    if (code < 0x80) {
      rendered += iParameter(code >> 4, code & 0x0F);
      continue;
    }
    const std::size_t length = std::min<std::size_t>(code - 0x80u, text.size());
    rendered += text.substr(0, length);
    text.remove_prefix(length);
  }
  return rendered;
}

}  // namespace

// Each class needs a CloneSelf of its own, or a clone would lose its derived class. The clone
// starts with one reference, which belongs to the caller.
#define ZorImplementError(Class, Base) \
  ZorImplementClass(Class, 1, Base, "ZorNull") ZorError* Class::CloneSelf() const { return new Class(*this); }

ZorImplementClass(ZorError, 1, ZorBaseUnknown, "ZorNull") ZorImplementError(ZorQelInputError, ZorError)
    ZorImplementError(ZorQelInternalError, ZorError) ZorImplementError(ZorGeometricObjectsInputError, ZorQelInputError)
        ZorImplementError(ZorGeoOpeInputError, ZorQelInputError) ZorImplementError(ZorMathInError, ZorQelInputError)
            ZorImplementError(ZorGeoObIntError, ZorQelInternalError)
                ZorImplementError(ZorTopObjInternalError, ZorQelInternalError)
                    ZorImplementError(TopologicalOperatorsInternalError, ZorQelInternalError)
                        ZorImplementError(ZorToleranceError, ZorQelInternalError)
                            ZorImplementError(ZorQelNoMoreMemoryError, ZorQelInternalError)
                                ZorImplementError(ZorTopOpIntError, ZorQelInternalError)
                                    ZorImplementError(ZorTopOpInError, ZorQelInputError)

                                        ZorError::ZorError(unsigned iId, const char* iMsgKey, const char* iCatalog)
    : _Id(iId), _Key(iMsgKey ? iMsgKey : ""), _Catalog(iCatalog ? iCatalog : "") {}

ZorError::ZorError(const char* iMsgKey, const char* iCatalog) : ZorError(NumberOfKey(iMsgKey), iMsgKey, iCatalog) {}

ZorError::ZorError(const ZorError& iOther) = default;
// The base leaves the reference count alone on assignment; ConvertTo relies on that when it
// assigns one error to another.
ZorError& ZorError::operator=(const ZorError& iOther) = default;

ZorError* ZorError::CloneSelf() const { return new ZorError(*this); }

ZorError* ZorError::Setup(const char* iFile, int iLine) {
  _File = WithoutFolder(iFile);
  _Line = iLine;
  return this;
}

// The context takes over the reference that the thrower holds and adds none, so the thrower must
// not release the error afterwards.
void ZorError::Throw(const char* iFile, int iLine, void*) { throw ZorXHContext(Setup(iFile, iLine)); }

void ZorError::Throw(const std::source_location& iPlace) {
  Throw(iPlace.file_name(), static_cast<int>(iPlace.line()));
  std::abort();  // the compiler doesn't see that a virtual call never returns
}

void ZorError::Flush() { Release(); }

// Texts and integers lie in separate lists, and setting one leaves the other as it was. Null
// becomes an empty text, so that the parameters behind it keep their numbers.
void ZorError::SetParameters(int iCount, const char* const* iTexts) {
  _Texts.clear();
  for (int i = 0; i < iCount; ++i) _Texts.emplace_back(iTexts[i] ? iTexts[i] : "");
}

void ZorError::SetParameters(int iCount, const int* iNumbers) {
  _Numbers.clear();
  for (int i = 0; i < iCount; ++i) _Numbers.push_back(std::to_string(iNumbers[i]));
}

// Figures go into the list of texts and replace what was there. With "%g", 0.25 stays "0.25" and
// 1000000 becomes "1e+06".
void ZorError::SetParameters(std::initializer_list<double> iFigures) {
  _Texts.clear();
  for (const double figure : iFigures) {
    char text[32];
    std::snprintf(text, sizeof text, "%g", figure);
    _Texts.emplace_back(text);
  }
}

// An empty or missing text gives way to the integer of the same number: texts {"", "b"} and
// integers {7} answer "7" for 1 and "b" for 2.
const std::string& ZorError::GetParameter(int iNumber) const {
  const std::string& text = EntryOrEmpty(_Texts, iNumber);
  return text.empty() ? EntryOrEmpty(_Numbers, iNumber) : text;
}

// Count 0 with a null table makes an empty span in FindEntry, so the texts then come from the key.
void ZorError::GetErrorTable(unsigned* oCount, const ZorErrDsc** oTable) const {
  *oCount = 0;
  *oTable = nullptr;
}

const ZorErrDsc* ZorError::FindEntry() const {
  unsigned count = 0;
  const ZorErrDsc* table = nullptr;
  GetErrorTable(&count, &table);
  for (const ZorErrDsc& entry : std::span(table, count))
    if (entry.Id == _Id) return &entry;
  return nullptr;
}

const char* ZorError::GetMsgId() const {
  const ZorErrDsc* const entry = FindEntry();
  return entry ? entry->Key : _Key.c_str();
}

ZorString ZorError::GetMessage() const {
  if (const ZorErrDsc* const entry = FindEntry()) {
    return Render(entry->Long, [this](int kind, int number) -> const std::string& {
      // The code names the list to look in first; the other one helps out, so a number that was
      // passed as text still appears.
      const std::string& wanted = EntryOrEmpty(kind == integerParameter ? _Numbers : _Texts, number);
      return wanted.empty() ? EntryOrEmpty(kind == integerParameter ? _Texts : _Numbers, number) : wanted;
    });
  }
  if (const std::string_view sentence = FindErrorSentence(_Key); !sentence.empty())
    return RenderErrorSentence(sentence, [this](int number) -> std::string_view { return GetParameter(number); });
  // Without entry or sentence, the parameters follow the short text, texts before integers: key
  // "K" with text "a" and integer 3 gives "K: a, 3".
  std::string message = GetShortMessage().GetText();
  const char* separator = ": ";
  for (const std::vector<std::string>* parameters : {&_Texts, &_Numbers})
    for (const std::string& parameter : *parameters) {
      message += separator + parameter;
      separator = ", ";
    }
  return message;
}

ZorString ZorError::GetShortMessage() const {
  // Parameters are rendered as nothing here, which leaves the literal pieces.
  if (const ZorErrDsc* const entry = FindEntry()) return Render(entry->Short, [](int, int) { return noText; });
  if (std::string sentence = SentenceWithoutParameters(_Key); !sentence.empty()) return sentence;
  return _Key.empty() ? std::string(IsA()) + " " + std::to_string(_Id) : _Key;
}

ZorXHContext::ZorXHContext(ZorError* iError) : _Error(iError) {}

// A thrown object may be copied, and each copy releases the error when it dies, so each needs a
// reference of its own. _Text is left out because what() builds it anew.
ZorXHContext::ZorXHContext(const ZorXHContext& iOther) : std::exception(iOther), _Error(iOther._Error) {
  if (_Error) _Error->AddRef();
}

ZorXHContext::~ZorXHContext() {
  if (_Error) _Error->Release();
}

// Hands the context's reference to the caller, who has to release it. The null left behind keeps
// the destructor from releasing it a second time.
ZorError* ZorXHContext::Take() { return std::exchange(_Error, nullptr); }

const char* ZorXHContext::what() const noexcept {
  if (!_Error) return "an error that was taken";
  try {
    // Stored in a member because the answered pointer has to outlive the call; the next what() on
    // this context overwrites it.
    _Text = std::string(_Error->IsA()) + ": " + _Error->GetMessage().GetText();
    if (*_Error->GetFile()) _Text += " (" + std::string(_Error->GetFile()) + ":" + std::to_string(_Error->GetLine()) + ")";
    return _Text.c_str();
  } catch (const std::exception&) {
    // An exception that left this noexcept function would end the program, so a failure while
    // building the text falls back to the class name.
    return _Error->IsA();
  }
}

// The copied list holds the same diagnoses, so each gets one more reference to match the release
// in the copy's destructor.
ZorTopOpInError::ZorTopOpInError(const ZorTopOpInError& iOther) : ZorQelInputError(iOther), _Diagnoses(iOther._Diagnoses) {
  for (ZorQelDiagnosis* diagnosis : _Diagnoses) diagnosis->AddRef();
}

ZorTopOpInError::~ZorTopOpInError() {
  for (ZorQelDiagnosis* diagnosis : _Diagnoses) diagnosis->Release();
}

// Takes over the caller's references: none is added here, yet the destructor releases each
// diagnosis. Mode 0 replaces the list, any other mode appends to it.
void ZorTopOpInError::SetDiagnosisList(const ZorListPtr<ZorQelDiagnosis>& iDiagnoses, int iMode) {
  const ZorListPtr<ZorQelDiagnosis> before = _Diagnoses;
  // Nulls have to go, since the loops over _Diagnoses call each element unchecked; the copy leaves
  // the caller's list as it is.
  ZorListPtr<ZorQelDiagnosis> given = iDiagnoses;
  given.RemoveNulls();
  if (iMode == 0) _Diagnoses.Empty();
  _Diagnoses.Append(given);
  if (iMode == 0)
    for (ZorQelDiagnosis* diagnosis : before) diagnosis->Release();
}

// In mode 0 the caller gets references of its own and has to release them. In any other mode the
// pointers are borrowed and count on this error to keep the diagnoses alive.
void ZorTopOpInError::GetDiagnosisList(ZorListPtr<ZorQelDiagnosis>& oDiagnoses, int iMode) const {
  oDiagnoses = _Diagnoses;
  if (iMode == 0)
    for (ZorQelDiagnosis* diagnosis : oDiagnoses) diagnosis->AddRef();
}

ZorImplementClass(ZorQelDiagnosis, 1, ZorBaseUnknown, "ZorNull")

    ZorQelDiagnosis::ZorQelDiagnosis(const char* iMsgKey, const char* iCatalog)
    : _Key(iMsgKey ? iMsgKey : ""), _Catalog(iCatalog ? iCatalog : "") {}

ZorString ZorQelDiagnosis::GetMessage() const {
  std::string sentence = SentenceWithoutParameters(_Key);
  // A key without a sentence is shown as it is.
  return sentence.empty() ? _Key : sentence;
}

void ZorQelDiagnosis::SetLocation(const ZorListPtr<ZorBody>& iFirst, const ZorListPtr<ZorBody>& iSecond, int) {
  _First = iFirst;
  _Second = iSecond;
}

void ZorQelDiagnosis::GetLocation(ZorListPtr<ZorBody>& oFirst, ZorListPtr<ZorBody>& oSecond, int) const {
  oFirst = _First;
  oSecond = _Second;
}

// The same number, key, parameters and place in an error of another class.
template <class Error>
static ZorError* ConvertTo(ZorError* iError) {
  // The assignment goes through ZorError, so it fills the common members and leaves the new class
  // as it is. Flush comes last because the original is still read until then.
  ZorError* const converted = new Error(iError->GetId());
  *converted = *iError;
  iError->Flush();
  return converted;
}

// Uses up the caller's reference when it converts and otherwise answers the same error, so the
// caller goes on with the result alone in both cases.
ZorError* ZorTopOpErrorConverter(ZorError* iError) {
  if (!iError) return nullptr;
  if (iError->IsAKindOf("ZorGeometricObjectsInputError") || iError->IsAKindOf("ZorGeoOpeInputError"))
    return ConvertTo<ZorTopOpInError>(iError);
  if (iError->IsAKindOf("ZorGeoObIntError")) return ConvertTo<ZorTopOpIntError>(iError);
  return iError;
}

// Counted per thread: the difference before and after a piece of work isn't disturbed by other
// threads.
static thread_local unsigned qelnullCount = 0;

void ZorQelnull(const std::source_location&) { ++qelnullCount; }
unsigned ZorGetQelnullCount() { return qelnullCount; }

void ZorRaiseQelnull(const std::source_location& iPlace) { ZorRaise<ZorQelInternalError>({ZorErrors::QelNull, iPlace}); }

void ZorRaiseNotImplemented(const char* iService, const std::source_location& iPlace) {
  ZorRaise<ZorTopOpIntError>({ZorErrors::TopOpIntNotImplemented, iPlace}, iService);
}

// What is thrown isn't a ZorXHContext, so handlers for that type let it pass; those for
// std::exception catch it.
void ZorFatalError(const char* iText, const std::source_location& iPlace) {
  throw std::logic_error(std::string(iText ? iText : "") + " (" + WithoutFolder(iPlace.file_name()) + ":" +
                         std::to_string(iPlace.line()) + ")");
}
