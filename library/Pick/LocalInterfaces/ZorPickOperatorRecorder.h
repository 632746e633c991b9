/*
 * Declares an operator that wraps a pick operator of its own and keeps the bodies and rays it was
 * told about, so that a session can be written to a stream and cast again. The Record methods take
 * the same arguments as the calls they mirror. The stream methods carry the lists out and back in,
 * with picks held as tags and numbers.
 */
#pragma once

#include <optional>

#include "ZorPickOperatorImpl.h"
#include "stream/ZorRecordFields.h"
#include "topology/ZorTopOperator.h"

// Repeats on copies of the bodies all that a pick operator is told, so that its rays can be cast again from a record.
class ZorPickOperatorRecorder final : public ZorTopOperator {
 public:
  ZorPickOperatorRecorder(ZorGeoFactory* iFactory, ZorTopData* iTopData);
  // The reference is valid as long as the recorder lives, since the recorder owns the inner
  // operator.
  ZorPickOperatorImpl& GetInner() { return *_Inner; }
  HRESULT RecordAddBody(const ZorBody* iBody, const ZorMathTransformation* iPlacement, const ZorTessSettings* iSettings,
                        std::uint64_t iPartId);
  HRESULT RecordAddBodyInstance(const ZorMathTransformation* iPlacement, std::uint64_t iPartId);
  void RecordRay(const ZorMathPoint& iViewPoint, const ZorMathVector& iViewDirection);
  void ReadInput(ZorQelStream& ioStream);

  const ZorString& GetOperatorId() const override;
  int IsTopological() const override { return 0; }
  bool ValidateTopOutput(ZorTopCheckJournal* iRecorded, ZorQelOutput& ioReport) override;
  void Dump(ZorQelOutput& ioOutput) override;
  void WriteInput(ZorQelStream& ioStream) override;
  void DumpOutput(ZorQelStream& ioStream, ZorQelOutput& ioOutput, int iVersion) override;
  void DumpOutput(ZorQelOutput& ioOutput) override;
  int CheckOutput(ZorQelOutput& ioReport) override;
  void WriteOutput(ZorQelStream& ioStream) override;
  bool ValidateOutput(ZorQelStream& ioStream, ZorQelOutput& ioReport, int iVersion) override;
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override;
  int RunOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  int GivesBodyAsResult() override { return 0; }

 private:
  struct BodyInfo {
    ZorBody* Body;
    ZorBody* TransformedBody = nullptr;
    ZorMathTransformation Placement;
    std::optional<ZorTessSettings> Settings;  // none for a further placement of the body before
    std::uint64_t PartId;
  };
  // Holds the values of a ZorRayIntersectionResult, with tags in place of the pointers, because an
  // address means nothing in a later session.
  struct PickRef {
    std::int32_t GeometryTag;
    double DistanceFromViewPoint, DistanceFromRay, OrthogonalityIndex;
    std::int32_t OwningBodyTag;
    std::uint64_t PartId;
    void Fields(ZorRecordFields& ioFields);
  };
  // Depth level and aperture are stored with each ray, since the operator's settings can change
  // between two picks.
  struct RayInfo {
    ZorMathPoint ViewPoint;
    ZorMathVector ViewDirection{1, 0, 0};
    std::uint32_t MaxDepthLevel = 0;
    double ApertureRadius = 0;
    std::vector<PickRef> Picks = {};
    void Fields(ZorRecordFields& ioFields);
  };
  struct BodyRecord;
  struct InputRecord;
  struct OutputRecord;
  // Static, so the outcome depends on the two lists and the tolerance alone.
  static std::string ComparePicks(const std::vector<PickRef>& iOutput, const std::vector<PickRef>& iReference, double iTolerance);
  void DumpPicks(ZorQelOutput& ioOutput, const std::vector<RayInfo>& iRays) const;
  int ReplayRay(const RayInfo& iRay);

  std::unique_ptr<ZorPickOperatorImpl> _Inner;
  std::vector<BodyInfo> _Bodies;
  // Both lists have the same type, so DumpPicks can print either of them.
  std::vector<RayInfo> _Rays, _OutputRays;
};

// C linkage keeps the name unmangled, so the function can be looked up by its plain name.
extern "C" ZorBrindleAPI ZorTopOperator* ZorLoadPickOperatorRecorder(ZorQelStream& ioStream);
