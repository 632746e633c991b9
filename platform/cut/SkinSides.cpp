/*
 * Cuts two bodies by each other and tells on which side of the cutter each part of a skin lies.
 * SkinFuse runs the engine on the faces near the other body, repeats that while left out faces
 * turn out to be touched, and then answers what a shape became. SkinSides takes the pieces from
 * it, notes the edges where the cutter touches, joins pieces across the other edges and lets the
 * contact edges vote on the side of each part. It keeps a reference to the fuse and a pointer to
 * the cutter, so both must outlive it.
 */
#include "cut/SkinSides.h"

#include <BOPTools_AlgoTools.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepGProp.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GProp_GProps.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <numeric>

#include "cut/NearFaces.h"
#include "engine/EngineProgress.h"
#include "engine/ZorShapeParts.h"
#include "search/ZorBodySearch.h"
#include "system/ZorNamedErrors.h"

// Stands in a face without bounding it.
static bool IsInnerEdge(const TopoDS_Shape& iEdge) {
  return iEdge.Orientation() == TopAbs_INTERNAL || iEdge.Orientation() == TopAbs_EXTERNAL;
}

// The engine takes time for every face that it is given. What stays out when it lies away from the other body is as it was, as
// long as no face beside it changes a common edge or vertex.
class SkinFuse::Share {
 public:
  Share(const ZorBody* iBody, const ZorBody* iOther, double iReach) : _Shape(ShapeOf(iBody)), _Faces(iBody, iOther, iReach) {
    if (_Faces.Near.empty()) std::swap(_Faces.Near, _Faces.Away);  // the engine wants something
  }
  TopoDS_Shape GetShape() const { return _Faces.Away.empty() ? _Shape : CompoundOf(_Faces.Near); }
  // Faces that were away and have lost an edge or a vertex are given too: whether there are any.
  bool Extend(const TopTools_IndexedMapOfShape& iResult) {
    if (_Faces.Away.empty()) return false;
    TopTools_IndexedMapOfShape given;
    // What the last run was given; it has to be collected before Near grows.
    TopExp::MapShapes(GetShape(), given);
    const auto hasLost = [&](const TopoDS_Shape& iFace) {
      TopTools_IndexedMapOfShape cells;
      TopExp::MapShapes(iFace, cells);
      return std::any_of(cells.cbegin(), cells.cend(), [&](const TopoDS_Shape& iCell) {
        // Shape types are numbered from compound down to vertex, so this picks edges and vertices.
        // One that was given but isn't in the result was split or replaced, and a face that still
        // holds the old one would no longer hang together with its neighbours.
        return iCell.ShapeType() >= TopAbs_EDGE && given.Contains(iCell) && !iResult.Contains(iCell);
      });
    };
    // Untouched faces move to the front, the others to the end, from where they pass over to Near.
    const auto kept =
        std::stable_partition(_Faces.Away.begin(), _Faces.Away.end(), [&](const TopoDS_Shape& face) { return !hasLost(face); });
    const bool isExtended = kept != _Faces.Away.end();
    _Faces.Near.insert(_Faces.Near.end(), kept, _Faces.Away.end());
    _Faces.Away.erase(kept, _Faces.Away.end());
    return isExtended;
  }
  const std::vector<TopoDS_Shape>& GetAway() const { return _Faces.Away; }

 private:
  TopoDS_Shape _Shape;
  NearFaces _Faces;
};

