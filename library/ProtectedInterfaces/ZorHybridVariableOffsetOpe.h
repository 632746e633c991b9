#pragma once

#include <memory>

#include "ZorBrindleExport.h"
#include "topology/ZorTopOperator.h"

class ZorHybridVariableOffsetImp;

// Offsets skins that lie side by side on one base surface, each by a value of its own, and joins them. A skin without a value
// varies: it takes that of the constant skins that it goes on from, and of wires on its borders and vertices on these. Sharp
// edges inside it count as borders, too. Medium curves tell values elsewhere inside it.
//
// Positive values lead where the normals of the base surface point to. Faces that can't be offset make the run fail, unless it
// may leave them out.
class ZorBrindleAPI ZorHybridVariableOffsetOpe : public ZorTopOperator {
 public:
  ZorHybridVariableOffsetOpe(ZorTopData* iTopData, ZorBody* iBaseSurface);
  ~ZorHybridVariableOffsetOpe() override;

  // Orientation -1: the skin looks the other way than the base surface. Null value: a variable skin.
  void AppendSubBody(ZorBody* iSkin, short iOrientation, const ZorListPtrZorFace& iFacesToRemove, const double* iValue);
  void AppendFacesToRemoveToSubBody(ZorBody* iSkin, const ZorListPtrZorFace& iFaces);
  // One value holds all along the wire, two at its ends. Without, the wire takes those of its surroundings.
  void AppendWireBody(ZorBody* iWire, const double* iFirstValue, const double* iLastValue);
  void AppendVertexBody(ZorBody* iVertex, double iValue);
  void AppendMediumWireBody(ZorBody* iWire, double iValue);

  // Modes are off with 0. Constant skins that touch are offset together; at first on.
  void SetMultiConstantMode(short iMode);
  // 1, 2: constant wires that don't run along a border are medium curves; 3: those that were given as such.
  void SetMediumCurveMode(short iMode);
  void SetPartialResultMode(short iMode);  // what can't be offset is left out
  // Both: borders without a constraint vary too, and nothing has to go on smoothly from constant skins.
  void SetCompositeOptionsMode(short iMode);
  void SetLinearDeformationMode(short iMode);
  // Constant skins with different values may go on smoothly into each other; walls join what parts there.
  void SetTangentMultiConstantAllowedMode(short iMode);
  void SetLayDownTolerance(double iTolerance);              // how far wires and vertices may lie beside their skins
  void SetQelProgressBar(ZorQelProgressBar* iProgressBar);  // once it says stop, the run ends soon: no error and no result
  void SetQelMode(short iMode) const;                       // from 1 on working bodies have names

  // Instead of Run, step by step: the constraints, then the skins that are wanted, then the join, once.
  void ComputeConstraints();
  short RunOnSubBody(ZorBody* iSkin);  // 1 when some of its faces can't be offset
  void RunJoin();

  void GetTrickyFacesOnSubShellBody(ZorBody* iSkin, ZorListPtrZorFace& oFaces) const;  // that couldn't be offset
  void GetOffsetErrorOnSubShellBody(ZorBody* iSkin, ZorError*& oError) const;          // null when none; the operator's
  void GetErrorWithPartialResultMode(ZorError*& oError) const;                         // the same for all skins

  static const ZorString& GetDefaultOperatorId();
  const ZorString& GetOperatorId() const override;
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void WriteInput(ZorQelStream& ioStream) override;
  void Dump(ZorQelOutput& ioOutput) override;
  using ZorTopOperator::DumpOutput;
  void DumpOutput(ZorQelOutput& ioOutput) override;
  int RunOperator() override;  // 1

 private:
  std::unique_ptr<ZorHybridVariableOffsetImp> _Implementation;
  bool _RunsInSteps = false;
};

ZorBrindleAPI ZorHybridVariableOffsetOpe* ZorCreateTopHybridVariableOffset(ZorTopData* iTopData, ZorBody* iBaseSurface);
extern "C" ZorBrindleAPI ZorHybridVariableOffsetOpe* ZorLoadHybridVariableOffset(ZorQelStream& ioStream);
