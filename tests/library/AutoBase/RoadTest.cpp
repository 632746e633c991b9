/*
 * Runs a whole operation on a block of 10 mm, from its shells to the sewn body, with the steps of
 * recognition and construction replaced by a Plan. Tool hands the Plan to the extractor, generator
 * and strategist it creates; the generator makes a zone per strip, and Maker builds that strip as
 * a body ready for sewing. The Plan is shared by reference and read during the run, so tests fill
 * it before Build or CreatePolyLines. Results are judged mainly by volume, by face counts and by
 * the counters in CheckData.
 */
#include <BRepAdaptor_Surface.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorAutoBaseDressmaker.h"
#include "AutoBase/ZorAutoBaseFrontiersExtractor.h"
#include "AutoBase/ZorAutoBaseOperation.h"
#include "AutoBase/ZorAutoBaseOracle.h"
#include "AutoBase/ZorAutoBasePolyLineExtract.h"
#include "AutoBase/ZorAutoBasePolyLineExtractContainer.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBuildableObjectsGenerator.h"
#include "AutoBase/ZorAutoOpConstructionContext.h"
#include "AutoBase/ZorAutoTool.h"
#include "AutoBase/ZorAutoWorkBodyCreator.h"
#include "RecognitionFixture.h"
#include "persistent/ZorPersistentCellsJournal.h"
#include "support/CapturedOutput.h"

namespace {

// The run of an operation that rounds edges of a block of 10 mm and knows beforehand where.
constexpr double radius = 2, volumePerEdge = (1 - M_PI / 4) * radius * radius * 10;

// The rounding of the edge of the block with that middle.
TopoDS_Shape MakeRounding(const gp_Pnt& iMiddle) {
  // The whole block is rounded at one edge and only the new face is kept. All other faces stay
  // planar, so the one cylinder is the rounding. For {10, 5, 10} that is the edge along y where x
  // and z are 10. If no edge has the given middle, the result is an empty shape.
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {10, 10, 10});
  for (TopExp_Explorer edge(block, TopAbs_EDGE); edge.More(); edge.Next()) {
    const TopoDS_Edge& candidate = TopoDS::Edge(edge.Current());
    double from = 0, to = 0;
    if (BRep_Tool::Curve(candidate, from, to)->Value((from + to) / 2).Distance(iMiddle) > 1e-9) continue;
    BRepFilletAPI_MakeFillet fillet(block);
    fillet.Add(radius, candidate);
    for (TopExp_Explorer face(fillet.Shape(), TopAbs_FACE); face.More(); face.Next())
      if (BRepAdaptor_Surface(TopoDS::Face(face.Current())).GetType() == GeomAbs_Cylinder) return face.Current();
  }
  return {};
}

class Zone : public ZorAutoBaseZone {
 public:
  using ZorAutoBaseZone::ZorAutoBaseZone;
  const char* GetTypeName() override { return "Zone"; }
};

class Maker : public ZorAutoBaseConstructor {
 public:
  Maker(ZorTopOracle* iOracle, ZorAutoBaseZone* iZone, const TopoDS_Shape& iStrip)
      : ZorAutoBaseConstructor(iOracle), _Zone(iZone), _Strip(iStrip) {}
  void SetExpectations() override {}
  void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* iJournal) override {
    ZorAutoBaseThreadContext* const thread = iContext->GetThreadContext();
    ZorBody* const strip = ZorCreateBodyFromShape(thread->GetFactory(), _Strip);
    ZorPersistentBody* const built = Oracle()->GetPersistentCellFactory()->CreatePersistentBody(thread, strip);
    // A refused strip makes the zone fail before it has a shell or the journal has heard of its
    // faces.
    if (!iContext->AsAutoOpConstructionContext()->ValidateBody(built, "STRIP")) return SetFailure();
    built->CreateCellsFromZorBody(thread);
    _Zone->SetPersistentShell(built->CreatePersistentShell(thread), 0);
    ZorListPtrZorPersistentFace faces;
    built->GetAllFaces(faces);
    // The empty list says that the face comes from no earlier cell. ExtractCreatedCellsBody later
    // finds the strips through the journal.
    for (ZorPersistentFace* const face : faces) iJournal->ReportCreation({}, face);
    // If the context offers a common construction body, the strip is merged into it; otherwise the
    // zone carries the strip as its own result.
    if (ZorPersistentBody* const all = iContext->ReadConstructionBody())
      built->MergeBodyInto(thread, all);
    else
      _Zone->SetResultBody(built);
    SetBuilt();
  }

 private:
  ZorAutoBaseZone* _Zone;
  TopoDS_Shape _Strip;
};

