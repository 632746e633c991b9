#include "round/FittingRadii.h"

#include <TopExp.hxx>
#include <algorithm>
#include <numeric>

#include "round/BallRoller.h"
#include "round/SharpSolid.h"

// The share of the radius that leaves the ball room beside the middle of the edge; 1 where a hair less doesn't help.
static double FindFittingShare(const SharpSolid& iSolid, int iEdge, double iRadius) {
  constexpr double unnoticed = 1e-3, hair = 8e-3;  // shares: strips that lack less can be made all the same
  constexpr double touching = 1e-5;
  constexpr int halvings = 16;
  const int border = iSolid.Net().BordersOf(iEdge)[0];
  const auto fits = [&](double iShare) {
    const BallRoller roller(iSolid.Net(), iShare * iRadius, -iSolid.Net().KindOf(iEdge));
    const BallStation ball = roller.StartAtEdge(border, 0.5);
    return ball.IsGood() && iSolid.IsBallFree(ball.Centre, (1 - touching) * roller.GetRadius());
  };
  if (fits(1 - unnoticed) || !fits(1 - hair)) return 1;
  double share = 1 - hair, limit = 1;
  for (int turn = 0; turn < halvings; ++turn) {
    const double middle = (share + limit) / 2;
    (fits(middle) ? share : limit) = middle;
  }
  return share;
}

std::vector<EdgeToRound> FitRadii(const TopoDS_Shape& iSolid, const std::vector<EdgeToRound>& iEdges) {
  SharpSolid solid;
  solid.Read(iSolid, 1e-3 * iEdges[0].Radius);
  std::vector<int> next(solid.CountVertices() + 1);  // vertices that edges join lead to one of them
  std::iota(next.begin(), next.end(), 0);
  const auto groupOf = [&](const TopoDS_Vertex& iVertex) {
    int vertex = solid.FindVertex(iVertex);
    while (next[vertex] != vertex) vertex = next[vertex] = next[next[vertex]];
    return vertex;
  };
  for (const EdgeToRound& asked : iEdges)
    next[groupOf(TopExp::FirstVertex(asked.Edge))] = groupOf(TopExp::LastVertex(asked.Edge));
  std::vector<double> shares(next.size(), 1);
  for (const EdgeToRound& asked : iEdges) {
    const int edge = solid.Net().FindEdge(asked.Edge);
    if (edge < 0 || !solid.IsSharp(edge) || solid.Net().KindOf(edge) == 0) continue;
    double& share = shares[groupOf(TopExp::FirstVertex(asked.Edge))];
    share = std::min(share, FindFittingShare(solid, edge, asked.Radius));
  }
  std::vector<EdgeToRound> fitting = iEdges;
  for (EdgeToRound& asked : fitting) asked.Radius *= shares[groupOf(TopExp::FirstVertex(asked.Edge))];
  return fitting;
}
