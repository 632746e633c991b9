// The time that the automatic draft takes on plates with more and more bosses, beside the engine's own draft of their walls.
// With STEP files instead how many runs on them end well, what the others end with, and how much of the walls gets drafted.
//
//   benchmark-auto_draft [PART.stp ...]
//
// Parts are pulled along x, y and z, with a parting plane through their middle and without, by 1 and 5 degrees, adding matter and
// removing it. Each run has a process of its own.
#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepGProp.hxx>
#include <BRepOffsetAPI_DraftAngle.hxx>
#include <BRepTopAdaptor_FClass2d.hxx>
#include <BRep_Builder.hxx>
#include <ElSLib.hxx>
#include <GProp_GProps.hxx>
#include <IntCurvesFace_ShapeIntersector.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <cmath>
#include <map>
#include <memory>
#include <string>

#include "Support.h"
#include "Trials.h"
#include "ZorTopAutoDraft.h"
#include "build/ZorTopSkin.h"
#include "engine/ZorEngineBridge.h"
#include "system/ZorError.h"

// Rates ZorTopAutoDraft in two ways that main picks by its arguments. Without files MeasurePlates
// builds plates of growing size and runs the operator and the engine's draft one after the other
// in this process. With files main forks a process for each combination of parting, pull, angle
// and mode. There Draft sets up a body, times the operator and hands the shapes to Judge, which
// samples points and normals on the result's faces and answers with a verdict in words. The
// verdict comes back as an Outcome of plain bytes, and main counts equal ones.
static constexpr double Angle = 5, Height = 8;

static TopoDS_Shape MakePlate(int iBosses) {
  // The smallest square grid that holds them all, filled row by row: 10 bosses need 4 rows on a
  // plate of 64 mm, and the last of them, i = 9, stands at x = 24, y = 40.
  const int rows = static_cast<int>(std::ceil(std::sqrt(iBosses)));
  TopTools_ListOfShape plate, bosses;
  plate.Append(BRepPrimAPI_MakeBox(gp_Pnt(0, 0, -5), gp_Pnt(16 * rows, 16 * rows, 0)).Shape());
  for (int i = 0; i < iBosses; i++)
    bosses.Append(BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(16 * (i % rows) + 8, 16 * (i / rows) + 8, 0), gp::DZ()), 5, Height));
  BRepAlgoAPI_Fuse fusion;
  fusion.SetArguments(plate);
  fusion.SetTools(bosses);
  fusion.Build();
  return fusion.Shape();
}

static bool DraftByEngine(const TopoDS_Shape& iPlate) {
  BRepOffsetAPI_DraftAngle draft(iPlate);
  // Cylinders are the boss walls, as the plate itself has planes only. The neutral plane lies at
  // the boss tops, so these keep their radius of 5 mm, while at the foot it changes by 8 * tan(5
  // degrees), about 0.7 mm.
  for (TopExp_Explorer face(iPlate, TopAbs_FACE); face.More(); face.Next())
    if (BRepAdaptor_Surface(TopoDS::Face(face.Current())).GetType() == GeomAbs_Cylinder)
      draft.Add(TopoDS::Face(face.Current()), gp::DZ(), Angle * M_PI / 180, gp_Pln(gp_Pnt(0, 0, Height), gp::DZ()));
  draft.Build();
  return draft.IsDone() && BRepCheck_Analyzer(draft.Shape()).IsValid();
}

static void MeasurePlates() {
  for (const int bosses : {10, 100, 1000}) {
    const TopoDS_Shape plate = MakePlate(bosses);
    ZorGeoFactory* const factory = ZorCreateQelContainer();
    ZorTopData topData{ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration)};
    ZorBody* const body = ZorCreateBodyFromShape(factory, plate);
    const std::unique_ptr<ZorTopAutoDraft> draft(
        ZorCreateTopAutoDraft(factory, &topData, body, Angle, ZorMathDirection(0, 0, 1), ZorTopAutoDraft::Add));
    std::string error;
    // A failing operator throws a context. Catching it inside the timed work keeps its message for
    // the line printed below and lets the larger plates follow.
    const double own = TimeOf(1, [&] {
      try {
        draft->Run();
      } catch (ZorXHContext& caught) {
        error = caught.Get()->GetMsgId();
      }
    });
    // No result counts as wrong, and the first operand keeps null away from the bridge.
    const bool isRight = draft->GetResult() && BRepCheck_Analyzer(ZorGetShapeOfBody(draft->GetResult())).IsValid();
    bool isEngineRight = false;
    const double engine = TimeOf(1, [&] { isEngineRight = DraftByEngine(plate); });
    std::fprintf(stderr, "%d bosses: %.0f ms, %s %s; by the engine %.0f ms, %s\n", bosses, own, isRight ? "right" : "wrong",
                 error.c_str(), engine, isEngineRight ? "right" : "wrong");
    ZorCloseQelContainer(factory);
  }
}

