// How many chains of sharp edges get their ribbon, and how long it takes: by the rolling ball, and by the B-rep library's fillet.
//
//   benchmark-fillet PART.stp ...
//
// Radii are 0.2, 1 and 3 % of the diagonal. The library's fillet runs in a process of its own, as it may crash.
#include <sys/wait.h>
#include <unistd.h>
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
#include "engine/ZorEngineBridge.h"
#include "fillet/BallStrip.h"
#include "fillet/SharpChain.h"

struct Outcome {
  bool IsGood = false;
  double Time = 0;
};

static Outcome RollAlong(const FaceNet& iNet, const SharpChain& iChain, double iRadius) {
  Outcome outcome;
  BallStrip strip;
  outcome.Time = TimeOf(2, [&] {
    const BallRoller roller(iNet, iRadius, iChain.Sign);
    const std::size_t edges = iChain.Edges.size();
    BallStation start;
    int tries = 0;
    for (const double ratio : {0.5, 0.25, 0.75, 0.1, 0.9})
      for (std::size_t k = 0; k < edges && !start.IsGood() && tries < 40; k += std::max<std::size_t>(1, edges / 4), ++tries)
        start = roller.StartAtEdge(iNet.BordersOf(iChain.Edges[(k + edges / 2) % edges])[0], ratio);
    strip = start.IsGood() ? roller.Roll(start) : BallStrip();
  });
  outcome.IsGood = !strip.Patches.empty() && strip.Ends[0] != BallEnd::Lost && strip.Ends[1] != BallEnd::Lost;
  return outcome;
}

static Outcome FilletByLibrary(const TopoDS_Shape& iSolid, const TopoDS_Shape& iEdge, double iRadius) {
  int pipes[2];
  Outcome outcome;
  if (pipe(pipes) != 0) return outcome;
  const pid_t child = fork();
  if (child == 0) {
    alarm(15);
    try {
      BRepBuilderAPI_Copy copy(iSolid, false, false);
      TopoDS_Shape result;
      outcome.Time = TimeOf(2, [&] {
        BRepFilletAPI_MakeFillet fillet(copy.Shape());
        fillet.Add(iRadius, TopoDS::Edge(copy.ModifiedShape(iEdge)));
        fillet.Build();
        if (fillet.IsDone()) result = fillet.Shape();
      });
      outcome.IsGood = !result.IsNull() && TopExp_Explorer(result, TopAbs_FACE).More() && BRepCheck_Analyzer(result).IsValid();
    } catch (...) {  // a failure like any other
    }
    _exit(write(pipes[1], &outcome, sizeof outcome) < 0);
  }
  close(pipes[1]);
  if (read(pipes[0], &outcome, sizeof outcome) != sizeof outcome) outcome = {};
  close(pipes[0]);
  waitpid(child, nullptr, 0);
  return outcome;
}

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
  const int status = MeasureFiles(iCount, iArguments, [&](const char*, const TopoDS_Shape& iPart) {
    ZorGeoFactory* const factory = ZorCreateQelContainer();
    TopTools_MapOfShape seen;
    for (TopExp_Explorer solids(iPart, TopAbs_SOLID); solids.More(); solids.Next()) {
      if (!seen.Add(solids.Current().Located({}))) continue;
      const TopoDS_Shape solid = solids.Current().Located({});
      Bnd_Box box;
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
          if (chains.size() > 20 && c % (chains.size() / 10) != 0) continue;
          const Outcome other = FilletByLibrary(solid, net.GetEdge(chains[c].Edges[0]), shares[k] * diagonal);
          ++sum.Tried;
          sum.Filleted += other.IsGood;
          if (other.IsGood) sum.Filleting.push_back(other.Time);
        }
    }
    ZorCloseQelContainer(factory);
  });
  for (int k = 0; k < 3; ++k)
    std::printf("radius %.1f %%: ball %d of %d chains, %.3f ms each; B-rep library %d of %d, %.3f ms\n", 100 * shares[k],
                sums[k].Rolled, sums[k].Chains, Median(sums[k].Rolling), sums[k].Filleted, sums[k].Tried,
                Median(sums[k].Filleting));
  return status;
}
