// How many chains of sharp edges get their ribbon, and how long it takes: by the rolling ball, and by the B-rep library's fillet.
// Then whole solids with all edges rounded.
//
//   benchmark-fillet PART.stp ...
//
// Radii are 0.2, 1 and 3 % of the diagonal, for whole solids the first. Each work on a whole solid, and all of the library's,
// runs in a process of its own, as it may crash or take long.
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepGProp.hxx>
#include <GProp_GProps.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_MapOfShape.hxx>

#include "Support.h"
#include "Trials.h"
#include "engine/ZorEngineBridge.h"
#include "round/BallStrip.h"
#include "round/SharpChain.h"
#include "round/SolidRounder.h"

// Compares two ways of rounding sharp edges, chain by chain at three radii and then on the whole
// solid. For each distinct solid, main builds a FaceNet, which yields the chains and serves the
// ball. RollAlong times the ball on each chain, TryLibrary the library's fillet on a selection of
// them, and the results gather in one Sum for each radius. Afterwards both get the same list of
// edges, those where a ball of the smallest radius finds a start, and round them in one go.
struct Outcome {
  bool IsGood = false;
  double Time = 0;
};

// Finds a place where the ball touches both sides, then rolls from there. The search is part of
// the time. The chain must have at least one edge.
static Outcome RollAlong(const FaceNet& iNet, const SharpChain& iChain, double iRadius) {
  Outcome outcome;
  BallStrip strip;
  outcome.Time = TimeOf(2, [&] {
    const BallRoller roller(iNet, iRadius, iChain.Sign);
    const std::size_t edges = iChain.Edges.size();
    BallStation start;
    int tries = 0;
    // Begins at the middle of the chain and of the edge, and tries other places only while no
    // start is found. With 8 edges the step is 2, so edges 4, 6, 0 and 2 are tried at ratio 0.5,
    // then again at 0.25 and so on.
    for (const double ratio : {0.5, 0.25, 0.75, 0.1, 0.9})
      for (std::size_t k = 0; k < edges && !start.IsGood() && tries < 40; k += std::max<std::size_t>(1, edges / 4), ++tries)
        start = roller.StartAtEdge(iNet.BordersOf(iChain.Edges[(k + edges / 2) % edges])[0], ratio);
    strip = start.IsGood() ? roller.Roll(start) : BallStrip();
  });
  // A strip with patches still fails if the ball got lost at either end.
  outcome.IsGood = !strip.Patches.empty() && strip.Ends[0] != BallEnd::Lost && strip.Ends[1] != BallEnd::Lost;
  return outcome;
}

// Works on a copy, whose edges have to be looked up from the given ones. A fillet that isn't done
// gives a null shape, which IsSolid turns down.
static TopoDS_Shape FilletByLibrary(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Edge>& iEdges, double iRadius) {
  BRepBuilderAPI_Copy copy(iSolid, false, false);
  BRepFilletAPI_MakeFillet fillet(copy.Shape());
  for (const TopoDS_Edge& edge : iEdges) fillet.Add(iRadius, TopoDS::Edge(copy.ModifiedShape(edge)));
  fillet.Build();
  return fillet.IsDone() ? fillet.Shape() : TopoDS_Shape();
}
// Null goes first, as there would be nothing to explore. A face is required so that an empty
// result can't count as a success. The type of the shape isn't looked at.
static bool IsSolid(const TopoDS_Shape& iShape) {
  return !iShape.IsNull() && TopExp_Explorer(iShape, TopAbs_FACE).More() && BRepCheck_Analyzer(iShape).IsValid();
}
// The result is checked inside the separate process, because only the outcome comes back, and
// outside the timing.
static Outcome TryLibrary(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Edge>& iEdges, double iRadius, int iRuns) {
  return RunApart<Outcome>([&](Outcome& oOutcome) {
    TopoDS_Shape result;
    oOutcome.Time = TimeOf(iRuns, [&] { result = FilletByLibrary(iSolid, iEdges, iRadius); });
    oOutcome.IsGood = IsSolid(result);
  });
}

struct WholeSolid {
  int Edges = 0, Rounded = 0;  // of those that the ball fits
  bool IsValid = false;
  double Time = 0;
};
static WholeSolid RoundAll(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Edge>& iEdges, double iRadius) {
  const auto round = [&](WholeSolid& oOutcome) {
    std::vector<EdgeToRound> asked;
    for (const TopoDS_Edge& edge : iEdges) asked.push_back({edge, iRadius});
    RoundedSolid result;
    oOutcome.Time = TimeOf(1, [&] { result = RoundEdges(iSolid, asked); });
    oOutcome.Edges = int(iEdges.size());
    // Edges that couldn't be rounded are listed in Left: of 12 asked with 2 left, 10 are rounded.
    oOutcome.Rounded = oOutcome.Edges - int(result.Left.size());
    oOutcome.IsValid = IsSolid(result.Shape);
  };
  return RunApart<WholeSolid>(round, 120);
}

