/*
 * Builds a shell on a surface from a small grid of lines of constant u and v, with a middle line
 * added in each direction in which the surface closes. The builder first settles the grid, then
 * makes the faces row by row; a face asks for its four sides, and a side for its two corners.
 * Sides and corners are kept in tables once made, so that neighbouring faces get the same edges
 * and vertices.
 */
#include "build/ZorTopSkin.h"

#include <Geom2d_Line.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <array>

#include "engine/ZorEngineAccess.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"

namespace {

// A line of constant u or v, from one corner of a face to the next.
struct RectangleSide {
  double Fixed, Low, High;  // engine's parameters
  // When true, Fixed is a v and Low to High run in u; otherwise Fixed is a u and they run in v.
  bool IsAlongU;
};

// The faces of a skin stand in a grid of one or two columns and rows; neighbours share their corners and sides, also across the
// line where a closed surface meets itself.
class SkinBuilder {
 public:
  SkinBuilder(ZorGeoFactory* iFactory, ZorSurface* iSurface, const ZorSurLimits& iLimits)
      : _Factory(iFactory), _Surface(iSurface), _EngineSurface(EngineSurfaceOf(iSurface)) {
    // The limits come in the surface's parameters, and dividing by the scale gives the engine's:
    // with a scale of 10 a limit of 50 becomes 5. GetCorner multiplies back.
    const double scaleU = iSurface->GetScaleU(), scaleV = iSurface->GetScaleV();
    const double lowU = iLimits.GetLow().U / scaleU, highU = iLimits.GetHigh().U / scaleU;
    const double lowV = iLimits.GetLow().V / scaleV, highV = iLimits.GetHigh().V / scaleV;
    _IsClosedU = IsSameLine({lowU, lowV, highV, false}, {highU, lowV, highV, false});
    _IsClosedV = IsSameLine({lowV, lowU, highU, true}, {highV, lowU, highU, true});
    _U = _IsClosedU ? std::vector{lowU, (lowU + highU) / 2, highU} : std::vector{lowU, highU};
    _V = _IsClosedV ? std::vector{lowV, (lowV + highV) / 2, highV} : std::vector{lowV, highV};
  }

  std::vector<ZorCellUse> CreateFaces(ZorQelJournalList* ioJournal) {
    std::vector<ZorCellUse> faces;
    for (std::size_t row = 0; row + 1 < _V.size(); row++)
      for (std::size_t column = 0; column + 1 < _U.size(); column++)
        faces.push_back({CreateFace(column, row, ioJournal), 1, nullptr});
    return faces;
  }

 private:
  gp_Pnt Eval(const RectangleSide& iSide, double iRatio) const {
    const double along = iSide.Low + iRatio * (iSide.High - iSide.Low);
    return iSide.IsAlongU ? _EngineSurface->Value(along, iSide.Fixed) : _EngineSurface->Value(iSide.Fixed, along);
  }
  // Compares points at equal ratios, so both lines must also run in the same direction to count as
  // one.
  bool IsSameLine(const RectangleSide& iFirst, const RectangleSide& iSecond) const {
    for (const double ratio : {0.0, 0.2, 0.5, 0.7, 1.0})
      if (Eval(iFirst, ratio).Distance(Eval(iSecond, ratio)) > _Factory->GetResolution()) return false;
    return true;
  }
  // A closed line ends where it starts, so the samples in between are what tell a full circle from
  // a point.
  bool IsPoint(const RectangleSide& iSide) const {
    for (const double ratio : {0.2, 0.5, 0.7, 1.0})
      if (Eval(iSide, 0).Distance(Eval(iSide, ratio)) > _Factory->GetResolution()) return false;
    return true;
  }