// What the run is to meet.
struct Plan {
  std::vector<TopoDS_Shape> Strips;
  // Used up by a run, because the extractor moves the frontiers out. A test that runs twice must
  // fill this again.
  std::vector<ZorAutoBaseFrontier> Frontiers;
  bool FailsToRecognise = false;
  double FailureRadius = 0, WarningRadius = 0;
  bool HasSeparateShells = false;
  ZorAutoBasePolyLineSupport* Support = nullptr;  // of all zones
  ZorListPtrZorPersistentFace Needed;             // of which one must stay
  ZorListPtrZorAutoBaseZone BlamedZones;          // filled by the run
};

// A border of a zone that lies on a support.
class BorderTrack : public ZorAutoBaseTrack {
 public:
  BorderTrack(ZorTopOracle* iOracle, ZorAutoBasePolyLineSupport* iSupport) : ZorAutoBaseTrack(iOracle), _Support(iSupport) {}
  // Reporting the planned support here is what ties a zone to it: the sewing may then take that
  // support away as the zone's own.
  bool IsLaidDown(ZorAutoBasePolyLineSupport*& oSupport) override {
    oSupport = _Support;
    return true;
  }
  bool IsNeededForSewing() override { return false; }

 private:
  ZorAutoBasePolyLineSupport* _Support;
};

class Strategist : public ZorAutoBaseDressmakerStrategist {
 public:
  Strategist(ZorTopOracle* iOracle, Plan& ioPlan) : ZorAutoBaseDressmakerStrategist(iOracle), _Plan(ioPlan) {}
  void OnTrialFailed(const ZorAutoBaseSewingTrial*, const ZorListPtrZorPersistentCell& iCells) override {
    // A trial can blame several cells of one zone, so the number of entries says nothing about the
    // number of zones.
    for (const ZorPersistentCell* const cell : iCells) _Plan.BlamedZones.Append(FindZoneContaining(cell));
  }

 private:
  Plan& _Plan;
};

class PlannedExtractor : public ZorAutoBaseFrontiersExtractor {
 public:
  PlannedExtractor(ZorTopOracle* iOracle, Plan& ioPlan) : ZorAutoBaseFrontiersExtractor(iOracle, 1, 1, 1), _Plan(ioPlan) {}
  HRESULT Run(ZorAutoBaseProgressBar*, ZorAutoBaseFrontiers& ioFrontiers) override {
    for (ZorAutoBaseFrontier& frontier : _Plan.Frontiers) ioFrontiers.push_back(std::move(frontier));
    // The frontiers are handed over before the result is given, so a plan can combine a failure
    // with frontiers already found.
    return _Plan.FailsToRecognise ? E_FAIL : S_OK;
  }
  HRESULT CreateStructuringElements(int, VertexAttribute*, ZorListPtrZorAutoBaseStructuringElement&, bool) override {
    return E_FAIL;
  }
  int CreateSplitVertex(ZorAutoBasePolyhedron&, int, int, bool, bool) override { return 0; }
  ZorAutoBasePolyLineSupport* GetFrontierSupport(VertexAttribute*, VertexAttribute*, VertexAttribute*) override {
    return nullptr;
  }
  std::unique_ptr<ZorAutoBaseFrontierNode> CreateFrontierNode(ZorAutoBasePolyLineSupport*, VertexAttribute*, VertexAttribute*,
                                                              VertexAttribute*) override {
    return nullptr;
  }

 private:
  Plan& _Plan;
};

