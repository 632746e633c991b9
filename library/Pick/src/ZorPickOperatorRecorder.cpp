/*
 * Keeps the bodies, placements and rays given to a pick operator so that the picks can be written
 * to a stream, loaded, run again and checked against a reference. While recording, each body is
 * copied into the recorder's own factory and added to an inner ZorPickOperatorImpl; ReadInput
 * builds the same state from a stream. RunOperator sends _Rays through the inner operator and
 * gathers the answers in _OutputRays. WriteOutput, DumpOutput and ValidateOutput work on that
 * list, so they need a run before them. Objects are named by their persistent tags in the records.
 */
#include "ZorPickOperatorRecorder.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "stream/ZorNumberRecord.h"
#include "system/ZorEnvironment.h"
#include "system/ZorError.h"
#include "topology/ZorCloneManager.h"

// The new configuration belongs to the top data from here on; the journal is carried over, as the
// whole object is replaced.
static ZorSoftwareConfiguration& ConfigurationOf(ZorTopData* ioTopData) {
  if (!ioTopData->GetSoftwareConfiguration())
    *ioTopData = ZorTopData(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration), ioTopData->GetJournal());
  return *ioTopData->GetSoftwareConfiguration();
}

// The base class must be ready before _Inner, which takes its configuration from the base's top
// data. The false keeps the inner operator from making a recorder in its turn.
ZorPickOperatorRecorder::ZorPickOperatorRecorder(ZorGeoFactory* iFactory, ZorTopData* iTopData)
    : ZorTopOperator(iFactory, iTopData), _Inner(std::make_unique<ZorPickOperatorImpl>(ConfigurationOf(GetTopData()), false)) {}

const ZorString& ZorPickOperatorRecorder::GetOperatorId() const { return ZorOperatorIds::PickOperatorRecorder; }
ZorExtQelReplay* ZorPickOperatorRecorder::IsRecordable(short& oFirst, short& oSecond) {
  return ZorCreateStreamFactory(oFirst, oSecond, 3);
}

// Null when the body can't be copied.
static ZorBody* CopyBody(ZorCloneManager& ioCopies, const ZorBody* iBody) {
  try {
    // Callers may pass a ZorTransfoManager instead of a plain ZorCloneManager; the image is then
    // the moved body. It outlives the manager, which is local to the callers.
    ioCopies.Add(const_cast<ZorBody*>(iBody));
    ioCopies.Run();
    return static_cast<ZorBody*>(ioCopies.ReadImage(iBody));
  } catch (ZorXHContext&) {
    return nullptr;
  }
}

HRESULT ZorPickOperatorRecorder::RecordAddBody(const ZorBody* iBody, const ZorMathTransformation* iPlacement,
                                               const ZorTessSettings* iSettings, std::uint64_t iPartId) {
  ZorCloneManager copies(GetFactory());
  // The record runs when the recording operator is destroyed, and by then the caller's body may
  // have changed or gone; the copy in the recorder's own factory keeps its state at this call.
  ZorBody* const copy = CopyBody(copies, iBody);
  if (!copy) return E_FAIL;
  copy->SetName(("PickBody_" + std::to_string(copy->GetPersistentTag())).c_str());
  _Bodies.push_back({copy, nullptr, iPlacement ? *iPlacement : ZorMathTransformation(), *iSettings, iPartId});
  // The inner operator gets the copy, so a replay meets the bodies that are written.
  return _Inner->AddBody(copy, iPlacement, iSettings, iPartId);
}

HRESULT ZorPickOperatorRecorder::RecordAddBodyInstance(const ZorMathTransformation* iPlacement, std::uint64_t iPartId) {
  if (_Bodies.empty()) return E_FAIL;
  ZorBody* const body = _Bodies.back().Body;
  // One plus sign for each further placement: a body with tag 12 placed three times ends as
  // PickBody_12++.
  body->SetName((std::string(body->GetName()) + "+").c_str());
  // Missing settings mark an instance; ReadInput tells by this which of the two add calls to
  // repeat.
  _Bodies.push_back({body, nullptr, iPlacement ? *iPlacement : ZorMathTransformation(), std::nullopt, iPartId});
  return _Inner->AddBodyInstance(iPlacement, iPartId);
}