  // Where a whole grid line is one point, index 0 stands for all places on it. The remainder then
  // takes the last line of a closed direction back to the first: with three lines, 2 % 2 is 0.
  // Without both steps, faces would end in separate vertices at one place.
  ZorVertex* GetCorner(std::size_t iColumn, std::size_t iRow) {
    if (IsPoint({_V[iRow], _U.front(), _U.back(), true})) iColumn = 0;
    if (IsPoint({_U[iColumn], _V.front(), _V.back(), false})) iRow = 0;
    ZorVertex*& corner = _Corners[_IsClosedU ? iColumn % (_U.size() - 1) : iColumn][_IsClosedV ? iRow % (_V.size() - 1) : iRow];
    if (!corner)
      corner = ZorTopBuilder(_Factory).CreateVertex(
          _Factory->CreatePoint(_Surface, ZorSurParam{_U[iColumn] * _Surface->GetScaleU(), _V[iRow] * _Surface->GetScaleV()}));
    return corner;
  }

  // The line starts at 0 along its own direction, so its parameter equals the surface's u or v,
  // and Low and High serve as its limits unchanged.
  ZorPCurve* CreatePCurve(const RectangleSide& iSide) const {
    const gp_Pnt2d origin = iSide.IsAlongU ? gp_Pnt2d(0, iSide.Fixed) : gp_Pnt2d(iSide.Fixed, 0);
    const gp_Dir2d way = iSide.IsAlongU ? gp_Dir2d(1, 0) : gp_Dir2d(0, 1);
    return _Factory->CreateEnginePCurve(MakeEngineRef(new Geom2d_Line(origin, way)), _Surface, {iSide.Low, iSide.High});
  }

  // Null where the side shrinks to a point. The last line of a closed direction is the first one again.
  ZorEdge* GetSide(std::size_t iColumn, std::size_t iRow, bool iIsAlongU) {
    if (iIsAlongU && _IsClosedV && iRow + 1 == _V.size()) iRow = 0;
    if (!iIsAlongU && _IsClosedU && iColumn + 1 == _U.size()) iColumn = 0;
    // A reference into the table, so that setting it below keeps the edge for the next face that
    // asks. A side that is a point stays null and is tested again each time.
    ZorEdge*& edge = _Sides[iIsAlongU ? 1 : 0][iColumn][iRow];
    if (edge) return edge;
    const RectangleSide side = iIsAlongU ? RectangleSide{_V[iRow], _U[iColumn], _U[iColumn + 1], true}
                                         : RectangleSide{_U[iColumn], _V[iRow], _V[iRow + 1], false};
    if (IsPoint(side)) return nullptr;

    // A curve of constant u or v has the other parameter as its own: the members of the edge curve run together.
    Handle(Geom_Curve) curve = iIsAlongU ? _EngineSurface->VIso(side.Fixed) : _EngineSurface->UIso(side.Fixed);
    // The side gives the limits itself, so a trimmed curve is replaced by the one beneath it. The
    // cast yields null for other curves, which stay as they are.
    if (const auto trimmed = Handle(Geom_TrimmedCurve)::DownCast(curve)) curve = trimmed->BasisCurve();
    ZorListVal<ZorEdgeCurveMember> members;
    ZorCurve* reference = _Factory->CreateEngineCurve(MakeEngineRef(curve), {side.Low, side.High});
    members.Append({reference, reference->GetLimits(), 1});
    // Where a closed surface meets itself there are two lines for one edge: first that of the face on its left.
    std::vector<RectangleSide> lines{side};
    // Going along u at the lowest v, the face on the left is that of row 0, so its own line stays
    // first. Going up in v at the lowest u, the left face is that of the last column, which ends
    // at _U.back(), so that line goes in front.
    if (iIsAlongU && _IsClosedV && iRow == 0) lines.push_back({_V.back(), side.Low, side.High, true});
    if (!iIsAlongU && _IsClosedU && iColumn == 0) lines.insert(lines.begin(), {_U.back(), side.Low, side.High, false});
    for (const RectangleSide& line : lines) {
      ZorPCurve* pcurve = CreatePCurve(line);
      members.Append({pcurve, pcurve->GetLimits(), 1});
    }
    ZorEdgeCurve* edgeCurve = _Factory->CreateEdgeCurve(members, _Factory->GetResolution());
    // The end may lie on the last line of a closed direction; GetCorner then answers the vertex of
    // the first line.
    ZorVertex* end = iIsAlongU ? GetCorner(iColumn + 1, iRow) : GetCorner(iColumn, iRow + 1);
    edge = ZorTopBuilder(_Factory).CreateEdge(edgeCurve, 1, GetCorner(iColumn, iRow), edgeCurve->CreateParam(side.Low), end,
                                              edgeCurve->CreateParam(side.High));
    return edge;
  }

