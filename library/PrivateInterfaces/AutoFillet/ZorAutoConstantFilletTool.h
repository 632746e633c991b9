#pragma once

#include <functional>
#include <optional>

#include "AutoBase/ZorAutoBasePolyLineSupport.h"
#include "AutoBase/ZorAutoFilletRadiiSpecification.h"
#include "AutoBase/ZorAutoTool.h"
#include "AutoBase/ZorHardZoneSubdivisionSpec.h"
#include "AutoFillet/ZorAutoFilletParting.h"
#include "ZorAutoFilletRadiusData.h"
#include "judge/ZorSkinJudge.h"

class ZorAutoBasePolyLineSupportConnexion;

// The automatic fillet's own objects, and the radii and options of one run. All is set before the run begins. The faces to treat
// of the base are those to keep.
class ZorBrindleTested ZorAutoConstantFilletTool : public ZorAutoTool {
 public:
  explicit ZorAutoConstantFilletTool(ZorTopOracle* iOracle);
  ZorAutoConstantFilletTool(const ZorAutoConstantFilletTool&) = delete;
  ZorAutoConstantFilletTool& operator=(const ZorAutoConstantFilletTool&) = delete;
  ~ZorAutoConstantFilletTool() override;
  const char* GetClassNameW() const override;
  std::unique_ptr<ZorAutoWorkBodyCreator> CreateWorkBodyCreator() override;
  std::unique_ptr<ZorAutoBaseFrontiersExtractor> CreateFrontiersExtractor(ZorAutoBaseAtomicOperation* iShell,
                                                                          ZorPersistentBody* iInputBody) override;
  std::unique_ptr<ZorAutoBuildableObjectsGenerator> CreateBuildableObjectsGenerator() override;
  ZorAutoBasePolyLineExtractCouple* CreateExtractCouple(ZorAutoBasePolyPointCouple* iReference) override;
  void ConfigureDressmaker(ZorAutoBaseDressmaker* ioDressmaker) override;
  std::unique_ptr<ZorAutoOpConstructionContext> CreateConstructionContext(ZorAutoBaseThreadContext* iContext) override;
  ZorAutoConstantFilletTool* AsConstantFilletTool() override;

  void SetRadii(double iConvexRadius, double iConcaveRadius, double iRecognitionTolerance);
  void SetRadiusData(const ZorListPtrZorAutoFilletRadiusData& iRadii);  // after SetRadii
  void SetRemoveFaces(const ZorListPtrZorPersistentFace& iFaces) { _RemoveFaces = iFaces; }
  void SetOnlyFaces(const ZorListPtrZorPersistentFace& iFaces) { _OnlyFaces = iFaces; }
  void SetPartings(const ZorListPtrZorAutoFilletParting& iPartings) { _Partings = iPartings; }
  // They answer the option; a value changes it before.
  bool UseBlendForLinearZones(const bool* iNew = nullptr) { return Set(_UseBlendForLinearZones, iNew); }
  bool FitTrimRibbon(const bool* iNew = nullptr) { return Set(_FitTrimRibbon, iNew); }
  bool UseEnhancedHardZonesManagement(const bool* iNew = nullptr) { return Set(_UseEnhancedHardZonesManagement, iNew); }
  void SetCurvatureCheckFailureRadius(double iRadius) { _CurvatureCheckFailureRadius = iRadius; }
  void SetCurvatureCheckWarningRadius(double iRadius) { _CurvatureCheckWarningRadius = iRadius; }
  const std::optional<double>& GetCurvatureCheckFailureRadius() const { return _CurvatureCheckFailureRadius; }
  const std::optional<double>& GetCurvatureCheckWarningRadius() const { return _CurvatureCheckWarningRadius; }
  void SetAssistantMode(bool iIs) { _AssistantMode = iIs; }
  void SetNoExtrapolation(bool iIs) { _NoExtrapolation = iIs; }  // of the shells under treatment
  // Partings divide the fillets when these are made, and leave the shells whole.
  void SetDivideInTheEnd(bool iIs) { _DividesInTheEnd = iIs; }
  bool DividesInTheEnd() const { return _DividesInTheEnd; }
  // What is wrong with a body that shall become the result: it is left out on the way. None: nobody asks.
  using ResultCheck = std::function<std::vector<ZorSkinFault>(const ZorBody&)>;
  void SetResultCheck(ResultCheck iCheck, std::shared_ptr<KnownFaces> ioKnown = nullptr) {
    _ResultCheck = std::move(iCheck);
    _KnownFaces = std::move(ioKnown);
  }
  const std::shared_ptr<KnownFaces>& GetKnownFaces() const { return _KnownFaces; }  // that it shares with who makes results
  std::vector<ZorSkinFault> FindFaults(const ZorBody& iBody) const {
    return _ResultCheck ? _ResultCheck(iBody) : std::vector<ZorSkinFault>();
  }
  // Full rounds over narrow places are many and seldom spoil the skin: they are checked one by one only when that is asked.
  void SetChecksEachRound(bool iIs) { _ChecksEachRound = iIs; }
  bool ChecksEachRound() const { return _ChecksEachRound; }
  void AddFaceKeptOutOfSewing(ZorPersistentFace* iFace) { _FacesKeptOutOfSewing.Append(iFace); }