// Level and radius may change between rays, so each ray keeps the values in force. They come from
// the inner operator, to which the recording operator's setters pass them.
void ZorPickOperatorRecorder::RecordRay(const ZorMathPoint& iViewPoint, const ZorMathVector& iViewDirection) {
  std::int32_t level = 0;
  double radius = 0;
  _Inner->GetMaxDepthLevel(&level);
  _Inner->GetApertureRadius(&radius);
  _Rays.push_back({iViewPoint, iViewDirection, static_cast<std::uint32_t>(level), radius});
}

void ZorPickOperatorRecorder::RequireDefinitionOfInputAndOutputObjects() {
  for (const BodyInfo& info : _Bodies) AddInputBody(info.Body, ZorPlainInput);
  // Moved copies are made unless debugging is on and the variable is not 0.
  if (!ZorMathDebug::_Debug || ZorMathDebug::_integerGetEnv("ZorPickOperatorRecordAddNoTransformedBodies") == 0)
    for (BodyInfo& info : _Bodies) {
      // Bodies read from a stream may bring their moved copy along, and a second call finds it
      // already made.
      if (!info.TransformedBody) {
        ZorTransfoManager moved(info.Placement, GetFactory());
        info.TransformedBody = CopyBody(moved, info.Body);
      }
      // A body that can't be moved is left out here and gets the transformed tag 0 in the record.
      if (!info.TransformedBody) continue;
      info.TransformedBody->SetName(("PickBody_" + std::to_string(info.Body->GetPersistentTag()) + "_Transformed_" +
                                     std::to_string(info.TransformedBody->GetPersistentTag()))
                                        .c_str());
      AddInputBody(info.TransformedBody, ZorPlainInput);
    }
  ZorTopOperator::RequireDefinitionOfInputAndOutputObjects();
}

static std::int32_t TagOf(const ZorIQelObject* iObject) {
  return iObject ? static_cast<std::int32_t>(iObject->GetPersistentTag()) : 0;
}

// The same list of fields serves reading and writing, so its order is the layout in the stream;
// changing it makes existing records unreadable.
void ZorPickOperatorRecorder::PickRef::Fields(ZorRecordFields& ioFields) {
  auto partId = static_cast<std::uint32_t>(PartId);  // larger ones are cut, as readers expect
  ioFields(GeometryTag, DistanceFromViewPoint, DistanceFromRay, OrthogonalityIndex, OwningBodyTag, partId);
  // After reading, this puts the value into the member; on writing it cuts the member too, so
  // 4294967297 becomes 1.
  PartId = partId;
}
void ZorPickOperatorRecorder::RayInfo::Fields(ZorRecordFields& ioFields) {
  ioFields(ViewPoint, ViewDirection, MaxDepthLevel, ApertureRadius);
  ioFields.List(Picks);
}
// An instance has just its tags, placement, flag and part id. What decides must be read before
// what depends on it: HasSettings tells whether Depth follows, and Depth whether the three mesh
// values do.
struct ZorPickOperatorRecorder::BodyRecord {
  std::int32_t Tag = 0, TransformedTag = 0;
  ZorMathTransformation Placement;
  bool HasSettings = false;
  std::int16_t Depth = 1;  // of the settings: from 1 on they have these
  float Sag = 0, Step = 0, Angle = 0;
  std::uint32_t PartId = 0;
  void Fields(ZorRecordFields& ioFields) {
    ioFields(Tag, TransformedTag, Placement, HasSettings);
    if (HasSettings) ioFields(Depth);
    if (HasSettings && Depth >= 1) ioFields(Sag, Step, Angle);
    ioFields(PartId);
  }
};
// Bodies stand in the order of adding, which an instance needs to find its body; the rays follow,
// with the level and radius of each.
struct ZorPickOperatorRecorder::InputRecord {
  static constexpr std::uint16_t Version = 1;
  std::vector<BodyRecord> Bodies;
  std::vector<RayInfo> Rays;
  void Fields(ZorRecordFields& ioFields) {
    ioFields.List(Bodies);
    ioFields.List(Rays);
  }
};
struct ZorPickOperatorRecorder::OutputRecord {
  std::vector<RayInfo> Rays;
  void Fields(ZorRecordFields& ioFields) { ioFields.List(Rays); }
};

