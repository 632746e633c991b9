/*
 * Holds the faces of a body and answers questions about thickness and normal at a place on them.
 * Project turns a point into a place, which is a face, a triangle, a location code and two
 * weights. GetThickness and GetNormal take such a place and blend the attributes of the triangle's
 * corners, which FindCorners collects for both. The body owns its faces.
 */
#include "ZorWallThicknessPolyhedralBody.h"

#include "mesh/ZorPolyMeshTree.h"
#include "system/ZorError.h"

namespace {

using FaceTrianglePoint = ZorWallThicknessPolyhedralBody::FaceTrianglePoint;
using VertexAttribute = ZorWallThicknessPolyhedralFace::VertexAttribute;

// A face whose box is farther than this from the point is skipped, so Project fails for points far
// from all faces.
constexpr double BoxMargin = 1;
constexpr double CloseEnough = 0.001;  // a nearer face is not looked for: of faces that meet there, the first one answers

// The corners that count at a place, with their weights.
struct Corners {
  const VertexAttribute* Attribute[3];
  double Weight[3];
};

// False when there is no such place.
bool FindCorners(const FaceTrianglePoint& iPlace, Corners& oCorners) {
  // Location 0 is inside the triangle, 1 to 3 are its sides and 4 to 6 its corners.
  const ZorIPolyMesh* const mesh = iPlace.Face ? iPlace.Face->GetMesh() : nullptr;
  if (!mesh || !mesh->IsTriangle(iPlace.Triangle) || iPlace.Location < 0 || iPlace.Location > 6) return false;
  const double w = 1 - iPlace.U - iPlace.V, weights[3] = {w, iPlace.U, iPlace.V};
  for (int corner = 0; corner < 3; ++corner) {
    oCorners.Attribute[corner] = iPlace.Face->GetVertexAttribute(mesh->GetTriangle(iPlace.Triangle).Vertex[corner]);
    if (!oCorners.Attribute[corner]) {
      ZorQelnull();
      return false;
    }
    const bool isVertex = iPlace.Location > 3, isEdge = !isVertex && iPlace.Location > 0;
    // Location 1 is the side from corner 0 to 1, so corner 2 gets the weight 0 exactly, whatever
    // rounding left in U and V.
    const bool isOpposite = isEdge && corner == (iPlace.Location + 1) % 3;
    oCorners.Weight[corner] = isVertex ? (corner == iPlace.Location - 4 ? 1 : 0) : isOpposite ? 0 : weights[corner];
  }
  return true;
}

}  // namespace

ZorWallThicknessPolyhedralBody::ZorWallThicknessPolyhedralBody(const ZorTolerance&) : _Statistics(this) {}

// Copies each face with its mesh and attributes; the statistics belong to the new body.
ZorWallThicknessPolyhedralBody::ZorWallThicknessPolyhedralBody(const ZorWallThicknessPolyhedralBody& iOther) : _Statistics(this) {
  for (const auto& face : iOther._Faces) _Faces.push_back(std::make_unique<ZorWallThicknessPolyhedralFace>(*face));
}

ZorWallThicknessPolyhedralBody::~ZorWallThicknessPolyhedralBody() = default;

// Takes over the face. One that has no mesh or is here already is refused and not taken over.
void ZorWallThicknessPolyhedralBody::AddFace(ZorWallThicknessPolyhedralFace* iFace) {
  if (!iFace) return;
  const auto isThisOne = [iFace](const auto& face) { return face.get() == iFace; };
  if (!iFace->GetMesh() || std::any_of(_Faces.begin(), _Faces.end(), isThisOne)) {
    ZorQelnull();
    return;
  }
  _Faces.emplace_back(iFace);
}

int ZorWallThicknessPolyhedralBody::Absorb(ZorWallThicknessPolyhedralBody& ioOther) {
  // Without this the clear below would drop the body's own faces.
  if (this == &ioOther) return 0;
  std::move(ioOther._Faces.begin(), ioOther._Faces.end(), std::back_inserter(_Faces));
  ioOther._Faces.clear();
  return 0;
}

// Positions count from 1; outside the range the answer is null.
ZorWallThicknessPolyhedralFace* ZorWallThicknessPolyhedralBody::GetFace(int iPos) const {
  return iPos < 1 || iPos > GetNbFaces() ? nullptr : _Faces[static_cast<std::size_t>(iPos) - 1].get();
}

ZorMathBox ZorWallThicknessPolyhedralBody::GetBoundingBox() const {
  ZorMathBox box;
  for (const auto& face : _Faces)
    if (face->GetMesh()) box.AddInside(face->GetMesh()->GetBoundingBox());
  return box;
}

HRESULT ZorWallThicknessPolyhedralBody::Project(const ZorMathPoint& iPoint, double, FaceTrianglePoint& oPlace) const {
  HRESULT code = E_FAIL;
  // Squared, as it is compared with squared distances.
  double best = ZorMathInfinite * ZorMathInfinite;
  for (const auto& face : _Faces) {
    if (best <= CloseEnough * CloseEnough) break;
    if (!face->GetMesh()) continue;
    const ZorPolyMeshTree& tree = face->GetTree();
    ZorPolyFoot foot;
    // The best distance so far limits the search in the next tree, and at equal distance the
    // earlier face stays.
    if (!tree.GetBox().IsContaining(iPoint, BoxMargin) || !tree.FindClosest(iPoint, best, foot) || foot.SquareDistance >= best)
      continue;
    best = foot.SquareDistance;
    // Only the weights of corners 1 and 2 are kept; FindCorners gets the first one back as 1 - U -
    // V.
    oPlace = {face.get(), foot.Triangle, foot.Feature, foot.Weight[1], foot.Weight[2]};
    code = S_OK;
  }
  return code;
}

HRESULT ZorWallThicknessPolyhedralBody::GetThickness(const FaceTrianglePoint& iPlace, double& oThickness) const {
  Corners corners;
  if (!FindCorners(iPlace, corners)) return E_FAIL;
  double thickness = 0;
  for (int corner = 0; corner < 3; ++corner) {
    // A corner that does not count may lack a thickness without spoiling the answer.
    if (corners.Weight[corner] == 0) continue;
    // Written as a negation so that NaN also counts as no thickness. Otherwise weights of 0.5, 0.3
    // and 0.2 on 2, 2 and 4 give 2.4.
    if (!(corners.Attribute[corner]->Thickness >= 0)) {
      oThickness = ZorNoThickness;
      return S_FALSE;
    }
    thickness += corners.Weight[corner] * corners.Attribute[corner]->Thickness;
  }
  oThickness = thickness;
  return S_OK;
}

HRESULT ZorWallThicknessPolyhedralBody::GetNormal(const FaceTrianglePoint& iPlace, ZorMathVector& oNormal) const {
  Corners corners;
  if (!FindCorners(iPlace, corners)) return E_FAIL;
  oNormal = {};
  for (int corner = 0; corner < 3; ++corner) oNormal += corners.Attribute[corner]->Normal * corners.Weight[corner];
  oNormal.Normalize();
  return S_OK;
}

double ZorWallThicknessPolyhedralBody::GetThicknessNearPoint(const ZorMathPoint& iPoint) const {
  FaceTrianglePoint place;
  double thickness = ZorNoThickness;
  // When either call fails, the thickness stays ZorNoThickness.
  if (Project(iPoint, 0, place) == S_OK) GetThickness(place, thickness);
  return thickness;
}
