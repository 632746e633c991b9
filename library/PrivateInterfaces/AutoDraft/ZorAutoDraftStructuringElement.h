#pragma once

#include "AutoBase/ZorAutoBaseCollidablePolyhedron.h"
#include "AutoBase/ZorAutoBaseUVWContextSet.h"
#include "AutoDraft/ZorAutoDraftPolyLineSupport.h"

// The probe of a vertex: a cone of the draft angle along the pulling direction. The point can leave the mould when nothing of the
// body is in it.
class ZorBrindleTested ZorAutoDraftStructuringElement : public ZorAutoBaseStructuringElement {
 public:
  // The point is in the draft frame, the direction in the model's.
  ZorAutoDraftStructuringElement(const ZorMathPoint& iPoint, double iSinAngle, const ZorMathDirection& iDirection,
                                 const ZorAutoBaseUVWContextSet* iContexts, int iSide, ZorAutoDraftPolyLineSupport* iSupport,
                                 double iTolerance)
      : _Point(iPoint),
        _SinAngle(iSinAngle),
        _Tolerance(iTolerance),
        _Direction(iDirection),
        _Contexts(iContexts),
        _Side(iSide),
        _Support(iSupport) {}
  ZorAutoDraftStructuringElement* AsDraftStructuringElement() override;

  const ZorMathPoint& GetPoint() const { return _Point; }
  int GetSide() const { return _Side; }
  ZorAutoDraftPolyLineSupport* GetSupport() const { return _Support; }

  bool MeetsDraftCondition() const;                                        // on all faces of the point
  ZorListPtrZorAutoDraftPolyLineSupport GetTouchedSupports() const;        // that meet at a sharp edge of the point
  bool HasUndraftableFaceOn(ZorAutoDraftPolyLineSupport* iSupport) const;  // at one of its edges
  bool HasFace(const ZorFace* iFace) const;
  bool GetFacesOnExistingDrafts(ZorListPtrZorFace& ioFaces) const;  // appends; whether there are any

 private:
  bool IsDraftable(const ZorMathVector& iNormal) const { return -(iNormal * _Direction) >= _SinAngle - _Tolerance; }

  ZorMathPoint _Point;
  double _SinAngle, _Tolerance;
  ZorMathDirection _Direction;
  const ZorAutoBaseUVWContextSet* _Contexts;
  int _Side;
  ZorAutoDraftPolyLineSupport* _Support;
};