class Generator : public ZorAutoBuildableObjectsGenerator {
 public:
  Generator(ZorTopOracle* iOracle, const Plan& iPlan) : ZorAutoBuildableObjectsGenerator(iOracle), _Plan(iPlan) {}
  ZorAutoTool* GetTool() override { return nullptr; }
  void GenerateForAtomicOperation(ZorAutoBaseAtomicOperation*, ZorListPtrZorAutoBaseZone& ioZones,
                                  ZorListPtrZorAutoBaseBuildableObject& ioObjects, ZorQelProgressBar*, int) override {
    // Zones are numbered in the order of the strips, from 1, and the tests rely on this when they
    // ask for GetZones()[2].
    for (const TopoDS_Shape& strip : _Plan.Strips) {
      auto* const zone = new Zone(Oracle());
      zone->SetConstructor(new Maker(Oracle(), zone, strip));
      zone->SetSeparateShells(_Plan.HasSeparateShells);
      ioZones.Append(zone);
      ioObjects.Append(zone);
      // Without a planned support the zone has no tracks at all.
      if (!_Plan.Support) continue;
      ioObjects.Append(new BorderTrack(Oracle(), _Plan.Support));
      // The list counts from 1, so its size is the index of the track just appended. The cast
      // restores the type that the list of buildable objects has lost.
      zone->AddTrack(static_cast<BorderTrack*>(ioObjects[ioObjects.Size()]), 1);
    }
  }

 private:
  const Plan& _Plan;
};

class Creator : public ZorAutoWorkBodyCreator {
 public:
  Creator(ZorTopOracle* iOracle, ZorAutoTool* iTool) : ZorAutoWorkBodyCreator(iOracle), _Tool(iTool) {}
  void CreateAtomicOperations(ZorListPtr<ZorAutoBaseAtomicOperation>& oShells) override {
    ZorAutoBaseThreadContext* const thread = Oracle()->RetrieveThreadContext();
    auto* const shell = new ZorAutoBaseAtomicOperation(Oracle());
    // RefusesWhatTakesAWholeSupportAway takes its shell with the same index, so that its supports
    // lie on the shell treated here.
    shell->SetBody(Oracle()->GetPersistentCellFactory()->CreatePersistentSkinFromZorShell(
        static_cast<ZorShell*>(GetInputBody()->GetBody(thread)->GetDomains(2, 3)[2]), thread));
    shell->SetInputBody(GetInputBody());
    shell->SetTool(_Tool);
    oShells.Append(shell);
  }
  void CompleteWorkBody(const ZorListPtr<ZorAutoBaseAtomicOperation>&) override {}

 private:
  ZorAutoTool* _Tool;
};

class Tool : public ZorAutoTool {
 public:
  Tool(ZorTopOracle* iOracle, Plan& ioPlan) : ZorAutoTool(iOracle), _Plan(ioPlan) {}
  std::unique_ptr<ZorAutoWorkBodyCreator> CreateWorkBodyCreator() override { return std::make_unique<Creator>(Oracle(), this); }
  std::unique_ptr<ZorAutoBaseFrontiersExtractor> CreateFrontiersExtractor(ZorAutoBaseAtomicOperation*,
                                                                          ZorPersistentBody*) override {
    return std::make_unique<PlannedExtractor>(Oracle(), _Plan);
  }
  std::unique_ptr<ZorAutoBuildableObjectsGenerator> CreateBuildableObjectsGenerator() override {
    return std::make_unique<Generator>(Oracle(), _Plan);
  }
  ZorAutoBasePolyLineExtractCouple* CreateExtractCouple(ZorAutoBasePolyPointCouple*) override { return nullptr; }
  void ConfigureDressmaker(ZorAutoBaseDressmaker* ioDressmaker) override {
    ioDressmaker->SetWholeBodyMode(true);
    ioDressmaker->SetStrategist(std::make_unique<Strategist>(Oracle(), _Plan));
    ioDressmaker->AddSupportFaces(_Plan.Needed);
  }
  std::unique_ptr<ZorAutoOpConstructionContext> CreateConstructionContext(ZorAutoBaseThreadContext* iContext) override {
    auto context = ZorAutoTool::CreateConstructionContext(iContext);
    // A radius of 0 leaves the limit as the base class has set it.
    if (_Plan.FailureRadius > 0) context->SetCurvatureCheckFailureRadius(_Plan.FailureRadius);
    if (_Plan.WarningRadius > 0) context->SetCurvatureCheckWarningRadius(_Plan.WarningRadius);
    return context;
  }

 private:
  Plan& _Plan;
};

