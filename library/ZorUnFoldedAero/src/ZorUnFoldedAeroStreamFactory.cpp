/*
 * Lists three operator ids for a stream, names the library that holds them and creates the factory
 * object, either through a plain function or through a tie for the creation interface. The
 * initializer of isInDictionary runs when the library is loaded and enters the tie's creator in
 * the dictionary. A tie made that way forwards CreateInstance to the implementation it holds.
 */
#include "ZorUnFoldedAeroStreamFactory.h"

#include <cstring>

#include "Registration/ZorOperatorIds.h"
#include "ZorRecordUnFolding.h"

ZorImplementClass(ZorUnFoldedAeroStreamFactory, 1, ZorExtQelReplay, "ZorNull");
ZorImplementClass(ZorUnFoldedAeroStreamFactoryCreate, 3, ZorBaseUnknown, "ZorUnFoldedAeroStreamFactory");

int ZorUnFoldedAeroStreamFactory::GetAvailableOperators(ZorListVal<ZorString>& ioIds) {
  using Id = ZorOperatorIds;
  for (const ZorString& id : {Id::UnFoldedAeroOperator, Id::CompensationOperator, Id::ProjectionWireWire}) ioIds.Append(id);
  return 0;
}

int ZorUnFoldedAeroStreamFactory::GetSharedlibOfOperator(const char*, char*& oLibrary) {
  constexpr char library[] = "ZorBrindle";
  // The size counts the closing zero, 11 chars for ten letters, so the copy is a complete C
  // string. The array passes to the caller, who has to free it with delete[].
  oLibrary = new char[sizeof library];
  std::memcpy(oLibrary, library, sizeof library);
  return 0;
}

ZorExtQelReplay* ZorRecordUnFolding(short& oFirst, short& oSecond, short iSecond) {
  oFirst = 1;
  oSecond = iSecond;
  return new ZorUnFoldedAeroStreamFactory;
}

HRESULT ZorUnFoldedAeroStreamFactoryCreate::CreateInstance(void** oObject) {
  *oObject = new ZorUnFoldedAeroStreamFactory;
  return S_OK;
}

namespace {

class CreateInstanceTie : public ZorICreateInstance {
 public:
  using Implementation = ZorUnFoldedAeroStreamFactoryCreate;
  // The static_cast checks nothing at run time, so iImplementation has to be a
  // ZorUnFoldedAeroStreamFactoryCreate.
  explicit CreateInstanceTie(ZorBaseUnknown* iImplementation)
      : _Implementation(ZorHandle<Implementation>::Adopt(static_cast<Implementation*>(iImplementation))) {}
  HRESULT CreateInstance(void** oObject) override { return _Implementation->CreateInstance(oObject); }

 private:
  ZorHandle<Implementation> _Implementation;
};

}  // namespace

ZorBaseUnknown* CreateTIEZorICreateInstanceZorUnFoldedAeroStreamFactoryCreate(ZorBaseUnknown* iImplementation) {
  return new CreateInstanceTie(Tie_Construct(ZorUnFoldedAeroStreamFactoryCreate::MetaObject(), ZorICreateInstance::ClassId(),
                                             &ZorUnFoldedAeroStreamFactoryCreate::CreateItself, iImplementation));
}

[[maybe_unused]] static const int isInDictionary =
    ZorFillDictionary(ZorUnFoldedAeroStreamFactoryCreate::MetaObject(), ZorICreateInstance::MetaObject(),
                      &CreateTIEZorICreateInstanceZorUnFoldedAeroStreamFactoryCreate, nullptr, 1);
