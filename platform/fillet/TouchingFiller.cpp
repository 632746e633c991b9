/*
 * Keeps pairs of faces that merely touch along shared edges out of the engine's face-to-face
 * intersection. PerformFF replaces the filler's pair iterator by one without these pairs, runs the
 * inherited step on the rest, and then enters the pairs left out with their indices alone.
 * OnlyTouch makes the choice from the shared edges and the interferences found so far.
 */
#include "fillet/TouchingFiller.h"

#include <BOPDS_DS.hxx>
#include <BOPDS_Iterator.hxx>
#include <BOPDS_Tools.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>

#include "fillet/DraftStrip.h"

namespace {

// The same pairs of faces, but for some.
class SomeFaces : public BOPDS_Iterator {
 public:
  template <class IsLeft>
  SomeFaces(const BOPDS_Iterator& iAll, const IsLeft& iIsLeft) : BOPDS_Iterator(iAll) {
    BOPDS_VectorOfPair& pairs = myLists(BOPDS_Tools::TypeToInteger(TopAbs_FACE, TopAbs_FACE));
    BOPDS_VectorOfPair kept;
    for (const BOPDS_Pair& pair : pairs) {
      int face, other;
      pair.Indices(face, other);
      (iIsLeft(face, other) ? Left : kept).Append(pair);
    }
    pairs = kept;
  }
  BOPDS_VectorOfPair Left;
};

}  // namespace

void TouchingFiller::PerformFF(const Message_ProgressRange& iRange) {
  SomeFaces* const some = new SomeFaces(*myIterator, [this](int iFace, int iOther) { return OnlyTouch(iFace, iOther); });
  // Deleted only now, since the new iterator was copied from it.
  delete myIterator;  // the filler owns it
  myIterator = some;
  BOPDS_VectorOfInterfFF& found = myDS->InterfFF();
  if (!some->Left.IsEmpty()) found.SetIncrement(some->Left.Length());  // without one it can't grow
  BOPAlgo_PaveFiller::PerformFF(iRange);
  for (const BOPDS_Pair& pair : some->Left) {
    int face, other;
    pair.Indices(face, other);
    found.Appended().SetIndices(face, other);
  }
}

// Another line between them would end on the border of one, and borders are intersected by now.
bool TouchingFiller::OnlyTouch(int iFace, int iOther) const {
  const TopoDS_Face &face = TopoDS::Face(myDS->Shape(iFace)), &other = TopoDS::Face(myDS->Shape(iOther));
  // The map ignores orientation, which matters as two faces usually run through their common edge
  // in opposite directions.
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(other, TopAbs_EDGE, edges);
  bool isTouching = false;
  for (TopExp_Explorer each(face, TopAbs_EDGE); each.More(); each.Next()) {
    if (!edges.Contains(each.Current())) continue;
    const TopoDS_Edge& edge = TopoDS::Edge(each.Current());
    // The cross product of the normals also vanishes if they are opposite, so a face folded back
    // onto the other passes too. One sharp or unreadable place on one shared edge sends the pair
    // to the normal intersection.
    for (const double ratio : {0.1, 0.5, 0.9}) {
      const auto border = BorderAt(edge, face, ratio), beyond = BorderAt(edge, other, ratio);
      if (!border || !beyond || (border->Normal ^ beyond->Normal).Magnitude() > SmoothCorner) return false;
    }
    isTouching = true;
  }
  // Any further contact, of a face with parts of the other or among their parts, may mean a real
  // intersection.
  return isTouching && !myDS->HasInterfShapeSubShapes(iFace, iOther) && !myDS->HasInterfShapeSubShapes(iOther, iFace) &&
         !myDS->HasInterfSubShapes(iFace, iOther);
}