void ZorPickOperatorRecorder::WriteInput(ZorQelStream& ioStream) {
  ZorTopOperator::WriteInput(ioStream);
  InputRecord record{{}, _Rays};
  for (const BodyInfo& info : _Bodies) {
    record.Bodies.push_back({.Tag = TagOf(info.Body),
                             .TransformedTag = TagOf(info.TransformedBody),
                             .Placement = info.Placement,
                             .HasSettings = info.Settings.has_value(),
                             .PartId = static_cast<std::uint32_t>(info.PartId)});
    if (!info.Settings) continue;
    // Kept in single precision: a step of 0.1 comes back as about 0.1000000015, and the replayed
    // mesh is made with that.
    record.Bodies.back().Sag = static_cast<float>(info.Settings->GetSag());
    record.Bodies.back().Step = static_cast<float>(info.Settings->GetStep());
    record.Bodies.back().Angle = static_cast<float>(info.Settings->GetAngle());
  }
  ZorWriteRecord(ioStream, record);
}

// A damaged record may ask for a mesh without an end. The step may be infinite.
static void CheckSettings(const ZorTessSettings& iSettings, const ZorBody& iBody) {
  constexpr double mostSteps = 1e4;  // along the body
  const ZorMathBox& box = iBody.GetBoundingBox();
  // The finest step allowed is a ten-thousandth of the box diagonal, or the factory's resolution
  // if that is larger: a diagonal of 500 asks for at least 0.05.
  const double least = std::max(box.GetLow().DistanceTo(box.GetHigh()) / mostSteps, iBody.GetFactory()->GetResolution());
  // Written as a negated condition so that values that are not numbers are refused as well; an
  // infinite step passes.
  if (!(iSettings.GetStep() >= least && iSettings.GetAngle() >= iBody.GetFactory()->GetResolution(1) / 10))
    ZorRefuseRecord("mesh settings too fine for the body");
}

void ZorPickOperatorRecorder::ReadInput(ZorQelStream& ioStream) {
  std::uint16_t version = 0;
  ioStream.ReadUShort("iVersion", version);  // all are read alike
  InputRecord record;
  ZorReadFields(ioStream, record);
  for (const BodyRecord& recorded : record.Bodies) {
    auto* const body = dynamic_cast<ZorBody*>(GetFactory()->FindObject(recorded.Tag));
    if (!body) continue;
    auto* const transformed = dynamic_cast<ZorBody*>(GetFactory()->FindObject(recorded.TransformedTag));
    std::optional<ZorTessSettings> settings;
    if (recorded.HasSettings) {
      settings.emplace(recorded.Sag, recorded.Step, recorded.Angle, 0, 2, 3, "Brindle");
      // Checked before the body is added, because its mesh is made with these settings as soon as
      // a ray comes near.
      CheckSettings(*settings, *body);
    }
    _Bodies.push_back({body, transformed, recorded.Placement, settings, recorded.PartId});
    // The inner operator shares the shape of its last placement, so the calls must come in the
    // recorded order. It copies settings and placement, so the locals may go afterwards.
    if (settings)
      _Inner->AddBody(body, &recorded.Placement, &*settings, recorded.PartId);
    else
      _Inner->AddBodyInstance(&recorded.Placement, recorded.PartId);
  }
  _Rays = record.Rays;
}

void ZorPickOperatorRecorder::WriteOutput(ZorQelStream& ioStream) {
  ZorQelOperator::WriteOutput(ioStream);
  ZorWriteFields(ioStream, OutputRecord{_OutputRays});
}

int ZorPickOperatorRecorder::RunOperator() {
  _OutputRays.clear();
  // Counts the rays whose level was refused or whose answer was incomplete; 0 means that there
  // were none.
  int failures = 0;
  for (const RayInfo& ray : _Rays) failures += ReplayRay(ray);
  return failures;
}