namespace {

struct Trial {
  // A unit vector, so a unit normal times it is directly the sine of the lean.
  gp_Dir Pull;
  double Angle;  // degrees
  ZorTopAutoDraft::ZorAutoDraftMode Mode;
  bool HasParting;
};

// What the result of a run is worth. Slopes are sines of the normal's rise over the plane across the pull.
class Judge {
 public:
  // Keeps references to the shapes and the trial, so the caller's objects have to outlive it. The
  // solid's faces go into a map, by which Run tells faces that the result still shares with it.
  Judge(const TopoDS_Shape& iSolid, const TopoDS_Shape& iResult, const TopoDS_Shape& iNamed, const Trial& iTrial,
        double iPartingLevel)
      : _Solid(iSolid),
        _Result(iResult),
        _Named(iNamed),
        _Trial(iTrial),
        _Level(iPartingLevel),
        _Sine(std::sin(iTrial.Angle * M_PI / 180)) {
    TopExp::MapShapes(iSolid, TopAbs_FACE, _Faces);
  }

  // The first check that fails gives the verdict. Validity comes first, since volumes and normals
  // of a broken shape would say little.
  std::string Run() {
    if (!BRepCheck_Analyzer(_Result).IsValid()) return "invalid";
    if (!TopExp_Explorer(_Result, TopAbs_SOLID).More()) return "no solid";
    // The mode's number serves as the sign of the wanted change. With a mode of 1 and a solid of
    // 100000 mm³, a loss of more than 1 mm³ is wrong, while no change at all passes.
    if ((VolumeOf(_Result) - VolumeOf(_Solid)) * +_Trial.Mode < -1e-5 * VolumeOf(_Solid)) return "wrong volume";
    IntCurvesFace_ShapeIntersector rays;
    rays.Load(_Result, 1e-6);
    const double within = 0.01 * M_PI / 180;
    for (TopExp_Explorer face(_Result, TopAbs_FACE); face.More(); face.Next()) {
      bool isKnown = false;
      // The map compares faces without their orientation.
      const bool isUnchanged = _Faces.Contains(face.Current());
      for (const Place& place : PlacesOf(TopoDS::Face(face.Current()))) {
        const double slope = place.Normal * gp_Vec(_Trial.Pull);
        // Within 0.01 degrees of the asked angle. A slope that rounding lifts above 1 makes asin
        // NaN and the comparison false, so a face straight across the pull still counts as not
        // leaning.
        const bool isLeaning = std::abs(std::asin(slope) - _Trial.Angle * M_PI / 180) < within;
        // What leans more may go on, or end, at the new place of a wall.
        if (!isLeaning && slope < _Sine && !isUnchanged && !IsOld(place)) {
          // When 5 degrees are asked, a new place at 3 degrees ends here, while one at 12 goes on
          // to the next checks.
          std::printf("    leans by %.3f at %.3f %.3f %.3f\n", std::asin(slope) * 180 / M_PI, place.Point.X(), place.Point.Y(),
                      place.Point.Z());
          return "wrong angle";
        }
        // A wall that kept its slope is accepted only where the warning names it. One place found
        // on a named face is enough for the whole face and spares further distance searches.
        if (!isLeaning && !isKnown && IsWall(place)) {
          if (!IsOn(_Named, place.Point)) return "undrafted without a warning";
          isKnown = true;
        }
        if (!isLeaning || isUnchanged || IsOld(place)) continue;
        // Looks along the pull for matter above a newly made slope. The start is lifted off the
        // face and along the pull, or the ray could meet the very face that it leaves.
        const gp_Pnt start = place.Point.Translated(1e-3 * (place.Normal + gp_Vec(_Trial.Pull)));
        rays.Perform(gp_Lin(start, _Trial.Pull), 0, 1e5);
        if (rays.IsDone() && rays.NbPnt() > 0) return "below something";
      }
    }
    return "right";
  }

