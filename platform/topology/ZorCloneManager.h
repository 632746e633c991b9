#pragma once

#include <unordered_map>
#include <unordered_set>

#include "math/ZorMathTransformation.h"
#include "system/ZorQelVirtual.h"
#include "topology/ZorBody.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopData.h"

// Copies objects of a factory, with all that they are built on, into the same or another one. What one run copies stays joined:
// two bodies that share a face have copies that share one.
class ZorPlatformAPI ZorCloneManager : public ZorQelVirtual {
 public:
  // Kind 100 gives each edge an edge curve of its own, also where several share one.
  ZorCloneManager(ZorGeoFactory* iFactory, int iKind = 1, ZorSoftwareConfiguration* iConfiguration = nullptr);
  // Without an image the run makes one. With the object itself as image it stays shared; any other image takes its place. A curve
  // that does so runs the same way as the old one; edges find their ends on it again.
  void Add(ZorIQelObject* iObject, ZorIQelObject* iImage = nullptr);
  virtual int Run();  // 0
  // Also of cells, domains and geometry under what was added. Null when there is none.
  ZorIQelObject* ReadImage(const ZorIQelObject* iObject) const;
  // One item for each copied cell.
  void WriteReport(ZorQelJournalList* ioJournal, ZorQelJournal::Type iType, int iMode = 1) const;

 protected:
  virtual ZorMathPoint Map(const ZorMathPoint& iPoint) const { return iPoint; }
  virtual ZorEngineRef MapCurve(const ZorEngineRef& iCurve) const { return iCurve; }
  virtual ZorEngineRef MapSurface(const ZorEngineRef& iSurface) const { return iSurface; }
  virtual bool IsMirrored() const { return false; }
  virtual double GetScale() const { return 1; }

 private:
  template <class T>
  T* Copy(T* iObject);
  ZorIQelObject* Make(ZorIQelObject* iObject);
  ZorCurve* MakeCurve(ZorCurve* iCurve);
  ZorSurface* MakeSurface(ZorSurface* iSurface);
  ZorCell* MakeCell(ZorCell* iCell);
  ZorDomain* MakeDomain(ZorDomain* iDomain);
  ZorBody* MakeBody(ZorBody* iBody);
  // By how much the scale stretches the parameters of a curve.
  double GetStretch(const ZorCurve* iCurve) const;
  ZorCrvParam FindParam(const ZorCurve* iOld, const ZorCrvParam& iParam, const ZorCurve* iImage) const;

  ZorEdgeCurve* CopyForEdge(ZorEdgeCurve* iCurve);

  ZorGeoFactory* _Factory;
  bool _DuplicatesCurves;
  std::unordered_set<const ZorEdgeCurve*> _UsedCurves;  // copies that an edge has, when they are duplicated
  bool _HasExchanges = false;                           // images that aren't copies: parameters may differ
  std::vector<ZorIQelObject*> _Added;
  std::unordered_map<const ZorIQelObject*, ZorIQelObject*> _Images;
  std::vector<std::pair<ZorCell*, ZorCell*>> _Cells;  // copied, in order
};

// Copies that are moved, turned, mirrored or scaled. A map that changes angles is not implemented.
class ZorPlatformAPI ZorTransfoManager : public ZorCloneManager {
 public:
  ZorTransfoManager(const ZorMathTransformation& iTransformation, ZorGeoFactory* iFactory, int iKind = 90,
                    ZorSoftwareConfiguration* iConfiguration = nullptr);
  // By how much the map changes all lengths; 0 when not all by the same, or when it changes angles.
  static double FindScale(const ZorMathTransformation& iTransformation);

 protected:
  ZorMathPoint Map(const ZorMathPoint& iPoint) const override { return _Transformation * iPoint; }
  ZorEngineRef MapCurve(const ZorEngineRef& iCurve) const override;
  ZorEngineRef MapSurface(const ZorEngineRef& iSurface) const override;
  bool IsMirrored() const override { return _IsMirrored; }
  double GetScale() const override { return _Scale; }

 private:
  ZorMathTransformation _Transformation;
  double _Scale;
  bool _IsMirrored;
};