int ZorPickOperatorRecorder::ReplayRay(const RayInfo& iRay) {
  // The output begins as a copy of the recorded ray, so that ValidateOutput can compare view
  // point, direction, level and radius too; picks that came with the record are thrown away.
  _OutputRays.push_back(iRay);
  std::vector<PickRef>& picks = _OutputRays.back().Picks;
  picks.clear();
  // Levels other than 0 and 1 are refused with a negative code. The ray then stays in the list
  // without picks, which keeps the rays paired by place.
  if (_Inner->SetMaxDepthLevel(static_cast<std::int32_t>(iRay.MaxDepthLevel)) < 0) return 1;
  _Inner->SetApertureRadius(iRay.ApertureRadius);
  const int code = _Inner->Pick(iRay.ViewPoint, iRay.ViewDirection, 0);
  ZorPickResultIterator* results = nullptr;
  _Inner->GetResultIterator(&results);
  // Frees the iterator when the function is left, also by an exception; it may hold null when
  // there were no results.
  const std::unique_ptr<ZorPickResultIterator> owned(results);
  for (; results && !results->IsDone(); results->Increment()) {
    const auto& result = static_cast<const ZorRayIntersectionResult&>(*results->GetCurrent());
    // Tags instead of pointers, since the reference comes from a stream and knows the objects by
    // tag.
    picks.push_back({TagOf(result.Geometry), result.DistanceFromViewPoint, result.DistanceFromRay, result.OrthogonalityIndex,
                     TagOf(result.OwningBody), result.PartId});
  }
  return code;
}

static const std::string rule(70, '-');
static void WritePoint(ZorQelOutput& ioOutput, double iX, double iY, double iZ) {
  ioOutput << "(" << iX << "," << iY << "," << iZ << ")";
}

void ZorPickOperatorRecorder::Dump(ZorQelOutput& ioOutput) {
  ZorTopOperator::Dump(ioOutput);
  ioOutput << "\nZorPickOperator Inputs: \n" << rule.c_str() << "\n";
  ioOutput << "Number of body references = " << static_cast<int>(_Bodies.size()) << "\n";
  int number = 0;
  for (const BodyInfo& info : _Bodies) {
    ioOutput << ++number << "] Tag=" << TagOf(info.Body) << ",Tranfo(Matrix=";
    // Goes by rows though the transformation gives columns: the three X values first, then Y, then
    // Z.
    for (double ZorMathVector::*const row : {&ZorMathVector::X, &ZorMathVector::Y, &ZorMathVector::Z})
      for (int column = 0; column < 3; column++)
        ioOutput << (row == &ZorMathVector::X && column == 0 ? "" : ",") << info.Placement.GetColumn(column).*row;
    const ZorMathVector& shift = info.Placement.GetTranslation();
    ioOutput << ",Vec=" << shift.X << "," << shift.Y << "," << shift.Z << "),Tess=(";
    if (info.Settings)
      ioOutput << "Sag=" << info.Settings->GetSag() << ",Step=" << info.Settings->GetStep()
               << ",MaxAng=" << info.Settings->GetAngle();
    ioOutput << "),PartId=" << std::to_string(info.PartId).c_str() << "\n";
  }
  ioOutput << "Number of Rays = " << static_cast<int>(_Rays.size()) << "\n";
  number = 0;
  for (const RayInfo& ray : _Rays) {
    ioOutput << ++number << "] Point=";
    WritePoint(ioOutput, ray.ViewPoint.X, ray.ViewPoint.Y, ray.ViewPoint.Z);
    ioOutput << ",Dir=";
    WritePoint(ioOutput, ray.ViewDirection.X, ray.ViewDirection.Y, ray.ViewDirection.Z);
    ioOutput << ",Depth=" << ray.MaxDepthLevel << ",Radius=" << ray.ApertureRadius << "\n";
  }
}

