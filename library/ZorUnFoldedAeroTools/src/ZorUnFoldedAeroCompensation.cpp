/*
 * Carries a direction square to a curve to another point of it, folded and flat, and gives the
 * angle and length factor of sections turned along a wire. The side is read at the middle of the
 * curve, as the sign of the vector against normal x tangent, and that sign is applied to the frame
 * at the new point. ReEvaluateMAPVector does this on both shapes, with the point carried over by a
 * law, and falls back to the flat shape alone. CreateAngleLawOnWire sets up the law and the curve
 * that EvalCompensation reads.
 */
#include <algorithm>
#include <cmath>

#include "ZorToolkitTools.h"
#include "ZorUnFoldedAeroGeomTools.h"
#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroAngleLaw.h"
#include "ZorUnFoldedAeroTopoTools.h"
#include "curves/ZorFrFCompositeCurve.h"
#include "math/ZorMathConstants.h"
#include "search/ZorBodySearch.h"
#include "topology/ZorTopTools.h"

// Mapping vectors, and the angles by which sections are turned.

using GeomTools = ZorUnFoldedAeroGeomTools;

namespace {

using Temporary = ZorTemporary<ZorBody>;

// Square to the curve on its support: normal x tangent.
struct Frame {
  ZorMathDirection Normal;
  ZorMathDirection Across;
  // Null until a face is found. Callers use it to leave that face out of a second search or to try
  // it first elsewhere.
  ZorFace* Face = nullptr;
  // True when the vector is within half a degree of the tangent plane: 89.7 degrees from the
  // normal passes, 89 doesn't. Where it points within the plane makes no difference.
  bool IsAlong(const ZorMathVector& iVector) const {
    constexpr double halfDegree = ZorPI / 360;
    return std::abs(Normal.GetAngleTo(iVector) - ZorPIBY2) <= halfDegree;
  }
};

// The place of the wire that is nearest to the point, as a body.
Temporary FindFoot(ZorGeoFactory* iFactory, const ZorMathPoint& iPoint, const ZorBody* iWire) {
  const ZorBodyPlace place = ZorFindNearestOnBody(iWire, iPoint);
  return place.Cell ? ZorMakePointBody(iFactory, place.Point) : Temporary();
}

bool FindAcross(const ZorGeoFactory_var& iFactory, const ZorBody_var& iCurve, const ZorBody* iFoot,
                const ZorMathDirection& iNormal, ZorMathDirection& oAcross, ZorTopData* iTopData) {
  ZorMathVector tangent;
  if (ZorUnFoldedAeroTopoEval::TangentFromWirePt(iFactory, iCurve, const_cast<ZorBody*>(iFoot), tangent, iTopData) != S_OK)
    return false;
  const ZorMathVector across = iNormal ^ ZorMathDirection(tangent);
  // The product vanishes when the tangent runs along the normal, and no direction across can be
  // told then.
  if (across.Norm() < 1e-6) return false;
  oAcross = across;
  return true;
}

// On the first of the faces that holds the point.
bool FindFrame(const ZorGeoFactory_var& iFactory, const ZorBody_var& iCurve, const ZorBody_var& iSupport,
               const ZorListPtrZorFace& iFaces, const ZorBody* iFoot, Frame& oFrame, ZorTopData* iTopData) {
  ZorMathPoint point;
  ZorSurface* surface = nullptr;
  ZorCell* cell = nullptr;
  ZorSurParam param;
  // The order counts: the point is needed for the search, and the search fills the face and the
  // parameters at which the normal is taken.
  if (!iFoot || GeomTools::GetMathPoint(iFoot, point) != S_OK ||
      ZorUnFoldedAeroTopoTools::FindGeometricSupportFromPoint(iFactory, iTopData, point, iSupport, iFaces, surface, cell,
                                                              oFrame.Face, param) != S_OK ||
      !oFrame.Face->GetNormal(param, oFrame.Normal))
    return false;
  // A face that lies against its shell has its normal turned. Otherwise Across would change sides
  // from one face to the next, and a side read on one face would be wrong on another.
  short inShell = 1;
  ZorTopTools::GetShell(iSupport, oFrame.Face, &inShell);
  if (inShell == -1) oFrame.Normal = -oFrame.Normal;
  return FindAcross(iFactory, iCurve, iFoot, oFrame.Normal, oFrame.Across, iTopData);
}

// +1 or -1 when the vector shows to one side, 0 when it stands across both.
int GetSide(const ZorMathDirection& iAcross, const ZorMathVector& iVector) {
  // The cosine of the angle between the two: 0.8 gives 1, -0.8 gives -1.
  const double side = iAcross * ZorMathDirection(iVector);
  return std::abs(side) < 1e-6 ? 0 : side > 0 ? 1 : -1;
}

// For a wire the start of its first edge, for other bodies the first vertex they list, which may
// be null.
ZorVertex* FindVertex(const ZorBody* iBody) {
  if (iBody->GetDimension() != 1) return ZorGetFirstVertex(iBody);
  return static_cast<ZorEdge*>(iBody->GetDomain(1)->GetCell(1))->GetStartVertex();
}

}  // namespace