// Takes the times by value because nth_element reorders them. Of an even number it returns the
// upper middle one, the third smallest of four; without times it returns 0.
static double Median(std::vector<double> iTimes) {
  if (iTimes.empty()) return 0;
  std::ranges::nth_element(iTimes, iTimes.begin() + iTimes.size() / 2);
  return iTimes[iTimes.size() / 2];
}

int main(int iCount, char** iArguments) {
  struct Sum {
    int Chains = 0, Rolled = 0, Tried = 0, Filleted = 0;
    std::vector<double> Rolling, Filleting;
  } sums[3];
  const double shares[] = {0.002, 0.01, 0.03};
  const int status = MeasureFiles(iCount, iArguments, [&](const char* iName, const TopoDS_Shape& iPart) {
    ZorGeoFactory* const factory = ZorCreateQelContainer();
    TopTools_MapOfShape seen;
    int number = 0;
    for (TopExp_Explorer solids(iPart, TopAbs_SOLID); solids.More(); solids.Next()) {
      // Dropping the placement makes repeated instances of a solid equal, so each is measured once
      // in a file.
      if (!seen.Add(solids.Current().Located({}))) continue;
      // As a body, without closed faces.
      const TopoDS_Shape solid = ZorGetShapeOfBody(ZorCreateBodyFromShape(factory, solids.Current().Located({})));
      Bnd_Box box;
      // Leaves out triangulations and tolerances, which would widen the box and with it the radii
      // derived from its diagonal.
      BRepBndLib::AddOptimal(solid, box, false, false);
      const double diagonal = std::sqrt(box.SquareExtent());
      const FaceNet net(solid, 2e-6 * diagonal);
      const std::vector<SharpChain> chains = FindSharpChains(net);
      for (std::size_t c = 0; c < chains.size(); ++c)
        for (int k = 0; k < 3; ++k) {
          Sum& sum = sums[k];
          const Outcome own = RollAlong(net, chains[c], shares[k] * diagonal);
          ++sum.Chains;
          sum.Rolled += own.IsGood;
          if (own.IsGood) sum.Rolling.push_back(own.Time);
          // Skips only the library's slower trial, after the ball has been counted. Of 200 chains
          // it tries every 20th, so 10; up to 20 chains are all tried. This is why Tried is kept
          // apart from Chains.
          if (chains.size() > 20 && c % (chains.size() / 10) != 0) continue;
          // One edge is enough, as the library extends a fillet along tangent edges by itself.
          const Outcome other = TryLibrary(solid, {net.GetEdge(chains[c].Edges[0])}, shares[k] * diagonal, 2);
          ++sum.Tried;
          sum.Filleted += other.IsGood;
          if (other.IsGood) sum.Filleting.push_back(other.Time);
        }
      std::vector<TopoDS_Edge> fitting;
      const double radius = shares[0] * diagonal;
      for (const SharpChain& chain : chains)
        for (const int edge : chain.Edges)
          if (BallRoller(net, radius, chain.Sign).StartAtEdge(net.BordersOf(edge)[0], 0.5).IsGood())
            fitting.push_back(net.GetEdge(edge));
      // Both get the same edges and radius, so the two results on the line below can be compared.
      const WholeSolid own = RoundAll(solid, fitting, radius);
      const Outcome other = TryLibrary(solid, fitting, radius, 1);
      std::printf("%s, solid %d: %d of %zu edges rounded, %s, %.0f ms; B-rep library %s, %.0f ms\n", iName, ++number, own.Rounded,
                  fitting.size(), own.IsValid ? "valid" : "invalid", own.Time, other.IsGood ? "all" : "none", other.Time);
      std::fflush(stdout);
    }
    ZorCloseQelContainer(factory);
  });
  // Shows medians over the successful runs only, so failures lower the counts but don't distort
  // the times.
  for (int k = 0; k < 3; ++k)
    std::printf("radius %.1f %%: ball %d of %d chains, %.3f ms each; B-rep library %d of %d, %.3f ms\n", 100 * shares[k],
                sums[k].Rolled, sums[k].Chains, Median(sums[k].Rolling), sums[k].Filleted, sums[k].Tried,
                Median(sums[k].Filleting));
  return status;
}