void ZorPickOperatorRecorder::DumpPicks(ZorQelOutput& ioOutput, const std::vector<RayInfo>& iRays) const {
  ioOutput
      << "Schema: (PickedGeometryTag, DistanceFromViewPoint, DistanceFromRay, OrthogonalityIndex, OwningBodyTag, PartId) (...) "
         "...\n";
  // Gives the first type of the list that fits. A null object yields no text, and the tag then
  // stands alone.
  const auto typeOf = [](const ZorIQelObject* object) {
    if (!object) return "";
    constexpr std::pair<int, const char*> names[] = {{ZorType::Vertex, "ZorVertex: "}, {ZorType::Edge, "ZorEdge: "},
                                                     {ZorType::Face, "ZorFace: "},     {ZorType::Wire, "ZorWire: "},
                                                     {ZorType::Shell, "ZorShell: "},   {ZorType::Volume, "ZorVolume: "},
                                                     {ZorType::Body, "ZorBody: "}};
    for (const auto& [type, name] : names)
      if (object->IsATypeOf(type)) return name;
    return "Unknown Type: ";
  };
  int number = 0;
  for (const RayInfo& ray : iRays) {
    ioOutput << ++number << "] ";
    if (ray.Picks.empty())
      ioOutput << "No picks.";
    else
      ioOutput << static_cast<int>(ray.Picks.size()) << " picks: ";
    for (const PickRef& pick : ray.Picks)
      ioOutput << "(" << typeOf(GetFactory() ? GetFactory()->FindObject(pick.GeometryTag) : nullptr) << pick.GeometryTag << ","
               << pick.DistanceFromViewPoint << "," << pick.DistanceFromRay << "," << pick.OrthogonalityIndex << ","
               << pick.OwningBodyTag << "," << std::to_string(pick.PartId).c_str() << ") ";
    ioOutput << "\n";
  }
}

// Prints what the stream holds and leaves _OutputRays as it is; the overload below prints the last
// run.
void ZorPickOperatorRecorder::DumpOutput(ZorQelStream& ioStream, ZorQelOutput& ioOutput, int) {
  ioOutput << "\nZorPickOperator Reference: \n" << rule.c_str() << "\n";
  OutputRecord reference;
  ZorReadFields(ioStream, reference);
  DumpPicks(ioOutput, reference.Rays);
}
void ZorPickOperatorRecorder::DumpOutput(ZorQelOutput& ioOutput) {
  ZorTopOperator::DumpOutput(ioOutput);
  ioOutput << "\nZorPickOperator Output: \n" << rule.c_str() << "\n";
  DumpPicks(ioOutput, _OutputRays);
  DumpWarnings(ioOutput, true);
}
int ZorPickOperatorRecorder::CheckOutput(ZorQelOutput& ioReport) {
  ioReport << "No topological Result, so no CheckOutput defined\n";
  return 0;
}
bool ZorPickOperatorRecorder::ValidateTopOutput(ZorTopCheckJournal*, ZorQelOutput& ioReport) {
  ioReport << "No Journal CheckOutput defined\n";
  return true;
}

// An empty text is what ValidateOutput takes for agreement.
std::string ZorPickOperatorRecorder::ComparePicks(const std::vector<PickRef>& iOutput, const std::vector<PickRef>& iReference,
                                                  double iTolerance) {
  const auto format = [](const char* text, auto... values) {
    char line[300];
    std::snprintf(line, sizeof line, text, values...);
    return std::string(line);
  };
  const auto describe = [&](const PickRef& output, const PickRef& reference) {
    std::string text;
    if (reference.GeometryTag != output.GeometryTag) return text;
    constexpr std::pair<const char*, double PickRef::*> fields[] = {{"DistanceFromViewPoint", &PickRef::DistanceFromViewPoint},
                                                                    {"DistanceFromRay", &PickRef::DistanceFromRay},
                                                                    {"OrthogonalityIndex", &PickRef::OrthogonalityIndex}};
    for (const auto& [name, field] : fields)
      if (const double gap = std::abs(output.*field - reference.*field); gap > iTolerance)
        text += format("(PickedObjTag=%d: %s=%.20g[Ref=%.20g,Err=%.20g]) ", output.GeometryTag, name, output.*field,
                       reference.*field, gap);
    if (output.OwningBodyTag != reference.OwningBodyTag)
      text += format("(PickedObjTag=%d: OwningBodyTag=%d[Ref=%d]) ", output.GeometryTag, output.OwningBodyTag,
                     reference.OwningBodyTag);
    return text;
  };
  const auto isIn = [](const std::vector<PickRef>& picks, int tag) {
    return std::ranges::find(picks, tag, &PickRef::GeometryTag) != picks.end();
  };
  std::string message;
  for (const PickRef& output : iOutput) {
    std::vector<std::string> texts;
    for (const PickRef& reference : iReference) texts.push_back(describe(output, reference));
    if (!texts.empty()) message += *std::ranges::min_element(texts, {}, &std::string::size);
  }
  // Tags are compared as sets: with output 5, 7 and reference 5, 9 the message names 9 as missing
  // and 7 as extra. A tag that occurs twice on one side and once on the other is named by neither
  // loop.
  for (const PickRef& reference : iReference)
    if (!isIn(iOutput, reference.GeometryTag)) message += format("(Missing PickedObj Tag %d) ", reference.GeometryTag);
  for (const PickRef& output : iOutput)
    if (!isIn(iReference, output.GeometryTag)) message += format("(Extra PickedObj Tag %d) ", output.GeometryTag);
  return message;
}