// Of ioVector the side counts, and whether it runs along the face; its length is lost, as the
// result is a direction. When the call fails, the vector stays as it came in.
long GeomTools::EvalVectorialProductOnNewPoint(const ZorGeoFactory_var& iFactory, const ZorBody_var& iCurve,
                                               const ZorBody_var& iSupport, const ZorBody_var& iPoint, ZorMathVector& ioVector,
                                               unsigned char& oIsTangent, ZorTopData* iTopData) {
  if (!iFactory || !iCurve || !iSupport || !iPoint || !iTopData) return E_FAIL;
  oIsTangent = 0;
  return ZorAnswerErrors(E_FAIL, [&]() -> long {
    ZorBody_var found;
    ZorUnFoldedAeroTopoTools::MiddlePointOnWire(iFactory, iTopData, iCurve, found);
    const Temporary middle(static_cast<ZorBody*>(found));
    Frame there, here;
    const ZorListPtrZorFace faces = iSupport->GetCells<ZorFace>();
    if (!FindFrame(iFactory, iCurve, iSupport, faces, middle.get(), there, iTopData)) return E_FAIL;
    // Where the curve is a sharp edge, the face counts that the vector runs along, here and there.
    if (!there.IsAlong(ioVector)) {
      // The search takes the first face that holds the point, so the one already found is removed
      // to reach its neighbour. The neighbour replaces it just when the vector runs along it.
      ZorListPtrZorFace others = faces;
      others.Remove(there.Face);
      Frame other;
      if (FindFrame(iFactory, iCurve, iSupport, others, middle.get(), other, iTopData) && other.IsAlong(ioVector)) there = other;
    }
    // The face from the middle goes first, since a point on an edge lies on several faces with
    // different normals. The others are tried when the curve has left that face.
    if (!FindFrame(iFactory, iCurve, iSupport, there.Face, iPoint, here, iTopData) &&
        !FindFrame(iFactory, iCurve, iSupport, faces, iPoint, here, iTopData))
      return E_FAIL;
    const int side = GetSide(there.Across, ioVector);
    if (side == 0) return E_FAIL;
    // Has to be read before the next line overwrites the vector.
    oIsTangent = there.IsAlong(ioVector);
    ioVector = here.Across * side;
    return S_OK;
  });
}

