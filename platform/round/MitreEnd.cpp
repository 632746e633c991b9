/*
 * Ends two strips on each other along a common mitre line. EndSurfaces finds where they cross,
 * computes the line, and gives both tips its places and the same two corner vertices. Until all of
 * that has succeeded no tip is written; a failure refuses both strips instead.
 */
#include <BRep_Builder.hxx>

#include "round/ChainStrips.h"
#include "round/EndMaker.h"

namespace {

class MitreEnd : public EndMaker {
 public:
  MitreEnd(const SharpSolid& iSolid, int iVertex, const std::vector<TipRef>& iStrips)
      : _Solid(iSolid), _Vertex(iVertex), _Strips(iStrips) {}
  // Two strips on one face that end on each other.
  bool EndSurfaces(StripCluster&) override {
    StripChain* const chains[2] = {_Strips[0].Chain, _Strips[1].Chain};
    const double radius = chains[0]->Radius;
    const auto fail = [&] {
      for (const TipRef& strip : _Strips) strip.Refuse();
      return false;
    };
    if (chains[0] == chains[1]) return fail();
    StripSpot at[2];
    int walls[2];
    if (!FindCrossing(_Solid, {_Strips[0], _Strips[1]}, _Vertex, at, walls)) return fail();
    MitreSide sides[2] = {SideAt(*chains[0], at[0], walls[0]), SideAt(*chains[1], at[1], walls[1])};
    if (!FindMitre(sides[0], sides[1], radius)) return fail();
    TopoDS_Vertex corners[2];
    // Corners are computed on the first strip's surface alone and shared, so that both strips end
    // at identical vertices.
    const StripEnd::Place ends[2] = {sides[0].Places.front(), sides[0].Places.back()};
    for (int i = 0; i < 2; ++i) {
      const gp_Pnt2d place = sides[0].Patch->PlaceAt(ends[i].Across, ends[i].Length);
      BRep_Builder().MakeVertex(corners[i], sides[0].Patch->Surface->Value(place.X(), place.Y()), 1e-7);
    }
    for (int k = 0; k < 2; ++k) {
      StripEnd& end = _Strips[k].Tip().End;
      end.Places = sides[k].Places;
      // The line starts at the wall that walls[k] names. That index may differ between the strips,
      // while the corners stay the same.
      end.Corners[walls[k]] = corners[0];
      end.Corners[1 - walls[k]] = corners[1];
    }
    // Comes last, since the patches found by the crossing are used until here.
    for (int k = 0; k < 2; ++k) DropBeyond(*chains[k], _Strips[k].End, at[k].Patch);
    return true;
  }

 private:
  // Held by reference, so the solid has to outlive the maker; the strips are copied.
  const SharpSolid& _Solid;
  const int _Vertex;
  const std::vector<TipRef> _Strips;
};

}  // namespace

EndMakerPtr EndAtMitre(const SharpSolid& iSolid, int iVertex, const std::vector<TipRef>& iStrips) {
  return std::make_unique<MitreEnd>(iSolid, iVertex, iStrips);
}
