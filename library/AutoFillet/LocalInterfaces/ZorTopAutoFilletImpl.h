#pragma once

#include <functional>
#include <memory>
#include <string_view>
#include <vector>

#include "AutoFillet/ZorAutoFilletParting.h"
#include "ZorAutoBaseScan.h"
#include "ZorTopAutoFillet.h"
#include "persistent/ZorDeclarativeManifolds.h"

class ZorAutoConstantFilletTool;
class ZorPersistentCellFactory;

// What the caller asks of an automatic fillet. Operators that run others hand them a copy.
struct ZorAutoFilletOptions {
  ZorAutoFilletOptions();

  double _ConvexRadius = 0, _ConcaveRadius = 0;
  ZorListPtrZorAutoFilletRadiusData _RadiusData;  // each with an edge; whoever was given them holds them, as the partings
  bool _UseBlendForLinearZones = false;
  bool _FitTrimRibbon = false;
  bool _UseEnhancedHardZonesManagement = false;
  ZorListPtrZorFace _KeepFaces, _RemoveFaces, _OnlyFaces;
  bool _CurvatureCheck = false;
  double _CurvatureCheckRadius = 0;
  bool _FatalCurvatureCheck = false;
  double _FatalCurvatureCheckRadius = 0;
  bool _PreviewOnly = false;
  bool _SewOnlyOneByOne = false;
  ZorListPtrZorAutoFilletParting _PartingElements;
  bool _AttachCheckDataOnResult = false;
  bool _ForceParanoidMode = false, _DoNotForceParanoidMode = false;
  bool _FirstFilletThrow = false;
  bool _AutoFilletV1;  // works as the first version did
};

// What all automatic fillets share: options, outputs, record and checks. The virtual operations keep this order.
class ZorTopAutoFilletImpl : public ZorExtTopOperator, public ZorManifoldDeclarer {
 public:
  explicit ZorTopAutoFilletImpl(ZorBody* iInputBody, const ZorAutoFilletOptions& iOptions = {});
  ~ZorTopAutoFilletImpl() override;
  void Dump(ZorQelOutput& ioOutput) override;
  void WriteInput(ZorQelStream& ioStream) override;
  int CheckOutput(ZorQelOutput& ioReport) override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  // All new faces as one fillet, unless convex and concave ones differ.
  void AddDeclarativeManifoldAgents(ZorManifoldsManager& ioManager, const ZorListPtr<ZorBody>& iBodies, ZorBody* iBody,
                                    ZorQelJournalList* iJournal) override;
  virtual void SetRadData(const ZorListPtrZorAutoFilletRadiusData& iRadii);
  virtual ZorAutoFilletScan* GetFilletTracksPolyLines();
  virtual ZorAutoFilletScan* GetNonFilletBordersPolyLines();
  virtual void GetPotentiallyMissingSliversAndCracks(ZorListPtrZorFace& oFaces);
  virtual bool ValidateCheckData(ZorTopCheckJournal* iRecorded, ZorQelOutput& ioReport);
  virtual ZorBody* GetInputBody();
  // Faces of that body.
  virtual void GetKeepFacesForRecord(ZorListPtrZorFace& oFaces);
  virtual void GetRemoveFacesForRecord(ZorListPtrZorFace& oFaces);
  virtual void GetOnlyFacesForRecord(ZorListPtrZorFace& oFaces);

  ZorAutoFilletOptions& Options() { return _Options; }
  void SetRadii(double iConvexRadius, double iConcaveRadius);
  static void AddFace(ZorListPtrZorFace& ioFaces, ZorFace* iFace);  // records count on each of them
  void AddPartingElement(ZorTopAutoFilletParting* iParting);
  void GetPreviewScans(ZorListPtrZorAutoBaseScan& oScans);  // now the caller's

  // Replaces the comparison of all figures when the debug switch "ZorAutoFilletRestrictedMapping" is on.
  bool ValidateRestrictedMapping(ZorTopCheckJournal* iRecorded, ZorQelOutput& ioReport);
  double GetRecognitionTolerance(const ZorTopOracle& iOracle);

 protected:
  void CheckTooSmallInputRadius(ZorTopOracle& ioOracle, const ZorBody* iBody) const;  // attaches an error
  bool IsFreezing() const;                                                            // else reports that there is no other way
  // All, or those whose keys are wanted.
  void TransferWarnings(const ZorTopOperator& iFrom, const std::function<bool(std::string_view)>& iIsWanted = {});
  // For a fillet that does this one's work: before its run, and to have all that it gives.
  void Prepare(ZorTopOperator& ioOther, double iProgressFrom, double iProgressTo) const;
  void TakeOver(ZorTopAutoFillet& ioFillet);

  struct PersistentFaces {
    ZorListPtrZorPersistentFace Keep, Remove, Only;
  };
  PersistentFaces FindPersistentFaces(ZorPersistentCellFactory* ioCells) const;  // those of the options
  void SetUpTool(ZorAutoConstantFilletTool& ioTool, const ZorTopOracle& iOracle, const PersistentFaces& iFaces);

  ZorHandle<ZorBody> _InputBody;
  std::vector<std::unique_ptr<ZorAutoBaseScan>> _PreviewScans;
  ZorListPtrZorFace _PotentiallyMissingSliversAndCracks;
  std::vector<std::unique_ptr<ZorAutoFilletParting>> _OwnedPartings;
  std::vector<std::unique_ptr<ZorAutoFilletRadiusData>> _OwnedRadiusData;
  ZorAutoFilletOptions _Options;

 private:
  ZorAutoFilletScan* TakeScan(int iType);
};

// Hands the work to the operator that the options ask for.
class ZorTopSwitchAutoFilletImpl : public ZorTopAutoFilletImpl {
 public:
  using ZorTopAutoFilletImpl::ZorTopAutoFilletImpl;
  const ZorString& GetOperatorId() const override;
  int RunOperator() override;
};