// oStable tells how ioFlat was found: 1 by the frames on both shapes, 0 by the overload without a
// law. Failures before that decision leave it untouched.
long GeomTools::ReEvaluateMAPVector(const ZorGeoFactory_var& iFactory, const ZorBody_var& iBTL_FD, const ZorBody_var& iBTL_FP,
                                    ZorUnFoldedAeroReportLaw* iLaw, const ZorBody_var& iSur_FP, const ZorBody_var& iSur_FD,
                                    const ZorBody_var& iPoint, ZorMathVector& ioFlat, ZorMathVector& ioFolded,
                                    unsigned char& oStable, ZorTopData* iTopData) {
  if (!iFactory || !iBTL_FD || !iBTL_FP || !iSur_FP || !iPoint || !iLaw || !iTopData || !iTopData->GetSoftwareConfiguration())
    return E_FAIL;
  return ZorAnswerErrors(E_FAIL, [&]() -> long {
    ZorLocalRun run(iTopData->GetSoftwareConfiguration());
    const ZorVertex* const vertex = FindVertex(iPoint);
    Temporary foot = vertex ? FindFoot(iFactory, vertex->GetMathPoint(), iBTL_FD) : Temporary();
    if (!foot) return E_FAIL;
    const ZorOwnUnFoldedVertex folded(new ZorUnFoldedVertex(iFactory));
    // The foot belongs to the vertex from here on, and the folded evaluation below reaches it
    // through there.
    folded->PointBody = foot.release();
    ZorUnFoldedVertex* carried = nullptr;
    iLaw->ReportFDToFP(folded.get(), carried);
    const ZorOwnUnFoldedVertex flat(carried);
    ZorMathPoint flatPoint;
    if (!flat || GetMathPoint(flat->PointBody, flatPoint) != S_OK) {
      ZorQelnull();
      return E_FAIL;
    }
    const Temporary flatFoot = FindFoot(iFactory, flatPoint, iBTL_FP);

    unsigned char isFlatGood = 0, isFoldedGood = 0;
    // A copy, because the fallback reads the side from ioFlat as it came in. The return codes
    // below aren't needed: a call that fails, for instance without iSur_FD or a flat foot, leaves
    // its flag 0, and that leads to the fallback.
    ZorMathVector vector = ioFlat;
    EvalVectorialProductOnNewPoint(iFactory, iBTL_FP, iSur_FP, flatFoot.get(), vector, isFlatGood, &run.Data);
    EvalVectorialProductOnNewPoint(iFactory, iBTL_FD, iSur_FD, folded->PointBody, ioFolded, isFoldedGood, &run.Data);
    oStable = isFlatGood && isFoldedGood;
    if (oStable) {
      ioFlat = vector;
      return S_OK;
    }
    return ReEvaluateMAPVector(iFactory, iBTL_FD, iBTL_FP, iSur_FP, iSur_FD, iPoint, ioFlat, ioFolded, &run.Data);
  });
}

// Works on the flat shape alone, with one normal for the whole shell, so no face has to be found
// under the points and the vector needn't run along one. The place nearest to the point on iBTL_FD
// is taken to the nearest place on iBTL_FP without a law. ioFlat changes on success; the folded
// vector is neither read nor written.
long GeomTools::ReEvaluateMAPVector(const ZorGeoFactory_var& iFactory, const ZorBody_var& iBTL_FD, const ZorBody_var& iBTL_FP,
                                    const ZorBody_var& iSur_FP, const ZorBody_var&, const ZorBody_var& iPoint,
                                    ZorMathVector& ioFlat, ZorMathVector&, ZorTopData* iTopData) {
  if (!iFactory || !iBTL_FD || !iBTL_FP || !iSur_FP || !iPoint || !iTopData || !iTopData->GetSoftwareConfiguration())
    return E_FAIL;
  return ZorAnswerErrors(E_FAIL, [&]() -> long {
    ZorLocalRun run(iTopData->GetSoftwareConfiguration());
    const ZorVertex* const vertex = FindVertex(iPoint);
    const ZorBodyPlace onFolded = vertex ? ZorFindNearestOnBody(iBTL_FD, vertex->GetMathPoint()) : ZorBodyPlace();
    ZorMathDirection normal, middleAcross, across;
    ZorBody_var found;
    if (!onFolded.Cell || ZorUnFoldedAeroTopoTools::GetShellMathNormal(iSur_FP, normal) != S_OK ||
        ZorUnFoldedAeroTopoTools::MiddlePointOnWire(iFactory, &run.Data, iBTL_FP, found) != S_OK)
      return E_FAIL;
    const Temporary middle(static_cast<ZorBody*>(found)), foot = FindFoot(iFactory, onFolded.Point, iBTL_FP);
    if (!FindAcross(iFactory, iBTL_FP, middle.get(), normal, middleAcross, &run.Data) ||
        !FindAcross(iFactory, iBTL_FP, foot.get(), normal, across, &run.Data))
      return E_FAIL;
    // Read at the middle and applied at the foot: a cosine of -0.8 against the middle direction
    // turns the direction at the foot round.
    const int side = GetSide(middleAcross, ioFlat);
    if (side == 0) return E_FAIL;
    ioFlat = across * side;
    return S_OK;
  });
}