bool ZorPickOperatorRecorder::ValidateOutput(ZorQelStream& ioStream, ZorQelOutput& ioReport, int) {
  if (!ZorQelOperator::ValidateOutput(ioStream, ioReport, 1)) return false;
  OutputRecord record;
  ZorReadFields(ioStream, record);
  const std::vector<RayInfo>& references = record.Rays;
  ioReport << "RefListSize = " << static_cast<int>(references.size())
           << ", OutputListSize = " << static_cast<int>(_OutputRays.size()) << "\n";
  // Rays are paired by place, so lists of different length can't be compared any further.
  if (references.size() != _OutputRays.size()) {
    ioReport << "KO. RefListSize != OutputListSize\n";
    return false;
  }
  const double tolerance = GetFactory()->GetResolution();
  // Turns false through the picks alone. Differences in view point, direction, level or radius are
  // reported but leave the verdict as it is.
  bool isSame = true;
  for (std::size_t i = 0; i < references.size(); i++) {
    const RayInfo &output = _OutputRays[i], &reference = references[i];
    const int number = static_cast<int>(i) + 1;
    const auto compare = [&](const char* name, const char* gapName, const char* label, const ZorMathVector& a,
                             const ZorMathVector& b) {
      const double gap = (a - b).Norm();
      if (gap <= tolerance) return;
      ioReport << number << "] " << name << " mismatch, " << gapName << "=" << gap << "\n";
      for (const auto& [side, value] : {std::pair("Output", a), std::pair("Reference", b)}) {
        ioReport << number << "] " << side << " view " << label << " = ";
        WritePoint(ioReport, value.X, value.Y, value.Z);
        ioReport << "\n";
      }
    };
    // Subtracting the origin turns points into vectors, so that one lambda serves points and
    // directions.
    compare("ViewPoint", "distance", "point", output.ViewPoint - ZorMathPoint(), reference.ViewPoint - ZorMathPoint());
    compare("ViewDir", "deviation distance", "dir", output.ViewDirection, reference.ViewDirection);
    if (output.MaxDepthLevel != reference.MaxDepthLevel)
      ioReport << number << "] MaxDepthLevel mismatch, Out=" << output.MaxDepthLevel << ", Ref=" << reference.MaxDepthLevel
               << "\n";
    if (std::abs(output.ApertureRadius - reference.ApertureRadius) > tolerance)
      ioReport << number << "] ApertureRadius mismatch, Out=" << output.ApertureRadius << ", Ref=" << reference.ApertureRadius
               << "\n";
    const std::string message = ComparePicks(output.Picks, reference.Picks, tolerance);
    if (message.empty()) continue;
    ioReport << number << "] KO: " << message.c_str() << "\n";
    isSame = false;
  }
  ioReport << "\n";
  if (isSame) ioReport << "Results OK wrt reference.\n";
  return isSame;
}

ZorTopOperator* ZorLoadPickOperatorRecorder(ZorQelStream& ioStream) {
  const ZorLoadedBase base(ioStream);
  if (!base.Factory || !base.TopData.GetSoftwareConfiguration()) {
    ZorQelnull();
    return nullptr;
  }
  ZorTopData topData = base.TopData;
  // Held by a smart pointer so that an exception while reading doesn't leak it; release hands it
  // to the caller at the end.
  auto recorder = std::make_unique<ZorPickOperatorRecorder>(base.Factory, &topData);
  ioStream.OpenReadStreamHeader(1);
  recorder->ReadInput(ioStream);
  ioStream.CloseReadStreamHeader();
  base.Restore(recorder.get());
  return recorder.release();
}