  // Of the faces that look sidewards, from the parting on.
  double AreaOfWalls(const TopoDS_Shape& iShape) const {
    // Each face gives its area times the share of its sampled places that are walls: 10 of 25
    // places on 200 mm² count as 80 mm². A face so narrow that no place falls inside adds nothing.
    double area = 0;
    for (TopExp_Explorer face(iShape, TopAbs_FACE); face.More(); face.Next()) {
      const std::vector<Place> places = PlacesOf(TopoDS::Face(face.Current()));
      GProp_GProps properties;
      BRepGProp::SurfaceProperties(face.Current(), properties);
      if (!places.empty())
        area += std::abs(properties.Mass()) *
                double(std::ranges::count_if(places, [this](const Place& place) { return IsWall(place); })) /
                double(places.size());
    }
    return area;
  }

 private:
  struct Place {
    gp_Pnt Point;
    gp_Vec Normal;
  };
  // Walls lean less than asked but aren't undercut by more than a sine of 0.02, about 1.1 degrees.
  // For 5 degrees slopes between -0.02 and 0.086 count. The margin of 1e-3 keeps drafted places
  // out, and the last term those at or below the parting.
  bool IsWall(const Place& iPlace) const {
    const double slope = iPlace.Normal * gp_Vec(_Trial.Pull);
    return slope < _Sine - 1e-3 && slope > -0.02 && gp_Vec(iPlace.Point.XYZ()) * gp_Vec(_Trial.Pull) > _Level + 1e-3;
  }
  static bool IsOn(const TopoDS_Shape& iSkin, const gp_Pnt& iPoint) {
    if (iSkin.IsNull()) return false;
    const BRepExtrema_DistShapeShape distance(BRepBuilderAPI_MakeVertex(iPoint).Vertex(), iSkin);
    if (distance.IsDone() && distance.Value() < 1e-4) return true;
    // The engine misses some distances to balls and rings.
    for (TopExp_Explorer face(iSkin, TopAbs_FACE); face.More(); face.Next()) {
      const BRepAdaptor_Surface surface(TopoDS::Face(face.Current()), false);
      const bool isBall = surface.GetType() == GeomAbs_Sphere;
      if (!isBall && surface.GetType() != GeomAbs_Torus) continue;
      // The nearest parameters on the whole ball or ring. They must also lie in the trimmed face
      // or on its border, since the bare surface goes on beyond the face's edges.
      double u = 0, v = 0;
      isBall ? ElSLib::Parameters(surface.Sphere(), iPoint, u, v) : ElSLib::Parameters(surface.Torus(), iPoint, u, v);
      if (surface.Value(u, v).Distance(iPoint) < 1e-4 &&
          BRepTopAdaptor_FClass2d(surface.Face(), 1e-7).Perform(gp_Pnt2d(u, v)) != TopAbs_OUT)
        return true;
    }
    return false;
  }
  // The relative error of 1e-6 asked for here stays well below the 1e-5 that Run tolerates in the
  // difference of two volumes.
  static double VolumeOf(const TopoDS_Shape& iShape) {
    GProp_GProps properties;
    BRepGProp::VolumeProperties(iShape, properties, 1e-6);
    return properties.Mass();
  }
  static std::vector<Place> PlacesOf(const TopoDS_Face& iFace) {
    // Five by five places at most, at sixths of the parameter range, without those on or outside
    // the face's edges. The list may be empty, so check before dividing by its size.
    constexpr int steps = 6;
    std::vector<Place> places;
    const BRepAdaptor_Surface surface(iFace, true);
    const BRepTopAdaptor_FClass2d classifier(iFace, 1e-7);
    const double u = surface.FirstUParameter(), v = surface.FirstVParameter(), width = surface.LastUParameter() - u,
                 height = surface.LastVParameter() - v;
    for (int i = 1; i < steps; i++)
      for (int j = 1; j < steps; j++) {
        const gp_Pnt2d params(u + width * i / steps, v + height * j / steps);
        if (classifier.Perform(params) != TopAbs_IN) continue;
        Place place;
        gp_Vec along, across;
        surface.D1(params.X(), params.Y(), place.Point, along, across);
        place.Normal = along ^ across;
        // At a pole or an apex a derivative vanishes, and there is no normal to scale.
        if (place.Normal.Magnitude() < 1e-9) continue;
        // Faces used reversed get their normal turned, so that slopes are measured on the outer
        // side.
        place.Normal /= place.Normal.Magnitude() * (iFace.Orientation() == TopAbs_REVERSED ? -1 : 1);
        places.push_back(place);
      }
    return places;
  }
  // On the solid as it was, or on the parting.
  bool IsOld(const Place& iPlace) const {
    // Planes that stay may go on, and so may walls that are told of.
    for (int k = 1; k <= _Faces.Extent(); k++)
      if (const BRepAdaptor_Surface face(TopoDS::Face(_Faces(k)), false); face.GetType() == GeomAbs_Plane)
        if (face.Plane().Distance(iPlace.Point) < 1e-4 &&
            std::abs(iPlace.Normal * gp_Vec(face.Plane().Axis().Direction())) > 1 - 1e-8)
          return true;
    if (IsOn(_Named, iPlace.Point)) return true;
    // The shell stands in for the solid, because a point inside a solid has distance zero from it
    // and would pass as old.
    return (_Trial.HasParting && std::abs(gp_Vec(iPlace.Point.XYZ()) * gp_Vec(_Trial.Pull) - _Level) < 1e-4) ||
           IsOn(TopExp_Explorer(_Solid, TopAbs_SHELL).Current(), iPlace.Point);
  }

