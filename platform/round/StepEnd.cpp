/*
 * Ends two strips where their balls meet at a step, and fills the step with faces that join them.
 * EndWays moves both strip ends to the balls of _Step.End and gives them one common corner; Close
 * then builds the faces from the section edges at these tips, so EndWays comes first where the
 * step has an end. If either fails, both strips are refused. Solid and step are held by reference
 * and must outlive the maker.
 */
#include <BRep_Builder.hxx>
#include <algorithm>
#include <set>

#include "round/ChainStrips.h"
#include "round/EndMaker.h"
#include "round/LowSteps.h"

namespace {

// Both strips end where their balls touch the wall at one point, and each other. What lies between them and the vertex, or all of
// the step, gets faces of its own.
class StepEnd : public EndMaker {
 public:
  StepEnd(const SharpSolid& iSolid, const ChainStep& iStep, const std::vector<TipRef>& iStrips)
      : _Solid(iSolid), _Step(iStep), _Strips(iStrips) {}
  bool EndWays() override;
  bool Close(StripCluster& ioCluster) override;

 private:
  bool Fill(StripCluster& ioCluster) const;

  const SharpSolid& _Solid;
  const ChainStep& _Step;
  const std::vector<TipRef> _Strips;  // the convex one first
};

bool StepEnd::EndWays() {
  const auto fail = [&] {
    for (const TipRef& strip : _Strips) strip.Refuse();
    return false;
  };
  // One vertex for both strips, since MakeStepFaces finds the place between the sections by the
  // vertex they share.
  TopoDS_Vertex between;
  BRep_Builder().MakeVertex(between, gp_Pnt(_Step.End->Between.XYZ()), 1e-7);
  for (const int which : {0, 1}) {
    StripChain& chain = *_Strips[which].Chain;
    std::optional<StripPlace> place = PlaceOf(chain, _Step.End->Centres[which]);
    if (!place) return fail();
    const BallStation station = place->Station = BallAtStep(_Solid, _Step, which, place->Station);
    if (!station.IsGood() || !EndStripAt(chain, _Strips[which].End, *place)) return fail();
    // The contact nearer to the common point gets the shared vertex: at distances of 0 and 3 that
    // is corner 0.
    const bool isFirst =
        (station.Point[0] - _Step.End->Between).Magnitude() < (station.Point[1] - _Step.End->Between).Magnitude();
    _Strips[which].Tip().End.Corners[isFirst ? 0 : 1] = between;
  }
  return true;
}

bool StepEnd::Fill(StripCluster& ioCluster) const {
  TopoDS_Edge sections[2];
  for (const int which : {0, 1})
    if (_Step.End) sections[which] = _Strips[which].Tip().End.Edge;
  const StepFaces faces = MakeStepFaces(_Solid.Net(), _Step.Shape, _Step.End ? &*_Step.End : nullptr, sections);
  // Returns before anything is added, so a failed fill leaves the cluster as it was.
  if (faces.Faces[0].empty()) return false;
  double length = 0;
  for (const int which : {0, 1}) {
    std::set<int> walls, floors;
    for (const StepEdge& edge : _Step.Shape.Rims[which]) {
      walls.insert(edge.Wall);
      floors.insert(edge.Floor);
      if (_Step.End) break;
    }
    std::vector<TopoDS_Shape> supports, tracked;
    for (const int face : floors) tracked.push_back(_Solid.Net().GetFace(face).Face);
    supports = tracked;
    for (const int face : walls) supports.push_back(_Solid.Net().GetFace(face).Face);
    for (const TopoDS_Face& face : faces.Faces[which]) {
      ioCluster.Faces.push_back(face);
      ioCluster.New.push_back({face, supports});
    }
    for (const TopoDS_Edge& track : faces.Tracks[which]) ioCluster.New.push_back({track, tracked, 1});
    length += _Solid.LengthOf(_Strips[which].Chain->Of);
  }
  for (std::size_t i = 0; i < faces.Ends.size(); ++i) {
    // Ends come in pairs, the start's cap first. With caps 7 and 9 edges 0 and 1 lie on face 7,
    // edges 2 and 3 on face 9; with caps -1 and 9 edges 0 and 1 lie on face 9.
    const int cap = _Step.Shape.Caps[_Step.Shape.Caps[0] >= 0 && i < 2 ? 0 : 1];
    ioCluster.New.push_back({faces.Ends[i], {_Solid.Net().GetFace(cap).Face}});
  }
  const double size = _Step.Shape.Radii[0] + _Step.Shape.Radii[1];
  // For radii 1 and 2 and chains of 20 in all this adds 0.1 * 20 * 9 = 18.
  ioCluster.Slack += 0.1 * length * size * size;  // both balls nearly make up for each other
  return true;
}

bool StepEnd::Close(StripCluster& ioCluster) {
  if (Fill(ioCluster)) return true;
  for (const TipRef& strip : _Strips) strip.Refuse();
  return false;
}

}  // namespace

EndMakerPtr EndAtStep(const SharpSolid& iSolid, const ChainStep& iStep, const std::vector<TipRef>& iStrips) {
  return std::make_unique<StepEnd>(iSolid, iStep, iStrips);
}
