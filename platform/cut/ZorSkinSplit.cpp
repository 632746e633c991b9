#include "cut/ZorSkinSplit.h"

#include <BOPTools_AlgoTools.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_BuilderAlgo.hxx>
#include <BRepGProp.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GProp_GProps.hxx>
#include <IntTools_Context.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_DataMapOfShapeInteger.hxx>
#include <TopTools_DataMapOfShapeShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Iterator.hxx>
#include <numeric>

#include "cut/EngineWays.h"
#include "engine/ZorEngineAccess.h"
#include "search/ZorBodySearch.h"
#include "system/ZorNamedErrors.h"

namespace {

// A face as it stands in its skin: the engine's orientation.
struct Piece {
  TopoDS_Face Face;
  const ZorFace* Origin;
};

// Where the cutter touches an edge of the pieces: with which of its faces or along which of its edges.
struct Contact {
  std::vector<Piece> Faces;
  int Direction = 0;  // of a cutting wire along the edge's shape
};

int SignOf(const TopoDS_Shape& iShape) { return iShape.Orientation() == TopAbs_REVERSED ? -1 : 1; }
// Stands in a face without bounding it.
bool IsInside(const TopoDS_Shape& iEdge) {
  return iEdge.Orientation() == TopAbs_INTERNAL || iEdge.Orientation() == TopAbs_EXTERNAL;
}

// Skin and cutter are cut by each other at once, so that they share their common edges. Pieces that hang together without passing
// such an edge lie on one side. Which one, the edges at their border tell.
class SkinSplitter {
 public:
  SkinSplitter(const ZorBody* iSkin, const ZorBody* iCutter, const EngineWay& iWay)
      : _Cutter(iCutter), _Context(new IntTools_Context) {
    TopTools_ListOfShape arguments;
    arguments.Append(ShapeOf(iWay.IsExchanged ? iCutter : iSkin));
    arguments.Append(ShapeOf(iWay.IsExchanged ? iSkin : iCutter));
    _Fuse.SetArguments(arguments);
    _Fuse.SetFuzzyValue(iWay.Fuzzy);
    _Fuse.SetNonDestructive(true);
    _Fuse.Build();
    if (_Fuse.HasErrors()) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllTopo);
    TopExp::MapShapes(_Fuse.Shape(), _Present);
    _Pieces = CollectPieces(iSkin);
    CheckAreas(iSkin);
    if (iCutter->GetDimension() == 1)
      AddWireContacts();
    else
      AddSkinContacts();
    GroupPieces();
  }

  ShapeHistory GetHistory() {
    ShapeHistory history = HistoryOf(_Fuse);
    history.Modified = [this, modified = history.Modified](const TopoDS_Shape& iOld, TopTools_ListOfShape& oImages) {
      TopTools_ListOfShape images;
      modified(iOld, images);
      for (const TopoDS_Shape& image : images) oImages.Append(_Healed.IsBound(image) ? _Healed.Find(image) : image);
    };
    return history;
  }

  // The pieces on one side, null when the cutter touches none.
  TopoDS_Shape Select(bool iFirstSide) {
    const std::vector<double> votes = CollectVotes();
    if (std::ranges::all_of(votes, [](double iVote) { return iVote == 0; })) return {};
    BRep_Builder builder;
    TopoDS_Compound kept;
    builder.MakeCompound(kept);
    for (std::size_t i = 0; i < _Pieces.size(); i++) {
      double vote = votes[_Groups[i]];
      if (vote == 0) vote = VoteFromAfar(_Pieces[_Groups[i]]);
      if ((vote > 0) == iFirstSide) builder.Add(kept, Heal(_Pieces[i].Face));
    }
    return kept;
  }

 private:
  template <class Visit>
  void VisitImages(const TopoDS_Shape& iShape, const Visit& iVisit) {
    if (_Present.Contains(iShape)) return iVisit(iShape);
    for (const TopoDS_Shape& image : _Fuse.Modified(iShape)) iVisit(image);
  }

  // Of a body's shells, with the engine's orientation.
  std::vector<Piece> CollectPieces(const ZorBody* iBody) {
    std::vector<Piece> pieces;
    for (const ZorDomain* shell : iBody->GetDomains(2, 2))
      for (const ZorDomain::Entry& entry : shell->GetEntries()) {
        const auto* const face = static_cast<const ZorFace*>(entry.Cell.Get());
        short onSurface = 1;
        face->GetSurface(&onSurface);
        const TopoDS_Shape& shape = ShapeOf(face);
        VisitImages(shape, [&](const TopoDS_Shape& iImage) {
          // Where both bodies have one face in common, its surface may be the other's.
          const bool isTurned =
              !iImage.IsSame(shape) && BOPTools_AlgoTools::IsSplitToReverse(iImage.Oriented(TopAbs_FORWARD), shape, _Context);
          const bool isForward = (entry.Orientation * onSurface == -1) != isTurned;
          pieces.push_back({TopoDS::Face(iImage.Oriented(isForward ? TopAbs_FORWARD : TopAbs_REVERSED)), face});
        });
      }
    return pieces;
  }