  const TopoDS_Shape &_Solid, &_Result, &_Named;
  const Trial& _Trial;
  TopTools_IndexedMapOfShape _Faces;
  double _Level, _Sine;
};

// Crosses the pipe of RunApart as raw bytes, so it may hold no strings or pointers to memory of
// the child. The initial values are what main prints when the child dies without an answer.
struct Outcome {
  char Text[64] = "crashed or too long";
  double Time = 0, Before = 0, After = 0;  // ms, and areas of walls
};

// The faces that the warning names.
TopoDS_Shape ShapeOfWarning(ZorTopAutoDraft& ioDraft, const std::string& iKey) {
  const auto warning = ZorHandle<ZorTopOpInError>::Adopt(ioDraft.GetWarning());
  ZorListPtr<ZorQelDiagnosis> diagnoses;
  // Without a warning the list stays empty and the loop below does nothing.
  if (warning) warning->GetDiagnosisList(diagnoses, 1);
  TopoDS_Compound named;
  BRep_Builder().MakeCompound(named);
  bool isAny = false;
  for (const ZorQelDiagnosis* const diagnosis : diagnoses) {
    ZorListPtrZorBody first, second;
    diagnosis->GetLocation(first, second, 1);
    first.Append(second);
    for (const ZorBody* const body : first)
      if (body && iKey == diagnosis->GetMsgId()) {
        BRep_Builder().Add(named, ZorGetShapeOfBody(body));
        isAny = true;
      }
  }
  // Null rather than an empty compound, as IsOn takes null for no faces at all.
  return isAny ? TopoDS_Shape(named) : TopoDS_Shape();
}

// Runs in the child process. An exception that leaves it, for example from the parting skin, ends
// the child in RunApart, and the outcome then keeps its initial text.
void Draft(const TopoDS_Shape& iSolid, const Trial& iTrial, Outcome& oOutcome) {
  Bnd_Box box;
  // Neither triangulation nor tolerances widen the box, so its centre is that of the geometry.
  BRepBndLib::AddOptimal(iSolid, box, false, false);
  const gp_Pnt middle((box.CornerMin().XYZ() + box.CornerMax().XYZ()) / 2);
  const ZorMathDirection pull(iTrial.Pull.X(), iTrial.Pull.Y(), iTrial.Pull.Z());
  ZorGeoFactory* const factory = ZorCreateQelContainer();
  ZorTopData topData{ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration)};
  ZorBody* const body = ZorCreateBodyFromShape(factory, iSolid);
  const std::unique_ptr<ZorTopAutoDraft> draft(ZorCreateTopAutoDraft(factory, &topData, body, iTrial.Angle, pull, iTrial.Mode));
  if (iTrial.HasParting) {
    // The engine picks two directions across the pull. In this order their cross product is the
    // pull itself.
    const gp_Ax2 axes(middle, iTrial.Pull);
    const ZorMathPlane plane(ZorMathPoint(middle.X(), middle.Y(), middle.Z()),
                             ZorMathVector(axes.XDirection().X(), axes.XDirection().Y(), axes.XDirection().Z()),
                             ZorMathVector(axes.YDirection().X(), axes.YDirection().Y(), axes.YDirection().Z()));
    const std::unique_ptr<ZorTopSkin> skin(ZorCreateTopSkin(factory, &topData, factory->CreatePlane(plane), nullptr));
    skin->Run();
    draft->SetPartingBody(skin->GetResult());
  }
  draft->SetWarningMode(701);
  std::string text;
  oOutcome.Time = TimeOf(1, [&] {
    try {
      draft->Run();
    } catch (ZorXHContext& caught) {
      text = caught.Get()->GetMsgId();
    }
  });
  // The parting plane's place along the pull. Without a parting the level is so low that IsWall
  // takes walls at any height.
  const double level = iTrial.HasParting ? gp_Vec(middle.XYZ()) * gp_Vec(iTrial.Pull) : -1e9;
  TopoDS_Shape result;
  if (text.empty()) result = ZorGetShapeOfBody(draft->GetResult());
  const TopoDS_Shape named = ShapeOfWarning(*draft, "TopOpInAutoDraftFewDraftsCouldNotBeCreated_8101");
  const TopoDS_Shape solid = ZorGetShapeOfBody(body);  // with its closed faces cut
  Judge judge(solid, result, named, iTrial, level);
  // After an error its message is the outcome and both areas stay zero, so such runs don't weigh
  // in main's share of walls.
  if (text.empty()) {
    text = judge.Run();
    oOutcome.Before = judge.AreaOfWalls(solid);
    oOutcome.After = judge.AreaOfWalls(result);
  }
  // Cuts a long message to 63 characters, and main then counts by the cut text.
  std::snprintf(oOutcome.Text, sizeof oOutcome.Text, "%s", text.c_str());
}

}  // namespace

