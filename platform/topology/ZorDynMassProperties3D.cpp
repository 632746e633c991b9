/*
 * Measures a body or a single cell. Lengths and areas are summed over the edges or faces that
 * GetCells lists, while volume, centre and inertia come from the engine's integrals over the whole
 * shape. The constructor used fills either _Body or _Cell, and the methods try the body first.
 * Nothing is cached, so GetCenter followed by GetInertia integrates twice.
 */
#include "topology/ZorDynMassProperties3D.h"

#include <BRepGProp.hxx>
#include <GProp_GProps.hxx>

#include "engine/VolumeProperties.h"
#include "engine/ZorEngineAccess.h"

// Without a precision the engine is off by a thousandth on trimmed splines.
static constexpr double Precision = 1e-7;

struct ZorDynMassProperties3D::Mass {
  GProp_GProps Properties;
};

// A cell of higher dimension answers with its boundary, one of the same dimension with itself, a
// lower one with an empty list. A face thus gives its edges for 1, itself for 2 and nothing for 3.
ZorListPtr<ZorCell> ZorDynMassProperties3D::GetCells(int iDimension) const {
  if (_Body) return _Body->GetCells(iDimension);
  if (_Cell->GetDimension() > iDimension) return _Cell->GetBoundary(iDimension);
  return _Cell->GetDimension() == iDimension ? ZorListPtr<ZorCell>(const_cast<ZorCell*>(_Cell)) : ZorListPtr<ZorCell>();
}

double ZorDynMassProperties3D::GetLength() const {
  double length = 0;
  for (const ZorCell* edge : GetCells(1)) length += static_cast<const ZorEdge*>(edge)->GetLength();
  return length;
}
double ZorDynMassProperties3D::GetArea() const {
  double area = 0;
  for (const ZorCell* face : GetCells(2)) area += static_cast<const ZorFace*>(face)->GetArea();
  return area;
}
double ZorDynMassProperties3D::GetVolume() const {
  double volume = 0;
  // Without a cell of dimension 3 the engine is not asked and the volume stays 0.
  if (GetCells(3).Size() > 0)
    CallEngine("volume", [&] { volume = FindVolume(_Body ? ShapeOf(_Body) : ShapeOf(_Cell), Precision); });
  return volume;
}

ZorDynMassProperties3D::Mass ZorDynMassProperties3D::Measure() const {
  Mass mass;
  CallEngine("mass properties", [&] {
    const TopoDS_Shape& shape = _Body ? ShapeOf(_Body) : ShapeOf(_Cell);
    const int dimension = _Body ? _Body->GetDimension() : _Cell->GetDimension();
    // The dimension picks the integral. For a lone vertex, dimension 0, none runs and the
    // properties keep their initial state.
    if (dimension == 3) mass.Properties = FindVolumeProperties(shape, Precision);
    if (dimension == 2) BRepGProp::SurfaceProperties(shape, mass.Properties, Precision);
    if (dimension == 1) BRepGProp::LinearProperties(shape, mass.Properties);
  });
  return mass;
}

ZorMathPoint ZorDynMassProperties3D::GetCenter() const { return FromEngine(Measure().Properties.CentreOfMass()); }
ZorMath3x3Matrix ZorDynMassProperties3D::GetInertia() const {
  const gp_Mat inertia = Measure().Properties.MatrixOfInertia();
  const auto column = [&](int number) {
    return ZorMathVector{inertia.Value(1, number), inertia.Value(2, number), inertia.Value(3, number)};
  };
  return ZorMath3x3Matrix(column(1), column(2), column(3));
}

ZorDynMassProperties3D* ZorDynCreateMassProperties3D(ZorTopData*, const ZorBody* iBody) {
  return iBody ? new ZorDynMassProperties3D(iBody) : nullptr;
}
ZorDynMassProperties3D* ZorDynCreateMassProperties3D(ZorTopData*, const ZorCell* iCell) {
  return iCell ? new ZorDynMassProperties3D(iCell) : nullptr;
}
