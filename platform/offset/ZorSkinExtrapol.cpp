/*
 * Grows a skin over chosen border edges and gives the result as a new body. Append gathers pairs
 * of edge and length, and RunOperator checks them, lets Spread add smooth neighbours, and hands
 * all to Grow, which asks the engine for the new shape. Where that fails and a partial result is
 * allowed, GrowInPart looks for a set of edges that does grow. What was left out or refused ends
 * in the tricky edges. MoveToFactory then copies the body if another factory is to hold it, and
 * GetResult prefers that copy.
 */
#include "offset/ZorSkinExtrapol.h"

#include <TopTools_DataMapOfShapeReal.hxx>

#include "engine/ZorEngineAccess.h"
#include "offset/OffsetBody.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorCloneManager.h"
#include "topology/ZorTopTools.h"

ZorSkinExtrapol::~ZorSkinExtrapol() = default;

// Null edges are skipped here, while lengths and edges are checked when the operator runs. An edge
// given twice with different lengths grows by the later one, since Grow binds the lengths in this
// order.
void ZorSkinExtrapol::Append(const ZorListPtr<ZorEdge>& iEdges, double iLength) {
  for (ZorEdge* edge : iEdges)
    if (edge) _Growths.push_back({edge, iLength});
}

int ZorSkinExtrapol::RunOperator() {
  ZorTopCheckType::IsBodyOneDimensionValid(_Skin, 2, 2, 0);
  const ZorBodyTable& table = _Skin->GetTable();
  for (const Growth& growth : _Growths) {
    // The edge must belong to the skin and bound exactly one face. Spread and IsBlamed rely on
    // this, as they use the index without a test. The negated comparison also refuses a length
    // that isn't a number.
    const int edge = table.IndexOf(growth.Edge);
    if (edge < 0 || table.FacesOf(edge).size() != 1) ZorRaise(ZorErrors::TopOpInInvalidOperator);
    if (!(growth.Length > 0)) ZorRaise(ZorErrors::TopOpInTooSmallLength);
  }
  if (_Propagates) Spread();
  _TrickyEdges = {};
  if (_Growths.empty()) {
    SetResult(MoveToFactory(_Skin));
    return 0;
  }
  CallEngine("extension of a skin", [&] {
    MovedFacesResult grown = Grow(_Growths);
    if (grown.Shape.IsNull() && _MayBePartial) grown = GrowInPart(grown);
    if (grown.Shape.IsNull()) {
      // The edges are noted before the error is raised, so that the caller can still ask for them
      // afterwards.
      for (const Growth& growth : _Growths)
        if (IsBlamed(growth, grown)) _TrickyEdges.Append(growth.Edge);
      ZorRaise(ZorErrors::TopOpInInvalidOperator);
    }
    // Sorts the images of a cell by kind: an edge that became an edge goes into the first list, an
    // edge that gave a face into the second.
    const auto imagesOf = [&](bool iIsSameKind) {
      return [&grown, iIsSameKind](const TopoDS_Shape& iOld, TopTools_ListOfShape& oImages) {
        if (const TopTools_ListOfShape* const images = grown.Images.Seek(iOld))
          for (const TopoDS_Shape& image : *images)
            if ((image.ShapeType() == iOld.ShapeType()) == iIsSameKind) oImages.Append(image);
      };
    };
    ResultExpectation expectation;
    expectation.Dimension = 2;
    SetResult(MoveToFactory(
        ImportResult(GetFactory(), grown.Shape, {_Skin}, {imagesOf(true), imagesOf(false)}, expectation, GetJournal())));
  });
  return 0;
}

// A copy, when the result shall live elsewhere.
ZorBody* ZorSkinExtrapol::MoveToFactory(ZorBody* iResult) {
  _MovedResult = nullptr;
  if (!_WorkFactory || _WorkFactory == GetFactory()) return iResult;
  // Holds the body that is only a step on the way to the copy. When nothing grew, that body is the
  // input skin, which isn't this operator's to hold, hence the null.
  const ZorTemporary<ZorBody> own(iResult == _Skin ? nullptr : iResult);
  ZorCloneManager copies(_WorkFactory);
  copies.Add(iResult);
  copies.Run();
  if (GetJournal()) copies.WriteReport(GetJournal(), ZorQelJournal::Modification);
  return _MovedResult = static_cast<ZorBody*>(copies.ReadImage(iResult));
}

ZorBody* ZorSkinExtrapol::GetResult(ZorQelJournalList* iJournal) {
  // The given journal isn't used for a moved result: MoveToFactory has already written the copies
  // to the operator's own.
  if (_MovedResult.HasBeenThere()) return _MovedResult;
  return ZorTopOperator::GetResult(iJournal);
}

