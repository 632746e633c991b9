/*
 * Lists operator ids, names the shared library that goes with an id, and creates the factory that
 * answers these questions. The factory can be had from a plain function or through a creation
 * interface, whose tie class is entered in the dictionary while the static data are initialised.
 */
#include "ZorBrinopStreamFactory.h"

#include <cstring>
#include <string_view>

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"

ZorImplementClass(ZorBrinopStreamFactory, 1, ZorExtQelReplay, "ZorNull");
ZorImplementClass(ZorBrinopStreamFactoryCreate, 3, ZorBaseUnknown, "ZorBrinopStreamFactory");

// The ids are appended, so what the list already holds stays in it.
int ZorBrinopStreamFactory::GetAvailableOperators(ZorListVal<ZorString>& ioIds) {
  using Id = ZorOperatorIds;
  for (const ZorString& available :
       {Id::TopPointOperator, Id::TopLineOperator, Id::TopHelixOperator, Id::TopSplineOperator, Id::TopPConicOperator,
        Id::TopSpiralOperator, Id::TopExtractEdge, Id::TopExtractFace, Id::Top3DCorner, Id::ComputePointOnWire,
        Id::TopCrvToNurbsCrvOperator, Id::TopSurToNurbsSurOperator, Id::TopConcatenateCrvOperator, Id::TopConcatenateSurOperator,
        Id::TopConcatenateSurOperatorAdv, Id::TopPolarExtremumOperator, Id::ZorRegul, Id::HybridVariableOffset,
        Id::HVOConstraintsComputer, Id::HVOSplit, Id::ZorBorderDerivationCleaner, Id::TopAutoFillet, Id::TopSingleAutoFillet,
        Id::TopMetaAutoFillet, Id::TopAutoDraft, Id::TopEdgePropagation, Id::TopPlaneOperator, Id::TopGeodesicLineOperator,
        Id::TopGeodesicPtPt, Id::ZorThickPlus, Id::ZorShellOperatorPlus, Id::ZorThickSurfacePlus,
        // These two live in a library of their own.
        ZorString("FuzzySurfaceOffset"), ZorString("FuzzySimplify")})
    ioIds.Append(available);
  return 0;
}

int ZorBrinopStreamFactory::GetSharedlibOfOperator(const char* iOperatorId, char*& oLibrary) {
  // A string_view can't be built from a null pointer, so null is replaced first. An id that is not
  // named below gets the default library, whether it is in the list above or not.
  const std::string_view id = iOperatorId ? iOperatorId : "";
  const char* library = "ZorBrindle";
  if (id == "FuzzySurfaceOffset" || id == "FuzzySimplify") library = "ZorFuzzySurfaceOffset";
  if (id == "PrasqShapeSelectFace") library = "ZorPrasqOperator";
  // The caller gets a new array and must release it with delete[]; the extra character is for the
  // closing zero.
  oLibrary = new char[std::strlen(library) + 1];
  std::strcpy(oLibrary, library);
  return 0;
}

ZorExtQelReplay* ZorCreateStreamFactory(short& oFirst, short& oSecond, short iSecond) {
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
  // The cast is unchecked, so the tie must be given a ZorBrinopStreamFactoryCreate.
  explicit CreateInstanceTie(ZorBaseUnknown* iImplementation)
      : _Implementation(
            ZorHandle<ZorBrinopStreamFactoryCreate>::Adopt(static_cast<ZorBrinopStreamFactoryCreate*>(iImplementation))) {}
  HRESULT CreateInstance(void** oObject) override { return _Implementation->CreateInstance(oObject); }

 private:
  ZorHandle<ZorBrinopStreamFactoryCreate> _Implementation;
};

}  // namespace

ZorBaseUnknown* CreateTIEZorICreateInstanceZorBrinopStreamFactoryCreate(ZorBaseUnknown* iImplementation) {
  return new CreateInstanceTie(Tie_Construct(ZorBrinopStreamFactoryCreate::MetaObject(), ZorICreateInstance::ClassId(),
                                             &ZorBrinopStreamFactoryCreate::CreateItself, iImplementation));
}

// The variable is there for its initialiser, which enters the tie in the dictionary when the
// statics are set up.
[[maybe_unused]] static const int isInDictionary =
    ZorFillDictionary(ZorBrinopStreamFactoryCreate::MetaObject(), ZorICreateInstance::MetaObject(),
                      &CreateTIEZorICreateInstanceZorBrinopStreamFactoryCreate, nullptr, 1);