  // The pieces of a face are as large as the face, but for what lies within its edges' tolerance.
  void CheckAreas(const ZorBody* iSkin) const {
    const auto areaOf = [](const TopoDS_Shape& face) {
      GProp_GProps properties;
      BRepGProp::SurfaceProperties(face, properties);
      return std::abs(properties.Mass());
    };
    for (const ZorFace* face : iSkin->GetCells<ZorFace>()) {
      const TopoDS_Shape& shape = ShapeOf(face);
      if (_Present.Contains(shape)) continue;
      const double area = areaOf(shape);
      double pieces = 0;
      for (const Piece& piece : _Pieces)
        if (piece.Origin == face) pieces += areaOf(piece.Face);
      GProp_GProps border;
      BRepGProp::LinearProperties(shape, border);
      if (std::abs(pieces - area) > 0.01 * area + border.Mass() * BRep_Tool::MaxTolerance(shape, TopAbs_EDGE))
        ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllTopo);
    }
  }

  Contact& ContactAt(const TopoDS_Shape& iEdge) {
    if (!_ContactAt.IsBound(iEdge)) {
      _ContactAt.Bind(iEdge, static_cast<int>(_Contacts.size()));
      _Contacts.emplace_back();
    }
    return _Contacts[static_cast<std::size_t>(_ContactAt.Find(iEdge))];
  }

  void AddSkinContacts() {
    for (const Piece& piece : CollectPieces(_Cutter))
      for (TopExp_Explorer edge(piece.Face, TopAbs_EDGE); edge.More(); edge.Next())
        if (!BRep_Tool::Degenerated(TopoDS::Edge(edge.Current()))) ContactAt(edge.Current()).Faces.push_back(piece);
  }
  void AddWireContacts() {
    for (const ZorDomain* wire : _Cutter->GetDomains(1, 1))
      for (const ZorDomain::Entry& entry : wire->GetEntries()) {
        const auto* const edge = static_cast<const ZorEdge*>(entry.Cell.Get());
        short onCurve = 1;
        edge->GetEdgeCurve(&onCurve);
        const TopoDS_Shape& shape = ShapeOf(edge);
        VisitImages(shape, [&](const TopoDS_Shape& iImage) {
          const bool isTurned =
              !iImage.IsSame(shape) && BOPTools_AlgoTools::IsSplitToReverse(iImage.Oriented(TopAbs_FORWARD), shape, _Context);
          ContactAt(iImage).Direction = entry.Orientation * onCurve * (isTurned ? -1 : 1);
        });
      }
  }

  // Groups are named after their first piece.
  void GroupPieces() {
    _Groups.resize(_Pieces.size());
    std::iota(_Groups.begin(), _Groups.end(), std::size_t{0});
    const auto rootOf = [&](std::size_t iPiece) {
      while (_Groups[iPiece] != iPiece) iPiece = _Groups[iPiece];
      return iPiece;
    };
    TopTools_DataMapOfShapeInteger firstPieces;
    for (std::size_t i = 0; i < _Pieces.size(); i++)
      for (TopExp_Explorer edge(_Pieces[i].Face, TopAbs_EDGE); edge.More(); edge.Next()) {
        if (_ContactAt.IsBound(edge.Current())) continue;
        if (const int* const first = firstPieces.Seek(edge.Current())) {
          const std::size_t own = rootOf(i), other = rootOf(static_cast<std::size_t>(*first));
          _Groups[std::max(own, other)] = std::min(own, other);
        } else {
          firstPieces.Bind(edge.Current(), static_cast<int>(i));
        }
      }
    for (std::size_t i = 0; i < _Pieces.size(); i++) _Groups[i] = rootOf(i);
  }

  // Where the cutter ends inside a face it leaves a slit, which bounds nothing.
  TopoDS_Shape Heal(const TopoDS_Face& iPiece) {
    bool hasSlit = false;
    for (TopExp_Explorer edge(iPiece, TopAbs_EDGE); edge.More(); edge.Next()) hasSlit |= IsInside(edge.Current());
    if (!hasSlit) return iPiece;
    BRep_Builder builder;
    TopoDS_Shape healed = iPiece.Oriented(TopAbs_FORWARD).EmptyCopied();
    for (TopoDS_Iterator wire(iPiece.Oriented(TopAbs_FORWARD)); wire.More(); wire.Next()) {
      TopoDS_Shape border = wire.Value().EmptyCopied();
      for (TopoDS_Iterator edge(wire.Value(), false); edge.More(); edge.Next())
        if (!IsInside(edge.Value())) builder.Add(border, edge.Value());
      if (border.NbChildren() > 0) builder.Add(healed, border);
    }
    _Healed.Bind(iPiece, healed);
    return healed.Oriented(iPiece.Orientation());
  }

  // For each group, positive on the first side. An edge with one group on both sides separates nothing.
  std::vector<double> CollectVotes() const {
    struct Neighbour {
      std::size_t Piece;
      TopoDS_Edge Edge;
    };
    std::vector<std::vector<Neighbour>> neighbours(_Contacts.size());
    for (std::size_t i = 0; i < _Pieces.size(); i++)
      for (TopExp_Explorer edge(_Pieces[i].Face.Oriented(TopAbs_FORWARD), TopAbs_EDGE); edge.More(); edge.Next())
        if (const int* const contact = _ContactAt.Seek(edge.Current()); contact && !IsInside(edge.Current()))
          neighbours[static_cast<std::size_t>(*contact)].push_back({i, TopoDS::Edge(edge.Current())});
    std::vector<double> votes(_Pieces.size(), 0);
    for (std::size_t contact = 0; contact < _Contacts.size(); contact++)
      for (const Neighbour& neighbour : neighbours[contact]) {
        const std::size_t group = _Groups[neighbour.Piece];
        const auto isOfGroup = [&](const Neighbour& iOther) { return _Groups[iOther.Piece] == group; };
        if (std::ranges::count_if(neighbours[contact], isOfGroup) == 1)
          votes[group] += Vote(_Pieces[neighbour.Piece], neighbour.Edge, _Contacts[contact]);
      }
    return votes;
  }

  static gp_Vec NormalAt(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace, double iRatio) {
    double low = 0, high = 0;
    const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(iEdge, iFace, low, high);
    if (curve.IsNull()) return {};
    const gp_Pnt2d place = curve->Value(low + iRatio * (high - low));
    gp_Pnt point;
    gp_Vec alongU, alongV;
    BRepAdaptor_Surface(iFace, false).D1(place.X(), place.Y(), point, alongU, alongV);
    const gp_Vec normal = alongU ^ alongV;
    return normal.Magnitude() > gp::Resolution() ? normal.Normalized() : gp_Vec();
  }

  // How clearly the piece lies on the first side of the cutter, seen from this edge; long edges count more.
  static double Vote(const Piece& iPiece, const TopoDS_Edge& iEdge, const Contact& iContact) {
    double low = 0, high = 0, vote = 0;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(iEdge, low, high);
    for (const double ratio : {0.25, 0.5, 0.75}) {
      gp_Pnt point;
      gp_Vec tangent;
      curve->D1(low + ratio * (high - low), point, tangent);
      const gp_Vec normal = NormalAt(iEdge, iPiece.Face, ratio);
      const gp_Vec into =
          (normal ^ tangent) * SignOf(iEdge);  // with the length of the tangent, so that votes add up like lengths
      // The engine's oriented normals point out of the matter, those that name the sides into it.
      if (iContact.Direction != 0 && tangent.Magnitude() > gp::Resolution())
        vote += (high - low) * into.Dot((normal * -SignOf(iPiece.Face)) ^ tangent.Normalized()) * iContact.Direction;
      for (const Piece& cutter : iContact.Faces)
        vote += (high - low) * into.Dot(NormalAt(TopoDS::Edge(iEdge.Oriented(TopAbs_FORWARD)), cutter.Face, ratio)) *
                -SignOf(cutter.Face);
    }
    return vote;
  }

  // For a part of the skin that the cutter doesn't reach: the side of the cutter's nearest face.
  double VoteFromAfar(const Piece& iPiece) const {
    const ZorSurParam inside = iPiece.Origin->GetInsideParam();
    const ZorMathPoint point = iPiece.Origin->GetSurface()->EvalPoint(inside);
    const ZorBodyPlace nearest = ZorFindNearestOnBody(_Cutter, point);
    const auto* const face = dynamic_cast<const ZorFace*>(nearest.Carrier);
    ZorMathDirection normal;
    if (!face || !face->GetNormal(nearest.SurfaceParam, normal)) return -1;  // nothing is left of a wire that isn't on it
    double side = -1;
    for (const ZorDomain* shell : _Cutter->GetDomains(2, 2))
      if (const short orientation = shell->GetOrientation(face))
        side = (point - nearest.Point) * normal * static_cast<double>(orientation);
    return side;
  }

  const ZorBody* _Cutter;
  Handle(IntTools_Context) _Context;
  BRepAlgoAPI_BuilderAlgo _Fuse;
  TopTools_IndexedMapOfShape _Present;
  std::vector<Piece> _Pieces;
  std::vector<std::size_t> _Groups;
  std::vector<Contact> _Contacts;
  TopTools_DataMapOfShapeInteger _ContactAt;
  TopTools_DataMapOfShapeShape _Healed;  // faces that lost their slits
};

}  // namespace

ZorBody* ZorSplitSkin(ZorBody* iSkin, ZorBody* iCutter, bool iKeepsFirstSide, const ZorTopData& iTopData) {
  return TryEngineWays(iSkin->GetFactory()->GetResolution(), [&](const EngineWay& way) {
    ZorBody* result = nullptr;
    CallEngine("split of a skin", [&] {
      SkinSplitter splitter(iSkin, iCutter, way);
      const TopoDS_Shape kept = splitter.Select(iKeepsFirstSide);
      if (kept.IsNull() || kept.NbChildren() == 0) return;
      ShapeHistory history = splitter.GetHistory();
      history.Tools = {iCutter};
      ResultExpectation expectation;
      expectation.Dimension = 2;
      result = ImportResult(iSkin->GetFactory(), kept, {iSkin}, history, expectation, iTopData.GetJournal());
    });
    return result;
  });
}
