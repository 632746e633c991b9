#include "stream/ZorExtQelReplay.h"

#include <algorithm>

#include <memory>

#include "stream/LibraryLoader.h"
#include "stream/ZorQelStream.h"
#include "system/ZorError.h"
#include "system/ZorMetaClass.h"
#include "system/ZorQelVirtual.h"

ZorImplementClass(ZorExtQelReplay, 1, ZorBaseUnknown, "ZorNull")

    ZorExtQelReplay::~ZorExtQelReplay() {
  for (ZorQelVirtual* tool : _Tools) delete tool;
}

int ZorExtQelReplay::Write(ZorQelStream&) { return 0; }
int ZorExtQelReplay::Read(ZorQelStream&) { return 0; }
int ZorExtQelReplay::Close() { return 0; }
int ZorExtQelReplay::IsTopological() { return 1; }

ZorQelOperator* ZorExtQelReplay::MakeOperator(const ZorString& iOperatorId, ZorQelStream& ioStream, short iFirst, short iSecond) {
  char* given = nullptr;
  GetSharedlibOfOperator(iOperatorId.GetText(), given);
  const std::unique_ptr<char[]> library(given);
  if (!library || !ZorIsPlainName(library.get()) || !ZorIsPlainName(iOperatorId.GetText())) return nullptr;
  // Loaders that take the stream alone ignore the rest, as C functions do.
  using Loader = ZorQelOperator* (*)(ZorQelStream&, int, short);
  const std::string name = std::string("ZorLoad") + iOperatorId.GetText();
  const auto loader = reinterpret_cast<Loader>(ZorFindInLibrary(library.get(), name.c_str()));
  return loader ? loader(ioStream, iFirst, iSecond) : nullptr;
}

int ZorExtQelReplay::GetSharedlibOfOperator(const char*, char*& oLibrary) {
  oLibrary = nullptr;
  return 1;
}
int ZorExtQelReplay::GetAvailableOperators(ZorListVal<ZorString>&) { return 0; }

void ZorExtQelReplay::AddToolsToDelete(ZorQelVirtual* iTool) {
  if (iTool && !_Tools.Locate(iTool)) _Tools.Append(iTool);
}
