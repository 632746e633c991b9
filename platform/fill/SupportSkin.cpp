/*
 * Finds the face of a skin along an edge, and the unit normals of a face there, read at the edge's
 * curve on the face or, where it has none, at the foot of the given point.
 */
#include "fill/SupportSkin.h"

#include <BRep_Tool.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>

#include "search/ZorBodySearch.h"
#include "system/ZorNamedErrors.h"

SupportNormals::SupportNormals(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace)
    : _Surface(iFace, false), _Sign(iFace.Orientation() == TopAbs_REVERSED ? -1 : 1) {
  double first = 0, last = 0;
  _PCurve = BRep_Tool::CurveOnSurface(iEdge, iFace, first, last);
  if (_PCurve.IsNull()) _Feet = new ShapeAnalysis_Surface(BRep_Tool::Surface(iFace));
}

// With a curve on the face iPoint isn't used. Otherwise each search starts from the last foot,
// which suits calls that follow the edge.
gp_XYZ SupportNormals::At(double iParam, const gp_Pnt& iPoint) {
  if (!_PCurve.IsNull())
    _Foot = _PCurve->Value(iParam);
  else
    _Foot =
        _HasFoot ? _Feet->NextValueOfUV(_Foot, iPoint, Precision::Confusion()) : _Feet->ValueOfUV(iPoint, Precision::Confusion());
  _HasFoot = true;
  gp_Pnt point;
  gp_Vec u, v;
  _Surface.D1(_Foot.X(), _Foot.Y(), point, u, v);
  const gp_XYZ normal = u.Crossed(v).XYZ();
  const double size = normal.Modulus();
  return size > 1e-12 ? normal * (_Sign / size) : gp_XYZ(0, 0, 0);
}

TopoDS_Face FindSupport(const ZorEdge* iEdge, const ZorBody* iSkin) {
  const ZorListPtr<ZorFace> faces = iSkin->GetCells<ZorFace>();
  if (faces.Size() == 0) ZorRaise(ZorErrors::TopOpInInvalidDimension);
  const ZorCell* carrier = faces[1];
  if (faces.Size() > 1) {
    const ZorCrvLimits limits = iEdge->GetLimits();
    const double middle = (limits.GetLow().GetValue() + limits.GetHigh().GetValue()) / 2;
    carrier = ZorFindNearestOnBody(iSkin, iEdge->GetEdgeCurve()->EvalPoint(middle)).Carrier;
  }
  // IsSame ignores orientation, so the face is taken from the skin's own shape, where it is turned
  // as the skin has it.
  for (TopExp_Explorer face(ShapeOf(iSkin), TopAbs_FACE); face.More(); face.Next())
    if (face.Current().IsSame(ShapeOf(carrier))) return TopoDS::Face(face.Current());
  return {};
}