SkinFuse::SkinFuse(const ZorBody* iFirst, const ZorBody* iSecond, const EngineWay& iWay) : _Context(new IntTools_Context) {
  // With a resolution of 0.001 and a Fuzzy of 0.01 the reach is 0.012.
  const double reach = 2 * iFirst->GetFactory()->GetResolution() + iWay.Fuzzy;
  Share shares[] = {{iFirst, iSecond, reach}, {iSecond, iFirst, reach}};
  // Another round needs a face that moved from Away to Near, so the loop ends at the latest when
  // nothing is left out. The sum in the condition makes both shares extend; a logical or would
  // skip the second once the first has grown.
  do {
    TopTools_ListOfShape arguments;
    arguments.Append(shares[iWay.IsExchanged ? 1 : 0].GetShape());
    arguments.Append(shares[iWay.IsExchanged ? 0 : 1].GetShape());
    _Fuse.SetArguments(arguments);
    _Fuse.SetFuzzyValue(iWay.Fuzzy);
    // The shapes belong to the bodies, so the engine mustn't change them, for example by raising
    // tolerances.
    _Fuse.SetNonDestructive(true);
    _Fuse.Build(EngineProgress());
    if (_Fuse.HasErrors()) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllTopo);
    _Present.Clear();
    TopExp::MapShapes(_Fuse.Shape(), _Present);
  } while (static_cast<int>(shares[0].Extend(_Present)) + static_cast<int>(shares[1].Extend(_Present)) > 0);
  // Faces that stayed out count as present, so that VisitImages and IsKept treat them as
  // untouched.
  for (const Share& share : shares)
    for (const TopoDS_Shape& face : share.GetAway()) TopExp::MapShapes(face, _Present);
}

void SkinFuse::VisitImages(const TopoDS_Shape& iShape, const std::function<void(const TopoDS_Shape&)>& iVisit) {
  // A shape that is neither in the result nor modified gets no visit at all.
  if (_Present.Contains(iShape)) return iVisit(iShape);
  for (const TopoDS_Shape& image : _Fuse.Modified(iShape)) iVisit(image);
}

// Where both bodies have a face or edge in common, its geometry may be the other's.
bool SkinFuse::IsTurned(const TopoDS_Shape& iImage, const TopoDS_Shape& iShape) {
  // The image is set forward, so the answer tells how its geometry runs and not which sense it has
  // in the result.
  return !iImage.IsSame(iShape) && BOPTools_AlgoTools::IsSplitToReverse(iImage.Oriented(TopAbs_FORWARD), iShape, _Context);
}

std::vector<SkinPiece> SkinFuse::CollectPieces(const ZorBody* iBody) {
  std::vector<SkinPiece> pieces;
  for (const ZorDomain* shell : iBody->GetDomains(2, 2))
    for (const ZorDomain::Entry& entry : shell->GetEntries()) {
      const auto* const face = static_cast<const ZorFace*>(entry.Cell.Get());
      short onSurface = 1;
      face->GetSurface(&onSurface);
      const TopoDS_Shape& shape = ShapeOf(face);
      VisitImages(shape, [&](const TopoDS_Shape& iImage) {
        // The engine's sense is opposite to the body's, so a product of 1 gives REVERSED. A turned
        // image flips that: with entry.Orientation 1, onSurface 1 and a turned image the piece is
        // FORWARD.
        const bool isForward = (entry.Orientation * onSurface == -1) != IsTurned(iImage, shape);
        pieces.push_back({TopoDS::Face(iImage.Oriented(isForward ? TopAbs_FORWARD : TopAbs_REVERSED)), face});
      });
    }
  return pieces;
}

TopoDS_Shape SkinFuse::Heal(const TopoDS_Face& iPiece) {
  // Healed faces are kept forward under a key that ignores orientation, so a piece asked for again
  // gives the same shape, in the sense of that call.
  if (_Healed.IsBound(iPiece)) return _Healed.Find(iPiece).Oriented(iPiece.Orientation());
  bool hasSlit = false;
  for (TopExp_Explorer edge(iPiece, TopAbs_EDGE); edge.More(); edge.Next()) hasSlit |= IsInnerEdge(edge.Current());
  if (!hasSlit) return iPiece;
  BRep_Builder builder;
  // The copy has the surface but no borders yet; the piece itself stays as it is, since it is part
  // of the fuse's result.
  TopoDS_Shape healed = iPiece.Oriented(TopAbs_FORWARD).EmptyCopied();
  for (TopoDS_Iterator wire(iPiece.Oriented(TopAbs_FORWARD)); wire.More(); wire.Next()) {
    TopoDS_Shape border = wire.Value().EmptyCopied();
    for (TopoDS_Iterator edge(wire.Value(), false); edge.More(); edge.Next())
      if (!IsInnerEdge(edge.Value())) builder.Add(border, edge.Value());
    // A wire of slits alone ends up empty and is left out.
    if (border.NbChildren() > 0) builder.Add(healed, border);
  }
  _Healed.Bind(iPiece, healed);
  return healed.Oriented(iPiece.Orientation());
}