  ZorFace* CreateFace(std::size_t iColumn, std::size_t iRow, ZorQelJournalList* ioJournal) {
    struct LoopSide {
      std::size_t Column, Row;
      bool IsAlongU;
      short Orientation;
    };
    // Edges run towards greater u or v, so going round the face takes the sides at high v and low
    // u backwards.
    const std::array<LoopSide, 4> sides{
        {{iColumn, iRow, true, 1}, {iColumn + 1, iRow, false, 1}, {iColumn, iRow + 1, true, -1}, {iColumn, iRow, false, -1}}};
    ZorDomain* loop = ZorTopBuilder(_Factory).CreateDomain(1);
    for (const LoopSide& side : sides)
      if (ZorEdge* edge = GetSide(side.Column, side.Row, side.IsAlongU)) loop->AddCell(edge, side.Orientation);
    ZorFace* face = ZorTopBuilder(_Factory).CreateFace(_Surface, 1, ZorListPtr<ZorDomain>(loop));
    if (!ioJournal) return face;

    ioJournal->ReportCreation(ZorListPtr<ZorGeometry>(_Surface), face);
    // The number is the place in the loop plus 1, also when a side is missing: a surface that is
    // pointed only at its high v reports 1, 2 and 4. An edge between two faces is reported for
    // each of them.
    for (std::size_t i = 0; i < sides.size(); i++)
      if (ZorEdge* edge = GetSide(sides[i].Column, sides[i].Row, sides[i].IsAlongU)) {
        const auto number = ZorHandle<ZorQelJournalInfo>::Adopt(new ZorQelJournalInfo(static_cast<int>(i) + 1));
        ioJournal->ReportCreation(ZorListPtr<ZorGeometry>(_Surface), edge, number);
      }
    return face;
  }

  ZorGeoFactory* _Factory;
  ZorSurface* _Surface;
  Handle(Geom_Surface) _EngineSurface;
  std::vector<double> _U, _V;  // the grid, in the engine's parameters
  bool _IsClosedU = false, _IsClosedV = false;
  // Three places suffice, as a direction has at most three lines. Null means not made yet or, for
  // a side, also that it is a point. The first index of _Sides is 1 along u and 0 along v.
  ZorVertex* _Corners[3][3] = {};
  ZorEdge* _Sides[2][3][3] = {};
};

}  // namespace

ZorTopSkin::ZorTopSkin(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorSurface* iSurface, const ZorSurLimits* iLimits)
    : ZorTopOperator(iFactory, iTopData),
      _Surface(iSurface),
      _Limits(iLimits && !iLimits->IsEmpty() ? *iLimits : iSurface->GetLimits()) {}

int ZorTopSkin::RunOperator() {
  CallEngine("skin on a surface", [&] {
    SkinBuilder builder(GetFactory(), _Surface, _Limits);
    ZorBody* body = GetFactory()->CreateBody();
    body->AddDomain(ZorTopBuilder(GetFactory()).CreateShell(builder.CreateFaces(GetJournal())));
    SetResult(body);
  });
  return 0;
}

// The check must precede the constructor, which reads the surface's own limits when none are
// given.
ZorTopSkin* ZorCreateTopSkin(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorSurface* iSurface, const ZorSurLimits* iLimits) {
  return iFactory && iSurface ? new ZorTopSkin(iFactory, iTopData, iSurface, iLimits) : nullptr;
}