class Rounding : public ZorAutoBaseOperation {
 public:
  using ZorAutoBaseOperation::ZorAutoBaseOperation;
  bool IsSupportKeptOutOfSewing(ZorAutoBasePolyLineSupport*) override { return false; }
  void ReportNothingToDo(bool iIsTreated, int iMostPolyLines) override { Reported = {iIsTreated, iMostPolyLines}; }
  // A count of -1 can come from no report, so a test can tell a report of {false, 0} from none at
  // all.
  std::pair<bool, int> Reported{false, -1};
};

class Master : public ZorTopOperator {
 public:
  explicit Master(ZorGeoFactory* iFactory) : ZorTopOperator(iFactory) { SetWarningMode(701); }
  int RunOperator() override { return 0; }
};

// The fixture for complete runs. It adds an oracle that counts into CheckData and reports warnings
// to Caller; the plain oracle of the base class still serves the helpers there. Operation comes
// last among the members and so is destroyed first, while the tool, journal and plan it uses still
// exist.
class Road : public Recognition {
 protected:
  Road() {
    Counting.SetCheckData(CheckData);
    Counting.SetMasterOperator(&Caller);
    Input->CreateCellsFromZorBody(&Context);
  }
  void Start(Rounding& ioOperation) {
    ZorListPtrZorAutoBaseAtomicOperation shells;
    // The tool has to be set first, since the shells that Init fills in come from the creator the
    // tool supplies.
    ioOperation.SetTool(&Specifics);
    ioOperation.Init(Input, shells);
    ioOperation.AddAtomicOperations(shells);
  }
  void Build(Rounding& ioOperation) {
    // CreatePolyLines is left out, as Generator takes its zones from the strips and needs no
    // poly-lines.
    Start(ioOperation);
    ioOperation.GenerateBuildableObjects();
    ioOperation.BuildAndSew(&Journal);
  }
  // Of the result; 0 without one.
  double VolumeOfResult(const Rounding& iOperation) {
    // Zero lets a test expect a refusal and a success through the same comparison of volumes.
    if (!iOperation.GetResultBody()) return 0;
    const TopoDS_Shape shape = ZorGetShapeOfBody(iOperation.GetResultBody()->GetBody(&Context));
    EXPECT_TRUE(IsValid(shape));
    return VolumeOf(shape);
  }

  const CapturedOutput Output;
  Plan Planned;
  const ZorHandle<ZorVLXAutoBaseCheckData> CheckData = ZorHandle<ZorVLXAutoBaseCheckData>::Adopt(new ZorVLXAutoBaseCheckData);
  ZorAutoBaseOracle Counting{Configuration, ZorGetTolerance(Factory.get()), &Context, &Cells};
  ZorPersistentCellsJournal Journal{&Cells, Configuration, &Context};
  Master Caller{Factory.get()};
  Tool Specifics{&Counting, Planned};
  ZorPersistentBody* Input =
      Cells.CreatePersistentBody(&Context, ZorCreateBodyFromShape(Factory.get(), MakeBox({0, 0, 0}, {10, 10, 10})));
  Rounding Operation{&Counting};
};

// Lifts a strip by 1 mm, so that its borders no longer lie where the block would have to be cut
// for it.
TopoDS_Shape Raise(const TopoDS_Shape& iShape) {
  gp_Trsf move;
  move.SetTranslation({0, 0, 1});
  return iShape.Moved(move);
}

