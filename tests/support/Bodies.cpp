/*
 * Builds test bodies from the bottom up: vertices, then edges, then faces, then a shell.
 * MakePolygon searches the edges made so far before it makes one, and MakeBox and MakePages pass
 * it one list for the whole body, so faces that meet share the edge itself. That sharing is what
 * connects them.
 */
#include "support/Bodies.h"

#include <cmath>

ZorEdge* MakeEdge(ZorGeoFactory* iFactory, ZorVertex* iFrom, ZorVertex* iTo) {
  const ZorTemporary<ZorLine> line(iFactory->CreateLine(iFrom->GetPoint(), iTo->GetPoint()));
  ZorListVal<ZorEdgeCurveMember> members;
  members.Append({line.get(), line->GetLimits(), 1});
  const ZorTemporary<ZorEdgeCurve> curve(iFactory->CreateEdgeCurve(members, 0));
  const ZorCrvLimits limits = curve->GetLimits();
  return ZorTopBuilder(iFactory).CreateEdge(curve.get(), 1, iFrom, limits.GetLow(), iTo, limits.GetHigh());
}

ZorFace* MakePolygon(ZorGeoFactory* iFactory, const std::vector<ZorVertex*>& iCorners, std::vector<ZorEdge*>& ioEdges) {
  std::vector<ZorCellUse> sides;
  for (std::size_t i = 0; i < iCorners.size(); i++) {
    ZorVertex *const from = iCorners[i], *const to = iCorners[(i + 1) % iCorners.size()];
    ZorCellUse side;
    for (ZorEdge* edge : ioEdges) {
      if (edge->GetStartVertex() == from && edge->GetEndVertex() == to) side = {edge, 1, nullptr};
      // Taken against its direction, as when two faces of a box run along their common edge
      // opposite ways.
      if (edge->GetStartVertex() == to && edge->GetEndVertex() == from) side = {edge, -1, nullptr};
    }
    if (!side.Cell) {
      ioEdges.push_back(MakeEdge(iFactory, from, to));
      side.Cell = ioEdges.back();
    }
    sides.push_back(side);
  }
  const ZorMathPoint& corner = iCorners[0]->GetMathPoint();
  // The normal is the way to the next corner crossed with the way to the last one, so these three
  // must not lie in one line. For the first box face, 0, 4, 6, 2, that is z cross y, which points
  // to low x and so outward.
  const ZorMathPlane plane(corner, iCorners[1]->GetMathPoint() - corner, iCorners.back()->GetMathPoint() - corner);
  const ZorTemporary<ZorPlane> surface(iFactory->CreatePlane(plane));
  ZorTopBuilder builder(iFactory);
  return builder.CreateFace(surface.get(), 1, ZorListPtr<ZorDomain>(builder.CreateWire(sides)));
}

ZorBody* MakeBox(ZorGeoFactory* iFactory, const ZorMathPoint& iLow, const ZorMathPoint& iHigh) {
  ZorTopBuilder builder(iFactory);
  std::vector<ZorVertex*> corners;  // bit 0 of a corner's number: x high, bit 1: y high, bit 2: z high
  for (int corner = 0; corner < 8; corner++)
    corners.push_back(builder.CreateVertex(
        ZorMathPoint(corner & 1 ? iHigh.X : iLow.X, corner & 2 ? iHigh.Y : iLow.Y, corner & 4 ? iHigh.Z : iLow.Z)));
  // Round the outward normal, so that each face stands turned over in the shell.
  constexpr std::size_t faces[6][4] = {{0, 4, 6, 2}, {1, 3, 7, 5}, {0, 1, 5, 4}, {2, 6, 7, 3}, {0, 2, 3, 1}, {4, 5, 7, 6}};
  // Six faces have 24 sides, but each edge is found again by its second face, which leaves 12.
  std::vector<ZorEdge*> edges;
  std::vector<ZorCellUse> sides;
  for (const auto& face : faces) {
    const std::vector<ZorVertex*> round{corners[face[0]], corners[face[1]], corners[face[2]], corners[face[3]]};
    // With outward normals, side -1 puts the matter inside.
    sides.push_back({MakePolygon(iFactory, round, edges), -1, nullptr});
  }
  return builder.CreateBody(ZorListPtr<ZorCell>(builder.CreateVolume(ZorListPtr<ZorDomain>(builder.CreateShell(sides)))));
}

ZorBody* MakePages(ZorGeoFactory* iFactory, const std::vector<double>& iAngles, const std::vector<short>& iSides) {
  constexpr double size = 10;
  ZorTopBuilder builder(iFactory);
  ZorVertex *const bottom = builder.CreateVertex(ZorMathPoint()), *const top = builder.CreateVertex(ZorMathPoint(0, 0, size));
  // Made first, so that each page finds the spine for its side from bottom to top.
  std::vector<ZorEdge*> edges{MakeEdge(iFactory, bottom, top)};
  std::vector<ZorCellUse> pages;
  for (std::size_t page = 0; page < iAngles.size(); page++) {
    const double x = size * std::cos(iAngles[page]), y = size * std::sin(iAngles[page]);
    const std::vector<ZorVertex*> round{bottom, top, builder.CreateVertex(ZorMathPoint(x, y, size)),
                                        builder.CreateVertex(ZorMathPoint(x, y, 0))};
    pages.push_back({MakePolygon(iFactory, round, edges), iSides[page], nullptr});
  }
  // No volume is built: the pages are open, and their shell goes straight into the body.
  ZorBody* const body = iFactory->CreateBody();
  body->AddDomain(builder.CreateShell(pages));
  return body;
}