int main(int iCount, char** iArguments) {
  if (iCount < 2) {
    MeasurePlates();
    return 0;
  }
  std::map<std::string, int> outcomes;
  double before = 0, after = 0;
  const int status = MeasureFiles(iCount, iArguments, [&](const char* name, const TopoDS_Shape& part) {
    const TopoDS_Shape solid = TopExp_Explorer(part, TopAbs_SOLID).Current();
    // 2 partings, 3 pulls, 2 angles and 2 modes make 24 processes for each part.
    for (const bool hasParting : {true, false})
      for (const gp_Dir& pull : {gp::DX(), gp::DY(), gp::DZ()})
        for (const double angle : {1., 5.})
          for (const auto mode : {ZorTopAutoDraft::Add, ZorTopAutoDraft::Remove}) {
            const Trial trial{pull, angle, mode, hasParting};
            const Outcome outcome = RunApart<Outcome>([&](Outcome& answer) { Draft(solid, trial, answer); });
            // The index is 0, 1 or 2 for the pulls along x, y and z.
            std::printf("%s %c %.0f %s%s: %s, %.0f ms, walls %.0f -> %.0f\n", name, "xyz"[int(pull.Y() + 2 * pull.Z())], angle,
                        mode == ZorTopAutoDraft::Add ? "add" : "remove", hasParting ? " on parting" : "", outcome.Text,
                        outcome.Time, outcome.Before, outcome.After);
            std::fflush(stdout);
            outcomes[std::string(hasParting ? "with parting: " : "without: ") + outcome.Text]++;
            before += outcome.Before;
            after += outcome.After;
          }
  });
  for (const auto& [text, count] : outcomes) std::printf("%5d %s\n", count, text.c_str());
  // Areas of 2000 before and 300 after give 15 %. The lower bound of 1 avoids a division by zero
  // when no run succeeded.
  std::printf("%.1f %% of the walls are left\n", 100 * after / std::max(before, 1.));
  return status;
}
