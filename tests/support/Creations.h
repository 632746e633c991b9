#pragma once

#include <functional>
#include <string>
#include <vector>

#include "engine/ZorEngineBridge.h"
#include "support/Solids.h"
#include "topology/ZorTopOperator.h"

// What creation functions are given: small bodies in a factory that lives as long as the call.
class CreationInputs {
 public:
  // With an identity of its own, or that which tests record with.
  CreationInputs();
  CreationInputs(const CreationInputs&) = delete;
  ~CreationInputs();

  ZorBody* BodyOf(const TopoDS_Shape& iShape) { return ZorCreateBodyFromShape(Factory, iShape); }
  ZorBody* Point(double iX, double iY, double iZ);
  ZorBody* Polyline(const std::vector<gp_Pnt>& iPoints);
  ZorBody* Ring(double iX, double iRadius);  // in the plane of x and y
  ZorBody* Floor(double iHeight = 0);        // 100 x 100 about the z axis
  ZorBody* Block();                          // 30 x 20 x 10
  ZorBody* Band();                           // a quarter of a cylinder of radius 10 about the z axis, 30 long
  // The first cell of a kind, or one whose box has its middle nearest to a point.
  template <class Cell>
  static Cell* First(const ZorBody* iBody) {
    return iBody->GetCells<Cell>()[1];
  }
  template <class Cell>
  static Cell* Near(const ZorBody* iBody, const ZorMathPoint& iPlace) {
    Cell* nearest = nullptr;
    double least = ZorMathInfinite;
    for (Cell* cell : iBody->GetCells<Cell>()) {
      const ZorMathBox box = cell->GetBoundingBox();
      const double distance = (box.GetLow() + (box.GetHigh() - box.GetLow()) * 0.5).DistanceTo(iPlace);
      if (distance < least) {
        least = distance;
        nearest = cell;
      }
    }
    return nearest;
  }

  ZorGeoFactory* const Factory = ZorCreateQelContainer();
  ZorGeoFactory* const Other = ZorCreateQelContainer();  // where strangers live
  const ZorHandle<ZorSoftwareConfiguration> Newest = ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
  ZorTopData Data{Newest};
  ZorHandle<ZorQelJournalList> Journal;  // for the top data, when one is needed
  std::vector<ZorBody*> RemovedBeforeRun;
  // What else a caller may do.
  int Runs = 1;
  bool AsksBeforeRun = false;   // for the result
  bool RemovesResults = false;  // between runs
  bool StopsFirstRun = false;

  // What the last call has made, that is still in the factories, and that nothing uses. Results have gone with it; some operators
  // put vertices into their supports, as they are asked to.
  int CountLeftovers() const;
  void NoteNewest();
  bool IsNew(const ZorIQelObject* iObject) const;

 private:
  std::uint32_t _NewestTags[2] = {0, 0};  // before that, in each factory
};

// An exported creation function, or a class that stands for one, with sound arguments.
struct Creation {
  std::string Name;
  // Makes the operator or body, with one argument (from 0; -1: none) bad in one way (from 0), runs it and shows its result, which
  // may be null, as long as the operator lives. Throws what that throws. False when there is no such way.
  using Look = std::function<void(ZorBody* iResult)>;
  std::function<bool(CreationInputs& ioInputs, int iArgument, int iWay, const Look& iLook)> Call;
  int Arguments = 0;
};
const std::vector<Creation>& GetAllCreations();
std::vector<Creation> FindCreations(const char* const* iNames);  // whose names hold one of these; null ends them; all without any
