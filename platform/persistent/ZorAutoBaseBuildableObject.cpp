/*
 * Gives the default behaviour of objects that are built by constructors, and of the constructors
 * and contexts themselves. An object takes its status from its constructor, and a constructor
 * records in _Expected the objects that it depends on; a search through these links tells whether
 * one more would close a cycle. Two small constructors stand in where nothing is to be made: one
 * takes its result from other objects, the other always fails.
 */
#include "persistent/ZorAutoBaseBuildableObject.h"

#include <algorithm>

const char* ZorAutoBaseConstructionContext::GetClassNameW() const { return "ZorAutoBaseConstructionContext"; }
ZorAutoOpConstructionContext* ZorAutoBaseConstructionContext::AsAutoOpConstructionContext() { return nullptr; }
ZorPersistentBody* ZorAutoBaseConstructionContext::ReadConstructionBody() { return nullptr; }

const char* ZorAutoBaseConstructor::GetClassNameW() const { return "ZorAutoBaseConstructor"; }
ZorAutoBaseConstructor* ZorAutoBaseConstructor::CreateUnleashedConstructor(ZorListPtrZorAutoBaseConstructor&) { return nullptr; }
bool ZorAutoBaseConstructor::IsGeneratingAnExpectingCycle(const ZorListPtrZorAutoBaseBuildableObject&,
                                                          ZorListPtrZorAutoBaseBuildableObject& oToDrop) {
  // The list is emptied even though the answer is false, so the caller finds no leftovers in it.
  oToDrop.Empty();
  return false;
}
const char* ZorAutoBaseConstructor::GetClassDesc() { return GetClassNameW(); }

void ZorAutoBaseConstructor::SetExpecting(ZorAutoBaseBuildableObject* iObject) {
  // Null, the constructor's own object and repeated objects are ignored, so none of these gets
  // into _Expected from here.
  if (iObject && iObject != _Object && !_Expected.Locate(iObject)) _Expected.Append(iObject);
}
void ZorAutoBaseConstructor::SetExpecting(const ZorListPtrZorAutoBaseBuildableObject& iObjects) {
  for (ZorAutoBaseBuildableObject* object : iObjects) SetExpecting(object);
}

// Searches breadth first from iObject for the object of this constructor; reaching it means that
// expecting iObject would close a loop. With iSteps 0 only iObject itself is looked at, with 1
// also what it expects. A cycle longer than that gives false, as do a null iObject and a negative
// iSteps.
bool ZorAutoBaseConstructor::WouldExpectingLinkCreationCreateACycle(const ZorAutoBaseBuildableObject* iObject, int iSteps) const {
  std::vector<const ZorAutoBaseBuildableObject*> reached{iObject};
  std::size_t stepEnd = 1;
  for (std::size_t i = 0; i < reached.size() && reached[i] && iSteps >= 0; i++) {
    if (reached[i] == _Object) return true;
    // Only constructors that aren't built yet are followed, as the others have nothing left to
    // wait for.
    if (const ZorAutoBaseConstructor* const constructor = reached[i]->GetConstructor();
        constructor && constructor->_Status == ZorAutoFilletNotBuilt)
      for (const ZorAutoBaseBuildableObject* next : constructor->_Expected)
        if (std::ranges::find(reached, next) == reached.end()) reached.push_back(next);
    // stepEnd is where the present level ends; everything appended meanwhile belongs to the next
    // one.
    if (i + 1 == stepEnd) {
      stepEnd = reached.size();
      iSteps--;
    }
  }
  return false;
}

namespace {

class WaitConstructor : public ZorAutoBaseConstructor {
 public:
  WaitConstructor(ZorTopOracle* iOracle, const ZorListPtrZorAutoBaseBuildableObject& iObjects)
      : ZorAutoBaseConstructor(iOracle), _Objects(iObjects) {}
  const char* GetClassNameW() const override { return "ZorAutoBaseWaitConstructor"; }
  void Build(ZorAutoBaseConstructionContext*, ZorPersistentCellsJournal*) override {
    // Null entries count as built, and so an empty list succeeds.
    const auto isBuilt = [](const ZorAutoBaseBuildableObject* object) {
      return !object || object->GetStatus() == ZorAutoFilletBuilt;
    };
    // Doesn't wait by itself: an object that is still unbuilt at this moment means failure. The
    // objects therefore have to be built before, which is why SetExpectations names them all.
    if (std::ranges::all_of(_Objects, isBuilt))
      SetBuilt();
    else
      SetFailure();
  }
  void SetExpectations() override { SetExpecting(_Objects); }

 private:
  ZorListPtrZorAutoBaseBuildableObject _Objects;
};

class FailureConstructor : public ZorAutoBaseConstructor {
 public:
  using ZorAutoBaseConstructor::ZorAutoBaseConstructor;
  const char* GetClassNameW() const override { return "ZorAutoBaseFailureConstructor"; }
  void Build(ZorAutoBaseConstructionContext*, ZorPersistentCellsJournal*) override { SetFailure(); }
  void SetExpectations() override {}
};

}  // namespace

ZorAutoBaseBuildableObject::ZorAutoBaseBuildableObject(ZorTopOracle* iOracle) : ZorOracleObject(iOracle) {}
ZorAutoBaseBuildableObject::~ZorAutoBaseBuildableObject() = default;
const char* ZorAutoBaseBuildableObject::GetClassNameW() const { return "ZorAutoBaseBuildableObject"; }
void ZorAutoBaseBuildableObject::FreeUselessDataAfterConstruction() {}
double ZorAutoBaseBuildableObject::GetBuildCostEstimation() { return 1; }
void ZorAutoBaseBuildableObject::OnFailure() {}
bool ZorAutoBaseBuildableObject::IsNeededForSewing() { return true; }
void ZorAutoBaseBuildableObject::ROdeShow() {}
bool ZorAutoBaseBuildableObject::EstimateMiddle(ZorMathPoint&) { return false; }

void ZorAutoBaseBuildableObject::SetConstructor(ZorAutoBaseConstructor* iConstructor) {
  if (!iConstructor) return ZorQelnull();
  // Setting the current constructor again must not add it to the list a second time.
  if (iConstructor == GetConstructor()) return;
  iConstructor->SetBuildableObject(this);
  // Added to the list, so constructors set earlier are kept as well.
  _Constructors.emplace_back(iConstructor);
}
void ZorAutoBaseBuildableObject::UseWaitConstructor(const ZorListPtrZorAutoBaseBuildableObject& iObjects) {
  SetConstructor(new WaitConstructor(Oracle(), iObjects));
}
void ZorAutoBaseBuildableObject::UseFailureConstructor() { SetConstructor(new FailureConstructor(Oracle())); }

ZorAutoFilletBuildStatus ZorAutoBaseBuildableObject::GetStatus() const {
  // An object without a constructor counts as not built.
  return GetConstructor() ? GetConstructor()->GetStatus() : ZorAutoFilletNotBuilt;
}
void ZorAutoBaseBuildableObject::DumpConstructor(ZorQelOutput& ioOutput) const {
  ioOutput << (GetConstructor() ? GetConstructor()->GetClassDesc() : "none");
}
