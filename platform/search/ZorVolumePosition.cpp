#include "search/ZorVolumePosition.h"

#include <BRepClass3d_SolidClassifier.hxx>

#include "engine/ZorEngineAccess.h"

struct ZorVolumePosition::Data {
  const ZorVolume* Volume;
  std::unique_ptr<BRepClass3d_SolidClassifier> Classifier;
};

ZorVolumePosition::ZorVolumePosition(const ZorVolume* iVolume) : _Data(new Data{iVolume, nullptr}) {}
ZorVolumePosition::~ZorVolumePosition() = default;

short ZorVolumePosition::Find(const ZorMathPoint& iPoint) {
  short position = 1;
  CallEngine("position of a point in a volume", [&] {
    if (!_Data->Classifier) _Data->Classifier = std::make_unique<BRepClass3d_SolidClassifier>(ShapeOf(_Data->Volume));
    _Data->Classifier->Perform(ToEngine(iPoint), _Data->Volume->GetFactory()->GetResolution());
    const TopAbs_State state = _Data->Classifier->State();
    position = state == TopAbs_IN ? -1 : state == TopAbs_ON ? 0 : 1;
  });
  return position;
}