ShapeHistory SkinFuse::GetHistory() {
  ShapeHistory history = HistoryOf(_Fuse);
  // _Healed is read when the history is asked, so pieces healed after this call are found too. The
  // function holds this object and mustn't be called once it is gone.
  history.Modified = [this, modified = history.Modified](const TopoDS_Shape& iOld, TopTools_ListOfShape& oImages) {
    TopTools_ListOfShape images;
    modified(iOld, images);
    for (const TopoDS_Shape& image : images) oImages.Append(_Healed.IsBound(image) ? _Healed.Find(image) : image);
  };
  return history;
}

SkinSides::SkinSides(SkinFuse& ioFuse, const ZorBody* iSkin, const ZorBody* iCutter)
    : _Fuse(ioFuse), _Cutter(iCutter), _Pieces(ioFuse.CollectPieces(iSkin)) {
  // The order matters: the contacts are the borders that GroupPieces stops at, and CollectVotes
  // adds up by group. Areas come first, so that a bad cut raises before anything is built on it.
  CheckAreas(iSkin);
  if (iCutter->GetDimension() == 1)
    AddWireContacts();
  else
    AddSkinContacts();
  GroupPieces();
  CollectVotes();
}

bool SkinSides::IsCut() const {
  // Parts without a voting edge stay at exactly 0.
  return std::ranges::any_of(_Votes, [](double iVote) { return iVote != 0; });
}

int SkinSides::GetSide(std::size_t iPiece) const {
  // A part's number is the index of its first piece, so it finds both the vote and a piece that
  // stands for the part.
  const double vote = _Votes[_Groups[iPiece]];
  return (vote == 0 ? VoteFromAfar(_Pieces[_Groups[iPiece]]) : vote) > 0 ? 1 : -1;
}

std::vector<std::size_t> SkinSides::FindParts(const ZorCell* iCell) const {
  std::vector<std::size_t> parts;
  _Fuse.VisitImages(ShapeOf(iCell), [&](const TopoDS_Shape& iImage) {
    for (std::size_t i = 0; i < _Pieces.size(); i++) {
      // A cell on the border between parts yields all of them, but each just once.
      if (std::ranges::find(parts, _Groups[i]) != parts.end()) continue;
      bool holds = _Pieces[i].Face.IsSame(iImage);
      for (TopExp_Explorer cell(_Pieces[i].Face, iImage.ShapeType()); cell.More() && !holds; cell.Next())
        holds = cell.Current().IsSame(iImage);
      if (holds) parts.push_back(_Groups[i]);
    }
  });
  return parts;
}

// The pieces of a face are as large as the face, but for what lies within its edges' tolerance.
void SkinSides::CheckAreas(const ZorBody* iSkin) const {
  const auto areaOf = [](const TopoDS_Shape& face) {
    GProp_GProps properties;
    BRepGProp::SurfaceProperties(face, properties);
    return std::abs(properties.Mass());
  };
  for (const ZorFace* face : iSkin->GetCells<ZorFace>()) {
    const TopoDS_Shape& shape = ShapeOf(face);
    // An untouched face is its own piece and needn't be measured.
    if (_Fuse.IsKept(shape)) continue;
    const double area = areaOf(shape);
    double pieces = 0;
    for (const SkinPiece& piece : _Pieces)
      if (piece.Origin == face) pieces += areaOf(piece.Face);
    GProp_GProps border;
    BRepGProp::LinearProperties(shape, border);
    // For an area of 100, a border of 40 and a greatest edge tolerance of 0.01 the pieces may
    // differ by 1 + 0.4 = 1.4: a sum of 98.7 passes, 98.5 raises.
    if (std::abs(pieces - area) > 0.01 * area + border.Mass() * BRep_Tool::MaxTolerance(shape, TopAbs_EDGE))
      ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllTopo);
  }
}