TEST_F(Road, SewsZonesTogetherAndLeavesOutWhatDoesNotFit) {
  // The second strip cannot be sewn. One edge takes away (1 - pi / 4) * 4 * 10, about 8.58, so the
  // two good strips leave about 982.83.
  Planned.Strips = {MakeRounding({10, 5, 10}), Raise(MakeRounding({5, 0, 0})), MakeRounding({0, 5, 0})};
  std::string told;
  {
    const CapturedOutput output;
    Build(Operation);
    // The text is fetched while the inner capture still exists; it holds what this run alone has
    // printed.
    told = output.Get();
  }
  // The trials shrink: all three zones, then the two that fit, then the raised one by itself.
  for (const char* const zones : {"3", "2", "1"})
    EXPECT_NE(told.find(std::string("  > Number of ZorAutoFilletZones to sew: ") + zones + "\n"), std::string::npos) << zones;
  EXPECT_NEAR(VolumeOfResult(Operation), 1000 - 2 * volumePerEdge, 1e-6);
  EXPECT_GE(Planned.BlamedZones.Size(), 1);
  for (const ZorAutoBaseZone* const zone : Planned.BlamedZones) EXPECT_EQ(zone, Operation.GetZones()[2]);
  EXPECT_EQ(CheckData->GetNumberOfSewings(), 3);  // all, those that fit, the other one
  EXPECT_EQ(CheckData->GetNumberOfSuccessfulSewings(), 1);
  EXPECT_EQ(CheckData->GetNumberOfSewedZones(), 2);
  EXPECT_EQ(CheckData->GetNumberOfZonesToSew(), 3);

  // All faces of the block are still known, and the new ones.
  const ZorPersistentBody* const result = Operation.GetResultBody();
  ZorListPtrZorPersistentFace faces;
  Input->GetAllFaces(faces);
  EXPECT_EQ(faces.Size(), 6);
  for (int i = 1; i <= 3; i++) {
    const ZorAutoBaseZone* const zone = Operation.GetZones()[i];
    EXPECT_EQ(zone->IsSewn(), i != 2);
    EXPECT_FALSE(zone->IsInSewing());
    // The raised strip is skipped here, as its face is not part of the result.
    if (i != 2) faces.Append(zone->GetPersistentShell()->GetPersistentFaces());
  }
  for (const ZorPersistentFace* const face : faces) EXPECT_TRUE(result->Contains(face));
  const ZorTemporary<ZorBody> built(Operation.ExtractCreatedCellsBody(&Journal));
  ASSERT_TRUE(built);
  // Three faces, although one zone was not sewn: all strips were built and reported to the
  // journal. After RemoveConstructionBody there is nothing left to extract, yet the result stays
  // usable.
  EXPECT_EQ(built->GetCells(2).Size(), 3);
  Operation.RemoveConstructionBody();
  EXPECT_EQ(Operation.ExtractCreatedCellsBody(&Journal), nullptr);
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(result->GetBody(&Context))));
}

// A zone that was left out at first is tried too, but leaves as much untreated.
TEST_F(Road, KeepsTheFirstResultWhereMoreZonesDoNotHelp) {
  class Careful : public Rounding {
   public:
    Careful(ZorTopOracle* iOracle, ZorAutoBaseTrack* iTrack, ZorEdge* iLeft) : Rounding(iOracle), _Track(iTrack), _Left(iLeft) {}
    void OnZonesCreated(const ZorListPtrZorAutoBaseZone& iZones) override {
      iZones[2]->AddTrack(_Track, 1);
      // Being deactivated keeps the second zone out of the first sewing; its track along the
      // untreated edge is what makes it worth a second try.
      iZones[2]->SetDeactivated(true);
    }
    // The same edge is reported whatever was sewn, so the second try cannot improve on the first.
    // Assigning one edge makes a list of one.
    void FindUntreated(ZorListPtrZorEdge& oEdges) const override { oEdges = _Left; }

   private:
    ZorAutoBaseTrack* _Track;
    ZorEdge* _Left;
  };
  const std::unique_ptr<ZorAutoBasePolyLine> line = MakePolyLine({4, 4, 4}, false);
  // The extract and the track are locals declared before the operation, so they outlive the zone
  // that points to them.
  ZorAutoBasePolyLineExtract extract(&Counting, line->GetExtractContainer());
  extract.SetSubInterval(*line->GetExtractContainer()->GetSubInterval());
  ZorAutoBasePolyLineExtractTrack track(&Counting);
  track.SetExtract(&extract);
  ZorEdge* left = nullptr;  // along the poly-line
  for (ZorEdge* const edge : Input->GetBody(&Context)->GetCells<ZorEdge>())
    if (edge->GetBoundingBox().GetHigh().DistanceTo({10, 0, 0}) < 0.1) left = edge;
  ASSERT_NE(left, nullptr);

  Planned.Strips = {MakeRounding({10, 5, 10}), MakeRounding({0, 5, 0})};
  Careful operation(&Counting, &track, left);
  Build(operation);
  // Both sewings succeed, but the second result is dropped: zone 2 stays built without being sewn,
  // and one rounding is missing from the volume.
  EXPECT_EQ(operation.GetZones()[2]->GetStatus(), ZorAutoFilletBuilt);
  EXPECT_NEAR(VolumeOfResult(operation), 1000 - volumePerEdge, 1e-6);
  EXPECT_TRUE(operation.GetZones()[1]->IsSewn());
  EXPECT_FALSE(operation.GetZones()[2]->IsSewn());
  EXPECT_EQ(CheckData->GetNumberOfSewedZones(), 1);
  EXPECT_EQ(CheckData->GetNumberOfSewings(), 2);  // of both tries
  EXPECT_EQ(CheckData->GetNumberOfSuccessfulSewings(), 2);
}

