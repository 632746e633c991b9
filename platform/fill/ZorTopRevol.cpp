/*
 * Turns a wire about an axis into a shell through BRepPrimAPI_MakeRevol. The angles are checked
 * first, then the wire is brought to the start angle and swept, and what its edges and vertices
 * leave behind is listed for the journal.
 */
#include "fill/ZorTopRevol.h"

#include <BRepPrimAPI_MakeRevol.hxx>
#include <TopoDS.hxx>

#include "fill/CreatedBody.h"
#include "system/ZorNamedErrors.h"

ZorTopRevol::ZorTopRevol(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire, const ZorMathAxis& iAxis,
                         double iFromDegrees, double iToDegrees)
    : ZorTopOperator(iFactory, iTopData), _Wire(iWire), _Axis(iAxis), _From(iFromDegrees), _To(iToDegrees) {}

int ZorTopRevol::RunOperator() {
  if (_Wire->GetDimension() != 1) ZorRaise(ZorErrors::TopOpInInvalidDimension);
  const double angle = (_To - _From) * M_PI / 180;
  // Written as a negation so that NaN is refused too. A hair over 360 degrees still passes and is
  // cut to a full turn below.
  if (!(angle > Precision::Angular()) || angle > 2 * M_PI + Precision::Angular()) ZorRaise(ZorErrors::TopOpInInvalidOperator);
  CallEngine("revolution", [&] {
    const gp_Ax1 axis(ToEngine(_Axis.Origin), gp_Dir(ToEngine(_Axis.Third)));
    gp_Trsf start;
    // From 30 to 120 degrees the wire is first moved by 30 and then swept through 90.
    start.SetRotation(axis, _From * M_PI / 180);
    const TopLoc_Location place(start);
    BRepPrimAPI_MakeRevol revolution(ShapeOf(_Wire).Moved(place), axis, std::min(angle, 2 * M_PI));
    if (!revolution.IsDone()) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllGeo);

    std::vector<Creation> creations;
    for (const int dimension : {1, 0})
      for (ZorCell* cell : _Wire->GetCells(dimension)) {
        // The cell must carry the same location as in the moved wire, else Generated, FirstShape
        // and LastShape don't find it.
        const TopoDS_Shape before = ShapeOf(cell).Moved(place);
        for (const TopoDS_Shape& made : revolution.Generated(before)) creations.push_back({made, cell});
        for (const TopoDS_Shape& end : {revolution.FirstShape(before), revolution.LastShape(before)})
          if (!end.IsNull()) creations.push_back({end, cell});
      }
    SetResult(ImportCreated(GetFactory(), revolution.Shape(), creations, GetJournal()));
  });
  return 0;
}

ZorTopRevol* ZorCreateTopRevol(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iWire, const ZorMathAxis& iAxis,
                               double iFromDegrees, double iToDegrees) {
  return iFactory && iWire ? new ZorTopRevol(iFactory, iTopData, iWire, iAxis, iFromDegrees, iToDegrees) : nullptr;
}
