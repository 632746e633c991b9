/*
 * Tells the replay which operators there are and which shared library holds each one, and hands
 * out factory instances. ZorAnswerRecordable makes a factory directly. The other way leads through
 * the dictionary, where the static at the end enters a tie that passes ZorICreateInstance calls on
 * to ZorBrinopStreamFactoryCreate. An operator that lives outside the default library needs its
 * name in GetSharedlibOfOperator too.
 */
#include "ZorBrinopStreamFactory.h"

#include <cstring>
#include <string_view>

#include "ZorBrindleLoad.h"
#include "ZorRecordable.h"

ZorImplementClass(ZorBrinopStreamFactory, 1, ZorExtQelReplay, "ZorNull");
ZorImplementClass(ZorBrinopStreamFactoryCreate, 3, ZorBaseUnknown, "ZorBrinopStreamFactory");

int ZorBrinopStreamFactory::GetAvailableOperators(ZorListVal<ZorString>& ioIds) {
  const ZorOperatorIdTable& id = ZorOperatorId;
  for (const ZorString& available :
       {id.TopPointOperator, id.TopLineOperator, id.TopHelixOperator, id.TopSplineOperator, id.TopPConicOperator,
        id.TopSpiralOperator, id.TopExtractEdge, id.TopExtractFace, id.Top3DCorner, id.ComputePointOnWire,
        id.TopCrvToNurbsCrvOperator, id.TopSurToNurbsSurOperator, id.TopConcatenateCrvOperator, id.TopConcatenateSurOperator,
        id.TopConcatenateSurOperatorAdv, id.TopPolarExtremumOperator, id.ZorRegul, id.HybridVariableOffset,
        id.HVOConstraintsComputer, id.HVOSplit, id.ZorBorderDerivationCleaner, id.TopAutoFillet, id.TopSingleAutoFillet,
        id.TopMetaAutoFillet, id.TopAutoDraft, id.TopEdgePropagation, id.TopPlaneOperator, id.TopGeodesicLineOperator,
        id.TopGeodesicPtPt, id.ZorThickPlus, id.ZorShellOperatorPlus, id.ZorThickSurfacePlus,
        // These two live in a library of their own.
        ZorString("FuzzySurfaceOffset"), ZorString("FuzzySimplify")})
    ioIds.Append(available);
  return 0;
}

int ZorBrinopStreamFactory::GetSharedlibOfOperator(const char* iOperatorId, char*& oLibrary) {
  // A null id is read as an empty one, since a string_view can't be built from null. An id that
  // matches no name below gets the default library, without an error.
  const std::string_view id = iOperatorId ? iOperatorId : "";
  const char* library = "ZorBrindle";
  if (id == "FuzzySurfaceOffset" || id == "FuzzySimplify") library = "ZorFuzzySurfaceOffset";
  if (id == "PrasqShapeSelectFace") library = "ZorPrasqOperator";
  // The caller receives a new array and has to free it with delete[]. The extra character holds
  // the closing zero: the 10 letters of ZorBrindle take 11.
  oLibrary = new char[std::strlen(library) + 1];
  std::strcpy(oLibrary, library);
  return 0;
}

// The second number is given back as it came, so no value of it is refused here. Each call makes a
// new factory.
ZorExtQelReplay* ZorAnswerRecordable(short& oFirst, short& oSecond, short iSecond) {
  oFirst = 1;
  oSecond = iSecond;
  return new ZorBrinopStreamFactory;
}

HRESULT ZorBrinopStreamFactoryCreate::CreateInstance(void** oObject) {
  *oObject = new ZorBrinopStreamFactory;
  return S_OK;
}

namespace {

class CreateInstanceTie : public ZorICreateInstance {
 public:
  // The cast isn't checked at run time, so the implementation must really be a
  // ZorBrinopStreamFactoryCreate.
  explicit CreateInstanceTie(ZorBaseUnknown* iImplementation)
      : _Implementation(
            ZorHandle<ZorBrinopStreamFactoryCreate>::Adopt(static_cast<ZorBrinopStreamFactoryCreate*>(iImplementation))) {}
  HRESULT CreateInstance(void** oObject) override { return _Implementation->CreateInstance(oObject); }

 private:
  // The handle keeps the implementation for as long as the tie exists, as CreateInstance calls it
  // without a null check.
  ZorHandle<ZorBrinopStreamFactoryCreate> _Implementation;
};

}  // namespace

ZorBaseUnknown* CreateTIEZorICreateInstanceZorBrinopStreamFactoryCreate(ZorBaseUnknown* iImplementation) {
  return new CreateInstanceTie(Tie_Construct(ZorBrinopStreamFactoryCreate::MetaObject(), ZorICreateInstance::ClassId(),
                                             &ZorBrinopStreamFactoryCreate::CreateItself, iImplementation));
}

// Nothing reads the value: the entry is made as a side effect of initialising this static, and
// without it the dictionary wouldn't get this tie from here.
[[maybe_unused]] static const int isInDictionary =
    ZorFillDictionary(ZorBrinopStreamFactoryCreate::MetaObject(), ZorICreateInstance::MetaObject(),
                      &CreateTIEZorICreateInstanceZorBrinopStreamFactoryCreate, nullptr, 1);