// To border edges that go on in the same direction.
void ZorSkinExtrapol::Spread() {
  const ZorBodyTable& table = _Skin->GetTable();
  for (std::size_t i = 0; i < _Growths.size(); i++) {
    // A copy, because push_back below may move the vector's contents. The list is also the queue:
    // with A chosen at 5 and B and C going on smoothly, A adds B, then B adds C, all at 5. Edges
    // already listed are skipped, so a closed border ends the loop and a chosen edge keeps its own
    // length.
    const Growth growth = _Growths[i];
    for (const ZorVertex* vertex : {growth.Edge->GetStartVertex(), growth.Edge->GetEndVertex()})
      for (const int number : table.EdgesOf(table.IndexOf(vertex))) {
        ZorEdge* const next = table.Edges()[number];
        if (table.FacesOf(number).size() == 1 && std::ranges::find(_Growths, next, &Growth::Edge) == _Growths.end() &&
            TopologicalBasic::CheckTangencyContinuity(growth.Edge, next, vertex) == 2)
          _Growths.push_back({next, growth.Length});
      }
  }
}

// First so that the faces keep their parameters; where that fails, with the surfaces that splines stand for.
MovedFacesResult ZorSkinExtrapol::Grow(const std::vector<Growth>& iGrowths) const {
  // Faces move by 0 and just the listed edges by their length. When both attempts fail, the caller
  // gets the refused faces of the second.
  TopTools_DataMapOfShapeReal lengths;
  for (const Growth& growth : iGrowths) lengths.Bind(ShapeOf(growth.Edge), growth.Length);
  FaceMoves moves{[](const TopoDS_Face&) { return 0.; },
                  [&](const TopoDS_Edge& iEdge) {
                    const double* const length = lengths.Seek(iEdge);
                    return length ? *length : 0.;
                  },
                  GetFactory()->GetResolution() / 100};
  MovedFacesResult grown;
  for (const bool keepsParameters : {true, false}) {
    moves.KeepsParameters = keepsParameters;
    grown = MoveFaces(ShapeOf(_Skin), moves);
    JudgeGrowth(ShapeOf(_Skin), grown);
    if (!grown.Shape.IsNull()) break;
  }
  return grown;
}

// Whether the edge bounds a face that refused, or none did by itself.
bool ZorSkinExtrapol::IsBlamed(const Growth& iGrowth, const MovedFacesResult& iFailed) const {
  const ZorBodyTable& table = _Skin->GetTable();
  const TopoDS_Shape& face = ShapeOf(table.Faces()[table.FacesOf(table.IndexOf(iGrowth.Edge)).front().Face]);
  return iFailed.Refused.empty() ||
         std::ranges::any_of(iFailed.Refused, [&](const TopoDS_Face& iOther) { return iOther.IsSame(face); });
}

// Without the edges of faces that refuse. Where that leaves none, the edges grow one after the other, as long as it goes.
MovedFacesResult ZorSkinExtrapol::GrowInPart(const MovedFacesResult& iFailed) {
  // Each round drops at least one edge, so the loop ends. It also stops when no kept edge lies on
  // a refused face; when no face was named, all edges are blamed and the search below takes over.
  std::vector<Growth> kept = _Growths;
  MovedFacesResult grown = iFailed;
  while (grown.Shape.IsNull() && std::erase_if(kept, [&](const Growth& iGrowth) { return IsBlamed(iGrowth, grown); }) > 0 &&
         !kept.empty())
    grown = Grow(kept);
  if (grown.Shape.IsNull()) {
    kept.clear();
    // An edge stays if it grows together with those kept before it, so the order of Append
    // matters. Three edges cost three calls of Grow.
    for (const Growth& growth : _Growths) {
      kept.push_back(growth);
      if (MovedFacesResult more = Grow(kept); !more.Shape.IsNull())
        grown = more;
      else
        kept.pop_back();
    }
  }
  if (!grown.Shape.IsNull())
    for (const Growth& growth : _Growths)
      if (std::ranges::find(kept, growth.Edge, &Growth::Edge) == kept.end()) _TrickyEdges.Append(growth.Edge);
  return grown;
}

// The factory is just tested for null; the operator works in the skin's own until DefineFactory
// names another.
ZorSkinExtrapol* ZorCreateSkinExtrapol(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin) {
  return iFactory && iSkin ? new ZorSkinExtrapol(iSkin, iTopData) : nullptr;
}