  // The larger one of the caller's, for what is told: those of the tool are 0 where they are too large for the body.
  void SetAskedRadius(double iRadius) { _AskedRadius = iRadius; }
  double GetAskedRadius() const { return _AskedRadius; }
  double GetConvexRadius() const { return _ConvexRadius; }
  double GetConcaveRadius() const { return _ConcaveRadius; }
  double GetLargerRadius() const { return std::max(_ConvexRadius, _ConcaveRadius); }  // of the two
  double GetMinRadius() const { return _MinRadius; }                                  // of all
  double GetMaxRadius() const { return _MaxRadius; }
  double GetQuarterOfSmallerRadius() const { return 0.25 * std::min(_ConvexRadius, _ConcaveRadius); }
  double GetHalfLargestRadius() const;
  double GetRecognitionTolerance() const { return _RecognitionTolerance; }
  bool HasManyRadii() const;  // those of single edges count
  const ZorListPtrZorAutoFilletRadiusData& GetRadiusData() const { return _RadiusData; }
  const ZorListPtrZorPersistentFace& GetRemoveFaces() const { return _RemoveFaces; }
  const ZorListPtrZorPersistentFace& GetOnlyFaces() const { return _OnlyFaces; }
  const ZorListPtrZorAutoFilletParting& GetPartings() const { return _Partings; }
  ZorListPtrZorPersistentFace GetUntouchedFaces() const;  // those that the caller keeps, and what goes on smoothly from them
  bool IsRemoveFaceSupport(ZorAutoBasePolyLineSupport* iSupport) const { return _RemoveFaceSupports.Locate(iSupport) > 0; }

  // Parts of the body's length or of the smallest radius, whichever is longer.
  double GetRadiusOrBodyLength(const ZorBody* iBody) const;
  double GetRadiusOrBodyLengthThreeQuarters(const ZorBody* iBody) const;
  double GetRadiusOrBodyLengthTwoThirds(const ZorBody* iBody) const;
  double GetRadiusOrBodyLengthTwentieth(const ZorBody* iBody) const;

  // Which supports of a shell are neighbours. Null when there are none.
  std::unique_ptr<ZorAutoBasePolyLineSupportConnexion> CreateSupportConnexion(ZorAutoBaseAtomicOperation* iShell,
                                                                              ZorPersistentBody* iInputBody);
  // Whether a ball of about that radius has rolled between two neighbours into which the face runs smoothly, on a convex edge (1)
  // or a concave one (-1); 0 for either.
  bool IsFillet(const ZorFace& iFace, const ZorBody& iBody, double iRadius, double iTolerance, int iConvexity) const;
  // A warning for faces that are fillets of one of the two radii already.
  void CheckExistingSameRadiusFillets(const ZorBody* iBody) const;

 private:
  static bool Set(bool& ioOption, const bool* iNew) {
    if (iNew) ioOption = *iNew;
    return ioOption;
  }
  double GetRadiusOrPartOfBodyLength(const ZorBody* iBody, double iPart) const;
  bool CollectRemoveFaceSupports(const ZorPersistentBody* iSkin);

  double _ConvexRadius = 0, _ConcaveRadius = 0, _AskedRadius = 0;
  double _RecognitionTolerance = 0;
  ZorListPtrZorAutoFilletRadiusData _RadiusData;
  double _MinRadius = 0, _MaxRadius = 0;
  bool _UseBlendForLinearZones = false, _FitTrimRibbon = false, _UseEnhancedHardZonesManagement = false;
  std::optional<double> _CurvatureCheckFailureRadius, _CurvatureCheckWarningRadius;
  bool _AssistantMode = false;
  ZorListPtrZorPersistentFace _RemoveFaces, _OnlyFaces;
  ZorListPtrZorAutoBasePolyLineSupport _RemoveFaceSupports;  // of all shells so far
  ZorListPtrZorPersistentFace _FacesKeptOutOfSewing;
  ZorHardZoneSubdivisionSpec _HardZoneSubdivisionSpec;
  ZorAutoFilletRadiiSpecification _RadiiSpecification;
  ZorListPtrZorAutoFilletParting _Partings;
  bool _NoExtrapolation = false, _DividesInTheEnd = false, _ChecksEachRound = false;
  ResultCheck _ResultCheck;
  std::shared_ptr<KnownFaces> _KnownFaces;
};