long GeomTools::ReEvaluateMAPVector(const ZorGeoFactory_var&, const ZorBody_var&, const ZorBody_var&, const ZorBody_var&,
                                    const ZorBody_var&, const ZorBody_var&, ZorMathVector&, ZorTopData*, int) {
  ZorQelnull();
  return E_FAIL;
}

// Equal counts are paired as they are. A single angle holds from 0 to 1, and two angles without
// two abscissas stand at 0 and 1; both cases add a whole turn, which leaves the cosine as it is,
// so a single 0.5 becomes about 6.783 at both ends. The single angle is tested first, so an
// abscissa beside it sets no place. Empty lists, other counts, NaN and infinity give null.
ZorLaw* ZorCreateAngleLaw(ZorGeoFactory* iFactory, const ZorRawColldouble& iAngles, const ZorRawColldouble& iAbscissas) {
  const auto isFinite = [](double value) { return std::isfinite(value); };
  if (!std::ranges::all_of(iAngles, isFinite) || !std::ranges::all_of(iAbscissas, isFinite)) return nullptr;
  constexpr double wholeTurn = 2 * ZorPI;
  ZorListVal<ZorMathPoint2D> pairs;
  if (iAngles.Size() == 1)
    for (const double end : {0.0, 1.0}) pairs.Append({end, iAngles[1] + wholeTurn});
  else if (iAngles.Size() == iAbscissas.Size())
    for (int i = 1; i <= iAngles.Size(); i++) pairs.Append({iAbscissas[i], iAngles[i]});
  else if (iAngles.Size() == 2)
    for (const int end : {0, 1}) pairs.Append({static_cast<double>(end), iAngles[end + 1] + wholeTurn});
  return pairs.Size() ? iFactory->CreateLaw(pairs) : nullptr;
}

long GeomTools::CreateAngleLawOnWire(const ZorRawColldouble& iAbscissas, const ZorRawColldouble& iAngles,
                                     const ZorBody_var& iWire, const ZorMathDirection& iAxis) {
  if (!iWire || !_Factory) return E_FAIL;
  // Made before the members change, so that angles that give no law leave the former axis, law and
  // curve in force.
  ZorTemporary<ZorLaw> law(ZorCreateAngleLaw(_Factory, iAngles, iAbscissas));
  if (!law) return E_NOTIMPL;
  _Axis = iAxis;
  _AngleLaw = std::move(law);
  // The mapping is made from the curve, so it goes before the old curve does and is built again
  // after the new one.
  _CompositeMapping.reset();
  _CompositeCurve.reset(CreateCompositeCurve(iWire));
  _CompositeMapping.reset(CreatePreciseCompositeCurveMapping(_CompositeCurve.get()));
  return _CompositeMapping ? S_OK : E_FAIL;
}

// Without a law nothing is turned: the angle is 0, the factor stays and the answer is S_OK. A law
// without its curve or mapping gives E_NOTIMPL.
long GeomTools::EvalCompensation(SensReport iSense, const ZorUnFoldedAeroTopoEval::WireParm& iPosition, double& oAngle,
                                 double& ioFactor) {
  oAngle = 0;
  if (!_AngleLaw) return S_OK;
  if (!_CompositeCurve || !_CompositeMapping) return E_NOTIMPL;
  const ZorFrFCCvParam place = _CompositeCurve->FindPlace(iPosition.Param);
  if (place.Curve < 0) return E_FAIL;
  // The law runs over the parameter of the whole wire, so the place on a single curve is converted
  // first.
  const double angle = _AngleLaw->Eval(_CompositeMapping->GetGlobalParam(place)), cosine = std::cos(angle);
  // The two senses undo each other: at 60 degrees the cosine is 0.5, so a factor of 1 becomes 2 on
  // the way to flat and 1 again on the way back, with the opposite angle.
  if (iSense == ToFlat) {
    if (cosine <= 1e-12) return E_FAIL;  // the section would run along the curve
    oAngle = angle;
    ioFactor /= cosine;
  } else {
    oAngle = -angle;
    ioFactor *= cosine;
  }
  return S_OK;
}