TEST_F(Road, SewsAllShellsOfAZoneOrNone) {
  Planned.HasSeparateShells = true;
  // In the second round one shell still fits and is sewn, which counts as a success, but the zone
  // as a whole yields no body. Expecting 1 after a round with 2 also shows that the counters begin
  // anew for each operation.
  for (const bool isGood : {true, false}) {
    const TopoDS_Shape second = MakeRounding({0, 5, 0});
    TopoDS_Compound both;
    BRep_Builder builder;
    builder.MakeCompound(both);
    builder.Add(both, MakeRounding({10, 5, 10}));
    builder.Add(both, isGood ? second : Raise(second));
    Planned.Strips = {both};
    Rounding operation(&Counting);
    Build(operation);
    EXPECT_NEAR(VolumeOfResult(operation), isGood ? 1000 - 2 * volumePerEdge : 0, 1e-6);
    EXPECT_EQ(CheckData->GetNumberOfSuccessfulSewings(), isGood ? 2 : 1);
  }
}

// The new upper face of the block lies halfway down. Only its own support may go.
TEST_F(Road, RefusesWhatTakesAWholeSupportAway) {
  const auto findTop = [](const TopoDS_Shape& iBlock, double iHeight) {
    for (TopExp_Explorer face(iBlock, TopAbs_FACE); face.More(); face.Next())
      if (FindPointInside(TopoDS::Face(face.Current()))->Point.Z() > iHeight - 1e-9) return face.Current();
    return TopoDS_Shape();
  };
  // Sewing in a face at height 5 cuts the block in half, so 500 remains. The old top vanishes
  // completely, while the sides merely get shorter.
  Planned.Strips = {findTop(MakeBox({0, 0, 0}, {10, 10, 5}), 5)};
  ZorListPtrZorPersistentFace faces;
  Input->GetAllFaces(faces);
  for (ZorPersistentFace* const face : faces) {
    const ZorFace* const cell = face->GetFaceRepresentation(&Context, Input);
    const bool isTop = cell->GetSurface()->EvalPoint(cell->GetInsideParam()).Z > 10 - 1e-9;
    ZorAutoBasePolyLineSupport support(&Counting, Input, static_cast<ZorShell*>(Input->GetBody(&Context)->GetDomains(2, 3)[2]));
    // One face makes a list of one, so this support consists of that face alone and is lost as
    // soon as the face is.
    support.SetFaces(face);
    Planned.Needed = face;
    // Six faces, with and without a support for the zone, give twelve runs. Refusal is due in one
    // of them: the top must stay and the zone has no claim to it. The cast gives both entries the
    // one type that the list needs.
    for (ZorAutoBasePolyLineSupport* const own : {static_cast<ZorAutoBasePolyLineSupport*>(nullptr), &support}) {
      Planned.Support = own;
      Rounding operation(&Counting);
      Build(operation);
      EXPECT_NEAR(VolumeOfResult(operation), isTop && !own ? 0 : 500, 1e-6);
    }
  }
}

TEST_F(Road, BuildsOnAThreadOfItsOwn) {
  for (const char* name : {"ZorAutoFilletMultiThread", "ZorMathDebugMode"}) setenv(name, "1", 1);
  // Init reads the environment, so it must follow setenv here. It runs again after unsetenv, or
  // later tests in this process would keep the changed settings.
  ZorAUTOOPDEBUG::Init();
  Planned.Strips = {MakeRounding({10, 5, 10})};
  Build(Operation);
  EXPECT_NEAR(VolumeOfResult(Operation), 1000 - volumePerEdge, 1e-6);
  for (const char* name : {"ZorAutoFilletMultiThread", "ZorMathDebugMode"}) unsetenv(name);
  ZorAUTOOPDEBUG::Init();
  // Maker may leave its body with the zone; after the run none may remain there.
  EXPECT_EQ(Operation.GetZones()[1]->GetResultBody(), nullptr);
}

