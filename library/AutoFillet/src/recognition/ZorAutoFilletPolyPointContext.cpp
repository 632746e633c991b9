/*
 * Keeps what a fillet point has collided with (the other support, the side and the face) and
 * answers from it how the line runs at the point and which points it can be coupled with.
 * InitFromFrontierNode fills these members from a node's collision and the other methods read
 * them, so it has to come first. Without a colliding support the point is compatible with no
 * other, and without a face its confrontation index is 0.
 */
#include "AutoFillet/ZorAutoFilletPolyPointContext.h"

#include "AutoBase/ZorAutoBasePolyLine.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoFillet/ZorAutoFilletPolyLineSupport.h"

using Context = ZorAutoFilletPolyPointContext;

std::unique_ptr<ZorAutoBasePolyPointContext> ZorAutoFilletFrontierNode::CreatePolyPointContext() const {
  return std::make_unique<Context>();
}

// Null, with a notice, when the point or the line has none of the fillet's kind.
template <class PointOrLine>
static ZorAutoFilletPolyLineSupport* FindFilletSupport(const PointOrLine* iObject,
                                                       ZorAutoBasePolyLineSupport* (PointOrLine::*iGet)() const) {
  // The getter comes as a pointer to member, so that one body serves lines and points, whose
  // getters have different names.
  ZorAutoBasePolyLineSupport* const support = iObject ? (iObject->*iGet)() : nullptr;
  ZorAutoFilletPolyLineSupport* const ofFillet = support ? support->AsFilletSupport() : nullptr;
  if (!ofFillet) ZorQelnull();
  return ofFillet;
}

void Context::InitFromFrontierNode(ZorAutoBaseFrontierNode* ioNode, ZorAutoBasePolyLine* iPolyLine) {
  if (!ioNode || !iPolyLine) return ZorQelnull();
  ZorAutoBaseFilletPointContext::InitFromFrontierNode(ioNode, iPolyLine);
  // With no collision, or with several, there is no single partner to keep, and the members stay
  // as they were.
  if (ioNode->GetCollisions().size() != 1) return;
  const ZorAutoBaseFrontierNodeCollision& collision = ioNode->GetCollisions()[0];
  _CollidingSupport = static_cast<ZorAutoBasePolyLineSupport*>(collision.Object);
  _Side = collision.Side;
  _Face = static_cast<ZorFace*>(collision.Data);
  _IsOnBorder = collision.FirstFlag;
  // A line may collide with its own support only while the switch for sharp edges in smooth skins
  // is active.
  if (_CollidingSupport && _CollidingSupport == iPolyLine->GetSupport() &&
      !ZorAutoBaseIsSharpEdgeInSmoothSkinActive(iPolyLine->Oracle()))
    iPolyLine->AutoFilletInternalError();
}

// Takes the chord from the previous neighbour to the next one. Once the point has a colliding
// support, a neighbour counts only if it is active and collides with the same one, so that the
// direction does not bend where the partner changes. The point itself stands in for one missing
// neighbour; with both missing the answer is false and oDirection is untouched. With neighbours at
// (0,0,0) and (2,2,0) the result is (0.707,0.707,0), wherever the point lies.
bool Context::ComputeTangentDirection(ZorAutoBasePolyPoint*, ZorMathVector& oDirection, int, bool) {
  const auto findNeighbour = [this](int direction) -> const ZorAutoBasePolyPoint* {
    const ZorAutoBasePolyPoint* const neighbour = GetNeighbour(direction);
    if (!neighbour || !_CollidingSupport) return neighbour;
    return neighbour->IsActive() && neighbour->GetFilletCollidingSupport() == _CollidingSupport ? neighbour : nullptr;
  };
  const ZorAutoBasePolyPoint *const previous = findNeighbour(-1), *const next = findNeighbour(1);
  if (!previous && !next) return false;
  ZorMathPoint from = _Position, to = _Position;
  if (previous) previous->GetPoint(from);
  if (next) next->GetPoint(to);
  oDirection = to - from;
  oDirection.Normalize();
  return true;
}

int Context::GetSegmentationKey() { return HasCoupleOfKind(1) ? 0 : 4; }

// The cross product of normal and tangent lies across the line: normal (0,0,1) and tangent (1,0,0)
// give (0,1,0). The chord direction serves where no tangent is found.
void Context::ComputeSideDirection(ZorAutoBasePolyPoint* iPoint, ZorMathVector& oDirection) {
  if (!_PolyLine) return ZorQelnull();
  if (_Index == 0) _PolyLine->AutoFilletInternalError();
  ZorMathVector along;
  if (!GetTangentDirection(iPoint, along, 0, false)) ComputeChordDirection(along);
  oDirection = _Normal ^ along;
  oDirection.Normalize();
}

bool Context::IsCouplingCompatible(ZorAutoBasePolyPoint* iOther, short& oSide, bool iIsRelaxed) {
  oSide = 0;
  const ZorAutoFilletPolyLineSupport* const own = FindFilletSupport(_PolyLine, &ZorAutoBasePolyLine::GetSupport);
  if (!own || !iOther) {
    if (!iOther) ZorQelnull();
    return false;
  }
  if (!_CollidingSupport) return false;
  const ZorAutoBasePolyLineSupport *const touchedByOther = iOther->GetFilletCollidingSupport(), *const ofOther =
                                                                                                    iOther->GetPolyLineSupport();
  // Relaxed, one relation is enough: either point touches the other's support, or both touch the
  // same third one. oSide stays 0 here.
  if (iIsRelaxed) return touchedByOther == own || _CollidingSupport == ofOther || _CollidingSupport == touchedByOther;
  if (touchedByOther != own || _CollidingSupport != ofOther || iOther->GetFilletSide() != _Side) return false;
  oSide = _Side;
  // Between two different supports the mutual contact settles it. A support that meets itself also
  // needs one pair of faces, one from each point, that can confront each other.
  if (_CollidingSupport != own) return true;

  ZorListPtrZorFace faces, facesOfOther;
  if (!_UVWContextSet || !iOther->GetUVWContextSet()) return false;
  _UVWContextSet->GetFaces(faces);
  iOther->GetUVWContextSet()->GetFaces(facesOfOther);
  int convexity = 0;
  bool hasFilletAtEnd = false;
  for (ZorFace* const face : faces)
    for (ZorFace* const other : facesOfOther)
      if (own->FindConfrontableFaces(face, other, convexity, nullptr, hasFilletAtEnd, 0)) return true;
  return false;
}

int Context::GetConfrontationIndex(ZorAutoBasePolyPoint* iPoint) {
  if (!_Face) return 0;
  const ZorAutoFilletPolyLineSupport* const support = FindFilletSupport(iPoint, &ZorAutoBasePolyPoint::GetPolyLineSupport);
  if (!support) return 0;
  if (!_UVWContextSet) {
    ZorQelnull();
    return 0;
  }
  ZorListPtrZorFace faces;
  _UVWContextSet->GetFaces(faces);
  int side = 0, convexity = 0;
  bool hasFilletAtEnd = false;
  // There is no early exit, so the side returned is the one written last; it stays 0 if no face
  // yields one.
  for (ZorFace* const face : faces) support->FindConfrontableFaces(face, _Face, convexity, &side, hasFilletAtEnd, 0);
  return side;
}
