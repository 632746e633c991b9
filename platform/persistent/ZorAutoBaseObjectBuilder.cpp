#include "persistent/ZorAutoBaseObjectBuilder.h"

#include <algorithm>

// By the estimated costs of the objects that are done, each counted once.
class ZorAutoBaseObjectBuilder::Progress {
 public:
  Progress(ZorQelProgressBar* iBar, int iStep, const ZorListPtrZorAutoBaseBuildableObject& iObjects) {
    if (!iBar) return;
    iBar->StartStepWithChildBar(iStep, &_Bar);
    for (ZorAutoBaseBuildableObject* object : iObjects)
      if (object && _Open.Add(object)) _Total += CostOf(object);
  }
  void Complete(ZorAutoBaseBuildableObject* iObject) {
    if (_Open.Find(iObject) != 0) return;
    _Open[iObject] = 1;
    _Done += CostOf(iObject);
    if (_Total > 0) _Bar.SetProgress(_Done, _Total);
  }
  void Finish() { _Bar.ForceComplete(); }

 private:
  // The formula of some objects falls below 0 for small ones.
  static double CostOf(ZorAutoBaseBuildableObject* iObject) { return std::max(0.0, iObject->GetBuildCostEstimation()); }
  ZorQelProgressBar _Bar;
  ZorCellIndex _Open;  // 0 open, 1 done
  double _Done = 0, _Total = 0;
};

ZorAutoBaseObjectBuilder::ZorAutoBaseObjectBuilder(ZorTopOracle* iOracle, ZorAutoBaseConstructionContext* iContext, int)
    : ZorOracleObject(iOracle), _Context(iContext) {}
ZorAutoBaseObjectBuilder::~ZorAutoBaseObjectBuilder() = default;
const char* ZorAutoBaseObjectBuilder::GetClassNameW() const { return "ZorAutoBaseObjectBuilder"; }

void ZorAutoBaseObjectBuilder::AppendObjects(const ZorListPtrZorAutoBaseBuildableObject& iObjects, const ZorRawCollint&) {
  _Objects.Append(iObjects);
}
void ZorAutoBaseObjectBuilder::SetProgressBar(ZorQelProgressBar* iBar, int iStep) {
  _Bar = iBar;
  _Step = iStep;
}
void ZorAutoBaseObjectBuilder::GetAllCreatedObjects(ZorListPtrZorAutoBaseBuildableObject& oObjects) const {
  oObjects = _Context->GetCreatedObjects();
}

void ZorAutoBaseObjectBuilder::Run() {
  Progress progress(_Bar, _Step, _CostObjects.Size() > 0 ? _CostObjects : _Objects);
  // Constructors may give new ones to objects that are done already, and make further objects.
  const auto isWanted = [&](const ZorAutoBaseBuildableObject* object) { return object && (!_IsWanted || _IsWanted(object)); };
  const auto isOpen = [&](const ZorAutoBaseBuildableObject* object) {
    return isWanted(object) && object->GetConstructor() &&
           object->GetConstructor()->_Phase != ZorAutoBaseConstructor::Phase::Done;
  };
  for (bool isComplete = false; !isComplete;) {
    ZorListPtrZorAutoBaseBuildableObject objects = _Objects;
    objects.Append(_Context->GetCreatedObjects());
    Learn(objects);
    for (ZorAutoBaseBuildableObject* object : objects)
      if (isWanted(object)) BuildObject(object, progress);
    isComplete =
        std::ranges::none_of(objects, isOpen) && objects.Size() == _Objects.Size() + _Context->GetCreatedObjects().Size();
  }
  if (!_KeepsData)
    for (ZorAutoBaseBuildableObject* object : _Known) object->FreeUselessDataAfterConstruction();
  progress.Finish();
}

void ZorAutoBaseObjectBuilder::Learn(const ZorListPtrZorAutoBaseBuildableObject& iObjects) {
  for (ZorAutoBaseBuildableObject* object : iObjects)
    if (object && _KnownIndex.Add(object)) _Known.push_back(object);
}

// All constructors first say what they wait for: only then can any of them see a circle.
void ZorAutoBaseObjectBuilder::PrepareConstructors() {
  std::vector<ZorAutoBaseConstructor*> prepared;
  for (bool isComplete = false; !isComplete;) {  // one may give another constructor to an object that had its turn
    isComplete = true;
    for (std::size_t i = 0; i < _Known.size(); i++) {
      ZorAutoBaseConstructor* const constructor = _Known[i]->GetConstructor();
      if (!constructor || constructor->_Phase != ZorAutoBaseConstructor::Phase::New) continue;
      constructor->_Phase = ZorAutoBaseConstructor::Phase::Waiting;
      constructor->SetExpectations();
      Learn(constructor->_Expected);
      prepared.push_back(constructor);
      isComplete = false;
    }
  }
  for (ZorAutoBaseConstructor* constructor : prepared) {
    ZorListPtrZorAutoBaseBuildableObject unneeded;
    if (constructor->IsGeneratingAnExpectingCycle(constructor->_Expected, unneeded)) constructor->_Expected.Remove(unneeded);
  }
}

void ZorAutoBaseObjectBuilder::BuildObject(ZorAutoBaseBuildableObject* ioObject, Progress& ioProgress) {
  using Phase = ZorAutoBaseConstructor::Phase;
  // Each turn is for one constructor: what happens on the way may give the object another one.
  while (ZorAutoBaseConstructor* const constructor = ioObject->GetConstructor()) {
    if (constructor->_Phase == Phase::New) {
      PrepareConstructors();
      continue;
    }
    if (constructor->_Phase != Phase::Waiting) return;
    constructor->_Phase = Phase::Visited;
    for (ZorAutoBaseBuildableObject* expected : ZorListPtrZorAutoBaseBuildableObject(constructor->_Expected)) {
      BuildObject(expected, ioProgress);
      if (!_IsWanted || _IsWanted(ioObject)) continue;
      constructor->_Phase = Phase::Waiting;  // without what has just failed it isn't wanted any more
      return;
    }
    if (ioObject->GetConstructor() != constructor) continue;
    if (BuildWith(constructor, ioObject)) {
      ioProgress.Complete(ioObject);
      return;
    }
  }
}

// Whether the object is done, built or not.
bool ZorAutoBaseObjectBuilder::BuildWith(ZorAutoBaseConstructor* ioConstructor, ZorAutoBaseBuildableObject* ioObject) {
  Oracle()->CheckForInterruption();
  try {
    ioConstructor->Build(_Context, _Journal);
  } catch (ZorXHContext& caught) {
    if (dynamic_cast<ZorQelInterruptionError*>(caught.Get())) throw;
    AutoFilletTrace(caught.what());
    ioConstructor->SetFailure();  // that costs one object, not the whole run
  }
  ioConstructor->_Phase = ZorAutoBaseConstructor::Phase::Done;
  if (ioObject->GetConstructor() != ioConstructor) return false;
  if (ioConstructor->GetStatus() == ZorAutoFilletBuilt) return true;
  ioConstructor->SetFailure();
  ZorListPtrZorAutoBaseConstructor others;
  ZorAutoBaseConstructor* const next = ioConstructor->CreateUnleashedConstructor(others);
  for (ZorAutoBaseConstructor* other : others)
    if (other && other->GetBuildableObject()) {
      Learn(other->GetBuildableObject());
      other->GetBuildableObject()->SetConstructor(other);
    }
  if (next)
    ioObject->SetConstructor(next);
  else
    ioObject->OnFailure();
  return !next;
}