// The reference holds only until the next new edge, when the vector may move its contents.
SkinSides::Contact& SkinSides::ContactAt(const TopoDS_Shape& iEdge) {
  if (!_ContactAt.IsBound(iEdge)) {
    _ContactAt.Bind(iEdge, static_cast<int>(_Contacts.size()));
    _Contacts.emplace_back();
  }
  return _Contacts[static_cast<std::size_t>(_ContactAt.Find(iEdge))];
}

// Edges that no piece of the skin has get a contact too; they find no neighbours later and so cast
// no vote. Degenerated edges stay out because they have no curve in space, which the vote
// evaluates.
void SkinSides::AddSkinContacts() {
  for (const SkinPiece& piece : _Fuse.CollectPieces(_Cutter))
    for (TopExp_Explorer edge(piece.Face, TopAbs_EDGE); edge.More(); edge.Next())
      if (!BRep_Tool::Degenerated(TopoDS::Edge(edge.Current()))) ContactAt(edge.Current()).Faces.push_back(piece);
}

void SkinSides::AddWireContacts() {
  for (const ZorDomain* wire : _Cutter->GetDomains(1, 1))
    for (const ZorDomain::Entry& entry : wire->GetEntries()) {
      const auto* const edge = static_cast<const ZorEdge*>(entry.Cell.Get());
      short onCurve = 1;
      edge->GetEdgeCurve(&onCurve);
      const TopoDS_Shape& shape = ShapeOf(edge);
      // Each of the three signs can turn the direction round: -1 in the wire, 1 on the curve and a
      // turned image give 1, which is along the image.
      _Fuse.VisitImages(shape, [&](const TopoDS_Shape& iImage) {
        ContactAt(iImage).Direction = entry.Orientation * onCurve * (_Fuse.IsTurned(iImage, shape) ? -1 : 1);
      });
    }
}

void SkinSides::GroupPieces() {
  _Groups.resize(_Pieces.size());
  std::iota(_Groups.begin(), _Groups.end(), std::size_t{0});
  const auto rootOf = [&](std::size_t iPiece) {
    while (_Groups[iPiece] != iPiece) iPiece = _Groups[iPiece];
    return iPiece;
  };
  TopTools_DataMapOfShapeInteger firstPieces;
  for (std::size_t i = 0; i < _Pieces.size(); i++)
    for (TopExp_Explorer edge(_Pieces[i].Face, TopAbs_EDGE); edge.More(); edge.Next()) {
      // Pieces on both sides of a contact stay apart, unless other edges lead round it.
      if (_ContactAt.IsBound(edge.Current())) continue;
      if (const int* const first = firstPieces.Seek(edge.Current())) {
        const std::size_t own = rootOf(i), other = rootOf(static_cast<std::size_t>(*first));
        // The smaller root wins, so that a root is the first piece of its group.
        _Groups[std::max(own, other)] = std::min(own, other);
      } else {
        firstPieces.Bind(edge.Current(), static_cast<int>(i));
      }
    }
  // Shortens the chains: {0, 0, 1} becomes {0, 0, 0}, and from here on one step leads to the root.
  for (std::size_t i = 0; i < _Pieces.size(); i++) _Groups[i] = rootOf(i);
}

static gp_Vec NormalAt(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace, double iRatio) {
  double low = 0, high = 0;
  const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(iEdge, iFace, low, high);
  // A zero vector stands for a missing normal; in the dot products of a vote it counts nothing.
  if (curve.IsNull()) return {};
  const gp_Pnt2d place = curve->Value(low + iRatio * (high - low));
  gp_Pnt point;
  gp_Vec alongU, alongV;
  // The adaptor takes no account of the face's orientation, so callers apply the sign themselves.
  // With false it doesn't work out the bounds of the face, which aren't needed here.
  BRepAdaptor_Surface(iFace, false).D1(place.X(), place.Y(), point, alongU, alongV);
  const gp_Vec normal = alongU ^ alongV;
  return normal.Magnitude() > gp::Resolution() ? normal.Normalized() : gp_Vec();
}