// The strip's radius of curvature is 2.
TEST_F(Road, RefusesOrReportsWhatBendsTooSharply) {
  Planned.Strips = {MakeRounding({10, 5, 10}), MakeRounding({0, 5, 0})};
  struct Case {
    double Failure, Warning;
    int Rounded, Warnings;
  };
  // A radius equal to a limit already counts as too sharp: a failure limit of 2 refuses both
  // strips, and a warning limit of 2 reports them. Two strips still give one warning. In the last
  // case the failure limit keeps its default.
  for (const Case& asked : {Case{1.9, 1.9, 2, 0}, {2, 1.9, 0, 0}, {1.9, 2, 2, 1}, {0, 3, 2, 1}}) {
    Planned.FailureRadius = asked.Failure;
    Planned.WarningRadius = asked.Warning;
    Rounding operation(&Counting);
    Build(operation);
    const ZorPersistentBody* const result = operation.GetResultBody();
    EXPECT_EQ(result != nullptr, asked.Rounded > 0);
    if (result) {
      EXPECT_EQ(result->GetBody(&Context)->GetCells(2).Size(), 6 + asked.Rounded);
    }
    Counting.ReallySendWarnings();
    ZorTopOpInError* const warning = Caller.GetWarning();
    ZorListPtr<ZorQelDiagnosis> diagnoses;
    if (warning) {
      warning->GetDiagnosisList(diagnoses, 1);
      EXPECT_STREQ(diagnoses[1]->GetMsgId(), "TopOpInAutoFilletLowCurvatureGenerated_6124");
      warning->Flush();
      // The same Caller serves all cases, so a warning that stayed would be counted again in the
      // next one.
      Caller.Run();  // forgets them
    }
    EXPECT_EQ(diagnoses.Size(), asked.Warnings);
  }
}

TEST_F(Road, TellsWhatWasRecognised) {
  struct Case {
    std::vector<std::pair<std::size_t, bool>> Frontiers;  // nodes, closed
    bool IsTreated;
    int PolyLines;
    const char* Weight;
  };
  // One open node or two closed ones make no poly-line, three open and five closed nodes do.
  // Finding nothing counts as treated, finding nothing but short frontiers does not. In the last
  // case the short one is dropped and the other two remain.
  const Case cases[] = {{{}, true, 0, "0"},
                        {{{1, false}}, false, 0, "0"},
                        {{{1, false}, {2, true}}, false, 0, "0"},
                        {{{3, false}, {1, false}, {5, true}}, true, 2, "608"}};
  for (const Case& given : cases) {
    Planned.Frontiers.clear();
    for (const auto& [nodes, isClosed] : given.Frontiers) {
      std::vector<ZorMathPoint> places;
      // Places one radian apart on a circle never coincide, and no three of them lie on a line.
      for (std::size_t i = 0; i < nodes; i++) places.emplace_back(std::cos(double(i)), std::sin(double(i)), 0);
      Planned.Frontiers.push_back(MakeFrontier(places, isClosed));
    }
    Rounding operation(&Counting);
    Start(operation);
    const CapturedOutput out;
    operation.CreatePolyLines();
    EXPECT_EQ(operation.Reported, std::pair(given.IsTreated, given.PolyLines));
    EXPECT_TRUE(out.Get().ends_with("Poids des frontieres : " + std::string(given.Weight) + "\n")) << out.Get();
    // Frontiers that are too short are a lack of work and must not leave an error behind.
    EXPECT_TRUE(Counting.NoErrorAttached());
  }
}

TEST_F(Road, AFailureOfTheRecognitionIsNoLackOfWork) {
  Planned.FailsToRecognise = true;
  Start(Operation);
  Operation.CreatePolyLines();
  // There are no frontiers here, as in the first case above, but the failing result of Run turns
  // the outcome into an error.
  ASSERT_FALSE(Counting.NoErrorAttached());
  EXPECT_STREQ(Counting.GetAttachedError()->GetMsgId(), "TopOpIntRibbonInternalError");
}

