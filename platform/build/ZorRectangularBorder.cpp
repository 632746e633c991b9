/*
 * Draws a rectangular loop on a plane and hangs it on a face. Corner parameters become vertices,
 * neighbouring vertices are joined by lines, and the closed loop goes to the face. A null face or
 * a surface of another type raises an error before anything is made.
 */
#include "build/ZorRectangularBorder.h"

#include "system/ZorError.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorTopBuilder.h"

void CreateBorder(ZorBody*, ZorSoftwareConfiguration*, ZorFace* ioFace, const ZorSurParam& iFirst, const ZorSurParam& iSecond,
                  void*) {
  if (!ioFace) ZorRaise(ZorErrors::TopOpInNull);
  short orientation = 1;
  const ZorSurface* const plane = ioFace->GetSurface(&orientation);
  if (plane->GetTypeCode() != ZorType::Plane) ZorRaise(ZorErrors::TopOpInNotPlanar_ERR_5001);
  ZorGeoFactory* const factory = ioFace->GetFactory();
  ZorTopBuilder builder(factory);
  const ZorSurLimits limits(iFirst, iSecond);
  const ZorSurParam &low = limits.GetLow(), &high = limits.GetHigh();
  ZorVertex* corners[4];
  int count = 0;
  // With low (0, 0) and high (4, 2) the order is (0, 0), (4, 0), (4, 2), (0, 2), so neighbours
  // differ in one parameter.
  for (const ZorSurParam& corner : {low, ZorSurParam{high.U, low.V}, high, ZorSurParam{low.U, high.V}})
    corners[count++] = builder.CreateVertex(plane->EvalPoint(corner));
  ZorDomain* const loop = builder.CreateDomain(1);
  for (int i = 0; i < 4; i++) {
    ZorVertex *const start = corners[i], *const end = corners[(i + 1) % 4];
    ZorEdgeCurve* const side = factory->CreateSimCurve(factory->CreateLine(start->GetPoint(), end->GetPoint()));
    loop->AddCell(builder.CreateEdge(side, 1, start, side->GetLimits().GetLow(), end, side->GetLimits().GetHigh()), 1);
  }
  // A face turned against its plane needs the loop to run the other way round.
  if (orientation < 0) loop->Invert();
  builder.AddLoop(ioFace, loop);
}