// An edge with one part on both sides separates nothing.
void SkinSides::CollectVotes() {
  struct Neighbour {
    std::size_t Piece;
    TopoDS_Edge Edge;
  };
  std::vector<std::vector<Neighbour>> neighbours(_Contacts.size());
  // The faces are taken forward, so that the senses of their edges fit the bare surface normal
  // that the vote works with. Slits don't bound the piece and are passed over.
  for (std::size_t i = 0; i < _Pieces.size(); i++)
    for (TopExp_Explorer edge(_Pieces[i].Face.Oriented(TopAbs_FORWARD), TopAbs_EDGE); edge.More(); edge.Next())
      if (const int* const contact = _ContactAt.Seek(edge.Current()); contact && !IsInnerEdge(edge.Current()))
        neighbours[static_cast<std::size_t>(*contact)].push_back({i, TopoDS::Edge(edge.Current())});

  // How clearly the piece lies on the first side of the cutter, seen from this edge; long edges count more.
  const auto vote = [](const SkinPiece& iPiece, const TopoDS_Edge& iEdge, const Contact& iContact) {
    double low = 0, high = 0, sum = 0;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(iEdge, low, high);
    // The three samples aren't averaged: this scales all votes alike and changes neither their
    // signs nor their weights against each other.
    for (const double ratio : {0.25, 0.5, 0.75}) {
      gp_Pnt point;
      gp_Vec tangent;
      curve->D1(low + ratio * (high - low), point, tangent);
      // A forward edge has its face at normal ^ tangent: with the normal along z and the tangent
      // along x the face lies towards y. A reversed edge turns that round.
      const gp_Vec normal = NormalAt(iEdge, iPiece.Face, ratio);
      // With the length of the tangent, so that votes add up like lengths.
      const gp_Vec into = (normal ^ tangent) * SignOf(iEdge);
      // The engine's oriented normals point out of the matter, those that name the sides into it.
      if (iContact.Direction != 0 && tangent.Magnitude() > gp::Resolution())
        sum += (high - low) * into.Dot((normal * -SignOf(iPiece.Face)) ^ tangent.Normalized()) * iContact.Direction;
      // A cutter face counts fully where the piece leaves it at a right angle and not at all where
      // they are tangent. Where several meet at the edge, their votes add up.
      for (const SkinPiece& cutter : iContact.Faces)
        sum += (high - low) * into.Dot(NormalAt(TopoDS::Edge(iEdge.Oriented(TopAbs_FORWARD)), cutter.Face, ratio)) *
               -SignOf(cutter.Face);
    }
    return sum;
  };
  _Votes.assign(_Pieces.size(), 0);
  for (std::size_t contact = 0; contact < _Contacts.size(); contact++)
    for (const Neighbour& neighbour : neighbours[contact]) {
      const std::size_t group = _Groups[neighbour.Piece];
      // Two uses by the same part mean that it goes on beyond the edge. One means that it ends
      // there, be it at another part or at the skin's own border.
      const auto isOfGroup = [&](const Neighbour& iOther) { return _Groups[iOther.Piece] == group; };
      if (std::ranges::count_if(neighbours[contact], isOfGroup) == 1)
        _Votes[group] += vote(_Pieces[neighbour.Piece], neighbour.Edge, _Contacts[contact]);
    }
}

// For a part of the skin that the cutter doesn't reach: the side of the cutter's nearest face.
double SkinSides::VoteFromAfar(const SkinPiece& iPiece) const {
  const ZorSurParam inside = iPiece.Origin->GetInsideParam();
  const ZorMathPoint point = iPiece.Origin->GetSurface()->EvalPoint(inside);
  const ZorBodyPlace nearest = ZorFindNearestOnBody(_Cutter, point);
  const auto* const face = dynamic_cast<const ZorFace*>(nearest.Carrier);
  ZorMathDirection normal;
  if (!face || !face->GetNormal(nearest.SurfaceParam, normal)) return -1;  // nothing is left of a wire that isn't on it
  // This stays when the face stands in no shell of the cutter.
  double side = -1;
  // Positive where the oriented normal points: a point 3 above a face whose normal looks up gives
  // 3 for orientation 1 and -3 for -1. GetSide uses just the sign.
  for (const ZorDomain* shell : _Cutter->GetDomains(2, 2))
    if (const short orientation = shell->GetOrientation(face))
      side = (point - nearest.Point) * normal * static_cast<double>(orientation);
  return side;
}