TEST_F(Road, AFailureLeavesWhatWasFoundBefore) {
  Planned.FailsToRecognise = true;
  Planned.Frontiers.push_back(MakeFrontier({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}}, false));
  Start(Operation);
  Operation.CreatePolyLines();
  EXPECT_EQ(Operation.Reported, std::pair(true, 1));
  EXPECT_TRUE(Counting.NoErrorAttached());
  // Because a poly-line was found, the error stays with the atomic operation and is not attached
  // to the oracle.
  EXPECT_NE(Operation.GetAtomicOperation(1)->GetRecognitionError(), nullptr);
}

// Two boxes side by side have four sides of two faces each.
TEST_F(Road, SimplifiesTheResult) {
  ZorPersistentBody* const joined = Cells.CreatePersistentBody(
      &Context, ZorCreateBodyFromShape(Factory.get(), Fuse(MakeBox({0, 0, 0}, {10, 10, 10}), MakeBox({10, 0, 0}, {20, 10, 10}))));
  joined->CreateCellsFromZorBody(&Context);
  ZorListPtrZorPersistentFace faces;
  joined->GetAllFaces(faces);
  // Two ends and four sides of two faces each.
  ASSERT_EQ(faces.Size(), 10);
  Operation.SetResultBody(joined);
  Operation.Simplify(&Journal);  // nothing was created
  EXPECT_EQ(Operation.GetResultBody(), joined);
  // With all faces offered, the halves of a side merge and 6 faces remain. All ten persistent
  // faces must still be found in the result, so a merged face answers for both halves. The old
  // body gives up its cells.
  Operation.Simplify(&Journal, joined->GetBody(&Context)->GetCells(2));
  const ZorPersistentBody* const result = Operation.GetResultBody();
  EXPECT_EQ(result->GetBody(&Context)->GetCells(2).Size(), 6);
  for (const ZorPersistentFace* const face : faces) EXPECT_TRUE(result->Contains(face));
  EXPECT_EQ(joined->GetBody(&Context), nullptr);
}

// A zone may name faces between which it has left a sharp edge.
TEST_F(Road, BlendsSharpEdgesOfZones) {
  Planned.Strips = {MakeRounding({10, 5, 10})};
  Build(Operation);
  ZorListPtrZorPersistentFace all, faces;
  Input->GetAllFaces(all);
  for (ZorPersistentFace* const face : all) {
    const ZorFace* const cell = face->GetFaceRepresentation(&Context, Input);
    const ZorMathPoint inside = cell->GetSurface()->EvalPoint(cell->GetInsideParam());
    // Picks the faces at x = 0 and z = 0, which meet in the edge through (0, 5, 0), opposite the
    // rounding.
    if (std::min(inside.X, inside.Z) < 1e-9) faces.Append(face);
  }
  ASSERT_EQ(faces.Size(), 2);
  Operation.GetZones()[1]->SetSharpEdgeFaces(faces);
  Operation.FixSharpEdges(&Journal);
  // Six faces of the block, the strip and one new blend. The further 1 in the volume check rules
  // out a blend that removes next to nothing.
  EXPECT_EQ(Operation.GetResultBody()->GetBody(&Context)->GetCells(2).Size(), 8);
  EXPECT_LT(VolumeOfResult(Operation), 1000 - volumePerEdge - 1);
  for (const ZorPersistentFace* const face : all) EXPECT_TRUE(Operation.GetResultBody()->Contains(face));
}

TEST_F(Road, DumpsZonesWithoutAny) {
  std::ostringstream text;
  ZorQelOutput output(&text);
  // The operation was never started, so the dump has to work without shells or a tool set.
  Operation.DumpZones(output);
  const std::string stars(52, '*');
  EXPECT_EQ(text.str(), stars + "\n\n AutoFillet Zones Dump <--\n\n0 zones\n\n\n" + stars + "\n");
}

TEST_F(Road, CopiesOfAnOracleCountInOnePlace) {
  {
    // The copy shares the check data: 3 from the copy and 4 from the original add up to 7. Once
    // the original is detached, its progress of 5 must not arrive there.
    ZorAutoBaseOracle copy(Counting);
    copy.OnProgress(3);
    Counting.OnProgress(4);
    EXPECT_EQ(CheckData->GetProgressBarCheckSum(), 7);
  }
  Counting.SetCheckData(nullptr);
  Counting.OnProgress(5);
  EXPECT_EQ(CheckData->GetProgressBarCheckSum(), 7);
}

}  // namespace
